// Places in atlases: never twice the same, and given back for good.
#include <gtest/gtest.h>

#include <list>
#include <random>
#include <vector>

#include "tests/sweep.h"
#include "ttf/atlas.cpp"  // it is no part of what the library shows

namespace {
// A rectangle that has a place in the atlas, with the size that was asked for.
struct Guest {
  AtlasCell cell;
  int w, h;
};

// Keeps its own map of the area, a char for each pixel, beside the atlas. Overlaps thus show up
// without relying on what the atlas believes to be free.
class Room {
 public:
  static constexpr int kSize = 256;

  bool Add(int w, int h) {
    Guest &guest = guests_.emplace_back(Guest{{}, w, h});
    // Without a place the guest is dropped again, so the list holds only what is really in the
    // atlas.
    if (!atlas_.Take(&guest.cell, w, h)) return guests_.pop_back(), false;
    Paint(guest, 0, 1);
    return true;
  }
  void Remove(std::list<Guest>::iterator guest) {
    // Painted first, while the cell still tells its place.
    Paint(*guest, 1, 0);
    atlas_.Return(&guest->cell);
    guests_.erase(guest);
  }
  std::list<Guest> &Guests() { return guests_; }
  bool Empty() const { return atlas_.Empty(); }
  int Used() const {
    int used = 0;
    for (const Guest &guest : guests_) used += guest.w * guest.h;
    return used;
  }

 private:
  // Taking a place turns 0 into 1, and giving it back turns 1 into 0. A pixel that isn't as
  // expected belongs to two guests or was never taken. The assertions leave only this function, so
  // the loop in the test asks HasFailure.
  void Paint(const Guest &guest, char from, char to) {
    int left = guest.cell.start, top = guest.cell.Y();
    ASSERT_TRUE(left >= 0 && top >= 0 && left + guest.w <= kSize && top + guest.h <= kSize);
    for (int y = top; y < top + guest.h; ++y) {
      for (int x = left; x < left + guest.w; ++x) {
        ASSERT_EQ(taken_[y * kSize + x], from);
        taken_[y * kSize + x] = to;
      }
    }
  }

  Atlas atlas_{kSize, kSize};
  std::list<Guest> guests_;
  std::vector<char> taken_ = std::vector<char>(kSize * kSize);
};
}  // namespace

TEST(Atlas, PlacesNeverOverlapAndAreUsedAgain) {
  Room room;
  std::mt19937 random(7);
  int least = 100;
  for (int round = 0; round < 200 && !HasFailure(); ++round) {
    auto length = [&] { return int(8 + random() % 12); };
    while (room.Add(length(), length())) {
    }
    // Only once 21 rounds have mixed used and free places does the share count.
    if (round > 20) least = std::min(least, room.Used() * 100 / (Room::kSize * Room::kSize));
    for (auto guest = room.Guests().begin(); guest != room.Guests().end();) {
      // Found beforehand, since removing makes the iterator guest invalid.
      auto next = std::next(guest);
      if (random() % 2) room.Remove(guest);
      guest = next;
    }
  }
  EXPECT_GT(least, 50) << "percent of the area in use when the atlas is full";
  while (!room.Guests().empty()) room.Remove(room.Guests().begin());
  EXPECT_TRUE(room.Empty());
  // Fits only if all the space given back has become one piece again.
  EXPECT_TRUE(room.Add(Room::kSize, Room::kSize));
  EXPECT_FALSE(room.Add(1, 1));
}

TEST(Atlas, TellsWhatDoesNotFit) {
  Room room;
  EXPECT_FALSE(room.Add(Room::kSize + 1, 1));
  EXPECT_FALSE(room.Add(1, Room::kSize + 1));
  EXPECT_TRUE(room.Add(3, Room::kSize - 1));  // not a multiple of what shelves are rounded to
  // 3 and 253 fill the width of 256 exactly, so nothing more fits beside them.
  EXPECT_TRUE(room.Add(Room::kSize - 3, 3));  // on the same shelf
  EXPECT_FALSE(room.Add(1, 1));
}
