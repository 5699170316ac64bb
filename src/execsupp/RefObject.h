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
    uint32_t caseSensitive = 0;  // whether the name is
    RefObjCookie cookie = {};    // while it is listed
    uint32_t lockSlot = 0;       // a slot of the object manager's cookie table; 0 without one
    bool isAlive = false;        // true: others may know the address
};

// What the session code keeps for an open resource.
class IRefObjSessionRecord {
public:
    virtual bool HasSession(uint64_t session) const = 0;
    virtual void Release() = 0;

protected:
    ~IRefObjSessionRecord() = default;
};

struct IORefObject : RefObject {  // for VISA and IVI
    using RefObject::RefObject;
    IRefObjSessionRecord* visaSession = nullptr;  // closed before the object goes
    IRefObjSessionRecord* iviSession = nullptr;   // owned
    int32_t useCount = 1;                         // this and the next one are atomic
    int32_t secondCount = 0;                      // for the session code
    RefObject* owningObject = nullptr;            // the object that this one belongs to; mostly null
    LStrHandle extraText = nullptr;               // owned
};

struct RefObjSession {
    uint64_t session = 0;
    TDOMIdImpPtr id;
    const RefObjClassDefInternal* classDef = nullptr;
};
struct FlatSession {
    std::string data;
    std::optional<std::string> name;  // the name that its library saves in place of the refnum's
};

struct UserDefinedRefObject : RefObject {
    UserDefinedRefObject() : RefObject(kRefObjUserDefined) {}
    std::vector<RefObjSession> sessions;                // those of the class's ancestors, then that of the class itself
    std::vector<const VirtualInstrument*> topLevelVIs;  // those that use the object; each once
    LStrHandle secondaryName = nullptr;                 // the name of an interface
    LStrHandle className = nullptr;
    uint64_t owner = 0;       // the application context
    uint64_t generation = 0;  // 0: never duplicated; kRetiredGeneration; else unique
    // For the session registry.
    UHandle registryData = nullptr;       // owned; what saved data held of a session that could not be made again,
    std::string savedLibrary, savedInfo;  // the library of that session, and its function for class information
    uint32_t savedLibraryFlag = 1;
    // Saved sessions by the address of the refnum's value, from the question for their size until they are written.
    std::map<const void*, FlatSession> flattened;
    bool closing = false;                 // true while sessions open or close: they don't count then
    bool isProxied = false;               // how the sessions were opened
    std::shared_ptr<std::latch> settled;  // while closing: opens when the sessions are closed
    std::set<std::string> names;
    std::shared_ptr<FlatImage> flatImage;  // for images only; made when somebody asks for it
    // A copy of the first session, for readers that take no mutex. changes is odd while the other fields change.
    struct {
        uint32_t changes = 0, isOpen = 0;
        uint64_t session = 0;
    } published;
};
constexpr uint64_t kRetiredGeneration = 1;  // the object can only be found for a duplicate

IORefObject* AsIORefObject(RefObject* object);  // null for another kind
UserDefinedRefObject* AsUserDefinedRefObject(RefObject* object);
const UserDefinedRefObject* AsUserDefinedRefObject(const RefObject* object);

// Names are copied; className, secondaryName, owner and caseSensitive are for user-defined objects alone. An object
// that only serves to find another one need not be alive: EnterLiveRefObject makes it so later, DropRefObject ends
// either kind.
MgErr NewRefObject(RefObject** out, const LStr* name, const LStr* className, const LStr* secondaryName, int32_t kind,
                   uint64_t owner, bool caseSensitive, bool alive = true);
constexpr int32_t kCaseOfClass = -1;  // case counts if the refnum's class says so
MgErr NewUserDefinedRefObject(RefObject** out, const LStr* name, const TDImpPtr& type, uint64_t owner, int32_t caseFlag,
                              bool alive = true);
bool EnterLiveRefObject(RefObject* object);  // false when memory runs out
void DropRefObject(RefObject* object);
void DisposeRefObject(RefObject* object);  // for an object that isn't listed; ignores addresses that aren't alive

// The objects that are alive. Keep a RefObjReadScope open while you follow an address that may be stale.
void InitLiveRefObjects();
void UninitLiveRefObjects();
bool IsLiveRefObject(const RefObject* object);

// Sessions of user-defined objects. The caller holds the list's mutex.
MgErr RefObjAllocSessions(UserDefinedRefObject* object, int32_t count);  // does nothing when it has as many
void RefObjFreeSessions(UserDefinedRefObject* object);
void RefObjSetSession(UserDefinedRefObject* object, uint64_t session, int32_t index);
void RefObjSetSessionId(UserDefinedRefObject* object, const TDOMIdImpPtr& id, const OMClass* omClass, int32_t index);
// Call it after a change of the first session or of closing. The two functions above do so themselves.
void RefObjPublishSession(UserDefinedRefObject* object);
bool RefObjReadSession(const RefObject* refnum, uint64_t* session);  // any thread, any address; false: there is none
int32_t RefObjFindSession(const UserDefinedRefObject* object, uint64_t session);  // -1 when there is none
// 0 when the text names the class of the last session or one of its ancestors; else how it compares with that class.
int32_t RefObjMatchesClassDef(const UserDefinedRefObject* object, LStrHandle text);

int32_t RefObjTopLevelVICount(const UserDefinedRefObject* object);
bool RefObjAddVI(UserDefinedRefObject* object, const VirtualInstrument* vi);     // false when it was there already
bool RefObjRemoveVI(UserDefinedRefObject* object, const VirtualInstrument* vi);  // null: all; false when there was none
bool RefObjHasVI(const UserDefinedRefObject* object, const VirtualInstrument* vi);

// True for classes whose duplicates are objects of their own.
bool IsVariableClassName(LStrHandle className);
UserDefinedRefObject* AsVariableRefObj(RefObject* object);  // null for another class
bool IsUnnamedRefObj(const RefObject* object);              // true also for a name that the engine made up
RefObject* GetOwningUserDefinedRefObj(RefObject* object);   // the last owner when none is user-defined
