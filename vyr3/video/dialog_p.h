// The system's file dialog, behind the checks of dialog.cpp. The video thread.
#pragma once
#include <vyr3/dialog.h>

// Copies what it needs of the properties. Every failure reaches the callback, too.
void VYR_SYS_ShowFileDialog(VYR_FileDialogType type, VYR_DialogFileCallback callback, void *userdata,
                            VYR_PropertiesID props);
