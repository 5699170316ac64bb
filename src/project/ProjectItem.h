// An item of an open project: a target, a folder, a library, a VI or another file. Each stands for an element of the
// project's document, which has the tree, the name, the path and the properties. Who asks an item for its children gets
// those of its element.
//
//     for (ProjectItemIterator children(folder); CProjectItem* child = children.Next();) ...
//
// The project owns its items. Observers and handlers may remove them: keep their GUID, and look it up again with
// FindProjectItemByGUID. For the UI thread.
#pragma once
#include "libraries/ProjectDataItem.h"
#include "project/ItemTypes.h"

class CProject;
class CProjectItem;
class CProjectItemWrapper;
class IpzItemUI3;
class IpzOrvel4;
class CProjectServerSite;
class EIOItemLink;
class IqxProjectItem;
class IqxProjectItemChange;
class IqxProjectItemObserver;
class LibraryItem;
class LinkIdentity;
class LinkObj;
class ProjectLinkRef;
class PathRef;
class QXContext;
class QXLibrary;
class VariableBinding;
class VirtualInstrument;
struct CZDIM;
struct ProjectItemNews;

enum ProjectItemFlags : uint32_t {
    kItemSeen = 0x2,            // by the sweep over a folder that follows the disk
    kItemAutoPopulates = 0x4,   // a folder that follows the disk
    kItemMarked = 0x400,        // see CProject::ResetMarks
    kItemIsComplete = 0x1000,   // CreationComplete has run
    kItemIsDuplicate = 0x2000,  // another one has its file; it isn't loaded
    kItemToBeRemoved = 0x4000,
    kItemIsDependency = 0x80000,  // until it is moved elsewhere
    kItemIsListed = 0x100000,     // by its library, while the items below that are brought in line
    kItemIsRefused = 0x400000,    // its target has an item for the file: whoever made it removes it again
    kItemFlag10000000 = 0x10000000,
    kItemLibraryCloses = 0x20000000,
    kItemIsChosen = 0x40000000,  // by a program
};

enum class InsertAt : uint32_t {
    kTop = 0,
    kEnd = 1,
    kAfter = 2,
    kBefore = 3
};  // the last two: beside a reference item

// Which library of an item is meant.
enum class LibraryOf : uint32_t { kAny = 0, kReal = 1, kHiddenOfVI = 2 };

class CProjectItem {
public:
    virtual ~CProjectItem();
    CProjectItem(const CProjectItem&) = delete;
    CProjectItem& operator=(const CProjectItem&) = delete;

    // Who it is.
    virtual const QXGuidType& GetGUID() const;
    const QXGuidType& GetTypeGUID() const { return m_type; }
    bool IsOfType(const QXGuidType& type) const { return QXGuidEqual(m_type, type); }
    bool TypeHas(uint32_t attributes) const;  // all of them, of ItemTypes.h
    std::string GetTypeName() const;
    const std::string& GetName() const { return m_name; }
    std::string GetDisplayName();  // what its user interface calls it
    // The same, and what the module adds to it. withLibraries: members of packed libraries have the names around them.
    std::string GetPresentedName(bool withLibraries);
    void SetLabel(const std::string& text);  // the name in the document alone
    HResult GetURL(std::string* url) const { return m_element ? m_element->GetURL(url) : kHResultFail; }
    bool HasEmptyURL() const;
    void GetIdentity(CZDIM* out) const;
    bool IsOnlyOneWithGUID() const { return !m_nextWithID; }  // of the items with it the last one

    bool IsFolder() const { return IsOfType(kItemTypeFolder); }
    bool IsDependencies() const { return IsOfType(kItemTypeDependencies); }
    bool IsBuild() const { return IsOfType(kItemTypeBuild); }
    bool IsClassPrivateData() const { return IsOfType(kItemTypeClassPrivateData); }
    bool IsDependenciesOrBuild() const { return IsDependencies() || IsBuild(); }
    virtual bool IsLeadingKind() const { return TypeHas(kTypeLeads); }
    bool TypeShowsChildren() const { return TypeHas(kTypeShowsChildren); }
    bool IsAutoPopulatingFolder() const { return !IsProject() && TestFlags(kItemAutoPopulates); }

    bool TestFlags(uint32_t mask) const { return m_flags & mask; }  // any of them
    void SetFlags(uint32_t mask, bool on, bool recursive = false);
    void ClearFlags(uint32_t mask) { m_flags &= ~mask; }

