// Dialogs for files: checks what the application asks for, and hands it to the system's. The video thread.
#include "dialog_p.h"

#include "base/errors.h"

// Turns the calls for opening files, saving files and choosing folders into one general form, a
// set of properties, and hands it to the system's dialog once it has been checked. Each call fills
// a short-lived Request and ends with its Show, which leads to VYR_ShowFileDialogWithProperties,
// also open to callers that build the properties themselves. A failure found here reaches the
// callback as a null list and -1.
static bool CheckRequest(int type, VYR_PropertiesID props) {
  auto *filters = static_cast<const VYR_DialogFileFilter *>(
      VYR_GetPointerProperty(props, VYR_PROP_FILE_DIALOG_FILTERS_POINTER, nullptr));
  int count = int(VYR_GetNumberProperty(props, VYR_PROP_FILE_DIALOG_NFILTERS_NUMBER, -1));
  // -1 stands for a count that was never set, which is an error only beside a filter pointer.
  // Without filters the count doesn't matter, because VYR_ValidateFilters skips its loop.
  if (filters && count == -1)
    return VYR_SetError("Set filter pointers, but didn't set number of filters (VYR_PROP_FILE_DIALOG_NFILTERS_NUMBER)");
  if (const char *fault = VYR_ValidateFilters(filters, count))
    return VYR_SetError("Invalid dialog file filters: %s", fault);
  return (type >= VYR_FILEDIALOG_OPENFILE && type <= VYR_FILEDIALOG_OPENFOLDER) ||
         VYR_SetError("Unsupported file dialog type: %d", type);
}

void VYR_ShowFileDialogWithProperties(VYR_FileDialogType type, VYR_DialogFileCallback callback, void *userdata,
                                      VYR_PropertiesID props) {
  // Without a callback there is nobody to give a result or a failure to, so nothing is checked or
  // shown.
  if (!callback) return;
  if (CheckRequest(type, props))
    VYR_SYS_ShowFileDialog(type, callback, userdata, props);
  else
    callback(userdata, nullptr, -1);
}

namespace {
// The properties of one call; the dialog copies what it needs.
class Request {
 public:
  Request(VYR_Window *window, const char *location) : props_(VYR_CreateProperties()) {
    VYR_SetPointerProperty(props_, VYR_PROP_FILE_DIALOG_WINDOW_POINTER, window);
    VYR_SetStringProperty(props_, VYR_PROP_FILE_DIALOG_LOCATION_STRING, location);
  }
  ~Request() { VYR_DestroyProperties(props_); }
  // A copy would destroy the same properties a second time.
  Request(const Request &) = delete;

  Request &Filters(const VYR_DialogFileFilter *filters, int count) {
    VYR_SetPointerProperty(props_, VYR_PROP_FILE_DIALOG_FILTERS_POINTER, const_cast<VYR_DialogFileFilter *>(filters));
    VYR_SetNumberProperty(props_, VYR_PROP_FILE_DIALOG_NFILTERS_NUMBER, count);
    return *this;
  }
  Request &Many(bool many) { return VYR_SetBooleanProperty(props_, VYR_PROP_FILE_DIALOG_MANY_BOOLEAN, many), *this; }
  void Show(VYR_FileDialogType type, VYR_DialogFileCallback callback, void *userdata) {
    // Without properties the dialog couldn't learn what was asked for, so the failed creation is
    // reported here.
    if (callback && !props_) return callback(userdata, nullptr, -1);
    VYR_ShowFileDialogWithProperties(type, callback, userdata, props_);
  }

 private:
  VYR_PropertiesID props_;
};
}  // namespace

void VYR_ShowOpenFileDialog(VYR_DialogFileCallback callback, void *userdata, VYR_Window *window,
                            const VYR_DialogFileFilter *filters, int nfilters, const char *default_location,
                            bool allow_many) {
  // The temporary lives until the end of the full expression, so the properties outlast Show and
  // are destroyed right after it, even if the dialog is still open.
  Request(window, default_location)
      .Filters(filters, nfilters)
      .Many(allow_many)
      .Show(VYR_FILEDIALOG_OPENFILE, callback, userdata);
}
void VYR_ShowSaveFileDialog(VYR_DialogFileCallback callback, void *userdata, VYR_Window *window,
                            const VYR_DialogFileFilter *filters, int nfilters, const char *default_location) {
  Request(window, default_location).Filters(filters, nfilters).Show(VYR_FILEDIALOG_SAVEFILE, callback, userdata);
}
void VYR_ShowOpenFolderDialog(VYR_DialogFileCallback callback, void *userdata, VYR_Window *window,
                              const char *default_location, bool allow_many) {
  Request(window, default_location).Many(allow_many).Show(VYR_FILEDIALOG_OPENFOLDER, callback, userdata);
}
