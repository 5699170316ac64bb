#include "heapobjs/DataRecipes.h"

#include "Bench.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

BENCH(DataRecipe, "a million numbers from double to single") {
    constexpr int32_t kCount = 1000000;
    const TDImpPtr doubles = MakeArrayTD(1, GetFloat64TDR()), singles = MakeArrayTD(1, GetFloat32TDR());
    QXLocalArray from(doubles), to(singles);
    from.SetArraySize(kCount);
    to.SetArraySize(kCount);
    LoopOfSourceNumElts_DMRecipe loop(doubles, singles);
    loop.Add<CopyConvertNum_DMInstruction>(GetFloat64TDR(), GetFloat32TDR());
    loop.Add<BumpSourceDestPtrs_DMInstruction>(8, 4);
    bench.Ours([&] {
        loop.source = static_cast<uint8_t*>(from.data);
        loop.destination = static_cast<uint8_t*>(to.data);
        Keep(loop.InterpretRecipe());
    });
    const auto* const source = static_cast<const double*>(from.ArrayElementPtr().data);
    auto* const destination = static_cast<float*>(to.ArrayElementPtr().data);
    bench.Against("a plain loop", [=] {
        for (int32_t i = 0; i < kCount; i++) destination[i] = float(source[i]);
        Keep(destination[0]);
    });
}
