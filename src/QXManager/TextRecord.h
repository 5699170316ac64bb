// Text records: styled text with its place on the screen, its lines and its selection. For the UI thread only.
//
// Who makes a record disposes of it. Offsets count bytes. Most functions take a null record for a mistake, report it
// and answer 0.
#pragma once
#include "QXManager/Rectangles.h"

struct TextRecord;
struct WEvent;

enum TextFlags : uint32_t {
    kTextLayout = 0xF,  // one of the next seven
    kOneLine = 0,       // without scroll bars, as the two that fit
    kWrapAnywhere = 1,
    kUnwrapped = 2,
    kFitToText = 3,  // the record is as large as its text
    kWrapWords = 4,
    kUnwrappedLimited = 5,  // what is far too wide is wrapped
    kFitToTextLimited = 6,
    kAlignRight = 0x10,
    kAlignCenter = 0x20,
    kCenterVertically = 0x40,  // one line in a rectangle
    kCenterVertically2 = 0x80,
    kDimmedText = 0x100,
    kSelectable = 0x200,
    kEditable = 0x400,  // alone of the three: with a blinking caret
    kSelectable2 = 0x800,
    kAnySelection = 0xE00,
    kVerticalBar = 0x1000,
    kHorizontalBar = 0x2000,
    kOwnerPaints = 0x4000,     // the background, when the window updates
    kShowsSelection = 0x8000,  // also while it is inactive
    kSmallBars = 0x10000,
    kPasswordText = 0x20000,
    kHexText = 0x40000,
    kOverflowMarks = 0x80000,
    kRotatedText1 = 0x100000,  // a quarter turn one way
    kRotatedText2 = 0x200000,  // and the other
    kRotatedText = 0x300000,
    kUTF16Input = 0x400000,
    kExtraMargin = 0x800000,
    kUTF16Text = 0x1000000,
};

// 32-bit colours; a background of kNoColor leaves what is behind the text. Null when there is no memory.
TextRecord* TNew(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font, uint32_t color,
                 uint32_t background);
void TDispose(TextRecord* text);
TextRecord* TDuplicate(TextRecord* text, bool shareText);
TextRecord* TScaleText(TextRecord* text, const Rect* from, const Rect* to);  // for drawing

MgErr TSetText(TextRecord* text, const uint8_t* bytes, int32_t length);
LStrHandle TGetText(TextRecord* text);                                          // the record's own
MgErr TGetVisibleText(TextRecord* text, LStrHandle out);                        // as shown: passwords and digits
MgErr TSetTextAsCodes(const uint8_t* bytes, int32_t length, TextRecord* text);  // with backslash codes
bool TIsBlank(TextRecord* text);

uint32_t TGetFlags(TextRecord* text);
void TSetFlags(TextRecord* text, uint32_t flags, bool redraw);
bool TIsActive(TextRecord* text);
bool TIsTooSmall(TextRecord* text);
void TInvalLayout(TextRecord* text);

// Selections, and the style of what is selected, or of the whole text.
bool TGetSelection(TextRecord* text, int32_t* start,
                   int32_t* end);  // whether it is more than a caret; outputs may be null
void TSetSelection(TextRecord* text, int32_t start, int32_t end);  // pinned to the text
int32_t TGetFont(TextRecord* text);                                // borrowed
int32_t TGetFontRef(TextRecord* text);
void TSetFont(TextRecord* text, int32_t font, uint16_t change, bool redraw);  // FontChangeBits
void TSetRangeFont(TextRecord* text, int32_t font, int32_t start, int32_t end, uint16_t change, bool redraw);
void TGetFontAndColor(TextRecord* text, uint32_t* color, uint32_t* background);
void TSetFontAndColor(TextRecord* text, const uint32_t* color, const uint32_t* background, bool redraw);  // null: stays
void TSetRangeColor(TextRecord* text, const uint32_t* color, int32_t start, int32_t end);
int32_t TGetRunCount(TextRecord* text);  // 0: all of it has one style
void TGetRun(TextRecord* text, int32_t i, int32_t* font, uint32_t* color, int32_t* start, int32_t* end);
bool THasUnicodeRun(TextRecord* text);

