// The clipboard: what the application offers, and what drivers know. The video thread.
#include <vyr3/clipboard.h>
#include <vyr3/string.h>

#include <cstring>
#include <iterator>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "events/events_p.h"
#include "video_p.h"

// Keeps one offer in the video device: a callback that yields the data, its userdata and cleanup,
// and a list of types. VYR_SetClipboardData replaces the offer, hands it to the driver and sends
// an update event; setting a text is an offer whose callback returns a stored copy. Reading first
// lets the driver catch up, then asks the driver or the program's own offer, depending on which
// functions the driver has. The primary selection is a separate text, kept by the driver or in the
// device.
constexpr const char *kTextTypes[] = {"text/plain;charset=utf-8"};

// What drivers keep as a text, whatever its parameters. Other kinds such as text/html mean something else.
static bool IsText(const char *mime_type) {
  constexpr char kPlain[] = "text/plain";
  constexpr size_t kLength = sizeof kPlain - 1;
  // strchr also finds the terminating null, so a plain "text/plain" passes, as does
  // "text/plain;charset=utf-8"; "text/plainer" doesn't.
  return !strncmp(mime_type, kPlain, kLength) && strchr("; ", mime_type[kLength]);
}

// The device, which knows by now what other programs have copied since the last pump. Null with an error.
static VYR_VideoDevice *UpToDateDevice() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (device) {
    device->update_clipboard(device);
    device = VYR_GetVideoDevice();  // who heard of it may have ended video
  }
  if (!device) VideoNotStarted();
  return device;
}

// -- The list of types that is offered --

static void VYR_FreeClipboardMimeTypes(VYR_VideoDevice *device) {
  for (int i = 0; i < device->num_clipboard_mime_types; ++i) VYR_FreeMemory(device->clipboard_mime_types[i]);
  VYR_FreeMemory(device->clipboard_mime_types);
  device->clipboard_mime_types = nullptr;
  device->num_clipboard_mime_types = 0;
}

// Replaces the list by copies. The old one is freed first, so types must not point into it.
// Without types the list stays empty, which is a success.
bool VYR_SaveClipboardMimeTypes(const char *const *types, size_t count) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return true;
  VYR_FreeClipboardMimeTypes(device);
  if (!types || !count) return true;
  device->clipboard_mime_types = static_cast<char **>(VYR_AllocateZeroedMemory(count, sizeof(char *)));
  if (!device->clipboard_mime_types) return false;
  for (size_t i = 0; i < count; ++i) {
    device->clipboard_mime_types[i] = VYR_DuplicateString(types[i]);
    if (!device->clipboard_mime_types[i]) return VYR_FreeClipboardMimeTypes(device), false;
    // Counts finished copies only: when the third fails, the two before it are freed.
    ++device->num_clipboard_mime_types;
  }
  return true;
}

static bool VYR_HasClipboardMimeType(const VYR_VideoDevice *device, const char *type) {
  for (int i = 0; i < device->num_clipboard_mime_types; ++i) {
    if (!strcmp(device->clipboard_mime_types[i], type)) return true;
  }
  return false;
}

// Pointers, then null, then the texts, in one block of temporary memory or of the caller's own.
static char **VYR_CopyStringList(const char *const *strings, size_t count, bool temporary) {
  // One pointer more than there are strings, for the null. With 4-byte pointers, "text/plain" and
  // "text/html" take 12 + 11 + 10 = 33 bytes.
  size_t size = (count + 1) * sizeof(char *);
  for (size_t i = 0; i < count; ++i) size += strlen(strings[i]) + 1;
  auto **list = static_cast<char **>(temporary ? VYR_AllocateTemporaryMemory(size) : VYR_AllocateMemory(size));
  if (!list) return nullptr;
  char *next = reinterpret_cast<char *>(list + count + 1);
  for (size_t i = 0; i < count; ++i) {
    size_t length = strlen(strings[i]) + 1;
    list[i] = static_cast<char *>(memcpy(next, strings[i], length));
    next += length;
  }
  list[count] = nullptr;
  return list;
}

// The caller frees the result with a single call. With no types it is a list that holds just the
// null; a null result means an error.
char **VYR_GetClipboardMimeTypes(size_t *count) {
  if (count) *count = 0;
  VYR_VideoDevice *device = UpToDateDevice();
  if (!device) return nullptr;
  const char *const *types = device->clipboard_mime_types;
  auto number = size_t(device->num_clipboard_mime_types);
  if (!number && device->has_clipboard_text && device->has_clipboard_text(device)) {  // since before the start
    types = kTextTypes;
    number = std::size(kTextTypes);
  }
  if (count) *count = number;
  return VYR_CopyStringList(types, number, false);
}

