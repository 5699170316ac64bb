/*
 * Measures appending 1 KB to a long text that is on screen, through the method call of the string
 * control. The same appends to a text of 100 KB show how much the length matters, and a
 * std::string with one screen of drawn lines shows the bare work. A LogOnPanel sets its text
 * before it opens the panel, so Append works on a control that already shows.
 */
#include <gtest/gtest.h>

#include "../../tests/panel/TextOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "controls/String.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/PropCall.h"

namespace {

constexpr size_t kLine = 50, kMore = 1024;
constexpr int kAppends = 50;

// Line ends replace the characters at 50, 100 and so on, so the size stays exact: 1024 bytes
// contain 20 of them, the last at 1000.
std::string Lines(size_t size) {
    std::string text(size, 'x');
    for (size_t i = kLine; i < size; i += kLine) text[i] = '\n';
    return text;
}

class LogOnPanel {  // a string control with so much text, scrolled to its end
public:
    explicit LogOnPanel(size_t size) {
        constexpr Rect kPlace = {5, 5, 195, 395};
        SuperCluster* const panel = MakeFullPanel(*vi, {0, 0, 200, 400});
        string = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
        text = AddText(string, kTextPart, kPlace, kWrapWords | kEditable | kVerticalBar);
        const std::string first = Lines(size);
        LStrFromPtr(static_cast<LStrHandle*>(string->owner->DataPtr(string, 0)), int32_t(first.size()), first.data());
        OpenFrontPanel(vi.get(), true);
        while (WEventAvail()) WMainLoop(false);
        window = HeapGetWindow(panel->heap);
    }
    void Append(const std::string& more) {
        // The parameter only points to this value's data, so the value must live until Method has
        // returned.
        QXLocalValue value(GetStringTDR());
        value.SetString(more);
        // The text goes into entry 1; entry 0 stays as constructed but is included in the count.
        PropEntry parameters[2];
        parameters[1].type = value.type;
        parameters[1].data = value.data;
        MethodCall call;
        call.id = 0x6345403;
        call.parameters = parameters;
        call.count = 2;
        string->Method(call);
        WUpdate(window);
    }
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    StdString* string;
    Label* text;
    WindHandle window;
};

}  // namespace

BENCH(TextAppend, "1 KB appended to a text of 10 MB that shows") {
    const PanelApp app;
    if (!app) return;
    // 10 << 20 is 10485760 bytes and 100 << 10 is 102400. Both are declared after app, so they are
    // destroyed before it.
    LogOnPanel log(10 << 20), shortLog(100 << 10);
    const std::string more = Lines(kMore);
    std::string plain = Lines(10 << 20);
    bench.Ours([&] {
        // Nothing is cut off again: 50 appends leave the text 51200 bytes longer, half as much
        // again for the short one but only about 0.5 % for the long one.
        for (int i = 0; i < kAppends; i++) log.Append(more);
    });
    // Half of our time goes into comparing the 10 MB with the value, before they are drawn.
    bench.Against("std::string::append, and drawing one screen of lines", [&] {
        for (int i = 0; i < kAppends; i++) {
            plain += more;
            const ObjCoordSystemScope port(log.text);
            for (int16_t line = 0; line < 14; line++) {
                // Fourteen lines of 13 pixels, the last from 175 to 188, fill the control's
                // height, which ends at 195.
                const Rect r = {int16_t(6 + 13 * line), 6, int16_t(19 + 13 * line), 380};
                // The first 50 bytes contain no line end, so they serve as the text of each line.
                DDrawTextInRect(&r, 0, reinterpret_cast<const uint8_t*>(plain.data()), int32_t(kLine),
                                gStandardFonts.application, kBlackOnWhite);
            }
        }
    });
    bench.Against("the same with a text of 100 KB", [&] {
        for (int i = 0; i < kAppends; i++) shortLog.Append(more);
    });
}
