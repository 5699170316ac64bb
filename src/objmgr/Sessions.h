// The sessions behind refnums of kinds that libraries define. They stand in the refnum's object: one for each library
// along the chain of its class, that of the class itself last. Mostly there is one.
//
// Library functions run without the mutex of a refnum's list. A session belongs to its library; only closing a refnum
// ends it.
#pragma once
#include "execsupp/RefObjList.h"
#include "objmgr/SessionKinds.h"

MgErr StartSessionKinds();

// The values of refnums hold an address or a cookie, as a setting says. The object may be gone already.
RefObject* RefObjOfValue(const void* value);
void SetRefObjValue(void* value, const RefObject* object);  // null: no refnum

struct GMSesnInfo {  // compiled code reads it
    const char* className;
    int32_t index, lastIndex, isProxied;
};
// Of the class with the name, or of the refnum itself. Not found: 0 and no error. All but session may be null.
MgErr GMFindSesn(const RefObject* refnum, const char* className, uint64_t* session, uint32_t* found,
                 GMSesnInfo* info = nullptr, uint64_t* generation = nullptr);

// Puts a session into the refnum: the object of the name, when there is one, else the existing one or a new one.
MgErr GMRegisterSesnTDR(const LStrHandle* name, uint64_t session, RefObject* existing, RefObject** out,
                        const TDImpPtr& type, uint32_t cleanup);

// The refnum has no sessions then, unless other programs use it. Without a name, or by force, the object goes, too.
enum class SesnEnd { kOfVI, kForGood };
struct SesnUnregistration {
    SesnEnd end = SesnEnd::kForGood;
    bool force = false;
    const VirtualInstrument* vi = nullptr;  // null: that at the top of the running ones
    RefObjCookie cookie = {};               // that the refnum must have: another one may lie there by now; null: any
};
bool IsMeant(const UserDefinedRefObject& object, const SesnUnregistration& how);
// freed gets the sessions, when there were any.
void GMUnregisterSesn(RefObject* refnum, const SesnUnregistration& how = {},
                      std::vector<RefObjSession>* freed = nullptr);

// The kind's library hears that nobody waits for this event of the refnum any more. argument: what compiled code has
// for it. 1112 when there is no such kind.
MgErr OMFreeEventReg(const TDOMIdImpPtr& id, uint64_t refnum, uint32_t event, uint64_t argument);

MgErr GMHandleCleanup(UserDefinedRefObject* object, uint32_t mode);  // the caller holds the mutex

struct SesnToOpen {
    const GMRCClassDefinition* tree = nullptr;  // for the library
    TDImpPtr type;
    TDOMIdImpPtr id;
    bool useName = true;
    void* proxyArgument = nullptr;
};
MgErr GMOpenSesnCore(const SesnToOpen& what, void* refnumValue);
MgErr GMOpenSesnForClassDef(const GMRCClassDefinition* node, int16_t kind, void* refnum, const DSTM* types,
                            int32_t index, int32_t useName, void* proxyArgument);
MgErr GMCloseSesn(RefObject* refnum, const SesnUnregistration& how = {}, void* proxyArgument = nullptr);

// Another refnum with a session of its own, which the library makes. Without such a function the target stays.
MgErr OMDuplicateSession(const TDImpPtr& type, RefObject* source, RefObject** target);
