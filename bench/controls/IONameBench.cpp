/*
 * Measures how long a panel with a thousand I/O name controls takes to open and close, against a
 * panel where all but one are strings. The controls of both panels have the same places and texts,
 * so the difference comes from their kind. A small provider, registered in the test context under
 * the class "Example", supplies the one name "dev1".
 */
#include "controls/IOName.h"

#include <gtest/gtest.h>

#include "Bench.h"
#include "IO/TagService.h"
#include "context/Contexts.h"
#include "mgcore/StringUtils.h"
#include "panel/TextOnPanel.h"
#include "tdcore/TDTag.h"

namespace {

constexpr int16_t kControls = 1000;

struct OneName final : NameProvider {
    MgErr GetIOControlNames(const NameQuery&, uint32_t, TagNames* out) override {
        // The array must have room for the entry before elt[0] is written, and an error returns
        // before the handle is used.
        const MgErr err = VariantArraySetSize(&out->attributes, 1);
        return err ? err : SetNameEntryAttributes(&(*out->attributes)->elt[0], *LongText("dev1"), 0, 0);
    }
    MgErr GetIOControlAttributes(const NameQuery&, LStrHandle, LStrArrayHandle*) override { return 0; }
};

struct Panels : WithoutServices, TextOnPanelTest {
    // No test runner drives this fixture, so constructor and destructor call SetUp and TearDown
    // themselves.
    Panels() {
        SetUp();
        RegisterNameProvider(*context, "Example", &provider);
    }
    ~Panels() override { TearDown(); }
    void TestBody() override {}

    std::unique_ptr<VirtualInstrument> WithNames(const std::string& name, int16_t names) {
        std::unique_ptr<VirtualInstrument> made(NewTestVI(name, *context));
        SuperCluster* const its = MakeFullPanel(*made);
        for (int16_t i = 0; i < kControls; i++) {
            // Twenty controls make a row: i = 25 gives row 25 / 20 * 12 = 12 and column 5 * 40 =
            // 200. The places are one pixel smaller than these steps, so neighbours do not touch.
            const auto row = int16_t(i / 20 * 12), column = int16_t(i % 20 * 40);
            const Rect place = {row, column, int16_t(row + 11), int16_t(column + 39)};
            StdString* control;
            if (i < names) {
                auto* const tag = AddControl<StdTag>(its, kTagClass, MakeUserDefinedTagTD(AsPStr("Example")), place);
                tag->tagType = kTagOfClass;
                control = tag;
            } else {
                control = AddControl<StdString>(its, kStringClass, GetStringTDR(), place);
            }
            // Release hands the text's handle over to the control's data, so the temporary does
            // not free it.
            AddText(control, kTextPart, place);
            *static_cast<LStrHandle*>(control->owner->DataPtr(control, 0)) = LongText("dev1").Release();
        }
        return made;
    }
    // Closing belongs to the measured work, and lets the next run start from a closed panel.
    static void OpenAndClose(VirtualInstrument& shown) {
        OpenFrontPanel(&shown, true);
        WindowsFixture::Pump();
        ClosePanel(shown.GetFPHeap());
    }
    OneName provider;
    // Declared after provider, so the context is destroyed first and its registered pointer never
    // outlives the provider.
    const std::unique_ptr<TestContext> context = std::make_unique<TestContext>();
};

}  // namespace

BENCH(OpenIONames, "opens a panel of a thousand I/O names of one class") {
    Panels panels;
    // The second panel keeps one name, so the cost of a first name is in both times and the 999
    // others make the difference.
    const auto names = panels.WithNames("names.vi", kControls), texts = panels.WithNames("texts.vi", 1);
    bench.Ours([&] { Panels::OpenAndClose(*names); });
    bench.Against("one of them, and 999 strings", [&] { Panels::OpenAndClose(*texts); });
}
