/*
 * Serves as the object through which providers talk to the project: it answers for many COM
 * interfaces and passes questions on to the providers. Between AttachProject and DetachProject it
 * knows a project, and keeps a map from item types to the validators that want to be asked about
 * them. Hooks and saving for previous versions visit the providers directly instead. Notifications
 * are queued from other threads and delivered by posted events; their queue is shared with these
 * events, so it can outlive the site. End, not a plain delete, finishes the site.
 */
#include "project/ProjectServerSite.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

#include "dialogs/Alerts.h"
#include "editor/WindowList.h"
#include "execsys/EContext.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "project/DependencyManager.h"
#include "project/ItemIdentifiers.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/Providers.h"
#include "windows/PostWork.h"
#include "wuq_shared/osdep/WideStr.h"

// Notifications. Any thread may add some; those of one kind are delivered together, by one event.

struct CProjectServerSite::Notifications {
    struct One {
        IqxProjectCallback* callback;  // holds a reference
        uint64_t value;
    };
    // While isPosted is set, an event is on its way that will take everything in waiting. Both
    // change together under the mutex.
    struct Kind {
        std::vector<One> waiting;
        bool isPosted = false;
    };
    std::atomic<bool> isOver = false;  // the site has been deleted: no more callbacks
    std::mutex mutex;                  // guards the other members; never held during a callback
    Kind kinds[2];

    // Empties the queue in one step and clears isPosted, so a notification that arrives from now
    // on posts a new event. The caller owns the references in the list.
    std::vector<One> Take(uint32_t kind) {
        const std::lock_guard hold(mutex);
        kinds[kind].isPosted = false;
        return std::exchange(kinds[kind].waiting, {});
    }
    // Runs on the list that Take has removed, without the lock, so a callback may queue further
    // notifications.
    void Deliver(uint32_t kind) {
        for (const auto& [called, argument] : Take(kind)) {
            // Tested anew for each callback, because one of them may end the site. The others are
            // then released without being called.
            if (!isOver) called->Call(argument);
            called->Release();
        }
    }
};

// Adds a notification and posts an event unless one is already pending. If it succeeds, the
// callback is released after delivery or by the destructor; if it fails, it is released here.
HResult CProjectServerSite::QueueNotification(IqxProjectCallback* callback, uint64_t value, uint32_t kind) {
    // The kind is an index into an array of two.
    if (kind > 1 || !callback) return kHResultBadArg;
    // Taken before the entry is visible to others, as delivery on another thread may release it at
    // once.
    callback->AddRef();
    const MgErr err = TryMgErr([&]() -> MgErr {
        const std::lock_guard hold(m_notifications->mutex);
        Notifications::Kind& its = m_notifications->kinds[kind];
        its.waiting.push_back({callback, value});
        if (its.isPosted) return kErrNone;
        const LoopKind loop = kind ? LoopKind::kNotTracking : LoopKind::kRootNotBusy3;
        // The event owns a share of the queue and doesn't touch the site, which may be gone by
        // then. It is posted under the lock, so PostWork must not run the work at once: Deliver
        // locks the same mutex.
        const MgErr notPosted = PostWork([all = m_notifications, kind] { all->Deliver(kind); }, loop);
        its.isPosted = !notPosted;
        // The lock is still held, so the last entry is the one just added. Without an event nobody
        // would deliver it.
        if (notPosted) its.waiting.pop_back();
        return notPosted;
    });
    if (!err) return kHResultOK;
    callback->Release();
    return kHResultFail;
}
HResult CProjectServerSite::QueueNotificationKind0(IqxProjectCallback* callback, uint64_t value) {
    return QueueNotification(callback, value, 0);
}

// Creation and removal.

