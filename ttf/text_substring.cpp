// Pieces of a text: by offset, by line, by point, and one after the other. One thread at a time.
#include <algorithm>
#include <climits>
#include <cstdlib>

#include "base/numbers.h"
#include "text.h"

namespace {

// The text's clusters as they were laid out last.
class Clusters {
 public:
  // Takes the pointer and the count as they are now and copies no clusters, so an object serves
  // for one call and must not outlive the layout it was made from.
  explicit Clusters(const TTF_Text *text)
      : text_(text), first_(text->internal->clusters), count_(text->internal->num_clusters) {}

  // Start, At, Line and Last read a cluster without checking that there is one. Callers ask here
  // first and fall back on Nothing; for the step functions the index check in PrepareStep does the
  // same.
  bool Empty() const { return !count_; }
  const TTF_SubString &operator[](int index) const { return first_[index]; }
  const TTF_SubString *begin() const { return first_; }
  const TTF_SubString *end() const { return first_ + count_; }
  const TTF_SubString &Last() const { return first_[count_ - 1]; }

  // What a text without any shows: the place for a cursor.
  TTF_SubString Nothing() const {
    // A text may have no font; the cursor's place then has no height either.
    const TTF_Font *font = text_->internal->font;
    return {0, 0, 0, 0, 0, {0, 0, 0, font ? font->height : 0}};
  }
  // The place before the first cluster: a copy of it cut to zero length, with its rectangle
  // reduced to an edge. It keeps the first cluster's index, so it can be passed on to the step
  // functions.
  TTF_SubString Start() const {
    TTF_SubString start = first_[0];
    start.length = 0;
    start.rect = EdgeOf(start, false);
    return start;
  }

  // A binary search, which needs the clusters sorted by offset. With clusters at 0, 3 and 5,
  // offset 4 finds 5 as the first one behind it and returns the one at 3; offset 5 or more gives
  // the last.
  TTF_SubString At(int offset) const {
    if (offset < 0) return Start();
    if (offset >= Last().offset) return Last();
    auto starts_behind = [](int place, const TTF_SubString &cluster) { return place < cluster.offset; };
    const TTF_SubString *behind = std::upper_bound(begin(), end(), offset, starts_behind);
    return behind == begin() ? TTF_SubString{} : behind[-1];
  }
  // Relies on cluster_index being the cluster's position in the array. Before the first cluster
  // there is only the start of the text.
  TTF_SubString Before(const TTF_SubString &cluster) const {
    return cluster.cluster_index ? first_[cluster.cluster_index - 1] : Start();
  }

  TTF_SubString Line(int line) const {
    if (line < 0) return Start();
    const TTF_SubString *cluster = FirstOf(line);
    TTF_SubString result = *cluster;
    // The last cluster is returned as it is, since the subtraction below would find the same
    // cluster again and set the length to 0. This also catches line numbers past the end, so line
    // + 1 can't overflow.
    if (cluster == &Last()) return result;
    // The length comes from the offsets, not from adding up clusters; for the last line, FirstOf
    // gives the last cluster, whose offset ends it.
    result.length = FirstOf(line + 1)->offset - result.offset;
    while (++cluster != end() && cluster->line_index == line) Merge(&result, *cluster);
    return result;
  }

  // Joins flags and rectangles but not lengths; callers work those out from offsets.
  static void Merge(TTF_SubString *into, const TTF_SubString &cluster) {
    into->flags |= cluster.flags;
    Unite(&into->rect, cluster.rect);
  }

  const TTF_SubString *FirstOf(int line) const {
    if (line >= text_->num_lines) return &Last();
    return first_ + (line ? text_->internal->layout->line_starts[line - 1] : 0);
  }

 private:
  const TTF_Text *text_;
  const TTF_SubString *first_;
  int count_;
};

// Finds the cluster at a point, or else the nearest.
class Finder {
 public:
  // Needs a text with at least one cluster, as Narrow and Find both take one from the array
  // unasked.
  Finder(TTF_Text *text, int x, int y)
      : record_(*Inside(text)), x_(x), y_(y), horizontal_(!IsVertical(TTF_GetTextDirection(text))) {}

