// A page of 5,000 characters, laid out and drawn, beside Pango with Cairo: with a fresh font, and again.
// peer: pangocairo
// uses: vyr3_ttf
#include <pango/pangocairo.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_ttf.h>

#include <cstdlib>
#include <string>

#include "bench.h"

// Draws the same text with TTF and with Pango on Cairo, and measures it twice. At first each call
// opens its own font or font map and drops it afterwards; then one font and one map serve all
// calls, so that what they keep between pages counts. Both sides wrap the lines at kWidth, while
// kHeight sizes only the Cairo surface.
constexpr int kWidth = 600, kHeight = 1400;

static std::string MakeText() {
  const std::string words =
      "All human beings are born free and equal in dignity and rights. They are endowed with reason and conscience and "
      "should act towards one another in a spirit of brotherhood. ";
  std::string text;
  while (text.size() < 5000) text += words;
  // The loop adds whole passages and runs past the mark, so the text is cut back to exactly 5000
  // characters, if need be within a word.
  return text.substr(0, 5000);
}

static TTF_Font *OpenFont() {
  TTF_Font *font = TTF_OpenFont("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", 16);
  if (!font) std::exit(1);
  return font;
}

static void DrawPage(TTF_Font *font, const std::string &text) {
  VYR_Surface *page = TTF_RenderTextBlendedWrapped(font, text.data(), text.size(), {0, 0, 0, 255}, kWidth);
  // Ends the program, so that a page that failed is not timed as a fast one.
  if (!page) std::exit(1);
  VYR_DestroySurface(page);
}

static void DrawWithPango(PangoFontMap *fonts, const std::string &text) {
  cairo_surface_t *page = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kWidth, kHeight);
  cairo_t *canvas = cairo_create(page);
  PangoContext *context = pango_font_map_create_context(fonts);
  PangoLayout *layout = pango_layout_new(context);
  // With Pango's usual 96 dots per inch, 12 points are 12 * 96 / 72 = 16 pixels.
  PangoFontDescription *font = pango_font_description_from_string("DejaVu Sans 12");
  pango_layout_set_font_description(layout, font);
  // Pango counts in units of 1/1024 pixel, so 600 pixels become 614400.
  pango_layout_set_width(layout, kWidth * PANGO_SCALE);
  pango_layout_set_text(layout, text.data(), int(text.size()));
  pango_cairo_show_layout(canvas, layout);
  pango_font_description_free(font);
  g_object_unref(layout);
  g_object_unref(context);
  cairo_destroy(canvas);
  cairo_surface_destroy(page);
}

int main(int, char *[]) {
  if (!TTF_Init()) return 1;
  const std::string text = MakeText();
  auto first = [&] {
    TTF_Font *font = OpenFont();
    DrawPage(font, text);
    TTF_CloseFont(font);
  };
  Compare("page of text, first", first, "Pango", [&] {
    PangoFontMap *fonts = pango_cairo_font_map_new();
    DrawWithPango(fonts, text);
    g_object_unref(fonts);
  });
  TTF_Font *font = OpenFont();
  PangoFontMap *fonts = pango_cairo_font_map_new();
  Compare(
      "page of text, again", [&] { DrawPage(font, text); }, "Pango", [&] { DrawWithPango(fonts, text); });
  TTF_Quit();
  return 0;
}
