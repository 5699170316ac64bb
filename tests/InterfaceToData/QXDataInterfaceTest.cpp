/*
 * Checks what the data interfaces have in common: result codes, places in the function table,
 * answers to QueryInterface, equality, cloning and the counting of references. One small value of
 * each kind is wrapped by the factory, mostly as a reference to a local variable, so the test can
 * see whether a call reaches the caller's memory or a copy. Numbers are compared byte by byte, and
 * the tests of references end by checking that the counts are back where they began.
 */
#include <thread>

#include "DebugCapture.h"
#include "Interfaces.h"
#include "Texts.h"
#include "data/InterfaceToDataGenCodeCallbacks.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainer.h"
#include "tdcore/Values.h"

namespace {

// The two directions are no inverses of each other: 42 becomes 0x80004005, while 0x80004002
// becomes 42. The result 0 turns into error 1, so HResultToMgErr cannot be used to ask whether a
// call succeeded.
TEST(QXDataInterfaceTest, ResultCodes) {
    const struct {
        MgErr err;
        uint32_t result;
    } toResults[] = {{0, 0}, {1, 0x80070057}, {2, 0x8007000E}, {53, 0x80004001}, {1072, 0x80004001}, {42, 0x80004005}},
      toErrors[] = {{0, 1},         {42, 0x80004002}, {1184, 0x80000035}, {1179, 0xC0040006}, {1072, 0x80004001},
                    {1, 0x80004003}};
    for (const auto& c : toResults) EXPECT_EQ(static_cast<HResult>(c.result), MgErrToHResult(c.err));
    for (const auto& c : toErrors) EXPECT_EQ(c.err, HResultToMgErr(static_cast<HResult>(c.result)));
}

// Programs that were built elsewhere call by the position in the table.
template <class Result, class... Arguments>
Result CallSlot(void* object, int slot, Arguments... arguments) {
    // The object begins with a pointer to its table of functions. The entry is called with the
    // object as first argument, as a member function would be; the types of the arguments passed
    // form the signature, so they must match exactly.
    return reinterpret_cast<Result (*)(void*, Arguments...)>((*static_cast<void***>(object))[slot])(object,
                                                                                                    arguments...);
}

// The numbers are positions in the function table, so a virtual function added or moved before one
// of them makes the calls land elsewhere. Setting and getting the data pointer has a different
// place in each kind of interface, but the same two in the common base.
TEST(QXDataInterfaceTest, FunctionsKeepTheirPlaces) {
    int32_t number = 5, other = 6;
    uint8_t cluster[8] = {};
    LStrHandle text = nullptr;
    UHandle array = nullptr;
    // One dimension needs three words: pointer, size and stride.
    std::vector<uint64_t> view(3);
    const struct {
        TDImpPtr type;
        void *value, *elsewhere;
        int set, get;
    } cases[] = {
        {GetInt32TDR(), &number, &other, 10, 11},
        {GetBooleanTDR(), &number, &other, 10, 11},
        {GetStringTDR(), &text, &other, 26, 27},
        {GetInt32ArrayTDR(), &array, &other, 19, 25},
        {MakeSubArrayTD(1, GetInt32TDR()), view.data(), &other, 19, 25},
        {(MakeClusterTD() << GetInt32TDR()).Canonical(), cluster, &other, 12, 15},
    };
    for (const auto& c : cases) {
        const auto data = NewInterface(c.type, c.value, kRefer, false);
        EXPECT_EQ(c.value, CallSlot<void*>(data.Get(), c.get, false));
        // The other place does not hold a value of the right kind for most of these types. The
        // pointer is therefore only compared and is set back through the base before the object
        // goes.
        EXPECT_EQ(0, CallSlot<MgErr>(data.Get(), c.set, c.elsewhere));
        EXPECT_EQ(c.elsewhere, CallSlot<void*>(data.Get(), c.get, true));
        void* base;
        EXPECT_EQ(0, data->QueryInterface(kQXDataInterfaceBaseId, &base));
        EXPECT_EQ(c.elsewhere, CallSlot<void*>(base, 2, false));
        EXPECT_EQ(0, CallSlot<MgErr>(base, 3, c.value));
        // Asking for the base added no reference, so only the test's own is left.
        EXPECT_EQ(1u, RefCount(data.Get()));
    }
    const auto numbers = NewArray<int32_t>(GetInt32TDR(), {2, 3}, {1, 2, 3, 4, 5, 6});
    // The product of both sizes, 2 * 3. The argument is unsigned because its type becomes part of
    // the called signature.
    EXPECT_EQ(6u, CallSlot<uint64_t>(numbers.Get(), 21, 2u));
    const uint64_t row = 1, narrow[] = {2, 2};
    InterfaceRef<IQXArray> second;
    const uint64_t selectors[] = {row, IQXArray::kAll};
    EXPECT_EQ(0, CallSlot<MgErr>(numbers.Get(), 16, selectors, second.Var()));
    EXPECT_EQ((std::vector<int32_t>{4, 5, 6}), EltsOf<int32_t>(second.Get()));
    // This place is Resize and not Reshape: narrowing to 2 x 2 keeps the indices and leaves 1 2 4
    // 5, where Reshape would leave 1 2 3 4.
    EXPECT_EQ(0, CallSlot<MgErr>(numbers.Get(), 14, narrow));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 4, 5}), EltsOf<int32_t>(numbers.Get()));
}

