/* Sorting, and searching in what is sorted. */
#ifndef VYR_SORT_H
#define VYR_SORT_H
#include <stddef.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Below 0 when a comes before b, 0 when they are equal, above 0 when a comes after b. */
typedef int (*VYR_CompareCallback)(const void *a, const void *b);
typedef int (*VYR_CompareWithContextCallback)(void *userdata, const void *a, const void *b);

/* Sort count elements of size bytes in place. Equal elements may change places. */
void VYR_Sort(void *base, size_t count, size_t size, VYR_CompareCallback compare);
void VYR_SortWithContext(void *base, size_t count, size_t size, VYR_CompareWithContextCallback compare, void *userdata);

/* An element that equals the key, or NULL. The key is the first one that compare gets. */
void *VYR_BinarySearch(const void *key, const void *base, size_t count, size_t size, VYR_CompareCallback compare);
void *VYR_BinarySearchWithContext(const void *key, const void *base, size_t count, size_t size,
                                  VYR_CompareWithContextCallback compare, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
