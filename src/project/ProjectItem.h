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
    kItemSeen = 0x2,            // a folder that follows the disk has found the file of this item
    kItemAutoPopulates = 0x4,   // the item is a folder that follows the disk
    kItemMarked = 0x400,        // see CProject::ResetMarks
    kItemIsComplete = 0x1000,   // CreationComplete has run
    kItemIsDuplicate = 0x2000,  // another item has the same file or name; this one isn't loaded
    kItemToBeRemoved = 0x4000,
    kItemIsDependency = 0x80000,  // stays set until the item is moved elsewhere
    kItemIsListed = 0x100000,     // set for the items that belong to members, while a library's items are updated
    kItemIsRefused = 0x400000,    // the target already has an item for the file: the maker of this one removes it
    kItemFlag10000000 = 0x10000000,
    kItemLibraryCloses = 0x20000000,
    kItemIsChosen = 0x40000000,  // chosen by a program
};

enum class InsertAt : uint32_t {
    kTop = 0,
    kEnd = 1,
    kAfter = 2,
    kBefore = 3
};  // kAfter and kBefore need a reference item

// A choice of libraries: any, those with a file of their own, or the hidden libraries of VIs.
enum class LibraryOf : uint32_t { kAny = 0, kReal = 1, kHiddenOfVI = 2 };

class CProjectItem {
public:
    virtual ~CProjectItem();
    CProjectItem(const CProjectItem&) = delete;
    CProjectItem& operator=(const CProjectItem&) = delete;

    // Identity and names.
    virtual const QXGuidType& GetGUID() const;
    const QXGuidType& GetTypeGUID() const { return m_type; }
    bool IsOfType(const QXGuidType& type) const { return QXGuidEqual(m_type, type); }
    bool TypeHas(uint32_t attributes) const;  // true when the type has all of them; attributes: see ItemTypes.h
    std::string GetTypeName() const;
    const std::string& GetName() const { return m_name; }
    std::string GetDisplayName();  // the name in the item's user interface
    // The displayed name, with the text that a module adds to it. withLibraries: members of packed libraries have the
    // names of the libraries in front.
    std::string GetPresentedName(bool withLibraries);
    void SetLabel(const std::string& text);  // changes only the name in the document
    HResult GetURL(std::string* url) const { return m_element ? m_element->GetURL(url) : kHResultFail; }
    bool HasEmptyURL() const;
    void GetIdentity(CZDIM* out) const;
    // Also true for the last of several items with the same GUID.
    bool IsOnlyOneWithGUID() const { return !m_nextWithID; }

    bool IsFolder() const { return IsOfType(kItemTypeFolder); }
    bool IsDependencies() const { return IsOfType(kItemTypeDependencies); }
    bool IsBuild() const { return IsOfType(kItemTypeBuild); }
    bool IsClassPrivateData() const { return IsOfType(kItemTypeClassPrivateData); }
    bool IsDependenciesOrBuild() const { return IsDependencies() || IsBuild(); }
    virtual bool IsLeadingKind() const { return TypeHas(kTypeLeads); }
    bool TypeShowsChildren() const { return TypeHas(kTypeShowsChildren); }
    bool IsAutoPopulatingFolder() const { return !IsProject() && TestFlags(kItemAutoPopulates); }

    bool TestFlags(uint32_t mask) const { return m_flags & mask; }  // true when any of them is set
    void SetFlags(uint32_t mask, bool on, bool recursive = false);
    void ClearFlags(uint32_t mask) { m_flags &= ~mask; }

    // The tree.
    CProject* GetProject() const { return m_project; }
    bool IsProject() const { return m_isProject; }
    CProjectItem* GetParent() const { return m_parent; }
    const CProjectDataItem::Ref& GetDataItem() const { return m_element; }
    static CProjectItem* FromDataItem(const CProjectDataItem* element);  // null when it has no item
    CProjectItem* GetFirstChild() const;
    CProjectItem* GetLastChild() const;
    CProjectItem* GetNextSibling() const;
    CProjectItem* GetPreviousSibling() const;
    CProjectItem* GetFirstChildOtherThan(const CProjectItem* other) const;
    uint32_t GetIndexInParent() const { return m_element ? m_element->GetIndex() : 0; }
    CProjectItem* FindLastLeadingChild(bool* allLead = nullptr) const;
    bool ChildrenHidden() const { return !TypeShowsChildren(); }
    bool HasVisibleChildren() const { return TypeShowsChildren() && m_element && m_element->HasChildren(); }

