/* Notes: a small editor. It keeps its text in the user's settings, and asks before it forgets changes. Control-S saves,
   a click or the cursor keys move the cursor. */
#include <string.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

enum { kWidth = 8, kHeight = 12, kMargin = 6 };

typedef struct Editor {
  VYR_Window *window;
  VYR_Renderer *renderer;
  char *path;
  char text[32768]; /* UTF-8, ends with a NUL */
  size_t length, cursor;
  bool changed, running;
} Editor;

static void SetChanged(Editor *editor, bool changed) {
  if (editor->changed != changed) VYR_SetWindowTitle(editor->window, changed ? "Notes *" : "Notes");
  editor->changed = changed;
}

/* Puts text in the place of what lies between two positions. */
static void Replace(Editor *editor, size_t from, size_t to, const char *text) {
  size_t added = strlen(text);
  if (editor->length - (to - from) + added >= sizeof editor->text) return;
  memmove(editor->text + from + added, editor->text + to, editor->length - to + 1);
  memcpy(editor->text + from, text, added);
  editor->length += added - (to - from);
  editor->cursor = from + added;
  SetChanged(editor, true);
}

/* The character before or after a position: its bytes after the first have the bits 10 at their top. */
static size_t Before(const Editor *editor, size_t at) {
  while (at && (editor->text[--at] & 0xC0) == 0x80) {
  }
  return at;
}
static size_t After(const Editor *editor, size_t at) {
  if (at < editor->length) at++;
  while ((editor->text[at] & 0xC0) == 0x80) at++;
  return at;
}

/* Goes through the text as it is shown: where a character stands, and back. */
static VYR_Point PlaceOf(const Editor *editor, size_t position) {
  VYR_Point place = {0, 0};
  for (size_t at = 0; at < position; at = After(editor, at)) {
    if (editor->text[at] == '\n')
      place.x = 0, place.y++;
    else
      place.x++;
  }
  return place;
}
static size_t PositionAt(const Editor *editor, int column, int line) {
  size_t at = 0;
  for (; line > 0 && at < editor->length; at++) line -= editor->text[at] == '\n';
  for (; column > 0 && at < editor->length && editor->text[at] != '\n'; column--) at = After(editor, at);
  return at;
}

static bool Save(Editor *editor) {
  if (!VYR_SaveFile(editor->path, editor->text, editor->length)) {
    VYR_ShowSimpleMessageBox(VYR_MESSAGEBOX_ERROR, "Notes", VYR_GetError(), editor->window);
    return false;
  }
  SetChanged(editor, false);
  return true;
}

static void Close(Editor *editor) {
  enum { kCancel, kSave, kForget };
  const VYR_MessageBoxButtonData buttons[] = {{VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, kSave, "Save"},
                                              {0, kForget, "Don't save"},
                                              {VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, kCancel, "Cancel"}};
  const VYR_MessageBoxData box = {VYR_MESSAGEBOX_WARNING, editor->window, "Notes", "Save changes?", 3, buttons, NULL};
  int answer = kForget;
  if (editor->changed && !VYR_ShowMessageBox(&box, &answer)) answer = kSave;
  editor->running = answer == kCancel || (answer == kSave && !Save(editor));
}

static void HandleKey(Editor *editor, const VYR_KeyboardEvent *key) {
  const size_t at = editor->cursor;
  const VYR_Point place = PlaceOf(editor, at);
  switch (key->keycode) {
    case VYR_KEY_RETURN:
      Replace(editor, at, at, "\n");
      break;
    case VYR_KEY_BACKSPACE:
      if (at) Replace(editor, Before(editor, at), at, "");
      break;
    case VYR_KEY_DELETE:
      if (at < editor->length) Replace(editor, at, After(editor, at), "");
      break;
    case VYR_KEY_LEFT:
      editor->cursor = Before(editor, at);
      break;
    case VYR_KEY_RIGHT:
      editor->cursor = After(editor, at);
      break;
    case VYR_KEY_UP:
      if (place.y) editor->cursor = PositionAt(editor, place.x, place.y - 1);
      break;
    case VYR_KEY_DOWN:
      editor->cursor = PositionAt(editor, place.x, place.y + 1);
      break;
    case VYR_KEY_HOME:
      editor->cursor = PositionAt(editor, 0, place.y);
      break;
    case VYR_KEY_END:
      editor->cursor = PositionAt(editor, (int)editor->length, place.y);
      break;
    case 's':
      if (key->mod & VYR_MOD_CTRL) Save(editor);
      break;
    default:
      break;
  }
}

