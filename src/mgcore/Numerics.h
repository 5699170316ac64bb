// Numeric type codes and conversions; everything stands in the public header.
#pragma once
#include "qxrt/Numerics.h"
