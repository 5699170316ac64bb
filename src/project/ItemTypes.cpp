/*
 * Keeps the attributes of each item type in two forms: a full list of attribute GUIDs, and a mask
 * with a bit for the attributes that are asked for most. Store::Add writes both forms, so every
 * new attribute has to pass through it to keep them in step. The store fills itself from the
 * built-in table on first use, and UpdateFromOrvel adds what providers say. GetTypeAttributes
 * reads the built-in table alone and doesn't see those additions. The last function passes the
 * providers' type names on to the table of names.
 */
#include "project/ItemTypes.h"

#include <cstring>
#include <map>
#include <utility>
#include <vector>

#include "libraries/ItemTypeNames.h"
#include "mgcore/DebugStream.h"
#include "project/ProjectTexts.h"
#include "project/Providers.h"

constexpr HResult kHResultUnexpected = static_cast<HResult>(0x8000FFFF);

namespace {

// Each of the first 23 has a bit in masks: the one with the number of its position.
constexpr uint32_t kBitCount = 23;
// The order is fixed twice over: kBuiltIn refers to these positions, and ItemTypeBits in the
// header has their bits as constants. Position 4, for example, is kTypeIsVI, 0x10. The entries at
// 23 to 25 have no bit, so only HasAll can find them.
constexpr QXGuidType kAttributes[] = {
    MakeGuid(0x4FA7780A, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA77801, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA77802, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA77803, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA77804, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA77806, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA77807, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA77805, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA77808, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA77809, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA7780B, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA7780C, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA7780D, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA7780E, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA7780F, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x4FA77810, 0x5C83, 0x4BA2, 0xAA76E2EF72969839),
    MakeGuid(0x4FA77811, 0x5C83, 0x4BA2, 0xAA76E2EF72969839), MakeGuid(0x8DF4EF55, 0x5508, 0x4DAD, 0xB82BE7781875DFBC),
    MakeGuid(0x9AFDC2AC, 0xE9E6, 0x4C6D, 0x81665B9E78ED97AD), MakeGuid(0xAC51AB79, 0xF1F0, 0x4884, 0xB1BC07E8708ED6E2),
    MakeGuid(0xFD081594, 0xE000, 0x4667, 0xB5531AE36D60A516), MakeGuid(0x27192F21, 0x4EBA, 0x440B, 0x8D38CE58BDBE69F7),
    MakeGuid(0xD17C07C8, 0x2E55, 0x467A, 0xA4F45CF015EBF206), MakeGuid(0xE5A26F58, 0x008E, 0x4BEA, 0xAB708EB745AE2D94),
    MakeGuid(0xF047D101, 0x60B1, 0x409A, 0x829A91D04D70CAAE), MakeGuid(0x9047D100, 0x60B1, 0x409A, 0x829A91D03D70CAAB),
};

struct BuiltInType {
    QXGuidType type;
    // Room for 11 positions and the -1. Places left unfilled hold 0, which is a valid position, so
    // a row without -1 would silently gain attributes.
    int8_t attributes[12];  // positions in kAttributes; -1 ends them
};
// The row of kItemTypeVI, for example, gives the mask 0x4C1172: bits 1, 4, 5, 6, 8, 12, 18, 19 and
// 22. Its position 24 goes into the list only.
constexpr BuiltInType kBuiltIn[] = {
    {kItemTypeDocument, {12, 18, -1}},
    {kItemTypePropertyDefinition, {1, 2, 12, 23, 18, -1}},
    {kItemTypeAbilityVI, {4, 5, 8, 12, 6, 24, 18, 22, -1}},
    {kItemTypeMethodVI, {4, 5, 8, 12, 6, 24, 18, 22, -1}},
    {kItemTypeVI, {4, 5, 6, 8, 12, 24, 1, 19, 18, 22, -1}},
    {kItemTypeLadderDiagram, {4, 5, 6, 8, 12, 24, 1, 19, 18, 22, -1}},
    {kItemTypeFunctionBlock, {1, 18, 21, 22, -1}},
    {kItemTypePropertyVI, {4, 5, 8, 12, 24, 18, 22, -1}},
    {kItemTypeLibrary, {3, 8, 1, 12, 18, 22, -1}},
    {kItemTypeClass, {3, 8, 1, 12, 18, 22, -1}},
    {kItemTypeXControl, {3, 8, 1, 12, 18, 22, -1}},
    {kItemTypeDAzav, {3, 8, 1, 12, 18, 22, -1}},
    {kItemTypeStatechart, {3, 8, 1, 12, 18, 22, -1}},
    {kItemTypeStatechartVI, {4, 5, 8, 6, 18, -1}},
    {kItemTypeTargetFolder, {1, 2, 0, 12, 18, -1}},
    {kItemTypeFolder, {1, 2, 12, 23, 18, -1}},
    {kItemTypeBuild, {1, 12, 18, -1}},
    {kItemTypeProject, {1, 12, 25, 18, -1}},
    {kItemTypeClassPrivateData, {4, 5, 2, 8, 12, 6, 18, 22, -1}},
    {kItemTypeDependencies, {1, 12, 18, -1}},
    {kItemTypePropertyFolder, {1, 12, 18, -1}},
    {kItemTypePackedLibrary, {3, 8, 1, 12, 18, 22, -1}},
};

// The bits of each type: a hash table with open addressing, for speed, since the tree asks for them all the time.
class BitTable {
public:
    // Gives 0 for an unknown type. The search ends at the type or at a free slot, and a free slot
    // exists because the table is never more than half full.
    uint32_t Find(const QXGuidType& type) const {
        if (m_slots.empty()) return 0;
        for (size_t i = Hash(type);; i++) {
            const Slot& slot = m_slots[i & (m_slots.size() - 1)];
            if (!slot.bits || Same(slot.type, type)) return slot.bits;
        }
    }
    // Merges the bits into those that the type already has. Zero bits are refused because a slot
    // with 0 counts as free and would break the search for types behind it.
    void Add(const QXGuidType& type, uint32_t bits) {
        if (!bits) return;
        // This also makes the first table, since 0 * 2 >= 0. A table of 128 slots grows when 64
        // are in use.
        if (m_count * 2 >= m_slots.size()) Grow();
        for (size_t i = Hash(type);; i++) {
            Slot& slot = m_slots[i & (m_slots.size() - 1)];
            if (slot.bits && !Same(slot.type, type)) continue;
            // Must come before the slot is overwritten: only a slot that was free raises the
            // count.
            m_count += !slot.bits;
            slot = {type, slot.bits | bits};
            return;
        }
    }

private:
    struct Slot {
        QXGuidType type;
        uint32_t bits;  // 0: the slot is free
    };
    static bool Same(const QXGuidType& a, const QXGuidType& b) { return !std::memcmp(&a, &b, sizeof a); }
    // Multiplying spreads small differences between GUIDs into the upper bits, and the shift keeps
    // the top 24 of them. The callers mask these down to the size of the table.
    static size_t Hash(const QXGuidType& type) {
        uint64_t halves[2];
        std::memcpy(halves, &type, sizeof halves);
        return ((halves[0] ^ halves[1]) * 0x9E3779B97F4A7C15) >> 40;
    }
    // After the swap, old holds the former slots and m_slots the empty ones. The count restarts
    // because Add counts each type again; free slots have 0 bits, which Add skips. Add can't grow
    // the table again here, as the new one is twice as large.
    void Grow() {
        std::vector<Slot> old(m_slots.empty() ? 128 : m_slots.size() * 2);
        old.swap(m_slots);
        m_count = 0;
        for (const Slot& slot : old) Add(slot.type, slot.bits);
    }
    std::vector<Slot> m_slots;  // their number is a power of two; at most half are in use
    size_t m_count = 0;
};

struct Store {
    Store() {
        for (const BuiltInType& one : kBuiltIn)
            for (const int8_t* position = one.attributes; *position >= 0; position++)
                Add(one.type, kAttributes[*position]);
    }
    // An attribute that is added twice stands twice in the list, which changes no answer of
    // HasAll, and the mask stays as it was.
    void Add(const QXGuidType& type, const QXGuidType& attribute) {
        lists[type].push_back(attribute);
        for (uint32_t bit = 0; bit < kBitCount; bit++)
            if (QXGuidEqual(kAttributes[bit], attribute)) bits.Add(type, 1u << bit);
    }
    std::map<QXGuidType, std::vector<QXGuidType>, LessGuid> lists;
    BitTable bits;
    bool isUpdated = false;
};
Store& TheStore() {
    // Made on first use and never destroyed, so it can still be asked while other static objects
    // are being destroyed at exit.
    static Store& store = *new Store;
    return store;
}

void AddFrom(IqxItemTypeAttributes* source, const QXGuidType& type) {
    GuidArray attributes;
    if (source->GetTypeAttributes(type, &attributes.count, &attributes.guids) >= 0 && attributes.guids)
        CTypeAttributes::AddTypeAttributes(type, attributes.count, attributes.guids);
}

}  // namespace

