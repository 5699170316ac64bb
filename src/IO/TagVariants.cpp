/*
 * Keeps attribute variants in one table with a count of users, and gives out indexes into it. A
 * change never touches a shared variant: it copies the variant, changes the copy and hands it back
 * to the table, which may answer another index, so other controls keep what they had. An index
 * that GetTagVariantIndex gives out or TransferTagVariant passes on counts as one user and needs
 * one ReleaseTagVariant. The table has no lock of its own. The rest converts attributes to and
 * from TagInfo, maps kinds to class names, and frees everything at the end.
 */
#include "IO/TagVariants.h"

#include <algorithm>
#include <string>
#include <vector>

#include "IO/Above.h"
#include "IO/TagClassNames.h"
#include "IO/TagDrivers.h"
#include "IO/TagList.h"
#include "IO/TagRequests.h"
#include "IO/TagService.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDTag.h"

// The table of attributes.

struct TagVariant {
    QxVariant* variant = nullptr;  // owned
    int32_t users = 0;             // 0: the slot is free
};
// Allocated and never deleted, so that the table still exists while static objects are destroyed
// at exit. CleanupTagSupport empties it.
static std::vector<TagVariant>& Table() {
    static auto* const table = new std::vector<TagVariant>;
    return *table;
}
// Answers null for a negative index, one past the end, and a free slot. The pointer holds only
// until the table grows, since that may move the slots.
static TagVariant* Slot(int32_t index) {
    const bool isUsed = index >= 0 && size_t(index) < Table().size() && Table()[size_t(index)].users;
    return isUsed ? &Table()[size_t(index)] : nullptr;
}

// If two controls bring equal attributes, the first gets index 0 with 1 user. The second variant
// is destroyed, and its control gets index 0, too, now with 2 users.
int32_t GetTagVariantIndex(QxVariant** holder) {
    if (!holder || !*holder) return -1;
    if (QxVariantIsEmpty(*holder)) {  // an empty variant counts as no attributes
        QxVariantDestroy(*holder);
        *holder = nullptr;
        return -1;
    }
    std::vector<TagVariant>& table = Table();
    // Users are checked first because a free slot has no variant to compare.
    const auto same = std::find_if(table.begin(), table.end(), [holder](const TagVariant& slot) {
        return slot.users && !QxVariantCompare(slot.variant, *holder);
    });
    auto slot = same;
    if (same != table.end()) {
        QxVariantDestroy(*holder);
    } else {
        // A free slot is used again before the table grows. Slots are never removed one by one, so
        // the indexes that controls hold stay right.
        slot = std::find_if(table.begin(), table.end(), [](const TagVariant& each) { return !each.users; });
        if (slot == table.end()) {
            // On this path the holder keeps its variant, and ChangeTagVariant destroys it.
            if (TryMgErr([&table] { table.emplace_back(); })) return -1;
            // Growing may have moved the slots, so the iterator is taken anew.
            slot = table.end() - 1;
        }
        slot->variant = *holder;
    }
    slot->users++;
    *holder = nullptr;
    return int32_t(slot - table.begin());
}

// An index of -1 is ignored silently, while an unknown one is only logged.
void ReleaseTagVariant(int32_t index) {
    TagVariant* const slot = Slot(index);
    if (!slot) {
        if (index >= 0) DbgMsg(kDWarnInternal) << "ReleaseTagVariant: Releasing tag variant that doesn't exist??";
        return;
    }
    if (--slot->users) return;
    QxVariantDestroy(slot->variant);
    slot->variant = nullptr;
}

// The new index is fetched before the old one is released. If the attributes are equal, the users
// of the slot go from 1 to 2 and back to 1, and its variant survives. In the other order it would
// be destroyed first. The flag is set even when the index stays the same.
void SetTagVariant(TagVariantUser& control, QxVariant** holder) {
    const int32_t before = control.variantIndex;
    control.variantIndex = GetTagVariantIndex(holder);
    if (before >= 0) ReleaseTagVariant(before);
    control.refreshFilter |= TagVariantUser::kAttributesChanged;
}

// Adds a user instead of copying the variant. The former index of copy is overwritten without a
// release, so it would keep its user for good.
void TransferTagVariant(const TagVariantUser& source, TagVariantUser& copy) {
    copy.variantIndex = source.variantIndex;
    if (source.variantIndex < 0) return;
    TagVariant* const slot = Slot(source.variantIndex);
    if (slot)
        slot->users++;
    else
        DbgMsg(kDWarnInternal) << "TransferTagVariant: transfering tag variant that doesn't exist??";
}

// The table still owns the variant, which lives until the last user releases the index. Growth of
// the table moves the slot but not the variant.
const QxVariant* GetTagVariant(int32_t index) {
    const TagVariant* const slot = Slot(index);
    if (!slot && index >= 0) DbgMsg(kDWarnInternal) << "GetTagVariant: variant has value of NULL!!!";
    return slot ? slot->variant : nullptr;
}
QxVariant* CopyTagVariant(int32_t index) {
    const QxVariant* const shared = index < 0 ? nullptr : GetTagVariant(index);
    MgErr err = kErrNone;
    return shared ? QxVariant::MakeCopy(shared, &err) : QxVariant::Create();
}

