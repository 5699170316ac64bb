/*
 * Tests how values of classes behave: they share the default of their class until written to, are
 * compared, saved as bytes and as XML, carried over from earlier versions of the data by the
 * class's history, kept in placeholders while their class is missing, and used by several threads.
 * Many tests make a class in an inner block, save a value there and let the class go, then make it
 * again in another shape and load the bytes. CountInsts shows whether a value was leaked or
 * released too often. Classes are declared before the values and the classes below them, so that
 * they are destroyed last.
 */
#include "UDClass/UDClassInst.h"

#include <functional>
#include <random>
#include <thread>

#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "Texts.h"
#include "UDClass/ClassDataVisitor.h"
#include "UDClass/ClassReplacement.h"
#include "UDClass/ClassRoutines.h"
#include "UDClass/ClassText.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/MadeClasses.h"
#include "UDClass/MutationHistory.h"
#include "UDClass/SavedHistory.h"
#include "UDClass/UDClassInterface.h"
#include "actions/PanelClick.h"
#include "data/ArrayRoutines.h"
#include "data/DataManager.h"
#include "data/StartWaveforms.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "heapobjs/PlaceholderData.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Arrays.h"
#include "qxrt/ClassValues.h"
#include "qxrt/Variant.h"
#include "tdcore/GCollection.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDString.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"
#include "vi/VIFactory.h"
#include "wuq_shared/TextEncoding.h"

