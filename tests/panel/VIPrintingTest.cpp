/*
 * Prints small panels and looks for words in the PostScript that comes out. The fixture sets a
 * print command that writes to document.ps in a temporary folder, so a test builds its panel,
 * calls Open, prints and then counts operators and strings in that file. Other tests write to a
 * file directly, export a single control or let the end of a program's run do the printing. Some
 * settings belong to the VI's print record and others are shared, so tests that change the shared
 * ones put them back.
 */
#include "panel/VIPrinting.h"

#include <cstdio>

#include "AppTexts.h"
#include "QXManager/Images.h"
#include "QXManager/PrintSettings.h"
#include "TempFolder.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "context/ContextService.h"
#include "controls/ObjectImages.h"
#include "controls/String.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "glyphs/Glyphs.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/PlotDrawing.h"
#include "heapobjs/Above.h"
#include "heapobjs/PropCall.h"
#include "linker/LinkIds.h"
#include "mgcore/FilesForTests.h"
#include "mgcore/StringUtils.h"
#include "panel/UpdateQueue.h"

namespace {

class VIPrintingThreadTest : public GraphOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        // The shell redirection empties document.ps at the start of each job, so Printed and Count
        // see only the latest one.
        SetCommand("cat > " + (folder / "document.ps"));
    }
    void TearDown() override {
        // The command is held in the shared print settings, not in the fixture, and would
        // otherwise go on naming a folder that is deleted with this object.
        SetCommand("lpr");
        GraphOnPanelTest::TearDown();
    }
    static void SetCommand(const std::string& command) { PrintConfig().command.SetValue(&command); }
    void AddPlot() {
        AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
        const std::vector<double> values = {0, 6, 6, 10, 3, 7};
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
        graph->objFlags |= kGraphDisplayPending;
    }
    std::string Printed() const { return folder.Read("document.ps"); }
    int Count(const std::string& word) const {
        const std::string text = Printed();
        int found = 0;
        // The search goes on one character after each hit, so overlapping hits count too: "aa" is
        // found twice in "aaa".
        for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) found++;
        return found;
    }

    TempFolder folder;
    const AppTexts texts;
};

TEST_F(VIPrintingThreadTest, APanelGoesOntoAsManyPagesAsItNeeds) {
    AddPlot();
    Open();
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    EXPECT_EQ(1, Count("showpage"));
    EXPECT_EQ(1, Count("(Page 1)"));
    // Only the text before "(Printed on" is taken, and the search in it starts at the page number,
    // so fills drawn earlier do not count.
    const std::string header = Printed().substr(0, Printed().find("(Printed on"));
    EXPECT_EQ(std::string::npos, header.find(" rect fill", header.find("(Page 1)"))) << "covers parts of other lines";
    EXPECT_EQ(1, Count("(7.5)")) << "of the scale";
    EXPECT_EQ(1, Count(" polyLine")) << "the plot";

    // As wide as three pages, of which the middle one is all of the panel's ground.
    HeapExtension(vi->GetFPHeap())->pBounds = panel->GetPane()->bounds = {0, 0, 300, 1500};
    // Rects are top, left, bottom, right. The label covers 1350 to 1450 of a width of 1500, so its
    // text comes out only if the far end of the panel is printed.
    auto* const note = AddToPane<Label>(panel->GetPane(), kLabelClass, {10, 1350, 30, 1450});
    note->textRec = TNew(&note->bounds, kOneLine, reinterpret_cast<const uint8_t*>("far"), 3,
                         gStandardFonts.application, 0, 0xFFFFFF);
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, true, nullptr, false));
    EXPECT_EQ(1, Count("showpage")) << "it is scaled to fit";
    EXPECT_EQ(1, Count("(far)")) << "all of it";
    EXPECT_EQ(1, Count("scale this section"));
    // The third argument selects the bits to change and the fourth gives their new values, so this
    // clears both options and leaves the others alone.
    ASSERT_EQ(0, SetPrintWord(*vi, &PrintRecord::options, kScalesToFit | kPageHeaders, 0));
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, true, nullptr, false));
    EXPECT_EQ(3, Count("showpage"));
    EXPECT_EQ(0, Count("(Page 1)"));

    // This refers to the VI's own record, not to a copy, so the later check of firstPage sees what
    // the job wrote back.
    PrintRecord& record = **GetPrintRecord(*vi);
    record.allPages = 0;
    // The range counts only while allPages is 0. A start of -5 is raised to 1, so -5 to 2 prints
    // pages 1 and 2.
    record.firstPage = -5;
    record.lastPage = 2;
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, true, nullptr, false));
    EXPECT_EQ(2, Count("showpage"));
    EXPECT_EQ(1, record.firstPage);
    // Top and bottom margins of 6 each leave no height for the panel, and the job has to end with
    // error 35 instead of printing empty pages.
    const PrintMargin none = {{6, 0, 6, 0}, 0};
    ASSERT_EQ(0, SetPrintMargin(vi.get(), &none));
    EXPECT_EQ(35, VIDataPrint(vi.get(), window, true, nullptr, false)) << "no room";
}

