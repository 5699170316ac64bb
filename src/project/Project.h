// An open project: the root of its items, with the document that they stand in, the contexts that its programs run in,
// and the framework by which modules bring types of items.
//
//     MgErr err = 0;
//     CProject* project = CProject::LoadProjectFromPath(path, 0, &err);
//     ...
//     project->EndCreation();  // it closes once nobody needs it
//
// For the UI thread.
#pragma once
#include "libraries/ProjectData.h"
#include "project/ProjectItem.h"

class MachineAliasFile;
class ProjectLinkObj;
class ProjectLocalSettings;
class IqxProjectExternalDoc;
class IqxTargetItemUI;
struct ProjectLock;

enum ProjectFlags : uint32_t {
    kProjectFlag4 = 0x4,  // as whoever loads it says
    kProjectIsMade = 0x800,
    kProjectContextsClosed = 0x2000,
    kProjectCloses = 0x4000,
    kProjectClosesFinally = 0x8000,
    kProjectStandsAlone = 0x10000,  // its contexts are its own
    kProjectWasNotHidden = 0x20000,
    kProjectFlag40000 = 0x40000,
    kProjectWithoutProviders = 0x80000,  // which are told nothing
    kProjectKeepsDirtyState = 0x200000,
    kProjectIsSilent = 0x1000000,  // no observer hears anything
    kProjectKeepsReferences = 0x80000000,
};

enum ProjectLoadFlags : uint32_t {
    kLoadProjectAsksNothing = 1,
    kLoadProjectFlag2 = 2,  // kept for later questions
    kLoadProjectSilently = 4,
};

class CProject final : public CProjectItem {
public:
    // 1328: the framework for modules could not be loaded.
    static CProject* CreateProject(const LinkIdentity& file, MgErr* err, bool creationFlag = false);
    // The same project when it is open already. 7, 8, 74, 1125: as documents; 43: the user gave up; 1364: no module
    // makes contexts. Whoever calls it ends with EndCreation.
    static CProject* LoadProjectFromPath(const PathRef& path, uint32_t loadFlags, MgErr* err,
                                         LinkIdentity* identity = nullptr, bool flag4 = false,
                                         bool creationFlag = false);
    struct EmptyOptions {
        QXContext* context = nullptr;  // that it is for; else it gets its own
        bool isDefault = false;        // the one that holds what belongs to no other
        bool isHidden = false;
        bool withoutProviders = false;
    };
    static CProject* CreateNewEmptyProject(const LinkIdentity& file, MgErr* err, const EmptyOptions& options);
    static MgErr OpenDefaultProject();  // unless it is open already
    static CProject* CreateProjectForContext(QXContext* context, bool withoutProviders, MgErr* err);
    // A library's file, as a project of its own. From the outermost library that it belongs to, unless told otherwise.
    static CProject* OpenLibraryAsProject(const PathRef& path, uint32_t loadFlags, MgErr* err, QXContext* context,
                                          bool outermost = true);

    CProject();  // without the framework
    ~CProject() override;
    MgErr InitCProject();
    void RemoveProject();  // and delete it

    // All that are open, in the order of their making.
    static const std::vector<CProject*>& All();
    static CProject* FindByName(const std::string& name);  // in any letter case
    static CProject* FindByFile(const PathRef& file);
    static CProject* GetCurrentProject();  // null for none
    bool IsCurrentProject() const { return GetCurrentProject() == this; }
    void SetCurrentProject(bool on, bool onlyIfFree);
    static bool IsProjectFile(const PathRef& path);

    const QXGuidType& GetGUID() const override { return m_guid; }
    IpzOrvel4* GetOrvel() const override { return m_orvel; }
    CProjectServerSite* GetServerSite() const override { return m_serverSite; }
    void LockProject() override;
    void UnlockProject() override;
    const std::shared_ptr<ProjectLock>& GetLock() const { return m_lock; }

