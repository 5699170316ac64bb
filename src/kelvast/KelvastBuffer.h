// The values that a connection has delivered and that its program has not read yet. Who uses a buffer holds the lock of
// its connection.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"

class IFlexData;
class QxVariant;

constexpr int32_t kKelvastUsualBytes = 100 << 20;

// What the end of a URL says about buffers: "kvtp://host/item?maxbytes=1000&maxpackets=5&diag=true&noblock=true".
struct BufferOptions {
    std::string url;  // with all other options
    int32_t maxBytes = kKelvastUsualBytes;
    int32_t maxPackets = 1;
    bool diagnostics = false;
    bool hasLimit = false;
    bool saysNoBlocking = false, noBlocking = false;
};
BufferOptions ParseBufferOptions(const std::string& url);

class KelvastBuffer {
public:
    virtual ~KelvastBuffer() = default;
    virtual void Clear() = 0;                                                            // an empty value is left
    virtual void Configure(int32_t maxBytes, int32_t maxPackets, bool diagnostics) = 0;  // keeps the newest value
    virtual void Enqueue(IFlexData* value) = 0;                                          // copies it
    // The oldest value. The last one stays, and is given again until another comes.
    virtual void Dequeue(QxVariant* value) = 0;
    virtual bool HasUnread() const = 0;
    virtual int32_t MaxBytes() const { return kKelvastUsualBytes; }
    virtual int32_t MaxPackets() const { return 1; }
    virtual bool Diagnostics() const { return false; }
    virtual double ByteUtilisation() const { return 1; }
    virtual double PacketUtilisation() const { return 1; }
};
// With a library that can't copy values a buffer holds one. Null when memory runs out.
std::unique_ptr<KelvastBuffer> NewKelvastBuffer();
