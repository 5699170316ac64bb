/*
 * Opens, closes and looks up the instrument sessions behind refnums. A refnum's object owns a VISA
 * record, an IVI record or both, and these change only under the mutex of the refnum list. Calls
 * that open or close a session are made without that mutex: opening looks the name up, calls the
 * library, then looks the object up again to attach the session, while closing detaches the record
 * first and calls the library afterwards. Sessions opened elsewhere can be attached to refnums,
 * too, and are forgotten instead of closed. The service at the end ties this to start-up and
 * shutdown.
 */
#include "IO/Visa.h"

#include <algorithm>
#include <bit>
#include <latch>
#include <map>
#include <mutex>

#include "IO/DirectWindows.h"
#include "IO/GpibBoards.h"
#include "IO/IVIDrivers.h"
#include "IO/TagVariants.h"
#include "IO/VisaTransfers.h"
#include "execsupp/RefObjectPtrValidityChecker.h"
#include "execsupp/RsrcObjNames.h"
#include "execsys/CleanupProcs.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/HandlesAtEnd.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumPredicates.h"
#include "objmgr/Sessions.h"
#include "qxrt/Instruments.h"
#include "qxrt/Sessions.h"
#include "tdcore/QXData.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/OldTD.h"

static bool gClosesOnIdle;  // a setting, read at start-up

static SessionKind KindOf(const RefObject& object) {
    return object.kind == kRefObjVisa ? kVisaSessions : kIVISessions;
}

// Callers of functions whose names end in Locked have the mutex of the list.

static void SetSessionLocked(IORefObject& object, VISASessionRecord& record, ViSession session) {
    // The session is kept in the record and published for the object. Both change here together,
    // or lookups could disagree; DetachLocked publishes 0 for the same reason.
    record.session = session;
    PublishOpenSession(object, session);
}

struct DetachedRecords {  // freed after the mutex has been released
    std::unique_ptr<VISASessionRecord> visa;
    std::unique_ptr<IVISessionRecord> ivi;
};
// Moves both records from the object to the caller, who must keep them until the mutex has been
// released. The session itself stays open: CloseCore closes it afterwards, while ForgetCore leaves
// it to others. An object without records gives two null pointers.
static DetachedRecords DetachLocked(IORefObject& object) {
    DetachedRecords records{std::unique_ptr<VISASessionRecord>(VisaRecordOf(object)),
                            std::unique_ptr<IVISessionRecord>(IVIRecordOf(object))};
    PublishOpenSession(object, 0);
    if (records.visa && records.visa->isDirect) ForgetDirectWindows();
    object.visaSession = object.iviSession = nullptr;
    NoteOpenSesnsChange(KindOf(object));
    return records;
}

// Climbs from a duplicate to the refnum it was made from, so "COM1 (1)" leads to "COM1". Each
// owner is checked before it is used, since it may have been disposed of.
static IORefObject* RootLocked(IORefObject* object) {
    while (IsValidRefObj(object->owningObject) && AsIORefObject(object->owningObject))
        object = AsIORefObject(object->owningObject);
    return object;
}
static std::string NameOf(const RefObject& object) {
    return LStrHandleToStdString(object.name);
}

static MgErr FindOrAddLocked(const std::string& name, const TDImpPtr& type, RefObject** out) {
    AutoDSHandle<LStrHandle> text(StdStringToLStrHandle(name));
    return text ? FindOrAddRefObjForTD(*text, out, type, false, false, nullptr, kDefaultRefObjOwner, kCaseOfClass)
                : MgErr{kErrNoMemory};
}

