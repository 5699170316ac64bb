/*
 * Checks the tables that give item types their attributes, the order and enumeration of item
 * identifiers, and the reference counting of COM objects. Attributes are asked for either as bits
 * or as a list of GUIDs, and both views must agree. The COM tests use a small class with two
 * interfaces that reports its own destruction through a flag, so that the counts can be followed
 * to the end.
 */
#include "project/ItemTypes.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "project/ComObject.h"
#include "project/ItemIdentifiers.h"
#include "qxrt/MgTypes.h"
#include "wuq_shared/InterfaceRef.h"
#include "wuq_shared/osdep/WideStr.h"

TEST(ItemTypes, HaveTheBitsOfTheirAttributes) {
    // All bits asked for must be there: 0x12 is 0x10 and 2 together, which a VI has and a document
    // has not. Asking for no bits succeeds even for the empty type.
    const struct {
        QXGuidType type;
        uint32_t bits;
        bool has;
    } cases[] = {{kItemTypeTargetFolder, 1, true},
                 {kItemTypeFolder, 1, false},
                 {kItemTypeVI, 0x12, true},
                 {kItemTypeClass, 8, true},
                 {kItemTypeDocument, 0x12, false},
                 {{}, 0, true},
                 {{}, 1, false},
                 {kItemTypePackedLibrary, 8, true}};
    for (const auto& one : cases) EXPECT_EQ(CTypeAttributes::Has(one.type, one.bits), one.has) << one.bits;
    EXPECT_EQ(FileKindForType(kItemTypeClassPrivateData), FourCC("BSVI"));
    EXPECT_EQ(FileKindForType(kItemTypeDAzav), FourCC("LIBR"));
    EXPECT_EQ(FileKindForType(kItemTypeFolder), 0u);
}

TEST(ItemTypes, ListTheirAttributes) {
    uint32_t count = 0;
    QXGuidType* list = nullptr;
    ASSERT_EQ(GetTypeAttributes(kItemTypeDocument, &count, &list), 0);
    ASSERT_EQ(count, 2u);
    EXPECT_TRUE(QXGuidEqual(list[0], MakeGuid(0x4FA7780D, 0x5C83, 0x4BA2, 0xAA76E2EF72969839)));
    EXPECT_TRUE(CTypeAttributes::HasAll(kItemTypeDocument, 2, list));
    // With a count of 0 the list doesn't matter and the answer is yes, even for a type that lacks
    // the attribute.
    EXPECT_FALSE(CTypeAttributes::HasAll(kItemTypeHelpItem, 1, list));
    EXPECT_TRUE(CTypeAttributes::HasAll(kItemTypeHelpItem, 0, list));
    // The list belongs to the caller and comes from malloc, so it goes back with free, not delete.
    std::free(list);
    EXPECT_LT(GetTypeAttributes(kItemTypeHelpItem, &count, &list), 0);
}

// A module may bring types of its own; one of the engine's keeps what it has.
TEST(ItemTypes, TakeMoreAttributes) {
    const QXGuidType type = MakeGuid(0x11223344, 0x5566, 0x7788, 0x99AABBCCDDEEFF00);
    const QXGuidType isTarget = MakeGuid(0x4FA77805, 0x5C83, 0x4BA2, 0xAA76E2EF72969839);
    CTypeAttributes::AddTypeAttributes(type, 1, &isTarget);
    EXPECT_TRUE(CTypeAttributes::Has(type, kTypeIsTarget));
    // One of two bits isn't enough.
    EXPECT_FALSE(CTypeAttributes::Has(type, kTypeIsTarget | kTypeIsVI));
}

TEST(ItemIdentifiers, CompareByTypeItemNameAndNumber) {
    ItemIdentifier a(kItemTypeFolder, kItemTypeVI), b = a;
    EXPECT_EQ(CompareItemIdentifiers(a, b), 0);
    b.name = WideStrAlloc(L"main");
    // A missing name sorts before any given one.
    EXPECT_LT(CompareItemIdentifiers(a, b), 0);
    a.name = WideStrAlloc(L"MAIN");
    a.number = -1;
    // "MAIN" and "main" count as equal, so the number decides, and -1 is the smaller. The type
    // then outranks both: changing it alone turns the order round.
    EXPECT_LT(CompareItemIdentifiers(a, b), 0);
    a.type = kItemTypeDocument;
    EXPECT_GT(CompareItemIdentifiers(a, b), 0);
}

