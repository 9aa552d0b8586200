// What the parts of the document's reader share. All texts point into the document.
#pragma once
#include "values.h"

enum class PaintChoice : uint8_t { kNone, kColor, kGradient };

// What elements hand on to those inside them.
struct IMG_SVGAttributes {
  Transform transform = kIdentity;
  Color fill_color = 0, stroke_color = 0;
  PaintChoice has_fill = PaintChoice::kColor, has_stroke = PaintChoice::kNone;
  std::string_view fill_gradient, stroke_gradient;
  float opacity = 1, outer_opacity = 1;  // of the element itself, and of all those around it together
  float fill_opacity = 1, stroke_opacity = 1;
  float stroke_width = 1, dash_offset = 0, dashes[8] = {};
  int dash_count = 0;
  Join join = Join::kMiter;
  Cap cap = Cap::kButt;
  float miter_limit = 4, font_size = 0;
  bool even_odd = false, visible = true;
  Color stop_color = 0;
  float stop_opacity = 1, stop_offset = 0;
};

struct IMG_SVGGradient {
  std::string_view id, stops_of;  // the gradient whose stops serve when it has none
  PaintType type;
  std::string_view x1, y1, x2, y2, radius;  // a radial gradient's middle is x1, y1
  bool in_box;                              // measured by the shape
  Transform transform;
  uint32_t first_stop, stop_count;
};

struct IMG_SVGRule {
  std::string_view name, declarations;
};

// A shape's paint that waits for the end of the document, where all gradients are known.
struct IMG_SVGWaiting {
  uint32_t shape;
  bool stroke;
  std::string_view gradient;
  Box box;  // the shape's, before its transform
  Transform transform;
  Color alpha;
};

constexpr int kDepths = 128;

struct IMG_SVGParser {
  IMG_SVGImage *image;
  Box view;
  IMG_SVGAttributes stack[kDepths];
  int depth = 0;   // elements deeper than the stack share its last entry
  int hidden = 0;  // how many elements around this one aren't drawn where they stand
  bool in_style = false;
  List<Point> points;       // of the path that grows
  Bounds local;             // of the shape that grows, before its transform
  uint32_t first_path = 0;  // of that shape
  List<IMG_SVGGradient> gradients;
  List<IMG_SVGRule> rules;
  List<IMG_SVGWaiting> waiting;

  IMG_SVGAttributes &Top() { return stack[depth < kDepths ? depth : kDepths - 1]; }
  void Push() {
    if (++depth >= kDepths) return;
    stack[depth] = stack[depth - 1];
    Top().outer_opacity *= Top().opacity;
    Top().opacity = 1;
  }
  void Pop() { depth -= depth > 0; }
  // A length that percentages measure by the view.
  float X(std::string_view text) { return At(text, view.origin.x, view.size.x); }
  float Y(std::string_view text) { return At(text, view.origin.y, view.size.y); }
  float Width(std::string_view text) { return At(text, 0, view.size.x); }
  float Height(std::string_view text) { return At(text, 0, view.size.y); }
  float Across(std::string_view text) { return At(text, 0, view.Diagonal()); }

 private:
  float At(std::string_view text, float origin, float length) {
    return IMG_SVGParseCoordinate(text, Top().font_size, origin, length);
  }
};

// Takes the next name="value" off an element's attributes.
bool TakeAttribute(std::string_view &attributes, std::string_view *name, std::string_view *value);
// The value of one of them; empty without it.
std::string_view FindAttribute(std::string_view attributes, std::string_view name);

// attributes.cpp
void IMG_SVGApplyAttributes(IMG_SVGParser &parser, IMG_SVGAttributes &entry, std::string_view attributes);
void IMG_SVGParseStylesheet(IMG_SVGParser &parser, std::string_view text);

// paths.cpp
// Adds the exact bounds of a curve of four points.
void IMG_SVGCurveBounds(Bounds &bounds, const Point *p);
// Makes a shape of the element, if it is one.
void IMG_SVGParseShape(IMG_SVGParser &parser, std::string_view name, std::string_view attributes);

// gradients.cpp
void IMG_SVGParseGradient(IMG_SVGParser &parser, std::string_view attributes, PaintType type);
void IMG_SVGParseStop(IMG_SVGParser &parser, std::string_view attributes);
// Gives the waiting shapes their paints. False without memory.
bool IMG_SVGResolveGradients(IMG_SVGParser &parser);
