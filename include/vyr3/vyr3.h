/* The whole main library. */
#ifndef VYR_VYR3_H
#define VYR_VYR3_H
#include <vyr3/atomic.h>
#include <vyr3/display.h>
#include <vyr3/environment.h>
#include <vyr3/error.h>
#include <vyr3/events.h>
#include <vyr3/frame.h>
#include <vyr3/guid.h>
#include <vyr3/hints.h>
#include <vyr3/init.h>
#include <vyr3/log.h>
#include <vyr3/memory.h>
#include <vyr3/messagebox.h>
#include <vyr3/mutex.h>
#include <vyr3/pixels.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#include <vyr3/surface.h>
#include <vyr3/thread.h>
#include <vyr3/timer.h>
#include <vyr3/window.h>
#endif