    // The tree.
    CProject* GetProject() const { return m_project; }
    bool IsProject() const { return m_isProject; }
    CProjectItem* GetParent() const { return m_parent; }
    const CProjectDataItem::Ref& GetDataItem() const { return m_element; }
    static CProjectItem* FromDataItem(const CProjectDataItem* element);  // null for none
    CProjectItem* GetFirstChild() const;
    CProjectItem* GetLastChild() const;
    CProjectItem* GetNextSibling() const;
    CProjectItem* GetPreviousSibling() const;
    CProjectItem* GetFirstChildOtherThan(const CProjectItem* other) const;
    uint32_t GetIndexInParent() const { return m_element ? m_element->GetIndex() : 0; }
    CProjectItem* FindLastLeadingChild(bool* allLead = nullptr) const;
    bool ChildrenHidden() const { return !TypeShowsChildren(); }
    bool HasVisibleChildren() const { return TypeShowsChildren() && m_element && m_element->HasChildren(); }

    CProjectItem* GetTarget();  // it or the one above it that programs run on; null for none
    CProjectItem* GetDependenciesItem();
    CProjectItem* GetBuildItem();
    CProjectItem* FindBuildItem();  // below it, in the same target
    QXContext* GetProjectAppContext() const;
    LinkObj* GetProjectLinkObj() const;
    bool IsUnderDependencies(bool acrossLibraries) const;  // or is it
    bool IsWithinMarkedDependencies();
    bool IsInsideAutoPopulatingFolder() const;
    bool IsAutoPopulatedSubfolder() const;
    bool AllDescendantsAreFolders() const;
    bool SubtreeHasDuplicate() const;
    uint32_t CountSubtree() const;
    CProjectItem* FindDescendantByName(const std::string& name) const;
    bool IsWithin(const CProjectItem& other) const;  // or is it

    // Libraries. Items that show one answer for themselves, others for what they stand in.
    virtual CProjectItem* GetLibraryItem(LibraryOf kind);
    virtual bool IsLibraryRoot(LibraryOf) const { return false; }
    virtual bool IsPackedLibraryRoot() const { return false; }
    virtual LinkObj* GetLibraryLinkObj(LibraryOf kind);
    bool IsLibraryItemOfKind(LibraryOf kind) { return GetLibraryItem(kind) == this; }
    bool IsTopLevelLibrary(LibraryOf kind);
    bool IsInsideLibrary(LibraryOf kind) const;
    CProjectItem* FindEnclosingPackedLibrary(LibraryOf kind);
    LinkObj* GetTopLevelPackedLibrary();  // null when it is none
    // What the library that it belongs to lists for it; null for none.
    LibraryItem* GetLibraryMembership() const { return m_member ? *m_member : nullptr; }
    void SetLibraryMembership(LibraryItem* member);
    void UpdateLibraryMembership();  // after it has got another place: libraries take it in, or let it go
    void UpdateLinkObjNames();       // of this and the items below, by the names around them as they are now

    // Coming and going.
    static CProjectItem* CreateFromDataItem(CProjectItem& parent, const CProjectDataItem::Ref& element,
                                            bool isRegistered);
    struct ChildOptions {
        bool isPlaced = true;  // where its kind stands
        InsertAt place = InsertAt::kEnd;
        CProjectItem* reference = nullptr;
        bool isRegistered = true;
        bool isDependency = false;
    };
    // It may be refused: see kItemIsRefused.
    static CProjectItem* CreateChildItem(CProjectItem& parent, const CProjectDataItem::Ref& element,
                                         const ChildOptions& options);
    // Items for all that the document has below the parent's element. They are completed later.
    static void BuildItemTree(CProjectItem& parent);
    virtual void CreationComplete();
    virtual void DeleteItem();  // with what is below it
    void DeleteThroughItemUI();
    void Destroy();          // takes it out of the project, which then deletes it
    void RemoveItemLater();  // RemoveItem, once the UI thread is idle
    void RemoveItem();

    // Within its target. Null, and it stays where it is, when that isn't possible.
    CProjectItem* MoveItem(InsertAt place, CProjectItem* reference = nullptr, CProjectItem* newParent = nullptr);
    bool SetName(const std::string& name);  // false: it has it already

    // What holds it open: references of programs.
    void AddVIServerRef(uint64_t reference);
    void RemoveVIServerRef(uint64_t reference);
    void ReleaseVIServerRefs();

    // Its faces for modules outside. Results are those of interfaces, which come with a reference.
    static HResult GetWrapper(CProjectItem* item, IqxProjectItem** out);
    bool HasItemUI() const { return m_itemUI; }
    void SetItemUI(IUnknown* object);
    IpzItemUI3* GetItemUI();  // made when it is first asked for; null for none; without a reference
    void BindToItem(const CZDIM& identity, IpzItemUI3** itemUI);
    // Who keeps this knows whether the item still lives: it holds null then.
    const std::shared_ptr<CProjectItem*>& GetLife() const { return m_life; }

