// Questions without a window of their own, shown as Intuition's requesters. Any task.
#include <proto/intuition.h>
#include <proto/muimaster.h>

#include <string>

inline namespace morphos {
int32_t MUI_RequestA(void *, void *window, uint32_t flags, const char *title, const char *gadgets, const char *format,
                     const void *parameters) {
  std::string buttons;  // without the mark of the default one; they are no format here
  int count = 1, marked = 0;
  for (const char *c = gadgets; *c; ++c) {
    count += *c == '|';
    if (*c == '*' && (c == gadgets || c[-1] == '|'))
      marked = marked ? marked : count;
    else
      buttons += *c == '%' ? "%%" : std::string(1, *c);
  }
  EasyStruct request;
  request.es_Flags = flags | EasyRequestKeys(marked, 0);
  request.es_Title = title;
  request.es_TextFormat = format;
  request.es_GadgetFormat = buttons.c_str();
  return EasyRequestArgs(static_cast<Window *>(window), &request, nullptr, static_cast<const uintptr_t *>(parameters));
}
}  // namespace morphos
