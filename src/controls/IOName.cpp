#include "controls/IOName.h"

#include <algorithm>
#include <vector>

#include "IO/TagCompatibility.h"
#include "controls/Refnum.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/ITypeDesc.h"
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
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

StdRefNum* StdTag::OwningRefnum() const {
    return partID == kRefnumNamePart && ObjIsKindOf(owner, kRefNumClass) ? static_cast<StdRefNum*>(owner) : nullptr;
}
uint32_t StdTag::SetIndicator(bool indicator) {
    const uint32_t changed = StdString::SetIndicator(indicator);
    if (changed && !indicator) ShowBrowsePart(true);
    return changed;
}

// The value. What it is in a refnum is for that to say.

const LStr& StdTag::NameOfValue(const LStr& value) {
    // Until the next call, which may come when the engine has started anew: no handle.
    static std::vector<int32_t> name;
    const StdRefNum* const refnum = OwningRefnum();
    if (!refnum) return value;
    const AutoDSHandle<LStrHandle> copy(refnum->CopyName(ShownValueOf(refnum)));
    const std::string_view text = TextOf(copy.Get());
    name.assign(2 + text.size() / sizeof(int32_t), 0);
    name[0] = static_cast<int32_t>(text.size());
    std::copy(text.begin(), text.end(), reinterpret_cast<char*>(&name[1]));
    return *reinterpret_cast<const LStr*>(name.data());
}
MgErr StdTag::StoreTyped(const uint8_t* text, int32_t length) {
    StdRefNum* const refnum = OwningRefnum();
    return refnum ? refnum->StoreName(text, length) : StdString::StoreTyped(text, length);
}
uint32_t StdTag::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!OwningRefnum()) return StdString::DisplayVal(old, value, form);
    Label* const text = TextPart();
    return text ? text->DisplayVal(nullptr, &NameOfValue({}), 0) : 0;
}

// Properties.

