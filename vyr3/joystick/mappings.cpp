// The database of mappings: which one serves a device, and what follows when it changes. Any thread.
#include <vyr3/environment.h>
#include <vyr3/events.h>
#include <vyr3/format.h>
#include <vyr3/hints.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/owner.h"
#include "core/objects.h"
#include "devices_p.h"
#include "frame/opener.h"
#include "gamepad_p.h"

// Keeps the list of mappings, finds the one for a device by its GUID, and fills the list from
// strings, files, hints and what drivers tell. Changes run between VYR_BeginMappingChange and
// VYR_EndMappingChange, which nest: the first begin notes what each device had, and the last end
// compares, hands open gamepads their new entry and sends events. Entries are counted by their
// users, which are the list, gamepads and a running change, so one can outlive its place in the
// list. The helpers take no lock themselves and count on the joysticks being locked by their
// caller.
constexpr char kPlatformField[] = "platform:", kCrcField[] = "crc:";
constexpr char kGameCubeHint[] = "VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS",
               kLabelsHint[] = "VYR_GAMECONTROLLER_USE_BUTTON_LABELS";

// What a device had when a change of the database began.
struct FormerMapping {
  VYR_JoystickID id;
  VYR_GamepadMappingEntry *entry;  // or null
  // An entry can get a new text while its address stays; only a different count shows that.
  uint32_t changes;
};
// Only the outermost change fills the list of devices and works through it; inner ones just count.
struct MappingChange {
  int nesting = 0;
  List<FormerMapping> devices;
};
struct MappingState {
  // The list is searched from the first on and grows at its end. The fallback is one of its
  // entries and has no user count of its own, so it has to be cleared together with the list.
  VYR_GamepadMappingEntry *first = nullptr, *last = nullptr, *fallback = nullptr;
  MappingChange change;
};
static PerOpener<MappingState> state;

// Every user gives its entry back here, and the last one frees it with its texts. Null is allowed,
// for devices that had no mapping.
void Release(VYR_GamepadMappingEntry *entry) {
  if (!entry || --entry->users) return;
  VYR_FreeMemory(entry->name);
  VYR_FreeMemory(entry->body);
  VYR_FreeMemory(entry);
}

// Text that grows; null when there was no memory.
struct TextBuilder {
  // Running out of memory is asked for once, in Take, so callers can chain Add without checks.
  List<char> text;

  TextBuilder &Add(std::string_view more) { return text.Append(more.data(), more.size()), *this; }
  // So that a field can follow.
  TextBuilder &Comma() { return text.Empty() || text[text.Count() - 1] == ',' ? *this : Add(","); }
  // Ends the text with a zero and hands it to the caller, who has to free it.
  char *Take() {
    text.Push(0);
    return text.Failed() ? nullptr : text.Take();
  }
};

// -- Finding --

static bool IsEmpty(const VYR_GUID &guid) {
  return std::all_of(std::begin(guid.data), std::end(guid.data), [](uint8_t byte) { return !byte; });
}

// The field is hexadecimal. has_crc tells a mapping without the field from one whose CRC is 0.
static uint16_t CrcOf(const char *body, bool *has_crc) {
  std::string_view field = FieldOf(body, kCrcField);
  *has_crc = field.data();
  return field.data() ? uint16_t(strtoul(field.data(), nullptr, 16)) : 0;
}

// An entry for devices of this very name beats one for all of them.
static VYR_GamepadMappingEntry *VYR_FindMappingInList(VYR_GUID guid, bool match_version, bool need_crc) {
  // The low byte comes first: 0x34, 0x12 is 0x1234. It is read before simplified clears the field.
  uint16_t crc = uint16_t(guid.data[kGUIDCrc] | guid.data[kGUIDCrc + 1] << 8);
  // Makes GUIDs comparable by clearing what may differ: the CRC, which is compared by itself
  // below, and the version unless it has to match.
  auto simplified = [&](VYR_GUID id) {
    SetGUIDField(&id, kGUIDCrc, 0);
    if (!match_version) SetGUIDField(&id, kGUIDVersion, 0);
    return id;
  };
  guid = simplified(guid);
  VYR_GamepadMappingEntry *for_all = nullptr;
  for (VYR_GamepadMappingEntry *entry = state->first; entry; entry = entry->next) {
    VYR_GUID id = simplified(entry->guid);
    if (IsEmpty(entry->guid) || memcmp(&id, &guid, sizeof id)) continue;
    bool has_crc;
    uint16_t wanted = CrcOf(entry->body, &has_crc);
    // An entry with the device's own CRC ends the search at once, and one with another CRC never
    // serves. Of those without a CRC the first is remembered, unless the device has one and
    // need_crc insists on it.
    if (has_crc && wanted == crc) return entry;
    if (!has_crc && !for_all && !(crc && need_crc)) for_all = entry;
  }
  return for_all;
}

