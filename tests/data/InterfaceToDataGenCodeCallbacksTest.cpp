/*
 * Checks the callbacks through which generated code handles array and data interfaces: asking for
 * sizes and elements, resizing, copying to and from handles, and converting values of a data
 * space. Small arrays are made with known contents, a callback is run, and its return code is
 * compared along with what it left in the outputs. Outputs are often preset, so a value that was
 * cleared can be told from one that was not touched. Several cases also check who owns the result,
 * or whether it shares memory with its source.
 */
#include "data/InterfaceToDataGenCodeCallbacks.h"

#include "DebugCapture.h"
#include "InterfaceToData/ArrayInterface.h"
#include "InterfaceToData/IQXInterfaceToDataImplInterface.h"
#include "InterfaceToData/Interfaces.h"
#include "Texts.h"
#include "tdcore/TDContainer.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "typedesc/TDArrayInterface.h"

namespace {

using Sizes = std::vector<uint64_t>;

// The tests use a type's position in this list as its index in the map, so the order given here
// matters. The index that AddTD hands back is not looked at.
DSTM MapOf(const std::vector<TDImpPtr>& types) {
    DSTM map;
    uint32_t index;
    for (const TDImpPtr& type : types) EXPECT_EQ(0, map.AddTD(type, 0, &index));
    return map;
}

TEST(ArrayInterfaceCallbacksTest, AsksForSizesAndElements) {
    const auto numbers = NewArray<double>(GetFloat64TDR(), {3}, {1.5, 2.5, 3.5});
    const auto matrix = NewArray<double>(GetFloat64TDR(), {2, 3}, {});
    const auto small = NewArray<int32_t>(GetInt32TDR(), {3}, {1, 2, 3});
    uint32_t size = 7;
    // For the 2 by 3 matrix the number 1 is refused and the size keeps its 7, while 2 yields the
    // first size, 2. The number thus has to agree with the count of dimensions and does not pick
    // one of them. A null array has size 0 and is no error.
    EXPECT_EQ(1, GetArrayInterfaceDimSize(matrix.Get(), 1, &size));
    EXPECT_EQ(7u, size);
    EXPECT_EQ(0, GetArrayInterfaceDimSize(matrix.Get(), 2, &size));
    EXPECT_EQ(2u, size);
    EXPECT_EQ(0, GetArrayInterfaceDimSize(nullptr, 2, &size));
    EXPECT_EQ(0u, size);

    const struct {
        IQXArray* array;
        int32_t index;
        MgErr err;
        double element;
    } cases[] = {{numbers.Get(), 2, 0, 3.5}, {numbers.Get(), 3, 1, 0}, {numbers.Get(), -1, 1, 0},
                 {nullptr, 0, 0, 0},         {matrix.Get(), 0, 1, 0},  {small.Get(), 2, 1, 0}};
    // The element starts as 7, so a 0 shows that it was cleared. That happens for an index out of
    // range, a matrix and an array of int32, which return 1, and also for a null array, which
    // returns 0.
    for (const auto& c : cases) {
        IQXArray* slot = c.array;
        double element = 7;
        EXPECT_EQ(c.err, IndexArrayInterface(&slot, c.index, &element));
        EXPECT_EQ(c.element, element);
    }

    void* first = nullptr;
    uint8_t* second;
    EXPECT_EQ(0, GetArrayInterfaceDataPtr(numbers.Get(), &first));
    // Element 1 of an array of doubles lies 8 bytes behind the first, and both ways of asking must
    // agree on that.
    EXPECT_EQ(0, GetArrayElementAddress(numbers.Get(), Sizes{1}.data(), &second));
    EXPECT_EQ(static_cast<uint8_t*>(first) + 8, second);
    EXPECT_EQ(0, ArrayElementAddress(numbers.Get(), 1, Sizes{1}.data(), &second));
    EXPECT_EQ(static_cast<uint8_t*>(first) + 8, second);

    uint32_t nDims;
    int32_t* sizes = nullptr;
    EXPECT_EQ(0, GetArrayInterfaceDimSizes32(matrix.Get(), &nDims, &sizes));
    // The callback allocates the list of sizes and the caller has to free it, which this guard
    // does at the end of the test.
    const AutoDSPtr<int32_t> list(sizes);
    EXPECT_EQ((std::vector<int32_t>{2, 3}), std::vector<int32_t>(sizes, sizes + nDims));
    ArraySpecifier* specifier = nullptr;
    // One dimension is asked of an array that has two, so the call fails and leaves the pointer
    // null.
    EXPECT_EQ(1, GetArraySpecifierCopy(matrix.Get(), 1, &specifier));
    EXPECT_EQ(nullptr, specifier);
}

TEST(ArrayInterfaceCallbacksTest, ResizesArraysOfKnownAndUnknownElements) {
    // Sizes are passed as pointers to numbers, so a later change of count is what the next call
    // sees.
    int32_t count = 3, *at = &count;
    InterfaceRef<IQXArray> known = NewArray<int32_t>(GetInt32TDR(), {2}, {1, 2}), unknown;
    EXPECT_EQ(0, ResizeArrayInterface(4, nullptr, known.Var(), &at));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 0}), EltsOf<int32_t>(known.Get()));

    // The interface is still null, so the call makes an array from the element size of 12 bytes
    // alone, without a type.
    EXPECT_EQ(0, ResizeArrayInterface(12, nullptr, unknown.Var(), &at));
    void* data;
    EXPECT_EQ(0, GetArrayInterfaceDataPtr(unknown.Get(), &data));
    std::memcpy(data, "abcdefghijkl", 12);
    count = 40;
    EXPECT_EQ(0, ResizeArrayInterface(12, nullptr, unknown.Var(), &at));
    EXPECT_EQ(0, GetArrayInterfaceDataPtr(unknown.Get(), &data));
    // Growing from 3 to 40 elements must keep the first 12 bytes, and the bytes behind them must
    // be zero.
    EXPECT_EQ(0, std::memcmp(data, "abcdefghijkl\0\0\0\0", 16));
    EXPECT_EQ((Sizes{40}), SizesOf(unknown.Get()));
    EXPECT_EQ(42, unknown->Resize(Sizes{2}.data()));  // nobody says how large the elements are
    count = -1;
    EXPECT_EQ(1, ResizeArrayInterface(12, nullptr, unknown.Var(), &at));

    const DSTM types = MapOf({GetInt32TDR()});
    const auto like = NewArray<int32_t>(GetInt32TDR(), {4}, {});
    EXPECT_EQ(0, FlatArrayInterfaceResize(known.Var(), like.Get()));
    EXPECT_EQ((Sizes{4}), SizesOf(known.Get()));
    // Without a model array the target is emptied; with one it takes over the sizes of the model.
    // A model with two dimensions is refused for an array with one.
    EXPECT_EQ(0, ArrayInterfaceResizeDSTM(&types, 0, 1, known.Get(), nullptr));
    EXPECT_TRUE(known->IsEmpty());
    EXPECT_EQ(0, ArrayInterfaceResizeDSTM(&types, 0, 1, known.Get(), like.Get()));
    EXPECT_EQ((Sizes{4}), SizesOf(known.Get()));
    EXPECT_EQ(1, FlatArrayInterfaceResize(known.Var(), NewArray<int32_t>(GetInt32TDR(), {2, 2}, {}).Get()));

    // Two elements are added to the four that were there.
    EXPECT_EQ(0, InsertDefDataIntoArrayInterface(known.Var(), nullptr, -1, 1, 4, 4, 0, 0, 2));
    EXPECT_EQ((Sizes{6}), SizesOf(known.Get()));
}