// The button beside the text, which gives it its room.
uint32_t StdTag::ShowBrowsePart(bool show) {
    Part *const button = FindPart(this, kDropDownPart), *const text = TextPart();
    if (!button || !text || button->IsHidden() != show) return 0;
    ShowHidePart(this, kDropDownPart, show);
    const int32_t by = show ? -RectWidth(&button->bounds) : RectWidth(&button->bounds);
    ForEachPart([&](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (part != text && !(part && part->partID == kTextCompanionPart)) return;
        Rect place = part->bounds;
        place.right = PinnedAdd16(place.right, by);
        part->Size(&place, 0);
    });
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

static constexpr PropRow kRows[] = {{0x6346403, 0x6346403, kPropTextRef, kPropRefFlags}};
static const PropRows gProperties(28, kRows);

// What the attributes and the options say. Names of some kinds of instruments have ids of their own for them.
namespace {
enum class Says { kOption, kFilterBit, kFilterField, kText, kClassText };
struct NameProperty {
    uint32_t id;
    Says says;
    uint32_t mask;
    const char* attribute = nullptr;
};
constexpr const char* kFilter = "displayFilter";
constexpr NameProperty kNameProperties[] = {
    {0x6346404, Says::kClassText, 0, "typeClass"},
    {0x6346405, Says::kText, 0, "subTypeClass"},
    {0x6346406, Says::kText, 0, "device"},
    {0x6346407, Says::kFilterBit, 0x1},
    {0x6346408, Says::kFilterBit, 0x2},
    {0x6346409, Says::kFilterBit, 0x4},
    {0x634640A, Says::kFilterField, UINT32_MAX},
    {0x6346416, Says::kFilterBit, 0x8},
    {0x6346417, Says::kOption, 0x400},
    {0x634641E, Says::kOption, 0x2000},
    {0xB55EAC00, Says::kOption, StdTag::kAllowsOtherNames},
    {0xD76C3000, Says::kOption, StdTag::kAllowsOtherNames},
    {0xD76C3001, Says::kOption, StdTag::kHoldsList},
    {0xE354B000, Says::kOption, StdTag::kAllowsOtherNames},
    {0xE67CB800, Says::kOption, StdTag::kAllowsOtherNames},
    {0x2F3FC00, Says::kOption, StdTag::kHoldsList},
    {0x2F3FC01, Says::kOption, StdTag::kAllowsOtherNames},
    {0x2F3FC02, Says::kFilterBit, 0x4},
    {0x2F3FC07, Says::kText, 0, "device"},
    {0x2F3FC09, Says::kFilterBit, 0x8},
    {0x2F3FC0A, Says::kOption, 0x400},
    {0x2F3FC0F, Says::kFilterField, 0x7F000},
    {0x2F3FC10, Says::kFilterField, 0x1FF000},
    {0x2F3FC11, Says::kFilterBit, 0x1000},
    {0x2F3FC12, Says::kFilterBit, 0x2000},
    {0x2F3FC13, Says::kFilterBit, 0x1000},
    {0x2F3FC14, Says::kFilterBit, 0x2000},
    {0x2F3FC15, Says::kFilterBit, 0x1000},
    {0x2F3FC16, Says::kFilterBit, 0x2000},
    {0x2F3FC17, Says::kFilterBit, 0x4000},
    {0x2F3FC18, Says::kFilterBit, 0x2000000},
    {0x2F3FC19, Says::kFilterBit, 0x4000000},
    {0x2F3FC1A, Says::kFilterBit, 0x8000000},
    {0x2F3FC1B, Says::kFilterBit, 0x4000},
};

uint32_t AttributeProperty(StdTag& control, const NameProperty& property, PropCall& call) {
    if (property.says == Says::kFilterBit) {
        if (call.IsRead()) return call.Give(TestTagFilterBits(control, property.mask));
        SetTagFilterBits(control, property.mask, call.TakeBool());
        return 0;
    }
    if (property.says == Says::kFilterField) {
        const uint32_t unit = property.mask & -property.mask, filter = GetTagUI32Attr(control, kFilter);
        if (call.IsRead()) return call.Give(int32_t((filter & property.mask) / unit));
        const uint32_t value = uint32_t(call.TakeInt32()) * unit;
        SetTagUI32Attr(control, kFilter, (filter & ~property.mask) | (value & property.mask));
        return 0;
    }
    if (call.IsRead()) {
        const AutoDSHandle<LStrHandle> text(GetTagStringAttr(control, property.attribute));
        const MgErr err = call.Give(text ? *text.Get() : nullptr);
        return err ? call.Fail(err) : 0;
    }
    if (property.says == Says::kClassText) return call.Fail(kErrNotServed);
    if (const LStrHandle* const text = call.String()) SetTagStringAttr(control, property.attribute, *text);
    return 0;
}
}  // namespace

uint32_t StdTag::OptionProperty(uint32_t option, PropCall& call) {
    if (call.IsRead()) return call.Give((selLabFlags & option) != 0);
    selLabFlags = call.TakeBool() ? selLabFlags | option : selLabFlags & ~option;
    return 0;
}
// In a refnum: by what name it knows its object; mode as DataPtr has it.
uint32_t StdTag::RefnumNameProperty(StdRefNum* refnum, int32_t mode, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    const ObjWatcher lives(refnum);
    ShowNewestValue(refnum);
    if (!lives) return 0;
    const LStrHandle name = refnum->CopyName(refnum->owner ? refnum->owner->DataPtr(refnum, mode) : nullptr);
    const MgErr err = call.Give(name ? *name : nullptr);
    DSDisposeHandle(reinterpret_cast<UHandle>(name));
    return err ? call.Fail(err) : 0;
}
uint32_t StdTag::DefaultNameProperty(StdRefNum* refnum, PropCall& call) {
    constexpr int32_t kDefaultValue = 1;
    if (call.IsRead()) return RefnumNameProperty(refnum, kDefaultValue, call);
    const LStrHandle* const name = call.String();
    const TDImpPtr type = ObjGetTDR(refnum);
    void* const value = refnum->owner ? refnum->owner->DataPtr(refnum, kDefaultValue) : nullptr;
    if (!name || !value || !type.IsTagRefnum()) return 0;
    const MgErr err = GetStringTDR().CopyDataConvert(type, name, value);
    return err ? call.Fail(err) : 0;
}

static uint32_t GiveTexts(const std::vector<std::string>& texts, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    QXDataPtr to = call.Value();
    if (!call.Array(&TDImpPtr::IsString, sizeof(UHandle))) return 0;
    MgErr err = to.SetArraySize(int32_t(texts.size()));
    for (size_t i = 0; !err && i < texts.size(); i++) err = to.Element(int32_t(i)).SetString(texts[i]);
    return err ? call.Fail(err) : 0;
}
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
    const MgErr err = call.IsRead() ? TagListNamesForControl(context, kind, wanted, searchesAgain, &names) : kErrNone;
    if (!err) return GiveTexts(TakeTexts(names), call);
    call.Fail(err);
    return kReplyFailed;
}
uint32_t StdTag::AllNamesProperty(bool searchesAgain, PropCall& call) {
    return GiveAllNames(*this, uint32_t(tagType), *this, searchesAgain, call);
}
// What its menu offers: the names, or for each entry whether its provider has set it.
uint32_t StdTag::MenuProperty(bool values, PropCall& call) {
    const ObjWatcher self(this);
    if (call.IsRead()) RequestNames(false);  // who knows them may do much before he answers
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
uint32_t StdTag::AttributesProperty(PropCall& call) {
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (!value.type.IsVariant()) return call.Fail(kErrBadArg);
    auto** const given = static_cast<QxVariant**>(value.data);
    if (!call.IsRead()) {
        QxVariant* copy = nullptr;
        if (const MgErr err = QxVariantCopy(*given, &copy)) return call.Fail(err);
        SetTagVariant(*this, &copy);
        return 0;
    }
    QxVariant* const own = CopyTagVariant(variantIndex);
    const MgErr err = own ? QxVariantCopy(own, given) : MgErr{kErrNoMemory};
    delete own;
    return err ? call.Fail(err) : 0;
}

// Names of tasks and of channels are values of different types.
uint32_t StdTag::KindProperty(bool isWritable, PropCall& call) {
    if (call.IsRead()) return call.Give(tagType);
    if (!isWritable) return call.Fail(kErrReadOnly);
    const int32_t kind = call.TakeInt32();
    if (kind == tagType) return 0;
    if (kind < int32_t{kTagFirstPlivex} || kind > int32_t{kTagLastPlivex}) return call.Fail(kErrBadValue);
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || vi->Execution().IsRunning()) return call.Fail(kErrNotWhileRunning);
    constexpr int32_t kTaskType = 497, kChannelType = 498;
    if (kind == int32_t{kTagFirstPlivex} || kind == int32_t{kTagPlivexChannel}) {
        if (RefnumKindOf(NamedType()) != kRefnumUserDefinedTag) return call.Fail(kErrUnusable);  // its value is text
        const int32_t number = kind == int32_t{kTagFirstPlivex} ? kTaskType : kChannelType;
        const TDImpPtr& type = GetTypeDescInterface()->GetBuiltinTDR(number);
        StdRefNum* const refnum = OwningRefnum();
        if (const MgErr err = refnum ? refnum->UseTypeOfNames(type) : UseType(type)) return call.Fail(err);
    }
    tagType = kind;
    refreshFilter |= kAttributesChanged;
    SetHeapDocMod(heap, 0x80000010);
    oUpdate(this, 0);
    return 0;
}