// Makes a refnum for one more session of a resource. It is named like the resource, with the first free number.
static MgErr AddDuplicateLocked(IORefObject& root, const TDImpPtr& type, IORefObject** out) {
    // If "COM1 (1)" has a session and "COM1 (2)" exists without one, the second is used again. The
    // owner set below is what lets RootLocked find the real name of the resource.
    for (int32_t i = 1;; i++) {
        RefObject* duplicate = nullptr;
        if (const MgErr err = FindOrAddLocked(NameOf(root) + " (" + std::to_string(i) + ")", type, &duplicate))
            return err;
        *out = AsIORefObject(duplicate);
        if (!*out) return kErrBadArg;
        // An IVI record makes a refnum count as taken, even if no session is open in it.
        if (OpenSessionOf(**out) || (*out)->iviSession) continue;
        (*out)->owningObject = &root;
        return kErrNone;
    }
}

static void AttachLocked(IORefObject& object, ViSession session, const TDImpPtr& type) {
    if (object.kind == kRefObjIVI) {
        // An existing record is kept, since an IVI refnum has two entries for sessions. Attaching
        // one must not lose the other.
        if (!object.iviSession) object.iviSession = new IVISessionRecord;
        IVISessionRecord& record = *IVIRecordOf(object);
        record.name = NameOf(object);
        record.entries[IVIEntryOf(type)].session = session;
    } else {
        if (!object.visaSession) object.visaSession = new VISASessionRecord;
        VisaRecordOf(object)->name = NameOf(object);
        SetSessionLocked(object, *VisaRecordOf(object), session);
    }
    NoteOpenSesnsChange(KindOf(object));
}

// Forgets sessions without closing them, since others may use them.
static void LeaveOpen(const DetachedRecords& records) {
    if (records.visa) VisaTransfers::LeaveToLibrary(records.visa->session, records.visa->transfers);
}

// With a name, the refnum is found or made, and what the caller passed in is ignored. Without one,
// the refnum passed in gets the session. The answer may be a duplicate instead, when its IVI
// record already has a session.
MgErr VNewSesnCore(const LStr* name, ViSession session, RefObject** refnum, const TDImpPtr& type) {
    if (!refnum || !session || !IsRefObjListInitialised()) return kErrBadArg;
    // Declared outside the lambda, so the detached records outlive the write scope and are freed
    // without the mutex.
    DetachedRecords former;
    const MgErr err = TryMgErr([&]() -> MgErr {
        // One scope covers the search and the attaching, so no other thread can attach a session
        // in between.
        const ThWriteScope hold(GetRefObjMutex(kDefaultRefObjList));
        if (name) {
            *refnum = nullptr;
            const MgErr failed =
                FindOrAddRefObjForTD(name, refnum, type, false, false, nullptr, kDefaultRefObjOwner, kCaseOfClass);
            if (failed) return failed;
        }
        IORefObject* object = IsValidRefObj(*refnum) ? AsIORefObject(*refnum) : nullptr;
        if (!object) return kErrBadArg;
        const IVISessionRecord* const ivi = IVIRecordOf(*object);
        // Attaching the same session to an IVI refnum again changes nothing. Another session gets
        // a refnum of its own, so that the one in use isn't overwritten.
        if (ivi && (ivi->entries[0].session || ivi->entries[1].session)) {
            if (object->kind == kRefObjIVI && ivi->HasSession(session)) return kErrNone;
            if (const MgErr failed = AddDuplicateLocked(*object, type, &object)) return failed;
            *refnum = object;
        }
        // events, windows and transfers belong to a session, not to its refnum
        if (object->visaSession && !object->visaSession->HasSession(session)) former = DetachLocked(*object);
        AttachLocked(*object, session, type);
        return kErrNone;
    });
    LeaveOpen(former);
    return err;
}

// Looking sessions up.

