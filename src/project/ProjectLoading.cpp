// Makes projects: from their files, without a file, and for single libraries.
#include "context/AppState.h"
#include "context/ContextService.h"
#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "execsupp/ErrorClusters.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/Above.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "project/Aliases.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/IProject.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectLinkObj.h"
#include "project/ProjectLocalSettings.h"
#include "project/ProjectUtils.h"
#include "saveload/Prefetch.h"
#include "server/CallVI.h"
#include "tdcore/QXData.h"
#include "windows/PostWork.h"

// Loading a project from its file.

CProject* CProject::LoadProjectFromPath(const PathRef& path, uint32_t loadFlags, MgErr* err, LinkIdentity* identity,
                                        bool readsChanges, bool creationFlag) {
    // Locals end in reverse order, so this one outlasts closing below: whatever closing gives up
    // is closed while the busy scope still holds.
    const ProjectBusyScope busy;
    // Reset before the first return, so that a caller who looks at it after a failure finds an
    // empty identity and not an old one.
    if (identity) *identity = LinkIdentity();
    *err = kErrNone;
    // A file that is open already gives its present project, without being read again. loadFlags,
    // readsChanges and creationFlag have no effect in that case.
    if (CProject* const open = FindByFile(path)) {
        open->AddCreationHold();
        open->StayOpen();
        if (identity && open->m_linkObj) *identity = open->m_linkObj->GetIdentity();
        return open;
    }
    const AutoCloseOperation closing;  // closes what turns out not to be needed
    std::shared_ptr<CProjectData> document;
    *err = LoadDomFromURL(path, true, 0, &document);
    // No project has been made yet, so there is nothing to remove.
    if (*err) return nullptr;

    const LinkIdentity file = LinkIdentity::InitFromPath(AutoPath(path), GetMainContextNumber());
    // There are two degrees of silence. kLoadProjectAsksNothing gives kLoadQuietly alone;
    // kLoadProjectSilently adds kLoadFailsSilently and wins when both flags are set.
    const uint64_t quietly = loadFlags & kLoadProjectAsksNothing ? uint64_t{kLoadQuietly} : 0;
    LoadStateScope load(file, loadFlags & kLoadProjectSilently ? kLoadQuietly | kLoadFailsSilently : quietly);
    // A stop doesn't return here. It marks the load as cancelled, the project is still built, and
    // the test after FinishLoad turns the mark into kErrCancelled and removes the project.
    if (PostLoadProgress(kLoadsProjectItem, file, path) == kStopLoad) load.Get().isCancelled = true;
    CProject* project = CreateProject(file, err, creationFlag);
    if (project) {
        // Set for the whole of FinishLoad, and cleared before a failed project is removed.
        project->m_isLoading = true;
        project->SetProjectFlags(kProjectReadsChanges, readsChanges);
        project->SetProjectFlags(kProjectStandsAlone, true);
        project->m_fileVersion = document->GetVersion();
        if (project->m_fileVersion < kRunningVersion) project->m_changeBits |= 1;
        *err = TryMgErr([&] { return project->FinishLoad(document, loadFlags); });
        // An error from FinishLoad is kept; a cancelled load is reported as such when nothing else
        // went wrong.
        if (!*err && load.Get().isCancelled) *err = kErrCancelled;
        project->m_isLoading = false;
        if (*err) project->RemoveProject();
        if (*err) project = nullptr;
    }
    // m_linkObj needs no test here, unlike for a project that was open before: FinishLoad fails
    // when CreateProjectLinkObj does.
    if (project && identity) *identity = project->m_linkObj->GetIdentity();
    return project;
}

// Helps to find faults: runs the VI that a setting names, whenever a project has been loaded.
static void RunLoadHook() {
    AutoPath hook;
    if (CfgGetDefault(FourCC("Pthp"), "debugUIThreadCallbackOnProjectLoad", hook.Var()) || !hook.Get()) return;
    // The posted work captures a copy of this path, because hook ends with this function and the
    // work may run later.
    const PathRef path(hook.Get());
    if (!path.Depth()) return;
    PostWork([path] { CallVIByPath(AutoPath(path), 0, {}); });
}

