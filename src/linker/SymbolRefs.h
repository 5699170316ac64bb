// Symbols that say which parts of a diagram are compiled. What a VI was compiled with is in its code: one that is
// loaded to run forgets them.
#pragma once
#include <string>

#include "linker/LinkRef.h"

class CCSymbolLinkObj final : public LinkObj {
public:
    CCSymbolLinkObj(const LinkIdentity& identity, const std::string& text) : LinkObj(identity), value(text) {}
    uint32_t GetType() const override { return FourCC("CCLO"); }
    const std::string value;
};

class VIToCCSymbolLinkRef final : public LinkRef {
public:
    // compiledWith: null for a symbol that there was not.
    VIToCCSymbolLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::string& name,
                        const std::string* compiledWith);
    uint32_t GetType() const override { return FourCC("V2CC"); }
    bool IsKindOf(uint32_t type) const override { return type == FourCC("VI2X") || LinkRef::IsKindOf(type); }
    uint32_t GetRefeeType() const override { return FourCC("CCLO"); }
    bool IsFriendRef() const override { return true; }
    bool IsDeploymentDependency() const override { return false; }
    const std::string& GetName() const { return m_name; }
    bool IsChangedBy(const CCSymbolLinkObj* symbol) const;  // null: there is none any more

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;

    const std::string m_name;
    std::string m_value;
    bool m_isDefined;
};

void RefreshSymbolLinkObjs(uint64_t context);  // its symbols have changed: who refers to one hears of it
