/*
 * Shows a loaded project document to modules through COM interfaces. The project and its items are
 * thin wrappers around elements of the document, and a shared template holds what both can do:
 * names, lists of children and searches. All of them share a pointer to the project that Close
 * sets to null, by which wrappers that live longer find out that the document may no longer be
 * used. Searches walk the tree with one cached wrapper per element, while the other lookups make a
 * new wrapper each time. Making the first wrapper of a variable also registers that variable, and
 * the project releases the handle when it closes.
 */
#include "project/RTProject.h"

#include <algorithm>
#include <cstdlib>

#include "libraries/ItemTypeNames.h"
#include "libraries/ProjectData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "project/ItemIdentifiers.h"
#include "project/ProjectDataFace.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "tdcore/QXData.h"
#include "variable/VariableManager.h"
#include "wuq_shared/osdep/WideStr.h"

// Positive, so tests for a negative result let it pass: it means "no match" or "fewer than asked",
// not an error. Select functions use it, like any positive value, for items that aren't wanted.
constexpr HResult kHResultNothing = 1;

// Lists of items.

namespace {

// Lists the children of an element; makes a new item for each that is asked for.
class CRTEnumProjectItem : public OnlyList<IqxEnumProjectItem, kIqxEnumProjectItemId> {
public:
    CRTEnumProjectItem(std::shared_ptr<CRTProject*> project, CProjectDataItem::List children)
        : m_life(std::move(project)), m_children(std::move(children)) {}
    HResult Next(uint32_t count, IqxProjectItem** out, uint32_t* fetched) override {
        if (fetched) *fetched = 0;
        if (count && !out) return kHResultNullPointer;
        // The list may outlive the project. It holds the shared pointer, not the project itself,
        // so this has to be tested in each call.
        if (!*m_life) return kHResultFail;
        uint32_t given = 0;
        for (; given < count && m_next < m_children->size(); given++) {
            const HResult result = (*m_life)->MakeItemFace((*m_children)[m_next], &out[given]);
            // All or nothing: the wrappers made so far in this call are released and their places
            // set to null, so a caller that sees the failure has nothing to release.
            if (result) {
                while (given) std::exchange(out[--given], nullptr)->Release();
                return result;
            }
            m_next++;
        }
        if (fetched) *fetched = given;
        // With 5 asked for and 3 left, the caller gets 3 items, fetched is 3 and the result is
        // kHResultNothing.
        return given == count ? kHResultOK : kHResultNothing;
    }
    HResult Skip(uint32_t count) override {
        const size_t left = m_children->size() - m_next;
        // Never moves past the end: skipping 10 with 4 left moves by 4.
        m_next += std::min<size_t>(count, left);
        return count < left ? kHResultOK : kHResultNothing;
    }
    HResult Reset() override {
        m_next = 0;
        return kHResultOK;
    }

private:
    const std::shared_ptr<CRTProject*> m_life;
    const CProjectDataItem::List m_children;
    size_t m_next = 0;
};

// Lists items that have been collected before.
class CqxEnumProjectItem : public OnlyList<IqxEnumProjectItem, kIqxEnumProjectItemId> {
public:
    // The list owns a reference to each item, so the items stay alive as long as it does, whatever
    // happens to the project's cache.
    explicit CqxEnumProjectItem(std::vector<InterfaceRef<IqxProjectItem>> items) : m_items(std::move(items)) {}
    HResult Next(uint32_t count, IqxProjectItem** out, uint32_t* fetched) override {
        uint32_t passed = 0;
        // Each item that is handed out gets a reference of its own, which the caller must release.
        // Without an output array, as in Skip, only the position moves.
        for (; passed < count && m_next < m_items.size(); passed++, m_next++)
            if (out) out[passed] = InterfaceRef<IqxProjectItem>::Share(m_items[m_next].Get()).Detach();
        if (fetched) *fetched = passed;
        return passed == count ? kHResultOK : kHResultNothing;
    }
    HResult Skip(uint32_t count) override { return Next(count, nullptr, nullptr); }
    HResult Reset() override {
        m_next = 0;
        return kHResultOK;
    }

private:
    const std::vector<InterfaceRef<IqxProjectItem>> m_items;
    size_t m_next = 0;
};

using FoundItems = std::vector<InterfaceRef<IqxProjectItem>>;

// Searches below an element. select answers 0 for items that are wanted; it may clear its flag to skip everything below
// an item. It may belong to a module, and close the project.
template <class Select>
HResult Walk(const std::shared_ptr<CRTProject*>& project, const CProjectDataItem& above, bool onlyFirst,
             const Select& select, FoundItems* found) {
    // Visits an item before those below it, in the order of the document: for A with the children
    // A1 and A2, followed by B, the order is A, A1, A2, B. The local list also keeps the elements
    // alive while select runs.
    const CProjectDataItem::List children = above.GetChildren();
    for (const CProjectDataItem::Ref& child : *children) {
        CRTProjectItem* cached = nullptr;
        // Tested for each child, since select may have closed the project in the turn before.
        if (!*project) return kHResultFail;
        if (const HResult result = (*project)->FindCachedItem(child, &cached); result < 0) return result;
        // The cache only lends its pointer. This reference keeps the wrapper alive if select
        // closes the project, which empties the cache.
        const auto item = InterfaceRef<CRTProjectItem>::Share(cached);
        uint32_t descends = 1;
        const HResult answer = select(*item.Get(), &descends);
        // The particular error of a selector isn't passed on; callers see kHResultFail.
        if (answer < 0) return kHResultFail;
        if (!answer) {
            found->push_back(InterfaceRef<IqxProjectItem>::Share(item.Get()));
            if (onlyFirst) return kHResultOK;
        }
        // Not tied to the answer: items below one that was found are searched too, unless select
        // has cleared the flag.
        if (descends && child->HasChildren()) {
            if (const HResult result = Walk(project, *child, onlyFirst, select, found); result < 0) return result;
            // Carries the end of the search up through all levels. Without it, the levels above
            // would go on and collect more than one item.
            if (onlyFirst && !found->empty()) return kHResultOK;
        }
    }
    return kHResultOK;
}

}  // namespace

