// The routines of the TCP and UDP nodes. Once an operation goes on by itself its node's record may be gone at any time:
// nothing touches it after that but the callback, and that not after it has made the clump ready to run.
#include <memory>
#include <string>
#include <utility>

#include "execsys/ExecObservers.h"
#include "execsys/LeakReport.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "network/SplitTimer.h"
#include "network/connect.h"
#include "network/svcloc_interface.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/Errors.h"
#include "tdcore/TDOMIdImp.h"

// The connection number itself travels in the pointer; there is no object behind it.
static void TCPUDPCleanup(void* connection) {
    NCClose(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(connection)));
}
static const LeakKind kConnectionKind(TCPUDPCleanup, 4, "TCP/IP Reference");
static const RefnumTest gTest({kRefnumTCPNetConn, kRefnumUDPNetConn, kRefnumIrdaNetConn, kRefnumBlueTooth},
                              [](int64_t, int64_t refnum, int64_t) -> int64_t {
                                  return NCIsConnection(static_cast<uint32_t>(refnum));
                              });
// Has the connection closed when the running program ends. Callers outside of programs close it themselves.
static int32_t SetCleanup(uint32_t connection, int32_t mode) {
    if (!GetCurrentQE()) return 0;
    return RTSetCleanupProc(TCPUDPCleanup, reinterpret_cast<void*>(uintptr_t{connection}), mode);
}
static void Wake(QE** clump) {
    // The clump is taken out of the record before it is queued: once it can run, the record may be
    // gone. So this must be the last thing a callback does with the record. A null clump means
    // that nobody waits.
    if (QE* const element = std::exchange(*clump, nullptr)) EnQRunQ(element);
}
template <class Record>
static Record* RecordOf(const NCEvt* event) {
    // The type must be that of the record whose address was given to Refcon when the operation
    // started; nothing here can check it.
    return reinterpret_cast<Record*>(event->refcon);
}
static uint64_t Refcon(void* record) {
    return reinterpret_cast<uint64_t>(record);
}

// The block is a 4-byte count and the bytes, so 10 bytes of text take 14. A null handle gets a new
// block.
static MgErr SetTextSize(LStrHandle* text, uint32_t size) {
    if (const MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), sizeof(int32_t) + size))
        return err;
    (**text)->cnt = static_cast<int32_t>(size);
    return kErrNone;
}
static int32_t TextSize(const LStrHandle* text) {
    return text && *text ? (**text)->cnt : 0;
}
static const uint8_t* TextBytes(const LStrHandle* text) {
    return text && *text ? (**text)->str : nullptr;
}

// Opening.

static int32_t TCPOpenCallback(const NCEvt* event, uint32_t connection) {
    if (event->what != kNCConnected) {
        DbgMsg(kDWarn) << "TCPOpenCallback : wrong event for TCPOpenCallback";
        return kErrGeneric;
    }
    auto* const record = RecordOf<TCPOpenNode>(event);
    record->node.result = event->err;
    // Both copies of the number are set, or zeroed on error, before Wake, as the clump may read
    // them the moment it is queued.
    record->node.connection = *record->connectionOut = event->err ? 0 : connection;
    Wake(&record->node.clump);
    return kErrNone;
}

static MgErr OpenTCP(TCPOpenNode* record, int32_t timeoutMs, const NCAddr& remote) {
    NCAddr local;
    NCMakeAnyAddr(&local, record->localPort ? *record->localPort : 0);
    uint32_t* const connectionOut = record->connectionOut;
    const MgErr err = ObserveWait(kErrInProgress, [&] {
        return NCConnectLow(&local, &remote, TCPOpenCallback, Refcon(record), timeoutMs, &record->node.connection, 0,
                            nullptr, 1);
    });
    // After kErrInProgress TCPOpenCallback may already have run and the record may be gone, so
    // nothing is read from it. For any other result no callback comes, and the number is copied
    // here.
    if (err == kErrInProgress) return err;
    *connectionOut = record->node.connection;
    return err;
}

