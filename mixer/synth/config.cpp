// The configuration file: banks of patches, folders, and what to take from a SoundFont.
#include "config.h"

#include <vyr3/character.h>
#include <vyr3/format.h>
#include <vyr3/number.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/owner.h"
#include "soundfont.h"
#include "synth.h"

PerOpener<Synth_Config> synth_config;

constexpr char kUsualConfig[] = "LIBS:timidity/timidity.cfg";
constexpr int kDeepestSource = 50;
constexpr int kMostFiles = 4096;  // files that name each other twice would otherwise be read for ever

static int Synth_AddToPathList(const char *dir, size_t length) {
  auto *entry = static_cast<Synth_PathEntry *>(VYR_AllocateZeroedMemory(1, sizeof(Synth_PathEntry) + length + 1));
  if (!entry) return -2;
  memcpy(entry->dir, dir, length);
  entry->next = synth_config->paths;
  synth_config->paths = entry;
  return 0;
}

static void Synth_FreePathList() {
  while (Synth_PathEntry *entry = synth_config->paths) {
    synth_config->paths = entry->next;
    VYR_FreeMemory(entry);
  }
}

VYR_IOStream *Synth_OpenFile(const char *name) {
  if (!name || !*name) return nullptr;
  VYR_IOStream *stream = morphos_file_open(name, "rb");
  if (strchr(name, ':')) return stream;
  for (auto *entry = synth_config->paths; entry && !stream; entry = entry->next) {
    char path[1024];
    const size_t length = strlen(entry->dir);
    if (!length || length > 1020) continue;
    const bool ends = strchr("/:", entry->dir[length - 1]);
    if (VYR_FormatString(path, sizeof path, "%s%s%s", entry->dir, ends ? "" : "/", name) >= int(sizeof path)) continue;
    stream = morphos_file_open(path, "rb");
  }
  return stream;
}

// ---- Lines ----

namespace {
constexpr int kMostWords = 10;

struct Line {
  char *words[kMostWords];
  int count;
};

// What the lines of one file say.
struct File {
  Synth_BankEntry *bank;  // of the lines that follow
  int depth;
};
}  // namespace

static bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\xA0'; }

// Takes a word in quotes, which may have blanks; null when they don't fit together.
static char *EndQuoted(char *word) {
  const char quote = *word, other = quote == '"' ? '\'' : '"';
  char *end = strchr(word + 1, quote), *wrong = strchr(word + 1, other);
  if (!end || (wrong && wrong < end) || (end[1] && !IsBlank(end[1]))) return nullptr;
  return end;
}

static char *EndPlain(char *word) {
  char *end = word;
  for (; *end && !IsBlank(*end); ++end) {
    if (*end == '"' || *end == '\'') return nullptr;
  }
  return end;
}

// The first word may have quotes in it, and decides whether the line is a comment.
static bool SplitLine(char *rest, Line *line) {
  line->count = 0;
  while (line->count < kMostWords) {
    while (IsBlank(*rest)) ++rest;
    if (!*rest || *rest == '#') {
      if (line->count || strncmp(rest, "#extension", 10) || (rest[10] && !IsBlank(rest[10]))) break;
      rest += 10;
      continue;
    }
    const bool quoted = line->count && (*rest == '"' || *rest == '\'');
    char *end = quoted ? EndQuoted(rest) : line->count ? EndPlain(rest) : rest + strcspn(rest, " \t\xA0");
    if (!end) return false;
    line->words[line->count++] = rest + quoted;
    if (!*end) break;
    *end = 0;
    rest = end + 1;
  }
  return true;
}

// ---- What they mean ----

// A number within limits; -1 for everything else.
static int Number(const char *word, int most) {
  const int number = VYR_IsDigit(uint8_t(*word)) ? VYR_StringToInt(word) : -1;
  return number <= most ? number : -1;
}

static int Pan(const char *value) {
  if (!strcmp(value, "center")) return 64;
  if (!strcmp(value, "left")) return 0;
  if (!strcmp(value, "right")) return 127;
  const int64_t pan = (int64_t(VYR_StringToInt(value)) + 100) * 100 / 157;
  const bool number = *value == '-' || *value == '+' || VYR_IsDigit(uint8_t(*value));
  return number && pan >= 0 && pan <= 127 ? int(pan) : -1;
}

static bool SetOption(Synth_BankEntry *entry, char *option) {
  char *value = strchr(option, '=');
  if (!value) return false;
  *value++ = 0;
  if (!strcmp(option, "amp")) return (entry->amp = Number(value, 800)) >= 0;
  if (!strcmp(option, "note")) return (entry->note = Number(value, 127)) >= 0;
  if (!strcmp(option, "pan")) return (entry->pan = Pan(value)) >= 0;
  const bool strip = !strcmp(option, "strip");
  if (!strip && strcmp(option, "keep")) return false;
  if (!strcmp(value, "env")) return entry->strip_envelope = strip, true;
  if (!strcmp(value, "loop")) return entry->strip_loop = strip, true;
  return strip && !strcmp(value, "tail") && (entry->strip_tail = 1);
}

static bool ConfigurePatch(File *file, const Line &line) {
  const int number = Number(line.words[0], 127);
  if (number < 0 || line.count < 2 || !file->bank) return false;
  Synth_BankEntry *entry = &file->bank[number];
  VYR_FreeMemory(entry->name);
  *entry = {VYR_DuplicateString(line.words[1]), -1, -1, -1, -1, -1, -1};
  bool good = entry->name;
  for (int i = 2; good && i < line.count; ++i) good = SetOption(entry, line.words[i]);
  return good;
}

