/* Programs without a main loop of their own: they hand the library four functions, and it calls them.
   Define VYR_MAIN_USE_CALLBACKS before you include VYR_main.h, and write VYR_AppInit and the others instead of main. */
#ifndef VYR_APP_H
#define VYR_APP_H
#include <vyr3/events.h>
#ifdef __cplusplus
extern "C" {
#endif

/* What each function answers. The first that isn't VYR_APP_CONTINUE ends the program. */
typedef enum VYR_AppResult { VYR_APP_CONTINUE, VYR_APP_SUCCESS, VYR_APP_FAILURE } VYR_AppResult;

/* Called once. What it stores in *appstate comes back in the others. */
typedef VYR_AppResult (*VYR_AppInitFunction)(void **appstate, int argc, char *argv[]);
/* Called again and again, as often as the hint VYR_MAIN_CALLBACK_RATE says: a rate in Hz, or "waitevent".
   Without it nothing but the program itself slows it down, with VYR_SetRenderVSync for example. */
typedef VYR_AppResult (*VYR_AppIterateFunction)(void *appstate);
/* Called for each event. Those of the application's life may come on another thread. */
typedef VYR_AppResult (*VYR_AppEventFunction)(void *appstate, VYR_Event *event);
/* Called once at the end, even if the start failed. The library quits after it. */
typedef void (*VYR_AppQuitFunction)(void *appstate, VYR_AppResult result);

/* Runs a program made of such functions; the result is that of main. */
int VYR_EnterAppMainCallbacks(int argc, char *argv[], VYR_AppInitFunction init, VYR_AppIterateFunction iterate,
                              VYR_AppEventFunction event, VYR_AppQuitFunction quit);

/* Calls an ordinary main function, for programs that start in another way. reserved is NULL. */
typedef int (*VYR_MainFunction)(int argc, char *argv[]);
int VYR_RunApp(int argc, char *argv[], VYR_MainFunction main_function, void *reserved);

#ifdef __cplusplus
}
#endif
#endif
