// The values that a connection has delivered and its program has not read yet. Callers hold the lock of the connection.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"

class IFlexData;
class QxVariant;

constexpr int32_t kKelvastUsualBytes = 100 << 20;

// The options for buffers at the end of a URL: "kvtp://host/item?maxbytes=1000&maxpackets=5&diag=true&noblock=true".
struct BufferOptions {
    std::string url;  // the URL without them; all other options stay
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
    virtual void Clear() = 0;                                                            // leaves an empty value
    virtual void Configure(int32_t maxBytes, int32_t maxPackets, bool diagnostics) = 0;  // keeps the newest value
    virtual void Enqueue(IFlexData* value) = 0;                                          // copies the value
    // Takes the oldest value. The last value stays, and is given again until another one comes.
    virtual void Dequeue(QxVariant* value) = 0;
    virtual bool HasUnread() const = 0;
    virtual int32_t MaxBytes() const { return kKelvastUsualBytes; }
    virtual int32_t MaxPackets() const { return 1; }
    virtual bool Diagnostics() const { return false; }
    virtual double ByteUtilisation() const { return 1; }
    virtual double PacketUtilisation() const { return 1; }
};
// When the library can't copy values, the buffer holds a single one. Null when memory runs out.
std::unique_ptr<KelvastBuffer> NewKelvastBuffer();
