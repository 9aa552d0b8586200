// gadtools.library: menus from a plain list. Any task.
#pragma once
#include <cstdint>
#include <proto/tags.h>

inline namespace morphos {

struct Menu;
struct Screen;
struct VisualInfo;

enum : uint8_t { NM_END = 0, NM_TITLE = 1, NM_ITEM = 2, NM_SUB = 3 };

struct NewMenu {
  uint8_t type = NM_END;
  const char *label = nullptr;        // or NM_BARLABEL; must outlive the menu
  const char *command_key = nullptr;  // its first letter, with the Amiga key
  uint16_t flags = 0;                 // CHECKIT, MENUTOGGLE, CHECKED, ... of intuition
  int32_t mutual_exclude = 0;
  void *user_data = nullptr;  // becomes the item's UserData
};
inline const char *const NM_BARLABEL = reinterpret_cast<const char *>(intptr_t{-1});  // a line between items

#pragma GCC visibility push(default)

VisualInfo *GetVisualInfoA(Screen *screen, const TagItem *tags);
void FreeVisualInfo(VisualInfo *info);  // null is ignored

Menu *CreateMenusA(const NewMenu *menu, const TagItem *tags);  // up to NM_END; null when that is no menu
bool LayoutMenusA(Menu *menu, VisualInfo *info, const TagItem *tags);
void FreeMenus(Menu *menu);  // null is ignored

#pragma GCC visibility pop
}  // namespace morphos
