/*
 * Starts the whole application through QXRTMain with command lines, settings and files as a user,
 * a service or a built application would have them, and checks the exit code, the messages and the
 * number of program runs. The fixture keeps an X server and a folder with a simple program, and
 * starts the engine just to save files; it must be stopped again before QXRTMain starts its own.
 * As QXRTMain blocks the test's thread, other threads play the user: they wait for the engine's
 * state or for gRuns and then post events or end it. Tests without a display and of built
 * applications use the same path with another environment or program file.
 */
#include "panelmenus/Above.h"
#include "qxrt/Main.h"

#include <X11/Xatom.h>
#include <elf.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

#include "BIMG/SavedImage.h"
#include "CompiledLibrary.h"
#include "UDClass/SavedClasses.h"
#include "XServer.h"
#include "abilities/AbilityTypes.h"
#include "appcore/EngineCore.h"
#include "appcore/Main.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "archives/ProgramZip.h"
#include "dialogs/FileDialog.h"
#include "editor/FileTypeRegistry.h"
#include "editor/Quit.h"
#include "execsys/LoadedVI.h"
#include "heapobjs/Cosmetic.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/FileManager.h"
#include "mgcore/ProcessLocations.h"
#include "qxrt/Client.h"
#include "qxrt/Resources.h"
#include "qxrt/Time.h"
#include "tdcore/NamedTypes.h"
#include "windows/MainLoop.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

// Besides counting, it is a signal: threads that play the user spin on it until a program has run.
std::atomic<int32_t> gRuns;

int64_t CountsItsRuns(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gRuns++;
    return kEndOfDiagram;
}

// Returning -kDiagram asks for another turn, and a set rAction ends the program. gRuns therefore
// counts turns here, not finished runs.
int64_t RunsUntilItIsStopped(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gRuns++;
    return element->rAction ? kEndOfDiagram : -kDiagram;
}

std::atomic<bool> gWasStopped;

// Works for half a second from its first turn and adds to gRuns just once, at the end. gWasStopped
// keeps what the last turn saw, so a test can tell a natural end from a forced one.
int64_t TakesItsTime(DSHeader* program, QE* element, int64_t state) {
    static uint32_t start;
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    if (!start) start = MilliSecs();
    gWasStopped = element->rAction != 0;
    if (!gWasStopped && MilliSecs() - start < 500) return -kDiagram;
    gRuns++;
    return kEndOfDiagram;
}

// Hides the window that is active at that moment, so it is meant for a program whose panel is the
// only one.
int64_t HidesItsPanel(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    WSetWindowState(WActiveDocWind(0), kHiddenWindow, 0);
    gRuns++;
    return kEndOfDiagram;
}

// Until the panel of another one has been closed for a while.
int64_t WorksOnWithAHiddenPanel(DSHeader* program, QE* element, int64_t state) {
    // The time since which no foreign panel is open. It is renewed while another window is active,
    // and also until some program has run, so the 700 ms can't pass before the other panel has
    // come.
    static uint32_t lastOpen;
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    // There may be no panel at all, as in WorksOnWithoutAPanel; own is null then, and any active
    // window counts as another one's.
    ObjectHeap* const panel = program->vi->GetFPHeap();
    const WindHandle own = panel ? HeapGetWindow(panel) : nullptr, active = WActiveDocWind(0);
    if (own && WGetWindowState(own) != kHiddenWindow) WSetWindowState(own, kHiddenWindow, 0);
    if (!gRuns || (active && active != own)) lastOpen = MilliSecs();
    gWasStopped = element->rAction != 0;
    if (!gWasStopped && MilliSecs() - lastOpen < 700) return -kDiagram;
    gRuns++;
    return kEndOfDiagram;
}

// The user closes a panel when gRuns isn't 0, but the shared code adds to it just at its end,
// which waits for that closing. Setting it to 1 in the first turn breaks the circle, and the end
// makes it 2.
int64_t WorksOnWithoutAPanel(DSHeader* program, QE* element, int64_t state) {
    const int64_t next = WorksOnWithAHiddenPanel(program, element, state);
    if (state == kDiagram && !gRuns) gRuns = 1;  // the user may close the other one
    return next;
}

std::string gWrittenFile;
MgErr gErrorOfWriting;

// Allows files 10 bytes and writes 12, and keeps the code that the closing gives. The limit holds
// for the whole process, so it covers just the write and the close and is put back at once.
int64_t WritesMoreThanItMay(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    File file = 0;
    rlimit former;
    getrlimit(RLIMIT_FSIZE, &former);
    const rlimit small{10, former.rlim_max};
    EXPECT_EQ(0, FCreate(&file, AutoPath(PathRef(gWrittenFile, PathRefFormatUnix())), 0600, kOpenReadWrite,
                         kDenyNeither, nullptr));
    setrlimit(RLIMIT_FSIZE, &small);
    FMWrite(file, 12, nullptr, "a long line\n");
    gErrorOfWriting = FMClose(file);
    setrlimit(RLIMIT_FSIZE, &former);
    gRuns++;
    return kEndOfDiagram;
}

// As a user would: when the panel is there, and its program has run, it is closed.
void CloseFirstPanel(uint64_t, uint64_t, uint64_t, uint64_t) {
    // Runs on the UI thread as an event and posts itself again until both conditions hold, so the
    // main loop keeps working in between.
    const WindHandle panel = WActiveDocWind(0);
    if (panel && gRuns)
        WSendCloseBox(panel);
    else
        PostUserProcEvent(CloseFirstPanel, 0, 0, 0, 0);
}

// Base of the tests that start the application: it gives them a display, a folder with a.vi, which
// runs when opened, and ways to call QXRTMain.
class MainThreadTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        gRuns = 0;
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        SaveVI<CountsItsRuns>(folder, "a.vi", 1, nullptr, 0, true, true);
        StopEngineCore();
    }
    // Builds a command line in the form that main gets. The words a test gives follow the
    // program's name and the settings file, so one document makes four words.
    int32_t Main(std::vector<std::string> words) {
        words.insert(words.begin(), program);
        words.insert(words.begin() + 1, {"-pref", folder / "my.conf"});
        // The pointers are taken after the last insertion, since inserting may move the strings.
        // The final null isn't counted.
        std::vector<char*> pointers;
        for (std::string& word : words) pointers.push_back(word.data());
        pointers.push_back(nullptr);
        return QXRTMain(words[0].c_str(), static_cast<int32_t>(words.size()), pointers.data());
    }
    // The event is posted once the engine runs, as there is no main loop to take it before. The
    // thread is joined after Main, so a test can read what it did.
    int32_t MainWithUser(std::vector<std::string> words) {  // who closes the first panel
        std::thread user([] {
            while (GetEngineState() != EngineState::kRuns) std::this_thread::yield();
            PostUserProcEvent(CloseFirstPanel, 0, 0, 0, 0);
        });
        const int32_t code = Main(std::move(words));
        user.join();
        return code;
    }
    // A VI of the folder, in a VI archive or in the file of an application.
    void PutInto(const std::string& archive, const char* name, bool isTopLevel, const char* vi = nullptr) {
        PathRef inside = P(archive + "/" + name), file = P(folder / (vi ? vi : name));
        EXPECT_EQ(0, SaveFileIntoArchive(&inside, &file, 0, nullptr));
        // Reads the record, changes one field and writes it back, so that the other fields of the
        // entry stay as they were. The last argument chooses between reading and writing.
        ArchiveInfoRecord info = {};
        EXPECT_EQ(0, GetOrSetArchiveEntryInfo(&inside, &info, false));
        info.shown = isTopLevel;
        EXPECT_EQ(0, GetOrSetArchiveEntryInfo(&inside, &info, true));
    }
    // To be called after the last PutInto, as the 16 bytes have to be the end of the file. The
    // length is given because they contain zeros.
    static void AddTrailer(const std::string& application) {
        std::ofstream(application, std::ios::app | std::ios::binary).write("APPB\0\0\0\4\0\0\0\1\0\0\0\0", 16);
    }
    TempFolder folder;
    std::string program = "/opt/lab/bench";
};