// Runs inside TryMgErr, so a step may throw or return an error; LoadProjectFromPath then removes
// the half-made project. The order matters: items come before the link object, the link object
// before the prefetch that uses it, and the project becomes the current one after its tree has
// passed validation.
MgErr CProject::FinishLoad(const std::shared_ptr<CProjectData>& document, uint32_t loadFlags) {
    // The aliases are skipped when the items fail. The caller gets kErrPastEnd for both, whatever
    // the step itself returned.
    if (CreateInternalObjectsFromDOM(document) || CreateMachineAliases()) return kErrPastEnd;
    CreateProjectLocalSettings();
    CreateProjectContext();
    if (CreateProjectLinkObj()) return kErrPastEnd;
    InitWrapperForProject(false);
    // Lasts until the function returns, so the loading of libraries and the removal of refused
    // items below happen under it too.
    const DeferAddSpecialDependencies defers(this, GetProjectImpl(), false);
    if (const MgErr err = CallAllCreationComplete()) return err;
    if (GetSetting("loadLibsInProjects")) {
        // The load state is the one in force for the present load. Without one the prefetch is
        // left out, and the libraries are loaded all the same.
        if (LoadState* const load = LoadState::Current()) PrefetchAllProjectLinkRefRefees(*m_linkObj, *load);
        LoadAllNonConflictingLibs(*this);
    }
    FixupReferenceProperties();
    PurgeUnclaimedPersistentIDs();
    NotifyProvidersProjectLoaded();
    // Comes after the providers have been told, so they may have seen items that go away here.
    // Validation follows, and sees the tree without them.
    if (const MgErr err = RemoveRefusedItems(loadFlags)) return err;
    if (!ValidateItemTree(*this)) return kErrPastEnd;
    SetCurrentProject(true, true);
    RunLoadHook();
    return kErrNone;
}

// A target can't have two items for the same file. A dependency gives way to the other item. In other cases the user is
// asked whether the second one may be removed; otherwise the project isn't opened.
MgErr CProject::RemoveRefusedItems(uint32_t loadFlags) {
    constexpr int32_t kTexts = 33400, kQuestion = 63, kRemoves = 64, kCancels = 62;
    // Kept by pointer, since both items may have the same GUID.
    std::vector<std::shared_ptr<CProjectItem*>> refused, dependencies;
    // Items are collected first and removed later, so that the list isn't changed while this loop
    // walks through it. The shared pointer leads to a pointer that is null once the item has gone,
    // which is why both loops below test it.
    for (const CProjectItem* const item : GetItemsByGUID())
        if (item->TestFlags(kItemIsRefused))
            (item->IsUnderDependencies(true) ? dependencies : refused).push_back(item->GetLife());
    // A load that may not ask fails as soon as one item would need a question. Refused
    // dependencies alone don't stop it: with two of them and no other refused item, both are
    // removed and the load goes on.
    if (!refused.empty() && loadFlags & kLoadProjectAsksNothing) return kErrPastEnd;
    for (const std::shared_ptr<CProjectItem*>& life : refused) {
        const CProjectItem* const item = *life;
        if (!item) continue;
        const std::string question = FillText(GetAppIndString(kTexts, kQuestion), {item->GetName()});
        // The first button, answer 1, agrees to the removal. Another answer gives up the whole
        // load; nothing has been removed by then, because the removal waits until the questions
        // are over.
        if (AskUser(question, {GetAppIndString(kTexts, kRemoves), GetAppIndString(kTexts, kCancels)}, 2) != 1)
            return kErrCancelled;
    }
    refused.insert(refused.end(), dependencies.begin(), dependencies.end());
    for (const std::shared_ptr<CProjectItem*>& life : refused)
        if (CProjectItem* const item = *life) item->RemoveItem();
    return kErrNone;
}

