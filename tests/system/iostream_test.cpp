// Streams over memory, over the application's own functions, and whole files at once.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <string>
#include <vector>

// Checks streams over a fixed block, over memory that grows and over callbacks, then loading and
// saving whole streams, and the byte order of numbers. For the callbacks, a Script holds the bytes
// and the troubles planned for them, and Open makes a stream whose read and write ask Allow how
// much may move. Both advance the same position. The Script must outlive its stream, which reaches
// it by pointer. Where a count falls short, the status tells the end of the data from an error.
TEST(MemoryStream, TellsEndOfFileOnlyWhenReadsFallShort) {
  const char text[] = "0123456789";
  VYR_IOStream *stream = VYR_IOFromConstMem(text, 10);
  char got[4];
  EXPECT_EQ(VYR_ReadIO(stream, got, 4), 4u);
  EXPECT_EQ(VYR_ReadIO(stream, got, 4), 4u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_READY);
  // Eight of the ten bytes are gone, so two arrive where four were asked for. That shortfall sets
  // the end-of-file status.
  EXPECT_EQ(VYR_ReadIO(stream, got, 4), 2u);
  EXPECT_EQ(memcmp(got, "89", 2), 0);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_EOF);
  // A read of nothing falls short of nothing, so the status stays as the last read left it.
  EXPECT_EQ(VYR_ReadIO(stream, got, 0), 0u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_EOF);
  EXPECT_EQ(VYR_SeekIO(stream, 0, VYR_IO_SEEK_START), 0);
  EXPECT_EQ(VYR_ReadIO(stream, got, 2), 2u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_READY);
  EXPECT_EQ(VYR_WriteIO(stream, got, 1), 0u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_READONLY);
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
  EXPECT_TRUE(VYR_CloseIO(stream));
}

TEST(MemoryStream, NeverWritesOutsideItsBlock) {
  // The bar is the eleventh byte, just behind the ten that the stream is given. A write that ran
  // over would replace it, and the comparison below would fail.
  char block[] = "0123456789|";
  VYR_IOStream *stream = VYR_IOFromMem(block, 10);
  // Twelve bytes are offered and ten fit: those ten are kept and counted, and the status tells of
  // the rest.
  EXPECT_EQ(VYR_WriteIO(stream, "abcdefghijkl", 12), 10u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_ERROR);
  EXPECT_STREQ(VYR_GetError(), "Memory buffer is full");
  EXPECT_STREQ(block, "abcdefghij|");
  VYR_CloseIO(stream);
}

TEST(MemoryStream, SeeksInsideItsBlock) {
  char block[10];
  VYR_IOStream *stream = VYR_IOFromMem(block, sizeof block);
  // The rows run in order on one stream, so a seek from the current position starts where the row
  // before ended: 4, then 4 + 3 = 7. Results are held between 0 and 10, the size of the block.
  struct {
    // Offsets need all 64 bits. Cut to 32, 0x100000002 would become 2 and land inside the block
    // instead of at its end, 10.
    int64_t offset;
    // The values 3 and -1 name no origin. Such a seek answers -1 and must not move the stream,
    // which the last row proves by still finding position 0.
    int whence;
    int64_t position;
  } cases[] = {{4, VYR_IO_SEEK_START, 4},
               {3, VYR_IO_SEEK_CURRENT, 7},
               {-3, VYR_IO_SEEK_END, 7},
               {-5, VYR_IO_SEEK_START, 0},
               {5, VYR_IO_SEEK_END, 10},
               {INT64_MAX, VYR_IO_SEEK_CURRENT, 10},
               {INT64_MIN, VYR_IO_SEEK_END, 0},
               {0x100000002, VYR_IO_SEEK_START, 10},
               {-0x100000001, VYR_IO_SEEK_END, 0},
               {1, 3, -1},
               {1, -1, -1},
               {0, VYR_IO_SEEK_CURRENT, 0}};
  for (auto &c : cases) EXPECT_EQ(VYR_SeekIO(stream, c.offset, c.whence), c.position) << c.offset << " " << c.whence;
  VYR_CloseIO(stream);
}

// Lives outside the test because CountFree gets just the block and has no other way to reach a
// counter.
static int freed;
static void CountFree(void *) { ++freed; }

