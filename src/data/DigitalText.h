// States of digital lines as text.
#pragma once
#include <cstdint>
#include <string>

// One byte for each line; stored in digital data.
enum DigitalState : uint8_t {
    kState0 = 0,
    kState1 = 1,
    kStateZ = 2,
    kStateL = 3,
    kStateH = 4,
    kStateX = 5,
    kStateT = 6,
    kStateV = 7,
};
char DigitalStateLetter(uint8_t state);      // a space for what is no state
constexpr bool IsHighState(uint8_t state) {  // as a bit of a number
    return state != kState0 && state != kStateL;
}

struct DigitalFixedPoint {
    int32_t wordLength = 32, integerLength = 16;
    bool isSigned = false;
    int32_t digits = 6;
    int32_t notation = 0;  // FXP::Notation
};

// The number that the states form, the first one being its highest bit; the code is a NumFormatCode. Lines that all
// have one other state give its letter, others "?". Of a fixed-point number the last states count, and those before
// them must repeat its sign.
std::string DigitalGroupText(const uint8_t* states, int32_t count, int32_t formatCode,
                             const DigitalFixedPoint* fixedPoint = nullptr);
