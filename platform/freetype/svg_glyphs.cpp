// Draws glyphs that fonts hold as SVG documents, with the library that the desktop uses for such pictures, if there is
// one. Any thread; a face belongs to one at a time.
#include <dlfcn.h>
#include <proto/freetype.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <new>
#include <string>

// Hands FreeType four hooks that turn a glyph's SVG document into a BGRA bitmap. Preset lets
// Record play the document into a recording surface at the size of the face, measures its ink and
// fills in the bitmap's box; Render then paints that recording into the buffer. Latest is the
// renderer's state, made by Start and deleted by End, and carries the recording from one hook to
// the other, so Render needs an earlier Preset with keep set for the same glyph. The libraries are
// loaded at the first Call, and GetSVGGlyphHooks returns null if a function is missing.
inline namespace morphos {
namespace {
struct Document;  // librsvg's
struct Canvas;    // cairo's, as the next
struct Surface;
struct Rectangle {
  double x, y, width, height;
};

struct Functions {
  void *rsvg = dlopen("librsvg-2.so.2", RTLD_NOW), *cairo = dlopen("libcairo.so.2", RTLD_NOW),
       *objects = dlopen("libgobject-2.0.so.0", RTLD_NOW);
  // Members are initialized in the order of their declaration, so the handles and this flag must
  // stay above the function pointers: each Find below reads a handle and may clear the flag.
  bool all = true;

  template <class Function>
  Function *Find(void *handle, const char *name) {
    // A null handle must not reach dlsym, which on Linux would take it for a search through
    // everything that is loaded globally.
    void *found = handle ? dlsym(handle, name) : nullptr;
    all = all && found;
    return reinterpret_cast<Function *>(found);
  }
  Document *(*open)(const uint8_t *, size_t,
                    void **) = Find<Document *(const uint8_t *, size_t, void **)>(rsvg, "rsvg_handle_new_from_data");
  int (*draw_layer)(Document *, Canvas *, const char *, const Rectangle *, void **) =
      Find<int(Document *, Canvas *, const char *, const Rectangle *, void **)>(rsvg, "rsvg_handle_render_layer");
  void (*close)(void *) = Find<void(void *)>(objects, "g_object_unref");

  Surface *(*record)(int,
                     const Rectangle *) = Find<Surface *(int, const Rectangle *)>(cairo,
                                                                                  "cairo_recording_surface_create");
  void (*ink)(Surface *, double *, double *, double *, double *) =
      Find<void(Surface *, double *, double *, double *, double *)>(cairo, "cairo_recording_surface_ink_extents");
  Surface *(*picture)(uint8_t *, int, int, int,
                      int) = Find<Surface *(uint8_t *, int, int, int, int)>(cairo,
                                                                            "cairo_image_surface_create_for_data");
  void (*free_surface)(Surface *) = Find<void(Surface *)>(cairo, "cairo_surface_destroy");
  Canvas *(*canvas)(Surface *) = Find<Canvas *(Surface *)>(cairo, "cairo_create");
  void (*free_canvas)(Canvas *) = Find<void(Canvas *)>(cairo, "cairo_destroy");
  void (*scale)(Canvas *, double, double) = Find<void(Canvas *, double, double)>(cairo, "cairo_scale");
  void (*source)(Canvas *, Surface *, double,
                 double) = Find<void(Canvas *, Surface *, double, double)>(cairo, "cairo_set_source_surface");
  void (*paint)(Canvas *) = Find<void(Canvas *)>(cairo, "cairo_paint");
};
const Functions &Call() {
  static const Functions functions;
  return functions;
}

constexpr int kColorAndAlpha = 0x3000, kARGB32 = 0;

// The glyph that was loaded last: FreeType first asks for its size, then for its pixels.
struct Latest {
  Surface *drawing = nullptr;
  double x = 0, y = 0;

  Latest() = default;
  // A copy would free the same drawing a second time.
  Latest(const Latest &) = delete;
  ~Latest() { Keep(nullptr, 0, 0); }
  // Takes over the caller's reference to next and releases the drawing held before.
  void Keep(Surface *next, double left, double top) {
    if (drawing) Call().free_surface(drawing);
    drawing = next;
    x = left;
    y = top;
  }
};

FT_Error Start(FT_Pointer *state) {
  *state = new (std::nothrow) Latest;
  // The failure goes back as an error code, since an exception must not pass through FreeType's C
  // code.
  return *state ? FT_Err_Ok : FT_Err_Out_Of_Memory;
}
void End(FT_Pointer *state) {
  delete static_cast<Latest *>(*state);
  *state = nullptr;
}

// Draws the glyph as a list of strokes, in the size of the face.
Surface *Record(FT_GlyphSlot slot) {
  const Functions &call = Call();
  auto *svg = static_cast<FT_SVG_Document>(slot->other);
  Document *document = call.open(svg->svg_document, svg->svg_document_length, nullptr);
  if (!document) return nullptr;
  // Null extents leave the recording unbounded, so ink outside the em square is kept and measured
  // too.
  Surface *drawing = call.record(kColorAndAlpha, nullptr);
  Canvas *canvas = call.canvas(drawing);
  double em = svg->units_per_EM;
  // The scales are 16.16 factors from font units to 1/64 pixels. With 1024 units per em at 16
  // pixels, x_scale is 65536, which gives 1/64 here, and 1024 units become 16 pixels.
  call.scale(canvas, svg->metrics.x_scale / 65536.0 / 64, svg->metrics.y_scale / 65536.0 / 64);
  const Rectangle view = {0, 0, em, em};
  // A document may serve a range of glyphs. Drawing it whole, when it has no layer for this glyph,
  // is right only if the range holds this one glyph.
  bool alone = svg->start_glyph_id == svg->end_glyph_id;
  std::string layer = "#glyph" + std::to_string(slot->glyph_index);
  bool drawn = call.draw_layer(document, canvas, layer.c_str(), &view, nullptr) ||
               (alone && call.draw_layer(document, canvas, nullptr, &view, nullptr));
  call.free_canvas(canvas);
  call.close(document);
  if (drawn) return drawing;
  call.free_surface(drawing);
  return nullptr;
}

FT_Error Preset(FT_GlyphSlot slot, FT_Bool keep, FT_Pointer *state) {
  auto *latest = static_cast<Latest *>(*state);
  Surface *drawing = Record(slot);
  if (!drawing) return FT_Err_Invalid_SVG_Document;
  double x, y, width, height;
  Call().ink(drawing, &x, &y, &width, &height);
  // Rounds outwards to whole pixels, so that soft edges fit: ink from -0.5 with a width of 10.2
  // gives left -1 and right 10, thus 11 columns.
  double left = std::floor(x), top = std::floor(y), right = std::ceil(x + width), bottom = std::ceil(y + height);
  // The drawing finds its owner, or its end, before the check below can return.
  if (keep) {
    latest->Keep(drawing, left, top);
  } else {
    Call().free_surface(drawing);
  }
  // Put as a negation so that NaN fails as well. The limit also keeps the pitch, four times the
  // width, well within an int.
  if (!(right - left < 0x8000 && bottom - top < 0x8000 && std::abs(left) < 0x8000 && std::abs(top) < 0x8000)) {
    return FT_Err_Invalid_SVG_Document;
  }
  slot->bitmap_left = int(left);
  // Cairo counts downwards and FreeType upwards from the base line: a top of -13 becomes 13.
  slot->bitmap_top = -int(top);
  slot->bitmap.width = unsigned(right - left);
  slot->bitmap.rows = unsigned(bottom - top);
  slot->bitmap.pitch = int(slot->bitmap.width) * 4;
  slot->bitmap.pixel_mode = FT_PIXEL_MODE_BGRA;
  slot->bitmap.num_grays = 256;
  return FT_Err_Ok;
}

FT_Error Render(FT_GlyphSlot slot, FT_Pointer *state) {
  auto *latest = static_cast<Latest *>(*state);
  const Functions &call = Call();
  FT_Bitmap &bitmap = slot->bitmap;
  slot->format = FT_GLYPH_FORMAT_BITMAP;
  if (!bitmap.buffer) return FT_Err_Ok;  // nothing to see
  // Painting blends over what is there, so the buffer has to start out transparent.
  memset(bitmap.buffer, 0, size_t(bitmap.pitch) * bitmap.rows);
  Surface *picture = call.picture(bitmap.buffer, kARGB32, int(bitmap.width), int(bitmap.rows), bitmap.pitch);
  Canvas *canvas = call.canvas(picture);
  // Moves the left top corner of the ink, which may be negative, to pixel 0, 0 of the bitmap.
  call.source(canvas, latest->drawing, -latest->x, -latest->y);
  call.paint(canvas);
  call.free_canvas(canvas);
  call.free_surface(picture);
  if (std::endian::native == std::endian::big) {  // cairo writes words
    for (size_t i = 0; i < size_t(bitmap.pitch) * bitmap.rows; i += 4)
      std::reverse(bitmap.buffer + i, bitmap.buffer + i + 4);
  }
  return FT_Err_Ok;
}
}  // namespace

const SVG_RendererHooks *GetSVGGlyphHooks() {
  static const SVG_RendererHooks hooks = {Start, End, Render, Preset};
  return Call().all ? &hooks : nullptr;
}
}  // namespace morphos