// Goes from strict to loose: first version and CRC have to fit, then an entry without a CRC will
// do, then the version may differ too, if the GUID holds vendor and product. Exact stops after the
// first step, which is what replacing an entry needs: a looser match would overwrite the mapping
// of other devices.
VYR_GamepadMappingEntry *VYR_FindGamepadMapping(const VYR_GUID &guid, bool exact) {
  VYR_GamepadMappingEntry *found = VYR_FindMappingInList(guid, true, true);
  if (found || exact) return found;
  if ((found = VYR_FindMappingInList(guid, true, false))) return found;
  if (VYR_JoystickGUIDUsesVIDPID(guid)) {
    if ((found = VYR_FindMappingInList(guid, false, true))) return found;
    if ((found = VYR_FindMappingInList(guid, false, false))) return found;
  }
  // Found again, since event watchers hear of the new one.
  return GenerateMapping(guid) ? VYR_FindMappingInList(guid, true, false) : nullptr;
}

// Writes what ParseInput reads: axis 2, positive half, inverted, for "lefttrigger" becomes
// "lefttrigger:+a2~,". An element of kind none is left out.
static void AddItem(TextBuilder &text, const char *element, const GamepadMappingItem &item) {
  char input[32] = "";
  if (item.kind == VYR_GAMEPAD_BINDTYPE_NONE) return;
  if (item.kind == VYR_GAMEPAD_BINDTYPE_BUTTON) VYR_FormatString(input, sizeof input, "b%u", item.number);
  if (item.kind == VYR_GAMEPAD_BINDTYPE_HAT)
    VYR_FormatString(input, sizeof input, "h%u.%u", item.number, item.hat_mask);
  if (item.kind == VYR_GAMEPAD_BINDTYPE_AXIS) {
    VYR_FormatString(input, sizeof input, "%sa%u%s",
                     item.positive_half   ? "+"
                     : item.negative_half ? "-"
                                          : "",
                     item.number, item.inverted ? "~" : "");
  }
  text.Add(element).Add(":").Add(input).Add(",");
}

// What the driver knows of its device; null when it doesn't, and without memory.
static char *AskDriver(const VYR_JoystickDriver *driver, int index) {
  VYR_GamepadMappingItems items = {};
  if (!driver->get_gamepad_mapping(index, &items)) return nullptr;
  const char *name = driver->get_device_name(index);
  TextBuilder text;
  // Stands where a GUID would be. VYR_CreateMappingFromString skips this part and uses the GUID
  // that it is given.
  text.Add("none,");
  // Commas separate the parts of a mapping, so those in a name become spaces: otherwise the rest
  // of the name would be read as bindings.
  for (const char *c = name ? name : "*"; *c; ++c) text.text.Push(*c == ',' ? ' ' : *c);
  text.Add(",");
  for (int i = 0; i < VYR_GAMEPAD_BUTTON_COUNT; ++i)
    AddItem(text, VYR_GetGamepadStringForButton(VYR_GamepadButton(i)), items.buttons[i]);
  for (int i = 0; i < VYR_GAMEPAD_AXIS_COUNT; ++i)
    AddItem(text, VYR_GetGamepadStringForAxis(VYR_GamepadAxis(i)), items.axes[i]);
  return text.Take();
}

