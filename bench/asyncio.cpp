// Many small asynchronous reads at random places, 64 under way at any time.
// peer: libuv
#include <fcntl.h>
#include <unistd.h>
#include <uv.h>
#include <vyr3/vyr3.h>

#include <cstdlib>
#include <string>

#include "bench.h"

// Times 4096 scattered reads of 4 KiB, 64 under way at once, through VYR_AsyncIO and through
// libuv, first on one handle and then on eight of the same file. Both sides start the same places
// in the same order and share the static buffers, so neither returns while a read is under way.
// Each finished read hands its buffer to the next one until all are started.
constexpr size_t kFileSize = 64 << 20, kRead = 4096;
constexpr int kUnderWay = 64, kReads = 4096;

// The multiplier is odd and there are 16384 blocks, so the 4096 numbers give 4096 different
// blocks. Number 1 gives block 14769, at byte 60493824.
static uint64_t Place(int number) { return uint64_t(number) * 2654435761u % (kFileSize / kRead) * kRead; }

static char buffers[kUnderWay][kRead];

static void ReadWithVyr3(VYR_AsyncIO *const *files, int count, VYR_AsyncIOQueue *queue) {
  int started = 0;
  auto start = [&](void *buffer) {
    VYR_ReadAsyncIO(files[started % count], buffer, Place(started), kRead, queue, nullptr);
    ++started;
  };
  for (auto &buffer : buffers) start(buffer);
  VYR_AsyncIOOutcome outcome;
  for (int collected = 0; collected < kReads; ++collected) {
    if (!VYR_WaitAsyncIOResult(queue, &outcome, -1) || outcome.bytes_transferred != kRead) abort();
    // Reads may finish in any order, so the outcome says which buffer is free again.
    if (started < kReads) start(outcome.buffer);
  }
}

struct PeerRead {
  uv_fs_t request;
  uv_buf_t buffer;
};
// The libuv callback captures nothing, so what it needs is static and set anew for each run.
static int peer_started, peer_count;
static const uv_file *peer_files;

static void StartPeer(uv_loop_t *loop, PeerRead *read) {
  uv_fs_read(loop, &read->request, peer_files[peer_started % peer_count], &read->buffer, 1, Place(peer_started),
             [](uv_fs_t *request) {
               if (request->result != kRead) abort();
               uv_fs_req_cleanup(request);
               // The cast needs request to stay the first member of PeerRead.
               if (peer_started < kReads) StartPeer(request->loop, reinterpret_cast<PeerRead *>(request));
             });
  ++peer_started;
}

static void ReadWithLibuv(const uv_file *files, int count) {
  static PeerRead reads[kUnderWay];
  uv_loop_t *loop = uv_default_loop();
  peer_started = 0;
  peer_files = files;
  peer_count = count;
  for (int i = 0; i < kUnderWay; ++i) {
    reads[i].buffer = uv_buf_init(buffers[i], kRead);
    StartPeer(loop, &reads[i]);
  }
  // Returns when no request is left, that is, after the last callback.
  uv_run(loop, UV_RUN_DEFAULT);
}

int main() {
  std::string path = "/tmp/vyr3_bench_asyncio_" + std::to_string(getpid()), content(kFileSize, 'x');
  if (!VYR_SaveFile(path.c_str(), content.data(), content.size())) return 1;
  constexpr int kFiles = 8;
  VYR_AsyncIO *files[kFiles];
  uv_file peer_files[kFiles];
  for (auto &file : files) file = VYR_AsyncIOFromFile(path.c_str(), "r");
  for (auto &file : peer_files) file = open(path.c_str(), O_RDONLY);
  VYR_AsyncIOQueue *queue = VYR_CreateAsyncIOQueue();

  for (int count : {1, kFiles}) {
    std::string name = "4096 reads of 4 KiB, " + std::to_string(count) + (count > 1 ? " files" : " file");
    Compare(
        name.c_str(), [&] { ReadWithVyr3(files, count, queue); }, "libuv", [&] { ReadWithLibuv(peer_files, count); });
  }

  for (VYR_AsyncIO *file : files) VYR_CloseAsyncIO(file, false, queue, nullptr);
  VYR_DestroyAsyncIOQueue(queue);
  for (uv_file file : peer_files) close(file);
  unlink(path.c_str());
}
