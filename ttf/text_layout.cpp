// From a text's string to what is drawn, and to the clusters that a cursor steps over. One thread at a time.
#include <vyr3/sort.h>

#include <algorithm>

#include "base/list.h"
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

// A range of columns or rows on its way from an image to the text.
struct Span {
  int source, place, length;

  void Clip(int limit) {
    if (place < 0) source -= place, length += place, place = 0;
    length = std::min(length, limit - place);
  }
};

class Layouter {
 public:
  explicit Layouter(TTF_Text *text)
      : text_(text),
        state_(*text->internal),
        record_(*Inside(text)),
        ops_(record_.ops),
        clusters_(record_.clusters),
        line_starts_(record_.line_starts),
        wrapped_(record_.wrapped),
        font_(*state_.font),
        direction_(TextDirectionOf(text)),
        script_(TextScriptOf(text)),
        length_(LengthOf(text)) {}

  bool Run() {
    size_t kept = CountKeptLines();
    const VYR_Point old_size = {wrapped_.width, wrapped_.height};
    record_.unchanged = 0;  // until all is done
    if (!kept) Keep(&wrapped_.lines, 0);
    const TTF_TextLayoutSettings &layout = *state_.layout;
    Wrapping wrapping = {state_.x, layout.wrap_width, !layout.wrap_whitespace_visible, Margin::kCut};
    if (!TTF_WrapText({&font_, text_->text, length_, direction_, script_}, wrapping, &wrapped_, kept)) return false;
    height_ = wrapped_.height + state_.y;
    if (kept && !LookAsBefore(kept, old_size)) kept = 0;
    ForgetFrom(kept);
    const size_t lines = wrapped_.lines.Count() - kept;
    const size_t bytes = size_t(length_ - (kept ? wrapped_.lines[kept].start : 0));  // seldom more glyphs than these
    ops_.Reserve(ops_.Count() + bytes + 2 * lines);
    clusters_.Reserve(clusters_.Count() + bytes + lines + 1);
    for (line_ = int(kept); line_ < int(wrapped_.lines.Count()); ++line_) {
      const TTF_TextLine &line = wrapped_.lines[line_];
      start_ = line.start;
      record_.marks.Push({int(ops_.Count()), reach_});
      if (line.length && !AddLine(line)) return false;
      AddEnd(TTF_SUBSTR_LINE_LAST, start_ + line.length);
    }
    line_ = 0;
    AddEnd(TTF_SUBSTR_TEXT_LAST, length_);
    if (clusters_.Failed() || ops_.Failed() || record_.marks.Failed()) return VYR_SetOutOfMemoryError();
    return FinishClusters() && Store();
  }

 private:
  // Keeps the first items; none after a lack of memory, which is forgotten.
  template <class T>
  static void Keep(List<T> *list, size_t count) {
    if (list->Failed()) VYR_FreeMemory(list->Take());
    list->Shorten(count);
  }

  // The lines before the first change that are sure to stay as they are. They end with a line feed, and are neither in
  // the old nor in the new text the last ones, which are cut where the text ends.
  size_t CountKeptLines() const {
    const List<TTF_TextLine> &lines = wrapped_.lines;
    const int most = std::min(record_.unchanged, length_ - 1);
    if (most <= 0 || lines.Count() < 2 || state_.y < 0 || font_.line_skip < 0) return 0;
    auto starts_behind = [](int place, const TTF_TextLine &line) { return place < line.start; };
    auto kept = size_t(std::upper_bound(lines.begin(), lines.end(), most, starts_behind) - lines.begin()) - 1;
    auto behind_feed = [&](int start) { return start && text_->text[start - 1] == '\n'; };
    while (kept && !behind_feed(lines[kept].start)) --kept;
    return kept;
  }

  // Whether the first lines are where they were, and cut as they were, in a text of another size.
  bool LookAsBefore(size_t lines, const VYR_Point &old_size) const {
    const VYR_Point &reach = record_.marks[lines].reach;
    auto same = [](int size, int old, int needed) { return size == old || needed <= std::min(size, old); };
    return (font_.alignment == TTF_HORIZONTAL_ALIGN_LEFT || wrapped_.width == old_size.x) &&
           same(wrapped_.width, old_size.x, reach.x) && same(wrapped_.height, old_size.y, reach.y - state_.y);
  }

