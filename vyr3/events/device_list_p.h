// The keyboards or the mice that a driver tells apart. The thread that pumps the video driver.
#pragma once
#include <vyr3/events.h>

struct VYR_HashTable;

class DeviceList {
 public:
  ~DeviceList() { Clear(); }

  bool Add(uint32_t id, const char *name);  // false: it is there already, or there is no memory
  bool Remove(uint32_t id);                 // false: it isn't there. The name can still be asked for
  void Clear();
  int Count() const { return count_; }
  uint32_t *Copy(int *count) const;  // then 0; for the caller to free. Null with an error
  const char *FindName(uint32_t id) const;

 private:
  uint32_t *ids_ = nullptr;
  int count_ = 0;
  VYR_HashTable *names_ = nullptr;
};

void SendDeviceEvent(VYR_EventType type, uint32_t id);