TEST(QXDataInterfaceTest, EveryKindAnswersItsOwnInterfaces) {
    int32_t number = 5;
    uint8_t cluster[8] = {};
    LStrHandle text = nullptr;
    UHandle array = nullptr;
    const struct {
        TDImpPtr type;
        void* value;
        const InterfaceId& id;
    } cases[] = {{GetInt32TDR(), &number, IID_IQXInt32},
                 {GetBooleanTDR(), &number, IID_IQXBoolean},
                 {GetStringTDR(), &text, IID_IQXString},
                 {GetInt32ArrayTDR(), &array, IID_IQXArray},
                 {(MakeClusterTD() << GetInt32TDR()).Canonical(), cluster, IID_IQXCluster}};
    for (const auto& c : cases) {
        const auto data = NewInterface(c.type, c.value);
        for (const InterfaceId* id : {&IID_IUnknown, &IID_IQXData, &c.id}) {
            void* object = nullptr;
            EXPECT_EQ(0, data->QueryInterface(*id, &object));
            // Each id leads to the same pointer, so objects can be compared by address.
            EXPECT_EQ(data.Get(), object);
            // Gives back the reference that QueryInterface added; the one of the test remains.
            EXPECT_EQ(1u, data->Release());
        }
        void* object = nullptr;
        EXPECT_EQ(kHResultNoInterface, data->QueryInterface(IID_IQXPath, &object));
        EXPECT_EQ(kHResultBadArg, data->QueryInterface(IID_IQXData, nullptr));
        InterfaceRef<IQXTypeDescriptor> type;
        EXPECT_EQ(0, data->GetTypeDescriptor(type.Var()));
        // One reference is held here and one by the data object, so the descriptor is shared and
        // not made anew for the call.
        EXPECT_EQ(2u, RefCount(type.Get()));
        int32_t equal;
        EXPECT_EQ(0, data->Equals(data.Get(), &equal));
        EXPECT_TRUE(equal);
    }
}

// One object refers to the variable and the other holds a copy, yet they are equal. A 5 of another
// type is not equal, and comparing with null is an error instead of a plain no.
TEST(QXDataInterfaceTest, EqualsComparesTypesAndValues) {
    int32_t five = 5, six = 6;
    int16_t small = 5;
    const auto a = NewInterface(GetInt32TDR(), &five), b = NewInterface(GetInt32TDR(), &five, kCopyValue);
    int32_t equal = 7;
    EXPECT_EQ(0, a->Equals(b.Get(), &equal));
    EXPECT_TRUE(equal);
    EXPECT_EQ(0, a->Equals(NewInterface(GetInt32TDR(), &six).Get(), &equal));
    EXPECT_FALSE(equal);
    EXPECT_EQ(0, a->Equals(NewInterface(GetInt16TDR(), &small).Get(), &equal));
    EXPECT_FALSE(equal);
    EXPECT_EQ(1, a->Equals(nullptr, &equal));

    // Views are equal when what they show is, wherever it lies.
    int32_t numbers[] = {1, 2, 3, 1, 2, 4};
    const TDImpPtr viewType = MakeSubArrayTD(1, GetInt32TDR());
    ArraySpecifier first{reinterpret_cast<uint8_t*>(numbers), {{2, 4}}},
        second{reinterpret_cast<uint8_t*>(numbers + 3), {{2, 4}}};
    const auto x = NewInterface(viewType, &first, kRefer, false), y = NewInterface(viewType, &second, kRefer, false);
    EXPECT_EQ(0, x->Equals(y.Get(), &equal));
    EXPECT_TRUE(equal);
    // The objects refer to these specifiers, so the new size counts at once. The third elements, 3
    // and 4, now differ.
    first.dims[0].size = second.dims[0].size = 3;
    EXPECT_EQ(0, x->Equals(y.Get(), &equal));
    EXPECT_FALSE(equal);
}

