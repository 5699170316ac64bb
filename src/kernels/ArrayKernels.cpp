// One operand: element by element, or the whole array reduced to one number.
#include "kernels/KernelTables.h"
#include "kernels/KernelsPriv.h"

namespace {

// Supplies the kernels with one operand, which either map each element to a result or fold an
// array into one number. Each small struct holds a single operation; UnaryKernel and ReduceKernel
// walk the memory and call its Do on single elements and on vectors alike. Two tables built at
// compile time hold the resulting function pointers. The order of the Add calls fixes each entry's
// index, so new entries may only go behind the existing ones.
struct Increment {
    template <class T, class E>
    static E Do(E x) {
        // Narrow integers are promoted to int for the addition, and the cast wraps them back: 255
        // + 1 = 256 becomes 0 for uint8_t.
        return static_cast<E>(x + T{1});
    }
};
struct Decrement {
    template <class T, class E>
    static E Do(E x) {
        return static_cast<E>(x - T{1});
    }
};
struct Square {
    template <class T, class E>
    static E Do(E x) {
        // True for single integers only; vectors of them take the other branch. As int, 65535 *
        // 65535 would overflow, which is undefined. As uint32_t it gives 4294836225, whose low 16
        // bits are 1.
        if constexpr (std::is_integral_v<E>)
            return static_cast<E>(uint32_t{x} * x);
        else
            return x * x;
    }
};
struct Reciprocal {
    template <class T, class E>
    static E Do(E x) {
        return T{1} / x;
    }
};
struct SquareRoot {
    template <class T, class E>
    static E Do(E x) {
        // E tells single numbers from vectors; for vectors, T tells which of the two real types
        // fills them.
        if constexpr (std::is_same_v<E, float>)
            return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(x)));
        else if constexpr (std::is_same_v<E, double>)
            return _mm_cvtsd_f64(_mm_sqrt_pd(_mm_set1_pd(x)));
        else if constexpr (std::is_same_v<T, float>)
            return _mm_sqrt_ps(x);
        else
            return _mm_sqrt_pd(x);
    }
};

struct Sum {
    static constexpr int32_t kIdentity = 0;
    template <class E>
    static E Do(E x, E y) {
        return static_cast<E>(x + y);
    }
};
struct Product {
    static constexpr int32_t kIdentity = 1;
    template <class E>
    static E Do(E x, E y) {
        if constexpr (std::is_integral_v<E>)
            return static_cast<E>(uint32_t{x} * y);
        else
            return x * y;
    }
};

// The order in which reals are combined decides how their result is rounded. It is part of what programs see: elements
// up to the first 16-byte boundary; then passes of four vectors, ((V0 V1) (V2 V3)) into one; its lanes from the first
// to the last; the elements behind the last pass.
template <class Op, class T>
MgErr ReduceKernel(const void* source, void* result, int32_t count) {
    using V = VectorOf<T>;
    // Only the source counts for alignment, as the result is one number. Forty SGL elements at an
    // address 8 bytes past a boundary give a head of 2, 2 blocks of 16 and a tail of 6.
    const KernelSpan span = PlanSpan<T>(4 * kLanes<T>, count, source);
    auto from = static_cast<const uint8_t*>(source);
    T lead{Op::kIdentity};
    for (int32_t i = 0; i < span.head; i++, from += sizeof(T)) lead = Op::Do(lead, Load<T>(from));
    // Starting from the identity lets the lanes be folded even when there was no block: they then
    // add nothing to the result.
    V lanes = Broadcast(T{Op::kIdentity});
    for (int32_t i = 0; i < span.blocks; i++, from += 4 * sizeof(V)) {
        const V low = Op::Do(Load<V>(from), Load<V>(from + sizeof(V)));
        const V high = Op::Do(Load<V>(from + 2 * sizeof(V)), Load<V>(from + 3 * sizeof(V)));
        lanes = Op::Do(lanes, Op::Do(low, high));
    }
    T value = lanes[0];
    for (int32_t i = 1; i < kLanes<T>; i++) value = Op::Do(value, T{lanes[i]});
    // The elements before the boundary come in here, behind the lanes and ahead of the tail. For
    // reals another place could change the last bits.
    value = Op::Do(value, lead);
    for (int32_t i = 0; i < span.tail; i++, from += sizeof(T)) value = Op::Do(value, Load<T>(from));
    Store(result, value);
    return kErrNone;
}

// Signed and unsigned integers share their kernels.
template <class Op, class... Types, size_t size>
constexpr void AddUnary(KernelTable<size>& table) {
    ((table.Next(kTypeCode<Types>).array = UnaryKernel<Wrapping<Types>, Op>), ...);
}
template <class Op, class... Types, size_t size>
constexpr void AddReduce(KernelTable<size>& table) {
    ((table.Next(kTypeCode<Types>).array = ReduceKernel<Op, Wrapping<Types>>), ...);
}

// The first entries of the five operations are 0, 10, 20, 24 and 26.
constexpr KernelTable<28> gUnaryKernelTable = [] {
    KernelTable<28> table;
    AddUnary<Increment, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t, uint64_t, float, double>(table);
    AddUnary<Decrement, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t, uint64_t, float, double>(table);
    AddUnary<Square, int16_t, int32_t, float, double>(table);
    AddUnary<SquareRoot, float, double>(table);
    AddUnary<Reciprocal, float, double>(table);
    return table;
}();
// An entry too many would index past the array, which a constant expression doesn't allow; an
// entry too few is caught here.
static_assert(gUnaryKernelTable.count == 28);

constexpr KernelTable<14> gReduceKernelTable = [] {
    KernelTable<14> table;
    AddReduce<Sum, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t, uint64_t, float, double>(table);
    AddReduce<Product, int16_t, int32_t, float, double>(table);
    return table;
}();
static_assert(gReduceKernelTable.count == 14);

}  // namespace

const KernelTableEntry* GetUnaryKernelTable() {
    return gUnaryKernelTable.entries;
}
const KernelTableEntry* GetReduceKernelTable() {
    return gReduceKernelTable.entries;
}
