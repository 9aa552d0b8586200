// The chunks of which PNG files are made. Any thread.
#pragma once
#include <vyr3/hash.h>
#include <vyr3_image.h>

#include "base/bytes.h"
#include "base/list.h"

constexpr char kPNGSignature[] = "\x89PNG\r\n\x1A\n";

// What a text chunk is called for each property. Other programs write the names in small letters, too.
constexpr const char *kPNGTexts[][2] = {{"Description", IMG_PROP_METADATA_DESCRIPTION},
                                        {"Copyright", IMG_PROP_METADATA_COPYRIGHT},
                                        {"Title", IMG_PROP_METADATA_TITLE},
                                        {"Author", IMG_PROP_METADATA_AUTHOR},
                                        {"Creation Time", IMG_PROP_METADATA_CREATION_TIME}};

class Chunks : public List<uint8_t> {
 public:
  void PushU32(uint32_t value) {
    uint8_t bytes[4];
    WriteU32BE(bytes, value);
    Append(bytes, 4);
  }
  // A chunk is its size, its type of four letters, the data, and a sum of the last two.
  void Begin(const char *type) {
    PushU32(0);
    start_ = Count();
    Append(reinterpret_cast<const uint8_t *>(type), 4);
  }
  void End() {
    if (Failed()) return;
    WriteU32BE(Data() + start_ - 4, uint32_t(Count() - start_ - 4));
    PushU32(VYR_ComputeCRC32(0, Data() + start_, Count() - start_));
  }
  void PushChunk(const char *type, const void *data, size_t size) {
    Begin(type);
    Append(static_cast<const uint8_t *>(data), size);
    End();
  }

 private:
  size_t start_ = 0;
};
