/*
 * Exercises variants, holders of one typed value plus named attributes, mostly through the plain
 * QxVariant calls and here and there through the object's own methods. Values go in with a type
 * and come out converted, copied, compared, saved or loaded, and the numeric result of a call is
 * part of what is checked. Calls that may create, replace or drop the variant take the address of
 * its pointer, the others take the pointer itself, and Holder serves both. Several tests build
 * deep nests by swapping pointers, because the copying calls would go through the whole nest at
 * each level. The last two tests run random damage and random calls against the same rules.
 */
#include "tdcore/QxVariant.h"

#include <pthread.h>

#include "DebugCapture.h"
#include "Fuzz.h"
#include "TestClasses.h"
#include "Texts.h"
#include "Values.h"
#include "qxrt/Errors.h"
#include "qxrt/Paths.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDVariant.h"

namespace {

// Owns one variant, or none while the pointer is null. Ownership is moved by swapping the pointers
// inside, not by copying a Holder, since two holders of one pointer would both destroy it.
struct Holder {
    ~Holder() { QxVariantDestroy(variant); }
    // Gives the address of the pointer inside, so that &variant fits the calls that may create or
    // replace the variant. It hides the address of the Holder itself.
    QxVariant** operator&() { return &variant; }
    operator QxVariant*() const { return variant; }
    QxVariant* variant = nullptr;
};

// The types have to be running before a variant can be given one, so each test here goes through
// this fixture.
class QxVariantTest : public testing::Test {
protected:
    // Built before the body of a test and destroyed after it, so holders local to the body release
    // their values while the types are still there.
    StartTypes m_types;
};

TEST_F(QxVariantTest, HoldsACopyThatConverts) {
    Holder variant;
    double value = 2.5;
    ASSERT_EQ(0, QxVariantSetContents(&variant, &value, &GetFloat64TDR()));
    // Wiping the source shows that the variant keeps a copy: the 2.5 read below can only come from
    // the variant.
    value = 0;
    int32_t number = 0;
    EXPECT_EQ(0, QxVariantGetContents(variant, &value, &GetFloat64TDR()));
    EXPECT_EQ(0, QxVariantGetContents(variant, &number, &GetInt32TDR()));
    EXPECT_EQ(2.5, value);
    EXPECT_EQ(2, number);
    LStrHandle text = nullptr;
    // A number doesn't turn into a string: the call gives 91 and leaves the handle null, so there
    // is nothing to free.
    EXPECT_EQ(91, QxVariantGetContents(variant, &text, &GetStringTDR()));
    EXPECT_EQ(nullptr, text);

    Holder copy;
    ASSERT_EQ(0, QxVariantCopy(variant, &copy));
    EXPECT_EQ(0, QxVariantCompare(variant, copy));
    // Emptying the first variant must leave the copy's value alone, which the read through its
    // data pointer then proves.
    EXPECT_EQ(0, QxVariantSetToEmpty(&variant));
    EXPECT_TRUE(QxVariantIsEmpty(variant));
    EXPECT_EQ(2.5, *static_cast<double*>(QxVariantGetDataPtr(copy)));
}

TEST_F(QxVariantTest, AttributesKeepTheirTypes) {
    Holder variant;
    LongText text("V");
    EXPECT_EQ(0, QxVariantCStrSetStringAttr(&variant, "unit", text.Get()));
    EXPECT_EQ(0, QxVariantCStrSetDoubleAttr(&variant, "gain", 0.5));
    double gain = 0;
    EXPECT_EQ(0, QxVariantCStrGetDoubleAttr(&variant, "gain", &gain));
    EXPECT_EQ(0.5, gain);
    // A name that isn't there gives 90.
    EXPECT_EQ(90, QxVariantCStrGetDoubleAttr(&variant, "missing", &gain));
    // No value was ever set, but attributes alone are enough for a variant not to count as empty.
    EXPECT_FALSE(QxVariantIsEmpty(variant));

    Holder copy;
    ASSERT_EQ(0, QxVariantCopy(variant, &copy));
    LStrHandle unit = nullptr;
    EXPECT_EQ(0, QxVariantCStrGetStringAttr(&copy, "unit", &unit));
    // The string handed out belongs to the caller, so it needs an owner here.
    AutoDSHandle<LStrHandle> owner(unit);
    EXPECT_EQ("V", StrOf(unit));
    uint8_t found = 0;
    // With a null name all attributes go at once. As the copy has no value either, it is empty
    // afterwards.
    EXPECT_EQ(0, QxVariantAttributeDestroy(&copy, nullptr, &found));
    EXPECT_TRUE(QxVariantIsEmpty(copy));

    const DebugCapture capture;
    // The conversion to a plain pointer is spelled out because -> doesn't apply it to a Holder.
    static_cast<QxVariant*>(variant)->ReleaseContents();
    EXPECT_TRUE(capture.Messages().empty()) << "there is no value beside the attributes";
}

TEST_F(QxVariantTest, SavesItsTypeValueAndAttributes) {
    Holder variant;
    LongText text("inside");
    const LStrHandle value = text.Get();
    ASSERT_EQ(0, QxVariantSetContents(&variant, &value, &GetStringTDR()));
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(&variant, "n", 7));
    // Source and target are the same variant, so the string and the attribute must be taken over
    // before the old contents go. The saved form then covers both an inner and an outer variant.
    ASSERT_EQ(0, QxVariantSetVariant(&variant, variant));  // now in one of its own
    for (const uint32_t version : {kRunningVersion, 0x08208000u}) {
        const std::string saved = Saved(GetVariantTDR(), &variant, 1, version);
        Holder read;
        ASSERT_EQ(0, Load(GetVariantTDR(), saved, &read, 1, version)) << version;
        EXPECT_EQ(0, QxVariantCompare(variant, read));
        // Cuts the saved form at each length from 0 to one byte short. Each piece must be refused
        // with an error, which also means that no byte at the end is optional.
        for (size_t size = 0; size < saved.size(); size++) {
            Holder broken;
            EXPECT_NE(0, Load(GetVariantTDR(), saved.substr(0, size), &broken, 1, version)) << size;
        }
    }
}

