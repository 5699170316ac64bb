/*
 * Exercises the font table and what is built on it: sharing and releasing fonts, deriving and
 * stashing them, measuring and drawing text, and placing selections in it. Fonts are numbers with
 * counted references, so the tests compare numbers to see sharing and dispose of what they ask
 * for. Drawing is judged by reading the window back, where Shown gives a '#' for ink. Some tests
 * change the limit on open files or the font path of the server, and put these back before they
 * check results.
 */
#include <sys/resource.h>

#include <algorithm>
#include <clocale>
#include <cstdlib>
#include <random>
#include <vector>

#include "InUTF8.h"
#include "QXManager/FontsPriv.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/TextRecordPriv.h"
#include "QXManager/support.h"
#include "TempFolder.h"
#include "TextFixture.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "windows/Input.h"
#include "windows/WindowsFixture.h"

// The fontconfig library keeps what its settings say where the leak checker cannot see it. The C library's newlocale()
// never frees its copy of LOCPATH.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    // The leak checker finds this function by its name, hence the C linkage and the default
    // visibility; each line of the result is one pattern.
    return "leak:libfontconfig\nleak:argz_";
}

namespace {

struct FontsTest : TextFixture {
    // Names are Pascal strings: byte 0 is the length and the letters follow, so 256 bytes hold the
    // longest name there can be.
    static std::string Name(int32_t font) {
        uint8_t name[256];
        TGetFontInfo(font, name, nullptr, nullptr, nullptr);
        return {reinterpret_cast<char*>(name + 1), name[0]};
    }
    static std::string Describe(int32_t font) {  // and disposes of it
        int16_t size, weight;
        uint16_t style;
        TGetFontInfo(font, nullptr, &size, &style, &weight);
        // The text is put together before the font is given up, because Name still asks for it.
        const std::string text =
            Name(font) + " " + std::to_string(size) + " " + std::to_string(style) + " " + std::to_string(weight);
        TDisposeFont(font);
        return text;
    }
};

TEST_F(FontsTest, SharesWhatIsAlike) {
    const int32_t a = Font("*-Courier", 12, kItalic), b = Font("*-courier", 12, kItalic);
    EXPECT_EQ(a, b);
    EXPECT_NE(a, Font("*-Courier", 12));
    const int32_t application = Font("App Font", 10);
    EXPECT_EQ(gStandardFonts.application, application);
    // Both the name "0" and an empty name with size 0 lead to the application font itself, not to
    // a copy under another number.
    EXPECT_EQ(application, Font("0", 10));
    EXPECT_EQ(application, Font("", 0));
    TDisposeFont(a);
    TDisposeFont(b);
    // Both references are gone by now, yet asking again gives the same number.
    EXPECT_EQ(a, Font("*-Courier", 12, kItalic)) << "kept for the next user";
    const int32_t wide = TGetUnicodeFont(a);
    EXPECT_NE(a, wide);
    EXPECT_EQ(a, TGetNonUnicodeFont(wide));
    // The wide twin differs in the one bit for UTF-16 and in nothing else, and the way back leads
    // to the same number.
    EXPECT_EQ(kChangeUTF16, TCompareFonts(a, wide, kChangeAll));
}

TEST_F(FontsTest, KeepsTheStandardFonts) {
    DebugCapture reports;
    const int32_t font = gStandardFonts.application;
    // More disposals than there are references: the last one is refused with kTextLastReference,
    // and the font stays valid.
    for (int i = 0; i < 5; i++) TDisposeFont(font);
    EXPECT_EQ(kTextLastReference, gTextErr);
    EXPECT_TRUE(TIsValidFont(font));
    TDisposeFont(12345);
    EXPECT_EQ(kTextBadFont, gTextErr);
    TRetainFont(font);  // which the fixture gives back
}

TEST_F(FontsTest, GivesPlacesBack) {
    std::vector<int32_t> fonts;
    // Twenty sizes at once need more than 16 places, so a number below 16 for the next font shows
    // that places given up are used again.
    for (int size = 20; size < 40; size++) fonts.push_back(Font("*-Courier", size));
    for (int32_t font : fonts) TDisposeFont(font);
    const int32_t next = Font("*-Courier", 50);
    EXPECT_LT(next, 16);
    TDisposeFont(next);
}

TEST_F(FontsTest, DerivesFonts) {
    const int32_t base = Font("*-Courier", 12, kUnderline, 0);
    uint8_t other[256];
    CToPStr("*-Helvetica", other);
    // Each row changes only what its mask names and leaves the rest of the base, which is size 12,
    // underlined (4), weight 0. Adding -20 to 12 would give -8, and the size becomes 2 instead.
    // Toggling italic and underline turns 4 into 2, since underline was set and italic was not.
    // The UTF-16 bit adds 64, so 4 becomes 68.
    const struct {
        int16_t size;
        uint16_t style;
        int16_t weight;
        uint16_t change;
        const char* expected;
    } cases[] = {
        {0, 0, 0, kChangeName, "*-Helvetica 12 4 0"},
        {-20, 0, 0, kAddSize, "*-Courier 2 4 0"},
        {18, 0, 0, kChangeSize, "*-Courier 18 4 0"},
        {0, kItalic, 0, kAddStyle, "*-Courier 12 6 0"},
        {0, kItalic | kUnderline, 0, kAddStyle | kToggleStyle, "*-Courier 12 2 0"},
        {0, kItalic, kBoldWeight, kChangeStyle | kChangeWeight, "*-Courier 12 2 1000"},
        {0, kUTF16Font, 0, kChangeUTF16, "*-Courier 12 68 0"},
    };
    // Describe gives each derived font back, while the base has to stay held until the last row is
    // done.
    for (const auto& c : cases)
        EXPECT_EQ(c.expected, Describe(TModifyFont(base, other, c.size, c.style, c.weight, c.change)));
    TDisposeFont(base);
}

TEST_F(FontsTest, StashesFonts) {
    const int32_t font = Font("Helvetica", 12, kItalic, 1);
    uint8_t record[kStashedFontSize];
    TStashFont(font, record);
    // The record begins with its whole length, 18. Size 12 and style 2 take two bytes each, the
    // low one first, then comes the weight in one byte, and byte 8 is the length of the name, 9,
    // with the letters behind it.
    EXPECT_EQ(std::string("\x12\x03\0\x0C\0\x02\0\x01\x09Helvetica", 18),
              std::string(reinterpret_cast<char*>(record), 18));
    // A record of a font that is still held leads back to the same number, as any request for a
    // like font does.
    EXPECT_EQ(font, TNewFontFromStash(record));
    const int32_t wide = TGetUnicodeFont(font);
    TStashFont(wide, record);
    EXPECT_EQ(wide, TNewFontFromStash(record));

    DebugCapture reports;
    // A name of 200 letters does not fit the record. Reading it gives a warning and the
    // application font, so a damaged record still yields something to draw with.
    record[8] = 200;
    EXPECT_EQ(gStandardFonts.application, TNewFontFromStash(record));
    EXPECT_TRUE(reports.Has(kDWarn, "stashed font name too long"));
    // Now the record claims to be 9 bytes long in all, which leaves no room for a name. Byte 8
    // still says 200, and the short length is reported nevertheless.
    record[0] = 9;
    EXPECT_EQ(gStandardFonts.application, TNewFontFromStash(record));
    EXPECT_TRUE(reports.Has(kDWarn, "stashed font too small"));
}

TEST_F(FontsTest, MeasuresText) {
    const int32_t fixed = FixedFont();
    // Each letter of the fixed font is 6 wide, so four make 24. The tab in the next line counts as
    // one more such character and does not jump to a stop.
    EXPECT_EQ(24, Width("iiii", fixed));
    EXPECT_EQ(24, Width("WW\tW", fixed));
    const int32_t wide = TGetUnicodeFont(fixed);
    // Four bytes are two characters in the wide font, hence 2 * 6 = 12.
    EXPECT_EQ(12, Width(std::string("a\0b\0", 4), wide));
    const int32_t letters = Font("*-Helvetica", 12);
    EXPECT_LT(Width("iiii", letters), Width("WWWW", letters));
    // Widths add up when a text is split, so a line can be measured in pieces.
    EXPECT_EQ(Width("one ", letters) + Width("two", letters), Width("one two", letters));
    EXPECT_LE(Width("measurement", letters), Width("measurement", Font("*-Helvetica", 12, 0, 1)));  // no narrow one
    Point size;
    // -1 is no font: the error is recorded, but a usable size comes back all the same.
    TTextSize(Bytes("x"), 1, -1, &size);
    EXPECT_EQ(kTextBadFont, gTextErr);
    EXPECT_GT(size.h, 0);

    // With two bytes to a character, the one before byte 4 begins at 2. From byte 1, in the middle
    // of the first, the way leads back to 0. TCharToByteOffset ends at 4, the length of the text,
    // and not beyond it.
    EXPECT_EQ(2, TPrevChar(Bytes("abcd"), 4, wide));
    EXPECT_EQ(0, TPrevChar(Bytes("abcd"), 1, wide));
    EXPECT_EQ(4, TCharToByteOffset(Bytes("abcd"), 4, 3, wide));
    EXPECT_EQ(3, TPrevChar(Bytes("abcd"), 4, fixed));
}

TEST_F(FontsTest, HidesPasswordsAndShowsDigits) {
    const int32_t fixed = FixedFont(), wide = TGetUnicodeFont(fixed);
    // With 0x20000 letters turn into stars but line ends stay. In the wide font the fifth byte is
    // half a character and is dropped, so five bytes give four. With 0x40000 each byte becomes two
    // digits, with a space after two bytes: "AB\n" gives "4142 0A". For a wide font the digits are
    // wide too, so the one byte of "A" becomes four.
    const struct {
        uint32_t flags;
        int32_t font;
        std::string text, expected;
    } cases[] = {
        {0x20000, fixed, "ab\rc", "**\r*"},
        {0x20000, wide, std::string("a\0\r\0b", 5), std::string("*\0\r\0", 4)},
        {0x40000, fixed, "AB\n", "4142 0A"},
        {0x40000, fixed, "", ""},
        {0x40000, wide, "A", std::string("4\0001\0", 4)},
    };
    for (const auto& c : cases) {
        int32_t length = int32_t(c.text.size());
        // The length goes in as that of the text and comes out as that of the result, which is a
        // block of its own that the caller disposes of.
        uint8_t* const shown = TXPassWordStr(c.flags, Bytes(c.text), &length, c.font);
        ASSERT_NE(nullptr, shown);
        EXPECT_EQ(c.expected, std::string(reinterpret_cast<char*>(shown), size_t(length)));
        DSDisposePtr(shown);
    }
    int32_t length = 2;
    // With neither flag there is nothing to convert, and null tells the caller so.
    EXPECT_EQ(nullptr, TXPassWordStr(0, Bytes("ab"), &length, fixed));
}

TEST_F(FontsTest, OffersWhatTheDisplayHas) {
    // The list is a handle that begins with a count, so four cleared bytes make an empty one.
    AutoDSHandle<CPStrHandle> list(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
    const auto has = [&](const char* text) {
        uint8_t wanted[256];
        CToPStr(text, wanted);
        return CPStrFind(list.Get(), wanted, PStrCaseCmp) >= 0;
    };
    EXPECT_GT(TGetFontFamilies(list.Get()), 3);
    EXPECT_TRUE(has("misc-fixed"));
    const int32_t font = Font("misc-fixed", 12);
    uint8_t family[256];
    GetRealName(font, family);
    // The real name is without the maker in front: "misc-fixed" is asked for and "fixed" comes
    // back.
    EXPECT_EQ("fixed", std::string(reinterpret_cast<char*>(family + 1), family[0]));
    EXPECT_GT(TGetFontSizes(font, list.Get()), 3);
    EXPECT_EQ(kStrikeout | kItalic | kUnderline | 0x20, TGetApplicableStyles(font));
    // The handle starts with no bytes and is made larger by the call, which puts the number of
    // weights first.
    AutoDSHandle<> weights(DSNewHandle(0));
    ASSERT_EQ(kErrNone, TGetFontWeights(font, weights.Get()));
    EXPECT_EQ(2, *reinterpret_cast<int32_t*>(*weights.Get()));
    EXPECT_GT(TGetFontSizes(gStandardFonts.application, list.Get()), 3);
    EXPECT_TRUE(TGetApplicableStyles(gStandardFonts.application) & kItalic);
    // A family that does not exist is replaced and is not an error, unlike a font number that does
    // not exist.
    TDisposeFont(Font("no such font", 12));
    EXPECT_EQ(0, gTextErr & kTextBadFont);
}

// No fixture opens a display here, so the manager is started and finished by hand; gStandardFonts
// is only usable in between.
TEST(FontsWithoutDisplayTest, HaveSizesAllTheSame) {
    TMgrInit();
    Point size;
    TTextSize(reinterpret_cast<const uint8_t*>("text"), 4, gStandardFonts.application, &size);
    EXPECT_GT(size.h, 10);
    EXPECT_GT(size.v, 5);
    TMgrFinish();
}

TEST_F(FontsTest, LongTextsShowWhatCanBeSeen) {
    const int32_t font = FixedFont();
    // 259990 spaces and ten letters make 260000 characters. At 6 each that is 1560000 pixels, far
    // more than the 16 bits of a coordinate in X can hold, so the part to draw has to be picked
    // beforehand.
    const std::string text = std::string(259990, ' ') + "HHHHHHHHHH";
    const Rect from = {0, 0, 20, 100}, until = {0, 0, 20, 100};
    DDrawTextInRect(&from, 0, Bytes(text), 260000, font, uint64_t{kNoColor} << 32);
    EXPECT_EQ(std::string::npos, Shown(from).find('#'));
    DDrawTextInRect(&until, kAlignRight, Bytes(text), 260000, font, uint64_t{kNoColor} << 32);
    // Aligned to the right, the ten letters take the last 60 of 100 pixels, so there is ink from
    // 40 on and none before. Aligned to the left, only spaces are in sight.
    EXPECT_NE(std::string::npos, Shown({0, 40, 20, 60}).find('#'));
    EXPECT_EQ(std::string::npos, Shown({0, 0, 20, 40}).find('#'));
}

TEST_F(FontsTest, MissingOnesAreReplacedBySimilarOnes) {
    const int32_t small = Font("no such font", 10), large = Font("no such font", 24),
                  bold = Font("no such font", 24, 0, kBoldWeight);
    EXPECT_GT(Width("Hello", large), Width("Hello", small) * 3 / 2);
    EXPECT_GT(Width("Hello", bold), Width("Hello", large));
    for (const int32_t font : {small, large, bold}) TDisposeFont(font);
}

using NoFontsTest = WindowsFixture;
TEST_F(NoFontsTest, AnApplicationGoesOnWithoutWindows) {
    const TempFolder folder;
    // A font folder whose index counts no fonts is valid for the server, but nothing can be found
    // in it.
    folder.Write("fonts.dir", "0\n");
    std::string path = folder.Path();
    char* empty = path.data();
    Display* const user = XOpenDisplay(nullptr);
    ASSERT_NE(nullptr, user);
    int count = 0;
    char** const former = XGetFontPath(user, &count);
    XSetFontPath(user, &empty, 1);
    // XSetFontPath only queues the request. Without the wait, the connection that
    // WStartUserInterface opens could still find the old fonts.
    XSync(user, 0);
    const bool starts = WStartUserInterface();
    // The path belongs to the server and not to this connection, so it would stay changed for
    // other programs. It is put back before anything is checked.
    XSetFontPath(user, former, count);
    XSync(user, 0);
    XFreeFontPath(former);
    XCloseDisplay(user);
    EXPECT_FALSE(starts);
    EXPECT_EQ(nullptr, gDisplay);
    const int32_t font = TextFixture::Font("Courier", 12);
    EXPECT_GT(TextFixture::Width("Hello", font), 0) << "panels are laid out all the same";
    TDisposeFont(font);
}

// In a locale with characters of several bytes, fonts of this machine draw with smooth edges.
using SmoothFontsTest = InUTF8<FontsTest>;

TEST_F(SmoothFontsTest, OthersStandInWhenTooManyFilesAreOpen) {
    rlimit former;
    ASSERT_EQ(0, getrlimit(RLIMIT_NOFILE, &former));
    // Descriptors 0 to 2 are all that fit under a limit of 3, so no further file can be opened,
    // while those already open go on working. The hard limit stays as it was, since otherwise the
    // soft one could not be raised again.
    const rlimit none = {3, former.rlim_max};
    ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &none));
    const int32_t font = Font("DejaVu Serif", 37, kItalic);
    const int32_t width = Width("Hello", font);
    TDisposeFont(font);
    // Finishing and starting again under the limit makes the standard fonts anew while no font
    // file can be opened.
    TMgrFinish();
    const bool starts = TMgrInit();
    setrlimit(RLIMIT_NOFILE, &former);
    EXPECT_GT(width, 0);
    EXPECT_TRUE(starts) << "with those of the server";
    EXPECT_GT(Width("Hello", gStandardFonts.application), 0);
}

