/*
 * Keeps one style for panel texts and one for diagram texts in a static pair, from which new texts
 * get their look. A stored font that isn't valid, such as the initial -1, is replaced by the
 * application's font only in the copy handed out.
 */
#include "heapobjs/TextStyles.h"

#include <utility>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"

static constexpr uint32_t kAlignment = kAlignRight | kAlignCenter;

static NewTextStyle& StyleFor(int32_t kind) {  // owns its font; -1 for the application's font
    static NewTextStyle styles[] = {{-1, 0, 0}, {-1, 0, 0}};
    return styles[kind == kDiagramTexts];
}
NewTextStyle GetDefaultTextStyle(int32_t kind) {
    NewTextStyle style = StyleFor(kind);
    if (!TIsValidFont(style.font)) style.font = gStandardFonts.application;
    return style;
}
void SetDefaultTextStyle(int32_t kind, const NewTextStyle& style) {
    // The new font is retained before the former one is disposed of, so setting the same font
    // again never drops its last reference here.
    const int32_t before = std::exchange(StyleFor(kind), {TRetainFont(style.font), style.color, style.alignment}).font;
    if (before != style.font) ShowNewTextStyle();
    if (TIsValidFont(before)) TDisposeFont(before);
}
uint32_t ApplyTextStyle(TextRecord* text, int32_t kind) {
    const NewTextStyle style = GetDefaultTextStyle(kind);
    TSetRangeFont(text, style.font, 0, INT32_MAX, kChangeAll, false);
    TSetRangeColor(text, &style.color, 0, INT32_MAX);
    TSetFlags(text, (TGetFlags(text) & ~kAlignment) | (style.alignment & kAlignment), false);
    return kTextsRestyled;
}