// Builds 300 levels by hand. Saving them works, but loading stops with 116, so bytes from
// elsewhere can't drive the reader to any depth they like.
TEST_F(QxVariantTest, VariantsNestedTooDeepAreRefused) {
    Holder variant;
    for (int depth = 0; depth < 300; depth++) {
        Holder outer;
        ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&outer));
        // The value of the outer variant is itself a variant pointer, so its data is the place
        // where that pointer lies.
        auto** inner = static_cast<QxVariant**>(outer.variant->Data());
        // The first swap puts the nest so far inside the new outer variant, the second makes that
        // one the nest. What was inside it at first ends up in outer and is destroyed with it at
        // the end of the round.
        std::swap(*inner, variant.variant);
        std::swap(outer.variant, variant.variant);
    }
    const std::string saved = Saved(GetVariantTDR(), &variant);
    Holder read;
    EXPECT_EQ(116, Load(GetVariantTDR(), saved, &read));
}

// Variants that hold clusters with variants, and so on, in a thread with a small stack.
TEST_F(QxVariantTest, ReleasesWhatNestsDeeperThanTheStack) {
    // A cluster whose single element is a variant, so that each level passes through a cluster
    // before it reaches the next variant.
    const TDImpPtr type = (MakeClusterTD() << GetVariantTDR()).Canonical();
    QxVariant* deep = nullptr;
    for (int depth = 0; depth < 20000; depth++) {
        QxVariant *outer = QxVariant::Create(), *none = nullptr;
        // The cluster has one element, so the address of a single variant pointer serves as the
        // address of the cluster's data.
        ASSERT_EQ(0, outer->SetContents(&none, type));
        auto** const inner = static_cast<QxVariant**>(outer->Data());
        std::swap(*inner, deep);
        // After the swap, deep is whatever the new cluster held, not the nest. Deleting null does
        // nothing.
        delete deep;
        deep = outer;
    }
    pthread_attr_t small;
    pthread_attr_init(&small);
    // 1 MiB for 20000 levels leaves about 52 bytes for each, too little for a chain of nested
    // destructor calls. The release has to work without one stack frame per level.
    pthread_attr_setstacksize(&small, 1 << 20);
    pthread_t thread;
    // A lambda without captures turns into the plain function pointer that pthread_create takes.
    const auto release = [](void* variant) -> void* {
        delete static_cast<QxVariant*>(variant);
        return nullptr;
    };
    ASSERT_EQ(0, pthread_create(&thread, &small, release, deep));
    // The nest belongs to the thread from here on, and the test waits until it has been released
    // before the types are shut down.
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&small);
}

TEST_F(QxVariantTest, AVariantMayTakeOnWhatItHolds) {
    Holder variant;
    ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&variant));
    QxVariant* nested = nullptr;
    ASSERT_EQ(0, QxVariantGetDataPtrAsQxVariant(variant, &nested));
    // nested points into variant, so the attribute lands on the inner variant and not on the outer
    // one.
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(&nested, "n", 7));
    // The source lies inside the target and goes away with the target's old value. The copy has to
    // be complete before that value is released, and nested must not be used afterwards.
    ASSERT_EQ(0, QxVariantCopy(nested, &variant));
    // This is the type of the value that the inner variant came with. It tells that the inner one
    // took the place of the outer.
    EXPECT_EQ(kTCUInt32, QxVariantGetType(variant)->TypeCode());
    EXPECT_EQ(1u, variant.variant->GetAttributeCount());

    // The same for one of its attributes.
    ASSERT_EQ(0, QxVariantCopy(variant.variant->GetAttributes().at("n"), &variant));
    // The attribute's value has become the variant's own, and the attribute list that contained it
    // is gone.
    EXPECT_EQ(7, *static_cast<int32_t*>(QxVariantGetDataPtr(variant)));
    EXPECT_EQ(0u, variant.variant->GetAttributeCount());
}

