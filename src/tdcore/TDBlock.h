// Blocks of data without a type of their own. So far only what others ask of them.
#pragma once
#include "tdcore/TDImpPtr.h"

uint32_t RepeatCount(const TDImpPtr& repeatedBlock);
