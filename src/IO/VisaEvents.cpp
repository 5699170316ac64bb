// Events and locks of instruments, and access to their boards.
#include <algorithm>
#include <cstring>

#include "IO/GpibBoards.h"
#include "IO/Visa.h"
#include "execsys/UnitAccess.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "qxrt/Instruments.h"

// Handles the events and locks of instruments and finds out which GPIB board an instrument is on.
// The event functions take the session and its list of enabled types under the refnum's mutex,
// call the library without it, and take the mutex again to change the list, provided the record
// still has the same session. Waiting for all enabled types goes through that list, so it must
// agree with what the library has enabled. An event that arrives becomes a refnum or is closed at
// once. Access to units goes through the board if there is one, otherwise through a record kept
// with the refnum.
enum Mechanism : uint16_t { kQueue = 1, kHandler = 2, kSuspendedHandler = 4, kAllMechanisms = 0xFFFF };
constexpr size_t kMostEventTypes = 50;

// Programs hear of events through queues alone. The event for finished transfers is reserved for the engine.
static MgErr CheckEvent(uint32_t type, uint32_t mechanism, bool forEnabling) {
    if (type == kViIOCompletion) return kViInvalidEvent;
    // Only the low 16 bits count, so 0x10001 passes as kQueue. For enabling, 2 and 4 are reported
    // as unsupported and 0xFFFF as invalid; for disabling and discarding, 0xFFFF is accepted and 2
    // and 4 are invalid.
    const auto low = uint16_t(mechanism);
    if (forEnabling && (low == kHandler || low == kSuspendedHandler)) return kViMechanismNotSupported;
    return low == kQueue || (low == kAllMechanisms && !forEnabling) ? kErrNone : MgErr{kViInvalidMechanism};
}

// A copy of what the event functions need from the record, so that they can go on after the mutex
// is released. With a nonzero status the session is 0 and the list is empty.
struct EnabledSession {
    MgErr status;
    ViSession session = 0;
    std::vector<uint32_t> events{};
    std::string name{};
};
static EnabledSession CopySession(RefObject* refnum, const TDImpPtr& type) {
    const VisaHold hold(refnum, type);
    if (hold.status || !hold.record) return {hold.status};
    return {kErrNone, hold.record->session, hold.record->enabledEvents, hold.record->name};
}

// The library is asked without the refnum's mutex: an instrument on the network that is switched off takes its time.
MgErr VisaEnableEvent(RefObject* refnum, uint32_t type, uint32_t mechanism, uint64_t, const DSTM* types,
                      uint32_t index) {
    if (const MgErr err = CheckEvent(type, mechanism, true)) return err;
    ViSession session;
    if (const MgErr status = VRefnumToSesn(refnum, TypeAt(types, index), &session); status < 0) return status;
    // Any nonzero status, even a positive one, returns here and leaves the list unchanged.
    if (const MgErr status = VisaCall(Visa().viEnableEvent, session, type, uint16_t{kQueue}, 0u)) return status;
    // Without a type, a session closed meanwhile is not opened again.
    const VisaHold hold(refnum);
    if (!hold.record || hold.record->session != session) return kErrNone;  // the session was closed meanwhile
    std::vector<uint32_t>& enabled = hold.record->enabledEvents;
    // Looked up before the limit is checked, so enabling a listed type again succeeds even when
    // the list holds 50.
    if (std::count(enabled.begin(), enabled.end(), type)) return kErrNone;
    if (enabled.size() >= kMostEventTypes) return kErrNoMemory;
    return TryMgErr([&] { enabled.push_back(type); });
}

MgErr VisaDisableEvent(RefObject* refnum, uint32_t type, uint32_t mechanism, const DSTM* types, uint32_t index) {
    // The reserved type is replaced by 0 here so that a bad mechanism and a missing session are
    // reported first; the type itself is refused after the session has been copied.
    if (const MgErr err = CheckEvent(type == kViIOCompletion ? 0 : type, mechanism, false)) return err;
    const EnabledSession enabled = CopySession(refnum, TypeAt(types, index));
    if (enabled.status < 0) return enabled.status;
    if (type == kViIOCompletion) return kViInvalidEvent;
    const bool isAll = type == kViAllEnabledEvents;
    const std::vector<uint32_t> wanted = isAll ? enabled.events : std::vector<uint32_t>{type};
    MgErr result = isAll ? enabled.status : kErrNone;
    for (const uint32_t each : wanted) {
        const MgErr status = VisaCall(Visa().viDisableEvent, enabled.session, each, uint16_t(mechanism));
        // The first error stays; until then a later nonzero status replaces an earlier one.
        // Statuses 5, -3 and -7 give -3.
        if (status && result >= 0) result = status;
    }
    // A single type that could not be disabled stays listed. For all types the list is cleared
    // even after an error.
    if (!isAll && result < 0) return result;
    const VisaHold hold(refnum);
    // Only the types handled above are removed, so one that another thread has enabled meanwhile
    // remains.
    if (hold.record && hold.record->session == enabled.session)
        std::erase_if(hold.record->enabledEvents,
                      [&](uint32_t each) { return std::count(wanted.begin(), wanted.end(), each) != 0; });
    return result;
}