// Any refnum serves as a generic one, but some have 8 bytes.
TEST_F(QxVariantTest, RefnumsOfAnotherSizeAreRefused) {
    const TDImpPtr generic = NewRefnumTDOfKind(kRefnumGeneric).Canonical(),
                   tevrin = NewRefnumTDOfKind(kRefnumTevrin).Canonical();
    ASSERT_EQ(4u, generic.DataSize());
    ASSERT_EQ(8u, tevrin.DataSize());
    // Puts the refnum in front of an int32, so that its size also shifts the element after it. The
    // check must look inside clusters and not only at the outermost type.
    const auto inside = [](const TDImpPtr& type) { return (MakeClusterTD() << type << GetInt32TDR()).Canonical(); };
    for (const auto& [from, to] :
         {std::pair{generic, tevrin}, std::pair{tevrin, generic}, std::pair{inside(generic), inside(tevrin)}}) {
        Value value(from), read(to);
        Holder variant;
        ASSERT_EQ(0, QxVariantSetContents(&variant, value.Data(), &from));
        // Copying between 4 and 8 bytes would read or write past one of the two values, so the
        // call must refuse in both directions.
        EXPECT_EQ(1, QxVariantGetContents(variant, read.Data(), &to));
        // The variant still has the block made for the type it held before. From generic to tevrin
        // that block has 4 bytes and the new value needs 8, so it can't simply be used again.
        ASSERT_EQ(0, QxVariantSetContents(&variant, read.Data(), &to)) << "the block may be too small";
    }
}

TEST_F(QxVariantTest, VariantsInVariantsEndTheCopyAndNotTheStack) {
    // Deep enough that walks with a call for each level must stop by themselves. They end with an
    // error that the caller can handle, where running out of stack would end the process.
    constexpr int kDeep = 60000;
    Holder variant, copy;
    for (int depth = 0; depth < kDeep; depth++) {
        Holder outer;
        ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&outer));
        // Hangs the nest into the new variant without copying it. A copy in each round would cost
        // time that grows with the square of the depth, and would fail before the end.
        std::swap(*static_cast<QxVariant**>(outer.variant->Data()), variant.variant);
        std::swap(outer.variant, variant.variant);
    }
    EXPECT_EQ(kErrNoMemory, QxVariantCopy(variant, &copy));
    MgErr err = kErrNone;
    // The bytes are of no use here, only the error that saving reports through the last argument.
    Saved(GetVariantTDR(), &variant, 1, kRunningVersion, &err);
    EXPECT_EQ(kErrNoMemory, err);
    // Comparing and verifying have no such limit to report: at the same depth they must give their
    // normal answers.
    EXPECT_EQ(0, QxVariantCompare(variant, variant));
    EXPECT_EQ(0u, GetVariantTDR().VerifyData(&variant));
    Path path = nullptr;
    EXPECT_EQ(kErrNoMemory, QxVariantGetContents(variant, &path, &GetPathTDR()));
    // The failed call may or may not have made a path, so whatever is there is disposed of.
    FDestroyPath(&path);
}

TEST_F(QxVariantTest, AnyValueTakesThePlaceOfAnyOther) {
    Holder variant;
    ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&variant));
    LongText text("abc");
    const LStrHandle value = text.Get();
    // Converting to the variant type replaces the contents, type included. The variant inside is
    // not the target, and the result is a variant of type string.
    ASSERT_EQ(0, GetStringTDR().CopyDataConvert(GetVariantTDR(), &value, &variant, 1));
    ASSERT_TRUE(QxVariantGetType(variant)->IsString());
    EXPECT_EQ("abc", StrOf(*static_cast<LStrHandle*>(QxVariantGetDataPtr(variant))));
}

TEST_F(QxVariantTest, TypesWithoutDataSurviveSaving) {
    Holder variant, read;
    // An empty cluster has no bytes to point at, so a null pointer is given with its type. Loading
    // must bring the type back although no data stands for it.
    ASSERT_EQ(0, QxVariantSetContents(&variant, nullptr, &GetEmptyClusterTDR()));
    ASSERT_EQ(0, Load(GetVariantTDR(), Saved(GetVariantTDR(), &variant), &read));
    EXPECT_TRUE(QxVariantGetType(read)->IsCluster());
}

