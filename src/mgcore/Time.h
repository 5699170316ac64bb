// The engine's clocks; everything stands in the public header.
#pragma once
#include "qxrt/Time.h"
