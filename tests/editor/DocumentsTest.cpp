#include "editor/Documents.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "../mgcore/ResFiles.h"
#include "../panel/EventPanel.h"
#include "DebugCapture.h"
#include "FakeDesktop.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "archives/PseudoPaths.h"
#include "context/Contexts.h"
#include "debugger/ErrorTools.h"
#include "editor/AppEvents.h"
#include "editor/DirectoryMenus.h"
#include "editor/FileTypeRegistry.h"
#include "editor/RecentFiles.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "panel/VIWindows.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "qxrt/Main.h"

namespace {

struct OneHandler : FileTypeHandler {
    OneHandler() : FileTypeHandler(FourCC("Text")) {}
    MgErr OpenFile(const PathRef&, uint64_t, uint16_t) override { return 0; }
};

TEST(FileTypeRegistryTest, TheFirstHandlerOfATypeStays) {
    const DebugCapture log;
    {
        const OneHandler first;
        { const OneHandler second; }
        EXPECT_EQ(&first, FindFileTypeHandler(FourCC("Text")));
        EXPECT_TRUE(log.Has(kDWarn, "Text already registered"));
    }
    EXPECT_EQ(FindFileTypeHandler(kAnyFileType), FindFileTypeHandler(FourCC("Text")));
}

using DocumentsThreadTest = EventPanelTest;

TEST_F(DocumentsThreadTest, ProgramsOpenWhatTheEngineDoesNotKnow) {
    const std::string name = testing::TempDir() + "/measured.tdx";
    std::ofstream(name) << "1 2 3";
    const PathRef file(name, PathRefFormatUnix());
    EXPECT_EQ(53, OpenDocument(file, 0, kOnlyOfferDocument));
    EventStructure events(Header(), {{4, 0, kOSOpenDocumentEvent, kOfApplication, 0}});
    EXPECT_EQ(0, OpenDocument(file, 0, 0));
    ASSERT_EQ(4, events.Take());
    EXPECT_EQ("measured.tdx", events.Event<OSOpenDocD>().path.Get()->ElementName());
    events.Done();

    // As a desktop asks for it.
    const TestContext context;
    Path owned = nullptr;
    EXPECT_EQ(0, file.CopyToPath(&owned));
    WEvent open = {};
    open.data[0] = reinterpret_cast<uintptr_t>(owned);
    open.data[2] = context;
    GetRecentFiles(kRecentFiles).Clear();
    OpenDocumentEvent(&open);
    ASSERT_EQ(4, events.Take());
    events.Done();
    ASSERT_EQ(1u, GetRecentFiles(kRecentFiles).Paths().size());
    EXPECT_EQ("measured.tdx", GetRecentFiles(kRecentFiles).Paths().front().ElementName());
    GetRecentFiles(kRecentFiles).Clear();

    const PathRef map(testing::TempDir() + "/map", PathRefFormatUnix());
    std::ofstream(testing::TempDir() + "/map") << "<resource>/its==>" + testing::TempDir() + "/\n";
    EXPECT_EQ(0, ReadPseudoPathRemapFile(map));
    EXPECT_EQ(0, PostOpenDocuments({PathRef("/<resource>/its/measured.tdx", PathRefFormatUnix())}, context));
    WindowsFixture::Pump();
    ASSERT_EQ(4, events.Take());
    EXPECT_EQ(file.ToString(PathRefFormatUnix()), events.Event<OSOpenDocD>().path.Get()->ToString(PathRefFormatUnix()));
    events.Done();
    ClearPseudoPathCaches();
    GetRecentFiles(kRecentFiles).Clear();
    EndProgram();
}

TEST_F(DocumentsThreadTest, ProgramsHearOfWhatIsPostedToTheApplication) {
    EventStructure events(Header(), {{4, 0, kApplicationNotification, kOfApplication, 0}});
    InstallAppEvents();
    WEvent message = {};
    message.what = weAppMsg;
    message.window = kApplicationWindow;
    for (const uint64_t number : {14, 0x7000F}) {  // the high half says something else
        message.data[0] = number;
        EXPECT_EQ(0, WPostEvent(&message, 0, 0));
        WindowsFixture::Pump();
        EXPECT_EQ(number == 14 ? -43 : 4, events.TakeAndFinish()) << number;
    }
    RemoveAppEvents();
    EndProgram();
}

TEST_F(DocumentsThreadTest, RecentFilesOfOtherProcessesStay) {
    const std::string key = GetConfigTokenName(kRecentFilesSetting);
    RecentFileList& ours = GetRecentFiles(kRecentFiles);
    RecentFileList theirs, saved;
    ours.Clear();
    EXPECT_EQ(0, RecentFilesHaveChanged());
    theirs.Add(PathRef("/x/theirs.vi", PathRefFormatUnix()));
    EXPECT_EQ(0, theirs.Save(key));
    ours.Add(PathRef("/x/ours.vi", PathRefFormatUnix()));
    EXPECT_EQ(0, RecentFilesHaveChanged());
    EXPECT_EQ(0, saved.Load(key));
    for (const RecentFileList* const list : {&ours, &saved}) {
        ASSERT_EQ(2u, list->Paths().size());
        EXPECT_EQ("ours.vi", list->Paths().front().ElementName());
        EXPECT_EQ("theirs.vi", list->Paths().back().ElementName());
    }
    ours.Clear();
    EXPECT_EQ(0, RecentFilesHaveChanged());
    EndProgram();
}

TEST_F(DocumentsThreadTest, AProgramMayAskFromWhoseMenuItWasOpened) {
    const std::string folder = testing::TempDir() + "/guides";
    std::filesystem::create_directories(folder);
    std::ofstream(folder + "/guide.chm") << "x";
    std::ofstream(folder + "/start.html") << "x";
    std::ofstream(folder + "/start.txt") << "First steps";
    DocumentMenuOptions options;
    options.helpDocuments = true;
    EXPECT_EQ(2, InsertDocuments(PathRef(folder, PathRefFormatUnix()), MenuMgrGetMenu(kHelpMenu), 0, options));
    EXPECT_EQ(1, DoAppMenuCommand(kHelpMenu, 2, 0, Panel()));
    EXPECT_EQ("Test.vi", GetMenuLaunchVI().name);

    const FakeDesktop desktop;
    EXPECT_EQ(1, DoAppMenuCommand(kHelpMenu, 1, 0, Panel()));
    EXPECT_NE(std::string::npos, desktop.OpenedPage().find("start.html")) << "pages are for the browser";
    EndProgram();
}

TEST_F(DocumentsThreadTest, TheUserHearsOnceOfARecentFileThatDoesNotOpen) {
    EXPECT_EQ(0, GetResourceManagerService()->Acquire());
    EXPECT_EQ(0, GetArchiveService()->Acquire());
    SetExtensionLists(HandleOf(std::string("\1\0\0\0QXARvpk\0\0\0\0\0", 16)), nullptr);
    gDebugSwitches.unattended = 1;  // alerts go to the log
    const auto isAlert = [](const DebugCapture::Message& message) {
        return message.text.find("Should not be putting up") != message.text.npos;
    };
    for (const char* const file : {"notes.tdx", "damaged.vpk", "empty.vpk"}) {  // nobody knows the first kind
        const std::string name = testing::TempDir() + "/" + file;
        const PathRef path(name, PathRefFormatUnix());
        std::ofstream(name) << "1 2 3";
        if (file == std::string("empty.vpk")) {
            EXPECT_EQ(0, CreateArchive(AutoPath(path), true));
            EXPECT_EQ(kErrNotSupported, OpenDocument(path, 0, kOnlyOfferDocument)) << "it is there";
            for (const uint32_t type : {FourCC("QXIN"), FourCC("Text")}) {
                uint32_t archive = 0;
                UHandle contents = HandleOf("1 2 3");
                EXPECT_EQ(0, ROpenFile(AutoPath(path), 0, &archive, nullptr, nullptr));
                EXPECT_EQ(0, ArchiveAddMemoryFileNow(archive, &contents, PStr("\4Main"), type, 0, nullptr, 1, 0));
                EXPECT_EQ(0, RCloseFile(archive));
                const MgErr err = OpenDocument(PathRef(path).Append("Main"), 0, kOnlyOfferDocument);
                EXPECT_EQ(type == FourCC("Text"), err == kErrNotSupported) << "without an extension its type tells";
            }
        }
        GetRecentFiles(kRecentFiles).Clear();
        GetRecentFiles(kRecentFiles).Add(path);
        const DebugCapture log;
        EXPECT_EQ(1, DoAppMenuCommand(kRecentFilesMenu, 1, 0, nullptr));
        EXPECT_EQ(1, std::ranges::count_if(log.Messages(), isAlert)) << file;
        EXPECT_EQ(1u, GetRecentFiles(kRecentFiles).Paths().size()) << "it is there, still";
    }
    gDebugSwitches.unattended = 0;
    GetArchiveService()->Release();
    GetResourceManagerService()->Release();
    DisposeExtensionLists();
    GetRecentFiles(kRecentFiles).Clear();
    EndProgram();
}

}  // namespace
