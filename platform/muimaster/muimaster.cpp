// Questions without a window of their own, shown as Intuition's requesters. Any task.
#include <proto/intuition.h>
#include <proto/muimaster.h>

#include <string>

inline namespace morphos {
int32_t MUI_RequestA(void *, void *window, uint32_t, const char *title, const char *gadgets, const char *format,
                     const void *parameters) {
  std::string buttons;  // without the marks of the default one; they are no format here
  for (const char *c = gadgets; *c; ++c)
    if (*c == '%')
      buttons += "%%";
    else if (*c != '*' || (c > gadgets && c[-1] != '|'))
      buttons += *c;
  EasyStruct request;
  request.es_Title = title;
  request.es_TextFormat = format;
  request.es_GadgetFormat = buttons.c_str();
  return EasyRequestArgs(static_cast<Window *>(window), &request, nullptr, static_cast<const uintptr_t *>(parameters));
}
}  // namespace morphos