TEST_F(QxVariantTest, TheHeaderOfSavedFormsTellsWhatItIs) {
    Holder empty;
    // What follows the header in the form of an empty variant. The length is given because the
    // text has zero bytes, at the first of which a plain literal would end.
    const std::string body("\0\0\0\1\0\4\0\0\0\1\0\0\0\0\0\0", 16);
    EXPECT_EQ(std::string("\x22\x30\x80\0", 4) + body, Saved(GetVariantTDR(), &empty));
    // The first four bytes are a version or, in old forms, a size. A version just above the
    // running one gives 122, while the older 0x08208003 is accepted by the same reader.
    const struct {
        uint32_t header, reader;
        MgErr expected;
    } cases[] = {
        {0x22308000, kRunningVersion, 0},
        {0x08208003, kRunningVersion, 0},
        {0x22308001, kRunningVersion, 122},
        {0x00000003, kRunningVersion, 74},  // a size that is too small
    };
    for (const auto& c : cases) {
        Holder read;
        std::string saved = body;
        // Puts the lowest byte in front first and the higher ones before it, so the highest comes
        // to stand first: 0x08208003 becomes 08 20 80 03.
        for (int shift = 0; shift < 32; shift += 8) saved.insert(saved.begin(), static_cast<char>(c.header >> shift));
        EXPECT_EQ(c.expected, Load(GetVariantTDR(), saved, &read, 1, c.reader)) << c.header;
        // Holds for the cases that load as well: an empty variant is read as null, and a failure
        // leaves nothing behind.
        EXPECT_EQ(nullptr, read);
    }
}

TEST_F(QxVariantTest, OldFormsBeginWithTheirSize) {
    constexpr uint32_t kOld = 0x08002183;
    Holder variant;
    for (int depth = 0; depth < 40; depth++) {  // each size is worked out without those inside
        Holder outer;
        ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&outer));
        std::swap(*static_cast<QxVariant**>(outer.variant->Data()), variant.variant);
        std::swap(outer.variant, variant.variant);
    }
    const std::string saved = Saved(GetVariantTDR(), &variant, 1, kOld);
    // The size worked out beforehand must agree with the bytes really written, as it goes out
    // before them.
    EXPECT_EQ(saved.size(), QxVariantFlattenedSize(variant, kOld));
    // The size takes four bytes, highest first, and counts itself. Only the lower two are worked
    // out here, which is enough while the form is shorter than 65536 bytes: 0x0123 would be 0, 0,
    // 1, 0x23.
    EXPECT_EQ(std::string({0, 0, static_cast<char>(saved.size() >> 8), static_cast<char>(saved.size())}),
              saved.substr(0, 4));
    Holder read;
    ASSERT_EQ(0, Load(GetVariantTDR(), saved, &read, 1, kOld));
    EXPECT_EQ(0, QxVariantCompare(variant, read));
}

TEST_F(QxVariantTest, CompiledCodeLoadsNoClasses) {
    Holder variant, read;
    // The array gets no data and so has no elements. Whether reading is refused depends on the
    // class in the type alone, not on an instance.
    const TDImpPtr type = MakeArrayTD(1, GetRootUDClassInstTD());
    ASSERT_EQ(0, QxVariantSetContents(&variant, nullptr, &type));
    const std::string saved = Saved(GetVariantTDR(), &variant);
    // The same bytes load without the flag and give kErrNotInstantiable with it. The second round
    // reads into the variant that the first one filled.
    for (const uint32_t flags : {0u, uint32_t{QXDataReader::kUnflattenFromString}}) {
        MemInputBuf in(saved.data(), saved.size());
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer(), flags);
        EXPECT_EQ(flags ? MgErr{kErrNotInstantiable} : 0, QxVariantReadFlattened(reader, &read));
    }
}

TEST_F(QxVariantTest, NullIsAnEmptyVariant) {
    int32_t number = 5;
    EXPECT_EQ(0, QxVariantGetContents(nullptr, nullptr, nullptr));
    // An empty variant can't give a number. The call reports 42 but still writes the target, so
    // the 5 becomes 0 and no old value is taken for the result.
    EXPECT_EQ(42, QxVariantGetContents(nullptr, &number, &GetInt32TDR()));
    EXPECT_EQ(0, number);
    Holder variant;
    EXPECT_EQ(0, QxVariantSetContents(&variant, nullptr, nullptr));
    EXPECT_EQ(nullptr, variant);
    // This call gets the pointer and not its address, so it has no means of making a variant and
    // refuses null with 1.
    EXPECT_EQ(1, QxVariantSetI32(variant, 3));
    EXPECT_EQ(90, QxVariantCStrGetI32Attr(&variant, "n", &number));
    ASSERT_NE(nullptr, variant);  // asking makes it
    EXPECT_EQ(0, QxVariantSetI32(variant, 3));
    number = 7;
    EXPECT_EQ(0, QxVariantSetContents(&variant, &number, nullptr));  // of the type that it has
    EXPECT_EQ(7, *static_cast<int32_t*>(QxVariantGetDataPtr(variant)));
    // An attribute must have a name; the empty one is refused.
    EXPECT_EQ(1, QxVariantCStrSetI32Attr(&variant, "", 1));
    // The variant becomes an attribute of itself, so its value has to be copied before its
    // attribute list changes.
    EXPECT_EQ(0, QxVariantPStrSetQxVariantAttr(&variant, ShortText("v"), variant));  // a copy of its value
    Holder value;
    EXPECT_EQ(0, QxVariantPStrGetQxVariantAttr(&variant, ShortText("v"), &value));
    EXPECT_EQ(kTCInt32, QxVariantGetType(value)->TypeCode());
    // Copying null over a variant brings the holder back to null and doesn't just empty the
    // variant.
    EXPECT_EQ(0, QxVariantCopy(nullptr, &variant));
    EXPECT_EQ(nullptr, variant);
}

