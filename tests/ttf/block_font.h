// A font whose glyphs are rectangles, made in memory, so that tests can tell by hand where everything is. At 10 points
// a unit of 100 is a pixel: each glyph is 4 wide and 7 high, one pixel to the right of the pen, and the next one
// follows after 6. A line is 8 high above the baseline and 2 below; lines are 12 apart.
#pragma once
#include <vyr3/vyr3.h>
#include <vyr3_ttf.h>

#include <string>
#include <vector>

class BlockFont {
 public:
  using Tables = std::vector<std::pair<std::string, std::string>>;  // of the file, by their tags

  // With glyphs for these characters and the space: 0 is the one for those that are missing, 1 the space, and so on.
  explicit BlockFont(const std::u16string &characters, int width = 400, const Tables &more = {}) : tables_(more) {
    std::string glyphs = Box(width), places = Word(0) + Word(0), cmap, metrics;
    const std::u16string all = u' ' + characters;
    const int count = int(all.size()) + 1;  // and the one for missing characters
    places = Long(0) + Long(glyphs.size()) + Long(glyphs.size());
    for (size_t i = 0; i < characters.size(); ++i) glyphs += Box(width), places += Long(glyphs.size());
    for (int i = 0; i < count; ++i) metrics += Word(width + 200) + Word(i == 1 ? 0 : 100);
    std::string ends, starts, deltas, offsets;
    for (size_t i = 0; i < all.size(); ++i) {
      ends += Word(all[i]), starts += Word(all[i]), deltas += Word(int(i) + 1 - all[i]), offsets += Word(0);
    }
    ends += Word(0xFFFF), starts += Word(0xFFFF), deltas += Word(1), offsets += Word(0);
    std::string map = Word(2 * count) + Word(0) + Word(0) + Word(0) + ends + Word(0) + starts + deltas + offsets;
    cmap = Word(0) + Word(1) + Word(3) + Word(1) + Long(12) + Word(4) + Word(int(map.size()) + 6) + Word(0) + map;
    Add("cmap", cmap);
    Add("glyf", glyphs);
    Add("head", Long(0x10000) + Long(0) + Long(0) + Long(0x5F0F3CF5) + Word(0) + Word(1000) + std::string(16, 0) +
                    Word(0) + Word(-200) + Word(1000) + Word(800) + Word(0) + Word(8) + Word(2) + Word(1) + Word(0));
    Add("hhea", Long(0x10000) + Word(800) + Word(-200) + Word(200) + Word(width + 200) + std::string(20, 0) + Word(0) +
                    Word(count));
    Add("hmtx", metrics);
    Add("loca", places);
    Add("maxp", Long(0x10000) + Word(count) + Word(4) + Word(1) + std::string(22, 0));
    Add("post", Long(0x30000) + Long(0) + Word(-100) + Word(100) + std::string(20, 0));
    Finish();
  }

  const std::string &File() const { return file_; }

  // The record must outlive the font.
  TTF_Font *Open(float size = 10) const {
    TTF_Font *font = TTF_OpenFontFromStream(VYR_IOFromConstMem(file_.data(), file_.size()), true, size);
    if (font) TTF_SetFontHinting(font, TTF_HINTING_NONE);
    return font;
  }

  static std::string Word(int value) { return {char(value >> 8), char(value)}; }
  static std::string Long(size_t value) { return Word(int(value >> 16)) + Word(int(value & 0xFFFF)); }

 private:
  static std::string Box(int width) {
    std::string box = Word(1) + Word(100) + Word(0) + Word(100 + width) + Word(700) + Word(3) + Word(0);
    box += std::string(4, 1);  // four points on the outline, as words
    for (int x : {100, 0, width, 0}) box += Word(x);
    for (int y : {0, 700, 0, -700}) box += Word(y);
    return box + std::string(box.size() % 4 ? 4 - box.size() % 4 : 0, 0);
  }

  void Add(const char *tag, const std::string &table) { tables_.push_back({tag, table}); }
  void Finish() {
    file_ = Long(0x10000) + Word(int(tables_.size())) + Word(128) + Word(3) + Word(0);
    size_t place = file_.size() + 16 * tables_.size();
    for (auto &[tag, table] : tables_) {
      file_ += tag + Long(0) + Long(place) + Long(table.size());
      table.resize((table.size() + 3) / 4 * 4);
      place += table.size();
    }
    for (auto &[tag, table] : tables_) file_ += table;
  }

  Tables tables_;
  std::string file_;
};

// One for each test program's run of a test: starts the library and ends it.
struct FontLibrary {
  FontLibrary() { TTF_Init(); }
  ~FontLibrary() { TTF_Quit(); }
};