  TTF_SubString Find() const {
    const TTF_SubString *from = record_.clusters.begin(), *to = record_.clusters.end();
    // Only a shortcut: it reduces the clusters to look at when lines run downwards, as the search
    // in it needs their middles in rising order.
    if (horizontal_ && record_.state.font->line_skip > 0) Narrow(&from, &to);
    for (const TTF_SubString *line = from, *next; line != to; line = next) {
      next = std::find_if(line, to, [=](const TTF_SubString &other) { return other.line_index != line->line_index; });
      if (const TTF_SubString *hit = FindInLine(line, next)) return *hit;
    }
    // No line claimed the point, so the smallest distance decides; on a tie the earlier cluster in
    // the text wins.
    return *std::min_element(from, to, [this](const TTF_SubString &a, const TTF_SubString &b) {
      return DistanceTo(a.rect) < DistanceTo(b.rect);
    });
  }

 private:
  // Lines lie below each other: those that are further away than some cluster near the point don't matter.
  void Narrow(const TTF_SubString **from, const TTF_SubString **to) const {
    auto first_below = [&](int64_t y) {
      return std::partition_point(
          *from, *to, [=](const TTF_SubString &cluster) { return int64_t(cluster.rect.y) + cluster.rect.h / 2 < y; });
    };
    // When the point is below all the middles, the search ends at *to, so the last cluster is
    // taken instead.
    const VYR_Rect &near = std::min(first_below(y_), *to - 1)->rect;
    // Dividing by 100 turns the weighted distance back into rows. If near is 7 rows off and 250
    // columns aside, its distance is 950, which gives 9; a cluster 10 rows off has at least 1000
    // and can't win. The added 1 keeps near itself within the range, so the range isn't empty.
    const int64_t reach = std::max<int64_t>(DistanceTo(near) / 100, near.h) + 1;
    const TTF_SubString *first = first_below(y_ - reach);
    *to = first_below(y_ + reach);
    *from = first;
  }

  // The start and the end of a line also have all that is beside it.
  const TTF_SubString *FindInLine(const TTF_SubString *from, const TTF_SubString *to) const {
    // These stay true while the point is left of, or right of, all clusters seen so far. One
    // cluster that doesn't span the point's row clears both, so the room beside a line counts only
    // where all its clusters span that row.
    bool before_all = true, behind_all = true;
    for (const TTF_SubString *cluster = from; cluster != to; ++cluster) {
      const VYR_Rect &rect = cluster->rect;
      if (y_ < rect.y || y_ >= rect.y + rect.h) {
        before_all = behind_all = false;
        continue;
      }
      before_all &= x_ < rect.x;
      behind_all &= x_ >= rect.x + rect.w;
      if (x_ >= rect.x && x_ < rect.x + rect.w) return cluster;
    }
    // Equal flags mean that the point is in a gap or off the row; Find then goes on to other lines
    // and at last to the distances.
    if (!horizontal_ || before_all == behind_all) return nullptr;
    const auto line = size_t(from->line_index);
    const bool leftwards = line < record_.marks.Count() && record_.marks[line].leftwards;
    // The line starts at its left, or at its right if it runs leftwards. Left of a rightward line
    // and right of a leftward one both mean the start; the other two cases mean the end.
    if (before_all != leftwards) return from;
    const auto is_end = [](const TTF_SubString &cluster) { return cluster.flags & TTF_SUBSTR_LINE_LAST; };
    // Searching up to to - 1 makes the line's last cluster the answer when none has the flag.
    return std::find_if(from, to - 1, is_end);
  }

  int64_t DistanceTo(const VYR_Rect &rect) const {
    // Measured from the middle of the rectangle, in 64 bits so that far-off coordinates don't
    // overflow.
    int64_t x = std::abs(int64_t(rect.x) + rect.w / 2 - x_), y = std::abs(int64_t(rect.y) + rect.h / 2 - y_);
    // Being off the line weighs a hundred times as much as being off along it: 3 rows and 40
    // columns make 340, more than 250 columns on the same row.
    return horizontal_ ? 100 * y + x : 100 * x + y;
  }