MgErr VisaDiscardEvents(RefObject* refnum, uint32_t type, uint32_t mechanism, const DSTM* types, uint32_t index) {
    if (const MgErr err = CheckEvent(type, mechanism, false)) return err;
    const EnabledSession enabled = CopySession(refnum, TypeAt(types, index));
    if (enabled.status < 0) return enabled.status;
    const auto discard = [&](uint32_t each) {
        return VisaCall(Visa().viDiscardEvents, enabled.session, each, uint16_t(mechanism));
    };
    if (type != kViAllEnabledEvents) return discard(type);
    // With an empty list this status is the result; otherwise it is that of the last call, and the
    // first error ends the loop.
    MgErr status = enabled.status;
    for (const uint32_t each : enabled.events)
        if (status = discard(each); status < 0) break;
    return status;
}

// Waits for the first event of any of the types.
static MgErr WaitOnAny(const EnabledSession& enabled, uint32_t timeoutMs, uint32_t* outType, ViSession* event) {
    // Asks for each type in turn without waiting, then sleeps a millisecond, so the earlier type
    // in the list wins when several events are queued. The list must not be empty, or an endless
    // timeout would never return.
    const uint32_t start = MilliSecs();
    for (;;) {
        for (const uint32_t type : enabled.events) {
            const MgErr status = VisaCall(Visa().viWaitOnEvent, enabled.session, type, 0u, outType, event);
            if (status != kViTimeout) return status;
        }
        // The unsigned difference survives a wrap of the tick: from 0xFFFFFFF0 to 0x10 is 32 ms. A
        // timeout of 0 still gives one full round.
        if (timeoutMs != kViForever && MilliSecs() - start >= timeoutMs) return kViTimeout;
        ThSleep(1);
    }
}

// An event is a refnum of its own, named after the instrument.
static MgErr MakeEventRefnum(const std::string& name, ViSession event, const TDImpPtr& type, RefObject** out) {
    static uint32_t counter;
    // Atomic because several threads may make events at once. For "GPIB0::5::INSTR" the first name
    // is "GPIB0::5::INSTREvent (1)".
    const uint32_t number = __atomic_add_fetch(&counter, 1, __ATOMIC_RELAXED);
    AutoDSHandle<LStrHandle> text(StdStringToLStrHandle(name + "Event (" + std::to_string(number) + ")"));
    MgErr err = text ? VNewSesnCore(*text, event, out, type) : MgErr{kErrNoMemory};
    if (!err) {
        const VisaHold hold(*out);
        if (hold.record) hold.record->isEvent = true;
        err = hold.status;
    }
    // A null refnum goes with every error, and the caller then closes the event.
    if (err) *out = nullptr;
    return err;
}

// Without a record, or in a phase other than 1 to 3, the call blocks until an event or the
// timeout. In phases 1 and 2 it asks once and returns; kErrNone with pending set to 1 then means
// that nothing has come yet and time is left.
MgErr VisaWaitOnEvent(RefObject* refnum, uint32_t type, uint32_t timeoutMs, const DSTM* types, uint32_t index,
                      uint32_t* outType, RefObject** eventRefnum, VisaAsyncRecord* record) {
    constexpr int32_t kAborts = 3;
    const bool polls = record && (record->phase == 1 || record->phase == 2);
    if (record) record->pending = 0;
    if (eventRefnum) *eventRefnum = nullptr;
    if (record && record->phase == kAborts) return kViTimeout;  // otherwise nobody would close the event
    if (const MgErr err = VisaLoadLibrary()) return err;
    if (!refnum) return kErrBadArg;
    const EnabledSession enabled = CopySession(refnum, GetNullTDR());
    if (enabled.status < 0) return enabled.status;
    if (type == kViIOCompletion) return kViInvalidEvent;
    // Keeps WaitOnAny from being called with an empty list.
    if (type == kViAllEnabledEvents && enabled.events.empty()) return kViNotEnabled;

    uint32_t found = 0;
    ViSession event = 0;
    const uint32_t waitMs = polls ? 0 : timeoutMs;
    const MgErr status = type == kViAllEnabledEvents
                             ? WaitOnAny(enabled, waitMs, &found, &event)
                             : VisaCall(Visa().viWaitOnEvent, enabled.session, type, waitMs, &found, &event);
    if (polls && status == kViTimeout) {
        // The deadline is fixed in phase 1 and kept in the record, so that later polls don't
        // extend the time.
        if (record->phase == 1) record->deadline = VisaDeadline(timeoutMs);
        const bool isLate = record->deadline != kViForever && MillisecCmp(MilliSecs(), record->deadline) >= 0;
        if (isLate) return kViTimeout;
        record->pending = 1;
        return kErrNone;
    }
    if (outType) *outType = found;
    if (!event) return status;
    // From here the refnum owns the event, unless making it fails.
    const MgErr err = eventRefnum ? MakeEventRefnum(enabled.name, event, TypeAt(types, index), eventRefnum) : kErrNone;
    if (!eventRefnum || err) VisaCall(Visa().viClose, event);  // without a refnum nobody could close the event
    return err ? err : status;
}

