/*
 * Measures the routines that lengthen, fill, insert into and delete from arrays held by handles,
 * against std::vector and std::fill. The growing arrays start from a null handle and are disposed
 * of within the run, so allocation and freeing count on both sides. The fill works on memory that
 * exists beforehand and is timed alone.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "Bench.h"
#include "data/ArrayRoutines.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

// Ours is slower: each step is a call that checks the handle; the vector needs none.
BENCH(ArrayAppend, "10 million doubles appended one by one") {
    constexpr int32_t kCount = 10000000;
    bench.Ours([] {
        UHandle array = nullptr;
        for (int32_t i = 0; i < kCount; i++) {
            // The new length is passed through a pointer to a pointer, so both need a variable of
            // their own in each step.
            int32_t count = i + 1, *like = &count;
            FlatVectorResize(8, 8, &array, &like);
            // The int32 length is padded to 8 bytes, where the doubles begin. *array is read again
            // after each resize, because the block may have moved.
            reinterpret_cast<double*>(*array + 8)[i] = i;
        }
        DSDisposeHandle(array);
    });
    bench.Against("std::vector::push_back", [] {
        std::vector<double> array;
        for (int32_t i = 0; i < kCount; i++) {
            array.push_back(i);
            Keep(array.data());
        }
    });
}

// Ours is slower: each step is a call that checks the handle (6 ns); the vector needs none.
BENCH(ArrayNumericResize, "an array of a million int16 made longer one by one, in blocks of the exact size") {
    constexpr int32_t kCount = 1000000;
    bench.Ours([] {
        UHandle array = nullptr;
        for (int32_t i = 1; i <= kCount; i++) {
            // Here i is the new length, not an index, so it starts at 1. The caller stores it at
            // the head of the block after the resize.
            NumericArrayResize(kTCInt16, 1, &array, i);
            *ArraySizes(array) = i;
        }
        DSDisposeHandle(array);
    });
    bench.Against("std::vector::resize", [] {
        std::vector<int16_t> array;
        for (int32_t i = 1; i <= kCount; i++) {
            array.resize(i);
            Keep(array.data());
        }
    });
}

BENCH(ArrayInit, "10 million points of 24 bytes, all the same") {
    constexpr int32_t kCount = 10000000;
    struct Point {
        double x, y, z;
    };
    // Static, so that lambdas without captures can reach it; its 240 MB are allocated before the
    // timing begins.
    static std::vector<Point> points(kCount);
    bench.Ours([] {
        const Point point{1, 2, 3};
        FillArrayElts(&point, sizeof point, points.data(), kCount);
    });
    bench.Against("std::fill", [] {
        std::fill(points.begin(), points.end(), Point{1, 2, 3});
        Keep(points.data());
    });
}

BENCH(ArrayInsertDelete, "an element inserted in the middle of 1 million doubles and removed again, 100 times") {
    constexpr int32_t kCount = 1000000;
    bench.Ours([] {
        UHandle array = nullptr;
        SetFlatVectorSize(8, 8, &array, kCount);
        for (int32_t i = 0; i < 100; i++) {
            // The deletion takes out what the insertion put in, so each round starts with 1000000
            // elements. Both have to move the half behind index 500000, about 4 MB each time.
            InsertDefDataIntoArray(&array, nullptr, -1, 1, 8, 8, 0, kCount / 2, 1);
            DeleteFromArray(&array, -1, &array, 1 << 16, 8, 8, 0, kCount / 2, 1, 0, nullptr, nullptr, -2);
        }
        DSDisposeHandle(array);
    });
    bench.Against("std::vector", [] {
        std::vector<double> array(kCount);
        for (int32_t i = 0; i < 100; i++) {
            array.insert(array.begin() + kCount / 2, 0);
            Keep(array.data());
            array.erase(array.begin() + kCount / 2);
        }
    });
}
