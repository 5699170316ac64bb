// The provider for the items that every project has: VIs, libraries, folders, documents. The framework object treats it
// like the providers of modules that add types of their own.
#pragma once
#include "project/ChildValidation.h"
#include "project/ProjectModel.h"
#include "project/ProviderBase.h"

// Joins the base provider with the interfaces through which the framework asks about children,
// types and paths. An interface added here also needs a line in GetInterfaceMap, or a query
// through the map won't find it.
class CProjectQXProvider : public CpzProvider,
                           public IqxChildValidator,
                           public IqxItemTypeAttributes,
                           public IqxProjectBind2,
                           public IqxProjectProviderEnvironmentSupport,
                           public IqxProjectProvider,
                           public IqxProjectSavedForPrevious {
public:
    virtual ~CProjectQXProvider() = default;
    // These three stay pure, so the class can't be created directly. NewComObject supplies them in
    // pzGetProvider, which is why objects must be made through it.
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;
    // Static because the map describes the class and not one object. It is the same for all
    // providers of this class.
    static const InterfaceMapEntry* GetInterfaceMap();

    std::string GetStringByNumber(int32_t number) override;
    HResult CreateItemUIForItem(const CZDIM* item, IUnknown* outer, IUnknown* parent, IUnknown** out) override;
    HResult GetItemTypeName(QXGuidType type, wchar_t** out) override;

    // IqxChildValidator. The reason of a refusal is recorded at the project's site.
    HResult CanAddChildOfType(uint64_t, QXGuidType type, IUnknown* parent) override;
    // A result of 1 refuses and 0 allows, also when one of the two objects is not a known item.
    HResult CanMoveChild(IUnknown* parent, IUnknown* item, uint32_t flags) override;
    HResult ValidateNewItem(const wchar_t* name, QXGuidType type, IUnknown* parent, const wchar_t* path) override;
    HResult ValidateExistingItem(IUnknown* parent, IUnknown* item, uint32_t flags, uint64_t) override;
    HResult Validate7(IUnknown*, uint64_t, uint64_t) override { return kHResultFail; }
    HResult FilterChildType(QXGuidType type, IUnknown* item, IUnknown* caller, uint32_t* out) override;

    HResult GetTypeAttributes(QXGuidType type, uint32_t* count, QXGuidType** out) override;
    // The caller owns the arrays and the text in them, and frees them.
    HResult GetBindableTypes(wchar_t*** extensions, QXGuidType** types, uint32_t* count) override;
    HResult BindPath(const wchar_t* path, uint32_t kind, IUnknown* item, const wchar_t* defaultExtension,
                     IUnknown** out) override;
    // Has no type to give for a single extension, so it answers 1 and leaves out untouched.
    HResult GetExtensionType(const wchar_t*, QXGuidType* out) override { return out ? 1 : kHResultNullPointer; }
    HResult SupportsEnvironment(uint32_t) override { return kHResultOK; }
    // This provider needs no preparation or cleanup with the project, so these notices just
    // succeed.
    HResult InitializeNewProject(IqxProjectItem*) override { return kHResultOK; }
    HResult InitializeOpenProject(IqxProjectItem*) override { return kHResultOK; }
    HResult ProjectLoaded(IqxProjectItem*) override { return kHResultOK; }
    HResult ProjectClosing(IqxProjectItem*) override { return kHResultOK; }
    HResult Reserved7() override { return kHResultOK; }
    HResult SetItemStates(IEnumZDIM* items, uint32_t state) override;
    // Changes the project that is passed, so it has to run before the project is written.
    HResult SaveForPrevious(uint32_t version, IUnknown* project) override;

    HResult Contribute(IEnumZDIM* items, IpzMenuSite* site, uint64_t flags) override;
    HResult ExecuteBatchCommand(IEnumZDIM*, uint64_t, uint64_t, CommandIdentity command) override;

protected:
    QXGuidType GetProviderID() const override;
    void ListTypes(std::vector<QXGuidType>* types) override;

private:
    // Turns a refusal into the 0 or 1 that the validator methods return, and records its reason on
    // the way.
    HResult Answer(ChildRefusal refusal);
};
