/*
 * Computes how many bytes a row of pixels takes, and copies a 4 x 4 matrix into a handle laid out
 * as a two-dimensional array.
 */
#include "qxscene/SceneArrays.h"

#include "mgcore/MemoryManager.h"

int32_t SceneImageRowBytes(int32_t width, uint32_t depth) {
    const int64_t bits = int64_t{width} * depth;
    int64_t bytes = (bits + 7) / 8;
    // Three pixels of 8 bits take 3 bytes, padded to 4; three of 24 bits take 9 and stay at 9.
    if (depth == 1 || depth == 4 || depth == 8)
        bytes += bytes % 2;
    else if (depth != 24 && depth != 32)
        return -1;
    return bytes > INT32_MAX ? -1 : static_cast<int32_t>(bytes);
}

MgErr SceneMatrixToArray(UHandle* array, const SceneMatrix* matrix) {
    constexpr int32_t kSize = 4;
    struct Array {
        int32_t rows, columns;
        float elements[kSize][kSize];
    };
    // A handle that is there is resized and used again, otherwise a new one is made. A failure
    // leaves *array null, so that no old matrix remains.
    const MgErr err = !matrix ? MgErr{kErrBadArg} : *array ? DSSetHandleSize(*array, sizeof(Array)) : kErrNone;
    if (!err && !*array) *array = DSNewHandle(sizeof(Array));
    if (err || !*array) {
        DSDisposeHandle(*array);
        *array = nullptr;
        return err ? err : MgErr{kErrNoMemory};
    }
    Array& out = *reinterpret_cast<Array*>(**array);
    out.rows = out.columns = kSize;
    for (int32_t r = 0; r < kSize; r++)
        for (int32_t c = 0; c < kSize; c++) out.elements[r][c] = matrix->GetElement(c, r);
    return kErrNone;
}