// The functions that projects and items share.

template <class Face>
HResult RTItemFace<Face>::NotImplemented() {
    DbgMsg(kDWarnInternal) << "Not implemented";
    return kHResultNotImplemented;
}
template <class Face>
HResult RTItemFace<Face>::GetName(wchar_t** out) {
    return GetOpenProject() ? GiveWideStr(m_element->GetName(), out) : kHResultFail;
}
template <class Face>
HResult RTItemFace<Face>::GetURL(wchar_t** out) {
    std::string url;
    if (!out) return kHResultNullPointer;
    if (!GetOpenProject()) return kHResultFail;
    const HResult result = m_element->GetURL(&url);
    return result ? result : GiveWideStr(url, out);
}
template <class Face>
HResult RTItemFace<Face>::EnumChildren(IqxEnumProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // The output is already null at this point, so a closed project leaves no stale pointer with
    // the caller.
    if (!GetOpenProject()) return kHResultFail;
    *out = NewComObject<CRTEnumProjectItem>(m_life, m_element->GetChildren());
    return kHResultOK;
}

static HResult GiveList(FoundItems found, IqxEnumProjectItem** out) {
    // An exception must not cross the COM boundary, so it is turned into a result here. The output
    // was set to null by the callers and stays so on failure.
    return TryMgErr([&] { *out = NewComObject<CqxEnumProjectItem>(std::move(found)); }) ? kHResultNoMemory : kHResultOK;
}

