// What others link to in a class: a method, an accessor of a property, or the class as a type. Which VIs a call through
// it may run, it knows from the hierarchy: that of its class or the nearest one above, and those that classes below it
// have. When one of them is bad, so is the caller. It exists as soon as somebody refers to it, and goes with its class.
//
//     Animal.qxclass : "\x01\x08Speak.vi"  ->  Animal's Speak.vi, Dog's Speak.vi
//
// For the UI thread.
#pragma once
#include <string>
#include <unordered_set>

#include "linker/LinkObj.h"

class LibraryToItemRef;
class LoadState;
class UDClassLibrary;

constexpr uint32_t kInterfaceLink = FourCC("UDPI"), kClassCallToVI = FourCC("AP2I");

enum class APIKind : uint8_t {  // as files have it
    kMethod = 1,
    kStaticRead = 2,
    kStaticWrite = 3,
    kDynamicRead = 4,
    kDynamicWrite = 5,
    kOther = 6,
    kClass = 7,  // its data type
};
constexpr bool IsDispatching(APIKind kind) {
    return kind == APIKind::kMethod || kind == APIKind::kDynamicRead || kind == APIKind::kDynamicWrite;
}

class UDClassAPILinkObj final : public LinkObj {
public:
    UDClassAPILinkObj(const LinkIdentity& identity, UDClassLibrary& ownerClass);

    uint32_t GetType() const override { return kInterfaceLink; }
    APIKind GetKind() const;
    std::string GetItemName() const;                                // of the VI; empty for the class
    UDClassLibrary* GetOwnerClass() const { return m_ownerClass; }  // null when it has gone
    LibraryToItemRef* GetMemberLinkRef() const;                     // null when no class has it
    VirtualInstrument* GetMemberVI() const;                         // of that; null while it is not in memory
    std::vector<VirtualInstrument*> GetImplementations() const;     // that calls may run
    std::vector<const UDClassLibrary*> ListClassesBelow() const;    // that have the item, too; none for the class

    void Update();            // the hierarchy has changed, or a method
    MgErr FollowClassName();  // users were compiled for the former one: they cannot run any more

    // The class and the item as one identity, and back.
    static LinkIdentity UDClassIdentToAPIIdent(const LinkIdentity& udClass, APIKind kind, const std::string& name);
    static LinkIdentity APIIdentToUDClassIdent(const LinkIdentity& interface);

private:
    friend class UDClassLibrary;
    ~UDClassAPILinkObj() override;
    bool FindOwnErrors() override;
    void FindImplementations(std::vector<LinkIdentity>* all) const;

    UDClassLibrary* m_ownerClass;
};

// Its own, and those of the classes above it, but for the classes that are done.
void UpdateInterfaces(const UDClassLibrary& library, std::unordered_set<const UDClassLibrary*>* done);

UDClassLibrary* LoadUDClassLibrary(const LinkIdentity& udClass, LoadState& load);  // null for none
// The one in memory, or made for a class that is loaded. 7: there is no such class, or it has no such item.
UDClassAPILinkObj* LoadUDClassAPILinkObj(MgErr* err, const LinkIdentity& interface, LoadState& load);
