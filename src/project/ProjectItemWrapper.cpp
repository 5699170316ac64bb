/*
 * Puts a counted object between modules and a project item, so that a module may hold on to an
 * item that is later removed. Typically a method checks its arguments and passes a lambda to
 * OnItem, which tests the thread, finds the item through the shared m_life slot and turns
 * exceptions into results. CProjectItem::GetWrapper makes the ordinary wrapper of an item and
 * keeps it there; lists hold such wrappers and pass over those whose items are gone. The same
 * object also serves the aliases, contexts and local settings of the whole project.
 */
#include "project/ProjectItemWrapper.h"

#include <strings.h>

#include <algorithm>

#include "context/QXContext.h"
#include "execsys/EContext.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThThread.h"
#include "project/Aliases.h"
#include "project/ChildValidation.h"
#include "project/LibraryProjectItem.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectContext.h"
#include "project/ProjectDataFace.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectLocalSettings.h"
#include "project/ProjectObjectFactory.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/ProjectVICall.h"
#include "project/VariableItems.h"
#include "windows/PostWork.h"
#include "wuq_shared/InterfaceRef.h"

// Says that there is nothing to give, without being an error. It is positive, so a test for less
// than zero lets it pass, while a plain test for nonzero treats it like a failure.
constexpr HResult kHResultNothing = 1;

// The object.

CProjectItemWrapper::CProjectItemWrapper(CProjectItem& item)
    : m_life(item.GetLife()), m_lock(item.GetProject()->GetLock()) {}

const InterfaceMapEntry* CProjectItemWrapper::GetInterfaceMap() {
    using Self = CProjectItemWrapper;
    // The newest interface of a family also answers for the ids of the older ones. kNoMoreFaces
    // marks the end, so new entries go before it.
    static const InterfaceMapEntry map[] = {
        FaceOf<Self, IqxProjectItem3>(kIqxProjectItemId),
        FaceOf<Self, IqxProjectItem3>(kIqxProjectItem2Id),
        FaceOf<Self, IqxProjectItem3>(kIqxProjectItem3Id),
        FaceOf<Self, IqxProject2>(kIqxProjectId),
        FaceOf<Self, IqxProject2>(kIqxProject2Id),
        FaceOf<Self, IqxProjectMachineAliases>(kIqxProjectMachineAliasesId),
        FaceOf<Self, IqxProjectContextFactory>(kIqxProjectContextFactoryId),
        FaceOf<Self, ILibraryExtension>(kILibraryExtensionId),
        FaceOf<Self, IqxProjectItemPrivate>(kIqxProjectItemPrivateId),
        FaceOf<Self, IqxProjectFindVarAndIOServerItems>(kIqxProjectFindVarAndIOServerItemsId),
        FaceOf<Self, IqxProjectItemInvalidate>(kIqxProjectItemInvalidateId),
        FaceOf<Self, IqxProjectItemRefreshDeps2>(kIqxProjectItemRefreshDeps2Id),
        FaceOf<Self, IqxProjectLocalSettings>(kIqxProjectLocalSettingsId),
        FaceOf<Self, IqxProjectItemMisc>(kIqxProjectItemMiscId),
        FaceOf<Self, IqxProjectPersistIDCache>(kIqxProjectPersistIDCacheId),
        FaceOf<Self, IqxProjectStatusIconBuilt>(kIqxProjectStatusIconBuiltId),
        kNoMoreFaces,
    };
    return map;
}

bool IsOnProjectThread() {
    // Where there is an execution context, it alone decides. Otherwise the start-up thread counts
    // as the UI thread, and as long as its id isn't known, any thread passes.
    if (GetCurrentEContext()) return IsUIThreadContext();
    return !ThGetStartUpThreadID() || ThIsStartUpThread();
}

// The first check of nearly every function: items may only be used on the UI thread.
static bool CheckUIThread() {
    if (IsOnProjectThread()) return true;
    DbgMsg(kDWarn) << "Calling project item wrapper from non-ui thread";
    DbgMsg(kDWarn) << "Invalid multithreaded access of project";
    return false;
}
// Refuses other threads with kHResultFail and doesn't pass the work on to the UI thread. The
// thread is tested before the item, so from a wrong thread a stale wrapper also gives kHResultFail
// and not kHResultBadArg.
template <class Work>
HResult CProjectItemWrapper::OnItem(Work work) const {
    return CheckUIThread() ? OnItemFromAnyThread(work) : kHResultFail;
}
// Leaves out only the thread test, so a caller on another thread has to guard the item some other
// way, as GetPropertyBag does with the project's lock. A stale wrapper gives kHResultBadArg.
template <class Work>
HResult CProjectItemWrapper::OnItemFromAnyThread(Work work) const {
    if (IsItemGone()) {
        DbgMsg(kDWarn) << "stale wrapper";
        return kHResultBadArg;
    }
    HResult result = kHResultOK;
    // TryMgErr stops the errors thrown by the work, so that they come back to the module as
    // results. The item isn't touched after the work, which may have removed it.
    const MgErr err = TryMgErr([&] { result = work(**m_life); });
    return !err ? result : err == kErrNoMemory ? kHResultNoMemory : kHResultFail;
}
// The caller gets a reference of its own. Without an item *out becomes null and the result is the
// one passed in: kHResultNothing where having none is normal, kHResultFail where it is an error.
// out must not be null.
static HResult GiveItem(CProjectItem* item, IqxProjectItem** out, HResult none) {
    if (item) return CProjectItem::GetWrapper(item, out);
    *out = nullptr;
    return none;
}

