/*
 * Implements a string control that holds the name of a resource: its saved fields, the storing and
 * showing of its value, and the properties by which programs reach it. Much of it first asks
 * OwningRefnum. Where the control is the name part of a refnum, the value belongs to that refnum
 * and is stored, shown and read through it; elsewhere StdString does the work. The rows at the end
 * map property ids to functions that read or write through a PropCall. Writes that alter which
 * names are offered finish with ShowWhetherKnown, which updates the control.
 */
#include "controls/IOName.h"

#include <algorithm>
#include <vector>

#include "IO/TagCompatibility.h"
#include "controls/Refnum.h"
#include "controls/TextBoxes.h"
#include "data/ITypeDesc.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "vi/VI.h"

static HeapClassRegistration<StdTag> gClass(kTagClass, "Tag", kStringClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&StdTag::selLabFlags>("selLabFlags", kSaveInt32),
    Saved<&StdTag::selLabData>("selLabData", kSaveInt32),
    Saved<&StdTag::tagType>("tagType", kSaveInt32),
    Saved<&StdTag::tagDLLPath>("tagDLLPath", kSavePath),
    Saved<&StdTag::tagDLLName>("tagDLLName", kSaveLStr),
    Saved<&StdTag::OMRCFlags>("OMRCFlags", kSaveInt32),
    SavedByClass("variantIndex"),
};
const HeapObjSaveTable& StdTag::SaveTable() const {
    // Built at the first call from the fields above and the table of DDO, then shared by the
    // controls of this class.
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

StdRefNum* StdTag::OwningRefnum() const {
    // The number of the part alone doesn't prove what the owner is, and the cast is right only for
    // a refnum.
    return partID == kRefnumNamePart && ObjIsKindOf(owner, kRefNumClass) ? static_cast<StdRefNum*>(owner) : nullptr;
}
uint32_t StdTag::SetIndicator(bool indicator) {
    const uint32_t changed = StdString::SetIndicator(indicator);
    // A control that stops being an indicator gets its button back. Becoming an indicator leaves
    // the button as it is here.
    if (changed && !indicator) ShowBrowsePart(true);
    return changed;
}

// The value. When the control is part of a refnum's, the refnum tells its name.

const LStr& StdTag::NameOfValue(const LStr& value) {
    // Keeps the text until the next call. It is no handle, as the engine may have started anew by then.
    static std::vector<int32_t> name;
    const StdRefNum* const refnum = OwningRefnum();
    if (!refnum) return value;
    // CopyName hands over a handle of our own, which is freed on return. The text therefore has to
    // move to the static vector, which the controls of this class share: a call for another
    // control overwrites it, too.
    const AutoDSHandle<LStrHandle> copy(refnum->CopyName(ShownValueOf(refnum)));
    const std::string_view text = TextOf(copy.Get());
    // An LStr is a 32-bit length with the characters behind it, and elements of int32_t keep that
    // length aligned. Five characters take 2 + 5 / 4 = 3 elements: 4 bytes for the length and 8
    // for the text. An empty text still has room for its length.
    name.assign(2 + text.size() / sizeof(int32_t), 0);
    name[0] = static_cast<int32_t>(text.size());
    std::copy(text.begin(), text.end(), reinterpret_cast<char*>(&name[1]));
    return *reinterpret_cast<const LStr*>(name.data());
}
static constexpr uint32_t kKeepsChoice = 0x8000000;  // what the user chooses becomes the default value, too
MgErr StdTag::StoreTyped(const uint8_t* text, int32_t length) {
    // The refnum stores the name itself, so what follows, including the new default value, is only
    // for a control that stands alone.
    if (StdRefNum* const refnum = OwningRefnum()) return refnum->StoreName(text, length);
    const MgErr err = StdString::StoreTyped(text, length);
    // An array has one default value for all new elements.
    if (!err && objFlags & kKeepsChoice && !FindOwningArray(this)) MakeCurValueDefault(this, true);
    return err;
}
uint32_t StdTag::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!OwningRefnum()) return StdString::DisplayVal(old, value, form);
    // Here old and value are not used: NameOfValue asks the refnum and ignores its argument, so an
    // empty one will do.
    Label* const text = TextPart();
    return text ? text->DisplayVal(nullptr, &NameOfValue({}), 0) : 0;
}