    // Its file and its document.
    const PathRef& GetPath() const { return m_path; }
    void SetPath(const PathRef& path);
    LinkIdentity GetFileIdentity() const;
    const std::shared_ptr<CProjectData>& GetDocument() const { return m_document; }
    MgErr AttachDocument(std::shared_ptr<CProjectData> document);  // null: a new one
    std::string GetProjectName() const;                            // of its file, if it has one
    MgErr GetProjectDescription(std::string* text) const;
    void SetProjectSourceOnly(bool value);
    uint32_t GetFileVersion() const { return m_fileVersion; }
    std::string MakeUniqueName(const std::string& base) const;  // "base (2)", when an item has it
    static MgErr GetCompanionFile(const PathRef& project, const char* extension, PathRef* file);
    MachineAliasFile* GetAliases() const { return m_aliases.get(); }
    ProjectLocalSettings* GetLocalSettings() const { return m_localSettings.get(); }

    bool TestProjectFlags(uint32_t mask) const { return m_projectFlags & mask; }
    void SetProjectFlags(uint32_t mask, bool on) {
        m_projectFlags = on ? m_projectFlags | mask : m_projectFlags & ~mask;
    }
    uint32_t GetStatusFlags() const;
    bool IsDefaultProject() const { return m_isDefault; }
    bool IsHidden() const { return m_isHidden; }
    bool IsLoading() const { return m_isLoading; }
    CProjectItem* GetLibraryOnlyItem() const { return m_libraryOnlyItem; }  // of a project that only shows a library

    // Changes that aren't saved.
    void NoteChange(uint32_t bits);
    uint32_t GetChangeBits() const { return m_changeBits; }
    bool IsProjectDirty() const;
    void AddExternalDoc(IqxProjectExternalDoc* document) { m_externalDocs.push_back(document); }  // borrowed
    void RemoveExternalDoc(IqxProjectExternalDoc* document);
    void ResetMarks();
    class DirtyScope {  // what happens in it leaves the document as modified as it was
    public:
        explicit DirtyScope(CProject& project);
        ~DirtyScope();
        DirtyScope(const DirtyScope&) = delete;
        DirtyScope& operator=(const DirtyScope&) = delete;

    private:
        CProject& m_project;
        const bool m_wasDirty, m_setsFlag;
    };

    // Its items. See also FindProjectItemByGUID.
    CProjectItem* FindItemByGUID(const QXGuidType& id);
    CProjectItem* NewProjectItemForType(const QXGuidType& type);  // an item, or a library's
    void AddItemToMaps(CProjectItem& item);
    void RemoveItemFromMaps(CProjectItem& item);
    void RehashItemName(CProjectItem& item);  // its name has changed
    void DeleteItem(CProjectItem* item);
    void ItemChangedFromSite(const QXGuidType& id);  // the framework has removed it
    CProjectItem* FindFirstItemOfType(const QXGuidType& type) const;
    CProjectItem* FindTargetItem();  // this machine; null for none
    CProjectItem* GetDependenciesItem(CProjectItem& target);
    std::vector<CProjectItem*> GetItemsByGUID() const;  // in the order of their GUIDs
    uint32_t CountItems() const { return m_itemCount; }
    struct Wanted {  // which item is looked for
        PathRef path;
        std::string name;                // without a path
        CProjectItem* parent = nullptr;  // below which, or below whose target
        const CProjectItem* skipped = nullptr;
        const QXGuidType* type = nullptr;  // else that of the path
        bool insideLibraries = false, namesOnly = false, withDependencies = false, inScope = false, sameKind = false;
    };
    CProjectItem* FindExistingProjectItem(const Wanted& wanted);

