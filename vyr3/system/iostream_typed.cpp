// Numbers in streams, in a named byte order. One thread at a time for each stream.
#include <vyr3/iostream.h>

#include "base/bytes.h"
#include "system/iostream_p.h"

// Reads the bytes of one number as they are stored, then turns them into the machine's own order
// with FromOrder, which is fixed at compile time. The bytes 12 34 become 0x1234 with FromBE and
// 0x3412 with FromLE on any machine.
template <auto FromOrder, class T>
static bool ReadNumber(VYR_IOStream *source, T *value) {
  // Starts from 0, so that a read which gets nothing gives 0 and not a random value.
  T stored = 0;
  // Tries the bytes at hand first, without a call. VYR_ReadIO does the rest, and anything less
  // than the full number counts as failure.
  bool whole =
      ReadAtOnce(source, &stored, sizeof stored) || VYR_ReadIO(source, &stored, sizeof stored) == sizeof stored;
  // Set after a failure too, so only the result tells whether the number is real. With null the
  // number is skipped.
  if (value) *value = FromOrder(stored);
  return whole;
}

// FromLE and FromBE undo themselves, so that they serve both ways.
template <class T>
static bool WriteNumber(VYR_IOStream *destination, T stored) {
  // Expects a number already in the order of the stream. After false, some of its bytes may have
  // been written.
  return VYR_WriteIO(destination, &stored, sizeof stored) == sizeof stored;
}

// A single byte has no order; FromBE is there only because the template wants a function.
bool VYR_ReadU8(VYR_IOStream *source, uint8_t *value) { return ReadNumber<FromBE<uint8_t>>(source, value); }
bool VYR_ReadS8(VYR_IOStream *source, int8_t *value) { return ReadNumber<FromBE<int8_t>>(source, value); }
// Signed and unsigned numbers differ only in type: the bytes FE FF give 65534 here and -2 in
// VYR_ReadS16LE.
bool VYR_ReadU16LE(VYR_IOStream *source, uint16_t *value) { return ReadNumber<FromLE<uint16_t>>(source, value); }
bool VYR_ReadS16LE(VYR_IOStream *source, int16_t *value) { return ReadNumber<FromLE<int16_t>>(source, value); }
bool VYR_ReadU16BE(VYR_IOStream *source, uint16_t *value) { return ReadNumber<FromBE<uint16_t>>(source, value); }
bool VYR_ReadS16BE(VYR_IOStream *source, int16_t *value) { return ReadNumber<FromBE<int16_t>>(source, value); }
bool VYR_ReadU32LE(VYR_IOStream *source, uint32_t *value) { return ReadNumber<FromLE<uint32_t>>(source, value); }
bool VYR_ReadS32LE(VYR_IOStream *source, int32_t *value) { return ReadNumber<FromLE<int32_t>>(source, value); }
// The bytes 00 00 01 00 give 256 here, and 65536 in VYR_ReadU32LE.
bool VYR_ReadU32BE(VYR_IOStream *source, uint32_t *value) { return ReadNumber<FromBE<uint32_t>>(source, value); }
bool VYR_ReadS32BE(VYR_IOStream *source, int32_t *value) { return ReadNumber<FromBE<int32_t>>(source, value); }
bool VYR_ReadU64LE(VYR_IOStream *source, uint64_t *value) { return ReadNumber<FromLE<uint64_t>>(source, value); }
bool VYR_ReadS64LE(VYR_IOStream *source, int64_t *value) { return ReadNumber<FromLE<int64_t>>(source, value); }
bool VYR_ReadU64BE(VYR_IOStream *source, uint64_t *value) { return ReadNumber<FromBE<uint64_t>>(source, value); }
bool VYR_ReadS64BE(VYR_IOStream *source, int64_t *value) { return ReadNumber<FromBE<int64_t>>(source, value); }

// One byte goes out as it is, without any conversion.
bool VYR_WriteU8(VYR_IOStream *destination, uint8_t value) { return WriteNumber(destination, value); }
bool VYR_WriteS8(VYR_IOStream *destination, int8_t value) { return WriteNumber(destination, value); }
// Converted before the call: 0x1234 goes out as 34 12, and as 12 34 from VYR_WriteU16BE.
bool VYR_WriteU16LE(VYR_IOStream *destination, uint16_t value) { return WriteNumber(destination, FromLE(value)); }
bool VYR_WriteS16LE(VYR_IOStream *destination, int16_t value) { return WriteNumber(destination, FromLE(value)); }
bool VYR_WriteU16BE(VYR_IOStream *destination, uint16_t value) { return WriteNumber(destination, FromBE(value)); }
bool VYR_WriteS16BE(VYR_IOStream *destination, int16_t value) { return WriteNumber(destination, FromBE(value)); }
bool VYR_WriteU32LE(VYR_IOStream *destination, uint32_t value) { return WriteNumber(destination, FromLE(value)); }
bool VYR_WriteS32LE(VYR_IOStream *destination, int32_t value) { return WriteNumber(destination, FromLE(value)); }
bool VYR_WriteU32BE(VYR_IOStream *destination, uint32_t value) { return WriteNumber(destination, FromBE(value)); }
bool VYR_WriteS32BE(VYR_IOStream *destination, int32_t value) { return WriteNumber(destination, FromBE(value)); }
bool VYR_WriteU64LE(VYR_IOStream *destination, uint64_t value) { return WriteNumber(destination, FromLE(value)); }
bool VYR_WriteS64LE(VYR_IOStream *destination, int64_t value) { return WriteNumber(destination, FromLE(value)); }
// The highest byte goes first: 1 is written as seven zero bytes and then 01.
bool VYR_WriteU64BE(VYR_IOStream *destination, uint64_t value) { return WriteNumber(destination, FromBE(value)); }
bool VYR_WriteS64BE(VYR_IOStream *destination, int64_t value) { return WriteNumber(destination, FromBE(value)); }
