/* Notes: a small editor for all languages. It asks before it forgets changes. Without a file it keeps its text in the
   user's settings.

     notes [-f FONT]... [FILE]     the first font writes, the others have what it lacks

   The mouse, or the cursor keys with Shift, select; the middle button pastes what was selected last. With Control:
   X, C and V cut, copy and paste, A selects all, O opens a file, S saves it, with Shift under another name, + and -
   change the size of the letters, Q leaves. */
#include <stdio.h>
#include <string.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_ttf.h>

enum { kMargin = 10, kMostFonts = 16 };

/* Where Debian keeps some fonts; those that are there are used. */
static const char *const kFonts[] = {
    "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf",
    "/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf",
    "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf",
    "/usr/share/fonts/truetype/lohit-devanagari/Lohit-Devanagari.ttf",
    "/usr/share/fonts/truetype/tlwg/Loma.ttf",
    "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc",
    "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc",
};

typedef struct Editor {
  VYR_Window *window;
  VYR_Renderer *renderer;
  TTF_Font *fonts[kMostFonts];
  int font_count;
  TTF_TextEngine *engine;
  TTF_Text *text;
  char *path;
  VYR_Time file_time; /* when the file last changed, as far as we know */
  int cursor, anchor; /* in bytes; what lies between them is selected */
  int scroll;         /* how many pixels are above the window */
  int revealed;       /* where the cursor was when the window last followed it */
  bool changed, running;
  VYR_EventType opened, named; /* what dialogs answer */
} Editor;

static void SetChanged(Editor *editor, bool changed) {
  const char *slash = strrchr(editor->path, '/');
  char title[256];
  snprintf(title, sizeof title, "Notes - %s%s", slash ? slash + 1 : editor->path, changed ? " *" : "");
  VYR_SetWindowTitle(editor->window, title);
  editor->changed = changed;
}

static int Length(const Editor *editor) { return editor->text->text ? (int)strlen(editor->text->text) : 0; }

static void Sort(int *from, int *to) {
  const int first = *from;
  if (first > *to) *from = *to, *to = first;
}

/* Puts a string in the place of what lies between two positions. */
static void Replace(Editor *editor, int from, int to, const char *string) {
  Sort(&from, &to);
  TTF_DeleteTextString(editor->text, from, to - from);
  const bool inserted = TTF_InsertTextString(editor->text, from, string, 0);
  editor->cursor = editor->anchor = from + (inserted ? (int)strlen(string) : 0);
  editor->revealed = -1;
  SetChanged(editor, true);
}

static TTF_SubString At(const Editor *editor, int position) {
  TTF_SubString found;
  TTF_GetTextSubString(editor->text, position, &found);
  return found;
}
/* The cursor steps over what is written as one: a letter with its accents, or a ligature. */
static int Before(const Editor *editor, int at) { return at ? At(editor, at - 1).offset : 0; }
static int After(const Editor *editor, int at) {
  const TTF_SubString found = At(editor, at);
  return found.offset + found.length;
}

static bool IsLeftwards(const TTF_SubString *found) {
  return (found->flags & TTF_SUBSTR_DIRECTION_MASK) == TTF_DIRECTION_RTL;
}
static VYR_Rect CursorAt(const Editor *editor, int position) {
  const TTF_SubString found = At(editor, position);
  return (VYR_Rect){found.rect.x + (IsLeftwards(&found) ? found.rect.w : 0), found.rect.y, 2, found.rect.h};
}

/* The position that is nearest to a point of the text. */
static int PositionAt(const Editor *editor, int x, int y) {
  TTF_SubString found;
  if (!TTF_GetTextSubStringForPoint(editor->text, x, y, &found)) return 0;
  const bool right_half = x > found.rect.x + found.rect.w / 2;
  const bool ends_line = found.flags & (TTF_SUBSTR_LINE_LAST | TTF_SUBSTR_TEXT_LAST);
  return found.offset + (right_half != IsLeftwards(&found) && !ends_line ? found.length : 0);
}

