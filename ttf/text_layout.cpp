// From a text's string to what is drawn, and to the clusters that a cursor steps over. One thread at a time.
#include <vyr3/sort.h>

#include <algorithm>

#include "base/list.h"
#include "bidi.h"
#include "extent.h"
#include "glyph.h"
#include "text.h"

// By offset. Of those at the same place the end of a line comes first, then what was found first.
static int TTF_CompareClusters(const void *first, const void *second) {
  auto *a = static_cast<const TTF_SubString *>(first), *b = static_cast<const TTF_SubString *>(second);
  if (a->offset != b->offset) return a->offset < b->offset ? -1 : 1;
  if ((a->flags ^ b->flags) & TTF_SUBSTR_LINE_LAST) return a->flags & TTF_SUBSTR_LINE_LAST ? -1 : 1;
  return a->cluster_index - b->cluster_index;
}

namespace {

// Sums of a few places that are no farther away fit into an int.
constexpr int kFar = 1 << 28;
bool IsFar(int64_t place) { return place < -kFar || place > kFar; }

// A range of columns or rows on its way from an image to the text.
struct Span {
  int source, place, length;

  void Clip(int limit) {
    if (place < 0) source -= place, length += place, place = 0;
    length = std::min(length, limit - place);
  }
};

// Where the things of a line begin in the lists of a text.
struct Place {
  size_t ops, clusters;
};

class Layouter {
 public:
  explicit Layouter(TTF_Text *text)
      : text_(text),
        state_(*text->internal),
        record_(*Inside(text)),
        wrapped_(record_.wrapped),
        font_(*state_.font),
        direction_(TextDirectionOf(text)),
        vertical_(IsVertical(direction_)),
        length_(LengthOf(text)),
        run_{&font_, text->text, length_, direction_, TextScriptOf(text)},
        parts_(run_) {}

  bool Run() {
    const ChangedLines changed = FindChangedLines();
    const size_t old_lines = wrapped_.lines.Count();
    const VYR_Point old_size = {wrapped_.width, wrapped_.height};
    const int old_top = record_.top;
    record_.same_start = record_.same_end = 0;  // until all is done
    const TTF_TextLayoutSettings &layout = *state_.layout;
    const Wrapping wrapping = {state_.x, std::min(layout.wrap_width, kFar), !layout.wrap_whitespace_visible,
                               Margin::kCut};
    if (!TTF_WrapText(run_, wrapping, &wrapped_, changed)) return false;
    if (IsFar(state_.x) || IsFar(state_.y) || IsFar(wrapped_.width) ||
        IsFar(int64_t(wrapped_.lines.Count()) * font_.line_skip))
      return VYR_SetError("Text too large");
    if (!changed.first && !FindTop()) return false;
    height_ = wrapped_.height + state_.y;

    const size_t lines = wrapped_.lines.Count();
    first_ = changed.first, old_end_ = changed.end, end_ = lines - (old_lines - old_end_);
    const int more_lines = int(end_) - int(old_end_);
    moved_ = {changed.longer, more_lines, record_.top - old_top + more_lines * font_.line_skip};
    if (!LookAsBefore(old_size, old_top)) first_ = 0, end_ = lines, old_end_ = old_lines;
    if (!first_ && end_ == lines) ForgetAll();
    from_ = PlaceOf(first_), to_ = PlaceOf(old_end_);
    if (!AddLines()) return false;
    FinishClusters();
    return Join();
  }

 private:
  // What ends with a line feed before the first change stays as it is, and what begins behind one after the last
  // change.
  ChangedLines FindChangedLines() const {
    const List<TTF_TextLine> &lines = wrapped_.lines;
    ChangedLines changed = {0, lines.Count(), length_ - record_.length};
    if (lines.Count() < 2 || state_.y < 0 || font_.line_skip < 0 || vertical_) return changed;
    auto starts_behind = [](int place, const TTF_TextLine &line) { return place < line.start; };
    auto first_behind = [&](int place) {
      return size_t(std::upper_bound(lines.begin(), lines.end(), place, starts_behind) - lines.begin());
    };
    auto behind_feed = [&](int start) { return start > 0 && text_->text[start - 1] == '\n'; };
    const int most = std::min(record_.same_start, length_ - 1);  // the last line is cut where the text ends
    if (most > 0) changed.first = first_behind(most) - 1;
    while (changed.first && !behind_feed(lines[changed.first].start)) --changed.first;

    size_t end = std::max(first_behind(record_.length - record_.same_end), changed.first + 1);
    auto may_stay = [&](int start) { return start >= lines[changed.first].start && behind_feed(start); };
    while (end < lines.Count() && !may_stay(lines[end].start + changed.longer)) ++end;
    changed.end = end;
    return changed;
  }