VisaHold::VisaHold(RefObject* refnum, const TDImpPtr& type) : status(VisaLoadLibrary()) {
    // Takes the hold and sets the three members from what is there now. It runs again after an
    // opening, since they are stale by then.
    const auto look = [&] {
        m_hold.emplace(refnum);
        object = *m_hold ? AsIORefObject(refnum) : nullptr;
        record = object ? VisaRecordOf(*object) : nullptr;
        status = object && record ? kErrNone : MgErr{kViInvalidObject};
    };
    if (status) return;
    look();
    // A session is opened only for callers that give a type. The others get the record as it is,
    // perhaps with session 0, which CloseCore must expect.
    if (!object || (record && record->session) || !type) return;
    // IVI sessions aren't opened here. If there is a record without a VISA session, the status is
    // 1; without a record it stays kViInvalidObject.
    if (type.IsIVIRefnum()) {
        if (record) status = 1;
        return;
    }
    // The hold has to go before the opening, which can take long and takes holds of its own.
    m_hold.reset();
    RefObject* opened = nullptr;
    const MgErr result = VisaOpenCore(refnum, kViLoadConfig, 0, type, &opened, false);
    // If the opening gives a warning and a session, the status becomes 0 and the warning is
    // dropped. A warning without a session becomes the status.
    look();
    // a warning still comes with a session: the instrument may be off
    if (result < 0 || (!status && !record->session)) status = result;
    // After an attempt to open, a record goes out only with status 0.
    if (status) record = nullptr;
}

MgErr VRefnumToSesn(RefObject* refnum, const TDImpPtr& type, ViSession* session) {
    // An open session is found with a read scope alone. Only when there is none does the slower
    // VisaHold follow, which may open one.
    if (VisaDefaultSession() && refnum) {
        const RefObjReadScope reading;
        const IORefObject* const object = IsLiveRefObject(refnum) ? AsIORefObject(refnum) : nullptr;
        *session = object ? OpenSessionOf(*object) : 0;
        if (*session) return kErrNone;
    }
    const VisaHold hold(refnum, type);
    *session = !hold.status && hold.record ? hold.record->session : 0;
    return hold.status;
}

// An error, or the status kErrNotInFile, gives an empty text, while other warnings keep it. A text
// of 300 characters is cut to 255 and the status stays the same.
MgErr VGetStringAttribute(ViSession session, uint32_t attribute, std::string* text) {
    char buffer[4096] = {};  // the library gets no limit for the text
    const MgErr status = VisaCall(Visa().viGetAttribute, session, attribute, static_cast<void*>(buffer));
    buffer[sizeof buffer - 1] = 0;
    *text = status < 0 || status == kErrNotInFile ? "" : buffer;
    if (text->size() <= 255) return status;
    DbgMsg(kDWarnInternal) << "Attribute string length must be 255 or less";
    text->resize(255);
    return status;
}

// Opening and closing.

struct SessionTraits {
    bool isRemote = false;
    int32_t gpibBoard = -1;
};
// Fills in what it learns and leaves the defaults where a query fails. A board of -1 means that
// the session doesn't use GPIB.
static MgErr Probe(ViSession session, SessionTraits* traits) {
    std::string name;
    const MgErr status = VGetStringAttribute(session, kViResourceName, &name);
    if (status || name.empty()) return status;
    traits->isRemote = StrNCaseEqual(name.c_str(), "visa://", 7);
    const auto get = [session](uint32_t attribute, uint16_t* value) {
        // The library isn't told how much room there is, so it gets 16 bytes although only the
        // first two are used.
        uint64_t room[2] = {};
        const MgErr result = VisaCall(Visa().viGetAttribute, session, attribute, static_cast<void*>(room));
        std::memcpy(value, room, sizeof *value);
        return result;
    };
    uint16_t interface = 0, board = 0;
    if (const MgErr err = get(kViInterfaceType, &interface)) return err;
    if (interface != kViGPIB && interface != kViGPIBVXI) return kErrNone;
    // Behind a GPIB-VXI controller, the interface number counts the VXI systems. The GPIB board is
    // the parent.
    const MgErr err = get(interface == kViGPIB ? kViInterfaceNumber : kViParentNumber, &board);
    if (!err) traits->gpibBoard = board;
    return err;
}

