#include "heapobjs/ObjectData.h"

#include <cstring>

#include "Bench.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

BENCH(InsertRow, "a row into the middle of 4096 x 4096 DBL, and out again") {
    constexpr int32_t kSide = 4096;
    constexpr size_t kRow = kSide * sizeof(double), kHalf = kSide / 2 * kRow;
    const TDImpPtr type = MakeArrayTD(2, GetFloat64TDR());
    static UHandle array;
    int32_t positions[] = {0, 0}, deltas[] = {kSide, kSide};
    AdjustArray(type, &array, positions, deltas);
    bench.Ours([type] {
        for (const int32_t delta : {1, -1}) {
            int32_t at[] = {kSide / 2, 0}, change[] = {delta, 0};
            AdjustArray(type, &array, at, change);
        }
    });
    static uint8_t* const plain = static_cast<uint8_t*>(std::calloc(kSide + 1, kRow));
    bench.Against("memmove", [] {
        std::memmove(plain + kHalf + kRow, plain + kHalf, kHalf);
        Keep(*plain);
        std::memmove(plain + kHalf, plain + kHalf + kRow, kHalf);
        Keep(*plain);
    });
}
