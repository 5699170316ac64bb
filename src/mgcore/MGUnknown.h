// The root of the interfaces that menus and their items offer.
#pragma once
#include "mgcore/DebugStream.h"

// The order of the virtual functions is fixed.
class MGUnknown {
public:
    virtual const uint8_t* GetInterfaceID() const = 0;  // 16 bytes
    virtual bool QueryInterface(const uint8_t* id, void** out) = 0;
    virtual void Release() = 0;
    virtual void Dump(DebugStream& stream) const = 0;

protected:
    virtual ~MGUnknown() = default;
};

inline DebugStream& operator<<(DebugStream& stream, const MGUnknown* object) {
    if (!object) return stream << "<invalid MGUnknown object>";
    object->Dump(stream);
    return stream;
}
