// Controls whose own class isn't here: variants of another system, and stand-ins for controls that were missing. They
// show the parts that they have.
#include "QXManager/Colors.h"
#include "heapobjs/DDO.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "panel/VIDescription.h"
#include "qxrt/Images.h"

namespace {

// Goes from the back so that nearer parts cover farther ones. The callback runs right after a part
// has drawn itself, so what it paints lies on top of that part but below the parts still to come.
// It may be null, and it isn't called for objects that aren't parts.
void DrawShownParts(const DDO* control, int32_t mode, void (*drawn)(const DDO* control, const Part& part)) {
    control->ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        object->Draw(nullptr, mode);
        if (drawn && object->IsKindOf(kPartClass)) drawn(control, *static_cast<Part*>(object));
    });
}
bool IsToBeDrawn(const DDO* control) {
    return !ObjIsHidden(control, true) || gPanelState.drawEverything;
}

class OleVariant final : public DDO {
public:
    BasicObject* Init(Point, int16_t) override {
        DbgMsg(kDWarnInternal) << "OLE variants are not made on this system";
        return nullptr;
    }
    // The part with ID 9 gets its data from the owner, which is asked with this control as the
    // object. Other objects get null, as does that part when there is no owner or the value may
    // not be shared. A null object is left to the base class.
    void* DataPtr(BasicObject* object, int32_t mode) override {
        constexpr int32_t kValuePart = 9;
        if (!object) return DDO::DataPtr(object, mode);
        const bool showsValue = object->IsKindOf(kPartClass) && static_cast<Part*>(object)->partID == kValuePart;
        return showsValue && owner && MayShareValue(this, object) ? owner->DataPtr(this, mode) : nullptr;
    }
    void Draw(void*, int32_t) override {
        if (!IsToBeDrawn(this)) return;
        DrawShownParts(this, kDrawAll, nullptr);
        DrawMarks();
    }
};

// The part for an icon shows that of the VI from which the control comes.
class StubDDO final : public DDO {
public:
    uint32_t SetIndicator(bool indicator) override {
        oUpdate(this, 0);
        return DDO::SetIndicator(indicator);
    }
    void Draw(void*, int32_t mode) override {
        if (!IsToBeDrawn(this)) return;
        // DrawShownParts takes a plain function pointer, so this lambda can't capture anything and
        // gets the control as an argument. Without an owner, a referenced VI or an icon, the part
        // stays as it drew itself.
        DrawShownParts(this, mode, [](const DDO* control, const Part& part) {
            constexpr int32_t kVIIconPart = 97;
            constexpr ColorPair kWhiteOnGrey = 0x00FFFFFF00CCCCCC, kPlain = 0x0000000000FFFFFF;
            VirtualInstrument* const vi =
                part.partID == kVIIconPart && control->owner ? control->owner->GetReferencedVI() : nullptr;
            const int32_t icon = vi ? GetVIIcon(*vi) : 0;
            if (icon) IDraw(icon, nullptr, &part.bounds, kWhiteOnGrey, kPlain);
        });
        DrawMarks();
    }
};

}  // namespace

static HeapClassRegistration<OleVariant> gOleVariantClass(171, "OleVariant", kDDOClass, "DDO ");
static HeapClassRegistration<StubDDO> gStubClass(241, "Stub DDO", kDDOClass, "DDO ");
