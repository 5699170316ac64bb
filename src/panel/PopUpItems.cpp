/*
 * Reads and switches parts and flags of controls. The functions that change something alter the
 * object, report it to its heap through SetHeapDocMod and return reply bits; 0 means that nothing
 * was done. HideRadixIfFormatInvalid joins two others: StdNumRadixValidForFormat decides, and
 * TogglePartAndCompanion hides.
 */
#include "panel/PopUpItems.h"

#include <algorithm>

#include "QXManager/DisplayFormat.h"
#include "controls/ObjectState.h"
#include "editor/DocMods.h"
#include "editor/osupport.h"
#include "execsupp/TextResults.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjWatcher.h"
#include "tdcore/QXDataPtr.h"

static constexpr uint32_t kFlag20 = 0x100000, kFlag21 = 0x200000;

MgErr StdNumIsIncDecVisible(const BasicObject* numeric, bool* visible) {
    constexpr MgErr kNoSuchPart = 1054;
    const Part *const up = FindPart(numeric, kIncrementPart), *const down = FindPart(numeric, kDecrementPart);
    *visible = up && down && !up->IsHidden();
    // *visible has been set to false by now, so callers can read it after this error too.
    if (!up || !down) return kNoSuchPart;
    // The increment arrow decides the answer. A decrement arrow that differs is logged and is no
    // error.
    if (up->IsHidden() != down->IsHidden())
        DbgMsg(kDWarn) << "StdNumIsIncDecVisible: inc and dec hidden flags don't match";
    return kErrNone;
}

bool StdNumRadixValidForFormat(const BasicObject* numeric) {
    const Part* const text = FindPart(numeric, kNumberTextPart);
    if (!text || ObjClassId(text) != kNumericLabelClass) return false;
    int32_t conversions = 0;
    for (const FormatSegment& part : ParseFormatText(TextOf(static_cast<const NumericLabel*>(text)->format))) {
        if (part.isText) continue;
        conversions++;
        if (part.display.conversion == 'T' || part.display.conversion == 't') return false;
    }
    // Fixed text around the number doesn't count. "%d m" has one conversion and passes; "%d of %d"
    // has two and fails, as does a format with none.
    return conversions == 1;
}
uint32_t HideRadixIfFormatInvalid(BasicObject* numeric) {
    const Part* const radix = FindPart(numeric, kFormatPart);
    // The toggle may run only while the radix shows, or it would bring a hidden one back.
    const bool mustGo = radix && !radix->IsHidden() && !StdNumRadixValidForFormat(numeric);
    return mustGo ? TogglePartAndCompanion(numeric, kFormatPart) : 0;
}

uint32_t TogglePartAndCompanion(BasicObject* control, int32_t partID) {
    const Part* const part = FindPart(control, partID);
    if (!part) return 0;
    const bool show = part->IsHidden();
    ShowHidePart(control, partID, show, part->partOrder);
    // The companion gets the state of the part and isn't toggled by itself, so the two can't drift
    // apart.
    if (FindPart(control, kGlyphCompanionPart)) ShowHidePart(control, kGlyphCompanionPart, show);
    SetHeapDocMod(control->heap, kPartRestyled);
    return kReplyLookChanged;
}

bool GetControlFlag20(const BasicObject* control) {
    return control->objFlags & kFlag20;
}
bool GetControlFlag21(const BasicObject* control) {
    return control->objFlags & kFlag21;
}
uint32_t ToggleControlFlag21(BasicObject* control) {
    control->objFlags ^= kFlag21;
    oUpdate(control, 0);
    SetHeapDocMod(control->heap, kLooksChanged);
    return kReplyLookChanged;
}

// One that may not be transparent any more becomes black where it was.
uint32_t ToggleControlFlag20(BasicObject* colorBox) {
    constexpr int32_t kTransparent = 0x1000000, kShown = 3, kDefault = 1;
    colorBox->objFlags ^= kFlag20;
    uint32_t changes = 0x80000004;
    // The flag has been switched already, so a clear bit means that transparency has just been
    // forbidden. The owner is needed because it supplies the addresses of the values.
    if (!(colorBox->objFlags & kFlag20) && colorBox->owner) {
        for (const int32_t which : {kShown, kDefault}) {
            QXDataPtr value{ObjGetTDR(colorBox), colorBox->owner->DataPtr(colorBox, which)};
            // Other colors stay as they are. The default is reported as changed only when it was
            // transparent and has been replaced.
            if (!value.data || value.GetInt32() != kTransparent) continue;
            value.SetInt32(0);
            if (which == kDefault) changes |= kDefaultValueChanged;
        }
    }
    oUpdate(colorBox, 0);
    SetHeapDocMod(colorBox->heap, changes);
    return kReplyLookChanged;
}

int32_t ClusterElementCount(const BasicObject* control) {
    const TDImpPtr type = ObjGetTDR(control);
    return type.IsCluster() ? int32_t(type.NumElts()) : 1;
}
