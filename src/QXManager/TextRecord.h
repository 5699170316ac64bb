// Text records: styled text with its place on the screen, its lines and its selection. For the UI thread only.
//
// Who makes a record disposes of it. Offsets count bytes. Most functions take a null record for a mistake, report it
// and answer 0.
#pragma once
#include "QXManager/Rectangles.h"

struct TextRecord;
struct WEvent;

enum TextFlags : uint32_t {
    kTextLayout = 0xF,  // the layout: one of the next seven
    kOneLine = 0,       // this and the two kFitToText... have no scroll bars
    kWrapAnywhere = 1,
    kUnwrapped = 2,
    kFitToText = 3,  // the record becomes as large as its text
    kWrapWords = 4,
    kUnwrappedLimited = 5,  // wraps only lines that are far too wide
    kFitToTextLimited = 6,
    kAlignRight = 0x10,
    kAlignCenter = 0x20,
    kCenterVertically = 0x40,  // centres a single line in its rectangle
    kCenterVertically2 = 0x80,
    kDimmedText = 0x100,
    kSelectable = 0x200,
    kEditable = 0x400,  // without kSelectable and kSelectable2: has a blinking caret
    kSelectable2 = 0x800,
    kAnySelection = 0xE00,
    kVerticalBar = 0x1000,
    kHorizontalBar = 0x2000,
    kOwnerPaints = 0x4000,     // the owner paints the background when the window updates
    kShowsSelection = 0x8000,  // also while the text is inactive
    kSmallBars = 0x10000,
    kPasswordText = 0x20000,
    kHexText = 0x40000,
    kOverflowMarks = 0x80000,
    kRotatedText1 = 0x100000,  // turned by 90 degrees, so that it runs down
    kRotatedText2 = 0x200000,  // turned by 90 degrees, so that it runs up
    kRotatedText = 0x300000,
    kUTF16Input = 0x400000,
    kExtraMargin = 0x800000,
    kUTF16Text = 0x1000000,
};

// Makes a record, with 32-bit colours; a background of kNoColor leaves the ground as it is. Null when there is no
// memory.
TextRecord* TNew(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font, uint32_t color,
                 uint32_t background);
void TDispose(TextRecord* text);
TextRecord* TDuplicate(TextRecord* text, bool shareText);
TextRecord* TScaleText(TextRecord* text, const Rect* from, const Rect* to);  // makes a scaled copy for drawing

MgErr TSetText(TextRecord* text, const uint8_t* bytes, int32_t length);
LStrHandle TGetText(TextRecord* text);                                          // belongs to the record
MgErr TGetVisibleText(TextRecord* text, LStrHandle out);                        // as shown: passwords and digits
MgErr TSetTextAsCodes(const uint8_t* bytes, int32_t length, TextRecord* text);  // as backslash codes
bool TIsBlank(TextRecord* text);

uint32_t TGetFlags(TextRecord* text);
void TSetFlags(TextRecord* text, uint32_t flags, bool redraw);
bool TIsActive(TextRecord* text);
bool TIsTooSmall(TextRecord* text);
void TInvalLayout(TextRecord* text);

// Selections, and the style of the selected text, or of the whole text.
bool TGetSelection(TextRecord* text, int32_t* start,
                   int32_t* end);  // true when it is more than a caret; outputs may be null
void TSetSelection(TextRecord* text, int32_t start, int32_t end);  // both ends are limited to the text
int32_t TGetFont(TextRecord* text);                                // borrowed font
int32_t TGetFontRef(TextRecord* text);
void TSetFont(TextRecord* text, int32_t font, uint16_t change, bool redraw);  // change: FontChangeBits
void TSetRangeFont(TextRecord* text, int32_t font, int32_t start, int32_t end, uint16_t change, bool redraw);
void TGetFontAndColor(TextRecord* text, uint32_t* color, uint32_t* background);
void TSetFontAndColor(TextRecord* text, const uint32_t* color, const uint32_t* background, bool redraw);  // null: stays
void TSetRangeColor(TextRecord* text, const uint32_t* color, int32_t start, int32_t end);
int32_t TGetRunCount(TextRecord* text);  // 0: all of the text has one style
void TGetRun(TextRecord* text, int32_t i, int32_t* font, uint32_t* color, int32_t* start, int32_t* end);
bool THasUnicodeRun(TextRecord* text);

// The start of a range with another length around the same middle. Back at the old length it is the old start again, so
// that texts which change for months stay in their place.
inline int32_t CentredStart(int32_t start, int32_t end, int32_t length) {
    return ((start + end) >> 1) - (length >> 1);
}

// The place of a text. The outer rectangle includes the scroll bars.
void TSetRect(TextRecord* text, const Rect* r);
void TGetOuterRect(TextRecord* text, Rect* out);
void TGetTextBounds(TextRecord* text, Rect* outer, Rect* content);  // outputs may be null
bool TGetScrollBarRoom(TextRecord* text, Point* room);
void TOffset(TextRecord* text, Point delta);
void TGetScroll(TextRecord* text, Point32* out);
void TSetScroll(TextRecord* text, Point32 scroll);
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
    kInDisplayText = 4,  // in text that cannot be selected
};
int32_t TFindPart(TextRecord* text, Point p);
bool TPtInSelection(TextRecord* text, Point p);

// What the user does in a text. A window that gets an event with kCaretBlinkEvent calls TCaretBlink for its active
// record.
void TActivate(TextRecord* text, bool redraw);
void TDeactivate(TextRecord* text, bool redraw);
constexpr int32_t kCaretBlinkEvent = 72;
void TCaretBlink(TextRecord* text);
int32_t TClick(TextRecord* text, Point p, uint32_t modifiers);  // a TextPart; follows the mouse until it is released
// TPress and TDragTo are for callers that follow the mouse themselves: after kTextDragFollows they tell TDragTo where
// the mouse is. Scroll bars are done when TPress returns. The text may have been disposed of meanwhile.
constexpr int32_t kTextDragFollows = 5;
int32_t TPress(TextRecord* text, Point p, uint32_t modifiers);
void TDragTo(TextRecord* text, Point p);
bool TKey(TextRecord* text, int32_t key, uint32_t character, uint32_t modifiers, bool redraw);
void TScroll(TextRecord* text, int32_t code);
void TInsert(TextRecord* text, const uint8_t* bytes, int32_t length);  // replaces the selection
void TDelete(TextRecord* text);
void TCopy(TextRecord* text, TextRecord* to);
void TCut(TextRecord* text, TextRecord* to, bool redraw);
void TPaste(TextRecord* from, TextRecord* text, bool redraw, bool keepStyles, bool firstLineOnly);

// A caret that shows where text would be dropped which is dragged over a record.
void TDropCaretBegin(TextRecord* text, Point p, uint64_t value);
void TDropCaretMove(TextRecord* text, Point p);
void TDropCaretHide();
void TDropCaretEnd();
int32_t TGetDropOffset();

// Drawing on the current port. A pair of colours has that of the text in its low half, and the background in the high
// one. The highlight is for printers.
void DDrawTextRec(TextRecord* text, int32_t barStyle);
void DDrawTextRecPlain(TextRecord* text);
constexpr uint64_t kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
void DDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font, uint64_t colors,
                     uint64_t highlight = kBlackOnWhite);
void DDrawTextInRectEmbossed(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                             uint32_t embossColor, uint64_t colors, uint64_t highlight, bool emboss);

// Starts the text engine and fonts, when the display is open and the drawing manager has started. False: no font can be
// opened.
bool TMgrInit();
void TMgrFinish();
