/*
 * Implements the control for a number: its range, the layout and drawing of its parts, its format
 * and what the mouse does to it. The range lives in one handle, minMaxInc, which AllocRange makes,
 * GetRangeItem points into and Dispose frees; on loading, LoadObjectData fills it and EndLoadData
 * completes or drops it. A click on the radix is turned into a menu action by Mouse, and Doit
 * sends it through ChooseDisplay and SetDisplayItem to SetNumberFormat, which lays out the parts
 * again if the text was resized. Calls that may delete the control are followed by a check of an
 * ObjWatcher.
 */
#include "controls/Numeric.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>

#include "QXManager/DisplayFormat.h"
#include "context/ContextConfig.h"
#include "controls/DataRanges.h"
#include "controls/NumberEditing.h"
#include "controls/NumberFormats.h"
#include "controls/TextBoxes.h"
#include "controls/UnitEditing.h"
#include "execsupp/TextResults.h"
#include "glyphs/Glyphs.h"
#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Templates.h"
#include "heapobjs/TrackedObject.h"
#include "heapobjs/TypedValues.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/Settings.h"
#include "panel/KeyFocus.h"
#include "panel/NewObjects.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDNumeric.h"
#include "tdutils/TDNumericText.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"

static HeapClassRegistration<StdNumeric> gClass(kNumericClass, "Numeric", kDDOClass, "DDO ");

// LoadObjectData finds these fields by the same names. A name added here needs a case there, or
// the field goes to DDO's loader.
static const SaveField kFields[] = {SavedByClass("StdNumMin"), SavedByClass("StdNumMax"), SavedByClass("StdNumInc"),
                                    SavedByClass("format")};
