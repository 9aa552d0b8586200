// Attributes and methods of windows, screens, monitors, modes, messages and pointers. Any thread.
#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
// Writes the value; false for an attribute that the object doesn't have.

bool Read(const WindowRecord *window, uint32_t attribute, uintptr_t *value) {
  Area inner = window->Inner();
  switch (attribute) {
    case WA_Left:
      return *value = uintptr_t(intptr_t{window->LeftEdge}), true;
    case WA_Top:
      return *value = uintptr_t(intptr_t{window->TopEdge}), true;
    case WA_InnerWidth:
      return *value = uintptr_t(inner.Width()), true;
    case WA_InnerHeight:
      return *value = uintptr_t(inner.Height()), true;
    case WA_Opaqueness:
      return *value = window->opaqueness, true;
  }
  return false;
}

bool Read(const ScreenRecord *screen, uint32_t attribute, uintptr_t *value) {
  switch (attribute) {
    case SA_Width:
      return *value = uintptr_t(intptr_t{screen->Width}), true;
    case SA_Height:
      return *value = uintptr_t(intptr_t{screen->Height}), true;
    case SA_DisplayID:
      return *value = screen->mode->id, true;
    case SA_Monitor:
      return *value = reinterpret_cast<uintptr_t>(static_cast<Object *>(screen->monitor)), true;
    case SA_StopBlanker:
      return *value = screen->stop_blanker, true;
  }
  return false;
}

bool Read(const ModeRecord *mode, uint32_t attribute, uintptr_t *value) {
  switch (attribute) {
    case DMA_ModeID:
      return *value = mode->id, true;
    case DMA_PixelFormat:
      return *value = PIXFMT_ARGB32, true;
  }
  return false;
}

void Write(WindowRecord *window, const TagItem *tags) {
  Area box = window->wanted.IsEmpty() ? window->Box() : window->wanted;
  int width = box.Width(), height = box.Height();
  bool boxed = false;
  for (; tags->tag != TAG_DONE; ++tags) {
    int value = ToSystem(tags->data);
    boxed |= tags->tag == WA_Left || tags->tag == WA_Top || tags->tag == WA_InnerWidth || tags->tag == WA_InnerHeight;
    switch (tags->tag) {
      case WA_Left:
        box.left = value;
        break;
      case WA_Top:
        box.top = value;
        break;
      case WA_InnerWidth:
        width = value + window->BorderLeft + window->BorderRight;
        break;
      case WA_InnerHeight:
        height = value + window->BorderTop + window->BorderBottom;
        break;
      case WA_Opaqueness:
        SetOpaqueness(window, uint32_t(tags->data));
        break;
    }
  }
  if (boxed && width > 0 && height > 0) RequestBox(window, {box.left, box.top, box.left + width, box.top + height});
}

void Write(ScreenRecord *screen, const TagItem *tags) {
  for (; tags->tag != TAG_DONE; ++tags)
    if (tags->tag == SA_StopBlanker) screen->stop_blanker = tags->data;
  DamageMonitor(screen->monitor, {0, 0, 1, 1});  // the viewer looks at it
}
}  // namespace

uint32_t GetAttr(uint32_t attribute, const Object *object, uintptr_t *storage) {
  if (!object || Fails("GetAttr")) return 0;
  if (object->kind == Object::kMessage && attribute == IMSGA_UCS4)
    return *storage = MessageCharacter(static_cast<const IntuiMessage *>(object)), 1;
  Change change;
  switch (object->kind) {
    case Object::kWindow:
      return Read(static_cast<const WindowRecord *>(object), attribute, storage);
    case Object::kScreen:
      return Read(static_cast<const ScreenRecord *>(object), attribute, storage);
    case Object::kMode:
      return Read(static_cast<const ModeRecord *>(object), attribute, storage);
    case Object::kMonitor:
      if (attribute != MA_MonitorName) return 0;
      return *storage = reinterpret_cast<uintptr_t>(static_cast<const MonitorRecord *>(object)->name.c_str()), 1;
    default:
      return 0;
  }
}

uintptr_t SetAttrsA(Object *object, const TagItem *tags) {
  if (!object || !tags || Fails("SetAttrsA")) return 1;
  Change change;
  if (object->kind == Object::kWindow) return Write(static_cast<WindowRecord *>(object), tags), 0;
  if (object->kind == Object::kScreen) return Write(static_cast<ScreenRecord *>(object), tags), 0;
  return 1;
}

void OfferHardware3D(bool offered) {
  Change change;
  TheDesk().hardware_3d = offered;
}

uintptr_t DoMethodA(Object *object, const uintptr_t *message) {
  Change change;
  Desk &desk = TheDesk();
  uintptr_t method = message[0];
  if (object->kind == Object::kMonitor && method == MM_Query3DSupport)
    return *reinterpret_cast<uint32_t *>(message[2]) = desk.hardware_3d ? uint32_t(MSQ3D_HARDWARE) : 0, 1;
  if (object->kind != Object::kWindow) return 0;
  if (method == WM_ObtainEvents) return desk.obtainer = static_cast<WindowRecord *>(object), 1;
  if (method == WM_ReleaseEvents && desk.obtainer == object) return desk.obtainer = nullptr, 1;
  return 0;
}

// Pointers

Object *NewObjectA(void *, const char *class_name, const TagItem *tags) {
  if (!class_name || std::string_view(class_name) != "pointerclass" || Fails("NewObjectA")) return nullptr;
  PointerImage image = {{Object::kPointer}, nullptr, 0, 0};
  for (; tags && tags->tag != TAG_DONE; ++tags) {
    if (tags->tag == POINTERA_BitMap) image.bitmap = reinterpret_cast<const BitMap *>(tags->data);
    if (tags->tag == POINTERA_XOffset) image.x = int(tags->data);
    if (tags->tag == POINTERA_YOffset) image.y = int(tags->data);
  }
  return image.bitmap ? new PointerImage(image) : nullptr;
}

static void SetPointer(WindowRecord *window, const PointerImage *image, intptr_t type) {
  if (window->pointer == image && window->pointer_type == type) return;
  DamagePointer();
  window->pointer = image, window->pointer_type = type;
  DamagePointer();
}

void DisposeObject(Object *object) {
  if (!object || object->kind != Object::kPointer) return;
  Change change;
  for (auto *monitor : TheDesk().monitors)
    for (auto *screen : monitor->screens)
      for (auto *window : screen->windows)
        if (window->pointer == object) SetPointer(window, nullptr, POINTERTYPE_NORMAL);
  delete static_cast<PointerImage *>(object);
}

void SetWindowPointerA(Window *window, const TagItem *tags) {
  const PointerImage *image = nullptr;
  intptr_t type = POINTERTYPE_NORMAL;
  for (; tags && tags->tag != TAG_DONE; ++tags) {
    if (tags->tag == WA_Pointer) image = reinterpret_cast<const PointerImage *>(tags->data);
    if (tags->tag == WA_PointerType) type = tags->data;
  }
  Change change;
  SetPointer(Record(window), image, type);
}

void ClearPointer(Window *window) { SetWindowPointerA(window, nullptr); }
}  // namespace morphos