TEST(StandardStreamsTest, FilesOfProgramsGetNoMessages) {
    // With streams 0 to 2 closed, the next file that is opened would get number 0, 1 or 2, and
    // messages would land in it. After OpenMissingStreams a new file must have a higher number,
    // and writing to stream 2 must work. It runs in a child, whose streams may be closed.
    const auto openFirst = [] {
        for (const int stream : {0, 1, 2}) close(stream);
        OpenMissingStreams();
        _exit(open("/dev/null", O_RDONLY) > 2 && write(2, "x", 1) == 1 ? 0 : 1);
    };
    EXPECT_EXIT(openFirst(), testing::ExitedWithCode(0), "");
}

TEST_F(MainThreadTest, AProgramOpensRunsAndEndsWithItsPanel) {
    EXPECT_EQ(0, MainWithUser({folder / "a.vi"}));
    EXPECT_EQ(1, gRuns);
    // QXRTMain takes its engine down with it; nothing of it is left for the next start.
    EXPECT_EQ(EngineState::kAbsent, GetEngineState());
}

// Going over the limit would raise a signal whose default action ends the process. Here the
// process lives on, the program gets an error, and the file stays empty.
TEST_F(MainThreadTest, AFileThatMayNotGrowFurtherEndsNoProgram) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<WritesMoreThanItMay>(folder, "b.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    gWrittenFile = folder / "data";
    EXPECT_EQ(0, MainWithUser({folder / "b.vi"}));
    EXPECT_EQ(kErrIO, gErrorOfWriting);
    EXPECT_EQ("", folder.Read("data")) << "no half of what was refused";
}

TEST_F(MainThreadTest, WhoWorksForOtherMachinesWaitsForThem) {
    // Static, since the function has no captures: it must reach the counter and post itself by
    // name.
    static std::atomic<int32_t> turns;
    static UserProc turn = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        // Five turns of the main loop and then a request to quit. An application that ended by
        // itself for lack of programs would leave the counter below 5.
        if (++turns < 5)
            PostUserProcEvent(turn, 0, 0, 0, 0);
        else
            PostQuitRequest();
    };
    const std::string server = "server.tcp.enabled=True\nserver.tcp.port=0\n";
    // Three reasons to stay without a program: the mode of a target, an unattended server, and a
    // server alone. The last one gets no display, because the text of the case equals server just
    // there.
    for (const std::string& its : {std::string("RTMode=True\n"), server + "unattended=True\n", server}) {
        if (its == server) unsetenv("DISPLAY");     // where there is one, the server's user would be asked for a VI
        folder.Write("my.conf", "[QXRT]\n" + its);  // a target's port may be in use: no matter here
        turns = 0;
        std::thread user([] {
            while (GetEngineState() != EngineState::kRuns) std::this_thread::yield();
            PostUserProcEvent(turn, 0, 0, 0, 0);
        });
        EXPECT_EQ(0, Main({})) << its;
        user.join();
        EXPECT_EQ(5, turns) << "without programs others end at once: " << its;
    }
}

// The archive is made by hand with one entry, and the document is named by a path that goes
// through the archive as through a folder.
TEST_F(MainThreadTest, VIsInArchivesAreDocuments) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    PathRef path = P(folder / "pack.vpk");
    EXPECT_EQ(0, CreateArchive(&path, false));
    uint32_t archive = 0;
    int32_t id = 0;
    EXPECT_EQ(0, OpenArchive(&path, &archive, kOpenArchiveToWrite));
    std::ifstream in(folder / "a.vi", std::ios::binary);
    const std::string bytes((std::istreambuf_iterator<char>(in)), {});
    // The name is a Pascal string: the byte 4 and then the four letters of a.vi.
    EXPECT_EQ(0, ArchiveAddMemoryFile(archive, HandleOf(bytes), 5, 4, ConstPStr("\4a.vi"), FourCC("QXIN"), 0x22308000,
                                      &id, 0, 0));
    EXPECT_EQ(0, CloseArchive(archive, 0));
    StopEngineCore();
    EXPECT_EQ(0, MainWithUser({folder / "pack.vpk/a.vi"}));
    EXPECT_EQ(1, gRuns);
}

// An X client of its own, which stands for the other engine.
class OtherEngine {
public:
    // Engines find each other through the X server: a property of the root window names the
    // engine's window, and a property of that window carries the path of a document.
    OtherEngine() : m_display(XOpenDisplay(nullptr)), m_root(DefaultRootWindow(m_display)) {
        m_engine = XInternAtom(m_display, "_QXRT_TOP_LEV", 0);
        m_document = XInternAtom(m_display, "_QXRT_OPEN_VI", 0);
    }
    ~OtherEngine() { XCloseDisplay(m_display); }

