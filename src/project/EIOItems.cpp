/*
 * Gives items of FPGA targets a link object that is named by where the item stands in its project.
 * GetEIOKind looks up the item's type in a table, GetEIOScopeName builds the name, and EIOItemLink
 * puts both into an EIOLinkObj. Make decides whether an item gets a link at all; Update makes the
 * object or renames it, so it has to run again when the item's name or place changes. Link and
 * object share one pointer, m_object, which the object clears when it is destroyed.
 */
#include "project/EIOItems.h"

#include <algorithm>

#include "context/QXContext.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/QXExcept.h"
#include "project/Project.h"
#include "tdcore/QualifiedName.h"

namespace {

struct EIOType {
    QXGuidType type;
    char kind[5];
};
// Some kinds have two types; items of the second type have no link objects.
constexpr EIOType kEIOTypes[] = {
    {MakeGuid(0xA117026A, 0xAD51, 0x4C63, 0x8341085C842E9D22), "EiLD"},
    {MakeGuid(0x0E15E0F5, 0xB1A1, 0x44BC, 0x9ECBB62BAA106374), "EiFD"},
    {MakeGuid(0x305F45FE, 0xA073, 0x4761, 0x80F9BAED2D98EABE), "EiCR"},
    {MakeGuid(0xCF578442, 0x0BE5, 0x42F6, 0x949F09CA6DB1601F), "EiSD"},
    {kItemTypeVI, "EiFV"},
    {MakeGuid(0xEF04866F, 0xAE99, 0x4C3F, 0xB28B879B709E5BBE), "EiBC"},
    {MakeGuid(0x3EDE0FD2, 0x6A1B, 0x4775, 0xABE553FE43F105A5), "EiDC"},
    {MakeGuid(0x29C03A58, 0xDC8D, 0x4BC7, 0xBAFA66AFAE4E42D1), "EiMD"},
    {MakeGuid(0x4E5E26C4, 0x4B30, 0x4B96, 0xA2C2443A296AE6AC), "EiP0"},
    {MakeGuid(0x7518DF73, 0x2EE1, 0x4344, 0x803553E2863CC2FF), "EiP1"},
    {MakeGuid(0xEC3E0D69, 0x3235, 0x48D7, 0x9FFE47D8C0DDE716), "EiP2"},
    {MakeGuid(0x3E9AB45F, 0x2C6F, 0x4732, 0xB211801570052000), "EiP3"},
    {MakeGuid(0x685F1690, 0xB5EC, 0x41A6, 0x93DC9E1C6D66F25E), "EiP4"},
    {MakeGuid(0xC0B7BD84, 0x63B2, 0x46A1, 0x9016411F2170327E), "EiP5"},
    {MakeGuid(0x038B59D2, 0x085E, 0x43F4, 0xB2F2FA2A109EE9FF), "EiP6"},
    {MakeGuid(0x575FC147, 0x3C3B, 0x458B, 0x942B72E769ACD69A), "EiP7"},
    {MakeGuid(0x252DD36A, 0x4448, 0x40D5, 0xB56EC9B91CD3A38E), "EiP8"},
    {MakeGuid(0x2D32BEB3, 0xEADD, 0x4FF2, 0x84873FBB2BE095CA), "EiP9"},
    {MakeGuid(0x0E15E0F5, 0xB1A1, 0x44BC, 0x9ECBB62BAA106375), "EiFL"},
    {MakeGuid(0x30A044B3, 0x83A9, 0x4818, 0x9714C3CA1B968D7A), "EiML"},
    {MakeGuid(0x617AF81B, 0x1896, 0x4ABD, 0xBE34F83DC772364A), "EiL0"},
    {MakeGuid(0x440F78F1, 0x835C, 0x4B09, 0xA21937C1CC240A96), "EiL1"},
    {MakeGuid(0xAB7A438A, 0x2B60, 0x434F, 0xAE2979682F0E72E3), "EiL2"},
    {MakeGuid(0xBE442CC5, 0x7695, 0x4C91, 0x925767ED57D61736), "EiL3"},
    {MakeGuid(0x23FBF52E, 0x8023, 0x414F, 0x988A64B7AB862F96), "EiL4"},
    {MakeGuid(0x730535F4, 0xF2D1, 0x43C7, 0x8D980EBD6BAE3470), "EiRD"},
    {MakeGuid(0xC82B9D8F, 0x6CD0, 0x402A, 0xAD6E608B411D3CDF), "EiRL"},
    {MakeGuid(0x254E574E, 0x3DED, 0x4E94, 0x853EE0F8B98D2BA8), "EiHD"},
    {MakeGuid(0xB4DA3A1E, 0xA522, 0x4EBA, 0xB675DF38679704BB), "EiHL"},
    {MakeGuid(0xF4C2B394, 0xC5C5, 0x4996, 0xB2AAF856A474C101), "EiBS"},
    {MakeGuid(0xF4C5E96F, 0x7410, 0x48A5, 0xBB873559BC9B167F), "EiBC"},
    {kItemTypeFPGATarget, "EiFT"},
    {MakeGuid(0x831C7933, 0x34E0, 0x4BEB, 0xB4B522E2F403130F), "EiRM"},
};
// The same GUIDs stand in the table above, in the EiBS row and the second EiBC row. Change both
// places together, or a build keeps its kind but is no longer named by its target.
constexpr QXGuidType kItemTypeFPGABuild = MakeGuid(0xF4C2B394, 0xC5C5, 0x4996, 0xB2AAF856A474C101),
                     kItemTypeFPGACompilation = MakeGuid(0xF4C5E96F, 0x7410, 0x48A5, 0xBB873559BC9B167F);

// True for items that have a link object only within an FPGA target, and always one in the project's context, whatever
// the context of the target.
bool BelongsToFPGATarget(const CProjectItem& item) {
    return item.IsOfType(kItemTypeVI) || item.IsOfType(kItemTypeFPGABuild) || item.IsOfType(kItemTypeFPGACompilation);
}
// True for the kinds that VIs bring along: their names don't include what is around them.
bool HasPlainName(uint32_t kind) {
    // A type without a kind arrives here as 0, which matches none of these.
    constexpr char kKinds[][5] = {"EiFL", "EiML", "EiRL", "EiHL", "EiL0", "EiL1", "EiL2", "EiL3", "EiL4"};
    return std::any_of(std::begin(kKinds), std::end(kKinds), [&](const char(&one)[5]) { return FourCC(one) == kind; });
}
// Puts a backslash before each dot and backslash of the name, so that the dot before the type is
// the only bare one: "Main.vi" becomes "Main\.vi." and then the GUID.
std::string NameAndType(const CProjectItem& item) {
    std::string text;
    for (const char c : item.GetName()) {
        if (c == '.' || c == '\\') text += '\\';
        text += c;
    }
    return text + "." + GuidToBracedText(item.GetTypeGUID());
}

class EIOLinkObj final : public ContainerItemLinkObj {
public:
    EIOLinkObj(const LinkIdentity& identity, uint32_t kind, LinkObj** place)
        : ContainerItemLinkObj(identity), m_kind(kind), m_place(place) {
        SetPurgeability(false);  // lives as long as the item
    }
    uint32_t GetType() const override { return m_kind; }
    bool IsKindOf(uint32_t type) const override {
        // Answering to kEIOLink as well lets a caller ask for all these objects without knowing
        // the kinds in the table.
        return type == m_kind || type == kEIOLink || ContainerItemLinkObj::IsKindOf(type);
    }

private:
    // The object may go before its EIOItemLink. With the pointer cleared, the link doesn't call
    // Remove on a dead object, and its next Update makes a new one.
    ~EIOLinkObj() override { *m_place = nullptr; }
    const uint32_t m_kind;
    LinkObj** const m_place;  // where the item's pointer to this object is
};

}  // namespace

