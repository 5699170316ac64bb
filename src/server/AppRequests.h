// The properties and methods of the application for programs, by number. On the UI thread.
#pragma once
#include "server/References.h"

class ThisApp;

uint32_t AppPropertyFlags(uint32_t property);  // answers PropFlags of heapobjs/ObjectProperties.h
int16_t AppPropertyType(uint32_t property);    // answers PropType, or another number of the same kind
uint32_t AppMethodFlags(uint32_t method);

// kErrNoProperty: there is no such property; kErrReadOnly: it can't be written; kErrNotServed: only editors have it;
// kErrNotSupported: this engine doesn't have it.
MgErr AccessAppProperty(ThisApp& application, PropEntry& entry);
// True for methods that open or load things while programs go on: see SerialRequests.h.
bool IsSerialAppMethod(uint32_t method);
// kErrNoMethod: there is no such method; other errors as for properties.
MgErr AppDoMethod(ThisApp& application, MethodRequest& request);
void ForgetNamedValues();  // forgets the values that programs gave all others, when the last context has gone
