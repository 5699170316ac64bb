/*
 * Tells observers about items that were added, removed or changed. A batch climbs from an item
 * through its parents, and observers at the top are called before those further down. Each item
 * with observers has a queue, so news that arises during a delivery waits until the current batch
 * is done. An item can also suppress news, which drops it, or defer news, which collects it until
 * the deferral ends; both also keep it from the parents. Changes and batches hold wrappers instead
 * of plain item pointers, so items that died meanwhile can be filtered out.
 */
#include "project/ProjectItemNotify.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "project/PluginModel.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"

namespace {

// Passes on only changes of items that have one of the given types.
class CProjectItemTypeObserver : public OneFace<IqxProjectItemObserver, kIqxProjectItemObserverId> {
public:
    CProjectItemTypeObserver(IqxProjectItemObserver* observer, uint32_t count, const QXGuidType* types)
        : m_types(types, types + count), m_observer(InterfaceRef<IqxProjectItemObserver>::Share(observer)) {}

    // The three lists are filtered separately. If nothing is left, the observer isn't called and
    // the result is success.
    HResult OnItemsChanged(uint32_t addedCount, IqxProjectItem* const* added, uint32_t removedCount,
                           IqxProjectItem* const* removed, uint32_t changeCount,
                           IqxProjectItemChange* const* changes) override {
        std::vector<IqxProjectItem*> itsAdded, itsRemoved;
        std::vector<IqxProjectItemChange*> itsChanges;
        const auto isWanted = [this](IqxProjectItem* item) { return IsWanted(item); };
        std::copy_if(added, added + addedCount, std::back_inserter(itsAdded), isWanted);
        std::copy_if(removed, removed + removedCount, std::back_inserter(itsRemoved), isWanted);
        // A change counts by the type of its item; one whose item can't be had is dropped.
        std::copy_if(changes, changes + changeCount, std::back_inserter(itsChanges), [&](IqxProjectItemChange* change) {
            InterfaceRef<IqxProjectItem> item;
            return !change->GetItem(item.Var()) && item && IsWanted(item.Get());
        });
        if (itsAdded.empty() && itsRemoved.empty() && itsChanges.empty()) return kHResultOK;
        const auto listOf = [](const auto& list) { return list.empty() ? nullptr : list.data(); };
        const auto countOf = [](const auto& list) { return static_cast<uint32_t>(list.size()); };
        return m_observer->OnItemsChanged(countOf(itsAdded), listOf(itsAdded), countOf(itsRemoved), listOf(itsRemoved),
                                          countOf(itsChanges), listOf(itsChanges));
    }

private:
    bool IsWanted(IqxProjectItem* item) const {
        // An item that can't give its identity matches no type.
        CZDIM identity;
        return !item->GetIM(&identity) &&
               std::ranges::any_of(m_types, [&](const QXGuidType& type) { return QXGuidEqual(type, identity.type); });
    }
    const std::vector<QXGuidType> m_types;
    const InterfaceRef<IqxProjectItemObserver> m_observer;
};

// One class serves all kinds. The text is the old name, URL or property value; the other item is
// the old parent, the moved ancestor or, for kOrderChanged, the old previous sibling. The getters
// check the kind, so a question that doesn't fit gets an empty string or a null item, not an
// error.
class CProjectItemChange : public OneFace<IqxProjectItemChange, kIqxProjectItemChangeId> {
public:
    CProjectItemChange(ProjectItemChangeKind kind, CProjectItem& item, CProjectItem* other, std::string text,
                       std::string name = {})
        : m_kind(kind), m_text(std::move(text)), m_name(std::move(name)) {
        CProjectItem::GetWrapper(&item, m_item.Var());
        if (other) CProjectItem::GetWrapper(other, m_other.Var());
    }
    HResult GetKind(uint32_t* out) override {
        if (!out) return kHResultNullPointer;
        *out = m_kind;
        return kHResultOK;
    }
    HResult GetItem(IqxProjectItem** out) override { return Give(m_item.Get(), out); }
    HResult GetOldName(wchar_t** out) override { return GiveWideStr(m_kind == kNameChanged ? m_text : "", out); }
    HResult GetOldURL(wchar_t** out) override { return GiveWideStr(m_kind == kURLChanged ? m_text : "", out); }
    // The sibling of an order change is kept in the same field, but is given out only by
    // GetPreviousSibling.
    HResult GetOtherItem(IqxProjectItem** out) override {
        return Give(m_kind == kOrderChanged ? nullptr : m_other.Get(), out);
    }
    HResult GetPreviousSibling(IqxProjectItem** out) override {
        return Give(m_kind == kOrderChanged ? m_other.Get() : nullptr, out);
    }
    HResult GetPropertyChange(wchar_t** name, wchar_t** oldValue) override {
        if (!name || !oldValue) return kHResultNullPointer;
        const HResult result = GiveWideStr(m_name, name);
        return result ? result : GiveWideStr(m_kind == kPropertyChanged ? m_text : "", oldValue);
    }

private:
    // Adds a reference for the caller, who has to release it. A null item is a valid answer and
    // counts as success.
    static HResult Give(IqxProjectItem* item, IqxProjectItem** out) {
        if (!out) return kHResultNullPointer;
        if (item) item->AddRef();
        *out = item;
        return kHResultOK;
    }
    const ProjectItemChangeKind m_kind;
    const std::string m_text, m_name;
    InterfaceRef<IqxProjectItem> m_item, m_other;
};

InterfaceRef<IqxProjectItemChange> NewChange(ProjectItemChangeKind kind, CProjectItem& item, CProjectItem* other,
                                             std::string text = {}, std::string name = {}) {
    return InterfaceRef<IqxProjectItemChange>(
        NewComObject<CProjectItemChange>(kind, item, other, std::move(text), std::move(name)));
}

// Takes a further reference to each object, so both lists can be released independently.
template <class Interface>
void AppendShared(const std::vector<InterfaceRef<Interface>>& from, std::vector<InterfaceRef<Interface>>* to) {
    for (const InterfaceRef<Interface>& one : from) to->push_back(InterfaceRef<Interface>::Share(one.Get()));
}

}  // namespace

