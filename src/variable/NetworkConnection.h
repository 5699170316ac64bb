// A connection to a network variable. The tagger does the work; it raises the occurrences on threads of its own. A
// connection has one user at a time.
#pragma once
#include <string>
#include <vector>

#include "qxrt/Occurrences.h"
#include "qxrt/Time.h"
#include "tdcore/QxVariant.h"

namespace zd::variable {

struct TaggerError;
struct TaggerFunctions;

// These two read the result of comparing the types of two values: can one be used as the other, and can it be
// converted?
constexpr bool IsSameForValues(uint32_t difference) {
    return !(difference & ~0x800u);
}
constexpr bool IsConvertible(uint32_t difference) {
    return IsSameForValues(difference) || difference & 0x8001B;
}

class NetworkPublishedRuntimeImplementation {
public:
    enum Access : uint32_t { kRead = 1, kWrite = 2 };

    NetworkPublishedRuntimeImplementation(uint32_t occurrences, bool flag);  // occurrences: for this access
    ~NetworkPublishedRuntimeImplementation();                                // disconnects
    NetworkPublishedRuntimeImplementation(const NetworkPublishedRuntimeImplementation&) = delete;
    NetworkPublishedRuntimeImplementation& operator=(const NetworkPublishedRuntimeImplementation&) = delete;

    // Connects, and ends an older connection. Answers a code; with *failed 0 it is a warning. The URL is in the form of
    // TrevanoURL.
    MgErr connectRaw(const std::string& url, uint32_t access, bool mode, uint32_t bufferSize, uint32_t elementCount,
                     uint32_t* failed);
    // Connects. A failure is kept, and every read and write answers it.
    void connect(const std::string& url, bool writes, bool mode, uint32_t bufferSize, uint32_t elementCount);
    MgErr disconnect();
    bool HasFailed() const { return m_failed; }
    MgErr GetConnectStatus() const { return m_connectStatus; }
    void SetConnectWarning(MgErr code) { m_connectStatus = code; }

    MgErr read(const TDImpPtr& type, void* value, ATime128* time, uint32_t* failed, uint64_t passThrough);
    MgErr write(const TDImpPtr& type, const void* value, uint32_t* failed);

    // These functions answer kErrNoTagger before the first connection.
    MgErr setAccessMode(uint32_t access);
    MgErr enableTimestamps();
    MgErr getBufferStats(uint32_t selector, uint32_t* count, uint32_t* b, uint32_t* c, uint32_t* d);
    MgErr isConnectionSuccessful(bool* yes);
    MgErr isConnected(bool* yes);
    MgErr getQuality(uint32_t* a, uint32_t* b);
    MgErr getErrorStatus(std::vector<TaggerError>* errors);  // appends the errors

    MagicCookie getOccurrence(uint32_t access) const { return access & kRead ? m_canRead : m_canWrite; }

private:
    const TaggerFunctions* Tagger() const;
    MgErr ReadLocked(const TDImpPtr& type, void* value, ATime128* time, uint32_t* failed, uint64_t passThrough);

    uint32_t m_connection = 0;  // the tagger gets this address for its record, and writes the number there
    uint32_t m_failed = 0;
    MgErr m_connectStatus = kErrNone;
    MagicCookie m_canRead = 0, m_canWrite = 0;
    QxVariant m_readValue, m_writtenValue;
    uint32_t m_access = 0;
    const bool m_flag;
    bool m_hasTagger = false;
};

// Puts the address of the machine into a variable's URL, which may have another name for it. If there is no such
// machine name in it, the result is the fallback, and *unresolved is set.
MgErr ResolveVariableURL(uint64_t context, const std::string& url, LStrHandle fallback, std::string* resolved,
                         bool* unresolved);

}  // namespace zd::variable