CProjectServerSite::CProjectServerSite() : m_notifications(std::make_shared<Notifications>()) {}
CProjectServerSite::~CProjectServerSite() {
    // The manager may be held by others for longer than the site exists, so it must forget the
    // site first.
    if (m_dependencyManager) m_dependencyManager->DetachSite();
    // Releases what was never delivered. An event that is still pending then finds empty lists.
    for (const uint32_t kind : {0, 1})
        for (const Notifications::One& one : m_notifications->Take(kind)) one.callback->Release();
}
CProjectServerSite* CProjectServerSite::New() {
    return NewComObject<CProjectServerSite>();
}
void CProjectServerSite::End(CProjectServerSite* site) {
    // Set before deletion, which may come later on another thread, so that callbacks stop from
    // here on.
    site->m_notifications->isOver = true;
    // Deletion belongs to the UI thread. PostWork answers nonzero when it can't post; then the
    // site is deleted right here rather than not at all.
    if (IsUIThreadContext() || PostWork([site] { delete site; })) delete site;
}

const InterfaceMapEntry* CProjectServerSite::GetInterfaceMap() {
    using Site = CProjectServerSite;
    // Several IDs lead to one face: older versions of an interface are served by the newest. That
    // requires each newer version to begin with the methods of the older ones in the same order.
    // kNoMoreFaces ends the table.
    static const InterfaceMapEntry map[] = {FaceOf<Site, IpzChangeNotify2>(kIpzChangeNotifyId),
                                            FaceOf<Site, IpzChangeNotify2>(kIpzChangeNotify2Id),
                                            FaceOf<Site, IpzServerSite2>(kIpzServerSiteId),
                                            FaceOf<Site, IpzServerSite2>(kIpzServerSite2Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSiteId),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite2Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite3Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite4Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite5Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite6Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite7Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite8Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite9Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite10Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSite11Id),
                                            FaceOf<Site, IqxProjectSite11>(kIqxProjectSiteGetPropBagId),
                                            FaceOf<Site, IpzServiceProvider>(kIpzServiceProviderId),
                                            FaceOf<Site, IqxChildValidator>(kIqxChildValidatorId),
                                            FaceOf<Site, IqxRunHook>(kIqxRunHookId),
                                            FaceOf<Site, IqxIconToImageConverter>(kIqxIconToImageConverterId),
                                            FaceOf<Site, IqxDefaultDragDrop>(kIqxDefaultDragDropId),
                                            FaceOf<Site, IqxItemTypeAttributesService>(kIqxItemTypeAttributesServiceId),
                                            FaceOf<Site, IqxQuillexPreferences>(kIqxQuillexPreferencesId),
                                            FaceOf<Site, IqxDependencyService>(kIqxDependencyServiceId),
                                            FaceOf<Site, IqxProjectError>(kIqxProjectErrorId),
                                            FaceOf<Site, IqxProjectSavedForPrevious2>(kIqxProjectSavedForPreviousId),
                                            FaceOf<Site, IqxProjectSavedForPrevious2>(kIqxProjectSavedForPrevious2Id),
                                            FaceOf<Site, IqxProjectAddHyperlink>(kIqxProjectAddHyperlinkId),
                                            FaceOf<Site, IqxProjectAddDiskFolder2>(kIqxProjectAddDiskFolderId),
                                            FaceOf<Site, IqxProjectAddDiskFolder2>(kIqxProjectAddDiskFolder2Id),
                                            FaceOf<Site, IqxDebugWebServerService>(kIqxDebugWebServerServiceId),
                                            kNoMoreFaces};
    return map;
}

// The service must be in the list, but the interface asked for may be another one that the site
// has: asking for the service kIqxProjectErrorId with the ID kIqxRunHookId succeeds.
HResult CProjectServerSite::QueryService(const InterfaceId& service, const InterfaceId& id, void** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    for (const InterfaceId& one :
         {kIqxProjectSiteId, kIqxProjectSite2Id, kIqxProjectSite3Id, kIqxProjectSite4Id, kIqxProjectSite5Id,
          kIqxProjectSite6Id, kIqxProjectSite7Id, kIqxProjectSite8Id, kIqxChildValidatorId, kIqxIconToImageConverterId,
          kIqxDependencyServiceId, kIqxProjectErrorId, kIqxProjectSiteGetPropBagId, kIqxItemTypeAttributesServiceId,
          kIqxProjectAddDiskFolderId, kIqxProjectAddDiskFolder2Id, kIqxProjectAddHyperlinkId, kIqxQuillexPreferencesId,
          kIqxDebugWebServerServiceId})
        if (one == service) return QueryInterface(id, out);
    // An unknown service gives 1, which isn't negative, so callers must look at the output, which
    // is null.
    return 1;
}

