/*
 * Checks type references and what is built on them: the dictionary that interns types, containers,
 * walks over nested types, visitors, static holders and the list of numbered types. Number and
 * TestKinds::List give fresh writable types, and Canonical turns one into the shared object of the
 * dictionary, which refuses changes. Many tests rest on this difference: IsSame asks for the same
 * object, while CmpTD and Compare look at the contents. The dictionary and gTDSwitches are shared
 * by all tests in the process, so tests compare counts with a count taken before and put the
 * switches back.
 */
#include "tdcore/TDImpPtr.h"

#include <string>
#include <thread>

#include "DebugCapture.h"
#include "TestKinds.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TMTypeList.h"

namespace {

TDImpPtr Number(const char* name = "") { return TestKinds::Number(name); }

// A null reference answers by itself instead of reaching through the pointer: type code 255, size
// 0, and offsets come back as they were, here 5.
TEST(TDImpPtrTest, AnswersForNull) {
    const TDImpPtr null;
    uint32_t data = 0;
    EXPECT_EQ(255, null.TypeCode());
    EXPECT_EQ(0u, null.DataSize());
    EXPECT_EQ(5u, null.AlignOffset(5));
    EXPECT_EQ(1, null.InflateDefData(&data, false, true));
    EXPECT_EQ(0x100000u, null.VerifyData(&data));
    EXPECT_EQ(1, null.CopyData(nullptr, &data));
    // With both pointers given, the missing type is the error, 42. The null source one line above
    // gives 1, so arguments are looked at before the type.
    EXPECT_EQ(42, null.CopyData(&data, &data));
    EXPECT_EQ(42, null.SetName("a"));
    EXPECT_FALSE(null.IsNumeric());
    EXPECT_EQ(0u, null.CmpTD(null));
    // 0x100 says that the types are different, whereas two nulls are equal. Compare also needs an
    // order, and puts null before a real type from both sides.
    EXPECT_EQ(0x100u, null.CmpTD(Number()));
    EXPECT_EQ(1, Number().Compare(null));
    EXPECT_EQ(-1, null.Compare(Number()));
    EXPECT_FALSE(null.Canonical());
}

TEST(TDImpPtrTest, AnInternedTypeIsSharedAndNeverChanges) {
    const TDImpPtr a = Number("x"), b = Number("x");
    const TDImpPtr interned = a.Canonical();
    // Here a and b are two objects with equal contents, and both lead to one interned object.
    // Neither becomes that object itself, so a caller has to go on with the result of Canonical.
    EXPECT_TRUE(interned.IsSame(b.Canonical()));
    EXPECT_TRUE(interned.IsSame(interned.Canonical()));
    EXPECT_FALSE(interned.IsSame(a));
    EXPECT_FALSE(interned.IsSame(Number("y").Canonical()));

    // Others may hold the interned object, so each attempt to write fails: the setters return 42
    // and TDW gives nothing to write through.
    EXPECT_EQ(42, interned.SetName("z"));
    EXPECT_EQ(42, interned.SetGeneric(true));
    EXPECT_FALSE(interned.Ephemeralize());
    EXPECT_FALSE(interned.IsEphemeral());
    EXPECT_FALSE(TDW(interned));

    // A change starts from a copy. The copy is writable, an empty name counts as no name, and the
    // interned type keeps its own.
    const TDImpPtr copy = interned.StrippedCopy();
    EXPECT_EQ(0, copy.SetName(""));
    EXPECT_FALSE(copy.HasName());
    EXPECT_TRUE(interned.HasName());
}

TEST(TDImpPtrTest, PurgeDropsTypesThatNobodyHolds) {
    TDDictionary& dictionary = GetTDDictionary();
    // Interning the list interns its element too. The number is then held by the list alone, and
    // the list by this variable alone.
    TDImpPtr list = TestKinds::List({Number("only in the list")}, "purged").Canonical();
    const auto purge = [&dictionary] {  // a type's elements may go only after it
        // Purges until a pass drops nothing. If there are 10 types and a pass drops the list, the
        // next sees 9 and can drop the number, and the one after that finds 8 before and after and
        // ends the loop.
        for (uint32_t count = 0; count != dictionary.Count(); dictionary.Purge()) count = dictionary.Count();
        return dictionary.Count();
    };
    const uint32_t before = purge();
    // Both the list and its number must be counted here. The check also keeps the unsigned before
    // - 2 from wrapping round.
    EXPECT_GE(before, 2u);
    list.Release();
    EXPECT_EQ(before - 2, purge());
}

TEST(TDDictionaryThreadTest, ThreadsThatInternTheSameTypesGetTheSameObjects) {
    constexpr int kThreads = 8, kTypes = 200;
    // Sized before the threads start and not resized later, so the references that the threads
    // hold to their own vectors stay valid. The threads share just the dictionary.
    std::vector<std::vector<TDImpPtr>> all(kThreads);
    std::vector<std::thread> threads;
    for (auto& mine : all)
        threads.emplace_back([&mine] {
            // Type i has an unnamed number and one named i. Eight threads ask 200 times each, and
            // the 1600 answers must be 200 objects.
            for (int i = 0; i < kTypes; i++)
                mine.push_back(TestKinds::List({Number(), Number(std::to_string(i).c_str())}, "list").Canonical());
        });
    for (std::thread& thread : threads) thread.join();
    for (int i = 0; i < kTypes; i++)
        for (const auto& mine : all) ASSERT_TRUE(mine[i].IsSame(all[0][i])) << i;
}

TEST(TDImpPtrTest, ComparesAttributesByTheOptions) {
    const TDImpPtr a = Number("a"), b = Number("b"), plain = Number();
    // CmpTD passes over names unless kCmpNames asks for them, then a different or a lacking name
    // gives 0x8000. Compare does count names: no name comes before "a", and "a" before "b".
    EXPECT_EQ(0u, a.CmpTD(b));
    EXPECT_EQ(0x8000u, a.CmpTD(b, kCmpNames));
    EXPECT_EQ(0x8000u, a.CmpTD(plain, kCmpNames));
    EXPECT_LT(plain.Compare(a), 0);
    EXPECT_LT(a.Compare(b), 0);

    QualifiedName name;
    ASSERT_EQ(0, name.SetFromString("lib:T.ctl"));
    const TDImpPtr early = Number(), late = Number();
    early.SetTypedefAttr(MakeTypedefAttr(name, 1));
    late.SetTypedefAttr(MakeTypedefAttr(name, 2));
    // Both typedefs have the same name and differ in the number alone, 1 or 2. That gives the mild
    // answer 1, as does a typedef on one side only; the options turn the same difference into
    // 0x100, 0x20 or nothing.
    EXPECT_EQ(1u, early.CmpTD(late));
    EXPECT_EQ(1u, early.CmpTD(plain));
    EXPECT_EQ(0x100u, early.CmpTD(late, kCmpTypedefIsDifferent));
    EXPECT_EQ(0x20u, early.CmpTD(late, kCmpTypedefIs0x20));
    EXPECT_EQ(0u, early.CmpTD(late, kCmpTypedefAloneIsFine));
    EXPECT_EQ(0u, early.CmpTD(late, kCmpIgnoreTypedefTimes));
    EXPECT_EQ(0u, early.CmpTD(late, kCmpIgnoreTypedefs));

    const TDImpPtr generic = Number();
    generic.SetGeneric(true);
    EXPECT_EQ(0x100u, generic.CmpTD(plain, kCmpGeneric));
    EXPECT_EQ(0x100u, TestKinds::List({}).CmpTD(plain));
    // Unwrapping compares a cluster of a single element as that element. Without it, a cluster and
    // a number are different types.
    EXPECT_EQ(0u, TestKinds::List({plain}).CmpTDUnwrapped(plain));
}

TEST(TDImpPtrTest, AlignsOffsetsUpToTheMaximum) {
    // The switches are global, so the old values come back at the end. The checks inside the loop
    // do not leave the test early, so that line is reached.
    const TDSwitches saved = gTDSwitches;
    const struct {
        // For a four byte number at offset 5, a maximum of 8 gives 8, and a maximum of 2 gives 6.
        // Maximums of 1 and 0 both leave the offset alone, and 8 is aligned already.
        uint32_t maximum, offset, expected;
    } cases[] = {{8, 5, 8}, {2, 5, 6}, {1, 5, 5}, {0, 5, 5}, {8, 8, 8}};
    for (const auto& c : cases) {
        gTDSwitches.defaultMaxAlignment = c.maximum;
        EXPECT_EQ(c.expected, Number().AlignOffset(c.offset)) << c.maximum;
    }
    gTDSwitches = saved;
}

// What references know without asking the type.
TEST(TDImpPtrTest, NotedSizesAndCodesAreTheTypesOwn) {
    const TDImpPtr cluster = (MakeClusterTD() << GetUInt8TDR() << GetFloat64TDR()).Canonical();
    for (const TDImpPtr& type :
         {GetVoidTDR(), GetBooleanTDR(), GetInt16TDR(), GetUInt64TDR(), GetFloatExtTDR(), GetComplexExtTDR(),
          GetStringTDR(), GetSubStringTDR(), GetPathTDR(), GetTagTDR(), GetPictTDR(), GetFixedPointTDR(),
          GetVariantTDR(), GetTimestampTDR(), GetEmptyClusterTDR(), GetErrorIOTDR(), cluster}) {
        // Asked twice, so that a size which the reference has kept from the first turn is compared
        // as well.
        for (int turn = 0; turn < 2; turn++) EXPECT_EQ(type->DataSize(nullptr), type.DataSize()) << type.TypeCode();
        EXPECT_EQ(type.TypeCode(), type.PlainCode());
        EXPECT_EQ(type->ShapeCode(1), type.ShapeCode()) << type.TypeCode();
    }
    EXPECT_EQ(sizeof(SubStringRec), GetSubStringTDR().DataSize());
    // One byte, seven bytes of gap so that the float starts at 8, and eight bytes for the float.
    EXPECT_EQ(16u, cluster.DataSize());
}

TEST(TDContainerTest, HoldsInternedElementsAndCopiesWritableOnes) {
    const TDImpPtr interned = Number("i").Canonical(), writable = Number("w");
    // The interned element can't change, so the list shares it. The writable one is copied, or the
    // renaming below would change the list from outside.
    const TDImpPtr list = TestKinds::List({interned, writable});
    writable.SetName("changed");
    EXPECT_TRUE(GetEltTDR(list, 0).IsSame(interned));
    EXPECT_EQ(1, list.FindEltByName("w"));
    EXPECT_EQ(-1, list.FindEltByName("changed"));

    DebugCapture capture;
    // A null element and a position behind the last element are refused with 1 and leave the list
    // at two elements. A list that is interned refuses with 42 instead.
    EXPECT_EQ(1, list.AppendEltTD(TDImpPtr()));
    EXPECT_EQ(1, list.ReplaceEltTD(interned, 2));
    EXPECT_EQ(2u, list.NumElts());
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Trying to append an invalid TD to a TDMultiContainer"));
    EXPECT_EQ(42, list.Canonical().AppendEltTD(interned));

    TDWMultiContainer builder(TestKinds::List({}));
    // One null element spoils the whole chain: the two valid elements after it are not appended
    // either.
    builder << TDImpPtr() << interned << interned;
    EXPECT_EQ(0u, builder.NumElts());
}

TEST(TDContainerTest, OrderOfElementsMakesAnotherType) {
    const TDImpPtr a = Number("a"), b = Number("b");
    const TDImpPtr ab = TestKinds::List({a, b}), ba = TestKinds::List({b, a});
    // The hash has to depend on positions, not just on the set of elements.
    EXPECT_NE(ab->Hash(), ba->Hash());
    EXPECT_FALSE(ab->IsEqual(*ba));
    EXPECT_TRUE(ab->IsEqual(*TestKinds::List({a, b})));
    // A list that is the beginning of a longer one comes before it.
    EXPECT_LT(TestKinds::List({a}).Compare(ab), 0);
}

TEST(TDContainerTest, WalksReplaceNodesAndSkipWhatIsInside) {
    TDImpPtr tree = TestKinds::List({TestKinds::List({Number("a")}, "inner"), Number("b")}, "outer");
    std::string seen;
    const auto always = [](const TDImpPtr&) { return true; };
    const auto name = [](const TDImpPtr& node) {
        // A name is stored with its length in the first byte, so the text starts at the second: 5
        // and then "inner".
        return std::string(reinterpret_cast<const char*>(node.GetName()) + 1, node.GetName()[0]);
    };
    tree.Traverse(
        [&](const TDImpPtr& node) {
            seen += name(node) + ' ';
            // What the function returns steers the walk: 0 goes on, and -1 goes on but leaves out
            // what is inside the node. So "a" is not seen, but "b" after it is.
            return name(node) == "inner" ? -1 : 0;
        },
        always);
    EXPECT_EQ("outer inner b ", seen);

    // The walk puts the node back into the tree only if the function sets the flag, so it is set
    // for each node, true or false.
    EXPECT_EQ(0, tree.TraverseW([&](TDImpPtr& node, bool* replace) {
        *replace = name(node) == "a";
        if (*replace) node = Number("replaced");
        return 0;
    }, always));
    seen.clear();
    // Any other value ends the walk and becomes its result. "b" is missing because 7 came back
    // before it.
    EXPECT_EQ(7, tree.Traverse(
                     [&](const TDImpPtr& node) {
                         seen += name(node) + ' ';
                         return name(node) == "replaced" ? 7 : 0;
                     },
                     always));
    EXPECT_EQ("outer inner replaced ", seen);
}

// Writes down the operations in the order in which they are called. Two of them pass on to the
// base class, which calls the next more general operation; VisitTD is the end of the climb and
// passes nothing on.
struct Recorder final : TDVisitor {
    std::string seen;
    void VisitTD(const TDRead<TDImp>&) override { seen += "TD "; }
    void VisitContainer(const TDRead<TDContainerImp>& td) override {
        seen += "Container ";
        TDVisitor::VisitContainer(td);
    }
    void VisitWritableCluster(const TDWrite<TDClusterImp>& td) override {
        seen += "WritableCluster " + std::to_string(td->NumElts()) + ' ';
        TDVisitor::VisitWritableCluster(td);
    }
};

TEST(TDVisitorTest, OperationsClimbTheClassTree) {
    Recorder recorder;
    const TDImpPtr list = TestKinds::List({Number()});
    EXPECT_FALSE(TDImpPtr().Accept(recorder));
    EXPECT_TRUE(list.Accept(recorder));
    // A writable cluster enters at its own operation and then climbs. The interned one below is
    // offered for reading, so the writable operation is left out and the first one recorded is
    // that for containers.
    EXPECT_EQ("WritableCluster 1 Container TD ", recorder.seen);
    recorder.seen.clear();
    list.Canonical().Accept(recorder);
    EXPECT_EQ("Container TD ", recorder.seen);
}

TEST(StaticTDRTest, HoldersFillOnceAndAgainAfterTheirRelease) {
    static StaticTDR holder;
    const auto make = [] { return Number("static").Canonical(); };
    const TDImpPtr* first = &holder.Get(make);
    // The holder is filled already, so the second function has no effect and the same place comes
    // back.
    EXPECT_EQ(first, &holder.Get([] { return Number("other"); }));
    EXPECT_STREQ("static", reinterpret_cast<const char*>(first->GetName() + 1));
    ReleaseStaticTDRs();
    // The release empties the holder but leaves it in place, so first can still be read and shows
    // null. The next Get fills it again.
    EXPECT_FALSE(*first);
    EXPECT_TRUE(holder.Get(make));
    ReleaseStaticTDRs();
}

TEST(TMTypeListTest, UsesFreePositionsAgain) {
    TMTypeList list;
    int32_t id = 0;
    for (int i = 0; i < 3; i++) list.Insert(Number(), &id);
    // Ids start at 1, so three insertions end at 3.
    EXPECT_EQ(3, id);
    EXPECT_EQ(0, list.ClearTD(3));
    EXPECT_EQ(0, list.ClearTD(1));
    // The lowest free id is taken first, whatever the order of clearing: 1, then 3, and then the
    // list grows to 4.
    for (int32_t expected : {1, 3, 4}) {
        list.Insert(Number(), &id);
        EXPECT_EQ(expected, id);
    }
    // SetTD replaces within 1 to 4 and doesn't make the list longer: 0 and 5 are refused. Reading
    // past the end gives null.
    EXPECT_EQ(1, list.SetTD(0, Number()));
    EXPECT_EQ(1, list.SetTD(5, Number()));
    EXPECT_FALSE(list.GetTD(9));
}

}  // namespace
