/*
 * Remembers for each reference to a symbol what value the symbol had when the code was compiled,
 * so that a change can be noticed. A reference gets that value from its creator, or from a file
 * through ReadSymbolRef. IsChangedBy compares it with the symbol as it is now, and AfterPatch
 * replaces it with the value of the present refee. RefreshSymbolLinkObjs notifies the refers of a
 * context's symbols.
 */
#include "linker/SymbolRefs.h"

#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"

// An empty m_value may stand for an undefined symbol or for one with an empty text; m_isDefined
// tells them apart.
VIToCCSymbolLinkRef::VIToCCSymbolLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::string& name,
                                         const std::string* compiledWith)
    : LinkRef(identity, refer),
      m_name(name),
      m_value(compiledWith ? *compiledWith : std::string()),
      m_isDefined(compiledWith) {}

bool VIToCCSymbolLinkRef::IsChangedBy(const CCSymbolLinkObj* symbol) const {
    // Changed means defined on one side only, or two different values: "1" then and "2" now. A
    // symbol undefined both times is unchanged.
    return !symbol != !m_isDefined || (symbol && symbol->value != m_value);
}

LinkObj* VIToCCSymbolLinkRef::LoadRefee(LoadState& load, MgErr* err) {
    auto* const symbol = new CCSymbolLinkObj(GetIdentity(), {});
    *err = symbol->Complete(&load);
    return symbol;
}

MgErr VIToCCSymbolLinkRef::AfterPatch(LinkObj*) {
    m_isDefined = GetRefee();
    return TryMgErr(
        [&] { m_value = GetRefee() ? static_cast<const CCSymbolLinkObj*>(GetRefee())->value : std::string(); });
}

void RefreshSymbolLinkObjs(uint64_t context) {
    for (LinkObj* const symbol : ListLinkObjs(FourCC("CCLO"), context)) symbol->NotifyRefersOfChange();
}

// The data of every reference | the symbol's name, and its value, as texts | whether the symbol was defined
static MgErr ReadSymbolRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        std::string name, value;
        reader.ReadLStrString(name);
        reader.ReadLStrString(value);
        const bool isDefined = reader.ReadBool();
        if (const MgErr err = reader.Status()) return err;
        const VirtualInstrument* const vi = refer.GetVI();
        // This test comes after the reads, so that the reader has passed the entry even when no
        // reference is made.
        if (vi && vi->flags & viLoadedToRun) return kErrNone;
        const LinkIdentity symbol = saved.refee.WithPath(nullptr);
        if (symbol.IsNull()) return kErrNoMemory;
        // A reference that the refer already holds to this symbol wins, and keeps its own value.
        for (const LinkRef* const ref : refer.GetHeldLinkRefs())
            if (ref->GetType() == FourCC("V2CC") && ref->GetIdentity().Matches(symbol) &&
                static_cast<const VIToCCSymbolLinkRef*>(ref)->GetName() == name)
                return kErrNone;
        (new VIToCCSymbolLinkRef(symbol, refer, name, isDefined ? &value : nullptr))->Load(load);
        return kErrNone;
    });
}
static const LinkRefTypeRegistration gSymbols(FourCC("V2CC"), ReadSymbolRef);