bool CTypeAttributes::Has(const QXGuidType& type, uint32_t bits) {
    return (TheStore().bits.Find(type) & bits) == bits;
}
// Slower than Has, but it works for attributes without a bit. An unknown type has no attributes; a
// count of 0 gives true for any type.
bool CTypeAttributes::HasAll(const QXGuidType& type, uint32_t count, const QXGuidType* attributes) {
    const auto& lists = TheStore().lists;
    const auto list = lists.find(type);
    for (uint32_t i = 0; i < count; i++) {
        bool isThere = false;
        if (list != lists.end())
            for (const QXGuidType& one : list->second) isThere |= QXGuidEqual(one, attributes[i]);
        if (!isThere) return false;
    }
    return true;
}
void CTypeAttributes::AddTypeAttributes(const QXGuidType& type, uint32_t count, const QXGuidType* attributes) {
    for (uint32_t i = 0; i < count; i++) TheStore().Add(type, attributes[i]);
}

void CTypeAttributes::UpdateFromOrvel(IpzOrvel4* orvel) {
    // The flag is set before providers are asked, so a call that comes back here from one of them
    // returns at once. Without a framework the flag stays as it is, and a later call can still do
    // the work.
    if (!orvel || std::exchange(TheStore().isUpdated, true)) return;
    VisitProviders(orvel, [](HResult result, IUnknown* provider, const QXGuidType& id) {
        const InterfaceRef source(QueryFor<IqxItemTypeAttributes>(provider, kIqxItemTypeAttributesId));
        const InterfaceRef types(QueryFor<IpzProvider>(provider, kIpzProviderId));
        if (!source) return result >= 0;
        // The provider's own GUID is treated as a type as well, before the types that it lists.
        AddFrom(source.Get(), id);
        GuidArray list;
        if (types && types->GetTypeList(&list.guids, &list.count) == kHResultOK)
            for (const QXGuidType& type : list) AddFrom(source.Get(), type);
        return true;
    });
}

