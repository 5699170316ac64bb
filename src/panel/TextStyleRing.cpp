/*
 * Shows the current text font in the toolbar of a panel that takes all input, and opens the font
 * dialog on a click. Drawing and clicking both build the label first and derive the button's
 * rectangle from it, because the width follows the text; nothing is stored between calls. A
 * changed font reaches the screen indirectly: the toolbar is invalidated, and its next painting
 * reads the style afresh.
 */
#include "panel/TextStyleRing.h"

#include <algorithm>
#include <string>

#include "QXManager/Colors.h"
#include "QXManager/FontMenus.h"
#include "QXManager/TextRecord.h"
#include "context/QXContext.h"
#include "execsupp/ErrorClusters.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/TextStyles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "qxrt/Drawing.h"
#include "vi/VI.h"
#include "vi/VISet.h"

static const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

static std::string TextStyleLabel(ObjectHeap* heap) {
    constexpr int32_t kFormats = 11117, kTexts = 307, kFirstStandardName = 2;
    // Without an edited label the text record is null, and just the default font for this kind of
    // heap is passed on.
    const Label* const edited = EditedLabel(heap);
    const int32_t font = GetDefaultTextStyle(heap->kind == kPanelHeap ? kPanelTexts : kDiagramTexts).font;
    FontMenuSummary all;
    TSetupFontMenus(nullptr, 0, nullptr, nullptr, edited ? edited->textRec : nullptr, font, &all);
    std::string name = PStrToStdString(all.name);
    // A name that is one digit from 0 to 2 stands for a standard font and is exchanged for its
    // text: "1" takes entry 2 + 1 = 3 of the list.
    if (name.size() == 1 && name[0] >= '0' && name[0] <= '2')
        name = GetAppIndString(kTexts, kFirstStandardName + name[0] - '0');
    // The first format takes the size before the name; the second takes the name alone, for a
    // summary without a size.
    return all.hasSize ? FillText(GetAppIndString(kFormats, 1), {std::to_string(all.size), name})
                       : FillText(GetAppIndString(kFormats, 2), {name});
}

constexpr int32_t kBeforeText = 6, kBehindText = 24;
static Rect PlaceOf(ObjectHeap* heap, const Rect& band, const std::string& label) {
    constexpr int32_t kLeft = 146, kHeight = 21, kNarrowest = 147, kWidest = 294;
    constexpr int32_t kAfterGlobals = -65, kAfterControls = 73;  // the toolbars of these panels have other buttons
    const uint16_t kind = HeapGetVI(heap)->GetKind();
    // The left edge is 146 from the band's, but 81 for a global and 219 for a control.
    const int32_t shift = kind == kGlobalVI ? kAfterGlobals : kind == kControlVI ? kAfterControls : 0;
    Point32 size = {};
    TMeasureText(Bytes(label), int32_t(label.size()), gStandardFonts.application, &size);
    // A text of 100 pixels needs 130 with its margins and gets the minimum of 147; one of 200 gets
    // 230; one of 300 would need 330 and is held at 294.
    const int32_t left = band.left + kLeft + shift,
                  width = std::clamp(size.h + kBeforeText + kBehindText, kNarrowest, kWidest);
    return {int16_t(band.top + 1), int16_t(left), int16_t(band.top + 1 + kHeight), int16_t(left + width)};
}

void DrawTextStyleRing(ObjectHeap* heap, const Rect& band) {
    constexpr uint32_t kEdge = 0x666666, kArrow = 0x202020;
    if (!HeapTakesAllInput(heap)) return;
    const std::string label = TextStyleLabel(heap);
    const Rect place = PlaceOf(heap, band, label);
    DSelectNormPen(0xFFFFFF, 0);
    DPaintRect(&place);
    DSelectNormPen(kEdge, 0);
    DFrameRect(&place);
    // The arrow is centred in the 24 pixels that are kept free behind the text.
    const int32_t middle = (place.top + place.bottom) / 2, right = place.right - kBehindText / 2;
    const Point arrow[] = {{int16_t(middle - 2), int16_t(right - 5)},
                           {int16_t(middle - 2), int16_t(right + 5)},
                           {int16_t(middle + 3), int16_t(right)},
                           {int16_t(middle - 2), int16_t(right - 5)}};
    DSelectNormPen(kArrow, 0);
    DPaintPoly(arrow, 3, 1);
    // At the greatest width 264 pixels remain for the text. The clip cuts off a longer one before
    // it reaches the arrow, and must be restored for whatever is drawn next.
    const Rect text = {place.top, int16_t(place.left + kBeforeText), place.bottom, int16_t(place.right - kBehindText)};
    WClipSave clip;
    WLimitClipRect(&text, &clip);
    DDrawTextInRect(&text, kCenterVertically, Bytes(label), int32_t(label.size()), gStandardFonts.application,
                    uint64_t{kNoColor} << 32);
    WRestoreClip(&clip);
}

bool TextStyleRingMouseDown(ObjectHeap* heap, const Rect& band, const WEvent& event) {
    if (!HeapTakesAllInput(heap)) return false;
    // The label is built again because the clickable width has to match the drawn one.
    const Rect place = PlaceOf(heap, band, TextStyleLabel(heap));
    if (!DPtInRect(PackPoint(event.input.where), &place)) return false;
    ChooseTextStyle(heap);
    return true;
}

void InvalidateTextStyleRing(ObjectHeap* heap) {
    // Invalidates the whole toolbar, since a shorter label gives a narrower button and the ground
    // must be painted over the rest of the old one.
    if (HeapTakesAllInput(heap)) InvalidateToolbar(heap);
}
void ShowNewTextStyle() {
    for (const QXContext* const context : QXContext::All())
        for (TestSetIterator all(context->GetNumber()); const VirtualInstrument* const vi = all.Next();)
            if (vi->GetFPHeap()) InvalidateTextStyleRing(vi->GetFPHeap());
}