// A device that comes may have another layout than the last one with its GUID. Those that are there together share one.
static bool MayRenew(const VYR_GamepadMappingEntry *entry, VYR_JoystickID id, const char *text) {
  // Puts the entry back into the form that AskDriver writes, so that an unchanged layout is
  // recognized and changes nothing. Only generated entries may be renewed, not those of users or
  // applications.
  OwnedMemory<char> known(TextBuilder().Add("none,").Add(entry->name).Add(",").Add(entry->body).Take());
  if (entry->priority != kGeneratedMapping || !known || !strcmp(known.Get(), text)) return false;
  OwnedMemory<VYR_JoystickID> ids(VYR_GetJoysticks(nullptr));
  for (int i = 0; ids && ids[i]; ++i) {
    // Asks without create, which would lead back to DescribeGamepad. Another device with this
    // entry keeps it from being replaced.
    if (ids[i] != id && VYR_GetMappingForJoystickID(ids[i], false) == entry) return false;
  }
  return true;
}

void DescribeGamepad(VYR_JoystickID id) {
  const VYR_JoystickDriver *driver;
  int index = 0;
  if (!VYR_GetDriverAndJoystickIndex(id, &driver, &index)) return;
  VYR_GUID guid = driver->get_device_guid(index);
  VYR_GamepadMappingEntry *entry = VYR_FindGamepadMapping(guid, false);
  OwnedMemory<char> text(AskDriver(driver, index));
  if (!text || (entry && !MayRenew(entry, id, text.Get()))) return;
  // Without a CRC in the GUID, MakeBody adds no field for it. The entry then serves devices with
  // any CRC, and its body stays what the driver told, as the comparison in MayRenew needs.
  SetGUIDField(&guid, kGUIDCrc, 0);
  VYR_CreateMappingFromString(guid, text.Get(), kGeneratedMapping);
}

VYR_GamepadMappingEntry *VYR_GetMappingForJoystickID(VYR_JoystickID id, bool create) {
  const VYR_JoystickDriver *driver;
  int index = 0;
  if (!VYR_GetDriverAndJoystickIndex(id, &driver, &index)) return nullptr;
  VYR_GUID guid = driver->get_device_guid(index);
  // An ignored device gets nothing, not even the fallback.
  if (VYR_ShouldIgnoreGamepad(InfoOf(guid).vendor, InfoOf(guid).product)) return nullptr;
  VYR_GamepadMappingEntry *entry = VYR_FindGamepadMapping(guid, false);
  // With create the driver is asked, which may add an entry, so the list is searched once more.
  if (!entry && create) DescribeGamepad(id), entry = VYR_FindMappingInList(guid, true, false);
  // The fallback is only known here: VYR_FindGamepadMapping, and with it the lookup by GUID,
  // doesn't return it.
  return entry ? entry : state->fallback;
}

// -- Changes --

void VYR_BeginMappingChange() {
  MappingChange &change = state->change;
  // Only the outermost call notes the devices. Inner ones would find a database that is already
  // half changed.
  if (change.nesting++) return;
  OwnedMemory<VYR_JoystickID> ids(VYR_GetJoysticks(nullptr));
  for (int i = 0; ids && ids[i]; ++i) {
    VYR_GamepadMappingEntry *entry = VYR_GetMappingForJoystickID(ids[i], false);
    change.devices.Push({ids[i], entry, entry ? entry->changes : 0});
    if (change.devices.Failed()) return;
    // Keeps the old entry alive until the end of the change, even when the list gives it up.
    // Otherwise a new entry could get the same address and look like the old one.
    if (entry) ++entry->users;
  }
}

static void Follow(const FormerMapping &former) {
  VYR_JoystickID id = former.id;
  if (!IsPlugged(id)) return;  // an event watcher took it away
  VYR_GamepadMappingEntry *now = VYR_GetMappingForJoystickID(id, false);
  VYR_Gamepad *gamepad = VYR_GetGamepadFromID(id);
  // For an open gamepad the mapping that it really uses counts, not the one that the database had
  // for it.
  VYR_GamepadMappingEntry *before = gamepad ? gamepad->mapping : former.entry;
  // True when only one of the two exists: the device has become a gamepad or is none any more. The
  // number and the note come before the event, so that a watcher finds them done.
  if (!now != !before) {
    NoteGamepad(id, now);
    if (now) GivePlayerNumber(id);
    now ? VYR_SendGamepadAdded(id) : VYR_SendGamepadRemoved(id);
  } else if (now && (now != before || now->changes != former.changes)) {
    // Either another entry serves the device now, or the same one has a new text, as when changes
    // went from 2 to 3. The open gamepad gets it before the event tells of it.
    if (gamepad) ChangeMapping(gamepad, now);
    if (VYR_WasInit(VYR_INIT_GAMEPAD) && !VYR_IsJoystickBeingAdded()) PushDeviceEvent(VYR_EVENT_GAMEPAD_REMAPPED, id);
  }
}