// The table is made on the first call, and DDO's table with it, so the order in which static
// objects are set up doesn't matter.
const HeapObjSaveTable& StdNumeric::Table() {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// For a cluster, as of a slide with several thumbs, the first element stands for all. The result
// is null when that is neither a number nor a time stamp, so callers have to test it.
TDImpPtr SingleNumberType(const BasicObject* control) {
    const TDImpPtr type = ObjGetTDR(control);
    const TDImpPtr single = type.IsCluster() ? GetEltTDR(type, 0) : type;
    if (single.IsNumeric() || single.IsTimestamp()) return single;
    DbgMsg(kDWarnInternal) << "StdNumMeth with non-Numeric type?!?";
    return nullptr;
}

// The range.

bool StdNumeric::MayHaveRange() const {
    // Just a control on a panel has a range, or the one inside a type definition; a number that is
    // a part of another control has none.
    return heap->kind == kPanelHeap && (!partID || partID == kTypeDefControlPart);
}
// Items follow each other in the number's type, aligned after each one. For an 8-byte double they
// start at 0, 8 and 16, and item 3 gives 24, the size of the whole range.
static uint32_t RangeOffset(const TDImpPtr& type, int32_t item) {
    uint32_t offset = 0;
    for (int32_t i = 0; i < item; i++) offset = type.AlignOffset(offset + type.DataSize());
    return offset;
}
// Returns empty data when there is no range or the handle is too small for the type: a range made
// for 2-byte integers has 6 bytes, while doubles need 24. The pointer leads into the handle, so it
// mustn't be kept across anything that resizes or frees minMaxInc.
QXDataPtr StdNumeric::GetRangeItem(RangeItem which) const {
    const TDImpPtr type = minMaxInc ? SingleNumberType(this) : TDImpPtr();
    // The range was made for another type.
    if (!type || int64_t{RangeOffset(type, 3)} > DSGetHandleSize(minMaxInc)) return {};
    // The increment can have a type of its own, but its place is still counted in items of the
    // number's type.
    return {which == kIncrement ? StepType(type) : type, *minMaxInc + RangeOffset(type, which)};
}
// The block is cleared, which makes the increment 0 until one is stored. A control without a
// number type gets no range and no error, so callers go by what GetRangeItem returns.
MgErr StdNumeric::AllocRange() {
    const TDImpPtr type = SingleNumberType(this);
    if (minMaxInc || !type) return kErrNone;
    minMaxInc = DSNewHClr(RangeOffset(type, 3));
    return minMaxInc ? kErrNone : MgErr{kErrNoMemory};
}
MgErr StdNumeric::MakeRange() {
    // A range that exists is left alone, so limits that were loaded or copied survive this call.
    if (minMaxInc || !MayHaveRange() || !typeDesc) return kErrNone;
    if (MgErr err = AllocRange()) return err;
    const TDImpPtr type = SingleNumberType(this);
    if (!type) return kErrNone;
    double least, most;
    // A new range spans all that the type can hold, -128 to 127 for a signed 8-bit integer. The
    // increment isn't stored, as it is 0 already.
    NumericTypeRange(type, &least, &most);
    if (!GetRangeItem(kMinimum).data) return kErrNone;
    StoreNumber(type, least, GetRangeItem(kMinimum).data);
    StoreNumber(type, most, GetRangeItem(kMaximum).data);
    return kErrNone;
}
bool StdNumeric::GetValueRange(ValueRange* out) const {
    const QXDataPtr least = GetRangeItem(kMinimum);
    // Complex numbers have no order and thus no usable limits. Testing the minimum is enough for
    // all three items, since GetRangeItem checks the handle against the size of the whole range.
    if (!least.data || least.type.IsComplex()) return false;
    out->least = NumberAt(least.type, least.data);
    out->most = NumberAt(least.type, GetRangeItem(kMaximum).data);
    const QXDataPtr increment = GetRangeItem(kIncrement);
    out->increment = double(NumberAt(increment.type, increment.data));
    return true;
}

SaveLoadErr StdNumeric::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    int32_t item;
    switch (tag.id) {
        case SaveTag("StdNumMin"):
            item = kMinimum;
            break;
        case SaveTag("StdNumMax"):
            item = kMaximum;
            break;
        case SaveTag("StdNumInc"):
            item = kIncrement;
            break;
        case SaveTag("format"): {  // old versions saved it here; now the texts have their own
            int16_t unused;
            // The value is dropped, but it must be read so that the reader stands at the next
            // field.
            return load.reader.ReadInt16(&unused);
        }
        default:
            return DDO::LoadObjectData(load, tag, field);
    }
    // Whichever item comes first makes the handle, and the others find it there. The type has to
    // be known by then: without it nothing is allocated, and the load fails with kSLBadArg.
    if (AllocRange()) return kSLNoMemory;
    const QXDataPtr place = GetRangeItem(RangeItem(item));
    return place.data ? ReadItemOfType(load.reader, place.type, place.data) : SaveLoadErr{kSLBadArg};
}
MgErr StdNumeric::EndLoadData(HeapLoad& load) {
    if (MgErr err = DDO::EndLoadData(load)) return err;
    ForEachPart([&](BasicObject* part) {  // a display shows the slide's value, or one of several
        auto* const display = ObjIsKindOf(part, kNumericClass) ? static_cast<DDO*>(part) : nullptr;
        // Compares the single numbers, so the display of one thumb fits a slide whose value is a
        // cluster. A display that claims another kind of number loses its type; one that differs
        // in nothing but type definitions keeps it.
        if (!display || display->partID != kValueDisplayPart || display->typeDesc == typeDesc) return;
        const TDImpPtr own = SingleNumberType(this), claimed = SingleNumberType(display);
        if (!own || !claimed || own.CmpTD(claimed, kCmpIgnoreTypedefs)) display->typeDesc = 0;
    });
    if (!MayHaveRange()) return StdNumeric::Dispose(0);  // disposes of the range only: a ring keeps its items
    // Makes a range over the whole type when none was loaded.
    return MakeRange();
}
MgErr StdNumeric::Dispose(int32_t) {
    // The member is cleared as the handle is freed, so a second call finds nothing to do.
    if (minMaxInc) DSDisposeHandle(std::exchange(minMaxInc, nullptr));
    return kErrNone;
}
MgErr StdNumeric::CompleteCopy(BasicObject* source, int32_t mode) {
    // On entry the member can still be the source's handle. It is forgotten here and not freed, so
    // that CopyRange makes a new handle and doesn't write into the one that the source owns.
    minMaxInc = nullptr;
    const MgErr err = DDO::CompleteCopy(source, mode);
    return err ? err : CopyRange(*static_cast<const StdNumeric*>(source));
}
// Copies bytes without converting them, which is right just for numbers of the same type.
// CopyPrivateData converts item by item when the types differ. A source without a range takes away
// the range here too.
MgErr StdNumeric::CopyRange(const StdNumeric& source) {
    if (!source.minMaxInc) return StdNumeric::Dispose(0);  // disposes of the range only: a ring keeps its items
    return DSSetHandleFromBytes(&minMaxInc, *source.minMaxInc, size_t(DSGetHandleSize(source.minMaxInc)));
}