    void Announce() {
        // The window is never shown; it serves as the address to which other starts send. XSync
        // makes sure that the server knows of it before the test goes on.
        m_window = XCreateSimpleWindow(m_display, m_root, 0, 0, 1, 1, 0, 0, 0);
        XChangeProperty(m_display, m_root, m_engine, XA_WINDOW, 32, PropModeReplace,
                        reinterpret_cast<unsigned char*>(&m_window), 1);
        XSync(m_display, 0);
    }
    // Another start has a document for it already.
    void Offer(const std::string& path) {
        XChangeProperty(m_display, m_window, m_document, XA_STRING, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(path.data()), int(path.size()));
        XSync(m_display, 0);
    }
    // Waits for a document but leaves the property where it is, and then destroys the window with
    // it. Whoever sent it has to notice that nobody took it.
    void EndWithoutIt() {
        while (Read(m_window, m_document, false).empty()) std::this_thread::yield();
        XDestroyWindow(m_display, m_window);
        XSync(m_display, 0);
    }
    // Reading deletes the property, which tells the sender that the document has been taken and
    // makes room for the next. It gives up with an empty text after 3000 tries of 5 ms, about 15
    // seconds.
    std::string WaitForDocument() {
        std::string text;
        for (int i = 0; i < 3000 && text.empty(); i++) {
            text = Read(m_window, m_document, true);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return text;
    }
    void Send(const std::string& path) {
        Window window = 0;
        std::string engine;
        while ((engine = Read(m_root, m_engine, false)).size() < sizeof window) std::this_thread::yield();
        memcpy(&window, engine.data(), sizeof window);
        XChangeProperty(m_display, window, m_document, XA_STRING, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(path.data()), int(path.size()));
        XSync(m_display, 0);
    }

private:
    // Returns the bytes of a property, or nothing when there is none. With deletes set the server
    // removes what was read.
    std::string Read(Window window, Atom name, bool deletes) {
        Atom type = 0;
        int format = 0;
        unsigned long count = 0, left = 0;
        unsigned char* data = nullptr;
        XGetWindowProperty(m_display, window, name, 0, 1000, deletes, AnyPropertyType, &type, &format, &count, &left,
                           &data);
        // Xlib delivers items of format 32 as long, which has 8 bytes on 64-bit systems, so one
        // window number comes as sizeof(long) bytes and not as 4.
        std::string bytes(reinterpret_cast<char*>(data), format == 32 ? count * sizeof(long) : count);
        XFree(data);
        return bytes;
    }
    // Must be declared before m_root, whose initializer asks this connection for the root window.
    Display* m_display;
    Window m_root, m_window = 0;
    Atom m_engine, m_document;
};

// A start with -launch finds the announced engine, gives it the three documents one after another
// and ends with a code of its own. The relative path arrives as an absolute one, since the other
// process may have another current directory, and a space in a name does no harm.
TEST_F(MainThreadTest, ASecondStartHandsItsDocumentsToTheEngineThatRuns) {
    OtherEngine running;
    running.Announce();
    std::string first, second, third;
    // The documents are taken on another thread, because Main waits for one to be taken before it
    // can send the next.
    std::thread engine([&] {
        first = running.WaitForDocument();
        second = running.WaitForDocument();
        third = running.WaitForDocument();
    });
    const std::string near = std::filesystem::relative(folder / "a.vi");
    constexpr int32_t kHandedOver = 43;
    EXPECT_EQ(kHandedOver, Main({"-launch", "-display", getenv("DISPLAY"), near, folder / "b c.vi", "none.vi"}));
    engine.join();
    EXPECT_TRUE(first.starts_with('/') && std::filesystem::equivalent(folder / "a.vi", first)) << first;
    EXPECT_EQ(folder / "b c.vi", second);
    EXPECT_EQ(std::filesystem::current_path() / "none.vi", third) << "the other engine may have a file of that name";
    // Nothing was run here: even the documents that exist were left to the other engine.
    EXPECT_EQ(0, gRuns);
}

TEST_F(MainThreadTest, NoDocumentIsLostBetweenEngines) {
    {
        OtherEngine running;
        running.Announce();
        // The property is occupied before Main begins. Writing over it would lose the document of
        // another start, so Main has to wait until it has been taken.
        running.Offer("/of/another/start.vi");
        std::string first, second;
        std::thread engine([&] {
            first = running.WaitForDocument();
            second = running.WaitForDocument();
        });
        EXPECT_EQ(43, Main({"-launch", folder / "a.vi"}));
        engine.join();
        EXPECT_EQ("/of/another/start.vi", first);
        EXPECT_EQ(folder / "a.vi", second);
    }
    OtherEngine ends;
    ends.Announce();
    std::thread engine([&] {
        // The second half of the test: the engine vanishes with the document untaken. This start
        // must then become the engine and run a.vi itself, which shows in gRuns and in the exit
        // code 0.
        ends.EndWithoutIt();
        while (!gRuns) std::this_thread::yield();
        WQuit();
    });
    EXPECT_EQ(0, Main({"-launch", folder / "a.vi"}));
    engine.join();
    EXPECT_EQ(1, gRuns);
}

// The reverse direction: here Main is the first start, becomes the engine, and gets b.vi from an X
// client while it runs.
TEST_F(MainThreadTest, DocumentsOfOtherStartsOpenInTheEngineThatRuns) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<CountsItsRuns>(folder, "b.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    std::thread user([this] {
        while (!gRuns) std::this_thread::yield();
        // A temporary client is enough: Send looks up the engine's window by itself and has
        // synchronized before the connection closes.
        OtherEngine().Send(folder / "b.vi");
        while (gRuns < 2) std::this_thread::yield();
        WQuit();
    });
    EXPECT_EQ(0, Main({"-launch", folder / "a.vi"})) << "no engine runs yet";
    user.join();
    EXPECT_EQ(2, gRuns);
}

// As a service or in the night.
class WithoutDisplayThreadTest : public MainThreadTest {
protected:
    void SetUp() override {
        // The base comes first because it provides the X server. The display is then remembered
        // and taken away, and TearDown puts it back for the tests that follow.
        MainThreadTest::SetUp();
        m_display = getenv("DISPLAY");
        unsetenv("DISPLAY");
    }
    void TearDown() override { setenv("DISPLAY", m_display.c_str(), 1); }

private:
    std::string m_display;
};

// a.vi ends at once and long.vi works for 500 ms. Without a display there is no panel to wait for,
// so the end of the last program has to end the engine, and not earlier.
TEST_F(WithoutDisplayThreadTest, ItEndsWithTheLastProgram) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<TakesItsTime>(folder, "long.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    EXPECT_EQ(0, Main({folder / "a.vi", folder / "long.vi"}));
    EXPECT_EQ(2, gRuns);
    EXPECT_FALSE(gWasStopped);
}

TEST_F(WithoutDisplayThreadTest, NobodyMissesThePanelsOfAnUnattendedRun) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(0, Main({"-unattended", folder / "a.vi"}));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_EQ(told.npos, told.find("Panels")) << told;
}

// Writing to a pipe without a reader raises SIGPIPE, which by default ends the process. That write
// returns -1 at all shows that the engine has the signal ignored.
int64_t WritesToNobody(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    int ends[2];
    EXPECT_EQ(0, pipe(ends));
    close(ends[0]);
    EXPECT_EQ(-1, write(ends[1], "a", 1));
    close(ends[1]);
    gRuns++;
    return kEndOfDiagram;
}
TEST_F(WithoutDisplayThreadTest, ItOutlivesWhoReadsFromIt) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<WritesToNobody>(folder, "writes.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    EXPECT_EQ(0, Main({folder / "writes.vi"}));
    EXPECT_EQ(1, gRuns);
}