TEST(MemoryStream, FreesItsBlockWhenToldTo) {
  freed = 0;
  char block[4];
  VYR_IOStream *stream = VYR_IOFromMem(block, sizeof block);
  VYR_PropertiesID props = VYR_GetIOProperties(stream);
  EXPECT_EQ(VYR_GetPointerProperty(props, VYR_PROP_IOSTREAM_MEMORY_BASE_POINTER, nullptr), block);
  EXPECT_EQ(VYR_GetNumberProperty(props, VYR_PROP_IOSTREAM_MEMORY_SIZE_NUMBER, 0), 4);
  // Closing will hand the block to this function. The block lies on the stack, so the function
  // counts the call and frees nothing.
  VYR_SetPointerProperty(props, VYR_PROP_IOSTREAM_MEMORY_FREE_POINTER, reinterpret_cast<void *>(CountFree));
  VYR_CloseIO(stream);
  EXPECT_EQ(freed, 1);
}

TEST(DynamicStream, KeepsAllThatIsWritten) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  std::string expected;
  for (int n = 0; n < 300; ++n) {
    // Lengths go from 0 up to 399 and then start low again: n = 57 gives 399, n = 58 gives 6. The
    // letter changes with every part, so a lost or misplaced one shows.
    std::string part(size_t(n * 7 % 400), char('a' + n % 26));
    ASSERT_EQ(VYR_WriteIO(stream, part.data(), part.size()), part.size());
    expected += part;
    if (n == 100) VYR_GetIOProperties(stream);  // from here on the buffer is also a property
  }
  // A write in the middle replaces six bytes and inserts none, so the size stays as it was.
  VYR_SeekIO(stream, 5, VYR_IO_SEEK_START);
  VYR_WriteIO(stream, "inside", 6);
  expected.replace(5, 6, "inside");
  EXPECT_EQ(VYR_GetIOSize(stream), int64_t(expected.size()));

  // The application keeps the buffer.
  VYR_PropertiesID props = VYR_GetIOProperties(stream);
  auto *buffer = static_cast<char *>(VYR_GetPointerProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER, nullptr));
  // Must come before closing, which would otherwise free the buffer. From here on the test owns it
  // and has to free it itself.
  VYR_ClearProperty(props, VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER);
  VYR_CloseIO(stream);
  ASSERT_TRUE(buffer);
  EXPECT_EQ(std::string(buffer, expected.size()), expected);
  VYR_FreeMemory(buffer);
}

TEST(DynamicStream, RefusesWhatCannotFit) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  // With this byte the huge write would end at SIZE_MAX - 499. That still fits in a size_t, but
  // rounding it up by 500 or more wraps around.
  VYR_WriteU8(stream, 1);
  // The source holds a single zero byte, so the refusal has to come before anything is copied.
  EXPECT_EQ(VYR_WriteIO(stream, "", SIZE_MAX - 500), 0u);  // the new capacity once wrapped to a small one
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_ERROR);
  EXPECT_EQ(VYR_GetIOSize(stream), 1);
  VYR_CloseIO(stream);
}

// Bytes given or taken in small parts, with what goes wrong on the way.
struct Script {
  // The source for reads, the target for writes. Test rows fill the fields by position, so their
  // order matters.
  std::string data;
  // At most part bytes move in a call. Calls fail once position has reached error_at; SIZE_MAX
  // means that this never happens.
  size_t part = 1000, error_at = SIZE_MAX;
  // So many calls move nothing and answer "not ready" before bytes flow again.
  int not_ready = 0;
  bool close_fails = false;
  size_t position = 0;
  int closed = 0;
};

// Tells how many bytes this call may move. A due error goes before "not ready", and in both cases
// the count is 0 with the status set; otherwise the status is left alone.
static size_t Allow(Script *script, size_t size, VYR_IOStatus *status) {
  if (script->position >= script->error_at) {
    *status = VYR_IO_STATUS_ERROR;
    return VYR_SetError("Broken");
  }
  if (script->not_ready) {
    --script->not_ready;
    *status = VYR_IO_STATUS_NOT_READY;
    return 0;
  }
  // The last limit makes a call stop exactly at the error. With part 3 and error_at 500, 166
  // writes reach 498, the next moves 2, and the one after it fails.
  return std::min({size, script->part, script->error_at - script->position});
}