void VYR_EndMappingChange() {
  MappingChange &change = state->change;
  // An end without a begin does nothing, and an inner end only counts down.
  if (!change.nesting || --change.nesting) return;
  // Event watchers may begin the next one.
  size_t count = change.devices.Count();
  // The list is taken out of the shared state first. With nesting at 0 again, a change that a
  // watcher begins can fill a list of its own while this one is still worked through.
  OwnedMemory<FormerMapping> devices(change.devices.Take());
  for (size_t i = 0; i < count; ++i) Follow(devices[i]);
  // Gives back what VYR_BeginMappingChange took. It waits until all devices are done, since Follow
  // still compares with these entries.
  for (size_t i = 0; i < count; ++i) Release(devices[i].entry);
}

// -- Adding --

static std::string_view Trim(std::string_view text) {
  constexpr char kSpace[] = " \t\n\v\f\r";
  size_t start = text.find_first_not_of(kSpace);
  return start == text.npos ? std::string_view() : text.substr(start, text.find_last_not_of(kSpace) + 1 - start);
}

// The body, with the field for the CRC that the GUID wants.
static char *MakeBody(std::string_view body, uint16_t crc) {
  TextBuilder text;
  if (!crc) return text.Add(body).Take();
  // An existing field is replaced: "a:b0,crc:1111,b:b1" with 0x2222 becomes "a:b0,crc:2222,b:b1".
  // Without one the place is the end, and "a:b0" becomes "a:b0,crc:2222,".
  size_t place = std::min(body.find(kCrcField), body.size());
  size_t comma = body.find(',', place);
  std::string_view tail = comma == body.npos ? std::string_view() : body.substr(comma + 1);
  char field[16];
  VYR_FormatString(field, sizeof field, "%s%.4x,", kCrcField, crc);
  return text.Add(body.substr(0, place)).Comma().Add(field).Add(tail).Take();
}

static bool AddEntry(const VYR_GUID &guid, OwnedMemory<char> &name, OwnedMemory<char> &body, MappingPriority priority) {
  auto *entry = AllocateRecord<VYR_GamepadMappingEntry>();
  // Name and body haven't been taken yet, so they stay with the caller, who frees them.
  if (!entry) return false;
  *entry = {guid, name.Take(), body.Take(), priority, 0, 1, nullptr};
  (state->last ? state->last->next : state->first) = entry;
  state->last = entry;
  return true;
}

// Expects a GUID, a name and a body with commas between them. The GUID in the text isn't read: the
// argument counts. For an existing entry the result is kChanged, even if a higher priority kept
// its text.
AddedMapping VYR_CreateMappingFromString(VYR_GUID guid, const char *text, MappingPriority priority) {
  const char *name_start = strchr(text, ','), *name_end = name_start ? strchr(name_start + 1, ',') : nullptr;
  if (!name_end) return VYR_SetError("Couldn't parse name from %s", text), AddedMapping::kNone;
  GUIDInfo info = InfoOf(guid);
  OwnedMemory<char> name(TextBuilder().Add({name_start + 1, name_end}).Take());
  OwnedMemory<char> body(MakeBody(Trim(name_end + 1), info.crc));
  if (!name || !body) return VYR_SetError("Couldn't parse %s", text), AddedMapping::kNone;
  bool has_crc;
  // The other way round, a CRC that only the body has goes into the GUID, so that the exact search
  // finds the entry made for it.
  if (uint16_t crc = CrcOf(body.Get(), &has_crc)) SetGUIDField(&guid, kGUIDCrc, crc);

  AddedMapping result = AddedMapping::kChanged;
  VYR_BeginMappingChange();
  if (VYR_GamepadMappingEntry *entry = VYR_FindGamepadMapping(guid, true)) {
    // An entry is replaced by one of the same or a higher priority. It changes in place, so the
    // gamepads that point to it keep a valid entry.
    if (entry->priority <= priority) {
      VYR_FreeMemory(entry->name);
      VYR_FreeMemory(entry->body);
      entry->name = name.Take();
      entry->body = body.Take();
      entry->priority = priority;
    }
    // Follow sees by this count that the entry was touched, as its address is the same.
    ++entry->changes;
  } else {
    // In the list the CRC stands only in the body, where VYR_FindMappingInList reads it.
    SetGUIDField(&guid, kGUIDCrc, 0);
    result = AddEntry(guid, name, body, priority) ? AddedMapping::kNew : AddedMapping::kNone;
  }
  VYR_EndMappingChange();
  return result;
}

