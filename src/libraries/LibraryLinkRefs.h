// Who belongs to which library. A member refers to its library, and cannot be used without it; the library refers to
// its members, which it does not need.
#pragma once
#include "linker/LinkRef.h"

class LibraryItem;

constexpr uint32_t kVIToLibrary = FourCC("VILB"), kLibraryToOwner = FourCC("SBLB"), kLibraryToItem = FourCC("LBRF"),
                   kLibraryToVI = FourCC("LBVI"), kLibraryToLibrary = FourCC("LBSB"), kLibraryToFile = FourCC("LBFL"),
                   kLibraryToVariable = FourCC("LBVR"), kLibraryToFriend = FourCC("LFrR"),
                   kLibraryToFriendLibrary = FourCC("LFrL"), kLibraryToFriendVI = FourCC("LFrV"),
                   kHiddenLibraryToVI = FourCC("HLVI"), kVIToHiddenLibrary = FourCC("VIHL"),
                   kLibraryToNeeded = FourCC("LBND");

// As the member is called in that library. Null when memory runs out.
LinkIdentity MakeMemberIdentity(const LinkIdentity& library, const LinkIdentity& member);
// The same for one that stands in the folder: function blocks give their names to what is in them.
MgErr NameMember(const LibraryItem& folder, const std::string& name, QualifiedName* names);

class MemberToLibraryRef final : public LinkRef {  // of a VI, or of a library in another one
public:
    MemberToLibraryRef(const LinkIdentity& identity, LinkObj& refer, uint32_t type)
        : LinkRef(identity, refer), m_type(type) {}
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("LIBR"); }
    bool MayReferTo(const LinkObj& object) const override;  // no library that lies in the refer
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override { return GetRefer().NotifyAccessScopeChanged(); }  // the same for members

private:
    void IdentityChanged() override;  // the member gets the library's new name in front of its own
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;
    const uint32_t m_type;
};

class LibraryToItemRef : public LinkRef {  // to a member, or to a friend, which has no item
public:
    LibraryToItemRef(const LinkIdentity& identity, LinkObj& library, uint32_t type, LibraryItem* item)
        : LinkRef(identity, library), m_type(type), m_item(item) {}
    ~LibraryToItemRef() override;
    uint32_t GetType() const override { return m_type; }
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override;
    bool IsFriendRef() const override { return true; }
    bool KeepsRefee() const override;              // packed libraries stay in memory as a whole
    bool IsDeploymentDependency() const override;  // and are sent so; of others only what programs use
    MgErr RefeeAccessScopeChanged() override { return kErrNone; }
    const LibraryItem* GetItem() const { return m_item; }

protected:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;

private:
    bool AffectsRefer() const override { return false; }
    const uint32_t m_type;
    LibraryItem* const m_item;
};

// A packed library keeps those in memory that it lists as needed: its programs may open their VIs by name.
class LibraryToNeededRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kLibraryToNeeded; }
    uint32_t GetRefeeType() const override { return FourCC("LIBR"); }
    bool IsFriendRef() const override { return true; }
    bool KeepsRefee() const override { return true; }

private:
    bool AffectsRefer() const override { return false; }
};

// The library that lies in a VI's file refers to the VI, and the VI, while it is in memory, to the library. Neither
// keeps the other one there.
LinkIdentity MakeHiddenLibraryIdentity(const LinkIdentity& vi);  // null when memory runs out

class HiddenLibraryToVIRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kHiddenLibraryToVI; }
    uint32_t GetRefeeType() const override;
    bool IsFriendRef() const override { return true; }

private:
    void IdentityChanged() override;  // the library is called as its VI
    MgErr AfterPatch(LinkObj* old) override;
    bool AffectsRefer() const override { return false; }
};
class VIToHiddenLibraryRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kVIToHiddenLibrary; }
    uint32_t GetRefeeType() const override { return FourCC("LIBR"); }
    bool IsFriendRef() const override { return true; }

private:
    bool AffectsRefer() const override { return false; }
};