// For a type outside the built-in table, neither output is written. The first loop counts up to
// the -1, and the second turns positions into GUIDs.
HResult GetTypeAttributes(const QXGuidType& type, uint32_t* count, QXGuidType** out) {
    for (const BuiltInType& one : kBuiltIn) {
        if (!QXGuidEqual(one.type, type)) continue;
        for (*count = 0; one.attributes[*count] >= 0;) ++*count;
        *out = static_cast<QXGuidType*>(std::malloc(*count * sizeof(QXGuidType)));
        if (!*out) return kHResultNoMemory;
        for (uint32_t i = 0; i < *count; i++) (*out)[i] = kAttributes[one.attributes[i]];
        return kHResultOK;
    }
    return kHResultUnexpected;
}

// The library bit is tested first, so a type with both bits gives 'LIBR'.
uint32_t FileKindForType(const QXGuidType& type) {
    return CTypeAttributes::Has(type, kTypeIsLibrary) ? FourCC("LIBR")
           : CTypeAttributes::Has(type, kTypeIsVI)    ? FourCC("BSVI")
                                                      : 0;
}

// Only the sign of the result means something, since memcmp may return any number. The first three
// parts are compared as numbers, so the order doesn't depend on how the machine stores them.
int32_t CompareGuid(const QXGuidType& a, const QXGuidType& b) {
    if (a.data1 != b.data1) return a.data1 < b.data1 ? -1 : 1;
    if (a.data2 != b.data2) return a.data2 < b.data2 ? -1 : 1;
    if (a.data3 != b.data3) return a.data3 < b.data3 ? -1 : 1;
    return std::memcmp(a.data4, b.data4, sizeof a.data4);
}

uint32_t UpdateItemTypeNamesFromOrvel(IpzOrvel4* orvel) {
    bool failed = false;
    const HResult listed = VisitProviders(orvel, [&](HResult result, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef names(QueryFor<IpzProvider3>(provider, kIpzProvider3Id));
        GuidArray types;
        // A provider without this interface isn't a failure: types stays empty, so the loop below
        // never touches the null names.
        failed = result < 0 || (names && names->GetTypeList(&types.guids, &types.count) < 0);
        for (const QXGuidType& type : types) {
            wchar_t* name = nullptr;
            // A type whose name can't be had is passed over and doesn't make the whole call fail.
            if (names->GetItemTypeName(type, &name) < 0) continue;
            if (const std::string text = TakeWideStr(name); !text.empty()) AddItemType(text, type);
        }
        return !failed;
    });
    return failed || listed < 0;
}