// Exchanges elements such as ",a:" and ",b:", and marks the hint as done; only when all are there.
static void ExchangeLabels(char *text, std::string_view pairs, const char *hint) {
  // All elements have to be found before the first is exchanged. If one is missing, text and hint
  // stay as they were, and PlacesOfFaceButtons deals with the hint when the mapping is parsed.
  char *places[4] = {}, *mark = strstr(text, hint);
  for (size_t i = 0; i < pairs.size(); ++i) {
    const char element[] = {',', pairs[i], ':', 0};
    if (!(places[i] = strstr(text, element))) return;
  }
  // Exchanges the letters and leaves the inputs: ",b:b1,x:b2" becomes ",x:b1,b:b2".
  for (size_t i = 0; i < pairs.size(); i += 2) std::swap(places[i][1], places[i + 1][1]);
  // Moves the rest, with its zero, on by one for the '!'. The caller has to provide that extra
  // byte.
  memmove(mark + 1, mark, strlen(mark) + 1);
  *mark = '!';
}

// Whether a mapping that depends on a hint holds now. The two hints about labels change it instead.
static bool FollowHint(char *text) {
  // Only the first hint in the text is looked at. A mapping without one always holds.
  char *field = strstr(text, "hint:");
  if (!field) return true;
  field += strlen("hint:");
  bool negated = *field == '!';
  if (negated) ++field;
  // At most 127 characters, so that the name and its zero fit into the buffer below.
  std::string_view rest = field, name = rest.substr(0, std::min(rest.find_first_of(":,"), size_t(127)));
  bool expected = VYR_StartsWith(field + name.size(), ":=") && atoi(field + name.size() + 2);
  // A negated hint about labels leaves the text alone, which is also how one that is already
  // marked as done gets through. The mapping holds either way.
  if (name == kGameCubeHint) return negated || (ExchangeLabels(text, "bx", kGameCubeHint), true);
  if (name == kLabelsHint) return negated || (ExchangeLabels(text, "abxy", kLabelsHint), true);
  char hint[128];
  hint[name.copy(hint, sizeof hint - 1)] = 0;
  const char *value = VYR_GetHint(hint);
  if (!value) value = VYR_GetProcessEnvironmentVariable(hint);
  // With "hint:!NAME:=1" and a value that reads as true, true != true gives false, and the mapping
  // is left out.
  return VYR_GetStringBoolean(value, expected) != negated;
}

// Returns 1 for a new entry, 0 for a changed one or a mapping whose hint doesn't hold, and -1 on
// failure.
static int VYR_AddGamepadMappingWithPriority(const char *mapping, MappingPriority priority) {
  if (!mapping) return InvalidParameter("mappingString"), -1;
  std::string_view text = mapping, guid_text = text.substr(0, text.find(','));
  OwnedMemory<char> id(TextBuilder().Add(guid_text).Take());
  // Equal sizes mean that there was no comma, and so nothing after the GUID.
  if (!id || guid_text.size() == text.size()) return VYR_SetError("Couldn't parse GUID from %s", mapping), -1;
  bool is_default = !VYR_CompareStringsCaseless(id.Get(), "default");
  VYR_GUID guid = VYR_StringToGUID(id.Get());
  GUIDInfo info = InfoOf(guid);

  TextBuilder builder;
  builder.Add(text);
  if (Devices().gamecube.Has(info.vendor, info.product) && text.find(kGameCubeHint) == text.npos)
    builder.Comma().Add("hint:").Add(kGameCubeHint).Add(":=1,");
  builder.text.Push(0);
  builder.text.Push(0);  // room for the mark of a hint that is done
  OwnedMemory<char> changed(builder.text.Failed() ? nullptr : builder.text.Take());
  if (!changed) return -1;
  if (!FollowHint(changed.Get())) return 0;

  // Encloses the change within VYR_CreateMappingFromString, so that devices are compared only
  // after the fallback is set. Otherwise those that only the fallback serves would be missed.
  VYR_BeginMappingChange();
  AddedMapping added = VYR_CreateMappingFromString(guid, changed.Get(), priority);
  // A new entry was put at the end of the list, so the last one is the one just added.
  if (is_default && added == AddedMapping::kNew) state->fallback = state->last;
  VYR_EndMappingChange();
  return added == AddedMapping::kNone ? -1 : added == AddedMapping::kNew;
}

