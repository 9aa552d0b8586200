// Copy passes: data between buffers, textures and the memory that both sides reach. One thread a command buffer.
#include "command_buffer.h"

// Opens and closes copy passes on a command buffer and, in between, hands transfers to the driver
// through the device's table of functions. The pass is a member of its command buffer, so
// beginning one allocates nothing and the pointer lives no longer than that buffer. Transfers go
// through Check first, which wants a running pass and both ends, and in debug mode also an object
// behind each end. The flag in_progress is written only in debug mode, so the rule of one pass at
// a time is tested only there.
VYR_GPUCopyPass *VYR_BeginGPUCopyPass(VYR_GPUCommandBuffer *command_buffer) {
  if (!command_buffer) return InvalidParameter("command_buffer"), nullptr;
  if (!IsOpen(command_buffer)) return nullptr;
  const bool debug = InDebugMode(command_buffer);
  // InPass covers render, compute and copy passes alike, so an open pass of another kind is
  // refused, too. Its flags are only kept in debug mode, hence the test of debug before it.
  if (debug && command_buffer->InPass()) return Misuse<"Cannot begin copy pass during another pass!">(), nullptr;
  command_buffer->device->begin_copy_pass(command_buffer);
  if (debug) command_buffer->copy_pass.in_progress = true;
  return &command_buffer->copy_pass;
}

void VYR_EndGPUCopyPass(VYR_GPUCopyPass *copy_pass) {
  if (!copy_pass) return void(InvalidParameter("copy_pass"));
  if (!InProgress(copy_pass)) return;
  copy_pass->command_buffer->device->end_copy_pass(copy_pass->command_buffer);
  // If the flag stayed set, InPass would remain true and debug mode would refuse the next pass on
  // this command buffer.
  if (InDebugMode(copy_pass->command_buffer)) copy_pass->in_progress = false;
}

// What the end of a transfer lies in.
static const void *HolderOf(const VYR_GPUTextureTransferInfo &end) { return end.transfer_buffer; }
// The overloads let one Check serve all pairs of ends. A new kind of end needs an overload here,
// or Check won't compile for it.
static const void *HolderOf(const VYR_GPUTransferBufferLocation &end) { return end.transfer_buffer; }
static const void *HolderOf(const VYR_GPUTextureRegion &end) { return end.texture; }
static const void *HolderOf(const VYR_GPUTextureLocation &end) { return end.texture; }
static const void *HolderOf(const VYR_GPUBufferRegion &end) { return end.buffer; }
static const void *HolderOf(const VYR_GPUBufferLocation &end) { return end.buffer; }

// Each caller brings its own two messages as template arguments. The default for function is
// evaluated where Check is called, so a report names the public function and not Check. Only a
// true result lets the transfer go to the driver.
template <Condition kNoSource, Condition kNoDestination, class Source, class Destination>
static bool Check(const VYR_GPUCopyPass *pass, const Source *source, const Destination *destination,
                  const char *function = __builtin_FUNCTION()) {
  if (!pass) return InvalidParameter("copy_pass");
  if (!source) return InvalidParameter("source");
  if (!destination) return InvalidParameter("destination");
  if (!InProgress(pass, function)) return false;
  // Null objects inside the ends are looked for in debug mode only; otherwise the ends reach the
  // driver as given.
  if (!InDebugMode(pass->command_buffer)) return true;
  if (!HolderOf(*source)) return Misuse<kNoSource>(function);
  // Misuse runs only if the destination's object is null, since || stops at a true left side.
  return HolderOf(*destination) || Misuse<kNoDestination>(function);
}

// The cycle flag is not read on this side, here or in the other transfers that take it: what it
// means is up to the driver.
void VYR_UploadToGPUTexture(VYR_GPUCopyPass *copy_pass, const VYR_GPUTextureTransferInfo *source,
                            const VYR_GPUTextureRegion *destination, bool cycle) {
  if (Check<"Source transfer buffer cannot be NULL!", "Destination texture cannot be NULL!">(copy_pass, source,
                                                                                             destination))
    copy_pass->command_buffer->device->upload_to_texture(copy_pass->command_buffer, source, destination, cycle);
}
void VYR_UploadToGPUBuffer(VYR_GPUCopyPass *copy_pass, const VYR_GPUTransferBufferLocation *source,
                           const VYR_GPUBufferRegion *destination, bool cycle) {
  if (Check<"Source transfer buffer cannot be NULL!", "Destination buffer cannot be NULL!">(copy_pass, source,
                                                                                            destination))
    copy_pass->command_buffer->device->upload_to_buffer(copy_pass->command_buffer, source, destination, cycle);
}

void VYR_CopyGPUTextureToTexture(VYR_GPUCopyPass *copy_pass, const VYR_GPUTextureLocation *source,
                                 const VYR_GPUTextureLocation *destination, uint32_t w, uint32_t h, uint32_t d,
                                 bool cycle) {
  if (!Check<"Source texture cannot be NULL!", "Destination texture cannot be NULL!">(copy_pass, source, destination))
    return;
  VYR_GPUCommandBuffer *buffer = copy_pass->command_buffer;
  // Debug mode has to be tested first: only there has Check made sure that both textures can be
  // read through. Equal block sizes are not enough, so RGBA8 to BGRA8 is refused although both
  // take 4 bytes.
  if (InDebugMode(buffer) && source->texture->info.format != destination->texture->info.format)
    return void(Misuse<"Source and destination textures must have the same format!">());
  buffer->device->copy_texture_to_texture(buffer, source, destination, w, h, d, cycle);
}
void VYR_CopyGPUBufferToBuffer(VYR_GPUCopyPass *copy_pass, const VYR_GPUBufferLocation *source,
                               const VYR_GPUBufferLocation *destination, uint32_t size, bool cycle) {
  if (Check<"Source buffer cannot be NULL!", "Destination buffer cannot be NULL!">(copy_pass, source, destination))
    copy_pass->command_buffer->device->copy_buffer_to_buffer(copy_pass->command_buffer, source, destination, size,
                                                             cycle);
}

// In downloads the region is the source and the transfer memory the destination, so the messages
// trade places with those of the uploads.
void VYR_DownloadFromGPUTexture(VYR_GPUCopyPass *copy_pass, const VYR_GPUTextureRegion *source,
                                const VYR_GPUTextureTransferInfo *destination) {
  if (Check<"Source texture cannot be NULL!", "Destination transfer buffer cannot be NULL!">(copy_pass, source,
                                                                                             destination))
    copy_pass->command_buffer->device->download_from_texture(copy_pass->command_buffer, source, destination);
}
void VYR_DownloadFromGPUBuffer(VYR_GPUCopyPass *copy_pass, const VYR_GPUBufferRegion *source,
                               const VYR_GPUTransferBufferLocation *destination) {
  if (Check<"Source buffer cannot be NULL!", "Destination transfer buffer cannot be NULL!">(copy_pass, source,
                                                                                            destination))
    copy_pass->command_buffer->device->download_from_buffer(copy_pass->command_buffer, source, destination);
}