// Locks.

MgErr VisaLock(RefObject* refnum, uint32_t timeoutMs, uint32_t lockType, LStrHandle wantedKey, LStrHandle* key,
               const DSTM* types, uint32_t index) {
    constexpr uint32_t kShared = 2;
    char given[4096] = {};
    const std::string wanted = LStrHandleToStdString(wantedKey);
    const bool isShared = lockType == kShared;
    // An exclusive lock passes null for both keys. For a shared one, a null wantedKey lets the
    // library make up the key.
    const MgErr status = CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viLock, lockType, timeoutMs,
                                         isShared && wantedKey ? wanted.c_str() : nullptr, isShared ? given : nullptr);
    if (status < 0 || status == kErrNotInFile) {
        // The caller is not left with an old key after a failed lock.
        if (key) DSDisposeHandleVar(reinterpret_cast<UHandle*>(key));
        return status;
    }
    if (!isShared || !key) return status;
    given[sizeof given - 1] = 0;
    const auto length = int32_t(std::strlen(given));
    if (length > 255) DbgMsg(kDWarnInternal) << "keyOut length should never exceed 255";
    // A longer key is cut: of 300 characters the first 255 are returned.
    const MgErr err = LStrFromPtr(key, std::min(length, 255), given);
    return err ? err : status;
}
MgErr VisaUnlock(RefObject* refnum, const DSTM* types, uint32_t index) {
    return CallWithSession(refnum, TypeAt(types, index), &VisaFunctions::viUnlock);
}

// Boards. Without a session the board's number comes from the resource's name.

static MgErr VGetGPIBBoardOfSesn(const IORefObject& object, int32_t* board) {
    *board = -1;
    // The caller holds the refnum's mutex, since the record is read here.
    const VISASessionRecord* const record = VisaRecordOf(object);
    // A record may exist without a session, because VisaAccess makes one for its unit access; its
    // board number is not used then.
    if (record && record->session) {
        *board = record->gpibBoard;
        return kErrNone;
    }
    const RefObject* const owner = IsValidRefObj(object.owningObject) ? object.owningObject : &object;
    const std::string name = LStrHandleToStdString(owner->name).substr(0, 255);
    if (name.empty()) return kViInvalidObject;
    uint16_t interface = 0, number = 0;
    const MgErr status = VisaCall(Visa().viParseRsrc, VisaDefaultSession(), name.c_str(), &interface, &number);
    // For "GPIB1::5::INSTR" the board is 1. Other interfaces leave -1 with a status of success,
    // which means no board.
    if (!status && (interface == kViGPIB || interface == kViGPIBVXI)) *board = number;
    return status;
}

int32_t VisaAccess(RefObject* const* refnum, QE* element, int32_t function, int32_t onlyBoards, MgErr* status) {
    constexpr int32_t kNotDone = 3;
    MgErr ignored;
    MgErr& result = status ? *status : ignored;
    int32_t board = -1, answer = kNotDone;
    {
        const VisaHold hold(refnum ? *refnum : nullptr);
        // A missing session is no error here as long as the refnum is one of an instrument, since
        // the board can come from its name.
        result = hold.status == kViInvalidObject && hold.object ? MgErr{kErrNone} : hold.status;
        if (result) return kNotDone;
        result = VGetGPIBBoardOfSesn(*hold.object, &board);
        // With onlyBoards, an instrument without a board ends in kNotDone and no error.
        if (!result && board < 0 && !onlyBoards) {
            result = TryMgErr([&] {
                if (!hold.object->visaSession) hold.object->visaSession = new VISASessionRecord;
            });
            VISASessionRecord* const record = VisaRecordOf(*hold.object);
            if (record && !record->unitAccess) record->unitAccess = NewUnitAccessRecord();
            if (!record || !record->unitAccess)
                result = kErrNoMemory;
            else
                answer = UnitAccess(record->unitAccess, element, function);
        }
    }
    if (result || board < 0) return answer;
    // The refnum's mutex has been released at the end of the block above, so it is not held during
    // the board's access.
    answer = GPIBUnitAccess(board, element, function);
    if (answer >= 0) return answer;
    result = kErrNoMemory;
    return kNotDone;
}

// A nonempty name handle takes precedence over the given refnum, and only then is out written. The
// board stays -1 when there is none or on an error.
MgErr VisaCallNeedsUnitAccess(RefObject* refnum, RefObject** out, const LStrHandle* name, int32_t* board,
                              const DSTM* types, uint32_t index) {
    if (!board) return kErrBadArg;
    *board = -1;
    if (const MgErr err = VisaLoadLibrary()) return err;
    if (name && *name) {
        if (const MgErr err = VNameToRefObj(*name, TypeAt(types, index), &refnum)) return err;
        if (out) *out = refnum;
    }
    const VisaHold hold(refnum);
    // The hold's status matters only without an object; a session that is merely not open is
    // passed over.
    return hold.object ? VGetGPIBBoardOfSesn(*hold.object, board) : hold.status;
}