// The argument for cleaning up at the end of a program: the refnum's cookie and its session, since the refnum may have
// another session by then.
static void* CleanupArgument(const RefObject& object, ViSession session) {
    // The session takes the upper 32 bits and the cookie the lower: session 5 with cookie 16 gives
    // 0x500000010. CloseCore builds the same value to take the registration back, so both must use
    // this function.
    return std::bit_cast<void*>(uint64_t{session} << 32 | object.cookie.cookie);
}
static MgErr CloseCore(RefObject* refnum, ViSession onlyThis);
static void CloseWithProgram(void* argument) {
    // If the refnum was opened as session 5, forgotten and opened again as 6, the cleanup for 5
    // finds 6 there and does nothing.
    const auto both = std::bit_cast<uint64_t>(argument);
    CloseCore(RefObjCookieToRefObj({kDefaultRefObjList, uint32_t(both)}), ViSession(both >> 32));
}
static MgErr ForgetCore(RefObject* refnum, ViSession onlyThis);
static void ForgetWithProgram(void* argument) {
    const auto both = std::bit_cast<uint64_t>(argument);
    ForgetCore(RefObjCookieToRefObj({kDefaultRefObjList, uint32_t(both)}), ViSession(both >> 32));
}

// Reads the name under a hold, calls the library without one, then takes a new hold to attach the
// session. Whatever was known about the object has to be checked again after the call.
static MgErr OpenNow(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const TDImpPtr& type, RefObject** out,
                     bool duplicate) {
    std::string name;
    {
        const RefObjHold hold(refnum);
        IORefObject* const object = hold ? AsIORefObject(refnum) : nullptr;
        if (!object) return kErrBadArg;
        // A refnum that is open already answers itself, unless the caller wants one more session.
        if (OpenSessionOf(*object) && !duplicate) {
            *out = refnum;
            return kErrNone;
        }
        name = NameOf(*RootLocked(object));  // the name of a duplicate has a number
    }
    if (name.empty()) return kViInvalidName;
    ViSession session = 0;
    MgErr status = VisaCall(Visa().viOpen, VisaDefaultSession(), name.c_str(), accessMode, timeoutMs, &session);
    // Negative codes are errors. Positive ones are warnings, which go on and are returned at the
    // end.
    if (status < 0 || !session) return status;
    SessionTraits traits;
    // A failed probe replaces the status but doesn't give the session up; the traits keep their
    // defaults.
    if (const MgErr probed = Probe(session, &traits)) status = probed;

    // Holds the session until an object has it. On each way out before that, such as a refnum that
    // has gone, an exception or another thread that was faster, the session is closed below.
    ViSession unused = session;
    const MgErr err = TryMgErr([&]() -> MgErr {
        const RefObjHold hold(refnum);
        IORefObject* object = hold ? AsIORefObject(refnum) : nullptr;
        if (!object) return kViInvalidObject;
        // A duplicate gets a new refnum only if this one is in use. If it has no session, it takes
        // the new one itself.
        if (OpenSessionOf(*object) && duplicate) {
            if (const MgErr failed = AddDuplicateLocked(*RootLocked(object), type, &object)) return failed;
        } else if (OpenSessionOf(*object)) {  // another thread has opened the session meanwhile
            *out = refnum;
            return kErrNone;
        }
        AttachLocked(*object, session, type);
        // An IVI refnum may have no VISA record, and then the traits aren't kept.
        if (VISASessionRecord* const record = VisaRecordOf(*object)) {
            record->isRemote = traits.isRemote;
            record->gpibBoard = traits.gpibBoard;
        }
        *out = object;
        // Cleared only after AttachLocked, since from then on the object's record holds the
        // session and closing it here would leave the refnum with a dead one.
        unused = 0;
        if (gClosesOnIdle && GetCurrentQE())
            RTSetCleanupProc(CloseWithProgram, CleanupArgument(*object, session), kCleanOnIdle);
        return kErrNone;
    });
    if (unused) VisaCall(Visa().viClose, unused);
    return err ? err : status;
}

