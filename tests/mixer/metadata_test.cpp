// Tags around sounds: what they tell, and that nobody hears them.
#include <algorithm>

#include "mix_sounds.h"
#include "sound_files.h"

namespace {

using Tags = MixerTest;

// Its last sample lies where the file ends, so whatever else is there would sound.
Bytes Sound() { return ".snd" + BE(24, 4) + BE(~0u, 4) + BE(3, 4) + BE(8000, 4) + BE(1, 4) + Count16(1, 40, true); }

// Spreads a number over four bytes of seven bits each, highest first, so the top bit of every byte
// stays clear. 1 << 20 becomes 0, 64, 0, 0 and 200 becomes 0, 0, 1, 72.
Bytes Sevens(size_t value) {
  Bytes bytes;
  for (int shift = 21; shift >= 0; shift -= 7) bytes += char(value >> shift & 127);
  return bytes;
}
// The size counts the frames alone, neither the ten bytes in front of them nor the ten that flag
// 0x10 puts behind.
Bytes ID3v2(int version, int flags, const Bytes &frames) {
  const Bytes rest = char(version) + Zeros(1) + char(flags) + Sevens(frames.size());
  return "ID3" + rest + frames + (flags & 0x10 ? "3DI" + rest : "");
}
// An id of three letters gets three bytes of size and no flags, one of four gets four bytes of
// size and two of flags. The size is a plain number even for version 4, which wants seven bits a
// byte. Both spellings agree only below 128, so contents for version 4 must stay shorter than
// that.
Bytes Frame(const Bytes &id, const Bytes &content, int flags = 0) {
  return id + BE(content.size(), id.size()) + (id.size() == 4 ? BE(flags, 2) : "") + content;
}
Bytes Latin(const Bytes &text) { return Zeros(1) + text; }

// Both edges give the size of the items and one edge of 32 bytes, so a header is never counted.
// Bit 31 tells in either edge that the tag has a header, bit 29 that this edge is the header.
Bytes APE(int version, bool with_header, const std::vector<std::pair<Bytes, Bytes>> &items) {
  Bytes body;
  for (const auto &[key, value] : items) body += LE(value.size(), 4) + Zeros(4) + key + Zeros(1) + value;
  auto edge = [&](uint32_t flags) {
    return "APETAGEX" + LE(version, 4) + LE(body.size() + 32, 4) + LE(items.size(), 4) +
           LE(flags | uint32_t(with_header) << 31, 4) + Zeros(8);
  };
  return (with_header ? edge(1u << 29) : "") + body + edge(0);
}

// Adds up to 128 bytes, as a reader looks for this tag that far from the end. The zero before the
// track tells that a track number follows and not more of the comment.
Bytes ID3v1(const Bytes &title, const Bytes &comment = "", int track = 0) {
  return "TAG" + Field(title, 30, ' ') + Field("Singer", 30) + Field("Disc", 30) + "1999" + Field(comment, 28) +
         Zeros(1) + char(track) + char(17);
}

Bytes Lyrics1() { return "LYRICSBEGINla la laLYRICSEND"; }
Bytes Lyrics2() {
  const Bytes text = "LYRICSBEGININD0000200LYR00009la LYRICSEND";
  // The number has six digits and counts all that stands before it: the text has 41 bytes, so
  // 000041 follows.
  return text + Field("000000", 6 - std::to_string(text.size()).size()) + std::to_string(text.size()) + "LYRICS200";
}

Bytes MusicMatch(bool with_header) {
  const Bytes section = "18273645" + Zeros(2) + Field("3.05", 246, ' '),
              picture = Field("jpg", 4, ' ') + LE(5, 4) + "12345" + Zeros(4);
  // These offsets count from 1 and leave out the optional header. The picture starts at 1 and the
  // section behind it at 18, which gives the 17 bytes of the picture.
  return (with_header ? section : "") + picture + section + Zeros(7936) + LE(1, 4) + Zeros(8) +
         LE(1 + picture.size(), 4) + Zeros(4) + Field("Brava Software Inc.", 32, ' ') + "3.05" + Field("", 12, ' ');
}

}  // namespace

