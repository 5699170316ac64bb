// The sessions behind refnums of kinds that libraries define. They stand in the refnum's object: one for each library
// along the chain of its class, that of the class itself last. Mostly there is one.
//
// Library functions run without the mutex of a refnum's list. A session belongs to its library; only closing a refnum
// ends it.
#pragma once
#include "execsupp/RefObjList.h"
#include "objmgr/SessionKinds.h"

MgErr StartSessionKinds();

// The value of a refnum is an address or a cookie, depending on a setting. The object may have gone.
RefObject* RefObjOfValue(const void* value);
void SetRefObjValue(void* value, const RefObject* object);  // null: stores "no refnum"

// Stands around the saving of a value that is measured before it is written. Parts of it may be measured several times,
// and what libraries save of their sessions changes: within it each refnum's library is asked once.
class OneSaving {
public:
    OneSaving();
    ~OneSaving();
    OneSaving(const OneSaving&) = delete;
    OneSaving& operator=(const OneSaving&) = delete;
};

struct GMSesnInfo {  // compiled code reads it
    const char* className;
    int32_t index, lastIndex, isProxied;
};
// Finds the session of the named class, or of the refnum itself. Without one it answers 0 and no error. All outputs but
// session may be null.
MgErr GMFindSesn(const RefObject* refnum, const char* className, uint64_t* session, uint32_t* found,
                 GMSesnInfo* info = nullptr, uint64_t* generation = nullptr);

// Puts a session into the object of that name, or else into the existing object or a new one.
MgErr GMRegisterSesnTDR(const LStrHandle* name, uint64_t session, RefObject* existing, RefObject** out,
                        const TDImpPtr& type, uint32_t cleanup);

// Removes the sessions, unless other programs use the refnum. Without a name, or with kForGood, the object goes, too.
enum class SesnEnd { kOfVI, kForGood };
struct SesnUnregistration {
    SesnEnd end = SesnEnd::kForGood;
    bool force = false;
    const VirtualInstrument* vi = nullptr;  // null: the VI at the top of the running ones
    // The cookie that the refnum must have, since another one may lie at the address by now; null: any.
    RefObjCookie cookie = {};
};
bool IsMeant(const UserDefinedRefObject& object, const SesnUnregistration& how);
// freed gets the sessions that were removed.
void GMUnregisterSesn(RefObject* refnum, const SesnUnregistration& how = {},
                      std::vector<RefObjSession>* freed = nullptr);

// Tells the kind's library that nobody waits for this event of the refnum any more. argument: stored by compiled code
// for the event. kErrNoClassMgr when there is no such kind.
MgErr OMFreeEventReg(const TDOMIdImpPtr& id, uint64_t refnum, uint32_t event, uint64_t argument);

MgErr GMHandleCleanup(UserDefinedRefObject* object, uint32_t mode);  // call it with the mutex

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

// Has the library make a second session, with a refnum of its own. Without that function the target stays as it is.
MgErr OMDuplicateSession(const TDImpPtr& type, RefObject* source, RefObject** target);