  const TextRecord &record_;
  const int x_, y_;
  const bool horizontal_;
};

// Checks the arguments, clears the output, and brings the text up to date.
bool Prepare(TTF_Text *text, TTF_SubString *output) {
  // With both missing, the text is the one reported.
  if (!output) return InvalidParameter(text ? "substring" : "text");
  *output = {};
  return TTF_UpdateText(text);
}

// The same for the functions that start from another substring, which may be the output.
bool PrepareStep(TTF_Text *text, const TTF_SubString *from, TTF_SubString *output, const char *name) {
  // Copied before the output is cleared. When both are the same object it isn't cleared at all,
  // because the callers read the substring again afterwards.
  const TTF_SubString start = from ? *from : TTF_SubString{};
  if (output && output != from) *output = {};
  if (!text) return InvalidParameter("text");
  if (!from) return InvalidParameter("substring");
  if (!output) return InvalidParameter(name);
  const TTF_TextState &state = *text->internal;
  // With no clusters every index fails here, so the callers may use the last cluster without
  // asking.
  if (start.cluster_index < 0 || start.cluster_index >= state.num_clusters) {
    return VYR_SetError("Cluster index out of range");
  }
  // The text isn't laid out anew here; the substring must match the present layout, with the same
  // offset at its index.
  return start.offset == state.clusters[start.cluster_index].offset || VYR_SetError("Stale substring");
}

}  // namespace

bool TTF_GetTextSubString(TTF_Text *text, int offset, TTF_SubString *substring) {
  if (!Prepare(text, substring)) return false;
  Clusters clusters(text);
  *substring = clusters.Empty() ? clusters.Nothing() : clusters.At(offset);
  return true;
}

bool TTF_GetTextSubStringForLine(TTF_Text *text, int line, TTF_SubString *substring) {
  if (!Prepare(text, substring)) return false;
  Clusters clusters(text);
  *substring = clusters.Empty() ? clusters.Nothing() : clusters.Line(line);
  return true;
}

bool TTF_GetTextSubStringForPoint(TTF_Text *text, int x, int y, TTF_SubString *substring) {
  if (!Prepare(text, substring)) return false;
  Clusters clusters(text);
  *substring = clusters.Empty() ? clusters.Nothing() : Finder(text, x, y).Find();
  return true;
}

// Before the first cluster this gives the empty place at the start of the text.
bool TTF_GetPreviousTextSubString(TTF_Text *text, const TTF_SubString *substring, TTF_SubString *previous) {
  if (!PrepareStep(text, substring, previous, "previous")) return false;
  *previous = Clusters(text).Before(*substring);
  return true;
}

bool TTF_GetNextTextSubString(TTF_Text *text, const TTF_SubString *substring, TTF_SubString *next) {
  if (!PrepareStep(text, substring, next, "next")) return false;
  // The index stops at the last cluster, whose next one is therefore itself.
  Clusters clusters(text);
  *next = clusters[std::min(substring->cluster_index + 1, clusters.Last().cluster_index)];
  return true;
}

// Pointers to the pieces, a null, and the pieces, in one block.
static TTF_SubString **Pack(const List<TTF_SubString> &pieces, int *count) {
  // For two pieces there are three pointers, the third null, and the copies begin right behind
  // them. One release by the caller frees everything.
  size_t number = pieces.Count(), pointers = (number + 1) * sizeof(TTF_SubString *);
  if (pieces.Failed()) return nullptr;
  auto *block = static_cast<TTF_SubString **>(VYR_AllocateMemory(pointers + number * sizeof(TTF_SubString)));
  if (!block) return nullptr;
  auto *copies = reinterpret_cast<TTF_SubString *>(block + number + 1);
  memcpy(copies, pieces.Data(), number * sizeof *copies);
  for (size_t i = 0; i < number; ++i) block[i] = copies + i;
  block[number] = nullptr;
  if (count) *count = int(number);
  return block;
}

// Where each cluster of a line stands among those that are seen, from left to right; -1 for the others. Leaves the list
// empty without memory.
static void FindPlaces(const TTF_SubString *line, const TTF_SubString *end, List<int> *places) {
  List<const TTF_SubString *> row;
  for (const TTF_SubString *cluster = line; cluster < end; ++cluster) {
    places->Push(-1);
    if (cluster->rect.w > 0) row.Push(cluster);
  }
  if (row.Failed() || places->Failed()) return places->Clear();
  std::sort(row.begin(), row.end(), [](const TTF_SubString *a, const TTF_SubString *b) {
    // Clusters at the same x keep their order in the text, which std::sort alone wouldn't ensure.
    return a->rect.x != b->rect.x ? a->rect.x < b->rect.x : a < b;
  });
  for (size_t i = 0; i < row.Count(); ++i) (*places)[size_t(row[i] - line)] = int(i);
}

