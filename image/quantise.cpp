// Pictures of few colours from pictures of many. The colours form a tree: each level looks at one more bit of red,
// green and blue, down to the seventh. Where a branch has the fewest pixels its leaves become one, until few enough are
// left. Any thread.
#include "quantise.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/errors.h"
#include "base/list.h"
#include "base/pixel_format.h"
#include "base/surface.h"

namespace {
constexpr int kDeepest = 7;
constexpr uint32_t kPaths = 1u << 3 * kDeepest;

struct Node {
  uint32_t pixels;
  uint32_t path;    // the numbers of the children that lead here, three bits each
  uint32_t parent;  // in the list of nodes
  uint32_t shown;   // the leaf that it has become part of; 0: none
  union {
    uint32_t age;     // a leaf's; a branch's is that of its oldest leaf
    uint32_t number;  // in the palette, at last
  };
  uint8_t level;  // 0: the root
  uint8_t children, leaves;
  bool is_leaf;
};

// A branch whose children are all leaves. The one with the fewest pixels goes first; then the deepest; then the oldest.
struct Branch {
  uint32_t pixels, level, age, node;
  bool operator<(const Branch &other) const {  // the last one is the heap's top
    if (pixels != other.pixels) return pixels > other.pixels;
    return level != other.level ? level < other.level : age > other.age;
  }
};

class Octree {
 public:
  bool Start() {
    blocks_.Reset(static_cast<uint32_t *>(VYR_AllocateZeroedMemory(kPaths / kBlock, sizeof(uint32_t))));
    leaves_.Append(kNoLeaves, kBlock);
    nodes_.Push({});  // 0 stands for none
    return blocks_ && !leaves_.Failed() && !nodes_.Failed();
  }
  // False without memory.
  bool Add(const uint8_t *rgb) {
    const uint32_t path = PathOf(rgb);
    if (!LeafAt(path) && !AddLeaf(path)) return false;
    ++nodes_[LeafAt(path)].pixels;
    return true;
  }
  // Leaves at most so many colours, and numbers them in the tree's order. False without memory.
  bool Reduce(uint32_t most);
  // The number of a colour that was added.
  uint32_t NumberOf(const uint8_t *rgb) const { return LeafAt(PathOf(rgb)); }

 private:
  static uint32_t PathOf(const uint8_t *rgb) { return kSpread[rgb[0]] << 2 | kSpread[rgb[1]] << 1 | kSpread[rgb[2]]; }
  static constexpr std::array<uint32_t, 256> kSpread = [] {
    std::array<uint32_t, 256> spread = {};
    for (uint32_t value = 0; value < 256; ++value)
      for (int bit = 1; bit < 8; ++bit) spread[value] |= (value >> bit & 1) << 3 * (bit - 1);
    return spread;
  }();

  uint32_t &LeafAt(uint32_t path) const { return leaves_[blocks_[path / kBlock] + path % kBlock]; }
  bool AddLeaf(uint32_t path);
  void AddToParent(uint32_t child);
  bool Grow();
  bool CloseBranches(uint32_t most);
  void Number();

  static constexpr uint32_t kBlock = 512, kNoLeaves[kBlock] = {};
  OwnedMemory<uint32_t> blocks_;  // where those of the next list begin: pictures of few colours need few
  List<uint32_t> leaves_;         // by path; in the end their colours' numbers
  List<Node> nodes_;              // the deepest first, the root last
};
}  // namespace

bool Octree::AddLeaf(uint32_t path) {
  uint32_t &block = blocks_[path / kBlock];
  if (!block) {
    block = uint32_t(leaves_.Count());
    leaves_.Append(kNoLeaves, kBlock);
    if (leaves_.Failed()) return false;
  }
  const uint32_t leaf = LeafAt(path) = uint32_t(nodes_.Count());
  nodes_.Push({.pixels = 0, .path = path, .age = leaf, .level = kDeepest, .is_leaf = true});
  return !nodes_.Failed();
}

// Children come in the order of their paths, so that the last node is the parent, or there is none yet.
void Octree::AddToParent(uint32_t child) {
  const Node node = nodes_[child];
  const uint32_t path = node.path >> 3, level = node.level - 1u;
  if (const Node &last = nodes_[nodes_.Count() - 1]; last.level != level || last.path != path)
    nodes_.Push({.path = path, .age = UINT32_MAX, .level = uint8_t(level)});
  if (nodes_.Failed()) return;
  Node &parent = nodes_[nodes_.Count() - 1];
  parent.pixels += node.pixels;
  parent.children++;
  parent.leaves += node.is_leaf;
  if (node.is_leaf) parent.age = std::min(parent.age, node.age);
  nodes_[child].parent = uint32_t(nodes_.Count() - 1);
}

