// What makes a stream look twice before it takes the short way: errors that were set, and files that were written.
#pragma once
#include <atomic>
#include <cstdint>

#include "frame/opener.h"

struct StreamNews {
  std::atomic<uint32_t> count = 0;
};
extern PerOpener<StreamNews> stream_news;