MgErr TCPOpenConCover(TCPOpenNode* record, int32_t timeoutMs, const uint16_t* localPort, uint32_t remotePort,
                      uint32_t* connection, const LStrHandle* address) {
    uint8_t text[256];
    LToPStr(address && *address ? **address : nullptr, text);
    *connection = record->node.connection = 0;
    // OpenTCP and TCPOpenCallback find these two in the record, so they must be there before the
    // connection is started, and what they point to must last until the operation ends.
    record->localPort = localPort;
    record->connectionOut = connection;
    NCAddr remote;
    const auto port = static_cast<uint16_t>(remotePort);
    // An address of more than 255 bytes is refused, since cut to fit the buffer it would name
    // something else. The timeout goes in by address, so OpenTCP works with what the call leaves
    // of it.
    MgErr err = TextSize(address) > 255 ? MgErr{kErrBadAddress} : StrToNCAddrInTime(text, port, &timeoutMs, &remote);
    if (!err) err = OpenTCP(record, timeoutMs, remote);
    if (err == kErrInProgress) return err;
    // Finished at once, well or badly: no callback will come, and a null clump shows that nobody
    // needs waking.
    record->node.clump = nullptr;
    // SetCleanup works for the current program, so it is called from here and not from the
    // callback. If the opening goes on by itself, TCPFinishWait does this later.
    if (!err) SetCleanup(*connection, kCleanOnIdle);
    return err;
}

static void TCPOpenLookupDone(MgErr err, uint64_t refcon) {
    auto* const record = reinterpret_cast<TCPOpenNode*>(refcon);
    // The request is finished; with 0 here TCPUDPAbortCover doesn't try to close it.
    record->node.locatorRequest = 0;
    if (!err) {
        NCAddr remote;
        NCMakeAnyAddr(&remote, record->portFound);
        remote.ip = record->node.address;
        // Lookup and connection share one timeout: of 5000 ms, a lookup that took 1200 leaves 3800
        // for connecting.
        err = OpenTCP(record, static_cast<int32_t>(TimeLeft(record->node.timer)), remote);
        // TCPOpenCallback now has the record and does the waking. For any other result, success
        // included, the lines below have to do it, or the clump would go on waiting.
        if (err == kErrInProgress) return;
    }
    record->node.result = err;
    Wake(&record->node.clump);
}

MgErr TCPOpenConCoverWithLookup(TCPOpenNode* record, int32_t timeoutMs, const uint16_t* localPort,
                                LStrHandle* serviceName, uint32_t* connection, const LStrHandle* address) {
    *connection = record->node.connection = record->node.locatorRequest = 0;
    uint8_t text[256];
    MgErr err = TextSize(serviceName) > 0 ? MgErr{kErrNone} : MgErr{kErrBadArg};
    if (!err && TextSize(address) > 255) err = kErrBadAddress;
    record->node.address = kThisMachine;
    if (!err && TextSize(address)) {
        NCAddr machine = {};
        LToPStr(**address, text);
        err = StrToNCAddrInTime(text, 0, &timeoutMs, &machine);
        record->node.address = machine.ip;
    }
    if (err) {
        record->node.clump = nullptr;
        return err;
    }
    // The timer and the two pointers below must be in the record before the request starts:
    // TCPOpenLookupDone needs them and may run before this function returns.
    record->node.timer = StartSplitTimer(static_cast<uint32_t>(timeoutMs));
    record->localPort = localPort;
    record->connectionOut = connection;
    SvcLocUtil_GetServicePort(record->node.address, LStrHandleToStdString(*serviceName), &record->portFound,
                              static_cast<uint32_t>(timeoutMs), TCPOpenLookupDone, Refcon(record),
                              &record->node.locatorRequest);
    return kErrInProgress;
}

