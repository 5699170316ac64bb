#include "server/VIProperties.h"

#include "actions/RunningPanel.h"
#include "context/Contexts.h"
#include "heapobjs/PropCall.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "tdcore/TDContainer.h"

namespace {

// It can be placed before it opens, and tells where that will be.
TEST_F(PanelProgramsTest, AClosedPanelKeepsItsPlace) {
    constexpr uint32_t kWindowBounds = 536, kPanelBounds = 556;
    const TestContext context;
    program = std::make_unique<LoadedVI>(nullptr, std::vector<Terminal>{}, std::vector<LoadedVI*>{}, VIFlags{},
                                         "Placed.vi", context);
    program->Init();
    MakeFullPanel(program->vi);
    OpenRequest open;
    ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
    const TDImpPtr type =
        (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical();
    struct Sides {
        int16_t left, top, right, bottom;
        bool operator==(const Sides&) const = default;
    };
    const auto access = [&](uint32_t id, Sides* sides, uint32_t flags) {
        PropEntry entry;
        entry.flags = flags;
        entry.id = id;
        entry.type = type;
        entry.data = sides;
        return AccessVIProperty(*open.ref, entry);
    };
    for (const uint32_t id : {kWindowBounds, kPanelBounds}) {
        Sides wanted = {100, 120, 400, 320}, now = {};
        EXPECT_EQ(0, access(id, &wanted, 0));
        EXPECT_EQ(0, access(id, &now, PropEntry::kRead));
        EXPECT_EQ(wanted, now) << now.left << "," << now.top << "," << now.right << "," << now.bottom;
    }
    EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
    open.ref = {};
    program.reset();
}

}  // namespace
