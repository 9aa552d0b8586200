// Shows a screen that has another size than the window: as large as fits, in the middle, its proportions kept. One
// thread.
#pragma once
#include <cstdint>
#include <vector>

#include "platform/host/picture.h"

inline namespace morphos {

class Scaler {
 public:
  // Brings the window's picture up to date from the screen of this size; false when that has changed.
  bool Update(int width, int height, HostPicture *picture, bool all, std::vector<Area> *areas);
  void TurnOff() { width_ = 0; }
  bool IsOn() const { return width_; }

  void ToPicture(int *x, int *y) const;  // from the window's to the screen's; the same when it is off
  void FromPicture(int *x, int *y) const;

 private:
  void Draw(const Area &area, HostPicture *picture);

  std::vector<uint32_t> pixels_, mixed_;  // the screen, and a row between two of its rows
  std::vector<uint32_t> columns_, rows_;  // for each pixel of the place, where it lies on the screen
  int width_ = 0, height_ = 0;            // of the screen; 0 when off
  Area place_ = {};                       // in the window
};

}  // namespace morphos