HResult CProjectItemWrapper::Invalidate() {
    // The exchange lets just the first call pass silently, even if two threads call at once. Later
    // calls are only logged.
    if (m_isStale.exchange(true)) DbgMsg(kDWarnInternal) << "multiple calls";
    return kHResultOK;
}
HResult CProjectItemWrapper::IsStale(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = IsItemGone();
    return kHResultOK;
}
HResult CProjectItemWrapper::Reserved7() {
    DbgMsg(kDWarnInternal) << "... required RTE project integration.";
    return kHResultFail;
}

// Identity and names.

HResult CProjectItemWrapper::GetProject(IqxProject** out) {
    if (!out) return IsItemGone() ? kHResultBadArg : kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        // The project is itself an item and has a wrapper like the others. The local reference
        // goes at the end of the block; the caller's comes from QueryInterface.
        InterfaceRef<IqxProjectItem> wrapper;
        const HResult result = CProjectItem::GetWrapper(item.GetProject(), wrapper.Var());
        return result ? result : wrapper->QueryInterface(kIqxProjectId, reinterpret_cast<void**>(out));
    });
}
HResult CProjectItemWrapper::GetIM(CZDIM* out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        item.GetIdentity(out);
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetName(wchar_t** out) {
    return OnItem([&](const CProjectItem& item) { return GiveWideStr(item.GetName(), out); });
}
HResult CProjectItemWrapper::SetName(const wchar_t* name) {
    if (!name) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        const std::string text = Utf8FromWide(name);
        // A refused name is dropped without an error: the item keeps its old name and the result
        // is still kHResultOK. An item without a parent takes the name unchecked.
        if (!item.GetParent() || !IsNameRefused(*item.GetParent(), item, text, false)) item.SetName(text);
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetURL(wchar_t** out) {
    return OnItem([&](const CProjectItem& item) {
        // An item without a path gives an empty text, not an error. SetURL reads an empty text the
        // same way, as no path.
        const PathRef path = item.GetResolvedPath();
        return GiveWideStr(path.IsAPath() ? path.ToString(PathRefFormatDisplay()) : std::string(), out);
    });
}
HResult CProjectItemWrapper::SetURL(const wchar_t* url) {
    if (!url) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        item.SetURL(*url ? PathRef(Utf8FromWide(url), PathRefFormatDisplay()) : PathRef());
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetLinkName(wchar_t** out) {
    return OnItem([&](CProjectItem& item) { return GiveWideStr(item.GetLinkIdentity().GetName(), out); });
}
HResult CProjectItemWrapper::GetQualifiedName(QualifiedNameRecord* out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) { return LinkIdentityToNameRecord(item.GetLinkIdentity(), out); });
}
HResult CProjectItemWrapper::GetCProjectItem(CProjectItem** out) {
    // The caller gets the bare pointer without a reference. It is good only until the item is
    // removed, so use it at once, and keep the wrapper if the item is needed later.
    if (!out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        *out = &item;
        return kHResultOK;
    });
}
template <class Value>
static HResult GiveValue(Value value, uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = value;
    return kHResultOK;
}
HResult CProjectItemWrapper::IsProject(uint32_t* out) {
    return OnItem([&](const CProjectItem& item) { return GiveValue(item.IsProject(), out); });
}
HResult CProjectItemWrapper::TypeShowsChildren(uint32_t* out) {
    return OnItem([&](const CProjectItem& item) { return GiveValue(item.TypeShowsChildren(), out); });
}
HResult CProjectItemWrapper::QueryFlag27(uint32_t* out) {
    return OnItem([&](const CProjectItem&) { return GiveValue(1, out); });
}
HResult CProjectItemWrapper::GetItemUI(uint32_t create, IpzItemUI3** out) {
    return OnItem([&](CProjectItem& item) {
        // With create zero, an item without a face gives kHResultNothing and no face is made. With
        // out null only this question is answered: even a nonzero create then makes nothing and
        // gives kHResultOK.
        const bool hasNone = !create && !item.HasItemUI();
        if (out) *out = nullptr;
        if (hasNone || !out) return hasNone ? kHResultNothing : kHResultOK;
        *out = item.GetItemUI();
        if (!*out) return kHResultFail;
        (*out)->AddRef();
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetPropertyBag(IqxProjectPropertyBag** out) {
    if (!out) return kHResultNullPointer;
    // Stands in for the thread test that OnItem would make. m_lock was fetched when the wrapper
    // was made, so it can be locked without touching the item, and it is taken before the item is
    // checked so that it covers both the check and the work.
    const std::lock_guard hold(m_lock->mutex);
    return OnItemFromAnyThread([&](CProjectItem& item) { return NewItemPropertyBag(item, out); });
}
// These observers are told when the project's file is loaded, saved or changed.
HResult CProjectItemWrapper::RegisterWithProjectData(IqxProjectDataObserver* observer) {
    return OnItem([&](const CProjectItem& item) {
        const std::shared_ptr<CProjectData>& document = item.GetProject()->GetDocument();
        return document ? document->AddObserver(observer) : kHResultFail;
    });
}
HResult CProjectItemWrapper::UnregisterFromProjectData(IqxProjectDataObserver* observer) {
    return OnItem([&](const CProjectItem& item) {
        const std::shared_ptr<CProjectData>& document = item.GetProject()->GetDocument();
        return document ? document->RemoveObserver(observer) : kHResultFail;
    });
}
HResult CProjectItemWrapper::GetPersistID(QXGuidType* out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        const QXGuidType persistent = item.GetProject()->GetPersistentID(item);
        // The null GUID means that the project has no persistent id for the item. *out is then
        // left as it was.
        if (QXGuidEqual(persistent, *QXGuidNull())) return kHResultFail;
        *out = persistent;
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::SetStatusIconBuilt(uint32_t value) {
    return OnItem([&](CProjectItem& item) {
        // Only 1 counts as true; any other number clears the flag.
        item.isStatusIconBuilt = value == 1;
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetStatusIconBuilt(uint32_t* out) {
    return OnItem([&](const CProjectItem& item) { return GiveValue(item.isStatusIconBuilt, out); });
}

// The place in the tree.

HResult CProjectItemWrapper::GetParent(IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) { return GiveItem(item.GetParent(), out, kHResultNothing); });
}
HResult CProjectItemWrapper::GetNextSibling(IqxProjectItem** out) {
    // Unlike GetParent, this wants *out null on entry, so a caller that steps through siblings
    // with one variable has to release and clear it before each call.
    if (!out || *out) return kHResultBadArg;
    return OnItem([&](const CProjectItem& item) { return GiveItem(item.GetNextSibling(), out, kHResultNothing); });
}
HResult CProjectItemWrapper::GetPreviousSibling(IqxProjectItem** out) {
    if (!out || *out) return kHResultBadArg;
    return OnItem([&](const CProjectItem& item) { return GiveItem(item.GetPreviousSibling(), out, kHResultNothing); });
}
HResult CProjectItemWrapper::GetTarget(IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) { return GiveItem(item.GetTarget(), out, kHResultFail); });
}
HResult CProjectItemWrapper::EnumChildren(IqxEnumProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) { return NewChildEnum(item, false, out); });
}

HResult CProjectItemWrapper::AddNewItem(QXGuidType type, const wchar_t* name, uint64_t options, IqxProjectItem** out) {
    return AddNewItemWithPath(type, name, L"", options, out);
}
HResult CProjectItemWrapper::AddNewItemWithPath(QXGuidType type, const wchar_t* name, const wchar_t* path, uint64_t,
                                                IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        const PathRef file = path && *path ? PathRef(Utf8FromWide(path), PathRefFormatDisplay()) : PathRef();
        CProjectItem* added = nullptr;
        // There are two ways to add. With a type, the item gets that type, the name and the path,
        // which may be empty. With the null type the file decides, and that needs a path and no
        // name; if a name is given there, nothing is added and the result is kHResultFail.
        // Resolving the link object may remove this item, so IsItemGone is asked once more before
        // AddItemForPath.
        if (!QXGuidEqual(type, *QXGuidNull()))
            item.AddItem(type, Utf8FromWide(name), file, &added);
        else if (file.IsAPath() && !(name && *name) && !ResolveItemLinkObj(item, file, GetItemTypeForPath(file)) &&
                 !IsItemGone())
            item.AddItemForPath(file, &added);
        return GiveItem(added, out, kHResultFail);
    });
}
HResult CProjectItemWrapper::Destroy() {
    // An item that is gone already counts as destroyed, so repeated calls succeed, and on any
    // thread.
    if (IsItemGone()) return kHResultOK;
    return OnItem([&](CProjectItem& item) {
        item.Destroy();
        return kHResultOK;
    });
}

