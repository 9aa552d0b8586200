// Copying and pasting, inside a program and with the system's own programs.
#include <control.h>
#include <gtest/gtest.h>
#include <proto/clipboard.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <string>
#include <vector>

namespace {
using Strings = std::vector<std::string>;

// Copies and pastes through the library and checks what comes back, which events arrive and when
// an offer ends. Each test starts the library anew and shuts it down afterwards. The part of
// another program is played by WriteClip, which hands bytes straight to clipboard.device, past the
// library; Form, Chunk and Number build those bytes. Offer stands for an application that supplies
// data on request, and its counters show when the library called back.
class Clipboard : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError(); }
  // OffersDataUntilItIsReplaced has already quit by the time this runs, so VYR_Quit must bear a
  // second call.
  void TearDown() override { VYR_Quit(); }

  // Takes ownership of the text: it is copied, then freed. A null result becomes "(null)", so a
  // test expecting "" also fails when the library returns null.
  static std::string Take(char *text) {
    std::string taken = text ? text : "(null)";
    VYR_FreeMemory(text);
    return taken;
  }
  static std::string Text() { return Take(VYR_GetClipboardText()); }

  // Another program's clip, whatever it holds.
  static void WriteClip(std::string bytes) {
    MsgPort *port = CreateMsgPort();
    auto *request = static_cast<IOClipReq *>(CreateIORequest(port, sizeof(IOClipReq)));
    ASSERT_EQ(OpenDevice("clipboard.device", 0, request, 0), 0);
    request->command = CMD_WRITE;
    request->data = bytes.data();
    request->length = uint32_t(bytes.size());
    DoIO(request);
    // CMD_WRITE only passes the bytes; CMD_UPDATE ends the clip and makes it available to readers.
    request->command = CMD_UPDATE;
    DoIO(request);
    CloseDevice(request);
    DeleteIORequest(request);
    DeleteMsgPort(port);
  }
  // Big-endian, as IFF wants its sizes: 1000000 is 0x000F4240 and gives the bytes 00 0F 42 40.
  static std::string Number(size_t value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  }
  // The size leaves out the pad byte that keeps chunks at even offsets. "odd" is stored with size
  // 3 but takes 4 bytes, so the chunk has 12 in all.
  static std::string Chunk(const char *id, const std::string &content) {
    return id + Number(content.size()) + content + std::string(content.size() % 2, '\0');
  }
  static std::string Form(const std::string &chunks) { return Chunk("FORM", "FTXT" + chunks); }
};

// An offer of the application.
struct Offer {
  int cleanups = 0, requests = 0;
  std::string content = "content";
  // The returned pointer still belongs to the offer or is a literal, so Clean has nothing to free.
  // For "image/none" the size is left unset.
  static const void *Get(void *data, const char *type, size_t *size) {
    auto *offer = static_cast<Offer *>(data);
    ++offer->requests;
    if (!strcmp(type, "image/none")) return nullptr;
    if (!strcmp(type, "text/html")) return *size = 5, "<br/>";
    *size = offer->content.size();
    return offer->content.data();
  }
  static void Clean(void *data) { ++static_cast<Offer *>(data)->cleanups; }
  // The library keeps this as the callback data, so the offer must stay in place until Clean has
  // run. The types array ends with this call.
  bool Show(std::vector<const char *> types) {
    return VYR_SetClipboardData(Get, Clean, this, types.data(), types.size());
  }
};
}  // namespace

