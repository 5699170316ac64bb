/*
 * Builds the one constant that is spelled out as bytes, and offers a service object that adds just
 * a name to its base class.
 */
#include "mgcore/FloatingPointConstants.h"

#include <cstring>

#include "mgcore/ServiceRegistry.h"

long double FPConstExtNaN() {
    // Least significant byte first: the last two give 0x7FFF, a clear sign with the highest
    // exponent.
    static constexpr uint8_t kBits[10] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x7F};
    long double value = 0;
    std::memcpy(&value, kBits, sizeof kBits);
    return value;
}

namespace {
class FloatingPointConstants_Service final : public RefcountedServiceObject_T<FloatingPointConstants_Service> {
    const char* GetName() const override { return "FloatingPointConstants"; }
};
}  // namespace

IServiceObject* GetFloatingPointConstantsService() { return FloatingPointConstants_Service::Instance(); }
