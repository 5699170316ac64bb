// Calls that an object and its mirrors, maybe on other machines, get alike: each is an object that can travel.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class BinDataReader;
class BinDataWriter;
class RChannel;
class RemoteObj;

enum RMethodFlags : uint32_t {
    kRMethodNoDirectRun = 1,    // its sender has done it, and those who get it in memory leave it out
    kRMethodServerRequest = 4,  // only the object that the others mirror does it
};

// Whom the bytes are for: some methods say something else to each. Both may be null.
struct RReceiver {
    const RemoteObj* sender = nullptr;
    const RChannel* channel = nullptr;
};

class RMethod {
public:
    RMethod(uint32_t methodId, uint32_t methodFlags) : id(methodId), flags(methodFlags) {}
    virtual ~RMethod() = default;
    virtual std::shared_ptr<const RMethod> Clone() const = 0;
    virtual uint32_t TargetKind() const = 0;  // it runs on objects that answer IsKind for it, and on no others
    virtual void Execute(RemoteObj& target) const = 0;
    virtual void Flatten(BinDataWriter& out, const RReceiver& receiver) const;  // the header; then its arguments
    // Whether the other one asks for the same, as far as repeated calls go.
    virtual bool IsEqual(const RMethod& other) const { return id == other.id; }
    virtual void Dump(const char* prefix) const = 0;  // to the debug output

    const uint32_t id, flags;
};
constexpr size_t kRMethodHeaderSize = 8;  // id and flags

// Builds a method from its arguments, which follow the header; null, or an error in the reader, for damaged ones.
using RMethodReader = std::shared_ptr<const RMethod> (*)(BinDataReader& in, uint32_t flags);
MgErr RegisterRMethod(uint32_t id, RMethodReader reader);  // at start-up; the last one holds
std::shared_ptr<const RMethod> ReadRMethod(BinDataReader& in);
