#include "variable/dynamic/NetworkStream.h"

#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "objmgr/SessionKinds.h"
#include "qxrt/Errors.h"
#include "qxrt/Sessions.h"
#include "tdcore/FlexData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDOMIdImp.h"
#include "variable/EngineLibraries.h"
#include "variable/Status.h"
#include "variable/StreamConverters.h"
#include "variable/URL.h"
#include "variable/dynamic/ClassNames.h"

namespace zd::variable::dynamic {

namespace {

constexpr char kClassName[] = "NetworkStream";

// Enters a code. An error replaces a warning; otherwise the first one stays.
void Record(Status* status, MgErr code, uint32_t line) {
    MergeStatusError(status, code, IsStreamError(code), QX_SOURCE_NAME, line);
}
#define RECORD(code) Record(status, code, __LINE__)

// ---- What to raise for each stream when the library calls back

struct Entry {
    MagicCookie canRead = 0, canWrite = 0, linked = 0;
    uint64_t session = 0;
    uint32_t ends = 0;      // number of open ends; the last one removes the entry
    bool isEnding = false;  // the library is removing the stream, and may still send events
};
std::mutex gMutex;  // guards the entries; it isn't held while the library is called
std::map<uint32_t, Entry> gEntries;

Entry Find(uint32_t stream) {  // an empty entry when there is none
    const std::lock_guard lock(gMutex);
    const auto found = gEntries.find(stream);
    return found == gEntries.end() ? Entry() : found->second;
}
void Forget(const Entry& entry) {
    for (const MagicCookie occurrence : {entry.canRead, entry.canWrite, entry.linked})
        if (occurrence) DeallocOccur(occurrence);
}

template <MagicCookie Entry::*occurrence>
void RaiseOccurrence(uint32_t stream, uint32_t, uint32_t) {
    if (const MagicCookie raised = Find(stream).*occurrence) Occur(raised);
}
template <uint32_t event>
void RaiseEvent(uint32_t stream, uint32_t a, uint32_t b) {
    const Entry entry = Find(stream);
    if (!entry.session) return;
    AutoDSHandle<LStrHandle> family, name;
    if (StdStringToLStrHandleSafe(kStreamFamily, family.Var()) || StdStringToLStrHandleSafe(kClassName, name.Var()))
        return;
    const OMClass* const omClass = FindGenericClass(MakeSesnKindId(kRefnumUserDefinedTag, kStreamFamily, kClassName));
    const TDCountedRef<OMEvent> known = omClass ? omClass->FindEvent(event) : TDCountedRef<OMEvent>();
    if (!known) return;
    // The values stand behind the fields that all events have. The class, which comes with programs, tells their types.
    constexpr int32_t kStandardFields = 4;
    const QXLocalValue data(static_cast<const OMRCGenEvent&>(*known).DataType());
    int32_t index = kStandardFields;
    for (const uint32_t value : {a, b}) {
        const QXDataPtr field = data.Element(index++);
        if (field.type) GetUInt32TDR().CopyDataConvert(field.type, &value, field.data);
    }
    OMEventFired2(entry.session, kRefnumUserDefinedTag, family.Var(), name.Var(), event, data.data);
}
constexpr StreamCallback kEvents[] = {nullptr, RaiseEvent<1>, RaiseEvent<2>, RaiseEvent<3>, RaiseEvent<4>};

// Answers null, with the library's code in the status, when it can't be loaded.
const StreamFunctions* Library(Status* status) {
    const StreamFunctions* functions = nullptr;
    if (const MgErr err = GetStreams(&functions, GetDataConverterFactory())) RECORD(err);
    return functions;
}

WideString TextOf(const URL& url) {
    return WideString(url.GetText());
}

uint32_t FindStream(const StreamFunctions& library, const URL& url, Status* status) {
    uint32_t stream = 0;
    MgErr err = kErrNone;
    library.zd_nwstreams_getStreamRefnum(TextOf(url).CStr(), &stream, &err);
    RECORD(err);
    return IsStreamError(err) ? 0 : stream;
}

// Calls a function of the library for a stream. Its last argument gets the code.
template <class Function, class... Arguments>
void Call(Function StreamFunctions::*function, Status* status, Arguments... arguments) {
    if (status->IsError()) return;
    MgErr err = kErrNone;
    if (const StreamFunctions* const library = Library(status)) (library->*function)(arguments..., &err);
    RECORD(err);
}
#define CALL(name, ...) Call(&StreamFunctions::zd_nwstreams_##name, status, __VA_ARGS__)

// The size of an element, which helps the library to size its buffers; 0 if elements differ.
uint32_t SizeOfElements(const TDImpPtr& type) {
    return IsRawFormatType(type) ? type.DataSize() : 0;
}

}  // namespace

void CreateStream(const StreamRequest& request, Status* status) {
    const StreamFunctions* const library = status->IsError() ? nullptr : Library(status);
    if (!library) return;
    CZDLBlob type;
    if (const MgErr err = FlattenToVIFlexData(&type, request.type, nullptr, true, false, true)) return RECORD(err);
    uint32_t stream = 0;
    MgErr err = kErrNone;
    library->zd_nwstreams_createRemoteBidirectionalStream(
        0, TextOf(*request.url).CStr(), request.readerSize, request.writerSize,
        request.hasSizeHint ? SizeOfElements(request.type) : 0, type.GetData(), static_cast<uint32_t>(type.GetLength()),
        RaiseOccurrence<&Entry::linked>, RaiseOccurrence<&Entry::canRead>, RaiseOccurrence<&Entry::canWrite>, &stream,
        &err, request.argument, request.identifier);
    RECORD(err);
    if (IsStreamError(err)) return;
    Entry entry;
    entry.linked = AllocOccur();
    (request.readerSize ? entry.canRead : entry.canWrite) = AllocOccur();
    bool isNew;
    {
        const std::lock_guard lock(gMutex);
        Entry& known = gEntries[stream];
        isNew = !known.linked || known.isEnding;  // the library may use the number again at once
        if (isNew) std::swap(known, entry);
    }
    Forget(entry);
    if (isNew) return;
    DbgMsg(kDWarn)
        << "Unexpected occurrence found.  We either failed to clean up the occurrence or there is a potential "
           "race condition";
}

bool StreamExists(const URL& url, Status* status) {
    const StreamFunctions* const library = status->IsError() ? nullptr : Library(status);
    return library && FindStream(*library, url, status);
}

NetworkStream::NetworkStream(std::unique_ptr<URL> url)
    : IObject(url->Clone(), url->GetSegmentCount() ? NarrowString(url->GetLastSegment()).CStr() : "Stream Engine",
              kClassName) {}

uint32_t NetworkStream::GetAccessCapabilities(Status* status) const {
    const uint32_t stream = Stream(status);
    uint32_t access = 0;
    if (stream) CALL(getAllowedAccess, stream, &access);
    return access;
}

TDImpPtr NetworkStream::GetDataType(Status* status) const {
    const uint32_t stream = Stream(status);
    std::string flat;
    uint32_t size = 0;
    if (stream) CALL(getDataType, stream, static_cast<void*>(nullptr), &size);
    flat.resize(size);
    if (size) CALL(getDataType, stream, static_cast<void*>(flat.data()), &size);
    if (flat.empty() || status->IsError()) return GetVoidTDR();
    TDImpPtr type;
    FlexReadOptions options;
    options.lossless = true;
    RECORD(UnFlattenFromVIFlexData(&type, nullptr, flat.data(), static_cast<int64_t>(flat.size()), options));
    return type ? type : GetVoidTDR();
}

void NetworkStream::BeginOpen(uint32_t access, const TDImpPtr& type, bool readsTime, OpenWait* wait, Status* status) {
    *wait = {};
    const TDImpPtr own = GetDataType(status);
    if (status->IsError()) return;
    // The stream has kept neither the items of enumerations nor limits, so its type comes first: it may be plainer.
    constexpr uint32_t kAsValues = 0x108, kNoDifference = 0x808;
    if (own.CmpTD(type, kAsValues) & ~kNoDifference) return RECORD(kErrStreamOtherType);
    const uint32_t able = GetAccessCapabilities(status);
    if (status->IsError()) return;
    if (able != access) return RECORD(able == kWrite ? kErrStreamNotAReader : kErrStreamNotAWriter);
    m_stream = Stream(status);
    if (m_stream) {
        const std::lock_guard lock(gMutex);
        const auto entry = gEntries.find(m_stream);
        if (entry != gEntries.end() && !entry->second.isEnding) {
            // BeginOpen may be called again for an open end.
            if (!std::exchange(m_isCounted, true)) entry->second.ends++;
            if (m_session) entry->second.session = m_session;
            m_canRead = entry->second.canRead;
            m_canWrite = entry->second.canWrite;
        }
    }
    m_plainer = own.CmpTD(type) & ~kTDTypedefsDiffer ? own : TDImpPtr();
    SetOpened(access, type, readsTime, status);
}

// Removes the stream with its last end. A stream that was never opened is removed unless other ends are open.
void NetworkStream::Close(Status* status) {
    Status own;
    const StreamFunctions* const library = Library(&own);
    const uint32_t stream = m_stream ? m_stream : library ? FindStream(*library, GetURL(), &own) : 0;
    const bool wasOpen = m_stream, wasCounted = std::exchange(m_isCounted, false);
    m_stream = m_canRead = m_canWrite = 0;
    ResetOpenState(status);
    if (!wasOpen) MergeStatusError(status, own.code, own.IsError(), QX_SOURCE_NAME, __LINE__);
    if (!stream) return;
    {
        const std::lock_guard lock(gMutex);
        const auto entry = gEntries.find(stream);
        if (entry != gEntries.end() && !entry->second.isEnding) {
            if (wasCounted) entry->second.ends--;
            if (entry->second.ends) return;
            entry->second.isEnding = true;
        }
    }
    MgErr err = kErrNone;
    if (library) library->zd_nwstreams_removeStream(stream, &err);  // without the library, all of its streams have gone
    RECORD(err);
    Entry last;
    {
        const std::lock_guard lock(gMutex);
        const auto entry = gEntries.find(stream);
        if (entry != gEntries.end() && entry->second.isEnding) {
            last = entry->second;
            gEntries.erase(entry);
        }
    }
    Forget(last);
}

// Enters a code, except one that only says that there was nothing to do: mustWait tells that.
static void RecordTransfer(MgErr err, MgErr nothing, Status* status, uint32_t line) {
    Record(status, err == nothing ? MgErr{kErrNone} : err, line);
}
#define TRANSFER(name, nothing, ...)                                         \
    if (status->IsError()) return;                                           \
    MgErr err = kErrNone;                                                    \
    *mustWait = 0;                                                           \
    if (const StreamFunctions* const library = Library(status))              \
        library->zd_nwstreams_##name(m_stream, __VA_ARGS__, &err, mustWait); \
    RecordTransfer(err, nothing, status, __LINE__)

// Also with a warning there is a value.
static bool HasRead(MgErr err) {
    return !IsStreamError(err) && err != kErrStreamNothingToRead;
}
void NetworkStream::ReadElement(void* value, ATime128*, uint8_t* mustWait, uint32_t* occurrence, Status* status) {
    if (occurrence) *occurrence = m_canRead;
    if (!m_plainer) {
        TRANSFER(readStream, kErrStreamNothingToRead, value);
        return;
    }
    const QXLocalValue read(m_plainer);
    TRANSFER(readStream, kErrStreamNothingToRead, read.data);
    if (HasRead(err)) RECORD(m_plainer.CopyDataConvert(GetOpenDataType(), read.data, value));
}
void NetworkStream::WriteElement(const void* value, uint8_t* mustWait, uint32_t* occurrence, Status* status) {
    if (occurrence) *occurrence = m_canWrite;
    TRANSFER(writeStream, kErrStreamNoRoom, value);
}
void NetworkStream::ReadMany(UHandle* array, int32_t count, uint8_t* mustWait, uint32_t* occurrence, Status* status) {
    if (occurrence) *occurrence = m_canRead;
    if (!m_plainer) {
        TRANSFER(multiReadStream, kErrStreamNothingToRead, static_cast<uint32_t>(count), array);
        return;
    }
    const auto several = [](const TDImpPtr& one) {
        return one.IsArrayBase() ? MakeArrayTD(one.NumDims() + 1, GetEltTDRFromContainer(one)) : MakeArrayTD(1, one);
    };
    const QXLocalValue read(several(m_plainer));
    TRANSFER(multiReadStream, kErrStreamNothingToRead, static_cast<uint32_t>(count), static_cast<UHandle*>(read.data));
    if (HasRead(err)) RECORD(read.type.CopyDataConvert(several(GetOpenDataType()), read.data, array));
}
void NetworkStream::WriteMany(const UHandle* array, uint8_t* mustWait, uint32_t* occurrence, Status* status) {
    if (occurrence) *occurrence = m_canWrite;
    const int32_t count = *array ? *reinterpret_cast<const int32_t*>(**array) : 0;
    TRANSFER(multiWriteStream, kErrStreamNoRoom, static_cast<uint32_t>(count), array);
}

// The library's number of the stream, also before it is opened.
uint32_t NetworkStream::Stream(Status* status) const {
    if (m_stream || status->IsError()) return m_stream;
    const StreamFunctions* const library = Library(status);
    return library ? FindStream(*library, GetURL(), status) : 0;
}

bool NetworkStream::IsLinked(uint32_t* occurrence, bool flag, uint32_t argument, Status* status) {
    uint8_t linked = 0;
    const uint32_t stream = Stream(status);
    CALL(isStreamLinked, stream, uint8_t{flag}, &linked, argument);
    *occurrence = linked || status->IsError() ? 0 : Find(stream).linked;
    return linked;
}
void NetworkStream::Activate(Status* status) {
    CALL(activateStream, Stream(status));
}
void NetworkStream::Link(const URL& a, const URL& b, Status* status) {
    const WideString first = TextOf(a), second = TextOf(b);
    CALL(linkStream, first.CStr(), second.CStr());
}
void NetworkStream::SetFlush(int32_t mode, uint32_t* occurrence, Status* status) {
    CALL(setFlushStream, m_stream, mode);
    *occurrence = m_canWrite;
}
void NetworkStream::GetFlushBufferInfo(uint64_t* a, uint64_t* b, Status* status) {
    CALL(getFlushBufferInfo, m_stream, a, b);
}
void NetworkStream::GetRemoteBufferInfo(uint64_t* a, uint64_t* b, Status* status) {
    CALL(getRemoteBufferInfo, m_stream, a, b);
}

void NetworkStream::GetAttribute(int32_t index, void* data, Status* status) {
    enum : int32_t {
        kReaderSize,
        kWriterSize,
        kOwnSize,
        kRoom,
        kAvailable,
        kConnected,
        kConnection,
        kOrphan,
        kWritten,
        kRead_
    };
    const uint32_t stream = Stream(status), able = GetAccessCapabilities(status);
    auto* const number = static_cast<uint32_t*>(data);
    uint64_t a = 0, b = 0;
    uint8_t flag = 0;
    switch (index) {
        case kReaderSize:
        case kWriterSize:
            if (!(able & (index == kReaderSize ? kRead : kWrite)))
                return RECORD(index == kReaderSize ? kErrStreamNotAReader : kErrStreamNotAWriter);
            CALL(getBufferSize, stream, &a, &b);
            *number = static_cast<uint32_t>(index == kReaderSize ? a : b);
            return;
        case kOwnSize:
            if (able == kReadWrite) return RECORD(kErrStreamBothWays);
            CALL(getBufferSize, stream, &a, &b);
            *number = static_cast<uint32_t>(able & kRead ? a : b);
            return;
        case kRoom:
            if (able != kWrite) return RECORD(kErrStreamNotAWriter);
            CALL(getElementsAvailableForWriting, stream, &a);
            *number = static_cast<uint32_t>(a);
            return;
        case kAvailable:
            if (able == kWrite) return RECORD(kErrStreamNotAReader);
            CALL(getElementsAvailableForReading, stream, &a);
            *number = static_cast<uint32_t>(a);
            return;
        case kConnected:
        case kConnection:
            CALL(getConnectionInfo, stream, &a, &b);
            if (index == kConnected)
                *static_cast<uint8_t*>(data) = a != 0;
            else
                *number = static_cast<uint32_t>(b);
            return;
        case kOrphan:
            CALL(isStreamOrphan, stream, &flag);
            *static_cast<uint8_t*>(data) = flag;
            return;
        case kWritten:
            CALL(getWrittenElementsCount, stream, &a);
            *static_cast<uint64_t*>(data) = a;
            return;
        case kRead_:
            CALL(getReadElementsCount, stream, &a);
            *static_cast<uint64_t*>(data) = a;
            return;
    }
    RECORD(kErrBadArg);
}

void NetworkStream::RegisterEvent(uint32_t event, uint32_t n, Status* status) {
    if (event - 1 < 2)
        CALL(registerEveryNCallback, m_stream, n, kEvents[event], event);
    else
        CALL(registerConnectionCallback, m_stream, kEvents[event], event);
}
void NetworkStream::RegisterEventComplete(uint32_t event, Status* status) {
    CALL(registerEventCallbackComplete, m_stream, event);
}
void NetworkStream::UnregisterEvent(uint32_t event, Status* status) {
    Status own;  // the event is removed even if the status holds an error
    Call(&StreamFunctions::zd_nwstreams_unregisterEventCallback, &own, m_stream, event);
    RECORD(own.code);
}

}  // namespace zd::variable::dynamic
