/*
 * Checks that a VI has one link object of its own at a time, beside which its panel may have
 * another.
 */
#include "linker/VILinkObj.h"

#include "linker/LinkIds.h"
#include "vi/VI.h"

namespace {

TEST(VILinkObjTest, AVIHasOneUntilItIsRemoved) {
    VirtualInstrument vi(kStandardVI, LinkId("x.vi"));
    MgErr err;
    VILinkObj* object = CreateVILinkObj(&err, vi, kVILink, vi.Identity(), nullptr);
    EXPECT_EQ(0, err);
    EXPECT_EQ(object, vi.linkObj);
    EXPECT_EQ(object, LookupLinkObj(LinkId("x.vi"), kAnyVILink));
    // A second one is refused while the first is there.
    EXPECT_EQ(nullptr, CreateVILinkObj(&err, vi, kVILink, vi.Identity(), nullptr));
    EXPECT_EQ(kErrBadArg, err);

    HeapLinkObj* panel = CreateHeapLinkObj(&err, vi, kPanelLink, vi.Identity(), nullptr);
    EXPECT_EQ(panel, FindHeapLinkObj(vi, kPanelLink));
    EXPECT_EQ(&vi, GetLinkObjVI(panel));
    EXPECT_EQ(object, panel->GetRealLinkObj());
    // The panel's object leads to the VI's own, so it goes first.
    panel->Remove();
    object->Remove();
    EXPECT_EQ(nullptr, vi.linkObj);
}

}  // namespace
