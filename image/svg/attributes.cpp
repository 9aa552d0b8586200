// Attributes and style sheets of drawings. One thread a document.
#include <algorithm>

#include "parser.h"

// Cuts a tag's attributes into names and values, and writes what they say into an entry of drawing
// state. Attributes, classes and styles all end in ParseAttribute, where a later value replaces an
// earlier one, so the order of the calls decides which one counts. Style sheets become a list of
// rules that elements search by class name, so a sheet works for the elements read after it.
// Names, gradient ids and rules are views into the document's text, which has to outlive them.
bool TakeAttribute(std::string_view &attributes, std::string_view *name, std::string_view *value) {
  *name = Trim(TakeUntil(attributes, "="));
  size_t quote = attributes.find_first_of("\"'");
  if (name->empty() || quote == attributes.npos) return false;
  // The value ends at the kind of quote that began it, so the other kind may stand inside.
  const char mark[] = {attributes[quote], 0};
  attributes.remove_prefix(quote + 1);
  *value = TakeUntil(attributes, mark);
  return true;
}

std::string_view FindAttribute(std::string_view attributes, std::string_view wanted) {
  std::string_view name, value;
  while (TakeAttribute(attributes, &name, &value)) {
    if (name == wanted) return value;
  }
  return {};
}

static float ParsePart(std::string_view text) {
  text = Trim(text);
  return std::clamp(IMG_SVGParseNumber(text), 0.0f, 1.0f);
}

// For "url(#sky) red" the gradient is "sky"; what follows the bracket isn't looked at.
static void ParsePaint(std::string_view text, PaintChoice *choice, Color *color, std::string_view *gradient) {
  text = Trim(text);
  if (text == "none") {
    *choice = PaintChoice::kNone;
  } else if (text.substr(0, 4) == "url(") {
    *choice = PaintChoice::kGradient;
    text.remove_prefix(4);
    *gradient = Trim(TakeUntil(text, ")"));
    if (gradient->substr(0, 1) == "#") gradient->remove_prefix(1);
  } else {
    *choice = PaintChoice::kColor;
    *color = IMG_SVGParseColor(text);
  }
}

static void ParseDashes(IMG_SVGParser &parser, IMG_SVGAttributes &entry, std::string_view text) {
  entry.dash_count = 0;
  float sum = 0;
  // The first letter is enough to tell "none" from a list of lengths.
  if (Trim(text).substr(0, 1) == "n") return;
  while (entry.dash_count < 8) {
    std::string_view word = TakeWord(text, " \t\n\v\f\r,");
    if (word.empty()) break;
    sum += entry.dashes[entry.dash_count++] = std::abs(parser.Across(word));
  }
  // Dashes without any length make a solid line. Written this way round, the test also catches a
  // sum that is not a number.
  if (!(sum > 0.000001f)) entry.dash_count = 0;
}

