/*
 * Checks the types whose values are instances of classes: their packed names, their ids, how they
 * are compared and saved, and what becomes of their values. The types know a class by name and
 * context, and ask the class manager for the class itself. TestClasses plays that manager while it
 * lives, with a class A and its descendant B. It comes after StartTypes in each test, so it is
 * destroyed first and its types are let go while the type system still runs.
 */
#include "tdcore/TDUDClassInst.h"

#include "TestClasses.h"
#include "Texts.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDFunction.h"
#include "tdcore/Values.h"
#include "tdutils/FunctionChanges.h"

namespace {

// Writes each name after a byte with its length and ends with a zero byte: "Lib" and "A" become 3,
// Lib, 1, A, 0. A name has to be shorter than 256 bytes for its length to fit, and must not be
// empty, as a zero length means the end.
std::string Packed(std::initializer_list<std::string> names) {
    std::string text;
    for (const std::string& name : names) text += static_cast<char>(name.size()) + name;
    text += '\0';
    return text;
}

}  // namespace

TEST(TDUDClassInst, PackedNames) {
    // Texts that are not packed are taken whole as one name. Error 74 stands for an empty text, a
    // length of 9 before two letters, a length of 3 before one letter, and a list without names.
    // The strings with a zero byte inside are given their length, or they would end there.
    const struct {
        std::string packed;
        MgErr err;
        std::string name;
    } kCases[] = {
        {Packed({"Lib", "A"}), 0, "Lib:A"},
        {"Qarnix Object", 0, "Qarnix Object"},
        {"Plain", 0, "Plain"},
        {"", 74, ""},
        {std::string("\x09"
                     "ab\0",
                     4),
         74, ""},
        {std::string("\2ab\3c\0", 6), 74, "ab"},
        {std::string("\0", 1), 74, ""},
    };
    for (const auto& test : kCases) {
        QualifiedName name;
        std::string text;
        EXPECT_EQ(test.err, PackedPStrToQualifiedName(ShortText(test.packed), &name)) << test.packed;
        // Parts read before the error stay in the name, so the damaged text after "ab" still
        // leaves "ab".
        name.ToString(&text);
        EXPECT_EQ(test.name, text);
        ShortText back;
        // "Plain" can be read but is left out of the way back. "Qarnix Object" does come back as
        // plain text, without lengths.
        if (!test.err && test.name != "Plain") {
            EXPECT_EQ(0, QualifiedNameToPackedPStr(name, back));
            EXPECT_EQ(test.packed, back.Str());
        }
    }
}

TEST(TDUDClassInst, AnIdKnowsItsClass) {
    StartTypes types;
    const auto id = [](const char* text, uint64_t context = 1, uint16_t flags = 0) {
        return MakeUDClassInstOMId(flags, context, ShortText(text));
    };
    EXPECT_TRUE(id("X").IsSame(id("X")));
    EXPECT_FALSE(id("X").IsSame(id("X", 2)));
    // The order looks at the name and not at the context, so 0 from it doesn't mean that two ids
    // are the same.
    EXPECT_EQ(0, CompareOMIdOrder(id("X"), id("X", 2)));
    // This name gets a context of all ones when none is given. Other names keep the 0.
    EXPECT_EQ(~uint64_t{0}, id("Qarnix Object", 0)->GetContext());
    EXPECT_EQ(0u, id("X", 0)->GetContext());
    EXPECT_FALSE(MakeUDClassInstOMId(0, 0, nullptr));

    // The first argument of the type, 1, survives saving for 0x08602010 but is read back as 0 for
    // 0x08502033. The names have four letters and three, so both an even and an odd length are
    // saved.
    for (uint32_t version : {kRunningVersion, 0x08602010u, 0x08502033u}) {
        for (const char* name : {"Even", "Odd"}) {
            const TDImpPtr type = MakeUDClassInstTD(1, 5, ShortText(name), "label");
            const TDImpPtr read = LoadType(SavedType(type, version), version, 5);
            EXPECT_TRUE(read.IsSame(MakeUDClassInstTD(version > 0x08502033, 5, ShortText(name), "label"))) << version;
        }
    }
}

