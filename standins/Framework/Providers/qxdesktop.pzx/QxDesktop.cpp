// The provider of "My Computer", the machine on which the engine runs: the target that every project has, and the
// context of its programs.
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <iterator>

#include "project/ComObject.h"
#include "project/ItemTypes.h"
#include "project/PluginModel.h"
#include "project/ProjectModel.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

constexpr QXGuidType kProvider = MakeGuid(0x6C0A1F57, 0x92D3, 0x4E0B, 0xB1E57A3C54D20F98);
constexpr wchar_t kTypeName[] = L"My Computer";

// Text as modules and the engine pass it: its length lies before it.
wchar_t* NewText(const wchar_t* text) {
    const auto length = static_cast<uint32_t>(std::wcslen(text));
    auto* const block = static_cast<char*>(std::malloc(sizeof length + (length + 1) * sizeof(wchar_t)));
    if (!block) return nullptr;
    std::memcpy(block, &length, sizeof length);
    std::memcpy(block + sizeof length, text, (length + 1) * sizeof(wchar_t));
    return reinterpret_cast<wchar_t*>(block + sizeof length);
}
HResult GiveGuids(const QXGuidType* guids, uint32_t count, QXGuidType** out, uint32_t* outCount) {
    *out = static_cast<QXGuidType*>(std::malloc(count * sizeof(QXGuidType)));
    *outCount = *out ? count : 0;
    if (*out) std::memcpy(*out, guids, count * sizeof(QXGuidType));
    return *out ? kHResultOK : kHResultNoMemory;
}
bool IsSame(const QXGuidType& a, const QXGuidType& b) {
    return !std::memcmp(&a, &b, sizeof a);
}

class Desktop : public IpzProvider5,
                public IqxItemTypeAttributes,
                public IqxProjectProvider,
                public IqxProjectContextCreator,
                public IqxProjectProviderEnvironmentSupport {
public:
    virtual ~Desktop() = default;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {
            FaceOf<Desktop, IpzProvider5>(kIpzProviderId),
            FaceOf<Desktop, IpzProvider5>(kIpzProvider2Id),
            FaceOf<Desktop, IpzProvider5>(kIpzProvider3Id),
            FaceOf<Desktop, IpzProvider5>(kIpzProvider4Id),
            FaceOf<Desktop, IpzProvider5>(kIpzProvider5Id),
            FaceOf<Desktop, IqxItemTypeAttributes>(kIqxItemTypeAttributesId),
            FaceOf<Desktop, IqxProjectProvider>(kIqxProjectProviderId),
            FaceOf<Desktop, IqxProjectContextCreator>(kIqxProjectContextCreatorId),
            FaceOf<Desktop, IqxProjectProviderEnvironmentSupport>(kIqxProjectProviderEnvironmentSupportId),
            kNoMoreFaces};
        return map;
    }

    HResult GetTypeList(QXGuidType** out, uint32_t* count) override {
        return GiveGuids(&kItemTypeThisMachine, 1, out, count);
    }
    HResult GetProviderInfo(ProviderInfo* info) override {
        if (!info) return kHResultNullPointer;
        *info = {};
        info->kind = 7;
        info->id = kProvider;
        return kHResultOK;
    }
    HResult GetItemTypeName(QXGuidType type, wchar_t** out) override {
        *out = IsSame(type, kItemTypeThisMachine) ? NewText(kTypeName) : nullptr;
        return *out ? kHResultOK : kHResultFail;
    }

    // It runs programs, shows children, may stand right below the project, and stays in its file.
    HResult GetTypeAttributes(QXGuidType type, uint32_t* count, QXGuidType** out) override {
        constexpr QXGuidType kAttributes[] = {MakeGuid(0x4FA7780A, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
                                              MakeGuid(0x4FA77801, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
                                              MakeGuid(0x4FA77805, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
                                              MakeGuid(0x4FA7780D, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
                                              MakeGuid(0x9AFDC2AC, 0xE9E6, 0x4C6D, 0x81665B9E78ED97AD)};
        if (!IsSame(type, kItemTypeThisMachine)) return kHResultFail;
        return GiveGuids(kAttributes, std::size(kAttributes), out, count);
    }

    HResult InitializeNewProject(IqxProjectItem* project) override { return AddTarget(project); }
    HResult InitializeOpenProject(IqxProjectItem* project) override { return AddTarget(project); }
    HResult ProjectLoaded(IqxProjectItem*) override { return kHResultOK; }
    HResult ProjectClosing(IqxProjectItem*) override { return kHResultOK; }
    HResult Reserved7() override { return kHResultOK; }
    HResult SetItemStates(IEnumZDIM*, uint32_t) override { return kHResultOK; }

    HResult CreateContexts(IqxProjectItem*, IqxProjectContextFactory* factory) override {
        InterfaceRef<IqxContext> context;
        return factory->CreateContext(nullptr, 0, 0, 0, 0, context.Var());
    }
    HResult SupportsEnvironment(uint32_t) override { return kHResultOK; }

private:
    // Projects of old releases, and those just made, may have none.
    static HResult AddTarget(IqxProjectItem* project) {
        InterfaceRef<IqxEnumProjectItem> targets;
        InterfaceRef<IqxProjectItem> target;
        uint32_t count = 0;
        if (!project->FindItemsByType(kItemTypeThisMachine, targets.Var()) && targets &&
            !targets->Next(1, target.Var(), &count) && count)
            return kHResultOK;
        return project->AddNewItem(kItemTypeThisMachine, kTypeName, 0, target.Var());
    }
};

}  // namespace

extern "C" __attribute__((visibility("default"))) HResult pzGetProvider(uint32_t, void** provider) {
    if (!provider) return kHResultNullPointer;
    IpzProvider* const made = NewComObject<Desktop>();
    *provider = static_cast<IUnknown*>(made);
    return kHResultOK;
}