// Programs know most properties by a second id, too.
static uint32_t FirstId(uint32_t id) {
    constexpr uint32_t kSecond = 0x7C86E800, kSecondOfPlivex = 0x78CA7000, kFirst = 0x6346400, kOfPlivex = 0x2F3FC00;
    constexpr uint8_t kLast = 0x1B, kOffsets[] = {0x4, 0x5,  0x6,  0x7,  0x8, 0x9,  0xA,  0xB,  0xC,  0xD,
                                                  0,   0x15, 0x16, 0x17, 0xF, 0x18, 0x19, 0x1A, 0x1B, 0x1E};
    if (id - kSecondOfPlivex <= kLast) return kOfPlivex + (id - kSecondOfPlivex);
    return id - kSecond < std::size(kOffsets) && kOffsets[id - kSecond] ? kFirst + kOffsets[id - kSecond] : id;
}

int32_t StdTag::RefClass() const {
    enum Class : int32_t { kPEMSO = 48, kChannel = 49, kVISAResource = 50, kIVILogical = 51, kPlivex = 57 };
    switch (tagType) {
        case kTagPEMSO:
            return kPEMSO;
        case kTagOldDAQ:
            return kChannel;
        case kTagVISA:
            return kVISAResource;
        case kTagIVI:
            return kIVILogical;
        default:
            return uint32_t(tagType) >= kTagFirstPlivex && uint32_t(tagType) <= kTagLastPlivex ? int32_t{kPlivex} : 0;
    }
}
uint32_t StdTag::Property(PropCall& call) {
    enum Id : uint32_t {
        kTextSize = 0x6346400,
        kTextWidth,
        kTextHeight,
        kText,
        kOtherNames = 0x634640B,
        kSeveralNames = 0x634640C,
        kNames = 0x634640D,
        kName = 0x634640E,
        kKind = 0x634640F,
        kDefaultName = 0x6346410,
        kSignalName = 0x6346411,
        kSize = 0x6346412,
        kWidth,
        kHeight,
        kNamesOfKind = 0x6346415,
        kNamesOfKindNow = 0x6346418,
        kAttributes = 0x6346419,
        kShowsButton = 0x634641B,
        kFlag27,
        kFlag28,
        kEntryValues = 0x634641F,
        kNameText = 0x7C86E80A,
        kPlivexKind = 0x2F3FC08,
        kOpenSessions = 0xE354B004,
        kTextOfLabel = 0x632D800,
    };
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    StdRefNum* const refnum = OwningRefnum();
    const auto asGeneral = [&](uint32_t id) {
        const uint32_t own = call.Id();
        call.SetId(id);
        const uint32_t reply = refnum ? refnum->DDO::Property(call) : StdString::Property(call);
        call.SetId(own);
        return reply;
    };
    const uint32_t id = FirstId(call.Id());
    for (const NameProperty& property : kNameProperties)
        if (property.id == id)
            return property.says == Says::kOption ? OptionProperty(property.mask, call)
                                                  : AttributeProperty(*this, property, call);
    constexpr uint32_t kGeneral[] = {0x6332012, 0x6332013, 0x6332024};
    for (const uint32_t first : {0xB55EAC01u, 0xD76C3002u, 0xE354B001u, 0xE67CB801u})
        if (id - first < std::size(kGeneral)) return asGeneral(kGeneral[id - first]);
    switch (id) {
        case kTextSize:
        case kTextWidth:
        case kTextHeight:
            return PartSizeProperty(this, kTextPart, 0, PropPair(id - kTextSize), call);
        case kText:
            return PropertyOfSubObject(TextPart(), 0, call);
        case kOtherNames:
            return OptionProperty(kAllowsOtherNames, call);
        case kSeveralNames:
            return OptionProperty(kHoldsList, call);
        case kNames:
        case kEntryValues:
            return MenuProperty(id == kEntryValues, call);
        case kNamesOfKind:
        case kNamesOfKindNow:
            return AllNamesProperty(id == kNamesOfKindNow, call);
        case kOpenSessions:
            return GiveAllNames(*this, kTagVISAOpenSessions, {}, true, call);
        case kAttributes:
            return AttributesProperty(call);
        case kNameText: {
            if (!call.IsRead()) {
                const LStrHandle* const name = call.String();
                return TakeText(name ? LStrHandleToStdString(*name) : std::string());
            }
            Label* const text = TextPart();
            if (!text) return call.Fail(kErrNoPart);
            const uint32_t own = call.Id();
            call.SetId(kTextOfLabel);  // which it brings up to date first
            const uint32_t reply = text->Property(call);
            call.SetId(own);
            return reply;
        }
        case kFlag27:
        case kFlag28: {
            BasicObject* const flagged = id == kFlag28 && refnum ? static_cast<BasicObject*>(refnum) : this;
            const uint32_t flag = id == kFlag28 ? 0x10000000 : 0x8000000;
            if (call.IsRead()) return call.Give((flagged->objFlags & flag) != 0);
            flagged->objFlags = call.TakeBool() ? flagged->objFlags | flag : flagged->objFlags & ~flag;
            if (id == kFlag28) oUpdate(this, 0);
            return 0;
        }
        case kName:
            return refnum && call.IsRead() ? RefnumNameProperty(refnum, 2, call) : asGeneral(0x6332012);
        case kSignalName:
            return asGeneral(0x6332024);
        case kDefaultName:
            return refnum ? DefaultNameProperty(refnum, call) : asGeneral(0x6332013);
        case kKind:
        case kPlivexKind:
            return KindProperty(id == kPlivexKind, call);
        case kSize:
        case kWidth:
        case kHeight:
            return PartSizeProperty(this, kMainPart, 0, PropPair(id - kSize), call);
        case kShowsButton:
            return call.IsRead() ? call.Give(!PartIsHidden(this, kDropDownPart)) : ShowBrowsePart(call.TakeBool());
        default:
            return refnum ? refnum->DDO::Property(call) : StdString::Property(call);
    }
}

uint32_t StdTag::Method(MethodCall& call) {
    StdRefNum* const refnum = OwningRefnum();
    return refnum ? refnum->Method(call) : StdString::Method(call);
}
