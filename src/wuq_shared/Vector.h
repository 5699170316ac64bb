// A growable array with 32-bit counts and checked access.
#pragma once
#include <new>
#include <utility>

#include "wuq_shared/Allocation.h"
#include "wuq_shared/SafeInteger.h"

namespace zd::pemso {

template <class T>
class Vector {
public:
    Vector() = default;
    Vector(const Vector& other) : Vector() { AppendRange(other.begin(), other.end()); }
    Vector(Vector&& other) noexcept { Swap(other); }
    Vector& operator=(Vector other) noexcept {
        Swap(other);
        return *this;
    }
    ~Vector() {
        Clear();
        ZDFree(m_begin);
    }

    uint32_t Count() const { return static_cast<uint32_t>(m_end - m_begin); }
    uint32_t Capacity() const { return static_cast<uint32_t>(m_capacityEnd - m_begin); }
    bool IsEmpty() const { return m_begin == m_end; }
    T* begin() { return m_begin; }
    T* end() { return m_end; }
    const T* begin() const { return m_begin; }
    const T* end() const { return m_end; }
    T& operator[](uint32_t index) { return m_begin[Checked(index)]; }
    const T& operator[](uint32_t index) const { return m_begin[Checked(index)]; }

    void Append(T element) {
        if (m_end == m_capacityEnd) Reserve(GrownCapacity());
        new (m_end) T(std::move(element));
        m_end++;
    }
    void AppendRange(const T* first, const T* last) {  // the elements must belong to another vector
        Reserve((SafeInteger<uint32_t>(Count()) + NumericCast<uint32_t>(last - first)).Value());
        for (; first != last; first++) Append(*first);
    }
    void Reserve(uint32_t capacity) {
        if (capacity <= Capacity()) return;
        const uint32_t bytes = (SafeInteger<uint32_t>(capacity) * uint32_t{sizeof(T)}).Value();
        auto* moved = static_cast<T*>(ZDMalloc(bytes));
        T* end = moved;
        for (T& element : *this) {
            new (end++) T(std::move(element));
            element.~T();
        }
        ZDFree(m_begin);
        m_begin = moved;
        m_end = end;
        m_capacityEnd = moved + capacity;
    }
    void Erase(T* first, T* last) {
        while (last != m_end) *first++ = std::move(*last++);
        while (m_end != first) (--m_end)->~T();
    }
    void Clear() {
        while (m_end != m_begin) (--m_end)->~T();
    }

private:
    static_assert(alignof(T) <= alignof(std::max_align_t) && std::is_nothrow_move_constructible_v<T>);

    uint32_t Checked(uint32_t index) const {
        if (index >= Count()) ThrowOutOfRange("zd/pemso/Vector", 793);
        return index;
    }
    uint32_t GrownCapacity() const {
        const uint32_t capacity = Capacity();
        return (SafeInteger<uint32_t>(capacity < 0x80000000 ? 2 * capacity : capacity) + 1u).Value();
    }
    void Swap(Vector& other) noexcept {
        std::swap(m_begin, other.m_begin);
        std::swap(m_end, other.m_end);
        std::swap(m_capacityEnd, other.m_capacityEnd);
    }

    T* m_begin = nullptr;
    T* m_end = nullptr;
    T* m_capacityEnd = nullptr;
};

}  // namespace zd::pemso
