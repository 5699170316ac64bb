/*
 * Checks what the heap check tells of a type, in a line of text, in details and in parts, and
 * which colour a type gets. Most types are parsed from short texts by TypeFromText, so a case is a
 * text and what is expected of it. Line fetches a string from one of the text functions and
 * demands that it gives no error, even where the string is empty. Each test holds a StartTypes or
 * an OpenTable until its end, and those that compare words of the application hold an AppTexts as
 * well.
 */
#include "tdutils/TDHeapCheck.h"

#include "AppTexts.h"
#include "Texts.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDTag.h"
#include "tdcore/Values.h"
#include "tdutils/TDColor.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

namespace {

// The function is a parameter, so the same helper serves the line, the details and the full
// string. LongText owns the handle, and the text is copied out before it goes.
std::string Line(const TDImpPtr& type, MgErr (*get)(const TDImpPtr&, LStrHandle*) = GetHeapChkString) {
    LongText text;
    EXPECT_EQ(0, get(type, text.Var()));
    return text.Str();
}

}  // namespace

TEST(TDHeapCheck, ALineTellsTheType) {
    StartTypes types;
    AppTexts texts;
    // Line and details are separate answers: a path has its version only in the details, and a
    // cluster says all it has in the line. An array line ends in "of", without naming its element.
    const struct {
        const char* type;
        const char* line;
        const char* details;
    } kCases[] = {
        {"i32", "32-bit signed integer", ""},
        {"string", "string", ""},
        {"path", "path", "[V0]"},
        {"cluster { i32 }", "cluster of 1 element", ""},
        {"cluster { i32, dbl }", "cluster of 2 elements", ""},
        {"array 2 string", "2-D array of", ""},
        {"enum u16 { \"a\", \"b\" }", "16-bit unsigned integer enumeration {a, b}", ""},
        {"queue i32", "queue", "(18)"},
        {"waveform", "waveform (DBL)", "[3]"},
        {"tag 5", "<no tag class>",
         "\n  tag type=user-defined name\n  tag userData=<none>\n  tag class=<no tag class>\n"
         "  tag generic type=<class mgr not found>"},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(test.line, Line(TypeFromText(test.type))) << test.type;
        EXPECT_EQ(test.details, Line(TypeFromText(test.type), GetHeapChkDetailsString)) << test.type;
    }
    // No type at all is no error, only an empty line. A path likewise has nothing to add in its
    // full string.
    EXPECT_EQ("", Line(TDImpPtr()));
    EXPECT_EQ("", Line(TypeFromText("path"), GetHeapChkFullString));
}

TEST(TDHeapCheck, UnitsAndObjectsHaveTheirNames) {
    OpenTable table;
    AppTexts texts;
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    // Base unit 3 to the power of 1 is the metre, which comes out in brackets behind the name of
    // the number.
    EXPECT_EQ(0, metres.SetUnits((TDWUnits(metres.GetUnits()) << TDUnit{3, 1}).Get()));
    EXPECT_EQ("double-precision number [m]", Line(metres));
    EXPECT_EQ("Control refnum", Line(MakeQXObjRefnumTDW(6)));
}

TEST(TDHeapCheck, TellsWhatTagsCarry) {
    StartTypes types;
    AppTexts texts;
    const TDImpPtr tag = MakeTagTDWithName(4, "").StrippedCopy();
    QxVariant data;
    const int32_t value = 1234;
    data.SetContents(&value, GetInt32TDR());
    EXPECT_EQ(0, SetTagUserData(tag, &data));
    // Only the value is searched for, so the wording around it can change without breaking this.
    EXPECT_NE(std::string::npos, Line(tag, GetHeapChkDetailsString).find("1234"));
}

TEST(TDHeapCheck, DescendsIntoParts) {
    StartTypes types;
    // Reduces the parts to their offsets, which are enough to tell how many there are and where
    // they lie.
    const auto offsets = [](const char* text, uint32_t mode) {
        std::vector<HeapChkSubElement> parts;
        EXPECT_EQ(0, GetHeapChkSubElements(TypeFromText(text), &parts, mode, 0));
        std::vector<int32_t> result;
        for (const HeapChkSubElement& part : parts) result.push_back(part.offset);
        return result;
    };
    // The parts are packed: i8 takes byte 0, i32 the bytes 1 to 4, and i16 starts at 5. A layout
    // that aligned them would give 0, 4 and 8.
    EXPECT_EQ((std::vector<int32_t>{0, 1, 5}), offsets("cluster { i8, i32, i16 }", kHeapChkDetails));
    EXPECT_EQ(std::vector<int32_t>(), offsets("cluster { i8, i32, i16 }", kHeapChkShort));
    // The short mode lists no parts of a cluster but does list the element of an array. The part
    // of a queue is given the offset -1.
    EXPECT_EQ(std::vector<int32_t>{0}, offsets("array i32", kHeapChkShort));
    EXPECT_EQ(std::vector<int32_t>{-1}, offsets("queue i32", kHeapChkFull));

    // Each entry describes the element appended just before it, so the two calls have to
    // alternate. The labels then number them from 0 and tell the flags twice, in hex and in words.
    const TDImpPtr pane = MakeEmptyFunctionTD();
    pane.AppendEltTD(GetInt32TDR());
    AppendFunctionPtabEntry(pane, kPtabOutput | kPtabInPlace);
    pane.AppendEltTD(GetInt32TDR());
    AppendFunctionPtabEntry(pane, kPtabRequired | kPtabOverwritten);
    std::vector<HeapChkSubElement> parts;
    EXPECT_EQ(0, GetHeapChkSubElements(pane.Canonical(), &parts, kHeapChkDetails, 0));
    ASSERT_EQ(2u, parts.size());
    EXPECT_EQ("#0 [0x00000500], grp 0:  output parm  ; constant valued no thrall map,", parts[0].label);
    EXPECT_EQ("#1 [0x00001200], grp 0:  required input parm; overwritten no thrall map,", parts[1].label);
}

TEST(TDColor, FollowsTheValue) {
    StartTypes types;
    // Colours read as red, green and blue, so 0x0000FF for i32 is pure blue. Clusters go by their
    // contents: one of numbers, here inside an array, gives 0x993300, and one with a string gives
    // 0xFF00FF.
    const auto color = [](const char* text) { return GetTDColor(TypeFromText(text)); };
    EXPECT_EQ(0x0000FFu, color("i32"));
    EXPECT_EQ(0xFF7F00u, color("array array dbl"));
    EXPECT_EQ(0x993300u, color("array cluster { i32, dbl }"));
    EXPECT_EQ(0x7F7F00u, color("error"));
    EXPECT_EQ(0xFF00FFu, color("cluster { string }"));
    EXPECT_EQ(0x7F007Fu, color("tag 4"));
    EXPECT_EQ(0x007F7Fu, color("queue i32"));
    // A type without a colour and a missing type get the same answer, so callers need no check for
    // null first.
    EXPECT_EQ(kNoTypeColor, color("pointer"));
    EXPECT_EQ(kNoTypeColor, GetTDColor(TDImpPtr()));
}