// Null while no project is attached.
IpzOrvel4* CProjectServerSite::GetUtilityObject() const {
    return m_project ? m_project->GetOrvel() : nullptr;
}

// A guard for calls that touch items: it gives the caller's own answer on the UI thread, and a
// failure with a warning in the log elsewhere. With kHResultOK passed in, a nonzero result means
// refused.
HResult CProjectServerSite::OnUIThreadOnly(HResult there) {
    if (IsUIThreadContext()) return there;
    DbgMsg(kDWarn) << "Calling project item wrapper from non-ui thread";
    return kHResultFail;
}

void CProjectServerSite::AttachProject(CProject* project) {
    // Comes first, since the next two calls reach the providers through GetUtilityObject, which
    // needs the project.
    m_project = project;
    BuildValidatorMap();
    CTypeAttributes::UpdateFromOrvel(GetUtilityObject());
}

void CProjectServerSite::DetachProject() {
    m_project = nullptr;
    m_validators.clear();  // providers may hold a reference to this site
}

void CProjectServerSite::BuildValidatorMap() {
    // Allows the map to be built again without entering validators twice.
    m_validators.clear();
    VisitProviders(GetUtilityObject(), [this](HResult, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef validator(QueryFor<IqxChildValidator>(provider, kIqxChildValidatorId));
        const InterfaceRef types(QueryFor<IpzProvider>(provider, kIpzProviderId));
        GuidArray list;
        // A provider enters the map if it validates and also names its types. It gets one entry
        // for each type, and a type may have several validators.
        if (validator && types && types->GetTypeList(&list.guids, &list.count) == kHResultOK)
            for (const QXGuidType& type : list)
                m_validators.emplace(type, InterfaceRef<IqxChildValidator>::Share(validator.Get()));
        // Goes on to the next provider, whether or not this one was entered.
        return true;
    });
}

// Asking validators.

template <class Question>
HResult CProjectServerSite::AskValidators(const QXGuidType& type, HResult goesOn, const Question& ask) {
    // Asks the validators of a type in turn and stops at the first answer that differs from
    // goesOn. If all agree, or the type has no validators, the result is goesOn.
    std::vector<InterfaceRef<IqxChildValidator>> validators;  // a copy, since a validator may close the project
    // The copies hold references of their own, so the validators survive even if DetachProject
    // clears the map during a question.
    for (auto [one, end] = m_validators.equal_range(type); one != end; ++one)
        validators.push_back(InterfaceRef<IqxChildValidator>::Share(one->second.Get()));
    for (const InterfaceRef<IqxChildValidator>& one : validators)
        if (const HResult answer = ask(*one.Get()); answer != goesOn) return answer;
    return goesOn;
}
HResult CProjectServerSite::CanAddChildOfType(uint64_t value, QXGuidType type, IUnknown* parent) {
    // The parent's type chooses the validators here and in CanMoveChild; ValidateNewItem goes by
    // the type of the new item, and ValidateExistingItem by that of the item itself.
    return AskValidators(GetObjectTypeID(parent), 0,
                         [&](IqxChildValidator& its) { return its.CanAddChildOfType(value, type, parent); });
}
HResult CProjectServerSite::CanMoveChild(IUnknown* parent, IUnknown* item, uint32_t flags) {
    return AskValidators(GetObjectTypeID(parent), 0,
                         [&](IqxChildValidator& its) { return its.CanMoveChild(parent, item, flags); });
}
HResult CProjectServerSite::ValidateNewItem(const wchar_t* name, QXGuidType type, IUnknown* parent,
                                            const wchar_t* path) {
    return AskValidators(type, 0,
                         [&](IqxChildValidator& its) { return its.ValidateNewItem(name, type, parent, path); });
}
HResult CProjectServerSite::ValidateExistingItem(IUnknown* parent, IUnknown* item, uint32_t flags, uint64_t context) {
    return AskValidators(GetObjectTypeID(item), 0, [&](IqxChildValidator& its) {
        return its.ValidateExistingItem(parent, item, flags, context);
    });
}
HResult CProjectServerSite::Validate7(IUnknown* object, uint64_t a, uint64_t b) {
    return AskValidators(GetObjectTypeID(object), 0,
                         [&](IqxChildValidator& its) { return its.Validate7(object, a, b); });
}
HResult CProjectServerSite::FilterChildType(QXGuidType type, IUnknown* item, IUnknown* caller, uint32_t* out) {
    // The answer that passes the question on is 1 here, not 0: a validator that returns 0 has
    // decided, and the later ones aren't asked.
    return AskValidators(type, 1, [&](IqxChildValidator& its) { return its.FilterChildType(type, item, caller, out); });
}

