// The numeric kernels, module 5, and the routines on the floating-point unit's register stack, module 4.
#include <cmath>

#include "gencode/CallbackModules.h"
#include "mgcore/X87.h"
#include "mgcore/X87Stack.h"
#include "qxrt/Kernels.h"

namespace gencode {

// The three precisions of a kernel.
#define KERNEL(name) ROUTINE(name##S), ROUTINE(name##D), ROUTINE(name##X)
// Fills a number that has no routine, here 3 to 10. The slot can't be left out, because the
// entries after it would move to lower numbers.
#define NOTHING CallToNonexistentRoutine

// A routine's number is its position in the table. KERNEL takes three slots in the order S, D, X,
// so RTfAbs has 11, 12 and 13. The two quad remainders, 218 and 219, take one slot each, which
// puts RTcAdd at 220. The casts on the first three entries select one overload by its signature,
// since a bare overloaded name has no single address.
static const Routine kMathRoutines[] = {
    /*   0 */ ROUTINE(static_cast<int (*)(double)>(__isnan)), ROUTINE(static_cast<double (*)(double, int)>(ldexp)),
              ROUTINE(static_cast<double (*)(double)>(rint)),
    /*   3 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /*  11 */ KERNEL(RTfAbs),   KERNEL(RTfRound),  KERNEL(RTfNeg),   KERNEL(RTfSqrt),  KERNEL(RTfLogn),
    /*  26 */ KERNEL(RTfLog10), KERNEL(RTfLog2),   KERNEL(RTfLognp1), KERNEL(RTfExp),  KERNEL(RTfExpm1),
    /*  41 */ KERNEL(RTfPow10), KERNEL(RTfPow2),   KERNEL(RTfRecip), KERNEL(RTfCeil),  KERNEL(RTfFloor),
    /*  56 */ KERNEL(RTfInc),   KERNEL(RTfDec),    KERNEL(RTfSign),  KERNEL(RTfSin),   KERNEL(RTfCos),
    /*  71 */ KERNEL(RTfTan),   KERNEL(RTfSec),    KERNEL(RTfCsc),   KERNEL(RTfCot),   KERNEL(RTfAsin),
    /*  86 */ KERNEL(RTfAcos),  KERNEL(RTfAtan),   KERNEL(RTfSinh),  KERNEL(RTfCosh),  KERNEL(RTfTanh),
    /* 101 */ KERNEL(RTfAsinh), KERNEL(RTfAcosh),  KERNEL(RTfAtanh), KERNEL(RTfSinc),  KERNEL(RTfGetMantExp),
    /* 116 */ KERNEL(RTfSinCos), KERNEL(RTfMod),   KERNEL(RTfRem),
    /* 125 */ KERNEL(RTcRecip), KERNEL(RTcSin),    KERNEL(RTcCos),   KERNEL(RTcTan),   KERNEL(RTcCot),
    /* 140 */ KERNEL(RTcAsin),  KERNEL(RTcAcos),   KERNEL(RTcAtan),  KERNEL(RTcSinh),  KERNEL(RTcCosh),
    /* 155 */ KERNEL(RTcTanh),  KERNEL(RTcAsinh),  KERNEL(RTcAcosh), KERNEL(RTcAtanh), KERNEL(RTcSinc),
    /* 170 */ KERNEL(RTcSinCos),
    /* 173 */ KERNEL(RTfIsNan), KERNEL(RTfEQ0),    KERNEL(RTfNE0),   KERNEL(RTfGE0),   KERNEL(RTfLE0),
    /* 188 */ KERNEL(RTfGT0),   KERNEL(RTfLT0),    KERNEL(RTfAdd),   KERNEL(RTfSub),   KERNEL(RTfMul),
    /* 203 */ KERNEL(RTfDiv),   KERNEL(RTfLogx),   KERNEL(RTfPowx),  KERNEL(RTfAtan2), KERNEL(RTfiScale),
    /* 218 */ ROUTINE(RTQRemiQ), ROUTINE(RTQRemuQ),
    /* 220 */ KERNEL(RTcAdd),   KERNEL(RTcMul),
    /* 226 */ KERNEL(RTfEQ),    KERNEL(RTfNE),     KERNEL(RTfGE),    KERNEL(RTfLE),    KERNEL(RTfGT),
    /* 241 */ KERNEL(RTfLT),    KERNEL(RTfMaxMin),
};

// The first 25 entries initialize a Routine directly; just the three sums need ROUTINE. The sums
// stand in the order 64, 32, 80 bits, unlike the S, D, X order of the kernels.
static const Routine kX87Routines[] = {
    /*  0 */ X87StackSinh,   X87StackCosh,   X87StackTanh,    X87StackAsinh, X87StackAcosh,  X87StackAtanh,
    /*  6 */ X87StackLnp1,   X87StackPow,    X87StackCAcos,   X87StackCAcosh, X87StackCAsin, X87StackCAsinh,
    /* 12 */ X87StackCAtan,  X87StackCAtanh, X87StackCRecip,  X87StackCSinc, X87StackCCot,   X87StackCTan,
    /* 18 */ X87StackCTanh,  X87StackCCos,   X87StackCCosh,   X87StackCDiv,  X87StackCSin,   X87StackCSinCos,
    /* 24 */ X87StackCSinh,
    /* 25 */ ROUTINE(X87SumFloat64), ROUTINE(X87SumFloat32), ROUTINE(X87SumFloat80),
};

namespace {
// The last argument is the table's length: RTfMaxMin starts at 244 and ends at 246, which makes
// 247. Change it together with the table.
struct MathCallbacks final : CallbackModule_T<MathCallbacks, 5, 247> {
    static constexpr const char* kName = "MathCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
// 25 stack routines and three sums make 28.
struct x86FPUCallbacks final : CallbackModule_T<x86FPUCallbacks, 4, 28> {
    static constexpr const char* kName = "x86FPUCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// The module is built on the first call, and later calls return the same one. It has static
// storage, so callers must not delete it.
ICallbackModule* GetMathCallbacks() {
    static MathCallbacks module(kMathRoutines);
    return &module;
}
ICallbackModule* GetX86FPUCallbacks() {
    static x86FPUCallbacks module(kX87Routines);
    return &module;
}

}  // namespace gencode