// Searches. A selector may exclude everything below an item. It may belong to a module, and remove items.
namespace {
using Lives = std::vector<std::shared_ptr<CProjectItem*>>;
// Adds the matching items below parent, each one before its own children, and never parent itself.
// True means that firstOnly is satisfied, and it passes up through all levels to end the search.
// If A holds A1, B follows A, and only A1 and B match, then firstOnly stops at A1.
bool Walk(CProjectItem& parent, IqxProjectItemSelector* selector, bool firstOnly, Lives* found) {
    for (ProjectItemIterator children(&parent); CProjectItem* const child = children.Next();) {
        // Taken before the selector runs. Afterwards child may point to nothing, and only *life
        // tells whether it does.
        const std::shared_ptr<CProjectItem*> life = child->GetLife();
        uint32_t descend = 1;
        bool matches = true;
        if (selector) {
            InterfaceRef<IqxProjectItem> wrapper;
            // A match needs a wrapper and a zero result from Select. Without a selector everything
            // matches.
            matches = !CProjectItem::GetWrapper(child, wrapper.Var()) && !selector->Select(wrapper.Get(), &descend);
        }
        // An item that the selector removed is neither reported nor entered, even if it matched.
        if (!*life) continue;
        if (matches) found->push_back(life);
        if (matches && firstOnly) return true;
        if (descend && Walk(*child, selector, firstOnly, found)) return true;
    }
    return false;
}
void CollectOfType(const CProjectItem& parent, const QXGuidType& type, std::vector<CProjectItem*>* found) {
    for (ProjectItemIterator children(&parent); CProjectItem* const child = children.Next();) {
        if (child->IsOfType(type)) found->push_back(child);
        CollectOfType(*child, type, found);
    }
}
HResult GiveList(const std::vector<CProjectItem*>& items, IqxEnumProjectItem** out) {
    *out = nullptr;
    return items.empty() ? kHResultNothing : NewItemEnum(items, out);
}
}  // namespace