// New numbers are no more precise than the user wants them to be.
static uint16_t WithUsualPrecision(uint16_t code) {
    // Real and complex codes come in two runs of three, by rising precision, so the remainder is
    // the precision. With a default of 1, the third code of either run goes down by one, and the
    // first stays, as the max keeps the difference from going below 0.
    if (code < kTCFloat32 || code > kTCComplexExt) return code;
    const int32_t precision = (code - kTCFloat32) % 3;
    return uint16_t(code - std::max(precision - GetDefPrecision(), 0));
}
// The template: 0 u16 type | 2 u16 how the number is shown, a KCode
BasicObject* StdNumeric::Init(Point place, int16_t templateId) {
    constexpr uint32_t kTemplates = FourCC("SNUM");
    constexpr int16_t kUsualTemplate = 50;
    if (!DDO::Init(place, templateId)) return nullptr;
    // A template that doesn't exist is replaced by number 50; without that one too, the control
    // can't be made.
    ObjTemplate own(kTemplates, templateId), usual(kTemplates, kUsualTemplate);
    ObjTemplate& from = own ? own : usual;
    if (!from) return nullptr;
    const uint16_t code = from.Data().ReadUInt16();
    const auto format = int16_t(from.Data().ReadUInt16());
    const TDImpPtr type = MakeNumericTD(WithUsualPrecision(PlainNumericCode(code)));
    // One look at the status covers both reads above. The type must be set before MakeRange, which
    // does nothing for a control without one.
    if (from.Data().Status() || !type || UseType(type)) return nullptr;
    dsw = 0;
    objFlags |= kMark40000;
    if (MakeRange()) return nullptr;
    NumericLabel* const text = NumberTextOf(this);
    // A number without a text is complete here, as the rest deals with format and size of the
    // text.
    if (!text) return this;
    const bool isDefault = GetSetting("UseDefaultNumDisplayFormat");
    if (isDefault ? SetDefaultFormat(this, type) : SetText(&text->format, KCodeToFormatText(format))) return nullptr;
    if (IsMainTextPart(text)) SetTextOverflowGradient(text, true);
    return FitNumberText() & kReplyFailed ? nullptr : this;
}

bool StdNumeric::CanAcceptTypeCode(uint16_t code) const {
    const TDImpPtr type = MakeNumericTD(PlainNumericCode(code));
    return type && CanAcceptType(type);
}
bool StdNumeric::CanAcceptType(const TDImpPtr& type) const {
    return DDO::CanAcceptType(type) && type.IsNumeric() && (!type.IsComplex() || CanAcceptComplex()) &&
           (!type.IsFixedPoint() || CanAcceptFixedPoint());
}

// The parts, and where they are.

void* StdNumeric::DataPtr(BasicObject* part, int32_t mode) {
    // The control itself, its number text and its value display share the one value, so the data
    // is looked up for this and not for the part. Other parts get null.
    const int32_t id = ObjIsKindOf(part, kPartClass) ? static_cast<const Part*>(part)->partID : 0;
    const bool showsValue = !part || part == this || id == kValueDisplayPart || id == kNumberTextPart;
    return showsValue && MayShareValue(this, part) ? DDO::DataPtr(this, mode) : nullptr;
}