// A thread that opens the session of a refnum. Others that need the session wait, since serial ports and some
// instruments can't be opened twice. Who has asked for the same fails with it, instead of trying for as long again.
struct Opening {
    uint32_t accessMode, timeoutMs;
    // Written before hasEnded counts down and read by others only after their wait, so it needs no
    // mutex.
    MgErr status = kErrNone;
    std::latch hasEnded{1};
};
static std::mutex gOpeningsMutex;  // guards the table
// An entry exists only while a thread opens that refnum. The shared pointer keeps an Opening alive
// for waiting threads after its entry has been erased.
static std::map<const RefObject*, std::shared_ptr<Opening>>& Openings() {
    static auto* const openings = new std::map<const RefObject*, std::shared_ptr<Opening>>;
    return *openings;
}

MgErr VisaOpenCore(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const TDImpPtr& type, RefObject** out,
                   bool duplicate) {
    const KeptModes kept;
    if (const MgErr err = VisaLoadLibrary()) return err;
    if (!out) return kErrBadArg;
    // Duplicates don't wait their turn, since they ask for one more session and not for the one
    // being opened.
    if (duplicate) return OpenNow(refnum, accessMode, timeoutMs, type, out, true);
    const std::shared_ptr<Opening> own(new Opening{accessMode, timeoutMs});
    for (;;) {
        std::shared_ptr<Opening> opening;
        {
            const std::lock_guard hold(gOpeningsMutex);
            // Either enters this thread's own Opening or answers the one already there, in a
            // single step under the mutex.
            opening = Openings().try_emplace(refnum, own).first->second;
        }
        if (opening == own) break;
        opening->hasEnded.wait();
        const bool isSame = opening->accessMode == accessMode && opening->timeoutMs == timeoutMs;
        // If a thread fails with a timeout of 2000, a waiting thread with the same mode and
        // timeout gets its error, while one with 5000 goes round and tries itself. After a success
        // the waiting thread goes round, too, and OpenNow finds the session at once.
        if (opening->status < 0 && isSame) return opening->status;
    }
    // TryMgErr matters here: an exception that left this function would leave the entry in the
    // table, and the threads waiting for it would never wake.
    own->status = TryMgErr([&] { return OpenNow(refnum, accessMode, timeoutMs, type, out, false); });
    {
        const std::lock_guard hold(gOpeningsMutex);
        // Erased before the others wake. In the other order they could find the ended Opening
        // again and go round in vain.
        Openings().erase(refnum);
    }
    own->hasEnded.count_down();
    return own->status;
}
MgErr VisaOpen(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const DSTM* types, uint32_t index,
               RefObject** out, uint8_t duplicate) {
    return VisaOpenCore(refnum, accessMode, timeoutMs, TypeAt(types, index), out, duplicate != 0);
}

// With 0 for onlyThis, whatever session the refnum has is closed. Otherwise nothing happens unless
// it is the session given.
static MgErr CloseCore(RefObject* refnum, ViSession onlyThis) {
    DetachedRecords records;
    ViSession session;
    {
        // No type is given, so the hold doesn't open a session just to close it.
        const VisaHold hold(refnum);
        if (hold.status) return hold.status == kViInvalidObject ? MgErr{kViNullObject} : hold.status;
        session = hold.record->session;
        if (onlyThis && session != onlyThis) return kErrNone;
        const bool isEvent = hold.record->isEvent;
        const RefObjCookie cookie = refnum->cookie;
        // A call from the cleanup itself names its session and skips this. Other callers take back
        // both registrations, since OpenNow registers the closing and SesnToCookieCore the
        // forgetting.
        if (!onlyThis && session) {
            void* const argument = CleanupArgument(*refnum, session);
            RTSetCleanupProc(CloseWithProgram, argument, kCleanRemove);
            RTSetCleanupProc(ForgetWithProgram, argument, kCleanRemove);
        }
        records = DetachLocked(*hold.object);
        // The refnum of an event goes with its session. Others stay and can be opened again.
        if (isEvent) RefObjDisposeByCookie(cookie);
    }
    // The mutex is free by now, but the records live until viClose has returned. A refnum with a
    // record but no session closes with success.
    return session ? VisaCall(Visa().viClose, session) : MgErr{kErrNone};
}
MgErr VisaClose(RefObject* refnum) {
    return CloseCore(refnum, 0);
}