bool Octree::Grow() {
  uint32_t first = uint32_t(nodes_.Count());
  for (uint32_t path = 0; path < kPaths; ++path) {
    if (!blocks_[path / kBlock])
      path += kBlock - 1;
    else if (LeafAt(path))
      AddToParent(LeafAt(path));
  }
  for (int level = kDeepest - 1; level > 0 && !nodes_.Failed(); --level) {
    const uint32_t end = uint32_t(nodes_.Count());
    for (uint32_t node = first; node < end; ++node) AddToParent(node);
    first = end;
  }
  return !nodes_.Failed();
}

// Makes leaves of branches until few enough are left.
bool Octree::CloseBranches(uint32_t most) {
  List<Branch> heap;
  uint32_t leaves = 0, age = uint32_t(nodes_.Count());
  auto add = [&](uint32_t branch) {
    const Node &node = nodes_[branch];
    heap.Push({node.pixels, node.level, node.age, branch});
  };
  for (uint32_t i = 1; i < nodes_.Count(); ++i) {
    leaves += nodes_[i].is_leaf;
    if (nodes_[i].level == kDeepest - 1) add(i);
  }
  std::make_heap(heap.begin(), heap.end());
  while (leaves > most && !heap.Failed()) {
    std::pop_heap(heap.begin(), heap.end());
    Node &closed = nodes_[heap[heap.Count() - 1].node];
    heap.Pop();
    closed.is_leaf = true;
    leaves -= closed.children - 1u;
    if (!closed.level) break;
    Node &parent = nodes_[closed.parent];
    if (!parent.leaves++) parent.age = age;
    ++age;
    if (parent.leaves < parent.children) continue;
    add(closed.parent);
    std::push_heap(heap.begin(), heap.end());
  }
  return !heap.Failed();
}

void Octree::Number() {
  uint32_t shown[256];
  int count = 0;
  for (uint32_t i = uint32_t(nodes_.Count()) - 1; i > 0; --i) {  // parents before their children
    Node &node = nodes_[i];
    node.shown = nodes_[node.parent].shown;
    if (!node.shown && node.is_leaf) shown[count++] = node.shown = i;
  }
  std::sort(shown, shown + count, [&](uint32_t a, uint32_t b) {
    return nodes_[a].path << 3 * (kDeepest - nodes_[a].level) < nodes_[b].path << 3 * (kDeepest - nodes_[b].level);
  });
  for (int i = 0; i < count; ++i) nodes_[shown[i]].number = uint32_t(i);
  for (uint32_t i = 1; i < nodes_.Count() && nodes_[i].level == kDeepest; ++i)
    LeafAt(nodes_[i].path) = nodes_[nodes_[i].shown].number;
}

bool Octree::Reduce(uint32_t most) {
  if (!Grow() || !CloseBranches(most)) return false;
  Number();
  return true;
}

static bool IsClear(const VYR_Color &color) { return color.a < 128; }

// Its colours stay where they are. Only the one in the place of the transparent colour has to go to another.
static bool CopyIndices(VYR_Surface *surface, int color_count, int transparent, VYR_Color *palette, uint8_t *indices) {
  const VYR_Palette *own = VYR_GetSurfacePalette(surface);
  if (!own) return VYR_SetError("INDEX8 surface has no palette.");
  uint32_t key = UINT32_MAX;
  if (VYR_SurfaceHasColorKey(surface)) VYR_GetSurfaceColorKey(surface, &key);
  uint8_t numbers[256] = {};
  std::fill(palette, palette + color_count, VYR_Color{0, 0, 0, 255});
  int free = own->ncolors < color_count ? own->ncolors : -1;
  for (int i = 0; i < own->ncolors && i < color_count; ++i) {
    const bool clear = transparent >= 0 && (uint32_t(i) == key || IsClear(own->colors[i]));
    palette[i] = own->colors[i];
    numbers[i] = uint8_t(clear ? transparent : i);
    if (clear) free = i;
  }
  const bool taken = transparent >= 0 && transparent < own->ncolors;
  if (own->ncolors > color_count || (taken && free < 0))
    return VYR_SetError("INDEX8 surface palette has too many colors for target.");
  if (taken && uint32_t(transparent) != key && !IsClear(own->colors[transparent])) {
    palette[free] = own->colors[transparent];
    numbers[transparent] = uint8_t(free);
  }
  if (transparent >= 0) palette[transparent] = {0, 0, 0, 255};
  SurfaceLock lock(surface);
  for (int y = 0; y < surface->h; ++y) {
    const uint8_t *row = RowOf(surface, y);
    for (int x = 0; x < surface->w; ++x) *indices++ = numbers[row[x]];
  }
  return true;
}