    // Identifiers of variables that stay when files are saved. All zero for none.
    QXGuidType GetPersistentID(const CProjectItem& item);
    void MakePersistentID(const CProjectItem& item, const QXGuidType* old);  // unless it has one. old: else a new one
    void SetPersistentID(const QXGuidType& item, const QXGuidType& persistent);
    bool RemovePersistentID(const QXGuidType& item);  // false: it has none
    void RemovePersistentIDProperty(const QXGuidType& persistent);

    // Its contexts. An item's programs run in that of its target, or in the project's own.
    QXContext* GetContext() const;
    // target: null for the project's own. With a reference for the caller.
    MgErr CreateContext(const std::string& name, const QXGuidType* target, QXContext** out);
    void RegisterProjectContext(const QXGuidType& target, QXContext& context);
    QXContext* FindItemContext(CProjectItem& item) const;
    QXContext* GetTargetContext(const CProjectItem& target) const;  // as its module says; null for none
    // By its name, else by the one that users see. *out: null for none, else with a reference.
    CProjectItem* FindTargetItemUI(const std::string& name, IqxTargetItemUI** out);
    MgErr GetAllContextsForProject(std::vector<QXContext*>* out);  // each once
    static CProject* GetProjectForContext(const QXContext& context);
    CProjectItem* FindMachineOf(const QXContext& context);  // null when it has gone
    MgErr GetTargetExeContext(const std::string& type, const std::string& device, QXContext** out);  // -1 for none

    // What modules are told.
    MgErr CreateProjectContext();
    MgErr CreateProjectLinkObj();
    void InitWrapperForProject(bool isNew);
    void NotifyProvidersProjectLoaded();
    void NotifyProvidersProjectClosing();

    // Passes over all items, when it has been read.
    MgErr CallAllCreationComplete();
    void FixupReferenceProperties();
    bool ValidateItemTree(CProjectItem& item);

    // It stays while it is being made, while programs refer to it and while the user has it open.
    void AddCreationHold() { m_creationHolds++; }
    void StartNormalLifetimeManagement();  // ends such a hold
    void EndCreation();
    void ChangeVIServerRefCount(int32_t change);  // RemoveVIServerRef closes it with the last one
    void ForgetVIServerRefs(int32_t count);       // of an item that goes: the project closes later
    void CloseIfIdle();
    MgErr CloseIfIdleLater() const;  // at the next turn of the UI thread
    bool IsUnheld() const;
    bool MayClose() const;
    bool IsReleasedOrQuitting() const;
    bool IsReleasedOrFlagged() const;
    static bool IsLinkObjProjectClosing(const LinkObj& object);  // what is in memory goes with its project
    struct CloseOptions {
        bool interactive = false, unlink = false, final = false, keepReferences = false, eventDone = false,
             onlyIfIdle = false, programsKnow = false;
    };
    MgErr Close(const CloseOptions& options);  // 0: closed, or it will be; 1: not now. The project may have gone

    // Items that show libraries follow those; while this is suspended, at the end.
    void SuspendLibraryItemUpdates(bool on);
    void UpdateLibraryItem(CProjectItem& item);  // now, or then

    // Somebody works on it: see DeferAddSpecialDependencies. It closes afterwards, since loading runs events.
    void BeginWork() { m_workers++; }
    int32_t EndWork();  // how many are left

private:
    MgErr LoadFramework();
    void ReleaseOrvel();
    MgErr FinishLoad(const std::shared_ptr<CProjectData>& document, uint32_t loadFlags);
    MgErr CreateInternalObjectsFromDOM(const std::shared_ptr<CProjectData>& document);
    MgErr CreateMachineAliases();
    void CreateProjectLocalSettings();
    MgErr RemoveRefusedItems(uint32_t loadFlags);
    void ReadPersistentIDs();
    void PurgeUnclaimedPersistentIDs();
    MgErr InitializeEmpty();
    void TraceCloseProject() const;
    void TellPrograms();
    void StayOpen();      // though somebody has closed it, and its programs haven't answered yet
    void ClosePending();  // now, unless somebody works on it
    void FlushLibraryItemUpdates();
    void ReleaseContexts();
    void TellRemoval(CProjectItem& item);  // to the framework, of it and what is below it
    void TakeOutOfTree(CProjectItem& item);
    friend class CProjectItem;

