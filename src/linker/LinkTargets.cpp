// Lists the files that a VI needs from its link information, so that they can be read ahead.
#include <string>

#include "linker/FileKind.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"

// The kind of file that references of a type expect; 0 for other types.
static uint32_t TargetKindOf(uint32_t type) {
    static constexpr struct {
        uint32_t kind;
        const char* types;
    } kKinds[] = {{2, "DSCB VIVI VIAV VTVN BSVR VIPR IVOV"},
                  {3, "TDCC VICC"},
                  {4, "VIPV"},
                  {6, "VILB"},
                  {7, "VIPI RVPI VRPI FPPI TCPI DDPI"},
                  {8, "VIXC HXCI XCXI"},
                  {9, "VIXN"},
                  {10, "DSEF"},
                  {18, "VIFN VIFl"}};
    for (const auto& row : kKinds)
        for (const char* one = row.types; *one; one += one[4] ? 5 : 4)
            if (FourCC({one[0], one[1], one[2], one[3], 0}) == type) return row.kind;
    return 0;
}

namespace {

// Takes the references as a VI would. Nothing in memory finds it, and it finds nothing.
class Reading final : public LinkObj {
public:
    explicit Reading(const LinkIdentity& identity) : LinkObj(identity) { SetFlags(kLinkObjNeverMatches); }
    uint32_t GetType() const override { return FourCC("read"); }
};

}  // namespace

MgErr ReadVILinkInfo(QXDataReader& reader, const LinkIdentity& holder, std::vector<LinkTarget>* targets) {
    return TryMgErr([&] {
        struct Remove {
            LinkObj* object;
            ~Remove() { object->Remove(); }
        } reading{new Reading(holder)};
        reading.object->Complete();
        const MgErr err = UnflattenLinkRefs(*reading.object, reader, {}, nullptr);
        for (const LinkRef* ref : reading.object->GetHeldLinkRefs()) {
            const PathRef path(ref->GetIdentity().GetPath());
            if (path.IsAPath())
                targets->push_back({path, TargetKindOf(ref->GetType()),
                                    FileKindFromType(PathStringTypeFromExtension(path.ElementName())),
                                    ref->GetIdentity()});
        }
        return err;
    });
}