// Meant for when the clump runs again: the callback just left its result in the record, and the
// clean-up needs the current program. After a failure the error is returned and nothing is
// registered.
MgErr TCPFinishWait(NetworkNode* record) {
    return record->result ? record->result : SetCleanup(record->connection, kCleanOnIdle);
}

MgErr TCPCloseConCover(uint32_t connection) {
    // Taken off the list first, so that the end of the program doesn't close the same number
    // again.
    SetCleanup(connection, kCleanRemove);
    return NCClose(connection);
}

MgErr TCPUDPAbortCover(NetworkNode* record) {
    // Read first: closing the lookup may let its callback wake the clump, and then the record may
    // be gone.
    const uint32_t connection = record->connection;
    if (record->locatorRequest) NCClose(record->locatorRequest);
    return NCClose(connection);
}

// Services. The name is a copy, which the connection has until it is closed.

static void ServiceCleanUp(uint64_t argument) {
    // Takes over the string and deletes it at the end, so this may run just once for a name.
    const std::unique_ptr<std::string> name(reinterpret_cast<std::string*>(argument));
    SvcLocUtil_RemoveService(kThisMachine, *name, SvcLocUtil_GetTimeout(), nullptr, 0, true, nullptr);
}

static void RegisterServiceDone(MgErr err, uint64_t refcon) {
    auto* const record = reinterpret_cast<NetworkNode*>(refcon);
    if (!err) {
        const uint64_t name = Refcon(new std::string(LStrHandleToStdString(*record->serviceName)));
        // From here the connection has the name. If the clean-up can't be attached, the direct
        // call takes the service back and deletes the copy.
        err = NCSetConnCleanUpCallBack(record->connection, ServiceCleanUp, name);
        if (err) ServiceCleanUp(name);  // the connection was closed meanwhile
    }
    record->serviceName = nullptr;
    record->locatorRequest = 0;
    record->result = err;
    Wake(&record->clump);
}

// Publishes an open connection as a service. The connection stays open when this fails.
static MgErr Publish(NetworkNode* record, LStrHandle* serviceName, uint32_t connection, uint16_t port,
                     uint32_t timeoutMs) {
    record->serviceName = serviceName;
    record->connection = connection;
    // Zeroed before the call, which fills it in; doing so afterwards would lose the number that an
    // abort needs.
    record->locatorRequest = 0;
    SvcLocUtil_RegisterService(kThisMachine, LStrHandleToStdString(*serviceName), port, timeoutMs, RegisterServiceDone,
                               Refcon(record), &record->locatorRequest);
    return kErrInProgress;
}

MgErr TCPCreateListenCover(NetworkNode* record, int32_t timeoutMs, uint16_t port, LStrHandle* serviceName,
                           const uint32_t* localAddress, uint32_t* connection, uint16_t* portOut) {
    NCAddr local;
    NCMakeAnyAddr(&local, port);
    if (localAddress) local.ip = *localAddress;
    uint16_t ownPort;
    // NCCreateListener2 reports the port here, and Publish needs it even if the caller doesn't ask
    // for it.
    if (!portOut) portOut = &ownPort;
    MgErr err = NCCreateListener2(&local, connection, 1, portOut);
    // The listener is open from here on, so it is registered now, even if publishing it still goes
    // on by itself.
    if (!err) SetCleanup(*connection, kCleanOnIdle);
    if (!err && TextSize(serviceName) > 0)
        return Publish(record, serviceName, *connection, *portOut, static_cast<uint32_t>(timeoutMs));
    record->clump = nullptr;
    return err;
}

// Waiting for a connection.

static void SetRemoteAddress(TCPWaitNode* record, ConstPStr text) {
    if (!record->remoteAddress) return;
    // A missing text or a failed copy removes the string, so an address from an earlier wait can't
    // pass for this one's.
    if (!text || PToLHStr(text, record->remoteAddress))
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(record->remoteAddress));
}
static void TCPWaitListenSetOutputs(TCPWaitNode* record, MgErr err, uint32_t connection, const NCAddr& peer) {
    record->node.result = err;
    record->node.connection = connection;
    if (record->connectionOut) *record->connectionOut = connection;
    if (record->remotePort) *record->remotePort = err ? 0 : peer.port;
    if (err) SetRemoteAddress(record, nullptr);
}

