// Programs with panels write files while their display goes. What a program was told to be written is in its files
// then, and nothing else is but whole records.
#include <atomic>
#include <thread>

#include "Texts.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "data/Arrays.h"
#include "events/EventRecords.h"
#include "qxrt/FileIO.h"
#include "qxrt/Main.h"
#include "saveload/SavedVI.h"
#include "tdcore/TDContainerRefnum.h"
#include "vi/VISet.h"

namespace {

// The index is that of the program. Atomic because the thread that stops the display polls both
// while the programs add to them.
std::atomic<int32_t> gWritten[2];  // turns of each program

struct Log {
    // Failures before or while writing end the process with 100 or 101, so they can't be taken for
    // the code 1 that the lost display gives.
    void Open(const std::string& name) {
        const AutoPath records(P(name + ".log")), text(P(name + ".txt"));
        if (RTFPOpen(records, kFileReplaceOrCreate, kOpenReadWrite, kDenyNeither, &types, string, &log, 0, nullptr) ||
            RTFPOpen(text, kFileReplaceOrCreate, kOpenReadWrite, kDenyNeither, nullptr, 0, &lines, 0, nullptr))
            exit(100);
    }
    // Puts the same line into both files, and is true just when both have taken it.
    bool Write(const std::string& text) {
        LongText line(text + "\n");
        return !FPWriteDatalog(log, &types, logType, string, line.Var(), 0) &&
               !FPWriteText(lines, 0, line.Var(), &types, string, nullptr, 0);
    }
    // Reads records until the first failure, which is also how the end of the file shows.
    std::string Read(const std::string& name) {
        const AutoPath path(P(name));
        EXPECT_EQ(0, RTFPOpen(path, kFileOpen, kOpenReadOnly, kDenyNeither, &types, string, &log, 0, nullptr));
        std::string all;
        for (LongText one; !FPReadDatalog(log, nullptr, one.Var(), &types, string, -1, logType, 0, nullptr);)
            all += one.Str();
        EXPECT_EQ(0, RTFPClose(log));
        return all;
    }
    DSTM types;
    // Both add a type to types when the object is made, so they must stay below it.
    const uint32_t string = AddType(types, GetStringTDR()),
                   logType = AddType(types, MakeDataLogRefnumTD(GetStringTDR()));
    MagicCookie log = 0, lines = 0;
};

std::string gFolder;

// It writes until it is told that the application ends, and then a last line.
template <int32_t which>
int64_t WritesLogs(DSHeader* program, QE* element, int64_t state) {
    // Statics of a template exist once for each value of which, so the two programs have separate
    // files and event queues.
    static Log* log;
    static uint32_t news;
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    if (!log) {
        (log = new Log)->Open(gFolder + "/" + std::to_string(which));
        if (AllocEventQueue(0, &news)) exit(100);
        const EventRegistration ofEnd{news, InterfaceEvent(EventSource{}, kAppInstanceCloseEvent), true};
        if (ChangeEventRegistrations({&ofEnd, 1})) exit(100);
    }
    // Asked once at the start of a turn: the turn then writes either ten lines or the last line,
    // not a mixture.
    const bool ends = FindEventQueue(news)->Look(true).data;
    for (int32_t i = 0; i < 10 && !ends; i++) {
        if (!log->Write(std::to_string(gWritten[which]))) exit(101);
        // Counts after the write has succeeded, so the count equals the number of lines that the
        // files must contain.
        gWritten[which]++;
    }
    const int32_t count = gWritten[which];
    WriteDCOTransferData(program, 0, &count, kWriteFromDiagram, nullptr, nullptr, 0);
    if (!ends) return element->rAction ? kEndOfDiagram : -kDiagram;
    if (!log->Write("the end")) exit(101);
    // The application may go on to end when the event is done with, so the last line has to be
    // written before.
    FindEventQueue(news)->Done();
    return kEndOfDiagram;  // its files stay open
}

[[noreturn]] void RunUntilTheDisplayGoes(const std::string& path) {
    const TempFolder folder;
    gFolder = path;
    XServer server;
    setenv("DISPLAY", (":" + server.number).c_str(), 1);
    if (StartEngineCore(0, nullptr, nullptr)) exit(100);
    SavedMore more;
    more.terminals = {{GetInt32TDR(), true}};
    SaveVI<WritesLogs<0>>(folder, "0.vi", 1, nullptr, 0, true, true, more);
    // 0.vi is saved before runsWhereCalled is set and 1.vi after, so the two programs differ in
    // the threads they may run on.
    more.runsWhereCalled = true;
    SaveVI<WritesLogs<1>>(folder, "1.vi", 1, nullptr, 0, true, true, more);
    StopEngineCore();
    std::thread user([&server] {
        while (gWritten[0] < 300 || gWritten[1] < 300) ThSleep(1);
        server.Stop();
    });
    std::vector<std::string> words = {"/opt/lab/bench", "-pref", folder / "my.conf", folder / "0.vi", folder / "1.vi"};
    std::vector<char*> pointers;
    for (std::string& word : words) pointers.push_back(word.data());
    pointers.push_back(nullptr);
    const int32_t code = QXRTMain(words[0].c_str(), static_cast<int32_t>(words.size()), pointers.data());
    user.join();
    // The programs have ended when QXRTMain returns, so these are the final counts for the parent
    // to compare.
    for (int32_t i = 0; i < 2; i++) std::ofstream(path + "/" + std::to_string(i) + ".count") << gWritten[i];
    exit(code);
}

// For a count of 2 this is 0, 1 and "the end", a line each.
std::string LinesOf(int32_t count) {
    std::string lines;
    for (int32_t i = 0; i < count; i++) lines += std::to_string(i) + "\n";
    return lines + "the end\n";
}

TEST(LostDisplayTest, WhatProgramsHaveWrittenIsInTheirFiles) {
    // With the threadsafe style the child runs this test from its beginning, with a temporary
    // folder of its own. The variable gives it the parent's path, so that its files arrive where
    // the parent looks.
    constexpr char kFolder[] = "QXRT_TEST_FOLDER";  // the process with the programs starts this test anew
    const char* const given = getenv(kFolder);
    const TempFolder folder;
    const std::string path = given ? given : folder.Path().string();
    setenv(kFolder, path.c_str(), 1);
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(RunUntilTheDisplayGoes(path), testing::ExitedWithCode(1), "");
    unsetenv(kFolder);

    ASSERT_TRUE(StartXServer());
    // The child's engine has gone with it; reading the records takes a new one in this process.
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    for (const char* const name : {"0", "1"}) {
        const int32_t count = atoi(folder.Read(std::string(name) + ".count").c_str());
        EXPECT_LE(300, count);
        const std::string written = LinesOf(count);  // too long for a message
        EXPECT_TRUE(written == folder.Read(std::string(name) + ".txt"));
        Log log;
        EXPECT_TRUE(written == log.Read(folder / (std::string(name) + ".log")));
    }
    StopEngineCore();
}

}  // namespace
