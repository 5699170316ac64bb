// Converts states of digital lines to text.
#pragma once
#include <cstdint>
#include <string>

// The state of a line: a byte in digital data.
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
char DigitalStateLetter(uint8_t state);      // a space for an unknown state
constexpr bool IsHighState(uint8_t state) {  // true for a bit that is set
    return state != kState0 && state != kStateL;
}

struct DigitalFixedPoint {
    int32_t wordLength = 32, integerLength = 16;
    bool isSigned = false;
    int32_t digits = 6;
    int32_t notation = 0;  // FXP::Notation
};

// The number that the states form. The first state is the highest bit. formatCode: a NumFormatCode. When all lines have
// the same other state the text is that state's letter, and for mixed states "?". For a fixed-point number the last
// states count, and those before them must repeat its sign.
std::string DigitalGroupText(const uint8_t* states, int32_t count, int32_t formatCode,
                             const DigitalFixedPoint* fixedPoint = nullptr);
