// Helpers for work with items: their faces, the targets and namespaces around them, names for new items; and copying
// property bags. For the UI thread.
#pragma once
#include <string>

#include "project/ComObject.h"
#include "project/ItemIdentifiers.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "wuq_shared/InterfaceRef.h"

CProjectItem* GetItemOfWrapper(IqxProjectItem* wrapper);  // null when the item has been removed
bool ItemsHaveSameIM(IqxProjectItem* a, IqxProjectItem* b);
bool ItemIsOfType(IqxProjectItem* item, const QXGuidType& type);
bool IsVIKindType(const QXGuidType& type);  // true for VIs, and for other types that are edited as diagrams

// Gets an interface of the item's face, which is made if necessary. *out must be null before the call; it gets a
// reference.
HResult GetItemUIInterface(const InterfaceId& id, CProjectItem* item, void** out);
template <class Face>
// Null when the face doesn't have it.
InterfaceRef<Face> GetItemUIInterface(const InterfaceId& id, CProjectItem* item) {
    void* face = nullptr;
    GetItemUIInterface(id, item, &face);
    return InterfaceRef<Face>(static_cast<Face*>(face));
}
// Ask modules for the faces of many items at once, for those that have none yet. The second takes the children of an
// item, or with deep the item and everything below it. Modules may remove items meanwhile.
void BindItemUIs(CProject& project, const std::vector<ItemIdentifier>& unbound);
void BindItemUIsInBatch(CProjectItem& item, bool deep);
bool HasItemUIInterface(const InterfaceId& id, CProjectItem* item);
bool IsTargetItem(CProjectItem* item);  // true when programs run on it

// The nearest item above this one whose face has the interface; may be null.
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

// Adds a number to the base, so that a new child of the type may have the name. kHResultFail when no such child is
// allowed.
HResult MakeUniqueChildName(CProjectItem& parent, const std::string& base, const QXGuidType& type, std::string* name);
// Gets the dependency manager of a server site, or of another object that has services.
HResult NotifyDependencyService(IUnknown* object, IqxDependencyManager** out);

class IqxPropertyFilter : public IUnknown {
public:
    virtual HResult Accept(const wchar_t* name, IqxProjectPropertyBag* source,
                           IqxProjectPropertyBag* to) = 0;  // 1: copy it
};
// Copies properties. overwrite: false keeps the destination's own values. filter: null copies all. After an error the
// properties copied so far stay.
HResult CopyPropertyBag(IqxProjectPropertyBag* source, IqxProjectPropertyBag* destination, bool overwrite,
                        IqxPropertyFilter* filter = nullptr);

// Arrays for modules: they come from malloc, and each text is a WideStr.
HResult GuidListToArray(const QXGuidType* const* list, QXGuidType** out, uint32_t* count);  // list: ends with null
// Appends b to a, which becomes a new array. Frees both old arrays, even after an error; missing texts become empty
// ones.
HResult MergeStringArrays(uint32_t countA, uint32_t countB, wchar_t** b, wchar_t*** a);
void FreeStringArray(wchar_t*** array, uint32_t count);

// The names under which libraries store their settings for shared variables.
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
