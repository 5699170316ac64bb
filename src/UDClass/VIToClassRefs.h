// The references of VIs, and of panels and what is on them, to classes. A VI refers to each method that it calls by the
// value's class, to accessors of properties, and to the classes whose values it has.
#pragma once
#include "linker/LinkRef.h"
#include "linker/LinkSaveInfo.h"

class UDClassAPILinkObj;

struct ClassLinkSaveInfo : LinkSaveInfo {
    uint16_t version[4] = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};  // with which the refer fits, of the class
    uint8_t mode = 0;
    TDImpPtr type;  // of the method's terminals, for which the refer was compiled; null for none

    MgErr Read(QXDataReader& reader, const LinkObj& refer);
};

class VIToUDClassAPILinkRef final : public LinkRef {
public:
    VIToUDClassAPILinkRef(const LinkIdentity& identity, LinkObj& refer, uint32_t type, const TDImpPtr& savedType)
        : LinkRef(identity, refer), m_type(type), m_savedType(savedType) {}
    uint32_t GetType() const override { return m_type; }
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override { return FourCC("UDPI"); }
    MgErr RefeeChanged() override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;
    void TakeRefee();

    const uint32_t m_type;
    TDImpPtr m_savedType;
};
