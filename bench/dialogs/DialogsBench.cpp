#include <dirent.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "../../tests/TempFolder.h"
#include "../../tests/panel/TextOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "controls/Numeric.h"
#include "dialogs/Alerts.h"
#include "dialogs/FileDialog.h"
#include "execsys/ExecServices.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelOpening.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

class DialogApp {  // has the engine's own texts and dialogs
public:
    explicit operator bool() const { return bool(m_panels); }
    DialogApp() {
        GetResourceManagerService()->Acquire();
        PathRef path(std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "standins/qxapp.rsc",
                     PathRefFormatUnix());
        auto& app = static_cast<TestApp&>(*MGApp());
        if (ROpenFile(&path, 1, &app.resFile, nullptr, nullptr)) fprintf(stderr, "no texts\n");
    }
    ~DialogApp() {
        RCloseFile(std::exchange(static_cast<TestApp&>(*MGApp()).resFile, 0));
        GetResourceManagerService()->Release();
    }
    DialogApp(const DialogApp&) = delete;
    DialogApp& operator=(const DialogApp&) = delete;

private:
    const ExecServices m_execution;
    const PanelApp m_panels;
};

// Plays the user, who presses Escape when the next dialog is shown.
void AnswerNext() {
    const auto answer = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        const WindHandle window = WActiveDocWind(0);
        WUpdate(window);
        XSync(gDisplay, 0);
        WEvent key = {};
        key.what = weKey;
        key.window = window;
        key.input.virtualKey = vkEscape;
        WSendEvent(&key);
    };
    PostUserProcEvent(answer, 0, 0, 0, 0);
}

}  // namespace

BENCH(FolderInDialog, "the file dialog shows a folder of 50,000 files") {
    const DialogApp app;
    if (!app) return;
    const TempFolder folder;
    for (int i = 0; i < 50000; i++)
        std::ofstream(folder / ("measurement " + std::to_string(i * 7919 % 50000) + ".txt"));
    FileDialogRequest request;
    request.start = PathRef(folder.Path(), PathRefFormatUnix());
    bench.Ours([&] {
        AnswerNext();
        PathRef chosen;
        Keep(FileDialogSinglePath(request, &chosen));
    });
    // A third of our time goes into the symbols of the files, each of which changes the look of a cell.
    bench.Against("readdir and std::sort", [&] {
        std::vector<std::string> names;
        DIR* const stream = opendir(std::string(folder.Path()).c_str());
        while (const dirent* const entry = readdir(stream)) names.emplace_back(entry->d_name);
        closedir(stream);
        std::sort(names.begin(), names.end());
        Keep(names.size());
    });
}

BENCH(AlertShown, "an alert opens, is drawn and ends") {
    const DialogApp app;
    if (!app) return;
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    Pane* const pane = MakeFullPanel(*vi, {0, 0, 200, 400})->GetPane();
    for (int16_t i = 0; i < 5; i++) {
        const Rect place = {int16_t(10 + 30 * i), 10, int16_t(30 + 30 * i), 120};
        AddText(AddToPane<StdNumeric>(pane, kNumericClass, place), kNumberTextPart, place, kOneLine,
                kNumericLabelClass);
    }
    bench.Ours([] {
        AnswerNext();
        OneButtonAlertStd("The file is older than the program. It was read all the same.", {}, {});
    });
    bench.Against("opening and closing a loaded panel of 5 controls", [&] {
        OpenFrontPanel(vi.get(), true);
        WUpdate(HeapGetWindow(vi->GetFPHeap()));
        XSync(gDisplay, 0);
        while (WEventAvail()) WMainLoop(false);
        ClosePanel(vi->GetFPHeap());
    });
}
