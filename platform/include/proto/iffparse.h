// iffparse.library: finds chunks in files of forms and chunks. Here it reads clips. One task a handle.
#pragma once
#include <cstdint>

inline namespace morphos {

struct ClipboardHandle;
struct IFFHandle {
  intptr_t stream = 0;  // what OpenClipboard gave
};
struct ContextNode {
  int32_t id, type, size;  // of the chunk, and of the form around it
};

constexpr int32_t MakeID(const char (&name)[5]) {
  return int32_t(uint32_t(uint8_t(name[0])) << 24 | uint32_t(uint8_t(name[1])) << 16 | uint32_t(uint8_t(name[2])) << 8 |
                 uint8_t(name[3]));
}
enum : int32_t { IFFF_READ = 0, IFFPARSE_SCAN = 0, IFFERR_EOF = -1, IFFERR_MANGLED = -8, IFFERR_NOTIFF = -10 };

#pragma GCC visibility push(default)

IFFHandle *AllocIFF();  // null without memory
void FreeIFF(IFFHandle *iff);
ClipboardHandle *OpenClipboard(int32_t unit);  // null when there is no such unit
void CloseClipboard(ClipboardHandle *clipboard);
void InitIFFasClip(IFFHandle *iff);

// Each gives 0, or an error.
int32_t OpenIFF(IFFHandle *iff, int32_t mode);
void CloseIFF(IFFHandle *iff);
int32_t StopChunk(IFFHandle *iff, int32_t type, int32_t id);
int32_t ParseIFF(IFFHandle *iff, int32_t control);  // 0: stands at the start of such a chunk; IFFERR_EOF at the end
const ContextNode *CurrentChunk(IFFHandle *iff);
int32_t ReadChunkBytes(IFFHandle *iff, void *buffer, int32_t size);  // how many there were

#pragma GCC visibility pop
}  // namespace morphos
