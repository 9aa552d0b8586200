// Devices, fences, and what drivers there are: none yet. Any thread.
#include "base/errors.h"
#include "gpu_p.h"
#include "misuse.h"

// Refuses to create devices, as there are no drivers, and forwards calls on an existing device to
// its table of functions. HasDevice comes first in each of those calls; when it fails, the caller
// gets false, null or 0 and the driver isn't reached.
static bool NoDriver() { return VYR_SetError("VYR not built with GPU support"); }

VYR_GPUDevice *VYR_CreateGPUDevice(VYR_GPUShaderFormat, bool, const char *) { return NoDriver(), nullptr; }
VYR_GPUDevice *VYR_CreateGPUDeviceWithProperties(VYR_PropertiesID) { return NoDriver(), nullptr; }
bool VYR_GPUSupportsShaderFormats(VYR_GPUShaderFormat, const char *) { return NoDriver(); }
bool VYR_GPUSupportsProperties(VYR_PropertiesID) { return NoDriver(); }
int VYR_GetNumGPUDrivers() { return 0; }
// With a count of 0 no index can be valid, so the number isn't even looked at.
const char *VYR_GetGPUDriver(int) { return InvalidParameter("index"), nullptr; }

// Takes the device itself, not driver_data, because the driver frees the record as well.
void VYR_DestroyGPUDevice(VYR_GPUDevice *device) {
  if (HasDevice(device)) device->destroy_device(device);
}
VYR_PropertiesID VYR_GetGPUDeviceProperties(VYR_GPUDevice *device) {
  return HasDevice(device) ? device->get_device_properties(device) : 0;
}
const char *VYR_GetGPUDeviceDriver(VYR_GPUDevice *device) { return HasDevice(device) ? device->driver_name : nullptr; }
VYR_GPUShaderFormat VYR_GetGPUShaderFormats(VYR_GPUDevice *device) {
  return HasDevice(device) ? device->shader_formats : 0;
}

bool VYR_WaitForGPUIdle(VYR_GPUDevice *device) { return HasDevice(device) && device->wait(device->driver_data); }

bool VYR_WaitForGPUFences(VYR_GPUDevice *device, bool wait_all, VYR_GPUFence *const *fences, uint32_t num_fences) {
  if (!HasDevice(device)) return false;
  // Nothing to wait for counts as success, even with a null array. The driver relies on a count of
  // at least 1.
  if (!num_fences) return true;
  for (uint32_t i = 0; i < num_fences; ++i) {
    // The whole array is checked before any waiting starts.
    if (!fences || !fences[i]) return InvalidParameter("fences");
  }
  return device->wait_for_fences(device->driver_data, wait_all, fences, num_fences);
}

bool VYR_QueryGPUFence(VYR_GPUDevice *device, VYR_GPUFence *fence) {
  if (!HasDevice(device)) return false;
  return fence ? device->query_fence(device->driver_data, fence) : InvalidParameter("fence");
}

// A null fence is ignored without an error, unlike in VYR_QueryGPUFence.
void VYR_ReleaseGPUFence(VYR_GPUDevice *device, VYR_GPUFence *fence) {
  if (HasDevice(device) && fence) device->release_fence(device->driver_data, fence);
}
