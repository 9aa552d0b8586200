#include "links.h"

#include "base/errors.h"
#include "base/owner.h"
#include "library.h"

// No recursion, and no memory: each font remembers the link that led to it.
TTF_Font *Reach(TTF_Font *start, Way way) {
  const auto first = way == Way::kFallbacks ? &TTF_Font::fallbacks : &TTF_Font::users;
  const auto next = way == Way::kFallbacks ? &FallbackLink::next_fallback : &FallbackLink::next_user;
  const auto from = way == Way::kFallbacks ? &FallbackLink::user : &FallbackLink::fallback;
  const auto to = way == Way::kFallbacks ? &FallbackLink::fallback : &FallbackLink::user;
  uint32_t walk = NewWalk();
  start->walk = walk;
  start->reached_by = nullptr;
  TTF_Font *last = start, *here = start;
  for (FallbackLink *link = start->*first;;) {
    if (!link) {  // back to where this font was reached from
      link = here->reached_by;
      if (!link) break;
      here = link->*from;
      link = link->*next;
    } else if (TTF_Font *there = link->*to; there->walk != walk) {
      there->walk = walk;
      there->reached_by = link;
      last = last->next_reached = here = there;
      link = there->*first;
    } else {
      link = link->*next;
    }
  }
  last->next_reached = nullptr;
  return start;
}

template <FallbackLink *FallbackLink::*next>
static void Append(FallbackLink **list, FallbackLink *link) {
  while (*list) list = &((*list)->*next);
  *list = link;
}

template <FallbackLink *FallbackLink::*next>
static void TakeOut(FallbackLink **list, FallbackLink *link) {
  while (*list != link) list = &((*list)->*next);
  *list = link->*next;
}

static void EndLink(FallbackLink *link) {
  FontChanged(link->user, Stale::kLayouts);  // while it still reaches its users
  TakeOut<&FallbackLink::next_fallback>(&link->user->fallbacks, link);
  TakeOut<&FallbackLink::next_user>(&link->fallback->users, link);
  VYR_FreeMemory(link);
}

void Unlink(TTF_Font *font) {
  while (font->fallbacks) EndLink(font->fallbacks);
  while (font->users) EndLink(font->users);
}

bool TTF_AddFallbackFont(TTF_Font *font, TTF_Font *fallback) {
  if (!font) return InvalidParameter("font");
  if (!fallback) return InvalidParameter("fallback");
  auto *link = AllocateRecord<FallbackLink>();
  if (!link) return false;
  *link = {font, fallback, nullptr, nullptr};
  Append<&FallbackLink::next_fallback>(&font->fallbacks, link);
  Append<&FallbackLink::next_user>(&fallback->users, link);
  FontChanged(font, Stale::kLayouts);
  return true;
}

void TTF_RemoveFallbackFont(TTF_Font *font, TTF_Font *fallback) {
  if (!font || !fallback) return;
  FallbackLink *link = font->fallbacks;
  while (link && link->fallback != fallback) link = link->next_fallback;
  if (link) EndLink(link);
}

void TTF_ClearFallbackFonts(TTF_Font *font) {
  while (font && font->fallbacks) EndLink(font->fallbacks);
}