TEST(ItemIdentifiers, AreEnumerated) {
    std::vector<ItemIdentifier> three(3);
    for (int32_t i = 0; i < 3; i++) three[i].number = i;
    ItemIdentifier got[3];
    uint32_t fetched = 9;
    InterfaceRef<IEnumZDIM> items(NewItemEnumerator(three)), clone;
    EXPECT_EQ(items->Next(2, got, &fetched), 0);
    EXPECT_EQ(items->Clone(clone.Var()), 0);
    // One of three is left after the first two, so asking for two gives 1, the COM answer for
    // fewer than asked, with the count telling how many arrived.
    EXPECT_EQ(items->Next(2, got, &fetched), 1);
    EXPECT_EQ(fetched, 1u);
    EXPECT_EQ(got[0].number, 2);
    EXPECT_EQ(items->Skip(0), 0);
    EXPECT_EQ(items->Skip(1), 1);
    items.Reset();
    // The clone outlives its source and starts at the front, though it was made after two items
    // had been taken. The count may be null when one item is asked for.
    EXPECT_EQ(clone->Next(1, got, nullptr), 0);
    EXPECT_EQ(got[0].number, 0);

    items.Reset(NewItemEnumerator(three, ShortAnswer::kYes));
    // With kYes a short answer is a success: three items for five asked give 0. Only when nothing
    // is left does 1 come back. The array holds three, which is all that can arrive.
    EXPECT_EQ(items->Next(5, got, &fetched), 0);
    EXPECT_EQ(items->Next(1, got, &fetched), 1);
}

namespace {

struct Part : IqxProjectError, IpzMenuSite {
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {FaceOf<Part, IqxProjectError>(kIqxProjectErrorId),
                                                FaceOf<Part, IpzMenuSite>(kIpzMenuId), kNoMoreFaces};
        return map;
    }
    explicit Part(bool* ended) : ended(ended) {}
    // The flag is written on destruction, so it has to outlive each reference to the object.
    virtual ~Part() { *ended = true; }
    HResult RecordError(uint32_t) override { return 0; }
    HResult GetRecordedError(uint32_t*) override { return 0; }
    HResult AddCommand(CommandRecord*, IEnumZDIM*) override { return 0; }
    static constexpr InterfaceId kIpzMenuId = {{1, 2, 3, 4}};
    bool* ended;
};

}  // namespace

TEST(ComObject, AnswersAllItsFacesWithOneCount) {
    bool ended = false;
    IqxProjectError* first = NewComObject<Part>(&ended);
    auto* second = QueryFor<IpzMenuSite>(first, Part::kIpzMenuId);
    ASSERT_TRUE(second);
    // COM demands that IUnknown be the same pointer whichever interface is asked, as identity is
    // compared by it.
    const InterfaceRef<IUnknown> a(QueryFor<IUnknown>(first, kIUnknownId)), b(QueryFor<IUnknown>(second, kIUnknownId));
    EXPECT_EQ(a.Get(), b.Get());
    EXPECT_FALSE(QueryFor<IUnknown>(first, kIEnumZDIMId));
    first->Release();
    // One from creation, one for second, two for a and b make 4; first's release leaves 3 and this
    // call makes 4 again. After the two releases below, a and b still hold the object until the
    // test's end.
    EXPECT_EQ(second->AddRef(), 4u);
    second->Release();
    second->Release();
    EXPECT_FALSE(ended);
}

TEST(ComObject, IsCountedByItsOuterObject) {
    bool ended = false, outerEnded = false;
    IqxProjectError* outer = NewComObject<Part>(&outerEnded);
    auto* inner = new CZDComObject<Part>(&ended);
    // The inner object's own count is reached only through this pointer once an outer object is
    // set; the AddRef here keeps the inner one alive.
    IUnknown* own = inner->GetOwnUnknown();
    own->AddRef();
    inner->SetOuter(outer);
    // The call goes to the outer object, whose count rises from 1 to 2. The inner object's own
    // count stays at 1, so own->Release() below ends it.
    EXPECT_EQ(inner->AddRef(), 2u);
    const InterfaceRef<IUnknown> identity(QueryFor<IUnknown>(inner, kIUnknownId));
    const InterfaceRef<IUnknown> outerIdentity(QueryFor<IUnknown>(outer, kIUnknownId));
    EXPECT_EQ(identity.Get(), outerIdentity.Get());
    own->Release();
    EXPECT_TRUE(ended);
    outer->Release();
    // The references taken through inner were the outer object's: identity and outerIdentity still
    // hold it, and it ends with them after the last Release.
    EXPECT_FALSE(outerEnded);
    outer->Release();
}