TEST_F(SmoothFontsTest, LettersOfOneWidthAreInColumnsOnPaperToo) {
    const struct {
        const char *family, *onPaper;
    } fonts[] = {
        {"DejaVu Sans Mono", "/Courier-ISO"}, {"DejaVu Serif", "/Times-Roman-ISO"}, {"DejaVu Sans", "/Helvetica-ISO"}};
    // Selecting a font for printing leaves the PostScript for it in gPS.font: the family with
    // letters of one width becomes Courier, the one with serifs Times and the one without
    // Helvetica.
    for (const auto& [family, onPaper] : fonts) {
        PSSelectFont(Font(family, 12));
        EXPECT_EQ(onPaper + std::string(" () 12 AssignFont\n"), gPS.font);
    }
    // These are globals, so what was selected here would otherwise reach the next test.
    gPS = {};
    gPSText.Forget();
}

TEST_F(SmoothFontsTest, LongTextsShowWhatCanBeSeen) {
    const int32_t font = Font("DejaVu Sans", 12);
    std::string text;
    for (int i = 0; i < 100000; i++) text += "\xC3\xA9";
    // One letter is measured in whole pixels, so its rounding error counts 100000 times. The
    // tolerance is therefore one pixel for each letter.
    EXPECT_NEAR(Width(text, font), Width("\xC3\xA9", font) * 100000.0, 100000);
    const Rect r = {0, 0, 30, 100};
    // The text is much wider than the field, so both edges must show ink wherever it is aligned.
    // Centred or aligned to the right, it begins far to the left of the field.
    for (const uint32_t alignment : {uint32_t{0}, uint32_t{kAlignCenter}, uint32_t{kAlignRight}}) {
        Clear();
        DDrawTextInRect(&r, alignment, Bytes(text), int32_t(text.size()), font, uint64_t{kNoColor} << 32);
        EXPECT_NE(std::string::npos, Shown({0, 0, 30, 20}).find('#')) << alignment;
        EXPECT_NE(std::string::npos, Shown({0, 80, 30, 100}).find('#')) << alignment;
    }
}

