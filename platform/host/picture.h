// A picture for the user's desktop, in memory shared with it where that works. One thread.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/host/x11.h"
#include "platform/intuition/viewer.h"

inline namespace morphos {

class HostPicture {
 public:
  ~HostPicture();

  // False when the desktop has pixels of an unknown kind or no memory is left.
  bool Open(const x11::Library *x, x11::Display *display);
  bool Resize(int width, int height);  // not while IsBusy; false without memory: it stays as it was

  int width() const { return width_; }
  int height() const { return height_; }
  size_t pitch() const { return size_t(width_) * 4; }
  uint32_t *pixels() { return converts_ ? own_pixels_.data() : memory_.pixels; }

  void Show(x11::Id window, const std::vector<Area> &areas);  // busy until the desktop has read them
  bool IsBusy() const { return busy_; }
  void TakeEvent(const x11::Event &event);

 private:
  struct Memory {
    uint32_t *pixels = nullptr;
    size_t size = 0;
    x11::SharedMemory *shared = nullptr;  // if it is; images point to the record, too
  };
  bool Allocate(size_t size, Memory *memory);
  bool Share(size_t size, Memory *memory);
  void Release(Memory *memory);
  bool ReadFormat();
  template <class Pixel>
  void Convert(const Area &area);

  const x11::Library *x_ = nullptr;
  x11::Display *display_ = nullptr;
  x11::Image *image_ = nullptr;
  Memory memory_;  // the image's
  int width_ = 0, height_ = 0;
  bool converts_ = false;  // the desktop has other pixels, made from own_pixels_
  std::vector<uint32_t> own_pixels_;
  uint32_t colors_[3][256] = {};  // what each value of red, green and blue is in one of the desktop's pixels
  bool can_share_ = false, busy_ = false;
};

}  // namespace morphos