// Single attributes.

template <class Change>
static void ChangeTagVariant(TagVariantUser& control, Change change) {
    // If two controls share index 3 and one is changed, its copy gets another index and 3 goes
    // from 2 users to 1. A change that leaves the copy empty ends with index -1.
    QxVariant* variant = CopyTagVariant(control.variantIndex);
    if (!variant) return;
    change(*variant);
    SetTagVariant(control, &variant);
    QxVariantDestroy(variant);  // the table had no room for the variant
}

void SetTagStringAttr(TagVariantUser& control, const char* name, LStrHandle text) {
    ChangeTagVariant(control, [=](QxVariant& variant) {
        if (text)
            variant.SetAttribute(name, &text, GetStringTDR());
        else
            variant.DeleteAttribute(name);
    });
}
LStrHandle GetTagStringAttr(const TagVariantUser& control, const char* name) {
    const QxVariant* const variant = control.variantIndex < 0 ? nullptr : GetTagVariant(control.variantIndex);
    AutoDSHandle<LStrHandle> text;
    // A failed read may have left something in the handle, so it is dropped and the empty text
    // below takes its place.
    if (variant && variant->HasAttribute(name) && variant->GetAttribute(name, text.Var(), GetStringTDR())) text.Reset();
    // A string handle starts with a length of 32 bits, so four cleared bytes are an empty text.
    if (!text) DSSetHSzOrNewHClr(text.UVar(), sizeof(int32_t));
    return text.Release();
}
void SetTagVariantAttr(TagVariantUser& control, const char* name, const QxVariant* value) {
    ChangeTagVariant(control, [=](QxVariant& variant) {
        if (QxVariantIsEmpty(value))
            variant.DeleteAttribute(name);
        else
            variant.SetAttribute(name, &value, GetVariantTDR());
    });
}
void SetTagUI32Attr(TagVariantUser& control, const char* name, uint32_t value) {
    ChangeTagVariant(control, [=](QxVariant& variant) { variant.SetAttribute(name, &value, GetUInt32TDR()); });
}
uint32_t GetTagUI32Attr(const TagVariantUser& control, const char* name) {
    const QxVariant* const variant = control.variantIndex < 0 ? nullptr : GetTagVariant(control.variantIndex);
    uint32_t value = 0;
    // The type is checked by the read itself: if it fails, the answer is 0, whatever value holds
    // by then.
    return variant && variant->HasAttribute(name) && !variant->GetAttribute(name, &value, GetUInt32TDR()) ? value : 0;
}
// A missing attribute counts as 0. With bits 6 and mask 3, on gives 7 and off gives 4.
void SetTagFilterBits(TagVariantUser& control, uint32_t mask, bool on) {
    const uint32_t bits = GetTagUI32Attr(control, "displayFilter");
    SetTagUI32Attr(control, "displayFilter", on ? bits | mask : bits & ~mask);
}
// One common bit is enough; the mask needn't be set completely.
bool TestTagFilterBits(const TagVariantUser& control, uint32_t mask) {
    return (GetTagUI32Attr(control, "displayFilter") & mask) != 0;
}

// Stores a name as its number, too.

static MgErr SetText(QxVariant& variant, const char* name, const std::string& value) {
    AutoDSHandle text(StdStringToLStrHandle(value));
    return variant.SetAttribute(name, text.Var(), GetStringTDR());
}

// The object manager's name for a class, or an empty text.
static std::string ObjectClassName(const char* typeClass) {
    TDOMIdImpPtr id;
    std::string name;
    // Each failure gives an empty text, and the caller then leaves "classString" out.
    if (OMGetIdForClassName(&id, typeClass, kRefnumUserDefinedTag) || !id || OMGetClassName(id, &name)) return {};
    return name;
}

// An index without a name, such as -1, leaves its attribute out, while the display filter is
// written even when it is 0. After an error the variant is emptied, so no half of the attributes
// stays behind.
MgErr ConvertTagInfoToTagAttrVar(const TagInfo& info, QxVariant* variant) {
    const MgErr err = TryMgErr([&] {
        if (const char* const name = TagClassStringAt(info.typeClass)) {
            if (const MgErr failed = SetText(*variant, "typeClass", name)) return failed;
            const std::string shown = ObjectClassName(name);
            if (!shown.empty())
                if (const MgErr failed = SetText(*variant, "classString", shown)) return failed;
        }
        const std::pair<const char*, int32_t> others[] = {{"subTypeClass", info.subTypeClass}, {"device", info.device}};
        for (const auto& [attribute, index] : others)
            if (const char* const name = TagClassStringAt(index))
                if (const MgErr failed = SetText(*variant, attribute, name)) return failed;
        return variant->SetAttribute("displayFilter", &info.displayFilter, GetUInt32TDR());
    });
    if (err) variant->ReleaseContents();
    return err;
}