// Finds the first match.
template <class Face>
template <class Work>
HResult RTItemFace<Face>::Search(const void* asked, IqxProjectItem** out, Work select) {
    if (out) *out = nullptr;
    if (!asked || !out) return kHResultNullPointer;
    FoundItems found;
    // An own reference to the starting element, because a selector may close the project or
    // release this wrapper during the walk.
    const CProjectDataItem::Ref above = m_element;
    const HResult result = GetOpenProject() ? Walk(m_life, *above, true, select, &found) : kHResultFail;
    // A failure is passed on as it is; a walk that simply finds nothing gives kHResultNothing and
    // a null output.
    if (result < 0 || found.empty()) return result < 0 ? result : kHResultNothing;
    *out = found.front().Detach();
    return kHResultOK;
}
template <class Face>
HResult RTItemFace<Face>::FindItem(IqxProjectItemSelector* selector, IqxProjectItem** out) {
    // The module's answer goes straight to Walk: 0 takes the item, a positive value passes over it
    // and a negative one ends the search.
    return Search(selector, out,
                  [selector](CRTProjectItem& item, uint32_t* descends) { return selector->Select(&item, descends); });
}
template <class Face>
HResult RTItemFace<Face>::FindItemByName(const wchar_t* name, IqxProjectItem** out) {
    // A null name is treated as an empty one, so it searches for an item without a name instead of
    // failing.
    const wchar_t* const wanted = name ? name : L"";
    return Search(wanted, out, [wanted](const CRTProjectItem& item, uint32_t*) -> HResult {
        WideStrHolder text;
        text.Attach(NewWideStr(item.GetDataItem()->GetName()), true);
        // The comparison becomes 0 for a match and 1 otherwise, as Walk expects. Passing on its
        // raw result could give a negative value, which would end the search as a failure.
        return WideStrCompareNoCase(text.Get(), wanted) != 0;
    });
}
template <class Face>
HResult RTItemFace<Face>::FindItemByQualifiedName(const QualifiedNameRecord* name, IqxProjectItem** out) {
    return Search(name, out, [name](const CRTProjectItem& item, uint32_t*) -> HResult {
        // Only a name of exactly one part and without a path can match. Anything else is refused
        // for each item, so the search ends with kHResultNothing rather than an error.
        if (name->count != 1 || !name->names || (name->path && *name->path)) return kHResultNothing;
        WideStrHolder text;
        text.Attach(NewWideStr(item.GetDataItem()->GetName()), true);
        return CompareWide(text.Get(), name->names[0]) != 0;
    });
}
template <class Face>
HResult RTItemFace<Face>::FindItems(IqxProjectItemSelector* selector, IqxEnumProjectItem** out) {
    if (out) *out = nullptr;
    if (!selector || !out) return kHResultNullPointer;
    if (!GetOpenProject()) return kHResultFail;
    FoundItems found;
    const CProjectDataItem::Ref above = m_element;
    const auto select = [selector](CRTProjectItem& item, uint32_t* descends) {
        return selector->Select(&item, descends);
    };
    // Collects all matches, on all levels. If the walk fails midway, those found so far are
    // released and no list is made.
    const HResult result = Walk(m_life, *above, false, select, &found);
    return result < 0 ? result : GiveList(std::move(found), out);
}
template <class Face>
HResult RTItemFace<Face>::FindItemsByType(QXGuidType type, IqxEnumProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (!GetOpenProject()) return kHResultFail;
    FoundItems found;
    const auto select = [&type](const CRTProjectItem& item, uint32_t*) -> HResult {
        // Negated, since 0 is the answer for a wanted item.
        return !QXGuidEqual(item.GetType(), type);
    };
    const HResult result = Walk(m_life, *m_element, false, select, &found);
    return result < 0 ? result : GiveList(std::move(found), out);
}

static HResult GiveIdentity(const QXGuidType& type, const QXGuidType& id, CZDIM* out) {
    ItemIdentifier::Clear(out);
    // The record is cleared before this test, so that on failure the caller finds an empty
    // identity and not an old one.
    if (QXGuidEqual(type, *QXGuidNull())) return kHResultFail;
    out->type = type;
    out->id = id;
    return kHResultOK;
}
static HResult GiveNumber(uint32_t value, uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = value;
    return kHResultOK;
}