static int EndOfLine(const Editor *editor, int line) {
  TTF_SubString found;
  TTF_GetTextSubStringForLine(editor->text, line, &found);
  const int end = found.offset + found.length;
  return end < Length(editor) ? Before(editor, end) : end;
}

/* The cursor stays where it is, perhaps out of sight. */
static void Scroll(Editor *editor, int distance) {
  const VYR_Rect end = CursorAt(editor, Length(editor));
  int width, height;
  VYR_GetWindowSize(editor->window, &width, &height);
  const int most = end.y + end.h + 2 * kMargin - height;
  editor->scroll += distance;
  if (editor->scroll > most) editor->scroll = most;
  if (editor->scroll < 0) editor->scroll = 0;
}

static void Zoom(Editor *editor, float factor) {
  const float size = TTF_GetFontSize(editor->fonts[0]) * factor;
  for (int i = 0; i < editor->font_count && size > 6 && size < 200; i++) TTF_SetFontSize(editor->fonts[i], size);
  editor->revealed = -1;
}

/* 0: there is no such file. */
static VYR_Time TimeOf(const char *path) {
  VYR_PathInfo info;
  return VYR_GetPathInfo(path, &info) ? info.modify_time : 0;
}

/* False when somebody else has saved the file since, and the user wants to keep that. */
static bool MayReplace(Editor *editor) {
  enum { kCancel, kReplace };
  const VYR_MessageBoxButtonData buttons[] = {
      {0, kReplace, "Replace it"},
      {VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT | VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, kCancel, "Cancel"}};
  const VYR_MessageBoxData box = {
      VYR_MESSAGEBOX_WARNING, editor->window, "Notes", "Another program has changed this file.", 2, buttons, NULL};
  const VYR_Time time = TimeOf(editor->path);
  int answer = kCancel;
  if (!time || time == editor->file_time) return true;
  if (VYR_ShowMessageBox(&box, &answer)) return answer == kReplace;
  /* The desktop has gone: both stay. */
  char *beside = NULL;
  if (VYR_FormatAllocString(&beside, "%s.mine", editor->path) < 0) return false;
  VYR_FreeMemory(editor->path);
  editor->path = beside;
  return true;
}

static bool Save(Editor *editor) {
  if (!MayReplace(editor)) return false;
  if (!VYR_SaveFile(editor->path, Length(editor) ? editor->text->text : "", (size_t)Length(editor))) {
    VYR_ShowSimpleMessageBox(VYR_MESSAGEBOX_ERROR, editor->path, VYR_GetError(), editor->window);
    return false;
  }
  editor->file_time = TimeOf(editor->path);
  SetChanged(editor, false);
  return true;
}

/* Dialogs answer on a thread of their own: the path comes as an event. */
static void TakeAnswer(void *type, const char *const *files, int filter) {
  VYR_Event event = {0};
  (void)filter;
  if (!files || !*files) return; /* no dialog, or cancelled */
  event.type = (VYR_EventType)(uintptr_t)type;
  event.user.data1 = VYR_DuplicateString(*files);
  if (event.user.data1 && !VYR_PushEvent(&event)) VYR_FreeMemory(event.user.data1);
}

/* False when the user doesn't want to lose the changes. */
static bool MayForget(Editor *editor) {
  enum { kCancel, kSave, kForget };
  const VYR_MessageBoxButtonData buttons[] = {{VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, kSave, "Save"},
                                              {0, kForget, "Don't save"},
                                              {VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, kCancel, "Cancel"}};
  const VYR_MessageBoxData box = {VYR_MESSAGEBOX_WARNING, editor->window, "Notes", "Save changes?", 3, buttons, NULL};
  int answer = kForget;
  if (editor->changed && !VYR_ShowMessageBox(&box, &answer)) answer = kSave;
  return answer == kForget || (answer == kSave && Save(editor));
}

