/*
 * Writes values through format strings and reads them back, comparing texts, values, error codes
 * and the number of the argument at fault. Args gathers typed addresses in a type table of its own
 * and runs DoStrPrintfNode or DoStrScanfNode on them; arguments count from 1, and 0 means that
 * none is to blame. FormatConcat, FormatStrip and the date routines take a single value and are
 * called directly. Beside the usual cases stand wrong formats, missing input, the limits of the
 * types and growing texts.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "DebugCapture.h"
#include "Texts.h"
#include "execsupp/FormatLanguage.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "qxrt/Paths.h"
#include "qxrt/Time.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDNumeric.h"
#include "typedesc/DSTM.h"

namespace {

// Values for a node.
class Args {
public:
    // Keeps the address, not the value, so value has to outlive the Args, and a later change to it
    // is seen by the next Format. For a string the handle variable itself is passed, so that a
    // scan can fill it.
    template <class T>
    Args& Add(const TDImpPtr& type, T& value) {  // or an array
        uint32_t index;
        EXPECT_EQ(0, m_types.AddTD(type.Canonical(), 0, &index));
        m_args.push_back({index, 0, static_cast<void*>(&value)});
        return *this;
    }
    int32_t Count() const { return static_cast<int32_t>(m_args.size()); }
    const FormatArg* Get() const { return m_args.data(); }
    const DSTM* Types() const { return &m_types; }

    std::string Format(const std::string& format, int32_t expected = 0, int32_t badArg = 0,
                       const std::string& initial = "") const {
        // output is both the text to go on from and the place of the result, so initial stays in
        // front.
        LongText formatText(format), output(initial);
        // Not 0, so that the node has to write even the answer that no argument is at fault.
        int32_t bad = -1;
        EXPECT_EQ(expected,
                  DoStrPrintfNode(formatText.Get(), output.Get(), output.Var(), Count(), &bad, Get(), Types()))
            << format;
        EXPECT_EQ(badArg, bad) << format;
        return output.Get() ? output.Str() : "";
    }
    // What is left of the text.
    std::string Scan(const std::string& format, const std::string& text, int32_t expected = 0, int32_t badArg = 0,
                     const std::vector<const void*>& defaults = {}) const {
        LongText formatText(format), input(text), rest;
        int32_t bad = -1;
        // Filled up with nulls to one entry per argument; a null means that a value not read is
        // cleared.
        std::vector<const void*> all(defaults);
        all.resize(m_args.size());
        EXPECT_EQ(expected, DoStrScanfNode(formatText.Get(), input.Get(), rest.Var(), 0, nullptr, Count(), &bad,
                                           all.data(), Get(), Types()))
            << format << " of " << text;
        EXPECT_EQ(badArg, bad) << format << " of " << text;
        return rest.Get() ? rest.Str() : "";
    }

private:
    DSTM m_types;
    std::vector<FormatArg> m_args;
};

TDImpPtr Colours() {
    const TDEnumImpPtr items(new TDEnumImp);
    // As "green" begins "greenish", reading has to take the longest name that fits.
    for (const char* name : {"red", "green", "greenish"}) items->AppendCString(name);
    const TDImpPtr type = MakeNumericTD(kTCUInt16);
    type.SetEnum(items);
    return type;
}
TDImpPtr Metres() {
    const TDUnitsImpPtr units(new TDUnitsImp);
    units->SetUnit(3, 1);
    const TDImpPtr type = MakeNumericTD(kTCFloat64);
    type.SetUnits(units);
    return type;
}

TEST(FormatTest, Numbers) {
    // The flag # drops zeros at the end, _ counts significant digits and ^ before e keeps the
    // exponent a multiple of three. Rounding comes before the layout: 9.996 to three digits is
    // 10.0, with one decimal instead of two. 12345 in %^.2e lies halfway and goes to the even
    // 12.34. A duration does not start again at 24 hours, so 90000 seconds are 25:00:00.
    const struct {
        const char* format;
        double value;
        const char* text;
    } cases[] = {
        {"%.2f", 3.14159, "3.14"},
        {"%8.2f|", -3.14159, "   -3.14|"},
        {"%08.2f", -3.14159, "-0003.14"},
        {"%-8.2f|", 3.14159, "3.14    |"},
        {"%+d", 3, "+3"},
        {"%-+5d|", 3, "+3   |"},
        {"%+5d", 3, "   +3"},
        {"%+05d", 3, "+0003"},
        {"%e", 12345, "1.234500E+4"},
        {"%.1g", 0.00001, "1.0E-5"},
        {"%g", 12.5, "12.500000"},
        {"%#g", 12.5, "12.5"},
        {"%#g", 0.0001, "0.0001"},
        {"%#g", 0.00009, "9E-5"},
        {"%#g", 9999999.96, "9999999.96"},
        {"%#g", 1e7, "1E+7"},
        {"%+#8.2g|", 0.999, "      +1|"},
        {"%,;%#.1f", -20.04, "-20"},
        {"%.2g", 999.9, "999.90"},
        {"%.2g", 1000, "1.00E+3"},
        {"%g", 0.0001, "0.000100"},
        {"%#.4f", 2, "2"},
        {"%#.3e", 1.25e10, "1.25E+10"},
        {"%_3f", 12345, "12300"},
        {"%_3f", 0.012345, "0.0123"},
        {"%_3f", 9.996, "10.0"},
        {"%_17f", 104907485382686020.0, "104907485382686020"},
        {"%^.2e", 12345, "12.34E+3"},
        {"%.1p", 12345, "12.3k"},
        {"%_2p", 12345, "12k"},
        {"%x", 255, "FF"},
        {"%b", 5, "101"},
        {"%,;%.1f", 1.5, "1,5"},
        {"100%% \\41\\n%.0f%", 7, "100% A\n7%"},
        {"%.1f", INFINITY, "Inf"},
        {"%.1t", 3725.5, "01:02:05.5"},
        {"%t", -90, "-01:30.000"},
        {"%<%H:%M:%S>t", 90000, "25:00:00"},
        {"%^<%Y-%m-%d %H:%M:%S%3u>T", 0.25, "1904-01-01 00:00:00.250"},
    };
    for (const auto& c : cases) {
        double value = c.value;
        EXPECT_EQ(c.text, Args().Add(GetFloat64TDR(), value).Format(c.format)) << c.format;
    }
    // The formats of panels have a short way for doubles, which writes what the long one does.
    for (const char* const format : {"%#_g", "%#g", "%#_3f", "%#_12g", "%+#_1g"}) {
        for (double value : {0.0, -0.0, 0.1, 0.00009999999, 9.9996, 123456.5, 999999.7, -1e6, 0.0078125, 1e15}) {
            long double same = value;
            EXPECT_EQ(Args().Add(GetFloatExtTDR(), same).Format(format),
                      Args().Add(GetFloat64TDR(), value).Format(format))
                << format << " " << value;
        }
    }
    uint64_t large = UINT64_MAX;
    int8_t minus = -1;
    // %x writes only the 8 bits of the type, FF, and %2$d takes the second value a second time.
    EXPECT_EQ("18446744073709551615 FF -1",
              Args().Add(GetUInt64TDR(), large).Add(GetInt8TDR(), minus).Format("%d %x %2$d"));
    // Rounded to 19 digits the largest value no longer fits 64 bits, so the rounding cannot be
    // done in the type itself.
    EXPECT_EQ("18400000000000000000 18446744073709551620",
              Args().Add(GetUInt64TDR(), large).Add(GetUInt64TDR(), large).Format("%_3d %_19d"));
    // 99996 becomes 100000 at four digits. The int64 must not pass through a double, whose nearest
    // value ends in 768.
    int64_t near = -1234567890123456749, nines = 99996;
    double real = 1234567890123456768;
    EXPECT_EQ("-1234567890123456750 100000 1234567890123456770",
              Args().Add(GetInt64TDR(), near).Add(GetInt64TDR(), nines).Add(GetFloat64TDR(), real).Format(
                  "%_18d %_4d %_18f"));
    int64_t exact = -9223372036854775807;
    EXPECT_EQ("-9223372036854775807 -9223372036854775807",
              Args().Add(GetInt64TDR(), exact).Add(GetInt64TDR(), exact).Format("%_19d %#f"));
    // 1.8E+308 is above the largest double, so the rounded number exists as text only.
    double largest = std::numeric_limits<double>::max();
    EXPECT_EQ("1.8E+308", Args().Add(GetFloat64TDR(), largest).Format("%_2e"));
    double complex[] = {1.5, -2};
    EXPECT_EQ("1.50 -2.00 i", Args().Add(GetComplex128TDR(), complex).Format("%.2f"));
    EXPECT_EQ("1.5 -2 i", Args().Add(GetComplex128TDR(), complex).Format("%#.2f"));
}

TEST(FormatTest, OtherValues) {
    LongText text("a\r\nb");
    uint8_t yes = 1;
    uint16_t colour = 7;
    double length = 1500;
    Path path = nullptr;
    FTextToPath("/tmp", 4, &path);
    Args args;
    args.Add(GetStringTDR(), *text.Var()).Add(GetBooleanTDR(), yes).Add(Colours(), colour).Add(GetPathTDR(), path);
    // An empty format writes the values in their default form with a blank between them; the index
    // 7 lies beyond the three names and shows the last.
    EXPECT_EQ("a\r\nb TRUE greenish /tmp", args.Format(""));
    // After %2$ the counting goes on with the third argument.
    EXPECT_EQ("TR|  gre|/t", args.Format("%2$.2s|%5.3s|%.2s"));
    EXPECT_EQ("1 2 7",
              Args().Add(GetBooleanTDR(), yes).Add(GetBooleanTDR(), yes).Add(Colours(), colour).Format("%d 2 %3$d"));
    std::string forFile;
    // With true the text is meant for a file, and CR LF becomes a single line end.
    EXPECT_EQ(0, FormatValues("%s", {args.Get(), 1, args.Types(), nullptr, nullptr}, true, &forFile));
    EXPECT_EQ("a\nb", forFile);
    FDestroyPath(&path);

    Args metres;
    metres.Add(Metres(), length);
    EXPECT_EQ("1500.0 m", metres.Format("%.1f"));
    EXPECT_EQ("1.5 km", metres.Format("%.1{km}f"));
    EXPECT_EQ("1.5 km", metres.Format("%.1{m}p"));
    // Seconds do not fit a length: the number stays as it is and a question mark goes before the
    // unit.
    EXPECT_EQ("1500.0 ?s", metres.Format("%.1{s}f"));

    const TDWFixedPoint fixed = MakeFixedPointTD();
    SetFixedPointDefaults(64, 32, true);
    // With 32 bits of fraction 5 * 2^30 is 1.25; two digits of it are a tie that goes to the even
    // 1.2.
    uint64_t quarter = uint64_t{5} << 30;
    const TDImpPtr fixedType = MakeFixedPointTD();
    EXPECT_EQ("1.25 1.2", Args().Add(fixedType, quarter).Add(fixedType, quarter).Format("%.2f %_2f"));
}

TEST(FormatTest, FormatsAreCheckedFirst) {
    double number = 1, complex[] = {0, 0};
    LongText text("x");
    ATime128 time{};
    // In this table 81 marks a directive that does not suit the type of its value, 82 a malformed
    // one, 83 a format that leaves the value unused and 84 one that asks for a value that is not
    // there. Codes stand without their sign.
    const struct {
        const char* format;
        int32_t code, badArg;
    } one[] = {{"%d%d", 84, 0}, {"", 0, 0},      {"%q", 82, 1},   {"%5.", 82, 1},   {"a%", 83, 0},  {"%s", 81, 1},
               {"%hd", 82, 1},  {"%0$d", 82, 1}, {"%3$d", 84, 0}, {"%{m}f", 81, 1}, {"text", 83, 0}};
    for (const auto& c : one) Args().Add(GetFloat64TDR(), number).Format(c.format, -c.code, c.badArg, "initial");
    Args two;
    two.Add(GetStringTDR(), *text.Var()).Add(GetFloat64TDR(), number);
    EXPECT_EQ("1 x", two.Format("%2$d %1$s"));
    // Naming arguments by number lifts the rule that each one be used; %s alone, for two values,
    // breaks it.
    EXPECT_EQ("1", two.Format("%2$d"));
    two.Format("%s", -83);
    two.Format("%d %d", -81, 1);
    EXPECT_EQ("in: x1", two.Format("%s%d", 0, 0, "in: "));
    Args().Add(GetComplex128TDR(), complex).Format("%t", -81, 1);
    // A timestamp is refused by %t, which writes durations, and accepted by %T.
    Args().Add(GetTimestampTDR(), time).Format("%t", -81, 1);
    Args().Add(GetTimestampTDR(), time).Format("%T");
    DebugCapture capture;
    const TDImpPtr cluster = GetErrorIOTDR();
    Args().Add(GetFloat64TDR(), number).Add(cluster, number).Format("", -81, 2);
    Args many;
    for (int i = 0; i < 86; i++) many.Add(GetFloat64TDR(), number);
    many.Format("", -84);
}

// Most pieces find room behind the text: if each made it anew, long texts would take for ever.
TEST(FormatTest, ALoopAppendsToItsText) {
    // Static because the hook is a lambda without captures and cannot reach a local variable.
    static int32_t resized;
    constexpr int32_t kTimes = 1000;
    int32_t number = 12345678;
    LongText text("ab"), copy("%s"), digits("%d");
    LStrHandle its = text.Get();
    Args own, numbers;
    own.Add(GetStringTDR(), its);
    numbers.Add(GetInt32TDR(), number);
    // The value and the output are the same string, so growing the output must not spoil the value
    // still to be copied.
    EXPECT_EQ(0, DoStrPrintfNode(copy.Get(), its, text.Var(), 1, nullptr, own.Get(), own.Types()));
    EXPECT_EQ("abab", text.Str());
    resized = 0;
    SetAllocationTraceHook([](int32_t operation, MgErr, UHandle, size_t, size_t) { resized += operation == 1; });
    // Both calls append eight digits to their own input, so a turn adds 16 and the end is 4 + 16 *
    // 1000 = 16004 characters. The 2000 appends have to get by with fewer than 1000 resizes.
    for (int32_t i = 0; i < kTimes; i++) {
        EXPECT_EQ(0, DoStrPrintfNode(digits.Get(), text.Get(), text.Var(), 1, nullptr, numbers.Get(), numbers.Types()));
        // Count and characters are fetched anew each turn, as an append may move the block.
        EXPECT_EQ(0, FormatConcat((*text.Get())->cnt, (*text.Get())->str, numbers.Types(), numbers.Get()->type, &number,
                                  2, (*digits.Get())->str, text.Var()));
    }
    SetAllocationTraceHook(nullptr);
    EXPECT_GT(kTimes, resized);
    EXPECT_EQ(4 + 16 * size_t{kTimes}, text.Str().size());
    EXPECT_TRUE(text.Str().starts_with("abab1234567812345678"));
}

TEST(FormatTest, SingleValues) {
    DSTM types;
    uint32_t type;
    types.AddTD(GetInt32TDR(), 0, &type);
    int32_t value = 42;
    const std::string initial = "<", format = "%d %d";
    LongText out;
    const auto bytes = [](const std::string& s) { return reinterpret_cast<const uint8_t*>(s.data()); };
    // Only one value is given: the first %d uses it and the second stays as text.
    EXPECT_EQ(0, FormatConcat(1, bytes(initial), &types, type, &value, 5, bytes(format), out.Var()));
    EXPECT_EQ("<42 %d", out.Str());

    LongText text("17abc");
    // The length 2 cuts the format to "%d". With 0 at the end the rest replaces the text that was
    // read; with 1 it comes as a SubStringRec.
    EXPECT_EQ(0, FormatStrip(5, (*text.Get())->str, &types, type, nullptr, &value, 2, bytes(format), text.Var(), 0));
    EXPECT_EQ(17, value);
    EXPECT_EQ("abc", text.Str());
    const int32_t other = 3;
    SubStringRec rest;
    // "abc" holds no number, which is no error here: the default 3 is taken and nothing is used
    // up.
    EXPECT_EQ(0, FormatStrip(3, (*text.Get())->str, &types, type, &other, &value, 2, bytes(format), &rest, 1));
    EXPECT_EQ(3, value);
    EXPECT_EQ(3, rest.length);
    const std::string unit = "%d bc";
    LongText behind("bcx");
    EXPECT_EQ(0, FormatStrip(3, (*behind.Get())->str, &types, type, nullptr, &value, 5, bytes(unit), &rest, 1));
    EXPECT_EQ(0, value);
    EXPECT_EQ(1, rest.length);  // the text behind the missing number was there

    const double epoch = 0;
    LongText timeFormat("%Y-%m-%d%2u");
    EXPECT_EQ(0, FormatDateTimeString(timeFormat.Get(), kTCFloat64, &epoch, 1, out.Var()));
    EXPECT_EQ("1904-01-01.00", out.Str());
    ATime128 time = {};
    int32_t offset = 3;
    const LongText day("on 1999-12-31.25!"), night("on");
    // Reading starts at 3, behind "on ", and takes the 13 characters of the date, so offset
    // becomes 16.
    EXPECT_EQ(0, TextToAbsTimeFromG(timeFormat.Get(), day.Get(), &offset, &time));
    EXPECT_EQ(16, offset);
    EXPECT_EQ(0, FormatDateTimeString(timeFormat.Get(), 84, &time, 0, out.Var()));
    EXPECT_EQ("1999-12-31.25", out.Str());
    // Behind the date only "!" is left, and "on" is shorter than the offset; both calls fail and
    // offset stays.
    EXPECT_EQ(1, TextToAbsTimeFromG(timeFormat.Get(), day.Get(), &offset, &time));
    EXPECT_EQ(1, TextToAbsTimeFromG(timeFormat.Get(), night.Get(), &offset, &time));
    EXPECT_EQ(16, offset);
    const double none = NAN;
    EXPECT_EQ(0, FormatDateTimeString(timeFormat.Get(), kTCFloat64, &none, 1, out.Var()));
    EXPECT_EQ("NaN", out.Str());
    DebugCapture capture;
    for (const int32_t code : {int32_t{kTCBoolean}, int32_t{kTCString}, int32_t{kTCPath}, 100})
        EXPECT_EQ(1, FormatDateTimeString(timeFormat.Get(), code, &none, 1, out.Var())) << code;
}

TEST(ScanTest, Numbers) {
    // %pm reads the m of "5m" as the unit, because otherwise the m of the format would find
    // nothing; in "5m m" the first m is milli and gives 0.005. 2^53 + 1 lies midway between two
    // doubles, so the 1 in its sixteenth decimal has to tip it up to 9007199254740994; cut to
    // fewer digits first, it would be a mere tie.
    const struct {
        const char *format, *text;
        double value;
        const char* rest;
    } cases[] = {
        {"%f", " 1.5e2x", 150, "x"},
        {"%,;%f", "1,5", 1.5, ""},
        {"%3d", "12345", 123, "45"},
        {"%x", "ff", 255, ""},
        {"%p", "1.5k", 1500, ""},
        {"%pm", "1.5km", 1500, ""},
        {"%p m", "5 m", 5, ""},
        {"%pm", "5m", 5, ""},
        {"%p m", "5m m", 0.005, ""},
        {"%f", "-inf", -INFINITY, ""},
        {"a: %d;", "a:   7; ", 7, " "},
        {"%t", "1:02:03.5", 3723.5, ""},
        {"%t", "12", 12, ""},  // without a fraction
        {"%t", "-1:30 h", -90, " h"},
        {"%t", ".5", 0.5, ""},
        {"%^<%Y-%m-%d %H:%M>T", "1904-01-02 00:01!", 86460, "!"},
        {"%d", "99999999999", 99999999999, ""},
        {"%d", "+5", 5, ""},
        {"%<%S>t", "3786912000", 3786912000, ""},
        {"%f", "9007199254740992.99999999999999999999", 9007199254740992 + 0.99999999999999999999L, ""},
        {"%f", "+ 9007199254740993.0000000000000001", 9007199254740994, ""},  // above the middle by a little
        {"%f", "1e999", INFINITY, ""},
        {"%3f", "12345", 123, "45"},
    };
    for (const auto& c : cases) {
        double value = 0;
        EXPECT_EQ(c.rest, Args().Add(GetFloat64TDR(), value).Scan(c.format, c.text)) << c.format;
        EXPECT_EQ(c.value, value) << c.format << " of " << c.text;
    }
    int8_t small = 0;
    uint32_t wide = 0;
    uint64_t large = 0;
    Args integers;
    integers.Add(GetInt8TDR(), small).Add(GetUInt32TDR(), wide).Add(GetUInt64TDR(), large);
    EXPECT_EQ("", integers.Scan("%d %d %d", "300 4000000000 18446744073709551615"));
    EXPECT_EQ(127, small);
    EXPECT_EQ(4000000000u, wide);
    EXPECT_EQ(UINT64_MAX, large);
    EXPECT_EQ("", integers.Scan("%d %d %u", "+5 +6 +7"));
    EXPECT_EQ(6u, wide);
    EXPECT_EQ(7u, large);
    // In hexadecimal the digits are the bits of the type: FF fills an int8 and gives -1.
    integers.Scan("%x %d %u", "FF -1 5");
    EXPECT_EQ(-1, small);
    EXPECT_EQ(UINT32_MAX, wide);
    EXPECT_EQ(5u, large);
    int64_t negative = 0;
    // %u reads the bits as unsigned: 254 fits in 8 bits and becomes -2, while 5000000000 stops at
    // the largest uint32. 300 below needs more than 8 bits and gives 127.
    integers.Add(GetInt64TDR(), negative).Scan("%u %u %u %u", "254 5000000000 5 18446744073709551614");
    EXPECT_EQ(-2, small);
    EXPECT_EQ(UINT32_MAX, wide);
    EXPECT_EQ(-2, negative);
    integers.Scan("%u %u %u %u", "300 5 5 5");
    EXPECT_EQ(127, small);
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 8, 4);
    for (const char* format : {"%x", "%o", "%010x", "%b", "%012b"})
        for (const uint64_t word : {uint64_t{0}, uint64_t{0x5A}, uint64_t(-3)}) {
            // The word -3 has its sign in all 64 bits, and reading has to restore them, not only
            // the 8 of the type.
            uint64_t number = word;
            Args args;
            args.Add(fixed, number);
            const std::string text = args.Format(format);
            number = 1;
            EXPECT_EQ(" V", args.Scan(format, text + " V"));
            EXPECT_EQ(word, number) << text;
        }
    uint64_t whole = 0;
    EXPECT_EQ("", Args().Add(fixed, whole).Scan("%b", "11111111"));
    EXPECT_EQ(0x7Fu, whole) << "255 is more than fits";
    double complex[2];
    EXPECT_EQ("", Args().Add(GetComplex128TDR(), complex).Scan("%f", "1.5 -2 i"));
    EXPECT_EQ(-2, complex[1]);
}

TEST(ScanTest, NaNAndInfinityComeBackAsTheyWereWritten) {
    for (const std::string format : {"%f", "%+.2f", "%012.2f", "%#_g"}) {
        for (const double value : {double{NAN}, -double{NAN}, double{INFINITY}, -double{INFINITY}}) {
            double number = value, complex[] = {value, value};
            Args args;
            args.Add(GetFloat64TDR(), number).Add(GetComplex128TDR(), complex);
            const std::string text = args.Format(format + " " + format);
            number = complex[0] = complex[1] = 0;
            EXPECT_EQ("", args.Scan("%f %f", text));
            // NaN differs from itself and needs isnan; infinity is compared with its sign.
            for (const double read : {number, complex[0], complex[1]})
                EXPECT_TRUE(std::isnan(value) ? std::isnan(read) : read == value) << text;
        }
    }
}

TEST(ScanTest, OtherValues) {
    LongText first, second;
    uint8_t flag = 0;
    uint16_t colour = 0;
    Args args;
    args.Add(GetStringTDR(), *first.Var()).Add(GetStringTDR(), *second.Var());
    EXPECT_EQ(" rest", args.Scan("%s %s", "  ab cd rest"));
    EXPECT_EQ("ab", first.Str());
    EXPECT_EQ("cd", second.Str());
    // A closing bracket right behind the opening one belongs to the set, and \7A is the code of z.
    // The first set stops at the comma, which the format then takes itself.
    EXPECT_EQ("", args.Scan("%[^,],%[]a-c\\7A]", "x y,]abz"));
    EXPECT_EQ("x y", first.Str());
    EXPECT_EQ("]abz", second.Str());
    for (const char* yes : {"t", "Y", "on", "Yes", "TRUE"}) {
        flag = 0;
        EXPECT_EQ("", Args().Add(GetBooleanTDR(), flag).Scan("%s", yes));
        EXPECT_EQ(1, flag) << yes;
    }
    Args().Add(GetBooleanTDR(), flag).Scan("%s", "tru", -85, 1);
    EXPECT_EQ(0, flag);
    // "greenes" is no "greenish": the shorter name is taken and "es" stays.
    EXPECT_EQ("es", Args().Add(Colours(), colour).Scan("%s", "greenes"));
    EXPECT_EQ(1, colour);
    EXPECT_EQ("", Args().Add(Colours(), colour).Scan("%s", "greenish"));
    EXPECT_EQ(2, colour);
    Args().Add(Colours(), colour).Scan("%d", "77");
    EXPECT_EQ(2, colour);
}

TEST(ScanTest, WhatWasNotReadIsClearedOrKept) {
    int32_t a = 5, b = 5, c = 5;
    const int32_t preset = 5;
    LongText text("old");
    Args args;
    args.Add(GetInt32TDR(), a).Add(GetInt32TDR(), b).Add(GetInt32TDR(), c).Add(GetStringTDR(), *text.Var());
    // The second %d meets x: reading ends there with argument 2 at fault. b and the text have no
    // default and are cleared, c has its default 5, and x stays unread.
    EXPECT_EQ("x", args.Scan("%d %d %d %s", "1 x", -85, 2, {nullptr, nullptr, &preset}));
    EXPECT_EQ(1, a);
    EXPECT_EQ(0, b);
    EXPECT_EQ(5, c);
    EXPECT_EQ("", text.Get() ? text.Str() : "");
    Args one;
    one.Add(GetInt32TDR(), a);
    // The 7 and the k are taken, then m meets g; the number already read is kept.
    EXPECT_EQ("g", one.Scan("%dkm", "7kg", -85, 1));
    EXPECT_EQ(7, a);
    // A format that does not suit the type is refused before reading, so a stays; the empty text
    // below is a failed read and clears it.
    one.Scan("%s", "7", -81, 1);
    EXPECT_EQ(7, a);
    one.Scan("%d", "", -85, 1);
    EXPECT_EQ(0, a);
    EXPECT_EQ(-1, DoStrScanfNode(nullptr, nullptr, nullptr, 0, nullptr, 0, nullptr, nullptr, nullptr, nullptr));

    LongText input("abc12");
    int32_t next = 0;
    // Without a format the value is read in its default form. 3 is where to start, and next is
    // where reading ended, counted from the start of the text.
    EXPECT_EQ(0, DoStrScanfNode(nullptr, input.Get(), nullptr, 3, &next, 1, nullptr, nullptr, one.Get(), one.Types()));
    EXPECT_EQ(12, a);
    EXPECT_EQ(5, next);
    LongText rest("of the last time");
    // A start before the text is refused, yet rest gets the whole input in place of its old
    // contents.
    EXPECT_EQ(-1, DoStrScanfNode(nullptr, input.Get(), rest.Var(), -3, &next, 1, nullptr, nullptr, one.Get(),
                                 one.Types()));
    EXPECT_EQ("abc12", rest.Str());
}

}  // namespace
