// The methods of VIs for programs, by number. ThisApp has checked that the request is allowed, and has loaded the panel
// where it is needed. On the UI thread.
#pragma once
#include "server/References.h"

uint32_t VIMethodFlags(uint32_t method);    // answers PropFlags of heapobjs/ObjectProperties.h
bool IsVIMethodForValues(uint32_t method);  // like IsValueProperty
bool IsRunThatClosesRef(const MethodRequest& request);

// kErrNoMethod: there is no such method; kErrNotServed: only editors have it; kErrNotSupported: not on this system;
// kErrInProgress: the method ends later.
MgErr VIDoMethod(VIRef& ref, MethodRequest& request);