namespace {

class UDClassInstTest : public testing::Test {
protected:
    // The number takes four bytes and the handle of the text lies at offset 8, so a level of this
    // type has 16 bytes. The offsets 8 and 16 in the tests rest on that.
    static TDImpPtr NumberAndText() { return (MakeClusterTD() << GetInt32TDR() << GetStringTDR()).Canonical(); }
    static TDImpPtr Number() { return (MakeClusterTD() << GetInt64TDR()).Canonical(); }
    // Goes through At, so the value has data of its own before a handle in them is replaced.
    static void SetText(Inst& inst, size_t offset, const char* text) {
        EXPECT_EQ(0, CToLHStr(text, &inst.At<LStrHandle>(offset)));
    }
    // Reads the data directly and not through At, so that a look at a value which shares the
    // default leaves it shared. A null handle counts as an empty text.
    static std::string TextAt(const Inst& inst, size_t offset) {
        const auto text = *reinterpret_cast<LStrHandle*>(static_cast<uint8_t*>(inst.value->data) + offset);
        return text ? std::string(reinterpret_cast<char*>((*text)->str), size_t((*text)->cnt)) : "";
    }
    // A member of the fixture outlives the body of the test, so the classes and values made there
    // are gone before the service is released.
    const StartClasses start;
};

// A {number, text} <- B {} <- C {number}
TEST_F(UDClassInstTest, DataOfAncestorsComeFirst) {
    // Gets the address of A's own level, whose first element is the int32.
    const auto nine = [](void* level) { *static_cast<int32_t*>(level) = 9; };
    MadeClass a("A.qxclass", {.data = NumberAndText(), .setDefaults = nine});
    MadeClass b("B.qxclass", {.parents = {&a}}), c("C.qxclass", {.parents = {&b}, .data = Number()});
    EXPECT_EQ(0, a->LevelIndex());
    // B adds no data and therefore has no level of its own: its index is -1, and its data type has
    // as many elements as that of A.
    EXPECT_EQ(-1, b->LevelIndex());
    EXPECT_EQ(a->DataTD().NumElts(), b->DataTD().NumElts());
    // The index counts levels with data, so C comes right after A with 1, and its data begin
    // behind A's 16 bytes. CountLevels counts the classes instead, B among them, and gives 3.
    EXPECT_EQ(1, c->LevelIndex());
    EXPECT_EQ(16, c->LevelOffset());
    EXPECT_EQ(3u, c->CountLevels());
    EXPECT_EQ("A", PStrToStdString(a->LevelTD().GetName()));
    EXPECT_TRUE(c->IsDescendantOf(*a));
    // A class does not count as its own descendant, whereas the root is above C although A names
    // no parent.
    EXPECT_FALSE(c->IsDescendantOf(*c));
    EXPECT_TRUE(c->IsDescendantOf(OMUDClassMgr::Get()->Root()));
    EXPECT_EQ(9, *static_cast<int32_t*>(c->DefaultInst()->data)) << "the defaults of the class above";

    // The routine tells how many bytes into the class object the field with the level's offset
    // lies. An int32 read there must equal LevelOffset, or whoever reads the field by its place
    // gets a wrong address for the data.
    uint32_t place;
    GetOfstOfOneLvlDataOfstForOMUDClass(&place);
    EXPECT_EQ(16,
              *reinterpret_cast<const int32_t*>(reinterpret_cast<const uint8_t*>(c->DefaultInst()->udClass) + place));
}

TEST_F(UDClassInstTest, ValuesShareTheDefaultUntilTheyAreWrittenTo) {
    MadeClass a("A.qxclass", {.data = NumberAndText()}), b("B.qxclass", {.parents = {&a}, .data = Number()});
    {
        // The block ends before the last check, so that both values have been released when the
        // count must be 0.
        Inst first(*b), second;
        EXPECT_EQ(0, AssignUDClassInst(first.value, &second));
        // Both point at the one record of the default, yet they count as two instances.
        EXPECT_EQ(first.value, second.value);
        EXPECT_EQ(2, b->CountInsts());
        // At gives first a record of its own. second still points at the default and reads 0
        // there, and the count stays 2, since no value has come or gone.
        first.At<int32_t>(0) = 5;
        SetText(first, 8, "text");
        EXPECT_EQ(0, *static_cast<int32_t*>(second.value->data));
        EXPECT_EQ(2, b->CountInsts());
        EXPECT_TRUE(UDClassInstDiffer(first.value, second.value));

        // Now first no longer has the default, so second gets a copy in another record: different
        // addresses, equal data.
        EXPECT_EQ(0, AssignUDClassInst(first.value, &second));
        const UDClassInst* const record = second.value;
        EXPECT_NE(first.value, record);
        EXPECT_FALSE(UDClassInstDiffer(first.value, second.value));
        // The copy has its own text handle as well; if the two shared it, second would read
        // "other" here.
        SetText(first, 8, "other");
        EXPECT_EQ("text", TextAt(second, 8));
        EXPECT_EQ(0, AssignUDClassInst(first.value, &second));
        EXPECT_EQ(record, second.value) << "its memory serves again";
        EXPECT_EQ("other", TextAt(second, 8));
    }
    EXPECT_EQ(0, b->CountInsts());
}

// Compiled code puts its values into them.
TEST_F(UDClassInstTest, ArraysThatCodeEnlargesHaveNullsAtTheirEnd) {
    MadeClass a("A.qxclass", {.data = Number()});
    DSTM types;
    uint32_t index;
    EXPECT_EQ(0, types.AddTD(a->InstanceTD(), 0, &index));
    UHandle array = nullptr;
    // The routine takes a list of pointers to lengths, of which there is one here. The elements
    // begin 8 bytes into the block, behind the count, and an array that has become null has no
    // elements to point at.
    const auto resize = [&](int32_t count) {
        int32_t* like = &count;
        EXPECT_EQ(0, VectorResizeRT(&types, index, &array, &like));
        return array ? reinterpret_cast<UDClassInst**>(*array + 8) : nullptr;
    };
    // The array grows from one element to three: the first must keep its value, and the two new
    // ones must be null, not defaults.
    SetToClassDefault(resize(1), *a);
    UDClassInst** const insts = resize(3);
    EXPECT_EQ(a->DefaultInst(), insts[0]);
    EXPECT_EQ(nullptr, insts[1]);
    EXPECT_EQ(nullptr, insts[2]);
    // Emptied while the type is still known; the call after it gets nothing but the handle and
    // cannot know that instances are inside.
    resize(0);
    DSDisposeHandleVar(&array);
}

TEST_F(UDClassInstTest, ValuesAreOrderedByTheirClassesToo) {
    MadeClass a("A.qxclass", {.data = Number()}), b("B.qxclass", {.parents = {&a}, .data = Number()}),
        c("C.qxclass", {.parents = {&a}, .data = Number()}), other("0.qxclass", {});
    Inst ofA(*a), ofB(*b), ofC(*c), ofOther(*other);
    // All numbers are 0, so the classes decide: A comes before B, which is derived from it, B
    // before C by name, and "0.qxclass" before A.
    EXPECT_LT(CompareUDClassInst(ofA.value, ofB.value), 0);
    EXPECT_GT(CompareUDClassInst(ofB.value, ofA.value), 0);
    EXPECT_LT(CompareUDClassInst(ofB.value, ofC.value), 0);
    EXPECT_GT(CompareUDClassInst(ofA.value, ofOther.value), 0);
    ofB.At<int64_t>(0) = 1;
    EXPECT_GT(CompareUDClassInst(ofB.value, ofC.value), 0) << "the data come first";
    // The second value gives the class that is asked for. One of B passes for an A; one of A is no
    // B, which yields 1448.
    EXPECT_EQ(0, UDClassInstCompareDowncast(&ofB, &ofA));
    EXPECT_EQ(1448, UDClassInstCompareDowncast(&ofA, &ofB));
    UDClassInst* above = nullptr;
    // The result is the record of A's default itself, not a copy with equal data.
    EXPECT_EQ(0, UDClassInstGetParentDefault(&ofB, &above));
    EXPECT_EQ(a->DefaultInst(), above);
    // Two null values go together, but a null one does not pass where a value of A stands.
    Inst none, nothing;
    EXPECT_EQ(0, UDClassInstCompareDowncast(&none, &nothing));
    EXPECT_EQ(1448, UDClassInstCompareDowncast(&none, &ofA));
}

TEST_F(UDClassInstTest, AnAssignmentMayTakeAValueOutOfItsDestination) {
    MadeClass list("List.qxclass", {.data = (MakeClusterTD() << GetInt64TDR() << GetVariantTDR()).Canonical()});
    Inst outer(*list), inner(*list);
    inner.At<int64_t>(0) = 7;
    const TDImpPtr& type = list->InstanceTD();
    ASSERT_EQ(0, QxVariantSetContents(&outer.At<QxVariant*>(8), &inner.value, &type));
    // held points into the variant in outer's own data. The source of the assignment thus lies
    // inside its destination, and would be gone if the old data were released before the new ones
    // were copied.
    auto* const held = static_cast<UDClassInst**>(QxVariantGetDataPtr(outer.At<QxVariant*>(8)));
    ASSERT_TRUE(held && *held);
    EXPECT_EQ(0, AssignUDClassInst(*held, &outer));
    EXPECT_EQ(7, outer.At<int64_t>(0));
    // outer and inner are left. The instance in the variant went with outer's old data, so a count
    // of 3 would mean a leak.
    EXPECT_EQ(2, list->CountInsts());
}

TEST_F(UDClassInstTest, PeopleSeeTheNamesOfClasses) {
    MadeClass a("A.qxclass", {}), b("B.qxclass", {.parents = {&a}}), c("C.qxclass", {.parents = {&b}});
    const Inst value(*c);
    const TDImpPtr probe = (MakeClusterTD() << GetStringTDR()).Canonical();
    // Asks in two ways, both through the type of A although the value is of C: by conversion to a
    // cluster with one text, as probes do it, and by UDClassInstText, which puts the same name in
    // parentheses.
    const auto shown = [&] {
        Value text(probe);
        EXPECT_EQ(0, a->InstanceTD().CopyDataConvert(probe, &value.value, text.Data(), kConvertProbe));
        const std::string name = LStrHandleToStdString(text.As<LStrHandle>());
        EXPECT_EQ("(" + name + ")", UDClassInstText(a->InstanceTD(), value.value));
        return name;
    };
    EXPECT_EQ("C.qxclass", shown());
    // A class that hides its name also covers the classes below it. With B's flag off, the value
    // of C passes for one of B; with A's flag off too, the higher class wins and it passes for one
    // of A.
    b.parts.isNameShown = false;
    EXPECT_EQ("B.qxclass", shown());
    a.parts.isNameShown = false;
    EXPECT_EQ("A.qxclass", shown());
    EXPECT_NE(0u, a->InstanceTD().CmpTD(probe, kCmpAsSaved));
    EXPECT_EQ(0u, c->InstanceTD().CmpTD(probe, kCmpAsSaved));
}

TEST_F(UDClassInstTest, ValuesAreSavedWithTheirOwnClass) {
    MadeClass a("A.qxclass", {.data = NumberAndText()}), b("B.qxclass", {.parents = {&a}, .data = Number()}),
        stranger("S.qxclass", {.data = Number()});
    Inst value(*b), read(*a);
    // Offset 16 is the number of B, behind the level of A. The data of A stay as they are by
    // default, which the saved bytes show.
    value.At<int64_t>(16) = 258;
    const std::string saved = Saved(a->InstanceTD(), &value);
    // The packed name: 11 bytes follow the first one, namely the length 9, the nine characters and
    // a closing zero. With its own length byte it takes 12.
    const std::string name(
        "\x0b\x09"
        "B.qxclass\0",
        12);
    // The bytes are big-endian: 2 levels, the name of the value's own class, then the versions of
    // A and B, four numbers of 16 bits each, both 1.0.0.0. Each level follows with its size. That
    // of A is 0, because its data equal the default; that of B is 8, and 258 ends in the bytes 1
    // and 2.
    EXPECT_EQ(std::string("\0\0\0\2", 4) + name + std::string("\0\1\0\0\0\0\0\0\0\1\0\0\0\0\0\0", 16) +
                  std::string("\0\0\0\0\0\0\0\x08\0\0\0\0\0\0\1\2", 16),
              saved);
    EXPECT_EQ(saved.size(), FlatSize(a->InstanceTD(), &value));
    EXPECT_EQ(0, Load(a->InstanceTD(), saved, &read));
    EXPECT_EQ(&*b, &ClassOf(*read.value));
    EXPECT_FALSE(UDClassInstDiffer(value.value, read.value));

    const Inst usual(*b);
    // A value that still shares the default is saved shorter: a count of 1, the name and eight
    // zero bytes. Loading it must give the default's own record, not an equal one.
    const std::string ofDefault = Saved(a->InstanceTD(), &usual.value);
    EXPECT_EQ(std::string("\0\0\0\1", 4) + name + std::string(8, '\0'), ofDefault);
    EXPECT_EQ(0, Load(a->InstanceTD(), ofDefault, &read));
    EXPECT_EQ(b->DefaultInst(), read.value);

    DebugCapture capture;
    EXPECT_EQ(1400, Load(stranger->InstanceTD(), saved, &read)) << "no descendant";
    std::string damaged = saved;
    // 4 bytes of count, 12 of name and 16 of versions come first, so the size of A's level takes
    // bytes 32 to 35. It becomes 7, which does not fit a number and a text.
    damaged[35] = 7;  // the size of a level
    EXPECT_EQ(1403, Load(a->InstanceTD(), damaged, &read));
    // A load that fails midway must not leave half-read data behind.
    EXPECT_TRUE(IsDefaultDefault(read.value));
    b.parts.version.major = 1;
    damaged = saved;
    damaged[17] = 2;
    EXPECT_EQ(1401, Load(a->InstanceTD(), damaged, &read));
    // Cut off at any length, from nothing to one byte less than all, the data must be refused and
    // not read beyond their end.
    for (size_t size = 0; size < saved.size(); size++)
        EXPECT_NE(0, Load(a->InstanceTD(), saved.substr(0, size), &read)) << size;
}

TEST_F(UDClassInstTest, SetsOfValuesAreSaved) {
    MadeClass a("A.qxclass", {.data = Number()});
    Value values(MakeSetTD(a->InstanceTD())), read(values.Type());
    // A reference to the pointer inside values, so that the set made next belongs to values and
    // goes with it.
    GSet*& set = *static_cast<GSet**>(values.Data());
    set = NewGSet(0, a->InstanceTD(), 0);
    // Not in order, and with a 0 that equals the default but has a record of its own, since At
    // separates the value before the number is stored.
    for (const int64_t number : {0, 3, 2}) {
        Inst value(*a);
        value.At<int64_t>(0) = number;
        EXPECT_EQ(0, set->Insert(&value, kGCopy, nullptr));
    }
    ASSERT_EQ(0, Load(values.Type(), Saved(values.Type(), values.Data()), read.Data()));
    EXPECT_EQ(3u, read.As<GSet*>()->Size());
}

// The names alone would put Pal between Ant and Sun, but Ant belongs to Zoo, which comes last.
TEST_F(UDClassInstTest, SetsFindEachOfTheirValues) {
    RegisterCompareProc(kTCRefnum, IsUDClassInstType, CompareClassInstValues);  // as the engine does when it starts
    const TDImpPtr root = GetRootUDClassInstTD();
    // No class of this name is registered, so the look-up with kLoad gives a placeholder, which
    // takes part in the order like any other class.
    OMUDClassRef missing;
    EXPECT_EQ(0, OMUDClassMgr::Get()->FindUDClassByName(LinkId("Pal.qxclass").GetQualifiedName(), 1, IUDClassMgr::kLoad,
                                                        &missing));
    MadeClass zoo("Zoo.qxclass", {.data = Number()}), ant("Ant.qxclass", {.parents = {&zoo}}),
        sun("Sun.qxclass", {.data = Number()});
    Inst insts[20];
    std::vector<UDClassInst*> all;
    // The first 18 values take the three classes in turn, with i / 3 as their number: six for each
    // class, numbered 0 to 5. Value 18 is of the root and value 19 of the placeholder; these have
    // no number to write, so At is not called for them.
    for (int64_t i = 0; i < 20; i++) {
        OMUDClass* const classes[] = {&*zoo, &*ant, &*sun};
        SetToClassDefault(&insts[i], i > 18 ? *missing : i > 17 ? OMUDClassMgr::Get()->Root() : *classes[i % 3]);
        if (i <= 17) insts[i].At<int64_t>(0) = i / 3;
        // Taken after At, which may have moved the value to another record. The list does not own
        // the values; insts does.
        all.push_back(insts[i].value);
    }
    // The fixed seed makes a failure repeatable. If the order of two classes depended on a third,
    // some of the 200 sequences would put a value where the search does not look for it.
    std::mt19937 random(1);
    for (int round = 0; round < 200; round++) {
        std::shuffle(all.begin(), all.end(), random);
        Value values(MakeSetTD(root));
        GSet*& set = *static_cast<GSet**>(values.Data());
        set = NewGSet(0, root, 1);
        for (UDClassInst* one : all) EXPECT_EQ(0, set->Insert(&one, kGCopy, nullptr));
        ASSERT_EQ(all.size(), set->Size());
        for (UDClassInst* const one : all) ASSERT_TRUE(set->Contains(&one)) << ClassOf(*one).PackedName();
    }
}

TEST_F(UDClassInstTest, CollectionsTakeThoseOfNarrowerClasses) {
    MadeClass animal("Animal.qxclass", {}), dog("Dog.qxclass", {.parents = {&animal}, .data = Number()}),
        cat("Cat.qxclass", {.parents = {&animal}});
    const TDImpPtr animals = MakeSetTD(animal->InstanceTD()), dogs = MakeSetTD(dog->InstanceTD()),
                   names = MakeMapTD(GetInt32TDR(), animal->InstanceTD()),
                   dogsNames = MakeMapTD(GetInt32TDR(), dog->InstanceTD());
    Inst ofDog(*dog), ofCat(*cat);
    Value its(dogs), all(animals), back(animals);
    *static_cast<GSet**>(its.Data()) = NewGSet(0, dog->InstanceTD(), 1);
    ASSERT_EQ(0, its.As<GSet*>()->Insert(&ofDog, kGCopy, nullptr));
    QxVariant variant;
    // The variant holds a set of Dog and is read as a set of Animal, which converts the elements
    // to the wider class. The result has to be a true set of Animal, so a Cat may be added.
    ASSERT_EQ(0, variant.SetContents(its.Data(), dogs));
    ASSERT_EQ(0, variant.GetContents(all.Data(), animals));
    ASSERT_EQ(0, all.As<GSet*>()->Insert(&ofCat, kGCopy, nullptr));
    // Each element is saved with its own class, so a Dog and a Cat both come back although the
    // type of the set names Animal.
    ASSERT_EQ(0, Load(animals, Saved(animals, all.Data()), back.Data()));
    EXPECT_EQ(2u, back.As<GSet*>()->Size());
    ASSERT_EQ(0, variant.SetContents(all.Data(), animals));
    EXPECT_NE(0, variant.GetContents(its.Data(), dogs)) << "a cat is among them";

    Value ofNames(names), ofDogsNames(dogsNames);
    *static_cast<GMap**>(ofDogsNames.Data()) = NewGMap(0, GetInt32TDR(), dog->InstanceTD(), 1);
    int32_t number = 1;
    ASSERT_EQ(0, ofDogsNames.As<GMap*>()->Insert(&number, kGCopy, &ofDog, kGCopy, nullptr, nullptr));
    // The same for the values of a map: from Dog to Animal the conversion works. The way back is
    // refused, even though the one value in the map is still a Dog.
    EXPECT_EQ(0, dogsNames.CopyDataConvert(names, ofDogsNames.Data(), ofNames.Data()));
    EXPECT_EQ(1u, ofNames.As<GMap*>()->Size());
    EXPECT_NE(0, names.CopyDataConvert(dogsNames, ofNames.Data(), ofDogsNames.Data()));
}

// It stores over them without releasing a value: the class would stay in use.
TEST_F(UDClassInstTest, NewElementsForCodeHoldNoInstances) {
    MadeClass a("A.qxclass", {});
    const TDImpPtr& type = a->InstanceTD();
    // Once the instance is itself the element, once it lies in a cluster behind a text, so that
    // the null has to be found inside the element as well.
    for (const TDImpPtr& element : {type, (MakeClusterTD() << GetStringTDR() << type).Canonical()}) {
        DSTM types;
        uint32_t item, arrayItem;
        ASSERT_EQ(0, types.AddTD(element, 0, &item));
        ASSERT_EQ(0, types.AddTD(MakeArrayTD(1, element), 0, &arrayItem));
        // The count is taken after the types have been made; the checks below look at the
        // difference from it.
        const int32_t each = static_cast<int32_t>(element.DataSize()), before = a->CountInsts();
        int32_t three = 3, five = 5, *like = &three;
        // Puts defaults into an array that has its size already: the count stands in its first
        // four bytes, the elements begin at byte 8.
        const auto fill = [&](UHandle* array) {
            return MakeDefaultElts(element, **array + 8, static_cast<size_t>(*reinterpret_cast<int32_t*>(**array)), 0);
        };
        // Four ways by which code comes to an array with three new elements. Each is given a
        // fresh, empty array of the same type.
        const std::function<MgErr(UHandle*)> makers[] = {
            [&](UHandle* array) { return ArrayResizeDSTM(&types, item, 1, array, &like); },
            [&](UHandle* array) { return VectorResizeRT(&types, item, array, &like); },
            [&](UHandle* array) { return InitArray(&types, item, nullptr, array, -1, &three); },
            [&](UHandle* array) {
                return InsertDefDataIntoArray(array, &types, int32_t(arrayItem), 1, each, 8, 0, 0, 3);
            }};
        for (const auto& make : makers) {
            Value array(MakeArrayTD(1, element));
            auto* const handle = static_cast<UHandle*>(array.Data());
            ASSERT_EQ(0, make(handle));
            EXPECT_EQ(3, *reinterpret_cast<int32_t*>(**handle));
            // Every byte of the three elements must be zero. A default in one of them would also
            // raise the count of instances, and it would stay raised when code stores over the
            // pointer.
            EXPECT_EQ(std::string(size_t(3 * each), '\0'), std::string(**handle + 8, **handle + 8 + 3 * each));
            EXPECT_EQ(before, a->CountInsts()) << &make - makers;
            ASSERT_EQ(0, fill(handle));
            // With real defaults in place the three elements count, which proves that the
            // unchanged count before was no accident.
            EXPECT_EQ(before + 3, a->CountInsts());
            // The three instances are released, and the five new elements are null again, so the
            // count returns to where it began.
            EXPECT_EQ(0, InitArray(&types, item, nullptr, handle, -1, &five)) << "which releases the old ones";
            EXPECT_EQ(before, a->CountInsts());
        }
    }
}

TEST_F(UDClassInstTest, ValuesAreWrittenAsXML) {
    MadeClass a("A.qxclass", {.data = NumberAndText()}), b("B.qxclass", {.parents = {&a}, .data = Number()});
    Inst value(*b), read(*a);
    value.At<int64_t>(16) = 258;
    // In the first round only B's level differs from the default. In the second A's does too, with
    // a text whose angle brackets must not be taken for tags.
    for (const bool changed : {false, true}) {
        if (changed) SetText(value, 8, "<text>");
        AutoDSHandle<LStrHandle> text;
        EXPECT_EQ(0, FlattenToXML(text.Var(), a->InstanceTD(), &value, 0, false));
        // Written and read through the type of A; the value must come back as one of B with the
        // data of both levels.
        EXPECT_EQ(0, UnFlattenFromXML(text.Get(), a->InstanceTD(), &read, nullptr, 0))
            << LStrHandleToStdString(text.Get());
        EXPECT_EQ(&*b, &ClassOf(*read.value));
        EXPECT_FALSE(UDClassInstDiffer(value.value, read.value)) << LStrHandleToStdString(text.Get());
    }
    const Inst usual(*b);
    AutoDSHandle<LStrHandle> text;
    EXPECT_EQ(0, FlattenToXML(text.Var(), a->InstanceTD(), &usual.value, 0, false));
    EXPECT_EQ(0, UnFlattenFromXML(text.Get(), a->InstanceTD(), &read, nullptr, 0)) << LStrHandleToStdString(text.Get());
    // A value that shares the default comes back sharing it, and not as a copy with equal data.
    EXPECT_EQ(b->DefaultInst(), read.value);
}

TEST_F(UDClassInstTest, VariantsWithObjectsComeBackFromXML) {
    const StartWaveforms waveforms;
    MadeClass a("A.qxclass", {.data = NumberAndText()}), b("B.qxclass", {.parents = {&a}, .data = Number()}),
        c("C.qxclass", {.parents = {&a}, .data = Number()});
    // The name is set on a copy, because the type that the class hands out is used by others too.
    const TDImpPtr type = a->InstanceTD().StrippedCopy(), root = GetRootUDClassInstTD();
    EXPECT_EQ(0, type.SetName("animal"));
    const TDImpPtr objects = MakeArrayTD(1, type), cluster = (MakeClusterTD() << objects << root).Canonical();
    for (const TDImpPtr& held : {type, root, objects, cluster, MakeArrayTD(1, cluster)}) {
        Value filled(held), read(GetVariantTDR());
        // Only the cluster is filled here; the other types go through with the contents that a new
        // Value has. The array gets values of B and C, while its element type names A.
        if (held.IsCluster()) {  // objects of two classes
            auto* const array = static_cast<UHandle*>(filled.Data());
            ASSERT_EQ(0, SetArraySize(type, array, 2));
            auto** const values = reinterpret_cast<UDClassInst**>(ArrayElts(objects, *array));
            Inst ofB(*b), ofC(*c);
            ofB.At<int64_t>(16) = 258;
            // The element is overwritten by assignment, which deals with what SetArraySize has put
            // there.
            ASSERT_EQ(0, AssignUDClassInst(ofB.value, &values[0]));
            ASSERT_EQ(0, AssignUDClassInst(ofC.value, &values[1]));
        }
        QxVariant* variant = nullptr;
        ASSERT_EQ(0, QxVariantSetContents(&variant, filled.Data(), &held));
        AutoDSHandle<LStrHandle> text, again;
        EXPECT_EQ(0, FlattenToXML(text.Var(), GetVariantTDR(), &variant, 0, false));
        EXPECT_EQ(0, UnFlattenFromXML(text.Get(), GetVariantTDR(), read.Data(), nullptr, 0))
            << LStrHandleToStdString(text.Get());
        // Writing what was read must give the same text. This also shows a type or a name that was
        // lost on the way, which a comparison of the values would miss.
        EXPECT_EQ(0, FlattenToXML(again.Var(), GetVariantTDR(), read.Data(), 0, false));
        EXPECT_EQ(LStrHandleToStdString(text.Get()), LStrHandleToStdString(again.Get()));
        Value back(held);
        // The contents must also convert back to the type that went in.
        EXPECT_EQ(0, QxVariantGetContents(read.As<QxVariant*>(), back.Data(), &held))
            << LStrHandleToStdString(text.Get());
        // SetContents made this variant for a plain pointer, so no Value disposes of it.
        QxVariantDestroy(variant);
    }
}

TEST_F(UDClassInstTest, PicturesComeBackFromXML) {
    MadeClass a("A.qxclass", {.data = (MakeClusterTD() << GetPictTDR() << GetStringTDR()).Canonical()});
    Inst value(*a), read(*a);
    // These bytes look like a start tag, an end tag and an entity. They must come back as they
    // were, and the text behind them shows that the reader went on at the right place.
    SetText(value, 0, "\1<b> </c> &lt;");  // its bytes are written as they are
    SetText(value, 8, "text");
    AutoDSHandle<LStrHandle> text;
    EXPECT_EQ(0, FlattenToXML(text.Var(), a->InstanceTD(), &value, 0, false));
    EXPECT_EQ(0, UnFlattenFromXML(text.Get(), a->InstanceTD(), &read, nullptr, 0));
    EXPECT_EQ(TextAt(value, 0), TextAt(read, 0));
    EXPECT_EQ("text", TextAt(read, 8));
}

TEST_F(UDClassInstTest, OldWaveformsInObjectsComeBackFromXML) {
    const StartWaveforms waveforms;
    const TDImpPtr wave = GetMDTClass(kMDTFloat64Waveform)->GetTDR();
    MadeClass a("A.qxclass", {.data = (MakeClusterTD() << wave << GetStringTDR()).Canonical()}),
        b("B.qxclass", {.parents = {&a}, .data = Number()});
    // Both offsets come from the types, so the test does not depend on the size of the waveform,
    // which lies before them.
    const size_t text = a->LevelTD().EltOffset(1), number = size_t(b->LevelOffset());
    Inst value(*b), read(*b);
    SetText(value, text, "behind it");
    value.At<int64_t>(number) = 258;
    AutoDSHandle<LStrHandle> xml;
    ASSERT_EQ(0, FlattenToXML(xml.Var(), b->InstanceTD(), &value, 0, false));
    // The waveform in the text is put into its old form with 2.5 as its time, of which 2 are the
    // whole seconds checked below.
    const std::string old = WithOldWaveform(LStrHandleToStdString(xml.Get()), "2.5");
    ASSERT_EQ(0, UnFlattenFromXML(LongText(old).Get(), b->InstanceTD(), &read, nullptr, 0)) << old;
    EXPECT_EQ(2, read.At<ATime128>(0).seconds);
    // The text and the number lie behind the waveform. They are right only if the reader has used
    // up the old form exactly.
    EXPECT_EQ("behind it", TextAt(read, text));
    EXPECT_EQ(258, read.At<int64_t>(number));
}

TEST_F(UDClassInstTest, DataOfEarlierVersionsBecomeTodays) {
    const TDImpPtr today = (MakeClusterTD() << GetStringTDR() << GetInt64TDR() << GetFloat64TDR()).Canonical();
    std::string saved;
    {
        MadeClass a("A.qxclass", {.data = NumberAndText()});
        Inst value(*a);
        value.At<int32_t>(0) = 5;
        SetText(value, 8, "old");
        saved = Saved(a->InstanceTD(), &value);
    }
    const ClassVersion before{1, 0, 0, 0}, between{1, 0, 0, 4}, now{1, 0, 1, 0};
    const std::string history = SavedHistory(
        LinkId("A.qxclass"),
        {{before, NumberAndText(), {}}, {between, NumberAndText(), {0xFFFFFFFE}}, {now, today, {1, 0xFFFFFFFF, 0}}});
    {
        MadeClass a("A.qxclass", {.data = today, .version = now, .genealogy = history});
        Inst value(*a);
        ASSERT_EQ(0, Load(a->InstanceTD(), saved, &value));
        EXPECT_EQ("old", TextAt(value, 0));
        EXPECT_EQ(0, value.At<int64_t>(8));
        EXPECT_EQ(5.0, value.At<double>(16));
    }
    // The same class without a history: the saved version differs from today's and there is no
    // record of its type, so the load fails with 1402.
    MadeClass a("A.qxclass", {.data = today, .version = now});
    Inst value(*a);
    EXPECT_EQ(1402, Load(a->InstanceTD(), saved, &value)) << "nobody knows what they were";
    EXPECT_TRUE(IsDefaultDefault(value.value));

    constexpr ClassVersion kBeforeAll{0, 9, 0, 0};  // the class, though its history goes on
    const std::string later =
        SavedHistory(LinkId("B.qxclass"), {{kBeforeAll, NumberAndText(), {}}, {before, NumberAndText(), {0xFFFFFFFE}}});
    {
        MadeClass b("B.qxclass", {.data = NumberAndText()});
        Inst of(*b);
        of.At<int32_t>(0) = 5;
        saved = Saved(b->InstanceTD(), &of);
    }
    MadeClass b("B.qxclass", {.data = NumberAndText(), .version = kBeforeAll, .genealogy = later});
    Inst of(*b);
    EXPECT_EQ(1401, Load(b->InstanceTD(), saved, &of));
}

// XML leaves out what was as the class had it by default then.
TEST_F(UDClassInstTest, DefaultsOfEarlierVersionsAreKnown) {
    const auto seven = [](void* level) { *static_cast<int64_t*>(level) = 7; };
    const TDImpPtr today = (MakeClusterTD() << GetStringTDR() << GetInt64TDR()).Canonical();
    constexpr ClassVersion kThen{1, 0, 0, 0}, kNow{2, 0, 0, 0};
    AutoDSHandle<LStrHandle> xml;
    {
        MadeClass a("A.qxclass", {.data = Number(), .setDefaults = seven}),
            b("B.qxclass", {.parents = {&a}, .data = Number()});
        Inst value(*b);
        // Only the number of B is changed. That of A stays at its default of 7 and is therefore
        // missing in the XML.
        value.At<int64_t>(8) = 258;
        EXPECT_EQ(0, FlattenToXML(xml.Var(), b->InstanceTD(), &value, 0, false));
    }
    // The older record carries the default of 7 that the class had then; the map says that today's
    // text is new and the number comes from element 0.
    const std::string history =
        SavedHistory(LinkId("A.qxclass"),
                     {{kThen, Number(), {}, 0, 0, 0, 0, "Qarnix Object", seven}, {kNow, today, {0xFFFFFFFF, 0}}});
    MadeClass a("A.qxclass", {.data = today, .version = kNow, .genealogy = history}),
        b("B.qxclass", {.parents = {&a}, .data = Number()});
    Inst value(*b);
    ASSERT_EQ(0, UnFlattenFromXML(xml.Get(), b->InstanceTD(), &value, nullptr, 0));
    // The default of today is 0, so the 7 can come only from the defaults in the older record.
    EXPECT_EQ(7, value.At<int64_t>(8));
    EXPECT_EQ(258, value.At<int64_t>(16));
}

// Then:  Base 1 {number} <- Gone {text} <- C 1 {number}
// Today: Base 2, which had another name then, {text, number} <- New {number} <- C 2 {number}
TEST_F(UDClassInstTest, ClassesMayHaveComeAndGoneAboveIt) {
    constexpr ClassVersion kThen{1, 0, 0, 0}, kNow{2, 0, 0, 0};
    const TDImpPtr text = (MakeClusterTD("") << GetStringTDR()).Canonical(),
                   textAndNumber = (MakeClusterTD("") << GetStringTDR() << GetInt64TDR()).Canonical();
    std::string saved;
    AutoDSHandle<LStrHandle> xml;
    {
        MadeClass base("Base.qxclass", {.data = Number()}), gone("Gone.qxclass", {.parents = {&base}, .data = text}),
            c("C.qxclass", {.parents = {&gone}, .data = Number()});
        Inst value(*c);
        // The layout of then: the number of Base at 0, the text of Gone at 8 and the number of C
        // at 16.
        value.At<int64_t>(0) = 3;
        SetText(value, 8, "gone");
        value.At<int64_t>(16) = 4;
        saved = Saved(c->InstanceTD(), &value);
        EXPECT_EQ(0, FlattenToXML(xml.Var(), c->InstanceTD(), &value, 0, false));
    }
    MadeClass base("Base.qxclass",
                   {.data = textAndNumber,
                    .version = kNow,
                    .genealogy = SavedHistory(LinkId("Base.qxclass"),
                                              {{kThen, Number(), {}, 1}, {kNow, textAndNumber, {0xFFFFFFFF, 0}}})});
    MadeClass added("New.qxclass", {.parents = {&base}, .data = Number()});
    // The counts stand in the older record. One level added and one removed lead from Base, Gone
    // and C to today's Base, New and C.
    const auto historyOfC = [&](uint16_t levelsRemoved) {
        return SavedHistory(LinkId("C.qxclass"), {{kThen, Number(), {}, 0, 1, 1, levelsRemoved, "Gone.qxclass"},
                                                  {kNow, Number(), {0xFFFFFFFE}, 0, 0, 0, 0, "New.qxclass"}});
    };
    {
        MadeClass c("C.qxclass", {.parents = {&added}, .data = Number(), .version = kNow, .genealogy = historyOfC(1)});
        // Bytes and XML come by different readers, but must arrive at the same value.
        for (const bool asXML : {false, true}) {
            SCOPED_TRACE(asXML);
            Inst value(*c);
            ASSERT_EQ(0, asXML ? UnFlattenFromXML(xml.Get(), c->InstanceTD(), &value, nullptr, 0)
                               : Load(c->InstanceTD(), saved, &value));
            // The new text of Base is empty and its 3 has moved from offset 0 to 8. New has its
            // default of 0 at 16. The 4 of C has moved from 16 to 24, and the text of Gone has
            // been dropped.
            EXPECT_EQ("", TextAt(value, 0));
            EXPECT_EQ(3, value.At<int64_t>(8));
            EXPECT_EQ(0, value.At<int64_t>(16));
            EXPECT_EQ(4, value.At<int64_t>(24));
        }

        const OpenTable table;
        UHandle history = nullptr;
        Inst value(*c);
        // The history becomes an array of clusters, one for each record. The checks pick elements
        // by their index: the version comes first, 3 is the map, 4 the parent and 10 the levels
        // added.
        EXPECT_EQ(0, QXClassMyMutationHistoryToG(&value, &history));
        const QXDataPtr records{GetMutationHistoryTDR(), &history};
        ASSERT_EQ(2, records.ArrayElementCount());
        const QXDataPtr first = records.Element(0), second = records.Element(1);
        EXPECT_EQ(1, *static_cast<uint16_t*>(first.data));
        EXPECT_EQ(1, first.Element(10).GetInt32()) << "levels added";
        std::string parent;
        EXPECT_EQ(0, second.Element(4).GetString(&parent));
        EXPECT_EQ("New.qxclass", parent);
        EXPECT_EQ(1, second.Element(3).ArrayElementCount());
        // The array was made for the caller, who has to free it together with the texts and arrays
        // inside.
        records.type.DeflateDataEx(&history, true);
    }
    const DebugCapture capture;
    // The saved value has three levels. By these counts today's class would have 3 + 1 - 0 = 4 or
    // 3 + 1 - 2 = 2, but it has 3. The load must fail and leave the default.
    for (const uint16_t wrong : {0, 2}) {
        MadeClass c("C.qxclass",
                    {.parents = {&added}, .data = Number(), .version = kNow, .genealogy = historyOfC(wrong)});
        Inst value(*c);
        EXPECT_NE(0, Load(c->InstanceTD(), saved, &value));
        EXPECT_EQ(c->DefaultInst(), value.value);
    }
}

TEST_F(UDClassInstTest, AHistoryIsWrittenAsItWasRead) {
    // The key 1 and the 7 removed levels fit no class here. They have to survive reading and
    // writing all the same.
    const std::string text = SavedHistory(LinkId("A.qxclass"), {{{1, 0, 0, 0}, Number(), {}, 1, 0, 0, 7},
                                                                {{1, 0, 0, 0}, NumberAndText(), {0, 0xFFFFFFFF}}});
    MadeClass a("A.qxclass", {.data = NumberAndText(), .genealogy = text});
    std::string again;
    EXPECT_EQ(0, a->GetHistory()->Write(a->Identity(), &again));
    // Cuts out the value from its opening tag up to the closing one; the elements around it are
    // not compared.
    const auto value = [](const std::string& xml) {
        const size_t at = xml.find("<Val>");
        return xml.substr(at, xml.find("</Val>") - at);
    };
    EXPECT_EQ(value(text), value(again));
}

// What a damaged history calls the data has elements, but not in a row.
TEST_F(UDClassInstTest, OnlyClustersAreTakenApart) {
    // A map type has two elements, its key and its value, just as the cluster has two numbers.
    // Their count alone would not tell the two types apart.
    const TDImpPtr numbers = (MakeClusterTD() << GetInt64TDR() << GetInt64TDR()).Canonical(),
                   map = MakeMapTD(GetStringTDR(), GetStringTDR()).Canonical();
    constexpr ClassVersion kBefore{1, 0, 0, 0}, kNow{1, 0, 1, 0};
    std::string saved;
    {
        MadeClass a("A.qxclass", {.data = numbers});
        Inst value(*a);
        // Saved big-endian, the number begins with the bytes 0, 0, 0, 1, which a reader of maps
        // takes for the count.
        value.At<int64_t>(0) = int64_t{1} << 32;  // a map of one element
        saved = Saved(a->InstanceTD(), &value);
    }
    // Both records claim that the data were a map and that its elements 0 and 1 were carried over.
    // Converting them one by one would treat a pointer to a map as a row of two fields, so the
    // load has to end with 1403.
    const std::string history = SavedHistory(LinkId("A.qxclass"), {{kBefore, map, {}}, {kNow, map, {0, 1}}});
    MadeClass a("A.qxclass", {.data = numbers, .version = kNow, .genealogy = history});
    Inst value(*a);
    EXPECT_EQ(1403, Load(a->InstanceTD(), saved, &value));
}

// Data of a class that is not in memory are kept, and the class takes them up when it comes.
TEST_F(UDClassInstTest, APlaceholderKeepsWhatItCannotRead) {
    std::string saved;
    {
        MadeClass a("A.qxclass", {.data = NumberAndText()});
        Inst value(*a);
        SetText(value, 8, "kept");
        saved = Saved(a->InstanceTD(), &value);
    }
    const TDImpPtr root = GetRootUDClassInstTD();
    Inst kept(OMUDClassMgr::Get()->Root());
    // A is gone by now, so the load makes a value of a placeholder instead of failing.
    ASSERT_EQ(0, Load(root, saved, &kept));
    EXPECT_TRUE(kept.value->udClass->IsPlaceholder());
    EXPECT_TRUE(ContainsPlaceholderData(root, &kept));
    // Without the class the levels cannot be interpreted, so the bytes must go out just as they
    // came in.
    EXPECT_EQ(saved, Saved(root, &kept));

    ASSERT_EQ(0, NewTypeManager());
    {
        // The VI lives in a block of its own, so that it is gone before the type manager is
        // disposed of.
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        SuperCluster* const panel = MakeFullPanel(*vi);
        // A control without any instance, and one whose value is still of the root: neither may be
        // reported.
        AddControl<DDO>(panel, kBooleanClass, GetBooleanTDR(), {});
        auto* const control = AddControl<DDO>(panel, kObjectRefClass, root, {});
        EXPECT_FALSE(VIContainsPlaceholderData(vi.get(), false));
        EXPECT_EQ(0, root.CopyData(&kept, control->owner->DataPtr(control, 0)));
        EXPECT_TRUE(VIContainsPlaceholderData(vi.get(), false));
        EXPECT_FALSE(VIContainsPlaceholderData(vi.get(), true)) << "the default value has none";
    }
    DisposeTypeManager();

    MadeClass a("A.qxclass", {.data = NumberAndText()});
    // The value does not change by itself when the class appears. It takes the class up when its
    // bytes are saved and loaded again.
    EXPECT_NE(&*a, &ClassOf(*kept.value));
    Inst again(*a);
    ASSERT_EQ(0, Load(a->InstanceTD(), Saved(root, &kept), &again));
    EXPECT_EQ("kept", TextAt(again, 8));
}

// A global, because setDefaults is a plain function pointer and cannot capture anything. It must
// be filled before a class with these defaults is made.
std::string gSavedLate;
void SetToSavedValue(void* level) {
    EXPECT_EQ(0, Load(GetRootUDClassInstTD(), gSavedLate, level));
}

TEST_F(UDClassInstTest, PlaceholdersWithoutValuesGo) {
    Inst kept(OMUDClassMgr::Get()->Root());
    // Each look-up of an unknown name makes a placeholder, and found lets go of it at the end of
    // the round. Only the first one gets a value.
    for (int i = 0; i < 2000; i++) {
        const std::string name = "C" + std::to_string(i) + ".qxclass";
        OMUDClassRef found;
        EXPECT_EQ(0, OMUDClassMgr::Get()->FindUDClassByName(LinkId(name.c_str()).GetQualifiedName(), 1,
                                                            IUDClassMgr::kLoad, &found));
        if (!i) SetToClassDefault(&kept, *found);
    }
    // Unused placeholders go in the course of later look-ups and not at once, so the test allows
    // for some of the 2000 but not for all. The one with a value must be among those left.
    EXPECT_GT(600u, OMUDClassMgr::Get()->GetClasses()->size());
    EXPECT_EQ("C0.qxclass", kept.value->udClass->Name().Last());
}

// Values of a class that comes later: in a variant and its attribute, in a set, and in the default of another class.
TEST_F(UDClassInstTest, ValuesOfPlaceholdersBecomeThoseOfTheClassThatComes) {
    const TDImpPtr root = GetRootUDClassInstTD();
    {
        MadeClass late("Late.qxclass", {.data = NumberAndText()});
        Inst value(*late);
        SetText(value, 8, "late");
        gSavedLate = Saved(root, &value);
    }
    const TDImpPtr held = (MakeClusterTD() << GetVariantTDR() << MakeSetTD(root) << root).Canonical();
    // Late is not registered at this point, so the default of Box holds a value of the
    // placeholder.
    MadeClass box("Box.qxclass", {.data = (MakeClusterTD() << root).Canonical(), .setDefaults = SetToSavedValue});
    Value all(held);
    const auto at = [&](uint32_t i) { return ValueAt(all.Data(), held.EltOffset(i)); };
    OMUDClassRef placeholder;
    {
        // kept is released at the end of the block, so the count below covers only the values that
        // were stored.
        Inst kept;
        ASSERT_EQ(0, Load(root, gSavedLate, &kept));
        placeholder.Assign(&ClassOf(*kept.value));
        EXPECT_EQ(0, QxVariantSetContents(reinterpret_cast<QxVariant**>(at(0)), &kept.value, &root));
        EXPECT_EQ(0, QxVariant::SetAttributeInHolder(reinterpret_cast<QxVariant**>(at(0)), "too", &kept.value, root));
        GSet*& set = *reinterpret_cast<GSet**>(at(1));
        if (!set) set = NewGSet(0, root, 0);
        EXPECT_EQ(0, set->Insert(&kept.value, kGCopy, nullptr));
        EXPECT_EQ(0, AssignUDClassInst(kept.value, reinterpret_cast<UDClassInst**>(at(2))));
    }
    // One in the variant, one in its attribute, one in the set, one in the third element and one
    // in the default of Box.
    EXPECT_EQ(5, placeholder->CountInsts());
    MadeClass late("Late.qxclass", {.data = NumberAndText()});
    EXPECT_EQ(0, FindAndReplaceDataForUDClass(held, all.Data(), *placeholder));
    // The four values in all have been taken over. The one left is in the default of Box, which
    // the call did not get to see.
    EXPECT_EQ(1, placeholder->CountInsts());
    EXPECT_FALSE(ContainsPlaceholderData(held, all.Data()));
    EXPECT_EQ(&*late, &ClassOf(**reinterpret_cast<UDClassInst**>(at(2))));

    EXPECT_TRUE(ContainsPlaceholderData(box->DataTD(), box->DefaultInst()->data));
    // Goes through the data that classes hold themselves, where the last value of the placeholder
    // is.
    ReplaceAllClassData();
    const Inst ofDefault(*box);
    const UDClassInst* const inside = *static_cast<UDClassInst**>(ofDefault.value->data);
    ASSERT_EQ(&*late, &ClassOf(*inside));
    const LStrHandle text = *reinterpret_cast<LStrHandle*>(ValueAt(inside->data, 8));
    EXPECT_EQ("late", LStrHandleToStdString(text));
}

// One value in the default of another class, one in a cluster beside a value that holds a third one.
UDClassInst* gHeld;
void SetToHeld(void* level) {
    EXPECT_EQ(0, AssignUDClassInst(gHeld, static_cast<UDClassInst**>(level)));
}
TEST_F(UDClassInstTest, ValuesFollowAClassThatChanges) {
    const TDImpPtr today = (MakeClusterTD() << GetStringTDR() << GetFloat64TDR()).Canonical();
    const ClassVersion now{1, 0, 1, 0};
    MadeClass a("A.qxclass", {.data = NumberAndText()}), b("B.qxclass", {.parents = {&a}, .data = Number()});
    const TDImpPtr ofA = a->InstanceTD(), root = GetRootUDClassInstTD();
    Inst value(*b);
    value.At<int32_t>(0) = 5;
    SetText(value, 8, "old");
    value.At<int64_t>(16) = 7;
    gHeld = value.value;
    MadeClass box("Box.qxclass", {.data = (MakeClusterTD() << root).Canonical(), .setDefaults = SetToHeld});
    const TDImpPtr all = (MakeClusterTD() << ofA << root << ofA).Canonical();
    Value held(all);
    // Gives the address of the i-th element of the cluster: first a value of B, then the box, then
    // a value of A that nobody writes to.
    const auto at = [&](uint32_t i) { return reinterpret_cast<UDClassInst**>(ValueAt(held.Data(), all.EltOffset(i))); };
    SetToHeld(at(0));
    Inst boxed(*box);
    // Called for its effect: the box gets data of its own, so the B inside it is apart from the
    // one in Box's default.
    boxed.At<UDClassInst*>(0);
    EXPECT_EQ(0, AssignUDClassInst(boxed.value, at(1)));
    EXPECT_EQ(2u, CountUDClassData(all, held.Data(), &*b)) << "one of them in the box";
    EXPECT_EQ(1u, CountUDClassData(all, held.Data(), &*a)) << "a default";
    EXPECT_EQ(3u, CountUDClassData(all, held.Data(), nullptr));

    // The class asks its source when it is made, so the parts are changed first and the class is
    // then made anew from the same source.
    a.parts.data = today;
    a.parts.version = now;
    a.parts.genealogy = SavedHistory(LinkId("A.qxclass"), {{{1, 0, 0, 0}, NumberAndText(), {}}, {now, today, {1, 0}}});
    std::vector<OMUDClassMgr::Change> changes;
    // B did not change, but its data begin with those of A, so it must be made anew as well. A
    // comes first and its object is exchanged at once, because B's source names that object as its
    // parent.
    for (MadeClass* const one : {&a, &b}) {
        OMUDClassRef made;
        ASSERT_EQ(0, OMUDClassMgr::Get()->MakeUDClass(*one, one->object.Get(), &made));
        // The change keeps a reference to the former class, whose values still have to be found
        // and converted below.
        changes.push_back({one->object, made});
        one->object = made;
    }
    ASSERT_EQ(0, OMUDClassMgr::Get()->ReplaceUDClasses(changes));
    // The type held by the test was made before the change, yet it leads to the new class now.
    EXPECT_TRUE(FindClassOfType(ofA).IsSame(a.object));
    // Exchanging the classes is one step and converting the values another, done here for the
    // former A and the former B in turn.
    for (const OMUDClassMgr::Change& change : changes)
        EXPECT_EQ(0, FindAndReplaceDataForUDClass(all, held.Data(), *change.former));
    // The layout of today: the text at 0, the former 5 as a double at 8 and the number of B at 16,
    // where it was before.
    const auto expectTaken = [&](const UDClassInst* one) {
        ASSERT_EQ(&*b, &ClassOf(*one));
        EXPECT_EQ("old", LStrHandleToStdString(*static_cast<LStrHandle*>(one->data)));
        EXPECT_EQ(5.0, *reinterpret_cast<double*>(ValueAt(one->data, 8)));
        EXPECT_EQ(7, *reinterpret_cast<int64_t*>(ValueAt(one->data, 16)));
    };
    expectTaken(*at(0));
    expectTaken(*static_cast<UDClassInst**>((*at(1))->data));
    // A value that shared the default of the former class shares that of the new one afterwards.
    EXPECT_EQ(a->DefaultInst(), *at(2));
    // The default of Box is not part of held, so the calls above did not reach it.
    ReplaceAllClassData();
    expectTaken(*static_cast<UDClassInst**>(box->DefaultInst()->data));

    // A version that nobody knows: the value stays what it was.
    a.parts.version = {1, 0, 2, 0};
    a.parts.data = Number();
    OMUDClassRef made;
    ASSERT_EQ(0, OMUDClassMgr::Get()->MakeUDClass(a, a.object.Get(), &made));
    // Made before the exchange, so it is a value of the former class.
    Inst kept(*a);
    SetText(kept, 0, "kept");
    const OMUDClassRef former = std::exchange(a.object, made);
    ASSERT_EQ(0, OMUDClassMgr::Get()->ReplaceUDClasses({{former, made}}));
    EXPECT_EQ(1402, FindAndReplaceDataForUDClass(ofA, &kept, *former));
    EXPECT_EQ("kept", TextAt(kept, 0));
}

TEST_F(UDClassInstTest, BetweenContextsValuesKeepTheirData) {
    // The same name in contexts 1 and 2 makes two classes that know nothing of each other.
    MadeClass here("A.qxclass", {.data = NumberAndText()}), there("A.qxclass", {.data = NumberAndText(), .context = 2});
    Inst value(*here), copy(*there);
    SetText(value, 8, "moved");
    EXPECT_EQ(0, UDClassInstCopy(&value, &copy));
    // The copy takes over the data but stays a value of the class in its own context.
    EXPECT_EQ(&*there, &ClassOf(*copy.value));
    EXPECT_EQ("moved", TextAt(copy, 8));
}

TEST_F(UDClassInstTest, BetweenContextsValuesAreEqualWhenTheirDataAre) {
    MadeClass here("A.qxclass", {.data = Number()}), there("A.qxclass", {.data = Number(), .context = 2}),
        renamed("Z.qxclass", {.data = Number(), .context = 2}),
        changed("A.qxclass", {.data = NumberAndText(), .context = 3});
    Inst value(*here), copy(*there), ofRenamed(*renamed), ofChanged(*changed);
    const auto compare = [&](Inst& other, int32_t ordering) {
        return CompareClassInstValues({}, 0, &value, &other, ordering, 0, 0);
    };
    // With ordering 1 the names and the data decide, so values of the two classes named A are
    // equal. With 0 the classes themselves must be the same.
    EXPECT_EQ(0, compare(copy, 1));
    EXPECT_NE(0, compare(copy, 0)) << "the classes are different ones";
    // "A.qxclass" comes before "Z.qxclass", so the result is negative; the macro has the 0 on its
    // left.
    EXPECT_GT(0, compare(ofRenamed, 1));
    // The same name is not enough for equality when the data have another type. Which of the two
    // comes first is left open.
    EXPECT_NE(0, compare(ofChanged, 1));
    copy.At<int64_t>(0) = 6;
    // The names are equal again, so the data decide: 0 comes before 6.
    EXPECT_GT(0, compare(copy, 1));
}

TEST_F(UDClassInstTest, AClassStaysAsLongAsItHasValues) {
    Inst value;
    {
        MadeClass a("A.qxclass", {.data = NumberAndText()});
        SetToClassDefault(&value, *a);
        SetText(value, 8, "left");
    }
    UDClassPtr found;
    // The name is no longer registered, so the look-up fails, while the class object lives on
    // through the value.
    EXPECT_EQ(7, FindUDClass(value.value->udClass->Name(), 1, IUDClassMgr::kLoaded, &found));
    EXPECT_EQ("left", TextAt(value, 8));
    Inst copy;
    // A value of a class that is no longer registered can still be copied.
    EXPECT_EQ(0, AssignUDClassInst(value.value, &copy));
}

// A thread has found a class, or a placeholder, and makes a value of it when that has just gone.
TEST_F(UDClassInstTest, AClassStaysForTheFirstValueOfWhoHasFoundIt) {
    OMUDClassRef missing, gone;
    const auto find = [](OMUDClassRef* found) {
        EXPECT_EQ(0, OMUDClassMgr::Get()->FindUDClassByName(LinkId("B.qxclass").GetQualifiedName(), 1,
                                                            IUDClassMgr::kLoad, found));
    };
    // B does not exist yet, so this gives a placeholder. The same call inside the block finds the
    // real class, which is gone from the manager when the block ends.
    find(&missing);
    {
        MadeClass above("A.qxclass", {.data = NumberAndText()});
        MadeClass b("B.qxclass", {.parents = {&above}});
        find(&gone);
    }
    // The first values are made when neither class can be found any more in its former role; just
    // the two references have kept them.
    Inst kept(*missing), value(*gone);
    EXPECT_TRUE(missing->IsPlaceholder() && !gone->IsPlaceholder());
    // From here on only the values keep the classes in being.
    missing = {}, gone = {};
    MadeClass("C.qxclass", {});  // what nobody needs goes with it
    EXPECT_EQ("B.qxclass", kept.value->udClass->Name().Last());
    // The text belongs to the level of A, so writing it needs the class above B too, which must
    // have stayed along with it.
    SetText(value, 8, "text");
    EXPECT_EQ("text", TextAt(value, 8));
}

using UDClassInstThreadTest = UDClassInstTest;
// Four threads look up A, make values of it and copy them, while this one makes and drops B 2000
// times and renames A now and then. No look-up of A may fail and no instance may be left.
TEST_F(UDClassInstThreadTest, ThreadsFindClassesWhileOthersComeOrAreRenamed) {
    MadeClass a("A.qxclass", {.data = NumberAndText()});
    std::atomic<bool> ends{false};
    std::atomic<int> missed{0};
    const QualifiedName ofB = LinkId("B.qxclass").GetQualifiedName();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            while (!ends) {
                UDClassPtr found;
                // A may be renamed after its name has been read here and before it is looked up.
                // The look-up has to succeed even then.
                missed += FindUDClass(a->Name(), 1, IUDClassMgr::kLoaded, &found) != 0;
                Inst value(*a), copy;
                SetText(value, 8, "x");
                missed += AssignUDClassInst(value.value, &copy) != 0;
                OMUDClassRef b;  // its library may go just now
                // B may or may not be there, so a failure is not counted. If it is found, the
                // reference must keep it usable although it is being removed.
                if (!OMUDClassMgr::Get()->FindUDClassByName(ofB, 1, IUDClassMgr::kLoaded, &b)) b->CheckInstantiable();
            }
        });
    for (int i = 0; i < 2000; i++) {
        // The result is not kept, so the class is registered and removed again within this
        // statement.
        std::make_unique<MadeClass>("B.qxclass", MadeClass::Parts{.parents = {&a}});
        // Goes on to the renaming only for i = 0, 100 and so on up to 1900, that is 20 times.
        if (i % 100) continue;
        const std::string name = "Library" + std::to_string(i) + ".qxlib:A.qxclass";
        EXPECT_EQ(0, OMUDClassMgr::Get()->RenameUDClass(*a, LinkId(name.c_str())));
    }
    ends = true;
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(0, missed);
    EXPECT_EQ(0, a->CountInsts());
}

