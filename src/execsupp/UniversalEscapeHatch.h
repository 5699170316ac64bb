// Functions that modules call by number through runtime_ueh, as the engine exports no names for them.
#pragma once
#include "qxrt/Application.h"

namespace UniversalEscapeHatch {
using Function = int64_t (*)(uint64_t a, uint64_t b, uint64_t c);
void RegisterImplementation(int32_t selector, Function function);  // replaces the former function; for any thread
}  // namespace UniversalEscapeHatch