TEST_F(WithoutDisplayThreadTest, PeopleReadWhichFileIsWrong) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    // Links to a tool inside a packed library. The file is moved below, next to something that has
    // the library's name but just the beginning of one.
    SaveVI<CountsItsRuns>(folder, "damaged.vi", 1, "Tools.qxlibp/tool.vi", 0, false, true);
    SaveVI<CountsItsRuns>(folder, "updated.vi", 1, "a.vi", 0, false, true);  // which has terminals now
    // The last argument is false: it doesn't run when it is opened, and with no display there is
    // nobody to start it.
    SaveVI<CountsItsRuns>(folder, "waits.vi", 1, nullptr, 0, true, false);
    StopEngineCore();
    std::filesystem::create_directory(folder / "moved");
    std::filesystem::rename(folder / "damaged.vi", folder / "moved/damaged.vi");
    folder.Write("moved/Tools.qxlibp", "BIMG, and not much more");
    const std::string none = std::filesystem::current_path().string() + "/none.vi";
    const std::tuple<const char*, MgErr, std::string> cases[] = {
        {"moved/damaged.vi", 1003, folder / "moved/Tools.qxlibp is damaged"},
        {"updated.vi", 1003, "a.vi is not the version that updated.vi was made with"},
        {"waits.vi", 1000, "waits.vi doesn't run when it is opened"},
        {"none.vi", 7, none}};
    // For code 7 the bare name is passed, so that the message must show the path made from the
    // current directory. The others are found in the folder.
    for (const auto& [name, err, text] : cases) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(err, Main({err == 7 ? name : folder / name}));
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_NE(told.npos, told.find(text)) << told;
        EXPECT_NE(told.npos, told.find("my.conf")) << "-pref names a file that isn't there: " << told;
    }
    EXPECT_EQ(0, gRuns);
}

// main.vi, which calls two functions of a library.
void SaveCallerOf(const TempFolder& folder, const std::string& library) {
    // Makes room for two links to the same library, so that a message which came once per function
    // would come twice.
    SavedLinks calls(2);
    for (const char* const function : {"\5start\0\0\0", "\5ended\0\0\0"}) {
        calls.AddBasic("DSEF", library.c_str(), 0, (folder / library).c_str());
        calls.writer.WriteInt32(0);
        // Nine bytes: the length 5, five letters and three zeros. The length is given because of
        // the zeros.
        calls.writer.WriteBytes(function, 9);
    }
    SaveVI<CountsItsRuns>(folder, "main.vi", 1, nullptr, 0, true, true,
                          {.blocks = {{FourCC("LIds"), BytesOf(AutoDSHandle<>(calls.Release()).Get())}}});
}

// Not for each function that its library has.
TEST_F(WithoutDisplayThreadTest, PeopleReadOnceWhatADriverLacks) {
    // Builds the needed library with its function under the given symbol version. The driver is
    // linked against the version NEW, so building it again as OLD gives a library that loads but
    // lacks what the driver asks for.
    const auto compileNeeded = [this](const std::string& version) {
        folder.Write("version", version + " { needed; };");
        Compile(folder, "libneeded.so", "extern \"C\" void needed() {}",
                "-Wl,--version-script='" + (folder / "version") + "'");
    };
    compileNeeded("NEW");
    // Has to be linked while the real libneeded.so is there, since the loop below replaces it. The
    // rpath lets the loader find it in the folder when the test runs.
    Compile(folder, "libdriver.so", "extern \"C\" void needed(); extern \"C\" void start() { needed(); }",
            "-L'" + (folder / "") + "' -lneeded -Wl,-rpath,'" + (folder / "") + "'");
    // The file is libdriver.so in all cases; a VI that calls driver.dll must lead to it as well,
    // and the message must use the name that the VI uses.
    const std::pair<std::string, bool> cases[] = {{"libdriver.so", false}, {"driver.dll", false}, {"driver.dll", true}};
    for (const auto& [called, isOnOlderSystem] : cases) {
        if (isOnOlderSystem)
            compileNeeded("OLD");
        else
            folder.Write("libneeded.so", "libneeded.so.1");  // a link that was copied as its text
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        SaveCallerOf(folder, called);
        StopEngineCore();
        testing::internal::CaptureStderr();
        EXPECT_NE(0, Main({folder / "main.vi"}));
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_NE(told.npos, told.find("libneeded.so")) << told;
        // The first place where the name stands is also the last, so it is told once although two
        // functions are missing.
        EXPECT_EQ(told.find("libneeded.so"), told.rfind("libneeded.so")) << told;
        EXPECT_NE(told.npos, told.find("The external function " + called + ":start, which main.vi calls, is missing."));
    }
}
TEST_F(WithoutDisplayThreadTest, PeopleReadThatADriverIsForOtherMachines) {
    Compile(folder, "libdriver.so", "extern \"C\" void start() {}");
    // Changes the one byte of the ELF header that tells the word size, so the file claims to be
    // for 32 bits. Opened for reading and writing, the rest of it is kept.
    std::fstream(folder / "libdriver.so", std::ios::in | std::ios::out).seekp(EI_CLASS).put(ELFCLASS32);
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveCallerOf(folder, "libdriver.so");
    StopEngineCore();
    testing::internal::CaptureStderr();
    EXPECT_NE(0, Main({folder / "main.vi"}));
    const std::string told = testing::internal::GetCapturedStderr();
    const std::string why = folder / "libdriver.so" + ": wrong ELF class: ELFCLASS32\n";
    EXPECT_NE(told.npos, told.find(why)) << told;
    EXPECT_EQ(told.find(why), told.rfind(why)) << told;
}

TEST_F(WithoutDisplayThreadTest, ALinkOpensTheVIWhereItLies) {
    for (const char* const name : {"work", "desktop"}) std::filesystem::create_directory(folder / name);
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<CountsItsRuns>(folder, "work/part.vi", 1, nullptr, 0, true);
    SaveVI<CountsItsRuns>(folder, "work/main.vi", 1, "part.vi", 0, true, true);
    StopEngineCore();
    // part.vi lies beside main.vi and not beside the link, so the caller loads just when the link
    // is followed first. The target is relative to the folder of the link.
    std::filesystem::create_symlink("../work/main.vi", folder / "desktop/Start.vi");
    EXPECT_EQ(0, Main({folder / "desktop/Start.vi"}));
    EXPECT_EQ(1, gRuns);
}

TEST_F(WithoutDisplayThreadTest, AMissingDocumentAmongOthersGivesAnExitCode) {
    // Tries both orders: the error must neither keep a later document from running nor be
    // forgotten when an earlier one has run.
    for (const bool isFirst : {true, false}) {
        gRuns = 0;
        EXPECT_EQ(kErrNotFound,
                  Main({folder / (isFirst ? "none.vi" : "a.vi"), folder / (isFirst ? "a.vi" : "none.vi")}));
        EXPECT_EQ(1, gRuns);
    }
}