TEST_F(SmoothFontsTest, TakeFromOthersWhatAFontLacks) {
    const int32_t font = Font("Nimbus Sans", 20), other = Font("DejaVu Sans", 20);
    const std::string hebrew = "\xD7\x90\xD7\x9C";
    const auto drawn = [&](const std::string& text, int32_t with) {
        const Rect r = {0, 0, 40, 100};
        Clear();
        DDrawTextInRect(&r, 0, Bytes(text), int32_t(text.size()), with, uint64_t{kNoColor} << 32);
        const std::string rows = Shown(r);
        return std::count(rows.begin(), rows.end(), '#');
    };
    // Equal widths and equal ink show that the Hebrew letters are those of DejaVu Sans in both
    // cases, and not boxes from the font that lacks them.
    EXPECT_EQ(Width(hebrew, other), Width(hebrew, font));
    EXPECT_EQ(drawn(hebrew, other), drawn(hebrew, font));
    for (const int32_t one : {font, other}) TDisposeFont(one);
}

// A program writes another text, and selects by bytes.
TEST_F(SmoothFontsTest, PlacesAreNeverWithinALetter) {
    const Rect r = {10, 10, 30, 200};
    const std::string first = "Proof", next =
                                           "Pr\xC3\xBC"
                                           "fung";
    const auto selected = [](TextRecord* text) {
        int32_t start, end;
        TGetSelection(text, &start, &end);
        return std::to_string(start) + "-" + std::to_string(end);
    };
    for (const uint32_t flags : {uint32_t{0}, uint32_t{kHexText}}) {
        TextRecord* const text =
            TNew(&r, kEditable | flags, Bytes(first), int32_t(first.size()), gStandardFonts.application, 0, 0xFFFFFF);
        // Place 3 lies between two letters of "Proof", but in the next text bytes 2 and 3 are one
        // letter. TSetText must therefore move the selection back to 2. Shown as digits, each byte
        // can be selected and 3 stays.
        TSetSelection(text, 3, 3);
        EXPECT_EQ(0, TSetText(text, Bytes(next), int32_t(next.size())));
        EXPECT_EQ(flags ? "3-3" : "2-2", selected(text));
        TSetSelection(text, 3, 5);
        EXPECT_EQ(flags ? "3-5" : "2-5", selected(text)) << "of digits, each byte is one";
        // An end beyond the text is cut to its length, 8 bytes for seven letters.
        TSetSelection(text, 4, 100);
        EXPECT_EQ("4-8", selected(text));

        const std::string letters = "\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80";
        // The beginning of the letter that holds each byte. The three letters take 2, 3 and 4
        // bytes and so begin at 0, 2 and 5, and 9 is the end of the text. Place 4, for example, is
        // within the second letter and goes back to 2.
        constexpr int32_t kBeginnings[] = {0, 0, 2, 2, 2, 5, 5, 5, 5, 9};
        EXPECT_EQ(0, TSetText(text, Bytes(letters), int32_t(letters.size())));
        for (int32_t place = 0; place <= int32_t(letters.size()); place++) {
            const std::string expected = std::to_string(flags ? place : kBeginnings[place]);
            TSetSelection(text, place, place);
            EXPECT_EQ(expected + "-" + expected, selected(text)) << place;
        }
        TDispose(text);
    }
}