TEST_F(UDClassInstThreadTest, ValuesAreTakenUpWhileDataNameMoreClasses) {
    const TDImpPtr root = GetRootUDClassInstTD();
    {
        MadeClass late("Late.qxclass", {.data = NumberAndText()});
        // The address is that of the pointer inside the temporary, which lives until Saved has
        // returned.
        gSavedLate = Saved(root, &Inst(*late));
    }
    std::atomic<bool> ends{false};
    std::thread reader([&] {
        // New names without end make the manager add placeholders, and drop unused ones, while the
        // other thread goes through the classes.
        for (int i = 0; !ends; i++) {
            const std::string name = "C" + std::to_string(i) + ".qxclass";
            OMUDClassRef found;
            OMUDClassMgr::Get()->FindUDClassByName(LinkId(name.c_str()).GetQualifiedName(), 1, IUDClassMgr::kLoad,
                                                   &found);
        }
    });
    int left = 0;
    // Each round begins without Late, so Box and kept get values of a placeholder. Then the class
    // comes, and the default of Box has to take it up. All three go at the end of the round, in
    // reverse order.
    for (int i = 0; i < 600; i++) {
        MadeClass box("Box.qxclass", {.data = (MakeClusterTD() << root).Canonical(), .setDefaults = SetToSavedValue});
        Inst kept(OMUDClassMgr::Get()->Root());
        SetToSavedValue(&kept);
        MadeClass late("Late.qxclass", {.data = NumberAndText()});
        ReplaceAllClassData();
        // Counts the rounds in which a placeholder was overlooked; a single one makes the test
        // fail.
        left += ContainsPlaceholderData(box->DataTD(), box->DefaultInst()->data);
    }
    ends = true;
    reader.join();
    EXPECT_EQ(0, left);
}

