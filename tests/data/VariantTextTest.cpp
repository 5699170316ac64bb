/*
 * Turns values of many types into display text and compares that text exactly, line ends included.
 * TextOf puts a value into a variant, and Shown writes the variant out and then empties it. The
 * tests go from plain values to clusters, arrays, collections and attributes, and pin down where
 * the text is shortened. One test builds variants nested 60000 deep, which must end in an error
 * and not in a stack overflow.
 */
#include "data/VariantText.h"

#include "AppTexts.h"
#include "DebugCapture.h"
#include "data/Arrays.h"
#include "data/DataManager.h"
#include "data/XMLDataWriter.h"
#include "tdcore/Above.h"
#include "tdcore/GCollection.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/Values.h"
#include "typedesc/TypeText.h"

namespace {

class VariantText : public testing::Test {
protected:
    static std::string TextOf(Value& value, int32_t mode = 1) {
        QxVariant* variant = nullptr;
        EXPECT_EQ(0, QxVariantSetContents(&variant, value.Data(), &value.Type()));
        return Shown(variant, mode);
    }
    // Empties the variant it is given, so the caller's own pointer must not be used afterwards.
    static std::string Shown(QxVariant* variant, int32_t mode = 1) {
        LongText text;
        EXPECT_EQ(0, QxVariantGetContentsAsText(variant, mode, text.Var()));
        QxVariantSetToEmpty(&variant);
        return text.Str();
    }
    static TDImpPtr Type(const char* text) { return TypeFromText(text); }
    AppTexts texts;
    StartTypes types;
};

TEST_F(VariantText, Values) {
    // 1234.5 lies exactly halfway between 1.234E+3 and 1.235E+3 and goes to the even digit, hence
    // the 1.234E+3 below.
    Value number(GetInt32TDR(), -7), real(GetFloat64TDR(), 1234.5), yes(GetBooleanTDR(), uint8_t{1});
    // beyond holds 9 where the enum has two names; its text is an empty line and not an error.
    Value fruit(Type("enum u8 { \"apple\", \"pear\" }"), uint8_t{1}), beyond(fruit.Type(), uint8_t{9});
    Value text(GetStringTDR(), LongText("a\"b").Release()), queue(Type("queue i32"), 0xABu), none(GetVariantTDR());
    const struct {
        Value& value;
        const char* expected;
    } cases[] = {
        {number, "-7\n"}, {real, "1.234E+3\n"}, {yes, "TRUE\n"},       {fruit, "pear\n"},
        {beyond, "\n"},   {text, "\"a\"b\"\n"}, {queue, "000000ab\n"}, {none, "<Empty>\n"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, TextOf(c.value));
    // Mode 2 gives neither text nor an error for a number, while a null variant in mode 1 gives an
    // empty line.
    EXPECT_EQ("", TextOf(number, 2));
    EXPECT_EQ("\n", Shown(nullptr));
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    // The unit has to be set before Canonical() supplies the type for length; it is written after
    // the number.
    EXPECT_EQ(0, metres.SetUnits((TDWUnits(metres.GetUnits()) << TDUnit{3, 1}).Get()));
    Value length(metres.Canonical(), 2.5);
    EXPECT_EQ("2.500E+0 m\n", TextOf(length));
    Value path(GetPathTDR());
    FTextToPath("/a/b", 4, static_cast<Path*>(path.Data()));
    EXPECT_EQ("\"/a/b\"\n", TextOf(path));
}

TEST_F(VariantText, WhatNestsTooDeepIsAnError) {
    QxVariant* variant = nullptr;
    for (int i = 0; i < 60000; i++) {
        QxVariant* outer = nullptr;
        ASSERT_EQ(0, QxVariantCreateQxVariantInVariant(&outer));
        // The chain so far moves into the new variant and what was inside comes out. The second
        // swap makes the new variant the head of the chain and leaves the old contents in outer,
        // to be destroyed, so nothing leaks in 60000 rounds.
        std::swap(*static_cast<QxVariant**>(QxVariantGetDataPtr(outer)), variant);
        std::swap(outer, variant);
        QxVariantDestroy(outer);
    }
    LongText text;
    EXPECT_EQ(kErrNoMemory, QxVariantGetContentsAsText(variant, 1, text.Var()));
    EXPECT_EQ(kErrNoMemory, FlattenToXML(text.Var(), GetVariantTDR(), &variant, 0, false));
    EXPECT_LT(0u, CalcDataSpaceStats(&variant, 8, GetVariantTDR()).bytes);
    // Destroying has to cope with the full depth too, although writing the text refuses it.
    QxVariantDestroy(variant);
}

TEST_F(VariantText, Clusters) {
    Value value(Type("cluster { i32 \"x\", bool, cluster { i32, cluster { i32 } } \"inner\" }"));
    // A member without a name is called by its position, counted from 1. A cluster inside is
    // written in braces on one line, and a cluster inside that one shrinks to {...}.
    EXPECT_EQ("'x' -> 0\nelement 2 -> FALSE\n'inner' -> {0, {...}}\n", TextOf(value));
}

TEST_F(VariantText, LongArraysShowTheirBeginningAndEnd) {
    const auto array = [](int32_t count) {
        std::vector<int32_t> elements(count);
        for (int32_t i = 0; i < count; i++) elements[i] = i;
        return PlainArray<int32_t>({count}, elements).Take();
    };
    // The first 200 elements and the last one are shown. With 201 elements that is the whole
    // array, so no dots appear; with 250 the dots stand for 200 to 248.
    Value few(Type("array i32"), array(3)), more(Type("array i32"), array(201)), many(Type("array i32"), array(250));
    EXPECT_EQ("[3]\n[ 0] -> 0\n[ 1] -> 1\n[ 2] -> 2\n", TextOf(few));
    const std::string textOfMore = TextOf(more), textOfMany = TextOf(many);
    EXPECT_EQ("[199] -> 199\n[200] -> 200\n", textOfMore.substr(textOfMore.find("[199]")));
    EXPECT_EQ("[199] -> 199 ... \n[249] -> 249\n", textOfMany.substr(textOfMany.find("[199]")));
    Value matrix(Type("array 2 i32"), PlainArray<int32_t>({1, 2}, {5, 6}).Take());
    // For two dimensions just the sizes are written, followed by an empty line.
    EXPECT_EQ("[1x2]\n\n", TextOf(matrix));
    // The array handle is the cluster's one member, so it serves as the data of the whole cluster.
    Value nested(Type("cluster { array i32 }"), array(2));
    EXPECT_EQ("element 1 -> [2]\n(0, 1)\n", TextOf(nested));
    // An array left at its default must read the same as one that was made with 0 elements.
    Value none(nested.Type()), empty(nested.Type(), array(0));
    EXPECT_EQ(TextOf(empty), TextOf(none));
}

TEST_F(VariantText, Collections) {
    Value numbers(MakeSetTD(GetInt32TDR())), names(MakeMapTD(GetInt32TDR(), GetBooleanTDR()));
    // No set has been put into numbers yet, and this has a text of its own.
    EXPECT_EQ("set{<0>}\n", TextOf(numbers));
    *static_cast<GSet**>(numbers.Data()) = NewGSet(0, GetInt32TDR(), 0);
    *static_cast<GMap**>(names.Data()) = NewGMap(0, GetInt32TDR(), GetBooleanTDR(), 0);
    for (int32_t i = 1; i < 3; i++) {
        // 1 for i = 1 and 0 for i = 2, which gives TRUE and FALSE in the map.
        uint8_t odd = i & 1;
        numbers.As<GSet*>()->Insert(&i, kGCopy, nullptr);
        names.As<GMap*>()->Insert(&i, kGCopy, &odd, kGCopy, nullptr, nullptr);
    }
    EXPECT_EQ("set{1, 2 }\n", TextOf(numbers));
    EXPECT_EQ("map{\n1-->TRUE\n2-->FALSE\n}\n", TextOf(names));
}

TEST_F(VariantText, Attributes) {
    QxVariant* variant = nullptr;
    const int32_t five = 5;
    QxVariantSetContents(&variant, &five, &GetInt32TDR());
    QxVariantCStrSetI32Attr(&variant, "a", 1);
    QxVariantCStrSetI32Attr(&variant, "b", 2);
    {
        DebugCapture capture;
        DbgPrintQxVariant("v", variant);
        EXPECT_TRUE(capture.Has(0, "v\t5\nv\t\nv\tattributes: 2\nv\t   'a' -> 1\nv\t   'b' -> 2"));
    }
    EXPECT_EQ("5\n\nattributes: 2\n   'a' -> 1\n   'b' -> 2\n", Shown(variant));
    // Shown emptied its own copy of the pointer, so this one is reset before it is used again.
    // Setting an attribute through a null pointer makes a variant.
    variant = nullptr;
    for (int i = 0; i < 201; i++) QxVariantCStrSetI32Attr(&variant, std::to_string(i).c_str(), i);
    const std::string text = Shown(variant);
    EXPECT_EQ(0u, text.find("attributes: 201 (0..199)\n   '0' -> 0\n"));
    // Unlike arrays, attributes end with the dots: number 200, the last, is not shown. The
    // expected ending is 15 characters long.
    EXPECT_EQ("\n  ... -> ... \n", text.substr(text.size() - 15));
}

}  // namespace
