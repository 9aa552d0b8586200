// The icons of programs as one sees them on the Workbench screen. Any thread.
#pragma once

inline namespace morphos {
struct Window;

Window *ShowIcon(const char *text);  // null when there is no place for it
void HideIcon(Window *picture);      // null is ignored

void UseIcon(const Window *picture);  // called when the user double-clicked it
}  // namespace morphos
