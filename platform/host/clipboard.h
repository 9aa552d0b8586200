// The desktop's clipboard, for texts. Any thread but the viewer's.
#pragma once
#include <functional>
#include <string>

inline namespace morphos {

// Other programs can paste it from now on, also with the middle button; an empty one stands for a clip that is no text.
// Calls replaced, on the viewer's thread, whenever another program has copied something since.
void OfferTextToDesktop(std::string text, std::function<void()> replaced);
void WatchDesktopClipboard(std::function<void()> replaced);  // the same before the first offer

// What another program offers, "" if that is no text; may wait for it a moment. False when this one's own clip counts.
bool AskDesktopForText(std::string *text);

}  // namespace morphos
