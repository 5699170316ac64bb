/*
 * Finds the provider modules, asks each for its provider object and keeps a record of those that
 * suit the environment. Lookup by GUID and enumeration by kind both call CacheProviders first, so
 * the folders are read at the first question and once only. Afterwards both work on the list of
 * records alone. What they give out are copies, whose texts are allocated anew for the receiver.
 */
#include "project/ProjectRegistrar.h"

#include <algorithm>
#include <cwchar>

#include "archives/PseudoPaths.h"
#include "context/ContextService.h"
#include "context/LogicalFolders.h"
#include "extcode/ExternalCode.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "project/ComObject.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/InterfaceRef.h"
#include "wuq_shared/String.h"

using GetProvider = HResult (*)(uint32_t fresh, void** out);

static std::vector<PathRef> GetSearchFolders() {
    std::vector<PathRef> folders;
    // A readable list in the settings replaces the default folder; the two aren't combined.
    if (ReadFolderList("projectProviderSearchPaths", &folders)) return folders;
    const QXContext* const context = GetMainContext();
    return ResolvePseudoFolder(CreatePseudoPath(kPseudoResource, "Framework", "Providers"),
                               context ? context->GetNumber() : 0);
}

CProjectRegistrar::CProjectRegistrar(Environment environment)
    : m_environment(environment), m_folders(GetSearchFolders()) {}

const InterfaceMapEntry* CProjectRegistrar::GetInterfaceMap() {
    static const InterfaceMapEntry map[] = {FaceOf<CProjectRegistrar, IpzsRegistrar>(kIpzsRegistrarId), kNoMoreFaces};
    return map;
}

HResult CProjectRegistrar::CacheProviders() {
    // The flag is set before the scan, so a scan that fails isn't repeated: later calls succeed
    // and work with the records that were found.
    if (std::exchange(m_isScanned, true)) return kHResultOK;
    bool hasProxy = false, hasDesktop = false;
    for (const PathRef& folder : m_folders) {
        FolderNames names = ReadFolder(folder);
        // Sorting fixes the order of the records within a folder, whatever order the disk gives.
        // It matters to GetComponentInfo, which takes the first record with a GUID, and to
        // enumeration.
        std::ranges::sort(names.files);
        for (const std::string& name : names.files) {
            // Looks at the last dot, so "a.b.pzx" counts as a module. Upper and lower case are the
            // same.
            const size_t dot = name.rfind('.');
            if (dot == std::string::npos || !StdStringCaseEqual(name.substr(dot), ".pzx")) continue;
            // These two note that the files are there, not that they load or give a provider. They
            // may lie in different folders.
            hasProxy |= StdStringCaseEqual(name, "QxProjectProxy.pzx");
            hasDesktop |= StdStringCaseEqual(name, "qxdesktop.pzx");
            // This module needs the first setting on and the second one off.
            if (StdStringCaseEqual(name, "pzQxProvider.pzx") &&
                (!GetSetting("enableVIBasedProviders") || GetSetting("skipLoadingProjectProviderInBlackList")))
                continue;
            PathRef path = folder;
            path.Append(name);
            AddModule(path);
        }
    }
    return hasProxy && hasDesktop ? kHResultOK : kHResultFail;
}

// Gives an empty reference when the file doesn't load, has no entry point or its entry point
// fails.
static InterfaceRef<IUnknown> AskModule(const PathRef& path) {
    InterfaceRef<IUnknown> provider;
    AutoPath file(path);
    ExtLib_t* library = nullptr;
    ExtProc entry = nullptr;
    if (LoadExternalLibByPath(file.Get(), &library, nullptr)) return provider;
    // Tries the decorated name that 32-bit stdcall exports carry, then the plain one. A nonzero
    // result is a failure, so it gives up after both have failed.
    if (LoadExternalFunc("_pzGetProvider@8", library, &entry) && LoadExternalFunc("pzGetProvider", library, &entry))
        return provider;
    void* object = nullptr;
    if (reinterpret_cast<GetProvider>(entry)(0, &object) >= 0) provider.Reset(static_cast<IUnknown*>(object));
    return provider;
}

// Environment 0, which is kEditsProjects, takes every provider. For another one the provider must
// have the interface and answer 0.
static bool Supports(IUnknown* provider, uint32_t environment) {
    if (!environment) return true;
    const InterfaceRef its(
        QueryFor<IqxProjectProviderEnvironmentSupport>(provider, kIqxProjectProviderEnvironmentSupportId));
    return its && !its->SupportsEnvironment(environment);
}

