// The object manager: which class of object a refnum's type names, what that class is called, which classes it descends
// from, and which events it has. Ids say it: a kind of refnums, and what tells the kind's classes apart.
#pragma once
#include <mutex>

#include "objmgr/OMClass.h"

class DSTM;
class IServiceObject;
IServiceObject* GetObjMgrService();

constexpr uint16_t kRefnumUserDefinedTagType = 2000;  // the kind of user-defined tags, which are no refnums

// Held while classes and kinds of sessions are made.
// Locks of refnum lists may be taken after it, never before it. Who has it may take it again.
class ObjMgrLock {
public:
    ObjMgrLock();

private:
    std::unique_lock<std::recursive_mutex> m_hold;
};

// Ids. That of a refnum type, or of a user-defined tag type; null, and a report, for any other.
TDOMIdImpPtr OMGetIdForTD(const TDImpPtr& type);
constexpr bool OMIsGenericKind(uint16_t kind) {  // sessions of kinds that libraries define
    return kind == kRefnumUserDefined || kind == kRefnumUserDefinedTag || kind == kRefnumUserDefinedTagFlatten ||
           kind == kRefnumUserDefinedTagType;
}
inline bool OMIsGenericId(const TDOMIdImpPtr& id) {
    return OMIsGenericKind(OMIdKind(id));
}
constexpr bool OMIsUserDataKind(uint16_t kind) {
    return OMIsGenericKind(kind) && kind != kRefnumUserDefined;
}
// What ids of sessions have by themselves, when they name no tag; empty for none.
MgErr OMGetClassMgrDefaultText(const TDOMIdImpPtr& id, std::string* tag);
TDImpPtr OMGetTagTypeForId(const TDOMIdImpPtr& id);  // of the names of its sessions; null for none
// A refnum in the types of a program refers to another class from now on. 1 for what is no refnum, or is larger there.
MgErr OMAdaptRefnumTypeInMap(DSTM& types, uint32_t index, const TDOMIdImpPtr& id);
bool OMIsEventExemptKind(const TDOMIdImpPtr& id, uint32_t code);

// Class managers, in the order in which they are asked. They stay until the object manager stops.
MgErr AddClassMgr(std::unique_ptr<OMClassMgr> manager);   // and initialises it; its answer
OMClassMgr* OMFindClassMgrForTD(const TDOMIdImpPtr& id);  // null when there is none, here and below
OMClassMgr* OMFindClassMgrById(uint16_t kind);
OMClass* OMFindClass(const TDOMIdImpPtr& id, bool* created = nullptr);  // makes it where the family can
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

// Class managers of the families that the engine knows from the start.
std::unique_ptr<OMClassMgr> NewQXObjClassMgr();
std::unique_ptr<OMClassMgr> NewEventRegClassMgr();
std::unique_ptr<OMClassMgr> NewSimpleClassMgr(uint16_t kind);