TEST_F(WithoutDisplayThreadTest, ServersThatCannotStartSaySo) {
    const int other = socket(AF_INET, SOCK_STREAM, 0);
    // The address has port 0, so the kernel chooses a free one, which getsockname then tells. The
    // socket listens until the end of the test, so the engine can't have that port.
    sockaddr_in address = {};
    socklen_t size = sizeof address;
    ASSERT_EQ(0, bind(other, reinterpret_cast<sockaddr*>(&address), size));
    ASSERT_EQ(0, listen(other, 1));
    ASSERT_EQ(0, getsockname(other, reinterpret_cast<sockaddr*>(&address), &size));
    const std::string port = std::to_string(ntohs(address.sin_port));
    folder.Write("my.conf", "[QXRT]\nserver.tcp.enabled=True\nserver.tcp.port=" + port + "\nserver.web.enabled=True\n");
    testing::internal::CaptureStderr();
    // With a program to run, servers that don't start give messages but no error code. Without one
    // nothing is left to do, and the code tells it.
    EXPECT_EQ(0, Main({folder / "a.vi"}));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.npos, told.find("can't listen on port " + port)) << told;
    EXPECT_NE(told.npos, told.find("the web server can't start")) << "its library isn't there: " << told;
    EXPECT_NE(0, Main({})) << "it is nothing but a server";
    close(other);
}

TEST_F(MainThreadTest, ItDoesNotStayWithAHiddenPanel) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<HidesItsPanel>(folder, "hides.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    // No user thread takes part: if the hidden panel counted as open, Main would not return.
    EXPECT_EQ(0, Main({folder / "hides.vi"}));
    EXPECT_EQ(1, gRuns);
}

TEST_F(MainThreadTest, DialogsOfAProgramWithAHiddenPanelCloseWithoutIt) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<WorksOnWithAHiddenPanel>(folder, "hidden.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    EXPECT_EQ(0, MainWithUser({folder / "hidden.vi", folder / "a.vi"}));
    // One run of a.vi and one at the end of hidden.vi. That it wasn't stopped shows that closing
    // the visible panel left the other program working.
    EXPECT_EQ(2, gRuns);
    EXPECT_FALSE(gWasStopped);
}

TEST_F(MainThreadTest, PanelsOfOthersCloseWithoutAProgramThatHasNone) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<WorksOnWithoutAPanel>(folder, "none.vi", 1, nullptr, FourCC("FPHb"), true, true);
    SaveVI<CountsItsRuns>(folder, "caller.vi", 1, "none.vi", 0, true);  // callees are loaded without their panels
    StopEngineCore();
    // caller.vi is opened for its panel, which the user closes, and doesn't run. The count of 2
    // comes from none.vi alone, which sets 1 in its first turn and adds one at its end.
    EXPECT_EQ(0, MainWithUser({"-unattended", folder / "caller.vi", folder / "none.vi"}));
    EXPECT_EQ(2, gRuns);
    EXPECT_FALSE(gWasStopped);
}

// It runs on the UI thread, and never waits for anything.
TEST_F(MainThreadTest, TheEngineEndsWhileAProgramIsBusy) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<RunsUntilItIsStopped>(folder, "busy.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    int32_t second = 0;
    std::thread host([&second] {
        while (!gRuns) std::this_thread::yield();
        // A second start in the same process while the first still runs must be refused and leave
        // the first alone. The program is then ended from outside, as it asks for turns without
        // end.
        second = QXRTMain(nullptr, 0, nullptr);
        WQuit();
    });
    EXPECT_EQ(0, Main({folder / "busy.vi"}));
    host.join();
    EXPECT_NE(0, second) << "there is one engine";
}