  bool FindTop() {
    int room;
    if (!FindRoomAbove(&parts_, wrapped_, Margin::kCut, &room)) return false;
    record_.top = room + state_.y;
    return true;
  }

  // Whether the lines that stay are cut as they were, in a text of another size and perhaps at another height.
  bool LookAsBefore(const VYR_Point &old_size, int old_top) const {
    const VYR_Point size = {wrapped_.width, wrapped_.height};
    const bool same_width = size.x == old_size.x, same_height = size.y == old_size.y;
    if (!same_width && font_.alignment != TTF_HORIZONTAL_ALIGN_LEFT) return false;
    const int width = std::min(size.x, old_size.x), height = std::min(size.y, old_size.y) + state_.y;
    for (size_t i = first_ ? 0 : old_end_; i < record_.marks.Count(); i = i + 1 == first_ ? old_end_ : i + 1) {
      const TextLineMark &mark = record_.marks[i];
      if ((!same_width && mark.beside > width) || (!same_height && mark.below > height)) return false;
      const int top = old_top + int(i) * font_.line_skip, highest = std::min(top, top + moved_.down);
      if (i >= old_end_ && moved_.down && highest + mark.above < 0) return false;
    }
    return true;
  }

  // When all lines are new. They get the memory of the old ones.
  void ForgetAll() {
    record_.ops.Swap(&ops_), ops_.Restart();
    record_.clusters.Swap(&clusters_), clusters_.Restart();
    record_.marks.Swap(&marks_), marks_.Restart();
    record_.line_starts.Restart();
    old_end_ = 0;
  }

  // Of a line of the old layout.
  Place PlaceOf(size_t line) const {
    if (!line) return {0, 0};
    if (line == record_.marks.Count()) return {record_.ops.Count(), record_.clusters.Count()};
    return {size_t(record_.marks[line].ops), size_t(record_.line_starts[line - 1])};
  }

  bool AddLines() {
    const size_t lines = end_ - first_;
    const int end = end_ < wrapped_.lines.Count() ? wrapped_.lines[end_].start : length_;
    const auto bytes = size_t(lines ? end - wrapped_.lines[first_].start : 0);  // seldom more glyphs than these
    ops_.Reserve(bytes + 2 * lines);
    clusters_.Reserve(bytes + lines + 1);
    for (line_ = int(first_); line_ < int(end_); ++line_) {
      const TTF_TextLine &line = wrapped_.lines[line_];
      start_ = line.start;
      top_ = record_.top + (vertical_ ? 0 : line_ * font_.line_skip);
      marks_.Push({int(from_.ops + ops_.Count()), 0, 0, 0, direction_ == TTF_DIRECTION_RTL});
      if (marks_.Failed()) return false;
      VYR_Rect end = {};
      if (line.length && !AddLine(line, &end)) return false;
      AddCluster(TTF_SUBSTR_LINE_LAST, start_ + line.length, end);
    }
    line_ = 0;
    if (end_ == wrapped_.lines.Count()) AddCluster(TTF_SUBSTR_TEXT_LAST, length_, {});
    return (!clusters_.Failed() && !ops_.Failed()) || VYR_SetOutOfMemoryError();
  }

