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

enum class APIKind : uint8_t {  // the values in files
    kMethod = 1,
    kStaticRead = 2,
    kStaticWrite = 3,
    kDynamicRead = 4,
    kDynamicWrite = 5,
    kOther = 6,
    kClass = 7,  // the class as a data type
};
constexpr bool IsDispatching(APIKind kind) {
    return kind == APIKind::kMethod || kind == APIKind::kDynamicRead || kind == APIKind::kDynamicWrite;
}

class UDClassAPILinkObj final : public LinkObj {
public:
    UDClassAPILinkObj(const LinkIdentity& identity, UDClassLibrary& ownerClass);

    uint32_t GetType() const override { return kInterfaceLink; }
    APIKind GetKind() const;
    std::string GetItemName() const;                                // the name of the VI; empty for the class
    UDClassLibrary* GetOwnerClass() const { return m_ownerClass; }  // null when the class has gone
    // The reference of the nearest class with the item; null for none.
    LibraryToItemRef* GetMemberLinkRef() const;
    // The VI of that reference; null while it isn't in memory.
    VirtualInstrument* GetMemberVI() const;
    std::vector<VirtualInstrument*> GetImplementations() const;     // all VIs that a call may run
    // The classes below that have the item, too; empty for kClass.
    std::vector<const UDClassLibrary*> ListClassesBelow() const;

    void Update();            // call it when the hierarchy or a method has changed
    MgErr FollowClassName();  // users were compiled for the former name, and can't run any more

    // Put the class and the item into one identity, and take them apart again.
    static LinkIdentity UDClassIdentToAPIIdent(const LinkIdentity& udClass, APIKind kind, const std::string& name);
    static LinkIdentity APIIdentToUDClassIdent(const LinkIdentity& interface);

private:
    friend class UDClassLibrary;
    ~UDClassAPILinkObj() override;
    bool FindOwnErrors() override;
    void FindImplementations(std::vector<LinkIdentity>* all) const;

    UDClassLibrary* m_ownerClass;
};

// Updates the link objects of the class and of its ancestors, except for classes in done.
void UpdateInterfaces(const UDClassLibrary& library, std::unordered_set<const UDClassLibrary*>* done);

UDClassLibrary* LoadUDClassLibrary(const LinkIdentity& udClass, LoadState& load);  // null for none
// Answers the link object in memory, or makes it after loading its class. 7: the class or the item doesn't exist.
UDClassAPILinkObj* LoadUDClassAPILinkObj(MgErr* err, const LinkIdentity& interface, LoadState& load);
