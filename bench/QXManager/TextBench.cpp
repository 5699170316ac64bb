// The layout of long texts, without a display.
#include <algorithm>
#include <memory>
#include <string>

#include "Bench.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"

namespace {

// Times typing into the middle of a long wrapped text, once with the layout kept between letters
// and once with it discarded after each. LongText owns the text manager and the record, and both
// measurements share it through a shared_ptr, so the text keeps growing by the letters typed.
struct LongText {
    LongText() {
        TMgrInit();
        std::string text;
        while (text.size() < 1000000) text += "some words of different lengths, and now and then a new line;\n again";
        const Rect r = {0, 0, 400, 300};
        record = TNew(&r, kWrapWords, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                      gStandardFonts.application, 0, 0xFFFFFF);
        // Lays out the text now, so that the first letter isn't charged for it.
        TGetLineCount(record);
        TSetSelection(record, 500000, 500000);
    }
    ~LongText() {
        // The record has to go before its manager ends.
        TDispose(record);
        TMgrFinish();
    }
    void Type() const { TInsert(record, reinterpret_cast<const uint8_t*>("x"), 1); }
    TextRecord* record;
};

}  // namespace

BENCH(TextTyping, "ten letters typed into a megabyte of wrapped text") {
    const auto text = std::make_shared<LongText>();
    bench.Ours([=] {
        for (int i = 0; i < 10; i++) {
            text->Type();
            Keep(TGetLineCount(text->record));
        }
    });
    bench.Against("laying out all of it", [=] {
        for (int i = 0; i < 10; i++) {
            text->Type();
            TInvalLayout(text->record);
            Keep(TGetLineCount(text->record));
        }
    });
}
