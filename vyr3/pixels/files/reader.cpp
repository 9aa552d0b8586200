// Reads picture files in blocks.
#include "reader.h"

#include <algorithm>

bool VYR_ImageReader::Refill() {
  next_ = block_;
  end_ = block_ + VYR_ReadIO(stream_, block_, sizeof block_);
  return next_ < end_;
}

size_t VYR_ImageReader::Read(void *to, size_t size) {
  size_t here = std::min(size, size_t(end_ - next_));
  if (here) memcpy(to, next_, here);
  next_ += here;
  return here == size ? here : here + VYR_ReadIO(stream_, static_cast<uint8_t *>(to) + here, size - here);
}

void VYR_ImageReader::Skip(size_t count) {
  size_t here = std::min(count, size_t(end_ - next_));
  next_ += here;
  if (here < count) VYR_SeekIO(stream_, int64_t(count - here), VYR_IO_SEEK_CURRENT);
}

void VYR_ImageReader::GiveBack() {
  if (next_ < end_) VYR_SeekIO(stream_, next_ - end_, VYR_IO_SEEK_CURRENT);
  next_ = end_;
}
