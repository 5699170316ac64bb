// The parts of controls that show the state of their connection to data on the network: see bindings/DataBinding.h.
#pragma once
#include <cstdint>

constexpr int32_t kKelvastSignPart = 96, kVBXSignPart = 109;
constexpr bool IsBindingSign(int32_t partID) {
    return partID == kKelvastSignPart || partID == kVBXSignPart;
}