static bool ShowsImage(const Part* part, int32_t image) {
    return ObjIsKindOf(part, kCosmeticClass) && static_cast<const Cosmetic*>(part)->image == GetGlyphImage(image);
}
static Part* TextBesideArrows(const StdNumeric* number) {
    Part* const ring = FindPart(number, kRingTextPart);
    return ring ? ring : FindPart(number, kNumberTextPart);
}
// The usual look has the arrows within the frame, at the right.
static bool HasStandardLook(const StdNumeric* number) {
    // A control whose frame or arrows have other images isn't touched by the special layout. The
    // callers use the frame, the arrows and the text without testing them for null, so this test
    // has to come first.
    return TextBesideArrows(number) && ShowsImage(FindPart(number, kFramePart), 301) &&
           ShowsImage(FindPart(number, kIncrementPart), 622) && ShowsImage(FindPart(number, kDecrementPart), 623);
}

uint32_t StdNumeric::Size(const Rect* r, int32_t changedPart) {
    if (changedPart == kNumberTextPart || changedPart == kRingTextPart || changedPart == kColorSwatchPart)
        changedPart = AdjustMaster(this, changedPart);
    if (const uint32_t err = DDO::Size(r, changedPart)) return err;
    if (!HasStandardLook(this)) return 0;
    // Whatever DDO did to the arrows, the lower one is put right under the upper one with the same
    // size: an upper arrow from 2 to 12 puts the lower one at 12 to 22. The addition stops at the
    // 16-bit limit and doesn't wrap.
    const Rect up = FindPart(this, kIncrementPart)->bounds;
    const Rect down = {up.bottom, up.left, PinnedAdd16(up.bottom, RectHeight(&up)), up.right};
    return FindPart(this, kDecrementPart)->Size(&down, 0);
}

uint32_t StdNumeric::ResetPartSize() {
    constexpr int32_t kInset = 2, kArrowWidth = 17, kUnitGap = 3;
    if (!HasStandardLook(this)) return 0;
    Part *const frame = FindPart(this, kFramePart), *const up = FindPart(this, kIncrementPart);
    Part *const down = FindPart(this, kDecrementPart), *const text = TextBesideArrows(this);
    const Rect before = bounds;
    up->howGrow = 0x1840;
    down->howGrow = 0x1480;
    Rect around = frame->bounds;
    // The frame is widened to the right edge of the upper arrow, so arrows that stood beside it
    // end up inside.
    around.right = std::max(around.right, up->bounds.right);
    Rect inner = around;
    DInsetRect(&inner, kInset, kInset);
    // The arrow width is counted from the outer edge and includes the inset. A frame 24 high from
    // top 0, with its right edge at 100, gives arrows from 83 to 98 that meet at 2 + 20 / 2 = 12.
    const auto middle = int16_t(inner.top + RectHeight(&inner) / 2), left = int16_t(around.right - kArrowWidth);
    const Rect upper = {inner.top, left, middle, inner.right}, lower = {middle, left, inner.bottom, inner.right};
    // With hidden arrows the text gets their room too.
    const Rect rest = {inner.top, inner.left, inner.bottom, up->IsHidden() ? inner.right : left};
    frame->Size(&around, 0);
    up->Size(&upper, 0);
    down->Size(&lower, 0);
    text->Size(&rest, 0);
    // The unit keeps its size and is moved to 3 pixels right of the frame, with its lower edge on
    // the frame's.
    if (Part* const unit = FindPart(this, kUnitLabelPart))
        unit->OffsetBy(
            {int16_t(around.bottom - unit->bounds.bottom), int16_t(around.right + kUnitGap - unit->bounds.left)});
    bounds = UnionOfPartRects(this);
    return DEqualRect(&before, &bounds) ? 0 : uint32_t{kReplyResized};
}

uint32_t StdNumeric::FitNumberText() {
    NumericLabel* const text = NumberTextOf(this);
    if (!text) return 0;
    const Rect before = bounds, old = text->bounds;
    // The area is marked for repainting before and after the change, since the control may cover
    // different places then. An unchanged text size ends the work early.
    oUpdate(this, 0);
    if (text->Size(nullptr, 0)) return kReplyFailed;
    if (DEqualRect(&old, &text->bounds)) return 0;
    // The layout in Size finds here where the text was before, so this must be set between the
    // text's own sizing and that call.
    gPanelState.lastRect = old;
    if (Size(nullptr, kNumberTextPart)) return kReplyFailed;
    oUpdate(this, 0);
    return DEqualRect(&before, &bounds) ? 0 : uint32_t{kReplyResized};
}