static void HandleEvent(Editor *editor, const VYR_Event *event) {
  switch (event->type) {
    case VYR_EVENT_QUIT:
      Close(editor);
      break;
    case VYR_EVENT_KEY_DOWN:
      HandleKey(editor, &event->key);
      break;
    case VYR_EVENT_TEXT_INPUT:
      Replace(editor, editor->cursor, editor->cursor, event->text.text);
      break;
    case VYR_EVENT_MOUSE_BUTTON_DOWN:
      editor->cursor = PositionAt(editor, ((int)event->button.x - kMargin + kWidth / 2) / kWidth,
                                  ((int)event->button.y - kMargin) / kHeight);
      break;
    default:
      break;
  }
}

static void Draw(Editor *editor) {
  VYR_SetRenderDrawColor(editor->renderer, 250, 248, 240, 255);
  VYR_RenderClear(editor->renderer);
  VYR_SetRenderDrawColor(editor->renderer, 30, 30, 50, 255);
  float y = kMargin;
  for (const char *line = editor->text; line; y += kHeight) {
    char shown[1024];
    const char *end = strchr(line, '\n');
    VYR_FormatString(shown, sizeof shown, "%.*s", end ? (int)(end - line) : (int)strlen(line), line);
    VYR_RenderDebugText(editor->renderer, kMargin, y, shown);
    line = end ? end + 1 : NULL;
  }
  const VYR_Point place = PlaceOf(editor, editor->cursor);
  const VYR_FRect cursor = {(float)(kMargin + place.x * kWidth - 1), (float)(kMargin + place.y * kHeight - 2), 2,
                            kHeight};
  VYR_SetRenderDrawColor(editor->renderer, 200, 40, 40, 255);
  VYR_RenderFillRect(editor->renderer, &cursor);
  VYR_RenderPresent(editor->renderer);
}

static bool Open(Editor *editor) {
  if (!VYR_CreateWindowAndRenderer("Notes", 480, 320, VYR_WINDOW_RESIZABLE, &editor->window, &editor->renderer))
    return false;
  char *folder = VYR_GetPrefPath(NULL, "Notes");
  if (!folder || VYR_FormatAllocString(&editor->path, "%snotes.txt", folder) < 0) return false;
  VYR_FreeMemory(folder);
  size_t size;
  char *former = VYR_LoadFile(editor->path, &size);
  if (!former && VYR_GetPathInfo(editor->path, NULL)) return false; /* at first there is none */
  if (size >= sizeof editor->text) return VYR_SetError("%s is too long", editor->path);
  if (former) Replace(editor, 0, 0, former);
  VYR_FreeMemory(former);
  SetChanged(editor, false);
  return VYR_StartTextInput(editor->window);
}

int main(void) {
  static Editor editor = {.running = true};
  if (!VYR_Init(VYR_INIT_VIDEO) || !Open(&editor)) {
    VYR_LogError(0, "Notes can't start: %s", VYR_GetError());
    VYR_Quit();
    return 1;
  }
  while (editor.running) {
    Draw(&editor);
    VYR_Event event;
    for (bool more = VYR_WaitEvent(&event); more && editor.running; more = VYR_PollEvent(&event))
      HandleEvent(&editor, &event);
  }
  VYR_FreeMemory(editor.path);
  VYR_DestroyRenderer(editor.renderer);
  VYR_DestroyWindow(editor.window);
  VYR_Quit();
  return 0;
}
