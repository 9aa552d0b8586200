/* Streams of bytes: over files, over memory, or over anything of the application's own. One thread at a time. */
#ifndef VYR_IOSTREAM_H
#define VYR_IOSTREAM_H
#include <stdarg.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <vyr3/interface.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_IOStream VYR_IOStream;

/* How the last read, write or flush went. It tells why a count is short. */
typedef enum VYR_IOStatus {
  VYR_IO_STATUS_READY,
  VYR_IO_STATUS_ERROR,
  VYR_IO_STATUS_EOF,
  VYR_IO_STATUS_NOT_READY, /* nothing now, try again later */
  VYR_IO_STATUS_READONLY,
  VYR_IO_STATUS_WRITEONLY
} VYR_IOStatus;

/* What an offset of VYR_SeekIO counts from. */
typedef enum VYR_IOWhence { VYR_IO_SEEK_START, VYR_IO_SEEK_CURRENT, VYR_IO_SEEK_END } VYR_IOWhence;

/* The total size in bytes, -1 when it is unknown. */
typedef int64_t (*VYR_IOSizeFunction)(void *userdata);
/* The new position from the start, or -1. */
typedef int64_t (*VYR_IOSeekFunction)(void *userdata, int64_t offset, int whence);
/* The bytes moved. When that is less than size, *status says why; it is VYR_IO_STATUS_READY before the call. */
typedef size_t (*VYR_IOReadFunction)(void *userdata, void *buffer, size_t size, VYR_IOStatus *status);
typedef size_t (*VYR_IOWriteFunction)(void *userdata, const void *buffer, size_t size, VYR_IOStatus *status);
typedef bool (*VYR_IOFlushFunction)(void *userdata, VYR_IOStatus *status);
/* Releases userdata, also when it returns false. */
typedef bool (*VYR_IOCloseFunction)(void *userdata);

/* A source or target of your own. Start with VYR_INIT_INTERFACE; what you can't do stays NULL. */
typedef struct VYR_IOStreamInterface {
  uint32_t version;
  VYR_IOSizeFunction size;
  VYR_IOSeekFunction seek;
  VYR_IOReadFunction read;
  VYR_IOWriteFunction write;
  VYR_IOFlushFunction flush;
  VYR_IOCloseFunction close;
} VYR_IOStreamInterface;

/* The dos.library handle of a file. */
#define VYR_PROP_IOSTREAM_MORPHOS_POINTER "VYR.iostream.morphos.pointer"
/* The block of a memory stream, and its size. */
#define VYR_PROP_IOSTREAM_MEMORY_BASE_POINTER "VYR.iostream.memory.base"
#define VYR_PROP_IOSTREAM_MEMORY_SIZE_NUMBER "VYR.iostream.memory.size"
/* Set it to a VYR_FreeFunction: the stream then frees its block when it closes. */
#define VYR_PROP_IOSTREAM_MEMORY_FREE_POINTER "VYR.iostream.memory.free"
/* The buffer of a dynamic stream. To keep it, read this, clear the property, close the stream, and free the buffer
   with VYR_FreeMemory later. */
#define VYR_PROP_IOSTREAM_DYNAMIC_MEMORY_POINTER "VYR.iostream.dynamic.memory"
/* Set it to the step in which the buffer grows at first. */
#define VYR_PROP_IOSTREAM_DYNAMIC_CHUNKSIZE_NUMBER "VYR.iostream.dynamic.chunksize"

/* Each of these gives a new stream, or NULL with an error. Close it with VYR_CloseIO. */

/* A file. The mode is that of fopen: "rb" reads, "wb" writes a new file, "ab" appends, "r+b" and "w+b" do both; with
   an x ("wxb") the file must not exist yet. The numbers in its errors are the system's: 103 no memory, 105 too many
   open files, 202 in use, 203 exists already, 205 no such file or folder, 210 a bad name, 212 a folder, 214 and 223
   write-protected, 218 no such volume, 221 the disk is full, 222 delete-protected, 224 read-protected. */
VYR_IOStream *morphos_file_open(const char *file, const char *mode);
/* A block of the caller, who frees it after the stream. */
VYR_IOStream *VYR_IOFromMem(void *memory, size_t size);
VYR_IOStream *VYR_IOFromConstMem(const void *memory, size_t size);
/* A buffer that grows as it is written, and is freed with the stream. */
VYR_IOStream *VYR_IOFromDynamicMem(void);
/* Your own functions; the record is copied. On failure userdata still belongs to you. */
VYR_IOStream *VYR_OpenIO(const VYR_IOStreamInterface *iface, void *userdata);

