// Whatever a panel's file says, clicks on it and questions about its objects do no harm.
#include <memory>

#include "Fuzz.h"
#include "actions/EventContexts.h"
#include "actions/MouseDispatch.h"
#include "actions/PanelClick.h"
#include "actions/Requests.h"
#include "controls/ObjectState.h"
#include "heapobjs/ResizeParts.h"
#include "panel/CoordSystems.h"
#include "panel/DoitPaths.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelDrawing.h"
#include "panel/PanelQueries.h"
#include "panel/loaddata.h"
#include "saveload/HeapStream.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIFactory.h"

namespace {

std::string PanelOfBooleans() {
    HeapStream out;
    const auto part = [&](int heapClass, int uid, int id, int master, int howGrow) {
        out.Object(kArrayElementTag, heapClass, uid).Int(SaveTag("partID"), id);
        out.Int(SaveTag("masterPart"), master).Int(SaveTag("howGrow"), howGrow);
        out.Shorts(SaveTag("bounds"), {0, 0, 20, 40});
        out.Close(kArrayElementTag);
    };
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 2);
    for (const int uid : {10, 20}) {
        out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), 1);
        out.Object(SaveTag("ddo"), kBooleanClass, uid + 1).Int(SaveTag("objFlags"), uid == 10 ? 0 : 0x40000);
        out.Int(SaveTag("typeDesc"), 1).Shorts(SaveTag("bounds"), {uid, uid, uid + 20, uid + 40});
        out.Array(SaveTag("partsList"), 4);
        part(uid == 10 ? kMultiCosmeticClass : kBigMultiCosmeticClass, uid + 2, kButtonPart, 0, 0);
        part(kCosmeticClass, uid + 3, kLabelPart, kButtonPart, 0x1005);
        part(kCosmeticClass, uid + 4, kButtonTextPart, kButtonPart, 0x0F);
        part(kAnnexClass, uid + 5, kAnnexPart, 0, 0);
        out.Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
    out.Shorts(SaveTag("bounds"), {0, 0, 100, 100}).Shorts(SaveTag("origin"), {0, 0}).Array(SaveTag("partsList"), 1);
    part(kCosmeticClass, 4, kContentPart, 0, 0);
    out.Close(SaveTag("partsList")).Array(SaveTag("zPlaneList"), 2);
    out.Reference(kArrayElementTag, 10).Reference(kArrayElementTag, 20).Close(SaveTag("zPlaneList"));
    out.Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

void AskAndAct(BasicObject* object) {
    Rect r = {};
    object->GetRect(&r, 0);
    ObjLocalToGlobalRect(object, &r);
    ObjIsShown(object);
    ObjOrOwnerIsGreyed(object, true);
    if (object->IsKindOf(kPartClass)) GetObjCanvasColor(object, kCanvasColor);
    if (object->IsKindOf(kDDOClass)) {
        const Rect larger = {0, 0, 50, 70};
        object->Size(&larger, 0);
        object->Size(nullptr, kButtonPart);
    }
    NewDoEventContext context;
    if (!ObjBuildDoitPath(object)) return;
    ActionRecord record;
    for (const int32_t what : {weMouseDown, weMouseMove, weMouseUp}) {
        record.event.what = what;
        HeapDoitEx(object->heap, context.First(), kTrackAction, record);
    }
    HeapDoit(object->heap, context.First(), kToggleAction, record);
}

TEST(DamagedPanelFuzzTest, ClicksDoNoHarm) {
    EXPECT_EQ(0, NewTypeManager());
    const std::string panel = PanelOfBooleans();
    int32_t acted = 0;
    Fuzz(3000, [&](std::mt19937& random) {
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(vi->Settings()));
        EXPECT_EQ(0, gTypeManager->AddType(vi->Settings(), GetBooleanTDR(), nullptr));
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        const std::string bytes = random() % 20 ? Damaged(panel, random) : panel;
        if (LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr)) return;
        for (const int32_t what : {weMouseMove, weMouseDown, wePopupClick, weMouseWheel}) {
            for (int16_t at = 0; at < 60; at += 12) {
                WEvent event = {};
                event.what = what;
                event.input.where = {at, at};
                acted += DoMouse(&event, heap, false) == kTrackAction;
            }
        }
        BroadcastCall(heap, AskAndAct);
    });
    EXPECT_GT(acted, 1000) << "most panels still answer";
    DisposeTypeManager();
}

}  // namespace
