/* Shows a gamepad as it is held: buttons, sticks and triggers. The south button rumbles, Escape leaves. Plug one in at
   any time. */
#include <stdio.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>

/* Where the buttons lie, in the order of VYR_GamepadButton; those without a place (0) are named below the pad. */
static const VYR_FPoint kButtons[VYR_GAMEPAD_BUTTON_COUNT] = {
    {480, 230}, {520, 190}, {440, 190}, {480, 150},                         /* face */
    {270, 170}, {320, 130}, {370, 170}, {220, 280}, {420, 280},             /* back, guide, start, sticks */
    {160, 80},  {480, 80},  {160, 150}, {160, 230}, {120, 190}, {200, 190}, /* shoulders, directions */
};

static void FillSquare(VYR_Renderer *renderer, float x, float y, float half) {
  VYR_FRect rect = {x - half, y - half, half * 2, half * 2};
  VYR_RenderFillRect(renderer, &rect);
}

static void DrawStick(VYR_Renderer *renderer, VYR_Gamepad *pad, float x, float y, VYR_GamepadAxis first) {
  VYR_FRect frame = {x - 34, y - 34, 68, 68};
  VYR_SetRenderDrawColor(renderer, 90, 100, 120, 255);
  VYR_RenderRect(renderer, &frame);
  VYR_SetRenderDrawColor(renderer, 240, 190, 80, 255);
  FillSquare(renderer, x + VYR_GetGamepadAxis(pad, first) / 1100.0f,
             y + VYR_GetGamepadAxis(pad, (VYR_GamepadAxis)(first + 1)) / 1100.0f, 9);
}

static void DrawPad(VYR_Renderer *renderer, VYR_Gamepad *pad) {
  static const char *kLabels[] = {"", "A", "B", "X", "Y", "x", "o", "[]", "^"};
  float below = 20;
  for (int i = 0; i < VYR_GAMEPAD_BUTTON_COUNT; ++i) {
    VYR_GamepadButton button = (VYR_GamepadButton)i;
    int down = VYR_GetGamepadButton(pad, button), has = VYR_GamepadHasButton(pad, button);
    if (!has) continue;
    VYR_SetRenderDrawColor(renderer, down ? 120 : 70, down ? 230 : 80, down ? 140 : 100, 255);
    if (kButtons[i].x > 0) {
      FillSquare(renderer, kButtons[i].x, kButtons[i].y, 15);
      VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
      VYR_RenderDebugText(renderer, kButtons[i].x - 4, kButtons[i].y - 4,
                          kLabels[VYR_GetGamepadButtonLabel(pad, button)]);
    } else {
      VYR_RenderDebugText(renderer, below, 376, VYR_GetGamepadStringForButton(button));
      below += 80;
    }
  }
  DrawStick(renderer, pad, 220, 280, VYR_GAMEPAD_AXIS_LEFTX);
  DrawStick(renderer, pad, 420, 280, VYR_GAMEPAD_AXIS_RIGHTX);
  for (int i = 0; i < 2; ++i) {
    float pulled = VYR_GetGamepadAxis(pad, (VYR_GamepadAxis)(VYR_GAMEPAD_AXIS_LEFT_TRIGGER + i)) / 32767.0f;
    VYR_FRect trigger = {i ? 440 : 120, 40, 80 * pulled, 12};
    VYR_SetRenderDrawColor(renderer, 240, 190, 80, 255);
    VYR_RenderFillRect(renderer, &trigger);
  }
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  VYR_RenderDebugText(renderer, 20, 12, VYR_GetGamepadName(pad));
}

/* Any that is there, or NULL. */
static VYR_Gamepad *OpenPad(void) {
  VYR_JoystickID *ids = VYR_GetGamepads(NULL);
  VYR_Gamepad *pad = ids && ids[0] ? VYR_OpenGamepad(ids[0]) : NULL;
  VYR_FreeMemory(ids);
  return pad;
}

static bool Leaves(const VYR_Event *event) {
  return event->type == VYR_EVENT_QUIT || (event->type == VYR_EVENT_KEY_DOWN && event->key.keycode == VYR_KEY_ESCAPE);
}

int main(void) {
  VYR_Window *window;
  VYR_Renderer *renderer;
  VYR_Gamepad *pad = NULL;
  bool running = true;
  if (!VYR_Init(VYR_INIT_VIDEO | VYR_INIT_GAMEPAD) ||
      !VYR_CreateWindowAndRenderer("Gamepad", 640, 400, 0, &window, &renderer)) {
    return fprintf(stderr, "%s\n", VYR_GetError()), 1;
  }
  while (running) {
    VYR_Event event;
    VYR_SetRenderDrawColor(renderer, 25, 30, 40, 255);
    VYR_RenderClear(renderer);
    if (pad) {
      DrawPad(renderer, pad);
    } else {
      VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
      VYR_RenderDebugText(
          renderer, 20, 20,
          VYR_HasJoystick() ? "This device has no mapping: see gamepad.h." : "Please plug in a gamepad.");
    }
    VYR_RenderPresent(renderer);
    if (!VYR_WaitEvent(&event)) break;
    do {
      if (event.type == VYR_EVENT_GAMEPAD_ADDED && !pad) pad = VYR_OpenGamepad(event.device.which);
      if (event.type == VYR_EVENT_GAMEPAD_REMOVED && pad && VYR_GetGamepadID(pad) == event.device.which) {
        VYR_CloseGamepad(pad);
        pad = OpenPad(); /* another may lie there */
      }
      if (event.type == VYR_EVENT_GAMEPAD_BUTTON_DOWN && event.joystick_button.button == VYR_GAMEPAD_BUTTON_SOUTH) {
        VYR_RumbleGamepad(pad, 0x8000, 0x8000, 200);
      }
      running = !Leaves(&event);
    } while (running && VYR_PollEvent(&event));
  }
  VYR_Quit();
  return 0;
}
