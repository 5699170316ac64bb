/*
 * Checks the reports on clones and on memory for debugging, using three programs that call each
 * other. Each is initialised, entered into the test set and given clones; then both files are
 * written and read back. The clones must exist until the reports are taken, so they are disposed
 * of last.
 */
#include "debugger/MemoryReports.h"

#include <filesystem>
#include <fstream>
#include <iterator>

#include "execsys/NodesOfPrograms.h"
#include "mgcore/FileLoc.h"
#include "server/CalledVIs.h"
#include "server/InternalStats.h"

namespace {

using MemoryReportsThreadTest = CallsThreadTest;

// Removes the file after reading, so a report can be taken once only.
std::string TakeText(const std::string& path) {
    std::ifstream file(path);
    const std::string text((std::istreambuf_iterator<char>(file)), {});
    std::filesystem::remove(path);
    return text;
}

TEST_F(MemoryReportsThreadTest, TellWhoCallsClonesAndWhatDebuggersTake) {
    LoadedVI callee(Twice, {}, {}, viCallsRunInClones, "callee.vi", *context),
        middle(Twice, {}, {&callee}, viCallsRunInClones, "middle.vi", *context),
        top(Twice, {}, {&middle}, {}, "top.vi", *context);
    // Only the callee gets debugging data, so the size looked for below is its own.
    MakeDebuggable(callee, 3);
    for (LoadedVI* const program : {&callee, &middle, &top}) {
        program->Init();
        ASSERT_EQ(0, TestSetInsert(program->vi));
        ASSERT_EQ(0, program->vi.Program()->CreateClones());
    }
    const std::string name = WriteContextContentsFile(*QXContext::Find(*context), "Now", true, 0);
    const std::unique_ptr<FileLoc> place(NewFileLoc(kFileLocLog, name.c_str(), false));
    const std::string clones = TakeText(place->GetPath()), sizes = TakeText(WriteDSStatsFile());
    // The clones form a chain: number 2 is called by number 1, which has caller 0.
    for (const char* const line : {"cloneNumber    1 , callerCloneNumber    0 , callNodeID   -1 \n",
                                   "cloneNumber    2 , callerCloneNumber    1 , callNodeID   -1 \n"})
        EXPECT_NE(std::string::npos, clones.find(line)) << clones;
    const size_t row = sizes.find("\t\tcallee.vi\t");
    ASSERT_NE(std::string::npos, row);
    // The row is cut at its line end, so that a 16 of another program can't match.
    EXPECT_NE(std::string::npos, sizes.substr(row, sizes.find('\n', row) - row).find("\t16\t0\t")) << sizes;
    const std::string stats = VIPrintInternalStats(callee.vi, R"({"ds_size_info": true})");
    EXPECT_NE(std::string::npos, stats.find("\"ds_hilite_table_size\": 16")) << stats;
    for (LoadedVI* const program : {&top, &middle, &callee}) {
        program->vi.Program()->DisposeClones();
        TestSetRemove(program->vi);
    }
}

}  // namespace