TEST_F(Clipboard, KeepsTexts) {
  for (const std::string &text :
       {std::string("plain"), std::string("Grüße, 日本語 😀\n\tEnd"), std::string(3000001, 'x')}) {
    EXPECT_TRUE(VYR_SetClipboardText(text.c_str())) << VYR_GetError();
    EXPECT_TRUE(VYR_HasClipboardText());
    // A plain comparison, since EXPECT_EQ would print three million characters on failure.
    EXPECT_TRUE(Text() == text) << text.substr(0, 50);
  }
  EXPECT_TRUE(VYR_SetClipboardText(nullptr));
  EXPECT_FALSE(VYR_HasClipboardText());
  EXPECT_EQ(Text(), "");

  EXPECT_TRUE(VYR_SetPrimarySelectionText("chosen"));
  EXPECT_TRUE(VYR_HasPrimarySelectionText());
  EXPECT_EQ(Take(VYR_GetPrimarySelectionText()), "chosen");
  // The clipboard was emptied above, so this shows that the primary selection is kept apart from
  // it.
  EXPECT_EQ(Text(), "");
}

TEST_F(Clipboard, TellsWhatIsNew) {
  VYR_FlushEvent(VYR_EVENT_CLIPBOARD_UPDATE);
  VYR_SetClipboardText("new");
  VYR_Event event;
  ASSERT_EQ(VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, VYR_EVENT_CLIPBOARD_UPDATE, VYR_EVENT_CLIPBOARD_UPDATE), 1);
  EXPECT_TRUE(event.clipboard.owner);
  ASSERT_EQ(event.clipboard.num_mime_types, 1);
  EXPECT_STREQ(event.clipboard.mime_types[0], "text/plain;charset=utf-8");
}

// Clips of other programs have texts in the system's set, in UTF-8, or both, or are broken.
TEST_F(Clipboard, ReadsOtherPrograms) {
  // UTF8 comes second here and first in a later case; it must win over CHRS in both orders.
  const std::string both = Chunk("CHRS", "old") + Chunk("UTF8", "n\xc3\xbc");
  const struct {
    std::string clip, text;
  } kCases[] = {
      {Form(Chunk("CHRS", "odd")), "odd"},
      {Form(both), "n\xc3\xbc"},
      {Form(Chunk("UTF8", "first") + Chunk("CHRS", "then")), "first"},
      {Form(Chunk("NAME", "no text") + Chunk("CHRS", "text")), "text"},
      {Form(Chunk("CHRS", "")), ""},
      {Form(Chunk("CHRS", "cut short")).substr(0, 24), "cut "},
      {"FORM", ""},
      {"no form at all", ""},
      {"FORM" + Number(0xFFFFFFF0) + "FTXTCHRS" + Number(1000000) + "ab", "ab"},
  };
  // Sizes in a clip can't be relied on. The one cut at 24 bytes has 20 bytes of headers, which
  // leaves "cut " of nine characters. In the last, adding 16 to the form's size would wrap to 0 in
  // 32 bits, and the chunk claims 1000000 bytes where two follow.
  for (const auto &each : kCases) {
    WriteClip(each.clip);
    EXPECT_EQ(Text(), each.text) << testing::PrintToString(each.clip);
  }
}

TEST_F(Clipboard, OffersDataUntilItIsReplaced) {
  Offer first, second;
  EXPECT_TRUE(first.Show({"image/png", "image/none"}));
  // Offering must not fetch anything yet; Get is called when someone wants the data.
  EXPECT_EQ(first.requests, 0);
  size_t count = 0;
  char **types = VYR_GetClipboardMimeTypes(&count);
  ASSERT_EQ(count, 2u);
  EXPECT_STREQ(types[1], "image/none");
  EXPECT_EQ(types[2], nullptr);
  VYR_FreeMemory(types);

  size_t size;
  auto *data = static_cast<char *>(VYR_GetClipboardData("image/png", &size));
  ASSERT_TRUE(data);
  // Reads four bytes past the reported size, 11 for "content", because the data must be followed
  // by zeros that size doesn't count.
  EXPECT_EQ(std::string(data, size + 4), first.content + std::string(4, '\0'));
  VYR_FreeMemory(data);
  // Has goes by the offered types, so it is true even where Get then supplies nothing.
  EXPECT_TRUE(VYR_HasClipboardData("image/none"));
  EXPECT_FALSE(VYR_GetClipboardData("image/none", &size));
  EXPECT_FALSE(VYR_HasClipboardData("image/gif"));

  EXPECT_TRUE(second.Show({"text/html", "text/plain"}));
  EXPECT_EQ(first.cleanups, 1);
  EXPECT_EQ(Text(), "content");
  EXPECT_EQ(Take(static_cast<char *>(VYR_GetClipboardData("text/html", &size))), "<br/>");
  // A rejected call must leave the current offer in place, hence no cleanup of second.
  EXPECT_FALSE(VYR_SetClipboardData(Offer::Get, nullptr, nullptr, nullptr, 0));
  EXPECT_STREQ(VYR_GetError(), "Invalid parameters");
  EXPECT_EQ(second.cleanups, 0);
  VYR_Quit();
  EXPECT_EQ(first.cleanups, 1);
  EXPECT_EQ(second.cleanups, 1);

  EXPECT_FALSE(VYR_SetClipboardText("x"));
  EXPECT_FALSE(VYR_HasClipboardText());
  EXPECT_EQ(Text(), "");
}

