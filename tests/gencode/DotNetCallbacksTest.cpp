/*
 * Checks that the .NET routines in slots 0 to 4, 6 and 7 answer with error 53, and that the same
 * code lands in an error cluster together with a source text that keeps the earlier one at its
 * end.
 */
#include "Texts.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "gencode/CallbackModules.h"
#include "qxrt/DotNet.h"

namespace {

TEST(DotNetCallbacksTest, NodesSayThatThereIsNone) {
    const gencode::ICallbackModule* const module = gencode::GetDotNetCallbacks();
    EXPECT_EQ(33, module->GetModuleID());
    using Node = MgErr (*)();
    for (const int16_t index : {0, 1, 2, 3, 4, 6, 7})
        EXPECT_EQ(53, reinterpret_cast<Node>(module->GetRoutine(index))());
    EXPECT_EQ(nullptr, module->GetRoutine(8));
    ErrorCluster cluster{0, 0, nullptr};
    LongText source("more");
    // The cluster only borrows the handle. The call may put another in its place, so it is stored
    // back before the text is read.
    cluster.source = source.Get();
    EXPECT_EQ(0, DotNetSetErrorIOClust(&cluster, 1, 53, 0, nullptr, 0));
    *source.Var() = cluster.source;
    EXPECT_EQ(1, cluster.status);
    EXPECT_EQ(53, cluster.code);
    EXPECT_TRUE(source.Str().ends_with(" more")) << source.Str();
}

}  // namespace
