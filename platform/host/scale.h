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
  struct Step {
    int first, second, weight;  // pixels of the screen; the weight of the second
  };
  static std::vector<Step> Steps(int from, int to);
  void Draw(const Area &area, HostPicture *picture) const;

  std::vector<uint32_t> pixels_;
  std::vector<Step> columns_, rows_;  // for each pixel of the place
  int width_ = 0, height_ = 0;        // of the screen; 0 when off
  Area place_ = {};                   // in the window
};

}  // namespace morphos
