// Video layers: buffers that programs write, and how they look over a window. Any thread.
#include <control_cgxvideo.h>
#include <proto/cgxvideo.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "platform/cgxvideo/rows.h"
#include "platform/exec/system_libraries.h"
#include "platform/graphics/stretch.h"
#include "platform/intuition/intuition_p.h"

// Holds two buffers for each video layer and converts the shown one into window pixels, row by
// row, as Draw is called. A program writes into the other between LockVLayer and UnlockVLayer; its
// pixels get on show by a copy at the unlock or, with double buffering, by SwapVLayerBuffers. Both
// end in Refresh, which drops converted rows and has the cover painted again. Attaching hands the
// layer to CoverWindow, after which Place and Draw serve the window. pixels_lock guards the shown
// pixels and the indents; the file's own lock guards the hardware's numbers and the log.
inline namespace morphos {
namespace {
constexpr uint32_t kColorKey = 0x0A0410;  // hardly anything is painted in it

std::mutex lock;         // guards these three
VideoHardware hardware;  // numbers only
bool logging = false;
// Allocated and not destroyed, so that a thread still running while the program's statics go away
// can log.
auto &calls = *new std::string;

void Log(const std::string &call) {
  std::lock_guard guard(lock);
  if (logging) calls += (calls.empty() ? "" : ", ") + call;
}

// Gives a copy, so that a caller can check several numbers of one state without holding the lock.
VideoHardware Hardware() {
  std::lock_guard guard(lock);
  return hardware;
}

struct Shape {
  uint32_t format = 0;
  int width = 0, height = 0;
  size_t modulo = 0;

  // modulo counts two bytes a pixel. For YCbCr420 a row of Y takes half of it, and Cb and Cr a
  // quarter each in half as many rows: 100x10 with modulo 256 needs 1280 + 640 bytes, the other
  // formats 2560.
  size_t Size() const {
    auto rows = size_t(height);
    return format == VSRC_YCbCr420 ? rows * (modulo / 2) + rows / 2 * (modulo / 4) * 2 : rows * modulo;
  }
};
}  // namespace

// Where it lies, and what is shown, is guarded by pixels_lock.
struct VLayer : WindowCover {
  Shape shape;
  bool filter = false, keyed = false, two_buffers = false;
  int indents[4] = {};  // left, right, top, bottom: as the tags are numbered
  std::unique_ptr<uint8_t[]> written, shown;
  bool locked = false;

  // Indents without a tag keep their values, so a later call may change just one side.
  void SetIndents(const TagItem *tags) {
    for (; tags && tags->tag != TAG_DONE; ++tags)
      if (tags->tag >= VOA_LeftIndent && tags->tag <= VOA_BottomIndent)
        indents[tags->tag - VOA_LeftIndent] = int(tags->data);
  }

  Area Place(const Area &inner) const override {
    // Without a border there is no pixel behind the window's last one, so 0 leads to its edge, too.
    auto end = [](int window_end, int indent, int border) { return window_end - indent - (indent || border); };
    // An indent or a border costs one pixel more: from an inner right edge of 640, indent 10 leads
    // to 629, and indent 0 to 639 with a border or 640 without. The intersection keeps negative
    // indents from reaching over the border.
    return Intersect(
        inner, {inner.left + indents[0], inner.top + indents[2], end(inner.right, indents[1], window->BorderRight),
                end(inner.bottom, indents[3], window->BorderBottom)});
  }

  void Draw(const Area &place, uint32_t *row, int left, int right, int y) override {
    if (!filled) return;
    const uint32_t *line = Line(place.Width(), place.Height(), y - place.top) + (left - place.left);
    // row begins at left, while Line gives the whole width of the place, hence the offset. With a
    // key just the pixels painted in that colour are replaced; the upper 8 bits don't count.
    for (int x = 0; x < right - left; ++x) row[x] = !keyed || (row[x] & 0xFFFFFF) == kColorKey ? line[x] : row[x];
  }

  void Refresh() {  // with pixels_lock, after new pixels
    filled = true;
    // Rows are cached by number alone, so without this the old picture's pixels would pass for the
    // new ones.
    for (Converted &line : lines) line.row = -1;
    stretched_row = -1;
    DamageCover(this);
  }

 private:
  struct Converted {
    int row = -1;
    std::vector<uint32_t> pixels;  // and the last one once more
  };

  const uint32_t *Row(int row) {
    // Neighbouring rows differ in the low bit and so use different slots. Line relies on it:
    // fetching row + 1 leaves its pointer to row valid.
    Converted &line = lines[row & 1];
    if (line.row == row) return line.pixels.data();
    line.row = row;
    line.pixels.resize(size_t(shape.width) + 1);
    uint32_t *to = line.pixels.data();
    const uint8_t *first = shown.get();
    size_t modulo = shape.modulo, y = size_t(row);
    if (shape.format == VSRC_RGB16) {
      ReadRGB16(first + y * modulo, to, shape.width);
    } else if (shape.format == VSRC_YCbCr16) {
      ReadYCbCr16(first + y * modulo, to, shape.width);
    } else {
      // Two rows share one of Cb and Cr. With an odd height the last has none of its own: of 5
      // rows, row 4 would ask for chroma row 2 and gets row 1.
      size_t rows = size_t(shape.height) / 2, chroma = std::min(y / 2, rows ? rows - 1 : 0);
      const uint8_t *cb = first + size_t(shape.height) * (modulo / 2) + chroma * (modulo / 4);
      const uint8_t *cr = cb + rows * (modulo / 4);
      // A single row or column has no Cb and Cr.
      std::vector<uint8_t> grey(!rows || shape.width < 2 ? size_t(shape.width) : 0, 128);
      // 128 is the neutral value of Cb and Cr, so such a picture is drawn from its brightness
      // alone.
      if (!grey.empty()) cb = cr = grey.data();
      ReadYCbCr420(first + y * (modulo / 2), cb, cr, to, shape.width);
    }
    to[shape.width] = to[shape.width - 1];
    return to;
  }

  std::vector<uint32_t> Spread(int from, int to) const {
    std::vector<uint32_t> places = Places(from, to);
    // Without the filter places are whole source pixels, so nothing is mixed: when 100 pixels
    // become 200, pixel 51 takes source pixel 25.
    for (size_t i = 0; !filter && i < places.size(); ++i) places[i] = uint32_t(int64_t(i) * from / to) * kPlaceParts;
    return places;
  }

  // The source's pixels for one row of the place.
  const uint32_t *Line(int width, int height, int y) {
    // The tables depend just on the two sizes, so they are kept from row to row until the place
    // changes its size.
    if (int(columns.size()) != width || int(rows.size()) != height) {
      columns = Spread(shape.width, width), rows = Spread(shape.height, height);
      stretched.resize(size_t(width));
      stretched_row = -1;
    }
    if (stretched_row == y) return stretched.data();
    int row = int(rows[size_t(y)] / kPlaceParts);
    const uint32_t *line = Row(row);
    if (uint32_t weight = rows[size_t(y)] % kPlaceParts) {
      mixed.resize(size_t(shape.width) + 1);
      MixRows(mixed.data(), line, Row(row + 1), shape.width + 1, weight);
      line = mixed.data();
    }
    // With equal widths the row goes out as it is. The pointer leads into a cache, so it must be
    // used before the next call of Line.
    if (width == shape.width) return line;
    MixColumns(stretched.data(), line, columns.data(), width);
    stretched_row = y;
    return stretched.data();
  }

  bool filled = false;  // before, the window is seen
  Converted lines[2];
  std::vector<uint32_t> columns, rows;  // where those of the place lie in the source
  std::vector<uint32_t> mixed, stretched;
  int stretched_row = -1;  // of the place
};

namespace {
// Formats count from 1 and bits from 0: format 3 is bit 2, which is 4. Format 0 has no bit.
uint32_t FormatBit(uint32_t format) { return format ? 1u << (format - 1) : 0; }

uint32_t Check(const Shape &shape) {
  // A zero among the hardware's numbers sets no limit, so the checks on features, formats and
  // width are passed over until SetVideoHardware gives values.
  VideoHardware able = Hardware();
  if (able.features && !(able.features & VFEATURE_LAYERS)) return VERR_NO_VIDEO;
  bool known = shape.format == VSRC_YCbCr16 || shape.format == VSRC_RGB16 || shape.format == VSRC_YCbCr420;
  if (!known || (able.formats && !(able.formats & FormatBit(shape.format)))) return VERR_NO_FORMAT;
  constexpr int kMost = 16384;
  if (shape.width < 1 || shape.height < 1 || shape.width > kMost || shape.height > kMost) return VERR_TOO_LARGE;
  return able.max_width && uint32_t(shape.width) > able.max_width ? uint32_t{VERR_TOO_LARGE} : 0;
}

VLayer *Make(const VLayer &plan, uint32_t *error) {
  *error = Check(plan.shape);
  if (*error) return nullptr;
  auto layer = std::make_unique<VLayer>();
  layer->shape = plan.shape;
  // Rounds the row up to a multiple of 64 bytes: a width of 100 needs 200 and gets 256. Programs
  // have to step by VOA_Modulo, not by the width.
  layer->shape.modulo = (size_t(plan.shape.width) * 2 + 63) & ~size_t{63};
  layer->filter = plan.filter, layer->keyed = plan.keyed, layer->two_buffers = plan.two_buffers;
  size_t size = layer->shape.Size();
  // Asks for null instead of an exception, so that lack of memory can be reported as an error
  // code. The parentheses fill the buffer with zeros.
  layer->written.reset(new (std::nothrow) uint8_t[size]());
  layer->shown.reset(new (std::nothrow) uint8_t[size]());
  if (!layer->written || !layer->shown) return *error = VERR_NO_MEMORY, nullptr;
  return layer.release();
}

std::string Describe(const Shape &shape) {
  const char *name = shape.format == VSRC_YCbCr16 ? "YCbCr16" : shape.format == VSRC_RGB16 ? "RGB16" : "YCbCr420";
  return std::string(name) + " " + std::to_string(shape.width) + "x" + std::to_string(shape.height);
}
}  // namespace

void SetVideoHardware(const VideoHardware &wanted) {
  {
    std::lock_guard guard(lock);
    hardware = wanted;
  }
  // Keeps other tasks from running while the library's version is changed.
  Forbid();
  for (SystemLibrary &library : system_libraries)
    if (!strcmp(library.name, "cgxvideo.library")) library.version = wanted.version;
  Permit();
}

// The first call switches logging on, so what came before it isn't told; later calls return what
// has gathered since the one before.
std::string TakeVideoCalls() {
  std::lock_guard guard(lock);
  logging = true;
  return std::exchange(calls, "");
}

VLayer *CreateVLayerHandleTagList(Screen *, const TagItem *tags) {
  // Serves just to gather the tags; Make builds the real layer from it once the shape has been
  // checked.
  VLayer plan;
  // Points to a local until VOA_Error names a place, so that errors can be stored without asking
  // whether the program wants them.
  uint32_t ignored, *error = &ignored;
  for (; tags && tags->tag != TAG_DONE; ++tags) {
    if (tags->tag == VOA_SourceFormat) plan.shape.format = uint32_t(tags->data);
    if (tags->tag == VOA_SourceWidth) plan.shape.width = int(tags->data);
    if (tags->tag == VOA_SourceHeight) plan.shape.height = int(tags->data);
    if (tags->tag == VOA_Filter) plan.filter = tags->data;
    if (tags->tag == VOA_UseColorKey) plan.keyed = tags->data;
    if (tags->tag == VOA_DoubleBuffer) plan.two_buffers = tags->data;
    if (tags->tag == VOA_Error && tags->data) error = reinterpret_cast<uint32_t *>(tags->data);
  }
  *error = VERR_FAILED;
  VLayer *layer = Fails("CreateVLayerHandleTagList") ? nullptr : Make(plan, error);
  Log((layer ? "create " : "refuse ") + Describe(plan.shape) + (plan.filter ? " smooth" : ""));
  return layer;
}

void DeleteVLayerHandle(VLayer *layer) {
  if (!layer) return;
  Log("delete");
  // Has to come before the delete, for a layer may be deleted while it still covers a window.
  CoverWindow(nullptr, layer);
  delete layer;
}

uint32_t AttachVLayerTagList(VLayer *layer, Window *window, const TagItem *tags) {
  if (!window || Fails("AttachVLayerTagList")) return VERR_FAILED;
  Log("attach");
  // The indents come first, so that the layer is already placed by them when it covers the window.
  SetVLayerAttrTagList(layer, tags);
  return CoverWindow(window, layer) ? 0 : uint32_t{VERR_FAILED};
}

void DetachVLayer(VLayer *layer) {
  Log("detach");
  CoverWindow(nullptr, layer);
}

bool LockVLayer(VLayer *layer) {
  // Locks don't nest: a second one fails until the layer is unlocked.
  if (layer->locked || Fails("LockVLayer")) return false;
  Log("lock");
  return layer->locked = true;
}

void UnlockVLayer(VLayer *layer) {
  layer->locked = false;
  // With two buffers the new pixels wait for SwapVLayerBuffers. With one they are copied, so that
  // what a program writes under its next lock isn't seen half done.
  if (layer->two_buffers) return;
  std::lock_guard guard(pixels_lock);
  memcpy(layer->shown.get(), layer->written.get(), layer->shape.Size());
  layer->Refresh();
}

uintptr_t GetVLayerAttr(VLayer *layer, uint32_t attribute) {
  switch (attribute) {
    case VOA_BaseAddress:
      // The address is given just under a lock. It must be asked for again after a swap, since the
      // written buffer is then another one.
      return layer->locked ? reinterpret_cast<uintptr_t>(layer->written.get()) : 0;
    case VOA_ColorKey:
      return layer->keyed ? kColorKey : 0;
    case VOA_Width:
      return uintptr_t(layer->shape.width);
    case VOA_Height:
      return uintptr_t(layer->shape.height);
    case VOA_Modulo:
      return layer->shape.modulo;
    default:
      return 0;
  }
}

void SetVLayerAttrTagList(VLayer *layer, const TagItem *tags) {
  std::lock_guard guard(pixels_lock);
  // Damaged before and after the change: first the place being left, then the one being taken.
  DamageCover(layer);
  layer->SetIndents(tags);
  DamageCover(layer);
}

void SwapVLayerBuffers(VLayer *layer) {
  Log("swap");
  std::lock_guard guard(pixels_lock);
  // Just the pointers change places, so the buffer to be written next holds the picture shown
  // before, not a copy of the new one.
  std::swap(layer->written, layer->shown);
  layer->Refresh();
}

uint32_t GetVideoScreenAttr(Screen *, uint32_t attribute) {
  VideoHardware able = Hardware();
  return attribute == VSCR_Features   ? able.features
         : attribute == VSCR_Formats  ? able.formats
         : attribute == VSCR_MaxWidth ? able.max_width
                                      : 0;
}
}  // namespace morphos
