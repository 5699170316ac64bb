// Methods that every object of a panel has, by its UID: they keep named values with the object.
#pragma once
#include "server/Application.h"

class VirtualInstrument;

MgErr SetObjectTag(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request);
MgErr GetObjectTag(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request);
MgErr DeleteObjectTag(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request);
MgErr SetObjectTagAttribute(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request);