TEST_F(VIPrintingThreadTest, WhoTypesDoesNotNoticeThatThePanelIsPrinted) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    AddText(text, kTextPart, kPlace);
    Open();
    // The header holds the time of printing, which could differ between two jobs and spoil the
    // comparison of whole documents below.
    ASSERT_EQ(0, SetPrintWord(*vi, &PrintRecord::options, kPageHeaders, 0));
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    const std::string empty = Printed();
    // Tab gives the string control the keys, which puts a frame around it on the screen.
    Key(XK_Tab);
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    EXPECT_EQ(empty, Printed()) << "without the frame around the control that has the keys";
    Type("ab");
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    EXPECT_EQ(1, Count("(ab)"));
    // Printing shows the unfinished text but must not end the edit. The control's value is
    // therefore still empty here, and "c" joins "ab" until FinishKeyFocusEdit stores all three
    // letters.
    Type("c");
    EXPECT_EQ("", TextIn(text));
    FinishKeyFocusEdit(vi->GetFPHeap());
    EXPECT_EQ("abc", TextIn(text));
}

TEST_F(VIPrintingThreadTest, FillsBeginAtTheirBaseLine) {
    AddPlot();
    Open();
    (*graph->graphData->plots)->items[0].fillStyle = kFillToZero;
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    const std::string text = Printed();
    const size_t polygon = text.find("[[");
    ASSERT_NE(text.npos, polygon);
    int h = 0, v = 0;
    // The line that holds the polygon begins with its starting point. Without an earlier newline
    // rfind gives npos, and adding 1 wraps to 0, the start of the text.
    ASSERT_EQ(2, std::sscanf(text.c_str() + text.rfind('\n', polygon) + 1, "%d %d", &h, &v));
    // Panel pixels count as 72 to the inch and the printer's dots as 300, so pixel 72 lands on dot
    // 300. Multiplying first matters, as 300 / 72 alone is 4 in whole numbers. The tolerance of 4
    // dots is about one pixel.
    EXPECT_NEAR(x->map.pixelStart * 300 / 72, h, 4);
    EXPECT_NEAR(y->map.pixelStart * 300 / 72, v, 4);
}

TEST_F(VIPrintingThreadTest, RenderedPartsKeepTheirShades) {
    constexpr int32_t kRaisedField = 535, kPressedWithBar = 543;
    AddPlot();
    auto* const button = AddToPane<Cosmetic>(panel->GetPane(), kCosmeticClass, {20, 100, 50, 200});
    button->fgColor = button->bgColor = 0x4080C0;
    Open();
    for (const int32_t glyph : {kRaisedField, kPressedWithBar}) {
        button->image = GetGlyphImage(glyph);
        ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
        // Only the button may go out as an image. The scale's "(7.5)" must still be text, which
        // shows that the graph was not turned into pixels along with it.
        EXPECT_EQ(1, Count(" colorimage")) << "all else is drawn by the printer";
        EXPECT_EQ(1, Count("(7.5)"));
    }
}

