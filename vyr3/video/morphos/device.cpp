// The MorphOS video driver: its start and end. The thread that starts video.
#include <proto/charsets.h>
#include <proto/dos.h>
#include <proto/icon.h>
#include <vyr3/environment.h>
#include <vyr3/hints.h>
#include <vyr3/string.h>
#include <vyr3/thread.h>

#include <new>
#include <string_view>

#include "base/owner.h"
#include "morphos_p.h"

bool MOS_InitPort(MsgPort *port) {
  port->task = FindTask(nullptr);
  port->signal = int8_t(AllocSignal(-1));
  return port->signal >= 0;
}

MsgPort *MOS_GetUserPort() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device && device->driver_data ? &DriverData(device)->user_port : nullptr;
}

static bool OpenInput(MOS_VideoData *data) {
  data->input_port = CreateMsgPort();
  if (!data->input_port) return VYR_SetError("Couldn't allocate input port");
  data->input_request = static_cast<IOStdReq *>(CreateIORequest(data->input_port, sizeof(IOStdReq)));
  if (!data->input_request) return VYR_SetError("Couldn't allocate input request");
  if (!OpenDevice("input.device", 0, data->input_request, 0)) return true;
  DeleteIORequest(data->input_request);
  data->input_request = nullptr;
  return VYR_SetError("Couldn't open input.device");
}

static bool MakePorts(MOS_VideoData *data) {
  if (!MOS_InitPort(&data->notify_port)) return VYR_SetError("Couldn't create ScreenNotifyPort");
  if (!MOS_InitPort(&data->broker_port)) return VYR_SetError("Couldn't create BrokerPort");
  if (!MOS_InitPort(&data->app_port)) return VYR_SetError("Couldn't create appMsgPort");
  if (!MOS_InitPort(&data->user_port)) return VYR_SetError("Couldn't create userPort");
  return true;
}

// Without these the event core polls.
static bool PrepareWaiting(MOS_VideoData *data) {
  data->wakeup_signal = AllocSignal(-1);
  if (data->wakeup_signal < 0 || !MOS_InitPort(&data->timer_port)) return false;
  data->timer_request.reply_port = &data->timer_port;
  data->timer_request.length = sizeof data->timer_request;
  data->timer_request.type = NT_REPLYMSG;  // not in use
  return true;
}

static void LoadIcon(MOS_VideoData *data) {
  data->default_icon = GetDiskObject(data->app_name);
  if (!data->default_icon) data->default_icon = GetDiskObject("ENVARC:Sys/def_VYR");
  if (!data->default_icon) return;
  data->default_icon->current_x = data->default_icon->current_y = NO_ICON_POSITION;
  data->default_icon->type = 0;
}

static void MOS_InitBroker(MOS_VideoData *data) {
  MOS_TRACE_ENTRY();
  const char *title = FilePart(data->app_name);
  if (!title || !*title) title = "VYR3";
  data->new_broker.name = data->new_broker.title = title;
  data->new_broker.description = "VYR3";
  data->new_broker.flags = COF_SHOW_HIDE;
  data->new_broker.port = &data->broker_port;
  data->broker = CxBroker(&data->new_broker, nullptr);
  if (data->broker) ActivateCxObj(data->broker, 1);
}

static void ReplyAll(MsgPort *port) {
  if (port->signal < 0) return;
  while (Message *message = GetMsg(port)) ReplyMsg(message);
}

static void FreePort(MsgPort *port) {
  ReplyAll(port);
  FreeSignal(port->signal);
  port->signal = -1;
}

static void FreeDriverData(MOS_VideoData *data) {
  DeleteCxObjAll(data->broker);
  MOS_LeaveClipboard(data);
  if (data->input_request) CloseDevice(data->input_request);
  DeleteIORequest(data->input_request);
  DeleteMsgPort(data->input_port);
  for (MsgPort *port : {&data->broker_port, &data->app_port, &data->user_port, &data->timer_port}) FreePort(port);
  FreeSignal(data->wakeup_signal);
  FreeDiskObject(data->default_icon);
  VYR_FreeMemory(data->app_name);
  // The Workbench may refuse to let go of its client. It then goes on to write to the port: that has to stay.
  if (data->workbench_client) {
    data->notify_port.flags = PA_IGNORE;
    FreeSignal(data->notify_port.signal);
    return;
  }
  FreePort(&data->notify_port);
  data->~MOS_VideoData();
  VYR_FreeMemory(data);
}

