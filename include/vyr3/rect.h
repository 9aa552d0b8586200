/* Points and rectangles, in whole pixels and as floats. */
#ifndef VYR_RECT_H
#define VYR_RECT_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Point {
  int x, y;
} VYR_Point;

typedef struct VYR_FPoint {
  float x, y;
} VYR_FPoint;

/* Covers the columns x to x + w - 1 and the rows y to y + h - 1. */
typedef struct VYR_Rect {
  int x, y, w, h;
} VYR_Rect;

/* Covers everything from x to x + w and from y to y + h, edges included. */
typedef struct VYR_FRect {
  float x, y, w, h;
} VYR_FRect;

/* True when they share a pixel (floats: a point). All functions here return false with an error for coordinates beyond
   about 2^30. */
bool VYR_HasRectIntersection(const VYR_Rect *a, const VYR_Rect *b);
bool VYR_HasRectIntersectionFloat(const VYR_FRect *a, const VYR_FRect *b);

/* What both cover. False when that is nothing; result is written all the same. */
bool VYR_GetRectIntersection(const VYR_Rect *a, const VYR_Rect *b, VYR_Rect *result);
bool VYR_GetRectIntersectionFloat(const VYR_FRect *a, const VYR_FRect *b, VYR_FRect *result);

/* The smallest rectangle around both. */
bool VYR_GetRectUnion(const VYR_Rect *a, const VYR_Rect *b, VYR_Rect *result);
bool VYR_GetRectUnionFloat(const VYR_FRect *a, const VYR_FRect *b, VYR_FRect *result);

/* The smallest rectangle around the points that lie in clip (NULL: all points). False when there are none. */
bool VYR_GetRectEnclosingPoints(const VYR_Point *points, int count, const VYR_Rect *clip, VYR_Rect *result);
bool VYR_GetRectEnclosingPointsFloat(const VYR_FPoint *points, int count, const VYR_FRect *clip, VYR_FRect *result);

/* Cuts a line to a rectangle; false when it lies outside. */
bool VYR_GetRectAndLineIntersection(const VYR_Rect *rect, int *x1, int *y1, int *x2, int *y2);
bool VYR_GetRectAndLineIntersectionFloat(const VYR_FRect *rect, float *x1, float *y1, float *x2, float *y2);

#ifdef __cplusplus
}
#endif
#endif