    std::shared_ptr<CProjectData> m_document;
    PathRef m_path;
    QXGuidType m_guid{};
    uint32_t m_projectFlags = 0;
    uint32_t m_fileVersion = 0;
    uint32_t m_changeBits = 0;
    bool m_recordsChanges = false;
    bool m_isDefault = false, m_isHidden = false, m_isLoading = false, m_isRemoving = false, m_creationFlag = false;
    bool m_loadFlag2 = false, m_isInitialized = false, m_tellsRemoval = false;
    int32_t m_creationHolds = 1, m_serverRefCount = 0;
    uint32_t m_itemCount = 0, m_observerCount = 0;
    CProjectItem *m_libraryOnlyItem = nullptr, *m_targetItem = nullptr;
    CProjectItem* m_items = nullptr;  // all that exist, also outside of the tree
    struct Names;
    std::shared_ptr<Names> m_names;                              // items by their names
    std::map<QXGuidType, QXGuidType, LessGuid> m_persistentIDs;  // by item
    std::map<std::string, QXGuidType> m_unclaimedIDs;            // by the path of an element
    std::vector<IqxProjectExternalDoc*> m_externalDocs;
    IpzOrvel4* m_orvel = nullptr;                // with a reference
    CProjectServerSite* m_serverSite = nullptr;  // the same
    ProjectLinkObj* m_linkObj = nullptr;
    std::shared_ptr<MachineAliasFile> m_aliases;  // also of who asks for names in its contexts
    std::unique_ptr<ProjectLocalSettings> m_localSettings;
    int32_t m_workers = 0;
    bool m_isAsked = false;                        // whether it may close; until somebody opens it again
    std::unique_ptr<CloseOptions> m_pendingClose;  // null when it stays
    struct ItemContext {
        QXGuidType target;  // null: the project's own
        uint64_t context;   // with a reference
    };
    std::vector<ItemContext> m_contexts;
    uint32_t m_libraryHolds = 0;
    bool m_updatesLibraries = false;
    std::vector<QXGuidType> m_pendingLibraries;
    const std::shared_ptr<ProjectLock> m_lock;
};

class LibrarySyncGuard {  // for who changes many items of libraries
public:
    explicit LibrarySyncGuard(CProject& project) : m_life(project.GetLife()) {
        project.SuspendLibraryItemUpdates(true);
    }
    ~LibrarySyncGuard() {
        if (*m_life) (*m_life)->GetProject()->SuspendLibraryItemUpdates(false);
    }
    LibrarySyncGuard(const LibrarySyncGuard&) = delete;
    LibrarySyncGuard& operator=(const LibrarySyncGuard&) = delete;

private:
    const std::shared_ptr<CProjectItem*> m_life;
};

// In any open project; a project's own GUID finds the project.
CProjectItem* FindProjectItemByGUID(const QXGuidType& id);
// Items of modules that no project has yet belong to one, too.
void AssociateItemGUID(const QXGuidType& id, CProject& project);
CProject* LookupOwnerByGUID(const QXGuidType& id);  // null for none
// Whether it is among those that a project's index has by name.
bool IsNameIndexedType(const QXGuidType& type);

// Children as they are when it begins; those that leave meanwhile are passed over.
class ProjectItemIterator {
public:
    // Items whose type hides them have none, unless told otherwise.
    explicit ProjectItemIterator(const CProjectItem* item, bool includeHidden = false);
    CProjectItem* Next();  // null at the end
    uint32_t Count() const { return m_list ? static_cast<uint32_t>(m_list->size()) : 0; }
    CProjectItem* At(uint32_t index) const;

private:
    CProjectDataItem::List m_list;
    uint32_t m_index = 0;
};
