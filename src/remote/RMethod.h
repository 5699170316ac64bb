// Method calls that an object and its mirrors all receive, perhaps on other machines. Each call is an object that can
// be sent.
#pragma once
#include <memory>

#include "mgcore/MgTypes.h"

class BinDataReader;
class BinDataWriter;
class RChannel;
class RemoteObj;

enum RMethodFlags : uint32_t {
    kRMethodNoDirectRun = 1,    // the sender has carried it out; receivers that get it in memory skip it
    kRMethodServerRequest = 4,  // only the server carries it out, not its mirrors
};

// The receiver of the bytes: some methods write different data for each. Both may be null.
struct RReceiver {
    const RemoteObj* sender = nullptr;
    const RChannel* channel = nullptr;
};

class RMethod {
public:
    RMethod(uint32_t methodId, uint32_t methodFlags) : id(methodId), flags(methodFlags) {}
    virtual ~RMethod() = default;
    virtual std::shared_ptr<const RMethod> Clone() const = 0;
    virtual uint32_t TargetKind() const = 0;  // it runs only on objects whose IsKind is true for this
    virtual void Execute(RemoteObj& target) const = 0;
    virtual void Flatten(BinDataWriter& out, const RReceiver& receiver) const;  // the header; others add arguments
    // Whether the other method asks for the same. Used to recognise repeated calls.
    virtual bool IsEqual(const RMethod& other) const { return id == other.id; }
    virtual void Dump(const char* prefix) const = 0;  // prints to the debug output

    const uint32_t id, flags;
};
constexpr size_t kRMethodHeaderSize = 8;  // id and flags

// Reads the arguments of a method, which follow the header. For damaged ones it answers null, or leaves an error in the
// reader.
using RMethodReader = std::shared_ptr<const RMethod> (*)(BinDataReader& in, uint32_t flags);
MgErr RegisterRMethod(uint32_t id, RMethodReader reader);  // call it at start-up; the last reader for an id counts
std::shared_ptr<const RMethod> ReadRMethod(BinDataReader& in);
