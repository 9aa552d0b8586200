// Showing, hiding, minimizing and maximizing windows. What is asked of a hidden window waits in its pending_flags until
// it is shown. The video thread.
#include "displays_p.h"
#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/mouse_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Hidden by the application. A window that was minimized may be invisible too, but the driver can act on it.
static bool WaitsForShow(const VYR_Window *window) {
  // With both HIDDEN and MINIMIZED set, a window waits only if in_background is set too.
  const bool minimized = window->flags & VYR_WINDOW_MINIMIZED && !window->in_background;
  return window->flags & VYR_WINDOW_HIDDEN && !minimized;
}

// Calls function(child) for each child, newest first, as long as the parent lives.
template <class Function>
static void ForEachChild(VYR_WindowID parent, Function function) {
  // Compares IDs and not pointers, so the loop never reads a parent that function has destroyed.
  ForEachWindow([&](VYR_Window *window) {
    if (window->parent && window->parent->id == parent) function(window);
  });
}

static void ShowAlone(VYR_Window *window) {
  const WindowRef ref(window);
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // A driver without show_window reports no focus for it, so both kinds are set by hand: the mouse
  // here and the keyboard below, after another look at whether the window still exists.
  if (device->show_window)
    device->show_window(device, window);
  else
    VYR_SetMouseFocus(window);
  if (!ref.Gone() && !device->show_window) VYR_SetKeyboardFocus(window);
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_SHOWN, 0, 0);
}

bool VYR_ShowWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  if (!WaitsForShow(window)) return true;  // the user decides when a minimized one comes back
  // A child can't appear before its parent. It is marked, and the parent's own VYR_ShowWindow
  // shows it later; the assignment also yields the true that is returned.
  if (window->parent && WaitsForShow(window->parent)) return window->restore_on_show = true;
  // Taken while the window surely exists. If a watcher destroys it in ShowAlone, the ID matches no
  // child and the loop does nothing.
  VYR_WindowID id = window->id;
  ShowAlone(window);
  ForEachChild(id, [](VYR_Window *child) {
    if (!child->restore_on_show) return;
    // Cleared before the call, as the child may be gone after it.
    child->restore_on_show = false;
    VYR_ShowWindow(child);
  });
  return true;
}

static void HideAlone(VYR_Window *window) {
  constexpr VYR_WindowFlags kept = VYR_WINDOW_FULLSCREEN | VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED |
                                   VYR_WINDOW_MOUSE_GRABBED | VYR_WINDOW_KEYBOARD_GRABBED;
  const WindowRef ref(window);
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Saved before the driver hides the window, since its reports may change the flags.
  // VYR_OnWindowShown applies them again.
  window->pending_flags = window->flags & kept;
  window->is_hiding = true;
  if (device->hide_window) {
    device->hide_window(device, window);
  } else {
    if (VYR_GetMouseFocus() == window) VYR_SetMouseFocus(nullptr);
    if (VYR_GetKeyboardFocus() == window) VYR_SetKeyboardFocus(nullptr);
  }
  if (ref.Gone()) return;
  // Set only around the driver's call, so that code running inside it can tell a hide in progress.
  window->is_hiding = false;
  window->flags &= ~VYR_WINDOW_MINIMIZED;  // it comes back with pending_flags
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_HIDDEN, 0, 0);
}

bool VYR_HideWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  if (window->flags & VYR_WINDOW_HIDDEN) {
    // Hiding a child that is hidden along with its parent means that it shall stay so when the
    // parent returns.
    window->restore_on_show = false;
    return true;
  }
  const WindowRef ref(window);
  // Children go before their parent. Those hidden already are passed over and get no mark, so that
  // showing the parent brings back only the ones that were visible.
  ForEachChild(ref.ID(), [](VYR_Window *child) {
    if (child->flags & VYR_WINDOW_HIDDEN) return;
    const WindowRef hidden(child);
    VYR_HideWindow(child);
    if (!hidden.Gone()) child->restore_on_show = true;
  });
  if (!ref.Gone()) HideAlone(window);
  return true;
}