// Where something of another length begins that keeps the middle. Back at the old length it is where it was: texts that
// change for months stay in their place.
inline int32_t CentredStart(int32_t start, int32_t end, int32_t length) {
    return ((start + end) >> 1) - (length >> 1);
}

// Where it is. The outer rectangle includes the scroll bars.
void TSetRect(TextRecord* text, const Rect* r);
void TGetOuterRect(TextRecord* text, Rect* out);
void TGetTextBounds(TextRecord* text, Rect* outer, Rect* content);  // either may be null
bool TGetScrollBarRoom(TextRecord* text, Point* room);
void TOffset(TextRecord* text, Point delta);
void TGetScroll(TextRecord* text, Point* out);
void TSetScroll(TextRecord* text, Point scroll);
int32_t TGetMaxLineWidth(TextRecord* text);
int32_t TGetLineCount(TextRecord* text);
bool TGetLineRange(TextRecord* text, int32_t line, int32_t* start, int32_t* end);
int32_t TGetLineHeight(TextRecord* text, int32_t line);
MgErr TGetLineRect(TextRecord* text, int32_t line, Rect* out);
MgErr TGetLineText(TextRecord* text, int32_t line, LStrHandle* out, int32_t* start, int32_t* end);
int32_t TGetTopLine(TextRecord* text, int32_t* line);
int32_t TPointToOffset(TextRecord* text, Point p);
enum ScrollTo : int32_t { kLineToTop = 1, kLineToBottom = 2, kLineIntoView = 3 };
int32_t TScrollToLine(TextRecord* text, int32_t line, int32_t where, bool redraw, int32_t barStyle);
bool TScrollToOffset(TextRecord* text, int32_t offset, bool redraw);

enum TextPart : int32_t {
    kOutsideText = 0,
    kInVerticalBar = 1,
    kInHorizontalBar = 2,
    kInText = 3,
    kInDisplayText = 4,  // which cannot be selected
};
int32_t TFindPart(TextRecord* text, Point p);
bool TPtInSelection(TextRecord* text, Point p);

// The user's work. A window that gets the event with kCaretBlinkEvent calls TCaretBlink for its active record.
void TActivate(TextRecord* text, bool redraw);
void TDeactivate(TextRecord* text, bool redraw);
constexpr int32_t kCaretBlinkEvent = 72;
void TCaretBlink(TextRecord* text);
int32_t TClick(TextRecord* text, Point p, uint32_t modifiers);  // TextPart; follows the mouse until it is released
// The same for whoever follows the mouse itself: after kTextDragFollows TDragTo gets where it is. Scroll bars are done
// when TPress returns; the text may have gone meanwhile.
constexpr int32_t kTextDragFollows = 5;
int32_t TPress(TextRecord* text, Point p, uint32_t modifiers);
void TDragTo(TextRecord* text, Point p);
bool TKey(TextRecord* text, int32_t key, uint32_t character, uint32_t modifiers, bool redraw);
void TScroll(TextRecord* text, int32_t code);
void TInsert(TextRecord* text, const uint8_t* bytes, int32_t length);  // in the place of the selection
void TDelete(TextRecord* text);
void TCopy(TextRecord* text, TextRecord* to);
void TCut(TextRecord* text, TextRecord* to, bool redraw);
void TPaste(TextRecord* from, TextRecord* text, bool redraw, bool keepStyles, bool firstLineOnly);

// Where text that is dragged over a record would go.
void TDropCaretBegin(TextRecord* text, Point p, uint64_t value);
void TDropCaretMove(TextRecord* text, Point p);
void TDropCaretHide();
void TDropCaretEnd();
int32_t TGetDropOffset();

// Drawing in the current port. A pair of colours has that of the text in its low half, the background in the high one.
// The highlight is for printers.
void DDrawTextRec(TextRecord* text, int32_t barStyle);
void DDrawTextRecPlain(TextRecord* text);
constexpr uint64_t kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
void DDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font, uint64_t colors,
                     uint64_t highlight = kBlackOnWhite);
void DDrawTextInRectEmbossed(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                             uint32_t embossColor, uint64_t colors, uint64_t highlight, bool emboss);

// Fonts too; when the display is open and the drawing manager has started. False: no font can be opened.
bool TMgrInit();
void TMgrFinish();
