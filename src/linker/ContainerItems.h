// Items that have no file of their own, since they stand in a container: variables of a library, inputs and outputs of
// an FPGA. Who refers to one also names it, and says of which type the project's item for it is.
#pragma once
#include <string>

#include "linker/LinkRef.h"
#include "linker/LinkSaveInfo.h"
#include "wuq_shared/zd/pemso/Guid.h"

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
    const std::string& GetItemName() const { return m_name; }  // under which the reference was made
    const std::string& GetSecondName() const { return m_secondName; }
    const QXGuidType& GetItemType() const { return m_itemType; }

protected:
    ~VIToContainerItemLinkRef() override = default;

private:
    const std::string m_name, m_secondName;
    const QXGuidType m_itemType;
};
// Of a list the first one to the item that has the name; null for none.
VIToContainerItemLinkRef* FindVIToCItemRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity,
                                           const std::string& name);

// Their saved forms.
struct BaseToCItemSaveInfo : LinkSaveInfo {
    std::string first, second;
    QXGuidType itemType = zd::pemso::Guid().Value();  // "not set" when the file has none

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
struct HeapToCItemSaveInfo : BaseToCItemSaveInfo {
    std::vector<uint32_t> objects;  // the numbers of those in the heap that refer to it

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};
