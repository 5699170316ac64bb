// Quicksort with the median of three as pivot. Ranges that are still to be sorted lie on the stack. The smaller part is
// always sorted first, so that there are never more of them than the count has bits.
#include <cstring>
#include <utility>

#include "mgcore/Sorting.h"

namespace {

template <class Unit>
void SwapUnits(char* a, char* b) {
    Unit x, y;
    std::memcpy(&x, a, sizeof x);
    std::memcpy(&y, b, sizeof y);
    std::memcpy(a, &y, sizeof y);
    std::memcpy(b, &x, sizeof x);
}

struct Pair {
    uint64_t first, second;
};

struct SwapBytes {
    size_t size;
    void operator()(char* a, char* b) const {
        size_t i = 0;
        for (; size - i >= 8; i += 8) SwapUnits<uint64_t>(a + i, b + i);
        for (; i < size; i++) std::swap(a[i], b[i]);
    }
};
template <class Unit>
struct SwapOne {
    void operator()(char* a, char* b) const { SwapUnits<Unit>(a, b); }
};

template <class Compare, class Swap>
class Sorter {
public:
    Sorter(size_t stride, Compare compare, Swap swap) : m_stride(stride), m_compare(compare), m_swap(swap) {}

    void Sort(char* lo, char* hi) {  // from the first element to the last
        struct Range {
            char *lo, *hi;
        } waiting[32];
        size_t count = 0;
        for (;;) {
            const size_t n = static_cast<size_t>(hi - lo) / m_stride + 1;
            if (n <= 3) {
                if (n == 2) Order(lo, hi);
                if (n == 3) MedianOfThree(lo, lo + m_stride, hi);
                if (!count) return;
                lo = waiting[--count].lo;
                hi = waiting[count].hi;
                continue;
            }
            char* const middle = Partition(lo, hi, n);
            if (middle - lo <= hi - middle) {
                if (middle + m_stride < hi) waiting[count++] = {middle + m_stride, hi};
                hi = middle;
            } else {
                if (lo < middle - m_stride) waiting[count++] = {lo, middle - m_stride};
                lo = middle;
            }
        }
    }

private:
    void Order(char* a, char* b) {
        if (m_compare(a, b) > 0) m_swap(a, b);
    }
    void MedianOfThree(char* lo, char* mid, char* hi) {
        Order(lo, mid);
        Order(lo, hi);
        Order(mid, hi);
    }

    // Divides the range, and answers the pivot's place: nothing before it is larger, and nothing behind it smaller.
    char* Partition(char* lo, char* hi, size_t n) {
        char* const mid = lo + (n - 1) / 2 * m_stride;
        MedianOfThree(lo, mid, hi);
        char* const pivot = hi - m_stride;
        if (mid != pivot) m_swap(mid, pivot);
        char *i = lo, *j = pivot;
        for (;; i += m_stride) {  // moving on after an exchange divides equal elements evenly
            while (i != j && m_compare(i, pivot) < 0) i += m_stride;
            if (i == j) break;
            do j -= m_stride;
            while (j != i && m_compare(j, pivot) > 0);
            if (i == j) break;
            m_swap(i, j);
        }
        if (i != pivot) m_swap(i, pivot);
        return i;
    }

    const size_t m_stride;
    const Compare m_compare;
    const Swap m_swap;
};

template <class Compare>
void SortElements(void* base, int32_t count, int32_t swapSize, int32_t stride, Compare compare) {
    if (count < 2 || stride < 1 || swapSize < 1) return;
    const auto step = static_cast<size_t>(stride);
    char* const first = static_cast<char*>(base);
    char* const last = first + static_cast<size_t>(count - 1) * step;
    const auto sort = [&](auto swap) { Sorter<Compare, decltype(swap)>(step, compare, swap).Sort(first, last); };
    switch (swapSize) {
        case 4: return sort(SwapOne<uint32_t>());
        case 8: return sort(SwapOne<uint64_t>());
        case 16: return sort(SwapOne<Pair>());
        default: return sort(SwapBytes{static_cast<size_t>(swapSize)});
    }
}

}  // namespace

void QSort2(void* base, int32_t count, int32_t swapSize, int32_t stride, CompareProc compare) {
    SortElements(base, count, swapSize, stride, compare);
}
void QSort(void* base, int32_t count, int32_t size, CompareProc compare) { QSort2(base, count, size, size, compare); }
void QSortWithArg(void* base, int32_t count, int32_t size, CompareWithArgProc compare, void* arg) {
    SortElements(base, count, size, size, [=](const void* a, const void* b) { return compare(a, b, arg); });
}

int32_t BinSearch(const void* base, int32_t count, int32_t size, const void* key, CompareProc compare) {
    int32_t lo = 0, hi = count - 1;
    while (lo <= hi) {
        const int32_t mid = lo + (hi - lo) / 2;
        const int32_t order = compare(key, static_cast<const char*>(base) + int64_t{mid} * size);
        if (!order) return mid;
        if (order > 0) lo = mid + 1;
        else hi = mid - 1;
    }
    return -lo - 1;
}

int32_t CompareU64(const void* a, const void* b) {
    uint64_t x, y;
    std::memcpy(&x, a, sizeof x);
    std::memcpy(&y, b, sizeof y);
    return x < y ? -1 : x > y;
}
int32_t CompareU32Diff(const void* a, const void* b) {
    uint32_t x, y;
    std::memcpy(&x, a, sizeof x);
    std::memcpy(&y, b, sizeof y);
    return static_cast<int32_t>(x - y);
}
