/* Draws one picture in many ways - formats, sizes, blend modes, angles, tiles - and saves the sheet:
     picture_sheet [FILE]     its ending names the format: png, jpg, bmp, ... */
#include <stdio.h>
#include <stdlib.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

/* Builds a sheet of 36 cells in memory, needing no window, and writes it to a file. Photo, ball
   and star are computed pixel by pixel; then six drawing functions each take exactly six cells,
   one row, from the shared counter behind Cell. Their order in main is the order of the rows, and
   a function that took one cell more would shift those after it. Sheet and photo have to exist
   before the first cell is taken. Where Made gets no surface the program ends, while a failed
   conversion in the first row is only reported. */
enum { kCellWidth = 200, kCellHeight = 150, kColumns = 6, kRows = 6 };

/* The surface, if there was memory for it. */
static VYR_Surface *Made(VYR_Surface *surface) {
  if (surface) return surface;
  fprintf(stderr, "%s\n", VYR_GetError());
  exit(1);
}

/* Stays within -1.75 and 1.75, the sum of the three strengths. */
static float Wave(float x, float y) {
  return VYR_SineFloat(x * 0.031f + y * 0.017f) + 0.5f * VYR_SineFloat(x * 0.083f - y * 0.071f) +
         0.25f * VYR_SineFloat(x * 0.21f + y * 0.13f);
}

/* An evening by the sea. */
static VYR_Surface *MakePhoto(int w, int h) {
  VYR_Surface *photo = Made(VYR_CreateSurface(w, h, VYR_PIXELFORMAT_XRGB8888));
  for (int y = 0; y < h; y++)
    for (int x = 0; x < w; x++) {
      float fx = (float)x / (float)w, fy = (float)y / (float)h, horizon = 0.55f;
      /* The squared distance from the sun's middle. The factor 1.8 is about (192 / 142) squared,
         which keeps the disc round: the limit 0.004 gives a radius of about 9 pixels both across
         and down. */
      float sun = (fx - 0.7f) * (fx - 0.7f) * 1.8f + (fy - 0.35f) * (fy - 0.35f);
      float glow = VYR_ExponentialFloat(-sun * 18), disc = sun < 0.004f ? 1.f : 0.f;
      float r = 0.25f + 0.9f * fy + glow, g = 0.3f + 0.35f * fy + 0.7f * glow, b = 0.65f - 0.35f * fy + 0.2f * glow;
      /* The hill line lies between 0.315 and 0.525, so it never sinks to the horizon at 0.55. In
         the ripple the strongest sine moves by about 1.08 from row to row but only 0.15 from
         column to column, which draws flat streaks. */
      float hill = 0.42f + 0.06f * Wave(fx * 320, 0), ripple = 0.08f * Wave(fx * 900, fy * 9000);
      if (fy > hill && fy < horizon) r = 0.16f + 0.2f * fy, g = 0.2f, b = 0.3f;
      if (fy >= horizon) {
        float path = VYR_ExponentialFloat(-(fx - 0.7f) * (fx - 0.7f) * 60);
        r = 0.15f + 0.6f * path + ripple, g = 0.25f + 0.4f * path + ripple, b = 0.45f + 0.1f * path + ripple;
      }
      VYR_WriteSurfacePixelFloat(photo, x, y, r + disc, g + disc, b + disc * 0.6f, 1);
    }
  return photo;
}

/* A glass ball with soft edges. */
static VYR_Surface *MakeBall(int size) {
  VYR_Surface *ball = Made(VYR_CreateSurface(size, size, VYR_PIXELFORMAT_ARGB8888));
  for (int y = 0; y < size; y++)
    for (int x = 0; x < size; x++) {
      float dx = (float)(2 * x + 1 - size) / (float)size, dy = (float)(2 * y + 1 - size) / (float)size;
      /* The edge value falls to 0 at radius 1, and alpha is full within about 0.93, so only a thin
         rim fades. The light is strongest at (-0.35, -0.35), the upper left. */
      float edge = (1 - dx * dx - dy * dy) * 8, light = 1 - (dx + 0.35f) * (dx + 0.35f) - (dy + 0.35f) * (dy + 0.35f);
      VYR_WriteSurfacePixelFloat(ball, x, y, 0.95f * light, 0.35f * light, 0.15f, edge < 0 ? 0 : edge * 0.9f);
    }
  return ball;
}

