#include "panel/VIPrinting.h"

#include <sstream>

#include "QXManager/PrintSettings.h"
#include "TempFolder.h"
#include "controls/Boolean.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/MultiCosmetic.h"
#include "mgcore/PathRef.h"
#include "panel/ObjectImages.h"

namespace {

class VIPrintingThreadTest : public GraphOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        SetCommand("cat > " + (folder / "document.ps"));
        AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
        const std::vector<double> values = {0, 6, 6, 10, 3, 7};
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
        Show();
    }
    void TearDown() override {
        SetCommand("lpr");
        GraphOnPanelTest::TearDown();
    }
    static void SetCommand(const std::string& command) { PrintConfig().command.SetValue(&command); }

    TempFolder folder;
};

TEST_F(VIPrintingThreadTest, TryOut) {
    EXPECT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    std::ofstream("/tmp/printing/vi.ps") << folder.Read("document.ps");
}

}  // namespace
