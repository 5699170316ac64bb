// How modules outside of the engine copy items of projects to other places, and deploy them. "libqxpc.so" in the folder
// "Framework" of the resource folder knows how; its function CreateExpertMgr makes the first of these objects.
// Providers bring experts, which know how to copy their types of items. Modules are built against this header; see
// PluginModel.h for what holds of all its interfaces.
#pragma once
#include "project/PluginModel.h"

// ---- Experts, as providers make them. Arrays come from malloc, with a reference to each element.

class IqxDeploymentExpertFactory : public IUnknown {
public:
    virtual HResult GetExperts(uint32_t* count, QXGuidType** kinds, IUnknown*** experts) = 0;
};
class IqxProjectDiscoveryContext : public IUnknown {  // the item at which a program looks for more items
public:
    virtual HResult GetProjectItem(IqxProjectItem** out) = 0;
};
class IqxDiscoveryExpertFactory : public IUnknown {
public:
    virtual HResult GetExperts(IqxProjectDiscoveryContext* context, uint32_t* count, QXGuidType** kinds,
                               IUnknown*** experts) = 0;
};
class IqxProjectCompareName : public IUnknown {  // the order in which an expert sorts names
public:
    virtual HResult CompareNames(const wchar_t* a, const wchar_t* b, int32_t* out) = 0;
};
constexpr InterfaceId kIqxDeploymentExpertFactoryId = MakeInterfaceId(0x378BD572, 0x0BD8, 0x4630, 0xB195918407B2A04A);
constexpr InterfaceId kIqxProjectDiscoveryContextId = MakeInterfaceId(0xB37FCCBD, 0x7EF9, 0x46B7, 0xBE8B738E62DF7518);
constexpr InterfaceId kIqxDiscoveryExpertFactoryId = MakeInterfaceId(0x5E3053F2, 0x457B, 0x4316, 0xBA7C1247C2636E28);
constexpr InterfaceId kIqxProjectCompareNameId = MakeInterfaceId(0x64EE8CC4, 0x67E3, 0x40A3, 0xBD779E4AEA6F5445);

// ---- The copy framework.

class IpcExpertInfo : public IUnknown {  // describes an expert, or an item that an expert copies
public:
    virtual HResult Info3() { return kHResultNotImplemented; }
    virtual HResult GetExpertKind(QXGuidType* out) = 0;
    virtual HResult Info5() { return kHResultNotImplemented; }
    virtual HResult GetName(wchar_t** out, void* argument) = 0;
    virtual HResult GetIcon(uint64_t* out, void* argument) = 0;
};
class IpcItemExpert : public IUnknown {  // what an expert knows of one item
public:
    virtual HResult Expert3() { return kHResultNotImplemented; }
    virtual HResult Expert4() { return kHResultNotImplemented; }
    virtual HResult Expert5() { return kHResultNotImplemented; }
    virtual HResult GetState(uint32_t* out) = 0;
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult GetIcon(uint64_t* out) = 0;
    virtual HResult GetParent(CZDIM* out) = 0;  // all zero for an item at the top
};

class IpcConflict : public IUnknown {
public:
    virtual HResult GetItem(CZDIM* out, uint32_t) = 0;
    virtual HResult GetCode(uint32_t* out) = 0;
    virtual HResult TestState() = 0;  // 0: the copy may go on in spite of the conflict
    virtual HResult GetText(wchar_t** out) = 0;
    virtual HResult GetIcon(uint64_t* out) = 0;
};
class IpcConflictChoice : public IUnknown {
public:
    virtual HResult Choice3() { return kHResultNotImplemented; }
    virtual HResult Choice4() { return kHResultNotImplemented; }
    virtual HResult Choice5() { return kHResultNotImplemented; }
    virtual HResult Choice6() { return kHResultNotImplemented; }
    virtual HResult Choice7() { return kHResultNotImplemented; }
    virtual HResult Choice8() { return kHResultNotImplemented; }
    virtual HResult Choice9() { return kHResultNotImplemented; }
    virtual HResult Choice10() { return kHResultNotImplemented; }
    virtual HResult Choice11() { return kHResultNotImplemented; }
    virtual HResult Choice12() { return kHResultNotImplemented; }
    virtual HResult GetCount(int32_t* out) = 0;
    virtual HResult GetChoice(int32_t index, CZDIM* item, wchar_t** name, uint64_t* icon, uint32_t* value) = 0;
    virtual HResult GetSelected(int32_t* index, CZDIM* item, wchar_t** name, uint64_t* icon, uint32_t* value) = 0;
    virtual HResult Select(const CZDIM* item, const wchar_t* name) = 0;
};
class IqxConflictBrowseFileSystem : public IUnknown {  // a conflict that is solved by choosing a path
public:
    virtual HResult GetPaths(uint32_t* count, wchar_t*** out) = 0;
    virtual HResult GetPath(wchar_t** out) = 0;
    virtual HResult SetPath(const wchar_t* path) = 0;
};
class IqxProjectConflictRequiresRefresh : public IUnknown {
public:
    virtual HResult RequiresRefresh() = 0;  // 0: yes
    virtual HResult Refresh() = 0;
};
class IpcEnumConflict : public IUnknown {
public:
    virtual HResult Reset() = 0;
    virtual HResult Next(uint32_t count, IpcConflict** out, uint32_t* fetched) = 0;  // 1 at the end
};
constexpr InterfaceId kIpcConflictChoiceId = MakeInterfaceId(0xD0E87A1F, 0x1D4C, 0x4DCE, 0x83537AC08163FC63);
constexpr InterfaceId kIqxConflictBrowseFileSystemId = MakeInterfaceId(0xB9580B76, 0x1A33, 0x41BF, 0xA751DA59CEAB81BF);
constexpr InterfaceId kIqxProjectConflictRequiresRefreshId =
    MakeInterfaceId(0xD86379B4, 0xCA88, 0x4EA4, 0xBFB135D4C94DD532);

