// Pieces of a text: by offset, by line, by point, and one after the other. One thread at a time.
#include <algorithm>
#include <cstdlib>

#include "base/numbers.h"
#include "text.h"

namespace {

// The text's clusters as they were laid out last.
class Clusters {
 public:
  explicit Clusters(const TTF_Text *text)
      : text_(text), first_(text->internal->clusters), count_(text->internal->num_clusters) {}

  bool Empty() const { return !count_; }
  const TTF_SubString &operator[](int index) const { return first_[index]; }
  const TTF_SubString *begin() const { return first_; }
  const TTF_SubString *end() const { return first_ + count_; }
  const TTF_SubString &Last() const { return first_[count_ - 1]; }

  // What a text without any shows: the place for a cursor.
  TTF_SubString Nothing() const {
    const TTF_Font *font = text_->internal->font;
    return {0, 0, 0, 0, 0, {0, 0, 0, font ? font->height : 0}};
  }
  TTF_SubString Start() const {
    TTF_SubString start = first_[0];
    start.length = start.rect.w = 0;
    return start;
  }

  TTF_SubString At(int offset) const {
    if (offset < 0) return Start();
    if (offset >= Last().offset) return Last();
    auto starts_behind = [](int place, const TTF_SubString &cluster) { return place < cluster.offset; };
    const TTF_SubString *behind = std::upper_bound(begin(), end(), offset, starts_behind);
    return behind == begin() ? TTF_SubString{} : behind[-1];
  }
  TTF_SubString Before(const TTF_SubString &cluster) const {
    return cluster.cluster_index ? first_[cluster.cluster_index - 1] : Start();
  }

  TTF_SubString Line(int line) const {
    if (line < 0) return Start();
    const TTF_SubString *cluster = FirstOf(line);
    TTF_SubString result = *cluster;
    if (cluster == &Last()) return result;
    result.length = FirstOf(line + 1)->offset - result.offset;
    while (++cluster != end() && cluster->line_index == line) Merge(&result, *cluster);
    return result;
  }

  static void Merge(TTF_SubString *into, const TTF_SubString &cluster) {
    VYR_Rect both;
    into->flags |= cluster.flags;
    if (VYR_GetRectUnion(&into->rect, &cluster.rect, &both)) into->rect = both;
  }

 private:
  const TTF_SubString *FirstOf(int line) const {
    if (line >= text_->num_lines) return &Last();
    int index = line ? text_->internal->layout->line_starts[line - 1] : 0;
    return index < 0 ? &Last() : first_ + index;
  }

  const TTF_Text *text_;
  const TTF_SubString *first_;
  int count_;
};

// Finds the cluster at a point, or else the nearest.
class Finder {
 public:
  Finder(TTF_Direction direction, int x, int y) : x_(x), y_(y), horizontal_(!IsVertical(direction)) {}

  TTF_SubString Find(const Clusters &clusters) const {
    const TTF_SubString *nearest = nullptr;
    int64_t least = 0;
    for (const TTF_SubString &cluster : clusters) {
      if (Hits(cluster)) return cluster;
      int64_t distance = DistanceTo(cluster.rect);
      if (!nearest || distance < least) nearest = &cluster, least = distance;
    }
    return *nearest;
  }

 private:
  // The first and the last cluster of a line also have all that is beside the line.
  bool Hits(const TTF_SubString &cluster) const {
    const VYR_Rect &rect = cluster.rect;
    bool in_row = y_ >= rect.y && y_ < rect.y + rect.h;
    bool inside = in_row && x_ >= rect.x && x_ < rect.x + rect.w;
    bool backward = (cluster.flags & TTF_SUBSTR_DIRECTION_MASK) == TTF_DIRECTION_RTL;  // the text may not say
    if (cluster.flags & TTF_SUBSTR_LINE_LAST) {
      return horizontal_ && in_row && (backward ? x_ <= rect.x : x_ >= rect.x);
    }
    if (horizontal_ && in_row && cluster.flags & TTF_SUBSTR_LINE_FIRST) {
      return backward ? x_ > rect.x || inside : x_ < rect.x + rect.w;
    }
    return inside;
  }

  int64_t DistanceTo(const VYR_Rect &rect) const {
    int64_t x = std::abs(int64_t(rect.x) + rect.w / 2 - x_), y = std::abs(int64_t(rect.y) + rect.h / 2 - y_);
    return horizontal_ ? 100 * y + x : 100 * x + y;
  }

  const int x_, y_;
  const bool horizontal_;
};

// Checks the arguments, clears the output, and brings the text up to date.
bool Prepare(TTF_Text *text, TTF_SubString *output) {
  if (!output) return InvalidParameter(text ? "substring" : "text");
  *output = {};
  return TTF_UpdateText(text);
}

// The same for the functions that start from another substring, which may be the output.
bool PrepareStep(TTF_Text *text, const TTF_SubString *from, TTF_SubString *output, const char *name) {
  const TTF_SubString start = from ? *from : TTF_SubString{};
  if (output && output != from) *output = {};
  if (!text) return InvalidParameter("text");
  if (!from) return InvalidParameter("substring");
  if (!output) return InvalidParameter(name);
  const TTF_TextState &state = *text->internal;
  if (start.cluster_index < 0 || start.cluster_index >= state.num_clusters) {
    return VYR_SetError("Cluster index out of range");
  }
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
  *substring = clusters.Empty() ? clusters.Nothing() : Finder(TTF_GetTextDirection(text), x, y).Find(clusters);
  return true;
}

bool TTF_GetPreviousTextSubString(TTF_Text *text, const TTF_SubString *substring, TTF_SubString *previous) {
  if (!PrepareStep(text, substring, previous, "previous")) return false;
  *previous = Clusters(text).Before(*substring);
  return true;
}

bool TTF_GetNextTextSubString(TTF_Text *text, const TTF_SubString *substring, TTF_SubString *next) {
  if (!PrepareStep(text, substring, next, "next")) return false;
  Clusters clusters(text);
  *next = clusters[std::min(substring->cluster_index + 1, clusters.Last().cluster_index)];
  return true;
}

// Pointers to the pieces, a null, and the pieces, in one block.
static TTF_SubString **Pack(const List<TTF_SubString> &pieces, int *count) {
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

static void FindPieces(const Clusters &clusters, int offset, int length, List<TTF_SubString> *pieces) {
  int end;
  if (length < 0) length = clusters.Last().offset;
  if (!CheckedAdd(offset, length, &end)) end = clusters.Last().offset;
  TTF_SubString first = clusters.At(offset), last = clusters.Before(clusters.At(end)), piece = first;
  auto close = [&](int behind) { piece.length = behind - piece.offset, pieces->Push(piece); };
  if (first.cluster_index == last.cluster_index) {
    if (!length) {
      if ((piece.flags & TTF_SUBSTR_DIRECTION_MASK) != TTF_DIRECTION_RTL) piece.rect.x += piece.rect.w;
      piece.length = piece.rect.w = 0;
    }
    return pieces->Push(piece);
  }
  for (int i = first.cluster_index + 1; i <= last.cluster_index; ++i) {
    if (clusters[i].line_index == piece.line_index) {
      Clusters::Merge(&piece, clusters[i]);
    } else {
      close(clusters[i].offset);
      piece = clusters[i];
    }
  }
  close(last.offset + last.length);
}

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
