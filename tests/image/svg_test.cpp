// SVG drawings: documents beside the pixels that they must give.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

#include <cstdio>
#include <string>

#include "../sweep.h"

// Renders SVG texts held in memory and checks single pixels, sizes and error messages against
// written values. Load gives the surface, or null with the reason left for VYR_GetError, and the
// caller destroys what it gets. A width or height of 0 leaves that side to the document. Pixels
// are compared as text: PixelOf shows all four channels, and Shown, built on it, is for tests that
// don't care which colour a clear pixel hides. Most tests stop at a null surface before they read
// from it.
static VYR_Surface *Load(const std::string &document, int width = 0, int height = 0) {
  VYR_IOStream *stream = VYR_IOFromConstMem(document.data(), document.size());
  VYR_Surface *surface = stream ? IMG_LoadSizedSVGFromStream(stream, width, height) : nullptr;
  if (stream) VYR_CloseIO(stream);
  return surface;
}

// As rrggbbaa.
static std::string PixelOf(VYR_Surface *surface, int x, int y) {
  // Set beforehand, so that a read that stores nothing gives "00000000" and not chance values.
  uint8_t r = 0, g = 0, b = 0, a = 0;
  VYR_ReadSurfacePixel(surface, x, y, &r, &g, &b, &a);
  // Eight hex digits and the closing zero.
  char text[9];
  snprintf(text, sizeof text, "%02x%02x%02x%02x", r, g, b, a);
  return text;
}

// The same, but all clear pixels are one.
static std::string Shown(VYR_Surface *surface, int x, int y) {
  std::string color = PixelOf(surface, x, y);
  // The last two digits are alpha: "ff000000" and "00000000" both become "clear", while "ff000001"
  // stays as it is.
  return color.substr(6) == "00" ? "clear" : color;
}

