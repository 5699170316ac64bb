// Unsigned sizes whose sums and products never wrap: a result that doesn't fit throws exception::OutOfRange.
#pragma once
#include "wuq_shared/NumericCast.h"

namespace zd::pemso {

// The conversion from a plain number is implicit, so one may stand to the right of + or *, and
// each step of a longer expression is checked.
template <class T>
class SafeInteger {
public:
    constexpr SafeInteger(T value) : m_value(value) {}
    constexpr T Value() const { return m_value; }

    constexpr SafeInteger operator+(SafeInteger other) const {
        T sum;
        if (__builtin_add_overflow(m_value, other.m_value, &sum)) ThrowOutOfRange("zd/pemso/SafeInteger", 125);
        return sum;
    }
    constexpr SafeInteger operator*(SafeInteger other) const {
        T product;
        if (__builtin_mul_overflow(m_value, other.m_value, &product)) ThrowOutOfRange("zd/pemso/SafeInteger", 163);
        return product;
    }
    // For uint32_t, 0x7FFFFFFF gives 0xFFFFFFFE, and 0x80000000 throws because its double needs 33
    // bits.
    constexpr SafeInteger Doubled() const {
        T sum;
        if (__builtin_add_overflow(m_value, m_value, &sum)) ThrowOutOfRange("zd/pemso/SafeInteger", 194);
        return sum;
    }

private:
    T m_value;
};

}  // namespace zd::pemso
