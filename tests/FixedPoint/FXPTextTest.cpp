/*
 * Checks that fixed-point numbers and their decimal, hex, octal and binary texts turn into each
 * other. Tables of known pairs pin down rounding, prefixes and the format that a reader picks.
 * Random numbers are then written and read back, which must give an equal value, and damaged texts
 * go through the readers, whose results must survive another trip through decimal.
 */
#include "Fuzz.h"

#include <cmath>
#include <cstring>
#include <random>

#include "FixedPoint/FXP.h"

namespace {

std::string Radix(size_t (FXP::*write)(size_t, char*) const, const FXP& x) {
    char text[128];
    (x.*write)(sizeof text, text);
    return text;
}
std::string Binary(const FXP& x) {
    char text[4096];
    const size_t needed = x.ToBinaryText(sizeof text, text, '.', true);
    EXPECT_EQ(std::strlen(text) + 1, needed);
    return text;
}

TEST(FXPTextTest, DecimalNotations) {
    // Both are sums of powers of two, so 5.625 lies exactly halfway between 5.62 and 5.63. Ties go
    // to the even digit: 5.62 here, 2 for 2.5, but 4 for 3.5.
    const FXP x = FXP::FromDouble(5.625), small = FXP::FromDouble(0.0625);
    const struct {
        FXP value;
        // With -1 digits the text gets as many as the value needs. Notation 1 has one digit before
        // the point, 2 keeps the exponent a multiple of three, 3 writes a letter for it. Rounding
        // may carry into the exponent: 9.96875 without decimals is 10, thus 1E+1.
        int32_t digits, notation;
        const char* text;
    } cases[] = {
        {x, 2, 0, "5.62"},
        {x, 0, 0, "6"},
        {x, -1, 0, "5.625"},
        {FXP::FromDouble(2.5), 0, 0, "2"},
        {FXP::FromDouble(3.5), 0, 0, "4"},
        {x, -1, 1, "5.625E+0"},
        {small, -1, 1, "6.25E-2"},
        {FXP::FromDouble(9.96875), 0, 1, "1E+1"},
        {small, -1, 2, "62.5E-3"},
        {FXP::FromDouble(999.96875), 0, 2, "1E+3"},
        {FXP::FromDouble(99.96875), 0, 2, "100E+0"},
        {FXP::FromDouble(9.96875), 0, 2, "10E+0"},
        {small, -1, 3, "62.5m"},
        {FXP::FromDouble(1234.5), -1, 3, "1.2345k"},
        {x, -1, 3, "5.625E+0"},
        {FXP(~0ull, 64, 64, false), 2, 3, "18.45E"},
        {FXP(~0ull, 64, 64, false), -1, 0, "18446744073709551615"},
        {FXP::FromDouble(-0.001953125), 2, 0, "-0.00"},
        {FXP::FromDouble(-0.001953125), 0, 0, "-0"},
        {FXP(), 2, 0, "0.00"},
        {FXP(), -1, 2, "0E+0"},
        {FXP(255, 8, -20, false), -1, 0, "0.0000009499490261077880859375"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.text, c.value.ToDecimalString(c.digits, c.notation, '.')) << c.digits << " " << c.notation;
    // Room for three characters and the terminating zero: the text is cut to 5.6, yet the count is
    // the length of the whole 5.625.
    char buffer[4];
    EXPECT_EQ(5u, x.ToDecimalText(sizeof buffer, buffer, -1, 0, '.'));
    EXPECT_STREQ("5.6", buffer);
}

TEST(FXPTextTest, RadixNotationsShowTheBits) {
    // The value is the bits times 2^(integer length - word length): 0x5A is 90, and 90 / 2^4 is
    // 5.625. A negative number shows its bits, FD, and no minus sign.
    const FXP x(0x5A, 8, 4, false), negative(static_cast<uint64_t>(-3), 8, 4, true);
    EXPECT_EQ("5Ax2^-4", Radix(&FXP::ToHexText, x));
    EXPECT_EQ("132x2^-4", Radix(&FXP::ToOctalText, x));
    EXPECT_EQ("FDx2^-4", Radix(&FXP::ToHexText, negative));
    EXPECT_EQ("0101.1010", Binary(x));
    EXPECT_EQ("1111.1101", Binary(negative));
    EXPECT_EQ("0.000101", Binary(FXP(5, 4, -2, false)));
    EXPECT_EQ("010100", Binary(FXP(5, 4, 6, false)));
    EXPECT_EQ("1.1111", Binary(FXP(~0ull, 4, 0, true)));
}

TEST(FXPTextTest, ReadsNumbersWithPrefixesAndExponents) {
    const struct {
        const char* text;
        // Binary places to keep: with 1, 2.75 is halfway between 2.5 and 3 and goes to 3, while
        // 2.25 goes to 2. With 0, 2.9 loses its fraction.
        int32_t bits;
        double value;
        // Characters left unread. A prefix counts only at the end of the text: 5k is 5000, but 5kV
        // is 5 with two left. In 5Ex the E is read as an exponent without digits.
        size_t left;
    } cases[] = {
        {"12", 4, 12, 0},
        {"1e3", 4, 1000, 0},
        {"2.75", 1, 3, 0},
        {"2.25", 1, 2, 0},
        {"0.001", 4, 0, 0},
        {"5k", 4, 5000, 0},
        {"5m", 30, 0.005, 0},
        {"5kV", 4, 5, 2},
        {"5Ex", 4, 5, 1},
        {"5E", 4, 5e18, 0},
        {"5e", 4, 5, 0},
        {"-0.5", 4, -0.5, 0},
        {"2.9", 0, 2, 0},
        {"-128", 4, -128, 0},
        {"x", 4, 0, 1},
        {"1250E-3", -1, 1.25, 0},
        {"1250m", -1, 1.25, 0},
        {"1E-999999999", 9, 0, 0},
        {"0.00390625", 8, 0.00390625, 0},
        {"nan", 4, 0, 0},
        {"18446744073709551617", 4, 18446744073709551616.0, 0},
    };
    for (const auto& c : cases) {
        const char* end;
        const size_t length = std::strlen(c.text);
        const FXP value = FXP::FromDecimalText(length, c.text, &end, c.bits);
        EXPECT_NEAR(c.value, value.ToDouble(), std::fabs(c.value) * 1e-6) << c.text;
        EXPECT_EQ(c.left, static_cast<size_t>(c.text + length - end)) << c.text;
    }
    const char* end;
    EXPECT_EQ(FXP::FromDouble(INFINITY).ToDouble(), FXP::FromDecimalText(12, "1E999999999x", &end, 0).ToDouble());
}

TEST(FXPTextTest, EveryNotationReadsBack) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 2000; i++) {
        const auto length = static_cast<int32_t>(random() % 64 + 1);
        const auto integer = static_cast<int32_t>(random() % 140) - 70;
        const bool isSigned = random() & 1;
        const uint64_t bits = random() >> (64 - length);
        // The top bit of a signed number is copied into the rest of the 64: with a length of 4, D
        // becomes -3.
        const FXP x(
            isSigned ? static_cast<uint64_t>(static_cast<int64_t>(bits << (64 - length)) >> (64 - length)) : bits,
            length, integer, isSigned);
        const char* end;
        const std::string decimal = x.ToDecimalString(-1, 0, '.');
        // The lowest bit is worth at least 2^(-70-64), so 200 binary places lose nothing.
        EXPECT_EQ(0, x.Compare(FXP::FromDecimalText(decimal.size(), decimal.data(), &end, 200))) << decimal;
        const std::string hex = Radix(&FXP::ToHexText, x), octal = Radix(&FXP::ToOctalText, x), binary = Binary(x);
        EXPECT_EQ(0, x.Compare(FXP::FromHexText(hex.size(), hex.data(), &end, isSigned))) << hex;
        EXPECT_EQ(0, x.Compare(FXP::FromOctalText(octal.size(), octal.data(), &end, isSigned))) << octal;
        // 64 digits and a point make 65 characters. With an integer length of -70 there are 70
        // zeros between the point and the first bit, so such texts are left out.
        if (binary.size() > 65) continue;
        EXPECT_EQ(0, x.Compare(FXP::FromBinaryText(binary.size(), binary.data(), &end, isSigned))) << binary;
    }
    const char* end;
    EXPECT_EQ(-3, FXP::FromHexText(2, "FD", &end, true).ToDouble());
    EXPECT_EQ(253, FXP::FromHexText(3, "FDG", &end, false).ToDouble());
    EXPECT_EQ('G', *end);
    EXPECT_EQ(-90, FXP::FromHexText(3, "-5A", &end, false).ToDouble());
}

