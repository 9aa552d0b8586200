// Windows that a device draws into. Any thread, but for each command buffer one.
#include <algorithm>

#include "command_buffer.h"
#include "core/objects.h"

// Checks what the application passes, then hands the call to the driver through the function
// pointers in the device. Calls that take a device and a window go through Check first, so a bad
// handle stops them before the driver is asked. The checks of enum values act only in debug mode.
// Both ways to acquire a swapchain texture share Acquire, which starts from a command buffer and
// notes there that a texture was handed out.
static bool CheckWindow(const VYR_Window *window) { return CheckObject(window, VYR_OBJECT_WINDOW, "window"); }
static bool Check(const VYR_GPUDevice *device, const VYR_Window *window) {
  return HasDevice(device) && CheckWindow(window);
}
// Values 0 to 3 pass. 4 is reported in debug mode and otherwise goes on to the driver. The default
// argument is filled in where the call stands, so the report names the public function instead of
// this helper.
static bool CheckComposition(const VYR_GPUDevice *device, uint32_t composition,
                             const char *function = __builtin_FUNCTION()) {
  return !device->debug_mode || composition < 4 || Misuse<"Invalid swapchain composition enum!">(function);
}
static bool CheckPresentMode(const VYR_GPUDevice *device, uint32_t mode, const char *function = __builtin_FUNCTION()) {
  return !device->debug_mode || mode < 3 || Misuse<"Invalid present mode enum!">(function);
}

bool VYR_ClaimWindowForGPUDevice(VYR_GPUDevice *device, VYR_Window *window) {
  if (!Check(device, window)) return false;
  if (VYR_GetWindowFlags(window) & VYR_WINDOW_TRANSPARENT)
    return VYR_SetError("The GPU API doesn't support transparent windows");
  return device->claim_window(device->driver_data, window);
}
void VYR_ReleaseWindowFromGPUDevice(VYR_GPUDevice *device, VYR_Window *window) {
  if (Check(device, window)) device->release_window(device->driver_data, window);
}

bool VYR_WindowSupportsGPUSwapchainComposition(VYR_GPUDevice *device, VYR_Window *window,
                                               VYR_GPUSwapchainComposition composition) {
  // Check comes first because CheckComposition reads the device.
  return Check(device, window) && CheckComposition(device, composition) &&
         device->supports_swapchain_composition(device->driver_data, window, composition);
}
bool VYR_WindowSupportsGPUPresentMode(VYR_GPUDevice *device, VYR_Window *window, VYR_GPUPresentMode present_mode) {
  return Check(device, window) && CheckPresentMode(device, present_mode) &&
         device->supports_present_mode(device->driver_data, window, present_mode);
}
bool VYR_SetGPUSwapchainParameters(VYR_GPUDevice *device, VYR_Window *window, VYR_GPUSwapchainComposition composition,
                                   VYR_GPUPresentMode present_mode) {
  return Check(device, window) && CheckComposition(device, composition) && CheckPresentMode(device, present_mode) &&
         device->set_swapchain_parameters(device->driver_data, window, composition, present_mode);
}

bool VYR_SetGPUAllowedFramesInFlight(VYR_GPUDevice *device, uint32_t count) {
  if (!HasDevice(device)) return false;
  // A count out of range is corrected, not refused: 0 becomes 1 and 5 becomes 3. Debug mode
  // reports it too, but the driver still gets the corrected number.
  uint32_t allowed = std::clamp(count, 1u, 3u);
  if (device->debug_mode && allowed != count) Misuse<"allowed_frames_in_flight value must be between 1 and 3!">();
  return device->set_allowed_frames_in_flight(device->driver_data, allowed);
}

VYR_GPUTextureFormat VYR_GetGPUSwapchainTextureFormat(VYR_GPUDevice *device, VYR_Window *window) {
  return Check(device, window) ? device->get_swapchain_texture_format(device->driver_data, window) : 0;
}
bool VYR_WaitForGPUSwapchain(VYR_GPUDevice *device, VYR_Window *window) {
  return Check(device, window) && device->wait_for_swapchain(device->driver_data, window);
}

// Which driver function to call comes in as a pointer to a member, so the waiting way and the
// other one run the same checks. It is read from the buffer's own device.
static bool Acquire(VYR_GPUCommandBuffer *buffer, VYR_Window *window, VYR_GPUTexture **texture,
                    decltype(GPUOperations::acquire_swapchain_texture) GPUOperations::*acquire,
                    const char *function = __builtin_FUNCTION()) {
  if (!buffer) return InvalidParameter("command_buffer");
  if (!CheckWindow(window)) return false;
  if (!texture) return InvalidParameter("swapchain_texture");
  if (!IsOpen(buffer, function)) return false;
  if (InDebugMode(buffer) && buffer->InPass())
    return Misuse<"Cannot acquire a swapchain texture during a pass!">(function);
  *texture = nullptr;
  // The result and the texture are two answers: true with a null texture is passed on as it is.
  // Clearing it beforehand keeps an old pointer of the caller from looking like a new texture.
  bool acquired = (buffer->device->*acquire)(buffer, window, texture);
  // Only a texture really handed out marks the buffer.
  if (*texture) buffer->swapchain_texture_acquired = true;
  return acquired;
}

bool VYR_AcquireGPUSwapchainTexture(VYR_GPUCommandBuffer *command_buffer, VYR_Window *window,
                                    VYR_GPUTexture **swapchain_texture) {
  return Acquire(command_buffer, window, swapchain_texture, &GPUOperations::acquire_swapchain_texture);
}
bool VYR_WaitAndAcquireGPUSwapchainTexture(VYR_GPUCommandBuffer *command_buffer, VYR_Window *window,
                                           VYR_GPUTexture **swapchain_texture) {
  return Acquire(command_buffer, window, swapchain_texture, &GPUOperations::wait_and_acquire_swapchain_texture);
}
