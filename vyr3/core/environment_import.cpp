// Variables for all programs from ENV:VYR3, and for one from ENV:VYR3/<program>. Any thread. What can't be read is
// left out.
#include <vyr3/format.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <proto/dos.h>

#include "base/owner.h"
#include "environment_p.h"

static void FreeInfo(FileInfoBlock *info) { FreeDosObject(DOS_FIB, info); }

static void ImportVariable(VYR_Environment *environment, const char *directory, const FileInfoBlock &file) {
  constexpr int64_t largest = 4096;
  if (file.entry_type > 0 || file.size < 1 || file.size > largest) return;
  char path[256];
  int length = VYR_FormatString(path, sizeof path, "%s/%s", directory, file.name);
  if (length < 0 || size_t(length) >= sizeof path) return;  // a cut name would be another variable's
  int32_t size = int32_t(file.size) + 1;
  OwnedMemory<char> value(static_cast<char *>(VYR_AllocateMemory(size_t(size))));
  if (!value || GetVar(path, value.Get(), size, GVF_GLOBAL_ONLY) <= 0) return;
  VYR_SetEnvironmentVariable(environment, file.name, value.Get(), true);
}

static void VYR_ImportEnvDirectory(VYR_Environment *environment, const char *directory) {
  char path[256];
  VYR_FormatString(path, sizeof path, "ENV:%s", directory);
  Owner<FileLock, UnLock> lock(Lock(path, ACCESS_READ));
  if (!lock) return;
  Owner<FileInfoBlock, FreeInfo> info(static_cast<FileInfoBlock *>(AllocDosObject(DOS_FIB)));
  if (!info || !Examine(lock.Get(), info.Get()) || info->entry_type <= 0) return;
  while (ExNext(lock.Get(), info.Get())) ImportVariable(environment, directory, *info);
}

void VYR_ImportEnvironment(VYR_Environment *environment) {
  VYR_ImportEnvDirectory(environment, "VYR3");
  const Task *task = FindTask(nullptr);
  char name[108] = "";
  bool from_shell = task->type == NT_PROCESS && task->command_line;
  if (!from_shell || !GetProgramName(name, sizeof name) || !*name) {
    if (!task->name) return;
    VYR_CopyStringBounded(name, FilePart(task->name), sizeof name);
  }
  const char *program = FilePart(name);
  if (!*program) return;
  char directory[160];
  VYR_FormatString(directory, sizeof directory, "VYR3/%s", program);
  VYR_ImportEnvDirectory(environment, directory);
}