  void ForgetFrom(size_t line) {
    const TextLineMark mark = line ? record_.marks[line] : TextLineMark{};
    reach_ = mark.reach;
    first_cluster_ = line ? size_t(line_starts_[line - 1]) : 0;
    Keep(&ops_, size_t(mark.ops));
    Keep(&clusters_, first_cluster_);
    Keep(&line_starts_, line ? line - 1 : 0);
    Keep(&record_.marks, line);
  }

  bool AddLine(const TTF_TextLine &line) {
    TextExtent extent;
    const TextRun run = {&font_, text_->text + line.start, line.length, direction_, script_};
    if (!TTF_GetTextExtent(run, Margin::kCut, &extent)) return false;
    int left = AlignLine(&font_, wrapped_.width, extent.width);
    if (!line_) left += state_.x;
    top_ = line_ * font_.line_skip + extent.y + state_.y;
    const List<TTF_GlyphPosition> &glyphs = extent.layout->glyphs;
    for (size_t i = 0; i < glyphs.Count(); ++i) {
      if (!AddGlyph(glyphs[i], left + extent.x)) return false;
      VYR_Rect area = AreaOf(glyphs[i], left + extent.x);
      if (i && glyphs[i].cluster == glyphs[i - 1].cluster) {
        if (!clusters_.Failed()) Unite(&clusters_[clusters_.Count() - 1].rect, area);
      } else {
        AddCluster(GuessDirection(glyphs, i), start_ + glyphs[i].cluster, area);
      }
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

  void ClipToText(Span *x, Span *y, int left) {
    reach_.x = std::max(reach_.x, x->place + x->length - left);
    reach_.y = std::max(reach_.y, y->place + y->length - top_);
    x->Clip(left + wrapped_.width);
    y->Clip(top_ + height_);
  }

  void AddStroke(int left, int row, int width) {
    if (IsVertical(direction_)) return;
    int y = top_ + row, thickness = std::min(font_.line_thickness, height_ - y);
    TTF_TextDrawOp op = {};
    op.fill = {TTF_DRAWOP_FILL, {left, y, std::min(wrapped_.width, width), thickness}};
    if (thickness > 0) ops_.Push(op);
  }

  void AddCluster(TTF_SubStringFlags flags, int offset, const VYR_Rect &area) {
    clusters_.Push({flags, offset, 0, line_, int(clusters_.Count()), area});
  }

  // When nobody said the direction, the order of the glyphs tells it.
  TTF_SubStringFlags GuessDirection(const List<TTF_GlyphPosition> &glyphs, size_t i) const {
    if (direction_) return direction_;
    if (!i && glyphs.Count() == 1) return 0;
    bool forward = i ? glyphs[i].cluster > glyphs[i - 1].cluster : glyphs[1].cluster > glyphs[0].cluster;
    return forward ? TTF_DIRECTION_LTR : TTF_DIRECTION_RTL;
  }

  // The end of a line or of the text goes on in the direction of what stands before it.
  void AddEnd(TTF_SubStringFlags flags, int offset) {
    size_t count = clusters_.Count();
    TTF_SubStringFlags before = count < 2 ? TTF_SubStringFlags(direction_) : clusters_[count - 1].flags;
    AddCluster(flags | (before & TTF_SUBSTR_DIRECTION_MASK), offset, {});
  }

  bool FinishClusters() {
    size_t lines = wrapped_.lines.Count();
    for (size_t i = line_starts_.Count() + 1; i < lines; ++i) line_starts_.Push(-1);
    if (line_starts_.Failed()) return VYR_SetOutOfMemoryError();
    TTF_SubString *first = clusters_.begin() + first_cluster_, *last = first_cluster_ ? first - 1 : nullptr;
    auto out_of_order = [](const TTF_SubString &a, const TTF_SubString &b) { return TTF_CompareClusters(&a, &b) > 0; };
    if (std::adjacent_find(first, clusters_.end(), out_of_order) != clusters_.end()) {
      VYR_Sort(first, size_t(clusters_.end() - first), sizeof *first, TTF_CompareClusters);
    }
    for (const TTF_SubString *next = first; next != clusters_.end(); ++next) {
      const TTF_SubString cluster = *next;
      if (last && last->offset == cluster.offset && !(last->flags & TTF_SUBSTR_LINE_LAST)) {
        last->flags |= cluster.flags;
        Unite(&last->rect, cluster.rect);
        continue;
      }
      TTF_SubString *kept = last ? last + 1 : first;
      *kept = cluster;
      Complete(kept, last);
      last = kept;
    }
    clusters_.Shorten(size_t(last + 1 - clusters_.begin()));
    return true;
  }

  // What a cluster has from its neighbour before it, which is null for the first one.
  void Complete(TTF_SubString *cluster, TTF_SubString *before) {
    cluster->cluster_index = before ? before->cluster_index + 1 : 0;
    if (before) before->length = cluster->offset - before->offset;
    if (!before) cluster->flags |= TTF_SUBSTR_TEXT_FIRST;
    bool begins_line = !before || cluster->line_index != before->line_index;
    if (begins_line) cluster->flags |= TTF_SUBSTR_LINE_FIRST;
    if (cluster->flags & TTF_SUBSTR_TEXT_LAST) {
      bool behind_feed = before && before->length && text_->text[length_ - 1] == '\n';
      cluster->line_index = before ? before->line_index + behind_feed : 0;
      cluster->rect = behind_feed || !before ? EmptyLine(cluster->line_index) : CaretBehind(*before, cluster->flags);
      return;
    }
    if (begins_line && cluster->line_index) line_starts_[cluster->line_index - 1] = cluster->cluster_index;
    if (cluster->flags & TTF_SUBSTR_LINE_LAST) {
      cluster->rect = begins_line ? EmptyLine(cluster->line_index) : CaretBehind(*before, cluster->flags);
    }
  }

  VYR_Rect EmptyLine(int line) const { return {0, line * font_.line_skip + state_.y, 0, font_.height}; }

  static VYR_Rect CaretBehind(const TTF_SubString &before, TTF_SubStringFlags flags) {
    VYR_Rect rect = before.rect;
    if ((flags & TTF_SUBSTR_DIRECTION_MASK) != TTF_DIRECTION_RTL) rect.x += rect.w;
    rect.w = 0;
    return rect;
  }

  static void Unite(VYR_Rect *rect, const VYR_Rect &other) {
    VYR_Rect both;
    if (VYR_GetRectUnion(rect, &other, &both)) *rect = both;
  }

  bool Store() {
    text_->num_lines = int(wrapped_.lines.Count());
    state_.w = wrapped_.width;
    state_.h = height_;
    state_.num_ops = int(ops_.Count());
    state_.ops = ops_.Data();
    state_.num_clusters = int(clusters_.Count());
    state_.clusters = clusters_.Data();
    state_.layout->line_starts = line_starts_.Empty() ? nullptr : line_starts_.Data();
    record_.unchanged = length_;
    return true;
  }

  TTF_Text *text_;
  TTF_TextState &state_;
  TextRecord &record_;
  List<TTF_TextDrawOp> &ops_;
  List<TTF_SubString> &clusters_;
  List<int> &line_starts_;
  WrappedText &wrapped_;
  TTF_Font &font_;
  const TTF_Direction direction_;
  const uint32_t script_;
  const int length_;
  int height_ = 0;                      // of the text, with what is above its first line
  VYR_Point reach_ = {};                // how large the text must be to cut no glyph so far
  size_t first_cluster_ = 0;            // that is new
  int line_ = 0, start_ = 0, top_ = 0;  // the line at hand: its number, first byte and upper edge
};

}  // namespace

bool TTF_LayoutTextObject(TTF_Text *text) { return Layouter(text).Run(); }
