// Menu strips from lists of entries. Any task.
#include <proto/gadtools.h>
#include <proto/intuition.h>

#include "platform/exec/inside.h"

// Builds and frees the tree of menus, items and subitems that a flat list of entries describes.
// CreateMenusA walks the list once and appends what MakeItem makes through pointers to the links
// to be filled next. FreeMenus takes the tree down, also when CreateMenusA gives up half way.
inline namespace morphos {
struct VisualInfo {
  Screen *screen;
};

VisualInfo *GetVisualInfoA(Screen *screen, const TagItem *) {
  return screen && !Fails("GetVisualInfoA") ? new VisualInfo{screen} : nullptr;
}
void FreeVisualInfo(VisualInfo *info) { delete info; }

static MenuItem *MakeItem(const NewMenu &entry) {
  bool bar = entry.label == NM_BARLABEL;
  auto *item = new MenuItem{};
  item->Flags = entry.flags | (bar ? 0 : ITEMENABLED);
  item->MutualExclude = entry.mutual_exclude;
  item->Label = bar ? nullptr : entry.label;
  item->Command = entry.command_key ? *entry.command_key : 0;
  item->UserData = entry.user_data;
  return item;
}

Menu *CreateMenusA(const NewMenu *entries, const TagItem *) {
  if (entries->type != NM_TITLE || Fails("CreateMenusA")) return nullptr;
  Menu *first = nullptr, **next_menu = &first;
  MenuItem **next_item = nullptr, **next_sub = nullptr;  // null where none may stand
  for (; entries->type != NM_END; ++entries) {
    // A reference, so that the assignment below moves the end of the chain that was chosen here.
    MenuItem **&place = entries->type == NM_SUB ? next_sub : next_item;
    if (entries->type == NM_TITLE) {
      auto *menu = *next_menu = new Menu{nullptr, entries->label, nullptr};
      next_menu = &menu->NextMenu;
      next_item = &menu->FirstItem;
      // A subitem right after a title has no item to belong to, and is refused until one comes.
      next_sub = nullptr;
    } else if (!place || entries->type > NM_SUB) {
      // Works on a half-built tree, because new nodes start with null links.
      return FreeMenus(first), nullptr;
    } else {
      MenuItem *item = *place = MakeItem(*entries);
      place = &item->NextItem;
      if (entries->type == NM_ITEM) next_sub = &item->SubItem;
    }
  }
  return first;
}

// Intuition measures menus when it shows them.
bool LayoutMenusA(Menu *menu, VisualInfo *info, const TagItem *) { return menu && info && !Fails("LayoutMenusA"); }

static void FreeItems(MenuItem *item) {
  while (item) {
    // Read before the node is deleted.
    MenuItem *next = item->NextItem;
    FreeItems(item->SubItem);
    delete item;
    item = next;
  }
}

void FreeMenus(Menu *menu) {
  while (menu) {
    Menu *next = menu->NextMenu;
    FreeItems(menu->FirstItem);
    delete menu;
    menu = next;
  }
}
}  // namespace morphos