// With 0 for onlyThis, whatever the refnum has is forgotten. Otherwise both records are searched,
// since the session may be in either, and a refnum that has another session by now is left alone
// without an error.
static MgErr ForgetCore(RefObject* refnum, ViSession onlyThis) {
    DetachedRecords records;
    {
        const RefObjHold hold(refnum);
        IORefObject* const object = hold ? AsIORefObject(refnum) : nullptr;
        if (!object) return kViInvalidObject;
        const auto has = [onlyThis](const IRefObjSessionRecord* each) { return each && each->HasSession(onlyThis); };
        if (!onlyThis || has(object->visaSession) || has(object->iviSession)) records = DetachLocked(*object);
    }
    LeaveOpen(records);
    return kErrNone;
}
MgErr VDisposeSesn(RefObject* refnum) {
    return ForgetCore(refnum, 0);
}

MgErr VNewSesn(LStrHandle name, uint32_t session, RefObject** refnum, const DSTM* types, uint32_t index) {
    // A missing name becomes an empty one instead of null, because for VNewSesnCore null means
    // that the caller passes a refnum in.
    static constexpr LStr kNoName = {};
    return VNewSesnCore(name ? *name : &kNoName, session, refnum, TypeAt(types, index));
}

// Between refnums and sessions.

MgErr VCookieToSesn(RefObject* refnum, uint32_t* session) {
    if (!session) return kErrBadArg;
    *session = 0;
    // A refnum that doesn't exist gives session 0 and no error.
    const RefObjHold hold(refnum);
    const IORefObject* const object = hold ? AsIORefObject(refnum) : nullptr;
    if (!object) return kErrNone;
    if (object->iviSession && !object->visaSession) DbgMsg(kDWarnInternal) << "Should use IVICookieToSesn";
    *session = OpenSessionOf(*object);
    return kErrNone;
}

MgErr CookieToSesnByTD(RefObject* refnum, uint64_t* session, const TDImpPtr& type) {
    if (!session) return kErrBadArg;
    *session = 0;
    if (type.IsUDRefnum()) return GMCookieToSesn(refnum, session, nullptr);
    if (!type.IsVisaRefnum() && !type.IsIVIRefnum()) return kErrBadArg;
    // VISA and IVI sessions have 32 bits, while the caller's number has 64 for the sake of
    // user-defined refnums.
    uint32_t number = 0;
    const MgErr err =
        type.IsVisaRefnum() ? VCookieToSesn(refnum, &number) : IVICookieToSesn(refnum, &number, IVIEntryOf(type));
    *session = number;
    return err;
}
MgErr CookieToSesnByIDAndTD(RefObjCookie cookie, uint64_t* session, const TDImpPtr& type) {
    return CookieToSesnByTD(RefObjCookieToRefObj(cookie), session, type);
}

