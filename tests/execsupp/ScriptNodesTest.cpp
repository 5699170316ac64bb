/*
 * Runs script nodes against a server library and checks the values, error codes and error texts
 * that come back, and which server names are refused. The fixture builds a small program with two
 * numbers as inputs, one as output and a string for the script. A run needs a server created and
 * then initialised; cleaning up the node comes before removing the server.
 */
#include "execsupp/ScriptNodes.h"

#include "TempFolder.h"
#include "Texts.h"
#include "archives/PseudoPaths.h"
#include "execsupp/qxerrors.h"
#include "execsys/LoadedVI.h"
#include "linker/LinkIds.h"
#include "linker/ScriptLinks.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/Values.h"
#include "typedesc/Table.h"

namespace {

// A node with two inputs and an output, whose server is a library of the tests.
class ScriptNodesTest : public testing::Test {
protected:
    ScriptNodesTest() {
        MGSetAppPath((BuiltFolder() + "qxrt").c_str());  // with the texts of errors
        EXPECT_EQ(0, GetQXErrorsService()->Acquire());
        const std::string libraries = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests";
        // Points the folder of script servers at the tests folder beside the executable, so that
        // "adder" is found there.
        const std::string map = m_folder.Write("map", "<resource>/script==>" + libraries + "\n");
        EXPECT_EQ(0, ReadPseudoPathRemapFile(PathRef(map, PathRefFormatUnix())));
        node.tag = ScriptNodeTable::kTag;
        node.terminalCount = 3;
        ScriptTerminal* const terminals = node.terminals;
        // The output is called "a" like the first input, so a name alone doesn't tell which
        // terminal is meant.
        for (int32_t i = 0; i < 3; i++) {
            const uint32_t item = ValueItem(i);
            terminals[i] = {program.types.Offset(item), item, i == 1 ? "b" : "a", i == 2, 0};
        }
        // The script takes the place a fourth terminal would have, after 0 to 2.
        node.script = program.types.Offset(ValueItem(3));
        Value(0) = 30;
        Value(1) = 12;
    }
    ~ScriptNodesTest() override {
        SetErrorIOClust(&error, 0, 0, 0, nullptr, nullptr, 0);
        ClearPseudoPathCaches();
        GetQXErrorsService()->Release();
        MGSetAppPath(nullptr);
    }
    static uint32_t ValueItem(int32_t terminal) {  // a terminal has four
        return LoadedVI::kOwnNumber + 2 + 4 * static_cast<uint32_t>(terminal);
    }
    int32_t& Value(int32_t terminal) {
        return *reinterpret_cast<int32_t*>(reinterpret_cast<uint8_t*>(program.Get()) +
                                           (&node.terminals[0] + terminal)->data);
    }
    // Lends the text to the program for one run. The place is set to null afterwards because text
    // frees its handle on return, and the program must not keep it.
    MgErr Run(const char* script) {
        const LongText text(script);
        auto* const place = reinterpret_cast<LStrHandle*>(reinterpret_cast<uint8_t*>(program.Get()) + node.script);
        *place = text.Get();
        const MgErr err = ScriptNodeExec(program.Get(), &node, &error, 0);
        *place = nullptr;
        return err;
    }

    const StartTypes m_types;
    const TempFolder m_folder;
    LoadedVI program{nullptr,
                     {{GetInt32TDR(), false}, {GetInt32TDR(), false}, {GetInt32TDR(), true}, {GetStringTDR(), false}}};
    // Gives the table room for three terminals: those after the first lie in more, so more[0] is
    // terminal 1, the input "b".
    struct : ScriptNodeTable {
        ScriptTerminal more[2];
    } node = {};
    ErrorCluster error = {};
};

TEST_F(ScriptNodesTest, AServerRunsTheText) {
    EXPECT_EQ(1053, Run(""));
    MgErr err = -1;
    node.server = ScriptDLLObj::Create(&err, LinkId("adder", 0, nullptr), nullptr);
    ASSERT_EQ(0, err);
    // A server that is created but not yet initialised gives another error than none at all.
    EXPECT_EQ(1046, Run(""));
    ScriptNodeInitServer(&node);
    EXPECT_EQ(0, Run("a+b"));
    EXPECT_EQ(42, Value(2));

    EXPECT_EQ(1050, Run("fail"));
    EXPECT_EQ(1050, error.code);
    // The server's text holds "%s%n", which must come out as it stands and not be taken for a
    // format.
    EXPECT_NE(std::string::npos, StrOf(error.source).find("line 3, column 42. Server:\"%s%n\"")) << StrOf(error.source);
    // The inputs now add up to 0 instead of 42, and the error names no line.
    Value(0) = -12;
    EXPECT_EQ(1050, Run("fail"));
    EXPECT_EQ(std::string::npos, StrOf(error.source).find("line")) << "it doesn't say where";
    node.more[0].name = "refused";
    EXPECT_EQ(1047, Run(""));
    EXPECT_NE(std::string::npos, StrOf(error.source).find("\"refused\"")) << StrOf(error.source);
    ScriptNodeCleanup(&node);
    EXPECT_EQ(0u, node.instance);
    node.server->Remove();
}

TEST_F(ScriptNodesTest, OnlyTheFolderHasServers) {
    // The first name leads back to the very folder where adder lies, and is refused all the same.
    for (const char* name : {"../tests/adder", "..", "none"}) {
        // Starts as 0, so the error must come from the call.
        MgErr err = 0;
        EXPECT_EQ(nullptr, ScriptDLLObj::Create(&err, LinkId(name, 0, nullptr), nullptr));
        EXPECT_EQ(kErrNotFound, err) << name;
    }
}

}  // namespace