// Letters of all directions, marks that change them, and bytes that are none.
TEST_F(SmoothFontsTest, AnyTextCanBeShownAndEdited) {
    // Among the pieces are Hebrew and Arabic letters, the controls that force or embed a direction
    // and end it, an accent that joins the letter before it, and first bytes of characters whose
    // other bytes never follow.
    const char* const parts[] = {"a",
                                 " ",
                                 "12",
                                 "(",
                                 ")",
                                 "\n",
                                 "\r\n",
                                 "\t",
                                 "\xD7\xA9",
                                 "\xD8\xA8",
                                 "\xD9\x85",
                                 "\xE2\x80\xAE",
                                 "\xE2\x80\xAA",
                                 "\xE2\x80\xAC",
                                 "\xE2\x80\x8F",
                                 "\xCC\x81",
                                 "\xF0\x9F\x98\x80",
                                 "\xFF",
                                 "\xE2",
                                 "\xD7",
                                 "\x01"};
    const int32_t fonts[] = {Font("DejaVu Sans", 12), Font("DejaVu Sans", 20, kUnderline)};
    // A fixed seed gives the same texts and steps in every run, so a failure can be repeated.
    std::mt19937 random(3);
    for (int round = 0; round < 150; round++) {
        std::string line;
        for (size_t i = random() % 40; i > 0; i--) line += parts[random() % std::size(parts)];
        // From -1 to one past the end, so places outside the text come up too. The 3 added also
        // keeps the divisor from being zero for an empty line.
        const auto any = [&] { return int32_t(random() % (line.size() + 3)) - 1; };
        constexpr uint32_t kFlags[] = {kWrapWords,
                                       kWrapAnywhere,
                                       kUnwrapped,
                                       kFitToText,
                                       kOneLine,
                                       kWrapWords | kPasswordText,
                                       kWrapWords | kHexText,
                                       kWrapWords | kAlignRight,
                                       kWrapWords | kRotatedText1,
                                       kUnwrapped | kAlignCenter | kRotatedText2};
        // The field is 5 to 204 wide, so some are too narrow for a single letter.
        const Rect r = {0, 0, 100, int16_t(5 + random() % 200)};
        TextRecord* const text = TNew(&r, kFlags[random() % std::size(kFlags)] | kEditable | kShowsSelection,
                                      Bytes(line), int32_t(line.size()), fonts[0], 0, 0xFFFFFF);
        for (int step = 0; step < 8; step++) {
            // The start may lie behind the end, and both may be within a character; selection and
            // font change have to cope with that.
            const int32_t start = any(), end = any();
            TSetSelection(text, start, end);
            if (step & 1) TSetRangeFont(text, fonts[1], start, end, kChangeAll, false);
            TActivate(text, true);
            TKey(text, random() & 1 ? vkLeft : vkUp, 0, random() & 1 ? uint32_t{kShiftModifier} : 0u, true);
            if (step == 5) TKey(text, vkAscii, 'x', 0, true);
            DDrawTextRec(text, 0);
            // The text has grown if the typed letter was taken, so the offset is held against the
            // length of the record now and not against that of the line. The point may lie to the
            // right of the field.
            const int32_t offset = TPointToOffset(text, {int16_t(random() % 100), int16_t(random() % 200)});
            EXPECT_GE(offset, 0);
            EXPECT_LE(offset, (*TGetText(text))->cnt);
        }
        TDispose(text);
    }
    for (const int32_t font : fonts) TDisposeFont(font);
}