int VYR_AddGamepadMapping(const char *mapping) {
  JoystickLock lock;
  return VYR_AddGamepadMappingWithPriority(mapping, kApplicationsMapping);
}

bool VYR_SetGamepadMapping(VYR_JoystickID id, const char *mapping) {
  JoystickLock lock;
  VYR_GUID guid = VYR_GetJoystickGUIDForID(id);
  if (IsEmpty(guid)) return InvalidParameter("instance_id");
  // Null stands for a mapping with the name "*" and an empty body, which binds nothing.
  return VYR_CreateMappingFromString(guid, mapping ? mapping : "*,*,", kApplicationsMapping) != AddedMapping::kNone;
}

// -- Files --

// The platform's name, or its first letters.
static bool IsForThisPlatform(const char *line) {
  const char *platform = strstr(line, kPlatformField);
  if (!platform) return false;
  platform += strlen(kPlatformField);
  // A platform field without a comma behind it doesn't count, and neither does a line without the
  // field.
  const char *end = strchr(platform, ',');
  return end && !VYR_CompareStringsCaselessBounded(platform, VYR_GetPlatform(), size_t(end - platform));
}

template <class Use>
static void EachLine(char *text, Use use) {
  // Cuts the text in place, so it has to be writable. Null gives no lines, and a newline at the
  // end gives an empty last one.
  for (char *line = text; line;) {
    char *end = strchr(line, '\n');
    if (end) *end++ = 0;
    use(line);
    line = end;
  }
}

int VYR_AddGamepadMappingsFromIO(VYR_IOStream *source, bool closeio) {
  size_t size;
  // Read before the lock is taken, so that a slow file doesn't hold up the joysticks.
  OwnedMemory<char> text(static_cast<char *>(VYR_LoadFileFromStream(source, &size, closeio)));
  if (!text) return VYR_SetError("Could not allocate space to read DB into memory"), -1;
  JoystickLock lock;
  int added = 0;
  // One change for the whole file: each device is compared once at the end, not after every line.
  VYR_BeginMappingChange();
  EachLine(text.Get(), [&](const char *line) {
    // Counts new entries only, as changed ones return 0.
    if (IsForThisPlatform(line)) added += VYR_AddGamepadMappingWithPriority(line, kApplicationsMapping) > 0;
  });
  VYR_EndMappingChange();
  return added;
}

int VYR_AddGamepadMappingsFromFile(const char *file) {
  VYR_IOStream *source = morphos_file_open(file, "rb");
  return source ? VYR_AddGamepadMappingsFromIO(source, true) : -1;
}

void VYR_LoadGamepadMappings() {
  VYR_BeginMappingChange();
  const char *file = VYR_GetHint("VYR_GAMECONTROLLERCONFIG_FILE");
  VYR_AddGamepadMappingsFromFile(file && *file ? file : "ENV:gamecontrollerdb.txt");
  const char *hint = VYR_GetHint("VYR_GAMECONTROLLERCONFIG");
  // A copy, since EachLine writes zeros into its text.
  OwnedMemory<char> lines(hint && *hint ? VYR_DuplicateString(hint) : nullptr);
  EachLine(lines.Get(), [](const char *line) { VYR_AddGamepadMappingWithPriority(line, kUsersMapping); });
  VYR_EndMappingChange();
  VYR_ClearError();  // the file needn't be there
}