// Makes the items. A project has the name of its file, even if that has been renamed.
MgErr CProject::CreateInternalObjectsFromDOM(const std::shared_ptr<CProjectData>& document) {
    if (const MgErr err = AttachDocument(document)) return err;
    if (m_name.empty()) DbgMsg(kDWarn) << "failure loading project";
    return TryMgErr([this] {
        // Building the items from the document must not count as a change to it. The suspension
        // ends with the lambda, after the tree, the target and the IDs are in place.
        const ChangeSuspension isNoChange(*m_document);
        BuildItemTree(*this);
        FindTargetItem();
        ReadPersistentIDs();
    });
}

// If the file with the machines' short names is damaged, the project opens without them.
MgErr CProject::CreateMachineAliases() {
    PathRef file;
    GetCompanionFile(m_path, "aliases", &file);
    MgErr err = TryMgErr([&] { m_aliases = std::make_shared<MachineAliasFile>(file); });
    // The second try makes an object without a file. It isn't made after kErrNoMemory, which goes
    // to the caller instead, so on success m_aliases is set.
    if (err && err != kErrNoMemory) err = TryMgErr([&] { m_aliases = std::make_shared<MachineAliasFile>(); });
    return err;
}
void CProject::CreateProjectLocalSettings() {
    PathRef file;
    GetCompanionFile(m_path, "qxlps", &file);
    // The constructor throws when it gets no store. FinishLoad and InitializeEmpty, which call
    // this, both run inside TryMgErr.
    m_localSettings = std::make_unique<ProjectLocalSettings>(file);
}
// They go along when the project has been written to another file. A file that only its path names may be another
// project's, with settings of its own.
void CProject::SaveLocalSettings() {
    PathRef file;
    if (!m_localSettings || !m_document || GetCompanionFile(m_path, "qxlps", &file)) return;
    TryMgErr([&] {
        // Save takes a path as the new home of the settings. Not-a-path leaves them with the file
        // they came from, so they are still written there and the other project's file isn't
        // touched.
        m_localSettings->Save(m_document->WasWrittenTo(m_path) ? file : PathRef());
    });
}

// New projects.

CProject* CProject::CreateNewEmptyProject(const LinkIdentity& file, MgErr* err, const EmptyOptions& options) {
    // The options are stored before InitializeEmpty runs, since it reads m_isHidden to decide on
    // the standard items, and a given context has to be registered before CreateProjectContext.
    CProject* const project = CreateProject(file, err);
    if (!project) return nullptr;
    project->m_isHidden = options.isHidden;
    project->m_isDefault = options.isDefault;
    if (options.context) project->RegisterProjectContext(*QXGuidNull(), *options.context);
    project->SetProjectFlags(kProjectStandsAlone, !options.context);
    project->SetProjectFlags(kProjectWithoutProviders, options.withoutProviders);
    *err = TryMgErr([project] { return project->InitializeEmpty(); });
    if (*err) {
        project->RemoveProject();
        return nullptr;
    }
    if (!options.withoutProviders) project->InitWrapperForProject(true);
    project->SetCurrentProject(true, true);
    if (GetSetting("sourceOnlyEnabled")) project->SetProjectSourceOnly(true);
    // InitializeEmpty has done this once, but the wrapper and the source-only setting come after
    // it and may change the document. A new project should start without unsaved changes.
    project->m_document->SetModified(false);
    return project;
}

MgErr CProject::InitializeEmpty() {
    const NotifySuppression quiet(*this);
    if (const MgErr err = AttachDocument(nullptr)) return err;
    if (const MgErr err = CreateMachineAliases()) return err;
    CreateProjectLocalSettings();
    if (const MgErr err = CreateProjectContext()) return err;
    // Every target needs an item for dependencies and one for builds.
    if (CProjectItem* const target = m_isHidden ? nullptr : FindTargetItem()) {
        constexpr int32_t kTexts = 33400, kDependencies = 17, kBuild = 9;
        for (const int32_t text : {kDependencies, kBuild}) {
            const QXGuidType& type = text == kBuild ? kItemTypeBuild : kItemTypeDependencies;
            CProjectItem* item = nullptr;
            if (FindFirstItemOfType(type)) continue;
            if (const MgErr err = target->AddItem(type, GetAppIndString(kTexts, text), PathRef(), &item)) return err;
        }
    }
    const MgErr err = CreateProjectLinkObj();
    m_document->SetModified(false);
    return err;
}