// Properties.

// Shows or hides the button beside the text. The text makes room for it.
uint32_t StdTag::ShowBrowsePart(bool show) {
    Part *const button = FindPart(this, kDropDownPart), *const text = TextPart();
    // IsHidden equal to show means that there is something to change. Leaving early otherwise also
    // keeps the text from being narrowed or widened twice for the same button.
    if (!button || !text || button->IsHidden() != show) return 0;
    ShowHidePart(this, kDropDownPart, show);
    // Only the right edge moves. With a button 20 wide it goes 20 to the left when the button
    // appears and 20 back when it is hidden.
    const int32_t by = show ? -RectWidth(&button->bounds) : RectWidth(&button->bounds);
    ForEachPart([&](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        // For an object that isn't a part, part is null and so differs from text; this line
        // returns before it is used.
        if (part != text && !(part && part->partID == kTextCompanionPart)) return;
        Rect place = part->bounds;
        // Coordinates have 16 bits. The sum stops at their limit instead of wrapping round to the
        // other side.
        place.right = PinnedAdd16(place.right, by);
        part->Size(&place, 0);
    });
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

// Attributes.

static uint32_t ShowWhetherKnown(StdTag* control) {  // other names are offered now
    oUpdate(control, 0);
    return 0;
}
static uint32_t FilterBit(StdTag* control, uint32_t mask, PropCall& call) {
    if (call.IsRead()) return call.Give(TestTagFilterBits(*control, mask));
    SetTagFilterBits(*control, mask, call.TakeBool());
    return ShowWhetherKnown(control);
}
static uint32_t FilterField(StdTag* control, uint32_t mask, PropCall& call) {
    constexpr const char* kFilter = "displayFilter";
    // The lowest bit of the mask is the unit of the field. For the mask 0x7F000 it is 0x1000, so a
    // filter of 0x3000 reads as 3, and writing 5 stores 0x5000. With UINT32_MAX the unit is 1 and
    // the field is the whole word. A mask of 0 would divide by zero.
    const uint32_t unit = mask & -mask, filter = GetTagUI32Attr(*control, kFilter);
    if (call.IsRead()) return call.Give(int32_t((filter & mask) / unit));
    const uint32_t value = uint32_t(call.TakeInt32()) * unit;
    // The other fields of the filter stay as they are. What doesn't fit the mask is cut off: under
    // 0x7F000 the value 0x81 is stored as 1.
    SetTagUI32Attr(*control, kFilter, (filter & ~mask) | (value & mask));
    return ShowWhetherKnown(control);
}
static uint32_t AttributeText(StdTag* control, const char* attribute, PropCall& call) {
    if (call.IsRead()) {
        // The text is a copy that is freed here once it has been given. An attribute that isn't
        // there is given as null.
        const AutoDSHandle<LStrHandle> text(GetTagStringAttr(*control, attribute));
        return call.Fail(call.Give(text ? *text.Get() : nullptr));
    }
    if (const LStrHandle* const text = call.String()) SetTagStringAttr(*control, attribute, *text);
    return ShowWhetherKnown(control);
}

uint32_t StdTag::OptionProperty(uint32_t option, PropCall& call) {
    if (call.IsRead()) return call.Give((selLabFlags & option) != 0);
    // Only the bits of option change: with 0x80 the flags 0x810 become 0x890 and, when it is
    // cleared, 0x810 again.
    selLabFlags = call.TakeBool() ? selLabFlags | option : selLabFlags & ~option;
    return ShowWhetherKnown(this);
}
// The name by which a refnum knows its object. mode is that of DataPtr.
uint32_t StdTag::RefnumNameProperty(StdRefNum* refnum, int32_t mode, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    // The newest value has to be in place before DataPtr is asked for it. If that fails, the
    // property ends without giving a name.
    if (!ShowNewestValue(refnum)) return 0;
    const LStrHandle name = refnum->CopyName(refnum->owner ? refnum->owner->DataPtr(refnum, mode) : nullptr);
    const MgErr err = call.Give(name ? *name : nullptr);
    // The copy is freed whether or not it could be given, so the error is looked at only
    // afterwards.
    DSDisposeHandle(reinterpret_cast<UHandle>(name));
    return err ? call.Fail(err) : 0;
}
uint32_t StdTag::DefaultNameProperty(StdRefNum* refnum, PropCall& call) {
    constexpr int32_t kDefaultValue = 1;
    if (call.IsRead()) return RefnumNameProperty(refnum, kDefaultValue, call);
    const LStrHandle* const name = call.String();
    const TDImpPtr type = ObjGetTDR(refnum);
    void* const value = refnum->owner ? refnum->owner->DataPtr(refnum, kDefaultValue) : nullptr;
    // Without a name, data to write to or a refnum type that takes names, the write is ignored and
    // no error is set.
    if (!name || !value || !type.IsTagRefnum()) return 0;
    // The default value is of the refnum's type, not a string, so the name is converted straight
    // into its data.
    const MgErr err = GetStringTDR().CopyDataConvert(type, name, value);
    return err ? call.Fail(err) : 0;
}

static uint32_t GiveTexts(const std::vector<std::string>& texts, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    QXDataPtr to = call.Value();
    // The elements are written as string handles, so nothing goes on unless the value is an array
    // of strings.
    if (!call.Array(&TDImpPtr::IsString, sizeof(UHandle))) return 0;
    MgErr err = to.SetArraySize(int32_t(texts.size()));
    // The first error ends the loop; elements before it keep their new texts.
    for (size_t i = 0; !err && i < texts.size(); i++) err = to.Element(int32_t(i)).SetString(texts[i]);
    return err ? call.Fail(err) : 0;
}
// Takes the list over: the names are copied and the list is emptied, so the caller must not use
// its handle afterwards. A null list gives no texts.
static std::vector<std::string> TakeTexts(LStrArrayHandle names) {
    std::vector<std::string> texts;
    for (int32_t i = 0; names && i < (*names)->cnt; i++) texts.push_back(LStrHandleToStdString((*names)->elt[i]));
    LStrArraySetSize(&names, 0);
    return texts;
}
static uint32_t GiveAllNames(const StdTag& control, uint32_t kind, const TagVariantUser& wanted, bool searchesAgain,
                             PropCall& call) {
    LStrArrayHandle names = nullptr;
    const uint64_t context = ContextOfVI(HeapGetVI(control.heap));
    // For a write the search is skipped, and GiveTexts then refuses the call as read-only.
    const MgErr err = call.IsRead() ? TagListNamesForControl(context, kind, wanted, searchesAgain, &names) : kErrNone;
    if (!err) return GiveTexts(TakeTexts(names), call);
    call.Fail(err);
    return kReplyFailed;
}
uint32_t StdTag::AllNamesProperty(bool searchesAgain, PropCall& call) {
    // The control is passed as the filter, too, so its own attributes limit which names are
    // listed.
    return GiveAllNames(*this, uint32_t(tagType), *this, searchesAgain, call);
}
// The entries of the control's menu: their names, or whether they are set.
uint32_t StdTag::MenuProperty(bool values, PropCall& call) {
    // The control may be deleted during the request or the wait. After each of them its members
    // may be touched only while self still holds.
    const ObjWatcher self(this);
    if (call.IsRead()) RequestNames(false);  // providers of the names may run programs meanwhile
    if (call.IsRead() && self) WaitForNames();
    if (!self) return 0;
    std::vector<std::string> texts;
    for (const NameEntry& entry : GetNameEntries()) {
        if (values)
            texts.emplace_back(entry.isDisabled || entry.command ? "NA" : entry.value ? "True" : "False");
        else if (!entry.command)
            texts.push_back(entry.name);
    }
    return GiveTexts(texts, call);
}
static QxVariant** VariantOf(PropCall& call) {  // null when there is none
    // Without data the result is null and no error is set; data of another type sets kErrBadArg
    // first. Callers can therefore just return 0 on null.
    const QXDataPtr value = call.Value();
    if (!value.data || value.type.IsVariant()) return static_cast<QxVariant**>(value.data);
    call.Fail(kErrBadArg);
    return nullptr;
}
uint32_t StdTag::AttributesProperty(PropCall& call) {
    QxVariant** const given = VariantOf(call);
    if (!given) return 0;
    if (!call.IsRead()) {
        // The control gets a copy, so the program's variant remains its own. If copying fails, the
        // old attributes stay.
        QxVariant* copy = nullptr;
        if (const MgErr err = QxVariantCopy(*given, &copy)) return call.Fail(err);
        SetTagVariant(*this, &copy);
        return ShowWhetherKnown(this);
    }
    // This copy is only a step on the way to the program's variant and is deleted whether or not
    // that could be filled. Null is reported as lack of memory.
    QxVariant* const own = CopyTagVariant(variantIndex);
    const MgErr err = own ? QxVariantCopy(own, given) : MgErr{kErrNoMemory};
    delete own;
    return err ? call.Fail(err) : 0;
}
uint32_t DataOfTypeProperty(const TDImpPtr& type, PropCall& call) {
    // A write leaves given null and ends here with nothing changed.
    QxVariant** const given = call.IsRead() ? VariantOf(call) : nullptr;
    if (!given) return 0;
    // The session is held until the function returns, as the data that it tells of is copied
    // below.
    const TDRead<TDRCRefnumImp> session(type);
    const QxVariant* const data = session ? session->GetUserData() : TagUserData(type);
    if (data) return call.Fail(QxVariantCopy(data, given));
    // A type without data resets the program's variant, so that no earlier contents are taken for
    // an answer.
    return call.Fail(call.Value().type.ResetToDefaultData(given));
}
uint32_t StdTag::TypeDataProperty(PropCall& call) {
    return DataOfTypeProperty(NamedType(), call);
}

// Changes the number of the control's look, by which programs tell tasks from channels.
void StdTag::TakeStyleOfKind() {
    constexpr int16_t kFirstNewStyle = 20001;
    static constexpr struct {
        int32_t kind;
        int16_t refnum, name, newRefnum, newName;
    } kStyles[] = {{kTagFirstPlivex, 3442, 3315, 21778, 21779}, {kTagPlivexChannel, 3443, 3316, 21770, 21771}};
    Annex* const own = FindAnnex(this);
    Annex* const ofRefnum = OwningRefnum() ? FindAnnex(OwningRefnum()) : nullptr;
    // A control with the look 3315 that becomes a channel gets 3316, and its refnum 3443; from
    // 21779 it gets 21771, and its refnum 21770. The refnum follows the control's own look, which
    // is why isNew is found before that is overwritten. Kinds that aren't in the table keep their
    // look.
    for (const auto& style : kStyles) {
        if (!own || style.kind != tagType) continue;
        const bool isNew = own->rsrcID >= kFirstNewStyle;
        own->rsrcID = isNew ? style.newName : style.name;
        if (ofRefnum) ofRefnum->rsrcID = isNew ? style.newRefnum : style.refnum;
    }
}

// Names of tasks and of channels are values of different types.
uint32_t StdTag::KindProperty(bool isWritable, PropCall& call) {
    if (call.IsRead()) return call.Give(tagType);
    if (!isWritable) return call.Fail(kErrReadOnly);
    const int32_t kind = call.TakeInt32();
    // Writing the present kind succeeds even while the VI runs, because this comes before the
    // checks below.
    if (kind == tagType) return 0;
    if (kind < int32_t{kTagFirstPlivex} || kind > int32_t{kTagLastPlivex}) return call.Fail(kErrBadValue);
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || vi->Execution().IsRunning()) return call.Fail(kErrNotWhileRunning);
    constexpr int32_t kTaskType = 497, kChannelType = 498;
    // Only these two kinds bring a type with them. The others in the range change the number alone
    // and keep the value's type.
    if (kind == int32_t{kTagFirstPlivex} || kind == int32_t{kTagPlivexChannel}) {
        // Without that type the control's value is a text.
        if (RefnumKindOf(NamedType()) != kRefnumUserDefinedTag) return call.Fail(kErrUnusable);
        const int32_t number = kind == int32_t{kTagFirstPlivex} ? kTaskType : kChannelType;
        const TDImpPtr& type = GetTypeDescInterface()->GetBuiltinTDR(number);
        StdRefNum* const refnum = OwningRefnum();
        // The type is changed first: if that fails, tagType and the look are still those of the
        // old kind.
        if (const MgErr err = refnum ? refnum->UseTypeOfNames(type) : UseType(type)) return call.Fail(err);
    }
    tagType = kind;
    // This reads tagType, so it has to follow the assignment.
    TakeStyleOfKind();
    refreshFilter |= kAttributesChanged;
    SetHeapDocMod(heap, 0x80000010);
    oUpdate(this, 0);
    return 0;
}