// Hears of the progress of a copy. The engine's observer also has IpcReport.
class IpcObserver : public IUnknown {
public:
    virtual HResult Observer3() = 0;
    virtual HResult Observer4() = 0;
    virtual HResult Observer5() = 0;
    virtual HResult Observer6() = 0;
    virtual HResult AddConflict(const CZDIM* first, uint64_t, const CZDIM* second) = 0;
    virtual HResult AddMessage(const wchar_t* text) = 0;
};
class IpcReport : public IUnknown {
public:
    virtual HResult Report(uint32_t level, const wchar_t* text) = 0;  // level 2: the text is an error
};
constexpr InterfaceId kIpcObserverId = MakeInterfaceId(0x6345B9DE, 0xF90E, 0x41A7, 0x87A30DB0297E5760);
constexpr InterfaceId kIpcReportId = MakeInterfaceId(0xE17F74CA, 0xF21E, 0x4AA8, 0x85FC110E5BD3CE80);

class IpcCopyOperation : public IUnknown {  // a copy that advances with each call of Poll
public:
    virtual HResult GetStepCount(uint32_t* out) = 0;
    virtual HResult GetCurrent(IUnknown** source, CZDIM* item, IUnknown** destination) = 0;  // 1: the copy is done
    virtual HResult Poll(IUnknown** source, CZDIM* item, IUnknown** destination, wchar_t** text) = 0;
};
class IpcCopier : public IUnknown {
public:
    virtual HResult Copier3() { return kHResultNotImplemented; }
    virtual HResult Copier4() { return kHResultNotImplemented; }
    virtual HResult Copier5() { return kHResultNotImplemented; }
    virtual HResult Copier6() { return kHResultNotImplemented; }
    virtual HResult GetItemInfo(const CZDIM* item, IpcExpertInfo** out) = 0;
    virtual HResult Copier8() { return kHResultNotImplemented; }
    virtual HResult Copier9() { return kHResultNotImplemented; }
    virtual HResult Copier10() { return kHResultNotImplemented; }
    virtual HResult EnumItems(const QXGuidType* experts, uint32_t count, IEnumZDIM** out, uint32_t* value) = 0;
    virtual HResult GetItemExpert(const CZDIM* item, IpcItemExpert** out) = 0;
    virtual HResult SetDestinationName(const wchar_t* name, uint32_t) = 0;
    virtual HResult SetDestination(IUnknown* destination) = 0;
    // Item: null for the conflicts of all items.
    virtual HResult EnumConflicts(const CZDIM* item, IpcEnumConflict** out) = 0;
    virtual HResult Copier16() { return kHResultNotImplemented; }
    virtual HResult CheckItems(IEnumZDIM* items, uint32_t, uint32_t* out, const QXGuidType* expert) = 0;
    virtual HResult StartCopy(IEnumZDIM* items, uint32_t, IpcObserver* observer, const QXGuidType* expert,
                              IpcCopyOperation** out) = 0;
    virtual HResult Copier19() { return kHResultNotImplemented; }
    virtual HResult Abort() = 0;
    virtual HResult End() = 0;
};
class IpcExpertManager : public IUnknown {
public:
    virtual HResult GetExpertInfo(QXGuidType expert, IpcExpertInfo** out) = 0;
    virtual HResult Manager4() { return kHResultNotImplemented; }
    virtual HResult Manager5() { return kHResultNotImplemented; }
    virtual HResult Manager6() { return kHResultNotImplemented; }
    virtual HResult Manager7() { return kHResultNotImplemented; }
    virtual HResult Manager8() { return kHResultNotImplemented; }
    virtual HResult Manager9() { return kHResultNotImplemented; }
    virtual HResult Manager10() { return kHResultNotImplemented; }
    // context: tells which items are copied; IqxProjectDeployContext, or a context of assemblies.
    virtual HResult CreateCopier(IUnknown* context, uint64_t, uint64_t, uint64_t, IpcCopier** out) = 0;
};
// extern "C" HResult CreateExpertMgr(IUnknown* const* experts, uint32_t count, void*, void*, IpcExpertManager** out);