static VYR_IOStream *Open(Script *script) {
  VYR_IOStreamInterface iface;
  VYR_INIT_INTERFACE(&iface);
  // These functions capture nothing, so that they convert to plain function pointers; the Script
  // comes in as userdata.
  iface.read = [](void *userdata, void *buffer, size_t size, VYR_IOStatus *status) -> size_t {
    auto *script = static_cast<Script *>(userdata);
    size = std::min(Allow(script, size, status), script->data.size() - script->position);
    // Tells the end only if Allow has set no status, or an error or "not ready" would pass for the
    // end of the data.
    if (!size && *status == VYR_IO_STATUS_READY) *status = VYR_IO_STATUS_EOF;
    // At the end, position equals the size. Indexing a std::string there is allowed, and no bytes
    // are copied.
    memcpy(buffer, &script->data[script->position], size);
    script->position += size;
    return size;
  };
  iface.write = [](void *userdata, const void *buffer, size_t size, VYR_IOStatus *status) -> size_t {
    auto *script = static_cast<Script *>(userdata);
    size = Allow(script, size, status);
    script->data.append(static_cast<const char *>(buffer), size);
    script->position += size;
    return size;
  };
  iface.close = [](void *userdata) {
    auto *script = static_cast<Script *>(userdata);
    ++script->closed;
    return !script->close_fails || VYR_SetError("Not closed");
  };
  return VYR_OpenIO(&iface, script);
}

// Steps of 7 through 26 letters repeat only after 26 characters. A lost or doubled part of 3, 333
// or 1000 bytes would therefore shift the pattern and show.
static std::string Text(size_t size) {
  std::string text;
  for (size_t n = 0; n < size; ++n) text += char('a' + n * 7 % 26);
  return text;
}

TEST(WholeStream, LoadsAllOrNothing) {
  struct {
    const char *name;
    // The row of small parts needs at least 31 reads for 10000 bytes, and meets three "not ready"
    // answers that must not end the loading.
    Script script;
    const char *error;  // null: all must arrive
  } cases[] = {{"empty", {""}, nullptr},
               {"one step", {Text(1024)}, nullptr},
               {"many small parts", {Text(10000), 333, SIZE_MAX, 3}, nullptr},
               {"error at once", {Text(10), 1000, 0}, "Broken"},
               {"error in the middle", {Text(10000), 1000, 5000}, "Broken"},
               {"close fails", {Text(10), 1000, SIZE_MAX, 0, true}, "Not closed"}};
  for (auto &c : cases) {
    SCOPED_TRACE(c.name);
    // Starts at 1, so the empty case also proves that the size is set to 0.
    size_t size = 1;
    auto *data = static_cast<char *>(VYR_LoadFileFromStream(Open(&c.script), &size, true));
    // The stream was to be closed by the call, and that holds for failed loads too.
    EXPECT_EQ(c.script.closed, 1);
    if (c.error) {
      EXPECT_FALSE(data);
      EXPECT_STREQ(VYR_GetError(), c.error);
    } else {
      ASSERT_TRUE(data);
      // Takes one byte more than the size, since a zero has to follow the data.
      EXPECT_EQ(std::string(data, size + 1), c.script.data + '\0');
    }
    VYR_FreeMemory(data);
  }
}

TEST(WholeStream, SavesAllOrFails) {
  std::string text = Text(1000);
  struct {
    const char *name;
    Script script;
    const char *error;
  } cases[] = {{"small parts", {"", 3, SIZE_MAX, 2}, nullptr},
               {"error in the middle", {"", 3, 500}, "Broken"},
               {"close fails", {"", 1000, SIZE_MAX, 0, true}, "Not closed"}};
  for (auto &c : cases) {
    SCOPED_TRACE(c.name);
    // When closing fails, all 1000 bytes have arrived, and yet the save must report failure.
    EXPECT_EQ(VYR_SaveFileToStream(Open(&c.script), text.data(), text.size(), true), !c.error);
    EXPECT_EQ(c.script.closed, 1);
    if (c.error)
      EXPECT_STREQ(VYR_GetError(), c.error);
    else
      EXPECT_EQ(c.script.data, text);
  }
}