// Not for the thread sanitizer: the X library leaves a mutex behind when its server goes.
class MainTest : public MainThreadTest {};
TEST_F(MainTest, AnApplicationAtItsLimitOfTasksSaysSo) {
    // Runs in the child of the death test, so neither the limit nor the change of user stays with
    // the tests. The code 2 stands for a preparation that failed and can't be taken for the
    // expected 1.
    const auto run = [this] {
        const rlimit none{1, 1};
        setrlimit(RLIMIT_NPROC, &none);
        // The new user must have no more rights than others, as the limit isn't applied to root.
        // The limit is set before, while the process may still do so.
        if (!getuid() && setresuid(54321, 54321, 54321)) _exit(2);  // it does not hold for root
        _exit(Main({folder / "a.vi"}) ? 1 : 0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(1), "cannot start: .* no thread");
}
TEST_F(MainTest, WhoCannotOpenItsDisplaySaysSo) {
    const std::string before = getenv("DISPLAY");
    setenv("DISPLAY", ":9999", 1);
    testing::internal::CaptureStderr();
    EXPECT_EQ(kErrGeneric, Main({folder / "a.vi"}));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.npos, told.find("the display \":9999\" cannot be opened")) << told;
    EXPECT_EQ(0, gRuns);
    // An empty name counts as no display, so the program runs as it would in a service. A name
    // that can't be reached is an error instead.
    setenv("DISPLAY", "", 1);
    EXPECT_EQ(0, Main({folder / "a.vi"})) << "it names none";
    EXPECT_EQ(1, gRuns);
    setenv("DISPLAY", before.c_str(), 1);
}
// The engine has its threads when the limit comes, but not those of the program.
struct LimitingDocument : FileTypeHandler {
    LimitingDocument() : FileTypeHandler(FourCC("NoTh")) {}
    // Opening this document is the moment at which the limit comes. It is named first on the
    // command line, so the engine is complete by then and a.vi, which follows, can't get a thread.
    MgErr OpenFile(const PathRef&, uint64_t, uint16_t) override {
        const rlimit none{1, 1};
        setrlimit(RLIMIT_NPROC, &none);
        return !getuid() && setresuid(54321, 54321, 54321) ? kErrGeneric : kErrNone;
    }
};
TEST_F(MainTest, AProgramAtItsLimitOfTasksSaysSo) {
    const AutoPath document(PathRef(folder / "limit", PathRefFormatUnix()));
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    // The file gets the type that the handler is registered for, and so opening it leads to
    // OpenFile above.
    EXPECT_EQ(0, RCreateFile(document, 0, FourCC("QRNX"), FourCC("NoTh"), 0644));
    SaveVI<CountsItsRuns>(folder, "a.vi", 1, nullptr, 0, true, true, {.runsWhereCalled = true});
    StopEngineCore();
    // After the change of user the process is a stranger to its own files. Group and others get
    // the right to read and enter, from the file up to the folder's parent.
    for (const auto& one : {std::filesystem::path(folder / "a.vi"), folder.Path(), folder.Path().parent_path()})
        std::filesystem::permissions(one, std::filesystem::perms(0055), std::filesystem::perm_options::add);
    const auto run = [this] {
        const LimitingDocument handler;
        unsetenv("DISPLAY");
        // The signal would end the child with something other than exit code 1, so a hang becomes
        // a failed test.
        alarm(60);  // it may wait for ever
        _exit(Main({folder / "limit", folder / "a.vi"}) ? 1 : 0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(1), "a.vi cannot start: .* no thread");
}
TEST_F(MainTest, WhoLosesItsDisplaySaysSo) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<RunsUntilItIsStopped>(folder, "busy.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    // A server of its own, since it will be stopped; the one that the fixture uses must stay for
    // other tests.
    XServer server;
    ASSERT_FALSE(server.number.empty());
    setenv("DISPLAY", (":" + server.number).c_str(), 1);
    std::thread user([&server] {
        while (!gRuns) std::this_thread::yield();
        server.Stop();
    });
    EXPECT_EQ(1, Main({folder / "busy.vi"}));
    user.join();
}

// It is started from the folder above, and has settings under its own name.
TEST_F(MainThreadTest, ABuiltApplicationHasItsProgramsInItsOwnFile) {
    program = folder / "bench";
    // The same key stands in both sections. The program file is called bench, so its section has
    // to win: 7 and not 1.
    folder.Write("my.conf", "[QXRT]\nspeed=1\n[bench]\nspeed=7\n");
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    // The entry is marked as top level, by which the application knows what to open when no
    // document is named.
    PutInto(program, "a.vi", true);
    StopEngineCore();
    AddTrailer(program);
    // Static because the function that is posted can't capture. It reads both on the UI thread,
    // while the engine runs.
    static int32_t speed;
    static std::string file;
    std::thread user([] {
        while (GetEngineState() != EngineState::kRuns) std::this_thread::yield();
        const auto look = [](uint64_t, uint64_t, uint64_t, uint64_t) {
            CfgGetDefault(FourCC("I32 "), "speed", &speed);
            file = GetProgramFile();
            EXPECT_FALSE(WaitQXShuttingDown(0));
            CloseFirstPanel(0, 0, 0, 0);
        };
        PostUserProcEvent(look, 0, 0, 0, 0);
    });
    // Taken before program becomes a relative path, for comparison: the engine has to find its own
    // absolute path from the relative name it is started with.
    const std::string own = std::filesystem::canonical(program);
    program = std::filesystem::relative(program);
    EXPECT_EQ(0, Main({}));
    user.join();
    EXPECT_EQ(1, gRuns);
    EXPECT_EQ(own, file);
    EXPECT_EQ(7, speed);
}

// The menu's command opens it as the application's own program has begun.
TEST_F(MainThreadTest, ABuiltApplicationTellsAboutItselfWithAVI) {
    // The same behaviour is asked of both ways to build an application: an archive with a trailer,
    // and an image.
    for (const bool hasImage : {false, true}) {
        program = folder / (hasImage ? "image" : "bench");
        gRuns = 0;
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        if (hasImage) {
            SavedImage image;
            image.Save<CountsItsRuns>("a.vi", 1, nullptr, true, true);
            image.Save<CountsItsRuns>("About bench.vi", 1, nullptr, true, true);
            // The other VI is in the image but isn't exported, so it doesn't open at the start. In
            // the archive the false for isTopLevel does the same.
            image.exports = {"a.vi"};
            WriteProgramFile(program, image.Bytes());
        } else {
            SaveVI<CountsItsRuns>(folder, "b.vi", 1, nullptr, 0, true, true);
            PutInto(program, "a.vi", true);
            PutInto(program, "About bench.vi", false, "b.vi");
            AddTrailer(program);
        }
        StopEngineCore();
        // The first run is that of a.vi. The command then opens the VI about the application,
        // whose run makes the 2.
        std::thread user([] {
            constexpr uint32_t kAbout = 806;
            while (!gRuns) std::this_thread::yield();
            const auto choose = [](uint64_t, uint64_t, uint64_t, uint64_t) { DoAppMenuCommand(0, 0, kAbout, nullptr); };
            PostUserProcEvent(choose, 0, 0, 0, 0);
            while (gRuns < 2) std::this_thread::yield();
            WQuit();
        });
        EXPECT_EQ(0, Main({}));
        user.join();
        EXPECT_EQ(2, gRuns);
    }
}

// Here the VI and the library that owns it lie in a zip which is joined to the program file. Each
// refers to the other, so both must be found through paths that lead into the program.
TEST_F(MainThreadTest, ABuiltApplicationHasAZipInItsOwnFile) {
    program = folder / "bench";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SavedMore more;
    more.links = 1;
    more.addLinks = [&](SavedLinks& links) {
        links.AddBasic("VILB", "Lab.qxlib", 0, (program + "/sub/Lab.qxlib").c_str());
    };
    more.owner = "Lab.qxlib";
    SaveVI<CountsItsRuns>(folder, "own.vi", 1, nullptr, 0, true, true, more);
    // The address is relative to the library as if that were a folder: from sub/Lab.qxlib one step
    // up and then own.vi gives sub/own.vi, the name in the zip.
    const std::string library = "<Library QXVersion=\"22308000\"><Item Name=\"own.vi\" Type=\"VI\" URL=\"../own.vi\"/>";
    WriteProgramWithZip(
        program, MakeZip(folder, {{"sub/own.vi", folder.Read("own.vi")}, {"sub/Lab.qxlib", library + "</Library>"}}));
    StopEngineCore();
    EXPECT_EQ(0, MainWithUser({}));
    EXPECT_EQ(1, gRuns);
}

TEST_F(MainThreadTest, ABuiltApplicationHasAnImageOfItsPrograms) {
    program = folder / "bench";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        SavedImage image;
        image.Save<CountsItsRuns>("first.vi", 1, nullptr, true, true);
        // Exports name what the application opens at its start; without them a VI of the image is
        // there for others to use.
        image.exports = {"first.vi"};
        WriteProgramFile(program, image.Bytes());
    }
    StopEngineCore();
    EXPECT_EQ(0, MainWithUser({}));
    EXPECT_EQ(1, gRuns);
}

// It needs the user only when none of its programs runs by itself.
TEST_F(WithoutDisplayThreadTest, ABuiltApplicationTellsOnceThatNobodyCanStartIt) {
    // In the first round one program runs by itself and another waits for a user, in the second
    // there is just the one that waits. The latter alone makes the start fail, with 1000; the
    // message comes in both.
    for (const bool hasProgram : {true, false}) {
        program = folder / (hasProgram ? "works" : "waits");
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        {
            SavedImage image;
            image.Save<CountsItsRuns>("first.vi", 1, nullptr, true, hasProgram);
            image.Save<CountsItsRuns>("panel.vi", 1, nullptr, true, false);
            image.exports = {"first.vi", "panel.vi"};
            if (!hasProgram) image.exports = {"panel.vi"};
            WriteProgramFile(program, image.Bytes());
        }
        StopEngineCore();
        gRuns = 0;
        testing::internal::CaptureStderr();
        EXPECT_EQ(hasProgram ? 0 : 1000, Main({}));
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_NE(std::string::npos, told.find("panel.vi doesn't run"));
        EXPECT_EQ(std::string::npos, told.find(program)) << "the user knows: " << told;
        // True and false compare as 1 and 0: first.vi runs once when it is exported and otherwise
        // not at all.
        EXPECT_EQ(hasProgram, gRuns);
    }
}