// Answers the refnum that already has the session, if there is one, and makes a new one only
// otherwise. So asking twice for the same session doesn't give two refnums.
MgErr SesnToCookieCore(uint64_t session, const TDImpPtr& type, RefObject** refnum, bool forgetWithProgram) {
    const bool isVisa = type.IsVisaRefnum(), isIVI = type.IsIVIRefnum(), isUserDefined = type.IsUDRefnum();
    if (!refnum || (!isVisa && !isIVI && !isUserDefined)) return kErrBadArg;
    AutoDSHandle<LStrHandle> className;
    // User-defined sessions are searched by the name of their class, too.
    if (const char* const text = isUserDefined ? OMIdTypeName(GetOMIdPtr(type)) : nullptr)
        if (const MgErr err = CToLHStr(text, className.Var())) return err;
    uint32_t serial = 0;
    *refnum = FindRefObjBySession(session, isVisa, isIVI, isUserDefined, className.Get(), &serial);
    if (*refnum) return kErrNone;

    // The search has filled in the serial number, so with 3 the new refnum is called
    // "_unnamedTask< (3)".
    AutoDSHandle<LStrHandle> name(StdStringToLStrHandle("_unnamedTask< (" + std::to_string(serial) + ")"));
    if (!name) return kErrNoMemory;
    if (isUserDefined) {
        const uint32_t cleanup = forgetWithProgram ? uint32_t{kCleanOnIdle} : uint32_t(kSesnCleanupNever);
        return GMRegisterSesnTDR(name.Var(), session, nullptr, refnum, type, cleanup);
    }
    // A larger number would lose its upper bits in the conversion and could stand for another
    // session.
    if (session > UINT32_MAX) return kErrBadArg;
    if (const MgErr err = VNewSesnCore(*name, ViSession(session), refnum, type)) return err;
    // The session came from elsewhere, so the end of the program makes the refnum forget it
    // instead of closing it. Without a running program there is nothing to register with.
    if (forgetWithProgram && GetCurrentQE())
        RTSetCleanupProc(ForgetWithProgram, CleanupArgument(**refnum, ViSession(session)), kCleanOnIdle);
    return kErrNone;
}
MgErr SesnToCookieID(uint64_t session, const TDImpPtr& type, RefObjCookie* cookie, bool forgetWithProgram) {
    if (!cookie) return kErrBadArg;
    ClearRefObjCookie(cookie);
    RefObject* refnum = nullptr;
    const MgErr err = SesnToCookieCore(session, type, &refnum, forgetWithProgram);
    // The refnum is checked again under a hold, since another thread may have disposed of it. The
    // cookie then stays cleared.
    const RefObjHold hold(refnum);
    if (hold) *cookie = refnum->cookie;
    return err;
}
MgErr SesnToCookie(uint32_t session, const void* type, RefObject** refnum) {
    return type ? SesnToCookieCore(session, ConvertOldTDToTDR(type, 0, kRunningVersion), refnum, true)
                : MgErr{kErrBadArg};
}
MgErr SesnToCookieDSTM(uint32_t session, const DSTM* types, uint32_t index, void* refnum) {
    if (!refnum) return kErrNone;
    const TDImpPtr& type = TypeAt(types, index);
    RefObject* object = nullptr;
    const MgErr err = SesnToCookieCore(session, type, &object, true);
    // User-defined refnums have a stored form of their own, while the others are stored as the
    // object's address. The value is written after an error, too. DisposeSesnByTD reads both forms
    // back the same way.
    if (type.IsUDRefnum())
        SetRefObjValue(refnum, object);
    else
        std::memcpy(refnum, &object, sizeof object);
    return err;
}

MgErr VNameToRefObj(LStrHandle name, const TDImpPtr& type, RefObject** refnum) {
    if (!refnum) return kErrBadArg;
    *refnum = nullptr;
    // A missing name is no error and answers a null refnum.
    return name ? FindRefObjTDR(*name, refnum, type, kDefaultRefObjOwner) : MgErr{kErrNone};
}
MgErr VNameToRefObjID(LStrHandle name, const TDImpPtr& type, RefObjCookie* cookie) {
    if (!cookie) return kErrBadArg;
    ClearRefObjCookie(cookie);
    return name ? FindRefObjCookieTDR(*name, cookie, type, kDefaultRefObjOwner) : MgErr{kErrNone};
}

MgErr DisposeSesnByTD(const TDImpPtr& type, void* refnumValue) {
    if (!refnumValue) return kErrNone;
    RefObject* object = nullptr;
    if (type.IsUDRefnum()) {
        object = RefObjOfValue(refnumValue);
        return UDUnregisterSesn(&object);
    }
    if (!type.IsVisaRefnum() && !type.IsIVIRefnum()) return kErrBadArg;
    std::memcpy(&object, refnumValue, sizeof object);
    return VDisposeSesn(object);
}

// Sessions of all refnums.