TEST_F(Tags, AreNeverHeardInWhateverOrder) {
  const Bytes leading[] = {
      ID3v2(3, 0, Frame("TIT2", Latin("First")) + Zeros(200)),
      ID3v2(4, 0x10, Frame("TIT2", Latin("First"))),
      APE(2000, true, {{"Album", "Leading"}}),
  };
  std::vector<Bytes> trailing = {APE(2000, true, {{"Title", "Ape"}}),
                                 APE(1000, false, {{"Artist", "Old ape"}}),
                                 ID3v1("Old title"),
                                 Lyrics1(),
                                 Lyrics2(),
                                 MusicMatch(true)};
  // next_permutation stops after the highest order, so only a start from the lowest visits all 6!
  // = 720. Two equal tags would make it fewer.
  std::sort(trailing.begin(), trailing.end());
  int order = 0;
  do {
    Bytes file = leading[order % 3] + leading[(order + 1) % 3] + leading[(order + 2) % 3] + Sound();
    for (const Bytes &tag : trailing) file += tag;
    const Decoded decoded = Decode(file);
    ASSERT_EQ(decoded.samples, CountSamples(1, 40)) << "order " << order << decoded.error;
    // Three kinds of tags tell a title here. ID3v2 wins, and the others stay under keys of their
    // own. Both ID3v2 tags say the same, so their order doesn't matter. For the artist, APE goes
    // before the "Singer" of ID3v1.
    ASSERT_EQ(decoded["title"], "First");
    ASSERT_EQ(decoded["artist"], "Old ape");
    ASSERT_EQ(decoded["album"], "Leading");
    ASSERT_EQ(decoded["ape.title"], "Ape");
    ASSERT_EQ(decoded["id3v1.title"], "Old title");
    ASSERT_EQ(decoded["year"], "1999");
    ++order;
  } while (std::next_permutation(trailing.begin(), trailing.end()));
  EXPECT_EQ(order, 720);
  EXPECT_EQ(Decode(Sound() + APE(2000, false, {{"Title", "Bare"}}) + MusicMatch(false)).samples, CountSamples(1, 40));
}

TEST_F(Tags, ReadAllFormsOfText) {
  // The first byte of most text frames tells the encoding: 0 is Latin-1, 1 UTF-16 with a byte
  // order mark, 2 UTF-16 without one, 3 UTF-8. Contents with zeros inside need their length, or
  // the literal would end at the first zero. Where the whole tag is hidden, the frame's size of 7
  // leaves out the zero put in after FF; where only the frame is, its 8 counts it.
  const struct {
    Bytes tag;
    const char *key, *value;
  } cases[] = {
      {ID3v2(2, 0, Frame("TT2", Latin("Caf\xE9   "))), "title", "Café"},
      {ID3v2(3, 0, Frame("TIT2", Bytes("\1\xFF\xFEh\0\xAC\x20", 7))), "title", "h€"},
      {ID3v2(3, 0, Frame("TIT2", Bytes("\1\xFE\xFF\0h\x20\xAC", 7))), "title", "h€"},
      {ID3v2(4, 0, Frame("TIT2", Bytes("\2\xD8\x3C\xDF\xB5", 5))), "title", "🎵"},
      {ID3v2(4, 0, Frame("TIT2", "\3€uro")), "title", "€uro"},
      {ID3v2(3, 0, Frame("WOAR", "http://a.example")), "id3v2.WOAR", "http://a.example"},
      {ID3v2(3, 0, Frame("TXXX", Latin("a") + Latin("b"))), "id3v2.TXXX", "-"},
      // A single digit was once too short to be a text.
      {ID3v2(3, 0, Frame("TRCK", Latin("7"))), "track", "7"},
      {ID3v2(3, 0, Frame("TRCK", Latin("3/12"))), "total_tracks", "12"},
      {ID3v2(3, 0, Frame("TYER", Latin("2001"))), "year", "2001"},
      // More about the tag comes first; version 3 doesn't count the four bytes of the size.
      {ID3v2(3, 0x40, BE(6, 4) + Zeros(6) + Frame("TIT2", Latin("Far"))), "title", "Far"},
      {ID3v2(4, 0x40, BE(6, 4) + Bytes("\1\0", 2) + Frame("TIT2", Latin("Far"))), "title", "Far"},
      // What looks like sound is hidden, in the whole tag or in one frame; another frame has its length in front.
      {ID3v2(3, 0x80, "TIT2" + BE(7, 4) + Zeros(2) + Bytes("\1\xFF\0\xFEh\0i\0", 8)), "title", "hi"},
      {ID3v2(4, 0, Frame("TIT2", Bytes("\1\xFF\0\xFEh\0i\0", 8), 2)), "title", "hi"},
      {ID3v2(4, 0, Frame("TIT2", BE(3, 4) + Latin("hi"), 1)), "title", "hi"},
      {ID3v2(4, 0, Frame("TIT2", "packed", 8) + Frame("TALB", Latin("Plain"))), "title", "-"},
      {ID3v2(3, 0, Frame("TIT2", Latin(Bytes(3000, 'x'))) + Frame("TALB", Latin("Next"))), "album", "Next"},
      {APE(2000, true, {{"TITLE", Bytes("One\0Two", 7)}}), "title", "One\nTwo"},
      {APE(2000, true, {{"Cover", Bytes(5000, 'x')}, {"Title", "Next"}}), "title", "Next"},
  };
  for (const auto &c : cases) {
    const Decoded decoded = Decode(c.tag + Sound());
    EXPECT_EQ(decoded[c.key], c.value) << "case " << &c - cases;
    // A tag measured wrongly would show here even if its text came out right, as the sound would
    // start at another byte.
    EXPECT_EQ(decoded.samples, CountSamples(1, 40)) << "case " << &c - cases << decoded.error;
  }
  const Decoded old = Decode(Sound() + ID3v1("", "(c) me", 7));
  EXPECT_EQ(old["track"], "7");
  EXPECT_EQ(old["copyright"], "(c) me");
  EXPECT_EQ(old["title"], "-");
}