class IqxProjectDeployContext : public IUnknown {
public:
    virtual HResult AddItem(const CZDIM* item) = 0;
    // The names and arrays in the records still belong to the context.
    virtual HResult GetItems(uint32_t* count, CZDIM** out) = 0;
    virtual HResult ContainsItem(const CZDIM* item) = 0;  // 0: yes
};
constexpr InterfaceId kIqxProjectDeployContextId = MakeInterfaceId(0x2442C2A6, 0xAAF0, 0x4387, 0xAA1210BF5FFC8D31);

// ---- The state of a copy, as its users see it. The objects may be used as long as the copy lives.

class IqxPocoConflictWrapper;
class IqxPocoItemWrapper : public IUnknown {
public:
    virtual HResult GetID(CZDIM* out) = 0;  // the name and the array in the record still belong to the item
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult GetImage(ImageData* out) = 0;
    virtual HResult GetIcon(uint32_t* out) = 0;
    virtual HResult GetState(uint32_t* out) = 0;
    virtual HResult GetConflicts(uint32_t* count, IqxPocoConflictWrapper*** out) = 0;
    virtual HResult GetParent(IqxPocoItemWrapper** out) = 0;
    virtual HResult GetChildren(uint32_t* count, IqxPocoItemWrapper*** out) = 0;
};
class IqxPocoConflictChoiceWrapper : public IUnknown {
public:
    virtual HResult GetIndex(uint32_t* out) = 0;
    virtual HResult GetItem(IqxPocoItemWrapper** out) = 0;
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult GetImage(ImageData* out) = 0;
    virtual HResult GetIcon(uint32_t* out) = 0;
};
class IqxPocoConflictWrapper : public IUnknown {  // TestState, HasChoices and the like answer 0 for yes and 1 for no
public:
    virtual HResult GetItem(IqxPocoItemWrapper** out) = 0;
    virtual HResult GetCode(uint32_t* out) = 0;
    virtual HResult GetKind(uint32_t* out) = 0;  // 2: solved by a path; 1: solved by one of its choices; 0: neither
    virtual HResult TestState() = 0;
    virtual HResult GetText(wchar_t** out) = 0;
    virtual HResult GetImage(ImageData* out) = 0;
    virtual HResult GetIcon(uint32_t* out) = 0;
    virtual HResult HasChoices() = 0;
    virtual HResult GetChoices(uint32_t* count, IqxPocoConflictChoiceWrapper*** out) = 0;
    virtual HResult GetSelectedChoice(IqxPocoConflictChoiceWrapper** out) = 0;
    virtual HResult SelectChoice(IqxPocoConflictChoiceWrapper* choice) = 0;
    virtual HResult GetBrowsePaths(uint32_t* count, wchar_t*** out) = 0;
    virtual HResult GetBrowsePath(wchar_t** out) = 0;
    virtual HResult SetBrowsePath(const wchar_t* path) = 0;
    virtual HResult RequiresRefresh() = 0;
    virtual HResult Refresh() = 0;
};
constexpr InterfaceId kIqxPocoItemWrapperId = MakeInterfaceId(0xD94FAC9C, 0x96C3, 0x4607, 0x811019A2C4051410);
constexpr InterfaceId kIqxPocoConflictWrapperId = MakeInterfaceId(0xD4124C48, 0x4F8F, 0x4EBB, 0x9818472BF5FBE90E);
constexpr InterfaceId kIqxPocoConflictChoiceWrapperId = MakeInterfaceId(0x6A15E684, 0x5E08, 0x4C55, 0xA47973EE9026390F);
