// Sessions of refnums as compiled code asks for them. Values are those of refnums, in the form that the engine's
// setting says; cookies are so whatever it says.
#pragma once
#include "objmgr/Sessions.h"

class VirtualInstrument;

namespace gencode {

MgErr GMCookieDataToSesn(const RefObjCookie* cookie, uint64_t* session, uint32_t* found);
MgErr GMCookieToRefnum(const RefObjCookie* cookie, RefObject** refnum);
MgErr GMRefnumToCookie(RefObject* const* refnum, RefObjCookie* cookie);
MgErr GMRegisterSesnCookie(const LStrHandle* name, uint64_t session, const RefObjCookie* existing, RefObjCookie* cookie,
                           const DSTM* types, int32_t index, uint32_t cleanup);
MgErr GMUnregisterSesnCookie(RefObjCookie* cookie);

// Of the class of the node, or of one that it descends from. All but info and generation must be there.
MgErr GMFindSesnOfClass(const void* value, const GMRCClassDefinition* node, uint64_t* session, uint32_t* found);
MgErr GMFindSesnOfClassInfo(const void* value, const GMRCClassDefinition* node, uint64_t* session, GMSesnInfo* info,
                            uint32_t* found);
MgErr GMFindSesnOfClassAux(const void* value, const GMRCClassDefinition* node, uint64_t* session, GMSesnInfo* info,
                           uint64_t* generation, uint32_t* found);
MgErr GMAddSesnToTopVI(const void* value);  // the session lasts until the program that runs has ended, too

MgErr GMCloseSesn(const void* value);
MgErr GMCloseSesnProxy(const void* value, void* proxyArgument);
MgErr GMCleanupCloseSesn(const void* value, VirtualInstrument* vi, void* proxyArgument);  // when nobody else uses it

}  // namespace gencode
