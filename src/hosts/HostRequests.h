// Properties and methods for hosts, by the class of the object: see typedesc/ObjectClasses.h.
#pragma once
#include "hosts/HostTypes.h"

enum HostClass : int32_t { kHostApp = 1, kHostVI = 2, kHostProject = 73, kHostItem = 74, kHostLibrary = 80 };

// value: receives the property, or has its new value.
MgErr AccessHostProperty(HostClass of, uint32_t ref, uint32_t property, void* value, bool reads, char* errorText);
MgErr InvokeHostMethod(HostClass of, uint32_t ref, uint32_t method, uint32_t count, void* const* values,
                       char* errorText);
