// When a project closes, and how.
//
//     CloseIfIdle      nobody makes it any more, no program refers to it, and it isn't the default one
//     Close            somebody closes it; the user and the programs may refuse
//       |
//     m_pendingClose   waits until whoever works on the project has done so, and a program that closes it has gone on.
//       |              Opened again meanwhile, the project stays
//     ClosePending     tells the programs; those that handle the end of their application are at work on it, too
//       |
//     it is removed, with all that is in its own contexts
#include <algorithm>
#include <array>
#include <bit>
#include <memory>

#include "context/AppState.h"
#include "context/QXContext.h"
#include "dialogs/Alerts.h"
#include "editor/CloseNews.h"
#include "events/EventRecords.h"
#include "execsupp/ErrorClusters.h"
#include "linker/CloseOperation.h"
#include "linker/LinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectUtils.h"
#include "server/References.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

static CProject* FindOpenProject(const QXGuidType& id) {
    CProjectItem* const item = FindProjectItemByGUID(id);
    return item && item->IsProject() ? item->GetProject() : nullptr;
}

// References and other holds that keep a project open.

void CProject::ChangeVIServerRefCount(int32_t change) {
    if (!change) return;
    m_serverRefCount += change;
    if (m_serverRefCount < 0) {
        DbgMsg(kDWarn) << "Too many calls to RemoveVIServerRef";
        m_serverRefCount = 0;
    }
    if (change < 0 && !m_serverRefCount) CloseIfIdle();
}
void CProject::ForgetVIServerRefs(int32_t count) {
    m_serverRefCount = std::max(0, m_serverRefCount - count);
    if (!m_serverRefCount && !m_isRemoving) CloseIfIdleLater();
}
void CProject::StartNormalLifetimeManagement() {
    if (m_creationHolds < 1)
        DbgMsg(kDWarnInternal) << "bogus StartNormalLifetimeManagement call";
    else
        m_creationHolds--;
    CloseIfIdle();
}
void CProject::EndCreation() {
    m_recordsChanges = true;
    SetProjectFlags(kProjectIsMade, false);
    StartNormalLifetimeManagement();
}

bool CProject::IsUnheld() const {
    return !m_creationHolds && (!m_isDefault || GetAppQuitState());
}
bool CProject::IsReleasedOrQuitting() const {
    return TestProjectFlags(kProjectContextsClosed) || GetAppQuitState();
}
bool CProject::IsReleasedOrFlagged() const {
    return TestProjectFlags(kProjectWasNotHidden) || IsReleasedOrQuitting();
}
bool CProject::IsLinkObjProjectClosing(const LinkObj& object) {
    const std::vector<CProjectItem*> items = FindItemsOfLinkObj(object);
    if (!items.empty() && items[0]->GetProject()->IsReleasedOrFlagged()) return true;
    const uint64_t number = object.GetIdentity().GetContext();
    const QXContext* const context = number ? QXContext::Find(number) : nullptr;
    if (!context) return false;
    const CProject* const project = GetProjectForContext(*context);
    return (project && project->IsReleasedOrQuitting()) || context->IsClosing();
}
bool CProject::MayClose() const {
    if (TestProjectFlags(kProjectClosesFinally) || IsReleasedOrQuitting()) return true;
    return IsUnheld() && (!m_serverRefCount || TestProjectFlags(kProjectKeepsReferences));
}

int32_t CProject::EndWork() {
    if (m_workers <= 0) {
        DbgMsg(kDWarnInternal) << "Invalid count";
        return 0;
    }
    if (!--m_workers) CloseIfIdleLater();
    return m_workers;
}

void CProject::CloseIfIdle() {
    if (m_isRemoving || TestProjectFlags(kProjectCloses) || m_workers > 0 || m_pendingClose || !MayClose()) return;
    if (!m_linkObj) return RemoveProject();
    CloseOptions options;
    options.unlink = options.onlyIfIdle = true;
    Close(options);
}
MgErr CProject::CloseIfIdleLater() const {
    const auto close = [](uint64_t low, uint64_t high, uint64_t, uint64_t) {
        const auto id = std::bit_cast<QXGuidType>(std::array{low, high});
        if (CProject* const project = FindOpenProject(id)) project->ClosePending();
    };
    const auto id = std::bit_cast<std::array<uint64_t, 2>>(m_guid);
    return PostUserProcEvent(close, id[0], id[1], 0, 0, true);
}

