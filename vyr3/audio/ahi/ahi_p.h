// Inside vyr3 only: for the menus of windows.
#pragma once

void MOS_SetAudioMuted(bool muted);  // what all devices play from now on
