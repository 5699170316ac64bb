// The interfaces that COM-style objects and their callers in other modules share. Results are HRESULT codes: 0 is
// success, failures have the top bit set. The order of the virtual functions is fixed.
#pragma once
#include "mgcore/MgTypes.h"

using HResult = int32_t;
constexpr HResult kHResultOK = 0;
constexpr HResult kHResultNotImplemented = static_cast<HResult>(0x80004001);
constexpr HResult kHResultNoInterface = static_cast<HResult>(0x80004002);
constexpr HResult kHResultFail = static_cast<HResult>(0x80004005);
constexpr HResult kHResultNoMemory = static_cast<HResult>(0x8007000E);
constexpr HResult kHResultBadArg = static_cast<HResult>(0x80070057);

struct InterfaceId {  // 16 bytes, compared as a whole
    uint32_t words[4];
};

class IUnknown {
public:
    virtual HResult QueryInterface(const InterfaceId& id, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
};

// A counted run of bytes: a narrow text, or the bytes of a blob.
class IZDStr : public IUnknown {
public:
    virtual const char* GetData() const = 0;
    virtual int32_t GetLength() const = 0;
    virtual char* GetWritableData() = 0;
    virtual HResult SetLength(int32_t length, bool reallocate = true) = 0;
    virtual ~IZDStr() = default;
};
using IZDBlob = IZDStr;
