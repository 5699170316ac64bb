// The looks in which palettes offer the same kind of control: round or pointed knobs, files or queues. Each has a
// number, which is that of the list of texts with its name.
#include <iterator>

#include "QXManager/Images.h"
#include "controls/Refnum.h"
#include "controls/Slide.h"
#include "graphs/Graph.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/TypedValues.h"
#include "tables/Listbox.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/ObjectClasses.h"

static int32_t SavedStyle(const BasicObject* control) {
    const Annex* const annex = FindAnnex(control);
    return annex ? annex->rsrcID : 0;
}

// The user-defined kind is settled before the table is used: a number saved with the control wins
// there, and kOwnKind is the answer only when none is saved. Refnums of an object class are judged
// by their parts and class instead.
static int32_t StyleOfRefnum(const BasicObject* refnum) {
    static constexpr int32_t kByKind[] = {3408, 3402, 3408, 3405, 3406,  3407,  0,    3410, 0,    3413,
                                          0,    3415, 0,    3417, 21737, 21736, 3418, 3423, 3424, 3450,
                                          3428, 0,    0,    3451, 3441,  3427,  0,    3435, 0,    21747,
                                          0,    3468, 3476, 3474, 3477,  3486,  3489, 3490, 3491};
    constexpr int32_t kVI = 3422, kControl = 3419, kOtherObject = 3412, kWithName = 2094, kOwnKind = 21745;
    const TDImpPtr type = ObjGetTDR(refnum);
    const uint16_t kind = RefnumKindOf(type);
    if (kind == kRefnumUserDefinedTag) return SavedStyle(refnum) ? SavedStyle(refnum) : kOwnKind;
    // The kind is the index: 1 gives 3402, while 6 meets an entry of 0 and has no style. The table
    // has 39 entries, so from kind 39 on the size test answers 0 instead of reading past the end.
    if (!type.IsQXObjRefnum()) return kind < std::size(kByKind) ? kByKind[kind] : 0;
    if (FindPart(refnum, kRefnumTextPart)) return kWithName;
    const int32_t itsClass = type.OMIdKind();
    return QXObjClassIsA(itsClass, kVIRefClass)        ? kVI
           : QXObjClassIsA(itsClass, kControlRefClass) ? kControl
                                                       : kOtherObject;
}

// The style of filled slides. Thermometers and tanks differ in their ends, and in the shape of their housing.
static int32_t StyleOfSlide(const BasicObject* slide) {
    constexpr int32_t kThermometer = 3520, kTank = 3521;
    constexpr uint32_t kFilledIndicator = uint32_t{StdSlide::kEndsAreTrack} | kObjIndicator;
    const int32_t saved = SavedStyle(slide);
    // These four saved numbers stand as they are, whatever the flags and parts say. With another
    // saved number the parts decide.
    if (saved == 3072 || saved == 3073 || saved == 21754 || saved == 21755) return saved;
    if ((slide->objFlags & kFilledIndicator) != kFilledIndicator) return 0;
    const Part* const housing = FindPart(slide, kHousingPart);
    const int32_t image = ObjIsKindOf(housing, kCosmeticClass) ? static_cast<const Cosmetic*>(housing)->image : 0;
    uint32_t fore = 0, back = 0xFFFFFF;
    // Round means here that the image has another variant for black and white. Without an image
    // the && stops first, so the housing is not touched when it is missing or no cosmetic.
    const bool isRound = image && IProcImageBWVariant(image, &fore, &back, &housing->bounds) != image;
    const bool upper = FindPart(slide, kSlideIncrementPart), lower = FindPart(slide, kSlideDecrementPart);
    if (upper != isRound || (!upper && !lower && !isRound)) return kThermometer;
    // Here upper and isRound are equal. Both true: with the lower part it is a tank, without it
    // the answer is 0. Both false: the lower part must be there, or the line above had returned,
    // and it is a tank.
    return (upper && lower) || (lower && !isRound) ? kTank : 0;
}

static int32_t KnobStyleKind(const BasicObject* knob) {
    constexpr int32_t kDialFace = 30;
    constexpr uint32_t kLine = 2;
    const Part* const housing = FindPart(knob, kHousingPart);
    if (!housing) return 0;
    if (housing->masterPart) return FindPart(knob, kInnerFramePart) ? 3 : 2;
    if (ObjIsKindOf(housing, kCosmeticClass) &&
        static_cast<const Cosmetic*>(housing)->image == GetPanelImage(kDialFace))
        return 1;
    const Part* const needle = FindPart(knob, kThumbPart);
    const int32_t image = ObjIsKindOf(needle, kCosmeticClass) ? static_cast<const Cosmetic*>(needle)->ImageAt(0) : 0;
    uint32_t isSolid = 0;
    // The query fills isSolid before the last operand reads it. The result is a truth value, so a
    // solid line as needle gives kind 1, the same as the dial face, and anything else gives 0.
    return image && IQueryProcImagePoint(image, &isSolid, nullptr) == kLine && isSolid;
}

// The comparisons are ranges and rely on the numeric order of the graph types. Each takes what
// those before it have left, so moving a later one up would swallow smaller types. A type that
// fits nowhere counts as an XY graph.
static int32_t StyleOfGraph(int16_t type) {
    constexpr int32_t kXY = 21716, kWaveform = 21703, kIntensity = 21720, kDigital = 21718, kChart = 21010,
                      kIntensityChart = 21719, kMixed = 21721;
    if (type == kXYGraph) return kXY;
    if (type <= kTransposedWaveformGraph) return kWaveform;
    if (type <= kTransposedIntensityGraph) return kIntensity;
    if (type == kDigitalGraph) return kDigital;
    if (type <= kStripChart) return kChart;
    if (type <= kIntensityStripChart) return kIntensityChart;
    return type == kMixedSignalGraph ? kMixed : kXY;
}

int32_t ObjStyleId(const BasicObject* object) {
    constexpr int32_t kEnum = 21605, kFirstKnob = 3530, kColumns = 21791, kListbox = 21792, kObject = 3457;
    switch (ObjClassId(object)) {
        case kRefNumClass:
            return StyleOfRefnum(object);
        case kRingClass:
            return object->heap->kind == kPanelHeap && ObjGetTDR(object).HasEnum() ? kEnum : 0;
        case kSlideClass:
            return StyleOfSlide(object);
        case kKnobClass: {
            const int32_t kind = KnobStyleKind(object);
            // Kinds count from 1: kind 1 gives 3530 and kind 3 gives 3532, while 0 stays 0 and
            // does not become 3529.
            return kind ? kFirstKnob + kind - 1 : 0;
        }
        case kGraphClass:
            return StyleOfGraph(static_cast<const StdGraph*>(object)->graphType);
        case kTagClass:
            return SavedStyle(object);
        case kListboxControlClass:
            return static_cast<const BaseListbox*>(object)->listboxFlags & BaseListbox::kHasColumns ? kColumns
                                                                                                    : kListbox;
        case kObjectRefClass:
            return kObject;
        default:
            return 0;
    }
}
