// Two operands: sum, difference, product, quotient, minimum and maximum.
#include "kernels/KernelTables.h"
#include "kernels/KernelsPriv.h"

namespace {

// Of two NaNs the first one is the result. Compilers exchange the operands of sums and products as it suits them, which
// would make the result depend on the place in the array.
#define ORDERED_OPERATION(name, instruction)                        \
    float name(float x, float y) {                                  \
        asm(instruction "ss %1, %0" : "+x"(x) : "x"(y));            \
        return x;                                                   \
    }                                                               \
    double name(double x, double y) {                               \
        asm(instruction "sd %1, %0" : "+x"(x) : "x"(y));            \
        return x;                                                   \
    }                                                               \
    VectorOf<float> name(VectorOf<float> x, VectorOf<float> y) {    \
        asm(instruction "ps %1, %0" : "+x"(x) : "x"(y));            \
        return x;                                                   \
    }                                                               \
    VectorOf<double> name(VectorOf<double> x, VectorOf<double> y) { \
        asm(instruction "pd %1, %0" : "+x"(x) : "x"(y));            \
        return x;                                                   \
    }
ORDERED_OPERATION(AddReals, "add")
ORDERED_OPERATION(MultiplyReals, "mul")
#undef ORDERED_OPERATION

struct Add {
    template <class E>
    static E Do(E x, E y) {
        if constexpr (kIsReal<E>)
            return AddReals(x, y);
        else
            return static_cast<E>(x + y);
    }
};
struct Subtract {
    template <class E>
    static E Do(E x, E y) {
        return static_cast<E>(x - y);
    }
};
struct Multiply {
    template <class E>
    static E Do(E x, E y) {
        if constexpr (kIsReal<E>)
            return MultiplyReals(x, y);
        else if constexpr (std::is_integral_v<E>)
            return static_cast<E>(uint32_t{x} * y);  // small integers would be promoted to signed ones
        else
            return x * y;
    }
};
struct Divide {
    template <class E>
    static E Do(E x, E y) {
        return x / y;
    }
};
// A NaN in y is replaced by x before the comparison. A NaN in x compares false, which gives y.
struct Minimum {
    template <class E>
    static E Do(E x, E y) {
        const E other = y == y ? y : x;
        return x < other ? x : other;
    }
};
struct Maximum {
    template <class E>
    static E Do(E x, E y) {
        const E other = y == y ? y : x;
        return x > other ? x : other;
    }
};

template <class T, uint32_t shape, class... Results>
[[gnu::always_inline]] inline KernelSpan Plan(int32_t count, const void* x, const void* y, Results... results) {
    constexpr int32_t kBlock = 2 * kLanes<T>;
    if constexpr (shape == kArrayWithArray)
        return PlanSpan<T>(kBlock, count, x, y, results...);
    else
        return PlanSpan<T>(kBlock, count, shape == kArrayWithScalar ? x : y, results...);
}

template <class Op, class T, uint32_t shape>
MgErr BinaryKernel(const void* x, const void* y, void* result, void*, int32_t count, const KernelTableEntry*) {
    if (count <= 0) return kErrNone;
    const Operand<T, shape != kScalarWithArray> a(x);
    const Operand<T, shape != kArrayWithScalar> b(y);
    const auto to = static_cast<uint8_t*>(result);
    Walk<T>(Plan<T, shape>(count, x, y, result), [&](size_t i, auto kind) {
        using E = decltype(kind);
        Store(to + i * sizeof(T), Op::Do(a.template At<E>(i), b.template At<E>(i)));
    });
    return kErrNone;
}

template <class T, uint32_t shape>
MgErr MaxMinKernel(const void* x, const void* y, void* maximum, void* minimum, int32_t count, const KernelTableEntry*) {
    if (count <= 0) return kErrNone;
    const Operand<T, shape != kScalarWithArray> a(x);
    const Operand<T, shape != kArrayWithScalar> b(y);
    const auto greater = static_cast<uint8_t*>(maximum), less = static_cast<uint8_t*>(minimum);
    Walk<T>(Plan<T, shape>(count, x, y, maximum, minimum), [&](size_t i, auto kind) {
        using E = decltype(kind);
        // Reads both before a result replaces one of them.
        const E first = a.template At<E>(i), second = b.template At<E>(i);
        Store(greater + i * sizeof(T), Maximum::Do(first, second));
        Store(less + i * sizeof(T), Minimum::Do(first, second));
    });
    return kErrNone;
}

using Table = KernelTable<150>;

template <class Op, uint32_t shape, class... Types>
constexpr void AddRows(Table& table) {
    ((table.Next(kTypeCode<Types>, shape).arithmetic = BinaryKernel<Op, Types, shape>), ...);
}
// Signed and unsigned integers share their kernels.
template <class Op, uint32_t shape, class... Types>
constexpr void AddWrappingRows(Table& table) {
    ((table.Next(kTypeCode<Types>, shape).arithmetic = BinaryKernel<Op, Wrapping<Types>, shape>), ...);
}
template <uint32_t shape, class... Types>
constexpr void AddMaxMinRows(Table& table) {
    ((table.Next(kTypeCode<Types>, shape).arithmetic = MaxMinKernel<Types, shape>), ...);
}

template <class Op, class... Types>
constexpr void AddWrapping(Table& table) {
    AddWrappingRows<Op, kArrayWithArray, Types...>(table);
    AddWrappingRows<Op, kArrayWithScalar, Types...>(table);
    AddWrappingRows<Op, kScalarWithArray, Types...>(table);
}
template <class Op>
constexpr void AddToAll(Table& table) {
    AddWrapping<Op, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t, uint64_t, float, double>(table);
}
template <class Op, class... Types>
constexpr void AddComparing(Table& table) {
    AddRows<Op, kArrayWithArray, Types...>(table);
    AddRows<Op, kArrayWithScalar, Types...>(table);
    AddRows<Op, kScalarWithArray, Types...>(table);
}
template <class... Types>
constexpr void AddMinMax(Table& table) {
    AddComparing<Minimum, Types...>(table);
    AddComparing<Maximum, Types...>(table);
    AddMaxMinRows<kArrayWithArray, Types...>(table);
    AddMaxMinRows<kArrayWithScalar, Types...>(table);
    AddMaxMinRows<kScalarWithArray, Types...>(table);
}

constexpr Table kTable = [] {
    Table table;
    AddToAll<Add>(table);
    AddToAll<Subtract>(table);
    AddWrapping<Multiply, int16_t, int32_t, float, double>(table);
    AddWrapping<Divide, float, double>(table);
    AddMinMax<int16_t, uint8_t, int8_t, int32_t, uint16_t, uint32_t, float, double>(table);
    return table;
}();
static_assert(kTable.count == 150);

}  // namespace

const KernelTableEntry* GetArithmeticKernelTable() {
    return kTable.entries;
}