static void MOS_DeleteDevice(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  if (!device) return;
  MOS_VideoData *data = DriverData(device);
  if (data && data->pumps) {
    data->ended = true;
    return;
  }
  if (data) FreeDriverData(data);
  VYR_FreeMemory(device);
}

static bool MOS_SuspendScreenSaver(VYR_VideoDevice *device) {
  MOS_VideoData *data = DriverData(device);
  bool suspend = device->suspend_screensaver;
  MOS_TRACE("Screen 0x%08lx, suspend %ld", long(data->public_screen), long(suspend));
  if (!suspend && !data->screensaver_suspend_count) return true;
  data->screensaver_suspend_count += suspend ? 1 : -1;
  if (data->public_screen) MOS_StopBlanker(data->public_screen, suspend);
  return true;
}

static void SetHintIfUnset(const char *name, const char *value) {
  if (!VYR_GetHint(name)) VYR_SetHint(name, value);
}

static void LowerPriorityIfAsked() {
  constexpr const char *kName = "VYR3_THREAD_PRIORITY_POLICY";
  const char *set = VYR_LookupEnvironmentVariable(kName);
  OwnedMemory<char> global(set ? nullptr : MOS_GetEnv(kName));
  std::string_view policy = set ? set : global ? global.Get() : "";
  if (policy == "-1") VYR_SetCurrentThreadPriority(VYR_THREAD_PRIORITY_LOW);
}

// What the user chose for all programs.
static void TakeRenderSettings() {
  OwnedMemory<char> driver(MOS_GetEnv("VYR3_HINT_RENDER_DRIVER"));
  if (driver && *driver) {
    std::string_view name = driver.Get();
    VYR_SetHint("VYR_RENDER_DRIVER", name == "opengl"    ? "opengl,software"
                                     : name == "overlay" ? "overlay,software"
                                                         : "software");
  }
  OwnedMemory<char> vsync(MOS_GetEnv("VYR3_HINT_RENDER_VSYNC"));
  if (vsync && *vsync) VYR_SetHint("VYR_RENDER_VSYNC", vsync.Get() == std::string_view("1") ? "1" : "0");
}

static bool MOS_VideoInit(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  if (!MOS_InitModes(device)) return VYR_SetError("Failed to initialize modes");
  MOS_MapRawKey();
  MOS_InitMouse();
  VYR_SetHint("VYR_VIDEO_MINIMIZE_ON_FOCUS_LOSS", "0");
  VYR_SetHint("VYR_POLL_SENTINEL", "0");
  SetHintIfUnset("VYR_FRAMEBUFFER_ACCELERATION", "0");
  SetHintIfUnset("VYR_INVALID_PARAM_CHECKS", "1");
  LowerPriorityIfAsked();
  TakeRenderSettings();
  // Where the processor has to do it all, OpenGL is there for those who ask, and the software renderer is faster.
  if (!MOS_HasHardware3D(device)) VYR_SetHintWithPriority("VYR_RENDER_DRIVER", "software", VYR_HINT_DEFAULT);
  return true;
}

static void MOS_VideoQuit(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  MOS_AbortFileDialogs();
  MOS_CloseWindows(device, nullptr);
  MOS_CloseDisplay(device, false);
  MOS_QuitMouse();
}

static constexpr FramebufferOperations kFramebuffer = {MOS_CreateWindowFramebuffer, MOS_UpdateWindowFramebuffer,
                                                       MOS_DestroyWindowFramebuffer};