// The project.

CRTProject::CRTProject(std::shared_ptr<CProjectData> document, IpzOrvel4* orvel)
    : m_document(std::move(document)), m_orvel(orvel) {
    // Holds a bare pointer, so the wrappers that share it don't keep the project alive. They only
    // see when it is gone.
    m_life = std::make_shared<CRTProject*>(this);
    m_element = m_document->GetRootItem();
}
CRTProject::~CRTProject() {
    Close();
}
void CRTProject::Close() {
    // Makes a second call harmless, since the destructor calls this again after an explicit close.
    // The pointer is set to null before the rest, so anything that runs during the cleanup already
    // finds the project closed.
    if (!*m_life) return;
    *m_life = nullptr;
    // The numbers in the elements are places in m_items. The document is shared and may live on,
    // and a number left behind would then point into an emptied list.
    for (const InterfaceRef<CRTProjectItem>& item : m_items) item->GetDataItem()->SetUserData(0);
    // The member is already empty while the old wrappers are released, so no code that runs during
    // their release sees a half-cleared cache.
    std::exchange(m_items, {});
    // Each handle is released under its own guard, so an exception for one doesn't keep the others
    // from being released.
    for (const uint32_t handle : std::exchange(m_variables, {}))
        TryMgErr([&] { zd::variable::VariableManager::Instance().Release(handle); });
    m_orvel = nullptr;
}

const InterfaceMapEntry* CRTProject::GetInterfaceMap() {
    static const InterfaceMapEntry map[] = {FaceOf<CRTProject, IqxProject>(kIqxProjectId),
                                            FaceOf<CRTProject, ILibraryExtension>(kILibraryExtensionId), kNoMoreFaces};
    return map;
}

HResult CRTProject::MakeItem(const CProjectDataItem::Ref& element, CRTProjectItem** out) const {
    *out = nullptr;
    InterfaceRef<CRTProjectItem> made;
    if (TryMgErr([&] { made.Reset(NewComObject<CRTProjectItem>(m_life, element)); })) return kHResultNoMemory;
    // An element that can't be set up gets no wrapper: the new object is released on return, and
    // the output stays null.
    if (made->Initialize()) return kHResultFail;
    *out = made.Detach();
    return kHResultOK;
}
HResult CRTProject::MakeItemFace(const CProjectDataItem::Ref& element, IqxProjectItem** out) const {
    CRTProjectItem* item = nullptr;
    const HResult result = MakeItem(element, &item);
    *out = item;
    return result;
}
HResult CRTProject::FindCachedItem(const CProjectDataItem::Ref& element, CRTProjectItem** out) {
    // The element itself remembers its wrapper as place + 1, so that 0 can mean "none yet". The
    // third wrapper is stored as 3 and found at m_items[2]. Entries may thus not be removed or
    // reordered while the project is open.
    const uint64_t place = element->GetUserData();
    if (place) {
        *out = m_items[place - 1].Get();
        return kHResultOK;
    }
    InterfaceRef<CRTProjectItem> made;
    // A failure leaves no trace in the cache, so the next search tries this element again.
    if (const HResult result = MakeItem(element, made.Var())) return result;
    *out = made.Get();
    m_items.push_back(std::move(made));
    // Must follow the push_back, as the new size is the number of the entry just added. The
    // caller's pointer is borrowed from the cache and has no reference of its own.
    element->SetUserData(m_items.size());
    return kHResultOK;
}