/* Keeps the path, unless it fails. A file that isn't there yet is empty. */
static bool Load(Editor *editor, char *path) {
  size_t size = 0;
  const VYR_Time time = TimeOf(path);
  char *text = VYR_GetPathInfo(path, NULL) ? VYR_LoadFile(path, &size) : VYR_DuplicateString("");
  const bool good = text && (strlen(text) == size || VYR_SetError("This file is no text")) &&
                    TTF_SetTextString(editor->text, text, 0);
  VYR_FreeMemory(text);
  if (!good) return false;
  VYR_FreeMemory(editor->path);
  editor->path = path;
  editor->file_time = time;
  editor->cursor = editor->anchor = editor->scroll = 0;
  SetChanged(editor, false);
  return true;
}

static void OpenFile(Editor *editor, char *path) {
  if (Load(editor, path)) return;
  VYR_ShowSimpleMessageBox(VYR_MESSAGEBOX_ERROR, path, VYR_GetError(), editor->window);
  VYR_FreeMemory(path);
}

static void SaveAs(Editor *editor, char *path) {
  char *former = editor->path;
  const VYR_Time former_time = editor->file_time;
  editor->path = path;
  editor->file_time = TimeOf(path); /* the dialog has asked about it */
  if (!Save(editor)) {
    path = editor->path;
    editor->path = former, editor->file_time = former_time, former = path;
  }
  VYR_FreeMemory(former);
}

/* What is selected, or NULL without memory. Free it. */
static char *Selected(const Editor *editor) {
  int from = editor->cursor, to = editor->anchor;
  Sort(&from, &to);
  return VYR_DuplicateStringBounded(editor->text->text ? editor->text->text + from : "", (size_t)(to - from));
}

static void Copy(Editor *editor, bool cut) {
  char *text = Selected(editor);
  if (text && *text && VYR_SetClipboardText(text) && cut) Replace(editor, editor->anchor, editor->cursor, "");
  VYR_FreeMemory(text);
}

static void Paste(Editor *editor, char *text) {
  if (text && *text) Replace(editor, editor->anchor, editor->cursor, text);
  VYR_FreeMemory(text);
}

static void HandleCommand(Editor *editor, VYR_Keycode key, bool shift) {
  if (key == 's' && !shift) Save(editor);
  if (key == 's' && shift)
    VYR_ShowSaveFileDialog(TakeAnswer, (void *)(uintptr_t)editor->named, editor->window, NULL, 0, editor->path);
  if (key == 'o' && MayForget(editor))
    VYR_ShowOpenFileDialog(TakeAnswer, (void *)(uintptr_t)editor->opened, editor->window, NULL, 0, editor->path, false);
  if (key == 'c' || key == 'x') Copy(editor, key == 'x');
  if (key == 'v') Paste(editor, VYR_GetClipboardText());
  if (key == 'a') editor->anchor = 0, editor->cursor = Length(editor);
  if (key == '+' || key == '=') Zoom(editor, 1.25f);
  if (key == '-') Zoom(editor, 0.8f);
  if (key == 'q') editor->running = !MayForget(editor);
}

/* Where a key moves the cursor; -1: it is none of those. */
static int Target(const Editor *editor, const VYR_KeyboardEvent *key) {
  const int at = editor->cursor;
  const VYR_Rect place = CursorAt(editor, at);
  int width, height;
  VYR_GetWindowSize(editor->window, &width, &height);
  switch (key->keycode) {
    case VYR_KEY_LEFT:
      return Before(editor, at);
    case VYR_KEY_RIGHT:
      return After(editor, at);
    case VYR_KEY_UP:
      return PositionAt(editor, place.x, place.y - place.h / 2);
    case VYR_KEY_DOWN:
      return PositionAt(editor, place.x, place.y + place.h * 3 / 2);
    case VYR_KEY_PAGE_UP:
      return PositionAt(editor, place.x, place.y + place.h * 3 / 2 - height);
    case VYR_KEY_PAGE_DOWN:
      return PositionAt(editor, place.x, place.y - place.h / 2 + height);
    case VYR_KEY_HOME: {
      TTF_SubString line;
      if (key->mod & VYR_MOD_CTRL) return 0;
      TTF_GetTextSubStringForLine(editor->text, At(editor, at).line_index, &line);
      return line.offset;
    }
    case VYR_KEY_END:
      return key->mod & VYR_MOD_CTRL ? Length(editor) : EndOfLine(editor, At(editor, at).line_index);
    default:
      return -1;
  }
}

