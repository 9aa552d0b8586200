// XMP: what a picture's makers say about it. Reads any writer's documents as far as these few texts go: it looks for
// elements by name, and knows no XML beyond that. Any thread.
#include "xmp.h"

#include <vyr3/character.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>
#include <vyr3_image.h>

#include <algorithm>
#include <string_view>

#include "base/list.h"

using std::string_view;

namespace {
// How the texts of an element are kept: in several languages, in an order, or as they are.
enum Shape { kLanguages, kOrdered, kPlain };
// One row serves both directions: the writer and the reader each walk this table. The prefix of an
// element must be one that the packet's head declares, here dc or xmp.
struct Entry {
  const char *property;
  string_view element;
  Shape shape;
};
constexpr Entry kEntries[] = {{IMG_PROP_METADATA_TITLE, "dc:title", kLanguages},
                              {IMG_PROP_METADATA_AUTHOR, "dc:creator", kOrdered},
                              {IMG_PROP_METADATA_DESCRIPTION, "dc:description", kLanguages},
                              {IMG_PROP_METADATA_COPYRIGHT, "dc:rights", kLanguages},
                              {IMG_PROP_METADATA_CREATION_TIME, "xmp:CreateDate", kPlain}};

struct Escape {
  char sign;
  string_view text;
};
constexpr Escape kEscapes[] = {{'<', "&lt;"}, {'>', "&gt;"}, {'&', "&amp;"}, {'\'', "&apos;"}, {'"', "&quot;"}};

// Appends go unchecked one after another; whoever builds a text asks Failed() once before using
// it.
class Text : public List<char> {
 public:
  Text &operator<<(string_view text) {
    Append(text.data(), text.size());
    return *this;
  }
  void PushEscaped(string_view text) {
    for (char sign : text) {
      // Looks at the loop's own copy of the character, so it has to be appended before the next
      // turn.
      string_view written(&sign, 1);
      for (const Escape &escape : kEscapes)
        if (escape.sign == sign) written = escape.text;
      *this << written;
    }
  }
  void PushUnescaped(string_view text) {
    // Each turn takes one character or one whole escape and never looks at its result again:
    // "&amp;lt;" becomes "&lt;", not "<". An unknown escape passes through character by character.
    while (!text.empty()) {
      string_view written = text.substr(0, 1);
      size_t length = 1;
      for (const Escape &escape : kEscapes)
        if (text.starts_with(escape.text)) written = string_view(&escape.sign, 1), length = escape.text.size();
      *this << written;
      text.remove_prefix(length);
    }
  }
};
}  // namespace

static void WriteEntry(Text &text, const Entry &entry, string_view value) {
  // A plain entry gets a name here too, but both places that write it are skipped for that shape.
  const string_view list = entry.shape == kLanguages ? "rdf:Alt" : "rdf:Seq";
  text << "      <" << entry.element << ">";
  if (entry.shape != kPlain) {
    text << "\n        <" << list << ">\n          <rdf:li"
         << (entry.shape == kLanguages ? " xml:lang=\"x-default\">" : ">");
  }
  text.PushEscaped(value);
  if (entry.shape != kPlain) text << "</rdf:li>\n        </" << list << ">\n      ";
  text << "</" << entry.element << ">\n";
}

bool IMG_WriteXMPPacket(VYR_PropertiesID metadata, char **document, size_t *size) {
  // The elements are collected apart from the frame, so that a picture without texts gets no
  // document at all.
  Text entries, text;
  for (const Entry &entry : kEntries) {
    if (const char *value = VYR_GetStringProperty(metadata, entry.property, nullptr)) WriteEntry(entries, entry, value);
  }
  *document = nullptr;
  *size = 0;
  // A failed append can also leave this empty; that must count as an error and not as "no texts".
  if (entries.Empty()) return !entries.Failed();
  text << "<?xpacket begin=\"\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
          "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">\n"
          "  <rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\n"
          "    <rdf:Description rdf:about=\"\" xmlns:dc=\"http://purl.org/dc/elements/1.1/\""
          " xmlns:xmp=\"http://ns.adobe.com/xap/1.0/\">\n"
       << string_view(entries.Data(), entries.Count())
       << "    </rdf:Description>\n  </rdf:RDF>\n</x:xmpmeta>\n<?xpacket end=\"w\"?>";
  *size = text.Count();
  // The closing 0 comes after the size was taken, so the size doesn't count it.
  text.Push('\0');
  // A failure in either list would mean a document with a piece missing, so *document stays null.
  if (entries.Failed() || text.Failed()) return false;
  *document = text.Take();
  return true;
}