InterfaceRef<IqxProjectItemChange> NewNameChange(CProjectItem& item, const std::string& oldName) {
    return NewChange(kNameChanged, item, nullptr, oldName);
}
InterfaceRef<IqxProjectItemChange> NewURLChange(CProjectItem& item, const std::string& oldURL) {
    return NewChange(kURLChanged, item, nullptr, oldURL);
}
InterfaceRef<IqxProjectItemChange> NewParentChange(CProjectItem& item, CProjectItem* oldParent) {
    return NewChange(kParentChanged, item, oldParent);
}
// A null oldPrevious means that the item was first, or that its former neighbour is gone.
InterfaceRef<IqxProjectItemChange> NewOrderChange(CProjectItem& item, CProjectItem* oldPrevious) {
    return NewChange(kOrderChanged, item, oldPrevious);
}
InterfaceRef<IqxProjectItemChange> NewAncestorMove(CProjectItem& item, CProjectItem& ancestor) {
    return NewChange(kAncestorMoved, item, &ancestor);
}
// The old value goes into the text and the property's name into the name, hence the swapped order
// in the call.
InterfaceRef<IqxProjectItemChange> NewPropertyChange(CProjectItem& item, const std::string& name,
                                                     const std::string& oldValue) {
    return NewChange(kPropertyChanged, item, nullptr, oldValue, name);
}

void ProjectItemNews::Batch::Append(const Batch& other) {
    AppendShared(other.added, &added);
    AppendShared(other.removed, &removed);
    AppendShared(other.changes, &changes);
}
ProjectItemNews::Batch ProjectItemNews::Batch::Share() const {
    Batch copy;
    copy.Append(*this);
    return copy;
}

