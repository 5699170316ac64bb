// The references between libraries and their members. A member refers to its library, and can't be used without it. The
// library refers to its members, and works without them.
#pragma once
#include "linker/LinkRef.h"

class LibraryItem;

constexpr uint32_t kVIToLibrary = FourCC("VILB"), kLibraryToOwner = FourCC("SBLB"), kLibraryToItem = FourCC("LBRF"),
                   kLibraryToVI = FourCC("LBVI"), kLibraryToLibrary = FourCC("LBSB"), kLibraryToFile = FourCC("LBFL"),
                   kLibraryToVariable = FourCC("LBVR"), kLibraryToFriend = FourCC("LFrR"),
                   kLibraryToFriendLibrary = FourCC("LFrL"), kLibraryToFriendVI = FourCC("LFrV"),
                   kHiddenLibraryToVI = FourCC("HLVI"), kVIToHiddenLibrary = FourCC("VIHL"),
                   kLibraryToNeeded = FourCC("LBND");

// The identity of a member with its name in that library. Null when memory runs out.
LinkIdentity MakeMemberIdentity(const LinkIdentity& library, const LinkIdentity& member);
// Adds a member's name in a folder. Function blocks add their own names to those of their items.
MgErr NameMember(const LibraryItem& folder, const std::string& name, QualifiedName* names);

class MemberToLibraryRef final : public LinkRef {  // for VIs, and for libraries in other libraries
public:
    MemberToLibraryRef(const LinkIdentity& identity, LinkObj& refer, uint32_t type)
        : LinkRef(identity, refer), m_type(type) {}
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("LIBR"); }
    bool MayReferTo(const LinkObj& object) const override;  // excludes libraries that lie within the referring one
    MgErr RefeeChanged() override;
    // The members' scope has changed, too.
    MgErr RefeeAccessScopeChanged() override { return GetRefer().NotifyAccessScopeChanged(); }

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
    // A packed library is deployed as a whole; of others only what programs use.
    bool IsDeploymentDependency() const override;
    MgErr RefeeAccessScopeChanged() override { return kErrNone; }
    const LibraryItem* GetItem() const { return m_item; }

protected:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;

private:
    bool AffectsRefer() const override { return false; }
    bool Replaces(const LinkRef&) const override { return m_type != kLibraryToFile; }  // other files may have its name
    const uint32_t m_type;
    LibraryItem* const m_item;
};

// A packed library keeps the libraries in memory that it lists as needed, since its programs may open their VIs by
// name.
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

// The library hidden in a VI's file refers to the VI, and the VI in memory refers to the library. Neither keeps the
// other one in memory.
LinkIdentity MakeHiddenLibraryIdentity(const LinkIdentity& vi);  // null when memory runs out

class HiddenLibraryToVIRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kHiddenLibraryToVI; }
    uint32_t GetRefeeType() const override;
    bool IsFriendRef() const override { return true; }

private:
    void IdentityChanged() override;  // the library is renamed with its VI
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
