/*
 * Collects which modules can make items of which files, and uses that to add files to a project.
 * The constructor asks the providers once and sorts their answers by ending; GetFilter and
 * FindBindingsForFile then only read that map. AddFile prefers the engine's own type for a file
 * and turns to a module only for plain documents.
 */
#include "project/FileBindings.h"

#include <algorithm>
#include <set>

#include "linker/CloseOperation.h"
#include "project/ComObject.h"
#include "project/ItemTypeRecord.h"
#include "project/ProjectItem.h"
#include "project/ProjectObjectFactory.h"
#include "project/ProjectTexts.h"
#include "project/Providers.h"

using zd::pemso::WideString;

// The set holds a provider once even if it serves several categories; otherwise its bindings would
// be entered repeatedly. Categories that can't be queried are skipped.
static std::set<QXGuidType, LessGuid> ProvidersFor(IpzOrvel4& framework, const std::vector<QXGuidType>& types) {
    std::set<QXGuidType, LessGuid> all;
    for (const QXGuidType& type : types) {
        GuidArray some;
        if (framework.GetProvidersForCategory(&type, 1, &some.guids, &some.count) >= 0)
            all.insert(some.begin(), some.end());
    }
    return all;
}

AddFilesBindingMap::AddFilesBindingMap(CProjectItem& item) {
    // Without a framework the map stays empty: the filter is then empty and no file finds a
    // module.
    if (!item.GetOrvel()) return;
    const auto framework = InterfaceRef<IpzOrvel4>::Share(item.GetOrvel());
    const std::vector<QXGuidType> types = ListNewItemCategories(item, NewItemLists::kMenu);
    for (const QXGuidType& id : ProvidersFor(*framework.Get(), types)) {
        InterfaceRef<IUnknown> provider;
        if (framework->GetProviderByID(id, provider.Var()) < 0) continue;
        const InterfaceRef module(QueryFor<IqxProjectBind>(provider.Get(), kIqxProjectBindId));
        GuidArray bound;
        wchar_t** texts = nullptr;
        if (!module || module->GetBindableTypes(&texts, &bound.guids, &bound.count) < 0 || !texts) continue;
        const std::vector<std::string> endings = TakeTexts(texts, bound.count);
        for (size_t i = 0; i < endings.size(); i++) {
            const auto isIt = [&](const QXGuidType& type) { return QXGuidEqual(type, bound.guids[i]); };
            // Keeps only types that can be created below this item. Bindings of one ending stand
            // in the order of the providers' GUIDs, which decides the module that AddFile takes.
            if (std::ranges::any_of(types, isIt))
                m_byEnding[zd::pemso::Utf8String(endings[i].c_str()).ToWide()].push_back(
                    {InterfaceRef<IqxProjectBind>::Share(module.Get()), bound.guids[i]});
        }
    }
}

std::string AddFilesBindingMap::GetFilter() const {
    std::string filter;
    for (const auto& [ending, bindings] : m_byEnding)
        if (!ending.IsEmpty()) filter += (filter.empty() ? "*." : ";*.") + Utf8FromWide(ending.CStr());
    // The empty ending is left out of the loop so that "*.*" comes last.
    if (m_byEnding.contains(WideString())) filter += filter.empty() ? "*.*" : ";*.*";
    return filter;
}

const std::vector<AddFilesBindingMap::Binding>* AddFilesBindingMap::FindBindingsForFile(const std::string& name,
                                                                                        const std::string& usualEnding,
                                                                                        bool* takesAny) const {
    const size_t dot = name.rfind('.');
    // Only the part after the last dot counts: "a.tar.gz" is looked up as "gz". A name that ends
    // in a dot has an empty ending and goes straight to the modules for any file.
    const std::string ending = dot == std::string::npos ? usualEnding : name.substr(dot + 1);
    auto found = m_byEnding.find(zd::pemso::Utf8String(ending.c_str()).ToWide());
    const bool isOwn = !ending.empty() && found != m_byEnding.end();
    if (!isOwn) found = m_byEnding.find(WideString());
    if (takesAny) *takesAny = !isOwn && found != m_byEnding.end();
    return found == m_byEnding.end() ? nullptr : &found->second;
}

MgErr AddFile(CProjectItem& parent, const PathRef& path, const AddFilesBindingMap& bindings, CProjectItem** out) {
    *out = nullptr;
    if (!path.IsAPath() || !path.Depth()) return kErrBadArg;
    const AutoCloseOperation closing;
    // ResolveItemLinkObj may ask the user, and the parent may be gone afterwards; this pointer
    // shows it.
    const std::shared_ptr<CProjectItem*> life = parent.GetLife();
    const QXGuidType type = GetItemTypeForPath(path);
    if (const MgErr err = ResolveItemLinkObj(parent, path, type)) return err;
    if (!*life) return kErrBadArg;
    bool takesAny = false;
    const auto* const modules = bindings.FindBindingsForFile(path.ElementName(), "vi", &takesAny);
    // A module decides only if the engine sees a mere document and the module names that very
    // ending. Modules that take any file don't count here.
    const bool isKnown = !QXGuidEqual(type, kItemTypeDocument) || !modules || takesAny;
    return isKnown ? parent.AddItemForPath(path, out)
                   : parent.AddItem(modules->front().type, path.ElementName(), path, out);
}