TEST_F(SmoothFontsTest, LettersThatLeanOutOfTheirPlacesMoveNothingBehindThem) {
    const int32_t font = Font("DejaVu Sans", 12);
    const std::string leaning(50, 'r');
    // The two strings differ in the last letter only, and é is as wide as e in this font. Unequal
    // widths could only come from how the letters before it are counted.
    EXPECT_EQ(Width(leaning + "\xC3\xA9", font), Width(leaning + "e", font));
    const Rect r = {0, 0, 30, 600};
    TextRecord* const text = TNew(&r, kWrapWords, Bytes(leaning), 50, font, 0, 0xFFFFFF);
    DDrawTextRec(text, 0);
    // Going from offset 40 to a point and back must give 40 again. A small error for each leaning
    // letter would have added up by then and led to a neighbour.
    const Point32 behind40 = TOffsetToPoint(*text, 40, false);
    EXPECT_EQ(40, TPointToOffset(text, {int16_t(behind40.v), int16_t(behind40.h)}));
    TDispose(text);
    TDisposeFont(font);
}

// The font's own ascent is that of letters without marks.
TEST_F(SmoothFontsTest, CapitalsKeepTheirMarks) {
    const int32_t font = Font("Nimbus Sans", 14);
    const FontEntry* const entry = FindFont(font);
    // The line is the height that the font claims, and the whole has the room for marks above
    // capitals added.
    const auto line = int16_t(entry->ascent + entry->descent), whole = int16_t(line + entry->marks);
    const auto inkOf = [&](const std::string& text, int16_t height, bool isEdited) {
        const Rect r = {10, 10, int16_t(10 + height), 40};
        Clear();
        TextRecord* const record =
            TNew(&r, kWrapWords | kEditable, Bytes(text), int32_t(text.size()), font, 0, 0xFFFFFF);
        if (isEdited) TActivate(record, true);
        DDrawTextRec(record, 0);
        TDispose(record);
        // The rows read go from 0 to 50 and so begin above the field at 10, which means that ink
        // outside it would be counted as well.
        const std::string rows = Shown({0, 11, 50, 30});
        return std::count(rows.begin(), rows.end(), '#');
    };
    for (const bool isEdited : {false, true}) {
        // More ink than a bare E means that the accent is there, and as much as in a field 40 high
        // means that nothing of it is cut off.
        EXPECT_LT(inkOf("E", whole, isEdited), inkOf("\xC3\x89", whole, isEdited));
        EXPECT_EQ(inkOf("\xC3\x89", 40, isEdited), inkOf("\xC3\x89", whole, isEdited));
        EXPECT_EQ(inkOf("g", 40, isEdited), inkOf("g", line, isEdited)) << "a low field";
        // Two lines in a field one pixel too low for them still show all of both letters.
        EXPECT_EQ(inkOf("g\ng", 60, isEdited), inkOf("g\ng", int16_t(2 * line - 1), isEdited));
    }
    TDisposeFont(font);
}