// A pixel's number names its upper left corner, so a shape from 4 to 12 fills pixels 4 to 11.
// Shapes that end between pixels give part of the alpha: the first rect runs from 4.5 to 12.5, so
// pixels 4 and 12 are half covered and have 7d, about half of ff.
TEST(Svg, DocumentsGiveTheirPixels) {
  struct Pixel {
    int x, y;
    const char *color;
  };
  struct Case {
    const char *about, *body;
    // Up to four places for each case. A shorter list leaves the rest zeroed, with a null color,
    // and the loop below skips those.
    Pixel pixels[4];
  };
  // Each body stands in a drawing of 20 x 20.
  static const Case kCases[] = {
      {"whole and half pixels",
       "<rect x='4.5' y='4' width='8' height='8'/>",
       {{3, 6, "clear"}, {4, 6, "0000007d"}, {5, 6, "000000ff"}, {12, 6, "0000007d"}}},
      {"colours",
       "<path fill='#f80' d='M0 0h9v9H0'/><path fill='rgb(100%, 50%, 0%)' d='M10 0h9v9h-9'/>"
       "<path fill='navy' d='M0 10h9v9H0'/><path fill='rgb(1, 2, 300)' d='M10 10h9v9h-9'/>",
       {{4, 4, "ff8800ff"}, {14, 4, "ff8000ff"}, {4, 14, "808080ff"}, {14, 14, "0102ffff"}}},
      {"a move with more pairs draws lines; relative ones, too",
       "<path d='m2 2 8 0 0 8 -8 0z'/>",
       {{2, 2, "000000ff"}, {9, 9, "000000ff"}, {10, 5, "clear"}, {5, 10, "clear"}}},
      {"nothing is drawn before the first move", "<path d='L20 0 20 20z'/><path d='M5 5'/>", {{10, 5, "clear"}}},
      {"arcs; their flags need no spaces",
       "<path d='M10 2a8 8 0 0110 8 8 8 0 01-8 8z'/>",
       {{10, 17, "clear"}, {14, 10, "000000ff"}}},
      {"an arc without a radius is a line", "<path d='M0 0A0 5 0 0 1 20 0L20 5H0z'/>", {{10, 3, "000000ff"}}},
      {"rounded corners: one radius serves for both",
       "<rect width='20' height='20' rx='10'/>",
       {{1, 1, "clear"}, {10, 1, "000000ff"}, {10, 10, "000000ff"}}},
      {"fill rules",
       "<path fill-rule='evenodd' d='M0 0h20v20H0zM5 5h10v10H5z'/><path fill='red' fill-rule='nonzero' "
       "d='M0 0h4v4H0zM1 1h2v2H1z'/>",
       {{10, 10, "clear"}, {17, 10, "000000ff"}, {2, 2, "ff0000ff"}}},
      {"lines: ends and corners",
       "<path d='M5 10H15' stroke='red' stroke-width='4' stroke-linecap='square'/>"
       "<path d='M2 2V5' stroke='blue' stroke-width='2'/>",
       {{3, 9, "ff0000ff"}, {16, 11, "ff0000ff"}, {2, 5, "clear"}, {1, 3, "0000ffff"}}},
      // An exclamation mark's dot once came and went with the size.
      {"a round line without length is a dot",
       "<path d='M10 10h0' stroke='red' stroke-width='6' stroke-linecap='round'/>",
       {{8, 10, "ff0000ff"}, {10, 8, "ff0000ff"}, {7, 7, "clear"}}},
      {"dashes; an odd number of skipped ones begins with a gap",
       "<path d='M0 2H20' stroke='red' stroke-width='4' stroke-dasharray='5'/>"
       "<path d='M0 12H20' stroke='red' stroke-width='4' stroke-dasharray='5' stroke-dashoffset='5'/>",
       {{2, 2, "ff0000ff"}, {7, 2, "clear"}, {2, 12, "clear"}, {7, 12, "ff0000ff"}}},
      {"transforms: the right one first",
       "<g transform='translate(10)'><rect transform='scale(2) translate(1 1)' "
       "width='2' height='2'/></g>",
       {{11, 2, "clear"}, {12, 2, "000000ff"}, {15, 5, "000000ff"}, {16, 5, "clear"}}},
      {"opacity",
       "<rect width='20' height='20' fill='red'/><rect width='10' height='20' fill='blue' opacity='.5'/>"
       "<rect y='10' width='20' height='20' fill='none'/>",
       {{5, 5, "80007fff"}, {15, 15, "ff0000ff"}}},
      {"opacity of a group, whatever its parts say of theirs",
       "<g opacity='.5'><rect width='9' height='9' opacity='1'/><rect x='10' width='9' height='9' opacity='.5'/>"
       "<rect y='10' width='9' height='9'/></g>",
       {{5, 5, "0000007f"}, {15, 5, "0000003f"}, {5, 15, "0000007f"}}},
      {"a gradient measured by the shape, with another one's stops",
       "<linearGradient id='stops'><stop offset='1' stop-color='blue'/><stop offset='0' stop-color='red'/>"
       "</linearGradient><linearGradient id='down' x1='0' y1='0' x2='0' y2='1' xlink:href='#stops'/>"
       "<rect y='4' width='20' height='16' fill='url(#down)'/><rect width='20' height='3' fill='url(#none)'/>",
       {{5, 4, "ff0000ff"}, {5, 12, "80007eff"}, {5, 1, "clear"}}},
      {"a gradient in the drawing's measure",
       "<defs><radialGradient id='r' gradientUnits='userSpaceOnUse' cx='10' "
       "cy='10' r='8'><stop stop-color='white'/><stop offset='.5' stop-color="
       "'red'/></radialGradient></defs><rect width='20' height='20' "
       "fill='url(#r)'/>",
       {{10, 10, "ffffffff"}, {10, 1, "ff0000ff"}, {15, 10, "ff0000ff"}}},
      {"a gradient that only refers to itself",
       "<linearGradient id='a' xlink:href='#a'/><rect width='9' height='9' "
       "fill='url(#a)' stroke='red'/>",
       {{5, 5, "clear"}, {5, 0, "ff000066"}}},
      {"a gradient that is half opaque",
       "<linearGradient id='r'><stop stop-color='red'/></linearGradient>"
       "<rect width='9' height='9' fill='url(#r)' fill-opacity='.5'/>",
       {{5, 5, "ff00007e"}}},
      {"classes: the later rule wins",
       "<style><![CDATA[ .a, .b { fill: red } .a { fill: blue } p { fill: green } "
       "]]></style><rect class='a' width='9' height='9'/><rect class='c b' x='10' "
       "width='9' height='9'/>",
       {{5, 5, "0000ffff"}, {15, 5, "ff0000ff"}}},
      {"the element's own style counts most, then its classes, whatever comes first",
       "<style>.a { fill: blue }</style><rect style='fill:red' class='a' fill='lime' width='9' height='9'/>"
       "<rect class='a' fill='lime' x='10' width='9' height='9'/>",
       {{5, 5, "ff0000ff"}, {15, 5, "0000ffff"}}},
      {"what lies beside the picture changes what lies in it",
       "<path fill-rule='evenodd' d='M-50 0H50V9H-50zM-40 0H10V9H-40z'/>"
       "<path d='M-50 10H50V19H-50zM-40 10V19H10V10zM12 10V19H90V10z'/>",
       {{5, 5, "clear"}, {15, 5, "000000ff"}, {5, 15, "clear"}, {11, 15, "000000ff"}}},
      {"what isn't shown",
       "<!-- <p> <rect width='9' height='9'/> --><clipPath><rect width='9' height='9'/></clipPath>"
       "<defs><rect width='9' height='9'/></defs><g display='none'><rect width='9' height='9'/></g>"
       "<rect x='10' width='9' height='9'/>",
       {{5, 5, "clear"}, {15, 5, "000000ff"}}},
      {"a drawing inside has a view of its own",
       "<svg x='10' y='10' width='10' height='10' viewBox='0 0 2 2'>"
       "<rect width='1' height='1'/></svg><rect width='2' height='2'/>",
       {{9, 10, "clear"}, {14, 14, "000000ff"}, {15, 14, "clear"}, {1, 1, "000000ff"}}},
      {"percentages measure by the picture where there is no view",
       "<rect width='100%' height='100%' fill='red'/><circle cx='50%' cy='50%' r='10%'/>",
       {{0, 0, "ff0000ff"}, {19, 19, "ff0000ff"}, {10, 10, "000000ff"}}},
      {"gradients along level and upright lines",
       "<linearGradient id='a'><stop stop-color='red'/><stop offset='1' stop-color='blue'/></linearGradient>"
       "<path stroke='url(#a)' stroke-width='4' d='M0 5H20'/>",
       {{0, 5, "ff0000ff"}, {19, 5, "0d00f1ff"}}},
      {"a line through infinity",
       "<path d='M1e39 3L5 5 -1e300 9z' stroke='red'/><rect width='2' height='2'/>",
       {{1, 1, "000000ff"}}},
  };
  // Transforms, for example: the inner rect runs from 0 to 2, translate(1 1) makes it 1 to 3,
  // scale(2) 2 to 6, and the group's translate(10) moves x to 12 to 16. So pixels 12 and 15 are
  // black, and 11 and 16 clear. In another order the edges would lie elsewhere.
  for (auto &test : kCases) {
    // All cases fail on the same few lines; this adds the case's description to their messages.
    SCOPED_TRACE(test.about);
    // The outer element has no viewBox, so one unit is one pixel. It states its size, so a body
    // that draws nothing still gives a surface, whose pixels can be found clear.
    VYR_Surface *surface = Load("<svg width='20' height='20'>" + std::string(test.body) + "</svg>");
    ASSERT_TRUE(surface) << VYR_GetError();
    for (const Pixel &pixel : test.pixels) {
      // Shown gives a std::string, so the texts are compared and not the pointers. EXPECT goes on
      // after a failure, so the other pixels are still checked and the surface is still destroyed.
      if (pixel.color) EXPECT_EQ(Shown(surface, pixel.x, pixel.y), pixel.color) << pixel.x << ", " << pixel.y;
    }
    VYR_DestroySurface(surface);
  }
}

