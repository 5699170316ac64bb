/*
 * Wraps type descriptors in interfaces and asks them for type codes, enum items, string lengths
 * and cluster elements. Tests mostly go through NewTypeInterface, and call
 * QXTypeDescInterfaceFactory directly where its refusal is what matters. Out variables start with
 * a value that isn't expected, or keep the one of the call before, which shows whether a call
 * wrote to them. Error numbers differ by cause: 1072 when no interface can be made, 42 when an
 * enum item or a name isn't found, and 1 for arguments such as a null pointer.
 */
#include "DebugCapture.h"
#include "Interfaces.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDRefnumImp.h"

namespace {

// An enum stored as uint16, with off = 0, slow = 1 and fast = 2. The items are set before
// Canonical is called, so that the type returned has them.
TDImpPtr Enumeration() {
    const TDImpPtr type = MakeNumericTD(kTCUInt16);
    TDWEnum items{TDEnumImpPtr(new TDEnumImp)};
    items << "off" << "slow" << "fast";
    EXPECT_EQ(0, type.SetEnum(items.Get()));
    return type.Canonical();
}

TEST(QXTypeInterfaceTest, EveryKindAnswersItsOwnInterfaces) {
    const struct {
        TDImpPtr type;
        uint16_t code;
        // The interface of the type's own kind. Enums and complex numbers count as numeric, and a
        // subarray answers as an array although its code is 79 rather than 64.
        const InterfaceId& id;
    } cases[] = {
        {GetBooleanTDR(), 33, IID_IQXBooleanTypeDescriptor},
        {GetInt8TDR(), 1, IID_IQXNumericTypeDescriptor},
        {GetComplexExtTDR(), 14, IID_IQXNumericTypeDescriptor},
        {Enumeration(), 22, IID_IQXNumericTypeDescriptor},
        {GetStringTDR(), 48, IID_IQXStringTypeDescriptor},
        {GetInt32ArrayTDR(), 64, IID_IQXArrayTypeDescriptor},
        {MakeSubArrayTD(2, GetInt32TDR()), 79, IID_IQXArrayTypeDescriptor},
        {GetErrorIOTDR(), 80, IID_IQXClusterTypeDescriptor},
    };
    for (const auto& c : cases) {
        const auto type = NewTypeInterface(c.type);
        uint16_t code;
        EXPECT_EQ(0, type->GetTypeCode(&code));
        EXPECT_EQ(c.code, code);
        // One object answers for all three ids, so the address must be the same each time. A
        // successful query adds a reference; that Release comes back to 1 shows that exactly one
        // was added.
        for (const InterfaceId* id : {&IID_IUnknown, &IID_IQXTypeDescriptor, &c.id}) {
            void* object = nullptr;
            EXPECT_EQ(0, type->QueryInterface(*id, &object));
            EXPECT_EQ(type.Get(), object);
            EXPECT_EQ(1u, type->Release());
        }
        // Starts as an address that isn't null, to show that a refused query leaves the pointer as
        // it was.
        void* object = &code;
        EXPECT_EQ(kHResultNoInterface, type->QueryInterface(IID_IQXData, &object));
        EXPECT_EQ(&code, object);
        EXPECT_EQ(1, type->QueryInterface(c.id, nullptr));
    }
}

TEST(QXTypeInterfaceTest, TypesWithoutAnInterface) {
    const struct {
        TDImpPtr type;
        // The code as text, since it is compared with the end of the warning. A null type is
        // reported as 255.
        const char* code;
    } cases[] = {{GetPathTDR(), "50"}, {TDImpPtr(), "255"}, {GetVoidTDR(), "0"}};
    for (const auto& c : cases) {
        // Has to exist before the factory runs to catch its warning, and is new for each case so
        // that an earlier warning can't satisfy the check.
        const DebugCapture debug;
        IQXTypeDescriptor* type = nullptr;
        EXPECT_EQ(1072, QXTypeDescInterfaceFactory(c.type, &type));
        EXPECT_EQ(nullptr, type);
        EXPECT_TRUE(
            debug.Has(kDWarnInternal, std::string("QXTypeDescInterfaceFactory : Undefined Type Code = ") + c.code));
    }
    EXPECT_EQ(1, QXTypeDescInterfaceFactory(GetInt8TDR(), nullptr));
}

TEST(QXTypeInterfaceTest, ComparesTypes) {
    // Two separate interfaces for one type, so that equality has to come from the types and not
    // from the objects' addresses.
    const auto a = NewTypeInterface(GetInt32TDR()), b = NewTypeInterface(GetInt32TDR()),
               other = NewTypeInterface(GetInt16TDR());
    uint32_t differences = 7;
    EXPECT_EQ(0, a->CompareType(b.Get(), &differences));
    EXPECT_EQ(0u, differences);
    EXPECT_EQ(0, a->CompareType(other.Get(), &differences));
    EXPECT_NE(0u, differences);
    EXPECT_EQ(1, a->CompareType(nullptr, &differences));
}

TEST(QXTypeInterfaceTest, Enumerations) {
    const auto type = NewTypeInterface<IQXNumericTypeDescriptor>(Enumeration());
    uint32_t value = 7;
    // An enum has no numeric kind: the call fails, yet it still sets the value from 7 to 0.
    EXPECT_EQ(1, type->GetNumericKind(&value));
    EXPECT_EQ(0u, value);
    EXPECT_TRUE(type->IsEnum());
    EXPECT_EQ(0, type->GetNumEnumItems(&value));
    EXPECT_EQ(3u, value);
    const char* text;
    uint64_t length;
    EXPECT_EQ(0, type->GetEnumItemName(1, &text, &length));
    EXPECT_EQ("slow", std::string(text, length));
    // The items have the numbers 0 to 2, so 3 is the first one that is missing.
    EXPECT_EQ(42, type->GetEnumItemName(3, &text, &length));
    InterfaceRef<IQXString> name;
    EXPECT_EQ(0, type->GetEnumItemNameString(2, name.Var()));
    EXPECT_EQ("fast", StrOf(name.Get()));
    EXPECT_EQ(0, type->GetEnumItemIndexFromString(name.Get(), &value));
    EXPECT_EQ(2u, value);
    // The whole name has to match, not just its start. A length of 0 on the next line is a wrong
    // argument and gives 1, not the 42 of an unknown name.
    EXPECT_EQ(42, type->GetEnumItemIndex("fas", 3, &value));
    EXPECT_EQ(1, type->GetEnumItemIndex("fast", 0, &value));

    const auto number = NewTypeInterface<IQXNumericTypeDescriptor>(GetFloat64TDR());
    EXPECT_EQ(0, number->GetNumericKind(&value));
    EXPECT_EQ(10u, value);
    EXPECT_FALSE(number->IsEnum());
    EXPECT_EQ(42, number->GetNumEnumItems(&value));
    EXPECT_EQ(42, number->GetEnumItemIndex("fast", 4, &value));
}

TEST(QXTypeInterfaceTest, LengthsOfStrings) {
    const struct {
        // A negative code such as -1 means any length and 12 means at most 12. With the top bit
        // set as well, 12 | INT32_MIN means exactly 12, and GetMaxLength leaves that bit out of
        // its answer.
        int32_t code;
        bool variable, bounded, fixed;
        uint64_t longest;
    } cases[] = {
        {-1, true, false, false, UINT64_MAX}, {12, false, true, false, 12}, {12 | INT32_MIN, false, false, true, 12}};
    for (const auto& c : cases) {
        const auto type = NewTypeInterface<IQXStringTypeDescriptor>(MakeStringTD(nullptr, c.code));
        EXPECT_EQ(c.variable, type->IsVariableLength());
        EXPECT_EQ(c.bounded, type->IsBoundedLength());
        EXPECT_EQ(c.fixed, type->IsFixedLength());
        uint64_t length;
        EXPECT_EQ(0, type->GetMaxLength(&length));
        EXPECT_EQ(c.longest, length);
    }
}

TEST(QXTypeInterfaceTest, ElementsOfClustersByNumberAndName) {
    const TDImpPtr inner = (MakeClusterTD("inner") << MakeNumericTD(kTCInt8, "a") << GetInt8TDR()).Canonical();
    // The elements are x, inner, an array that is also called x, and a path without a name.
    const TDImpPtr outer =
        (MakeClusterTD() << MakeNumericTD(kTCFloat64, "x") << inner << MakeArrayTD(1, inner, "x") << GetPathTDR())
            .Canonical();
    const auto type = NewTypeInterface<IQXClusterTypeDescriptor>(outer);
    uint32_t value;
    EXPECT_EQ(0, type->GetNumElements(&value));
    EXPECT_EQ(4u, value);
    EXPECT_EQ(0, type->GetTotalNumElements(&value));
    EXPECT_EQ(6u, value);

    // Of two elements with the same name the first is found, so "x" gives 0 and not 2. An empty
    // name finds the unnamed path at 3. The failed search for "inne" sets the index back to 0,
    // since the case before left 3 there.
    const struct {
        const char* name;
        MgErr err;
        uint32_t index;
    } cases[] = {{"inner", 0, 1}, {"x", 0, 0}, {"", 0, 3}, {"inne", 42, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.err, type->GetElementIndex(NewString(c.name).Get(), &value)) << c.name;
        EXPECT_EQ(c.index, value) << c.name;
    }
    InterfaceRef<IQXString> name;
    EXPECT_EQ(0, type->GetElementName(1, name.Var()));
    EXPECT_EQ("inner", StrOf(name.Get()));
    InterfaceRef<IQXTypeDescriptor> element;
    EXPECT_EQ(0, type->GetElementType(2, element.Var()));
    uint16_t code;
    element->GetTypeCode(&code);
    EXPECT_EQ(64, code);
    element.Reset();
    const DebugCapture debug;
    // The elements have the numbers 0 to 3. One past the end, the type gives the factory's 1072
    // while the name gives 1.
    EXPECT_EQ(1072, type->GetElementType(4, element.Var()));
    EXPECT_EQ(1, type->GetElementName(4, name.Var()));
}

}  // namespace
