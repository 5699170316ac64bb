// The routines for the compiler's newer back end: the C library and numeric conversions, module 48.
#include <cmath>
#include <cstring>

#include "gencode/CallbackModules.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/X87.h"

namespace gencode {

// The versions of a function of the C library for float, double and long double, which C++ overloads.
#define C_REAL(name)                                                       \
    ROUTINE(name##f), ROUTINE(static_cast<double (*)(double)>(::name)), \
        ROUTINE(static_cast<long double (*)(long double)>(name##l))
// Pastes the type onto the name, so one use takes three slots in the order 32, 64, 80 bits:
// OURS(ToPolar) fills 45, 46 and 47, and OURS(FromPolar) starts at 48.
#define OURS(name) ROUTINE(name##Float32), ROUTINE(name##Float64), ROUTINE(name##Float80)
// Goes into the table as it stands, without ROUTINE around it.
#define NOTHING CallToNonexistentRoutine
#define TEN_TIMES_NOTHING NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING

using Binary = double (*)(double, double);

// C_REAL and OURS each take three slots, so labels jump by more than the entries seen: three uses
// of C_REAL from 3 lead to 12. The casts pick one overload where C++ has several under one name;
// powf and powl need none. fmod and atan2 from the C library have only their double form here, so
// they take one slot each.
static const Routine kRoutines[] = {
    /*   0 */ ROUTINE(memcpy), ROUTINE(memmove), ROUTINE(memset),
    /*   3 */ C_REAL(sqrt), C_REAL(log), C_REAL(log10),
    /*  12 */ ROUTINE(powf), ROUTINE(static_cast<Binary>(::pow)), ROUTINE(powl),
    /*  15 */ ROUTINE(static_cast<Binary>(::fmod)), ROUTINE(static_cast<Binary>(::atan2)),
    /*  17 */ C_REAL(sin), C_REAL(cos),
    /*  23 */ NOTHING, NOTHING,
    /*  25 */ ROUTINE(Float64ToInt8), ROUTINE(Float64ToInt16), ROUTINE(Float64ToInt32), ROUTINE(Float64ToInt64),
    /*  29 */ ROUTINE(Float64ToUInt8), ROUTINE(Float64ToUInt16), ROUTINE(Float64ToUInt32), ROUTINE(Float64ToUInt64),
    /*  33 */ C_REAL(floor), C_REAL(ceil), C_REAL(rint),
    /*  42 */ ROUTINE(lrintf), ROUTINE(static_cast<long (*)(double)>(::lrint)), ROUTINE(lrintl),
    /*  45 */ OURS(ToPolar), OURS(FromPolar), OURS(Logx), OURS(Log2), OURS(Log10), OURS(Ln), OURS(Pow),
    /*  66 */ OURS(Exp), OURS(Exp2), OURS(Exp10), OURS(Scale), OURS(Atan2),
    /*  81 */ ROUTINE(Float80ToInt64), ROUTINE(Float80ToUInt64),
    /*  83 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /*  92 */ TEN_TIMES_NOTHING, TEN_TIMES_NOTHING, TEN_TIMES_NOTHING, TEN_TIMES_NOTHING, TEN_TIMES_NOTHING,
};

namespace {
// The five runs of ten from slot 92 end at 141, which makes 142 slots; the empty ones count too.
struct LLVMCallbacks final : CallbackModule_T<LLVMCallbacks, 48, 142> {
    static constexpr const char* kName = "LLVMCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetLLVMCallbacks() {
    static LLVMCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
