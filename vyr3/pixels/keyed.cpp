// Colour keys of pictures that are made larger or turned smoothly, which mixes each pixel with its neighbours. The
// surface's thread.
#include <algorithm>
#include <iterator>

#include "pixels/surface_p.h"

// Prepares a picture for a filter that mixes neighbouring pixels, and puts the colour key back
// afterwards. Before filtering, SpreadVisibleColors gives fully transparent pixels the colour of a
// visible neighbour, so that their hidden colour does not bleed into the edges. After it,
// RestoreKey reads the filtered alpha to decide which pixels of the result become the key.
template <class Pixel>
static void SpreadInRow(uint32_t alpha, const Pixel *above, Pixel *row, const Pixel *below, int width) {
  for (int x = 0; x < width; x++) {
    if (row[x] & alpha) continue;
    int left = std::max(x - 1, 0), right = std::min(x + 1, width - 1);
    const Pixel near[] = {row[left],   row[right],   above[x],    below[x],
                          above[left], above[right], below[left], below[right]};
    uint32_t any = 0;
    for (Pixel pixel : near) any |= pixel;
    // Without this test the search below could find nothing and read past the end of near.
    if (!(any & alpha)) continue;
    // Direct neighbours come before diagonal ones. The alpha stays 0, so pixels visited later do
    // not take this one for visible, and colours spread by one pixel only, although the row is
    // changed in place.
    row[x] = Pixel(*std::find_if(near, std::end(near), [=](Pixel pixel) { return pixel & alpha; }) & ~alpha);
  }
}

template <class Pixel>
static void SpreadInRows(SurfaceRecord *picture) {
  // Beyond the top and bottom the edge row stands in for its missing neighbour.
  auto row = [&](int y) { return reinterpret_cast<Pixel *>(RowOf(picture, std::clamp(y, 0, picture->h - 1))); };
  for (int y = 0; y < picture->h; y++) SpreadInRow(picture->fmt->Amask, row(y - 1), row(y), row(y + 1), picture->w);
}

void SpreadVisibleColors(VYR_Surface *picture) {
  int bytes = picture->pixels && HasAlpha(picture->format) ? BytesOf(picture->format) : 0;
  if (bytes == 2) SpreadInRows<uint16_t>(Inside(picture));
  if (bytes == 4) SpreadInRows<uint32_t>(Inside(picture));
}

// The filtered picture has 4 bytes a pixel with alpha in the lowest 8 bits, and must cover the
// size of the result. The key is written as a bare pixel value, without conversion between
// formats.
bool RestoreKey(VYR_Surface *source, const VYR_Surface *filtered, VYR_Surface *result) {
  uint32_t key;
  if (!VYR_SurfaceHasColorKey(source) || !IsPacked(result->format) || BytesOf(result->format) > 4) return true;
  if (!VYR_GetSurfaceColorKey(source, &key)) return false;
  const VYR_PixelFormatDetails &format = *Inside(result)->fmt;
  const uint32_t colors = format.Rmask | format.Gmask | format.Bmask;
  // Edges stay smooth where they will be blended.
  const uint32_t least = format.Amask && Inside(source)->map.info.flags & kBlendFlags ? 1 : 128;
  const int bytes = format.bytes_per_pixel;
  for (int y = 0; y < result->h; y++) {
    auto *from = RowOf(filtered, y);
    auto *to = RowOf(result, y);
    for (int x = 0; x < result->w; x++, from += 4, to += bytes) {
      uint32_t pixel = LoadPixel(to, bytes);
      // Alpha 100 turns into the key when least is 128 but stays a pixel when it is 1. A visible
      // pixel that equals the key in its colour bits gets its lowest blue bit flipped, or it would
      // vanish.
      if ((LoadPixel(from, 4) & 255) < least)
        StorePixel(to, bytes, key);
      else if (!((pixel ^ key) & colors))  // by chance: the next colour does as well
        StorePixel(to, bytes, pixel ^ 1u << format.Bshift);
    }
  }
  return VYR_SetSurfaceColorKey(result, true, key);
}
