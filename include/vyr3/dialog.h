/* Dialogs for choosing files and folders. The functions return at once; the answer comes to the callback, on a thread
   of the dialog's own: push an event to go on in yours. Call them on the thread that started video. */
#ifndef VYR_DIALOG_H
#define VYR_DIALOG_H
#include <stdbool.h>
#include <vyr3/properties.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

/* {"Pictures", "png;jpg"}: extensions without their dot, or "*" for all files. The dialog shows what any of its filters
   allows. */
typedef struct VYR_DialogFileFilter {
  const char *name;
  const char *pattern;
} VYR_DialogFileFilter;

/* What was chosen, then NULL: nothing, if the user cancelled. filelist itself is NULL when there was no dialog:
   VYR_GetError tells why. It is valid during the call. filter is always -1 here. Dialogs that are open when video ends
   are cancelled; VYR_Quit waits for their callbacks. */
typedef void (*VYR_DialogFileCallback)(void *userdata, const char *const *filelist, int filter);

/* window may be NULL: the one that the dialog belongs to. default_location may be NULL: a file, or a folder with a "/"
   at its end. Filters are copied. */
void VYR_ShowOpenFileDialog(VYR_DialogFileCallback callback, void *userdata, VYR_Window *window,
                            const VYR_DialogFileFilter *filters, int nfilters, const char *default_location,
                            bool allow_many);
void VYR_ShowSaveFileDialog(VYR_DialogFileCallback callback, void *userdata, VYR_Window *window,
                            const VYR_DialogFileFilter *filters, int nfilters, const char *default_location);
void VYR_ShowOpenFolderDialog(VYR_DialogFileCallback callback, void *userdata, VYR_Window *window,
                              const char *default_location, bool allow_many);

typedef enum VYR_FileDialogType {
  VYR_FILEDIALOG_OPENFILE,
  VYR_FILEDIALOG_SAVEFILE,
  VYR_FILEDIALOG_OPENFOLDER
} VYR_FileDialogType;

#define VYR_PROP_FILE_DIALOG_FILTERS_POINTER "VYR.filedialog.filters"
#define VYR_PROP_FILE_DIALOG_NFILTERS_NUMBER "VYR.filedialog.nfilters"
#define VYR_PROP_FILE_DIALOG_WINDOW_POINTER "VYR.filedialog.window"
#define VYR_PROP_FILE_DIALOG_LOCATION_STRING "VYR.filedialog.location"
#define VYR_PROP_FILE_DIALOG_MANY_BOOLEAN "VYR.filedialog.many"
#define VYR_PROP_FILE_DIALOG_TITLE_STRING "VYR.filedialog.title"
#define VYR_PROP_FILE_DIALOG_ACCEPT_STRING "VYR.filedialog.accept" /* the buttons' texts */
#define VYR_PROP_FILE_DIALOG_CANCEL_STRING "VYR.filedialog.cancel"
void VYR_ShowFileDialogWithProperties(VYR_FileDialogType type, VYR_DialogFileCallback callback, void *userdata,
                                      VYR_PropertiesID props);

#ifdef __cplusplus
}
#endif
#endif