static void HandleKey(Editor *editor, const VYR_KeyboardEvent *key) {
  const int at = editor->cursor, target = Target(editor, key);
  const bool selected = at != editor->anchor;
  if (target >= 0) {
    editor->cursor = target;
    if (!(key->mod & VYR_MOD_SHIFT)) editor->anchor = target;
  } else if (key->keycode == VYR_KEY_RETURN) {
    Replace(editor, editor->anchor, at, "\n");
  } else if (key->keycode == VYR_KEY_BACKSPACE) {
    Replace(editor, selected ? editor->anchor : Before(editor, at), at, "");
  } else if (key->keycode == VYR_KEY_DELETE) {
    Replace(editor, selected ? editor->anchor : After(editor, at), at, "");
  } else if (key->mod & VYR_MOD_CTRL) {
    HandleCommand(editor, key->keycode, key->mod & VYR_MOD_SHIFT);
  }
}

static void HandleEvent(Editor *editor, const VYR_Event *event) {
  switch (event->type) {
    case VYR_EVENT_QUIT:
      editor->running = !MayForget(editor);
      break;
    case VYR_EVENT_WINDOW_RESIZED:
      editor->revealed = -1;
      break;
    case VYR_EVENT_KEY_DOWN:
      HandleKey(editor, &event->key);
      break;
    case VYR_EVENT_TEXT_INPUT:
      Replace(editor, editor->anchor, editor->cursor, event->text.text);
      break;
    case VYR_EVENT_MOUSE_BUTTON_DOWN:
      editor->cursor = editor->anchor =
          PositionAt(editor, (int)event->button.x - kMargin, (int)event->button.y - kMargin + editor->scroll);
      if (event->button.button == VYR_BUTTON_MIDDLE) Paste(editor, VYR_GetPrimarySelectionText());
      break;
    case VYR_EVENT_MOUSE_BUTTON_UP:
      if (editor->cursor != editor->anchor) {
        char *text = Selected(editor);
        VYR_SetPrimarySelectionText(text);
        VYR_FreeMemory(text);
      }
      break;
    case VYR_EVENT_MOUSE_MOTION:
      if (event->motion.state)
        editor->cursor =
            PositionAt(editor, (int)event->motion.x - kMargin, (int)event->motion.y - kMargin + editor->scroll);
      break;
    case VYR_EVENT_MOUSE_WHEEL:
      Scroll(editor, (int)(event->wheel.y * -60));
      break;
    default:
      if (event->type == editor->opened) OpenFile(editor, event->user.data1);
      if (event->type == editor->named) SaveAs(editor, event->user.data1);
      break;
  }
}

static void DrawSelection(Editor *editor) {
  int from = editor->cursor, to = editor->anchor, count = 0;
  if (from == to) return;
  Sort(&from, &to);
  TTF_SubString **parts = TTF_GetTextSubStringsForRange(editor->text, from, to - from, &count);
  VYR_SetRenderDrawColor(editor->renderer, 190, 215, 250, 255);
  for (int i = 0; i < count; i++) {
    const VYR_Rect *place = &parts[i]->rect;
    const VYR_FRect shown = {(float)(place->x + kMargin), (float)(place->y + kMargin - editor->scroll), (float)place->w,
                             (float)place->h};
    VYR_RenderFillRect(editor->renderer, &shown);
  }
  VYR_FreeMemory(parts);
}

