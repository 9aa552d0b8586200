// Lists of input devices. The thread that pumps the video driver.
#include "device_list_p.h"

#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>

#include "base/owner.h"
#include "core/hash_table.h"

// Keeps the ids in an array, in the order they came, and the names in a hash table. Add stores the
// name first and counts the id last, so a failure on the way leaves the list of ids as it was.
// Remove takes only the id, so FindName still knows the name until Clear.
bool DeviceList::Add(uint32_t id, const char *name) {
  if (std::find(ids_, ids_ + count_, id) != ids_ + count_) return false;
  if (!names_) names_ = VYR_CreateHashTable(0, true, VYR_HashID, VYR_KeyMatchID, VYR_DestroyHashValue, nullptr);
  auto *grown = static_cast<uint32_t *>(VYR_ReallocateMemory(ids_, (count_ + 1) * sizeof(uint32_t)));
  if (grown) ids_ = grown;
  OwnedMemory<char> copy(names_ && grown ? VYR_DuplicateString(name) : nullptr);
  if (!copy || !VYR_InsertIntoHashTable(names_, HashNumber(id), copy.Get(), true)) return false;
  // The table owns the name now, so copy must let go of it.
  copy.Take();
  ids_[count_++] = id;
  return true;
}

bool DeviceList::Remove(uint32_t id) {
  uint32_t *end = ids_ + count_, *place = std::find(ids_, end, id);
  if (place == end) return false;
  std::copy(place + 1, end, place);
  --count_;
  return true;
}

void DeviceList::Clear() {
  VYR_FreeMemory(ids_);
  ids_ = nullptr;
  count_ = 0;
  VYR_DestroyHashTable(names_);
  names_ = nullptr;
}

uint32_t *DeviceList::Copy(int *count) const {
  // Room for the closing 0 too, so an empty list also gives an array.
  auto *copy = static_cast<uint32_t *>(VYR_AllocateMemory((count_ + 1) * sizeof(uint32_t)));
  if (count) *count = copy ? count_ : 0;
  if (copy) *std::copy(ids_, ids_ + count_, copy) = 0;
  return copy;
}

const char *DeviceList::FindName(uint32_t id) const {
  const void *name;
  return names_ && VYR_FindInHashTable(names_, HashNumber(id), &name) ? static_cast<const char *>(name) : nullptr;
}

void SendDeviceEvent(VYR_EventType type, uint32_t id) {
  VYR_Event event = {};
  event.device = {type, 0, 0, id};
  VYR_PushEvent(&event);
}
