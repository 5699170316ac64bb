// A provider that offers programs what the engine's own has none of: new items, builds, a scan for devices.
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "project/ItemTypes.h"
#include "project/PluginPrograms.h"

namespace {

// The wizard offers kRack and kCard as new items, while kCategory is the type of item for which
// the provider hands the wizard out.
constexpr QXGuidType kProvider = MakeGuid(5, 6, 7, 8), kCategory = MakeGuid(9, 9, 9, 9), kRack = MakeGuid(1, 1, 1, 1),
                     kCard = MakeGuid(2, 2, 2, 2);

bool IsSame(const QXGuidType& a, const QXGuidType& b) {
    return !std::memcmp(&a, &b, sizeof a);
}
// The length in characters stands in four bytes before the text, and the result points behind it.
// With wchar_t of four bytes, "Rack" takes 4 + 5 * 4 = 24 bytes, and its length says 4, without
// the terminating zero. The block begins four bytes before the returned pointer, so that is the
// address to free.
wchar_t* NewText(const std::wstring& text) {  // as a WideStr
    auto* const block = static_cast<char*>(std::malloc(sizeof(uint32_t) + (text.size() + 1) * sizeof(wchar_t)));
    const auto size = static_cast<uint32_t>(text.size());
    std::memcpy(block, &size, sizeof size);
    std::memcpy(block + sizeof size, text.c_str(), (text.size() + 1) * sizeof(wchar_t));
    return reinterpret_cast<wchar_t*>(block + sizeof size);
}

// It stays as long as the process.
class Wizard final : public IpzCreateNewWizard5 {
public:
    HResult QueryInterface(const InterfaceId& id, void** out) override {
        // One base class means one address for all these interfaces, so the pointer needs no cast,
        // unlike in Provider.
        const bool isWizard = id == kIpzCreateNewWizardId || id == kIpzCreateNewWizard3Id ||
                              id == kIpzCreateNewWizard5Id || id == kIUnknownId;
        *out = isWizard ? this : nullptr;
        return *out ? kHResultOK : kHResultNoInterface;
    }
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }
    // The card comes before the rack that it belongs into, and a lid belongs to something that nobody has.
    HResult GetEntries(QXGuidType, uint32_t* count, NewItemEntry** out) override {
        *count = 3;
        *out = static_cast<NewItemEntry*>(std::calloc(*count, sizeof(NewItemEntry)));
        // Each entry is a name, its type and its parent's type. The rack's parent is all zeros,
        // which puts it at the top, and the lid's parent is no type that this list offers.
        const std::pair<const wchar_t*, std::pair<QXGuidType, QXGuidType>> kEntries[] = {
            {L"Card", {kCard, kRack}}, {L"Rack", {kRack, {}}}, {L"Lid", {MakeGuid(3, 3, 3, 3), MakeGuid(4, 4, 4, 4)}}};
        // The array and the three names are separate allocations that pass to the caller. Fields
        // that aren't set here stay zero from calloc.
        for (uint32_t i = 0; i < *count; i++) {
            (*out)[i].name = NewText(kEntries[i].first);
            (*out)[i].type = kEntries[i].second.first;
            (*out)[i].parent = kEntries[i].second.second;
        }
        return kHResultOK;
    }
    HResult GetProvider(IUnknown**) override { return kHResultFail; }
    // The 3 is a token: CreateItem accepts only this value, which shows that the caller passed on
    // what it got here.
    HResult PrepareItem(const CZDIM*, QXGuidType, uint64_t*, uint64_t* prepared) override {
        *prepared = 3;
        return kHResultOK;
    }
    HResult CreateItem(const CZDIM* parent, QXGuidType type, uint64_t prepared, CZDIM* out) override {
        // The id is written before the check, so a call that fails has changed it too.
        out->id = parent->id;  // an item that there is
        // Only a card can be made. A rack or a lid fails even with the right token, which gives
        // callers an entry that is offered but cannot be created.
        return IsSame(type, kCard) && prepared == 3 ? kHResultOK : kHResultFail;
    }
};