// The first part checks which size a surface gets from the document, the wish of the caller and
// the content; the last checks where the content lands in it.
TEST(Svg, SizesAndViews) {
  struct Case {
    const char *attributes;
    // width and height are what the caller asks for, 0 meaning no wish; w and h are what must come
    // out.
    int width, height, w, h;
  };
  // A wish is a box to fit into with the proportions kept: 100 x 50 in 400 x 400 gives 400 x 200.
  // Units count 96 pixels to the inch, so 100mm is 100 / 25.4 * 96 = 377.95, rounded to 378. With
  // a viewBox of 30 x 20 and a wanted width of 60, the scale is 2 and the height 40.
  for (Case test : {Case{"width='100' height='50'", 400, 400, 400, 200},
                    {"width='100' height='50'", 0, 100, 200, 100},
                    {"width='100mm' height='1in'", 0, 0, 378, 96},
                    {"viewBox='0 0 30 20'", 0, 0, 30, 20},
                    {"viewBox='0 0 30 20' width='50%'", 60, 0, 60, 40},
                    {"width='-3'", 0, 0, 40, 10}}) {
    // The rect decides the size only in the last case, where a negative width counts as none. The
    // surface is then 40 x 10: the offset of 5 is not part of it.
    VYR_Surface *surface = Load("<svg " + std::string(test.attributes) + "><rect x='5' width='40' height='10'/></svg>",
                                test.width, test.height);
    ASSERT_TRUE(surface) << test.attributes << ": " << VYR_GetError();
    EXPECT_EQ(surface->w, test.w) << test.attributes;
    EXPECT_EQ(surface->h, test.h) << test.attributes;
    VYR_DestroySurface(surface);
  }
  // One without a size is as large as what it shows, not as the curves' control points.
  VYR_Surface *arch = Load("<svg><path d='M0 40C0 0 40 0 40 40z'/></svg>");
  ASSERT_TRUE(arch) << VYR_GetError();
  // The curve's middle lies at (40 + 0 + 0 + 40) / 8 = 10, so the shape reaches from y = 10 to 40
  // and is 30 high. Measured by its control points, it would be 40.
  EXPECT_TRUE(arch->w == 40 && arch->h == 30) << arch->w << " x " << arch->h;
  VYR_DestroySurface(arch);

  // A drawing scaled to fit once got an empty row and column at 125 of these.
  for (int own = 1; own <= 64; ++own)
    for (int wanted = 1; wanted <= 64; ++wanted) {
      // All 4096 pairs are tried because wanted / own is often not exact: multiplied by own again
      // it can come out a little above wanted, and rounding up then adds a pixel.
      const std::string side = std::to_string(own);
      VYR_Surface *surface = Load("<svg width='" + side + "' height='" + side + "'/>", wanted, wanted);
      ASSERT_TRUE(surface) << VYR_GetError();
      EXPECT_TRUE(surface->w == wanted && surface->h == wanted) << own << " to " << wanted << ": " << surface->w;
      VYR_DestroySurface(surface);
    }
  // The first has neither a size nor content to take one from. The second has a size, but its
  // prefixed root isn't taken for an svg element. Both end with the same message.
  for (const char *nothing : {"<svg></svg>", "<s:svg width='9' height='9'/>"}) {
    EXPECT_FALSE(Load(nothing));
    EXPECT_STREQ(VYR_GetError(), "Couldn't parse SVG image");
  }

  // Without a word about proportions a view is stretched; "meet" leaves room at the sides, "slice" cuts.
  struct View {
    const char *how;
    // The first and last covered pixel, both inclusive, along the longer side.
    int left, right;  // of the middle half
  };
  // The view is 100 x 100 and the longer side 200. Stretched or sliced, the scale along it is 2,
  // and 25 to 75 becomes 50 to 150: pixels 50 to 149. With "xMidYMid" the scale is 1 and 50 are
  // left on each side, so 75 to 124. "xMinYMin" puts all the room at the end, so 25 to 74.
  for (View test : {View{"", 50, 149},
                    {"preserveAspectRatio='xMidYMid'", 75, 124},
                    {"preserveAspectRatio='xMinYMin meet'", 25, 74},
                    {"preserveAspectRatio='xMidYMid slice'", 50, 149}}) {
    // The same numbers serve for both directions, as size, rect and the place that is read are all
    // turned together.
    for (bool upright : {false, true}) {
      SCOPED_TRACE(std::string(test.how) + (upright ? ", upright" : ""));
      std::string size = upright ? "width='100' height='200'" : "width='200' height='100'";
      std::string half = upright ? "y='25' width='100' height='50'" : "x='25' width='50' height='100'";
      VYR_Surface *surface =
          Load("<svg " + size + " viewBox='0 0 100 100' " + test.how + "><rect " + half + "/></svg>");
      ASSERT_TRUE(surface);
      // Walks along the longer side, in the middle of the shorter one, which is 100.
      auto at = [=](int place) { return upright ? Shown(surface, 50, place) : Shown(surface, place, 50); };
      // Each edge is read on both of its sides, so a shift by a single pixel fails.
      EXPECT_EQ(at(test.left - 1), "clear");
      EXPECT_EQ(at(test.left), "000000ff");
      EXPECT_EQ(at(test.right), "000000ff");
      EXPECT_EQ(at(test.right + 1), "clear");
      VYR_DestroySurface(surface);
    }
  }
}