// The frame of a plain number grows only sideways; those of rings and colours grow both ways.
uint32_t StdNumeric::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    // DDO is told not to pass the limits up, because the vertical one may still be added below.
    // They go to the owner once, at the end.
    if (DDO::GrowLimits(options, grow, false)) return 1;
    // Compares the exact class, so that classes derived from this one may grow in height.
    const bool isNumeric = ObjClassId(this) == kNumericClass;
    if (isNumeric && GrowPartIs(this, grow.growPart, kFramePart) && grow.growable)
        grow.modifiers |= GrowRecord::kNoVertical;
    return PassGrowInfoToOwner(this, options, grow, passUp);
}

// Both arrows have the same colours, and the radix has the background of the frame around it.
uint32_t StdNumeric::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kFore = 0x100, kBack = 0x200;
    // Calls the partner part directly and not this method again, so two arrows that colour each
    // other don't go round in circles.
    const auto set = [&](int32_t partner, uint32_t foreground, uint32_t which) {
        Part* const part = FindPart(this, partner);
        return part ? part->SetColors(partner, order, foreground, back, which) : 0;
    };
    switch (id) {
        case kIncrementPart:
            return set(kDecrementPart, fore, mask);
        case kDecrementPart:
            return set(kIncrementPart, fore, mask);
        case kFramePart:
            return mask & kBack ? set(kFormatPart, fore, kBack) : 0;
        case kFormatPart:
            // The frame gets the radix's background as its foreground too, so both of its colours
            // are the same.
            return mask & kBack ? set(kFramePart, back, kFore | kBack) : 0;
        default:
            return 0;
    }
}

uint32_t StdNumeric::SetIndicator(bool indicator) {
    uint32_t changed = DDO::SetIndicator(indicator);
    if (partsList) changed |= LayOutAsIndicator(this, indicator);
    if (!changed) return 0;
    oUpdate(this, 0);
    return 1;
}

// Drawing.

static bool HasOverflow(const TDImpPtr& type) {
    const TDRead<TDFixedPointImp> fixed(type);
    return fixed && fixed->IncludesOverflow();
}
constexpr size_t kOverflowByte = 8;  // behind the word of a fixed-point number

void StdNumeric::DrawValueParts(const void* value, int32_t state) {
    // Parts are drawn from back to front, so that those in front cover the others.
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        int16_t face = 0;
        void* data = nullptr;
        const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
        switch (id) {
            case kNumberTextPart:
                if (ShowsValueOf(this, object)) data = const_cast<void*>(value);
                break;
            case kIncrementPart:
            case kDecrementPart:
            case kSecondIncrementPart:
            case kSecondDecrementPart:
                // An arrow shows its second face while it is the object being tracked, and its
                // first one otherwise.
                face = GetTrackedObj() == object;
                data = &face;
                break;
            case kOverflowPart:
                // The order of the tests matters: the byte behind the number exists just for
                // fixed-point types that include the overflow, and without a value the lamp stays
                // off.
                face = value && HasOverflow(ObjGetTDR(this)) && static_cast<const uint8_t*>(value)[kOverflowByte] & 1;
                data = &face;
                break;
            case kFormatPart: {
                const NumericMenuItem item = DisplayItem();
                // Menu items count from 1 and faces from 0, so decimal gives face 0; a format that
                // fits no item gives 0 as well.
                face = item == kNoFormatItem ? int16_t{0} : int16_t(item - 1);
                data = &face;
                break;
            }
            default:
                break;
        }
        // A face is a 16-bit index that means something to pictures with several faces. Any other
        // kind of part in such a place gets no data, as it would take the index for something
        // else.
        const bool hasFaces = object->IsKindOf(kMultiCosmeticClass) || object->IsKindOf(kBigMultiCosmeticClass);
        DrawPart(this, id == kNumberTextPart || hasFaces ? data : nullptr, object, state);
    });
}
void StdNumeric::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const void* const value = data ? data : ShownNumber(this);
    DrawValueParts(value, ObjBlinkDrawState(this, CheckDrawState(heap, mode)));
    DrawMarks();
}