    CProjectItem* GetTarget();  // the item itself, or the one above it, that programs run on; null when there is none
    CProjectItem* GetDependenciesItem();
    CProjectItem* GetBuildItem();
    CProjectItem* FindBuildItem();  // looks below the item, in the same target
    QXContext* GetProjectAppContext() const;
    LinkObj* GetProjectLinkObj() const;
    bool IsUnderDependencies(bool acrossLibraries) const;  // also true for the dependencies item itself
    bool IsWithinMarkedDependencies();
    bool IsInsideAutoPopulatingFolder() const;
    bool IsAutoPopulatedSubfolder() const;
    bool AllDescendantsAreFolders() const;
    bool SubtreeHasDuplicate() const;
    uint32_t CountSubtree() const;
    CProjectItem* FindDescendantByName(const std::string& name) const;
    bool IsWithin(const CProjectItem& other) const;  // also true for the same item

    // Libraries. An item that shows a library answers for that; other items answer for the library around them.
    virtual CProjectItem* GetLibraryItem(LibraryOf kind);
    CProjectItem* GetLibraryAround(LibraryOf kind) const;  // never the item itself
    virtual bool IsLibraryRoot(LibraryOf) const { return false; }
    virtual bool IsPackedLibraryRoot() const { return false; }
    virtual LinkObj* GetLibraryLinkObj(LibraryOf kind);
    bool IsLibraryItemOfKind(LibraryOf kind) { return GetLibraryItem(kind) == this; }
    bool IsTopLevelLibrary(LibraryOf kind);
    bool IsInsideLibrary(LibraryOf kind) const;
    CProjectItem* FindEnclosingPackedLibrary(LibraryOf kind);
    LinkObj* GetTopLevelPackedLibrary();  // null when the item isn't such a library
    // The entry in the list of the item's library; null when it belongs to no library.
    LibraryItem* GetLibraryMembership() const { return m_member ? *m_member : nullptr; }
    void SetLibraryMembership(LibraryItem* member);
    void UpdateLibraryMembership();  // call it after a move: the item leaves its old library, and joins the new one
    void UpdateLinkObjNames();       // also for the items below: libraries around them are parts of their names

    // Creation and removal.
    static CProjectItem* CreateFromDataItem(CProjectItem& parent, const CProjectDataItem::Ref& element,
                                            bool isRegistered);
    struct ChildOptions {
        bool isPlaced = true;  // true: the item gets the usual place for its type
        InsertAt place = InsertAt::kEnd;
        CProjectItem* reference = nullptr;
        bool isRegistered = true;
        bool isDependency = false;
    };
    // The new item may be refused: see kItemIsRefused.
    static CProjectItem* CreateChildItem(CProjectItem& parent, const CProjectDataItem::Ref& element,
                                         const ChildOptions& options);
    // Makes items for all elements below the parent's element. CreationComplete is called for them later.
    static void BuildItemTree(CProjectItem& parent);
    virtual void CreationComplete();
    virtual void DeleteItem();  // also deletes everything below it
    void DeleteThroughItemUI();
    void Destroy();          // removes it from the project, which then deletes it
    void RemoveItemLater();  // calls RemoveItem once the UI thread is idle
    void RemoveItem();

    // Moves the item within its target. Null when that isn't possible; the item then stays where it was.
    CProjectItem* MoveItem(InsertAt place, CProjectItem* reference = nullptr, CProjectItem* newParent = nullptr);
    bool SetName(const std::string& name);  // false: this is already its name

    // References of programs, which keep the project open.
    void AddVIServerRef(uint64_t reference);
    void RemoveVIServerRef(uint64_t reference);
    void ReleaseVIServerRefs();

    // The item's objects for modules. GetWrapper gives the caller a reference.
    static HResult GetWrapper(CProjectItem* item, IqxProjectItem** out);
    bool HasItemUI() const { return m_itemUI; }
    void SetItemUI(IUnknown* object);
    IpzItemUI3* GetItemUI();  // makes it on the first call; null when there is none; the caller gets no reference
    void BindToItem(const CZDIM& identity, IpzItemUI3** itemUI);
    // Keep this pointer to find out later whether the item still exists: it then points to null.
    const std::shared_ptr<CProjectItem*>& GetLife() const { return m_life; }

