// What those who work with items ask again and again: which face a module gives an item, in which target and namespace
// it stands, how a new one can be called; and copies of bags of properties. For the UI thread.
#pragma once
#include <string>

#include "project/ComObject.h"
#include "project/ItemIdentifiers.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "wuq_shared/InterfaceRef.h"

CProjectItem* GetItemOfWrapper(IqxProjectItem* wrapper);  // null when it has gone
bool ItemsHaveSameIM(IqxProjectItem* a, IqxProjectItem* b);
bool ItemIsOfType(IqxProjectItem* item, const QXGuidType& type);
bool IsVIKindType(const QXGuidType& type);  // VIs, and what is edited as a diagram of its own

// Of the object by which a module shows the item, which is made for it. *out has to be null; it gets a reference.
HResult GetItemUIInterface(const InterfaceId& id, CProjectItem* item, void** out);
template <class Face>
InterfaceRef<Face> GetItemUIInterface(const InterfaceId& id, CProjectItem* item) {  // null for none
    void* face = nullptr;
    GetItemUIInterface(id, item, &face);
    return InterfaceRef<Face>(static_cast<Face*>(face));
}
// Faces for many items that have none yet, by one request. Of an item: for those below it; deep: also for itself, and
// all that is below those. Modules may remove items meanwhile.
void BindItemUIs(CProject& project, const std::vector<ItemIdentifier>& unbound);
void BindItemUIsInBatch(CProjectItem& item, bool deep);
bool HasItemUIInterface(const InterfaceId& id, CProjectItem* item);
bool IsTargetItem(CProjectItem* item);  // programs run on it

// The nearest one above the item whose face has the interface; null for none.
CProjectItem* FindAncestorWithItemUI(const CProjectItem* item, const InterfaceId& id);
inline CProjectItem* FindNamespaceAncestor(const CProjectItem* item) {
    return FindAncestorWithItemUI(item, kIqxNamespaceItemUIId);
}
CProjectItem* FindTargetAncestor(const CProjectItem* item);
inline CProjectItem* FindNamespaceSelfOrAncestor(CProjectItem* item) {
    return HasItemUIInterface(kIqxNamespaceItemUIId, item) ? item : FindNamespaceAncestor(item);
}
inline CProjectItem* FindTargetSelfOrAncestor(CProjectItem* item) {
    return IsTargetItem(item) ? item : FindTargetAncestor(item);
}

// The base and a number, such that a child of the type may have the name. kHResultFail: there may be none of the type.
HResult MakeUniqueChildName(CProjectItem& parent, const std::string& base, const QXGuidType& type, std::string* name);
// Who depends on whom, of a server site or another object with services.
HResult NotifyDependencyService(IUnknown* object, IqxDependencyManager** out);

class IqxPropertyFilter : public IUnknown {
public:
    virtual HResult Accept(const wchar_t* name, IqxProjectPropertyBag* source,
                           IqxProjectPropertyBag* to) = 0;  // 1: yes
};
// Without overwrite, properties that the destination has stay as they are. filter: null copies all. After an error
// those before stay copied.
HResult CopyPropertyBag(IqxProjectPropertyBag* source, IqxProjectPropertyBag* destination, bool overwrite,
                        IqxPropertyFilter* filter = nullptr);

// Arrays as modules take and give them: of malloc, with a WideStr for each text.
HResult GuidListToArray(const QXGuidType* const* list, QXGuidType** out, uint32_t* count);  // list: null ends it
// Puts b behind a, which gets a new array. Both old ones are gone then, also after an error; missing texts are empty.
HResult MergeStringArrays(uint32_t countA, uint32_t countB, wchar_t** b, wchar_t*** a);
void FreeStringArray(wchar_t*** array, uint32_t count);

// Under which libraries keep their settings of shared variables.
enum LibraryPropertyIndex : uint32_t {
    kDatabaseComputer,
    kDatabaseName,
    kDatabasePath,
    kDataLifespan,
    kEnableDataLogging,
    kAlarmDatabaseComputer,
    kAlarmDatabaseName,
    kAlarmDatabasePath,
    kUseDataLoggingDatabase,
    kEnableAlarmsLogging,
    kSerializedACL,
    kDefaultProcessName,
    kAutodeployVariables,
    kTempRequestAutoDeploy,
    kSaveStatePeriod,
    kOdbcConnectionString,
    kOdbcDoubleLoggingTableName,
    kOdbcBooleanLoggingTableName,
    kOdbcStringLoggingTableName,
    kOdbcAlarmLoggingTableName,
    kOdbcEnableDataLogging,
    kOdbcEnableAlarmLogging,
    kOdbcReconnectPeriod,
    kOdbcUsername,
    kOdbcPassword,
    kLibraryPropertyCount
};
const char* GetLibraryPropertyName(LibraryPropertyIndex index);
