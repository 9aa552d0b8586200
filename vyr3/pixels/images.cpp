// Alternate images: one picture in several sizes, and the choice between them. One thread a surface.
#include <vyr3/math.h>
#include <vyr3/memory.h>

#include <algorithm>

#include "base/numbers.h"
#include "pixels/surface_p.h"

// Keeps a list of alternate images with a surface and hands out the one that suits a display
// scale. The list has its own holder on each image, taken when it is added and given back through
// VYR_DestroySurface when the list is cleared. A request by scale becomes a size in pixels,
// BestImage chooses for it, and the choice is rescaled until it has that size.
bool VYR_AddSurfaceAlternateImage(VYR_Surface *surface, VYR_Surface *image) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  if (!VYR_SurfaceValid(image)) return InvalidParameter("image");
  SurfaceRecord *record = Inside(surface);
  // The new address goes to a local first, so a failure leaves the list and its count as they
  // were.
  void *grown = VYR_ReallocateMemory(record->images, size_t(record->num_images + 1) * sizeof(VYR_Surface *));
  if (!grown) return false;
  record->images = static_cast<VYR_Surface **>(grown);
  record->images[record->num_images++] = image;
  AddHolder(image);
  return true;
}

bool VYR_SurfaceHasAlternateImages(VYR_Surface *surface) {
  return VYR_SurfaceValid(surface) && Inside(surface)->num_images > 0;
}

VYR_Surface **VYR_GetSurfaceImages(VYR_Surface *surface, int *count) {
  if (count) *count = 0;
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  SurfaceRecord *record = Inside(surface);
  // The surface itself comes first and a null ends the array: 2 alternates take 4 slots, while
  // count says 3. The surfaces gain no holders here.
  auto **images =
      static_cast<VYR_Surface **>(VYR_AllocateMemory(size_t(record->num_images + 2) * sizeof(VYR_Surface *)));
  if (!images) return nullptr;
  images[0] = surface;
  std::copy_n(record->images, record->num_images, images + 1);
  images[record->num_images + 1] = nullptr;
  if (count) *count = record->num_images + 1;
  return images;
}

void VYR_RemoveSurfaceAlternateImages(VYR_Surface *surface) {
  if (!VYR_SurfaceHasAlternateImages(surface)) return;
  SurfaceRecord *record = Inside(surface);
  for (int i = 0; i < record->num_images; i++) VYR_DestroySurface(record->images[i]);
  VYR_FreeMemory(record->images);
  record->images = nullptr;
  record->num_images = 0;
}

static VYR_Surface *Referenced(VYR_Surface *surface) {
  AddHolder(surface);
  return surface;
}

// The image nearest to a size; in doubt one that is larger than that, since reducing loses nothing.
static VYR_Surface *BestImage(SurfaceRecord *surface, int width, int height) {
  auto distance = [=](VYR_Surface *image) {
    double w = double(image->w) - width, h = double(image->h) - height;
    return w * w + h * h;
  };
  auto area = [](VYR_Surface *image) { return int64_t(image->w) * image->h; };
  int64_t wanted = int64_t(width) * height;
  VYR_Surface *best = surface;
  for (int i = 0; i < surface->num_images; i++) {
    VYR_Surface *image = surface->images[i];
    // The second half lets a larger image beat one that is too small, even from further away. For
    // 100 x 100, 200 x 200 (distance 20000) replaces 64 x 64 (distance 2592), as their areas lie
    // on either side of 10000.
    if (distance(image) < distance(best) || (area(image) > wanted && area(best) < wanted)) best = image;
  }
  return best;
}

VYR_Surface *VYR_GetSurfaceImage(VYR_Surface *surface, float display_scale) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  if (!VYR_SurfaceHasAlternateImages(surface)) return Referenced(surface);
  int width = std::max(1, int(VYR_RoundFloatToLong(float(surface->w) * display_scale)));
  int height = std::max(1, int(VYR_RoundFloatToLong(float(surface->h) * display_scale)));
  VYR_Surface *best = BestImage(Inside(surface), width, height);

  // Halving step by step takes every pixel into account.
  VYR_Surface *image = Referenced(best);
  // A side shrinks to half, rounded up, but not below its goal: 200 reaches 64 by way of 100. A
  // side that must grow does so in one step.
  while (image->w != width || image->h != height) {
    VYR_Surface *smaller = VYR_ScaleSurface(image, std::max((image->w + 1) / 2, width),
                                            std::max((image->h + 1) / 2, height), VYR_SCALEMODE_LINEAR);
    VYR_DestroySurface(image);
    // If scaling fails, the caller gets the unscaled choice, so the size of the result is not
    // certain.
    if (!smaller) return Referenced(best);
    image = smaller;
  }
  return image;
}
