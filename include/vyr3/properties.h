/* Property sets: named values of any type. */
#ifndef VYR_PROPERTIES_H
#define VYR_PROPERTIES_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* A property set; 0 is none. */
typedef uint32_t VYR_PropertiesID;

typedef enum VYR_PropertyType {
  VYR_PROPERTY_INVALID,
  VYR_PROPERTY_POINTER,
  VYR_PROPERTY_STRING,
  VYR_PROPERTY_NUMBER,
  VYR_PROPERTY_FLOAT,
  VYR_PROPERTY_BOOLEAN
} VYR_PropertyType;

/* Releases a pointer property's value: exactly once, when it is replaced, removed or lost. The set may be used, and has
   the new value already, if there is one: a cleanup can't change that. */
typedef void (*VYR_PropertyCleanup)(void *userdata, void *value);
typedef void (*VYR_PropertyCallback)(void *userdata, VYR_PropertiesID properties, const char *name);

/* A new empty set, or 0 with an error. Destroy it with VYR_DestroyProperties. */
VYR_PropertiesID VYR_CreateProperties(void);

/* Destroys a set and releases its values; 0 is ignored. */
void VYR_DestroyProperties(VYR_PropertiesID properties);

/* The set of the whole application; 0 with an error. Don't destroy it. */
VYR_PropertiesID VYR_GetGlobalProperties(void);

/* Copies everything but pointers with a cleanup; false when something could not be copied. */
bool VYR_CopyProperties(VYR_PropertiesID source, VYR_PropertiesID destination);

/* Keeps other threads out of a set across several calls. */
bool VYR_LockProperties(VYR_PropertiesID properties);
void VYR_UnlockProperties(VYR_PropertiesID properties);

/* Sets a value; false with an error. NULL removes the property. Strings are copied. */
bool VYR_SetPointerProperty(VYR_PropertiesID properties, const char *name, void *value);
bool VYR_SetStringProperty(VYR_PropertiesID properties, const char *name, const char *value);
bool VYR_SetNumberProperty(VYR_PropertiesID properties, const char *name, int64_t value);
bool VYR_SetFloatProperty(VYR_PropertiesID properties, const char *name, float value);
bool VYR_SetBooleanProperty(VYR_PropertiesID properties, const char *name, bool value);

/* Takes value: cleanup(userdata, value) runs exactly once, even if this call fails. */
bool VYR_SetPointerPropertyWithCleanup(VYR_PropertiesID properties, const char *name, void *value,
                                       VYR_PropertyCleanup cleanup, void *userdata);

/* The value, converted from another type where that makes sense, or fallback. They never set an error. A string
   belongs to the set and is valid until the property changes: lock the set while you use strings that other threads
   may change. */
void *VYR_GetPointerProperty(VYR_PropertiesID properties, const char *name, void *fallback);
const char *VYR_GetStringProperty(VYR_PropertiesID properties, const char *name, const char *fallback);
int64_t VYR_GetNumberProperty(VYR_PropertiesID properties, const char *name, int64_t fallback);
float VYR_GetFloatProperty(VYR_PropertiesID properties, const char *name, float fallback);
bool VYR_GetBooleanProperty(VYR_PropertiesID properties, const char *name, bool fallback);

bool VYR_HasProperty(VYR_PropertiesID properties, const char *name);
VYR_PropertyType VYR_GetPropertyType(VYR_PropertiesID properties, const char *name);

/* Removes a property; true also when there was none. */
bool VYR_ClearProperty(VYR_PropertiesID properties, const char *name);

/* Calls back for each property; false with an error. Lock the set if other threads may change it meanwhile. */
bool VYR_EnumerateProperties(VYR_PropertiesID properties, VYR_PropertyCallback callback, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
