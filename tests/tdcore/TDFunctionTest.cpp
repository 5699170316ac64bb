/*
 * Tests function types, which pair a list of elements with one terminal entry each, plus a pane
 * code, flags, a timestamp and an optional recursive element. Pane() builds them and Reread()
 * sends them through a saved record, so the tests can tell what a given version keeps. Thralls are
 * tested from hand-made records. Recursive types depend on the global gTDSwitches, which each test
 * that turns them on must turn off again before it ends.
 */
#include "tdcore/TDFunction.h"

#include "Texts.h"
#include "Values.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDUtility.h"

using namespace std::string_literals;

namespace {

TDImpPtr Pane(const std::vector<std::pair<TDImpPtr, uint32_t>>& terminals) {
    const TDImpPtr function = MakeEmptyFunctionTD();
    for (const auto& [type, entry] : terminals) {
        function.AppendEltTD(type);
        // Entries are found by the element's index, so one must be appended for each element, in
        // the same order.
        AppendFunctionPtabEntry(function, entry);
    }
    SetFunctionPaneInfo(function, PaneCode::Make(4815, 1));
    return function;
}

// Through its saved record; null when it cannot be saved or read.
TDImpPtr Reread(const TDImpPtr& type, uint32_t version) {
    PersistTDData persist(version);
    UHandle flat = nullptr;
    TDImpPtr back;
    if (!FlattenOneType(persist, type, &flat)) UnFlattenOneType(persist, flat, &back);
    DSDisposeHandle(flat);
    return back;
}

TEST(TDFunctionTest, PaneCodes) {
    const PaneCode code = PaneCode::Make(4835, 2);
    // The pattern's distance from 4800 sits above three bits for the modifier: 35 * 8 + 2 = 0x11A.
    // No pane reads as 4799, one below the first pattern.
    EXPECT_EQ(0x011A, code.Raw());
    EXPECT_EQ(4835, code.PatternNumber());
    EXPECT_EQ(2, code.Modifier());
    EXPECT_EQ(4799, PaneCode::None().PatternNumber());
}

TEST(TDFunctionTest, RecordsKeepWhatTheirVersionKnows) {
    StartTypes types;
    const TDImpPtr function =
        Pane({{GetInt32TDR(), kPtabRequired | kPtabSlice}, {GetStringTDR(), kPtabOutput | 0x3C001F}});
    SetFunctionFlags(function, kFunctionHasTimestamp);
    SetFunctionTimestamp(function, 5, 6);
    EXPECT_TRUE(Reread(function, kRunningVersion).IsSame(function.Canonical()));
    // The index is split within the entry: 0x1F gives the low five bits, 31, and 0x3C0000 holds 15
    // for the bits above, so 15 * 32 + 31 = 511.
    EXPECT_EQ(511u, FunctionEltInPlaceIndex(function, 1));

    // This version drops the slice flag but keeps the whole index. The one before it keeps only
    // the low five bits, hence 31.
    const TDImpPtr old = Reread(function, 0x10004017);
    EXPECT_EQ(uint32_t{kPtabRequired}, FunctionPtabEntry(old, 0));
    EXPECT_EQ(511u, FunctionEltInPlaceIndex(old, 1));
    EXPECT_EQ(31u, FunctionEltInPlaceIndex(Reread(function, 0x10004016), 1));
    // There are two terminals, so index 2 is out of range: reading gives 0 and setting gives error
    // 1.
    EXPECT_EQ(0u, FunctionPtabEntry(function, 2));
    EXPECT_EQ(1, SetFunctionPtabEntry(function, 0, 2));
}

TEST(TDFunctionTest, RecursiveElementsNeedTheSwitch) {
    StartTypes types;
    const TDImpPtr function = Pane({{GetInt32TDR(), 0}});
    auto& imp = static_cast<TDFunctionImp&>(*function);
    // While the switch is off, setting the element is refused with error 53.
    EXPECT_EQ(53, imp.SetRecursiveElement(GetInt32TDR()));
    gTDSwitches.recursiveTypesEnabled = true;
    EXPECT_EQ(0, imp.SetRecursiveElement(GetFloat64TDR()));
    EXPECT_TRUE(FunctionRecursiveElement(Reread(function, kRunningVersion)).IsSame(GetFloat64TDR()));
    gTDSwitches.recursiveTypesEnabled = false;
    // With the switch off again the element is not reported, though it was set before.
    EXPECT_FALSE(FunctionRecursiveElement(function));
}

// Panes with the same elements and terminals whose recursive elements differ have the same bytes in their records.
TEST(TDFunctionTest, KnownRecordsDoNotHideRecursiveElements) {
    StartTypes types;
    gTDSwitches.recursiveTypesEnabled = gTDSwitches.flatTypeCacheEnabled = true;
    // The second pass meets bytes the cache already knows from the first. Answering from the cache
    // alone would bring back the 64-bit float.
    for (const TDImpPtr& element : {GetFloat64TDR(), GetFloat32TDR()}) {
        const TDImpPtr function = Pane({{GetInt32TDR(), 0}});
        static_cast<TDFunctionImp&>(*function).SetRecursiveElement(element);
        EXPECT_TRUE(FunctionRecursiveElement(Reread(function, kRunningVersion)).IsSame(element));
    }
    gTDSwitches.recursiveTypesEnabled = gTDSwitches.flatTypeCacheEnabled = false;
}

// A void type, and a function of it with one output that others follow.
std::string ThrallRecord(const std::string& entry, const std::string& thralls) {
    const std::string body = "\0\xF0\0\1\0\0\0\0\xFF\xFF"s + entry + '\0' + static_cast<char>(thralls.size()) + thralls;
    // The length byte counts itself and the byte before it, hence the 2. It is a single byte, so
    // the body must stay short.
    return "\0\0\0\2\0\4\0\0\0"s + static_cast<char>(body.size() + 2) + body + "\0\1\0\1"s;
}

TEST(TDFunctionTest, ThrallsAreKept) {
    StartTypes types;
    // New records hold each thrall's number plus one, and 0 ends the list: 2 and 3 stand for 1 and
    // 2. The repeated 2 is dropped, as the text and the record saved again both show.
    const TDImpPtr function = LoadType(ThrallRecord("\0\0\1\0"s, "\2\3\2\0"s));
    ShortText text;
    FunctionThrallText(function, text);
    EXPECT_EQ("0[1 2 ]", text.Str());
    // False while the list holds both 1 and 2; the last check gives true for a list of 1 alone.
    EXPECT_FALSE(FunctionEltIsThralledTo(function, 0, 1));
    EXPECT_EQ(ThrallRecord("\0\0\1\0"s, "\2\3\0"s), SavedType(function));
    EXPECT_TRUE(FunctionEltIsThralledTo(LoadType(ThrallRecord("\0\0\1\0"s, "\2\0"s)), 0, 1));

    // Old data hold the number itself; the highest has no place in new records.
    const TDImpPtr old = LoadType(ThrallRecord("\1\0"s, "\xFF\0"s), 0x08108000);
    EXPECT_TRUE(FunctionEltIsThralledTo(old, 0, 255));
    // With one added, 255 would become 256, which does not fit into the byte.
    SavedType(old, kRunningVersion, 1);
}

TEST(TDFunctionTest, RecursiveTypesStayWhileSomethingReachesThem) {
    StartTypes types;
    gTDSwitches.recursiveTypesEnabled = true;
    QualifiedName name;
    name.SetFromString("Self.vi");
    const TDImpPtr inner = MakeNumericTD(kTCInt32);
    // The typedef is set before Canonical(), since the lookups below go by it.
    inner.SetTypedefAttr(MakeTypedefAttr(name, 1));
    TDImpPtr self = inner.Canonical();
    {
        const TDImpPtr function = Pane({{GetInt32TDR(), 0}});
        static_cast<TDFunctionImp&>(*function).SetRecursiveElement(self);
        EXPECT_EQ(1, RegisterRecursiveType(self));
        EXPECT_EQ(0, RegisterRecursiveType(function));
        EXPECT_EQ(0, RegisterRecursiveType(function));
    }
    // Kept apart from self, so the type can still be looked up after that reference is gone.
    const TDTypedefImpPtr key = self.GetTypedef();
    // After self is released the array is what still reaches the type, so the first collection
    // must keep its entry. Once the array is gone too, the second must drop it.
    TDImpPtr holder = MakeArrayTD(1, self);
    self.Release();
    GarbageCollectTypes();
    EXPECT_TRUE(LookupRecursiveType(key));
    holder.Release();
    GarbageCollectTypes();
    EXPECT_FALSE(LookupRecursiveType(key));
    gTDSwitches.recursiveTypesEnabled = false;
}

TEST(TDFunctionTest, PanesCompareTerminalByTerminal) {
    const TDImpPtr a = Pane({{GetInt32TDR(), kPtabRequired}}), b = Pane({{GetInt32TDR(), kPtabRecommended}}),
                   more = Pane({{GetInt32TDR(), 0}, {GetInt32TDR(), 0}}),
                   text = Pane({{GetStringTDR(), kPtabRequired}});
    EXPECT_EQ(0u, a.CmpTD(Pane({{GetInt32TDR(), kPtabRequired}})));
    // Each kind of difference has its own bit: 0x2000 for a terminal entry, 0x1000 for the number
    // of terminals and 0x100 for an element's type.
    EXPECT_EQ(0x2000u, a.CmpTD(b));
    EXPECT_EQ(0x1000u, a.CmpTD(more));
    EXPECT_TRUE(a.CmpTD(text) & 0x100);
    // 0xFFFF means that no input is dynamic. Setting the entry then changes the pane in place, so
    // the comparisons with it have to come first.
    EXPECT_EQ(0xFFFF, FunctionFirstDynamicInput(a));
    SetFunctionPtabEntry(a, kPtabDynamic, 0);
    EXPECT_EQ(0, FunctionFirstDynamicInput(a));
}

}  // namespace