/* Closes and frees the stream, on failure too. False with an error when that fails; a write that failed before has said
   so itself. */
bool VYR_CloseIO(VYR_IOStream *context);

/* The stream's own properties, or 0 with an error. */
VYR_PropertiesID VYR_GetIOProperties(VYR_IOStream *context);
VYR_IOStatus VYR_GetIOStatus(VYR_IOStream *context);

/* The total size in bytes; below 0 when it is unknown. */
int64_t VYR_GetIOSize(VYR_IOStream *context);

/* Moves to an offset from a VYR_IOWhence. The new position, or -1 with an error. */
int64_t VYR_SeekIO(VYR_IOStream *context, int64_t offset, int whence);
int64_t VYR_TellIO(VYR_IOStream *context);

/* The bytes moved; when they are fewer than size, VYR_GetIOStatus says why. */
size_t VYR_ReadIO(VYR_IOStream *context, void *buffer, size_t size);
size_t VYR_WriteIO(VYR_IOStream *context, const void *buffer, size_t size);
size_t VYR_IOvprintf(VYR_IOStream *context, const char *format, va_list arguments)
    __attribute__((format(printf, 2, 0)));

/* Hands everything written to the system; false with an error. */
bool VYR_FlushIO(VYR_IOStream *context);

/* All that is left in the stream, with a NUL behind it that *size (may be NULL) doesn't count. Free it with
   VYR_FreeMemory. NULL with an error when a part could not be read. With closeio the stream is closed on every path. */
void *VYR_LoadFileFromStream(VYR_IOStream *source, size_t *size, bool closeio);
void *VYR_LoadFile(const char *file, size_t *size);

/* Writes the whole block; false with an error, also when the close fails. VYR_SaveFile replaces an older file only once
   the new one is whole. */
bool VYR_SaveFileToStream(VYR_IOStream *source, const void *data, size_t size, bool closeio);
bool VYR_SaveFile(const char *file, const void *data, size_t size);

/* One number in a named byte order. False when the stream ends or fails before its last byte. The result may be NULL;
   after a short read the missing bytes are 0. */
bool VYR_ReadU8(VYR_IOStream *source, uint8_t *value);
bool VYR_ReadS8(VYR_IOStream *source, int8_t *value);
bool VYR_ReadU16LE(VYR_IOStream *source, uint16_t *value);
bool VYR_ReadS16LE(VYR_IOStream *source, int16_t *value);
bool VYR_ReadU16BE(VYR_IOStream *source, uint16_t *value);
bool VYR_ReadS16BE(VYR_IOStream *source, int16_t *value);
bool VYR_ReadU32LE(VYR_IOStream *source, uint32_t *value);
bool VYR_ReadS32LE(VYR_IOStream *source, int32_t *value);
bool VYR_ReadU32BE(VYR_IOStream *source, uint32_t *value);
bool VYR_ReadS32BE(VYR_IOStream *source, int32_t *value);
bool VYR_ReadU64LE(VYR_IOStream *source, uint64_t *value);
bool VYR_ReadS64LE(VYR_IOStream *source, int64_t *value);
bool VYR_ReadU64BE(VYR_IOStream *source, uint64_t *value);
bool VYR_ReadS64BE(VYR_IOStream *source, int64_t *value);

/* False with an error when not all of its bytes were written. */
bool VYR_WriteU8(VYR_IOStream *destination, uint8_t value);
bool VYR_WriteS8(VYR_IOStream *destination, int8_t value);
bool VYR_WriteU16LE(VYR_IOStream *destination, uint16_t value);
bool VYR_WriteS16LE(VYR_IOStream *destination, int16_t value);
bool VYR_WriteU16BE(VYR_IOStream *destination, uint16_t value);
bool VYR_WriteS16BE(VYR_IOStream *destination, int16_t value);
bool VYR_WriteU32LE(VYR_IOStream *destination, uint32_t value);
bool VYR_WriteS32LE(VYR_IOStream *destination, int32_t value);
bool VYR_WriteU32BE(VYR_IOStream *destination, uint32_t value);
bool VYR_WriteS32BE(VYR_IOStream *destination, int32_t value);
bool VYR_WriteU64LE(VYR_IOStream *destination, uint64_t value);
bool VYR_WriteS64LE(VYR_IOStream *destination, int64_t value);
bool VYR_WriteU64BE(VYR_IOStream *destination, uint64_t value);
bool VYR_WriteS64BE(VYR_IOStream *destination, int64_t value);

#ifdef __cplusplus
}
#endif
#endif
