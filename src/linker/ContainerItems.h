// Items that have no file of their own, as they are parts of a container: variables of a library, inputs and outputs of
// an FPGA. References to them also have a name, and the type that the item has in its project.
#pragma once
#include <string>

#include "linker/HeapLinkRefs.h"
#include "linker/LinkSaveInfo.h"
#include "wuq_shared/Guid.h"

constexpr uint32_t kContainerItemLink = FourCC("CILO"), kVIToContainerItem = FourCC("VICI");

class ContainerItemLinkObj : public LinkObj {
public:
    explicit ContainerItemLinkObj(const LinkIdentity& identity) : LinkObj(identity) {}
    uint32_t GetType() const override { return kContainerItemLink; }
    bool IsKindOf(uint32_t type) const override {
        return type == kContainerItemLink || type == FourCC("RLLO") || LinkObj::IsKindOf(type);
    }

protected:
    ~ContainerItemLinkObj() override = default;
};

class VIToContainerItemLinkRef : public LinkRef {
public:
    VIToContainerItemLinkRef(const LinkIdentity& identity, LinkObj& refer, std::string name, std::string secondName,
                             const QXGuidType& itemType)
        : LinkRef(identity, refer),
          m_name(std::move(name)),
          m_secondName(std::move(secondName)),
          m_itemType(itemType) {}
    uint32_t GetType() const override { return kVIToContainerItem; }
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override { return kContainerItemLink; }

    VirtualInstrument* GetReferVI() const { return GetRefer().GetVI(); }
    const std::string& GetItemName() const { return m_name; }  // the name under which the reference was made
    const std::string& GetSecondName() const { return m_secondName; }
    const QXGuidType& GetItemType() const { return m_itemType; }

protected:
    ~VIToContainerItemLinkRef() override = default;
    bool Replaces(const LinkRef& other) const override {
        return static_cast<const VIToContainerItemLinkRef&>(other).m_name == m_name;
    }

private:
    const std::string m_name, m_secondName;
    const QXGuidType m_itemType;
};
// The first reference in a list to an item, under that name; null for none.
VIToContainerItemLinkRef* FindVIToCItemRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity,
                                           const std::string& name);

// A reference of a panel. Two names of one item make two references.
class HeapNamedLinkRef : public HeapLinkRef {
public:
    HeapNamedLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::vector<int32_t>& objects,
                     std::string name, const QXGuidType& itemType)
        : HeapLinkRef(identity, refer, objects), m_name(std::move(name)), m_itemType(itemType) {}
    bool IsKindOf(uint32_t type) const override { return type == FourCC("HpEx") || HeapLinkRef::IsKindOf(type); }
    const std::string& GetItemName() const { return m_name; }
    const QXGuidType& GetItemType() const { return m_itemType; }

protected:
    MgErr PatchObj(BasicObject&) override { return kErrNone; }
    void ReleaseObj(BasicObject&) override {}
    bool Replaces(const LinkRef& other) const override {
        return static_cast<const HeapNamedLinkRef&>(other).m_name == m_name;
    }

private:
    const std::string m_name;
    const QXGuidType m_itemType;
};
class HeapToContainerItemLinkRef : public HeapNamedLinkRef {
public:
    HeapToContainerItemLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::vector<int32_t>& objects,
                               std::string name, std::string secondName, const QXGuidType& itemType)
        : HeapNamedLinkRef(identity, refer, objects, std::move(name), itemType), m_secondName(std::move(secondName)) {}
    uint32_t GetType() const override { return FourCC("HpCI"); }
    uint32_t GetRefeeType() const override { return kContainerItemLink; }
    const std::string& GetSecondName() const { return m_secondName; }
    // As RemoveObject. With the last object, the VI's own reference to the item under that name is removed, too.
    bool RemoveRef(int32_t uid);

protected:
    uint32_t KindOfVIRef() const override { return kVIToContainerItem; }

private:
    const std::string m_secondName;
};

// The saved forms of these references.
struct BaseToCItemSaveInfo : LinkSaveInfo {
    std::string first, second;
    QXGuidType itemType = zd::pemso::Guid().Value();  // "not set" when the file has none

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
struct HeapToCItemSaveInfo : BaseToCItemSaveInfo {
    std::vector<uint32_t> objects;  // numbers of the objects in the heap that refer to the item

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