// Each base class is a part of the object with its own address and its own table of methods, which
// is why QueryInterface has to choose among them.
class Provider final : public IpzProvider5,
                       public IqxProjectProviderEnvironmentSupport,
                       public IqxProjectBind,
                       public IqxScannedIOProvider,
                       public IqxProjectBuildProvider2 {
public:
    // The inner cast moves the pointer to the part for the interface asked for; the outer one only
    // gives all branches one type. Casting this straight to void* would make callers use the
    // methods of another interface. kIUnknownId gives the same part as the provider ids, so the
    // object's identity is stable.
    HResult QueryInterface(const InterfaceId& id, void** out) override {
        const bool isProvider =
            id == kIpzProviderId || id == kIpzProvider2Id || id == kIpzProvider3Id || id == kIUnknownId;
        *out = isProvider ? static_cast<void*>(static_cast<IpzProvider5*>(this))
               : id == kIqxProjectProviderEnvironmentSupportId
                   ? static_cast<void*>(static_cast<IqxProjectProviderEnvironmentSupport*>(this))
               : id == kIqxProjectBindId           ? static_cast<void*>(static_cast<IqxProjectBind*>(this))
               : id == kIqxScannedIOProviderId     ? static_cast<void*>(static_cast<IqxScannedIOProvider*>(this))
               : id == kIqxProjectBuildProvider2Id ? static_cast<void*>(static_cast<IqxProjectBuildProvider2*>(this))
                                                   : nullptr;
        return *out ? kHResultOK : kHResultNoInterface;
    }
    // The counts don't change because the object is static in pzGetProvider.
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }
    HResult GetProviderInfo(ProviderInfo* info) override {
        *info = {};
        info->kind = 6;
        info->id = kProvider;
        return kHResultOK;
    }
    // The caller gets an allocated array of one type, the same one that CreateItemUIForItem
    // accepts.
    HResult GetTypeList(QXGuidType** out, uint32_t* count) override {
        *count = 1;
        *out = static_cast<QXGuidType*>(std::malloc(sizeof kCategory));
        **out = kCategory;
        return kHResultOK;
    }
    HResult CreateItemUIForItem(const CZDIM* item, IUnknown*, IUnknown*, IUnknown** out) override {
        static Wizard wizard;
        // For items of other types the result is 1 and the output isn't written, so callers must
        // look at the result before they use it.
        if (!IsSame(item->type, kCategory)) return 1;
        *out = static_cast<IpzCreateNewWizard5*>(&wizard);
        return kHResultOK;
    }
    // Also a kind of item that has no place in menus.
    HResult GetBindableTypes(wchar_t*** endings, QXGuidType** types, uint32_t* count) override {
        *count = 3;
        *endings = static_cast<wchar_t**>(std::malloc(3 * sizeof(wchar_t*)));
        *types = static_cast<QXGuidType*>(std::malloc(3 * sizeof(QXGuidType)));
        // Two endings, "rack" and "box", lead to the same type, while "card" leads to a type that
        // GetTypeList doesn't name.
        const std::pair<const wchar_t*, QXGuidType> kBound[] = {
            {L"rack", kCategory}, {L"card", kCard}, {L"box", kCategory}};
        // Ending and type belong together by their index. Both arrays and each text are allocated
        // on their own.
        for (uint32_t i = 0; i < 3; i++) {
            (*endings)[i] = NewText(kBound[i].first);
            (*types)[i] = kBound[i].second;
        }
        return kHResultOK;
    }
    // Binds nothing: the result is 1, as for a foreign type in CreateItemUIForItem, and the output
    // isn't written.
    HResult BindPath(const wchar_t*, uint32_t, IUnknown*, const wchar_t*, IUnknown**) override { return 1; }
    HResult SupportsEnvironment(uint32_t) override { return kHResultOK; }
    HResult BeginScan() override { return kHResultOK; }
    // BeginScan succeeds and this fails, so a caller meets the error only at the end of a scan.
    HResult EndScan() override { return kHResultFail; }
    HResult GetItemState(QXGuidType, uint32_t* out) override {
        *out = 42;
        return kHResultOK;
    }
    // One path comes back for each call, made from the path given: "x.vi" becomes "x.vi.built".
    // The array and the text are separate allocations.
    HResult GetPaths(IqxProjectItem*, const wchar_t*, const wchar_t* path, uint32_t* count, wchar_t*** out) override {
        *count = 1;
        *out = static_cast<wchar_t**>(std::malloc(sizeof(wchar_t*)));
        **out = NewText(std::wstring(path) + L".built");
        return kHResultOK;
    }
    HResult Build4() override { return kHResultNotImplemented; }
    // Leaves its outputs untouched, as GetTexts does, so GetPaths is the one source of build paths
    // here.
    HResult GetPathsAndState(IqxProjectItem*, const wchar_t*, const wchar_t*, uint32_t*, wchar_t***, uint32_t*,
                             wchar_t**) override {
        return kHResultNotImplemented;
    }
    HResult GetTexts(IqxProjectItem*, const wchar_t*, const wchar_t*, uint32_t*, BuildTextPair**) override {
        return kHResultNotImplemented;
    }
};

}  // namespace

// The explicit visibility keeps the function findable by name even if the module is built with
// hidden symbols.
extern "C" __attribute__((visibility("default"))) HResult pzGetProvider(uint32_t, void** out) {
    static Provider provider;
    *out = static_cast<IpzProvider5*>(&provider);
    return kHResultOK;
}