// A copy of a cluster is refused with 2, a path with 1072, and a missing value or type with 1.
// After all these failures the result pointer is still null.
TEST(QXDataInterfaceTest, RefusesTypesAndCopiesOfClusters) {
    const DebugCapture debug;
    uint8_t data[8] = {};
    IQXData* object = nullptr;
    EXPECT_EQ(2, QXDataInterfaceFactoryFromTDR((MakeClusterTD() << GetInt32TDR()).Canonical(), data, kCopyValue, true,
                                               &object));
    EXPECT_TRUE(debug.Has(kDWarn, "clusterCode not implemented"));
    EXPECT_EQ(1072, QXDataInterfaceFactoryFromTDR(GetPathTDR(), data, kRefer, true, &object));
    EXPECT_EQ(1, QXDataInterfaceFactoryFromTDR(GetInt32TDR(), nullptr, kCopyValue, true, &object));
    EXPECT_EQ(1, QXDataInterfaceFactory(nullptr, data, kRefer, true, &object));
    EXPECT_EQ(nullptr, object);
}

// All kinds of numbers pass bit by bit, own or elsewhere.
template <class Interface>
void PassNumber(const TDImpPtr& type, const InterfaceId& id) {
    using Element = typename Interface::Element;
    Element value, other;
    // A NaN is not equal to itself, so the values are compared with memcmp here and below.
    std::memset(&value, 0xFF, sizeof value);  // NaNs among others
    std::memset(&other, 0x5A, sizeof other);
    const auto own = NewInterface<Interface>(type, &value, kCopyValue), shown = NewInterface<Interface>(type, &value);
    void* object = nullptr;
    EXPECT_EQ(0, shown->QueryInterface(id, &object));
    // Gives back the reference from QueryInterface at once; the pointer itself is not used.
    shown->Release();
    const Element before = shown->GetValue();
    EXPECT_EQ(0, std::memcmp(&before, &value, type.DataSize()));
    EXPECT_EQ(0, shown->SetValue(other));
    EXPECT_EQ(0, std::memcmp(&value, &other, type.DataSize()));
    // The object's own copy was taken before the write and must still have the old bytes.
    const Element copy = own->GetValue();
    EXPECT_EQ(0, std::memcmp(&copy, &before, type.DataSize()));
    EXPECT_EQ(sizeof(Element), type.DataSize());
}

TEST(QXNumericInterfaceTest, PassesAllKindsUnchanged) {
    PassNumber<IQXInt8>(GetInt8TDR(), IID_IQXInt8);
    PassNumber<IQXInt16>(GetInt16TDR(), IID_IQXInt16);
    PassNumber<IQXInt32>(GetInt32TDR(), IID_IQXInt32);
    PassNumber<IQXInt64>(GetInt64TDR(), IID_IQXInt64);
    PassNumber<IQXuInt8>(GetUInt8TDR(), IID_IQXuInt8);
    PassNumber<IQXuInt16>(GetUInt16TDR(), IID_IQXuInt16);
    PassNumber<IQXuInt32>(GetUInt32TDR(), IID_IQXuInt32);
    PassNumber<IQXuInt64>(GetUInt64TDR(), IID_IQXuInt64);
    PassNumber<IQXFloat32>(GetFloat32TDR(), IID_IQXFloat32);
    PassNumber<IQXFloat64>(GetFloat64TDR(), IID_IQXFloat64);
    PassNumber<IQXFloatExt>(GetFloatExtTDR(), IID_IQXFloatExt);
    PassNumber<IQXComplex64>(GetComplex64TDR(), IID_IQXComplex64);
    PassNumber<IQXComplex128>(GetComplex128TDR(), IID_IQXComplex128);
    PassNumber<IQXComplexExt>(GetComplexExtTDR(), IID_IQXComplexExt);
}

