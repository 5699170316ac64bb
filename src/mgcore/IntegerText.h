// Integers from text in any base: leading spaces, a sign in the signed form, then digits for as long as there are any.
// Values beyond the type's range are pinned to it. In bases other than ten the digits of a signed type give its bit
// pattern: "FF" is -1 for one of 8 bits.
#pragma once
#include "qxrt/Numerics.h"

// Text that is read one byte at a time.
class IntegerTextStream {
public:
    virtual char Current() = 0;
    virtual void Advance() = 0;
    virtual void Move(int32_t count) = 0;  // negative: gives bytes back

protected:
    ~IntegerTextStream() = default;
};

// type is an integer type code; at most count bytes are read. The cursor moves behind the last digit. Without a digit
// it stays, and the result is 0.
int32_t TextToInt(const char** cursor, int32_t count, int32_t type, int32_t base, bool unsignedForm);
int64_t TextToInt64(const char** cursor, int32_t count, int32_t type, int32_t base, bool unsignedForm);
int32_t StreamToInt(IntegerTextStream& stream, int32_t count, int32_t type, int32_t base, bool unsignedForm);
int64_t StreamToInt64(IntegerTextStream& stream, int32_t count, int32_t type, int32_t base, bool unsignedForm);