void CProjectRegistrar::AddModule(const PathRef& path) {
    const InterfaceRef<IUnknown> object = AskModule(path);
    const InterfaceRef provider(QueryFor<IpzProvider2>(object.Get(), kIpzProvider2Id));
    if (!provider) return;
    ProviderInfo info = {};
    // Just the kinds 6 and 7 are recorded; a provider of another kind is passed over without an
    // error.
    const bool isKnown = provider->GetProviderInfo(&info) >= 0 && (info.kind == 6 || info.kind == 7);
    if (isKnown && Supports(object.Get(), m_environment))
        m_records.push_back({info.kind,
                             info.id,
                             Utf8FromWide(info.name),
                             path.ToString(),
                             info.value,
                             {info.value48, info.value56, info.value60}});
    // The record has its own copy of the name by now, and its module is the path that was loaded.
    // Both texts are freed for refused providers too.
    ZDFree(info.name);
    ZDFree(info.module);
}

// A terminated text from malloc; it has no header as a WideStr has.
static wchar_t* CopyText(const std::string& text) {
    return wcsdup(zd::pemso::Utf8String(text.data(), static_cast<uint32_t>(text.size())).ToWide().CStr());
}

// Clears the output first, so an empty name leaves a null pointer there. The module text is always
// asked for.
HResult CProjectRegistrar::CopyRecord(const Record& record, ComponentInfo* out) {
    *out = {};
    out->size = sizeof *out;
    out->kind = record.kind;
    out->id = record.id;
    out->value = record.value;
    out->value56 = record.values[0];
    out->value64 = record.values[1];
    out->value68 = record.values[2];
    return TryMgErr([&] {
        if (!record.name.empty()) out->name = CopyText(record.name);
        out->module = CopyText(record.module);
    })
               ? kHResultNoMemory
               : kHResultOK;
}

HResult CProjectRegistrar::GetComponentInfo(QXGuidType provider, ComponentInfo* out) {
    if (!out) return kHResultNullPointer;
    *out = {};
    // The call that triggers the scan fails if a required module is missing, even if this provider
    // was found.
    if (CacheProviders() < 0) return kHResultFail;
    const auto isIt = [&](const Record& one) { return QXGuidEqual(one.id, provider); };
    const auto found = std::ranges::find_if(m_records, isIt);
    return found == m_records.end() ? kHResultFail : CopyRecord(*found, out);
}

namespace {

// Walks the registrar's records and delivers those of one kind. It shares ownership of the
// registrar, so the records outlast the caller's own reference to that.
class CProjectEnumComponent : public IpzsEnumComponent {
public:
    CProjectEnumComponent(CProjectRegistrar& registrar, uint32_t kind)
        : m_registrar(InterfaceRef<CProjectRegistrar>::Share(&registrar)), m_kind(kind) {}
    virtual ~CProjectEnumComponent() = default;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {FaceOf<CProjectEnumComponent, IpzsEnumComponent>(kIpzsEnumComponentId),
                                                kNoMoreFaces};
        return map;
    }
    // Continues where the last call stopped. With the kinds 6, 7, 6 and m_kind 6, a call for two
    // delivers the first and third record, leaves m_next at 3 and returns 0. The next call
    // delivers none.
    HResult Next(uint32_t count, ComponentInfo* out, uint32_t* fetched) override {
        const auto& records = m_registrar->GetRecords();
        uint32_t delivered = 0;
        for (; delivered < count && m_next < records.size(); m_next++)
            if (records[m_next].kind == m_kind) CProjectRegistrar::CopyRecord(records[m_next], &out[delivered++]);
        if (fetched) *fetched = delivered;
        // True becomes 1, the COM answer for fewer elements than asked for; a full delivery gives
        // 0.
        return delivered < count;
    }
    HResult Skip(uint32_t) override { return kHResultNotImplemented; }
    HResult Reset() override { return kHResultNotImplemented; }
    HResult Clone(IpzsEnumComponent**) override { return kHResultNotImplemented; }

private:
    const InterfaceRef<CProjectRegistrar> m_registrar;
    const uint32_t m_kind;
    size_t m_next = 0;
};

}  // namespace

HResult CProjectRegistrar::EnumComponents(uint32_t kind, IpzsEnumComponent** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // Just negative results stop here, with the output still null.
    if (const HResult result = CacheProviders(); result < 0) return result;
    *out = NewComObject<CProjectEnumComponent>(*this, kind);
    return kHResultOK;
}
