// An unsigned integer of any number of bits in words that the caller owns. Compiled code keeps such numbers in its data
// space while it computes with fixed-point numbers.
#pragma once
#include <cstdint>

class VarBitVector {
public:
    VarBitVector() = default;
    VarBitVector(uint32_t* words, uint32_t bits) { Attach(words, bits); }
    VarBitVector(const VarBitVector&) = delete;
    // Replaces as many low bits as the source has; others stay.
    VarBitVector& operator=(const VarBitVector& source);

    void Attach(uint32_t* words, uint32_t bits);  // lowest word first; clears them
    uint32_t Bits() const { return m_bits; }
    uint64_t Low64() const;

    class BitRef {
    public:
        operator bool() const { return m_vector.GetBit(m_index); }
        BitRef& operator=(bool value) {
            m_vector.SetBit(m_index, value);
            return *this;
        }

    private:
        friend VarBitVector;
        BitRef(VarBitVector& vector, uint32_t index) : m_vector(vector), m_index(index) {}
        VarBitVector& m_vector;
        const uint32_t m_index;
    };
    // An index out of range is reported. Such a bit is 0 and cannot be set.
    BitRef operator[](uint32_t index);
    void SetBit(uint32_t index, bool value);
    bool GetBit(uint32_t index) const;

    VarBitVector& operator>>=(uint32_t count);
    VarBitVector& operator<<=(uint32_t count);
    bool IsZero() const;  // false without bits
    bool operator<(const VarBitVector& other) const;
    // result = a - b, in the result's bits; it may be one of the two.
    static void Subtract(const VarBitVector& a, const VarBitVector& b, VarBitVector& result);

private:
    uint32_t Words() const { return m_bits / 32 + (m_bits % 32 != 0); }
    uint32_t Word(uint32_t index) const { return index < Words() ? m_words[index] : 0; }
    bool HasBit(uint32_t index) const;
    void Normalise();  // the top word has zeros above the last bit

    uint32_t m_bits = 0;
    uint32_t* m_words = nullptr;
};
