/*
 * Checks how unit texts are compiled to a scale, an offset and powers of base units, how those
 * powers become text again, and how a prefix is changed. Compiled wraps the call with the error it
 * should give, and most tests compare tables of texts. UnitCompileFromG is the same for callers
 * with plain arrays. The last test builds random texts and demands that what compiles can be
 * written and read back with the same powers.
 */
#include "tdutils/Units.h"

#include <cmath>

#include "FuzzTexts.h"
#include "qxrt/Units.h"

// The text is a copy that compiling moves forward, so a failure shows what was left unread.
static CompiledUnit Compiled(std::string_view text, int32_t expected = 0, bool definition = false) {
    CompiledUnit unit;
    EXPECT_EQ(expected, CompileUnitText(&text, &unit, definition)) << text;
    return unit;
}

TEST(Units, TextBecomesBaseUnits) {
    const CompiledUnit speed = Compiled("km/h");
    EXPECT_DOUBLE_EQ(1000.0 / 3600, speed.scale);
    // Pairs of a base unit's number and its power: 2 is the second and 3 the metre.
    EXPECT_EQ((UnitExponents{{2, -1}, {3, 1}}), speed.exponents);
    const CompiledUnit fahrenheit = Compiled("degF");
    // The offset is added before scaling: kelvins are (F + 459.67) * 5/9.
    EXPECT_NEAR(459.67, fahrenheit.offset, 1e-9);
    EXPECT_DOUBLE_EQ(5.0 / 9, fahrenheit.scale);
    EXPECT_EQ((UnitExponents{{-3, 2}}), Compiled("$3^2").exponents);
    // "min" is the minute, as a whole name goes before a prefix. The thousandth of an inch needs
    // the hyphen of "m-in".
    EXPECT_DOUBLE_EQ(60, Compiled("min").scale);
    EXPECT_NEAR(0.0254e-3, Compiled("m-in").scale, 1e-12);
    EXPECT_TRUE(Compiled("-").exponents.empty());
    const struct {
        const char* text;
        int32_t error;
    } kWrong[] = {{"degC^2", 1}, {"* x", 7},   {"m/", 3},   {"m^", 4},         {"spoon", 5},
                  {"$10", 6},    {"/ 5 m", 7}, {"m//s", 5}, {"Ym^99 ym^99", 2}};
    for (const auto& test : kWrong) Compiled(test.text, test.error);
}

TEST(Units, BaseUnitsBecomeText) {
    EXPECT_EQ("N", UnitsToText({{2, -2}, {3, 1}, {4, 1}}));
    EXPECT_EQ("s^-1 m", UnitsToText({{2, -1}, {3, 1}}));
    EXPECT_EQ("$3^2 ??", UnitsToText({{-3, 2}, {9, 1}}));
    EXPECT_EQ("", UnitsToText({}));
}

TEST(Units, PrefixesCanChange) {
    // The exponent counts from the base unit, and for mass that is the kilogram: 3 gives Mg and -3
    // gives g. 0 takes a prefix away. When there is an error the text stays as it was.
    const struct {
        const char* text;
        int32_t exponent;
        MgErr err;
        const char* result;
    } kCases[] = {{"m/s", 3, 0, "km/s"}, {"kN m", 0, 0, "N m"}, {"in", -3, 0, "m-in"}, {"kg", 3, 0, "Mg"},
                  {"kg", -3, 0, "g"},    {"kg", 4, 53, "kg"},   {"m^2", 3, 1, "m^2"}};
    for (const auto& test : kCases) {
        std::string text = test.text;
        EXPECT_EQ(test.err, ReprefixUnitText(&text, test.exponent)) << test.text;
        EXPECT_EQ(test.result, text);
    }
}

TEST(Units, DefinitionsForOtherPrograms) {
    // Both start at 5, so the 0 expected for the offset shows that it was written. 12 inches are
    // 12 * 0.0254, or 0.3048.
    double offset = 5, scale = 5;
    int8_t exponents[9];
    EXPECT_EQ(0, UnitCompileFromG("* 12 in/s", &offset, &scale, exponents));
    EXPECT_DOUBLE_EQ(0.3048, scale);
    EXPECT_EQ(0, offset);
    EXPECT_EQ(1, exponents[3]);
    EXPECT_EQ(-1, exponents[2]);
    // The upper half is the error, 5 for an unknown name as above. The lower half is 3, where
    // "spoon" begins when counted from 1. The scale keeps its value from the call before.
    EXPECT_EQ(5 * 0x10000 + 3, UnitCompileFromG("m spoon", nullptr, &scale, exponents));
    EXPECT_DOUBLE_EQ(0.3048, scale);
    EXPECT_EQ(8 * 0x10000, UnitCompileFromG("m^70", nullptr, nullptr, exponents));
    EXPECT_EQ(9 * 0x10000, UnitCompileFromG("m", nullptr, nullptr, nullptr));
}

TEST(Units, FuzzedTextsAreUnitsOrNone) {
    constexpr std::string_view kPieces[] = {"m", "k", "s",     "km", "degC", "degF", "h",    "/",  "*",
                                            " ", "^", "-",     "2",  "99",   "127",  "-128", "$1", "$99",
                                            "(", ")", "1e300", ".5", "+",    "in",   "Y",    "y"};
    uint32_t good = 0;
    const uint32_t all = Fuzz(5000, [&](FuzzRandom& random) {
        const std::string text = AnyText(kPieces, 7, random);
        // A copy without a zero behind it, so that the compiler has only the length to stop at.
        const std::vector<char> exact(text.begin(), text.end());
        std::string_view rest(exact.data(), exact.size());
        CompiledUnit unit, again;
        int32_t prefix = 0;
        const int32_t error = CompileUnitText(&rest, &unit, random() % 4 == 0, &prefix);
        EXPECT_TRUE(rest.data() >= exact.data() && rest.data() + rest.size() <= exact.data() + exact.size());
        int8_t exponents[9];
        double offset, scale;
        UnitCompileFromG(text.c_str(), &offset, &scale, exponents);
        std::string other = text;
        ReprefixUnitText(&other, static_cast<int32_t>(random() % 60) - 30);
        if (error) return;
        good++;
        const std::string written = UnitsToText(unit.exponents);
        std::string_view read = written;
        // Units without a name are written with "?" and cannot be read back, so these are passed
        // over. Only the powers are compared, as the text holds neither scale nor offset.
        if (written.find('?') != written.npos || CompileUnitText(&read, &again, false)) return;
        EXPECT_EQ(unit.exponents, again.exponents) << text << " as " << written;
    });
    // More than a tenth must compile, or the round trip would hardly be tested.
    EXPECT_LT(all / 10, good);
}