TEST(Svg, TransparentPixelsTakeTheirNeighboursColour) {
  VYR_Surface *surface = Load(
      "<svg width='3' height='2'><rect width='1' height='1' fill='red'/>"
      "<rect x='2' width='1' height='1' fill='blue'/></svg>");
  ASSERT_TRUE(surface);
  // This needs PixelOf, as Shown would hide the colour. The clear pixel lies between red and blue:
  // half of ff is 7f for each, and alpha stays 0. Smooth scaling that mixes colours without regard
  // to alpha would bring a dark edge in if it were black.
  EXPECT_EQ(PixelOf(surface, 1, 0), "7f007f00");
  VYR_DestroySurface(surface);
}

// Many edges on a line are sorted in another way than few, and so are some that come in disorder.
TEST(Svg, ManyEdgesGiveWhatFewGive) {
  auto draw = [](const std::string &path) {
    return Load("<svg width='3000' height='10'><path d='" + path + "'/></svg>");
  };
  // Gives the part count times in a row; a count of 0 gives an empty string.
  auto repeated = [](const std::string &part, int count) {
    std::string all;
    while (count--) all += part;
    return all;
  };
  // Drawn 400 times over, these must look as they do once: without a fill-rule, nonzero holds, and
  // a winding number of 400 is as good as 1. Under evenodd, an even count would leave nothing. One
  // triangle begins left of the picture.
  const std::string shapes = "M2900 1l90 8h-99zM1200.3 0l-7.1 9h20zM-9 2h30l-4 7zM40 1v8l900-3z";
  // Overlapping bars, their sides in one piece or in one for each line.
  std::string whole, pieces;
  // Bars 17.3 wide stand 15 apart, so each covers 2.3 of the next. In pieces, 50 steps of .2 make
  // up the height of 10: the 200 bars then have 20,000 upright edges instead of 400.
  for (int x = 0; x < 3000; x += 15) {
    whole += "M" + std::to_string(x) + " 0h17.3v10h-17.3z";
    pieces += "M" + std::to_string(x) + " 0h17.3" + repeated("v.2", 50) + "h-17.3" + repeated("v-.2", 50) + "z";
  }
  const std::string pairs[][2] = {{shapes, repeated(shapes, 400)}, {whole, pieces}};
  for (auto &[simple, heavy] : pairs) {
    VYR_Surface *few = draw(simple), *many = draw(heavy);
    ASSERT_TRUE(few && many) << VYR_GetError();
    // Counted first and checked once, so that a failure gives one message and not up to 30,000.
    int differing = 0;
    for (int y = 0; y < 10; ++y)
      for (int x = 0; x < 3000; ++x) differing += PixelOf(few, x, y) != PixelOf(many, x, y);
    EXPECT_EQ(differing, 0);
    // Two empty pictures would be equal, too. This pixel is inside a shape in both pairs.
    EXPECT_EQ(Shown(many, 2930, 8), "000000ff");
    VYR_DestroySurface(few);
    VYR_DestroySurface(many);
  }
}