/* A star on the colour that means "nothing". */
static VYR_Surface *MakeStar(int size, VYR_PixelFormat format) {
  VYR_Surface *star = Made(VYR_CreateSurface(size, size, format));
  /* Mapped in the star's own format, so that the fill here and the colour key below are the same
     pixel value in RGB565 too. The star's green stays at 0.475 or more, so none of its pixels
     takes the key by chance. */
  uint32_t nothing = VYR_MapSurfaceRGB(star, 255, 0, 255);
  VYR_FillSurfaceRect(star, NULL, nothing);
  for (int y = 0; y < size; y++)
    for (int x = 0; x < size; x++) {
      float dx = (float)(2 * x + 1 - size) / (float)size, dy = (float)(2 * y + 1 - size) / (float)size;
      float angle = VYR_ArcTangent2Float(dy, dx), far = VYR_SquareRootFloat(dx * dx + dy * dy);
      if (far < 0.65f + 0.3f * VYR_SineFloat(angle * 5 + 1.57f))
        VYR_WriteSurfacePixelFloat(star, x, y, 1, 0.95f - 0.5f * far, 0.2f, 1);
    }
  VYR_SetSurfaceColorKey(star, true, nothing);
  return star;
}

static VYR_Surface *sheet, *photo;
static int next_cell;

/* The next cell, filled with the picture or empty. */
static VYR_Rect Cell(bool with_photo) {
  /* For next_cell = 7 this is column 1, row 1: x 204, y 154, 192 by 142 pixels, just the size of
     the photo. */
  VYR_Rect cell = {next_cell % kColumns * kCellWidth + 4, next_cell / kColumns * kCellHeight + 4, kCellWidth - 8,
                   kCellHeight - 8};
  next_cell++;
  /* Pictures may be larger than their cell: the clip cuts them off and keeps the neighbours whole.
     It stays set until the next call. */
  VYR_SetSurfaceClipRect(sheet, &cell);
  if (with_photo) VYR_BlitSurface(photo, NULL, sheet, &cell);
  return cell;
}

static void DrawFormats(void) {
  const VYR_PixelFormat formats[] = {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_ARGB4444,
                                     VYR_PIXELFORMAT_INDEX8,   VYR_PIXELFORMAT_BGR24,  VYR_PIXELFORMAT_RGBA64_FLOAT};
  for (int i = 0; i < 6; i++) {
    VYR_Rect cell = Cell(false);
    VYR_Surface *converted = VYR_ConvertSurface(photo, formats[i]);
    if (!converted || !VYR_BlitSurface(converted, NULL, sheet, &cell)) fprintf(stderr, "%s\n", VYR_GetError());
    VYR_DestroySurface(converted);
  }
}

static void DrawSizes(void) {
  /* The first rectangle holds the sun, whose middle lies near (134, 50) in the photo, so it
     depends on the numbers in MakePhoto. The second is relative to its cell until the cell's place
     is added below. */
  VYR_Rect sun = {115, 35, 40, 30}, far = {-900, -300, 2400, 1800};
  VYR_Surface *low = Made(VYR_ConvertSurface(photo, VYR_PIXELFORMAT_RGB565));
  VYR_Rect cell = Cell(false);
  VYR_BlitSurfaceScaled(photo, &sun, sheet, &cell, VYR_SCALEMODE_NEAREST);
  cell = Cell(false);
  VYR_BlitSurfaceScaled(photo, &sun, sheet, &cell, VYR_SCALEMODE_LINEAR);
  cell = Cell(false);
  VYR_BlitSurfaceScaled(low, &sun, sheet, &cell, VYR_SCALEMODE_LINEAR);
  cell = Cell(false); /* most of it lies outside */
  far.x += cell.x, far.y += cell.y;
  VYR_BlitSurfaceScaled(photo, NULL, sheet, &far, VYR_SCALEMODE_LINEAR);
  cell = Cell(false);
  VYR_BlitSurfaceTiledWithScale(photo, NULL, 0.3f, VYR_SCALEMODE_LINEAR, sheet, &cell);
  cell = Cell(false);
  VYR_BlitSurface9Grid(photo, NULL, 60, 60, 20, 20, 0.5f, VYR_SCALEMODE_LINEAR, sheet, &cell);
  VYR_DestroySurface(low);
}

static void DrawBalls(VYR_Surface *ball) {
  const VYR_BlendMode modes[] = {VYR_BLEND_ALPHA,    VYR_BLEND_ADD,  VYR_BLEND_MODULATE,
                                 VYR_BLEND_MULTIPLY, VYR_BLEND_NONE, VYR_BLEND_ALPHA_PREMULTIPLIED};
  for (int i = 0; i < 6; i++) {
    VYR_Rect cell = Cell(true), small = {cell.x + 10, cell.y + 10, 0, 0}, large = {cell.x + 80, cell.y + 20, 140, 140};
    VYR_Surface *copy = Made(VYR_DuplicateSurface(ball));
    /* This mode expects colours already multiplied by alpha. It is done to the copy, since
       DrawTiles still needs the ball as it was. */
    if (modes[i] == VYR_BLEND_ALPHA_PREMULTIPLIED) VYR_PremultiplySurfaceAlpha(copy, false);
    VYR_SetSurfaceBlendMode(copy, modes[i]);
    VYR_BlitSurface(copy, NULL, sheet, &small);
    VYR_BlitSurfaceScaled(copy, NULL, sheet, &large, VYR_SCALEMODE_LINEAR);
    VYR_DestroySurface(copy);
  }
}

