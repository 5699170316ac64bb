// Functions behind numbers, for modules that the engine's exports have no names for. They call runtime_ueh.
#pragma once
#include "qxrt/Application.h"

namespace UniversalEscapeHatch {
using Function = int64_t (*)(uint64_t a, uint64_t b, uint64_t c);
void RegisterImplementation(int32_t selector, Function function);  // takes the place of the one before; any thread
}  // namespace UniversalEscapeHatch