template <class Visit>
static void ForEachIORefObjLocked(Visit visit) {
    // VISA and IVI refnums share this list. The visitor must not add or remove objects, since the
    // loop goes by position.
    const RefObjList* const list = GetRefObjList(kRefObjVisa, nullptr, false);
    for (int32_t i = 0; i < (*list->objects)->cnt; i++)
        visit(*AsIORefObject(static_cast<RefObject*>((*list->objects)->obj[i])));
}

MgErr VGetAllOpenSessions(RefObjArray** sessions) {
    if (!sessions) return kErrBadArg;
    // Without a list the caller's handle is left as it was, with success.
    if (!IsRefObjListInitialised()) return kErrNone;
    std::vector<RefObject*> open;
    const MgErr err = TryMgErr([&] {
        // The refnums are collected under the read scope, and the handle is resized after it. A
        // session may therefore be closed before the caller looks at the result.
        const ThReadScope hold(GetRefObjMutex(kDefaultRefObjList));
        ForEachIORefObjLocked([&open](IORefObject& object) {
            if (OpenSessionOf(object)) open.push_back(&object);
        });
    });
    if (err) return err;
    // With 3 open sessions and pointers of 8 bytes, this is 24 bytes behind the start of elt. The
    // offset includes the padding after the count.
    const size_t size = offsetof(RefObjArray, elt) + open.size() * sizeof(RefObject*);
    if (const MgErr failed = DSSetHandleSize(reinterpret_cast<UHandle>(sessions), size)) return failed;
    (*sessions)->cnt = int32_t(open.size());
    std::copy(open.begin(), open.end(), (*sessions)->elt);
    return kErrNone;
}

// Detaches the records under the mutex, closes the VISA sessions without it, and unloads the
// library last. The records live until the function returns, so none is freed while the library
// may still use it. IVI sessions aren't closed here; only their records go.
void VisaMgrShutdown() {
    std::vector<DetachedRecords> records;
    if (IsRefObjListInitialised()) {
        const ThWriteScope hold(GetRefObjMutex(kDefaultRefObjList));
        ForEachIORefObjLocked([&records](IORefObject& object) {
            if (object.visaSession || object.iviSession) records.push_back(DetachLocked(object));
        });
    }
    for (const DetachedRecords& each : records)
        if (each.visa && each.visa->session && VisaDefaultSession()) VisaCall(Visa().viClose, each.visa->session);
    // The transfers left over are freed only after the library has gone, since until then it could
    // write to their memory.
    if (VisaUnloadLibrary())
        VisaTransfers::FreeThoseLeft();
    else
        gKeepsHandlesAtEnd = true;  // calls may still be writing to handles
}

// A refnum of these kinds is valid with and without a session.
static int64_t VIsOpenSesnRefnum(int64_t, int64_t refnum, int64_t) {
    // The number is an address that may be stale, so it is used only if the hold accepts it. A
    // record of either type is enough for a true answer.
    RefObject* const address = std::bit_cast<RefObject*>(refnum);
    const RefObjHold hold(address);
    const IORefObject* const object = hold ? AsIORefObject(address) : nullptr;
    return object && (object->visaSession || object->iviSession);
}

MgErr VisaMgrInit() {
    // Read once, so a changed setting takes effect only at the next start.
    gClosesOnIdle = GetSetting("VisaCloseSessionsOnIdle") != 0;
    for (const SessionKind kind : {kVisaSessions, kIVISessions})
        if (const MgErr err = RegisterIsARefnumFunction(kind, VIsOpenSesnRefnum)) return err;
    return kErrNone;
}

namespace {
class Instruments_Service final : public RefcountedServiceObject_T<Instruments_Service> {
    const char* GetName() const override { return "Instruments"; }
    // Refnums must exist before this service starts, since its sessions hang on them.
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetRefObjListService()); }
    MgErr Initialize() override { return VisaMgrInit(); }
    MgErr Uninitialize() override {
        CleanupTagSupport();
        VisaMgrShutdown();
        CloseGpibBoards();
        return kErrNone;
    }
};
}  // namespace
IServiceObject* GetInstrumentsService() {
    return Instruments_Service::Instance();
}
