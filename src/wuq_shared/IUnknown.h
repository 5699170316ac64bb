// The interfaces that COM-style objects and their callers in other modules share. Results are HRESULT codes: 0 is
// success, failures have the top bit set. The order of the virtual functions is fixed.
#pragma once
#include "mgcore/MgTypes.h"

using HResult = int32_t;
constexpr HResult kHResultOK = 0;
constexpr HResult kHResultNotImplemented = static_cast<HResult>(0x80004001);
constexpr HResult kHResultNoInterface = static_cast<HResult>(0x80004002);
constexpr HResult kHResultNullPointer = static_cast<HResult>(0x80004003);
constexpr HResult kHResultFail = static_cast<HResult>(0x80004005);
constexpr HResult kHResultNoMemory = static_cast<HResult>(0x8007000E);
constexpr HResult kHResultBadArg = static_cast<HResult>(0x80070057);

struct InterfaceId {  // 16 bytes, compared as a whole
    uint32_t words[4];
    bool operator==(const InterfaceId&) const = default;
};

// Makes an identifier of the words of {data1-data2-data3-...} as they lie in memory. data4 holds the last eight bytes
// in the order of the text.
constexpr InterfaceId MakeInterfaceId(uint32_t data1, uint16_t data2, uint16_t data3, uint64_t data4) {
    return {{data1, data2 | uint32_t{data3} << 16, __builtin_bswap32(static_cast<uint32_t>(data4 >> 32)),
             __builtin_bswap32(static_cast<uint32_t>(data4))}};
}

constexpr InterfaceId kIUnknownId = MakeInterfaceId(0, 0, 0, 0xC000000000000046);

class IUnknown {
public:
    virtual HResult QueryInterface(const InterfaceId& id, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
};

// A run of elements with its length: text, or the bytes of a blob.
template <class Element>
class IZDBuffer : public IUnknown {
public:
    virtual const Element* GetData() const = 0;
    virtual int32_t GetLength() const = 0;
    virtual Element* GetWritableData() = 0;
    virtual HResult SetLength(int32_t length, bool reallocate = true) = 0;
    virtual ~IZDBuffer() = default;
};
class IZDStr : public IZDBuffer<char> {};      // narrow text
class IZDWStr : public IZDBuffer<wchar_t> {};  // UTF-32 text
using IZDBlob = IZDStr;                        // bytes

constexpr InterfaceId kIZDStrId = MakeInterfaceId(0x55DF03E8, 0xAE32, 0x11D3, 0xAD4D00500416959D);
constexpr InterfaceId kIZDWStrId = MakeInterfaceId(0x55DF03E9, 0xAE32, 0x11D3, 0xAD4D00500416959D);