TEST_F(VIPrintingThreadTest, APackedPanelWasChangedWhenItsArchiveSays) {
    // This is above 2147483647, the largest signed 32-bit number, so a date that passes through a
    // signed type would come out wrong.
    constexpr uint32_t kDate = 3000000000;
    const AutoPath library(PathRef(folder / "made.vpk", PathRefFormatUnix()));
    const std::string path = folder / "made.vpk/x.vi";
    uint32_t archive = 0;
    int32_t id;
    ASSERT_EQ(0, CreateArchive(library, false));
    ASSERT_EQ(0, OpenArchive(library, &archive, kOpenArchiveToWrite));
    // The entry has no contents, as only its date is of interest. The archive is closed before
    // printing, so that the entry is complete when it is looked up.
    EXPECT_EQ(0, ArchiveAddMemoryFile(archive, DSNewHandle(0), kDate, kDate, AsPStr(std::string("x.vi")),
                                      FourCC("QXIN"), 0x22308000, &id, 0, 0));
    ASSERT_EQ(0, CloseArchive(archive, 0));
    AddPlot();
    // The path leads through the archive to the entry, so there is no file of that name on disk to
    // take a date from.
    vi->SetIdentity(LinkId("x.vi", QXContextGetDefault(), path.c_str()));
    Open();
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    EXPECT_EQ(1, Count(std::string("Last modified on ") + DateCString(kDate, 0)));
}

TEST_F(VIPrintingThreadTest, NoImagesStayBehind) {
    constexpr Rect kTile = {0, 0, 10, 20};
    AddPlot();
    Open();
    graph->objFlags |= kObjGreyed;  // half of its pixels are those of the pane's image
    ASSERT_EQ(0, ICreatePixmap(window, &kTile, 0, &panel->GetPane()->image, 0));
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    // Counted after a first job, so that images which are made once and then kept are not mistaken
    // for ones left behind by every job.
    const int32_t images = ICountImagesInUse();
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    EXPECT_EQ(images, ICountImagesInUse());
}

TEST_F(VIPrintingThreadTest, AFileTakesOnlyWholeDocuments) {
    AddPlot();
    Open();
    const AutoPath file(PathRef((folder / "file.ps").c_str(), PathRefFormatUnix()));
    folder.Write("file.ps", "old");
    ASSERT_EQ(0, PrintPanelToPostScriptFile(vi.get(), false, file, false));
    const std::string once = folder.Read("file.ps");
    EXPECT_TRUE(once.starts_with("%!PS")) << once.substr(0, 20);
    // The last argument appends. The first call had false and replaced "old", while this one must
    // keep the first document and add another of about the same length.
    ASSERT_EQ(0, PrintPanelToPostScriptFile(vi.get(), false, file, true));
    const std::string twice = folder.Read("file.ps");
    EXPECT_TRUE(twice.starts_with(once) && twice.size() > once.size() * 3 / 2);

    const SmallDisk disk(folder / "disk");
    const AutoPath full(PathRef((folder / "disk/file.ps").c_str(), PathRefFormatUnix()));
    // Without the mounted disk the loop starts at 64 and does nothing. Otherwise the filler leaves
    // less or more room: at 4 it takes 60 KB, at 60 only 4 KB.
    for (int room = disk.IsMounted() ? 4 : 64; room < 64; room += 4) {  // also for all but the end
        folder.Write("disk/filler", std::string(size_t(64 - room) * 1024, 'x'));
        folder.Write("disk/file.ps", "old");
        const MgErr err = PrintPanelToPostScriptFile(vi.get(), false, full, true);
        // On an error just the 3 bytes of "old" may be left. On success the file holds them and
        // one document, whose length is the difference between twice and once.
        EXPECT_EQ(err ? 3 : twice.size() - once.size() + 3, folder.Read("disk/file.ps").size()) << room;
        std::filesystem::remove(folder / "disk/file.ps");
    }

    const PrintMargin none = {{6, 0, 6, 0}, 0};
    ASSERT_EQ(0, SetPrintMargin(vi.get(), &none));
    // A job that fails must leave the earlier file whole, even when it was meant to replace it.
    for (const bool append : {false, true}) {
        EXPECT_EQ(35, PrintPanelToPostScriptFile(vi.get(), false, file, append)) << "no room";
        EXPECT_EQ(twice, folder.Read("file.ps"));
    }
}

