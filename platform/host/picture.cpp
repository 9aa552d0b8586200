// Pictures go to the desktop without a copy when it can read this program's memory.
#include "platform/host/picture.h"

#include <sys/ipc.h>
#include <sys/shm.h>

#include <bit>
#include <cstdlib>

inline namespace morphos {

constexpr int kByteOrder = std::endian::native == std::endian::big;

bool HostPicture::Open(const x11::Library *x, x11::Display *display) {
  x_ = x;
  display_ = display;
  can_share_ = x->ShmQueryExtension && x->ShmQueryExtension(display) && x->ImageByteOrder(display) == kByteOrder;
  return Resize(1, 1) && image_->bits_per_pixel == 32 && image_->red_mask == 0xFF0000 && image_->blue_mask == 0xFF;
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
  width_ = width, height_ = height;
  return true;
}

void HostPicture::Show(x11::Id window, const std::vector<Area> &areas) {
  x11::Context *context = x_->DefaultGC(display_, x_->DefaultScreen(display_));
  for (const Area &area : areas) {
    auto width = unsigned(area.Width()), height = unsigned(area.Height());
    int x = area.left, y = area.top;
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
