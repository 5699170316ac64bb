// Sessions of instruments. A refnum stands for a resource of the VISA library by its name. Whoever uses the refnum gets
// the session, which is opened if necessary. Sessions are opened and closed without the mutex of the refnums, since
// instruments may be slow to answer. Any thread may use them.
#pragma once
#include <optional>

#include "IO/SessionRecords.h"
#include "IO/VisaLibrary.h"
#include "typedesc/DSTM.h"

class IServiceObject;
IServiceObject* GetInstrumentsService();  // loads the VISA library when that is first needed

MgErr VisaMgrInit();
void VisaMgrShutdown();  // closes all sessions

// Holds the refnum's mutex and gives access to its record. With a type, a missing session is opened; without one, the
// status is kViInvalidObject. The library has been loaded unless status is negative.
class VisaHold {
public:
    explicit VisaHold(RefObject* refnum, const TDImpPtr& type = GetNullTDR());
    MgErr status;
    IORefObject* object = nullptr;        // null when the refnum is none of an instrument
    VISASessionRecord* record = nullptr;  // null without a session
    explicit operator bool() const { return record != nullptr; }
    void Release() { m_hold.reset(); }  // after this the record may go

private:
    std::optional<RefObjHold> m_hold;
};
// The refnum's session; 0 when the result is an error.
MgErr VRefnumToSesn(RefObject* refnum, const TDImpPtr& type, ViSession* session);

// Calls a function of the library with the session of a refnum.
template <class... Parameters, class... Arguments>
MgErr CallWithSession(RefObject* refnum, const TDImpPtr& type,
                      ViStatus (*VisaFunctions::*function)(ViSession, Parameters...), Arguments... arguments) {
    ViSession session;
    const MgErr status = VRefnumToSesn(refnum, type, &session);
    return status < 0 ? status : VisaCall(Visa().*function, session, arguments...);
}

MgErr VisaOpenCore(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const TDImpPtr& type, RefObject** out,
                   bool duplicate);
// The tick of MilliSecs at which the time is up; kViForever for the longest time.
uint32_t VisaDeadline(uint32_t timeoutMs);

// Finds or makes a refnum for a session that another component has opened: the refnum of that name, or a numbered one
// when that is in use. Null name: the given refnum. The caller has no mutex.
MgErr VNewSesnCore(const LStr* name, ViSession session, RefObject** refnum, const TDImpPtr& type);
// Empty when the session lacks the attribute.
MgErr VGetStringAttribute(ViSession session, uint32_t attribute, std::string* text);

// The same operations for all kinds of refnums with sessions: instruments, drivers and libraries. The type tells the
// kind; kErrBadArg for another type.
MgErr CookieToSesnByTD(RefObject* refnum, uint64_t* session, const TDImpPtr& type);
MgErr CookieToSesnByIDAndTD(RefObjCookie cookie, uint64_t* session, const TDImpPtr& type);
MgErr SesnToCookieCore(uint64_t session, const TDImpPtr& type, RefObject** refnum, bool forgetWithProgram);
inline MgErr SesnToCookieTD(uint64_t session, const TDImpPtr& type, RefObject** refnum) {
    return SesnToCookieCore(session, type, refnum, true);
}
MgErr SesnToCookieID(uint64_t session, const TDImpPtr& type, RefObjCookie* cookie, bool forgetWithProgram);
MgErr VNameToRefObj(LStrHandle name, const TDImpPtr& type, RefObject** refnum);  // null for an empty name
MgErr VNameToRefObjID(LStrHandle name, const TDImpPtr& type, RefObjCookie* cookie);
MgErr DisposeSesnByTD(const TDImpPtr& type, void* refnumValue);  // forgets the session without closing it