// The object that refers follows the variable from 5 to 6, while the clone keeps the 5 it was made
// with.
TEST(QXNumericInterfaceTest, CopiesStandAlone) {
    int32_t value = 5, other = 8;
    const auto shown = NewInterface<IQXInt32>(GetInt32TDR(), &value);
    InterfaceRef<IQXData> clone;
    EXPECT_EQ(0, shown->Clone(clone.Var()));
    value = 6;
    EXPECT_EQ(6, shown->GetValue());
    EXPECT_EQ(5, static_cast<IQXInt32*>(clone.Get())->GetValue());
    EXPECT_EQ(0, SetInterfaceDataPtr(shown.Get(), &other));
    EXPECT_EQ(8, shown->GetValue());
    const DebugCapture debug;
    // An object with a value of its own cannot be pointed elsewhere: the call fails and leaves a
    // warning.
    EXPECT_EQ(1, SetInterfaceDataPtr(clone.Get(), &other));
    EXPECT_TRUE(debug.Has(kDWarn, "Invalid call to SetInternalDataPtr for non-pointer interface"));
    EXPECT_EQ("InterfaceToData/QXNumericInterface", DebugCapture::Messages()[0].file);
    // A null pointer is accepted, but there is then no value to clone.
    EXPECT_EQ(0, SetInterfaceDataPtr(shown.Get(), nullptr));
    clone.Reset();
    EXPECT_EQ(1, shown->Clone(clone.Var()));
}

// The byte is not reduced to 0 or 1, so 2 stays 2, and of 0x101 only the low byte 1 is stored.
// Hence 2 and 1 are unequal although both mean true.
TEST(QXBooleanInterfaceTest, KeepsTheByte) {
    uint8_t value = 2;
    const auto own = NewInterface<IQXBoolean>(GetBooleanTDR(), &value, kCopyValue);
    const auto shown = NewInterface<IQXBoolean>(GetBooleanTDR(), &value);
    EXPECT_EQ(2, own->GetValue());
    EXPECT_EQ(0, shown->SetValue(0x101));
    EXPECT_EQ(1, value);
    int32_t equal;
    EXPECT_EQ(0, own->Equals(shown.Get(), &equal));
    EXPECT_FALSE(equal);
}

// References come and go on any thread.
TEST(QXDataInterfaceThreadTest, CountsReferences) {
    int32_t value = 5;
    const auto shown = NewInterface(GetInt32TDR(), &value);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            // Each round adds and drops a reference to the one shared object and clones it
            // meanwhile. The value is only read, so the counts are what the threads compete for.
            for (int k = 0; k < 1000; k++) {
                const auto reference = InterfaceRef<IQXData>::Share(shown.Get());
                InterfaceRef<IQXData> clone;
                if (reference->Clone(clone.Var()) || static_cast<IQXInt32*>(clone.Get())->GetValue() != 5)
                    ADD_FAILURE();
            }
        });
    for (std::thread& thread : threads) thread.join();
    // Counted after the threads have ended: a lost update would leave a number other than 1, or
    // other than 2 for the type descriptor below.
    EXPECT_EQ(1u, RefCount(shown.Get()));
    InterfaceRef<IQXTypeDescriptor> type;
    EXPECT_EQ(0, shown->GetTypeDescriptor(type.Var()));
    EXPECT_EQ(2u, RefCount(type.Get()));
}

// Arrays and views count as aggregates. A string does not, although it lies behind a handle, and
// an empty type pointer is answered with false.
TEST(QXDataInterfaceTest, AggregateTypes) {
    for (const TDImpPtr& type : {GetErrorIOTDR(), GetInt32ArrayTDR(), MakeSubArrayTD(1, GetInt32TDR())})
        EXPECT_TRUE(IsAggregateType(type));
    for (const TDImpPtr& type : {GetStringTDR(), GetInt32TDR(), TDImpPtr()}) EXPECT_FALSE(IsAggregateType(type));
}

}  // namespace
