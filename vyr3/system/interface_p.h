// Objects that work through an application's functions. Inside vyr3 only.
#pragma once
#include "base/errors.h"
#include "base/owner.h"

// A new object with a copy of the record and the userdata in it, or null with an error.
template <class Object, class Interface>
Object *OpenInterface(const Interface *iface, void *userdata) {
  if (!iface) return InvalidParameter("iface"), nullptr;
  if (iface->version < sizeof *iface) {
    VYR_SetError("Invalid interface, should be initialized with VYR_INIT_INTERFACE()");
    return nullptr;
  }
  auto *object = AllocateRecord<Object>();
  if (!object) return nullptr;
  object->iface = *iface;
  object->userdata = userdata;
  return object;
}