TEST_F(Tags, CommentsMayTellTimes) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  auto decode = [](const std::vector<Bytes> &comments) { return Decode(Ramp(comments), {.most = 1}); };
  const int rate = decode({}).spec.freq;
  const struct {
    std::vector<Bytes> comments;
    int64_t more;  // frames than without a loop
  } cases[] = {
      {{"LOOP_START=0:00:00.1", "loop-end=0:00.2", "LOOPCOUNT=3"}, 2 * (rate / 5 - rate / 10)},
      {{"LOOPSTART=10", "LOOPLENGTH=50", "LOOPEND=20", "LOOPCOUNT=2"}, 10},  // the later one decides
      {{"LOOPSTART=10", "LOOPEND=20", "LOOPLENGTH=50", "LOOPCOUNT=2"}, 50},
      {{"LOOPSTART=10", "LOOPCOUNT=2"}, 0},
      {{"LOOPSTART=10", "LOOPEND=10", "LOOPCOUNT=2"}, 0},
      {{"LOOPSTART=9999999999999999:0", "LOOPEND=20", "LOOPCOUNT=2"}, 0},
      {{"LOOPSTART=10", "LOOPLENGTH=9223372036854775807", "LOOPCOUNT=2"}, 0},
  };
  // LOOPCOUNT counts all passes, so 3 adds the loop twice: at 48000 Hz it would run from 4800 to
  // 9600 and add 9600 frames. A loop without an end, without length or with numbers too large for
  // 64 bits adds nothing.
  for (const auto &c : cases)
    EXPECT_EQ(decode(c.comments).duration, 20000 + c.more) << testing::PrintToString(c.comments);

  // Only the first equals sign parts name and text. A comment without one is a name with an empty
  // text.
  const Decoded texts = decode({"TITLE=a=b", "TrackNumber=3/12", "DATE=2004-05-01", "nothing"});
  EXPECT_EQ(texts["title"], "a=b");
  EXPECT_EQ(texts["track"] + "/" + texts["total_tracks"], "3/12");
  EXPECT_EQ(texts["year"], "2004");
  EXPECT_EQ(texts["ogg.nothing"], "");
  EXPECT_EQ(texts["ogg.vendor"], "me");
}

// Fields whose names were chosen for it once took minutes.
TEST_F(Tags, HaveThousandsOfFieldsAtMost) {
  if (!HasAllCodecs()) GTEST_SKIP() << "without all codecs";
  std::vector<std::pair<Bytes, Bytes>> items;
  std::vector<Bytes> comments;
  for (int i = 0; i < 6000; ++i) {
    items.emplace_back("field" + std::to_string(i), "text");
    comments.push_back(items.back().first + "=text");
  }
  // The loop comes after 6000 other comments and must still count: it adds 20 frames once, though
  // not all the texts are kept.
  comments.insert(comments.end(), {"LOOPSTART=10", "LOOPLENGTH=20", "LOOPCOUNT=2"});
  const Decoded sound = Decode(APE(2000, true, items) + Sound() + APE(2000, true, items));
  EXPECT_EQ(sound.samples, CountSamples(1, 40));
  EXPECT_LT(sound.texts.size(), 5000u);
  const Decoded ramp = Decode(Ramp(comments), {.most = 1});
  EXPECT_EQ(ramp.duration, 20020);
  EXPECT_LT(ramp.texts.size(), 5000u);
}

// Tags that claim more than there is once moved the sound's start behind the file's end.
TEST_F(Tags, MayLie) {
  // Claims a megabyte in front of a sound of 104 bytes, so there is nothing left to play and
  // decoding has to fail.
  const Bytes long_tag = "ID3" + Bytes("\3\0\0", 3) + Sevens(1 << 20);
  EXPECT_FALSE(Decode(long_tag + Sound()).good);
  // Its size can't be true, so it isn't taken for a tag. Its 32 bytes are then heard as 16 more
  // samples.
  const Bytes endless = "APETAGEX" + LE(2000, 4) + LE(~0u, 4) + LE(~0u, 4) + LE(0, 4) + Zeros(8);
  EXPECT_EQ(Decode(Sound() + endless).samples.size(), 40 + endless.size() / 2);
  // The tag's own size is right, so it is cut off the sound; only the item lies. Its value starts
  // at byte 118 of the file, and 118 + 4294967275 wraps to 97 in 32 bits, which would seem to lie
  // inside the file.
  Bytes item = LE(~0u - 20, 4) + Zeros(4) + "Title" + Zeros(1) + "abc";
  const Bytes wrapping = item + "APETAGEX" + LE(2000, 4) + LE(item.size() + 32, 4) + LE(~0u, 4) + LE(0, 4) + Zeros(8);
  EXPECT_EQ(Decode(Sound() + wrapping).samples, CountSamples(1, 40));
}
