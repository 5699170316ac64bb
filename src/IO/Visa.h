// Sessions of instruments. A refnum stands for a resource of the VISA library by its name; who uses it gets the
// session, which is opened when there is none. Sessions are opened and closed without the mutex of the refnums, since
// instruments may be slow to answer. Any thread may use them.
#pragma once
#include <optional>

#include "IO/SessionRecords.h"
#include "IO/VisaLibrary.h"
#include "typedesc/DSTM.h"

class IServiceObject;
IServiceObject* GetInstrumentsService();  // the library is loaded when it is first needed

MgErr VisaMgrInit();
void VisaMgrShutdown();  // closes what is open

// Holds the refnum's mutex and its record. With a type, a session is opened when there is none; a refnum that names no
// open session is kViInvalidObject. The library has been loaded when status is not negative.
class VisaHold {
public:
    explicit VisaHold(RefObject* refnum, const TDImpPtr& type = GetNullTDR());
    MgErr status;
    IORefObject* object = nullptr;        // null when it is no refnum of an instrument
    VISASessionRecord* record = nullptr;  // null without a session
    explicit operator bool() const { return record != nullptr; }
    void Release() { m_hold.reset(); }  // the record may go then

private:
    std::optional<RefObjHold> m_hold;
};
// Its session alone; 0 when the answer is not 0.
MgErr VRefnumToSesn(RefObject* refnum, const TDImpPtr& type, ViSession* session);

// Calls a function of the library with a refnum's session.
template <class... Parameters, class... Arguments>
MgErr CallWithSession(RefObject* refnum, const TDImpPtr& type,
                      ViStatus (*VisaFunctions::*function)(ViSession, Parameters...), Arguments... arguments) {
    ViSession session;
    const MgErr status = VRefnumToSesn(refnum, type, &session);
    return status < 0 ? status : VisaCall(Visa().*function, session, arguments...);
}

MgErr VisaOpenCore(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const TDImpPtr& type, RefObject** out,
                   bool duplicate);
uint32_t VisaDeadline(uint32_t timeoutMs);  // a MilliSecs() tick; kViForever for the longest

// A session that somebody else has opened gets a refnum: that of the name, or a numbered one when it is in use. Null
// name: the given refnum. The caller has no mutex.
MgErr VNewSesnCore(const LStr* name, ViSession session, RefObject** refnum, const TDImpPtr& type);
MgErr VGetStringAttribute(ViSession session, uint32_t attribute, std::string* text);  // empty when it has none

// What other kinds of refnums have, too. Instruments, drivers and sessions of libraries are told apart by the type; 1
// for another type.
MgErr CookieToSesnByTD(RefObject* refnum, uint64_t* session, const TDImpPtr& type);
MgErr CookieToSesnByIDAndTD(RefObjCookie cookie, uint64_t* session, const TDImpPtr& type);
MgErr SesnToCookieCore(uint64_t session, const TDImpPtr& type, RefObject** refnum, bool forgetWithProgram);
inline MgErr SesnToCookieTD(uint64_t session, const TDImpPtr& type, RefObject** refnum) {
    return SesnToCookieCore(session, type, refnum, true);
}
MgErr SesnToCookieID(uint64_t session, const TDImpPtr& type, RefObjCookie* cookie, bool forgetWithProgram);
MgErr VNameToRefObj(LStrHandle name, const TDImpPtr& type, RefObject** refnum);  // null for no name
MgErr VNameToRefObjID(LStrHandle name, const TDImpPtr& type, RefObjCookie* cookie);
MgErr DisposeSesnByTD(const TDImpPtr& type, void* refnumValue);  // forgets the session; it stays open
