// What the kernels are made of. An operation is written once, in a form that serves single numbers and vectors alike.
// Include it last: the code behind it may use SSE4.1, which must not reach inline functions that others share.
#pragma once
#include <smmintrin.h>

#include <cstring>
#include <type_traits>

#include "kernels/KernelTables.h"

#pragma GCC target("sse4.1")

namespace {

template <class T>
struct VectorOf_T {
    typedef T Type __attribute__((vector_size(16)));
};
template <class T>
using VectorOf = typename VectorOf_T<T>::Type;
template <class T>
constexpr int32_t kLanes = 16 / sizeof(T);

// The element type of numbers and of vectors.
template <class E, bool = std::is_arithmetic_v<E>>
constexpr bool kIsReal = std::is_floating_point_v<E>;
template <class E>
constexpr bool kIsReal<E, false> = std::is_floating_point_v<std::remove_reference_t<decltype(E()[0])>>;

template <class T>
constexpr uint32_t kTypeCode = std::is_same_v<T, float>    ? 9
                               : std::is_same_v<T, double> ? 10
                                                           : (std::is_signed_v<T> ? 1 : 5) + __builtin_ctz(sizeof(T));

// The type to calculate in where signed and unsigned numbers have the same bits as their result, and overflow wraps.
template <class T, bool = std::is_integral_v<T>>
struct Wrapping_T {
    using Type = std::make_unsigned_t<T>;
};
template <class T>
struct Wrapping_T<T, false> {
    using Type = T;
};
template <class T>
using Wrapping = typename Wrapping_T<T>::Type;

template <class E>
E Load(const void* from) {
    E value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <class E>
void Store(void* to, E value) {
    std::memcpy(to, &value, sizeof value);
}

template <class T>
VectorOf<T> Broadcast(T value) {
    VectorOf<T> vector;
    for (int32_t i = 0; i < kLanes<T>; i++) vector[i] = value;
    return vector;
}

// An operand whose elements are read by index: one at a time, or as many as fill a vector.
template <class T, bool isArray>
class Operand {
public:
    explicit Operand(const void* first) : m_first(static_cast<const uint8_t*>(first)) {}
    template <class E>
    E At(size_t i) const {
        return Load<E>(m_first + i * sizeof(T));
    }

private:
    const uint8_t* m_first;
};
template <class T>
class Operand<T, false> {
public:
    explicit Operand(const void* value) : m_value(Load<T>(value)), m_vector(Broadcast(m_value)) {}
    template <class E>
    E At(size_t) const {
        if constexpr (sizeof(E) == sizeof(T))
            return m_value;
        else
            return m_vector;
    }

private:
    T m_value;
    VectorOf<T> m_vector;
};

// How a kernel walks: single elements until the arrays reach a 16-byte boundary, blocks, and what is left.
struct KernelSpan {
    int32_t head, blocks, tail;
};

// Arrays that can't all reach a boundary at the same element are walked in blocks from the start.
template <class T, class... More>
[[gnu::always_inline]] inline KernelSpan PlanSpan(int32_t blockLength, int32_t count, const void* first, More... more) {
    if (count <= 0) return {0, 0, 0};
    const uint32_t offset = reinterpret_cast<uintptr_t>(first) % 16;
    const bool together = ((reinterpret_cast<uintptr_t>(more) % 16 == offset) && ...);
    int32_t head = 0;
    if (offset != 0 && together && offset % sizeof(T) == 0) head = static_cast<int32_t>((16 - offset) / sizeof(T));
    if (head > count) return {count, 0, 0};
    return {head, (count - head) / blockLength, (count - head) % blockLength};
}

// Calls step with the index and with a value of the type that it is to read: T, or a vector of T.
template <class T, class Step>
inline void Walk(const KernelSpan& span, Step step) {
    size_t i = 0;
    for (int32_t n = span.head; n > 0; n--) step(i++, T());
    for (int32_t n = span.blocks; n > 0; n--, i += 2 * kLanes<T>) {
        step(i, VectorOf<T>());
        step(i + kLanes<T>, VectorOf<T>());
    }
    for (int32_t n = span.tail; n > 0; n--) step(i++, T());
}

template <class T, class Op>
MgErr UnaryKernel(const void* source, void* result, int32_t count) {
    const Operand<T, true> x(source);
    const auto to = static_cast<uint8_t*>(result);
    Walk<T>(PlanSpan<T>(2 * kLanes<T>, count, source, result), [&](size_t i, auto kind) {
        Store(to + i * sizeof(T), Op::template Do<T>(x.template At<decltype(kind)>(i)));
    });
    return kErrNone;
}

// Tables are filled in the order of their entries.
template <size_t size>
struct KernelTable {
    KernelTableEntry entries[size] = {};
    size_t count = 0;
    constexpr KernelTableEntry& Next(uint32_t typeCode, uint32_t secondCode = 0) {
        KernelTableEntry& entry = entries[count++];
        entry.typeCode = typeCode;
        entry.secondCode = secondCode;
        return entry;
    }
};

}  // namespace