TEST_F(QxVariantTest, ViewsAreStoredAsWhatTheyView) {
    Holder variant;
    LongText text("abcd");
    // Views the characters from index 1 on, two of them, without owning them: "bc" out of "abcd".
    // The variant must store a string of its own, since text can go away at any time.
    const SubStringRec part{(*text)->str + 1, 2, 1};
    ASSERT_EQ(0, QxVariantSetContents(&variant, &part, &GetSubStringTDR()));
    ASSERT_TRUE(QxVariantGetType(variant)->IsString());
    EXPECT_EQ("bc", StrOf(*static_cast<LStrHandle*>(QxVariantGetDataPtr(variant))));

    QXLocalArray numbers(kTCInt16);
    const int16_t source[] = {1, 2, 3, 4};
    ASSERT_EQ(0, numbers.SetNumericArray(kTCInt16, source, 4));
    // Laid out the way a view on a one-dimensional array is: the first element, then the number of
    // elements and the step in bytes. Two elements 4 bytes apart, starting at the 2, are the 2 and
    // the 4.
    struct {
        void* data;
        SubArrayDim dim;
    } view{numbers.Element(1).data, {2, 4}};  // every second one
    const TDImpPtr viewType = GetSliceTDR(numbers.type);
    ASSERT_EQ(0, QxVariantSetContents(&variant, &view, &viewType));
    // The saved array has a count of 2 and then only the viewed numbers, so the step is gone and
    // the elements lie side by side.
    EXPECT_EQ(std::string("\0\0\0\2\0\2\0\4", 8), Saved(*QxVariantGetType(variant), QxVariantGetDataPtr(variant)));
}

TEST_F(QxVariantTest, TypesInsideTakeTheContext) {
    const TDImpPtr cluster = (MakeClusterTD() << GetVariantTDR()).Canonical();
    constexpr uint32_t kIgnoreContext = 0x40;
    for (const uint32_t flags : {0u, kIgnoreContext}) {
        Holder variant;
        // The context is given for the whole type, yet it must reach the element inside the
        // cluster, unless the flag says to ignore it.
        ASSERT_EQ(0, QxVariant::SetTypedValueInHolder(nullptr, cluster, &variant, flags, 0x1A2B));
        EXPECT_EQ(flags ? 0u : 0x1A2Bu, GetEltTDR(*QxVariantGetType(variant), 0)->GetContext());
    }
}

TEST_F(QxVariantTest, WhatAnInstanceReallyIsDecides) {
    TestClasses classes;
    // The values go in under the type of A each time, so only the instance itself can tell the two
    // rounds apart.
    const TDImpPtr &a = classes.A()->InstanceTD(), &b = classes.B()->InstanceTD();
    Holder variant;
    for (TestClass* udClass : {classes.B(), classes.A()}) {
        UDClassInst* value = classes.New(udClass);
        ASSERT_EQ(0, QxVariantSwapContents(&variant, &value, &a));
        // After the swap, value has what the variant gave up. In the second round that is the
        // instance of B from the first, and it has to be released here.
        a.DeflateDataEx(&value, true);
        // A null target only asks whether the value can be had as a B. It can when the instance is
        // one, and gives 91 when it is just an A.
        EXPECT_EQ(udClass == classes.B() ? 0 : 91, variant.variant->GetContents(nullptr, b));
    }
}

TEST_F(QxVariantTest, FailedReadingKeepsTheAttributes) {
    Holder variant;
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(&variant, "n", 7));
    ASSERT_EQ(0, QxVariantSetUI32(variant, 1));
    const std::string saved = Saved(GetVariantTDR(), &variant);
    // One byte is missing at the end, and the target is the variant that was saved. Its old value
    // is lost and its type becomes void, but the attribute it had before stays.
    EXPECT_NE(0, Load(GetVariantTDR(), saved.substr(0, saved.size() - 1), &variant));
    EXPECT_TRUE(QxVariantGetType(variant)->IsVoid());
    EXPECT_EQ(1u, variant.variant->GetAttributeCount());
}