static void InstallOperations(VYR_VideoDevice *device) {
  device->video_init = MOS_VideoInit;
  device->video_quit = MOS_VideoQuit;
  device->get_display_bounds = MOS_GetDisplayBounds;
  device->get_display_usable_bounds = MOS_GetDisplayUsableBounds;
  device->get_display_modes = MOS_GetDisplayModes;
  device->set_display_mode = MOS_SetDisplayMode;
  device->get_display_for_window = MOS_GetDisplayForWindow;
  device->suspend_screen_saver = MOS_SuspendScreenSaver;
  device->pump_events = MOS_PumpEvents;
  device->set_clipboard_text = MOS_SetClipboardText;
  device->get_clipboard_text = MOS_GetClipboardText;
  device->has_clipboard_text = MOS_HasClipboardText;
  device->update_clipboard = MOS_ReportClipboard;
  device->create_window = MOS_CreateWindow;
  device->destroy_window = MOS_DestroyWindow;
  device->set_window_title = MOS_SetWindowTitle;
  device->set_window_icon = MOS_SetWindowIcon;
  device->set_window_position = MOS_SetWindowPosition;
  device->set_window_size = MOS_SetWindowSize;
  device->set_window_minimum_size = device->set_window_maximum_size = MOS_SetWindowMinMaxSize;
  device->get_window_borders_size = MOS_GetWindowBordersSize;
  device->set_window_opacity = MOS_SetWindowOpacity;
  device->show_window = MOS_ShowWindow;
  device->hide_window = MOS_HideWindow;
  device->raise_window = MOS_RaiseWindow;
  device->maximize_window = MOS_MaximizeWindow;
  device->minimize_window = MOS_MinimizeWindow;
  device->restore_window = MOS_RestoreWindow;
  device->set_window_bordered = device->set_window_resizable = device->set_window_always_on_top = MOS_ChangeWindowStyle;
  device->set_window_fullscreen = MOS_SetWindowFullscreen;
  device->set_window_mouse_grab = MOS_SetWindowGrab;
  device->flash_window = MOS_FlashWindow;
  device->sync_window = MOS_SyncWindow;
  device->set_window_hit_test = MOS_UnsupportedWindowOp;
  device->framebuffer = &kFramebuffer;
  device->gl_load_library = MOS_GL_LoadLibrary;
  device->gl_get_proc_address = MOS_GL_GetProcAddress;
  device->gl_unload_library = MOS_GL_UnloadLibrary;
  device->gl_create_context = MOS_GL_CreateContext;
  device->gl_make_current = MOS_GL_MakeCurrent;
  device->gl_set_swap_interval = MOS_GL_SetSwapInterval;
  device->gl_get_swap_interval = MOS_GL_GetSwapInterval;
  device->gl_swap_window = MOS_GL_SwapWindow;
  device->gl_destroy_context = MOS_GL_DestroyContext;
  device->free_device = MOS_DeleteDevice;
}

static bool BuildDriver(VYR_VideoDevice *device) {
  MOS_VideoData *data = DriverData(device);
  if (!OpenInput(data) || !MakePorts(data)) return false;
  data->owner_task = FindTask(nullptr);
  const char *name = data->owner_task->name;
  data->app_name = VYR_DuplicateString(name && *name ? name : "VYR3");
  if (!data->app_name) return false;
  LoadIcon(data);
  MOS_InitBroker(data);
  InstallOperations(device);
  if (PrepareWaiting(data)) {
    device->wait_event_timeout = MOS_WaitEventTimeout;
    device->send_wakeup_event = MOS_SendWakeupEvent;
  }
  MOS_WatchClipboard(data);
  SetSignal(0, kBreakSignals);
  return true;
}

static VYR_VideoDevice *MOS_CreateDevice() {
  MOS_TRACE_ENTRY();
  auto *device = AllocateVideoDevice();
  if (!device) return nullptr;
  void *data = VYR_AllocateMemory(sizeof(MOS_VideoData));
  if (data) device->driver_data = new (data) MOS_VideoData();
  if (data && BuildDriver(device)) return device;
  MOS_DeleteDevice(device);
  return nullptr;
}

const VYR_VideoBootstrap kMorphOSVideo = {"MorphOS", "VYR MorphOS video driver", MOS_CreateDevice, MOS_ShowMessageBox,
                                          false};