// Calls that go to all providers.

HResult CProjectServerSite::RunHooks(HResult (IqxRunHook::*hook)(void*), void* value) {
    // Holds until the function returns, so it covers the hooks of all providers that are visited.
    const AutoSuspendAllNonModalInput suspended;
    HResult last = kHResultOK;
    const HResult listed =
        VisitProviders(GetUtilityObject(), [&](HResult result, IUnknown* provider, const QXGuidType&) {
            const InterfaceRef its(QueryFor<IqxRunHook>(provider, kIqxRunHookId));
            // A provider that couldn't be obtained ends the round with its error. One without the
            // interface is skipped and leaves the last result as it is.
            if (result < 0)
                last = result;
            else if (its)
                last = (its.Get()->*hook)(value);
            return last >= 0;
        });
    // An error of the visit itself goes before the result of the hooks.
    return listed < 0 ? listed : last;
}

// Stops at the first provider that fails. Positive answers are turned into kHResultOK, unlike in
// RunHooks, which returns them.
HResult CProjectServerSite::SaveForPrevious(uint32_t version, IUnknown* project) {
    HResult last = kHResultOK;
    VisitProviders(GetUtilityObject(), [&](HResult, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef its(QueryFor<IqxProjectSavedForPrevious>(provider, kIqxProjectSavedForPreviousId));
        last = its ? its->SaveForPrevious(version, project) : kHResultOK;
        return last >= 0;
    });
    return last < 0 ? last : kHResultOK;
}

// Moves the texts into the list by pointer, then frees the array that held them. The texts
// themselves now belong to the list.
static void AppendTexts(std::vector<wchar_t*>* list, wchar_t** texts, uint32_t count) {
    if (texts) list->insert(list->end(), texts, texts + count);
    ZDFree(texts);
}
static HResult GiveList(const std::vector<wchar_t*>& list, wchar_t*** out) {
    // An empty list needs no array; the output keeps the null that the caller has set.
    if (list.empty()) return kHResultOK;
    *out = static_cast<wchar_t**>(std::malloc(list.size() * sizeof(wchar_t*)));
    if (!*out) return kHResultNoMemory;
    std::copy(list.begin(), list.end(), *out);
    return kHResultOK;
}

// Collects two parallel lists from the providers: the text at one index in the first belongs to
// the same index in the second. The receiver gets the arrays and the texts in them.
HResult CProjectServerSite::SaveForPreviousWithList(uint32_t version, IUnknown* project, uint32_t* count,
                                                    wchar_t*** first, wchar_t*** second) {
    if (!count || !first || !second) return kHResultNullPointer;
    *count = 0;
    *first = *second = nullptr;
    std::vector<wchar_t*> allFirst, allSecond;
    HResult result = kHResultOK;
    const HResult listed = VisitProviders(GetUtilityObject(), [&](HResult made, IUnknown* provider, const QXGuidType&) {
        result = made;
        if (made < 0) return true;
        const InterfaceRef newer(QueryFor<IqxProjectSavedForPrevious2>(provider, kIqxProjectSavedForPrevious2Id));
        const InterfaceRef older(QueryFor<IqxProjectSavedForPrevious>(provider, kIqxProjectSavedForPreviousId));
        uint32_t added = 0;
        wchar_t **names = nullptr, **values = nullptr;
        // The newer interface is preferred, as it alone returns lists. With the older one nothing
        // is added for this provider.
        if (newer)
            result = newer->SaveForPreviousWithList(version, project, &added, &names, &values);
        else if (older)
            result = older->SaveForPrevious(version, project);
        // Both lists are taken or neither, with the same count, so that their indexes keep
        // matching.
        if (result >= 0 && names && values) {
            AppendTexts(&allFirst, names, added);
            AppendTexts(&allSecond, values, added);
        }
        return result >= 0;
    });
    if (listed < 0) return listed;
    // If the second array can't be had, the first has to go too. The texts are freed through the
    // vectors, which know them all whichever array failed.
    if (GiveList(allFirst, first) || GiveList(allSecond, second)) {
        ZDFree(std::exchange(*first, nullptr));
        for (const auto* list : {&allFirst, &allSecond})
            for (wchar_t* text : *list) WideStrFree(text);
        return kHResultNoMemory;
    }
    *count = static_cast<uint32_t>(allFirst.size());
    return result;
}

