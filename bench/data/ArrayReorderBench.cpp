#if __has_include(<eigen3/Eigen/Core>)
#include <eigen3/Eigen/Core>
#endif
#include <algorithm>
#include <cstring>
#include <vector>

#include "Bench.h"
#include "data/ArrayRoutines.h"
#include "mgcore/MemoryManager.h"

static void TransposeDoubles(Bench& bench, int32_t rows, int32_t columns) {
    const size_t count = size_t(rows) * columns;
    const AutoDSHandle<> matrix(DSNewHandle(8 + count * sizeof(double)));
    std::memset(*matrix, 0, 8 + count * sizeof(double));
    ArraySizes(matrix.Get())[0] = rows;
    ArraySizes(matrix.Get())[1] = columns;
    bench.Ours([&] {
        UHandle array = matrix.Get();
        TransposeArray(&array, sizeof(double));
    });
#if __has_include(<eigen3/Eigen/Core>)
    Eigen::MatrixXd other = Eigen::MatrixXd::Random(rows, columns);
    bench.Against("Eigen transposeInPlace", [&] {
        other.transposeInPlace();
        Keep(other.data());
    });
#endif
    std::vector<double> from(count), to(count);
    bench.Against("memcpy of the same bytes", [&] {
        std::memcpy(to.data(), from.data(), count * sizeof(double));
        Keep(to.data());
    });
}
// Ours is slower than memcpy, since it reads in another order than it writes. memcpy is only the limit, not a goal.
BENCH(ArrayTransposeSquare, "4096 x 4096 doubles transposed in place") {
    TransposeDoubles(bench, 4096, 4096);
}
// Ours is slower than memcpy, since it reads in another order than it writes. memcpy is only the limit, not a goal.
BENCH(ArrayTransposeOblong, "3000 x 5592 doubles transposed") {
    TransposeDoubles(bench, 3000, 5592);
}

template <size_t size>
static void RotateElements(Bench& bench) {
    struct Element {
        uint8_t bytes[size];
    };
    constexpr int32_t kCount = 10000000, kShift = 3141592;
    std::vector<Element> ours(kCount), other(kCount);
    bench.Ours([&] { RotateArray(kShift, kCount, ours.data(), size); });
    bench.Against("std::rotate", [&] {
        std::rotate(other.begin(), other.end() - kShift, other.end());
        Keep(other.data());
    });
}
BENCH(ArrayRotateBytes, "10 million bytes rotated by a third") {
    RotateElements<1>(bench);
}
BENCH(ArrayRotateNumbers, "10 million elements of 8 bytes rotated by a third") {
    RotateElements<8>(bench);
}
BENCH(ArrayRotatePoints, "10 million elements of 24 bytes rotated by a third") {
    RotateElements<24>(bench);
}
