/*
 * Reads an item's saved references and makes them in memory. Static registrations form a linked
 * list that leads from a type to its creator function. UnflattenLinkRefs checks the head of the
 * data, then for each record translates an old type, looks up the creator and lets it read the
 * rest. So creators must be registered before data is read, and each must consume exactly its own
 * record, since the next marker follows directly.
 */
#include "linker/LinkInfo.h"

#include <algorithm>
#include <string>

#include "linker/LinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"

static LinkRefTypeRegistration* gTypes;  // changes only while the library is loaded or unloaded

LinkRefTypeRegistration::LinkRefTypeRegistration(uint32_t type, LinkRefCreator creator)
    : m_type(type), m_creator(creator), m_next(gTypes) {
    // The search runs before this one joins the list, or it would find itself.
    if (LookupLinkRefCreator(type)) DbgMsg(kDAbort) << "Ref type(" << type << ") already registered";
    gTypes = this;
}

LinkRefTypeRegistration::~LinkRefTypeRegistration() {
    // Following the links rather than the entries lets the first entry be taken out like the
    // others.
    LinkRefTypeRegistration** at = &gTypes;
    while (*at && *at != this) at = &(*at)->m_next;
    if (*at) *at = m_next;
}

LinkRefCreator LookupLinkRefCreator(uint32_t type) {
    for (const LinkRefTypeRegistration* known = gTypes; known; known = known->m_next)
        if (known->m_type == type) return known->m_creator;
    return nullptr;
}

uint32_t TranslateLinkRefType(uint32_t holderKind, uint32_t type) {
    // The holder decides, too: "QXCC" becomes "TDCC" in an "FPHP" holder, but "VICC" in a "QXIN"
    // one.
    static constexpr struct {
        char now[5], holder[5], old[5];
    } kTranslations[] = {
        {"TDCC", "FPHP", "QXCC"}, {"DSDS", "VIDS", "VIDS"}, {"DSEF", "VIDS", "XFun"}, {"DSCN", "VIDS", "QXSB"},
        {"DSSC", "VIDS", "SFTB"}, {"VIVI", "QXIN", "QXIN"}, {"VIPR", "QXIN", "QXPR"}, {"VIPV", "QXIN", "POLY"},
        {"VICC", "QXIN", "QXCC"}, {"VICC", "QXCC", "QXCC"}, {"VICC", "QXCC", "CCCC"},
    };
    for (const auto& row : kTranslations)
        if (FourCC(row.holder) == holderKind && FourCC(row.old) == type) return FourCC(row.now);
    return type;
}

// Nothing tells how long these records are, so that what stands behind them can't be read either.
static bool IsOfUnknownForm(uint32_t type) {
    constexpr uint32_t kTypes[] = {FourCC("VIVl"), FourCC("VIVr"), FourCC("DSVl"), FourCC("DSVr"),
                                   FourCC("HpVL"), FourCC("HpVr"), FourCC("VIMS")};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

// u16 1 | holder's kind | in old files: short text, padded to 2, u16 n, n u16 | u32 number of references | for each:
// u16 2, its type, what its class saves | u16 3
MgErr UnflattenLinkRefs(LinkObj& object, QXDataReader& reader, const std::vector<uint32_t>& offsets, LoadState* load) {
    constexpr uint16_t kPublic = 1, kRecord = 2, kEnd = 3;
    return TryMgErr([&]() -> MgErr {
        const uint32_t version = reader.GetVersion();
        const uint16_t first = reader.ReadUInt16();
        const uint32_t holder = reader.ReadFourCC();
        if (VersionShouldMutateToCurrent(version, 0x14006113)) {
            std::string unused;
            reader.ReadPStrString(unused, 2);
            reader.ReadBytes(nullptr, size_t{2} * reader.ReadUInt16());
        }
        const uint32_t count = reader.ReadUInt32();
        if (const MgErr err = reader.Status()) return err;
        // This check keeps offsets[read] below in range, as read is less than count there.
        if (first != kPublic || (!offsets.empty() && offsets.size() != count)) return kErrPastEnd;
        // Making references may ask for tests of the object; this joins them into one when the
        // function is left, after an error, too.
        const LinkObj::TestLater scope(object);
        uint32_t read = 0;
        uint16_t marker = reader.ReadUInt16();
        // Count and markers must agree. For a count of 2 the markers are 2, 2, 3; a third record
        // would end the loop with read at 2 and the marker still 2, which is an error below.
        for (; marker == kRecord && read < count; marker = reader.ReadUInt16()) {
            uint32_t type = reader.ReadFourCC();
            if (version < 0x08502035) type = TranslateLinkRefType(holder, type);
            if (const MgErr err = reader.Status()) return err;
            const LinkRefCreator creator = LookupLinkRefCreator(type);
            if (!creator) {
                DbgMsg(kDWarn) << DbgFmtQuadChar(holder) << " " << DbgFmtQuadChar(type) << " " << object.GetIdentity()
                               << " " << DbgFmtNum("0x%08x", version);
                return IsOfUnknownForm(type) ? MgErr{kErrNotSupported} : kErrPastEnd;
            }
            if (const MgErr err = creator(reader, offsets.empty() ? 0 : offsets[read], object, load)) return err;
            read++;
        }
        // A failed read is reported as itself before the marker is judged, which may mean nothing
        // then.
        if (const MgErr err = reader.Status()) return err;
        if (marker == kEnd && read == count) return kErrNone;
        DbgMsg(kDWarn) << "linker info inconsistent for " << object.GetIdentity();
        return kErrPastEnd;
    });
}