HResult CProjectItemWrapper::FindItemByGUID(QXGuidType id, IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    // Searches the whole project, not only below this item.
    return OnItem(
        [&](const CProjectItem& item) { return GiveItem(item.GetProject()->FindItemByGUID(id), out, kHResultFail); });
}
HResult CProjectItemWrapper::FindItem(IqxProjectItemSelector* selector, IqxProjectItem** out) {
    if (!out || *out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        Lives found;
        // Walk ends right after it has seen that its first match is alive, so no selector can have
        // removed that item before it is read below.
        Walk(item, selector, true, &found);
        return GiveItem(found.empty() ? nullptr : *found[0], out, kHResultNothing);
    });
}
HResult CProjectItemWrapper::FindItems(IqxProjectItemSelector* selector, IqxEnumProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        Lives found;
        Walk(item, selector, false, &found);
        // Later calls of the selector may have removed items that were found earlier, so each is
        // checked again before it goes into the list.
        std::vector<CProjectItem*> items;
        for (const std::shared_ptr<CProjectItem*>& life : found)
            if (*life) items.push_back(*life);
        return GiveList(items, out);
    });
}
HResult CProjectItemWrapper::FindItemByName(const wchar_t* name, IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        return GiveItem(item.FindDescendantByName(Utf8FromWide(name)), out, kHResultNothing);
    });
}
HResult CProjectItemWrapper::FindItemsByType(QXGuidType type, IqxEnumProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        std::vector<CProjectItem*> found;
        CollectOfType(item, type, &found);
        return GiveList(found, out);
    });
}

// Observers.

