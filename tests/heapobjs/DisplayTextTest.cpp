/*
 * Checks both directions between values and the text that a control shows: FormatDataForDisplay
 * writes a value by a format string, and ScanDataFromDisplay reads typed text by such a format.
 * Scanning also gets the old value, which decides what counts as typed when the format shows the
 * value more than once. Show and Read wrap the two calls for the tables of cases.
 * DisplayedLengthTest adds a control whose unit label scales the number, and the last test feeds
 * both functions random formats and texts.
 */
#include "data/StartWaveforms.h"
#include "heapobjs/DisplayText.h"

#include <gtest/gtest.h>
#include "FuzzTexts.h"

#include <cmath>
#include <complex>
#include <memory>

#include "DebugCapture.h"
#include "QXManager/TextFixture.h"
#include "actions/PanelClick.h"
#include "data/StartWaveforms.h"
#include "heapobjs/Label.h"
#include "qxrt/Time.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TypeManager.h"
#include "tdcore/Values.h"
#include "vi/VIFactory.h"

namespace {

class DisplayTextTest : public testing::Test {
protected:
    DisplayTextTest() { EXPECT_EQ(0, NewTypeManager()); }
    ~DisplayTextTest() override { DisposeTypeManager(); }

    template <class T>
    static std::string Show(const char* format, const TDImpPtr& type, T value, const BasicObject* control = nullptr) {
        std::string text;
        const MgErr err = FormatDataForDisplay(format, type, &value, control, &text);
        return err ? "error " + std::to_string(err) : text;
    }
    // What is there before is old. *err may be null.
    template <class T>
    static T Read(const char* format, const char* text, const TDImpPtr& type, T old, MgErr* err = nullptr,
                  const BasicObject* control = nullptr) {
        // The 99 shows whether a failed scan has left the destination alone: the error cases below
        // expect to find it again.
        T value = T(99);
        const MgErr status = ScanDataFromDisplay(format, text, type, &old, &value, control);
        if (err)
            *err = status;
        else
            EXPECT_EQ(0, status) << format << " of " << text;
        return value;
    }
};

TEST_F(DisplayTextTest, NumbersShowAsTheirFormatSays) {
    // %_3f keeps three significant digits, so 1234.56 gives 1230. The width in %05.1f counts the
    // sign, and the zero flag has no effect with left alignment. A format with two numbers shows
    // the same value twice; 1.25 with one decimal is 1.2 because an exact half goes to the even
    // digit. The comma in %,; becomes the decimal sign.
    const struct {
        const char* format;
        double value;
        const char* text;
    } cases[] = {
        {"%.2f", 3.14159, "3.14"},
        {"%05.1f", -3.14159, "-03.1"},
        {"$%.2f each", 5, "$5.00 each"},
        {"%+.0f", 0, "+0"},
        {"%+.0f", -5, "-5"},
        {"%-8.1f|", 2.5, "2.5     |"},
        {"%-08.1f|", 2.5, "2.5     |"},
        {"%_3f", 1234.56, "1230"},
        {"%.1f / %.3f", 1.25, "1.2 / 1.250"},
        {"%;%.2f%%", 12, "12.00%"},
        {"%,;%.2f", 1.5, "1,50"},
        {"%.1e", 12345, "1.2E+4"},
        {"%.1f", INFINITY, "Inf"},
        {"text", 1, "text"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, Show(c.format, GetFloat64TDR(), c.value)) << c.format;
    EXPECT_EQ("42    ", Show("%-6d", GetInt32TDR(), int32_t{42}));
    EXPECT_EQ("FF", Show("%x", GetUInt8TDR(), uint8_t{255}));
    // Passed directly, as Show takes its value by copy and an array would turn into a pointer
    // whose own address is then formatted.
    const double complex[] = {1.5, 2};
    std::string text;
    EXPECT_EQ(0, FormatDataForDisplay("%.1f", GetComplex128TDR(), complex, nullptr, &text));
    EXPECT_EQ("1.5 +2.0 i", text);
}

TEST_F(DisplayTextTest, TimesShowAndAreRead) {
    EXPECT_EQ("01:02:05", Show("%<%H:%M:%S>t", GetFloat64TDR(), 3725.0));
    EXPECT_EQ(3725, Read("%<%H:%M:%S>t", "01:02:05", GetFloat64TDR(), 0.0));
    EXPECT_EQ(90, Read("%<%M:%S>t", "1:30.5\t\n", GetFloat64TDR(), 0.0));
    EXPECT_EQ(25500, Read("%<%H:%M>t", "7:05:00\t\n", GetFloat64TDR(), 0.0)) << "as spreadsheets write times";
    for (const char* other : {"5 h", "1 30", "19h05"}) {
        MgErr err = 0;
        EXPECT_EQ(99, Read("%t", other, GetFloat64TDR(), 0.0, &err)) << other;
        EXPECT_EQ(1, err);
    }
    // 3500000000 s are 40509 whole days and 22400 s, which is 06:13:20. A double of this size has
    // steps of about 0.0000005, just fine enough for six decimals.
    EXPECT_EQ("06:13:20.028334", Show("%^<%H:%M:%S%6u>T", GetFloat64TDR(), 3500000000.028334));
    ATime128 time = {}, read = {};
    // Seconds count from the start of 1904 in UTC: 35430 days of 86400 s lead to 2001.
    ATime128SetSeconds(&time, 3061152000);  // 2001-01-01
    std::string text;
    EXPECT_EQ(0, FormatDataForDisplay("%^<%Y-%m-%d>T", GetTimestampTDR(), &time, nullptr, &text));
    EXPECT_EQ("2001-01-01", text);
    EXPECT_EQ(0, ScanDataFromDisplay("%^<%Y-%m-%d>T", "2001-01-02", GetTimestampTDR(), &time, &read, nullptr));
    EXPECT_EQ(3061152000 + 86400, ATime128GetSeconds(&read));
    DebugCapture reports;
    EXPECT_EQ(1, FormatDataForDisplay("%.2f", GetTimestampTDR(), &time, nullptr, &text));
    EXPECT_EQ(1, FormatDataForDisplay("%s", GetStringTDR(), &time, nullptr, &text));
}

TEST_F(DisplayTextTest, TypedNumbersAreRead) {
    // A letter such as k or m behind the number scales it, unless the format's own text begins
    // there: 6 kg stays 6, but 1.5k A is 1500. The text around the number may be left out. If a
    // format shows the value twice, the number that differs from the old one counts: from 1.0, the
    // text 1.0 / 3.5 gives 3.5.
    const struct {
        const char *format, *text;
        double value;
    } cases[] = {
        {"%.2f", "2.5", 2.5},
        {"%.2f", " 2.5 ", 2.5},
        {"$%.2f", "$5.00", 5},
        {"$%.2f", "6.5", 6.5},
        {"%.2f V", "7 V", 7},
        {"%.2f kg", "6 kg", 6},  // not 6000
        {"%.2f A", "1.5k A", 1500},
        {"%.2f m", "3mm", 0.003},
        {"%.2f m", "2k", 2000},
        {"%.2f", "1.5k", 1500},
        {"%.2f", "7\u00B5", 7e-6},
        {"%.2f", "7 \u03BC", 7e-6},
        {"%.2f \u00B5m", "5 \u00B5m", 5},
        {"%.2f \u00B5m", "5 um", 5},
        {"%,;%.2f", "1,5", 1.5},
        {"%.2f", "-inf", -INFINITY},
        {"%.2f f", "Inf", INFINITY},
        {"%.1f / %.1f", "1.0 / 3.5", 3.5},
        {"%.1f / %.1f", "2.5 / 1.0", 2.5},
    };
    for (const auto& c : cases) EXPECT_EQ(c.value, Read(c.format, c.text, GetFloat64TDR(), 1.0)) << c.text;
    EXPECT_TRUE(std::isnan(Read("%.2f N", "NaN", GetFloat64TDR(), 1.0)));
    // Not what the text says: it shows only a part of the value.
    EXPECT_EQ(1.04, Read("%.1f / %.1f", "1.0 / 1.0", GetFloat64TDR(), 1.04));
    EXPECT_EQ(3, Read("%d", "2.7", GetInt32TDR(), int32_t{0}));
    EXPECT_EQ(255, Read("%x", "ff", GetUInt8TDR(), uint8_t{0}));
    EXPECT_EQ(255, Read("%8x", "      FF", GetUInt8TDR(), uint8_t{0})) << "as it is shown";
    EXPECT_EQ(0x45, Read("%+x", "+45", GetUInt8TDR(), uint8_t{0}));
    // What is too large for the type gives its largest value, 255. With %u a signed byte takes the
    // digits as its bit pattern instead, so 255 is -1 there.
    EXPECT_EQ(255, Read("%d", "300", GetUInt8TDR(), uint8_t{0}));
    EXPECT_EQ(-1, Read("%u", "255", GetInt8TDR(), int8_t{0})) << "as it is shown";
    EXPECT_EQ(-5, Read("%u", "-5", GetInt8TDR(), int8_t{0}));
    for (const char* wrong : {"", "volt", "$"}) {
        MgErr err = 0;
        EXPECT_EQ(99, Read("%.2f", wrong, GetFloat64TDR(), 1.0, &err)) << wrong;
        EXPECT_EQ(1, err);
    }
    // With 64 bits, 32 of them in front of the point, the last bit is 2^-32, about 0.000000000233.
    // 1073741824 is 2^30, raw 2^62, and the sum needs 63 bits, more than a double holds.
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 64, 32);
    EXPECT_EQ((uint64_t{1} << 62) + 1, Read("%,;%.12f", "1073741824,000000000233", fixed, uint64_t{1}))
        << "to the last bit";
    fixed->SetEncoding(true, 16, 16);
    EXPECT_EQ(300u, Read("%u", "300", fixed, uint64_t{1}));
    fixed->SetEncoding(true, 8, 4);
    // Eight bits with four behind the point: FD is 253, less 256 is -3 in raw steps of 1/16.
    EXPECT_EQ(uint64_t(-3), Read("%010x", "000FDx2^-4", fixed, uint64_t{1})) << "the zeros are the format's";
    // Binary 101 is 5, raw 5 * 16 = 0x50. 1101 fills all four places in front of the point, so its
    // first digit is the sign: -3 * 16 = -0x30.
    EXPECT_EQ(0x50u, Read("%b", "101", fixed, uint64_t{1})) << "only all digits begin with the sign";
    EXPECT_EQ(uint64_t(-0x30), Read("%b", "1101", fixed, uint64_t{1})) << "those in front of the point";
    for (const char* wrong : {"", "-", "+", "."}) {
        MgErr err = 0;
        EXPECT_EQ(99u, Read("%.2f", wrong, fixed, uint64_t{1}, &err)) << wrong;
        EXPECT_EQ(1, err);
    }
}

// A length, with a label for its unit.
class DisplayedLengthTest : public TextFixture {
protected:
    void SetUp() override {
        TextFixture::SetUp();
        const TDUnitsImpPtr units(new TDUnitsImp);
        units->SetUnit(3, 1);
        metres.SetUnits(units);
        const Rect r = {0, 0, 20, 50};
        label->textRec = TNew(&r, 0, nullptr, 0, FixedFont(), 0, 0xFFFFFF);
    }
    void TearDown() override {
        // The label's textRec was made after the base setup, so the VI with the label goes before
        // the base teardown.
        vi.reset();
        TextFixture::TearDown();
    }
    void Name(const std::string& unit) { ASSERT_EQ(0, label->SetText(Bytes(unit), int32_t(unit.size()))); }

    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    DDO* control = AddToPane<DDO>(MakePanel(*vi), kNumericClass);
    Label* label = AddPart<Label>(control, kLabelClass, kUnitLabelPart, {0, 0, 20, 50});
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
};

TEST_F(DisplayedLengthTest, ShowsAndIsReadInTheUnitOfTheLabel) {
    // The value is in metres: 2500 shows as 2.50 under km, and a typed 3 means 3 km. A typed unit
    // wins over the label. Under s, which is no length, the number is taken unscaled.
    const struct {
        const char *unit, *shown, *typed;
        double value;
    } cases[] = {
        {"km", "2.50", "3", 3000},
        {"?km", "2.50", "3 m", 3},
        {"m", "2500.00", "4 \u00B5m", 4e-6},
        {"s", "2500.00", "5", 5},  // of something else
    };
    const double value = 2500;
    for (const auto& c : cases) {
        Name(c.unit);
        std::string text;
        double read = 0;
        EXPECT_EQ(0, FormatDataForDisplay("%.2f", metres, &value, control, &text));
        EXPECT_EQ(c.shown, text);
        EXPECT_EQ(0, ScanDataFromDisplay("%.2f", c.typed, metres, &value, &read, control));
        EXPECT_DOUBLE_EQ(c.value, read) << c.unit;
    }
    Name("m");
    // An m right behind the number is milli, while an m after a space or with an exponent is the
    // metre.
    for (const auto& [typed, meant] :
         {std::pair{"8.5m", 0.0085}, {"8.5 m", 8.5}, {"8.5m m", 0.0085}, {"8.5m^1", 8.5}}) {
        double read = 0;
        EXPECT_EQ(0, ScanDataFromDisplay("%.1p", typed, metres, &value, &read, control));
        EXPECT_DOUBLE_EQ(meant, read) << typed;
    }
    Name("mm");
    const TDImpPtr complexMetres = MakeNumericTD(kTCComplex128);
    complexMetres.SetUnits(metres.GetUnits());
    // Without a unit the label's mm counts: 4 is 0.004, and 5k is 5000 mm, thus 5 m. A unit at the
    // end belongs to both parts of a complex number.
    const struct {
        const char* typed;
        std::complex<double> value;
    } complexCases[] = {{"4 m", 4}, {"3 in", 0.0762}, {"4", 0.004}, {"5k", 5}, {"2 +3 i m", {2, 3}}, {"3 i m", {0, 3}}};
    for (const auto& c : complexCases) {
        std::complex<double> read;
        EXPECT_EQ(0, ScanDataFromDisplay("%.2f", c.typed, complexMetres, &read, &read, control)) << c.typed;
        EXPECT_NEAR(0, std::abs(c.value - read), 1e-12) << c.typed << ": " << read;
    }

    DebugCapture reports;
    std::string text;
    EXPECT_EQ(1, FormatDataForDisplay("%.2f", metres, &value, nullptr, &text));
    EXPECT_TRUE(reports.Has(kDWarn, "Physical measurement without unit!"));
}

TEST_F(DisplayTextTest, FuzzedTextsAreValuesOrNone) {
    const StartWaveforms waveforms;
    constexpr std::string_view kFormats[] = {
        "%",  "%d", "%.2f", "%#g", "%x", "%o", "%b", "%p", "%_6e", "%<%H:%M:%S%3u>T", "%^<%m/%d/%Y>T",
        "%t", "$",  " ",    "%%",  "%5", "%s", "<",  ">"};
    constexpr std::string_view kTexts[] = {
        "1",        "-", "2.5", "e9", "E-400", "inf", "NaN", "0x",   "FF", ":",
        "/",        " ", "k",   "M",  "%",     "i",   "AM",  "2026", "$",  "99999999999999999999",
        "\xC3\xA9", ","};
    const TDImpPtr types[] = {GetFloat64TDR(),  GetInt8TDR(),       GetUInt64TDR(),
                              GetFloatExtTDR(), GetComplex128TDR(), GetTimestampTDR()};
    Fuzz(5000, [&](FuzzRandom& random) {
        const TDImpPtr& type = types[random() % std::size(types)];
        Value old(type), value(type);
        const std::string format = AnyText(kFormats, 4, random);
        std::string text = AnyText(kTexts, 8, random);
        // The second turn scans what the first one has written. Return values are not looked at:
        // whether or not the text was accepted, the value must be valid and its text bounded.
        for (int32_t turn = 0; turn < 2; turn++) {
            ScanDataFromDisplay(format, text, type, old.Data(), value.Data(), nullptr);
            EXPECT_EQ(0u, type.VerifyData(value.Data()));
            text.clear();
            FormatDataForDisplay(format, type, value.Data(), nullptr, &text);
            EXPECT_GT(10000u, text.size());
        }
    });
}

}  // namespace