static Synth_BankEntry *MakeBank(Synth_BankKind kind, int number) {
  Synth_BankEntry *&bank = synth_config->banks[kind][number];
  if (!bank) bank = static_cast<Synth_BankEntry *>(VYR_AllocateZeroedMemory(128, sizeof *bank));
  return bank;
}

static bool ChooseBank(File *file, const Line &line, Synth_BankKind kind) {
  const int number = line.count > 1 ? Number(line.words[1], 127) : -1;
  return number >= 0 && (file->bank = MakeBank(kind, number));
}

static bool ChooseDefault(const Line &line) {
  if (line.count != 2) return false;
  VYR_CopyStringBounded(synth_config->default_instrument, line.words[1], sizeof synth_config->default_instrument);
  return true;
}

static bool AddFolders(const Line &line) {
  for (int i = 1; i < line.count; ++i) {
    if (Synth_AddToPathList(line.words[i], strlen(line.words[i]))) return false;
  }
  return line.count > 1;
}

static int Synth_ReadConfigFile(const char *name, int depth);

static bool ReadSources(const File &file, const Line &line) {
  for (int i = 1; i < line.count; ++i) {
    if (Synth_ReadConfigFile(line.words[i], file.depth + 1)) return false;
  }
  return line.count > 1;
}

static bool ChooseSoundFont(const Line &line) {
  if (line.count < 2) return false;
  if (Synth_HasSoundFont()) return true;
  if (Synth_InitSoundFont(line.words[1])) return false;
  for (int i = 2; i < line.count; ++i) {
    const char *value = strchr(line.words[i], '=');
    const bool order = !strncmp(line.words[i], "order=", 6);
    const int number = order ? Number(value + 1, INT32_MAX) : 0;
    if (!value || number < 0) return Synth_InitSoundFont(nullptr), false;
    if (order) Synth_SetSoundFontOrder(number);
  }
  return true;
}

// "font exclude BANK [PRESET [KEY]]" and "font order ORDER BANK [PRESET [KEY]]".
static bool FilterSoundFont(const Line &line) {
  if (line.count < 2) return false;
  const bool order = !strcmp(line.words[1], "order");
  if (!order && strcmp(line.words[1], "exclude")) return true;
  int numbers[4] = {Synth_FontRule::kExclude, -1, -1, -1};  // order, bank, preset, key
  int to = order ? 0 : 1, from = 2;
  if (line.count < (order ? 4 : 3)) return false;
  while (to < 4 && from < line.count) numbers[to++] = VYR_StringToInt(line.words[from++]);
  return Synth_AddFontRule({numbers[0], numbers[1], numbers[2], numbers[3]});
}

static bool IsIgnored(const char *word) {
  static constexpr const char *kIgnored[] = {"comm",        "HTTPproxy", "FTPproxy", "mailaddr",  "opt",      "timeout",
                                             "copydrumset", "copybank",  "undef",    "altassign", "progbase", "map"};
  for (const char *ignored : kIgnored) {
    if (!strcmp(word, ignored)) return true;
  }
  return false;
}

static bool Obey(File *file, const Line &line) {
  const char *word = line.words[0];
  if (VYR_IsDigit(uint8_t(*word))) return ConfigurePatch(file, line);
  if (!strcmp(word, "dir")) return AddFolders(line);
  if (!strcmp(word, "source")) return ReadSources(*file, line);
  if (!strcmp(word, "default")) return ChooseDefault(line);
  if (!strcmp(word, "drumset")) return ChooseBank(file, line, kDrumSet);
  if (!strcmp(word, "bank")) return ChooseBank(file, line, kToneBank);
  if (!strcmp(word, "soundfont")) return ChooseSoundFont(line);
  if (!strcmp(word, "font")) return FilterSoundFont(line);
  return IsIgnored(word);
}

static int Synth_ReadConfigFile(const char *name, int depth) {
  if (depth == kDeepestSource || synth_config->files_read++ == kMostFiles) return -1;
  VYR_IOStream *stream = Synth_OpenFile(name);
  size_t size;
  OwnedMemory<char> text(stream ? static_cast<char *>(VYR_LoadFileFromStream(stream, &size, true)) : nullptr);
  if (!text) return -1;
  File file = {nullptr, depth};
  for (char *line = text.Get(), *end = line + size; line < end;) {
    char *next = line;
    while (next < end && *next != '\n' && *next != '\r') ++next;
    *next = 0;  // behind the text there is room for one
    Line words;
    if (!SplitLine(line, &words) || (words.count && !Obey(&file, words))) return -1;
    line = next + 1;
  }
  return 0;
}

// ---- Start and end ----

static int ReadConfig(const char *name) {
  if (!MakeBank(kToneBank, 0) || !MakeBank(kDrumSet, 0)) return -2;
  if (Synth_HasSoundFont()) return 0;
  if (!name || !*name) name = kUsualConfig;
  size_t folder = strlen(name);
  while (folder && !strchr("/:", name[folder - 1])) --folder;
  if (folder && Synth_AddToPathList(name, folder)) return -2;
  return Synth_ReadConfigFile(name, 0);
}

int Synth_Init(const char *name) {
  synth_config->files_read = 0;
  const int result = ReadConfig(name);
  if (result) Synth_Exit();
  return result;
}

void Synth_Exit() {
  for (auto &kind : synth_config->banks) {
    for (Synth_BankEntry *&bank : kind) {
      for (int i = 0; bank && i < 128; ++i) VYR_FreeMemory(bank[i].name);
      VYR_FreeMemory(bank);
      bank = nullptr;
    }
  }
  synth_config->default_instrument[0] = 0;
  Synth_CloseSoundFont();
  Synth_FreePathList();
}