TEST(ArrayInterfaceCallbacksTest, CopiesBetweenHandlesAndInterfaces) {
    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR());
    InterfaceRef<IQXArray> source = NewArray<LStrHandle>(GetStringTDR(), {1}, {});
    EXPECT_EQ(0, source->SetElement(Sizes{0}.data(), NewString("a").Get()));
    Value copy(texts);
    EXPECT_EQ(0, CopyArrayInterfaceToHandle(nullptr, source.Get(), static_cast<UHandle*>(copy.Data())));
    // Changing the source after the copy shows that the handle has its own string: it still says
    // "a".
    EXPECT_EQ(0, source->SetElement(Sizes{0}.data(), NewString("b").Get()));
    EXPECT_EQ("a", StrOf(*reinterpret_cast<LStrHandle*>(ArrayElts(texts, copy.As<UHandle>()))));
    EXPECT_EQ(0, CopyArrayHandleToInterface(nullptr, copy.As<UHandle>(), source.Var()));
    int32_t equal;
    EXPECT_EQ(0, source->Equals(NewInterface(texts, copy.Data()).Get(), &equal));
    EXPECT_TRUE(equal);

    const auto numbers = NewArray<int32_t>(GetInt32TDR(), {2}, {1, 2});
    UHandle* handle;
    EXPECT_EQ(0, GetInterfaceToDataImplInterface()->GetUHandleFromQXArrayHack(numbers.Get(), &handle));
    // Starting from a null interface, the copy has to create the array, which must then hold the
    // same numbers and, for doubles, be open to IndexArrayInterface.
    InterfaceRef<IQXArray> fresh;
    EXPECT_EQ(0, CopyArrayHandleToInterface(nullptr, *handle, fresh.Var()));
    void* data;
    EXPECT_EQ(0, GetArrayInterfaceDataPtr(fresh.Get(), &data));
    EXPECT_EQ(2, static_cast<int32_t*>(data)[1]);
    const auto reals = NewArray<double>(GetFloat64TDR(), {2}, {1.5, 2.5});
    EXPECT_EQ(0, GetInterfaceToDataImplInterface()->GetUHandleFromQXArrayHack(reals.Get(), &handle));
    InterfaceRef<IQXArray> freshReals;
    EXPECT_EQ(0, CopyArrayHandleToInterface(nullptr, *handle, freshReals.Var()));
    double element = 0;
    IQXArray* slot = freshReals.Get();
    EXPECT_EQ(0, IndexArrayInterface(&slot, 1, &element));
    EXPECT_EQ(2.5, element);

    // Must exist before the call below so that it catches the message. A subarray view is no array
    // of the kind the copy can take a handle from, so both routines return 42.
    const DebugCapture debug;
    uint64_t view[3] = {};
    const auto views = NewInterface<IQXArray>(MakeSubArrayTD(1, GetInt32TDR()), view, kRefer, false);
    EXPECT_EQ(42, CopyArrayInterfaceToHandle(nullptr, views.Get(), static_cast<UHandle*>(copy.Data())));
    EXPECT_TRUE(debug.Has(kDWarnInternal, "CopyArrayInterfaceToHandle : aSrcIn was not a CQXArray"));
    EXPECT_EQ(42, GetInterfaceToDataImplInterface()->GetUHandleFromQXArrayHack(views.Get(), &handle));
}