// The defaults are set first, so a missing attribute reads as -1, or as 0 for the filter. After an
// error, info may hold the attributes read before it.
MgErr ConvertTagAttrVarToTagInfo(const QxVariant* variant, TagInfo* info) {
    *info = {};
    if (QxVariantIsEmpty(variant)) return kErrNone;
    if (variant->HasAttribute("displayFilter"))
        if (const MgErr err = variant->GetAttribute("displayFilter", &info->displayFilter, GetUInt32TDR())) return err;
    const std::pair<const char*, int32_t*> names[] = {
        {"typeClass", &info->typeClass}, {"subTypeClass", &info->subTypeClass}, {"device", &info->device}};
    for (const auto& [attribute, index] : names) {
        if (!variant->HasAttribute(attribute)) continue;
        AutoDSHandle<LStrHandle> text;
        if (const MgErr err = variant->GetAttribute(attribute, text.Var(), GetStringTDR())) return err;
        char name[256];
        LToCStrN(text ? *text.Get() : nullptr, name, sizeof name);
        *index = TagClassStringIndex(name);
    }
    return kErrNone;
}

// Classes of kinds.

static constexpr const char* kClasses[kTagKinds] = {
    nullptr,
    "PEMSO",
    "OldDAQ",
    "IVI",
    "VISA",
    nullptr,
    nullptr,
    "Ravelunt",
    "Motion",
    "PlivexTask",
    "PlivexChannel",
    "PlivexScale",
    "PlivexDevice",
    "pzTerminal",
    "PlivexPhysChan",
    "PlivexTrigger",
    "PlivexSwitch",
    "PlivexSignal",
    nullptr,
    "CANTask",
    "CANInterface",
    "CANChannel",
    "VISAOpenSessions",
    "IVIOpenSessions",
};

// The kind is the position in kClasses, so the order there must follow TagKind. Kinds 0, 5, 6 and
// 18 have no class.
const char* GetTagClass(uint32_t kind) {
    return kind < kTagKinds ? kClasses[kind] : nullptr;
}
std::string GetTagClass(uint32_t kind, const TDImpPtr& type) {
    if (kind == kTagOfClass) {
        if (const ConstPStr name = TagClassName(type)) return PStrToStdString(name);
        // The id of a refnum names the class of its objects.
        std::string name;
        // Reached only when the type names no class itself. An error of the object manager gives
        // an empty text.
        if (type.IsRefnum() && !OMGetClassName(OMGetIdForTD(type), &name)) return name;
        return {};
    }
    const char* const name = GetTagClass(kind);
    if (!name) DbgMsg(kDWarn) << "GetTagClass: Tag type (" << kind << ") not supported";
    return name ? name : "";
}
// The search starts at kind 2, so "VISA" gives 4, but "PEMSO" gives kTagOfClass, as unknown names
// do. Only a null name gives 0.
uint32_t GetTagTypeFromClass(const char* name) {
    if (!name) return 0;
    for (uint32_t kind = kTagOldDAQ; kind < kTagKinds; kind++)
        if (kClasses[kind] && StrEqual(kClasses[kind], name)) return kind;
    return kTagOfClass;
}

// Types.

// Asks the provider of the names to compare the data of two types. Bits of the answer: 1 the data differ, 2 and 4 the
// names differ, too.
int32_t TDCallTagBaseComparisonFunc(const TDImpPtr& tag, const QxVariant* a, const QxVariant* b, uint64_t contextA,
                                    uint64_t contextB, uint32_t* status) {
    *status = 256;
    // Without a common context there is nobody to ask, so the types count as different, with
    // status 256.
    if (!contextA || contextA != contextB) return 1;
    QxVariant* in = nullptr;
    QxVariant* out = nullptr;
    int32_t result = 0;
    // Each step runs only if those before it went well. Both variants are destroyed at the end in
    // either case.
    MgErr err = QxVariantAllocateIfNeeded(&in);
    if (!err) err = in->SetAttribute("userData1", &a, GetVariantTDR());
    if (!err) err = in->SetAttribute("userData2", &b, GetVariantTDR());
    if (!err) err = GetNameInfo({contextA, GetTagClass(TagType(tag), tag)}, 2, in, &out);
    if (err) {
        err = 1;
    } else if (err = QxVariantCStrGetI32Attr(&out, "result", &result); !err) {
        // A result of 3 gives status 256 + 16 = 272, and 4 gives 2. An undefined bit counts as
        // differing data, so 8 gives 256.
        if (result & ~7) DbgMsg(kDWarnInternal) << "Undefined bits were returned from CompareTypeUserData";
        *status = (result & ~7 || result & 1 ? 256u : 0) | (result & 2 ? 16u : 0) | (result & 4 ? 2u : 0);
    }
    QxVariantDestroy(in);
    QxVariantDestroy(out);
    return err;
}

// Indexes still held afterwards are unknown to Slot, so releasing one only logs a message.
void CleanupTagSupport() {
    for (TagVariant& slot : Table()) QxVariantDestroy(slot.variant);
    Table().clear();
    CloseTagRequests();
    CloseTagServices();
    TagDriverNameProvider::UnloadTagDrivers();
    CloseMachineAliases();
    CloseTagLists();
}