static void ParseAttribute(IMG_SVGParser &parser, IMG_SVGAttributes &entry, std::string_view name,
                           std::string_view value) {
  // Most attributes of real documents are none of these: a word's first letter sorts them out.
  switch (name.empty() ? 0 : name[0]) {
    case 'd':
      // Nothing here makes an entry visible again, so other values of display leave a hidden one
      // hidden.
      if (name == "display" && Trim(value) == "none") entry.visible = false;
      break;
    case 'f':
      if (name == "fill") ParsePaint(value, &entry.has_fill, &entry.fill_color, &entry.fill_gradient);
      if (name == "fill-opacity") entry.fill_opacity = ParsePart(value);
      if (name == "fill-rule") entry.even_odd = Trim(value) == "evenodd";
      if (name == "font-size") entry.font_size = parser.Across(value);
      break;
    case 'o':
      if (name == "opacity") entry.opacity = ParsePart(value);
      if (name == "offset") entry.stop_offset = IMG_SVGParseCoordinate(value, entry.font_size, 0, 1);
      break;
    case 's':
      if (name == "stroke") ParsePaint(value, &entry.has_stroke, &entry.stroke_color, &entry.stroke_gradient);
      if (name == "stroke-opacity") entry.stroke_opacity = ParsePart(value);
      if (name == "stroke-width") entry.stroke_width = parser.Across(value);
      if (name == "stroke-dashoffset") entry.dash_offset = parser.Across(value);
      if (name == "stroke-dasharray") ParseDashes(parser, entry, value);
      if (name == "stroke-linecap")
        entry.cap = Trim(value) == "round" ? Cap::kRound : Trim(value) == "square" ? Cap::kSquare : Cap::kButt;
      if (name == "stroke-linejoin")
        entry.join = Trim(value) == "round" ? Join::kRound : Trim(value) == "bevel" ? Join::kBevel : Join::kMiter;
      if (name == "stroke-miterlimit") {
        value = Trim(value);
        entry.miter_limit = std::max(IMG_SVGParseNumber(value), 0.0f);
      }
      if (name == "stop-color") entry.stop_color = IMG_SVGParseColor(value);
      if (name == "stop-opacity") entry.stop_opacity = ParsePart(value);
      break;
    case 't':
      // Adds to the transform that is there instead of replacing it, and the new one works first:
      // translate(10, 0) inside scale(2) takes x = 1 to 11, then to 22.
      if (name == "transform") entry.transform = Then(IMG_SVGParseTransform(value), entry.transform);
      break;
  }
}

static void ParseStyle(IMG_SVGParser &parser, IMG_SVGAttributes &entry, std::string_view declarations) {
  while (!declarations.empty()) {
    // The order matters: value begins as all of "fill: red", and taking the name off it leaves "
    // red".
    std::string_view value = TakeUntil(declarations, ";"), name = Trim(TakeUntil(value, ":"));
    ParseAttribute(parser, entry, name, value);
  }
}

static void ParseClasses(IMG_SVGParser &parser, IMG_SVGAttributes &entry, std::string_view names) {
  for (std::string_view name; !(name = TakeWord(names, kSpace)).empty();) {
    // Paid before the search, as every class name goes through all rules. With class="a b", the
    // rules of b come last and win, wherever they stand in the sheet.
    if (!parser.image->work.Add(parser.rules.Count() * 4)) return;
    for (const IMG_SVGRule &rule : parser.rules) {
      if (rule.name != name) continue;
      parser.image->work.Add(rule.declarations.size() * 10);
      ParseStyle(parser, entry, rule.declarations);
    }
  }
}

// Whatever their order, classes count more than the other attributes, and the element's own style most.
void IMG_SVGApplyAttributes(IMG_SVGParser &parser, IMG_SVGAttributes &entry, std::string_view attributes) {
  std::string_view name, value, classes, style;
  while (TakeAttribute(attributes, &name, &value)) {
    if (name == "class")
      classes = value;
    else if (name == "style")
      style = value;
    else
      ParseAttribute(parser, entry, name, value);
  }
  // Both were held back until the plain attributes were in, since later calls overwrite:
  // fill="red" with style="fill:blue" ends up blue.
  ParseClasses(parser, entry, classes);
  ParseStyle(parser, entry, style);
}

// Only rules for classes count.
void IMG_SVGParseStylesheet(IMG_SVGParser &parser, std::string_view text) {
  while (text.find('{') != text.npos) {
    std::string_view selectors = TakeUntil(text, "{"), declarations = TakeUntil(text, "}");
    // ".a, .b" makes two rules that share their declarations. Blanks part words too, so "g .a"
    // counts as ".a", while "rect.a" has no leading dot and makes none.
    for (std::string_view word; !(word = TakeWord(selectors, " \t\n\v\f\r,")).empty();) {
      if (word[0] == '.') parser.rules.Push({word.substr(1), declarations});
    }
  }
}
