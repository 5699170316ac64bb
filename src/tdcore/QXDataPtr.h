// A typed value in a data space: where it lies and what it is.
#pragma once
#include "tdcore/TDImpPtr.h"

struct QXDataPtr {
    TDImpPtr type;
    void* data = nullptr;  // borrowed
};