TEST(FXPTextTest, RadixDigitsMakeTheFormat) {
    const struct {
        const char* text;
        bool isSigned;
        int64_t bits;
        // A hex digit makes four bits and the exponent moves the point: 5.A0x2^3 has 12 bits, 4 +
        // 3 of them before it. A minus may cost one more: -253 needs 9 signed bits, while -128
        // fits into 8.
        int32_t wl, iwl;
    } cases[] = {
        {"-5A", false, -90, 8, 8},
        {"-FD", false, -253, 9, 9},
        {"-80", false, -128, 8, 8},
        {"+FD", false, -3, 8, 8},
        {"5.A0x2^3", false, 0x5A0, 12, 7},
        {"-", false, 0, 1, 1},
        {"", false, 0, 64, 64},
        {"-8000000000000000", false, INT64_MIN, 64, 64},
    };
    for (const auto& c : cases) {
        const char* end;
        const FXP x = FXP::FromHexText(std::strlen(c.text), c.text, &end, c.isSigned);
        EXPECT_TRUE(x.SignedBits() == c.bits && x.WordLength() == c.wl && x.IntegerWordLength() == c.iwl && !*end)
            << c.text;
    }
}

TEST(FXPTextTest, LongTextsKeepTheirValue) {
    const char* end;
    const std::string one = "1." + std::string(50000, '0');
    EXPECT_EQ(0, FXP::One().Compare(FXP::FromHexText(one.size(), one.data(), &end, false)));
    EXPECT_EQ(0, FXP::One().Compare(FXP::FromDecimalText(one.size(), one.data(), &end, -1)));
    // -(2^65 + 8 + 3), of which a signed number keeps 63 bits: rounded once, to the nearest.
    const std::string odd = "-36893488147419103243";
    // In steps of 8, the 11 at the end becomes 8. Rounded first to 64 bits, in steps of 4, it
    // would become 12, and then, as a tie, 16.
    EXPECT_EQ(
        0,
        FXP(-((uint64_t{1} << 62) + 1), 64, 67, true).Compare(FXP::FromDecimalText(odd.size(), odd.data(), &end, 4)));
    EXPECT_EQ(0, FXP::FromDecimalText(1, "\r", &end, 4).ToDouble());
}