    virtual IpzOrvel4* GetOrvel() const;                // the framework object for modules; may be null
    virtual CProjectServerSite* GetServerSite() const;  // the engine as modules see it
    virtual void LockProject();
    virtual void UnlockProject();

    // Observers. Observers of an item are told about the item and everything below it.
    int64_t AddObserver(IqxProjectItemObserver* observer, uint32_t typeCount = 0, const QXGuidType* types = nullptr);
    void RemoveObserver(int64_t cookie);
    void NotifyChanged(IqxProjectItemChange* change);
    void NotifyItemAdded(CProjectItem& child);
    void NotifyItemRemoved(CProjectItem& child);  // deletes the child unless an observer still holds it
    bool IsNotifyEnabled() const;
    void DisableNotify();  // calls may be nested, as those of DeferNotify
    void EnableNotify();
    void DeferNotify();
    void EndDeferNotify();

    // Files and links.
    PathRef GetResolvedPath() const;  // the path of the item's file; not-a-path when it has none
    void SetURL(const PathRef& path);
    std::string GetDisplayURL() const;  // for files in archives and classes, the file that contains them
    LinkIdentity GetLinkIdentity() const;
    // The context in which the item's file is loaded; may be null.
    QXContext* GetItemAppContext() const;
    VirtualInstrument* Resolve(MgErr* err, uint64_t loadFlags = 0);  // loads the item's VI if necessary
    // Builds an index of all items below this one by the names of their links. Later changes don't update it.
    void BuildLinkNameIndex();
    void ClearLinkNameIndex() { m_linkNames.reset(); }
    CProjectItem* FindItemByLinkName(const LinkIdentity& identity) const;

    // Add children. kErrFileIsInTarget: the target has an item for this file. An item that exists already is moved
    // here.
    MgErr AddItem(const QXGuidType& type, const std::string& name, const PathRef& path, CProjectItem** out,
                  InsertAt place = InsertAt::kEnd, CProjectItem* reference = nullptr);
    MgErr AddItemForPath(const PathRef& path, CProjectItem** out, InsertAt place = InsertAt::kEnd,
                         CProjectItem* reference = nullptr);

    ProjectLinkRef* GetLinkRef() const { return m_linkRef; }  // see ProjectItemLinks.h
    void SetLinkRef(ProjectLinkRef* ref) { m_linkRef = ref; }
    virtual void LinkTargetChanged() {}  // called when the item's file has been loaded, or has left memory

    // Shared variables. The handle is 0 for other items, and for variables that aren't bound.
    uint32_t GetVariableHandle() const;
    MgErr InitVariable();  // binds the variable, unless it is bound already

    bool isStatusIconBuilt = false;  // only modules use it

protected:
    CProjectItem();
    friend class CProject;
    friend struct ProjectItemNews;

    void SetDataItem(CProjectDataItem::Ref element);
    void SetParent(CProjectItem* parent);
    void NameNewVariable();

    CProject* m_project = nullptr;
    CProjectItem* m_parent = nullptr;
    uint32_t m_childCount = 0;  // counts all items whose parent this is, even those that are about to be deleted
    CProjectDataItem::Ref m_element;
    QXGuidType m_type{};
    uint32_t m_flags = 0;
    bool m_isBoundAsDummy = false;
    bool m_isProject = false, m_isRegistered = false;
    std::string m_name;
    std::shared_ptr<CProjectItem*> m_target;  // remembers the result of a search, like m_dependencies
    CProjectItem* m_dependencies = nullptr;
    // In the index of names; null for items that aren't in it.
    CProjectItem *m_nextWithHash = nullptr, **m_hashPlace = nullptr;
    CProjectItem* m_nextWithID = nullptr;
    CProjectItem *m_nextInProject = nullptr, **m_projectPlace = nullptr;
    std::shared_ptr<CProjectItem*> m_life;
    ProjectLinkRef* m_linkRef = nullptr;
    std::shared_ptr<LibraryItem*> m_member;
    std::shared_ptr<VariableBinding> m_variable;
    std::shared_ptr<EIOItemLink> m_eioLink;    // only for items that belong to FPGA targets
    CProjectItemWrapper* m_wrapper = nullptr;  // holds a reference
    IpzItemUI3* m_itemUI = nullptr;            // holds a reference
    std::vector<uint64_t> m_serverRefs;
    struct LinkNames;
    std::shared_ptr<LinkNames> m_linkNames;
    std::unique_ptr<ProjectItemNews> m_news;  // made for the first observer or deferral
};
