// Pictures go to the desktop without a copy when it can read this program's memory.
#include "platform/host/picture.h"

#include <sys/ipc.h>
#include <sys/shm.h>

#include <bit>
#include <cstdio>
#include <cstdlib>

inline namespace morphos {

constexpr int kByteOrder = std::endian::native == std::endian::big;

// The desktop takes back what it shares when the program ends: asking it could take long.
HostPicture::~HostPicture() {
  if (image_) x_->Free(image_);
  if (!is_shared_) free(pixels_);
}

bool HostPicture::Open(const x11::Library *x, x11::Display *display) {
  x_ = x;
  display_ = display;
  can_share_ = x->ShmQueryExtension && x->ShmQueryExtension(display) && x->ImageByteOrder(display) == kByteOrder;
  if (Resize(1, 1) && ReadFormat()) return true;
  if (image_) fprintf(stderr, "Its pixels of %d bits are of an unknown kind. ", image_->bits_per_pixel);
  return false;
}

bool HostPicture::ReadFormat() {
  const unsigned long masks[] = {image_->red_mask, image_->green_mask, image_->blue_mask};
  converts_ = image_->bits_per_pixel != 32 || masks[0] != 0xFF0000 || masks[1] != 0xFF00 || masks[2] != 0xFF;
  own_pixels_.resize(converts_);
  for (int i = 0; i < 3; ++i) {
    if (!masks[i]) return false;
    auto shift = std::countr_zero(masks[i]);
    uint64_t most = masks[i] >> shift;
    for (uint64_t value = 0; value < 256; ++value) colors_[i][value] = uint32_t((value * most + 127) / 255 << shift);
  }
  return image_->bits_per_pixel == 16 || image_->bits_per_pixel == 32;
}

template <class Pixel>
void HostPicture::Convert(const Area &area) {
  for (int y = area.top; y < area.bottom; ++y) {
    auto *to = reinterpret_cast<Pixel *>(image_->data + size_t(y) * size_t(image_->pitch)) + area.left;
    const uint32_t *from = &own_pixels_[size_t(y) * size_t(width_) + size_t(area.left)];
    for (int x = 0; x < area.Width(); ++x)
      to[x] = Pixel(colors_[0][from[x] >> 16 & 0xFF] | colors_[1][from[x] >> 8 & 0xFF] | colors_[2][from[x] & 0xFF]);
  }
}

void HostPicture::Release() {
  if (is_shared_) {
    x_->ShmDetach(display_, &shared_);
    x_->Sync(display_, false);
    shmdt(pixels_);
  } else {
    free(pixels_);
  }
  pixels_ = nullptr;
  size_ = 0;
  is_shared_ = false;
}

bool HostPicture::Share(size_t size) {
  if (!can_share_) return false;
  shared_.number = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
  if (shared_.number < 0) return false;
  void *memory = shmat(shared_.number, nullptr, 0);
  bool mapped = memory != reinterpret_cast<void *>(-1);
  if (mapped) {
    shared_.address = static_cast<char *>(memory);
    // A desktop on another machine refuses; it says so later.
    x_->Sync(display_, false);
    int errors = x11::CountErrors();
    bool attached = x_->ShmAttach(display_, &shared_);
    x_->Sync(display_, false);
    is_shared_ = attached && errors == x11::CountErrors();
    if (!is_shared_) shmdt(memory);
  }
  shmctl(shared_.number, IPC_RMID, nullptr);  // gone with its last user
  can_share_ = is_shared_;
  if (is_shared_) pixels_ = static_cast<uint32_t *>(memory);
  return is_shared_;
}

bool HostPicture::Resize(int width, int height) {
  size_t size = size_t(width) * size_t(height) * 4;
  if (size > size_) {
    Release();
    size += size / 4;  // the user may still be pulling
    if (!Share(size)) pixels_ = static_cast<uint32_t *>(malloc(size));
    if (!pixels_) return false;
    size_ = size;
  }
  if (image_) x_->Free(image_);
  int screen = x_->DefaultScreen(display_);
  x11::Visual *visual = x_->DefaultVisual(display_, screen);
  auto depth = unsigned(x_->DefaultDepth(display_, screen));
  auto *data = reinterpret_cast<char *>(pixels_);
  image_ =
      is_shared_
          ? x_->ShmCreateImage(display_, visual, depth, x11::kPixels, data, &shared_, unsigned(width), unsigned(height))
          : x_->CreateImage(display_, visual, depth, x11::kPixels, 0, data, unsigned(width), unsigned(height), 32, 0);
  if (!image_) return false;
  image_->byte_order = kByteOrder;
  if (converts_) own_pixels_.assign(size_t(width) * size_t(height), 0);
  width_ = width, height_ = height;
  return true;
}

void HostPicture::Show(x11::Id window, const std::vector<Area> &areas) {
  x11::Context *context = x_->DefaultGC(display_, x_->DefaultScreen(display_));
  for (const Area &area : areas) {
    auto width = unsigned(area.Width()), height = unsigned(area.Height());
    int x = area.left, y = area.top;
    if (converts_) image_->bits_per_pixel == 16 ? Convert<uint16_t>(area) : Convert<uint32_t>(area);
    bool last = &area == &areas.back();
    if (is_shared_)
      x_->ShmPutImage(display_, window, context, image_, x, y, x, y, width, height, last);
    else
      x_->PutImage(display_, window, context, image_, x, y, x, y, width, height);
    busy_ = is_shared_;
  }
  x_->Flush(display_);
}

void HostPicture::TakeEvent(const x11::Event &event) {
  if (is_shared_ && event.head.type == x_->ShmGetEventBase(display_)) busy_ = false;
}
}  // namespace morphos
