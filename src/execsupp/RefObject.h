// The record behind a refnum that names an I/O resource: an instrument, a driver's logical name, or a session of a
// class that a library defines. There is one record for each name; RefObjList.h keeps and finds them.
//
// Objects are alive from NewRefObject to their disposal. Listed objects belong to their list, whose mutex guards all
// that changes in them.
#pragma once
#include <latch>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "execsupp/RefObjClassDef.h"
#include "qxrt/Refnums.h"
#include "qxrt/Threads.h"
#include "tdcore/TDOMIdImp.h"

class VirtualInstrument;
struct FlatImage;

enum RefObjKind : int32_t { kRefObjIVI = 3, kRefObjVisa = 4, kRefObjUserDefined = 5 };

struct RefObject {
    explicit RefObject(int32_t theKind) : kind(theKind) {}
    LStrHandle name = nullptr;   // null or empty: unnamed
    const int32_t kind;          // a RefObjKind
    uint32_t caseSensitive = 0;  // the name
    RefObjCookie cookie = {};    // while it is listed
    uint32_t lockSlot = 0;       // of the object manager's cookie table; 0 without one
    bool isAlive = false;        // others may know the address
};

// What the session code keeps for an open resource.
class IRefObjSessionRecord {
public:
    virtual bool HasSession(uint64_t session) const = 0;
    virtual void Release() = 0;

protected:
    ~IRefObjSessionRecord() = default;
};

struct IORefObject : RefObject {  // VISA and IVI
    using RefObject::RefObject;
    IRefObjSessionRecord* visaSession = nullptr;  // closed before the object goes
    IRefObjSessionRecord* iviSession = nullptr;   // owned
    int32_t useCount = 1;                         // both atomic
    int32_t secondCount = 0;                      // the session code's
    RefObject* owningObject = nullptr;            // that this one belongs to; mostly null
    LStrHandle extraText = nullptr;               // owned
};

struct RefObjSession {
    uint64_t session = 0;
    TDOMIdImpPtr id;
    const RefObjClassDefInternal* classDef = nullptr;
};
struct FlatSession {
    std::string data;
    std::optional<std::string> name;  // what its library saves in place of the refnum's
};

struct UserDefinedRefObject : RefObject {
    UserDefinedRefObject() : RefObject(kRefObjUserDefined) {}
    std::vector<RefObjSession> sessions;                // of the class's ancestors, and of the class itself the last
    std::vector<const VirtualInstrument*> topLevelVIs;  // that use the object; each once
    LStrHandle secondaryName = nullptr;                 // of an interface
    LStrHandle className = nullptr;
    uint64_t owner = 0;       // the application context
    uint64_t generation = 0;  // 0: never duplicated; kRetiredGeneration; else no other object has it
    // The session registry's:
    UHandle registryData = nullptr;       // owned; what saved data held of a session that could not be made again,
    std::string savedLibrary, savedInfo;  // and of its kind
    uint32_t savedLibraryFlag = 1;
    // By the place of the refnum's value, between the question for its size and the writing.
    std::map<const void*, FlatSession> flattened;
    bool closing = false;                 // sessions that open or close don't count
    bool isProxied = false;               // how the sessions were opened
    std::shared_ptr<std::latch> settled;  // while closing: opens when that is over
    std::set<std::string> names;
    std::shared_ptr<FlatImage> flatImage;  // of an image, made when somebody asks for it
    // The first session, for those who only look it up: they take no mutex. changes is odd while the others change.
    struct {
        uint32_t changes = 0, isOpen = 0;
        uint64_t session = 0;
    } published;
};
constexpr uint64_t kRetiredGeneration = 1;  // the object can only be found for a duplicate

IORefObject* AsIORefObject(RefObject* object);  // null for another kind
UserDefinedRefObject* AsUserDefinedRefObject(RefObject* object);
const UserDefinedRefObject* AsUserDefinedRefObject(const RefObject* object);

// Names are copied; those but the first are of user-defined objects alone, as are owner and caseSensitive. An object
// that only serves to find another one needs no life: EnterLiveRefObject gives it to it, DropRefObject ends either.
MgErr NewRefObject(RefObject** out, const LStr* name, const LStr* className, const LStr* secondaryName, int32_t kind,
                   uint64_t owner, bool caseSensitive, bool alive = true);
constexpr int32_t kCaseOfClass = -1;  // names are as the refnum's class says
MgErr NewUserDefinedRefObject(RefObject** out, const LStr* name, const TDImpPtr& type, uint64_t owner, int32_t caseFlag,
                              bool alive = true);
bool EnterLiveRefObject(RefObject* object);  // false when memory runs out
void DropRefObject(RefObject* object);
void DisposeRefObject(RefObject* object);  // one that is not listed; nothing for an address that is not alive

// The objects that are alive. Who follows an address that may be stale has a RefObjReadScope open.
void InitLiveRefObjects();
void UninitLiveRefObjects();
bool IsLiveRefObject(const RefObject* object);

// Sessions of user-defined objects. The caller holds the list's mutex.
MgErr RefObjAllocSessions(UserDefinedRefObject* object, int32_t count);  // nothing when it has as many
void RefObjFreeSessions(UserDefinedRefObject* object);
void RefObjSetSession(UserDefinedRefObject* object, uint64_t session, int32_t index);
void RefObjSetSessionId(UserDefinedRefObject* object, const TDOMIdImpPtr& id, const OMClass* omClass, int32_t index);
// After a change of the first session or of closing, but for the two above.
void RefObjPublishSession(UserDefinedRefObject* object);
bool RefObjReadSession(const RefObject* refnum, uint64_t* session);  // any thread, any address; false: there is none
int32_t RefObjFindSession(const UserDefinedRefObject* object, uint64_t session);  // -1 when there is none
// 0 when the text names the class of the last session or one of its ancestors; else how it compares with that class.
int32_t RefObjMatchesClassDef(const UserDefinedRefObject* object, LStrHandle text);

int32_t RefObjTopLevelVICount(const UserDefinedRefObject* object);
bool RefObjAddVI(UserDefinedRefObject* object, const VirtualInstrument* vi);     // false when it is there
bool RefObjRemoveVI(UserDefinedRefObject* object, const VirtualInstrument* vi);  // null: all; false when there was none
bool RefObjHasVI(const UserDefinedRefObject* object, const VirtualInstrument* vi);

bool IsVariableClassName(LStrHandle className);             // of those whose duplicates are objects of their own
UserDefinedRefObject* AsVariableRefObj(RefObject* object);  // null for another class
bool IsUnnamedRefObj(const RefObject* object);              // or with a name that the engine made up
RefObject* GetOwningUserDefinedRefObj(RefObject* object);   // or the last owner, when none is user-defined