TEST_F(WithoutDisplayThreadTest, EachFileThatDoesNotOpenIsToldOnce) {
    const std::string archive = folder / "pack.vpk";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SaveVI<CountsItsRuns>(folder, "damaged.vi", 1, nullptr, FourCC("VCTP"), true, true);
    SaveVI<CountsItsRuns>(folder, "waits.vi", 1, nullptr, 0, true, false);
    PutInto(archive, "a.vi", true);
    for (const char* const other : {"damaged.vi", "waits.vi"}) {
        // The division binds before the addition, so the file is called damaged.vi-bench. It gets
        // a.vi, which works, and the other VI, which doesn't.
        PutInto(folder / other + "-bench", "a.vi", true);
        PutInto(folder / other + "-bench", other, true);
    }
    StopEngineCore();
    std::string bytes = folder.Read("pack.vpk");
    // Finds the directory of the archive by its mark and changes the byte after the four letters.
    // The rest stays as it was, so just the directory is refused.
    const size_t directory = bytes.find("adir");
    ASSERT_NE(bytes.npos, directory);
    bytes[directory + 4] = 0x7F;  // of a later version
    folder.Write("pack.vpk", bytes);
    // Counts how often the name stands in the messages, going on one character after each find,
    // and returns the exit code for the caller to judge.
    const auto start = [this](std::vector<std::string> words, const std::string& file, int times) {
        testing::internal::CaptureStderr();
        const int32_t code = Main(std::move(words));
        const std::string told = testing::internal::GetCapturedStderr();
        int count = 0;
        for (size_t at = told.find(file); at != told.npos; at = told.find(file, at + 1)) count++;
        EXPECT_EQ(times, count) << told;
        return code;
    };
    EXPECT_NE(0, start({archive}, archive, 1));
    EXPECT_EQ(0, gRuns);
    for (const std::string other : {"damaged.vi", "waits.vi"}) {
        program = folder / other + "-bench";
        AddTrailer(program);
        gRuns = 0;
        // In both cases a.vi has run. A damaged VI still makes the exit code an error, but one
        // that merely waits for a user doesn't.
        EXPECT_EQ(other != "waits.vi", start({}, other, 1) != 0) << "one program has run";
        EXPECT_EQ(1, gRuns);
    }
}

TEST_F(WithoutDisplayThreadTest, ABuiltApplicationNamesTheVIThatCannotLoad) {
    program = folder / "bench";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        SavedImage image;
        const auto haveVariable = [](SavedLinks& links) { links.AddBasic("VIVl", "Level", 0); };
        image.Save<CountsItsRuns>("first.vi", 1, nullptr, true, true);
        // tank.vi is neither exported nor called by first.vi. The application must name it all the
        // same and end with 53, not run with a part of its VIs.
        image.SaveWith("tank.vi", [&] {
            SaveVI<CountsItsRuns>(image.Folder(), "tank.vi", 1, nullptr, 0, true, false,
                                  {.links = 1, .addLinks = haveVariable});
        });
        image.exports = {"first.vi"};
        WriteProgramFile(program, image.Bytes());
    }
    StopEngineCore();
    testing::internal::CaptureStderr();
    EXPECT_EQ(53, Main({}));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.npos, told.find("tank.vi could not be loaded.\nIt has nodes of shared variables")) << told;
}

// A service would never be started again.
TEST_F(WithoutDisplayThreadTest, ABuiltApplicationEndsWhenItLacksALibrary) {
    program = folder / "bench";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    for (const char* const name : {"Tools.qxlibp", "Damaged.qxlibp"}) {
        SavedImage image(name);
        image.Save<CountsItsRuns>("tool.vi", 1);
        image.hasLibrary = true;
        // Tools.qxlibp is written whole and Damaged.qxlibp just with its first 1000 bytes, so the
        // message must name the right one of the two.
        folder.Write(name, image.Bytes().substr(0, *name == 'T' ? std::string::npos : 1000));
    }
    {
        SavedImage image;
        image.Save<CountsItsRuns>("first.vi", 1, nullptr, true, true);
        // Relative to the program file as if it were a folder, so the step up leads to the folder
        // in which both libraries lie.
        image.refees = {"../Tools.qxlibp", "../Damaged.qxlibp"};
        image.exports = {"first.vi"};
        WriteProgramFile(program, image.Bytes());
    }
    StopEngineCore();
    testing::internal::CaptureStderr();
    EXPECT_NE(0, Main({}));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.npos, told.find(folder / "Damaged.qxlibp")) << told;
    EXPECT_EQ(0, gRuns);
}

// The VI is owned by a library inside the image. Its name there has the library in front, and the
// exports have to use that full name.
TEST_F(MainThreadTest, TheProgramOfABuiltApplicationMayBelongToALibrary) {
    constexpr char kLab[] = "Lab.qxlib";
    program = folder / "bench";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        SavedImage image;
        image.controls = kLab;
        image.hasLibrary = true;
        SavedMore more;
        more.links = 1;
        more.addLinks = [&](SavedLinks& links) { links.AddBasic("VILB", kLab, 0); };
        more.owner = kLab;
        image.SaveWith("Lab.qxlib:first.vi",
                       [&] { SaveVI<CountsItsRuns>(image.Folder(), "first.vi", 1, nullptr, 0, true, true, more); });
        image.exports = {"Lab.qxlib:first.vi"};
        WriteProgramFile(program, image.Bytes());
    }
    StopEngineCore();
    EXPECT_EQ(0, MainWithUser({}));
    EXPECT_EQ(1, gRuns);
}

// Controls without parts of their own, or one that a facade shows.
std::string PanelOf(int32_t heapClass, int32_t count) {
    HeapStream out;
    // Writes the number of a part and its rectangle, in the order top, left, bottom, right.
    const auto part = [&](int id, int top, int left, int bottom, int right) {
        out.Int(SaveTag("partID"), id).Shorts(SaveTag("bounds"), {top, left, bottom, right});
    };
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), count);
    for (int32_t i = 0; i < count; i++) {
        // Numbers go up in tens, so each control has room for its parts: control 0 is 10, its
        // inner object 11, its frame 12 and its content 13. The root objects 1 to 3 stay below
        // them.
        const int32_t uid = 10 * i + 10;
        out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), i + 1);
        out.Object(SaveTag("ddo"), heapClass, uid + 1).Int(SaveTag("typeDesc"), i + 1);
        part(82, 10, 10, 60, 90);
        if (heapClass == kDIderedaClass) {
            out.Array(SaveTag("partsList"), 2);
            for (const int32_t id : {kFramePart, kContentPart}) {
                out.Object(kArrayElementTag, kCosmeticClass, uid + (id == kFramePart ? 2 : 3));
                part(id, 0, 0, 50, 80);
                out.Close(kArrayElementTag);
            }
            out.Close(SaveTag("partsList"));
        }
        out.Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
    out.Array(SaveTag("zPlaneList"), count);
    // The references must give the numbers made in the loop above, 10, 20 and so on.
    for (int32_t i = 0; i < count; i++) out.Reference(kArrayElementTag, 10 * i + 10);
    out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy"));
    return out.Close(SaveTag("root")).Close(kRootObjectTag).Bytes();
}

