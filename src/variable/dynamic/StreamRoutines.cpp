/*
 * Connects the calls made for network streams to the NetworkStream objects behind refnums. Run
 * gives each piece of work a status and turns the outcome into an error code and a failure flag;
 * WithStream adds the lookup of the refnum in gObjects, and Move_ adds the preparation that reads
 * and writes need. A stream gets its refnum in TagOpen, and the other calls that take a refnum
 * find it by that number. The URLs pass through ParseURL and must have the scheme of streams
 * before a stream is made or linked.
 */
#include <cinttypes>
#include <cstdio>

#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/DynamicVariables.h"
#include "qxrt/Errors.h"
#include "typedesc/DSTM.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/dynamic/NetworkStream.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/RefnumConfiguration.h"
#include "variable/dynamic/Streams.h"
#include "variable/dynamic/URLAliases.h"
#include "variable/dynamic/WrittenValues.h"

namespace zd::variable::dynamic {

namespace {

constexpr char kScheme[] = "zd.dex";

// Only sets *failed and never clears it, so the caller must start it at 0. The code that is
// returned can be other than 0 while *failed stays 0, namely for a warning.
template <class Work>
MgErr Run(uint32_t* failed, Work work) {
    Status status;
    const MgErr err = TryMgErr([&] { work(&status); });
    if (err) Fail(&status, err, __LINE__);
    if (status.IsError()) *failed = 1;
    return status.code;
}
// gObjects also holds variables and other objects, so finding the refnum isn't enough: the object
// must be a stream as well.
template <class Work>
MgErr WithStream(uint32_t refnum, uint32_t* failed, Work work) {
    return Run(failed, [&](Status* status) {
        const auto object = gObjects.Find(refnum);
        NetworkStream* const stream = object ? object->AsNetworkStream() : nullptr;
        if (!stream) return Fail(status, kErrNoObject, __LINE__);
        work(*stream, status);
    });
}

// Parses the URL of a stream, and puts in the address of its machine. Null with an error.
URL::Ptr StreamURL(LStrHandle text, DSHeader* dataSpace, Status* status) {
    const URL::Ptr given = ParseURL(NarrowString(LStrHandleToStdString(text).c_str()), kScheme, status);
    if (!given) return nullptr;
    URL::Ptr url = ResolveURLHostAlias(dataSpace ? DataSpaceContext(dataSpace) : 0, *given, status);
    // The parser gets kScheme only as the default, so a text that names another scheme comes
    // through and is refused here.
    if (url && !(url->GetScheme() == WideString(kScheme))) {
        Fail(status, kErrNotAStreamURL, __LINE__);
        return nullptr;
    }
    return url;
}

// Filled by position in each of the callers, so the order of the fields matters, above all that of
// the three flags. The last two point to outputs of the caller, which must stay valid during the
// call.
struct Transfer {
    bool mustBeOpen, anyType, movesMany;
    Access access;
    DSHeader* dataSpace;
    uint32_t type;
    uint8_t *timedOut, *mustWait;
};
// Opens the stream if nobody has, and moves data.
template <class Move>
MgErr Move_(uint32_t refnum, const Transfer& transfer, uint32_t* failed, Move move) {
    *transfer.mustWait = 0;
    return WithStream(refnum, failed, [&](NetworkStream& stream, Status* status) {
        OpenWait wait;
        // NodeAccess has its own order of fields, which differs from that of Transfer.
        const NodeAccess node = {transfer.mustBeOpen, transfer.access,   false, transfer.dataSpace, transfer.type,
                                 transfer.anyType,    transfer.movesMany};
        // If the stream isn't ready, move isn't called at all: no data is touched, and both
        // outputs become 1. Otherwise mustWait stays 0, and timedOut is left to move.
        if (PrepareNodeAccess(stream, node, &wait, status))
            *transfer.mustWait = *transfer.timedOut = 1;
        else
            move(stream, status);
    });
}

}  // namespace

MgErr NetworkStreamConnect(const uint32_t* refnum, DSHeader* dataSpace, const LStrHandle* other, uint32_t* failed) {
    return WithStream(*refnum, failed, [&](NetworkStream& stream, Status* status) {
        // A null handle and an empty text mean the same: there is no other endpoint to link to, so
        // this one is just activated.
        if (!other || !*other || !(**other)->cnt) return stream.Activate(status);
        const URL::Ptr url = StreamURL(*other, dataSpace, status);
        if (!url) return;
        if (url->GetPathKind() == URL::kAbsolute) return stream.Link(stream.GetURL(), *url, status);
        // A path kind of 0 counts as no path; what remains here is a relative one.
        Fail(status, url->GetPathKind() ? kErrStreamRelativePath : kErrStreamNoPath, __LINE__);
    });
}

MgErr SharedVariableDynamicWriteElements(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace,
                                         uint32_t type, uint32_t anyType, const void* value, uint8_t* timedOut,
                                         uint8_t* mustWait, uint32_t* wait, uint32_t* failed, uint32_t* result) {
    if (result) *result = 0;
    const Transfer transfer = {mustBeOpen != 0, anyType != 0, false, kWrite, dataSpace, type, timedOut, mustWait};
    return Move_(*refnum, transfer, failed, [&](NetworkStream& stream, Status* status) {
        // WriteWhole calls back with the value to send, so the stream must be given whole and not
        // value.
        WriteWhole(TypeAt(dataSpace->typeMap, type), value, status,
                   [&](const void* whole) { stream.WriteElement(whole, timedOut, wait, status); });
    });
}

MgErr NetworkStreamReadMany(uint32_t mustBeOpen, const int32_t* count, const uint32_t* refnum, DSHeader* dataSpace,
                            uint32_t type, uint32_t anyType, uint32_t, void* value, uint64_t, uint8_t* timedOut,
                            uint8_t* mustWait, uint32_t* wait, uint32_t* failed) {
    // -1 is the lowest count that is let through; -2 fails before the refnum is looked up, and
    // leaves timedOut and mustWait as they were.
    if (*count < -1) {
        *failed = 1;
        return kErrBadArg;
    }
    const Transfer transfer = {mustBeOpen != 0, anyType != 0, true, kRead, dataSpace, type, timedOut, mustWait};
    return Move_(*refnum, transfer, failed, [&](NetworkStream& stream, Status* status) {
        stream.ReadMany(static_cast<UHandle*>(value), *count, timedOut, wait, status);
        // After a timeout or an error the output is set to the default of its type, so that the
        // node doesn't go on with data that is left over or half read. If the stream wasn't ready,
        // this isn't reached and value stays as it was.
        if (*timedOut || status->IsError()) dataSpace->typeMap->Get(type).type.ResetToDefaultData(value);
    });
}
MgErr NetworkStreamWriteMany(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace, uint32_t type,
                             uint32_t anyType, const void* value, uint8_t* timedOut, uint8_t* mustWait, uint32_t* wait,
                             uint32_t* failed) {
    // Differs from the transfer of a single element in movesMany, which tells the preparation that
    // value is an array of elements.
    const Transfer transfer = {mustBeOpen != 0, anyType != 0, true, kWrite, dataSpace, type, timedOut, mustWait};
    return Move_(*refnum, transfer, failed, [&](NetworkStream& stream, Status* status) {
        WriteWhole(TypeAt(dataSpace->typeMap, type), value, status, [&](const void* whole) {
            stream.WriteMany(static_cast<const UHandle*>(whole), timedOut, wait, status);
        });
    });
}

MgErr NetworkStreamIsLinked(uint32_t refnum, uint32_t* occurrence, uint8_t* mustWait, uint32_t argument, uint32_t flag,
                            uint32_t* failed) {
    *mustWait = 0;
    // The failure is gathered apart from *failed, because it is known only afterwards whether the
    // error counts. kErrStreamNotConnected is dropped together with its flag; any other failure is
    // added to what *failed already holds.
    uint32_t own = 0;
    const MgErr err = WithStream(refnum, &own, [&](NetworkStream& stream, Status* status) {
        const bool linked = stream.IsLinked(occurrence, flag != 0, argument, status);
        *mustWait = !linked && !status->IsError();
    });
    if (err == kErrStreamNotConnected) return kErrNone;
    *failed |= own;
    return err;
}

// Only an endpoint that writes can have data to flush, so a reader's refnum is refused like one
// that isn't a stream's. If the endpoint or the mode is refused, isPending isn't written.
MgErr NetworkStreamIsFlushPending(uint32_t refnum, uint8_t* isPending, uint32_t mode, uint32_t* failed) {
    enum Mode : uint32_t { kHere = 1, kEverywhere = 0 };
    return WithStream(refnum, failed, [&](NetworkStream& stream, Status* status) {
        uint64_t here = 0, sent = 0, remote = 0, read = 0;
        if (!(stream.GetAccessMode() & kWrite)) return Fail(status, kErrNoObject, __LINE__);
        if (mode > kHere) return Fail(status, kErrStreamBadFlushMode, __LINE__);
        stream.GetFlushBufferInfo(&here, &sent, status);
        // For kHere both remote counts stay 0 and so compare as equal. For kEverywhere, remote 10
        // and read 7 mean that data is still pending, even if nothing is left here.
        if (mode == kEverywhere) stream.GetRemoteBufferInfo(&remote, &read, status);
        *isPending = here || sent || remote != read;
    });
}

MgErr NetworkStreamFlush(uint32_t refnum, uint32_t* occurrence, uint32_t mode, uint32_t* failed) {
    *occurrence = 0;
    return WithStream(refnum, failed, [&](NetworkStream& stream, Status* status) {
        OpenWait wait;
        // No data moves, so neither a data space nor a type is given, and anyType is true to go
        // without a check of the type. The flush is requested only if the stream is ready.
        if (!PrepareNodeAccess(stream, {false, kWrite, false, nullptr, 0, true}, &wait, status))
            stream.SetFlush(static_cast<int8_t>(mode), occurrence, status);
    });
}

MgErr NetworkStreamCreateEndpoint(LStrHandle* text, DSHeader* dataSpace, uint32_t type, uint32_t refnumType,
                                  uint32_t bufferFlags, uint32_t, uint32_t kind, uint32_t firstSize,
                                  uint32_t secondSize, uint32_t returnsName, uint32_t argument, uint32_t* failed) {
    enum BufferFlags : uint32_t { kHasFirst = 1, kHasSecond = 2 };
    return Run(failed, [&](Status* status) {
        // A size is checked only if its flag is set: flags of 3 need both sizes to be other than
        // 0, while flags of 0 accept any.
        if ((bufferFlags & kHasFirst && !firstSize) || (bufferFlags & kHasSecond && !secondSize))
            return Fail(status, kErrStreamNoBuffer, __LINE__);
        if (kind > 1) return Fail(status, kErrStreamBadKind, __LINE__);
        // Without a text there is nothing to create, and this is no error.
        if (!text || !*text) return;
        const URL::Ptr url = StreamURL(*text, dataSpace, status);
        if (!url) return;
        const DSTM* const types = dataSpace->typeMap;
        uint64_t identifier = 0;
        const TDImpPtr element = GetNodeDataType(types, types->Get(refnumType).type, static_cast<int32_t>(type));
        // The identifier is asked for only if the caller wants the name; otherwise a null pointer
        // is passed.
        CreateStream(
            {url.get(), element, firstSize, secondSize, kind == 1, argument, returnsName ? &identifier : nullptr},
            status);
        if (!returnsName || status->IsError()) return;
        // 16 hexadecimal digits and the terminator need 17 characters.
        char name[20];
        std::snprintf(name, sizeof name, "%016" PRIX64, identifier);
        // Builds on the text as the caller gave it, not on the resolved URL, so an alias of a
        // machine stays in it. With an identifier of 0x1F, "//h/a" becomes
        // "//h/a/000000000000001F". The copy is needed because text is both read and overwritten.
        std::string named = LStrHandleToStdString(*text);
        if (!named.ends_with('/')) named += '/';
        Fail(status, StdStringToLStrHandleSafe(named + name, text), __LINE__);
    });
}

}  // namespace zd::variable::dynamic