static int32_t TCPWaitListenCallback(const NCEvt* event, uint32_t) {
    if (event->what != kNCAccepted) {
        DbgMsg(kDWarn) << "TCPWaitListenCallback : wrong event for TCPWaitListenCallback";
        return kErrGeneric;
    }
    auto* const record = RecordOf<TCPWaitNode>(event);
    TCPWaitListenSetOutputs(record, event->err, event->connection, event->peer);
    if (event->err) {
        Wake(&record->node.clump);
        return kErrNone;
    }
    // The resolver may take long, and all connections wait for this thread.
    NCIPToStrLater(
        event->peer.ip, !record->resolveNames,
        [](ConstPStr text, uint64_t refcon) {
            // The waking is left to this function because the address is the last output to be
            // set. A null text clears the address, but the connection still counts as accepted.
            auto* const waiting = reinterpret_cast<TCPWaitNode*>(refcon);
            SetRemoteAddress(waiting, text);
            Wake(&waiting->node.clump);
        },
        event->refcon);
    // The clump may have been woken by now, so the record isn't touched after the call above.
    return kErrNone;
}

MgErr TCPWaitListenCover(TCPWaitNode* record) {
    uint32_t connection;
    NCAddr peer;
    record->node.connection = record->listener;  // so an abort ends the wait
    const MgErr err = ObserveWait(kErrInProgress, [&] {
        return NCWaitOnListen(record->listener, record->timeoutMs ? *record->timeoutMs : -1, TCPWaitListenCallback,
                              Refcon(record), &connection, &peer);
    });
    if (err == kErrInProgress) return err;
    record->node.clump = nullptr;
    TCPWaitListenSetOutputs(record, err, connection, peer);
    if (err) return err;
    uint8_t text[256];
    // Looked up while the caller waits, unlike in the callback. If this fails, the null text
    // clears the address but the connection is kept.
    SetRemoteAddress(record, NCIPToStr2(peer.ip, text, !record->resolveNames) ? nullptr : text);
    SetCleanup(connection, kCleanOnIdle);
    return err;
}

// Reading and writing.

static int32_t TCPReadCallback(const NCEvt* event, uint32_t) {
    if (event->what != kNCRead) {
        DbgMsg(kDWarn) << "TCPReadCallback : wrong event for TCPReadCallback";
        return kErrGeneric;
    }
    auto* const record = RecordOf<TCPReadNode>(event);
    record->node.result = event->err;
    // Cuts the string down to what came: of 100 bytes asked for, 40 received leave a count of 40.
    // This is done after an error as well, so partial data is kept.
    if (event->done != event->requested) SetTextSize(record->data, event->done);
    Wake(&record->node.clump);
    return kErrNone;
}

MgErr TCPReadCover(uint32_t connection, int32_t bytes, int32_t timeoutMs, TCPReadNode* record, uint32_t mode) {
    MgErr err = bytes < 0 ? kErrBadArg : kErrNone;
    auto count = static_cast<uint32_t>(bytes);
    // Zero bytes succeed at once without a read; a negative number gives kErrBadArg. Both drop the
    // old string.
    if (bytes <= 0)
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(record->data));
    else
        err = SetTextSize(record->data, count);
    if (!err && bytes) {
        record->node.connection = connection;
        err = ObserveWait(kErrInProgress, [&] {
            // The bytes go straight into the string's block, so nobody may resize or free it until
            // the read has ended.
            return NCRead2(connection, (**record->data)->str, &count, timeoutMs, TCPReadCallback, Refcon(record), mode);
        });
        if (err == kErrInProgress) return err;
        if (count != static_cast<uint32_t>(bytes))
            if (const MgErr sizeErr = SetTextSize(record->data, count))
                DbgMsg(kDWarn) << "TCPReadCover:error (" << sizeErr << ") on resizing handle!!!";
    }
    record->node.clump = nullptr;
    return err;
}