// Types that differ by names alone are one; others stand on the same side of all of them, else the order runs in
// circles.
TEST_F(QxVariantTest, NamesOfTypesDontCountInTheOrder) {
    const auto cluster = [](const TDImpPtr& element) { return (MakeClusterTD() << element).Canonical(); };
    // The names are chosen so that "m" lies between "a" and "z". If names counted, a would be less
    // than m and m less than z, while the values 2 and 1 put a after z: a circle.
    const TDImpPtr numbers = cluster(Named(GetInt32TDR(), "a")), others = cluster(Named(GetInt32TDR(), "z")),
                   texts = cluster(Named(GetStringTDR(), "m"));
    int32_t one = 1, two = 2;
    // Four cleared bytes are a string with a length of 0.
    AutoDSHandle<> text(DSNewHClr(4));
    LStrHandle textValue = reinterpret_cast<LStrHandle>(text.Get());
    Holder a, z, m;
    ASSERT_EQ(0, QxVariantSetContents(&a, &two, &numbers));
    ASSERT_EQ(0, QxVariantSetContents(&z, &one, &others));
    ASSERT_EQ(0, QxVariantSetContents(&m, &textValue, &texts));
    // The clusters differ in the name of their element only, so the values decide: 2 is greater
    // than 1.
    EXPECT_EQ(1, QxVariantCompare(a, z));
    EXPECT_EQ(QxVariantCompare(a, m), QxVariantCompare(z, m));
    // Exchanging the two sides must turn the sign, or sorting with this comparison has no fixed
    // result.
    EXPECT_EQ(-QxVariantCompare(a, m), QxVariantCompare(m, z));
}

TEST_F(QxVariantTest, ListsOfAttributes) {
    Holder variant;
    for (const char* name : {"B", "a", "ab", "A"}) ASSERT_EQ(0, QxVariantCStrSetI32Attr(&variant, name, 1));
    UHandle names = nullptr, values = nullptr;
    ASSERT_EQ(0, QxVariantGetAllAttributes(variant, &names, &values));
    // The elements are pointers and start at a multiple of 8, so four unused bytes follow the four
    // of the count.
    const auto* texts = reinterpret_cast<LStrHandle*>(*names + 8);
    const std::string all = StrOf(texts[0]) + " " + StrOf(texts[1]) + " " + StrOf(texts[2]) + " " + StrOf(texts[3]);
    // Names come in the order of their bytes and not as they were added: capitals before small
    // letters, and "a" before the longer "ab".
    EXPECT_EQ("A B a ab", all);
    EXPECT_EQ(4, *reinterpret_cast<int32_t*>(*values));
    // Empty arrays: those with elements go, those without stay.
    AutoDSHandle<> none(DSNewHClr(8));
    // A second pointer to the same block, to see whether the call changes it while none still owns
    // the block.
    UHandle stays = none.Get();
    ASSERT_EQ(0, QxVariantGetAllAttributes(nullptr, &names, &values));
    ASSERT_EQ(0, QxVariantGetAllAttributes(nullptr, &stays, nullptr));
    EXPECT_EQ(nullptr, names);
    EXPECT_EQ(nullptr, values);
    EXPECT_EQ(none.Get(), stays);
    // A null here would mean that the call has freed the block, so none must give it up and not
    // free it again.
    if (!stays) none.Release();
}

TEST_F(QxVariantTest, OrderAndHash) {
    // Each is less than the next.
    Holder ordered[5];
    // The setters for plain values take the pointer only, so the variant must exist before the
    // first of them is called.
    QxVariantAllocateIfNeeded(&ordered[0]);
    QxVariantSetUI32(ordered[0], 1);
    QxVariantCopy(ordered[0], &ordered[1]);
    QxVariantSetUI32(ordered[1], 2);
    for (int i = 2; i < 5; i++) {
        QxVariantCopy(ordered[1], &ordered[i]);
        // The elements are now 1, 2, 2 with a=2, 2 with a=3, and 2 with ab=4. So the value counts
        // first, having no attributes is less than having some, and then the attributes decide.
        QxVariantCStrSetI32Attr(&ordered[i], i == 4 ? "ab" : "a", i);
    }
    // Compares each pair in both directions and each element with itself. The expected sign comes
    // from the positions: for i = 3 and j = 1 it is 1 - 0 = 1.
    for (int i = 0; i < 5; i++)
        for (int j = 0; j < 5; j++)
            EXPECT_EQ((i > j) - (i < j), QxVariantCompare(ordered[i], ordered[j])) << i << " " << j;
    EXPECT_EQ(0, QxVariantCompare(nullptr, nullptr));

    Holder empty;
    QxVariantAllocateIfNeeded(&empty);
    // A variant that exists but has neither value nor attributes is the same as null.
    EXPECT_TRUE(QxVariant::IsEqual(nullptr, empty));
    EXPECT_FALSE(QxVariant::IsEqual(nullptr, ordered[0]));
    // Value and attribute value are made equal to those of ordered[3], so only the name "x"
    // against "a" is left to tell them apart.
    QxVariantCStrSetI32Attr(&empty, "x", 3);
    QxVariantSetUI32(empty, 2);
    EXPECT_FALSE(QxVariant::IsEqual(empty, ordered[3])) << "another name";
    QxVariantCopy(ordered[3], &empty);
    EXPECT_TRUE(QxVariant::IsEqual(empty, ordered[3]));
    uint64_t blocks = 0, bytes = 0;
    QxVariantGetCompleteDataSize(empty, &blocks, &bytes);
    EXPECT_EQ(2u, blocks);
    LongText text("ab");
    // The variant takes the handle over, so text has to let go of it.
    QxVariantSetLStr(ordered[0], text.Release());
    EXPECT_EQ(0xA0u, QxVariant::ComputeHash(ordered[0]));
}