uint32_t StdNumeric::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "StdNumeric::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    const TDImpPtr type = ObjGetTDR(this);
    // Compares the bytes of old and new value and skips the work when they are equal, unless the
    // panel state asks for unchanged values to be shown too.
    if (old && !gPanelState.displayUnchanged && !std::memcmp(old, value, type.DataSize())) return 0;
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    Part *const text = FindPart(this, kNumberTextPart), *const lamp = FindPart(this, kOverflowPart);
    uint32_t reply = ShowsValueOf(this, text) ? text->DisplayVal(old, value, form) : 0;
    // A cluster has one display for each of its values, so this single value isn't handed to a
    // display then.
    Part* const display = type.IsCluster() ? nullptr : FindPart(this, kValueDisplayPart);  // a slide's
    if (ShowsValueOf(this, display)) reply |= display->DisplayVal(old, value, form);
    if (lamp && type.IsFixedPoint()) {
        const int16_t face = HasOverflow(type) && static_cast<const uint8_t*>(value)[kOverflowByte] & 1;
        reply |= lamp->DisplayVal(nullptr, &face, 0);
    }
    return reply;
}

// The radix.

NumericMenuItem StdNumeric::DisplayItem() const {
    const NumericLabel* const text = NumberTextOf(this);
    if (!text) return kNoFormatItem;
    const int16_t code = FormatTextToKCode(NumberFormatOf(text));
    switch (code) {
        case kHexCode:
            return kHexItem;
        case kOctalCode:
            return kOctalItem;
        case kBinaryCode:
            return kBinaryItem;
        default:
            break;
    }
    // The codes from kSICode upward carry the number of digits: SetDisplayItem uses kSICode + 2
    // for reals. The whole run up to the engineering codes is thus one menu item.
    if (code >= kSICode && code < kEngineeringCode) return kPrefixItem;
    return (code <= 0 && code > -kDecimalCode) || code == kDecimalCode || code == kUnsignedCode ? kDecimalItem
                                                                                                : kNoFormatItem;
}

uint32_t StdNumeric::SetNumberFormat(std::string_view format) {
    NumericLabel* const text = NumberTextOf(this);
    uint32_t reply = 0;
    if (!text || SetNumLabelFormat(text, format, &reply)) return kReplyFailed;
    if (reply & kReplyResized) Size(nullptr, kNumberTextPart);
    return reply;
}
static bool IsTimeFormat(std::string_view format) {
    const std::vector<FormatSegment> parts = ParseFormatText(format);
    // Text between the number formats doesn't count, so a plain letter t in it doesn't make this a
    // time format.
    return std::any_of(parts.begin(), parts.end(), [](const FormatSegment& part) {
        return !part.isText && (part.display.conversion == 't' || part.display.conversion == 'T');
    });
}
uint32_t StdNumeric::SetDisplayItem(NumericMenuItem item) {
    const TDImpPtr type = SingleNumberType(this);
    NumericLabel* const text = NumberTextOf(this);
    // This check also keeps item - 1 within the five entries of the tables below.
    if (!type || !text || item < kDecimalItem || item > kPrefixItem) return 0;
    constexpr int16_t kForIntegers[] = {0, kHexCode, kOctalCode, kBinaryCode, kSICode};
    constexpr int16_t kForReals[] = {kDefaultKCode, kHexCode, kOctalCode, kBinaryCode, kSICode + 2};
    const std::string wanted = KCodeToFormatText((type.IsInteger() ? kForIntegers : kForReals)[item - 1]);
    const std::string_view now = NumberFormatOf(text);
    // The last character of the wanted format is its conversion letter, as x in %x. Decimal
    // integers get d instead of whatever the text for code 0 ends with.
    const char letter = item == kDecimalItem && type.IsInteger() ? 'd' : wanted.back();
    // Just the letter is exchanged, so width and digits of the present format stay; a time format
    // has nothing to keep and is replaced as a whole. The new text is made before the edit ends
    // below, as now is a view and may not outlast it.
    const std::string format = IsTimeFormat(now) ? wanted : WithConversion(now, letter);
    const ObjWatcher lives(this);
    if (LabelIsEdited(text)) FinishKeyFocusEdit(heap);
    return lives ? SetNumberFormat(format.empty() ? wanted : format) : uint32_t{kReplyFailed};
}
uint32_t StdNumeric::ChooseDisplay(Point where) {
    constexpr int32_t kTexts = 34183;
    const TDImpPtr type = SingleNumberType(this);
    if (!type || IsFlaggedTypeDefContent(this)) return 0;
    // Bit n switches off menu item n, here for each radix that the type can't be shown in.
    uint32_t disabled = 0;
    for (const auto& [item, letter] : {std::pair(kHexItem, 'x'), {kOctalItem, 'o'}, {kBinaryItem, 'b'}})
        if (!TDSupportsFormat(type, letter, 0)) disabled |= 1u << item;
    const ObjWatcher lives(this);
    // The control can be gone when the menu closes, and 0 means that nothing was chosen.
    const int32_t chosen = ChooseText(this, where, kTexts, kPrefixItem, DisplayItem(), disabled);
    return lives && chosen ? SetDisplayItem(NumericMenuItem(chosen)) : 0;
}