HResult CRTProject::GetProject(IqxProject** out) {
    return QueryInterface(kIqxProjectId, reinterpret_cast<void**>(out));
}
HResult CRTProject::GetIM(CZDIM* out) {
    if (!out) return kHResultNullPointer;
    if (!GetOpenProject()) return kHResultFail;
    return GiveIdentity(GetItemTypeFromName(m_element->GetType()), m_element->GetID(), out);
}
HResult CRTProject::GetParent(IqxProjectItem** out) {
    if (out) *out = nullptr;
    // A project has no parent, which isn't a failure: the output is null and the result positive.
    return out ? kHResultNothing : kHResultNullPointer;
}
HResult CRTProject::FindItemByGUID(QXGuidType id, IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (!GetOpenProject()) return kHResultFail;
    CProjectDataItem* const element = m_document->FindItemByID(id);
    // Makes a new wrapper each time, so two calls for the same id give different objects. Compare
    // items by their identity, not by pointer.
    return element ? MakeItemFace(element->shared_from_this(), out) : kHResultNothing;
}
HResult CRTProject::IsProject(uint32_t* out) {
    return GiveNumber(1, out);
}
HResult CRTProject::IsNotDefaultProject(uint32_t* out) {
    return GiveNumber(0, out);
}
HResult CRTProject::GetPropertyBag(IqxProjectPropertyBag** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return GetOpenProject() ? NewElementPropertyBag(m_document, m_element, out) : kHResultFail;
}
HResult CRTProject::DeferNotify(IqxProjectItemNotifyCookie** out) {
    // Nothing is deferred, and the call still succeeds. The caller must expect a null cookie along
    // with the good result.
    if (out) *out = nullptr;
    return kHResultOK;
}
HResult CRTProject::GetLinkName(wchar_t** out) {
    if (!out) return kHResultNullPointer;
    return GetOpenProject() ? GiveWideStr(m_document->GetURL(), out) : kHResultFail;
}
HResult CRTProject::GetProjectData(IqxProjectData** out) {
    return GiveProjectDataFace(GetOpenProject() ? m_document : nullptr, out);
}
HResult CRTProject::SetFilePath(const char* path) {
    if (!path) return kHResultNullPointer;
    return GetOpenProject() ? m_document->SetURL(path) : kHResultFail;
}
HResult CRTProject::GetDefaultItem(IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // The default item is the first child of the root element. Unlike in the searches, finding
    // none is a failure here.
    const CProjectDataItem::Ref target = GetOpenProject() ? m_element->GetFirstChild() : nullptr;
    return target ? MakeItemFace(target, out) : kHResultFail;
}
HResult CRTProject::GetItemUIForIM(const CZDIM* item, IUnknown** out) {
    return m_orvel ? m_orvel->BindToItem(item, out) : kHResultFail;
}

// The items.

CRTProjectItem::CRTProjectItem(std::shared_ptr<CRTProject*> project, CProjectDataItem::Ref element) {
    m_life = std::move(project);
    m_element = std::move(element);
    m_type = GetItemTypeFromName(m_element->GetType());
}
const InterfaceMapEntry* CRTProjectItem::GetInterfaceMap() {
    static const InterfaceMapEntry map[] = {FaceOf<CRTProjectItem, IqxProjectItem>(kIqxProjectItemId),
                                            FaceOf<CRTProjectItem, ILibraryExtension>(kILibraryExtensionId),
                                            kNoMoreFaces};
    return map;
}

HResult CRTProjectItem::Initialize() {
    // The null GUID stands for a type name that isn't known. Since this makes MakeItem fail, a
    // walk that comes to such an element ends with a failure instead of skipping it.
    if (QXGuidEqual(m_type, *QXGuidNull())) return kHResultFail;
    // Only variables need more. The handle on the element marks it as registered, so further
    // wrappers of the same element don't register the variable again.
    if (!QXGuidEqual(m_type, kItemTypeVariable) || m_element->HasProperty(kHandle)) return kHResultOK;
    const MgErr err = TryMgErr([&] {
        using namespace zd::variable;
        // Works on a copy, so that the element keeps the settings from the file.
        const CProjectDataItem::Ref current = m_element->Clone(false);
        current->CopyPropertiesFrom(*m_element, false);
        MutatePropertyBag(current.get(), kRunningVersion);
        // The project takes note of the handle before the element does. If storing it in the
        // element then throws, Close still releases the variable.
        const uint32_t handle = VariableManager::Instance().Register(PropertyBagToVariable(*current));
        (*m_life)->KeepVariable(handle);
        m_element->SetInt(kHandle, static_cast<int32_t>(handle), false);
    });
    return err ? kHResultFail : kHResultOK;
}