TEST(FXPTextTest, FuzzedTextsMakeNumbers) {
    static uint32_t impossible;
    FXP::SetAssertHook([](const char*, int32_t, const char*, const char*) { impossible++; });
    static constexpr char kOthers[] = ".eE+-x2^kmdaABCDEFninf\r";
    Fuzz(3000, [](FuzzRandom& random) {
        std::string text(random() % 40, '0');
        for (char& c : text) c = random() % 3 ? "0123456789"[random() % 10] : kOthers[random() % sizeof kOthers];
        if (random() % 50 == 0)
            text.insert(random() % (text.size() + 1), random() % 5000, static_cast<char>('0' + random() % 10));
        const bool isSigned = random() & 1;
        const std::pair<FXP, const char*> read[] = {[&] {
            const char* end;
            const FXP x =
                FXP::FromDecimalText(text.size(), text.data(), &end, static_cast<int32_t>(random() % 100) - 10);
            return std::pair(x, end);
        }(), [&] {
            const char* end;
            const FXP x = FXP::FromHexText(text.size(), text.data(), &end, isSigned);
            return std::pair(x, end);
        }(), [&] {
            const char* end;
            const FXP x = FXP::FromBinaryText(text.size(), text.data(), &end, isSigned);
            return std::pair(x, end);
        }()};
        for (const auto& [x, end] : read) {
            EXPECT_TRUE(end >= text.data() && end <= text.data() + text.size());
            // The text is read again with 4000 binary places. An integer length of -3000 needs up
            // to 3064 of them, so what is skipped here could lose bits there.
            if (std::abs(x.IntegerWordLength()) > 3000) continue;
            const std::string again = x.ToDecimalString(-1, 0, '.');
            const char* last;
            EXPECT_EQ(0, x.Compare(FXP::FromDecimalText(again.size(), again.data(), &last, 4000))) << text;
        }
    });
    // The hook outlives the test unless it is taken back, and would count for later ones.
    FXP::SetAssertHook(nullptr);
    EXPECT_EQ(0u, impossible);
}

}  // namespace
