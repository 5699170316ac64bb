// The record behind a text, for the sources of the text engine.
//
// Rotated texts are laid out as if they were not: frame is the view rectangle turned about its centre, and content goes
// with it. Only drawing and the mouse know that the screen has them otherwise.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/TextRecord.h"

enum TextState : uint32_t {
    kBlinkScheduled = 0x1,
    kTooSmall = 0x20,  // for its scroll bars: nothing is drawn or hit
    kHalfByte = 0x40,  // of hexadecimal text: the second digit is to come
    kActiveText = 0x100,
    kAtLineStart = 0x600,     // the caret stands where a line was wrapped, and belongs to the lower one
    kHighlightDrawn = 0x800,  // it is drawn by inversion, so each show needs its hide
    kWordDrag = 0x1000,
    kScaledCopy = 0x4000,  // the selection has the sizes of its scroll bars
    kSharedText = 0x8000,
    kGrowsInSteps = 0x10000,
};

struct FontRun {
    int32_t start;
    int32_t font;  // with a reference
    uint32_t color;
    bool SameStyle(const FontRun& other) const;
};

struct TextLine {
    int32_t start;
    int16_t ascent, height;
    int32_t width;        // without the blanks at which it was wrapped
    int32_t centerWidth;  // without any blanks at its end
};

constexpr int32_t kNoColumn = 32767;

// Where a text lies, and where it would if it were not rotated.
struct TextFrame {
    Rect view, frame;
    uint32_t flags;
    Rect ToScreen(const Rect& r) const;
    Point32 ToScreen(Point32 p) const;  // of a base line
    Point FromScreen(Point p) const;
};

struct TextRecord {
    uint32_t state = 0;
    uint32_t flags = 0;
    LStrHandle text = nullptr;
    Rect view = {};
    Rect frame = {};
    Rect32 content = {};
    uint32_t background = 0;
    int32_t selStart = 0, selEnd = 0;
    FontRun style = {};         // of the text when it has no runs, else of what is typed
    std::vector<FontRun> runs;  // empty, or the first starts at 0 and each differs from the next

    std::vector<TextLine> lines;
    bool laidOut = false;  // there are lines, though perhaps old ones
    bool dirty = true;
    int32_t changeStart = -1;  // -1: everything; else what follows the end is as it was, moved by the change of length
    int32_t changeEnd = 0;
    int32_t lengthChange = 0;
    int32_t caretColumn = kNoColumn;         // where going up and down began
    bool backwards = false;                  // the start of the selection moves, not its end
    uint64_t highlight = 0;                  // the colours that it was drawn in
    int32_t anchorStart = 0, anchorEnd = 0;  // what the mouse pressed on: a word, or twice the same place

    int32_t Length() const { return text ? (*text)->cnt : 0; }
    const uint8_t* Bytes() const { return (*text)->str; }
    TextFrame Frame() const { return {view, frame, flags}; }
    bool IsRotated() const { return flags & kRotatedText; }
    uint32_t Layout() const { return flags & kTextLayout; }
    bool FitsToText() const { return Layout() == kFitToText || Layout() == kFitToTextLimited; }
    bool Is(uint32_t bits) const { return state & bits; }
    void Set(uint32_t bits, bool on) { state = on ? state | bits : state & ~bits; }
    int32_t AnchorEnd() const { return backwards ? selEnd : selStart; }
    int32_t MovingEnd() const { return backwards ? selStart : selEnd; }
    void ForgetColumn() { caretColumn = kNoColumn; }
};

bool GivenText(const TextRecord* text);  // reports a null one

// Runs.
const FontRun& RunAt(const TextRecord& r, int32_t offset);
int32_t TGetRunEnd(const TextRecord& r, int32_t offset);
void TNormalizeRuns(TextRecord& r);
void TSyncCurRun(TextRecord& r);
void SplitRuns(TextRecord& r, int32_t offset);  // so that one begins there
void ReplaceFont(int32_t* font, int32_t owned);
void TApplyColor(TextRecord& r, uint32_t color);
void TApplyFont(TextRecord& r, int32_t font, uint16_t change);
void ReleaseRuns(TextRecord& r);