// A name that no open project has.
static LinkIdentity NewUntitledIdentity(const char* prefix) {
    // One counter serves both prefixes and goes on from call to call: after "__Default Project 1"
    // the next name is "Untitled Project 2", or 3 if a project with that name is open.
    static uint32_t last;
    std::string name;
    do {
        name = std::string(prefix) + " " + std::to_string(++last);
    } while (CProject::FindByName(name));
    return LinkIdentityForName(name);
}
MgErr CProject::OpenDefaultProject() {
    // There is at most one default project; a second call succeeds without doing anything.
    if (std::ranges::any_of(All(), &CProject::IsDefaultProject)) return kErrNone;
    EmptyOptions options;
    options.isDefault = true;
    options.context = GetMainContext();  // the default project belongs to the application itself
    MgErr err = kErrNone;
    CProject* const project = CreateNewEmptyProject(NewUntitledIdentity("__Default Project"), &err, options);
    if (project) project->StartNormalLifetimeManagement();
    // A missing project is reported as an error even if err was left at kErrNone; kErrGeneric
    // stands in then.
    return project ? kErrNone : err ? err : MgErr{kErrGeneric};
}
CProject* CProject::CreateProjectForContext(QXContext* context, bool withoutProviders, MgErr* err) {
    EmptyOptions options;
    options.context = context;
    // A project for a given context is hidden. With a null context it is visible, and
    // CreateNewEmptyProject marks it as standing alone.
    options.isHidden = context;
    options.withoutProviders = withoutProviders;
    return CreateNewEmptyProject(NewUntitledIdentity("Untitled Project"), err, options);
}

// Makes a project for a single library, whose members it shows.
CProject* CProject::OpenLibraryAsProject(const PathRef& path, uint32_t loadFlags, MgErr* err, QXContext* context,
                                         bool outermost, PathRef* own) {
    const ProjectBusyScope busy;
    const AutoCloseOperation closing;
    *err = kErrNone;
    const uint64_t number = context ? context->GetNumber() : GetMainContextNumber();
    const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(path), number);
    LoadStateScope load(identity, loadFlags & kLoadProjectSilently ? kLoadQuietly | kLoadFailsSilently : 0);
    QXLibrary* library = LoadQXLibraryFromPath(err, AutoPath(path), number, load.Get());
    if (!library && !*err) *err = kErrNotFound;
    if (*err) return nullptr;
    // Taken before the climb to the outermost owner. If A lies in B and B in C, *own is the path
    // of A, while the project is made for C.
    if (own) *own = RealPath(library->GetIdentity());
    while (outermost && library->GetOwner()) library = library->GetOwner();
    const PathRef file = RealPath(library->GetIdentity());
    // Looks for a project that was opened for this same library. A project that merely contains
    // the library has no m_libraryOnlyItem and is passed over.
    for (CProject* const open : All()) {
        const CProjectItem* const its = open->m_libraryOnlyItem;
        if (!its || !its->GetResolvedPath().Compare(file, PathRef::kExact)) continue;
        open->AddCreationHold();
        return open;
    }
    // Keeps the library from being purged until the new project has an item for it. It is made
    // purgeable again below on success and on failure alike, before the result is looked at.
    library->SetPurgeability(false);
    CProject* const project = CreateProjectForContext(context ? context : QXContext::Find(number), false, err);
    if (project) project->SetProjectFlags(kProjectTakesLibrary, true);
    if (project) *err = project->AddItemForPath(file, &project->m_libraryOnlyItem);
    const CProjectItem* const its = project && !*err ? project->m_libraryOnlyItem : nullptr;
    // An item marked as a duplicate can't stand for the library, so the new project is removed
    // again and the caller gets kErrNameIsTaken.
    if (its && its->TestFlags(kItemIsDuplicate)) *err = kErrNameIsTaken;
    library->SetPurgeability(true);
    if (!project || !*err) return project;
    project->RemoveProject();
    return nullptr;
}