TEST(ArrayInterfaceCallbacksTest, NewArraysOfNumbersAreLikeThoseOfPrograms) {
    // Only the element size of 8 is given, yet the array must work as one of doubles:
    // IndexArrayInterface refuses other element types, as the int32 case further up shows.
    InterfaceRef<IQXArray> made;
    int32_t count = 3, *at = &count;
    ASSERT_EQ(0, ResizeArrayInterface(8, nullptr, made.Var(), &at));
    void* data;
    ASSERT_EQ(0, GetArrayInterfaceDataPtr(made.Get(), &data));
    const double values[] = {1.5, 2.5, 3.5};
    std::memcpy(data, values, sizeof values);
    double element = 0;
    IQXArray* slot = made.Get();
    EXPECT_EQ(0, IndexArrayInterface(&slot, 2, &element));
    EXPECT_EQ(3.5, element);
    Value copy(MakeArrayTD(1, GetFloat64TDR()));
    EXPECT_EQ(0, CopyArrayInterfaceToHandle(nullptr, made.Get(), static_cast<UHandle*>(copy.Data())));
    EXPECT_EQ(2.5, reinterpret_cast<const double*>(ArrayElts(copy.Type(), copy.As<UHandle>()))[1]);
}

TEST(DataInterfaceCallbacksTest, ValuesOfDataSpacesAsInterfacesAndBack) {
    const TDImpPtr cluster = (MakeClusterTD() << GetInt32TDR()).Canonical();
    const DSTM types = MapOf({GetInt16TDR(), GetStringTDR(), cluster, GetArrayInterfaceTDR()});
    int16_t number = 5, numbers[4] = {0, 1, 2, 3};
    IQXData* data = nullptr;
    // The interface refers to the number instead of copying it, so setting 6 through it changes
    // the variable.
    EXPECT_EQ(0, ConvertQXDataToInterface(&types, 0, &number, &data, 0));
    static_cast<IQXInt16*>(data)->SetValue(6);
    EXPECT_EQ(6, number);
    // Writes one int16 and leaves its neighbour alone. It also gives up the reference to the
    // interface, which is why data can be assigned anew without a release.
    EXPECT_EQ(0, ConvertInterfaceToQXData(data, numbers));
    EXPECT_EQ(6, numbers[0]);
    EXPECT_EQ(1, numbers[1]);

    // What the interface owns goes to the data space.
    LongText text;
    auto string = NewString("hello");
    // The extra reference is the one that the conversion uses up, so the count is back at 1. The
    // text must outlive the interface, which is released before it is read.
    string->AddRef();
    EXPECT_EQ(0, ConvertInterfaceToQXData(string.Get(), text.Var()));
    EXPECT_EQ(1u, RefCount(string.Get()));
    string.Reset();
    EXPECT_EQ("hello", text.Str());

    int32_t values[] = {1, 2};
    // Both calls succeed for the cluster, but the second number stays 2 instead of becoming 1, so
    // nothing is written to the target.
    EXPECT_EQ(0, ConvertQXDataToInterface(&types, 2, values, &data, 0));
    EXPECT_EQ(0, ConvertInterfaceToQXData(data, values + 1));
    EXPECT_EQ(2, values[1]);
    void* interface = nullptr;
    // Index 3 is an array interface, which this conversion refuses with 1072.
    EXPECT_EQ(1072, ConvertQXDataToInterface(&types, 3, &interface, &data, 0));
    EXPECT_EQ(1, ConvertInterfaceToQXData(nullptr, values));

    const DebugCapture debug;
    // A null address is accepted here and shows only on converting back, which returns 42 and
    // clears the target.
    EXPECT_EQ(0, ConvertQXDataToInterface(&types, 0, nullptr, &data, 0));
    EXPECT_EQ(42, ConvertInterfaceToQXData(data, numbers));
    EXPECT_EQ(0, numbers[0]);
    EXPECT_EQ(1, numbers[1]);  // no more is cleared than the value

    EXPECT_EQ(0, ConvertQXDataToInterface(&types, 0, &number, &data, 0));
    // The release sets the pointer to null, and a second call must accept that null.
    ReleaseDataInterface(&data);
    EXPECT_EQ(nullptr, data);
    ReleaseDataInterface(&data);
    EXPECT_EQ(1, SetInterfaceDataPtr(nullptr, values));
}

}  // namespace
