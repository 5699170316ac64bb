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
    kProjectReadsChanges = 0x4,  // for its contexts: kApplyChanges_ReaderContext
    kProjectIsMade = 0x800,
    kProjectContextsClosed = 0x2000,
    kProjectCloses = 0x4000,
    kProjectClosesFinally = 0x8000,
    kProjectStandsAlone = 0x10000,  // has contexts of its own
    kProjectWasNotHidden = 0x20000,
    kProjectTakesLibrary = 0x40000,      // a library may be an item at the top
    kProjectWithoutProviders = 0x80000,  // providers aren't told of the project
    kProjectKeepsDirtyState = 0x200000,
    kProjectIsSilent = 0x1000000,  // observers aren't told of changes
    kProjectKeepsReferences = 0x80000000,
};

enum ProjectLoadFlags : uint32_t {
    kLoadProjectAsksNothing = 1,
    kLoadProjectSilently = 4,
};

class CProject final : public CProjectItem {
public:
    // Makes a project without a document. kErrNoProjectFramework: the framework for modules could not be loaded.
    static CProject* CreateProject(const LinkIdentity& file, MgErr* err, bool creationFlag = false);
    // Opens a project, or finds it when it is open already. kErrNotFound, kErrNoPermission, kErrPastEnd, kErrNewerFile:
    // errors of the document; kErrCancelled: cancelled by the user; kErrNoProjectContext: no module can make contexts.
    // The caller must call EndCreation.
    static CProject* LoadProjectFromPath(const PathRef& path, uint32_t loadFlags, MgErr* err,
                                         LinkIdentity* identity = nullptr, bool readsChanges = false,
                                         bool creationFlag = false);
    struct EmptyOptions {
        QXContext* context = nullptr;  // the context that the project is for; null: it gets one of its own
        bool isDefault = false;        // the project for everything that belongs to no other
        bool isHidden = false;
        bool withoutProviders = false;
    };
    static CProject* CreateNewEmptyProject(const LinkIdentity& file, MgErr* err, const EmptyOptions& options);
    static MgErr OpenDefaultProject();  // does nothing when it is open already
    static CProject* CreateProjectForContext(QXContext* context, bool withoutProviders, MgErr* err);
    // Opens a library's file as a project of its own. outermost: opens the outermost library that contains this one.
    // own: gets the path that this one has in memory, which may lead to the file in another way.
    static CProject* OpenLibraryAsProject(const PathRef& path, uint32_t loadFlags, MgErr* err, QXContext* context,
                                          bool outermost = true, PathRef* own = nullptr);

    CProject();  // doesn't load the framework yet
    ~CProject() override;
    MgErr InitCProject();
    void RemoveProject();  // also deletes it

    // All open projects, in the order in which they were made.
    static const std::vector<CProject*>& All();
    static CProject* FindByName(const std::string& name);  // the case of letters doesn't matter
    static CProject* FindByFile(const PathRef& file);      // not one that closes
    static CProject* GetCurrentProject();                  // null when there is none
    bool IsCurrentProject() const { return GetCurrentProject() == this; }
    void SetCurrentProject(bool on, bool onlyIfFree);
    static bool IsProjectFile(const PathRef& path);

    const QXGuidType& GetGUID() const override { return m_guid; }
    IpzOrvel4* GetOrvel() const override { return m_orvel; }
    CProjectServerSite* GetServerSite() const override { return m_serverSite; }
    void LockProject() override;
    void UnlockProject() override;
    const std::shared_ptr<ProjectLock>& GetLock() const { return m_lock; }

    // The project's file and document.
    const PathRef& GetPath() const { return m_path; }
    void SetPath(const PathRef& path);
    LinkIdentity GetFileIdentity() const;
    const std::shared_ptr<CProjectData>& GetDocument() const { return m_document; }
    MgErr AttachDocument(std::shared_ptr<CProjectData> document);  // null: makes a new document
    std::string GetProjectName() const;                            // the name of the project's file, if it has one
    MgErr GetProjectDescription(std::string* text) const;
    void SetProjectSourceOnly(bool value);
    uint32_t GetFileVersion() const { return m_fileVersion; }
    std::string MakeUniqueName(const std::string& base) const;  // gives "base (2)" when an item is named base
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
    // Null, except in projects that only show a library.
    CProjectItem* GetLibraryOnlyItem() const { return m_libraryOnlyItem; }

