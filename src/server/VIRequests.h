// What VIs answer to programs: their methods and properties, by their numbers. ThisApp has made sure that the request is
// allowed, and has loaded the panel where it is needed. On the UI thread.
#pragma once
#include "server/References.h"

constexpr uint32_t kRequestNeedsPanel = 0x2;  // see PropFlags of server/ObjectProperties.h

// What there is to know of them before; UINT32_MAX for one that VIs don't have, or not yet.
uint32_t VIMethodFlags(uint32_t method);
uint32_t VIPropertyFlags(uint32_t property);

MgErr DoVIMethod(VIRef& ref, MethodRequest& request);
MgErr AccessVIProperty(VIRef& ref, PropEntry& entry);