static int32_t TCPWriteCallback(const NCEvt* event, uint32_t) {
    if (event->what != kNCWritten) {
        DbgMsg(kDWarn) << "wrong event for TCPWriteCallback";
        return kErrGeneric;
    }
    auto* const record = RecordOf<TCPWriteNode>(event);
    record->node.result = event->err;
    *record->written = event->done;
    Wake(&record->node.clump);
    return kErrNone;
}

MgErr TCPWriteCover(uint32_t connection, const LStrHandle* data, int32_t timeoutMs, TCPWriteNode* record,
                    uint32_t mode) {
    // Static, because the write may go on after this function has returned and still need the
    // bytes.
    static const LStr kEmpty = {};
    const LStr* const text = data && *data ? **data : &kEmpty;
    // In mode 1 the count goes out ahead of the text. It lies in front of the bytes in an LStr, so
    // it is enough to start at the head: 5 bytes of text make 9 to send, and written counts the
    // prefix, too.
    const bool withCount = mode == 1;
    auto count = static_cast<uint32_t>(text->cnt) + (withCount ? uint32_t{sizeof text->cnt} : 0);
    record->node.connection = connection;
    const MgErr err = ObserveWait(kErrInProgress, [&] {
        return NCWrite2(connection, withCount ? static_cast<const void*>(text) : text->str, &count, timeoutMs,
                        TCPWriteCallback, Refcon(record));
    });
    if (err == kErrInProgress) return err;
    *record->written = count;
    record->node.clump = nullptr;
    return err;
}

// Datagrams.

MgErr UDPOpenCover(UDPOpenNode* record, int32_t timeoutMs, LStrHandle* serviceName, uint16_t localPort,
                   uint32_t* connection, uint16_t* portOut) {
    uint16_t ownPort;
    if (!portOut) portOut = &ownPort;
    record->local.kind = 0;
    record->local.port = localPort;
    MgErr err = NCConnectLow(&record->local, nullptr, nullptr, 0, timeoutMs, connection, 0, portOut, 1);
    if (!err) SetCleanup(*connection, kCleanOnIdle);
    if (!err && TextSize(serviceName) > 0)
        return Publish(&record->node, serviceName, *connection, *portOut, static_cast<uint32_t>(timeoutMs));
    record->node.clump = nullptr;
    return err;
}

// Nothing goes on by itself here, so the record can be const and no clump needs clearing.
MgErr UDPMOpenCover(const UDPMulticastNode* record, uint32_t* connection, uint16_t* portOut) {
    const MgErr err = NCMulticastConnect(&record->local, record->group, record->ttl, connection, 1, portOut);
    if (!err) SetCleanup(*connection, kCleanOnIdle);
    return err;
}

// After an error the address, port and length become 0 instead of keeping old values. A datagram
// of 200 bytes read into room for 1500 leaves a count of 200. If the data handle is null, because
// none could be made, it is left so.
static void EndUDPRead(UDPReadNode* record, MgErr err, uint32_t count, const NCAddr& source) {
    record->result = err;
    if (record->sourceAddress) *record->sourceAddress = err ? 0 : source.ip;
    if (record->sourcePort) *record->sourcePort = err ? 0 : source.port;
    if (*record->data) SetTextSize(record->data, err ? 0 : count);
}
static int32_t UDPReadCallback(const NCEvt* event, uint32_t) {
    if (event->what != kNCReceived) {
        DbgMsg(kDWarn) << "wrong event for UDPReadCallback";
        return kErrGeneric;
    }
    auto* const record = RecordOf<UDPReadNode>(event);
    EndUDPRead(record, event->err, event->done, event->peer);
    Wake(&record->clump);
    return kErrNone;
}

