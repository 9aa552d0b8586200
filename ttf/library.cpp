// vyr3_ttf.library: what the system loads, and the start and end of the font engine.
#include "library.h"

#include <vyr3/mutex.h>

#include <atomic>

#include "base/characters.h"
#include "base/errors.h"
#include "base/semaphore.h"
#include "frame/library.h"
#include "link/satellite.h"

extern const Vector kVectors[];

namespace {
struct FontBase : LibraryBase {
  Library *dos;
  Library *freetype, *harfbuzz;  // for each opener
};

struct Language {
  Language *next;
  char name[];
};

struct FontState {
  VYR_InitState init = {};
  std::atomic<int> starts = 0;                 // of TTF_Init, without a TTF_Quit yet
  std::atomic<FT_Library> freetype = nullptr;  // answers for FreeType; null before TTF_Init
  std::atomic<uint32_t> generation = 0, walk = 0;
  Semaphore lock;
  TTF_Font *fonts = nullptr;      // guarded by the lock
  Language *languages = nullptr;  // likewise
};
PerOpener<FontState> state;

constexpr Wanted<FontBase> kSystem[] = {{"dos.library", 36, true, &FontBase::dos}};
constexpr Wanted<FontBase> kEngines[] = {{"freetype.library", 59, true, &FontBase::freetype},
                                         {"harfbuzz.library", 67, true, &FontBase::harfbuzz}};

bool Load(LibraryBase *shared) { return OpenLibraries(kSystem, static_cast<FontBase *>(shared)); }
void Unload(LibraryBase *shared) { CloseLibraries(kSystem, static_cast<FontBase *>(shared)); }
bool FirstOpen(LibraryBase *) { return true; }
void LastClose(LibraryBase *) {}

bool OpenOpener(LibraryBase *base) {
  if (!OpenMainLibrary(400)) return false;
  if (OpenLibraries(kEngines, static_cast<FontBase *>(base))) return true;
  CloseMainLibrary();
  return false;
}

void CloseOpener(LibraryBase *base) {
  while (TTF_WasInit() > 0) TTF_Quit();
  while (Language *language = state->languages) {
    state->languages = language->next;
    VYR_FreeMemory(language);
  }
  CloseLibraries(kEngines, static_cast<FontBase *>(base));
  CloseMainLibrary();
}
void Stop(LibraryBase *) { LeaveMainLibrary(); }
}  // namespace

const FrameHooks kFrameHooks = {Load, Unload, FirstOpen, LastClose, OpenOpener, CloseOpener, Stop};

static constinit const InitTable init = {sizeof(FontBase), kVectors, nullptr, FrameInit};
extern "C" __attribute__((visibility("default"))) constinit const Resident resident =
    MakeResident(&resident, "vyr3_ttf.library", "$VER: " LIBRARY_ID, 3, LIBRARY_REVISION, &init);

int TTF_Version() { return LIBRARY_NUMBER; }

void TTF_GetFreeTypeVersion(int *major, int *minor, int *patch) {
  int version[3] = {};
  ObtainSemaphore(&state->lock);  // keeps TTF_Quit away
  if (state->freetype) FT_Library_Version(state->freetype, &version[0], &version[1], &version[2]);
  ReleaseSemaphore(&state->lock);
  if (major) *major = version[0];
  if (minor) *minor = version[1];
  if (patch) *patch = version[2];
}

void TTF_GetHarfBuzzVersion(int *major, int *minor, int *patch) {
  unsigned version[3];
  hb_version(&version[0], &version[1], &version[2]);
  if (major) *major = int(version[0]);
  if (minor) *minor = int(version[1]);
  if (patch) *patch = int(version[2]);
}

bool TTF_Init() {
  ++state->starts;
  if (!VYR_ShouldInit(&state->init)) return true;
  FT_Library freetype = nullptr;
  FT_Error error = FT_Init_FreeType(&freetype);
  if (!error) state->freetype = freetype;
  if (error) --state->starts;
  VYR_SetInitialized(&state->init, !error);
  return !error || TTF_SetFreeTypeError("Couldn't init FreeType engine", error);
}

static TTF_Font *FirstFont() {
  ObtainSemaphore(&state->lock);
  TTF_Font *first = state->fonts;
  ReleaseSemaphore(&state->lock);
  return first;
}

void TTF_Quit() {
  if (!VYR_ShouldQuit(&state->init)) return;
  bool last = --state->starts == 0;
  if (last) {
    while (TTF_Font *font = FirstFont()) TTF_CloseFont(font);
    ObtainSemaphore(&state->lock);
    FT_Done_FreeType(state->freetype.exchange(nullptr));
    ReleaseSemaphore(&state->lock);
  }
  VYR_SetInitialized(&state->init, !last);
}

int TTF_WasInit() { return state->starts; }

bool RequireLibrary() { return state->freetype || VYR_SetError("Library not initialized"); }

void AddToList(TTF_Font *font) {
  ObtainSemaphore(&state->lock);
  font->next = state->fonts;
  if (font->next) font->next->previous = font;
  state->fonts = font;
  ReleaseSemaphore(&state->lock);
}

bool RemoveFromList(TTF_Font *font) {
  ObtainSemaphore(&state->lock);
  TTF_Font *found = state->fonts;
  while (found && found != font) found = found->next;
  if (found) {
    (font->previous ? font->previous->next : state->fonts) = font->next;
    if (font->next) font->next->previous = font->previous;
  }
  ReleaseSemaphore(&state->lock);
  return found != nullptr;
}

// As HarfBuzz writes languages; 0 ends the name.
static char InLanguageName(char character) {
  if (character == '_') return '-';
  return character == '-' || IsLetter(character) || IsDigit(character) ? char(ToLowerCase(character)) : '\0';
}

static bool Names(const char *tag, const char *name) {
  while (*name && InLanguageName(*tag) == *name) ++tag, ++name;
  return InLanguageName(*tag) == *name;
}

static Language *AddLanguage(const char *tag) {
  size_t length = 0;
  while (InLanguageName(tag[length])) ++length;
  auto *language = static_cast<Language *>(VYR_AllocateZeroedMemory(1, sizeof(Language) + length + 1));
  if (!language) return nullptr;
  for (size_t i = 0; i < length; ++i) language->name[i] = InLanguageName(tag[i]);
  language->next = state->languages;
  return state->languages = language;
}

hb_language_t FindLanguage(const char *tag) {
  ObtainSemaphore(&state->lock);
  Language *found = state->languages;
  while (found && !Names(tag, found->name)) found = found->next;
  if (!found) found = AddLanguage(tag);
  ReleaseSemaphore(&state->lock);
  return found ? reinterpret_cast<hb_language_t>(found->name) : nullptr;  // to HarfBuzz, a language is its name's place
}

static uint32_t NextOf(std::atomic<uint32_t> &counter) {
  uint32_t next = ++counter;
  return next ? next : ++counter;
}
uint32_t NewGeneration() { return NextOf(state->generation); }
uint32_t NewWalk() { return NextOf(state->walk); }