// ---- Sessions and events of streams

using namespace zd::variable;
using namespace zd::variable::dynamic;

// Answers the class and the resolved URL of a stream's tag. The class is the same for each stream,
// so the requested class isn't looked at.
MgErr zd_variable_dynamic_DataExchange_TagLeafClassForTag(LStrHandle* tag, const char*, uint32_t* context,
                                                          LStrHandle* leafClass, LStrHandle* resolvedTag,
                                                          uint32_t* isRemote, const void*, void*) {
    if (!leafClass || !resolvedTag) return kErrBadArg;
    uint32_t failed = 0;
    return Run(&failed, [&](Status* status) {
        const URL::Ptr given = ParseURL(NarrowString(tag ? LStrHandleToStdString(*tag).c_str() : ""), kScheme, status);
        const URL::Ptr url = given ? ResolveURLHostAlias(ContextOfId(context), *given, status) : nullptr;
        if (!url) return;
        // Called for what it reports in the status; its answer isn't used, and the two texts are
        // stored either way.
        StreamExists(*url, status);
        if (isRemote) *isRemote = 0;
        Fail(status, StdStringToLStrHandleSafe(url->ToString(false).CStr(), resolvedTag), __LINE__);
        Fail(status, StdStringToLStrHandleSafe("NetworkStream", leafClass), __LINE__);
    });
}