TEST(Stream, ChecksTheInterfaceRecord) {
  VYR_IOStreamInterface iface;
  VYR_INIT_INTERFACE(&iface);
  iface.version -= 1;
  EXPECT_FALSE(VYR_OpenIO(&iface, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Invalid interface, should be initialized with VYR_INIT_INTERFACE()");
  // One was taken off above, so this leaves the version 4 higher than the macro set it.
  iface.version += 5;  // an application built with a later, longer record
  VYR_IOStream *stream = VYR_OpenIO(&iface, nullptr);
  ASSERT_TRUE(stream);
  // No callbacks are set: flushing and closing then succeed, reading finds a write-only stream,
  // and the size is -1.
  EXPECT_TRUE(VYR_FlushIO(stream));
  uint8_t byte;
  EXPECT_FALSE(VYR_ReadU8(stream, &byte));
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_WRITEONLY);
  EXPECT_EQ(VYR_GetIOSize(stream), -1);
  EXPECT_TRUE(VYR_CloseIO(stream));
}

TEST(Numbers, KeepTheirByteOrder) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  EXPECT_TRUE(VYR_WriteU8(stream, 0x12) && VYR_WriteS8(stream, -2) && VYR_WriteU16LE(stream, 0x1234) &&
              VYR_WriteS16LE(stream, -2) && VYR_WriteU16BE(stream, 0x1234) && VYR_WriteS16BE(stream, -2) &&
              VYR_WriteU32LE(stream, 0x12345678) && VYR_WriteS32LE(stream, -2) && VYR_WriteU32BE(stream, 0x12345678) &&
              VYR_WriteS32BE(stream, -2) && VYR_WriteU64LE(stream, 0x123456789ABCDEF0) && VYR_WriteS64LE(stream, -2) &&
              VYR_WriteU64BE(stream, 1) && VYR_WriteS64BE(stream, -2));
  // The low byte comes first in LE and last in BE: 0x1234 is 34 12 or 12 34, and -2 in 16 bits is
  // FE FF or FF FE.
  const uint8_t expected[] = {0x12, 0xFE, 0x34, 0x12, 0xFE, 0xFF, 0x12, 0x34, 0xFF, 0xFE, 0x78, 0x56, 0x34, 0x12, 0xFE,
                              0xFF, 0xFF, 0xFF, 0x12, 0x34, 0x56, 0x78, 0xFF, 0xFF, 0xFF, 0xFE, 0xF0, 0xDE, 0xBC, 0x9A,
                              0x78, 0x56, 0x34, 0x12, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0,    0,    0,
                              0,    0,    0,    0,    1,    0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFE};
  uint8_t written[sizeof expected];
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  ASSERT_EQ(VYR_ReadIO(stream, written, sizeof written), sizeof written);
  EXPECT_EQ(memcmp(written, expected, sizeof expected), 0);

  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  uint8_t u8;
  int8_t s8;
  uint16_t u16l, u16b;
  int16_t s16l, s16b;
  uint32_t u32l, u32b;
  int32_t s32l, s32b;
  uint64_t u64l, u64b;
  int64_t s64l, s64b;
  // Reads in the order of the writes, since nothing in the stream marks where a number begins.
  EXPECT_TRUE(VYR_ReadU8(stream, &u8) && VYR_ReadS8(stream, &s8) && VYR_ReadU16LE(stream, &u16l) &&
              VYR_ReadS16LE(stream, &s16l) && VYR_ReadU16BE(stream, &u16b) && VYR_ReadS16BE(stream, &s16b) &&
              VYR_ReadU32LE(stream, &u32l) && VYR_ReadS32LE(stream, &s32l) && VYR_ReadU32BE(stream, &u32b) &&
              VYR_ReadS32BE(stream, &s32b) && VYR_ReadU64LE(stream, &u64l) && VYR_ReadS64LE(stream, &s64l) &&
              VYR_ReadU64BE(stream, &u64b) && VYR_ReadS64BE(stream, &s64b));
  EXPECT_TRUE(u8 == 0x12 && u16l == 0x1234 && u16b == 0x1234 && u32l == 0x12345678 && u32b == 0x12345678);
  EXPECT_TRUE(u64l == 0x123456789ABCDEF0 && u64b == 1);
  EXPECT_TRUE(s8 == -2 && s16l == -2 && s16b == -2 && s32l == -2 && s32b == -2 && s64l == -2 && s64b == -2);
  VYR_CloseIO(stream);
}

TEST(Numbers, ShortReadsLeaveZeros) {
  const uint8_t bytes[] = {9, 1, 2, 3};
  VYR_IOStream *stream = VYR_IOFromConstMem(bytes, sizeof bytes);
  // With no place for the result the byte 9 is still consumed, so 1, 2, 3 remain for a number of
  // four bytes.
  EXPECT_TRUE(VYR_ReadU8(stream, nullptr));
  uint32_t value = 77;
  EXPECT_FALSE(VYR_ReadU32LE(stream, &value));
  // The bytes that came fill the low end and the missing one counts as zero; nothing of the 77 is
  // left.
  EXPECT_EQ(value, 0x00030201u);
  EXPECT_EQ(VYR_GetIOStatus(stream), VYR_IO_STATUS_EOF);
  VYR_CloseIO(stream);
}