// A deferring item keeps the batch before its parents see it, so they too hear of it only after
// the deferral. A suppressed item stops it for itself and everything above.
void ProjectItemNews::Notify(CProjectItem& item, const Batch& batch) {
    if (!item.IsNotifyEnabled()) return;
    if (item.m_news && item.m_news->deferred > 0) return item.m_news->pending.Append(batch);
    // Observers of the parents are called first and may delete this item, so its token is checked
    // before the item is used again.
    const std::shared_ptr<CProjectItem*> life = item.m_life;
    if (item.m_parent) Notify(*item.m_parent, batch);
    if (!*life || !item.m_news || item.m_news->observers.empty()) return;
    item.m_news->queue.push_back(batch.Share());
    // An observer caused this call while an outer one is delivering. The batch stays in the queue,
    // and the outer loop delivers it next, so observers get batches in the order in which they
    // came.
    if (item.m_news->isDelivering) return;
    item.m_news->isDelivering = true;
    while (*life && !item.m_news->queue.empty()) {
        Batch next = std::move(item.m_news->queue.front());
        item.m_news->queue.pop_front();
        Deliver(life, std::move(next));
    }
    // The flag belongs to the item and can't be reset once the item is gone.
    if (*life) item.m_news->isDelivering = false;
}

// Observers may be added and removed while others are called: each one that is still there when its turn comes is
// called once.
void ProjectItemNews::Deliver(const std::shared_ptr<CProjectItem*>& life, Batch batch) {
    // Items may have died while the batch waited in the queue. If nothing is left, no observer is
    // called.
    std::erase_if(batch.added, [](const auto& item) { return !IsWrapperItemAlive(item.Get()); });
    std::erase_if(batch.removed, [](const auto& item) { return !IsWrapperItemAlive(item.Get()); });
    std::erase_if(batch.changes, [](const auto& change) {
        InterfaceRef<IqxProjectItem> item;
        return change->GetItem(item.Var()) || !item || !IsWrapperItemAlive(item.Get());
    });
    if (batch.IsEmpty()) return;
    const auto pointersOf = [](const auto& list) {
        std::vector<decltype(list[0].Get())> pointers;
        for (const auto& one : list) pointers.push_back(one.Get());
        return pointers;
    };
    const auto added = pointersOf(batch.added), removed = pointersOf(batch.removed);
    const auto changes = pointersOf(batch.changes);
    const auto listOf = [](const auto& list) { return list.empty() ? nullptr : list.data(); };
    std::vector<int64_t> told;
    // The list is searched anew after each call, because the call may have changed it and made
    // iterators invalid. With cookies 0, 1 and 2, if observer 0 removes 1 and adds 3, then 2 and 3
    // are still called.
    while (*life) {
        const std::vector<Observer>& observers = (*life)->m_news->observers;
        const auto next = std::ranges::find_if(
            observers, [&](const Observer& one) { return std::ranges::find(told, one.cookie) == told.end(); });
        if (next == observers.end()) return;
        told.push_back(next->cookie);
        // This reference keeps the observer alive if it removes itself during its own call.
        const auto object = InterfaceRef<IqxProjectItemObserver>::Share(next->object.Get());
        // A thrown error is caught and logged, so the remaining observers are still called and the
        // item's queue goes on. The returned result isn't looked at.
        const MgErr err = TryMgErr([&] {
            object->OnItemsChanged(static_cast<uint32_t>(added.size()), listOf(added),
                                   static_cast<uint32_t>(removed.size()), listOf(removed),
                                   static_cast<uint32_t>(changes.size()), listOf(changes));
        });
        if (err) DbgMsg(kDWarn) << "An observer of a project item failed: " << err;
    }
}

// The functions of items.

static ProjectItemNews& NewsOf(std::unique_ptr<ProjectItemNews>& news) {
    // Created on first use, so an item without observers, suppression or deferral needs none.
    // Other code has to test m_news for null.
    if (!news) news = std::make_unique<ProjectItemNews>();
    return *news;
}

