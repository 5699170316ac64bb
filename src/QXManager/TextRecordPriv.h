// The record behind a text, for the sources of the text engine. Rotated texts are laid out as if they were not rotated:
// frame is the view rectangle turned about its centre, and content goes with it. Only drawing and the mouse heed the
// rotation.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/TextRecord.h"

enum TextState : uint32_t {
    kBlinkScheduled = 0x1,
    kTooSmall = 0x20,  // the view has no room for the scroll bars: nothing is drawn or hit
    kHalfByte = 0x40,  // the last byte of hexadecimal text lacks its second digit
    kActiveText = 0x100,
    kAtLineStart = 0x600,     // the caret stands where a line was wrapped, and belongs to the lower line
    kHighlightDrawn = 0x800,  // the highlight is on the screen; drawing it again would hide it
    kWordDrag = 0x1000,
    kScaledCopy = 0x4000,  // the copy's selection fields hold the sizes of its scroll bars
    kSharedText = 0x8000,
    kGrowsInSteps = 0x10000,
};

struct FontRun {
    int32_t start;
    int32_t font;  // the run has a reference to it
    uint32_t color;
    bool SameStyle(const FontRun& other) const;
};

struct TextLine {
    int32_t start;
    int16_t ascent, height;
    int32_t width;        // without the blanks at which the line was wrapped
    int32_t centerWidth;  // without any blanks at the end
};

constexpr int32_t kNoColumn = 32767;

// The place of a text on the screen, and the place that it would have if it weren't rotated.
struct TextFrame {
    Rect view, frame;
    uint32_t flags;
    Rect ToScreen(const Rect& r) const;
    Point32 ToScreen(Point32 p) const;  // for points of a base line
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
    FontRun style = {};         // style of the whole text when it has no runs, else of what is typed next
    std::vector<FontRun> runs;  // empty, or the first starts at 0 and each differs from the next

    std::vector<TextLine> lines;
    bool laidOut = false;  // there are lines, though they may be out of date
    bool dirty = true;
    int32_t changeStart = -1;  // -1: everything changed; else text behind changeEnd has only moved, by lengthChange
    int32_t changeEnd = 0;
    int32_t lengthChange = 0;
    int32_t caretColumn = kNoColumn;         // the place in the line where going up and down began
    bool backwards = false;                  // the start of the selection moves with the mouse or keyboard, not its end
    uint64_t highlight = 0;                  // colours in which the highlight was drawn
    int32_t anchorStart = 0, anchorEnd = 0;  // where the mouse was pressed: a word, or twice the same place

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

bool GivenText(const TextRecord* text);  // false for null, after reporting it

// Runs.
const FontRun& RunAt(const TextRecord& r, int32_t offset);
int32_t TGetRunEnd(const TextRecord& r, int32_t offset);
void TNormalizeRuns(TextRecord& r);
void TSyncCurRun(TextRecord& r);
void SplitRuns(TextRecord& r, int32_t offset);  // makes a run begin at the offset
void ReplaceFont(int32_t* font, int32_t owned);
void TApplyColor(TextRecord& r, uint32_t color);
void TApplyFont(TextRecord& r, int32_t font, uint16_t change);
void ReleaseRuns(TextRecord& r);

// Characters. These functions never go beyond the text.
int32_t NextChar(const TextRecord& r, int32_t offset);
int32_t PrevChar(const TextRecord& r, int32_t offset);
bool IsLineEndAt(const TextRecord& r, int32_t offset);
int32_t AfterLineEnd(const TextRecord& r, int32_t offset);  // counts CR LF and LF CR as one line end
int32_t TRangeWidth(const TextRecord& r, int32_t start, int32_t end);
int32_t TTextMargin(const TextRecord& r);

// Layout.
void TXCalText(TextRecord& r);
void TNoteChange(TextRecord& r, int32_t start, int32_t removed, int32_t inserted);
void NoteAll(TextRecord& r);
void TSetRectInternal(TextRecord& r, const Rect& outer);
int32_t LineEnd(const TextRecord& r, size_t line);  // start of the next line
int32_t LineTop(const TextRecord& r, size_t line);
size_t LineOf(const TextRecord& r, int32_t offset, bool atLineStart);
int32_t LineLeft(const TextRecord& r, const TextLine& line);
int32_t ShownEnd(const TextRecord& r, size_t line);  // without the line end
int32_t PlaceInLine(const TextRecord& r, size_t line, int32_t offset);
// Finds the nearest boundary between characters. character: the one at this place, or the nearest to it; it may be
// null.
int32_t OffsetInLine(const TextRecord& r, size_t line, int32_t h, int32_t* character);
Point32 TOffsetToPoint(const TextRecord& r, int32_t offset, bool atLineStart);  // a point of the base line
// Finds the nearest boundary between characters. atLineStart: whether the place belongs to the lower one of two lines
// that meet there. character: as above. Both outputs may be null.
int32_t TPointToOffsetInternal(const TextRecord& r, Point screen, bool* atLineStart, int32_t* character = nullptr);
bool TIsSimpleText(const TextRecord& r);
bool TNeedsOverflowMarks(TextRecord& r);
int32_t TOverflowSides(const TextRecord& r);
// Height of the horizontal bar and width of the vertical one, whether there are any or not.
Point BarSizes(const TextRecord& r);

// Editing.
std::string UnitsOfText(std::string_view text);  // from the system's encoding to UTF-16
void TDeleteSelBytes(TextRecord& r);
MgErr TInsertBytes(TextRecord& r, const uint8_t* bytes, int32_t length, bool styled);
int32_t TWordEnd(const TextRecord& r, int32_t offset);
int32_t TWordStart(const TextRecord& r, int32_t offset);
void TWordBounds(const TextRecord& r, int32_t offset, int32_t* start, int32_t* end);
int32_t TWordStep(const TextRecord& r, int32_t offset, int32_t direction);

void ForgetTrackedText(const TextRecord* text);  // call both when a text is disposed of
void ForgetDropCaret(const TextRecord* text);

// The selection on the screen.
void TUpdateCaret(TextRecord& r, int32_t delayMs, bool draw);
void THideCaret(TextRecord& r, bool draw);
void TToggleHilite(TextRecord& r);
uint64_t HighlightColors(const TextRecord& r);  // the colours for a new highlight
// fromAtStart, toAtStart: whether that end belongs to the lower one of two lines that meet there.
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
