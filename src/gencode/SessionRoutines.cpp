/*
 * Turns the cookies and refnum values that callers pass into RefObject pointers, and hands these
 * to the session functions of the object manager. Cookies are resolved by ObjectOf, other values
 * by RefObjOfValue. Results go out through pointers, while the return value carries just the
 * error.
 */
#include "gencode/SessionRoutines.h"

#include "execsys/CleanupProcs.h"
#include "typedesc/DSTM.h"

namespace gencode {

// A null pointer and a null cookie both become nullptr, so callers needn't test for either.
static RefObject* ObjectOf(const RefObjCookie* cookie) {
    return cookie && !IsNullRefObjCookie(*cookie) ? RefObjCookieToRefObj(*cookie) : nullptr;
}

MgErr GMCookieDataToSesn(const RefObjCookie* cookie, uint64_t* session, uint32_t* found) {
    return GMFindSesn(ObjectOf(cookie), nullptr, session, found);
}
MgErr GMCookieToRefnum(const RefObjCookie* cookie, RefObject** refnum) {
    // A null cookie pointer leaves *refnum as it was, but a null cookie sets it to nullptr.
    if (cookie && refnum) *refnum = ObjectOf(cookie);
    return kErrNone;
}
MgErr GMRefnumToCookie(RefObject* const* refnum, RefObjCookie* cookie) {
    if (!cookie) return kErrNone;
    // The hold must succeed before the object's cookie is read; otherwise the result is an empty
    // cookie.
    const RefObjHold hold(refnum ? *refnum : nullptr);
    *cookie = hold ? (*refnum)->cookie : RefObjCookie{};
    return kErrNone;
}
MgErr GMRegisterSesnCookie(const LStrHandle* name, uint64_t session, const RefObjCookie* existing, RefObjCookie* cookie,
                           const DSTM* types, int32_t index, uint32_t cleanup) {
    // Checked before the cast below, which would turn -1 into 4294967295.
    if (!types || index < 0) return kErrBadArg;
    RefObject* object = nullptr;
    const TDImpPtr& type = types->Get(static_cast<uint32_t>(index)).type;
    const MgErr err = GMRegisterSesnTDR(name, session, ObjectOf(existing), cookie ? &object : nullptr, type, cleanup);
    // On an error, or when no object was asked for, *cookie stays unwritten.
    return err || !object ? err : GMRefnumToCookie(&object, cookie);
}
MgErr GMUnregisterSesnCookie(RefObjCookie* cookie) {
    RefObject* const object = ObjectOf(cookie);
    if (!object) return kErrNone;
    GMUnregisterSesn(object);
    // Resolved a second time: the cookie is cleared only if it no longer leads to an object.
    if (!ObjectOf(cookie)) ClearRefObjCookie(cookie);
    return kErrNone;
}

// Shared by the three class lookups. Note that `found` comes before `info` here, but last in their
// own parameters.
static MgErr Find(const void* value, const GMRCClassDefinition* node, uint64_t* session, uint32_t* found,
                  GMSesnInfo* info, uint64_t* generation) {
    return GMFindSesn(RefObjOfValue(value), node ? node->Text(node->tagName) : nullptr, session, found, info,
                      generation);
}
MgErr GMFindSesnOfClass(const void* value, const GMRCClassDefinition* node, uint64_t* session, uint32_t* found) {
    return Find(value, node, session, found, nullptr, nullptr);
}
MgErr GMFindSesnOfClassInfo(const void* value, const GMRCClassDefinition* node, uint64_t* session, GMSesnInfo* info,
                            uint32_t* found) {
    return info ? Find(value, node, session, found, info, nullptr) : MgErr{kErrBadArg};
}
MgErr GMFindSesnOfClassAux(const void* value, const GMRCClassDefinition* node, uint64_t* session, GMSesnInfo* info,
                           uint64_t* generation, uint32_t* found) {
    return generation ? Find(value, node, session, found, info, generation) : MgErr{kErrBadArg};
}
MgErr GMAddSesnToTopVI(const void* value) {
    RefObject* const refnum = RefObjOfValue(value);
    const RefObjHold hold(refnum);
    // Other kinds of refnum are ignored without an error.
    UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
    if (object) GMHandleCleanup(object, kCleanOnIdleWithVI);
    return kErrNone;
}

MgErr GMCloseSesn(const void* value) {
    // The leading :: selects the global function that takes a RefObject, not this one.
    return ::GMCloseSesn(RefObjOfValue(value));
}
MgErr GMCloseSesnProxy(const void* value, void* proxyArgument) {
    return ::GMCloseSesn(RefObjOfValue(value), {}, proxyArgument);
}
MgErr GMCleanupCloseSesn(const void* value, VirtualInstrument* vi, void* proxyArgument) {
    return ::GMCloseSesn(RefObjOfValue(value), {SesnEnd::kOfVI, false, vi}, proxyArgument);
}

}  // namespace gencode
