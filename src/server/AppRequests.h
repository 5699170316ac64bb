// What programs ask of the application, by the numbers of its properties and methods. On the UI thread.
#pragma once
#include "server/References.h"

class ThisApp;

uint32_t AppPropertyFlags(uint32_t property);  // PropFlags of heapobjs/ObjectProperties.h
int16_t AppPropertyType(uint32_t property);    // PropType, or another number of the same kind
uint32_t AppMethodFlags(uint32_t method);

// 1028: there is no such property; 1029: it can't be written; 1043: only editors have it; 53: not built yet.
MgErr AccessAppProperty(ThisApp& application, PropEntry& entry);
// Those that open or load things, while programs go on: see SerialRequests.h.
bool IsSerialAppMethod(uint32_t method);
// 1036: there is no such method; the others as above.
MgErr AppDoMethod(ThisApp& application, MethodRequest& request);
void ForgetNamedValues();  // that programs gave all others: the last context has gone