// -- Offers --

void VYR_CancelClipboardData(uint32_t sequence) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device || (sequence && sequence != device->clipboard_sequence)) return;
  // Taken out before the call: a cleanup that uses the clipboard again finds no offer, and can't
  // be run twice for the same userdata.
  auto *cleanup = device->clipboard_cleanup;
  void *userdata = device->clipboard_userdata;
  VYR_FreeClipboardMimeTypes(device);
  device->clipboard_callback = nullptr;
  device->clipboard_cleanup = nullptr;
  device->clipboard_userdata = nullptr;
  if (cleanup) cleanup(userdata);
}

// By this program, and nobody has copied anything since.
static bool IsOffered(const VYR_VideoDevice *device, const char *type) {
  return device->clipboard_callback && VYR_HasClipboardMimeType(device, type);
}

// With four zeros behind, so that texts end. Null when there is nothing.
static void *VYR_GetInternalClipboardData(VYR_VideoDevice *device, const char *type, size_t *size) {
  *size = 0;
  if (!IsOffered(device, type)) return nullptr;
  size_t length = 0, room;
  // The data stays with the callback's owner; the caller gets a copy of its own. Null means no
  // data, while a length of 0 still gives a block with the four zeros.
  const void *data = device->clipboard_callback(device->clipboard_userdata, type, &length);
  if (!data) return nullptr;
  // A length near the limit would wrap to a tiny block, which the copy would then overrun.
  if (!CheckedAdd(length, size_t(4), &room)) return VYR_SetOutOfMemoryError(), nullptr;
  char *copy = static_cast<char *>(VYR_AllocateMemory(room));
  if (!copy) return nullptr;
  if (length) memcpy(copy, data, length);
  memset(copy + length, 0, 4);
  *size = length;
  return copy;
}

// Drivers that only know texts get the first that there is.
static bool HandToDriver(VYR_VideoDevice *device) {
  // A driver that handles data gets the whole offer. One with neither function leaves the offer
  // inside this program, which counts as success.
  if (device->set_clipboard_data) return device->set_clipboard_data(device);
  if (!device->set_clipboard_text) return true;
  for (int i = 0; i < device->num_clipboard_mime_types; ++i) {
    const char *type = device->clipboard_mime_types[i];
    size_t size;
    if (!IsText(type)) continue;
    if (OwnedMemory<char> text(static_cast<char *>(VYR_GetInternalClipboardData(device, type, &size))); text)
      return device->set_clipboard_text(device, text.Get());
  }
  // Reached when the offer has no plain text or was just cleared.
  return device->set_clipboard_text(device, "");
}

static bool TellOfChange(VYR_VideoDevice *device) {
  size_t count = size_t(device->num_clipboard_mime_types);
  // The event gets a temporary copy, since the next offer frees the device's list.
  char **types = VYR_CopyStringList(device->clipboard_mime_types, count, true);
  if (!types) return VYR_SetError("unable to copy current mime types");
  VYR_SendClipboardUpdate(true, const_cast<const char **>(types), int(count));
  return true;
}

bool VYR_SetClipboardData(VYR_ClipboardDataCallback callback, VYR_ClipboardCleanupCallback cleanup, void *userdata,
                          const char **mime_types, size_t count) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  // A callback needs types, and types need a callback. Nothing at all is valid too, and clears the
  // clipboard.
  if (callback ? !mime_types || !count : mime_types || count) return VYR_SetError("Invalid parameters");
  VYR_CancelClipboardData(0);
  // 0 is skipped when the counter wraps, because VYR_CancelClipboardData takes it to mean any
  // offer.
  if (!++device->clipboard_sequence) device->clipboard_sequence = 1;
  device->clipboard_callback = callback;
  device->clipboard_cleanup = cleanup;
  device->clipboard_userdata = userdata;
  if (!VYR_SaveClipboardMimeTypes(mime_types, count)) {
    // Clearing also runs the new offer's cleanup, so the caller must not free userdata after this
    // failure. The keeper holds on to the allocation's error meanwhile. Clearing passes no types,
    // so it can't fail here again.
    ErrorKeeper error;
    VYR_ClearClipboardData();
    return false;
  }
  return HandToDriver(device) && TellOfChange(device);
}

bool VYR_ClearClipboardData() { return VYR_SetClipboardData(nullptr, nullptr, nullptr, nullptr, 0); }

// -- Reading --