static void Draw(Editor *editor) {
  int width, height;
  VYR_GetRenderOutputSize(editor->renderer, &width, &height);
  TTF_SetTextWrapWidth(editor->text, width > 2 * kMargin ? width - 2 * kMargin : 1);
  const VYR_Rect place = CursorAt(editor, editor->cursor);
  const int below = place.y + place.h + 2 * kMargin - height;
  if (editor->revealed != editor->cursor && editor->scroll < below) editor->scroll = below;
  if (editor->revealed != editor->cursor && editor->scroll > place.y) editor->scroll = place.y;
  editor->revealed = editor->cursor;

  VYR_SetRenderDrawColor(editor->renderer, 250, 248, 240, 255);
  VYR_RenderClear(editor->renderer);
  DrawSelection(editor);
  TTF_DrawRendererText(editor->text, kMargin, (float)(kMargin - editor->scroll));
  const VYR_FRect cursor = {(float)(place.x + kMargin - 1), (float)(place.y + kMargin - editor->scroll), 2,
                            (float)place.h};
  VYR_SetRenderDrawColor(editor->renderer, 200, 40, 40, 255);
  VYR_RenderFillRect(editor->renderer, &cursor);
  VYR_RenderPresent(editor->renderer);
}

static bool OpenFonts(Editor *editor, const char *const *files, int count) {
  for (int i = 0; i < count && editor->font_count < kMostFonts; i++) {
    TTF_Font *font = TTF_OpenFont(files[i], 16);
    if (!font) continue;
    if (editor->font_count) TTF_AddFallbackFont(editor->fonts[0], font);
    editor->fonts[editor->font_count++] = font;
  }
  return editor->font_count || VYR_SetError("there is no font: please name one");
}

/* NULL: the one in the settings. */
static bool LoadFirstFile(Editor *editor, const char *file) {
  char *folder = file ? NULL : VYR_GetPrefPath(NULL, "Notes"), *path = NULL;
  if (!file && !folder) return false;
  VYR_FormatAllocString(&path, "%s%s", file ? file : folder, file ? "" : "notes.txt");
  VYR_FreeMemory(folder);
  return path && Load(editor, path);
}

static bool Open(Editor *editor, const char *const *fonts, int font_count, const char *file) {
  if (!TTF_Init() || !OpenFonts(editor, fonts, font_count)) return false;
  if (!VYR_CreateWindowAndRenderer("Notes", 480, 320, VYR_WINDOW_RESIZABLE, &editor->window, &editor->renderer))
    return false;
  editor->engine = TTF_CreateRendererTextEngine(editor->renderer);
  editor->text = editor->engine ? TTF_CreateText(editor->engine, editor->fonts[0], "", 0) : NULL;
  if (!editor->text) return false;
  TTF_SetTextColor(editor->text, 30, 30, 50, 255);
  TTF_SetTextWrapWhitespaceVisible(editor->text, true);
  editor->opened = VYR_RegisterEvents(2);
  editor->named = editor->opened + 1;

  return LoadFirstFile(editor, file) && VYR_StartTextInput(editor->window);
}

int main(int argc, char *argv[]) {
  static Editor editor = {.running = true};
  const char *named[kMostFonts], *const *fonts = kFonts;
  int count = 0;
  for (; argc > 2 && !strcmp(argv[1], "-f") && count < kMostFonts; argc -= 2, argv += 2) named[count++] = argv[2];
  if (count) fonts = named;
  if (!count) count = sizeof kFonts / sizeof *kFonts;
  if (!VYR_Init(VYR_INIT_VIDEO) || !Open(&editor, fonts, count, argc > 1 ? argv[1] : NULL)) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  while (editor.running) {
    Draw(&editor);
    VYR_Event event;
    for (bool more = VYR_WaitEvent(&event); more && editor.running; more = VYR_PollEvent(&event))
      HandleEvent(&editor, &event);
  }
  TTF_DestroyText(editor.text);
  TTF_DestroyRendererTextEngine(editor.engine);
  TTF_Quit(); /* closes the fonts, too */
  VYR_FreeMemory(editor.path);
  VYR_Quit();
  return 0;
}
