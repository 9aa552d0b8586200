// File dialogs: the system's requester on a thread of its own.
#include <proto/asl.h>
#include <vyr3/thread.h>

#include <cstring>

#include "base/errors.h"
#include "base/list.h"
#include "base/owner.h"
#include "base/paths.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "morphos_p.h"
#include "system/resources_p.h"
#include "video/dialog_p.h"

namespace {
// Belongs to its thread once that runs.
struct MOS_FileDialogRequest {
  char *pattern;  // null: all files
  char *title, *accept, *cancel, *file, *drawer;
  bool do_patterns, many, save, folder;
  Window *window;  // may be closed meanwhile: the requester then opens without it
  VYR_DialogFileCallback callback;
  void *userdata;

  // Guarded by the lock of OpenDialogs.
  MOS_FileDialogRequest *next;
  void *requester;  // while the user may see it
  // Never taken back once set. A thread that hasn't shown its requester yet learns of it from
  // SetRequester.
  bool aborted;
};

// Those that haven't ended yet. Their threads may outlive video.
struct OpenDialogs {
  Semaphore lock;
  MOS_FileDialogRequest *first = nullptr;
};
PerOpener<OpenDialogs> open_dialogs;

void Enlist(MOS_FileDialogRequest *request) {
  ObtainSemaphore(&open_dialogs->lock);
  request->next = open_dialogs->first;
  open_dialogs->first = request;
  ReleaseSemaphore(&open_dialogs->lock);
}
// Also called for requests that were never enlisted, when their creation failed halfway. The
// search then ends at null and nothing changes.
void TakeFromList(MOS_FileDialogRequest *request) {
  ObtainSemaphore(&open_dialogs->lock);
  // Walks along the links rather than the requests, so the first one needs no case of its own.
  MOS_FileDialogRequest **link = &open_dialogs->first;
  while (*link && *link != request) link = &(*link)->next;
  if (*link) *link = request->next;
  ReleaseSemaphore(&open_dialogs->lock);
}
// False when the dialog is no longer wanted.
bool SetRequester(MOS_FileDialogRequest *request, void *requester) {
  // Both steps share one lock. An abort before them shows in the result, and one after them finds
  // the requester in the list.
  ObtainSemaphore(&open_dialogs->lock);
  request->requester = requester;
  bool wanted = !request->aborted;
  ReleaseSemaphore(&open_dialogs->lock);
  return wanted;
}

void MOS_FreeFileDialogRequest(MOS_FileDialogRequest *request) {
  // Comes before anything is freed, so MOS_AbortFileDialogs can't come across a request that is
  // half gone.
  TakeFromList(request);
  for (char *text :
       {request->pattern, request->title, request->accept, request->cancel, request->file, request->drawer})
    VYR_FreeMemory(text);
  VYR_FreeMemory(request);
}
using OwnedRequest = Owner<MOS_FileDialogRequest, MOS_FreeFileDialogRequest>;

// Parts of a path, put together. A drawer ends with a separator before a name follows.
char *JoinName(const char *drawer, const char *name) {
  // "Work:Pics" and "a.png" give "Work:Pics/a.png". The result belongs to the caller and is null
  // when memory ran out.
  List<char> path;
  path.Append(drawer, strlen(drawer));
  if (NeedsSeparator(drawer)) path.Push('/');
  // The 1 takes the closing zero along.
  path.Append(name, strlen(name) + 1);
  return path.Failed() ? nullptr : path.Take();
}

// All extensions of all filters in the system's way: #?.(png|jpg). Null, and true, when one of them is for all files.
bool MakePattern(const VYR_DialogFileFilter *filters, int count, char **pattern) {
  constexpr FilterSyntax kSyntax = {"#?.(", "|", ")", "", "", "", "", "|", "", false};
  *pattern = nullptr;
  // No filters means all files: true with a null pattern. False therefore always means that the
  // conversion failed.
  bool all = !filters || count <= 0;
  // The requester gets a single pattern for all filters, so one "*" makes the others pointless.
  for (int i = 0; i < count && !all; ++i) all = !strcmp(filters[i].pattern, "*");
  auto no_name = [](const char *) { return VYR_DuplicateString(""); };
  return all || (*pattern = convert_filters(filters, count, no_name, kSyntax));
}

// Null stands for an error, a list that starts with null for a dialog without a choice, and
// anything else is the chosen paths with null at the end.
void Report(const MOS_FileDialogRequest &request, char **paths) {
  request.callback(request.userdata, const_cast<const char *const *>(paths), -1);
}

// The paths of what was chosen, then null.
bool ListPaths(const MOS_FileDialogRequest &request, const FileRequester &chosen, List<char *> &paths) {
  const char *drawer = chosen.fr_Drawer;
  // With several files chosen the names are in fr_ArgList. With no arguments there is one choice,
  // in fr_File, or the drawer itself for a folder dialog.
  for (int i = 0; i < chosen.fr_NumArgs; ++i) paths.Push(JoinName(drawer, chosen.fr_ArgList[i].name));
  if (!chosen.fr_NumArgs) paths.Push(request.folder ? VYR_DuplicateString(drawer) : JoinName(drawer, chosen.fr_File));
  paths.Push(nullptr);
  // A path that couldn't be built is a null in the list, so the first null must be the last entry.
  // If the second of two paths failed, the list is path, null, null: complete is 1, the count is
  // 3, and the result is false.
  size_t complete = 0;
  while (complete < paths.Count() && paths[complete]) ++complete;
  return !paths.Failed() && complete + 1 == paths.Count();
}

// The thread's function. It owns the request and frees it on every return, so the callback is the
// last to use its data.
int MOS_ShowDialog(void *data) {
  OwnedRequest request(static_cast<MOS_FileDialogRequest *>(data));
  MOS_TRACE("title '%s', accept '%s', cancel '%s', default_dir '%s', default_file '%s'", request->title,
            request->accept, request->cancel, request->drawer, request->file);
  MOS_TRACE("pattern '%s'", request->pattern ? request->pattern : "(all)");
  const TagItem tags[] = {Tag(ASLFR_Window, request->window),
                          Tag(ASLFR_TitleText, request->title),
                          Tag(ASLFR_PositiveText, request->accept),
                          Tag(ASLFR_NegativeText, request->cancel),
                          Tag(ASLFR_InitialFile, request->file),
                          Tag(ASLFR_InitialDrawer, request->drawer),
                          Tag(ASLFR_InitialPattern, request->pattern ? request->pattern : "#?"),
                          Tag(ASLFR_DoPatterns, request->do_patterns),
                          Tag(ASLFR_DoMultiSelect, request->many),
                          Tag(ASLFR_DoSaveMode, request->save),
                          Tag(ASLFR_DrawersOnly, request->folder),
                          Tag(ASLFR_PrivateIDCMP, true),
                          {TAG_DONE, 0}};
  auto *requester = static_cast<FileRequester *>(AllocAslRequest(ASL_FileRequest, tags));
  if (!requester) return VYR_SetOutOfMemoryError(), Report(*request, nullptr), 0;
  char *none = nullptr;
  List<char *> paths;
  // AslRequest waits for the user. It is skipped when the dialog was aborted before this point.
  bool chosen = SetRequester(request.Get(), requester) && AslRequest(requester, nullptr);
  // Must come before FreeAslRequest, or an abort could reach a requester that is gone.
  SetRequester(request.Get(), nullptr);
  if (!chosen) {
    // A cancelled dialog and an aborted one look the same to the callback.
    Report(*request, &none);
  } else if (MOS_TRACE("Drawer '%s', file '%s', args %d", requester->fr_Drawer, requester->fr_File,
                       int(requester->fr_NumArgs));
             ListPaths(*request, *requester, paths)) {
    Report(*request, paths.Data());
  } else {
    VYR_SetOutOfMemoryError();
    Report(*request, nullptr);
  }
  // The paths live only as long as the callback runs; it has to copy what it wants to keep.
  for (char *path : paths) VYR_FreeMemory(path);
  FreeAslRequest(requester);
  return 0;
}

bool Copy(const char *text, const char *fallback, char **copy) {
  // Gives whether the copy was made, so that calls can be chained with &&.
  return (*copy = VYR_DuplicateString(text ? text : fallback));
}

// A location is a file in a drawer, or a drawer when it ends like one.
bool SplitLocation(const char *location, char **drawer, char **file) {
  // For "Work:Pics/a.png" the name starts at 10, which gives the drawer "Work:Pics/" and the file
  // "a.png".
  const size_t name = LastNamePlace(location);
  return Copy(location + name, "", file) && (*drawer = VYR_DuplicateStringBounded(location, name));
}

// Copies all texts, because the thread may read them after the caller's properties are gone. If
// one copy fails, the owner frees those made so far and the result is null.
MOS_FileDialogRequest *MOS_CreateFileDialogRequest(VYR_FileDialogType type, VYR_PropertiesID props) {
  OwnedRequest request(AllocateRecord<MOS_FileDialogRequest>());
  if (!request) return nullptr;
  auto text = [props](const char *name) { return VYR_GetStringProperty(props, name, nullptr); };
  static constexpr const char *kTitles[] = {"Open file...", "Save file...", "Open folder..."};
  const char *location = text(VYR_PROP_FILE_DIALOG_LOCATION_STRING);
  if (!location) location = "";
  auto *filters = static_cast<const VYR_DialogFileFilter *>(
      VYR_GetPointerProperty(props, VYR_PROP_FILE_DIALOG_FILTERS_POINTER, nullptr));
  // A count without a filter array is ignored, so the array is never read when it is null.
  int count = filters ? int(VYR_GetNumberProperty(props, VYR_PROP_FILE_DIALOG_NFILTERS_NUMBER, 0)) : 0;
  request->folder = type == VYR_FILEDIALOG_OPENFOLDER;
  request->save = type != VYR_FILEDIALOG_OPENFILE;
  request->many = VYR_GetBooleanProperty(props, VYR_PROP_FILE_DIALOG_MANY_BOOLEAN, false);
  request->do_patterns = !request->folder && count > 0;
  bool located = request->folder ? Copy(location, "", &request->drawer) && Copy("", "", &request->file)
                                 : SplitLocation(location, &request->drawer, &request->file);
  // The type is the index into kTitles, so the titles must keep the order of the enumeration.
  bool complete = located && Copy(text(VYR_PROP_FILE_DIALOG_TITLE_STRING), kTitles[type], &request->title) &&
                  Copy(text(VYR_PROP_FILE_DIALOG_ACCEPT_STRING), "Ok", &request->accept) &&
                  Copy(text(VYR_PROP_FILE_DIALOG_CANCEL_STRING), "Cancel", &request->cancel) &&
                  (request->folder || MakePattern(filters, count, &request->pattern));
  return complete ? request.Take() : nullptr;
}

bool MOS_StartFileDialogThread(MOS_FileDialogRequest *request) {
  VYR_Thread *thread =
      VYR_CreateThread(MOS_ShowDialog, request->folder ? "VYR_ShowFolderDialog" : "VYR_ShowFileDialog", request);
  // The request may be freed already, as the new thread owns it. Nothing after the start may touch
  // it.
  VYR_DetachThread(thread);
  return thread;
}
}  // namespace