bool VYR_RaiseWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Raising a hidden window does nothing and still counts as success; the request isn't kept for
  // later.
  if (!(window->flags & VYR_WINDOW_HIDDEN)) device->raise_window(device, window);
  return true;
}

bool VYR_SyncWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return !device->sync_window || device->sync_window(device, window);
}

bool Settle(VYR_Window *window) {
  // The result of the sync is dropped: the operation has been handed over, and a wait that fails
  // doesn't undo it.
  if (window && VYR_SyncWindowOperations()) VYR_SyncWindow(window);
  return true;
}

// One of the driver's operations, or a change of pending_flags when the window has to be shown first.
static bool ChangeState(VYR_Window *window, void (*operation)(VYR_VideoDevice *device, VYR_Window *window),
                        VYR_WindowFlags off, VYR_WindowFlags on) {
  // The bits in off go and those in on come: maximizing a waiting window and then restoring it
  // leaves neither state pending.
  if (WaitsForShow(window)) {
    window->pending_flags = (window->pending_flags & ~off) | on;
    return true;
  }
  const WindowRef ref(window);
  operation(VYR_GetVideoDevice(), window);
  return Settle(ref.Get());
}

bool VYR_MaximizeWindow(VYR_Window *window) {
  if (!CheckTopLevelWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Asked before ChangeState, so that a request the driver can't carry out fails at once, even for
  // a hidden window, and doesn't wait in pending_flags.
  if (!device->maximize_window) return NotSupported();
  if (!(window->flags & VYR_WINDOW_RESIZABLE))
    return VYR_SetError("A window without the 'VYR_WINDOW_RESIZABLE' flag can't be maximized");
  return ChangeState(window, device->maximize_window, 0, VYR_WINDOW_MAXIMIZED);
}

bool VYR_MinimizeWindow(VYR_Window *window) {
  if (!CheckTopLevelWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->minimize_window ? ChangeState(window, device->minimize_window, 0, VYR_WINDOW_MINIMIZED)
                                 : NotSupported();
}

bool VYR_RestoreWindow(VYR_Window *window) {
  if (!CheckTopLevelWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->restore_window
             ? ChangeState(window, device->restore_window, VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED, 0)
             : NotSupported();
}

// Event watchers run in the middle of each step, and may destroy the window.
void VYR_ApplyWindowFlags(VYR_Window *window, VYR_WindowFlags flags) {
  const WindowRef ref(window);
  // Restores only if neither state is wanted, so this and the next line never both run, and the
  // next needs no check that the window still exists.
  if (!(flags & (VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED))) VYR_RestoreWindow(window);
  if (flags & VYR_WINDOW_MAXIMIZED) VYR_MaximizeWindow(window);
  // Called without the flag as well, to leave full screen. Minimizing follows it, so that the
  // window ends up minimized and not brought back by an earlier step.
  if (!ref.Gone()) VYR_SetWindowFullscreen(window, flags & VYR_WINDOW_FULLSCREEN);
  if (flags & VYR_WINDOW_MINIMIZED && !ref.Gone()) VYR_MinimizeWindow(window);
  if (flags & VYR_WINDOW_MODAL && !ref.Gone()) VYR_SetWindowModal(window, true);
  // A window that is still hidden keeps the grabs in pending_flags; a visible one that has no
  // focus yet gets the flag and grabs when focus comes.
  if (flags & VYR_WINDOW_MOUSE_GRABBED && !ref.Gone()) VYR_SetWindowMouseGrab(window, true);
  if (flags & VYR_WINDOW_KEYBOARD_GRABBED && !ref.Gone()) VYR_SetWindowKeyboardGrab(window, true);
}

void VYR_FinishWindowCreation(VYR_Window *window, VYR_WindowFlags flags) {
  const WindowRef ref(window);
  if (window->flags & VYR_WINDOW_EXTERNAL) return;
  // For a window that is still hidden this only fills pending_flags. VYR_ShowWindow then sends the
  // event whose handler applies them; with VYR_WINDOW_HIDDEN in flags they wait until the
  // application shows it.
  if (!IsPopup(window)) VYR_ApplyWindowFlags(window, flags);
  if (!(flags & VYR_WINDOW_HIDDEN) && !ref.Gone()) VYR_ShowWindow(window);
}
