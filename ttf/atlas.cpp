/*
 * Packs rectangles into horizontal shelves, with one first-fit line serving both for shelves down
 * the atlas and for cells along a shelf. The lists run through the records themselves, so only
 * shelves are allocated. Atlas::Take picks a shelf or opens one, then takes a place in its line;
 * Atlas::Return undoes this in the opposite order.
 */
#include "atlas.h"

#include <vyr3/memory.h>

#include <algorithm>
#include <climits>
#include <new>

bool Line::Take(Stretch *stretch, int length) {
  if (!MayTake(length)) return false;
  int start = 0, widest = 0;
  Stretch *before = nullptr, *next = first_;
  for (;; before = next, next = next->next) {
    int gap = (next ? next->start : length_) - start;
    if (gap >= length) break;
    widest = std::max(widest, gap);
    // The search has now seen every gap, so widest_ becomes exact. A success leaves it as it was,
    // merely an upper bound.
    if (!next) return widest_ = widest, false;
    start = next->start + next->length;
  }
  *stretch = {start, length, before, next};
  (before ? before->next : first_) = stretch;
  if (next) next->previous = stretch;
  return true;
}

void Line::Return(Stretch *stretch) {
  Stretch *before = stretch->previous, *next = stretch->next;
  (before ? before->next : first_) = next;
  if (next) next->previous = before;
  int start = before ? before->start + before->length : 0;
  // Measured after unlinking, the gap joins the free space on both sides.
  widest_ = std::max(widest_, (next ? next->start : length_) - start);
}

Atlas::~Atlas() {
  while (Stretch *shelf = shelves_.First()) {
    shelves_.Return(shelf);
    VYR_FreeMemory(static_cast<Shelf *>(shelf));
  }
}

// The lowest one that is high enough.
Shelf *Atlas::FindShelf(int width, int height, int tallest) const {
  Shelf *best = nullptr;
  for (Stretch *stretch = shelves_.First(); stretch; stretch = stretch->next) {
    auto *shelf = static_cast<Shelf *>(stretch);
    bool fits = shelf->length >= height && shelf->length <= tallest && shelf->line.MayTake(width);
    if (fits && (!best || shelf->length < best->length)) best = shelf;
  }
  return best;
}

bool Atlas::Take(AtlasCell *cell, int width, int height) {
  if (width > width_) return false;
  const int step = 4;  // so that pictures of nearly the same height share a shelf
  const int rounded = (height + step - 1) / step * step;
  // For height 30, rounded is 32: first come shelves of 30 to 35, then a new one, and only when
  // that finds no room any shelf that is high enough.
  for (int tallest : {rounded + height / 8, INT_MAX}) {
    while (Shelf *shelf = FindShelf(width, height, tallest)) {  // one that looked wide enough won't do so again
      cell->shelf = shelf;
      if (shelf->line.Take(cell, width)) return true;
    }
    if (tallest == INT_MAX) break;
    void *memory = VYR_AllocateMemory(sizeof(Shelf));
    if (!memory) return false;
    cell->shelf = new (memory) Shelf(width_);
    if (shelves_.Take(cell->shelf, rounded) || shelves_.Take(cell->shelf, height)) {
      // Can't fail, as the width fits an empty shelf.
      return cell->shelf->line.Take(cell, width);
    }
    VYR_FreeMemory(memory);
  }
  return false;
}

void Atlas::Return(AtlasCell *cell) {
  Shelf *shelf = cell->shelf;
  shelf->line.Return(cell);
  if (shelf->line.First()) return;
  shelves_.Return(shelf);
  VYR_FreeMemory(shelf);
}
