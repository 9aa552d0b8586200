// The menu of each window. The thread that started video.
#include <proto/gadtools.h>
#include <vyr3/init.h>

#include "morphos_p.h"

enum MenuChoice : intptr_t { kProject = 16, kAbout = 17, kIconify = 19, kQuit = 20, kMuteSound = 21 };

static NewMenu Entry(uint8_t type, const char *label, const char *key = nullptr, intptr_t choice = 0,
                     uint16_t flags = 0) {
  return {type, label, key, flags, 0, reinterpret_cast<void *>(choice)};
}

void MOS_RemoveMenu(MOS_WindowData *data) {
  if (data->menu) {
    MOS_TRACE("ClearMenuStrip and FreeMenus");
    if (data->win) ClearMenuStrip(data->win);
    FreeMenus(data->menu);
    data->menu = nullptr;
  }
  if (data->visual_info) MOS_TRACE("FreeVisualInfo");
  FreeVisualInfo(data->visual_info);
  data->visual_info = nullptr;
}

void MOS_AddMenu(MOS_VideoData *driver, MOS_WindowData *data) {
  const NewMenu entries[] = {Entry(NM_TITLE, "Project", nullptr, kProject),
                             Entry(NM_ITEM, "About VYR3", "A", kAbout),
                             Entry(NM_ITEM, NM_BARLABEL),
                             Entry(NM_ITEM, "Mute Sound", "M", kMuteSound, CHECKIT | MENUTOGGLE),
                             Entry(NM_ITEM, "Iconify", "I", kIconify),
                             Entry(NM_ITEM, NM_BARLABEL),
                             Entry(NM_ITEM, "Quit", "Q", kQuit),
                             Entry(NM_END, nullptr)};
  data->visual_info = GetVisualInfoA(driver->public_screen, nullptr);
  if (!data->visual_info) return MOS_TRACE("Failed GetVisualInfoA");
  data->menu = CreateMenusA(entries, nullptr);
  if (data->menu && LayoutMenusA(data->menu, data->visual_info, nullptr)) {
    MOS_TRACE("Menu OK");
    if (!SetMenuStrip(data->win, data->menu)) MOS_TRACE("Failed SetMenuStrip");
    return;
  }
  if (data->menu) MOS_TRACE("Menu ERROR");
  MOS_RemoveMenu(data);
}

static void ShowAbout(Window *win) {
  int version = VYR_GetVersion();
  const uintptr_t numbers[] = {uintptr_t(version / 1000000), uintptr_t(version / 1000 % 1000),
                               uintptr_t(version % 1000)};
  EasyStruct request;
  request.es_Title = "About VYR3";
  request.es_TextFormat = "VYR3 version %ld.%ld.%ld";
  request.es_GadgetFormat = "OK";
  EasyRequestArgs(win, &request, nullptr, numbers);
}

void MOS_HandleMenu(VYR_VideoDevice *device, VYR_Window *window, uint16_t code) {
  MOS_WindowData *data = DriverData(window);
  const MenuItem *item = data->win && data->menu ? ItemAddress(data->menu, code) : nullptr;
  if (!item) return;
  switch (intptr_t(item->UserData)) {
    case kAbout:
      return ShowAbout(data->win);
    case kIconify:
      return MOS_IconifyWindow(device, window);
    case kQuit:  // the window, not the program
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_CLOSE_REQUESTED, 0, 0);
      return;
    case kMuteSound:
      return kMenuActions.mute_sound(item->Flags & CHECKED);
  }
}