TEST_F(SmoothFontsTest, MeasureAndDrawCharacters) {
    const int32_t font = Font("DejaVu Sans", 12);
    EXPECT_TRUE(TIsFontSetFont(font));
    EXPECT_EQ(Width("e", font), Width("\xC3\xA9", font));
    EXPECT_GT(Width("a\xFF"
                    "b",
                    font),
              Width("ab", font))
        << "what is no character doesn't end the text";
    const int32_t wide = TGetUnicodeFont(font);
    // The single byte is half a character in the wide font, and the sum is right only if it adds
    // no width.
    EXPECT_EQ(Width("\xC3\xA9", font), Width("\xE9", wide) + Width(std::string("\xE9\0", 2), wide));
    // The first character takes two bytes, so it ends at 2. If only one byte of it is given, the
    // answer stays within that length.
    EXPECT_EQ(2, TCharToByteOffset(Bytes("\xC3\xA9x"), 3, 0, font));
    EXPECT_EQ(1, TCharToByteOffset(Bytes("\xC3\xA9x"), 1, 0, font)) << "cut off";
    EXPECT_EQ(1, TPrevChar(Bytes("x\xC3\xA9"), 3, font));

    const Rect r = {10, 10, 40, 200};
    DDrawTextInRect(&r, 0, Bytes("Smooth"), 6, font, uint64_t{kNoColor} << 32);
    XImage* image = XGetImage(gDisplay, gPort.drawable, 10, 10, 190, 30, AllPlanes, ZPixmap);
    std::vector<int> shades(256);
    // The lowest byte of each pixel is counted. Hard edges would leave only the colours of text
    // and ground, while smooth ones give more than ten shades, with full black among them.
    for (int v = 0; v < 30; v++)
        for (int h = 0; h < 190; h++) shades[XGetPixel(image, h, v) & 0xFF]++;
    XDestroyImage(image);
    EXPECT_GT(shades[0], 0);
    EXPECT_GT(std::count_if(shades.begin(), shades.end(), [](int n) { return n > 0; }), 10);
}

}  // namespace