// The classes here are those for which the tables of the single kinds are registered at the end.
// Kinds without such a class give 0.
int32_t StdTag::RefClass() const {
    switch (tagType) {
        case kTagPEMSO:
            return kPEMSOTagRefClass;
        case kTagOldDAQ:
            return kChannelNameRefClass;
        case kTagVISA:
            return kVISANameRefClass;
        case kTagIVI:
            return kIVINameRefClass;
        default:
            // As an unsigned number a negative kind lies far above the last one, so it falls out
            // of the range, too.
            return uint32_t(tagType) >= kTagFirstPlivex && uint32_t(tagType) <= kTagLastPlivex
                       ? int32_t{kPlivexNameRefClass}
                       : 0;
    }
}

// In a refnum the control has the refnum's value.
static uint32_t ValueOfName(StdTag* control, uint32_t place, PropCall& call) {
    // place is the index: 0 is the value, 1 the default value and 2 the value that also signals.
    // It must be below 3.
    constexpr uint32_t kGeneral[] = {kControlValue, kControlDefaultValue, kControlSignalValue};
    BasicObject* const refnum = control->OwningRefnum();
    return PropertyAs(refnum ? refnum : control, kGeneral[place], 0, call);
}
static uint32_t Name(StdTag* control, PropCall& call) {
    StdRefNum* const refnum = control->OwningRefnum();
    // Only reading in a refnum needs the name made from its data. Writing goes to the general
    // value property of the refnum.
    return refnum && call.IsRead() ? control->RefnumNameProperty(refnum, 2, call) : ValueOfName(control, 0, call);
}
static uint32_t DefaultName(StdTag* control, PropCall& call) {
    StdRefNum* const refnum = control->OwningRefnum();
    return refnum ? control->DefaultNameProperty(refnum, call) : ValueOfName(control, 1, call);
}
uint32_t StdTag::NameTextProperty(PropCall& call) {
    // The property brings the text up to date first.
    if (call.IsRead()) return TextPart() ? PropertyAs(TextPart(), kTextOfLabel, 0, call) : call.Fail(kErrNoPart);
    // A write without a string counts as an empty name.
    const LStrHandle* const name = call.String();
    return TakeText(name ? LStrHandleToStdString(*name) : std::string());
}
static uint32_t OpenSessions(StdTag* control, PropCall& call) {
    // The kind is fixed and the filter is empty, so neither tagType nor the control's attributes
    // limit the sessions, and each reading searches anew.
    return GiveAllNames(*control, kTagVISAOpenSessions, {}, true, call);
}
static uint32_t Flag(StdTag* control, bool isOfRefnum, PropCall& call) {
    // The one flag is kept by the refnum where there is one, since the control is merely its part.
    // kKeepsChoice stays with the control, where StoreTyped looks for it.
    BasicObject* const refnum = isOfRefnum ? control->OwningRefnum() : nullptr;
    BasicObject* const flagged = refnum ? refnum : control;
    const uint32_t flag = isOfRefnum ? 0x10000000 : kKeepsChoice;
    if (call.IsRead()) return call.Give((flagged->objFlags & flag) != 0);
    flagged->objFlags = call.TakeBool() ? flagged->objFlags | flag : flagged->objFlags & ~flag;
    if (isOfRefnum) oUpdate(control, 0);
    return 0;
}
static uint32_t ShowsButton(StdTag* control, PropCall& call) {
    // Writing the present state changes nothing, and ShowBrowsePart then replies 0.
    return call.IsRead() ? call.Give(!PartIsHidden(control, kDropDownPart)) : control->ShowBrowsePart(call.TakeBool());
}

