#include "panel/NewObjects.h"

#include "QXManager/DisplayFormat.h"
#include "QXManager/TextRecord.h"
#include "execsupp/TextResults.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/Selection.h"
#include "mgcore/ConfigManager.h"
#include "tdcore/TDImpPtr.h"

static Point WayTo(LabelPlace place, const Rect& owner, const Rect& label) {
    const int32_t toMiddle = RectWidth(&owner) / 2 - RectWidth(&label) / 2 + owner.left - label.left;
    const int32_t toCentre = RectHeight(&owner) / 2 - RectHeight(&label) / 2 + owner.top - label.top;
    // Those at an edge stand a pixel within it.
    const int32_t left = owner.left - label.left + 1, right = owner.right - label.right - 1;
    const int32_t top = owner.top - label.top + 1, bottom = owner.bottom - label.bottom - 1;
    const int32_t above = owner.top - label.bottom, below = owner.bottom - label.top;
    const int32_t before = owner.left - label.right, behind = owner.right - label.left;
    const int32_t ways[13][2] = {
        {0, 0},           {above, left},  {above, toMiddle}, {above, right}, {top, behind},    {toCentre, behind},
        {bottom, behind}, {below, right}, {below, toMiddle}, {below, left},  {bottom, before}, {toCentre, before},
        {top, before}};
    return {int16_t(ways[place][0]), int16_t(ways[place][1])};
}
static uint32_t AlignmentAt(LabelPlace place) {
    switch (place) {
        case kLabelAbove:
        case kLabelBelow:
            return kAlignCenter;
        case kLabelAboveRight:
        case kLabelBelowRight:
            return kAlignRight;
        default:
            return 0;
    }
}

void PlaceLabel(Part* label, BasicObject* owner, LabelPlace place) {
    constexpr uint32_t kLocked = 0x10;
    if (label->objFlags & kLocked || owner->IsKindOf(kPaneClass) || owner->IsKindOf(kSplitterClass)) return;
    if (place <= kLabelStays || place > kLabelLeftTop) return;
    Rect around;
    owner->GetRect(&around, 2);
    const Point way = WayTo(place, around, label->bounds);
    if (!way.v && !way.h) return;
    oUpdate(label, 0);
    label->OffsetBy(way);
    if (ObjIsKindOf(label, kLabelClass)) {
        TextRecord* const text = static_cast<Label*>(label)->textRec;
        const bool isBeside = (place >= kLabelRightTop && place <= kLabelRightBottom) || place >= kLabelLeftBottom;
        if (text && !isBeside)
            TSetFlags(text, (TGetFlags(text) & ~uint32_t{kAlignRight | kAlignCenter}) | AlignmentAt(place), false);
    }
    owner->Size(nullptr, label->partID);
    oUpdate(label, 0);
}

BasicObject* NewPanelObject(ObjectHeap* heap, Point place, ConstPStr className, int16_t templateId) {
    const HeapClass* const kind = HeapClassByName(className);
    const bool isControl = kind && kind->kind == FourCC("DDO ");
    if (!isControl && !(kind && kind->kind == FourCC("COSM"))) {
        DbgMsg(kDWarn) << "bad class";
        return nullptr;
    }
    EmptyHeapSelection(heap);
    BasicObject* const object = NewObject(heap, 0, kind->id);
    if (!object) return nullptr;
    if (!object->Init(place, templateId)) {
        object->DisposeAll();
        return nullptr;
    }
    if (isControl) {
        Rect r;
        object->GetRect(&r, 2);
        object->OffsetBy({int16_t(place.v - (r.top + r.bottom) / 2), int16_t(place.h - (r.left + r.right) / 2)});
        if (Part* const label = FindPart(object, kLabelPart)) PlaceLabel(label, object, kLabelAboveLeft);
    }
    constexpr uint32_t kDecorationAdded = 0x80000020;
    SetHeapDocMod(heap, isControl ? uint32_t{kHeapChanged} : kDecorationAdded);
    return object;
}

static std::string FormatOfUser(bool isIndicator) {
    std::string format;
    CfgGetDefault(FourCC("NStr"), isIndicator ? "defaultIndicatorFormat" : "defaultControlFormat", &format);
    bool isValid = false;
    ParseFormatText(format, &isValid);
    return isValid ? format : std::string();
}
std::string DefaultFormat(const TDImpPtr& type, bool isIndicator) {
    return type.IsInteger() ? "%.0f" : FormatOfUser(isIndicator);
}
MgErr SetDefaultFormat(BasicObject* numeric, const TDImpPtr& type) {
    Part* const part = numeric->IsKindOf(kNumericClass) ? FindPart(numeric, kNumberTextPart) : nullptr;
    if (!part || ObjClassId(part) != kNumericLabelClass) return kErrNone;
    const std::string format = DefaultFormat(type, numeric->objFlags & kObjIndicator);
    if (format.empty()) return kErrNone;
    return SetText(&static_cast<NumericLabel*>(part)->format, format);
}
