// Project libraries: VIs, controls and other files under a common name. The library says who may use them. A member's
// full name begins with that of its library, and a library may itself be a member of another one. For the UI thread.
#pragma once
#include "libraries/LibraryItem.h"
#include "linker/LinkObj.h"
#include "mgcore/MD5.h"
#include "mgcore/PathRef.h"

class BIMGLoader;
class CProjectData;
class TMTypeList;
class VirtualInstrument;

constexpr uint32_t kLibraryLink = FourCC("LIBR");  // the type of its link object

class LibraryToItemRef;
class LoadState;

class QXLibrary : public LinkObj {  // the base of the classes that programs define
public:
    // isHidden: the library has no file of its own. It lies in that of a VI, and lists the VI's function blocks.
    QXLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool isHidden = false);

    uint32_t GetType() const override { return kLibraryLink; }
    bool IsKindOf(uint32_t type) const override;

    const uint32_t fileVersion;
    const bool isHidden;
    uint16_t version[4] = {1, 0, 0, 0};
    std::string displayName, description, helpTag;
    PathRef helpPath;
    MD5Bytes fileDigest = {};
    std::shared_ptr<BIMGLoader> image;                   // the image of a packed library; null for others
    std::shared_ptr<TMTypeList> sharedTypes;             // the types of the packed library around it; null for others
    const std::shared_ptr<CProjectData>& GetSettings();  // the document with the properties of the library's items
    LibraryItem root;
    PathRef GetFile() const;  // the library's file; not-a-path for none

    enum class Lock { kOpen = 1, kLocked = 2, kPassword = 3 };
    Lock GetLock() const;  // packed libraries are locked, with everything in them
    bool isLocked = false, hasPassword = false;

    LinkRef* GetOwnerRef() const;                 // to the library around this one; null for none
    QXLibrary* GetOwner() const;                  // the library around this one; null when there is none in memory
    bool IsWithin(const QXLibrary& other) const;  // also true for the library itself

    MgErr RenameTo(const LinkIdentity& identity);  // renames the members, too; kErrBadArg: another library has the name
    MgErr ShowData();                              // lets programs find the library's values by name
    MgErr DataFollowName();

    // Members and access. Members are found by their link objects.
    const LibraryItem* FindMember(const LinkObj& object) const;
    // kErrFriendOfItself: the library itself; kErrFriendOfOtherContext: another context.
    MgErr AddFriend(const LinkIdentity& identity, bool isLibrary);
    bool IsFriend(const LinkIdentity& identity) const;              // also true for members of a friend
    // Whether the accessor may use an item with that scope. Null stands for any accessor.
    bool MayUse(ItemScope scope, const LinkObj* accessor) const;

    // Adds a member, or another item, to a folder. kErrBadArg: the folder has such an item already, or the library has
    // the member. identity: of the item's file, for items with one.
    MgErr AddItem(LibraryItem& folder, const QXGuidType& type, const std::string& name, const LinkIdentity& identity,
                  LibraryItem** out);
    // Whether a member other than but has the name. Documents in several folders may share theirs.
    bool IsNameTaken(const LinkIdentity& identity, LibraryItemKind kind, const LinkRef* but) const;
    void DeleteItem(LibraryItem& item);
    void ItemsChanged();  // call it after changes: projects that show the library follow

    // Gets each property while the file is read. A property that the class doesn't know is kept as it is, with *isKnown
    // false.
    virtual MgErr TakeProperty(const std::string&, const CProjectDataProperty&, bool* isKnown);
    virtual MgErr AddParent(const LinkIdentity&) { return kErrNone; }  // only for classes
    virtual LibraryToItemRef* NewMemberRef(const LinkIdentity& identity, LibraryItem& item);
    // Called when the library and the one around it are in memory.
    virtual void FinishLoading(LoadState&) {}
    virtual MgErr NameChanged() { return kErrNone; }        // the members have new names, too
    virtual void MemberChanged(const LibraryToItemRef&) {}  // a member has been loaded, or has gone
    virtual void MemberAdded(LibraryItem&) {}               // a member was added; it may be in memory
    virtual void ScopeChanged(const LibraryItem& item);     // other VIs may use the item now, or no longer
    virtual ItemScope GetScopeOfMember(const LibraryItem& item) const { return item.GetScope(); }
    // The reason why a member can't be used, or 0.
    virtual MgErr FindMemberError(const VirtualInstrument&) const { return kErrNone; }

protected:
    ~QXLibrary() override;
    bool FindOwnErrors() override;
    virtual bool MayUseProtected(const LinkObj*) const { return false; }  // only classes have protected members

private:
    std::shared_ptr<CProjectData> m_settings;  // made at the first call of GetSettings
};

// Whether accessor may not use vi. Null stands for any accessor.
bool IsVIAccessDenied(const VirtualInstrument* accessor, const VirtualInstrument& vi);
// The VI or the method that the reference leads to, if its user may not use it; else null.
const VirtualInstrument* FindForbiddenVI(const VirtualInstrument& user, const LinkRef& ref);
QXLibrary* GetOwningLibrary(const VirtualInstrument& vi);  // null when the VI has no library in memory

// Closes libraries without members in memory.
void CloseUnusedLibraries();