TEST(TDUDClassInst, ClassesCompareByAncestry) {
    StartTypes types;
    TestClasses classes;
    const TDImpPtr &a = classes.A()->InstanceTD(), &b = classes.B()->InstanceTD();
    EXPECT_TRUE(IsAncestorUDClassInstTD(a, b));
    EXPECT_FALSE(IsAncestorUDClassInstTD(b, a));
    // A class is not its own ancestor, so callers that accept the same class too must ask for that
    // separately.
    EXPECT_FALSE(IsAncestorUDClassInstTD(a, a));
    EXPECT_EQ(0u, a.CmpTD(a));
    EXPECT_EQ(64u, a.CmpTD(b));
    // With the option 0x2000 a descendant on the right side is a mild difference, 2. The other way
    // round it remains 64, because an ancestor can't stand in for its descendant.
    EXPECT_EQ(2u, a.CmpTD(b, 0x2000));
    EXPECT_EQ(64u, b.CmpTD(a, 0x2000));
    EXPECT_EQ(0x100u, a.CmpTD(GetInt32TDR()));
}

// Methods that replace those of an ancestor take their own class.
TEST(TDUDClassInst, OnlyInputsMayBeOfAnotherClass) {
    StartTypes types;
    TestClasses classes;
    // Builds a function of three terminals with one flag entry for each. The output is recognized
    // by its address, so it must not be the same type object as one of the other two, or both
    // would be marked as outputs.
    const auto pane = [](const TDImpPtr& input, const TDImpPtr& output, const TDImpPtr& other) {
        const TDImpPtr function = MakeEmptyFunctionTD();
        for (const TDImpPtr& type : {input, output, other}) {
            function.AppendEltTD(type);
            AppendFunctionPtabEntry(function, type.Get() == output.Get() ? uint32_t{kPtabOutput} : 0);
        }
        return function.Canonical();
    };
    const TDImpPtr &a = classes.A()->InstanceTD(), &b = classes.B()->InstanceTD();
    std::string why;
    // Terminals count from 0. Input 0 changes from A to its descendant B, yet the message names
    // terminal 2, where a number became a string: the change of class was accepted.
    EXPECT_TRUE(DescribeFunctionIncompatibility(pane(a, GetInt16TDR(), GetInt32TDR()),
                                                pane(b, GetInt16TDR(), GetStringTDR()), &why));
    EXPECT_EQ("The target function is incompatible, terminal 2 has changed type", why);
    why.clear();
    // The same change from A to B on the output, terminal 1, is enough to make the functions
    // incompatible.
    EXPECT_TRUE(DescribeFunctionIncompatibility(pane(GetInt16TDR(), a, GetInt32TDR()),
                                                pane(GetInt16TDR(), b, GetInt32TDR()), &why));
    EXPECT_EQ("The target function is incompatible, terminal 1 has changed type", why);
}

TEST(TDUDClassInst, ValuesHoldTheClassDefaultOrTheirOwn) {
    StartTypes types;
    TestClasses classes;
    const TDImpPtr& type = classes.A()->InstanceTD();
    UDClassInst* value = nullptr;
    // A new value makes no instance: it points to the default of the class, and the class counts
    // one holder.
    EXPECT_EQ(0, type->InflateDefData(&value, false, true, nullptr));
    EXPECT_EQ(classes.A()->DefaultInst(), value);
    EXPECT_EQ(1, classes.A()->Holders());
    EXPECT_EQ(0, type->ShrinkData(&value, &value + 1, false, nullptr));

    value = classes.New(classes.b.Get());  // of a descendant
    EXPECT_EQ("B", Saved(type, &value));
    // Shrinking gives up the value's own instance, which counts as 16 bytes, and returns to the
    // default. The call above freed 0 because the value was the default already.
    EXPECT_EQ(16, type->ShrinkData(&value, &value + 1, false, nullptr));
    EXPECT_EQ(classes.A()->DefaultInst(), value);
    EXPECT_EQ(0, Load(type, "A", &value));
    EXPECT_EQ(0, type.ResetToDefaultData(&value));
    EXPECT_EQ(classes.A()->DefaultInst(), value);
    EXPECT_EQ(0, Load(type, "A", &value));
    type->DeflateData(&value, &value + 1, true, nullptr);
    EXPECT_FALSE(value);
    // Three instances were made, one by New and two by Load. Shrinking, resetting and deflating
    // have released one each.
    EXPECT_EQ(0, classes.live);
}

TEST(TDUDClassInst, WithoutTheClassThereIsNoValue) {
    StartTypes types;
    // No TestClasses object lives here, so nobody can find the class. Making and loading values
    // fail with 7 and leave the pointer null, and deflating such a null value still succeeds.
    const TDImpPtr type = GetRootUDClassInstTD();
    UDClassInst* value = nullptr;
    EXPECT_EQ(7, type->InflateDefData(&value, false, true, nullptr));
    EXPECT_FALSE(value);
    EXPECT_EQ(7, Load(type, "x", &value));
    EXPECT_FALSE(type.IsValid());
    EXPECT_EQ(0, type->DeflateData(&value, &value + 1, false, nullptr));
}