// Items.

HResult CProjectServerSite::BindItemForProject(IpzOrvel4* orvel, const CZDIM& item, CProject* project, IUnknown** out) {
    if (!orvel || !out) return kHResultNullPointer;
    // Makes the project known for this GUID before binding. An all-zero GUID identifies nothing,
    // and one that the project finds already needs no association.
    if (project && !QXGuidEqual(item.id, *QXGuidNull()) && !project->FindItemByGUID(item.id))
        AssociateItemGUID(item.id, *project);
    return orvel->BindToItem(&item, out);
}
HResult CProjectServerSite::BindEnumeratedItems(IpzOrvel4* orvel, IEnumZDIM* items, IUnknown** faces, uint32_t count,
                                                CProject* project) {
    if (!orvel || !items) return kHResultNullPointer;
    for (ItemIdentifier item; !items->Next(1, &item, nullptr);)
        if (project && !QXGuidEqual(item.id, *QXGuidNull()) && !project->FindItemByGUID(item.id))
            AssociateItemGUID(item.id, *project);
    return orvel->BulkBindItems(items, faces, count);
}
// Returns 1 if the bag has no text under the key or an empty one. A text that is no GUID, or that
// of an unknown item, gives kHResultOK with a null item, so callers must test both.
HResult CProjectServerSite::FindItemFromTextGuid(IqxProjectPropertyBag* bag, const wchar_t* key, CProjectItem** out) {
    if (!bag || !out) return kHResultNullPointer;
    *out = nullptr;
    wchar_t* value = nullptr;
    if (bag->GetStringProperty(key, &value) || !value) return 1;
    // Converts the text and takes over the wide string that the bag handed out.
    const std::string text = TakeWideStr(value);
    if (text.empty()) return 1;
    QXGuidType id;
    // Accepts the text with or without braces: "1234..." is read as "{1234...}".
    if (BracedTextToGuid(text.front() == '{' ? text : '{' + text + '}', &id)) *out = FindProjectItemByGUID(id);
    return kHResultOK;
}
HResult CProjectServerSite::ItemChanged(const CZDIM* item) {
    if (const HResult refused = OnUIThreadOnly(kHResultOK)) return refused;
    // Searches all projects rather than the attached one, and notifies the project that has the
    // item. A null or unknown item is ignored and still gives kHResultOK.
    const CProjectItem* const found = item ? FindProjectItemByGUID(item->id) : nullptr;
    if (found) found->GetProject()->ItemChangedFromSite(item->id);
    return kHResultOK;
}
HResult CProjectServerSite::LookupItemByGuid(QXGuidType id, uint32_t a, int64_t b, uint32_t c) {
    const ItemIdentifier item(id);
    return LookupItem(&item, a, b, c);
}
// Tests whether the attached project has the item; the three numbers play no part. Without a
// project it fails.
HResult CProjectServerSite::LookupItem(const CZDIM* item, uint32_t, int64_t, uint32_t) {
    return item && m_project && m_project->FindItemByGUID(item->id) ? kHResultOK : kHResultFail;
}
HResult CProjectServerSite::GetUnknown(IUnknown** out) {
    return QueryInterface(kIUnknownId, reinterpret_cast<void**>(out));
}
HResult CProjectServerSite::RenameItemByGuid(QXGuidType id) {
    const ItemIdentifier item(id);
    // Off the UI thread this fails before RenameItem is reached.
    return OnUIThreadOnly(kHResultOK) ? kHResultFail : RenameItem(&item);
}

