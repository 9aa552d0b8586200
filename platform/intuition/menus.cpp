// Menus of the active window: while the menu button is down, their bar covers the screen's title, and the menu under
// the pointer hangs from it. Within a Change.
#include <cctype>

#include "platform/intuition/intuition_p.h"

// Lets the user pick from a window's menu strip with the pointer, and lets keys or labels pick
// from it directly. OpenMenus lays a bar over the top of the screen, PointAtMenu hangs a list from
// the title under the pointer and marks the item there, and CloseMenus takes both away and reports
// the choice. What is showing is kept in one shared record, so only one window has open menus at a
// time. Pointer, key and label choices all end in PickItem, which updates the check mark and sends
// IDCMP_MENUPICK.
inline namespace morphos {
namespace {
constexpr int kLine = 18, kIndent = 20, kNone = 31, kAbove = (kLine - kTextHeight) / 2;
constexpr uint32_t kPaper = 0xFFF2F4F6, kInk = 0xFF20262C, kPale = 0xFF9AA3AB, kChosen = 0xFF4F7CAC, kEdge = 0xFF3A444E;

// Menus are open exactly while owner is set, and then bar is set too. The list can be missing: no
// title has been touched yet, or there was no memory for it. The item and menu pointers lead into
// the program's own strip.
struct Open {
  WindowRecord *owner = nullptr, *bar = nullptr, *list = nullptr;
  Menu *menu = nullptr;
  int menu_number = 0;
  MenuItem *item = nullptr;  // under the pointer
  int item_number = kNone;
};
constinit Open open;

WindowRecord *AddPlate(ScreenRecord *screen, const Area &area) {
  WindowPlan plan = {.screen = screen, .inner = area, .flags = WFLG_BORDERLESS, .on_top = true};
  WindowRecord *plate = AddWindow(plan);
  // Marked as a system window, so that the pointer and programs look past it to the windows below.
  if (plate) plate->system = true;
  return plate;
}
Canvas CanvasOf(const WindowRecord *plate) { return {plate->port.BitMap, Whole(plate->port.BitMap)}; }

// Eight pixels on either side of the name. DrawBar and PointAtMenu both add up these widths, so a
// title is hit where it was drawn: after a name of 40 pixels the next title starts at 56.
int TitleWidth(const Menu *menu) { return StringWidth(menu->MenuName) + 16; }

std::string KeyText(const MenuItem *item) { return item->Command ? std::string("Cmd ") + item->Command : ""; }

void DrawBar() {
  Canvas canvas = CanvasOf(open.bar);
  FillArea(canvas, canvas.clip, kPaper);
  int x = 0;
  for (Menu *menu = open.owner->menu; menu; menu = menu->NextMenu) {
    if (menu == open.menu) FillArea(canvas, {x, 0, x + TitleWidth(menu), canvas.clip.bottom}, kChosen);
    DrawString(canvas, x + 8, 2, menu->MenuName, menu == open.menu ? kPaper : kInk);
    x += TitleWidth(menu);
  }
  Damage(open.owner->home, open.bar->Box());
}

void DrawItem(const Canvas &canvas, const MenuItem *item, int y) {
  // An item without a label is a separator. It takes a full line like the others, which keeps the
  // division by kLine in PointAtMenu right.
  if (!item->Label) return FillArea(canvas, {4, y + kLine / 2, canvas.clip.right - 4, y + kLine / 2 + 1}, kPale);
  bool chosen = item == open.item;
  uint32_t ink = !(item->Flags & ITEMENABLED) ? kPale : chosen ? kPaper : kInk;
  if (chosen) FillArea(canvas, {1, y, canvas.clip.right - 1, y + kLine}, kChosen);
  if (item->Flags & CHECKED) DrawString(canvas, 6, y + kAbove, "\u2713", ink);
  DrawString(canvas, kIndent, y + kAbove, item->Label, ink);
  std::string key = KeyText(item);
  DrawString(canvas, canvas.clip.right - 8 - StringWidth(key), y + kAbove, key, ink);
}

void DrawList() {
  Canvas canvas = CanvasOf(open.list);
  FillArea(canvas, canvas.clip, kPaper);
  // The two rows left free here are the ones that PointAtMenu leaves out at the top of the box;
  // OpenList counts them twice, for top and bottom.
  int y = 2;
  for (MenuItem *item = open.menu->FirstItem; item; item = item->NextItem, y += kLine) DrawItem(canvas, item, y);
  DrawFrame(canvas, canvas.clip, kEdge, kEdge);
  Damage(open.owner->home, open.list->Box());
}

void CloseList() {
  if (open.list) RemoveWindow(open.list);
  open.list = nullptr, open.menu = nullptr, open.item = nullptr, open.item_number = kNone;
}

void OpenList(Menu *menu, int number, int x) {
  CloseList();
  // Three items make 4 + 3 * 18 = 58 rows.
  int width = TitleWidth(menu), height = 4;
  for (MenuItem *item = menu->FirstItem; item; item = item->NextItem, height += kLine)
    if (item->Label) width = std::max(width, kIndent + StringWidth(item->Label) + StringWidth(KeyText(item)) + 28);
  int top = open.bar->Height;
  open.list = AddPlate(open.owner->home, {x, top, x + width, top + height});
  if (!open.list) return;
  // Set only once the plate exists. After a failure the menu stays null, so the next movement on
  // the title tries again.
  open.menu = menu, open.menu_number = number;
  DrawList();
  // The bar is drawn again because the marked title has changed.
  DrawBar();
}

MenuItem *ItemNumber(const Menu *menu, int number) {
  MenuItem *item = menu->FirstItem;
  while (item && number-- > 0) item = item->NextItem;
  return item;
}

// Picks the first enabled item that matches. Separators are counted but not offered, so the number
// agrees with ItemNumber, and match can rely on a label.
template <class Match>
bool FindItem(WindowRecord *window, Match match) {
  int menu_number = 0;
  for (Menu *menu = window->menu; menu; menu = menu->NextMenu, ++menu_number) {
    int number = 0;
    for (MenuItem *item = menu->FirstItem; item; item = item->NextItem, ++number)
      if (item->Label && item->Flags & ITEMENABLED && match(item)) return PickItem(window, menu_number, number), true;
  }
  return false;
}
}  // namespace

bool AreMenusOpen() { return open.owner; }

void OpenMenus(WindowRecord *window) {
  if (!window->menu || open.owner) return;
  ScreenRecord *screen = window->home;
  WindowRecord *bar = AddPlate(screen, {0, 0, screen->Width, screen->BarHeight + 1});
  if (!bar) return;
  open.owner = window, open.bar = bar;
  DrawBar();
  // The pointer may already be on a title, whose list then opens without waiting for a movement.
  PointAtMenu(TheDesk().pointer_x, TheDesk().pointer_y);
}

// Needs open menus, since it reads the bar at once. On the title of the open menu, or right of all
// titles, the list stays but no item is marked.
void PointAtMenu(int x, int y) {
  if (y < open.bar->Height) {
    int left = 0, number = 0;
    for (Menu *menu = open.owner->menu; menu; left += TitleWidth(menu), menu = menu->NextMenu, ++number)
      if (x >= left && x < left + TitleWidth(menu) && menu != open.menu) return OpenList(menu, number, left);
  }
  if (!open.list) return;
  Area box = open.list->Box();
  bool inside = x >= box.left && x < box.right && y >= box.top + 2 && y < box.bottom - 2;
  // With the box at 20, y = 59 gives (59 - 20 - 2) / 18 = 2, the third item. Leaving out the last
  // two rows keeps the number below the count of items.
  int number = inside ? (y - box.top - 2) / kLine : kNone;
  MenuItem *item = inside ? ItemNumber(open.menu, number) : nullptr;
  if (item && (!item->Label || !(item->Flags & ITEMENABLED))) item = nullptr;
  if (item == open.item) return;
  // The number can belong to a separator or a disabled item while the item is null, so CloseMenus
  // asks for the item first.
  open.item = item, open.item_number = number;
  DrawList();
}

static void LeaveMenus() {
  CloseList();
  RemoveWindow(open.bar);
  open = {};
}

void CloseMenus() {
  // Copied first, because LeaveMenus clears the record.
  Open choice = open;
  LeaveMenus();
  if (choice.item)
    PickItem(choice.owner, choice.menu_number, choice.item_number);
  else
    Send(choice.owner, IDCMP_MENUPICK, {.code = MENUNULL});
}

void DropMenus(WindowRecord *window) {
  if (open.owner == window) LeaveMenus();
}

void PickItem(WindowRecord *window, int menu_number, int number) {
  // Five bits for the menu, six for the item, five for the subitem, here none. Item 2 of menu 1
  // gives 1 | 64 | 0xF800 = 0xF841. The item must exist, as its flags are read without a test.
  auto code = uint16_t(menu_number | number << 5 | kNone << 11);
  MenuItem *item = ItemAddress(window->menu, code);
  if (item->Flags & CHECKIT) {
    // Without MENUTOGGLE a second pick leaves the mark on.
    if (item->Flags & MENUTOGGLE)
      item->Flags ^= CHECKED;
    else
      item->Flags |= CHECKED;
  }
  Send(window, IDCMP_MENUPICK, {.code = code});
}

// Upper and lower case count as the same. Zero and characters above 0xFF match nothing.
bool PickByKey(WindowRecord *window, uint32_t character) {
  return character && FindItem(window, [=](const MenuItem *item) {
           return item->Command && toupper(item->Command) == toupper(int(character & 0xFF)) && character < 0x100;
         });
}

bool ChooseMenuItem(Window *window, const char *label) {
  Change change;
  return FindItem(Record(window), [=](const MenuItem *item) { return std::string_view(item->Label) == label; });
}

bool SetMenuStrip(Window *window, Menu *menu) {
  Change change;
  // Open menus hold pointers into the old strip, so they go before it is replaced.
  DropMenus(Record(window));
  Record(window)->menu = menu;
  return true;
}
void ClearMenuStrip(Window *window) { SetMenuStrip(window, nullptr); }

// Undoes the packing of PickItem: 0xF841 leads to menu 1, item 2, and subitem 31 means the item
// itself. Numbers past the end of a chain give null.
MenuItem *ItemAddress(Menu *menu, uint16_t code) {
  if (code == MENUNULL) return nullptr;
  for (int number = code & 31; menu && number; --number) menu = menu->NextMenu;
  MenuItem *item = menu ? ItemNumber(menu, code >> 5 & 63) : nullptr;
  int sub = code >> 11;
  if (sub == kNone || !item) return item;
  for (item = item->SubItem; item && sub; --sub) item = item->NextItem;
  return item;
}
}  // namespace morphos