uint32_t GetEIOKind(const QXGuidType& type) {
    for (const EIOType& one : kEIOTypes)
        if (QXGuidEqual(one.type, type)) return FourCC(one.kind);
    return 0;
}

std::string GetEIOScopeName(const CProjectItem& item) {
    if (HasPlainName(GetEIOKind(item.GetTypeGUID()))) return item.GetName();
    // All targets share this name, so renaming a target leaves its own identity as it is. The
    // names of the VIs and builds below it do change, as they contain the target's real name.
    if (item.IsOfType(kItemTypeFPGATarget)) return "FPGA Target." + GuidToBracedText(kItemTypeFPGATarget);
    std::string around;
    // Walks up from the item, nearest container first, and stops at the target. A VI "Main.vi" in
    // the library "IO.lvlib" of the target "T" gets "IO\.lvlib", "T" and "Main\.vi", each with its
    // type, joined by ">>". Plain folders on the way add nothing.
    const CProjectItem* above = BelongsToFPGATarget(item) ? item.GetParent() : nullptr;
    for (; above; above = above->GetParent()) {
        const bool isTarget = above->IsOfType(kItemTypeFPGATarget);
        if (isTarget || above->IsOfType(kItemTypeLibrary) || above->IsOfType(kItemTypeClass))
            around += NameAndType(*above) + ">>";
        if (isTarget) break;
    }
    // Here above is set only if the walk has met a target. A VI or build without one gets the
    // empty name, by which Make refuses it; other items never walk and get just their own name and
    // type.
    return above || !BelongsToFPGATarget(item) ? around + NameAndType(item) : std::string();
}

EIOItemLink::~EIOItemLink() {
    if (m_object) m_object->Remove();
}
std::shared_ptr<EIOItemLink> EIOItemLink::Make(CProjectItem& item) {
    if (!GetEIOKind(item.GetTypeGUID()) || GetEIOScopeName(item).empty() || item.IsUnderDependencies(true)) return {};
    const auto link = std::make_shared<EIOItemLink>();
    // An error is not passed on: if no object could be made, the link stays empty until a later
    // Update succeeds.
    link->Update(item);
    return link;
}
MgErr EIOItemLink::Update(CProjectItem& item) {
    return TryMgErr([&]() -> MgErr {
        QualifiedName names;
        if (const MgErr err = names.Insert(GetEIOScopeName(item), 0)) return err;
        const QXContext* const context =
            BelongsToFPGATarget(item) ? item.GetProjectAppContext() : item.GetItemAppContext();
        const LinkIdentity identity = LinkIdentity::Intern(names, context ? context->GetNumber() : 0, nullptr);
        if (m_object) return m_object->UpdateName(identity, true);
        // The object keeps the address of m_object, so this link must not move while the object
        // exists; that is why it can't be copied. The kind is fixed here, and later updates change
        // only the identity.
        m_object = new EIOLinkObj(identity, GetEIOKind(item.GetTypeGUID()), &m_object);
        return m_object->Complete();
    });
}