uint32_t StdTag::Method(MethodCall& call) {
    StdRefNum* const refnum = OwningRefnum();
    return refnum ? refnum->Method(call) : StdString::Method(call);
}

// For some kinds of instruments these properties have ids of their own, and programs know most by a second id, too.
static constexpr char kTypeClass[] = "typeClass", kSubTypeClass[] = "subTypeClass", kDevice[] = "device";
// The attribute names above are arrays because a string literal can't be a template argument. A
// row with two ids covers all from the first to the second, and the function gets the distance
// from the first. So 0x634641C is Flag for the control and 0x634641D for the refnum, and
// 0x7C86E80B to 0x7C86E80D lead to 0x6346415 to 0x6346417. Ids in such a range have to keep the
// order of those that they lead to.
static constexpr PropRow kRows[] = {
    {0x6346400, 0x6346402, By<PartSizeProperty, kTextPart, 0>},
    {0x6346403, By<PropertyOfPart, kTextPart, 0u>, kPropTextRef, kPropRefFlags},
    {0x6346404, By<AttributeText, kTypeClass>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x6346405, By<AttributeText, kSubTypeClass>},
    {0x6346406, By<AttributeText, kDevice>},
    {0x6346407, By<FilterBit, 0x1u>},
    {0x6346408, By<FilterBit, 0x2u>},
    {0x6346409, By<FilterBit, 0x4u>},
    {0x634640A, By<FilterField, UINT32_MAX>},
    {0x634640B, By<&StdTag::OptionProperty, StdTag::kAllowsOtherNames>},
    {0x634640C, By<&StdTag::OptionProperty, StdTag::kHoldsList>},
    {0x634640D, By<&StdTag::MenuProperty, false>},
    {0x634640E, By<Name>},
    {0x634640F, By<&StdTag::KindProperty, false>},
    {0x6346410, By<DefaultName>},
    {0x6346411, By<ValueOfName, 2u>},
    {0x6346412, 0x6346414, By<PartSizeProperty, kMainPart, 0>},
    {0x6346415, By<&StdTag::AllNamesProperty, false>},
    {0x6346416, By<FilterBit, 0x8u>},
    {0x6346417, By<&StdTag::OptionProperty, 0x400u>},
    {0x6346418, By<&StdTag::AllNamesProperty, true>},
    {0x6346419, By<&StdTag::AttributesProperty>},
    {0x634641A, By<&StdTag::TypeDataProperty>},
    {0x634641B, By<ShowsButton>},
    {0x634641C, 0x634641D, By<Flag>},
    {0x634641E, By<&StdTag::OptionProperty, StdTag::kTakesAnySign>},
    {0x634641F, By<&StdTag::MenuProperty, true>},
    {0x7C86E800, 0x7C86E809, By<PropertyAs, 0x6346404u>},
    {0x7C86E80A, By<&StdTag::NameTextProperty>},
    {0x7C86E80B, 0x7C86E80D, By<PropertyAs, 0x6346415u>},
    {0x7C86E80E, By<PropertyAs, 0x634640Fu>},
    {0x7C86E80F, 0x7C86E812, By<PropertyAs, 0x6346418u>},
    {0x7C86E813, By<PropertyAs, 0x634641Eu>},
};
// ValueOfName takes its place from the position in the range: 0xB55EAC01 is the value, 0xB55EAC02
// the default value and 0xB55EAC03 the signalling one. The tables below do the same.
static constexpr PropRow kPEMSORows[] = {
    {0xB55EAC00, By<&StdTag::OptionProperty, StdTag::kAllowsOtherNames>},
    {0xB55EAC01, 0xB55EAC03, By<ValueOfName>},
};
static constexpr PropRow kChannelRows[] = {
    {0xD76C3000, By<&StdTag::OptionProperty, StdTag::kAllowsOtherNames>},
    {0xD76C3001, By<&StdTag::OptionProperty, StdTag::kHoldsList>},
    {0xD76C3002, 0xD76C3004, By<ValueOfName>},
};
static constexpr PropRow kVISARows[] = {
    {0xE354B000, By<&StdTag::OptionProperty, StdTag::kAllowsOtherNames>},
    {0xE354B001, 0xE354B003, By<ValueOfName>},
    {0xE354B004, By<OpenSessions>},
};
static constexpr PropRow kIVIRows[] = {
    {0xE67CB800, By<&StdTag::OptionProperty, StdTag::kAllowsOtherNames>},
    {0xE67CB801, 0xE67CB803, By<ValueOfName>},
};
// Several ids share a bit, such as 0x2F3FC11, 0x2F3FC13 and 0x2F3FC15, so writing one changes what
// the others read. The field 0x7F000 lies within 0x1FF000, so those two overlap as well. The last
// row leads 28 second ids to 0x2F3FC00 up to 0x2F3FC1B.
static constexpr PropRow kPlivexRows[] = {
    {0x2F3FC00, By<&StdTag::OptionProperty, StdTag::kHoldsList>},
    {0x2F3FC01, By<&StdTag::OptionProperty, StdTag::kAllowsOtherNames>},
    {0x2F3FC02, By<FilterBit, 0x4u>},
    {0x2F3FC07, By<AttributeText, kDevice>},
    {0x2F3FC08, By<&StdTag::KindProperty, true>},
    {0x2F3FC09, By<FilterBit, 0x8u>},
    {0x2F3FC0A, By<&StdTag::OptionProperty, 0x400u>},
    {0x2F3FC0F, By<FilterField, 0x7F000u>},
    {0x2F3FC10, By<FilterField, 0x1FF000u>},
    {0x2F3FC11, By<FilterBit, 0x1000u>},
    {0x2F3FC12, By<FilterBit, 0x2000u>},
    {0x2F3FC13, By<FilterBit, 0x1000u>},
    {0x2F3FC14, By<FilterBit, 0x2000u>},
    {0x2F3FC15, By<FilterBit, 0x1000u>},
    {0x2F3FC16, By<FilterBit, 0x2000u>},
    {0x2F3FC17, By<FilterBit, 0x4000u>},
    {0x2F3FC18, By<FilterBit, 0x2000000u>},
    {0x2F3FC19, By<FilterBit, 0x4000000u>},
    {0x2F3FC1A, By<FilterBit, 0x8000000u>},
    {0x2F3FC1B, By<FilterBit, 0x4000u>},
    {0x78CA7000, 0x78CA701B, By<PropertyAs, 0x2F3FC00u>},
};
// Besides kIONameRefClass these are the classes that RefClass can answer with. A new kind with
// properties of its own needs both a table here and a case there.
static const PropRows gProperties(kIONameRefClass, kRows), gPEMSOProperties(kPEMSOTagRefClass, kPEMSORows),
    gChannelProperties(kChannelNameRefClass, kChannelRows), gVISAProperties(kVISANameRefClass, kVISARows),
    gIVIProperties(kIVINameRefClass, kIVIRows), gPlivexProperties(kPlivexNameRefClass, kPlivexRows);