// Places on such rows once overflowed, and pixels were written beyond them.
TEST(Svg, EndlessRowsAreRefused) {
  // At four bytes a pixel the single row would need only 12 MB, so the amount of memory is no
  // reason to refuse it; its length is.
  EXPECT_FALSE(Load("<svg width='3000000' height='1'><path d='M2200000 0h700000v1h-700000z'/></svg>"));
  EXPECT_STREQ(VYR_GetError(), "Couldn't create SVG rasterizer");
}

// Dashes beside the picture once took minutes, and a few bytes of others still could.
TEST(Svg, FewBytesTakeLittleTime) {
  // Nothing measures the time: the test only has to come to its end. The line would have some
  // 47,000 dashes, of which the first, from 0 to 95, already covers the 10 columns.
  VYR_Surface *surface = Load(
      "<svg width='10' height='9000'><path d='M0 0H9e6' stroke='red' stroke-width='20000' stroke-dasharray='95'/>"
      "</svg>");
  ASSERT_TRUE(surface) << VYR_GetError();
  // The last pixel of the last row. The stroke reaches 10,000 to each side of y = 0, beyond all
  // 9000 rows.
  EXPECT_EQ(PixelOf(surface, 9, 8999), "ff0000ff");
  VYR_DestroySurface(surface);
  std::string bars = "<svg width='10' height='99999'><path d='M0 0";
  for (int i = 0; i < 1000; ++i) bars += "L9 1e5 1 0";
  EXPECT_FALSE(Load(bars + "'/></svg>"));
  EXPECT_STREQ(VYR_GetError(), "The SVG image is too complex");
}

// Once a shape was silently left out.
TEST(Svg, LackOfMemoryIsAnError) {
  // One small drawing with a style rule, a gradient, a fill, a stroke and dashes, so that a lack
  // of memory can strike in many different steps of loading.
  SweepAllocations([] {
    VYR_Surface *surface = Load(
        "<svg width='9' height='9'><style>.a{stroke:red}</style><linearGradient id='g'><stop/>"
        "</linearGradient><path class='a' fill='url(#g)' stroke-dasharray='1' d='M1 1h8v8'/>"
        "</svg>");
    VYR_DestroySurface(surface);
    // Tells the sweep whether this run gave a picture.
    return surface != nullptr;
  });
}
