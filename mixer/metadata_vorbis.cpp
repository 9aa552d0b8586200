// Comments as Ogg files and FLAC have them: NAME=value. Any thread.
#include <vyr3/format.h>
#include <vyr3/number.h>
#include <vyr3/scan.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "metadata_p.h"

// A number of frames, or a time such as 1:02.5 or 1:00:02.5; -1 when it is neither.
static int64_t ParseLoopTime(const char *text, int rate) {
  if (!strchr(text, ':')) return VYR_ParseLongLong(text, nullptr, 10);
  char *rest = nullptr;
  int64_t seconds = 0, frames;
  for (const char *next = text; next; next = *rest == ':' ? rest + 1 : nullptr) {
    const int64_t part = VYR_ParseLongLong(next, &rest, 10);
    if (part < 0 || !CheckedMultiply<int64_t>(seconds, 60, &seconds) || !CheckedAdd(seconds, part, &seconds)) return -1;
  }
  const double fraction = *rest == '.' ? VYR_StringToDouble(rest) : 0;
  if (fraction < 0 || !CheckedMultiply<int64_t>(seconds, rate, &frames) ||
      !CheckedAdd(frames, SaturateToInt<int64_t>(fraction * rate), &frames))
    return -1;
  return frames;
}

// The name in lower case; LOOP_START and LOOP-START become loopstart.
static char *CopyName(const char *comment, size_t length) {
  char *name = VYR_DuplicateStringBounded(comment, length);
  if (!name) return nullptr;
  VYR_LowerCaseString(name);
  if (!strncmp(name, "loop", 4) && (name[4] == '_' || name[4] == '-')) memmove(name + 4, name + 5, strlen(name + 4));
  return name;
}

static void StoreComment(VYR_PropertiesID props, const char *name, const char *value) {
  static constexpr struct {
    const char *name, *property;
  } kTexts[] = {{"title", MIX_PROP_METADATA_TITLE_STRING},
                {"artist", MIX_PROP_METADATA_ARTIST_STRING},
                {"album", MIX_PROP_METADATA_ALBUM_STRING},
                {"copyright", MIX_PROP_METADATA_COPYRIGHT_STRING}};
  char *key;
  if (VYR_FormatAllocString(&key, "VYR_mixer.metadata.ogg.%s", name) >= 0) VYR_SetStringProperty(props, key, value);
  VYR_FreeMemory(key);
  for (const auto &text : kTexts)
    if (!strcmp(name, text.name)) VYR_SetStringProperty(props, text.property, value);
  int year = 0;
  if (!strcmp(name, "tracknumber")) MIX_SetTrackNumbers(props, value);
  if (!strcmp(name, "date") && VYR_ScanString(value, "%d", &year) > 0 && year > 0)
    VYR_SetNumberProperty(props, MIX_PROP_METADATA_YEAR_NUMBER, year);
}

void MIX_ReadVorbisComments(MIX_Fields *fields, int rate, const char *vendor, const char *const *comments, int count,
                            MIX_LoopInfo *loop) {
  if (vendor && *vendor) VYR_SetStringProperty(fields->props, "VYR_mixer.metadata.ogg.vendor", vendor);
  MIX_LoopInfo found = {-1, -1, -1, -1, false};
  bool length_decides = false;
  for (int i = 0; i < count; ++i) {
    const char *equals = strchr(comments[i], '=');
    const size_t length = equals ? size_t(equals - comments[i]) : strlen(comments[i]);
    const char *value = equals ? equals + 1 : "";
    OwnedMemory<char> name(CopyName(comments[i], length));
    if (!name) continue;
    if (fields->left > 0) StoreComment(fields->props, name.Get(), value), --fields->left;
    if (!strcmp(name.Get(), "loopstart")) found.start = ParseLoopTime(value, rate);
    if (!strcmp(name.Get(), "looplength")) found.length = VYR_ParseLongLong(value, nullptr, 10), length_decides = true;
    if (!strcmp(name.Get(), "loopend")) found.end = ParseLoopTime(value, rate), length_decides = false;
    if (!strcmp(name.Get(), "loopcount")) found.count = VYR_ParseLongLong(value, nullptr, 10);
  }
  if (found.start >= 0 && length_decides)
    found.active = found.length > 0 && CheckedAdd(found.start, found.length, &found.end);
  else if (found.start >= 0)
    found.active = (found.length = found.end - found.start) > 0;
  if (found.count <= 0) found.count = -1;
  *loop = found.active ? found : MIX_LoopInfo{0, 0, 0, -1, false};
}
