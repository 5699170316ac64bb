// The engine's 16-byte identifiers.
#pragma once
#include "mgcore/MgTypes.h"

struct QXGuidType {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    uint8_t data4[8];
};

constexpr size_t kGuidTextSize = 37;  // 36 characters and the NUL

void QXGuidGenerate(QXGuidType* guid);                          // takes it from the system's random source
// kErrBadGuidText for a text without exactly 36 characters.
MgErr StringToQXGuid(const char* text, QXGuidType* guid);
MgErr QXGuidToString(const QXGuidType& guid, char* text);       // in lower case, as 8-4-4-4-12 digits
const QXGuidType* QXGuidNull();
bool QXGuidEqual(const QXGuidType& a, const QXGuidType& b);

class DebugStream;
DebugStream& operator<<(DebugStream& stream, const QXGuidType& guid);
