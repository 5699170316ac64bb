/*
 * Tests the text record as a whole: how it breaks lines, keeps the styles of its letters, moves
 * and edits with keys and mouse, scrolls, draws, copies and loads from resources. Each test makes
 * a text in the fixture's place, changes it through the public calls and compares short strings
 * that describe its lines, runs, selection or pixels. Lines are laid out late, so TXCalText must
 * come before the lines are read directly. Offsets count bytes, also in texts of 16-bit units or
 * hex digits.
 */
#include <clocale>
#include <random>
#include <vector>

#include "InUTF8.h"
#include "QXManager/TextRecordPriv.h"
#include "TextFixture.h"
#include "heapobjs/SavedText.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "qxrt/Texts.h"
#include "windows/Input.h"

namespace {

constexpr uint32_t kRed = 0xFF0000, kEdit = kEditable;

struct TextRecordTest : TextFixture {
    void SetUp() override {
        TextFixture::SetUp();
        m_font = FixedFont();
        ASSERT_EQ(0, gTextErr);
    }
    // The text goes before its font. Messages are captured during the base's TearDown, where the
    // text manager ends, and each one becomes a failure. A test must therefore dispose of each
    // font it makes.
    void TearDown() override {
        if (m_text) TDispose(m_text);
        if (TIsValidFont(m_font)) TDisposeFont(m_font);
        DebugCapture reports;  // of fonts that somebody kept
        TextFixture::TearDown();
        for (const auto& message : reports.Messages()) ADD_FAILURE() << message.text;
    }
    // The caller owns the result. The font is six pixels wide, so widths in these tests can be
    // counted in letters.
    TextRecord* New(const std::string& text, uint32_t flags, Rect r = {10, 10, 110, 110}) const {
        return TNew(&r, flags, Bytes(text), int32_t(text.size()), m_font, 0, 0xFFFFFF);
    }
    // The text in the fixture's place, which goes with the test.
    TextRecord& Make(const std::string& text, uint32_t flags, Rect r = {10, 10, 110, 110}) {
        // A reference from an earlier call of Make is dead after this.
        if (m_text) TDispose(m_text);
        m_text = New(text, flags, r);
        return *m_text;
    }
    static std::string Text(TextRecord& r) { return LStrHandleToStdString(TGetText(&r)); }
    static std::vector<int32_t> LineStarts(TextRecord& r) {
        std::vector<int32_t> starts;
        // Edits leave the layout open. Without this call the lines could still be those of the
        // text before.
        TXCalText(r);
        for (const TextLine& line : r.lines) starts.push_back(line.start);
        return starts;
    }
    // Writes each run as its start and b or r, such as "0b 3r ", with ' after it if its font
    // differs from that of the first run. A text in a single style has no runs and gives an empty
    // string.
    static std::string Runs(TextRecord& r) {  // "0 red 3 black"
        std::string text;
        for (const FontRun& run : r.runs)
            text += std::to_string(run.start) +
                    (run.color == kRed ? "r"
                     : run.color       ? "?"
                                       : "b") +
                    (TCompareFonts(run.font, r.runs[0].font, kChangeAll) ? "'" : "") + " ";
        return text;
    }
    static std::string Selected(TextRecord& r) { return std::to_string(r.selStart) + "-" + std::to_string(r.selEnd); }
    void Select(int32_t start, int32_t end) const { TSetSelection(m_text, start, end); }
    void Color(uint32_t color) const { TSetFontAndColor(m_text, &color, nullptr, false); }
    void Type(const std::string& keys, uint32_t modifiers = 0) const {
        for (char c : keys) TKey(m_text, vkAscii, uint8_t(c), modifiers, false);
    }
    void Press(int32_t key, uint32_t modifiers = 0) const { TKey(m_text, key, 0, modifiers, false); }