TEST_F(QxVariantTest, PlainAccessorsKeepTheType) {
    Holder variant;
    QxVariantAllocateIfNeeded(&variant);
    // Refers to the variant object and not to the holder, so the calls below that get &variant
    // must keep that object and only change what it holds.
    IFlexData& flex = *variant.variant;
    QxVariantSetDBL(variant, 1);
    // Set through the interface, the number is converted to the type already there: the 7 is
    // stored as the double 7.0. The QxVariantSet calls in this test bring their own type with
    // them.
    EXPECT_EQ(0, flex.SetI32(7));
    EXPECT_EQ(7.0, *static_cast<double*>(QxVariantGetDataPtr(variant)));
    QxVariantSetBool(variant, 0);
    // 256 has a low byte of 0, so cutting it to a byte would make it false. Anything but zero must
    // be stored as 1.
    EXPECT_EQ(0, flex.SetBool(256));
    uint8_t byte = 0;
    EXPECT_EQ(0, flex.GetBoolByte(&byte));
    EXPECT_EQ(1, byte);

    const TDWFixedPoint format = MakeFixedPointTD();
    format->SetEncoding(true, 16, 8);
    const TDImpPtr fixed = format.Canonical();
    ASSERT_EQ(0, QxVariantSetContents(&variant, nullptr, &fixed));
    double number = 0;
    EXPECT_EQ(0, flex.SetDouble(2.5));
    EXPECT_EQ(0, flex.GetDouble(&number));
    EXPECT_EQ(2.5, number);
    EXPECT_TRUE(QxVariantGetType(variant)->IsFixedPoint());

    ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&variant));
    // The value is a variant again, and both setter and getter reach through it: the -3 written as
    // 64 bits comes back as 32.
    EXPECT_EQ(0, flex.SetI64(-3));
    int32_t small = 0;
    EXPECT_EQ(0, flex.GetI32(&small));
    EXPECT_EQ(-3, small);

    LongText text("abc");
    QxVariantSetLStr(variant, text.Release());
    float real = 1, imaginary = 1;
    // A string has no complex number in it. The call fails, and both parts, which were 1, are
    // cleared.
    EXPECT_EQ(8383, flex.GetComplexSingle(&real, &imaginary));
    EXPECT_EQ(0, real + imaginary);
    EXPECT_EQ(0, flex.ValidateStringAccess1(nullptr));

    QxVariant other;
    EXPECT_EQ(0, other.AssignFrom(&flex));
    EXPECT_EQ(0, QxVariantCompare(&other, variant));
    DebugCapture messages;
    EXPECT_EQ(0, flex.EndTransaction());
    // Ending a transaction that was never begun succeeds for the caller but leaves one debug
    // message.
    EXPECT_EQ(1u, DebugCapture::Messages().size());

    const TDImpPtr grid = MakeArrayTD(2, GetInt8TDR()).Canonical();
    ASSERT_EQ(0, QxVariantSetContents(&variant, nullptr, &grid));
    EXPECT_EQ(2, flex.GetArrayRank());
    // Set without data, the array has two dimensions of size 0. Only 0 and 1 are valid dimension
    // numbers, and those on either side give -1 instead of a size.
    EXPECT_EQ(0, flex.GetArrayDimSize(1));
    EXPECT_EQ(-1, flex.GetArrayDimSize(2));
    EXPECT_EQ(-1, flex.GetArrayDimSize(-1));
}

