// Streams over files beside the C library's: byte by byte, and whole files at once.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vyr3/vyr3.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "bench.h"

// Times reading from a temporary file through the library's streams and through the C library. One
// stream and one FILE stay open for the small reads, so each measured call first seeks back to the
// start. Afterwards the file is written anew with 4 KiB, 1 MiB and 16 MiB and loaded whole, where
// ReadWhole stands beside VYR_LoadFile.
static void *ReadWhole(const char *name) {
  int file = open(name, O_RDONLY);
  struct stat status;
  fstat(file, &status);
  // One byte more than the file, for the zero behind the data. The caller frees the block.
  char *data = static_cast<char *>(malloc(size_t(status.st_size) + 1));
  // A read may bring less than asked for, so the loop goes on behind what is there until it gets 0
  // or an error.
  ssize_t total = 0, got;
  while ((got = read(file, data + total, size_t(status.st_size - total))) > 0) total += got;
  data[total] = 0;
  close(file);
  return data;
}

int main() {
  char name[] = "/tmp/vyr3-bench-XXXXXX";
  // mkstemp puts the real name in place of the X's and creates the file. Only the name is needed,
  // so the descriptor is closed.
  close(mkstemp(name));
  std::string data(1 << 20, 'x');
  VYR_SaveFile(name, data.data(), data.size());

  VYR_IOStream *stream = morphos_file_open(name, "rb");
  FILE *file = fopen(name, "rb");
  Compare(
      "VYR_ReadU8 over 1 MiB",
      [&] {
        VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
        uint32_t sum = 0;
        for (uint8_t byte; VYR_ReadU8(stream, &byte);) sum += byte;
        Use(sum);
      },
      "getc",
      [&] {
        fseek(file, 0, SEEK_SET);
        uint32_t sum = 0;
        // An int, so that EOF stays apart from the byte 255.
        for (int byte; (byte = getc(file)) != EOF;) sum += uint32_t(byte);
        Use(sum);
      });
  Compare(
      "VYR_ReadU32LE over 1 MiB",
      [&] {
        VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
        uint32_t sum = 0;
        for (uint32_t word; VYR_ReadU32LE(stream, &word);) sum += word;
        Use(sum);
      },
      "fread",
      [&] {
        fseek(file, 0, SEEK_SET);
        uint32_t sum = 0;
        for (uint32_t word; fread(&word, 4, 1, file) == 1;) sum += word;
        Use(sum);
      });
  VYR_CloseIO(stream);
  fclose(file);

  for (size_t size : {1u << 12, 1u << 20, 1u << 24}) {
    data.assign(size, 'x');
    VYR_SaveFile(name, data.data(), size);
    std::string title = "VYR_LoadFile of " + std::to_string(size >> 10) + " KiB";
    Compare(
        title.c_str(), [&] { VYR_FreeMemory(VYR_LoadFile(name, nullptr)); }, "read", [&] { free(ReadWhole(name)); });
  }
  remove(name);
}