void VYR_FreeGamepadMappings() {
  while (VYR_GamepadMappingEntry *entry = state->first) {
    // The list moves on first, as Release may free the entry. Those that a gamepad or a running
    // change still uses live on outside the list.
    state->first = entry->next;
    Release(entry);
  }
  state->last = state->fallback = nullptr;
  ForgetGamepads();
}

bool VYR_ReloadGamepadMappings() {
  JoystickLock lock;
  // Freeing and loading are one change, so a device whose mapping comes back isn't told as removed
  // and added. The devices noted here are also the ones that are asked again below.
  VYR_BeginMappingChange();
  VYR_FreeGamepadMappings();
  VYR_LoadGamepadMappings();
  // What drivers know of their devices stands in no file: they are asked again.
  for (size_t i = 0; i < state->change.devices.Count(); ++i) VYR_IsGamepad(state->change.devices[i].id);
  VYR_EndMappingChange();
  return true;
}

// -- Telling --

static char *VYR_CreateMappingString(const VYR_GamepadMappingEntry &entry, const VYR_GUID &guid) {
  char id[33];
  VYR_GUIDToString(guid, id, sizeof id);
  TextBuilder text;
  text.Add(id).Add(",").Add(entry.name).Add(",").Add(entry.body);
  // The result names its platform, as VYR_AddGamepadMappingsFromIO skips lines that don't.
  if (!strstr(entry.body, kPlatformField)) text.Comma().Add(kPlatformField).Add(VYR_GetPlatform()).Add(",");
  char *result = text.Take();
  char *first = result ? strstr(result, kPlatformField) : nullptr,
       *second = first ? strstr(first + 1, kPlatformField) : nullptr;
  // Cuts the text at a second platform field, together with all that follows it.
  if (second) *second = 0;
  return result;
}

char *VYR_GetGamepadMappingForGUID(VYR_GUID guid) {
  JoystickLock lock;
  VYR_GamepadMappingEntry *entry = VYR_FindGamepadMapping(guid, false);
  if (!entry) return VYR_SetError("Mapping not available"), nullptr;
  // Shows the GUID that was asked for, which may differ from the entry's in CRC or version.
  return VYR_CreateMappingString(*entry, guid);
}

char *VYR_GetGamepadMapping(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  // Uses the gamepad's own entry, which may have left the list since.
  return CheckGamepad(gamepad) ? VYR_CreateMappingString(*gamepad->mapping, gamepad->joystick->guid) : nullptr;
}

char *VYR_GetGamepadMappingForID(VYR_JoystickID id) {
  JoystickLock lock;
  // With create, so the driver is asked if there is no mapping yet. Unlike the others, this text
  // gets no platform field added.
  VYR_GamepadMappingEntry *entry = VYR_GetMappingForJoystickID(id, true);
  if (!entry) return nullptr;
  char guid[33];
  VYR_GUIDToString(VYR_GetJoystickGUIDForID(id), guid, sizeof guid);
  return TextBuilder().Add(guid).Add(",").Add(entry->name).Add(",").Add(entry->body).Take();
}

char **VYR_GetGamepadMappings(int *count) {
  JoystickLock lock;
  if (count) *count = 0;
  List<char> texts;
  size_t total = 0;
  for (VYR_GamepadMappingEntry *entry = state->first; entry; entry = entry->next) {
    if (IsEmpty(entry->guid)) continue;
    OwnedMemory<char> text(VYR_CreateMappingString(*entry, entry->guid));
    if (!text) return nullptr;
    // Copied with the zero, which is how the texts are told apart again below.
    texts.Append(text.Get(), strlen(text.Get()) + 1);
    ++total;
  }
  // One block holds the pointers, a null after them, and then the texts: two mappings take three
  // pointers in front. The caller therefore frees everything with a single call.
  size_t pointers = (total + 1) * sizeof(char *);
  auto *block = texts.Failed() ? nullptr : static_cast<char **>(VYR_AllocateMemory(pointers + texts.Count()));
  if (!block) return nullptr;
  char *next = reinterpret_cast<char *>(block) + pointers;
  if (texts.Count()) memcpy(next, texts.Data(), texts.Count());
  // Each pointer is set before next steps over its text and zero.
  for (size_t i = 0; i < total; ++i) block[i] = next, next += strlen(next) + 1;
  block[total] = nullptr;
  if (count) *count = int(total);
  return block;
}