// Ends the dialogs that are shown and marks the others. The requests stay in the list until their
// own threads free them, and this doesn't wait for that.
void MOS_AbortFileDialogs() {
  ObtainSemaphore(&open_dialogs->lock);
  for (MOS_FileDialogRequest *request = open_dialogs->first; request; request = request->next) {
    request->aborted = true;
    if (request->requester) AbortAslRequest(request->requester);
  }
  ReleaseSemaphore(&open_dialogs->lock);
}

void VYR_SYS_ShowFileDialog(VYR_FileDialogType type, VYR_DialogFileCallback callback, void *userdata,
                            VYR_PropertiesID props) {
  // When the dialog can't start, the callback runs at once on the caller's thread with null. Once
  // started, it runs on the dialog's thread.
  if (!resources->base->asl) return VYR_SetError("asl.library 39 is not available"), callback(userdata, nullptr, -1);
  OwnedRequest request(MOS_CreateFileDialogRequest(type, props));
  if (!request) return callback(userdata, nullptr, -1);
  auto *window = static_cast<VYR_Window *>(VYR_GetPointerProperty(props, VYR_PROP_FILE_DIALOG_WINDOW_POINTER, nullptr));
  if (window) {
    request->window = static_cast<Window *>(
        VYR_GetPointerProperty(VYR_GetWindowProperties(window), "VYR.window.morphos.window", nullptr));
  }
  request->callback = callback;
  request->userdata = userdata;
  // Must come before the thread starts, which may end and leave the list at once. Enlisted later,
  // a freed request would stay in it.
  Enlist(request.Get());
  // A started thread has taken the request, so the owner lets go of it. Otherwise the owner takes
  // it off the list and frees it on return.
  if (MOS_StartFileDialogThread(request.Get()))
    request.Take();
  else
    callback(userdata, nullptr, -1);
}
