// An unsigned integer with any number of bits. The caller owns its words. Compiled code uses such numbers in its data
// space for computing with fixed-point numbers.
#pragma once
#include <cstdint>

class VarBitVector {
public:
    VarBitVector() = default;
    VarBitVector(uint32_t* words, uint32_t bits) { Attach(words, bits); }
    VarBitVector(const VarBitVector&) = delete;
    // Replaces as many low bits as the source has. Higher bits are unchanged.
    VarBitVector& operator=(const VarBitVector& source);

    void Attach(uint32_t* words, uint32_t bits);  // the lowest word comes first; sets them to 0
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
    // Reports an index out of range. Such a bit is 0 and can't be set.
    BitRef operator[](uint32_t index);
    void SetBit(uint32_t index, bool value);
    bool GetBit(uint32_t index) const;

    VarBitVector& operator>>=(uint32_t count);
    VarBitVector& operator<<=(uint32_t count);
    bool IsZero() const;  // false for a number without bits
    bool operator<(const VarBitVector& other) const;
    // result = a - b, cut to the result's bits. The result may be a or b.
    static void Subtract(const VarBitVector& a, const VarBitVector& b, VarBitVector& result);

private:
    uint32_t Words() const { return m_bits / 32 + (m_bits % 32 != 0); }
    uint32_t Word(uint32_t index) const { return index < Words() ? m_words[index] : 0; }
    bool HasBit(uint32_t index) const;
    void Normalise();  // clears the bits above the last one in the top word

    uint32_t m_bits = 0;
    uint32_t* m_words = nullptr;
};