// Programs that offer formatted text as well once had its tags pasted elsewhere.
TEST_F(Clipboard, OnlyPlainTextIsForAll) {
  Offer offer;
  EXPECT_TRUE(offer.Show({"text/html", "text/plain"}));
  // Quitting ends the offer, so what the restarted library finds is what was left with the system:
  // the plain text without the HTML.
  VYR_Quit();
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
  EXPECT_EQ(Text(), "content");
  size_t count = 0;
  char **types = VYR_GetClipboardMimeTypes(&count);  // it was there before the start
  ASSERT_EQ(count, 1u);
  EXPECT_STREQ(types[0], "text/plain;charset=utf-8");
  VYR_FreeMemory(types);
  // "text/plainer" catches a comparison that looks only at the beginning of the type.
  for (const char *type : {"text/html", "text/uri-list", "text/plainer"}) {
    EXPECT_FALSE(VYR_HasClipboardData(type)) << type;
    EXPECT_FALSE(VYR_GetClipboardData(type, nullptr)) << type;
  }
  EXPECT_TRUE(VYR_HasClipboardData("text/plain"));

  WriteClip(Form(Chunk("UTF8", "theirs")));
  EXPECT_TRUE(VYR_SetClipboardText("ours"));
  WriteClip(Form(Chunk("UTF8", "theirs")));
  // No events are pumped after the foreign clip, so reading must notice by itself that "ours" has
  // been replaced.
  EXPECT_EQ(Text(), "theirs") << "seen only after the next pump";
}

// A picture that was copied here could once be pasted for ever, whatever the user copied elsewhere.
TEST_F(Clipboard, EndsAnOfferWhenAnotherProgramCopies) {
  const struct {
    std::string clip;
    int types;
  } kCases[] = {{Form(Chunk("UTF8", "theirs")), 1}, {"no text", 0}};
  for (const auto &each : kCases) {
    Offer offer;
    EXPECT_TRUE(offer.Show({"image/png"}));
    VYR_PumpEvents();
    // Removes the news of our own copy, so that the event awaited below can only come from the
    // foreign clip.
    VYR_FlushEvent(VYR_EVENT_CLIPBOARD_UPDATE);
    EXPECT_TRUE(VYR_HasClipboardData("image/png"));  // its own copy is no news
    WriteClip(each.clip);
    VYR_Event event;
    ASSERT_TRUE(VYR_WaitEventTimeout(&event, 30000));
    ASSERT_EQ(event.type, VYR_EVENT_CLIPBOARD_UPDATE);
    EXPECT_FALSE(event.clipboard.owner);
    EXPECT_EQ(event.clipboard.num_mime_types, each.types);
    // The foreign clip must end the offer even if it holds no text, and before this local offer
    // goes out of scope.
    EXPECT_EQ(offer.cleanups, 1);
    EXPECT_FALSE(VYR_HasClipboardData("image/png"));
    EXPECT_EQ(VYR_HasClipboardText(), each.types == 1);
  }
}
