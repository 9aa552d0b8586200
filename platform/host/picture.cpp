// Pictures go to the desktop without a copy when it can read this program's memory.
#include "platform/host/picture.h"

#include <sys/ipc.h>
#include <sys/shm.h>

#include <bit>
#include <cstdlib>
#include <new>

inline namespace morphos {

constexpr int kByteOrder = std::endian::native == std::endian::big;

// The desktop takes back what it shares when the program ends: asking it could take long.
HostPicture::~HostPicture() {
  if (image_) x_->Free(image_);
  if (!memory_.shared) free(memory_.pixels);
  delete memory_.shared;
}

bool HostPicture::Open(const x11::Library *x, x11::Display *display) {
  x_ = x;
  display_ = display;
  can_share_ = x->ShmQueryExtension && x->ShmQueryExtension(display) && x->ImageByteOrder(display) == kByteOrder;
  return Resize(1, 1) && ReadFormat();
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

void HostPicture::Release(Memory *memory) {
  if (memory->shared) {
    x_->ShmDetach(display_, memory->shared);
    x_->Sync(display_, false);
    shmdt(memory->pixels);
    delete memory->shared;
  } else {
    free(memory->pixels);
  }
  *memory = {};
}

bool HostPicture::Share(size_t size, Memory *memory) {
  if (!can_share_) return false;
  x11::SharedMemory shared = {};
  shared.number = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
  if (shared.number < 0) return false;
  void *place = shmat(shared.number, nullptr, 0);
  if (place != reinterpret_cast<void *>(-1)) {
    shared.address = static_cast<char *>(place);
    // A desktop on another machine refuses; it says so later.
    x_->Sync(display_, false);
    int errors = x11::CountErrors();
    bool attached = x_->ShmAttach(display_, &shared);
    x_->Sync(display_, false);
    can_share_ = attached && errors == x11::CountErrors();
    if (can_share_)
      *memory = {static_cast<uint32_t *>(place), size, new x11::SharedMemory(shared)};
    else
      shmdt(place);
  }
  shmctl(shared.number, IPC_RMID, nullptr);  // gone with its last user
  return memory->shared;
}

bool HostPicture::Allocate(size_t size, Memory *memory) {
  if (Share(size, memory)) return true;
  *memory = {static_cast<uint32_t *>(malloc(size)), size};
  return memory->pixels;
}

static bool Fill(std::vector<uint32_t> *pixels, size_t count) {
  try {
    pixels->assign(count, 0);
  } catch (const std::bad_alloc &) {
    return false;
  }
  return true;
}

bool HostPicture::Resize(int width, int height) {
  const size_t count = size_t(width) * size_t(height), size = count * 4;
  const bool grows = size > memory_.size;
  Memory memory = grows ? Memory() : memory_;
  if (grows && !Allocate(size + size / 4, &memory)) return false;  // the user may still be pulling
  int screen = x_->DefaultScreen(display_);
  x11::Visual *visual = x_->DefaultVisual(display_, screen);
  auto depth = unsigned(x_->DefaultDepth(display_, screen));
  auto *data = reinterpret_cast<char *>(memory.pixels);
  x11::Image *image = memory.shared ? x_->ShmCreateImage(display_, visual, depth, x11::kPixels, data, memory.shared,
                                                         unsigned(width), unsigned(height))
                                    : x_->CreateImage(display_, visual, depth, x11::kPixels, 0, data, unsigned(width),
                                                      unsigned(height), 32, 0);
  std::vector<uint32_t> own_pixels;
  if (!image || (converts_ && !Fill(&own_pixels, count))) {
    if (image) x_->Free(image);
    if (grows) Release(&memory);
    return false;
  }
  if (grows) Release(&memory_);
  if (image_) x_->Free(image_);
  memory_ = memory;
  image_ = image;
  image_->byte_order = kByteOrder;
  own_pixels_.swap(own_pixels);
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
    if (memory_.shared)
      x_->ShmPutImage(display_, window, context, image_, x, y, x, y, width, height, last);
    else
      x_->PutImage(display_, window, context, image_, x, y, x, y, width, height);
    busy_ = memory_.shared;
  }
  x_->Flush(display_);
}

void HostPicture::TakeEvent(const x11::Event &event) {
  if (memory_.shared && event.head.type == x_->ShmGetEventBase(display_)) busy_ = false;
}
}  // namespace morphos