// The image holds a control that is drawn by a VI, the facade, together with its types and its
// init VI, and a program whose panel shows it. The facade starts because the panel opens, and must
// end with it.
TEST_F(MainThreadTest, ABuiltApplicationShowsControlsThatItsVIsMake) {
    constexpr char kKnob[] = "Knob.qxxc";
    program = folder / "bench";
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    {
        SavedImage image;
        image.controls = kKnob;
        image.hasLibrary = true;
        const auto saveRole = [&](const char* file, auto save) {
            image.SaveWith(std::string(kKnob) + ":" + file, [&] { save(image.Folder(), file); });
        };
        const TDImpPtr number = GetInt32TDR(), place = GetAbilityTDR("entry 457");
        for (const char* const type : {"Data.ctt", "State.ctt"})
            saveRole(type, [&](const TempFolder& its, const char* file) { SaveControl(its, file, number, {}, kKnob); });
        // These settings serve for the init VI and then for the facade. The terminals and the
        // panel are replaced together, because PanelOf makes as many controls as there are
        // terminals: 4 and then 6.
        SavedMore more;
        more.links = 1;
        more.addLinks = [&](SavedLinks& links) { links.AddBasic("VILB", kKnob, 0); };
        more.owner = kKnob;
        more.terminals = {{Named(GetAbilityTDR("entry 916"), "Previous Version"), false},
                          {Named(GetVariantTDR(), "Previous State"), false},
                          {Named(place, "Container State"), false},
                          {Named(number, "Current State"), true}};
        more.panel = PanelOf(kDDOClass, 4);
        saveRole("Init.vit", [&](const TempFolder& its, const char* file) {
            SaveVI<EndsAtOnce>(its, file, 1, nullptr, 0, true, false, more);
        });
        more.terminals = {
            {Named(number, "Display State In"), false}, {Named(number, "Data In"), false},
            {Named(place, "Container State"), false},   {Named(number, "Display State Out"), true},
            {Named(number, "Data Out"), true},          {Named(GetAbilityTDR("entry 474"), "Action"), true}};
        more.panel = PanelOf(kDDOClass, 6);
        more.kind = kFacadeVI;
        saveRole("Facade.vit", [&](const TempFolder& its, const char* file) {
            SaveVI<RunsUntilItIsStopped>(its, file, 1, nullptr, 0, true, false, more);
            PathRef path = P(its / file);
            uint32_t vi = 0;
            UHandle record = nullptr;
            ASSERT_EQ(0, ROpenFile(&path, 0, &vi, nullptr, nullptr));
            ASSERT_EQ(0, RGet(vi, FourCC("QXSR"), 0, &record));
            (*record)[7] = 0x20;  // each control has a clone of its own
            // The bytes were changed in memory. Marking the resource is what makes closing the
            // file write them.
            EXPECT_EQ(0, RChanged(record));
            EXPECT_EQ(0, RCloseFile(vi));
        });
        SavedMore user;
        user.terminals = {{number, false}};
        user.panel = PanelOf(kDIderedaClass, 1);
        user.addPanelLink = [&](SavedLinks& links) {
            const ImageTables* const ofImage = std::exchange(gSavedFor, nullptr);  // panels are read on their own
            links.Add("XCXI", kKnob, 0, {}, (program + "/" + kKnob).c_str());
            // Put back before the rest is saved, since the other parts of this VI do belong to the
            // image.
            gSavedFor = ofImage;
            for (const uint32_t word : {1u, 11u}) links.writer.WriteUInt32(word);
            for (int i = 0; i < 4; i++) links.writer.WriteUInt16(1);
            links.writer.WriteUInt32(0);
        };
        image.SaveWith("user.vi",
                       [&] { SaveVI<EndsAtOnce>(image.Folder(), "user.vi", 1, nullptr, 0, true, true, user); });
        image.exports = {"user.vi"};
        WriteProgramFile(program, image.Bytes());
    }
    StopEngineCore();
    EXPECT_EQ(0, MainWithUser({}));
    // The facade adds to gRuns in each turn and user.vi doesn't count, so the number isn't fixed,
    // but at least one turn proves that it was started.
    EXPECT_LE(1, gRuns) << "of the facade";
    gRuns = 0;
    std::thread user([] {
        while (!gRuns) std::this_thread::yield();
        // This time nobody closes the panel. The request to quit must stop the facade and close
        // the panel by itself.
        PostQuitRequest();
    });
    EXPECT_EQ(0, Main({})) << "its panel is still open";
    user.join();
}

TEST_F(MainThreadTest, AnExceptionThatNobodyCatchesIsInTheLog) {
    std::thread* fails = nullptr;
    const auto fail = [&] {
        // Left on the heap on purpose: destroying a thread that was not joined also calls
        // std::terminate, and the test would pass for the wrong reason.
        fails = new std::thread([] {
            while (!gRuns) std::this_thread::yield();
            throw std::logic_error("of a host");
        });
        Main({folder / "a.vi"});
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // files are written by a thread of their own
    EXPECT_DEATH(fail(), "Terminate was called!");
}

TEST_F(MainThreadTest, ItNeedsRoomForTemporaryFilesWhenASettingSaysSo) {
    folder.Write("my.conf", "[QXRT]\ncheckTempSpace=True\ntempDir=/proc\n");  // nothing is free there
    // The check comes before a document is opened, so nothing has run. With small limits and the
    // usual folder the same setting lets the program run.
    EXPECT_EQ(kErrDiskFull, Main({"-unattended", folder / "a.vi"}));
    EXPECT_EQ(0, gRuns);
    folder.Write("my.conf", "[QXRT]\ncheckTempSpace=True\nabortMin=1\nwarnMin=1\n");
    EXPECT_EQ(0, MainWithUser({"-unattended", folder / "a.vi"}));
    EXPECT_EQ(1, gRuns);
}

TEST_F(MainThreadTest, WhoStartsItWithoutADocumentIsAskedForOne) {
    static int32_t asked;
    asked = 0;
    static UserProc cancel = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        // The dialog comes some time after the start, so the event posts itself again until it is
        // there. Closing the dialog stands for a user who cancels, and that is no error.
        if (!FileDialogIsOpen()) return void(PostUserProcEvent(cancel, 0, 0, 0, 0));
        asked++;
        WSendCloseBox(WActiveDocWind(0));
    };
    std::thread user([] {
        while (GetEngineState() != EngineState::kRuns) std::this_thread::yield();
        PostUserProcEvent(cancel, 0, 0, 0, 0);
    });
    EXPECT_EQ(0, Main({}));
    user.join();
    EXPECT_EQ(1, asked);
    // Unattended, nobody may be asked, so the start ends at once with 0. A document that was named
    // but doesn't exist is still an error.
    EXPECT_EQ(0, Main({"-unattended"})) << "there is nothing to do";
    EXPECT_EQ(7, Main({"-unattended", folder / "none.vi"}));
}
TEST_F(MainThreadTest, NothingToRunAndNobodyToAskIsAnError) {
    unsetenv("DISPLAY");
    testing::internal::CaptureStderr();
    // Without a display the user can't be asked, and nothing said that this was intended, so it is
    // an error here although -unattended gives 0.
    EXPECT_EQ(kErrBadArg, Main({}));
    EXPECT_NE(std::string::npos, testing::internal::GetCapturedStderr().find("no VI is named"));
}

}  // namespace
