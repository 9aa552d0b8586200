// Finds places for many small pictures in a large one, and takes them back. The picture is cut into shelves, each as
// high as its tallest guest; an empty shelf vanishes. One thread at a time.
#pragma once

// A stretch of a line that is taken, in the order in which stretches lie there. What is between them is free.
struct Stretch {
  int start, length;
  Stretch *previous, *next;
};

class Line {
 public:
  explicit Line(int length) : length_(length), widest_(length) {}

  // Takes the first gap that is wide enough. False when there is none.
  bool Take(Stretch *stretch, int length);
  void Return(Stretch *stretch);

  Stretch *First() const { return first_; }
  bool MayTake(int length) const { return length <= widest_; }

 private:
  int length_, widest_;  // no gap is wider
  Stretch *first_ = nullptr;
};

struct Shelf : Stretch {  // start is its upper edge, length its height
  explicit Shelf(int width) : Stretch(), line(width) {}
  Line line;
};

// A place in an atlas. Its owner keeps the record in place as long as it is taken.
struct AtlasCell : Stretch {
  Shelf *shelf;
  int Y() const { return shelf->start; }
};

class Atlas {
 public:
  Atlas(int width, int height) : width_(width), shelves_(height) {}
  Atlas(const Atlas &) = delete;
  ~Atlas();

  // False when there is no room, or no memory.
  bool Take(AtlasCell *cell, int width, int height);
  void Return(AtlasCell *cell);
  bool Empty() const { return !shelves_.First(); }

 private:
  Shelf *FindShelf(int width, int height, int tallest) const;

  int width_;
  Line shelves_;
};