MgErr UDPReadCover(UDPReadNode* record, uint32_t connection, int32_t maximum, int32_t timeoutMs) {
    auto count = static_cast<uint32_t>(maximum);
    NCAddr source = {};
    MgErr err = maximum < 0 ? MgErr{kErrBadArg} : SetTextSize(record->data, count);
    // Set before the read starts. Afterwards it could overwrite the result of a callback that has
    // already run.
    record->result = kErrInProgress;
    if (!err)
        err =
            NCReadFrom(connection, (**record->data)->str, &count, timeoutMs, UDPReadCallback, Refcon(record), &source);
    if (err == kErrInProgress) return err;
    EndUDPRead(record, err, count, source);
    record->clump = nullptr;
    return err;
}

MgErr UDPWriteCover(UDPWriteNode* record, int32_t timeoutMs, const LStrHandle* data, uint32_t connection,
                    uint32_t address, uint16_t port) {
    NCMakeAnyAddr(&record->destination, port);
    record->destination.ip = address;
    // No callback is passed, so nothing started here wakes the clump; UDPWriteLookupDone does that
    // itself after this call.
    return NCWriteTo(connection, TextBytes(data), static_cast<uint32_t>(TextSize(data)), timeoutMs, nullptr, 0,
                     &record->destination);
}

static void UDPWriteLookupDone(MgErr err, uint64_t refcon) {
    auto* const record = reinterpret_cast<UDPWriteNode*>(refcon);
    NetworkNode& node = record->node;
    // Sends with the time that the lookup left, so record->data must stay valid until the clump is
    // woken. A failed lookup skips the sending and passes its error on.
    if (!err)
        err = UDPWriteCover(record, static_cast<int32_t>(TimeLeft(node.timer)), record->data, node.connection,
                            node.address, record->portFound);
    node.serviceName = nullptr;
    node.locatorRequest = 0;
    node.result = err;
    Wake(&node.clump);
}

MgErr UDPWriteCoverWithLookup(UDPWriteNode* record, int32_t timeoutMs, const LStrHandle* data, uint32_t connection,
                              uint32_t address, LStrHandle* serviceName) {
    NetworkNode& node = record->node;
    if (TextSize(serviceName) <= 0) {
        node.clump = nullptr;
        return kErrBadArg;
    }
    // All fields are set before the request starts, as UDPWriteLookupDone may run before this
    // function returns.
    node.timer = StartSplitTimer(static_cast<uint32_t>(timeoutMs));
    node.connection = connection;
    node.address = address;
    node.serviceName = serviceName;
    node.locatorRequest = 0;
    record->data = data;
    SvcLocUtil_GetServicePort(address, LStrHandleToStdString(*serviceName), &record->portFound,
                              static_cast<uint32_t>(timeoutMs), UDPWriteLookupDone, Refcon(record),
                              &node.locatorRequest);
    return kErrInProgress;
}

// This and the routines below touch no record and no output; the error is all that a caller gets.
MgErr IrdaCreateListener(void) {
    return kErrNoSuchProtocol;
}
MgErr IrdaDiscover(void) {
    return kErrNoSuchProtocol;
}
MgErr IrdaOpenConCover(void) {
    return kErrNoSuchProtocol;
}
MgErr BtCreateListener(void) {
    return kErrNoSuchProtocol;
}
MgErr BtDiscoverCover(void) {
    return kErrNoSuchProtocol;
}
MgErr BtOpenConCover(void) {
    return kErrNoSuchProtocol;
}
MgErr BtSetModeCover(void) {
    return kErrNoSuchProtocol;
}
MgErr BtGetModeCover(void) {
    return kErrNoSuchProtocol;
}
MgErr BtRfCommServiceQueryCover(void) {
    return kErrNoSuchProtocol;
}