    // Unsaved changes.
    void NoteChange(uint32_t bits);
    uint32_t GetChangeBits() const { return m_changeBits; }
    bool IsProjectDirty() const;
    // The document stays the caller's.
    void AddExternalDoc(IqxProjectExternalDoc* document) { m_externalDocs.push_back(document); }
    void RemoveExternalDoc(IqxProjectExternalDoc* document);
    void ResetMarks();
    class DirtyScope {  // restores the document's state, modified or not, at the end
    public:
        explicit DirtyScope(CProject& project);
        ~DirtyScope();
        DirtyScope(const DirtyScope&) = delete;
        DirtyScope& operator=(const DirtyScope&) = delete;

    private:
        CProject& m_project;
        const bool m_wasDirty, m_setsFlag;
    };

    // The items of the project. See also FindProjectItemByGUID.
    CProjectItem* FindItemByGUID(const QXGuidType& id);
    CProjectItem* NewProjectItemForType(const QXGuidType& type);  // makes the object for the type
    void AddItemToMaps(CProjectItem& item);
    void RemoveItemFromMaps(CProjectItem& item);
    void RehashItemName(CProjectItem& item);  // call it when the item's name has changed
    void DeleteItem(CProjectItem* item);
    void ItemChangedFromSite(const QXGuidType& id);  // the framework object has removed the item
    CProjectItem* FindFirstItemOfType(const QXGuidType& type) const;
    CProjectItem* FindTargetItem();  // the item for this machine; null when there is none
    CProjectItem* GetDependenciesItem(CProjectItem& target);
    std::vector<CProjectItem*> GetItemsByGUID() const;  // sorted by GUID
    uint32_t CountItems() const { return m_itemCount; }
    struct Wanted {  // what FindExistingProjectItem looks for
        PathRef path;
        std::string name;                // used without a path
        CProjectItem* parent = nullptr;  // looks below this item, or below its target
        const CProjectItem* skipped = nullptr;
        const QXGuidType* type = nullptr;  // null: the type for the path
        bool insideLibraries = false, namesOnly = false, withDependencies = false, inScope = false, sameKind = false;
    };
    CProjectItem* FindExistingProjectItem(const Wanted& wanted);

    // Identifiers of variables that survive saving. All zero when there is none.
    QXGuidType GetPersistentID(const CProjectItem& item);
    // Gives the item the identifier *old; null: a new one, unless it has one.
    void MakePersistentID(const CProjectItem& item, const QXGuidType* old);
    void SetPersistentID(const QXGuidType& item, const QXGuidType& persistent);
    bool RemovePersistentID(const QXGuidType& item);  // false when it has none
    void RemovePersistentIDProperty(const QXGuidType& persistent);

    // The contexts of the project. An item's programs run in the context of its target, or in the project's own.
    QXContext* GetContext() const;
    // target: null for the project's own context. The caller gets a reference.
    MgErr CreateContext(const std::string& name, const QXGuidType* target, QXContext** out);
    void RegisterProjectContext(const QXGuidType& target, QXContext& context);
    QXContext* FindItemContext(CProjectItem& item) const;
    QXContext* GetTargetContext(const CProjectItem& target) const;  // asks the target's module; null when there is none
    // Finds a target by its name, else by the name that users see. *out gets a reference, or null.
    CProjectItem* FindTargetItemUI(const std::string& name, IqxTargetItemUI** out);
    MgErr GetAllContextsForProject(std::vector<QXContext*>* out);  // each context once
    static CProject* GetProjectForContext(const QXContext& context);
    CProjectItem* FindMachineOf(const QXContext& context);  // null when the item has been removed
    // -1 when there is none.
    MgErr GetTargetExeContext(const std::string& type, const std::string& device, QXContext** out);

    // Telling modules about the project.
    MgErr CreateProjectContext();
    MgErr CreateProjectLinkObj();
    void InitWrapperForProject(bool isNew);
    void NotifyProvidersProjectLoaded();
    void NotifyProvidersProjectClosing();

    // Passes over all items after a project has been read.
    MgErr CallAllCreationComplete();
    void FixupReferenceProperties();
    bool ValidateItemTree(CProjectItem& item);

    // The project stays open while it is being made, while programs refer to it, and while the user has it open.
    void AddCreationHold() { m_creationHolds++; }
    void StartNormalLifetimeManagement();  // ends such a hold
    void EndCreation();
    void ChangeVIServerRefCount(int32_t change);  // when it reaches 0, RemoveVIServerRef closes the project
    void ForgetVIServerRefs(int32_t count);       // for an item that is removed; the project closes later
    void CloseIfIdle();
    MgErr CloseIfIdleLater() const;  // on the next round of the UI thread's event loop
    bool IsUnheld() const;
    bool MayClose() const;
    bool IsReleasedOrQuitting() const;
    bool IsReleasedOrFlagged() const;
    static bool IsLinkObjProjectClosing(const LinkObj& object);  // true: the object closes together with its project
    struct CloseOptions {
        bool interactive = false, unlink = false, final = false, keepReferences = false, eventDone = false,
             onlyIfIdle = false, programsKnow = false;
    };
    // 0: closed, or closing soon; kErrBadArg: refused. The project may have been deleted.
    MgErr Close(const CloseOptions& options);