TEST_F(QxVariantTest, FuzzedSavedFormsDoNoHarm) {
    Holder variant;
    LongText text("text");
    ASSERT_EQ(0, QxVariantSetContents(&variant, text.Var(), &GetStringTDR()));
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(&variant, "a", 7));
    // Puts the variant into itself, so that the damage can hit a nested variant, its attribute and
    // the types of both.
    ASSERT_EQ(0, QxVariantSetVariant(&variant, variant));
    ASSERT_EQ(0, QxVariantCStrSetStringAttr(&variant, "b", text.Get()));
    for (const uint32_t version : {kRunningVersion, 0x08208000u}) {
        const std::string sound = Saved(GetVariantTDR(), &variant, 1, version);
        uint32_t read = 0;
        const uint32_t forms = Fuzz(1000, [&](FuzzRandom& random) {
            const std::string bytes = Damaged(sound, random);
            Holder back;
            // Being refused is a good result for damaged bytes. The checks below are only for
            // those that still load.
            if (Load(GetVariantTDR(), bytes, &back, 1, version)) return;
            read++;
            MgErr err;
            const std::string again = Saved(GetVariantTDR(), &back, 1, version, &err);
            Holder third;
            // What was read may be impossible to save, but if saving reports no error, its bytes
            // must load again.
            EXPECT_TRUE(err || !Load(GetVariantTDR(), again, &third, 1, version));
        });
        // More than one form in twenty has to load, or the checks above would hardly run: for 1000
        // forms that is at least 51.
        EXPECT_GT(read, forms / 20);
    }
}

// Whatever is done to variants that hold each other's values, their own included, they stay whole.
TEST_F(QxVariantTest, FuzzedCallsKeepVariantsWhole) {
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 16, 8);
    const TDImpPtr types[] = {GetInt8TDR(),
                              GetFloat64TDR(),
                              GetComplexExtTDR(),
                              GetBooleanTDR(),
                              GetStringTDR(),
                              GetPathTDR(),
                              GetVariantTDR(),
                              GetVoidTDR(),
                              fixed.Canonical(),
                              MakeArrayTD(2, GetStringTDR()),
                              MakeSetTD(GetInt16TDR()),
                              (MakeClusterTD() << GetStringTDR() << GetVariantTDR() << GetInt16TDR()).Canonical()};
    Fuzz(300, [&](FuzzRandom& random) {
        Holder variants[3];
        // The empty name is no valid attribute name. Calls with it must fail without harm to the
        // variant.
        const char* const names[] = {"a", "b", ""};
        // One of the variants, or what it holds inside or as an attribute.
        const auto any = [&] {
            const QxVariant* variant = variants[random() % 3];
            // Goes one level deeper with a chance of one in three each time, so most picks stay
            // near the top. The pointer is only borrowed and may lie inside the variant that the
            // next call changes.
            while (variant && random() % 3 == 0) {
                QxVariant* nested = nullptr;
                if (variant->GetAttributeCount() && random() % 2)
                    variant = variant->GetAttributes().begin()->second;
                else if (!QxVariantGetDataPtrAsQxVariant(variant, &nested))
                    variant = nested;
            }
            return variant;
        };
        for (int step = 0; step < 60; step++) {
            QxVariant** holder = &variants[random() % 3];
            const TDImpPtr& type = types[random() % std::size(types)];
            const char* name = names[random() % 3];
            // A new value in each step, which also takes in whatever a swap or a getter puts there
            // and releases it at the end of the step.
            Value value(type);
            switch (random() % 9) {
                case 0:
                    QxVariantSetContents(holder, random() % 2 ? value.Data() : nullptr, &type);
                    break;
                case 1:
                    QxVariantSwapContents(holder, value.Data(), &type);
                    break;
                case 2:
                    QxVariantCopy(any(), holder);
                    break;
                case 3:
                    QxVariantSetVariant(holder, any());
                    break;
                case 4:
                    QxVariant::SetAttributeInHolder(holder, name, value.Data(), type);
                    break;
                case 5:
                    QxVariantPStrSetQxVariantAttr(holder, ShortText(name), any());
                    break;
                case 6:
                    QxVariant::GetAttributeFromHolder(holder, name, value.Data(), type);
                    break;
                case 7:
                    QxVariantGetContents(any(), value.Data(), &type);
                    break;
                default:
                    // Only for one of the twelve types, so removing all attributes is rarer than
                    // the other calls and they get time to pile up.
                    if (type.IsVariant()) QxVariantAttributeDestroy(holder, nullptr, nullptr);
            }
            // Calls may leave a holder null, and then there is nothing to verify.
            if (!*holder) continue;
            EXPECT_EQ(0u, (*holder)->VerifyData());
            Holder copy;
            EXPECT_EQ(0, QxVariantCopy(*holder, &copy));
            EXPECT_EQ(0, QxVariantCompare(*holder, copy));
            // One step in eight goes on to save and load the variant, which must come back equal.
            if (random() % 8) continue;
            Holder read;
            EXPECT_EQ(0, Load(GetVariantTDR(), Saved(GetVariantTDR(), holder), &read));
            EXPECT_EQ(0, QxVariantCompare(*holder, read));
        }
    });
}

}  // namespace
