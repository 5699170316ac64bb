// Project libraries: VIs, controls and other files under one name, of which the library says who may use them. What
// belongs to a library has its name in front of its own, and a library may belong to another one. For the UI thread.
#pragma once
#include "libraries/LibraryItem.h"
#include "linker/LinkObj.h"
#include "mgcore/MD5.h"
#include "mgcore/PathRef.h"

class BIMGLoader;
class CProjectData;
class TMTypeList;
class VirtualInstrument;

constexpr uint32_t kLibraryLink = FourCC("LIBR");  // of its link object

class LibraryToItemRef;
class LoadState;

class QXLibrary : public LinkObj {  // classes that programs define are libraries, too
public:
    // isHidden: it has no file, but lies in that of a VI, whose function blocks it lists.
    QXLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool isHidden = false);

    uint32_t GetType() const override { return kLibraryLink; }
    bool IsKindOf(uint32_t type) const override;

    const uint32_t fileVersion;
    const bool isHidden;
    uint16_t version[4] = {1, 0, 0, 0};
    std::string displayName, description, helpTag;
    PathRef helpPath;
    MD5Bytes fileDigest = {};
    std::shared_ptr<BIMGLoader> image;                   // of a packed library: what it came from; null for others
    std::shared_ptr<TMTypeList> sharedTypes;             // of the packed library in which it lies; null for others
    const std::shared_ptr<CProjectData>& GetSettings();  // the document to which the properties of its items belong
    LibraryItem root;
    PathRef GetFile() const;  // in which it lies; not-a-path for none

    enum class Lock { kOpen = 1, kLocked = 2, kPassword = 3 };
    Lock GetLock() const;  // packed ones are locked, with all in them
    bool isLocked = false, hasPassword = false;

    LinkRef* GetOwnerRef() const;                 // to the library that this one belongs to; null for none
    QXLibrary* GetOwner() const;                  // the same when it is in memory
    bool IsWithin(const QXLibrary& other) const;  // or is it

    MgErr RenameTo(const LinkIdentity& identity);  // with its members; 1: another one has the name
    MgErr ShowData();                              // its values are found by their names, from now on
    MgErr DataFollowName();

    // Members, by their link objects.
    const LibraryItem* FindMember(const LinkObj& object) const;
    MgErr AddFriend(const LinkIdentity& identity, bool isLibrary);  // 1560: itself; 1561: in another context
    bool IsFriend(const LinkIdentity& identity) const;              // or belongs to one
    // Whether the accessor may use what has the scope here. Null stands for anybody.
    bool MayUse(ItemScope scope, const LinkObj* accessor) const;

    // A new member, or another thing in one of its folders. 1: the folder has one of the kind and name, or the library
    // has the member. identity: of the file, for those that have one.
    MgErr AddItem(LibraryItem& folder, const QXGuidType& type, const std::string& name, const LinkIdentity& identity,
                  LibraryItem** out);
    void DeleteItem(LibraryItem& item);
    void ItemsChanged();  // whoever changes them says so at the end: projects that show it follow

    // What its file says, while it is read. A property that it does not know is kept as it is: *isKnown is false then.
    virtual MgErr TakeProperty(const std::string&, const CProjectDataProperty&, bool* isKnown);
    virtual MgErr AddParent(const LinkIdentity&) { return kErrNone; }  // of classes
    virtual LibraryToItemRef* NewMemberRef(const LinkIdentity& identity, LibraryItem& item);
    virtual void FinishLoading(LoadState&) {}               // it is in memory, with what it belongs to
    virtual MgErr NameChanged() { return kErrNone; }        // and those of its members
    virtual void MemberChanged(const LibraryToItemRef&) {}  // one has come, or gone
    virtual void MemberAdded(LibraryItem&) {}               // a new one, which may be in memory
    virtual void ScopeChanged(const LibraryItem& item);     // others may use it now, or no more
    virtual ItemScope GetScopeOfMember(const LibraryItem& item) const { return item.GetScope(); }
    virtual MgErr FindMemberError(const VirtualInstrument&) const { return kErrNone; }  // why a member cannot be used

protected:
    ~QXLibrary() override;
    bool FindOwnErrors() override;
    virtual bool MayUseProtected(const LinkObj*) const { return false; }  // that is for classes

private:
    std::shared_ptr<CProjectData> m_settings;  // made when somebody asks for it
};

// Whether the one VI may use the other one; null stands for anybody.
bool IsVIAccessDenied(const VirtualInstrument* accessor, const VirtualInstrument& vi);
QXLibrary* GetOwningLibrary(const VirtualInstrument& vi);  // null when it has none in memory

// Those in which nobody in memory is any more.
void CloseUnusedLibraries();