void *VYR_GetClipboardData(const char *mime_type, size_t *size) {
  size_t own_size;
  if (!size) size = &own_size;
  *size = 0;
  VYR_VideoDevice *device = UpToDateDevice();
  if (!device) return nullptr;
  if (!mime_type) return InvalidParameter("mime_type"), nullptr;
  if (device->get_clipboard_data) return device->get_clipboard_data(device, mime_type, size);
  // The program's own offer is asked directly, without a detour through the driver. The driver's
  // text is used for plain text that this program doesn't offer.
  if (IsOffered(device, mime_type) || !device->get_clipboard_text || !IsText(mime_type))
    return VYR_GetInternalClipboardData(device, mime_type, size);
  OwnedMemory<char> text(device->get_clipboard_text(device));
  // An empty text from the driver counts as no data.
  if (!text || !text[0]) return nullptr;
  *size = strlen(text.Get());
  return text.Take();
}

bool VYR_HasClipboardData(const char *mime_type) {
  VYR_VideoDevice *device = UpToDateDevice();
  if (!device) return false;
  if (!mime_type) return InvalidParameter("mime_type");
  if (device->has_clipboard_data) return device->has_clipboard_data(device, mime_type);
  // For its own offer the program looks at the list and doesn't run the callback, so data may
  // still be refused when it is read.
  if (!IsOffered(device, mime_type) && device->has_clipboard_text && IsText(mime_type))
    return device->has_clipboard_text(device);
  return VYR_HasClipboardMimeType(device, mime_type);
}

// -- Texts --

// Calls use(type) for each type of text, until it returns true.
template <class Use>
static bool AnyTextType(VYR_VideoDevice *device, Use use) {
  size_t count = std::size(kTextTypes);
  auto *types = const_cast<char **>(kTextTypes);
  // The driver's list takes the place of the usual one, and count is set to its length.
  if (device->get_text_mime_types) types = device->get_text_mime_types(device, &count);
  for (size_t i = 0; i < count; ++i) {
    if (use(types[i])) return true;
  }
  return false;
}

// The type is ignored: all types of text get the same bytes. The size leaves out the final zero.
static const void *VYR_ClipboardTextCallback(void *text, const char *, size_t *size) {
  *size = text ? strlen(static_cast<char *>(text)) : 0;
  return text;
}

bool VYR_SetClipboardText(const char *text) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  // An empty text is never offered; it clears the clipboard.
  if (!text || !*text) return VYR_ClearClipboardData();
  size_t count = std::size(kTextTypes);
  auto **types = const_cast<const char **>(kTextTypes);
  if (device->get_text_mime_types) types = const_cast<const char **>(device->get_text_mime_types(device, &count));
  char *copy = VYR_DuplicateString(text);
  // The copy belongs to the offer from here on, and VYR_FreeMemory as its cleanup releases it when
  // the offer ends.
  return copy && VYR_SetClipboardData(VYR_ClipboardTextCallback, VYR_FreeMemory, copy, types, count);
}

char *VYR_GetClipboardText() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), VYR_DuplicateString("");
  char *text = nullptr;
  AnyTextType(device,
              [&](const char *type) { return (text = static_cast<char *>(VYR_GetClipboardData(type, nullptr))); });
  // Finding nothing gives an empty text that the caller frees like any other; null is left for
  // when even that can't be allocated.
  return text ? text : VYR_DuplicateString("");
}

bool VYR_HasClipboardText() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device ? AnyTextType(device, VYR_HasClipboardData) : VideoNotStarted();
}

// -- The primary selection --

bool VYR_SetPrimarySelectionText(const char *text) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (!text) text = "";
  if (device->set_primary_selection_text) {
    if (!device->set_primary_selection_text(device, text)) return false;
  } else {
    // Copied before the old text is freed: a failure keeps the old one, and text may even be the
    // old one itself.
    char *copy = VYR_DuplicateString(text);
    if (!copy) return false;
    VYR_FreeMemory(device->primary_selection_text);
    device->primary_selection_text = copy;
  }
  // The event lists the clipboard's types, which a new selection doesn't change.
  return TellOfChange(device);
}

char *VYR_GetPrimarySelectionText() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), VYR_DuplicateString("");
  if (device->get_primary_selection_text) return device->get_primary_selection_text(device);
  return VYR_DuplicateString(device->primary_selection_text ? device->primary_selection_text : "");
}

bool VYR_HasPrimarySelectionText() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (device->has_primary_selection_text) return device->has_primary_selection_text(device);
  // An empty text, as stored for null, counts as none.
  return device->primary_selection_text && *device->primary_selection_text;
}
