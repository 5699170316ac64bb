// Methods that every object of a panel has: they keep named values with it.
#pragma once
#include "server/Application.h"

class VirtualInstrument;

// The latter are the same, called without the parameters that may be left out.
enum ObjectTagMethod : uint32_t {
    kSetObjectTag = 0x6327401,
    kDeleteObjectTag,
    kGetObjectTag,
    kSetObjectTagAttribute,
    kSetObjectTagAlone = 0x632740A,
    kGetObjectTagAlone,
    kDeleteObjectTagAlone,
};
bool IsObjectTagMethod(uint32_t id);
MgErr DoObjectTagMethod(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request);
