// Three Booleans, one below the other, on a panel that shows.
#pragma once
#include "actions/RunningPanel.h"
#include "controls/Boolean.h"
#include "heapobjs/MultiCosmetic.h"
#include "vi/VIFactory.h"
#include "windows/X11.h"

// A panel with three Booleans, in a window.
class BooleansOnPanelTest : public PanelProgramsTest {
protected:
    // The base fixture must be up before a VI is created, and a fatal failure there ends this
    // function, so nothing below runs on a half-built setup.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        SuperCluster* const panel = MakeFullPanel(*vi);
        for (int16_t i = 0; i < 3; i++) {
            // For i = 1 this gives top 35, left 10, bottom 55 and right 60: each Boolean is 20
            // high and 50 wide, with a gap of 10 to the next.
            const Rect place = {int16_t(30 * i + 5), 10, int16_t(30 * i + 25), 60};
            booleans[i] = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
            AddPart<MultiCosmetic>(booleans[i], kMultiCosmeticClass, kButtonPart, place);
        }
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        WindowsFixture::Pump();
        window = HeapGetWindow(vi->GetFPHeap());
    }
    void TearDown() override {
        // The VI goes before the base fixture takes down what it set up.
        vi.reset();
        PanelProgramsTest::TearDown();
    }
    // Reads the controls' data, not what is drawn: "010" means that just the second is true.
    std::string Values() const {
        std::string text;
        for (StdBool* boolean : booleans)
            text += *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) ? '1' : '0';
        return text;
    }

    void Key(KeySym symbol, unsigned state = 0) const {
        SendKey(window, symbol, state);
        WindowsFixture::Pump();
    }

    std::unique_ptr<VirtualInstrument> vi;
    StdBool* booleans[3] = {};
    WindHandle window = nullptr;
};