// Saved values, and the history by which they become those of today, damaged.
TEST_F(UDClassInstTest, FuzzedValuesDoNoHarm) {
    const StartWaveforms waveforms;
    const TDImpPtr today = (MakeClusterTD() << GetStringTDR() << GetInt64TDR() << GetFloat64TDR()).Canonical();
    std::string saved, derived;
    {
        MadeClass a("A.qxclass", {.data = NumberAndText()}), b("B.qxclass", {.parents = {&a}, .data = Number()});
        Inst value(*a), below(*b);
        SetText(value, 8, "old");
        below.At<int64_t>(16) = 7;
        // One value of A itself and one of B below it, both later read through the type of A.
        saved = Saved(a->InstanceTD(), &value);
        derived = Saved(a->InstanceTD(), &below);
    }
    const ClassVersion before{1, 0, 0, 0}, between{1, 0, 0, 4}, now{1, 0, 1, 0};
    const std::string history = SavedHistory(
        LinkId("A.qxclass"),
        {{before, NumberAndText(), {}}, {between, NumberAndText(), {0xFFFFFFFE}}, {now, today, {1, 0xFFFFFFFF, 0}}});
    // Damage is confined to what lies between the tags, so that it reaches the reader of the
    // history and does not stop at the XML around it.
    const size_t start = history.find("<Val>") + 5, length = history.rfind("</Val>") - start;
    uint32_t read = 0;
    const uint32_t all = Fuzz(300, [&](FuzzRandom& random) {
        std::string damaged = history;
        // About half of the rounds keep the history whole, so that damaged values get as far as
        // the conversion.
        if (random() % 2) damaged.replace(start, length, Damaged(history.substr(start, length), random));
        // Making the class must succeed even if its history is damaged, as the constructor of
        // MadeClass checks.
        MadeClass a("A.qxclass", {.data = today, .version = now, .genealogy = damaged});
        MadeClass b("B.qxclass", {.parents = {&a}, .data = Number()});
        for (const std::string& bytes : {saved, derived}) {
            Inst value(*a), kept(OMUDClassMgr::Get()->Root());
            read += !Load(a->InstanceTD(), random() % 2 ? Damaged(bytes, random) : bytes, &value);
            // Read as a value of the root, damaged bytes may name any class. Whatever could be
            // loaded must also be fit for saving.
            if (!Load(GetRootUDClassInstTD(), Damaged(bytes, random), &kept)) Saved(GetRootUDClassInstTD(), &kept);
            // Done after a failed load as well: the value left behind must be whole enough to be
            // written.
            Saved(a->InstanceTD(), &value);
            AutoDSHandle<LStrHandle> text;
            ASSERT_EQ(0, FlattenToXML(text.Var(), a->InstanceTD(), &value, 0, false));
            // Moves pieces of the XML about, cut at line ends and tags, so that elements turn up
            // missing, twice or in the wrong place.
            const LongText changed(Rearranged(LStrHandleToStdString(text.Get()), "\n<", random));
            if (!UnFlattenFromXML(changed.Get(), a->InstanceTD(), &value, nullptr, 0)) Saved(a->InstanceTD(), &value);
        }
    });
    // Makes sure that enough loads succeed. If nearly all were refused at the start, the
    // conversion behind them would go untested.
    EXPECT_LT(all / 10, read);
}

}  // namespace