// How many clusters make the longest piece in which nothing else stands between them.
static int CountTogether(const int *places, int count) {
  // With nothing seen yet, the difference below is -1 - INT_MAX, which still fits into an int and
  // is less than 0.
  int together = 0, seen = 0, leftmost = INT_MAX, rightmost = -1;
  for (int i = 0; i < count; ++i) {
    if (places[i] >= 0) {
      ++seen;
      leftmost = std::min(leftmost, places[i]);
      rightmost = std::max(rightmost, places[i]);
    }
    // Places are distinct, so they are without gaps just when their span is smaller than their
    // number. Places 0, 3, 2, 1 join as all four, since 3 < 4; of 0, 3 alone only the first
    // counts, since 3 < 2 fails. The first cluster passes in any case, so the result is at least 1
    // and the loop in AddPieces moves on.
    if (rightmost - leftmost < seen) together = i + 1;
  }
  return together;
}

// Adds the clusters of a line from one up to another. Where the line runs in two directions, what follows in the text
// may stand elsewhere, and begins another piece.
static void AddPieces(const Clusters &clusters, const TTF_SubString *from, const TTF_SubString *to,
                      List<TTF_SubString> *pieces) {
  // The whole line is ranked, not just the wanted part, because a cluster outside the range may
  // stand between two inside it.
  const TTF_SubString *line = clusters.FirstOf(from->line_index), *line_end = clusters.FirstOf(from->line_index + 1);
  auto turns = [=](const TTF_SubString &other) { return (other.flags ^ from->flags) & TTF_SUBSTR_DIRECTION_MASK; };
  List<int> places;
  if (std::any_of(line, line_end, turns)) FindPlaces(line, line_end, &places);
  while (from < to) {
    const auto left = int(to - from);
    // Without places, because the line has one direction or memory ran out, all that is left
    // becomes one piece.
    const TTF_SubString *end = from + (places.Empty() ? left : CountTogether(places.Data() + (from - line), left));
    TTF_SubString piece = *from;
    while (++from < end) Clusters::Merge(&piece, *from);
    pieces->Push(piece);
  }
}

static void FindPieces(const Clusters &clusters, int offset, int length, List<TTF_SubString> *pieces) {
  int end;
  if (length < 0) length = clusters.Last().offset;
  // A sum too large for an int ends at the last cluster.
  if (!CheckedAdd(offset, length, &end)) end = clusters.Last().offset;
  TTF_SubString first = clusters.At(offset);
  if (!length) {  // the place of a cursor
    first.rect = EdgeOf(first, false);
    first.length = 0;
    return pieces->Push(first);
  }
  // The end is exclusive: with clusters at 0, 3 and 5, a range from 0 to 5 finds the one at 5 and
  // steps back to the one at 3.
  const TTF_SubString last = clusters.Before(clusters.At(end));
  // Also covers a range inside one cluster, where the step back lands before first: offset 3 and
  // length 1 still give the whole cluster at 3.
  if (first.cluster_index >= last.cluster_index) return pieces->Push(first);
  // Taken from the array again, since for a negative offset first is the shortened copy from
  // Start.
  const TTF_SubString *from = &clusters[first.cluster_index], *to = &clusters[last.cluster_index] + 1, *next;
  for (; from < to; from = next) {
    next = std::find_if(from, to, [=](const TTF_SubString &other) { return other.line_index != from->line_index; });
    AddPieces(clusters, from, next, pieces);
  }
  int stop = last.offset + last.length;
  // Runs backwards, as a piece ends where the next begins. Pieces at 0, 4 and 9 with a stop of 12
  // get lengths 3, 5 and 4 this way.
  for (size_t i = pieces->Count(); i--; stop = (*pieces)[i].offset) (*pieces)[i].length = stop - (*pieces)[i].offset;
}

// The count is set to 0 at once and changed only when the block is complete, so it agrees with a
// null result. A text without clusters still gives one piece.
TTF_SubString **TTF_GetTextSubStringsForRange(TTF_Text *text, int offset, int length, int *count) {
  if (count) *count = 0;
  if (!TTF_UpdateText(text)) return nullptr;
  Clusters clusters(text);
  List<TTF_SubString> pieces;
  if (clusters.Empty()) {
    pieces.Push(clusters.Nothing());
  } else {
    FindPieces(clusters, offset, length, &pieces);
  }
  return Pack(pieces, count);
}