// Characters, never beyond the text.
int32_t NextChar(const TextRecord& r, int32_t offset);
int32_t PrevChar(const TextRecord& r, int32_t offset);
bool IsLineEndAt(const TextRecord& r, int32_t offset);
int32_t AfterLineEnd(const TextRecord& r, int32_t offset);  // CR LF and LF CR end one line
int32_t TRangeWidth(const TextRecord& r, int32_t start, int32_t end);
int32_t TTextMargin(const TextRecord& r);

// Layout.
void TXCalText(TextRecord& r);
void TNoteChange(TextRecord& r, int32_t start, int32_t removed, int32_t inserted);
void NoteAll(TextRecord& r);
void TSetRectInternal(TextRecord& r, const Rect& outer);
int32_t LineEnd(const TextRecord& r, size_t line);  // where the next begins
int32_t LineTop(const TextRecord& r, size_t line);
size_t LineOf(const TextRecord& r, int32_t offset, bool atLineStart);
int32_t LineLeft(const TextRecord& r, const TextLine& line);
int32_t ShownEnd(const TextRecord& r, size_t line);  // without what ends it
int32_t PlaceInLine(const TextRecord& r, size_t line, int32_t offset);
// The nearest boundary between characters. character, which may be null: the one there, or the nearest to it.
int32_t OffsetInLine(const TextRecord& r, size_t line, int32_t h, int32_t* character);
Point32 TOffsetToPoint(const TextRecord& r, int32_t offset, bool atLineStart);  // on the base line
// The nearest boundary between characters. atLineStart, which may be null: of two lines that meet there, the lower one.
// character: as above.
int32_t TPointToOffsetInternal(const TextRecord& r, Point screen, bool* atLineStart, int32_t* character = nullptr);
bool TIsSimpleText(const TextRecord& r);
bool TNeedsOverflowMarks(TextRecord& r);
int32_t TOverflowSides(const TextRecord& r);
Point BarSizes(const TextRecord& r);  // the height of a horizontal bar and the width of a vertical one, present or not

// Editing.
std::string UnitsOfText(std::string_view text);  // from the system's encoding to UTF-16
void TDeleteSelBytes(TextRecord& r);
MgErr TInsertBytes(TextRecord& r, const uint8_t* bytes, int32_t length, bool styled);
int32_t TWordEnd(const TextRecord& r, int32_t offset);
int32_t TWordStart(const TextRecord& r, int32_t offset);
void TWordBounds(const TextRecord& r, int32_t offset, int32_t* start, int32_t* end);
int32_t TWordStep(const TextRecord& r, int32_t offset, int32_t direction);

void ForgetTrackedText(const TextRecord* text);  // it is being disposed of
void ForgetDropCaret(const TextRecord* text);    // the same

// The selection on the screen.
void TUpdateCaret(TextRecord& r, int32_t delayMs, bool draw);
void THideCaret(TextRecord& r, bool draw);
void TToggleHilite(TextRecord& r);
uint64_t HighlightColors(const TextRecord& r);  // for a new one
// atLineStart: as above, for each end.
void THiliteRange(const TextRecord& r, int32_t from, bool fromAtStart, int32_t to, bool toAtStart, uint64_t colors);
void HiliteSelection(TextRecord& r, bool show);
void TScrollText(TextRecord& r, Point32 delta, bool drawBars, int32_t barStyle);
void TScrollByCode(TextRecord& r, int32_t code, bool drawBars, int32_t barStyle);
void TDrawScrollBars(const TextRecord& r, int32_t barStyle);
struct TextBar {
    Rect rect;
    int32_t value, visible, total;
};
TextBar GetBar(const TextRecord& r, bool vertical);
