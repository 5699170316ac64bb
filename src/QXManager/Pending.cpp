// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"

// Fonts and text records: there are none, and their texts have no size.
int32_t gTextErr;
StandardFonts gStandardFonts;
template <class T>
static void Clear(T* out) {
    if (out) *out = {};
}
int32_t TNewFont(ConstPStr, int16_t, uint16_t, int16_t) {
    return -1;
}
int32_t TRetainFont(int32_t) {
    return -1;
}
void TDisposeFont(int32_t) {}
void TAddFontRefs(int32_t, int32_t) {}
void TRemoveFontRefs(int32_t, int32_t) {}
bool TIsValidFont(int32_t) {
    return {};
}
int32_t TModifyFont(int32_t, ConstPStr, int16_t, uint16_t, int16_t, uint16_t) {
    return -1;
}
int32_t TApplyFontChange(int32_t, int32_t, uint16_t, int32_t) {
    return -1;
}
int32_t TCompareFonts(int32_t, int32_t, uint16_t) {
    return -1;
}
void TGetFontInfo(int32_t, PStr name, int16_t* size, uint16_t* style, int16_t* weight) {
    Clear(name);
    Clear(size);
    Clear(style);
    Clear(weight);
}
MgErr TGetFontMetrics(int32_t, int16_t* ascent, int16_t* descent, int16_t* leading) {
    Clear(ascent);
    Clear(descent);
    Clear(leading);
    return kErrNotSupported;
}
void GetRealName(int32_t, PStr name) {
    Clear(name);
}
bool TIsFontSetFont(int32_t) {
    return {};
}
bool TIsUTF16Font(int32_t) {
    return {};
}
int32_t TGetUnicodeFont(int32_t) {
    return -1;
}
int32_t TGetNonUnicodeFont(int32_t) {
    return -1;
}
int32_t TGetFontVariant(int32_t, bool) {
    return -1;
}
int32_t TScaleFont(int32_t, const Rect*, const Rect*, const uint8_t*, int32_t) {
    return -1;
}
void TStashFont(int32_t, uint8_t*) {}
int32_t TNewFontFromStash(const uint8_t*) {
    return -1;
}
int32_t TDiagramFontNameToQX(ConstPStr, PStr out) {
    Clear(out);
    return -1;
}
int32_t TDiagramFontNumber(ConstPStr) {
    return -1;
}
void TQXFontNameToDiagram(ConstPStr, PStr out) {
    Clear(out);
}
int32_t TGetFontSizes(int32_t, CPStrHandle) {
    return {};
}
int32_t TGetFontFamilies(CPStrHandle) {
    return {};
}
int32_t TGetAllFontNames(CPStrHandle) {
    return {};
}
MgErr TGetFontWeights(int32_t, UHandle) {
    return kErrNotSupported;
}
uint16_t TGetApplicableStyles(int32_t) {
    return {};
}
void TMeasureText(const uint8_t*, int32_t, int32_t, Point32* size) {
    Clear(size);
}
void TTextSize(const uint8_t*, int32_t, int32_t, Point* size) {
    Clear(size);
}
int32_t TFontMargin(int32_t) {
    return {};
}
void TFontSampleWidths(int32_t, int32_t* height, int32_t* width, int32_t* width2) {
    Clear(height);
    Clear(width);
    Clear(width2);
}
bool TIsBlankChar(const uint8_t*, int32_t) {
    return {};
}
bool TIsBreakChar(const uint8_t*, int32_t) {
    return {};
}
bool TIsLineEnd(const uint8_t*, int32_t) {
    return {};
}
bool TIsCR(const uint8_t*, int32_t) {
    return {};
}
bool TIsLF(const uint8_t*, int32_t) {
    return {};
}
int32_t TCharToByteOffset(const uint8_t*, int32_t, int32_t) {
    return {};
}
int32_t TPrevChar(const uint8_t*, int32_t, int32_t) {
    return {};
}
uint8_t* TXPassWordStr(uint32_t, const uint8_t*, int32_t*, int32_t) {
    return {};
}
void InitXFonts() {}
void TXFinishFonts() {}
TextRecord* TNew(const Rect*, uint32_t, const uint8_t*, int32_t, int32_t, uint32_t, uint32_t) {
    return {};
}
void TDispose(TextRecord*) {}
TextRecord* TDuplicate(TextRecord*, bool) {
    return {};
}
TextRecord* TScaleText(TextRecord*, const Rect*, const Rect*) {
    return {};
}
MgErr TSetText(TextRecord*, const uint8_t*, int32_t) {
    return kErrNotSupported;
}
LStrHandle TGetText(TextRecord*) {
    return {};
}
MgErr TGetVisibleText(TextRecord*, LStrHandle) {
    return kErrNotSupported;
}
MgErr TSetTextAsCodes(const uint8_t*, int32_t, TextRecord*) {
    return kErrNotSupported;
}
bool TIsBlank(TextRecord*) {
    return {};
}
uint32_t TGetFlags(TextRecord*) {
    return {};
}
void TSetFlags(TextRecord*, uint32_t, bool) {}
bool TIsActive(TextRecord*) {
    return {};
}
bool TIsTooSmall(TextRecord*) {
    return {};
}
void TInvalLayout(TextRecord*) {}
bool TGetSelection(TextRecord*, int32_t* start, int32_t* end) {
    Clear(start);
    Clear(end);
    return {};
}
void TSetSelection(TextRecord*, int32_t, int32_t) {}
int32_t TGetFont(TextRecord*) {
    return -1;
}
int32_t TGetFontRef(TextRecord*) {
    return -1;
}
void TSetFont(TextRecord*, int32_t, uint16_t, bool) {}
void TSetRangeFont(TextRecord*, int32_t, int32_t, int32_t, uint16_t, bool) {}
void TGetFontAndColor(TextRecord*, uint32_t* color, uint32_t* background) {
    Clear(color);
    Clear(background);
}
void TSetFontAndColor(TextRecord*, const uint32_t*, const uint32_t*, bool) {}
void TSetRangeColor(TextRecord*, const uint32_t*, int32_t, int32_t) {}
int32_t TGetRunCount(TextRecord*) {
    return {};
}
void TGetRun(TextRecord*, int32_t, int32_t* font, uint32_t* color, int32_t* start, int32_t* end) {
    Clear(font);
    Clear(color);
    Clear(start);
    Clear(end);
}
bool THasUnicodeRun(TextRecord*) {
    return {};
}
void TSetRect(TextRecord*, const Rect*) {}
void TGetOuterRect(TextRecord*, Rect* out) {
    Clear(out);
}
void TGetTextBounds(TextRecord*, Rect* outer, Rect* content) {
    Clear(outer);
    Clear(content);
}
bool TGetScrollBarRoom(TextRecord*, Point* room) {
    Clear(room);
    return {};
}
void TOffset(TextRecord*, Point) {}
void TGetScroll(TextRecord*, Point* out) {
    Clear(out);
}
void TSetScroll(TextRecord*, Point) {}
int32_t TGetMaxLineWidth(TextRecord*) {
    return {};
}
int32_t TGetLineCount(TextRecord*) {
    return {};
}
bool TGetLineRange(TextRecord*, int32_t, int32_t* start, int32_t* end) {
    Clear(start);
    Clear(end);
    return {};
}
int32_t TGetLineHeight(TextRecord*, int32_t) {
    return {};
}
MgErr TGetLineRect(TextRecord*, int32_t, Rect* out) {
    Clear(out);
    return kErrNotSupported;
}
MgErr TGetLineText(TextRecord*, int32_t, LStrHandle*, int32_t* start, int32_t* end) {
    Clear(start);
    Clear(end);
    return kErrNotSupported;
}
int32_t TGetTopLine(TextRecord*, int32_t* line) {
    Clear(line);
    return {};
}
int32_t TPointToOffset(TextRecord*, Point) {
    return {};
}
int32_t TScrollToLine(TextRecord*, int32_t, int32_t, bool, int32_t) {
    return {};
}
bool TScrollToOffset(TextRecord*, int32_t, bool) {
    return {};
}
int32_t TFindPart(TextRecord*, Point) {
    return {};
}
bool TPtInSelection(TextRecord*, Point) {
    return {};
}
void TActivate(TextRecord*, bool) {}
void TDeactivate(TextRecord*, bool) {}
void TCaretBlink(TextRecord*) {}
int32_t TClick(TextRecord*, Point, uint32_t) {
    return {};
}
bool TKey(TextRecord*, int32_t, uint32_t, uint32_t, bool) {
    return {};
}
void TScroll(TextRecord*, int32_t) {}
void TInsert(TextRecord*, const uint8_t*, int32_t) {}
void TDelete(TextRecord*) {}
void TCopy(TextRecord*, TextRecord*) {}
void TCut(TextRecord*, TextRecord*, bool) {}
void TPaste(TextRecord*, TextRecord*, bool, bool, bool) {}
void TDropCaretBegin(TextRecord*, Point, uint64_t) {}
void TDropCaretMove(TextRecord*, Point) {}
void TDropCaretHide() {}
void TDropCaretEnd() {}
int32_t TGetDropOffset() {
    return {};
}
void DDrawTextRec(TextRecord*, int32_t) {}
void DDrawTextRecPlain(TextRecord*) {}
void DDrawTextInRect(const Rect*, uint32_t, const uint8_t*, int32_t, int32_t, uint64_t, uint64_t) {}
void DDrawTextInRectEmbossed(const Rect*, uint32_t, const uint8_t*, int32_t, int32_t, uint32_t, uint64_t, uint64_t,
                             bool) {}
MgErr TMgrInit() {
    return kErrNotSupported;
}
void TMgrFinish() {}