TEST_F(VIPrintingThreadTest, AProgramPrintsItsPanelWhenItHasRun) {
    constexpr uint64_t kPrints = 0x8000;
    program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; });
    // The bit is added to the state the program already has. Nothing in this test calls
    // VIDataPrint, so the page can come only from the run itself.
    program->vi.SetInstrState(program->vi.GetInstrState() | kPrints);
    ServePanelsOfPrograms();
    program->Init();
    panel = MakeFullPanel(program->vi, {0, 0, 160, 280});
    AddPlot();
    ASSERT_EQ(0, program->vi.Execution().Go());
    // Go only starts the program. Events are handled until it is idle, and the output is complete
    // only then.
    ASSERT_TRUE(WindowsFixture::PumpUntil([this] { return program->vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(1, Count("showpage"));
    EXPECT_EQ(1, Count(" polyLine"));
}

// Makes the two helpers public, as the tests here derive from another fixture.
struct User : DialogUserTest {
    using DialogUserTest::Answer;
    using DialogUserTest::Press;
};
TEST_F(VIPrintingThreadTest, PagesAreChosenForOneJob) {
    AddPlot();
    Open();
    HeapExtension(vi->GetFPHeap())->pBounds = {0, 0, 300, 1500};
    ASSERT_EQ(0, SetPrintWord(*vi, &PrintRecord::options, kScalesToFit, 0));
    const struct {
        double from, to;  // 0: the field is empty
        int printed;
    } cases[] = {{0, 0, 1}, {2, 0, 2}, {0, 2, 2}, {3, 2, 2}, {3, 3, 1}};
    for (const auto& c : cases) {
        // The answer has to be ready beforehand, because VIDataPrint does not return until its
        // dialog is closed. The reference to c stays valid, as the dialog runs within this round
        // of the loop.
        User::Answer([&c](WindHandle window) {
            enum Item : int32_t { kAll = 1, kRange, kFrom, kTo };
            const auto dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
            DlgSetRadioGroup(dialog, kAll, kRange, kRange);
            DlgSetCtrlVal(dialog, kFrom, kNumberValue, &c.from);
            DlgSetCtrlVal(dialog, kTo, kNumberValue, &c.to);
            User::Press(window, vkReturn, '\r');
        });
        ASSERT_EQ(0, VIDataPrint(vi.get(), window, true, nullptr, true));
        EXPECT_EQ(c.printed, Count("showpage")) << c.from << " to " << c.to;
    }
    // Without the dialog all three pages come out again, so the range chosen last was not stored
    // in the VI.
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, true, nullptr, false));
    EXPECT_EQ(3, Count("showpage")) << "as when a run prints";
}
TEST_F(VIPrintingThreadTest, OnlyWhatAUserAcceptsBecomesTheUsualPage) {
    AddPlot();
    Open();
    const auto use = [this](uint32_t landscape, uint32_t pageSize) {
        ASSERT_EQ(0, SetPrintWord(*vi, &PrintRecord::landscape, ~0u, landscape));
        ASSERT_EQ(0, SetPrintWord(*vi, &PrintRecord::pageSize, ~0u, pageSize));
    };
    const auto usual = [this] {
        uint32_t landscape = 99, pageSize = 99;
        // Dropping the VI's own record makes the reads below give the shared defaults. It also
        // means that use must be called again before the next dialog.
        SetPrintRecord(*vi, nullptr);
        EXPECT_EQ(0, GetPrintWord(*vi, &PrintRecord::landscape, &landscape));
        EXPECT_EQ(0, GetPrintWord(*vi, &PrintRecord::pageSize, &pageSize));
        return std::pair(landscape, pageSize);
    };
    const auto ask = [this](uint32_t key, uint8_t letter) {
        User::Answer([&](WindHandle window) { User::Press(window, key, letter); });
        return PStyleDialog(GetPrintRecord(*vi));
    };
    constexpr uint32_t kA3 = 3;
    use(1, kA3);
    ASSERT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, false));
    // The matrix swaps the two axes and moves the origin by 36 points each way, which turns the
    // page on its side.
    EXPECT_EQ(1, Count("[0 1 1 0 36 36] concat"));
    // The long side of A3 is 420 mm or 1190 points, and 36 off each end leaves 1118.
    EXPECT_EQ(1118, (*GetPrintRecord(*vi))->page.right);
    EXPECT_EQ(std::pair(0u, 0u), usual()) << "of VIs without print settings";

    use(1, kA3);
    EXPECT_EQ(0, ask(vkEscape, 27));
    EXPECT_EQ(std::pair(0u, 0u), usual());
    use(1, kA3);
    EXPECT_NE(0, ask(vkReturn, '\r'));
    EXPECT_EQ(std::pair(1u, kA3), usual());
    // The accepted dialog changed defaults that outlive this test.
    PSetOrientation(0);
    PSetPageSize(0);
}
TEST_F(VIPrintingThreadTest, AnotherJobThatFailsMeanwhileChangesNothing) {
    AddPlot();
    Open();
    MgErr other = 0;
    User::Answer([&](WindHandle dialog) {
        // This runs while the outer job waits in its dialog. The inner job asks nothing and fails
        // with its command, and the working command must be back before Return lets the outer job
        // go on.
        SetCommand("false");
        other = VIDataPrint(vi.get(), window, false, nullptr, false);
        SetCommand("cat > " + (folder / "document.ps"));
        User::Press(dialog, vkReturn, '\r');
    });
    EXPECT_EQ(0, VIDataPrint(vi.get(), window, false, nullptr, true));
    EXPECT_NE(0, other);
    EXPECT_EQ(1, Count("showpage"));
}