// Closing a project.

namespace {

std::vector<VirtualInstrument*> VIsOf(const QXContext& context) {
    std::vector<VirtualInstrument*> vis;
    for (TestSetIterator all(context.GetNumber()); VirtualInstrument* const vi = all.Next();) vis.push_back(vi);
    return vis;
}

bool IsRunning(const std::vector<QXContext*>& contexts) {
    for (const QXContext* const context : contexts)
        for (const VirtualInstrument* const vi : VIsOf(*context))
            if (vi->GetExecState() > kVIIsIdle) return true;
    return false;
}

// Asks the programs, which may refuse that their application closes. If they agree, the project closes afterwards.
class ApplicationCloses final : public FilterEventData {
public:
    ApplicationCloses(const CProject& project, const CProject::CloseOptions& options)
        : m_project(project.GetGUID()), m_options(options) {
        m_options.eventDone = true;
    }

private:
    void CarryOut(EventD&) override {
        if (CProject* const project = FindOpenProject(m_project)) project->Close(m_options);
    }
    void Refuse(EventD&) override {}
    const QXGuidType m_project;
    CProject::CloseOptions m_options;
};
bool AskPrograms(const CProject& project, const CProject::CloseOptions& options) {
    const EventSource application;
    const QXContext* const context = project.GetContext();
    if (!context || !IsEventRegistered(application, kAppInstanceCloseQuestion)) return false;
    const auto event =
        std::make_shared<EventOf<AppCloseD>>(MakeEventD(application, kAppInstanceCloseQuestion), uint8_t{0});
    event->Data().ref = QXContextGetThisAppRefnum(context->GetNumber());
    event->action = std::make_unique<ApplicationCloses>(project, options);
    return OccurEvent(event);
}

// The data of the event that tells programs of a closing project, whose bookmarks they may be showing.
template <class Element>
AutoDSHandle<> ArrayOfOne(Element element) {
    struct Array {
        int32_t count;
        Element element;
    };
    AutoDSHandle<> array(DSNewHClr(sizeof(Array)));
    if (array.Get()) *reinterpret_cast<Array*>(*array.Get()) = {1, element};
    return array;
}
void TellProgramsOfClosing(Path file, const std::string& name) {
    if (GetAppQuitState() || !IsEventRegistered(EventSource(), kBookmarkInfoChangedEvent)) return;
    const AutoDSHandle<LStrHandle> text(StdStringToLStrHandle(name));
    RaiseEvent<BookmarkInfoChangedD>(EventSource(), kBookmarkInfoChangedEvent, ArrayOfOne(file).Get(),
                                     ArrayOfOne(text.Get()).Get());
}

// Observers may close some of the contexts.
void TellContextsOfClosing(CProject& project) {
    std::vector<QXContext*> contexts;
    project.GetAllContextsForProject(&contexts);
    std::vector<uint64_t> numbers;
    for (const QXContext* const context : contexts) numbers.push_back(context->GetNumber());
    for (const uint64_t number : numbers) NotifyContext(number, kContextMayClose, nullptr);
}

// Asks the user whether the project may close. While the application ends, one question counts for all projects.
bool UserLetsGo(const CProject& project) {
    constexpr int32_t kTexts = 33400, kQuestion = 60, kStops = 61, kCancels = 62, kCancelled = 2;
    int32_t answer = 0;
    if (GetAppQuitState() && QXQuitTimeUserResponseForRunningVIs(&answer, false)) return answer != kCancelled;
    const std::string question = FillText(GetAppIndString(kTexts, kQuestion), {project.GetProjectName()});
    return AskUser(question, {GetAppIndString(kTexts, kStops), GetAppIndString(kTexts, kCancels)}, kCancelled) == 1;
}

}  // namespace

