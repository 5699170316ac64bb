// The object manager knows the class of objects that a refnum's type names, the name of that class, its ancestors and
// its events. An id stands for a class: the kind of refnums, and what distinguishes the classes of that kind.
#pragma once
#include <mutex>

#include "objmgr/OMClass.h"

class DSTM;
class IServiceObject;
IServiceObject* GetObjMgrService();

constexpr uint16_t kRefnumUserDefinedTagType = 2000;  // the kind of user-defined tags, which aren't refnums

// Guards the making of classes and kinds of sessions. Locks of refnum lists may be taken after it, never before it. A
// thread that holds it may take it again.
class ObjMgrLock {
public:
    ObjMgrLock();

private:
    std::unique_lock<std::recursive_mutex> m_hold;
};

// The id of a refnum type, or of a user-defined tag type. Null, after a report, for any other type.
TDOMIdImpPtr OMGetIdForTD(const TDImpPtr& type);
constexpr bool OMIsGenericKind(uint16_t kind) {  // true for sessions of kinds that libraries define
    return kind == kRefnumUserDefined || kind == kRefnumUserDefinedTag || kind == kRefnumUserDefinedTagFlatten ||
           kind == kRefnumUserDefinedTagType;
}
inline bool OMIsGenericId(const TDOMIdImpPtr& id) {
    return OMIsGenericKind(OMIdKind(id));
}
constexpr bool OMIsUserDataKind(uint16_t kind) {
    return OMIsGenericKind(kind) && kind != kRefnumUserDefined;
}
// The text that ids of sessions have when they name no tag; empty for none.
MgErr OMGetClassMgrDefaultText(const TDOMIdImpPtr& id, std::string* tag);
TDImpPtr OMGetTagTypeForId(const TDOMIdImpPtr& id);  // the type of the names of its sessions; null for none
// Makes a refnum in a program's types refer to another class. kErrBadArg for a type that is no refnum, or would become
// larger.
MgErr OMAdaptRefnumTypeInMap(DSTM& types, uint32_t index, const TDOMIdImpPtr& id);
bool OMIsEventExemptKind(const TDOMIdImpPtr& id, uint32_t code);

// Class managers are asked in the order in which they were added. They stay until the object manager stops.
MgErr AddClassMgr(std::unique_ptr<OMClassMgr> manager);   // initialises the manager, and answers its result
OMClassMgr* OMFindClassMgrForTD(const TDOMIdImpPtr& id);  // null for none, here and below
OMClassMgr* OMFindClassMgrById(uint16_t kind);
OMClass* OMFindClass(const TDOMIdImpPtr& id, bool* created = nullptr);  // makes a missing class if the family can
OMClass* OMLookupClass(const TDOMIdImpPtr& id);

MgErr OMRegisterClass(const TDOMIdImpPtr& id, const std::string& localizedName, const std::string& name,
                      const std::string& dataName);
MgErr OMAddParent(const TDOMIdImpPtr& id, const TDOMIdImpPtr& parent, uint32_t flag);
bool OMIsRefnumAncestor(const TDOMIdImpPtr& id, const TDOMIdImpPtr& descendant);
bool OMIsSameClass(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b);
MgErr OMGetIdForClassName(TDOMIdImpPtr* id, const std::string& dataName, uint16_t kind);
MgErr OMGetClassName(const TDOMIdImpPtr& id, std::string* dataName);
MgErr OMGetClassNamesForMgr(uint16_t kind, std::vector<std::string>* dataNames);
TDCountedRef<OMEvent> OMClassHasEvent(const TDOMIdImpPtr& id, uint32_t code);

// Make the class managers of the families that the engine knows from the start.
std::unique_ptr<OMClassMgr> NewQXObjClassMgr();
std::unique_ptr<OMClassMgr> NewEventRegClassMgr();
std::unique_ptr<OMClassMgr> NewSimpleClassMgr(uint16_t kind);
