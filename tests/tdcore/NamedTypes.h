#pragma once
#include <gtest/gtest.h>

#include "tdcore/TDImpPtr.h"

// The type with this name, as elements of clusters and terminals of VIs have them.
inline TDImpPtr Named(const TDImpPtr& type, const char* name) {
    const TDImpPtr copy = type.StrippedCopy();
    EXPECT_EQ(0, copy.SetName(name));
    return copy.Canonical();
}
