#if __has_include(<eigen3/Eigen/Core>)
#include <eigen3/Eigen/Core>
#include <vector>

#include "Bench.h"
#include "data/ArrayRoutines.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Matrices.h"

constexpr int32_t kSize = 2048;

static UHandle NewMatrix() {
    const int32_t size = kSize;
    UHandle matrix = nullptr;
    RTResizeMatrix_Real(&matrix, &size, &size);
    return matrix;
}

BENCH(MatrixResize, "a row and a column more for 2048 x 2048 doubles, and back") {
    UHandle matrix = NewMatrix();
    const auto resize = [&](int32_t size) { RTResizeMatrix_Real(&matrix, &size, &size); };
    bench.Ours([&] {
        resize(kSize + 1);
        resize(kSize);
    });
    Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> other;
    other.setZero(kSize, kSize);
    bench.Against("Eigen conservativeResize", [&] {
        other.conservativeResize(kSize + 1, kSize + 1);
        other.conservativeResize(kSize, kSize);
        Keep(other.data());
    });
    DSDisposeHandle(matrix);
}

BENCH(MatrixSubmatrix, "the inner 1024 x 1024 of 2048 x 2048 doubles read and written back") {
    UHandle matrix = NewMatrix(), part = nullptr;
    const int32_t first = kSize / 4, last = 3 * kSize / 4 - 1;
    bench.Ours([&] {
        RTGetSubmatrix_Real(matrix, &first, &last, &first, &last, &part);
        RTSetSubmatrix_Real(&matrix, &first, &last, &first, &last, part);
    });
    Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor> other, inner;
    other.setZero(kSize, kSize);
    bench.Against("Eigen block", [&] {
        inner = other.block(first, first, kSize / 2, kSize / 2);
        other.block(first, first, kSize / 2, kSize / 2) = inner;
        Keep(other.data());
    });
    DSDisposeHandle(matrix);
    DSDisposeHandle(part);
}
#endif
