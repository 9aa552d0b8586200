/* What happens to the application as a whole, told to the library by whoever starts and stops applications. It sends
   the events: those of the windows to the queue, those of the application to event filters and watchers at once. */
#ifndef VYR_APP_LIFE_H
#define VYR_APP_LIFE_H
#ifdef __cplusplus
extern "C" {
#endif

void VYR_SendAppTerminating(void);
void VYR_SendAppLowMemory(void);
void VYR_SendAppWillEnterBackground(void); /* minimizes the windows and takes the keyboard focus */
void VYR_SendAppDidEnterBackground(void);
void VYR_SendAppWillEnterForeground(void);
void VYR_SendAppDidEnterForeground(void); /* restores both */

#ifdef __cplusplus
}
#endif
#endif