  // Fills in the place for a cursor at its end if it isn't that behind the last cluster.
  bool AddLine(const TTF_TextLine &line, VYR_Rect *end) {
    TextRun part;
    TextExtent extent;
    if (!parts_.Get(line.start, line.length, &part) || !TTF_GetTextExtent(part, Margin::kCut, &extent)) return false;
    int left = PlaceLine(&font_, wrapped_, vertical_, line_, extent.width).x;
    if (!line_) left += state_.x;
    const List<TTF_GlyphPosition> &glyphs = extent.layout->glyphs;
    const size_t first = clusters_.Count();
    for (size_t i = 0; i < glyphs.Count(); ++i) {
      if (!AddGlyph(glyphs[i], left + extent.x)) return false;
      VYR_Rect area = vertical_ ? CellOf(glyphs[i], left, extent.width) : AreaOf(glyphs[i], left + extent.x);
      if (i && glyphs[i].cluster == glyphs[i - 1].cluster) {
        if (!clusters_.Failed()) Unite(&clusters_[clusters_.Count() - 1].rect, area);
      } else {
        AddCluster(glyphs[i].direction, start_ + glyphs[i].cluster, area);
      }
    }
    // A line of one direction runs that way, also against its paragraph. Mixed ones begin and end as the paragraph.
    auto runs_left = [](const TTF_GlyphPosition &glyph) { return glyph.direction == TTF_DIRECTION_RTL; };
    const bool some_left = std::any_of(glyphs.begin(), glyphs.end(), runs_left);
    const bool all_left = std::all_of(glyphs.begin(), glyphs.end(), runs_left);
    const bool leftwards = extent.layout->leftwards ? some_left : all_left;
    marks_[marks_.Count() - 1].leftwards = leftwards;
    if (some_left != all_left) {
      for (size_t i = first; i < clusters_.Count(); ++i) Unite(end, clusters_[i].rect);
      if (!leftwards) end->x += end->w;
      end->w = 0;
    }
    if (font_.style & TTF_STYLE_UNDERLINE) AddStroke(left, font_.underline_top, extent.width);
    if (font_.style & TTF_STYLE_STRIKETHROUGH) AddStroke(left, font_.strikethrough_top, extent.width);
    return true;
  }

  // Adds what is visible of a glyph. Its image, which may be slanted or have an outline, knows best where it belongs.
  bool AddGlyph(const TTF_GlyphPosition &glyph, int left) {
    const TTF_GlyphImage *image = TTF_GetGlyph(glyph.font, glyph.index, Look::kColor, 0);
    if (!image) return false;
    Span x = {0, (glyph.x >> 6) + left + image->left, image->width};
    Span y = {0, (glyph.y >> 6) + top_ - image->top, image->rows};
    if (!glyph.font->sdf) ClipToText(&x, &y, left);
    if (x.length <= 0 || y.length <= 0) return true;
    TTF_TextDrawOp op = {};
    op.glyph = {TTF_DRAWOP_GLYPH,
                glyph.cluster,
                glyph.font,
                glyph.index,
                {x.source, y.source, x.length, y.length},
                {x.place, y.place, x.length, y.length},
                nullptr};
    ops_.Push(op);
    return true;
  }

  // The place that a cursor finds a glyph at.
  VYR_Rect AreaOf(const TTF_GlyphPosition &glyph, int left) {
    const GlyphBox &box = glyph.box;
    const int outline = glyph.font->outline;                   // around the box
    const int margin = glyph.font->sdf ? kDistanceMargin : 0;  // in the box's size, but not in its place
    Span x = {0, (glyph.x >> 6) + left + box.left - outline, box.width + 2 * outline};
    Span y = {0, (glyph.y >> 6) + top_ - box.top - outline, box.rows + 2 * outline};
    if (!margin) ClipToText(&x, &y, left);
    bool visible = box.width > 0 && box.rows > 0 && x.length > 0 && y.length > 0;
    int width = visible ? std::max(x.length - 2 * (outline + margin), 0) : (glyph.x_advance >> 6) + 2 * font_.outline;
    return {x.place + outline, top_, width, font_.height};
  }

  // The same in vertical text: its part of the column.
  VYR_Rect CellOf(const TTF_GlyphPosition &glyph, int left, int width) const {
    const int from = glyph.y + glyph.y_offset, top = from >> 6, bottom = (from - glyph.y_advance) >> 6;
    return {left, top_ + top, width, bottom - top};
  }

