// dos.library: files, locks, directories, variables, notification. Any task; each has its own current directory.
//
// Paths are either the host's ("/home/me/a.txt", "data/a.txt") or begin with an assign ("RAM:a.txt", "PROGDIR:data").
// After an assign, names match whatever their case if no exact one is there, and an empty part ("RAM:a//b",
// "PROGDIR:/b") means the parent. "file:x" that is no assign is the host's file of that name if there is one.
//
// A function that fails returns 0 (false, null), or -1 where 0 is a result. IoErr() then says why.
#pragma once
#include <cstddef>
#include <cstdint>
#include <proto/exec.h>

inline namespace morphos {

struct FileHandle;  // an open file
struct FileLock;    // a file or directory that somebody holds; a null one is the host's working directory

enum : int32_t {          // Open
  MODE_READWRITE = 1004,  // made if missing
  MODE_OLDFILE = 1005,    // must be there
  MODE_NEWFILE = 1006,    // emptied or made; nobody else may have it open meanwhile
};
enum : int32_t { ACCESS_READ = -2, ACCESS_WRITE = -1 };                        // Lock: shared, exclusive
enum : int32_t { OFFSET_BEGINNING = -1, OFFSET_CURRENT = 0, OFFSET_END = 1 };  // Seek
enum : uint32_t { DOS_FIB = 2 };                                               // AllocDosObject

enum : int32_t {  // IoErr
  ERROR_NO_FREE_STORE = 103,
  ERROR_TASK_TABLE_FULL = 105,  // too many open files
  ERROR_BAD_NUMBER = 115,
  ERROR_REQUIRED_ARG_MISSING = 116,
  ERROR_KEY_NEEDS_ARG = 117,
  ERROR_TOO_MANY_ARGS = 118,
  ERROR_OBJECT_IN_USE = 202,
  ERROR_OBJECT_EXISTS = 203,
  ERROR_DIR_NOT_FOUND = 204,
  ERROR_OBJECT_NOT_FOUND = 205,
  ERROR_OBJECT_TOO_LARGE = 207,
  ERROR_ACTION_NOT_KNOWN = 209,
  ERROR_INVALID_COMPONENT_NAME = 210,
  ERROR_INVALID_LOCK = 211,
  ERROR_OBJECT_WRONG_TYPE = 212,
  ERROR_DISK_WRITE_PROTECTED = 214,
  ERROR_RENAME_ACROSS_DEVICES = 215,
  ERROR_DIRECTORY_NOT_EMPTY = 216,
  ERROR_TOO_MANY_LEVELS = 217,
  ERROR_DEVICE_NOT_MOUNTED = 218,
  ERROR_SEEK_ERROR = 219,
  ERROR_DISK_FULL = 221,
  ERROR_DELETE_PROTECTED = 222,
  ERROR_WRITE_PROTECTED = 223,
  ERROR_READ_PROTECTED = 224,
  ERROR_NO_MORE_ENTRIES = 232,
};

enum : uint32_t {  // GetVar, SetVar, DeleteVar. Without one: the task's own variable, else the global one in ENV:
  GVF_GLOBAL_ONLY = 0x100,
  GVF_LOCAL_ONLY = 0x200,
  GVF_BINARY_VAR = 0x400,  // the whole file, not its first line
  GVF_DONT_NULL_TERM = 0x800,
  GVF_SAVE_VAR = 0x1000,  // with GVF_GLOBAL_ONLY: in ENVARC: too, where it outlives the program
};

// Only from AllocDosObject: it also remembers where ExNext is.
struct FileInfoBlock {
  int32_t entry_type;  // above 0: a directory
  int64_t size;        // bytes
  uint32_t mode;       // who may do what
  char name[256];
};
// Tells a task when a file is written, made, renamed or deleted. It stays at its place until EndNotify.
struct NotifyRequest {
  const char *name;  // a file or directory, which needn't exist yet
  uint32_t flags;    // NRF_...
  Task *task;        // for NRF_SEND_SIGNAL
  uint8_t signal_number;
  void *watch;  // the system's own
};
enum : uint32_t { NRF_SEND_SIGNAL = 2, NRF_NOTIFY_INITIAL = 16 };

// ReadArgs reads from here. All other fields are the system's own.
struct ReadArguments {
  const char *source;  // text, ends with a newline or at its length
  int32_t length;
  int32_t position;
  void *memory;
};

#pragma GCC visibility push(default)

int32_t IoErr();  // why this task's last call failed

// Files. Read: fewer bytes than asked at the end of the file. Write: fewer bytes only with an error.
FileHandle *Open(const char *name, int32_t mode);
bool Close(FileHandle *file);  // false: what was written may be lost. The handle is gone in any case.
int32_t Read(FileHandle *file, void *buffer, int32_t size);
int32_t Write(FileHandle *file, const void *buffer, int32_t size);
bool Flush(FileHandle *file);
bool FlushDisk(FileHandle *file);  // waits until all that was written has reached the disk
// The OLD position, or -1: also for a place beyond the end of the file, where nothing can stand.
int64_t Seek64(FileHandle *file, int64_t offset, int32_t from);
bool ExamineFH64(FileHandle *file, FileInfoBlock *info, const void *tags = nullptr);

// Locks and directories.
FileLock *Lock(const char *name, int32_t mode);
void UnLock(FileLock *lock);
FileLock *DupLock(FileLock *lock);           // null for null
int32_t SameLock(FileLock *a, FileLock *b);  // 0 the same object, 1 the same volume, -1 neither
FileLock *ParentDir(FileLock *lock);
bool NameFromLock(FileLock *lock, char *buffer, int32_t size);  // a path that leads here from anywhere
bool Examine(FileLock *lock, FileInfoBlock *info);
bool ExNext(FileLock *directory, FileInfoBlock *info);  // after Examine; at the end false, ERROR_NO_MORE_ENTRIES
void *AllocDosObject(uint32_t type, const void *tags = nullptr);
void FreeDosObject(uint32_t type, void *object);

// The calling task's directories. The lock given stays the caller's to release, once it is no longer set.
FileLock *CurrentDir(FileLock *lock);     // the previous one
FileLock *SetProgramDir(FileLock *lock);  // the previous one; PROGDIR: for this task, null is the program's own folder
FileLock *GetProgramDir();                // not to be released
bool GetProgramName(char *buffer, int32_t size);
bool GetCurrentDirName(char *buffer, int32_t size);

FileLock *CreateDir(const char *name);
bool DeleteFile(const char *name);  // or an empty directory

// Variables. GetVar: the length put into the buffer, or -1; IoErr() is then the variable's full length.
int32_t GetVar(const char *name, char *buffer, int32_t size, uint32_t flags);
bool SetVar(const char *name, const char *value, int32_t size, uint32_t flags);  // size -1: up to the NUL
bool DeleteVar(const char *name, uint32_t flags);

// Parts of a path. AddPart appends a name in place, false if it has no room.
char *FilePart(const char *path);
bool AddPart(char *path, const char *name, uint32_t size);

bool StartNotify(NotifyRequest *request);
void EndNotify(NotifyRequest *request);

void Delay(int32_t ticks);  // 50 a second

// Fills one word for each item of the template ("Name/A,Size/K/N,Quiet/S"): text, pointer to a number, or truth.
// The words keep what they held where nothing was given. Null if the text doesn't fit. Release with FreeArgs.
ReadArguments *ReadArgs(const char *pattern, intptr_t *words, ReadArguments *from);
void FreeArgs(ReadArguments *arguments);

#pragma GCC visibility pop
}  // namespace morphos