    virtual IpzOrvel4* GetOrvel() const;                // the framework that modules plug into; null without one
    virtual CProjectServerSite* GetServerSite() const;  // what they see of the engine
    virtual void LockProject();
    virtual void UnlockProject();

    // News: observers of an item hear of it and of all that is below it.
    int64_t AddObserver(IqxProjectItemObserver* observer, uint32_t typeCount = 0, const QXGuidType* types = nullptr);
    void RemoveObserver(int64_t cookie);
    void NotifyChanged(IqxProjectItemChange* change);
    void NotifyItemAdded(CProjectItem& child);
    void NotifyItemRemoved(CProjectItem& child);  // deletes it when nobody keeps it any more
    bool IsNotifyEnabled() const;
    void DisableNotify();  // they nest, as the next two
    void EnableNotify();
    void DeferNotify();
    void EndDeferNotify();

    // Files and links.
    PathRef GetResolvedPath() const;  // of its file; not-a-path when it has none
    void SetURL(const PathRef& path);
    std::string GetDisplayURL() const;  // of what lies in an archive or a class, the file around it
    LinkIdentity GetLinkIdentity() const;
    QXContext* GetItemAppContext() const;                            // in which its file is loaded; null for none
    VirtualInstrument* Resolve(MgErr* err, uint64_t loadFlags = 0);  // the VI that it stands for, loaded if need be
    // All that is below it by the names of their links, as it was when the index was built.
    void BuildLinkNameIndex();
    void ClearLinkNameIndex() { m_linkNames.reset(); }
    CProjectItem* FindItemByLinkName(const LinkIdentity& identity) const;

    // New children. 56000: the target has an item for the file. One that is there already is moved.
    MgErr AddItem(const QXGuidType& type, const std::string& name, const PathRef& path, CProjectItem** out,
                  InsertAt place = InsertAt::kEnd, CProjectItem* reference = nullptr);
    MgErr AddItemForPath(const PathRef& path, CProjectItem** out, InsertAt place = InsertAt::kEnd,
                         CProjectItem* reference = nullptr);

    ProjectLinkRef* GetLinkRef() const { return m_linkRef; }  // see ProjectItemLinks.h
    void SetLinkRef(ProjectLinkRef* ref) { m_linkRef = ref; }
    virtual void LinkTargetChanged() {}  // its file came into memory, or left it

    // Shared variables. 0 for all other items, and while it is bound to none.
    uint32_t GetVariableHandle() const;
    MgErr InitVariable();  // binds it, unless it is bound

    bool isStatusIconBuilt = false;  // kept for modules

protected:
    CProjectItem();
    friend class CProject;
    friend struct ProjectItemNews;

    void SetDataItem(CProjectDataItem::Ref element);
    void SetParent(CProjectItem* parent);
    void NameNewVariable();

    CProject* m_project = nullptr;
    CProjectItem* m_parent = nullptr;
    uint32_t m_childCount = 0;  // of those that it is the parent of, also when they are about to go
    CProjectDataItem::Ref m_element;
    QXGuidType m_type{};
    uint32_t m_flags = 0;
    bool m_isBoundAsDummy = false;
    bool m_isProject = false, m_isRegistered = false;
    std::string m_name;
    std::shared_ptr<CProjectItem*> m_target;  // found before, as the next one
    CProjectItem* m_dependencies = nullptr;
    CProjectItem *m_nextWithHash = nullptr, **m_hashPlace = nullptr;  // in the index of names; null when it isn't there
    CProjectItem* m_nextWithID = nullptr;
    CProjectItem *m_nextInProject = nullptr, **m_projectPlace = nullptr;
    std::shared_ptr<CProjectItem*> m_life;
    ProjectLinkRef* m_linkRef = nullptr;
    std::shared_ptr<LibraryItem*> m_member;
    std::shared_ptr<VariableBinding> m_variable;
    std::shared_ptr<EIOItemLink> m_eioLink;  // of items that belong to FPGAs
    CProjectItemWrapper* m_wrapper = nullptr;  // with a reference
    IpzItemUI3* m_itemUI = nullptr;            // the same
    std::vector<uint64_t> m_serverRefs;
    struct LinkNames;
    std::shared_ptr<LinkNames> m_linkNames;
    std::unique_ptr<ProjectItemNews> m_news;  // made when somebody observes, or defers
};