    int32_t m_font = -1;
    TextRecord* m_text = nullptr;
};

TEST_F(TextRecordTest, BreaksLines) {
    using Starts = std::vector<int32_t>;
    const struct {
        const char* what;
        std::string text;
        uint32_t flags;
        int16_t letters;  // that fit
        Starts expected;
    } cases[] = {
        {"an empty text has a line", "", kWrapWords, 10, {0}},
        {"one line shows line ends as blanks", "ab\ncd", kOneLine, 10, {0}},
        {"an empty line after the last end", "abc\r", kUnwrapped, 10, {0, 4}},
        {"two characters that end one line", "a\r\nb\n\rc", kUnwrapped, 10, {0, 3, 6}},
        {"equal ones end two", "a\n\nb", kUnwrapped, 10, {0, 2, 3}},
        {"unwrapped lines may be wide", "abcdefghijkl mno", kUnwrapped, 5, {0}},
        {"between words", "ab cd", kWrapWords, 4, {0, 3}},
        {"blanks stay on the ending line", "ab   cd", kWrapWords, 3, {0, 5}},
        {"what fits exactly", "abcd", kWrapWords, 4, {0}},
        {"after marks", "ab-cd/ef", kWrapWords, 4, {0, 3, 6}},
        {"long words between letters", "abcdefgh ij", kWrapWords, 4, {0, 4, 9}},
        {"after blanks that begin a text", "  abcdef", kWrapWords, 6, {0, 2}},
        {"anywhere", "ab cdef", kWrapAnywhere, 4, {0, 4}},
        {"a letter on each line at least", "abc", kWrapWords, 0, {0, 1, 2}},
        {"passwords", "ab cd", kWrapAnywhere | kPasswordText, 2, {0, 2, 4}},
        {"five blanks for each two bytes", "abcdefgh", kWrapWords | kHexText, 16, {0, 6}},
        {"the last byte needs no blank", "abcdefg", kWrapWords | kHexText, 17, {0}},
    };
    for (const auto& c : cases) {
        // One pixel more than the letters take, so that a line of c.letters letters fits exactly.
        // In hex, seven bytes take 14 digits and 3 blanks, 17 letters: at 16 the line ends after
        // six bytes, at 17 all seven fit, as the blank after the last byte is not counted.
        TextRecord& r = Make(c.text, c.flags, {0, 0, 100, int16_t(c.letters * 6 + 1)});
        EXPECT_EQ(c.expected, LineStarts(r)) << c.what;
    }
}

TEST_F(TextRecordTest, BoxesOfOneLineDontLookEmpty) {
    // Room for one line of 13 pixels and for six letters. Breaking after the two leading blanks
    // would put the word into a second line that nobody sees, so the first line is filled up to
    // the edge instead. With a height of 40 there is room for more lines, and the word moves down
    // whole.
    Rect box = {0, 0, 18, 37};
    TextRecord& r = Make("  abcdef gh", kWrapWords, box);
    EXPECT_EQ((std::vector<int32_t>{0, 6}), LineStarts(r)) << "cut at the edge";
    box.bottom = 40;
    TSetRect(&r, &box);
    EXPECT_EQ((std::vector<int32_t>{0, 2, 9}), LineStarts(r)) << "the word is whole in the second line";
}

// What an edit leaves of the lines is what a new text would have.
TEST_F(TextRecordTest, LaysOutOnlyWhatChangedAndGetsTheSameLines) {
    // A fixed seed, so that a failure comes again in the same round.
    std::mt19937 random(7);
    // From 0 to n, both included. upTo(3) is therefore false in about one of four rounds.
    const auto upTo = [&](int32_t n) { return int32_t(random() % uint32_t(n + 1)); };
    for (const uint32_t flags : {uint32_t{kWrapWords}, uint32_t{kWrapAnywhere}, uint32_t{kUnwrapped}}) {
        Make("some words to begin with\nand a second line\r\n", flags);
        for (int i = 0; i < 400; i++) {
            if (upTo(3)) LineStarts(*m_text);  // several edits may come before a layout
            const int32_t start = upTo(m_text->Length());
            // The end may lie behind the end of the text; the selection has to be cut to the
            // length.
            Select(start, start + upTo(12));
            std::string inserted;
            // The string has 16 characters, with blanks, marks and both line ends among them, as
            // these decide where lines break.
            for (int32_t n = upTo(10); n > 0; n--) inserted += "ab  -\n\rxyzcdefgh"[upTo(15)];
            if (upTo(2)) {
                TInsert(m_text, Bytes(inserted), int32_t(inserted.size()));
            } else {  // a program gives the whole text again
                // Changes up to five letters of a copy, so that most of the text given to TSetText
                // is the same as before.
                const std::string whole = Text(*m_text).replace(size_t(start), size_t(upTo(5)), inserted);
                TSetText(m_text, Bytes(whole), int32_t(whole.size()));
            }
            // The expected lines come from a new text, which has no earlier layout to reuse.
            TextRecord* fresh = New(Text(*m_text), flags);
            const auto expected = LineStarts(*fresh);
            TDispose(fresh);
            // Reading the lines lays the text out, so a comparison in each round would leave no
            // edits waiting for the next.
            if (upTo(1)) {
                ASSERT_EQ(expected, LineStarts(*m_text)) << i << ": " << Text(*m_text);
            }
        }
    }
}

TEST_F(TextRecordTest, LongLinesCanStillBeScrolledWhenTheTextHasMoved) {
    for (const uint32_t layout : {kUnwrapped, kUnwrappedLimited}) {
        Make(std::string(40, 'x'), layout, {0, 0, 40, 100});
        TXCalText(*m_text);
        // The text is already laid out when it moves. The 40 letters take 240 pixels in a width of
        // 100, so there must still be something to scroll to after the move.
        const Rect moved = {5, 5, 60, 105};
        TSetRect(m_text, &moved);
        EXPECT_TRUE(TScrollToOffset(m_text, 40, false)) << layout;
    }
}

TEST_F(TextRecordTest, LinesOfHexDigitsHaveAsManyBytesInAllFonts) {
    Make(std::string(40, 'x'), kWrapWords | kHexText, {0, 0, 100, 121});
    // 121 pixels hold 20 letters. Eight bytes take 16 digits and 3 blanks, 19 letters, but nine
    // would need 22.
    EXPECT_EQ((std::vector<int32_t>{0, 8, 16, 24, 32}), LineStarts(*m_text));
    const int32_t larger = Font("-misc-fixed-medium-r-normal--20-200-75-75-c-100-iso8859-1", 20);
    Select(30, 32);
    TSetFont(m_text, larger, kChangeAll, false);
    // Just two bytes have the larger font, but the lines before and after them become shorter too,
    // so that the columns stay the same through the whole text.
    EXPECT_EQ((std::vector<int32_t>{0, 4, 8, 12, 16, 20, 24, 28, 32, 36}), LineStarts(*m_text));
    TDisposeFont(larger);
    const int32_t proportional = Font("*-Helvetica", 12);  // with narrow blanks
    TSetText(m_text, Bytes("\xCC\xDD\xCC\xDD\xCC\xDD\xCC\xDD\xCC\xDD\xCC\xDD\x11\x11"), 14);
    TSetFont(m_text, proportional, kChangeAll, false);
    TXCalText(*m_text);
    for (const TextLine& line : m_text->lines) EXPECT_LE(line.width, 120) << line.start;
    TDisposeFont(proportional);
}

TEST_F(TextRecordTest, MarksOfCutTextsStandWhereTheyAreCut) {
    enum : int32_t { kLeft = 1, kRight = 2 };
    const struct {
        uint32_t alignment;
        int32_t sides;
    } cases[] = {{0, kRight}, {kAlignRight, kLeft}, {kAlignCenter, kLeft | kRight}};
    for (const uint32_t layout : {kOneLine, kUnwrapped})
        for (const auto& c : cases) {
            // 15 letters of six pixels are 90 wide, far more than the 50 there are. A text aligned
            // to one side is cut at the other, a centred one at both.
            Make("-1.23456789e300", layout | c.alignment, {0, 0, 20, 50});
            TXCalText(*m_text);
            EXPECT_EQ(c.sides, TOverflowSides(*m_text)) << layout << " " << c.alignment;
        }
}

TEST_F(TextRecordTest, KeepsStylesWithTheirLetters) {
    Make("0123456789", kEdit);
    Select(3, 6);
    Color(kRed);
    EXPECT_EQ("0b 3r 6b ", Runs(*m_text));
    Color(0);
    // Runs that have become equal are joined, and the last one left is dropped.
    EXPECT_EQ("", Runs(*m_text)) << "all is alike again";

    Color(kRed);
    Select(8, 8);
    Color(kRed);
    // With nothing selected the colour is kept for the next letter typed, and the runs do not
    // change yet.
    EXPECT_EQ("0b 3r 6b ", Runs(*m_text)) << "of the caret alone";
    Type("x");
    EXPECT_EQ("0b 3r 6b 8r 9b ", Runs(*m_text));
    Select(2, 7);
    TDelete(m_text);
    EXPECT_EQ("017x89", Text(*m_text));
    // The red x was at 8, and five letters before it are gone, so its run begins at 3. The run of
    // the old red letters has vanished with them.
    EXPECT_EQ("0b 3r 4b ", Runs(*m_text));
    Select(0, m_text->Length());
    TDelete(m_text);
    EXPECT_EQ("", Runs(*m_text));

    for (const bool keepsStyles : {false, true}) {
        Make("0123456789", kEdit);
        Select(4, 10);
        Color(kRed);
        TextRecord* const clip = New("ab", 0);
        Select(0, 4);
        TPaste(clip, m_text, false, keepsStyles, false);
        TDispose(clip);
        // With or without its own styles, the pasted text is black like the letters it replaced,
        // and the red run behind it moves from 4 to 2.
        EXPECT_EQ("0b 2r ", Runs(*m_text)) << "what is pasted at the start doesn't look like the rest";
    }

    Make("0123456789", kEdit);
    Select(0, 5);
    const int32_t bold = Font("*-Courier", 12, 0, kBoldWeight);
    TSetFont(m_text, bold, kChangeAll, false);
    // The text holds the font by itself, so the test can give up its own hold at once.
    TDisposeFont(bold);
    EXPECT_EQ("0b 5b' ", Runs(*m_text));
    Select(5, 5);
    EXPECT_EQ(0, TCompareFonts(TGetFont(m_text), m_text->runs[0].font, kChangeAll)) << "that of the letter before it";
    // A new text drops the runs but keeps the bold font, as the weight below shows.
    EXPECT_EQ(kErrNone, TSetText(m_text, Bytes("new"), 3));
    EXPECT_EQ("", Runs(*m_text));
    int16_t weight;
    TGetFontInfo(TGetFont(m_text), nullptr, nullptr, nullptr, &weight);
    EXPECT_EQ(kBoldWeight, weight);
}

TEST_F(TextRecordTest, ChangesAStyleOfTheWholeSelection) {
    Make("plain underlined", kEdit);
    const int32_t underlined = Font("fixed", 13, kUnderline);
    const uint16_t toggle = kAddStyle | kToggleStyle;
    const auto styles = [&] {
        std::string text;
        // A text in one style has no runs, but run 0 can still be asked for.
        for (int32_t i = 0; i < std::max(TGetRunCount(m_text), 1); i++) {
            int32_t font;
            uint16_t style;
            TGetRun(m_text, i, &font, nullptr, nullptr, nullptr);
            TGetFontInfo(font, nullptr, nullptr, &style, nullptr);
            text += style & kUnderline ? "u" : "-";
        }
        return text;
    };
    Select(6, 16);
    TSetFont(m_text, underlined, toggle, false);
    EXPECT_EQ("-u", styles());
    Select(0, 16);
    // The selection is partly underlined, so the first toggle underlines the rest of it. It is
    // removed by the second, when the whole selection has the style.
    TSetFont(m_text, underlined, toggle, false);
    EXPECT_EQ("u", styles());
    TSetFont(m_text, underlined, toggle, false);
    EXPECT_EQ("-", styles());
    TDisposeFont(underlined);
}

TEST_F(TextRecordTest, MovesWithTheKeys) {
    // The lines begin at 0, 8, 17 and 19, and the text ends at 28. It is not wrapped, so the lines
    // depend on the line ends alone.
    Make("one two\nabcdefgh\nx\nlast line", kUnwrapped | kEdit, {0, 0, 200, 200});
    const struct {
        int32_t from, to, key;
        uint32_t modifiers;
        const char* expected;
    } cases[] = {
        {3, 7, vkRight, 0, "7-7"},
        {3, 7, vkLeft, 0, "3-3"},
        {3, 3, vkRight, 0, "4-4"},
        {0, 0, vkLeft, 0, "0-0"},
        {3, 3, vkRight, kShiftModifier, "3-4"},
        {3, 3, vkLeft, kShiftModifier, "2-3"},
        {0, 0, vkRight, kOptionModifier, "4-4"},
        {0, 0, vkRight, kOptionModifier | kShiftModifier, "0-3"},
        {3, 3, vkRight, kOptionModifier | kShiftModifier, "3-7"},
        {7, 7, vkLeft, kOptionModifier, "4-4"},
        {10, 10, vkHome, 0, "8-8"},
        {10, 10, vkEnd, 0, "16-16"},
        {10, 10, vkEnd, kOptionModifier, "28-28"},
        {10, 10, vkHome, kShiftModifier, "8-10"},
        {2, 2, vkUp, 0, "0-0"},
        {20, 20, vkDown, 0, "28-28"},
        {2, 2, vkDown, 0, "10-10"},
        {10, 10, vkUp, kShiftModifier, "2-10"},
    };
    for (const auto& c : cases) {
        // No case selects 0-1, so the next line is a real change of the selection for each of
        // them.
        Select(0, 1);
        Select(c.from, c.to);
        Press(c.key, c.modifiers);
        EXPECT_EQ(c.expected, Selected(*m_text)) << c.from << "-" << c.to << " " << c.key << " " << c.modifiers;
    }
    Select(14, 14);
    Press(vkDown);
    // From column 6 of the second line the caret goes to the end of "x", at 18, but the column is
    // remembered, and the next step leads to 19 + 6 = 25. Without that it would stay in column 1.
    EXPECT_EQ("18-18", Selected(*m_text)) << "the end of a short line";
    Press(vkDown);
    EXPECT_EQ("25-25", Selected(*m_text)) << "where it began";

    // Also when the text scrolls to show the end of a short line, and where bytes are shown as digits.
    const std::string lines = std::string(60, 'a') + "\nb\n" + std::string(60, 'c');
    for (const uint32_t shown : {0u, uint32_t{kHexText}}) {
        Make(lines, kUnwrapped | kEdit | shown, {0, 0, 100, 200});
        // Offset 50 is far beyond the 16 letters that fit, so the view has to scroll on the way
        // through the short line, and the column must survive that.
        Select(50, 50);
        for (const int32_t key : {vkDown, vkDown, vkUp, vkUp}) Press(key);
        EXPECT_EQ("50-50", Selected(*m_text)) << shown;
    }
}

TEST_F(TextRecordTest, EndStaysInTheLine) {
    const Rect sixteenLetters = {0, 0, 100, 97};
    Make("a text that is wrapped\nabcdefghijklmnopqrstuvwxyz", kWrapWords | kEdit, sixteenLetters);
    // Presses the key twice. The second press must not go on to the end of the next line, which it
    // would do if the place reached by the first counted as the start of that line.
    const auto endOf = [&](int32_t from) {
        Select(from, from);
        Press(vkEnd);
        Press(vkEnd);
        return m_text->MovingEnd();
    };
    EXPECT_EQ(14, endOf(0)) << "in front of the blank at which it was wrapped";
    EXPECT_EQ(22, endOf(16));
    // Offset 39 ends one line of the long word and begins the next, as 23 + 16 = 39.
    EXPECT_EQ(39, endOf(24)) << "a long word has no blank there";
    Make("\"OK\"\r\n\"OK\"\r\n", kWrapWords | kHexText | kEdit, sixteenLetters);
    // 16 letters hold six bytes of hex. Offset 6 is shown at the start of the second line, so the
    // key stops at 5. In the last line nothing follows, and it reaches 12.
    EXPECT_EQ(5, endOf(0)) << "the place behind the last byte is in the next line";
    EXPECT_EQ(12, endOf(7));
}

TEST_F(TextRecordTest, EditsWithTheKeys) {
    Make("", kEdit);
    Type("ab\bcd\b\b");
    EXPECT_EQ("a", Text(*m_text));
    Type("\b\b\b");
    EXPECT_EQ("", Text(*m_text)) << "and nothing before the start";
    Type("one two");
    Type("\b", kOptionModifier);
    // With the option key the whole word before the caret goes, but not the blank in front of it.
    EXPECT_EQ("one ", Text(*m_text));
    Select(0, 2);
    Press(vkDelete);
    Press(vkDelete);
    EXPECT_EQ(" ", Text(*m_text));

    Make("", kEdit | kHexText);
    Type("41");
    EXPECT_EQ("A", Text(*m_text));
    Type("4");
    // One digit already makes a byte, which the next digit would complete: a 2 here would give 42.
    EXPECT_EQ("A\x04", Text(*m_text));
    Type("x2f");
    EXPECT_EQ("A\x04\x2F", Text(*m_text)) << "a wrong digit ends the byte";

    Make("", kEdit | kUTF16Text);
    EXPECT_TRUE(TIsUTF16Font(TGetFont(m_text)));
    Type("A");
    EXPECT_EQ(std::string("A\0", 2), Text(*m_text));
}

TEST_F(TextRecordTest, TextsOf16BitUnitsTakeAndGiveThoseOfOthers) {
    // Kept as a string of its own, because the next setlocale may overwrite what the pointer
    // refers to.
    const std::string before = setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.utf8"));
    const std::string units("\xE9\0\xAC\x20\x3D\xD8\x00\xDE", 8), text = "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80";
    Make("", kEdit | kUTF16Text);
    // The bytes of a character are packed into the number with the first one lowest: 0xA9C3 stands
    // for C3 A9. vk4ByteChar also takes characters of three bytes.
    TKey(m_text, vk2ByteChar, 0xA9C3, 0, false);
    TKey(m_text, vk4ByteChar, 0xAC82E2, 0, false);
    TKey(m_text, vk4ByteChar, 0x80989FF0, 0, false);
    // The three characters take two, two and four bytes, the last one as a pair of surrogates,
    // which makes the 8 that are selected below.
    EXPECT_EQ(units, Text(*m_text));
    TextRecord* const clip = New("", 0);
    Select(0, 8);
    TCopy(m_text, clip);
    EXPECT_EQ(text, Text(*clip));
    Select(8, 8);
    TPaste(clip, m_text, false, false, false);
    EXPECT_EQ(units + units, Text(*m_text));
    TDispose(clip);
    setlocale(LC_CTYPE, before.c_str());
}

TEST_F(TextRecordTest, CopiesAndPastes) {
    Make("0123456789", kEdit);
    Select(5, 10);
    Color(kRed);
    Select(3, 8);
    TextRecord* clip = New("old", 0);
    TCopy(m_text, clip);
    EXPECT_EQ("34567", Text(*clip));
    // The copy has the letters 3 to 8, and red began at 5, so its run starts at 5 - 3 = 2.
    EXPECT_EQ("0b 2r ", Runs(*clip));
    Select(1, 2);
    TPaste(clip, m_text, false, true, false);
    EXPECT_EQ("03456723456789", Text(*m_text));
    // The pasted letters take 1 to 6 with their red part from 3. After them come the rest of the
    // black letters from 6 and the old red ones from 9. The caret stands behind what was pasted.
    EXPECT_EQ("0b 3r 6b 9r ", Runs(*m_text));
    EXPECT_EQ("6-6", Selected(*m_text));
    Select(0, 3);
    TPaste(clip, m_text, false, false, false);
    EXPECT_EQ(
        "34567567"
        "23456789",
        Text(*m_text));
    Select(0, 13);
    TCut(m_text, clip, false);
    EXPECT_EQ("789", Text(*m_text));
    TDispose(clip);

    const struct {
        const char* pasted;
        std::string expected;
        bool half;
    } hex[] = {{"0A 1b", "\x0A\x1B", false},
               {"0A\n1", "\x0A\x01", true},
               {"0G", "", false},
               {"fffe41", "\xFF\xFE\x41", false}};
    // Blanks and line ends between the digits are passed over. An odd digit at the end makes a
    // byte that the next key may complete, marked by kHalfByte. One wrong letter refuses the whole
    // paste.
    for (const auto& c : hex) {
        Make("", kEdit | kHexText);
        clip = New(c.pasted, 0);
        TPaste(clip, m_text, false, true, false);
        TDispose(clip);
        EXPECT_EQ(c.expected, Text(*m_text)) << c.pasted;
        EXPECT_EQ(c.half, m_text->Is(kHalfByte)) << c.pasted;
    }

    Make("", kEdit);
    clip = New("", 0);
    // FF FE would be the byte order mark of UTF-16, so these bytes show that pasting does not take
    // them for one and leaves them as they are.
    TSetText(clip, Bytes("\xFF\xFE\x41"), 3);
    TPaste(clip, m_text, false, false, false);
    TDispose(clip);
    EXPECT_EQ("\xFF\xFE\x41", Text(*m_text)) << "bytes of an instrument, no mark of 16-bit text";

    Make("secret", kEdit | kPasswordText);
    Select(0, 6);
    clip = New("old", 0);
    TCopy(m_text, clip);
    // What the clip held before is gone too, so a later paste cannot bring "old" back.
    EXPECT_EQ("", Text(*clip));
    TDispose(clip);
}

TEST_F(TextRecordTest, FindsWords) {
    const struct {
        const char* text;
        uint32_t flags;
        int32_t offset, start, end;
    } cases[] = {
        {"abc def", 0, 1, 0, 3},         {"abc def", 0, 3, 3, 3},
        {"abc def", 0, 5, 4, 7},         {"x=3.14;", 0, 2, 2, 6},
        {"1,000 kg", 0, 1, 0, 5},        {"a.b", 0, 0, 0, 1},
        {"two\nlines", 0, 1, 0, 3},      {"a word", kPasswordText, 3, 0, 6},
        {"12345678", kHexText, 5, 4, 6}, {"Gr\xF6\xDFte x", 0, 1, 0, 6},
    };
    // A point or comma between digits belongs to the number, but a point between letters ends the
    // word. On a blank both bounds are the offset itself. A password is one single word, so a
    // double click does not tell where its blanks are, and in hex a word is a group of two bytes:
    // offset 5 gives 4-6.
    for (const auto& c : cases) {
        TextRecord& r = Make(c.text, kUnwrapped | c.flags);
        TXCalText(r);
        int32_t start, end;
        TWordBounds(r, c.offset, &start, &end);
        EXPECT_EQ(std::make_pair(c.start, c.end), std::make_pair(start, end)) << c.text << " " << c.offset;
    }
}

using TextInUTF8Test = InUTF8<TextRecordTest>;
TEST_F(TextInUTF8Test, MarksDontBelongToTheWordBesideThemButUnitsDo) {
    const std::string text = "«été» 5\u00A0kg 20°C m² 1\u00A0000";
    TextRecord& r = Make(text, kUnwrapped);
    TXCalText(r);
    for (const char* word : {"été", "kg", "20°C", "m²", "1\u00A0000"}) {
        int32_t start, end;
        TWordBounds(r, int32_t(text.find(word)), &start, &end);
        // find and TWordBounds both count bytes, so the accents, which take two bytes each, need
        // no conversion.
        EXPECT_EQ(word, text.substr(size_t(start), size_t(end - start)));
    }
    TextRecord& units = Make("", kEdit | kUTF16Text);
    Type("t");
    TKey(&units, vk2ByteChar, 0xA9C3, 0, false);  // é
    TXCalText(units);
    // Two letters of two bytes each.
    EXPECT_EQ(4, TWordStep(units, 0, 1));
}

TEST_F(TextRecordTest, ASelectionOfWordsKeepsTheFirstWhereverTheMouseGoes) {
    TextRecord& r = Make("one two three four", kUnwrapped | kEdit, {10, 10, 30, 200});
    // One pixel above the base line, so the point lies inside the line of the letter.
    const auto at = [&r](int32_t offset) {
        const Point32 base = TOffsetToPoint(r, offset, true);
        return Point{int16_t(base.v - 1), int16_t(base.h)};
    };
    TXCalText(r);
    TActivate(&r, false);
    TPress(&r, at(5), kDoubleClick);
    TPress(&r, at(15), kShiftModifier);
    // The words lie at 0-3, 4-7, 8-13 and 14-18. A press with shift takes the exact letter, 15,
    // while dragging goes on in whole words. "two" stays selected on whichever side of it the
    // mouse is, so dragging to 1 gives 0-7.
    EXPECT_EQ("4-15", Selected(r));
    TDragTo(&r, at(16));
    EXPECT_EQ("4-18", Selected(r));
    TDragTo(&r, at(9));
    EXPECT_EQ("4-13", Selected(r));
    TDragTo(&r, at(1));
    EXPECT_EQ("0-7", Selected(r));
    TPress(&r, at(5), kDoubleClick);
    TPress(&r, at(5), kTripleClick);
    TPress(&r, at(9), kShiftModifier);
    TDragTo(&r, at(6));
    // The third click replaces the choice of a word, and the drag ends at the letter instead of at
    // 7.
    EXPECT_EQ("0-6", Selected(r)) << "no word was chosen";
}

TEST_F(TextRecordTest, FindsLettersUnderThePoint) {
    for (const uint32_t align : {0u, uint32_t{kAlignRight}, uint32_t{kAlignCenter}}) {
        for (const uint32_t turn : {0u, uint32_t{kRotatedText1}, uint32_t{kRotatedText2}}) {
            TextRecord& r = Make("first line\nsecond\n\nend", kWrapWords | align | turn, {20, 30, 130, 170});
            TXCalText(r);
            for (int32_t offset = 0; offset <= r.Length(); offset++) {
                const Point32 at = TOffsetToPoint(r, offset, true);
                // A rectangle of one pixel instead of a point: turning it exchanges its edges, and
                // its top left corner is the right pixel after that too. A turned point could be
                // one pixel off.
                const Rect pixel = {int16_t(at.v - 1), int16_t(at.h), int16_t(at.v), int16_t(at.h + 1)};
                const Rect screen = r.Frame().ToScreen(pixel);
                // The longest line has ten letters, 60 pixels, and does not wrap, so each offset
                // has a place of its own and must come back unchanged.
                EXPECT_EQ(offset, TPointToOffset(&r, {screen.top, screen.left})) << align << " " << turn;
            }
        }
    }
}

TEST_F(TextRecordTest, RotatedTextThatGrowsStaysWhereItIsAligned) {
    const struct {
        uint32_t flags;
        int32_t stays;  // 0: the top, 1: the centre, 2: the bottom
    } cases[] = {{kRotatedText1, 0},
                 {kRotatedText1 | kAlignCenter, 1},
                 {kRotatedText1 | kAlignRight, 2},
                 {kRotatedText2, 2},
                 {kRotatedText2 | kAlignCenter, 1},
                 {kRotatedText2 | kAlignRight, 0}};
    for (const auto& c : cases) {
        TextRecord& r = Make("Volt", kFitToText | c.flags, {100, 30, 140, 50});
        Rect before, after;
        TGetTextBounds(&r, &before, nullptr);
        TSetText(&r, Bytes("Pressure in the tank"), 20);
        TGetTextBounds(&r, &after, nullptr);
        EXPECT_LT(RectHeight(&before) + 20, RectHeight(&after));
        // Twice the top, twice the centre or twice the bottom, so that no half pixels are lost.
        // The tolerance of 1 is therefore half a pixel.
        const auto place = [&](const Rect& its) { return its.top * (2 - c.stays) + its.bottom * c.stays; };
        EXPECT_NEAR(place(before), place(after), 1) << c.flags;
        EXPECT_EQ(before.left, after.left);
    }
}

TEST_F(TextRecordTest, DrawsRotatedTextAsItDrawsLevelText) {
    const Rect level = {10, 10, 40, 90}, upright = {10, 110, 90, 140};
    for (const uint32_t flags : {uint32_t{kOneLine}, uint32_t{kWrapWords}}) {
        for (const uint32_t turn : {uint32_t{kRotatedText1}, uint32_t{kRotatedText2}}) {
            Clear();
            const std::string text = "Rotated Text gj";
            // The high half is the background, which is not painted; the low half is black for the
            // letters.
            const uint64_t colors = uint64_t{kNoColor} << 32;
            DDrawTextInRect(&level, flags, Bytes(text), 15, m_font, colors);
            DDrawTextInRect(&upright, flags | turn, Bytes(text), 15, m_font, colors);
            const std::string a = Shown(level), b = Shown(upright);
            EXPECT_NE(std::string::npos, a.find('#'));
            const int width = 80, height = 30;
            for (int v = 0; v < height; v++) {
                for (int h = 0; h < width; h++) {
                    // For kRotatedText1 the top left pixel of the level text goes to the top
                    // right, a quarter turn clockwise: v 0, h 0 is found at row 0, column 29. The
                    // other turn brings it to row 79, column 0.
                    const int toV = turn == kRotatedText1 ? h : width - 1 - h;
                    const int toH = turn == kRotatedText1 ? height - 1 - v : v;
                    // The line ends count in the strings, so rows are 81 letters long in the level
                    // text and 31 in the upright one.
                    ASSERT_EQ(a[size_t(v * (width + 1) + h)], b[size_t(toV * (height + 1) + toH)])
                        << flags << " " << turn << "\n"
                        << a << b;
                }
            }
        }
    }
}

TEST_F(TextRecordTest, DrawsWithinItsPlace) {
    const Rect outer = {0, 0, 100, 100};
    const struct {
        const char* what;
        uint32_t flags;
    } cases[] = {{"one line", kOneLine}, {"wrapped", kWrapWords}, {"wide lines", kUnwrapped}};
    for (const auto& c : cases) {
        Clear();
        TextRecord& r = Make("a text that is much wider\nand higher\nthan\nits place", c.flags, {20, 20, 45, 60});
        DDrawTextRecPlain(&r);
        std::string shown = Shown(outer);
        EXPECT_NE(std::string::npos, shown.find('#')) << c.what;
        for (int v = 0; v < 100; v++)
            for (int h = 0; h < 100; h++)
                if (v < 20 || v >= 45 || h < 20 || h >= 60) {
                    // 101 is the width with the line end of each row.
                    ASSERT_EQ('.', shown[size_t(v * 101 + h)]) << c.what;
                }
    }
}

// What is inverted is inverted back, whatever happens in between.
TEST_F(TextRecordTest, LeavesNothingOfASelection) {
    const Rect all = {0, 0, 120, 160};
    Make("a few words that make\nseveral lines", kWrapWords | kEdit, {10, 10, 110, 90});
    DDrawTextRecPlain(m_text);
    const std::string before = Shown(all);
    TActivate(m_text, true);
    // The selections grow, shrink to a caret, jump away and lose their front or end, so each kind
    // of change from one to the next is passed.
    for (const auto& [start, end] :
         {std::pair(0, 3), std::pair(3, 3), std::pair(5, 30), std::pair(8, 30), std::pair(8, 12)})
        TSetSelection(m_text, start, end);
    EXPECT_NE(before, Shown(all));
    TKey(m_text, vkRight, 0, kShiftModifier, true);
    for (int32_t key : {vkDown, vkLeft, vkEnd}) TKey(m_text, key, 0, 0, true);
    TDeactivate(m_text, true);
    EXPECT_EQ(before, Shown(all));

    // Letters of other colours don't change how it goes.
    TSetRangeColor(m_text, &kRed, 0, 5);
    TActivate(m_text, true);
    Select(0, 8);
    // Draws the text again while a selection shows. The selection must be there afterwards in the
    // same form, or the next change would invert letters that were not inverted.
    DDrawTextRecPlain(m_text);
    Select(10, 12);
    Select(12, 12);
    TDeactivate(m_text, true);
    const std::string now = Shown(all);
    Clear();
    DDrawTextRecPlain(m_text);
    // Compares with a new drawing without a selection. Shown tells white from other pixels, so the
    // colours themselves are not compared.
    EXPECT_EQ(Shown(all), now);
}

TEST_F(TextRecordTest, KeysComeAfterTheTextWasReplaced) {
    for (const size_t before : {4000, 400, 40}) {
        Make(std::string(before, ' ') + "x", kWrapWords | kEdit, {10, 10, 110, 90});
        DDrawTextRecPlain(m_text);
        TActivate(m_text, true);
        // After the new text of one letter, this selection lies far behind its end. The key must
        // not use the old offsets or the old lines, of which there are more or fewer depending on
        // the length.
        Select(int32_t(before) - 3, int32_t(before));
        TSetText(m_text, Bytes("0"), 1);
        TKey(m_text, vkRight, 0, 0, true);
        EXPECT_EQ("1-1", Selected(*m_text));
    }
}

TEST_F(TextRecordTest, ScrollsAsFarAsThereIsText) {
    std::string text;
    for (int i = 0; i < 20; i++) text += "line\n";
    Make(text, kWrapWords | kVerticalBar | kSmallBars, {0, 0, 40, 100});  // 13 pixels for each line
    Point32 scroll;
    const auto scrolled = [&](int32_t code) {
        TScroll(m_text, code);
        TGetScroll(m_text, &scroll);
        return scroll.v;
    };
    // The last line end begins an empty line, so there are 21 lines of 13 pixels, and 40 of them
    // are in view.
    const int32_t bottom = 21 * 13 - 40;
    EXPECT_EQ(0, scrolled(2));
    EXPECT_EQ(13, scrolled(3));
    // A page is the height of the view less one line, so that a line of the page before stays
    // visible.
    EXPECT_EQ(13 + 40 - 13, scrolled(7));
    // Small codes name a step, as the results of TrackSBarEvent do. Larger ones are positions and
    // are cut to the range.
    EXPECT_EQ(bottom, scrolled(1000));
    EXPECT_EQ(bottom, scrolled(3));
    EXPECT_EQ(100, scrolled(100));
    // 100 lies inside the eighth line, and a step up goes to its top, 7 * 13 = 91.
    EXPECT_EQ(91, scrolled(2)) << "to the next line that begins there";
    EXPECT_EQ(91, TScrollToLine(m_text, 0, kLineIntoView, false, 0));
    EXPECT_TRUE(TScrollToOffset(m_text, int32_t(text.size()), false));
    TGetScroll(m_text, &scroll);
    EXPECT_EQ(bottom, scroll.v);
    EXPECT_EQ(kInVerticalBar, TFindPart(m_text, {10, 95}));
    EXPECT_EQ(kInDisplayText, TFindPart(m_text, {10, 80}));
    EXPECT_EQ(kOutsideText, TFindPart(m_text, {10, 101}));
}

// Its top lies beyond the coordinates of the screen.
TEST_F(TextRecordTest, CopiesForPrintersShowTheSameLinesOfALongText) {
    constexpr int32_t kFarDown = 4000;
    Make(std::string(5000, '\n'), kWrapWords, {0, 0, 40, 100});
    // At 13 pixels a line this is 52000 pixels down, more than the 16 bits of a Rect can hold. The
    // copy must be placed by its line and not by such a coordinate.
    TScrollToLine(m_text, kFarDown, kLineToTop, false, 0);
    const Rect from = {0, 0, 100, 100}, to = {50, 20, 150, 120};
    TextRecord* const copy = TScaleText(m_text, &from, &to);
    int32_t line = -1;
    TGetTopLine(copy, &line);
    EXPECT_EQ(kFarDown, line);
    TDispose(copy);
}

TEST_F(TextRecordTest, SharesAndCopiesTexts) {
    Make("text", kEdit);
    TextRecord* shared = TDuplicate(m_text, true);
    EXPECT_EQ(TGetText(m_text), TGetText(shared));
    // Both records have the same handle, and disposing of one must leave it to the other.
    TDispose(shared);
    EXPECT_EQ("text", Text(*m_text));
    const Rect from = {0, 0, 100, 100}, to = {0, 0, 200, 200};
    TextRecord* large = TScaleText(m_text, &from, &to);
    EXPECT_EQ("text", Text(*large));
    // From 100 to 200 doubles all edges, so the right one goes from 110 to 220.
    EXPECT_EQ((Rect{20, 20, 220, 220}).right, large->view.right);
    TDispose(large);

    DebugCapture reports;
    EXPECT_EQ(nullptr, TGetText(nullptr));
    EXPECT_TRUE(reports.Has(kDWarnInternal, "TGetText:  passed null Text"));
    // A font that does not exist is reported in gTextErr, but a text is still made, with the
    // application's font.
    TextRecord* odd = TNew(&from, 0, Bytes("x"), 1, -1, 0, 0);
    EXPECT_EQ(kTextBadFont, gTextErr);
    EXPECT_EQ(gStandardFonts.application, TGetFont(odd));
    TDispose(odd);
    // The comma makes the text before its flags are read. A text that fits its frame has nothing
    // to scroll, and the bar is dropped.
    EXPECT_EQ(uint32_t{kFitToText}, (odd = New("x", kFitToText | kVerticalBar), TGetFlags(odd)));
    TDispose(odd);
}

// A file in memory with two fonts and texts in them.
struct StoredTextsTest : TextRecordTest {
    void SetUp() override {
        TextRecordTest::SetUp();
        ASSERT_EQ(kErrNone, GetResourceManagerService()->Acquire());
        ASSERT_EQ(kErrNone, RCreateMemFile(&m_file, 0, 0));
    }
    void TearDown() override {
        // The file is closed while the resource manager still runs.
        if (m_file) RCloseFile(m_file);
        GetResourceManagerService()->Release();
        TextRecordTest::TearDown();
    }
    // Writes the highest byte first. Beyond eight bytes it adds zeros instead of shifting, as a
    // shift by 64 or more is undefined; so Big(0, 16) fills 16 bytes.
    static std::string Big(uint64_t value, int bytes) {
        std::string text;
        while (bytes--) text += bytes < 8 ? char(value >> 8 * bytes) : '\0';
        return text;
    }
    void Add(const char (&type)[5], int32_t id, const std::string& bytes) const {
        UHandle data = DSNewHandle(bytes.size());
        MoveBlock(bytes.data(), *data, bytes.size());
        ASSERT_EQ(kErrNone, RAdd(data, m_file, FourCC(type), id, nullptr));
    }
    void AddFonts(uint32_t platform, uint16_t style) const {
        std::string names = std::string("\5fixed") + "\x09*-Courier";
        const std::string samples(6, '\0');
        // The names follow a header of 40 bytes and two entries of 16, so the first is at 72. It
        // takes six bytes with its length, which puts the second at 78. Changes of the header or
        // of a name must move these two offsets as well.
        Add("FTAB", 128,
            Big(0x10000 | platform, 4) + Big(2, 2) + Big(4, 2) + Big(0, 16) + Big(0, 6) + Big(style, 2) + Big(0, 8) +
                Big(72, 4) + Big(13, 2) + Big(style, 2) + Big(0, 2) + samples + Big(78, 4) + Big(12, 2) +
                Big(style | 2, 2) + Big(0, 2) + samples + names);
    }
    // Runs: start, font, colour.
    static std::string Stored(const std::string& text, std::vector<std::array<uint32_t, 3>> runs) {
        std::string bytes = Big(0, 4) + Big(kWrapWords, 4) + Big(0, 4);
        // Top, left, bottom and right, two bytes each.
        for (int side : {10, 20, 110, 120}) bytes += Big(uint64_t(side), 2);
        bytes +=
            Big(0, 16) + Big(0, 4) + Big(0xFFFFFF, 4) + Big(1, 4) + Big(3, 4) + Big(0, 4) + Big(runs.size() - 1, 4);
        // The number written before the runs is one less than the entries, so the first entry is
        // not counted. That is why the texts below begin with one entry more than the runs they
        // expect.
        for (const auto& run : runs)
            for (uint32_t word : run) bytes += Big(word, 4);
        return bytes + Big(text.size(), 4) + text;
    }
    uint32_t m_file = 0;
};

TEST_F(StoredTextsTest, LoadsTextsInTheirFonts) {
    AddFonts(3, 0);
    Add("TRec", 1, Stored("plain red", {{0, 0, 0}, {0, 0, 0}, {6, 1, kRed}}));
    ASSERT_EQ(kErrNone, TLoad(m_file, nullptr, 1, &m_text, 1));
    EXPECT_EQ("plain red", Text(*m_text));
    // Font numbers are places in the font table: 0 is the first entry, 1 the second.
    EXPECT_EQ("0b 6r' ", Runs(*m_text));
    EXPECT_EQ("1-3", Selected(*m_text));
    EXPECT_EQ(20, m_text->view.left);
    uint8_t name[256];
    int16_t size;
    uint16_t style;
    TGetFontInfo(m_text->runs[1].font, name, &size, &style, nullptr);
    // The name comes with its length in front and no zero behind it. The zero is added here, so
    // that it can be compared as a C string.
    EXPECT_STREQ("*-Courier", (name[name[0] + 1] = 0, reinterpret_cast<char*>(name + 1)));
    EXPECT_EQ(12, size);
    EXPECT_EQ(kItalic, style);
}

TEST_F(StoredTextsTest, GivesLabelsTheFontsOfTheirFile) {
    AddFonts(3, 0);
    RFReader file(m_file);
    SavedText saved;
    StdStringToLStrHandleSafe("plain red", saved.text.Var());
    saved.mode = kWrapWords;
    // Without the additional first entry that a stored record has.
    saved.runs = {{0, 0, 0}, {6, 1, kRed}};
    // The font numbers have a meaning in this file alone, so the text needs it to find its fonts.
    saved.resources = &file;
    m_text = MakeTextRecord(saved);
    ASSERT_NE(nullptr, m_text);
    EXPECT_EQ("0b 6r' ", Runs(*m_text));
    int16_t size;
    TGetFontInfo(m_text->runs[1].font, nullptr, &size, nullptr, nullptr);
    EXPECT_EQ(12, size);
}

TEST_F(StoredTextsTest, ConvertsTheTextsOfOtherPlatforms) {
    // The record has the same form as in the other tests; the font table tells where the text
    // comes from. 8E is the accented e of the Macintosh and becomes E9.
    AddFonts(1, 0x400);
    Add("TRec", 1, Stored("caf\x8E", {{0, 0, 0}}));  // an e with an accent
    ASSERT_EQ(kErrNone, TLoad(m_file, nullptr, 1, &m_text, 1));
    EXPECT_EQ("caf\xE9", Text(*m_text));
    EXPECT_TRUE(gTextErr & kTextConverted);
}

TEST_F(StoredTextsTest, RefusesDamagedTexts) {
    const std::string good = Stored("text", {{0, 0, 0}, {0, 0, 0}, {2, 1, kRed}});
    AddFonts(3, 0);
    const auto load = [&](std::string bytes) {
        // Each record needs a number of its own in the file. Counting starts above 10, so 5 stays
        // free for the check of a missing one.
        static int32_t id = 10;
        Add("TRec", ++id, bytes);
        TextRecord* out = m_text;
        const MgErr err = TLoad(m_file, nullptr, id, &out, 1);
        // A text may come back just when the load succeeds; otherwise nobody would dispose of it.
        EXPECT_EQ(err == kErrNone, out != nullptr);
        if (out) TDispose(out);
        return err;
    };
    EXPECT_EQ(kErrNone, load(good));
    // The record ends with the last letter of its text, so each shorter piece lacks something and
    // must be refused.
    for (size_t length = 0; length < good.size(); length++) EXPECT_NE(kErrNone, load(good.substr(0, length))) << length;
    std::string many = good;
    // Offset 56 is the top byte of the count: 12 bytes of numbers, 8 of edges, 16 of zeros and
    // five more numbers come before it. The count becomes 0x7F000002, and its size at 12 bytes a
    // run does not fit into 32 bits.
    many[56] = 0x7F;  // of the runs
    EXPECT_EQ(kErrBadFlattened, load(many));
    EXPECT_EQ(kErrNotInFile, TLoad(m_file, nullptr, 5, &m_text, 1));
    EXPECT_TRUE(gTextErr & kTextNotLoaded);
}

}  // namespace
