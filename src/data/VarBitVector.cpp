/*
 * Stores an unsigned integer of any width in 32-bit words that belong to the caller, lowest word
 * first, and shifts, compares and subtracts such numbers. The unused bits of the top word must
 * stay 0, because the comparison and the zero test read whole words; the left shift and the
 * subtraction therefore end with Normalise. Word gives 0 above the top word, so numbers of
 * different widths can be combined.
 */
#include "data/VarBitVector.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"

void VarBitVector::Attach(uint32_t* words, uint32_t bits) {
    m_words = words;
    m_bits = bits;
    // The check permits a null pointer for a number without bits.
    if (bits) std::memset(words, 0, 4 * size_t{Words()});
}

VarBitVector& VarBitVector::operator=(const VarBitVector& source) {
    if (this == &source || !m_bits || !source.m_bits) return *this;
    const uint32_t whole = std::min(m_bits, source.m_bits) / 32;
    std::memmove(m_words, source.m_words, 4 * size_t{whole});
    if (const uint32_t rest = std::min(m_bits, source.m_bits) % 32) {
        // For widths of 40 and 64 bits, one whole word is copied and rest is 8, so the mask 0xFF
        // replaces just bits 32 to 39.
        const uint32_t mask = (uint32_t{1} << rest) - 1;
        m_words[whole] = (m_words[whole] & ~mask) | (source.m_words[whole] & mask);
    }
    return *this;
}

void VarBitVector::Normalise() {
    if (m_bits % 32) m_words[m_bits / 32] &= (uint32_t{1} << m_bits % 32) - 1;
}

uint64_t VarBitVector::Low64() const { return Word(0) | uint64_t{Word(1)} << 32; }

bool VarBitVector::HasBit(uint32_t index) const {
    if (index < m_bits) return true;
    DbgMsg(kDWarnInternal) << "Index out of range when accessing elements of VarBitVector";
    return false;
}
VarBitVector::BitRef VarBitVector::operator[](uint32_t index) { return {*this, index}; }
void VarBitVector::SetBit(uint32_t index, bool value) {
    if (!HasBit(index)) return;
    const uint32_t bit = uint32_t{1} << index % 32;
    uint32_t& word = m_words[index / 32];
    word = value ? word | bit : word & ~bit;
}
bool VarBitVector::GetBit(uint32_t index) const { return HasBit(index) && m_words[index / 32] >> index % 32 & 1; }

VarBitVector& VarBitVector::operator>>=(uint32_t count) {
    const uint32_t words = count / 32, bits = count % 32;
    // Going upwards, each word is built from words at the same place or higher, which still hold
    // their old values.
    for (uint32_t i = 0; i < Words(); i++) {
        const uint64_t pair = count < m_bits ? Word(i + words) | uint64_t{Word(i + words + 1)} << 32 : 0;
        m_words[i] = static_cast<uint32_t>(pair >> bits);
    }
    return *this;
}

VarBitVector& VarBitVector::operator<<=(uint32_t count) {
    const uint32_t words = count / 32, bits = count % 32;
    // Going downwards, the lower words are still unshifted when they are read.
    for (uint32_t i = Words(); i--;) {
        uint64_t pair = 0;  // the new word and the one below it, before the shift
        if (count < m_bits && i >= words)
            pair = uint64_t{m_words[i - words]} << 32 | (i > words ? m_words[i - words - 1] : 0);
        m_words[i] = static_cast<uint32_t>(pair << bits >> 32);
    }
    Normalise();
    return *this;
}

bool VarBitVector::IsZero() const {
    return m_bits && std::all_of(m_words, m_words + Words(), [](uint32_t word) { return word == 0; });
}

bool VarBitVector::operator<(const VarBitVector& other) const {
    for (uint32_t i = std::max(Words(), other.Words()); i--;)
        if (Word(i) != other.Word(i)) return Word(i) < other.Word(i);
    return false;
}

void VarBitVector::Subtract(const VarBitVector& a, const VarBitVector& b, VarBitVector& result) {
    uint32_t borrow = 0;
    for (uint32_t i = 0; i < result.Words(); i++) {
        const uint64_t difference = uint64_t{a.Word(i)} - b.Word(i) - borrow;
        result.m_words[i] = static_cast<uint32_t>(difference);
        // If the subtraction goes below 0, the 64-bit value wraps and its bit 32 is set: 0 - 1
        // gives the word 0xFFFFFFFF and a borrow of 1.
        borrow = difference >> 32 & 1;
    }
    result.Normalise();
}