  void ClipToText(Span *x, Span *y, int left) {
    TextLineMark &mark = marks_[marks_.Count() - 1];
    mark.above = std::min(mark.above, y->place - top_);
    mark.below = std::max(mark.below, y->place + y->length - top_);
    mark.beside = std::max(mark.beside, x->place + x->length - left);
    x->Clip(left + wrapped_.width);
    y->Clip(top_ + height_);
  }

  void AddStroke(int left, int row, int width) {
    if (vertical_) return;
    int y = top_ + row, thickness = std::min(font_.line_thickness, height_ - y);
    TTF_TextDrawOp op = {};
    op.fill = {TTF_DRAWOP_FILL, {left, y, std::min(wrapped_.width, width), thickness}};
    if (thickness > 0) ops_.Push(op);
  }

  void AddCluster(TTF_SubStringFlags flags, int offset, const VYR_Rect &area) {
    clusters_.Push({flags, offset, 0, line_, int(clusters_.Count()), area});
  }

  void FinishClusters() {
    auto out_of_order = [](const TTF_SubString &a, const TTF_SubString &b) { return TTF_CompareClusters(&a, &b) > 0; };
    if (std::adjacent_find(clusters_.begin(), clusters_.end(), out_of_order) != clusters_.end()) {
      VYR_Sort(clusters_.begin(), clusters_.Count(), sizeof(TTF_SubString), TTF_CompareClusters);
    }
    TTF_SubString *last = from_.clusters ? &record_.clusters[from_.clusters - 1] : nullptr, *next = clusters_.begin();
    for (const TTF_SubString cluster : clusters_) {
      if (last && last->offset == cluster.offset && !(last->flags & TTF_SUBSTR_LINE_LAST)) {
        last->flags |= cluster.flags;
        Unite(&last->rect, cluster.rect);
        continue;
      }
      *next = cluster;
      Complete(next, last);
      last = next++;
    }
    clusters_.Shorten(size_t(next - clusters_.begin()));
    if (last && to_.clusters < record_.clusters.Count()) {
      last->length = record_.clusters[to_.clusters].offset + moved_.bytes - last->offset;
    }
  }

  // What a cluster has from its neighbour before it, which is null for the first one.
  void Complete(TTF_SubString *cluster, TTF_SubString *before) {
    cluster->cluster_index = before ? before->cluster_index + 1 : 0;
    if (before) before->length = cluster->offset - before->offset;
    if (!before) cluster->flags |= TTF_SUBSTR_TEXT_FIRST;
    if (cluster->flags & (TTF_SUBSTR_LINE_LAST | TTF_SUBSTR_TEXT_LAST)) TakeDirection(cluster, before);
    bool begins_line = !before || cluster->line_index != before->line_index;
    if (begins_line) cluster->flags |= TTF_SUBSTR_LINE_FIRST;
    if (cluster->flags & TTF_SUBSTR_TEXT_LAST) {
      bool behind_feed = before && before->length && text_->text[length_ - 1] == '\n';
      cluster->line_index = before ? before->line_index + behind_feed : 0;
      cluster->rect = behind_feed || !before ? EmptyLine(cluster->line_index) : EdgeOf(*before, true);
    } else if (cluster->flags & TTF_SUBSTR_LINE_LAST) {
      if (begins_line) {
        cluster->rect = EmptyLine(cluster->line_index);
      } else if (!cluster->rect.h) {
        cluster->rect = EdgeOf(*before, true);
      }
    }
  }

  // The end of a line or of the text goes on in the direction of what stands before it.
  void TakeDirection(TTF_SubString *end, const TTF_SubString *before) const {
    const TTF_SubStringFlags direction = before ? before->flags & TTF_SUBSTR_DIRECTION_MASK : uint32_t(direction_);
    end->flags = (end->flags & ~TTF_SUBSTR_DIRECTION_MASK) | direction;
  }

  VYR_Rect EmptyLine(int line) const {
    if (!vertical_) return {0, record_.top + line * font_.line_skip, 0, font_.height};
    return {PlaceLine(&font_, wrapped_, true, line, 0).x, record_.top, font_.height, 0};
  }