HResult CProjectItemWrapper::AddObserver(IqxProjectItemObserver* observer, uint32_t typeCount, const QXGuidType* types,
                                         uint32_t* cookie) {
    // types may be null only if typeCount is zero. The cookie is what RemoveObserver wants back.
    if (!observer || !cookie || (typeCount && !types)) return kHResultNullPointer;
    return OnItem([&](CProjectItem& item) {
        *cookie = static_cast<uint32_t>(item.AddObserver(observer, typeCount, types));
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::RemoveObserver(uint32_t cookie) {
    // A module may give back its cookie after the item is gone; that counts as done.
    if (IsItemGone()) return kHResultOK;
    return OnItem([&](CProjectItem& item) {
        item.RemoveObserver(cookie);
        return kHResultOK;
    });
}
namespace {
// Ties a deferral of notifications to a counted object: it begins when the cookie is made and ends
// with the cookie's last reference, which a module may release on any thread.
class CProjectItemNotifyCookie : public OneFace<IqxProjectItemNotifyCookie, kIqxProjectItemNotifyCookieId> {
public:
    explicit CProjectItemNotifyCookie(CProjectItem& item) : m_deferral(new NotifyDeferral(item)) {}
    ~CProjectItemNotifyCookie() {
        // The posted work does nothing by itself. It only owns the deferral, which therefore ends
        // when the work is destroyed. On the UI thread the member's own destructor ends it.
        if (!IsOnProjectThread()) PostWork([its = std::move(m_deferral)] {});
    }

private:
    std::unique_ptr<NotifyDeferral> m_deferral;  // has to end on the UI thread
};
}  // namespace
HResult CProjectItemWrapper::DeferNotify(IqxProjectItemNotifyCookie** out) {
    if (out && *out) return kHResultBadArg;
    return OnItem([&](CProjectItem& item) {
        // With out, the deferral lasts as long as the cookie. Without it, the caller has to
        // balance this call with EndDeferNotify.
        if (out) {
            *out = NewComObject<CProjectItemNotifyCookie>(item);
        } else {
            item.DeferNotify();
        }
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::EndDeferNotify() {
    return OnItem([&](CProjectItem& item) {
        item.EndDeferNotify();
        return kHResultOK;
    });
}

// Libraries, and the item's VI.

HResult CProjectItemWrapper::EnumLibraryInstances(IqxEnumProjectItem** out) {
    if (!out || *out) return kHResultBadArg;
    return OnItem([&](CProjectItem& item) {
        const LinkObj* const library =
            item.IsOfType(kItemTypeLibrary) ? item.GetLibraryLinkObj(LibraryOf::kAny) : nullptr;
        if (!library) return kHResultNothing;
        std::vector<CProjectItem*> instances;
        // Goes through the link objects of the same type and context for those that match the
        // library's identity. Several items may stand for one link object, and some may belong to
        // other projects, so the project is compared as well.
        for (const LinkObj* const one : ListLinkObjs(library->GetType(), library->GetIdentity().GetContext())) {
            if (!one->GetIdentity().Matches(library->GetIdentity())) continue;
            for (CProjectItem* const its : FindItemsOfLinkObj(*one))
                if (its->GetProject() == item.GetProject()) instances.push_back(its);
        }
        // Unlike FindItems and FindItemsByType, this gives a list even when it is empty.
        return NewItemEnum(instances, out);
    });
}
// There is no out argument because the result is the answer: kHResultOK for yes and
// kHResultNothing for no.
HResult CProjectItemWrapper::HasOwningLibrary() {
    return OnItem(
        [](CProjectItem& item) { return item.GetLibraryItem(LibraryOf::kHiddenOfVI) ? kHResultOK : kHResultNothing; });
}
HResult CProjectItemWrapper::LoadOwningLibrary() {
    return OnItem([](CProjectItem& item) {
        CProjectItem* const vi = item.GetLibraryItem(LibraryOf::kHiddenOfVI);
        MgErr err = kErrNone;
        // Having no such library gives kHResultNothing, while one that can't be resolved gives
        // kHResultFail; the MgErr behind it isn't passed on.
        return !vi ? kHResultNothing : vi->Resolve(&err) ? kHResultOK : kHResultFail;
    });
}
// Works for items of libraries, and for libraries themselves.
HResult CProjectItemWrapper::GetLibraryPropertyBag(ILibraryPropertyBag** out) {
    if (!out || *out) return kHResultBadArg;
    return OnItem([&](CProjectItem& item) {
        const CProjItemLibrary* const library = AsLibraryItem(&item);
        LibraryItem* member = item.GetLibraryMembership();
        // For a library its own root replaces the membership found above, so a library inside
        // another one gives its own properties and not those of the outer one. While no library is
        // connected there is no root, and the call fails.
        if (library) member = library->GetConnectedLibrary() ? &library->GetConnectedLibrary()->root : nullptr;
        return member ? CreateLibraryPropertyBag(*member, out) : kHResultFail;
    });
}
HResult CProjectItemWrapper::CreateVICall(IqxVirtualInstrumentCall3** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return OnItem([&](CProjectItem& item) {
        MgErr err = kErrNone;
        VirtualInstrument* const vi = item.Resolve(&err);
        return vi ? NewVICall(*vi, out) : kHResultFail;
    });
}
HResult CProjectItemWrapper::RefreshDependencies2(uint32_t, uint32_t, uint32_t, uint32_t) {
    return kHResultOK;
}

// An index of link names. Callers that search often build it first.
HResult CProjectItemWrapper::BuildLinkNameIndex() {
    return OnItem([](CProjectItem& item) {
        item.BuildLinkNameIndex();
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::ClearLinkNameIndex() {
    return OnItem([](CProjectItem& item) {
        item.ClearLinkNameIndex();
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::FindItemByQualifiedName(const QualifiedNameRecord* name, IqxProjectItem** out) {
    if (!out || !name) return kHResultNullPointer;
    *out = nullptr;
    return OnItem([&](CProjectItem& item) {
        const QXContext* const context = item.GetItemAppContext();
        // The name is looked up in the item's own context; 0 serves where the item has none.
        const LinkIdentity identity = NameRecordToLinkIdentity(*name, context ? context->GetNumber() : 0);
        return GiveItem(item.FindItemByLinkName(identity), out, kHResultFail);
    });
}
// Finds servers first, then variables, then libraries, which are named without the extension of their files. The case
// of letters doesn't matter.
HResult CProjectItemWrapper::FindVarOrIOServerItem(const wchar_t* name, IqxProjectItem* skipped, IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return OnItem([&](CProjectItem& item) {
        CProjectItem* skip = nullptr;
        if (skipped) skipped->GetCProjectItem(&skip);
        const std::string wanted = Utf8FromWide(name);
        for (const QXGuidType& type : {kItemTypeIOServer, kItemTypeVariable, kItemTypeLibrary}) {
            // The name "Tank" is compared with "Tank.qxlib" for libraries, and as it stands for
            // the other two types.
            const std::string its = QXGuidEqual(type, kItemTypeLibrary) ? wanted + ".qxlib" : wanted;
            std::vector<CProjectItem*> found;
            CollectOfType(item, type, &found);
            // A fitting name isn't enough: IsVariableNamespaceContainerOf has to accept the item
            // too, and a candidate that it turns down doesn't end the search.
            for (CProjectItem* const one : found)
                if (one != skip && !strcasecmp(one->GetName().c_str(), its.c_str()) &&
                    IsVariableNamespaceContainerOf(item, *one))
                    return GiveItem(one, out, kHResultNothing);
        }
        return kHResultNothing;
    });
}

// The project.

HResult CProjectItemWrapper::GetProjectData(IqxProjectData** out) {
    return OnItem([&](const CProjectItem& item) { return GiveProjectDataFace(item.GetProject()->GetDocument(), out); });
}
HResult CProjectItemWrapper::SetFilePath(const char* path) {
    if (!path) return kHResultFail;
    return OnItem([&](const CProjectItem& item) {
        CProject& project = *item.GetProject();
        const std::shared_ptr<CProjectData>& document = project.GetDocument();
        // The document takes the path first, and the project then copies the file path that the
        // document holds. After an error the project keeps its old path.
        const HResult result = document ? document->SetURL(path) : kHResultFail;
        if (!result) project.SetPath(document->GetFilePath());
        return result;
    });
}
HResult CProjectItemWrapper::GetDefaultItem(IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    return OnItem(
        [&](const CProjectItem& item) { return GiveItem(item.GetProject()->FindTargetItem(), out, kHResultFail); });
}
HResult CProjectItemWrapper::AddExternalDoc(IqxProjectExternalDoc* document) {
    if (!document) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        item.GetProject()->AddExternalDoc(document);
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::RemoveExternalDoc(IqxProjectExternalDoc* document) {
    if (!document) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        item.GetProject()->RemoveExternalDoc(document);
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::IsNotDefaultProject(uint32_t* out) {
    return OnItem([&](const CProjectItem& item) { return GiveValue(!item.GetProject()->IsDefaultProject(), out); });
}
HResult CProjectItemWrapper::GetItemUIForIM(const CZDIM* identity, IUnknown** out) {
    if (!identity || !out || *out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        CProject& project = *item.GetProject();
        // An item of this project answers with its own face, made if necessary. The framework is
        // asked only for identities that the project doesn't know; a known item without a face
        // gives an error, not a second try.
        if (CProjectItem* const found = project.FindItemByGUID(identity->id)) {
            IpzItemUI3* const itemUI = found->GetItemUI();
            return itemUI ? itemUI->QueryInterface(kIUnknownId, reinterpret_cast<void**>(out)) : kHResultFail;
        }
        IpzOrvel4* const framework = project.GetOrvel();
        return framework ? framework->BindToItem(identity, out) : kHResultFail;
    });
}
HResult CProjectItemWrapper::GetFileVersion(uint32_t* out) {
    return OnItem([&](const CProjectItem& item) { return GiveValue(item.GetProject()->GetFileVersion(), out); });
}
HResult CProjectItemWrapper::GetProjectSite(IqxProjectSite3** out) {
    if (!out) return kHResultNullPointer;
    return OnItem([&](const CProjectItem& item) {
        CProjectServerSite* const site = item.GetServerSite();
        return site ? static_cast<IqxProjectSite11*>(site)->QueryInterface(kIqxProjectSite3Id,
                                                                           reinterpret_cast<void**>(out))
                    : kHResultFail;
    });
}
HResult CProjectItemWrapper::CreateContext(const wchar_t* name, uint64_t target, uint64_t, uint64_t, uint64_t,
                                           IqxContext** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return OnItem([&](const CProjectItem& item) {
        QXContext* context = nullptr;
        CProject& project = *item.GetProject();
        // target carries the address of a GUID as a number, so the GUID must stay in place during
        // the call.
        const auto* const id = reinterpret_cast<const QXGuidType*>(target);
        if (project.CreateContext(Utf8FromWide(name), id, &context)) return kHResultFail;
        const HResult result = NewContextWrapper(*context, out);
        // Gives up the reference from CreateContext, also when the wrapper couldn't be made. The
        // wrapper has to hold one of its own for the context to last.
        context->ReleaseRef();
        return result;
    });
}

// Short names of machines. Changes are written at once to a file beside the project's.
HResult CProjectItemWrapper::GetAlias(const wchar_t* section, const wchar_t* key, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return OnItem([&](const CProjectItem& item) {
        std::string value;
        MachineAliasFile* const aliases = item.GetProject()->GetAliases();
        const bool found = aliases && aliases->GetValue(Utf8FromWide(section), Utf8FromWide(key), &value);
        return found ? GiveWideStr(value, out) : kHResultFail;
    });
}
HResult CProjectItemWrapper::SetAlias(const wchar_t* section, const wchar_t* key, const wchar_t* value) {
    return OnItem([&](const CProjectItem& item) {
        MachineAliasFile* const aliases = item.GetProject()->GetAliases();
        if (!aliases || aliases->SetValue(Utf8FromWide(section), Utf8FromWide(key), Utf8FromWide(value)))
            return kHResultFail;
        return SaveAliases();
    });
}
HResult CProjectItemWrapper::RemoveAlias(const wchar_t* name) {
    return OnItem([&](const CProjectItem& item) {
        if (MachineAliasFile* const aliases = item.GetProject()->GetAliases()) aliases->RemoveAlias(Utf8FromWide(name));
        return SaveAliases();
    });
}
HResult CProjectItemWrapper::SaveAliases() {
    return OnItem([&](const CProjectItem& item) {
        const CProject& project = *item.GetProject();
        PathRef file;
        // Without aliases, or without a name for the file beside the project's, there is nothing
        // to write, and that counts as success.
        if (!project.GetAliases() || CProject::GetCompanionFile(project.GetPath(), "aliases", &file)) return kHResultOK;
        project.GetAliases()->Save(file);
        return kHResultOK;
    });
}

// Deletes the item with the last reference. That may be released on any thread, but items are only deleted on the UI
// thread.
namespace {
class CProjectItemDestroyWrapper : public CProjectItemWrapper {
public:
    using CProjectItemWrapper::CProjectItemWrapper;
    ~CProjectItemDestroyWrapper() {
        // Holds a share of the life slot by value, since posted work may run after this wrapper is
        // gone. The item is read from the slot only then, so one that was removed in the meantime
        // is left alone.
        const auto remove = [life = m_life] {
            if (CProjectItem* const item = *life) item->GetProject()->DeleteItem(item);
        };
        if (IsOnProjectThread() || PostWork(remove)) remove();
    }
};
}  // namespace

HResult CreateDestroyWrapper(CProjectItem* item, IqxProjectItem** out) {
    // Makes a separate wrapper for each call and doesn't store it in the item. GetWrapper
    // therefore never hands it out, and releasing an ordinary wrapper doesn't delete the item.
    if (!item || !out || *out) return kHResultFail;
    *out = NewComObject<CProjectItemDestroyWrapper>(*item)->GetItemFace();
    return kHResultOK;
}
bool IsWrapperItemAlive(IqxProjectItem* wrapper) {
    InterfaceRef<IqxProjectItemMisc> misc;
    // Stays 0 for a wrapper without IqxProjectItemMisc, which is then judged by the two other
    // tests: its identity must be readable, and an item with that GUID must still be found.
    uint32_t isStale = 0;
    if (!wrapper->QueryInterface(kIqxProjectItemMiscId, reinterpret_cast<void**>(misc.Var()))) misc->IsStale(&isStale);
    CZDIM identity;
    return !isStale && !wrapper->GetIM(&identity) && FindProjectItemByGUID(identity.id);
}

HResult CProjectItem::GetWrapper(CProjectItem* item, IqxProjectItem** out) {
    *out = nullptr;
    if (!item) return kHResultFail;
    // Made at the first request and kept in the item, so later requests get the same object. The
    // caller's reference is added on top of the item's.
    if (!item->m_wrapper) {
        if (TryMgErr([&] { item->m_wrapper = NewComObject<CProjectItemWrapper>(*item); })) return kHResultFail;
    }
    *out = item->m_wrapper->GetItemFace();
    (*out)->AddRef();
    return kHResultOK;
}

// Lists of items. They hold wrappers, since items may be removed.
namespace {
class ItemEnum : public OnlyList<IqxEnumProjectItem, kIqxEnumProjectItemId> {
public:
    explicit ItemEnum(const std::vector<CProjectItem*>& items) {
        for (CProjectItem* const item : items) {
            InterfaceRef<IqxProjectItem> wrapper;
            if (!CProjectItem::GetWrapper(item, wrapper.Var())) m_items.push_back(std::move(wrapper));
        }
    }
    HResult Next(uint32_t count, IqxProjectItem** out, uint32_t* fetched) override {
        uint32_t given = 0;
        // Removed items are passed over and don't count. Of three wrappers with the second item
        // gone, Next(3) gives the first and the third, sets fetched to 2 and returns
        // kHResultNothing. With a null out nothing is given and the position stays.
        while (out && given < count && m_next < m_items.size()) {
            IqxProjectItem* const item = m_items[m_next++].Get();
            if (!IsWrapperItemAlive(item)) continue;
            // Each item given carries its own reference, which the caller has to release.
            item->AddRef();
            out[given++] = item;
        }
        if (fetched) *fetched = given;
        return given == count ? kHResultOK : kHResultNothing;
    }
    HResult Skip(uint32_t) override { return kHResultNotImplemented; }
    HResult Reset() override {
        m_next = 0;
        return kHResultOK;
    }

private:
    std::vector<InterfaceRef<IqxProjectItem>> m_items;
    size_t m_next = 0;
};
}  // namespace

HResult NewItemEnum(const std::vector<CProjectItem*>& items, IqxEnumProjectItem** out) {
    *out = NewComObject<ItemEnum>(items);
    return kHResultOK;
}
HResult NewChildEnum(CProjectItem& item, bool itemOnly, IqxEnumProjectItem** out) {
    std::vector<CProjectItem*> items;
    if (itemOnly) items.push_back(&item);
    // With itemOnly the iterator starts from null, so the list holds the item alone and none of
    // its children.
    for (ProjectItemIterator children(itemOnly ? nullptr : &item); CProjectItem* const child = children.Next();)
        items.push_back(child);
    return NewItemEnum(items, out);
}

// Project settings that belong to this machine and user.

template <class Work>
HResult CProjectItemWrapper::OnSettings(HResult none, Work work) const {
    return OnItem([&](const CProjectItem& item) {
        ProjectLocalSettings* const settings = item.GetProject()->GetLocalSettings();
        return settings ? work(*settings) : none;
    });
}
HResult CProjectItemWrapper::SetInteger(const wchar_t* section, const wchar_t* key, int32_t value) {
    return OnSettings(kHResultFail, [&](ProjectLocalSettings& settings) {
        settings.SetInteger(Utf8FromWide(section), Utf8FromWide(key), value);
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::SetString(const wchar_t* section, const wchar_t* key, const wchar_t* value) {
    return OnSettings(kHResultFail, [&](ProjectLocalSettings& settings) {
        settings.SetString(Utf8FromWide(section), Utf8FromWide(key), Utf8FromWide(value));
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::SetPath(const wchar_t* section, const wchar_t* key, const Path* value) {
    if (!value) return kHResultNullPointer;
    return OnSettings(kHResultFail, [&](ProjectLocalSettings& settings) {
        settings.SetPath(Utf8FromWide(section), Utf8FromWide(key), PathRef(*value));
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::SetBoolean(const wchar_t* section, const wchar_t* key, uint32_t value) {
    return OnSettings(kHResultFail, [&](ProjectLocalSettings& settings) {
        // Any nonzero number is stored as true.
        settings.SetBoolean(Utf8FromWide(section), Utf8FromWide(key), value != 0);
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetInteger(const wchar_t* section, const wchar_t* key, int32_t* out) {
    if (!out) return kHResultNullPointer;
    return OnSettings(kHResultFail, [&](const ProjectLocalSettings& settings) {
        int32_t value{};
        // *out is written only when the value exists, so a caller can put its default there before
        // the call.
        if (!settings.GetInteger(Utf8FromWide(section), Utf8FromWide(key), &value)) return kHResultFail;
        *out = value;
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::GetString(const wchar_t* section, const wchar_t* key, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    return OnSettings(kHResultFail, [&](const ProjectLocalSettings& settings) {
        std::string value{};
        if (!settings.GetString(Utf8FromWide(section), Utf8FromWide(key), &value)) return kHResultFail;
        return GiveWideStr(value, out);
    });
}
HResult CProjectItemWrapper::GetPath(const wchar_t* section, const wchar_t* key, Path* out) {
    if (!out) return kHResultNullPointer;
    return OnSettings(kHResultFail, [&](const ProjectLocalSettings& settings) {
        PathRef value{};
        if (!settings.GetPath(Utf8FromWide(section), Utf8FromWide(key), &value)) return kHResultFail;
        return value.CopyToPath(out) ? kHResultNoMemory : kHResultOK;
    });
}
HResult CProjectItemWrapper::GetBoolean(const wchar_t* section, const wchar_t* key, uint32_t* out) {
    if (!out) return kHResultNullPointer;
    return OnSettings(kHResultFail, [&](const ProjectLocalSettings& settings) {
        bool value{};
        if (!settings.GetBoolean(Utf8FromWide(section), Utf8FromWide(key), &value)) return kHResultFail;
        *out = value;
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::RemoveValue(const wchar_t* section, const wchar_t* key) {
    return OnSettings(kHResultFail, [&](ProjectLocalSettings& settings) {
        settings.RemoveItem(Utf8FromWide(section), Utf8FromWide(key));
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::RemoveSection(const wchar_t* section) {
    return OnSettings(kHResultFail, [&](ProjectLocalSettings& settings) {
        settings.RemoveSection(Utf8FromWide(section));
        return kHResultOK;
    });
}
HResult CProjectItemWrapper::HasValue(const wchar_t* section, const wchar_t* key) {
    return OnSettings(kHResultNothing, [&](const ProjectLocalSettings& settings) {
        // The answer lies in the result, and kHResultNothing also covers a project without
        // settings. A test for errors alone would take both answers for a yes.
        return settings.HasItem(Utf8FromWide(section), Utf8FromWide(key)) ? kHResultOK : kHResultNothing;
    });
}
HResult CProjectItemWrapper::HasSection(const wchar_t* section) {
    return OnSettings(kHResultNothing, [&](const ProjectLocalSettings& settings) {
        return settings.HasSection(Utf8FromWide(section)) ? kHResultOK : kHResultNothing;
    });
}