// Actions.

uint32_t StdNumeric::ToggleOverflow() {
    auto* const value = owner ? static_cast<uint8_t*>(owner->DataPtr(this, kDataWritten)) : nullptr;
    if (!value) return kReplyFailed;
    // Without an overflow in the type there is no ninth byte to change. The backup follows this
    // test but must come before the change, so that undo gets the old state.
    if (!HasOverflow(ObjGetTDR(this))) return 0;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    value[kOverflowByte] ^= 1;
    return ShowNewNumber(this);
}

uint32_t StdNumeric::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (!action || tool.kind == kHitTestTool) return action;
    if (action == kTrackAction && (record.partID == kFormatPart || record.partID == kGlyphCompanionPart)) {
        // The path is cut off at the control, so the click counts as one on the number itself.
        // Doit relies on this when it checks isForItself before it opens the menu.
        EndAtControl(at, this);
        return kPopUpClickAction;
    }
    if (action == kWheelAction && IsKindOf(kColorBoxClass)) return kSwallowedAction;
    return NumberMouse(this, at, record, action);
}
uint32_t StdNumeric::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const ObjWatcher lives(this);
    // Looks up the part that the first step of the path names by index; an index outside the list
    // gives null, and the action is then handled as one without a unit.
    const BasicObject* const part =
        at && at->part == kPartByIndex && partsList && at->index >= 0 && at->index < partsList->count
            ? partsList->At(int32_t(at->index))
            : nullptr;
    // The edit must be set up before DDO::Doit changes the label. A property write takes over the
    // typed number even before that, while it still belongs to the old unit, and stops with 0 if
    // this fails.
    std::optional<NumberUnitEdit> unit;
    if (ObjIsKindOf(part, kLabelClass) && static_cast<const Part*>(part)->partID == kUnitLabelPart) {
        const bool isWritten = action == kPropertyAction && record.property && !record.property->IsRead();
        if (isWritten && !TakeOverTypedNumber(this)) return 0;
        unit.emplace(this);
    }
    const uint32_t reply = DDO::Doit(at, action, record);
    // After this call the control may be gone, so no member is used before the watcher was asked.
    if (!lives || reply & kReplyFailed) return reply;
    if (unit && reply & kReplyTextEdited)
        return (reply & ~uint32_t{kReplyTextEdited}) |
               unit->TakeOver(action == kPropertyAction ? record.property : nullptr);
    if (action == kPopUpClickAction && isForItself) return reply | ChooseDisplay(record.where);
    if (action == kTrackAction && record.partID == kOverflowPart && record.event.what == weMouseDown)
        return (reply & ~uint32_t{kReplyTrackOn}) | ToggleOverflow();
    return NumberDoit(this, at, action, record, reply);
}

uint32_t StdNumeric::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher lives(this);
    const uint32_t reply = DDO::Message(code, message);
    if (!lives || reply & kReplyEndsMessage || code != kFontsMessage) return reply;
    // Other fonts change the room that the digits need, so the text is measured anew and the parts
    // around it follow.
    return reply | FitNumberText();
}