int64_t CProjectItem::AddObserver(IqxProjectItemObserver* observer, uint32_t typeCount, const QXGuidType* types) {
    std::vector<ProjectItemNews::Observer>& observers = NewsOf(m_news).observers;
    int64_t cookie = 0;
    // One above the highest cookie in the list: 0 for the first observer, 4 if 0 and 3 are
    // registered.
    for (const ProjectItemNews::Observer& one : observers) cookie = std::max(cookie, one.cookie + 1);
    const auto isNull = [](const QXGuidType& type) { return QXGuidEqual(type, *QXGuidNull()); };
    // No types at all, or the null type among them, means everything; then the observer is entered
    // directly, without a filter.
    const bool hearsAll = !typeCount || std::any_of(types, types + typeCount, isNull);
    auto object =
        hearsAll
            ? InterfaceRef<IqxProjectItemObserver>::Share(observer)
            : InterfaceRef<IqxProjectItemObserver>(NewComObject<CProjectItemTypeObserver>(observer, typeCount, types));
    observers.push_back({cookie, std::move(object)});
    // The notifying functions leave early while this count is 0, so it must keep step with the
    // observer lists.
    m_project->m_observerCount++;
    return cookie;
}
void CProjectItem::RemoveObserver(int64_t cookie) {
    if (!m_news) return;
    std::vector<ProjectItemNews::Observer>& observers = m_news->observers;
    const auto found = std::ranges::find(observers, cookie, &ProjectItemNews::Observer::cookie);
    if (found == observers.end()) return;
    // Moved out first, so that the observer is released at the end of the function, when list and
    // count are already right. Its release may run foreign code.
    const ProjectItemNews::Observer removed = std::move(*found);
    observers.erase(found);
    m_project->m_observerCount--;
}

// Looks at this item and the project only; parents are asked in turn as a batch climbs.
bool CProjectItem::IsNotifyEnabled() const {
    return !(m_news && m_news->suppressed) && !m_project->TestProjectFlags(kProjectIsSilent);
}
// Calls are counted: after two of them, news flows again only after two calls of EnableNotify.
void CProjectItem::DisableNotify() {
    NewsOf(m_news).suppressed++;
}
void CProjectItem::EnableNotify() {
    if (m_news && m_news->suppressed)
        m_news->suppressed--;
    else
        DbgMsg(kDWarnInternal) << "Enable notify is not matched with disable.";
}
void CProjectItem::DeferNotify() {
    NewsOf(m_news).deferred++;
}
void CProjectItem::EndDeferNotify() {
    if (!m_news || m_news->deferred <= 0) {
        DbgMsg(kDWarnInternal) << "The end of a deferral that didn't begin";
        return;
    }
    // Only the end of the outermost deferral sends, and everything collected goes out as one
    // batch.
    if (--m_news->deferred || m_news->pending.IsEmpty()) return;
    // The collected news is taken out before anyone is told, so a deferral that an observer begins
    // starts with an empty batch.
    const ProjectItemNews::Batch pending = std::move(m_news->pending);
    m_news->pending = {};
    ProjectItemNews::Notify(*this, pending);
}

// The batch takes its own reference, so callers may pass a temporary object.
void CProjectItem::NotifyChanged(IqxProjectItemChange* change) {
    if (!m_project->m_observerCount || !IsNotifyEnabled()) return;
    ProjectItemNews::Batch batch;
    batch.changes.push_back(InterfaceRef<IqxProjectItemChange>::Share(change));
    ProjectItemNews::Notify(*this, batch);
}
// Called on the parent. If the child gets no wrapper, nobody is told.
void CProjectItem::NotifyItemAdded(CProjectItem& child) {
    if (!m_project->m_observerCount || !IsNotifyEnabled()) return;
    ProjectItemNews::Batch batch;
    batch.added.emplace_back();
    if (GetWrapper(&child, batch.added[0].Var())) return;
    ProjectItemNews::Notify(*this, batch);
}
// Also sees to the child's deletion. Without observers in the project, or if the wrapper can't be
// made, the child is deleted at once. Otherwise it isn't deleted here, and the wrapper stands for
// it while observers are told.
void CProjectItem::NotifyItemRemoved(CProjectItem& child) {
    if (!m_project->m_observerCount) return m_project->DeleteItem(&child);
    ProjectItemNews::Batch batch;
    batch.removed.emplace_back();
    if (CreateDestroyWrapper(&child, batch.removed[0].Var())) return m_project->DeleteItem(&child);
    // Suppression is tested only now, because the child needs its wrapper even when nobody is
    // told.
    if (IsNotifyEnabled()) ProjectItemNews::Notify(*this, batch);
}
