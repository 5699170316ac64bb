// Symbols that decide which parts of a diagram are compiled. The code of a VI already reflects them: a VI that is
// loaded to run forgets these references.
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
    // compiledWith: the symbol's value then; null when it wasn't defined.
    VIToCCSymbolLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::string& name,
                        const std::string* compiledWith);
    uint32_t GetType() const override { return FourCC("V2CC"); }
    bool IsKindOf(uint32_t type) const override { return type == FourCC("VI2X") || LinkRef::IsKindOf(type); }
    uint32_t GetRefeeType() const override { return FourCC("CCLO"); }
    bool IsFriendRef() const override { return true; }
    bool IsDeploymentDependency() const override { return false; }
    const std::string& GetName() const { return m_name; }
    bool IsChangedBy(const CCSymbolLinkObj* symbol) const;  // null: the symbol isn't defined any more

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;

    const std::string m_name;
    std::string m_value;
    bool m_isDefined;
};

// Call it when the symbols of a context have changed: references to them are told.
void RefreshSymbolLinkObjs(uint64_t context);