// Calls visit(rgb, index) for each pixel that is shown; the others get the transparent index.
template <class Visit>
static bool VisitPixels(VYR_Surface *surface, int transparent, uint8_t *indices, Visit visit) {
  const int step = BytesOf(surface->format);
  for (int y = 0; y < surface->h; ++y) {
    const uint8_t *row = RowOf(surface, y);
    for (int x = 0; x < surface->w; ++x, ++indices, row += step) {
      if (transparent >= 0 && row[3] < 128)
        *indices = uint8_t(transparent);
      else if (!visit(row, indices))
        return false;
    }
  }
  return true;
}

// Bytes of red, green and blue, and of alpha if there is a transparent index.
static VYR_Surface *Convert(VYR_Surface *surface, int transparent) {
  return VYR_ConvertSurface(surface, transparent < 0 ? VYR_PIXELFORMAT_RGB24 : VYR_PIXELFORMAT_RGBA32);
}

static bool Quantise(VYR_Surface *surface, int color_count, int transparent, VYR_Color *palette, uint8_t *indices) {
  struct Sum {
    uint64_t channels[3], pixels;
  } sums[256] = {};
  Octree tree;
  if (!tree.Start()) return false;
  auto add = [&](const uint8_t *rgb, uint8_t *) { return tree.Add(rgb); };
  if (!VisitPixels(surface, transparent, indices, add) || !tree.Reduce(uint32_t(color_count - (transparent >= 0))))
    return false;
  VisitPixels(surface, transparent, indices, [&](const uint8_t *rgb, uint8_t *index) {
    const int number = int(tree.NumberOf(rgb));
    *index = uint8_t(number + (transparent >= 0 && number >= transparent));  // that place stays free
    Sum &sum = sums[*index];
    for (int i = 0; i < 3; ++i) sum.channels[i] += rgb[i];
    ++sum.pixels;
    return true;
  });
  for (int i = 0; i < color_count; ++i) {
    const Sum &sum = sums[i];
    auto average = [&](int channel) { return uint8_t(sum.pixels ? sum.channels[channel] / sum.pixels : 0); };
    palette[i] = {average(0), average(1), average(2), 255};
  }
  return true;
}

bool IMG_QuantiseSurface(VYR_Surface *surface, int color_count, int transparent, VYR_Color *palette, uint8_t *indices) {
  if (surface->format == VYR_PIXELFORMAT_INDEX8)
    return CopyIndices(surface, color_count, transparent, palette, indices);
  OwnedSurface picture(Convert(surface, transparent));
  return picture && Quantise(picture.Get(), color_count, transparent, palette, indices);
}

void IMG_MakeColorTable(const VYR_Color *palette, int color_count, int transparent, uint8_t *table) {
  for (int cell = 0; cell < kColorTableSize; ++cell) {
    const int rgb[] = {cell >> 10, cell >> 5 & 31, cell & 31};
    int nearest = INT32_MAX;
    for (int i = 0; i < color_count; ++i) {
      const int own[] = {palette[i].r, palette[i].g, palette[i].b};
      int distance = 0;
      for (int k = 0; k < 3; ++k) {
        const int difference = (rgb[k] << 3 | rgb[k] >> 2) - own[k];
        distance += difference * difference;
      }
      if (i == transparent || distance >= nearest) continue;
      nearest = distance;
      table[cell] = uint8_t(i);
    }
  }
}

bool IMG_MapSurface(VYR_Surface *surface, const uint8_t *table, int transparent, uint8_t *indices) {
  OwnedSurface picture(Convert(surface, transparent));
  return picture && VisitPixels(picture.Get(), transparent, indices, [=](const uint8_t *rgb, uint8_t *index) {
           *index = table[(rgb[0] >> 3) << 10 | (rgb[1] >> 3) << 5 | rgb[2] >> 3];
           return true;
         });
}
