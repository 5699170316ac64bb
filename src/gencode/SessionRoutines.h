// Sessions of refnums, for compiled code. Refnum values have the form that the engine's setting chooses, except
// cookies, which always have the same form.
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

// Find the session for the node's class, or for a class below it. A missing one gives 0, and no error. kErrBadArg for a
// null output, except `found`, and `info` in GMFindSesnOfClassAux.
MgErr GMFindSesnOfClass(const void* value, const GMRCClassDefinition* node, uint64_t* session, uint32_t* found);
MgErr GMFindSesnOfClassInfo(const void* value, const GMRCClassDefinition* node, uint64_t* session, GMSesnInfo* info,
                            uint32_t* found);
MgErr GMFindSesnOfClassAux(const void* value, const GMRCClassDefinition* node, uint64_t* session, GMSesnInfo* info,
                           uint64_t* generation, uint32_t* found);
MgErr GMAddSesnToTopVI(const void* value);  // keeps the session until the top-level program has ended, too

MgErr GMCloseSesn(const void* value);
MgErr GMCloseSesnProxy(const void* value, void* proxyArgument);
// Closes the session when nobody else uses it.
MgErr GMCleanupCloseSesn(const void* value, VirtualInstrument* vi, void* proxyArgument);

}  // namespace gencode
