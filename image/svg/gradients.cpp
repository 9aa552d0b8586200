// Gradients: their definitions, and the paints that shapes get from them. One thread a document.
#include <vyr3/sort.h>

#include <algorithm>

#include "parser.h"

// Collects gradients and their stops while the document is read, and makes paints of them after
// its end. Until then, shapes that want a gradient wait in a list with its id, their box and their
// transform. All stops share one list, where a gradient has a run from first_stop on; runs stay
// whole because a new stop goes to the newest gradient. IMG_SVGResolveGradients sorts the
// gradients by id, so no stop may be read after it.
void IMG_SVGParseGradient(IMG_SVGParser &parser, std::string_view attributes, PaintType type) {
  IMG_SVGGradient gradient = {};
  bool linear = type == PaintType::kLinear;
  gradient.type = type;
  gradient.in_box = true;
  gradient.transform = kIdentity;
  gradient.first_stop = uint32_t(parser.image->stops.Count());
  // Kept as text, since their meaning depends on the units, which may come later in the tag, and
  // on the shape. For radial gradients x1 and y1 are the middle.
  gradient.x1 = gradient.y1 = linear ? "0%" : "50%";
  gradient.x2 = "100%";
  gradient.y2 = "0%";
  gradient.radius = "50%";
  std::string_view name, value;
  while (TakeAttribute(attributes, &name, &value)) {
    if (name == "id") gradient.id = value;
    if (name == "gradientUnits") gradient.in_box = Trim(value) == "objectBoundingBox";
    if (name == "gradientTransform") gradient.transform = IMG_SVGParseTransform(value);
    if (name == (linear ? "x1" : "cx")) gradient.x1 = value;
    if (name == (linear ? "y1" : "cy")) gradient.y1 = value;
    if (name == "x2") gradient.x2 = value;
    if (name == "y2") gradient.y2 = value;
    if (name == "r") gradient.radius = value;
    // Drops the "#", and takes nothing off an empty value.
    if (name == "xlink:href") gradient.stops_of = value.substr(std::min<size_t>(1, value.size()));
  }
  parser.gradients.Push(gradient);
}

// The alpha is merely or-ed in, so the color's top byte has to be 0. An alpha of 0.5 becomes 127.
static Color WithAlpha(Color color, float alpha) { return color | uint32_t(alpha * 255) << 24; }

// Stops are kept in the order of their places; those of equal places as the document has them.
void IMG_SVGParseStop(IMG_SVGParser &parser, std::string_view attributes) {
  if (parser.gradients.Empty()) return;
  // A copy, so that the stop's attributes don't reach the elements after it.
  IMG_SVGAttributes entry = parser.Top();
  entry.stop_color = 0;
  entry.stop_opacity = 1;
  entry.stop_offset = 0;
  IMG_SVGApplyAttributes(parser, entry, attributes);
  auto &stops = parser.image->stops;
  IMG_SVGGradient &gradient = *(parser.gradients.end() - 1);
  stops.Push({});
  if (stops.Failed() || parser.image->work.TooMuch()) return;
  size_t place = stops.Count() - 1;
  // After stops at 0 and 0.5, one at 0.2 moves the second up and takes its place. Equal offsets
  // don't move, which keeps their order.
  for (; place > gradient.first_stop && stops[place - 1].offset > entry.stop_offset; --place)
    stops[place] = stops[place - 1];
  parser.image->work.Add(stops.Count() - place);
  stops[place] = {WithAlpha(entry.stop_color, entry.stop_opacity), entry.stop_offset};
  ++gradient.stop_count;
}

// By id; of equal ones the newest comes first.
static int CompareGradients(const void *a, const void *b) {
  auto *first = static_cast<const IMG_SVGGradient *>(a), *second = static_cast<const IMG_SVGGradient *>(b);
  int order = first->id.compare(second->id);
  return order ? order : first->first_stop < second->first_stop ? 1 : first->first_stop > second->first_stop ? -1 : 0;
}

// Needs the sorted list. The search ends at the first of equal ids, which is the newest; an empty
// id finds nothing, though gradients without one are in the list.
static const IMG_SVGGradient *FindGradient(const IMG_SVGParser &parser, std::string_view id) {
  auto &all = parser.gradients;
  auto found = std::lower_bound(all.begin(), all.end(), id,
                                [](const IMG_SVGGradient &gradient, std::string_view id) { return gradient.id < id; });
  return !id.empty() && found != all.end() && found->id == id ? found : nullptr;
}

static IMG_SVGPaint MakePaint(IMG_SVGParser &parser, const IMG_SVGWaiting &waiting) {
  const IMG_SVGGradient *gradient = FindGradient(parser, waiting.gradient), *with_stops = gradient;
  // Only the stops come from the gradient referred to; the rest stays with the first one. The
  // limit ends circles, such as two that name each other.
  for (int references = 0; with_stops && !with_stops->stop_count; ++references)
    with_stops = references < 32 ? FindGradient(parser, with_stops->stops_of) : nullptr;
  if (!with_stops) return {};

  // Measured by the shape, its box goes from 0 to 1 each way.
  Box view = parser.view, box = waiting.box;
  if (!(box.size.x > 0)) box.size.x = box.size.y;  // an upright line has no width, and a level one no height
  if (!(box.size.y > 0)) box.size.y = box.size.x;
  // Lengths are measured by the parser's view, so it is lent out as a box of 1 by 1, in which
  // "50%" is 0.5, and put back below.
  if (gradient->in_box) parser.view = {{0, 0}, {1, 1}};
  Point start = {parser.X(gradient->x1), parser.Y(gradient->y1)};
  Point end = Point{parser.X(gradient->x2), parser.Y(gradient->y2)} - start;
  float radius = parser.Across(gradient->radius);
  parser.view = view;

  Transform transform = {radius, 0, 0, radius, start.x, start.y};
  // Takes (0, 0) to the start and (0, 1) to the end, which is relative to the start here. From (0,
  // 0) to (100, 0), the point (0, 0.5) lands on (50, 0).
  if (gradient->type == PaintType::kLinear) transform = {end.y, -end.x, end.x, end.y, start.x, start.y};
  transform = Then(transform, gradient->transform);
  // The order is from the inside out: the gradient's own transform, the shape's box, then the
  // shape's transform.
  if (gradient->in_box) transform = Then(transform, {box.size.x, 0, 0, box.size.y, box.origin.x, box.origin.y});
  transform = Then(transform, waiting.transform);
  return {gradient->type, waiting.alpha, transform, with_stops->first_stop, with_stops->stop_count};
}

bool IMG_SVGResolveGradients(IMG_SVGParser &parser) {
  auto &all = parser.gradients;
  if (all.Failed() || parser.waiting.Failed()) return false;
  VYR_Sort(all.Data(), all.Count(), sizeof *all.Data(), CompareGradients);
  for (const IMG_SVGWaiting &waiting : parser.waiting) {
    // The caller has made sure that no shape was lost for want of memory, so the number fits the
    // list.
    IMG_SVGShape &shape = parser.image->shapes[waiting.shape];
    (waiting.stroke ? shape.stroke : shape.fill) = MakePaint(parser, waiting);
  }
  return true;
}