// The host isn't looked up as an alias here, unlike in TagLeafClassForTag, which gives out a tag
// whose host is already resolved. *refnum is written only if the stream was made.
MgErr zd_variable_dynamic_DataExchange_TagOpen(LStrHandle*, LStrHandle, LStrHandle tag, uint64_t* refnum) {
    uint32_t failed = 0;
    return Run(&failed, [&](Status* status) {
        URL::Ptr url = ParseURL(NarrowString(LStrHandleToStdString(tag).c_str()), kScheme, status);
        if (!url) return;
        if (!(url->GetScheme() == WideString(kScheme))) return Fail(status, kErrNotAStreamURL, __LINE__);
        const auto stream = std::make_shared<NetworkStream>(std::move(url));
        *refnum = gObjects.Add(stream);
        // Must follow Add, as the number of the session is the refnum that Add gives out.
        stream->SetEventSession(*refnum);
    });
}

template <class Work>
static MgErr WithEvent(uint32_t refnum, uint32_t event, Work work) {
    uint32_t failed = 0;
    return WithStream(refnum, &failed, [&](NetworkStream& stream, Status* status) {
        // Accepts 1 to 4 with one comparison: the subtraction is unsigned, so 0 wraps to the
        // largest number and is refused too.
        if (event - 1 < 4) return work(stream, status);
        DbgMsg(kDWarn) << "Unknown NW Stream Event";
        Fail(status, kErrBadArg, __LINE__);
    });
}
MgErr zd_variable_dynamic_DataExchange_RegisterEvent(uint32_t refnum, uint32_t event, uint64_t,
                                                     const uint32_t* const* n) {
    return WithEvent(refnum, event, [&](NetworkStream& stream, Status* status) {
        // Only events 1 and 2 take the number behind n; for 3 and 4, or if a pointer on the way is
        // null, 0 is passed.
        stream.RegisterEvent(event, event < 3 && n && *n ? **n : 0, status);
    });
}
MgErr zd_variable_dynamic_DataExchange_RegisterEventComplete(uint32_t refnum, uint32_t event) {
    return WithEvent(refnum, event,
                     [&](NetworkStream& stream, Status* status) { stream.RegisterEventComplete(event, status); });
}
MgErr zd_variable_dynamic_DataExchange_UnregisterEvent(uint32_t refnum, uint32_t event) {
    return WithEvent(refnum, event,
                     [&](NetworkStream& stream, Status* status) { stream.UnregisterEvent(event, status); });
}