// Smaller interfaces.

HResult CProjectServerSite::GetDependencyManager(IqxDependencyManager** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // Made at the first request and then shared. An existing manager gets one more reference for
    // the caller; a new one is handed out just as NewComObject returns it.
    if (m_dependencyManager) {
        m_dependencyManager->AddRef();
    } else if (TryMgErr([this] { m_dependencyManager = NewComObject<CProjectDependencyManager>(this); })) {
        return kHResultNoMemory;
    }
    *out = m_dependencyManager;
    return kHResultOK;
}
// Follows the MessageBox function of Windows: the low four bits of style choose the buttons, and
// the result has the numbers that Windows uses, such as 6 for Yes and 7 for No.
HResult CProjectServerSite::ShowMessageBox(const wchar_t* message, const wchar_t* caption, uint32_t style,
                                           uint32_t* out) {
    if (const HResult refused = OnUIThreadOnly(kHResultOK)) return refused;
    constexpr int32_t kButtonTexts = 14535;
    struct Button {
        int32_t text;  // the number of a text in the list
        uint32_t result;
    };
    constexpr Button kOK = {11, 1}, kCancel = {12, 2}, kAbort = {15, 3}, kRetry = {16, 4}, kIgnore = {17, 5},
                     kYes = {13, 6}, kNo = {14, 7};
    // The index is the button style. Style 4 has Yes and No, so choosing the second button gives
    // 7.
    constexpr struct {
        uint32_t count;
        Button buttons[3];
    } kStyles[] = {{1, {kOK}},       {2, {kOK, kCancel}},   {3, {kAbort, kRetry, kIgnore}}, {3, {kYes, kNo, kCancel}},
                   {2, {kYes, kNo}}, {2, {kRetry, kCancel}}};
    uint32_t result = 1;
    // Styles beyond the table, 6 to 15, show nothing and answer 1, as OK would.
    if ((style & 15) < std::size(kStyles)) {
        const auto& [count, buttons] = kStyles[style & 15];
        const auto text = [&](uint32_t i) { return GetAppIndString(kButtonTexts, buttons[i].text); };
        const std::string question = Utf8FromWide(message), title = Utf8FromWide(caption);
        uint32_t chosen = 0;
        if (count == 1) {
            OneButtonAlertStd(question, text(0), title);
        } else if (count == 2) {
            // The alert tells whether the first button was chosen; this is turned into an index
            // into buttons.
            chosen = TwoButtonAlertStd(question, text(0), text(1), 1, title) ? 0 : 1;
        } else {
            const int32_t answer = AskUser(question, {text(0), text(1), text(2)}, 1, title);
            // Answers count from 1, and 0 means that the dialog was closed. In style 3 an answer
            // of 2 gives index 1, which is No, and closing gives index 2, which is Cancel.
            chosen = answer ? uint32_t(answer) - 1 : 2;  // closing it is no "Yes"
        }
        result = buttons[chosen].result;
    }
    if (out) *out = result;
    return kHResultOK;
}

// Keeps the latest code only. GetRecordedError reads it without clearing it, so it can be read
// again.
HResult CProjectServerSite::RecordError(uint32_t code) {
    m_recordedError = code;
    return kHResultOK;
}
// No devices are plugged into real-time targets.
HResult CProjectServerSite::GetRTPluginDevices(uint32_t*, RTDeviceRecord**) {
    return kHResultFail;
}
HResult CProjectServerSite::GetRecordedError(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = m_recordedError;
    return kHResultOK;
}
HResult CProjectServerSite::HasTypeAttributes(QXGuidType type, uint32_t count, const QXGuidType* attributes) {
    // HasAll is negated because 0 means success here: the result is 0 if the type has all the
    // attributes, and 1 otherwise.
    return !CTypeAttributes::HasAll(type, count, attributes);
}