MgErr CProject::Close(const CloseOptions& options) {
    const ProjectBusyScope busy;
    if (!m_linkObj || (options.eventDone && !m_isAsked)) return kErrNone;
    const bool standsAlone = TestProjectFlags(kProjectStandsAlone);
    if (options.interactive && !options.unlink && standsAlone) {
        const std::shared_ptr<CProjectItem*> life = m_life;
        std::vector<QXContext*> contexts;
        GetAllContextsForProject(&contexts);
        if (IsRunning(contexts)) {
            m_isAsked = true;
            if (!options.eventDone && AskPrograms(*this, options)) return kErrBadArg;
            if (!m_isDefault && !UserLetsGo(*this)) return kErrBadArg;
            if (!*life) return kErrNone;
        }
        if (!m_isDefault) TellContextsOfClosing(*this);
        if (!*life) return kErrNone;
    }
    const bool programsKnow = m_pendingClose && m_pendingClose->programsKnow;
    m_pendingClose = std::make_unique<CloseOptions>(options);
    m_pendingClose->programsKnow = programsKnow;
    const bool callerGoesOn = !options.interactive && !options.keepReferences && options.unlink && standsAlone;
    if (callerGoesOn && !CloseIfIdleLater()) return kErrNone;  // closes at once when events are no longer handled
    const AutoPath file(m_path);
    const std::string name = GetProjectName();
    ClosePending();
    if (options.interactive) TellProgramsOfClosing(file, name);
    return kErrNone;
}

void CProject::StayOpen() {
    m_isAsked = false;
    m_pendingClose.reset();
}

void CProject::TraceCloseProject() const {
    if (!GetSetting("numStatusItemsToLog")) return;
    const std::string library = m_libraryOnlyItem ? m_libraryOnlyItem->GetName() : std::string();
    WriteStatusMessage("CloseProject, libProjectOnly: %d(%s), defaultProject: %d\n", m_libraryOnlyItem != nullptr,
                       library.c_str(), m_isDefault);
}

// Tells the programs that their application ends. Those that handle this event keep the project open until they have
// done so.
void CProject::TellPrograms() {
    if (!TestProjectFlags(kProjectStandsAlone) || GetAppQuitState()) return;
    std::vector<QXContext*> contexts;
    GetAllContextsForProject(&contexts);
    std::vector<uint32_t> applications;
    for (const QXContext* const context : contexts)
        applications.push_back(QXContextGetThisAppRefnum(context->GetNumber()));
    BeginWork();
    for (const uint32_t application : applications) {
        AppCloseD record(MakeEventD(EventSource(), kAppInstanceCloseEvent), 0);
        record.ref = application;
        BeginWork();
        const auto goOn = [id = m_guid] {
            if (CProject* const project = FindOpenProject(id)) project->EndWork();
        };
        if (!TellProgramsOfClose(record, goOn)) EndWork();
    }
    EndWork();
}

// Closes the project, with everything in its own contexts. A context whose programs don't end stays.
void CProject::ClosePending() {
    // Called again when the work has ended.
    if (m_isRemoving || TestProjectFlags(kProjectCloses) || m_workers > 0) return;
    if (!m_pendingClose) return CloseIfIdle();
    const CloseOptions options = *m_pendingClose;
    if (options.onlyIfIdle && !MayClose()) return m_pendingClose.reset();
    m_pendingClose->programsKnow = true;
    if (!options.programsKnow) TellPrograms();
    if (m_workers > 0) return;
    TraceCloseProject();
    const std::shared_ptr<CProjectItem*> life = m_life;
    SetProjectFlags(kProjectKeepsReferences, options.keepReferences);
    SetProjectFlags(kProjectCloses, true);
    SetProjectFlags(kProjectClosesFinally, options.final);
    SaveLocalSettings();  // it may be opened again while its programs end
    if (TestProjectFlags(kProjectStandsAlone)) {
        SetProjectFlags(kProjectContextsClosed, true);
        SetProjectFlags(kProjectWasNotHidden, !m_isHidden);
        std::vector<QXContext*> contexts;
        GetAllContextsForProject(&contexts);
        std::vector<uint64_t> numbers;
        for (const QXContext* const context : contexts) numbers.push_back(context->GetNumber());
        for (const uint64_t number : numbers) {
            if (const QXContext* const context = QXContext::Find(number)) CloseAnyway(VIsOf(*context));
        }
    }
    if (*life) RemoveProject();
}
