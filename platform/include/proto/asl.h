// asl.library: requesters for files. Any task; AslRequest waits for the user.
#pragma once
#include <proto/tags.h>
#include <proto/workbench.h>

inline namespace morphos {

enum : uint32_t { ASL_FileRequest = 0 };
enum : uint32_t {  // texts are copied
  ASLFR_TitleText = 0x80080001,
  ASLFR_Window = 0x80080002,  // opens on its screen; it may be closed already
  ASLFR_InitialFile = 0x80080008,
  ASLFR_InitialDrawer = 0x80080009,
  ASLFR_InitialPattern = 0x8008000A,
  ASLFR_PositiveText = 0x80080012,
  ASLFR_NegativeText = 0x80080013,
  ASLFR_PrivateIDCMP = 0x8008002A,
  ASLFR_DoSaveMode = 0x8008002C,
  ASLFR_DoMultiSelect = 0x8008002D,
  ASLFR_DoPatterns = 0x8008002E,  // the user may change the pattern
  ASLFR_DrawersOnly = 0x8008002F
};

struct FileRequester {
  const char *fr_File = "", *fr_Drawer = "";  // what was chosen
  int32_t fr_NumArgs = 0;                     // above 0 only for several files; without locks
  const WBArg *fr_ArgList = nullptr;
};

#pragma GCC visibility push(default)

void *AllocAslRequest(uint32_t type, const TagItem *tags);  // null without memory
bool AslRequest(void *requester, const TagItem *tags);      // false: cancelled, or there is no screen
void AbortAslRequest(void *requester);                      // as if the user cancelled, also before it opens
void FreeAslRequest(void *requester);

#pragma GCC visibility pop
}  // namespace morphos