HResult CRTProjectItem::GetProject(IqxProject** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return GetOpenProject() ? GetOpenProject()->GetProject(out) : kHResultFail;
}
HResult CRTProjectItem::GetIM(CZDIM* out) {
    if (!out) return kHResultNullPointer;
    return GetOpenProject() ? GiveIdentity(m_type, m_element->GetID(), out) : kHResultFail;
}
HResult CRTProjectItem::GetParent(IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (!GetOpenProject()) return kHResultFail;
    CProjectDataItem* const parent = m_element->GetParent();
    // No parent is kHResultNothing, not an error. The raw pointer is turned back into a shared
    // one, because the new wrapper has to share ownership of the element.
    return parent ? GetOpenProject()->MakeItemFace(parent->shared_from_this(), out) : kHResultNothing;
}
HResult CRTProjectItem::IsProject(uint32_t* out) {
    return GiveNumber(0, out);
}
HResult CRTProjectItem::GetLibraryPropertyBag(ILibraryPropertyBag** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return GetOpenProject() ? NewLibraryPropertyBag(GetOpenProject()->GetDocument(), m_element, out) : kHResultFail;
}
HResult CRTProjectItem::GetPropertyBag(IqxProjectPropertyBag** out) {
    if (!out) return kHResultNullPointer;
    ILibraryPropertyBag* bag = nullptr;
    // On failure the bag is null, since GetLibraryPropertyBag clears its output first, so the
    // assignment below never passes on garbage.
    const HResult result = GetLibraryPropertyBag(&bag);
    *out = bag;
    return result;
}
HResult CRTProjectItem::GetLinkName(wchar_t** out) {
    // GetName returns for a closed project without touching the output, so it is cleared here. An
    // item's link name is its plain name, whereas a project gives the URL of its document.
    if (out) *out = nullptr;
    return GetName(out);
}
HResult CRTProjectItem::GiveSibling(const CProjectDataItem::Ref& sibling, IqxProjectItem** out) const {
    // The project must be open; both callers test that first. Having no sibling gives the same
    // result as failing to make the wrapper, so callers can't tell the two apart.
    return sibling && !GetOpenProject()->MakeItemFace(sibling, out) ? kHResultOK : kHResultNullPointer;
}
HResult CRTProjectItem::GetNextSibling(IqxProjectItem** out) {
    // Unlike the other functions, this one demands that the output is null on entry, and refuses
    // the call otherwise. A loop must therefore use a fresh pointer for each step.
    if (!out || *out) return kHResultNullPointer;
    return GetOpenProject() ? GiveSibling(m_element->GetNextSibling(), out) : kHResultFail;
}
HResult CRTProjectItem::GetPreviousSibling(IqxProjectItem** out) {
    if (!out || *out) return kHResultNullPointer;
    return GetOpenProject() ? GiveSibling(m_element->GetPreviousSibling(), out) : kHResultFail;
}
HResult CRTProjectItem::GetQualifiedName(QualifiedNameRecord* out) {
    if (!out) return kHResultNullPointer;
    *out = {};
    if (!GetOpenProject()) return kHResultFail;
    // Zeroed, so that the only name is null if GetName fails; the array still belongs to the
    // caller then. The result has one name and no path, which is the form that
    // FindItemByQualifiedName can match.
    out->names = static_cast<wchar_t**>(std::calloc(1, sizeof(wchar_t*)));
    if (!out->names) return kHResultNoMemory;
    out->count = 1;
    return GetName(&out->names[0]);
}

// The bodies of the template's functions are only in this file, so both forms have to be
// instantiated here for other files to link with them.
template class RTItemFace<IqxProject>;
template class RTItemFace<IqxProjectItem>;