TEST_F(VIPrintingThreadTest, ControlsBecomeDrawingsForOtherPrograms) {
    AddPlot();
    Open();
    int32_t type = 1;
    AutoPath path(PathRef(folder / "document.ps", PathRefFormatUnix()));
    Path target = path;
    uint8_t replaces = true;
    // Only entries 1, 3 and 5 are filled in and the rest stay zero. The count takes in the unused
    // ones, so 4 reaches the path and 6 the flag to replace.
    PropEntry parameters[6] = {};
    parameters[1].type = GetInt32TDR();
    parameters[1].data = &type;
    parameters[3].type = GetPathTDR();
    parameters[3].data = &target;
    MethodCall call;
    call.parameters = parameters;
    call.count = 4;
    ExportMethod(graph, call);
    ASSERT_EQ(0, call.error);
    parameters[5].type = GetBooleanTDR();
    parameters[5].data = &replaces;
    call.count = 6;
    ExportMethod(graph, call);
    ASSERT_EQ(0, call.error) << "nobody is asked";
    // The export adds .eps to the name it was given, while Count reads document.ps.
    ASSERT_EQ(0, std::rename((folder / "document.ps.eps").c_str(), (folder / "document.ps").c_str()));
    EXPECT_EQ(1, Count("%%BoundingBox: 0 0 270 150\n"));
    EXPECT_EQ(1, Count(" polyLine"));
}

}  // namespace