  // Puts the new lines between those that stay, and makes these follow.
  bool Join() {
    const size_t clusters = from_.clusters + clusters_.Count(), ops = from_.ops + ops_.Count();
    const int more_clusters = int(clusters) - int(to_.clusters), more_ops = int(ops) - int(to_.ops);
    record_.ops.Replace(from_.ops, to_.ops, &ops_);
    record_.clusters.Replace(from_.clusters, to_.clusters, &clusters_);
    record_.marks.Replace(first_, old_end_, &marks_);
    if (record_.ops.Failed() || record_.clusters.Failed() || record_.marks.Failed()) return false;

    for (size_t i = end_; i < record_.marks.Count(); ++i) record_.marks[i].ops += more_ops;
    for (size_t i = ops; moved_.down && i < record_.ops.Count(); ++i) {
      TTF_TextDrawOp &op = record_.ops[i];
      (op.kind == TTF_DRAWOP_FILL ? op.fill.rect : op.glyph.dst).y += moved_.down;
    }
    for (size_t i = clusters; i < record_.clusters.Count(); ++i) {
      TTF_SubString &cluster = record_.clusters[i];
      cluster.offset += moved_.bytes;
      cluster.line_index += moved_.lines;
      cluster.cluster_index += more_clusters;
      cluster.rect.y += moved_.down;
    }
    auto is_end = [](const TTF_SubString &cluster) {
      return cluster.flags & (TTF_SUBSTR_LINE_LAST | TTF_SUBSTR_TEXT_LAST);
    };
    for (size_t i = clusters; i < record_.clusters.Count() && is_end(record_.clusters[i]); ++i) {
      TakeDirection(&record_.clusters[i], &record_.clusters[i - 1]);
    }
    return FindLineStarts() && Store();
  }

  bool FindLineStarts() {
    List<int> &starts = record_.line_starts;
    starts.Shorten(first_ ? first_ - 1 : 0);
    for (size_t i = from_.clusters; i < record_.clusters.Count(); ++i) {
      const TTF_SubString &cluster = record_.clusters[i];
      const bool begins_line = cluster.flags & TTF_SUBSTR_LINE_FIRST && !(cluster.flags & TTF_SUBSTR_TEXT_LAST);
      if (begins_line && cluster.line_index) starts.Push(int(i));
    }
    return !starts.Failed();
  }

  bool Store() {
    text_->num_lines = int(wrapped_.lines.Count());
    state_.w = wrapped_.width;
    state_.h = height_;
    state_.num_ops = int(record_.ops.Count());
    state_.ops = record_.ops.Data();
    state_.num_clusters = int(record_.clusters.Count());
    state_.clusters = record_.clusters.Data();
    state_.layout->line_starts = record_.line_starts.Empty() ? nullptr : record_.line_starts.Data();
    record_.length = record_.same_start = record_.same_end = length_;
    return true;
  }

  TTF_Text *text_;
  TTF_TextState &state_;
  TextRecord &record_;  // with the old layout
  WrappedText &wrapped_;
  TTF_Font &font_;
  const TTF_Direction direction_;
  const bool vertical_;
  const int length_;
  const TextRun run_;
  TextParts parts_;

  // The new lines are those from first_ to end_. They stand for the old ones up to old_end_, and for what lies between
  // two places in the old lists.
  size_t first_ = 0, end_ = 0, old_end_ = 0;
  Place from_ = {}, to_ = {};
  struct {
    int bytes, lines, down;
  } moved_ = {};  // the lines behind them

  List<TTF_TextDrawOp> ops_;
  List<TTF_SubString> clusters_;
  List<TextLineMark> marks_;
  int height_ = 0;                      // of the text, with what is above its first line
  int line_ = 0, start_ = 0, top_ = 0;  // the line at hand: its number, first byte and upper edge
};

}  // namespace

bool TTF_LayoutTextObject(TTF_Text *text) {
  if (Layouter(text).Run()) return true;
  Inside(text)->wrapped.lines.Restart();  // the next layout would take them for those that it has the rest of
  return false;
}