static void DrawStars(void) {
  const VYR_PixelFormat formats[] = {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_RGB24};
  for (int i = 0; i < 6; i++) {
    VYR_Surface *star = MakeStar(64, formats[i % 3]);
    VYR_Rect cell = Cell(true), small = {cell.x + 8, cell.y + 8, 0, 0}, large = {cell.x + 70, cell.y + 20, 110, 110};
    if (i >= 3) {
      VYR_SetSurfaceBlendMode(star, VYR_BLEND_ALPHA);
      VYR_SetSurfaceAlphaMod(star, 140);
      VYR_SetSurfaceColorMod(star, 120, 255, 255);
    }
    VYR_BlitSurface(star, NULL, sheet, &small);
    /* Formats change in threes and modes in twos, so each format is enlarged both ways: RGB565 is
       smooth at i = 1 and coarse at i = 4. */
    VYR_BlitSurfaceScaled(star, NULL, sheet, &large, i % 2 ? VYR_SCALEMODE_LINEAR : VYR_SCALEMODE_NEAREST);
    VYR_DestroySurface(star);
  }
}

static void DrawTurned(void) {
  VYR_Surface *small = Made(VYR_ScaleSurface(photo, 110, 82, VYR_SCALEMODE_LINEAR));
  const VYR_PixelFormat formats[] = {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_INDEX8};
  for (int i = 0; i < 6; i++) {
    VYR_Rect cell = Cell(false);
    VYR_Surface *source = Made(VYR_ConvertSurface(small, formats[i % 3]));
    if (i == 5) VYR_FlipSurface(source, VYR_FLIP_HORIZONTAL);
    VYR_Surface *turned = Made(VYR_RotateSurface(source, (float)(i * 30)));
    /* A slanted picture needs more room than its source: 110 by 82 at 30 degrees takes about 136
       by 126, so cell.x grows by 28 to keep it centred. */
    cell.x += (cell.w - turned->w) / 2, cell.y += (cell.h - turned->h) / 2;
    VYR_BlitSurface(turned, NULL, sheet, &cell);
    VYR_DestroySurface(turned);
    VYR_DestroySurface(source);
  }
  VYR_DestroySurface(small);
}

static void DrawTiles(VYR_Surface *ball) {
  VYR_Surface *small = Made(VYR_ScaleSurface(ball, 24, 24, VYR_SCALEMODE_LINEAR));
  VYR_Surface *star = MakeStar(20, VYR_PIXELFORMAT_XRGB8888);
  for (int i = 0; i < 6; i++) {
    VYR_Rect cell = Cell(true);
    VYR_Surface *tile = i & 1 ? star : small;
    VYR_SetSurfaceAlphaMod(tile, (uint8_t)(255 - i * 35));
    VYR_SetSurfaceBlendMode(tile, VYR_BLEND_ALPHA);
    if (i < 3)
      VYR_BlitSurfaceTiled(tile, NULL, sheet, &cell);
    else
      VYR_BlitSurfaceTiledWithScale(tile, NULL, 1.7f, VYR_SCALEMODE_LINEAR, sheet, &cell);
  }
  VYR_DestroySurface(small);
  VYR_DestroySurface(star);
}

int main(int argc, char *argv[]) {
  const char *file = argc > 1 ? argv[1] : "picture_sheet.png";
  if (!VYR_Init(0)) return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  sheet = Made(VYR_CreateSurface(kColumns * kCellWidth, kRows * kCellHeight, VYR_PIXELFORMAT_XRGB8888));
  photo = MakePhoto(kCellWidth - 8, kCellHeight - 8);
  VYR_Surface *ball = MakeBall(64);
  /* Done before the first Cell call, while no clip is set; afterwards the fill would reach one
     cell only. */
  VYR_FillSurfaceRect(sheet, NULL, 0x303030);
  DrawFormats();
  DrawSizes();
  DrawBalls(ball);
  DrawStars();
  DrawTurned();
  DrawTiles(ball);
  if (!IMG_Save(sheet, file)) return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  printf("%s\n", file);
  VYR_DestroySurface(ball);
  VYR_DestroySurface(photo);
  VYR_DestroySurface(sheet);
  VYR_Quit();
  return 0;
}