    // Items for libraries follow changes of their lists; while this is suspended, they wait for its end.
    void SuspendLibraryItemUpdates(bool on);
    void UpdateLibraryItem(CProjectItem& item);  // at once, or when updates are no longer suspended

    // Keeps the project open while somebody works on it; see DeferAddSpecialDependencies. It closes only afterwards,
    // since loading handles events.
    void BeginWork() { m_workers++; }
    int32_t EndWork();  // answers how many are still working on it

private:
    MgErr LoadFramework();
    void ReleaseOrvel();
    MgErr FinishLoad(const std::shared_ptr<CProjectData>& document, uint32_t loadFlags);
    MgErr CreateInternalObjectsFromDOM(const std::shared_ptr<CProjectData>& document);
    MgErr CreateMachineAliases();
    void CreateProjectLocalSettings();
    void SaveLocalSettings();
    MgErr RemoveRefusedItems(uint32_t loadFlags);
    void ReadPersistentIDs();
    void PurgeUnclaimedPersistentIDs();
    MgErr InitializeEmpty();
    void TraceCloseProject() const;
    void TellPrograms();
    void StayOpen();      // cancels a pending close, even if programs haven't answered yet
    void ClosePending();  // closes now, unless somebody works on the project
    void FlushLibraryItemUpdates();
    void ReleaseContexts();
    // Tells the framework object that the item and all items below it are removed.
    void TellRemoval(CProjectItem& item);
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
    bool m_isInitialized = false, m_tellsRemoval = false;
    int32_t m_creationHolds = 1, m_serverRefCount = 0;
    uint32_t m_itemCount = 0, m_observerCount = 0;
    CProjectItem *m_libraryOnlyItem = nullptr, *m_targetItem = nullptr;
    CProjectItem* m_items = nullptr;  // a list of all existing items, including those outside of the tree
    struct Names;
    std::shared_ptr<Names> m_names;                              // index of the items' names
    std::map<QXGuidType, QXGuidType, LessGuid> m_persistentIDs;  // the key is the item
    std::map<std::string, QXGuidType> m_unclaimedIDs;            // the key is the path of an element
    std::vector<IqxProjectExternalDoc*> m_externalDocs;
    IpzOrvel4* m_orvel = nullptr;                // holds a reference
    CProjectServerSite* m_serverSite = nullptr;  // holds a reference
    ProjectLinkObj* m_linkObj = nullptr;
    std::shared_ptr<MachineAliasFile> m_aliases;  // shared with those who ask for names in the project's contexts
    std::unique_ptr<ProjectLocalSettings> m_localSettings;
    int32_t m_workers = 0;
    // Programs or users are asked whether it may close; ends when it is opened again.
    bool m_isAsked = false;
    std::unique_ptr<CloseOptions> m_pendingClose;  // null unless it is about to close
    struct ItemContext {
        QXGuidType target;  // all zero for the project's own context
        uint64_t context;   // holds a reference
    };
    std::vector<ItemContext> m_contexts;
    uint32_t m_libraryHolds = 0;
    bool m_updatesLibraries = false;
    std::vector<QXGuidType> m_pendingLibraries;
    const std::shared_ptr<ProjectLock> m_lock;
};

class LibrarySyncGuard {  // open one around changes of many items in libraries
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

// Searches all open projects. A project's own GUID finds the project.
CProjectItem* FindProjectItemByGUID(const QXGuidType& id);
// Records the project of an item that a module has made, before the item is in the project.
void AssociateItemGUID(const QXGuidType& id, CProject& project);
CProject* LookupOwnerByGUID(const QXGuidType& id);  // null when it is unknown
// True for types whose items can be found by name in a project's index.
bool IsNameIndexedType(const QXGuidType& type);

// Visits the children that an item has at the beginning; children that are removed meanwhile are skipped.
class ProjectItemIterator {
public:
    // Finds no children when the item's type hides them, unless includeHidden is set.
    explicit ProjectItemIterator(const CProjectItem* item, bool includeHidden = false);
    CProjectItem* Next();  // null at the end
    uint32_t Count() const { return m_list ? static_cast<uint32_t>(m_list->size()) : 0; }
    CProjectItem* At(uint32_t index) const;

private:
    CProjectDataItem::List m_list;
    uint32_t m_index = 0;
};