static string_view Trim(string_view text) {
  while (!text.empty() && VYR_IsSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && VYR_IsSpace(text.back())) text.remove_suffix(1);
  return text;
}

// What stands between the next element's tags. Takes it and all before it off the text; false when there is none.
static bool TakeElement(string_view *text, string_view name, string_view *attributes, string_view *content) {
  // Tries each place in turn. The results and *text are set only on success, so a failed search
  // leaves them as they were.
  for (size_t place = 0; place < text->size(); ++place) {
    const string_view rest = text->substr(place);
    for (string_view skipped : {"<!--", "<![CDATA["}) {
      if (!rest.starts_with(skipped)) continue;
      size_t end = rest.find(skipped == "<!--" ? "-->" : "]]>");
      if (end == rest.npos) return false;
      // end counts from place. In "<!--a-->" it is 5, so place moves on by 7 and the loop's step
      // makes it 8, just behind the comment. Names inside comments and CDATA thus never count as
      // elements.
      place += end + 2;  // the loop adds the last one
      break;
    }
    if (rest[0] != '<' || !rest.substr(1).starts_with(name)) continue;
    const string_view tag = rest.substr(1 + name.size());
    // Without this "rdf:li" would also match "<rdf:list>".
    if (tag.empty() || (tag[0] != '>' && !VYR_IsSpace(tag[0]))) continue;  // a longer name
    const size_t start = tag.find('>');
    if (start == tag.npos) return false;
    // The first closing tag with this very name ends the element; those of elements inside it are
    // passed over. With "<dc:title>Hi</dc:title>" start is 0 and end is 3, which makes the content
    // the 2 characters "Hi".
    for (size_t end = tag.find("</", start); end != tag.npos; end = tag.find("</", end + 1)) {
      const string_view closing = tag.substr(end + 2);
      if (!closing.starts_with(name) || !closing.substr(name.size()).starts_with('>')) continue;
      *attributes = tag.substr(0, start);
      *content = tag.substr(start + 1, end - start - 1);
      *text = closing;
      return true;
    }
    return false;
  }
  return false;
}

static bool IsDefaultLanguage(string_view attributes) {
  const size_t place = attributes.find("xml:lang=");
  if (place == attributes.npos) return false;
  // "xml:lang=" has 9 characters and the quote is the tenth. The minimum keeps substr from
  // throwing when the attributes end right there.
  const string_view language = attributes.substr(std::min(place + 10, attributes.size()));  // behind the quote
  for (string_view wanted : {"x-default", "en-us"}) {
    // The language runs on to the end of the attributes, so only its beginning is compared. It
    // must be longer than the wanted one, which leaves room for the closing quote and keeps the
    // comparison inside the text.
    if (language.size() > wanted.size() &&
        !VYR_CompareStringsCaselessBounded(language.data(), wanted.data(), wanted.size()))
      return true;
  }
  return false;
}

// Of several items the one in the default language, or the first.
static string_view ChooseItem(string_view content) {
  string_view first, attributes, item;
  const bool languages = content.find("<rdf:Alt>") != content.npos;
  if (!languages && content.find("<rdf:Seq>") == content.npos) return Trim(content);
  // Each call shortens content to what follows the item, which is what moves the loop on.
  while (TakeElement(&content, "rdf:li", &attributes, &item)) {
    item = Trim(item);
    if (item.empty()) continue;
    // In an ordered list the first item that isn't blank wins, so of several authors only one is
    // read.
    if (!languages || IsDefaultLanguage(attributes)) return item;
    if (first.empty()) first = item;
  }
  return first;
}

void IMG_ReadXMPPacket(const char *document, size_t size, VYR_PropertiesID metadata) {
  for (const Entry &entry : kEntries) {
    // Every entry searches from the start again, because TakeElement cuts off what it passes and
    // the elements may stand in any order.
    string_view text(document, size), attributes, content;
    if (!TakeElement(&text, entry.element, &attributes, &content)) continue;
    Text value;
    value.PushUnescaped(ChooseItem(content));
    value.Push('\0');
    // Failed() comes first, since there may be no first character to look at without memory. An
    // empty text is not stored, so the property keeps what it had.
    if (!value.Failed() && value[0]) VYR_SetStringProperty(metadata, entry.property, value.Data());
  }
}
