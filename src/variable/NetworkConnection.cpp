/*
 * Keeps one tagger connection and turns connecting, reading, writing and questions about its state
 * into calls through the tagger's function table. A connection begins with connect or connectRaw,
 * which obtain the table; before that, requests that need it answer kErrNoTagger. connect stores
 * its outcome in the object, and read and write look at that outcome before they do anything else.
 * Values travel through two variants kept in the object, under one lock that all connections
 * share. ResolveVariableURL stands apart: it prepares the URL that is later used to connect.
 */
#include "variable/NetworkConnection.h"

#include <mutex>
#include <utility>

#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "variable/Above.h"
#include "variable/EngineLibraries.h"
#include "wuq_shared/Allocation.h"

namespace zd::variable {

// Guards the values of all connections while they are passed to and from the tagger.
static std::mutex gVariantGuard;

// Allocates only the occurrences asked for; 0 stands for none here, in the destructor and in
// getOccurrence. With occurrences = 1, m_canRead is allocated and getOccurrence(kWrite) answers 0.
NetworkPublishedRuntimeImplementation::NetworkPublishedRuntimeImplementation(uint32_t occurrences, bool flag)
    : m_canRead(occurrences & kRead ? AllocOccur() : 0),
      m_canWrite(occurrences & kWrite ? AllocOccur() : 0),
      m_flag(flag) {}

NetworkPublishedRuntimeImplementation::~NetworkPublishedRuntimeImplementation() {
    // Disconnecting must come first: the tagger holds both occurrences and raises them on its own
    // threads, so they have to outlive the connection.
    disconnect();
    for (const MagicCookie occurrence : {m_canRead, m_canWrite})
        if (occurrence) DeallocOccur(occurrence);
}

// The table is loaded for the whole process, but this answers null until this object itself got
// through GetTagger in connectRaw, even if another connection has loaded it already.
const TaggerFunctions* NetworkPublishedRuntimeImplementation::Tagger() const {
    return m_hasTagger ? LoadedTagger() : nullptr;
}

MgErr NetworkPublishedRuntimeImplementation::connectRaw(const std::string& url, uint32_t access, bool mode,
                                                        uint32_t bufferSize, uint32_t elementCount, uint32_t* failed) {
    // The old connection has to end before the tagger overwrites m_connection, or its number would
    // be lost. The code of disconnect is dropped.
    disconnect();
    const TaggerFunctions* tagger;
    *failed = 1;
    // *failed is 1 during this step, so a tagger that can't be loaded counts as a failure and not
    // as a warning. Afterwards it is 0 and the tagger decides.
    if (const MgErr err = GetTagger(&tagger)) return err;
    m_hasTagger = true;
    *failed = 0;
    // The tagger gets true for this only with both conditions: 0xFFFFFFFF with 1 element gives
    // true, 0xFFFFFFFF with 4 elements gives false.
    constexpr uint32_t kUnbuffered = 0xFFFFFFFF;
    return tagger->zd_tagger_qx_Connect3(url.c_str(), mode, access, bufferSize, elementCount,
                                         bufferSize == kUnbuffered && elementCount == 1, m_canRead, m_canWrite, m_flag,
                                         &m_connection, failed);
}

void NetworkPublishedRuntimeImplementation::connect(const std::string& url, bool writes, bool mode, uint32_t bufferSize,
                                                    uint32_t elementCount) {
    m_access = writes ? kWrite : kRead;
    // Two results are kept: m_failed says whether the connection is unusable, and the status is
    // then the error. With m_failed 0 a nonzero status is a warning, which successful reads and
    // writes pass on.
    m_connectStatus = connectRaw(url, m_access, mode, bufferSize, elementCount, &m_failed);
}

MgErr NetworkPublishedRuntimeImplementation::disconnect() {
    // The number is cleared before the call, so a second disconnect, such as the one in the
    // destructor, finds nothing to do.
    const uint32_t connection = std::exchange(m_connection, 0);
    const TaggerFunctions* const tagger = Tagger();
    // This test comes before the one for the tagger, so an object that was never connected answers
    // kErrNone and not kErrNoTagger.
    if (!connection) return kErrNone;
    return tagger ? tagger->zd_tagger_qx_Disconnect2(connection) : kErrNoTagger;
}

MgErr NetworkPublishedRuntimeImplementation::read(const TDImpPtr& type, void* value, ATime128* time, uint32_t* failed,
                                                  uint64_t passThrough) {
    *failed = m_failed;
    if (m_failed) return m_connectStatus;
    const std::lock_guard lock(gVariantGuard);
    const MgErr err = ReadLocked(type, value, time, failed, passThrough);
    // An own error or failure of this read wins. Otherwise the caller gets the warning from
    // connecting, so with such a warning a good read has *failed 0 and a nonzero code.
    return err || *failed ? err : m_connectStatus;
}

MgErr NetworkPublishedRuntimeImplementation::ReadLocked(const TDImpPtr& type, void* value, ATime128* time,
                                                        uint32_t* failed, uint64_t passThrough) {
    const auto fail = [failed](MgErr err) {
        *failed = 1;
        return err;
    };
    const TaggerFunctions* const tagger = Tagger();
    if (!tagger) return fail(kErrNoTagger);
    // Gives the variant the wanted type without a value, before the tagger fills it.
    if (const MgErr err = m_readValue.SetContents(static_cast<const void*>(nullptr), type)) return fail(err);
    uint64_t word = 0;
    ATime128 received = {};
    const MgErr err = tagger->zd_tagger_qx_Read3(m_connection, &m_readValue, &word, &received, failed, passThrough);
    // With *failed 0, err can still hold a warning. It is kept through the conversion and answered
    // at the end.
    if (*failed) return err;
    // A caller that wants a variant takes any type. For others the type that counts is the one
    // inside, if the tagger delivered a variant that holds another.
    if (!type.IsVariant()) {
        const QxVariant* const inner =
            m_readValue.Type().IsVariant() ? *static_cast<QxVariant* const*>(m_readValue.Data()) : nullptr;
        // A difference of 2 passes, since it shares a bit with 0x8001B; a difference of 0x804
        // doesn't, since 4 remains without 0x800 and isn't in that mask.
        if (!IsConvertible((inner ? inner->Type() : m_readValue.Type()).CmpTD(type))) return fail(kErrNotConvertible);
    }
    if (m_readValue.Type().CopyDataConvert(type, m_readValue.Data(), value)) return fail(kErrNotConvertible);
    // The time is written only after the value was converted, so a failed read leaves the caller's
    // time as it was.
    if (time) *time = received;
    return err;
}

MgErr NetworkPublishedRuntimeImplementation::write(const TDImpPtr& type, const void* value, uint32_t* failed) {
    *failed = m_failed;
    if (m_failed) return m_connectStatus;
    // The lock covers both filling m_writtenValue and the tagger's use of it.
    const std::lock_guard lock(gVariantGuard);
    const TaggerFunctions* const tagger = Tagger();
    // Without a tagger err is set here, so the call below is reached only with a valid table.
    MgErr err = tagger ? m_writtenValue.SetContents(value, type) : kErrNoTagger;
    if (err) {
        *failed = 1;
        return err;
    }
    err = tagger->zd_tagger_qx_Write2(m_connection, &m_writtenValue, failed);
    return err || *failed ? err : m_connectStatus;
}

MgErr NetworkPublishedRuntimeImplementation::setAccessMode(uint32_t access) {
    const TaggerFunctions* const tagger = Tagger();
    if (!tagger) return kErrNoTagger;
    m_access = access;
    return tagger->zd_tagger_qx_ChangeConnectionReadWriteMode(m_connection, access);
}
MgErr NetworkPublishedRuntimeImplementation::enableTimestamps() {
    const TaggerFunctions* const tagger = Tagger();
    return tagger ? tagger->zd_tagger_qx_ChangeConnectionTimestampMode(m_connection, 1) : kErrNoTagger;
}
MgErr NetworkPublishedRuntimeImplementation::getBufferStats(uint32_t selector, uint32_t* count, uint32_t* b,
                                                            uint32_t* c, uint32_t* d) {
    const TaggerFunctions* const tagger = Tagger();
    return tagger ? tagger->zd_tagger_qx_GetBufferStats(m_connection, selector, count, b, c, d) : kErrNoTagger;
}
MgErr NetworkPublishedRuntimeImplementation::isConnectionSuccessful(bool* yes) {
    const TaggerFunctions* const tagger = Tagger();
    // Starts as 0, so *yes is false when there is no tagger to ask.
    uint8_t answer = 0;
    const MgErr err = tagger ? tagger->zd_tagger_qx_IsConnectionSuccessful(m_connection, &answer) : kErrNoTagger;
    *yes = answer;
    return err;
}
MgErr NetworkPublishedRuntimeImplementation::isConnected(bool* yes) {
    const TaggerFunctions* const tagger = Tagger();
    uint8_t answer = 0;
    const MgErr err = tagger ? tagger->zd_tagger_qx_CurrentlyConnected(m_connection, &answer) : kErrNoTagger;
    *yes = answer;
    return err;
}
MgErr NetworkPublishedRuntimeImplementation::getQuality(uint32_t* a, uint32_t* b) {
    const TaggerFunctions* const tagger = Tagger();
    return tagger ? tagger->zd_tagger_qx_GetQuality(m_connection, a, b) : kErrNoTagger;
}
MgErr NetworkPublishedRuntimeImplementation::getErrorStatus(std::vector<TaggerError>* errors) {
    const TaggerFunctions* const tagger = Tagger();
    if (!tagger) return kErrNoTagger;
    TaggerError* list = nullptr;
    uint32_t count = 0;
    const MgErr err = tagger->zd_tagger_qx_GetCurrentErrorStatus(m_connection, &list, &count);
    // The errors are copied behind those already in the vector, even if the call answered an error
    // but delivered a list. The tagger's own list is freed afterwards.
    if (list) errors->insert(errors->end(), list, list + count);
    ZDFree(list);
    return err;
}

// Replaces the host of \\host\process\item by its address. The local machine is a period.
static bool ResolveHost(uint64_t context, const std::string& url, std::string* resolved) {
    if (!url.starts_with("\\\\")) return false;
    // For \\host\process\item the next backslash is at 6, so the host is the 4 characters from 2
    // on and the rest is kept from 6. Without a further backslash end is the size, and everything
    // after the prefix is the host.
    const size_t end = std::min(url.find('\\', 2), url.size());
    const std::string host = url.substr(2, end - 2);
    // An empty host, as when a third backslash follows directly, counts as no machine name.
    if (host.empty()) return false;
    *resolved = host == "." ? url : "\\\\" + ResolveMachineAlias(context, host) + url.substr(end);
    return true;
}

// A URL without a machine isn't an error here: the code is kErrNone, and *unresolved tells the
// caller that the fallback was taken.
MgErr ResolveVariableURL(uint64_t context, const std::string& url, LStrHandle fallback, std::string* resolved,
                         bool* unresolved) {
    *unresolved = !ResolveHost(context, url, resolved);
    if (*unresolved) *resolved = LStrHandleToStdString(fallback);
    return kErrNone;
}

}  // namespace zd::variable
