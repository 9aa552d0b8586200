// How this folder asks the kernel. A test puts a kernel of its own in its place, before it uses anything else.
#pragma once
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

inline namespace morphos {

struct KernelCalls {
  const char *root = "";  // the folder where /dev/input and /sys/class are
  int (*open)(const char *path, int flags) = [](const char *path, int flags) { return ::open(path, flags); };
  int (*close)(int file) = ::close;
  ssize_t (*read)(int file, void *buffer, size_t size) = ::read;
  ssize_t (*write)(int file, const void *buffer, size_t size) = ::write;
  int (*ioctl)(int file, unsigned long request, void *argument) = [](int file, unsigned long request, void *argument) {
    return ::ioctl(file, request, argument);
  };
};
extern KernelCalls kernel;

#pragma GCC visibility push(default)
void UseKernel(const KernelCalls &calls);
#pragma GCC visibility pop

}  // namespace morphos
