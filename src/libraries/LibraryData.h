// Values that a library keeps under names. A program that was compiled with such a value refers to it by the names of
// the library and of the value.
#pragma once
#include <memory>

#include "linker/LinkRef.h"
#include "tdcore/QxVariant.h"

class LibraryItem;
class QXLibrary;

constexpr uint32_t kLibraryDataLink = FourCC("LDLO"), kVIToLibraryData = FourCC("V2LD");

class LibraryDataLinkObj final : public LinkObj {  // belongs to the item, and is a part of the library
public:
    explicit LibraryDataLinkObj(LibraryItem& item);  // throws
    uint32_t GetType() const override { return kLibraryDataLink; }
    bool IsKindOf(uint32_t type) const override { return type == FourCC("ALLO") || LinkObj::IsKindOf(type); }
    bool MatchesIdentity(const LinkIdentity& identity, bool) const override { return GetIdentity().Matches(identity); }
    const QxVariant* GetItemData() const { return m_value.get(); }  // null for none
    MgErr LibraryIsRenamed();

private:
    ~LibraryDataLinkObj() override = default;
    LibraryItem& m_item;
    std::unique_ptr<QxVariant> m_value;
};

// Loads the library if necessary. Null without an error when the library doesn't exist, or lacks the value.
LibraryDataLinkObj* FindLibraryDataLinkObj(MgErr* err, const LinkIdentity& data, LoadState& load);

class VIToLibraryDataLinkRef final : public LinkRef {
public:
    // compiledWith: null if there was no value.
    VIToLibraryDataLinkRef(const LinkIdentity& identity, LinkObj& refer, std::unique_ptr<QxVariant> compiledWith)
        : LinkRef(identity, refer), m_value(std::move(compiledWith)) {}
    uint32_t GetType() const override { return kVIToLibraryData; }
    bool IsKindOf(uint32_t type) const override { return type == FourCC("VI2X") || LinkRef::IsKindOf(type); }
    uint32_t GetRefeeType() const override { return kLibraryDataLink; }
    bool IsFriendRef() const override { return true; }  // the program reports a missing value itself
    bool KeepsRefee() const override { return true; }
    // The library has another value now: the program can't run until it is compiled again.
    MgErr RefeeChanged() override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;
    bool AffectsRefer() const override { return false; }
    MgErr Take(const LibraryDataLinkObj* data);  // null for no value

    std::unique_ptr<QxVariant> m_value;
};
