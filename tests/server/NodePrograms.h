// A program with one node that others carry out for it, and two Booleans on its panel.
#pragma once
#include "actions/RunningPanel.h"
#include "context/Contexts.h"
#include "controls/Boolean.h"
#include "execsys/CleanupProcs.h"
#include "heapobjs/MultiCosmetic.h"
#include "qxrt/PostedProcedures.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"

// The diagram posts one block to a procedure and sleeps until the occurrence of that block wakes
// it. A test calls SetNode, then RunProgram, and EndNode before it sets another block. The block
// and the procedure are static, so there is one such node at a time.
class NodeProgramTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        ASSERT_EQ(0, InitCleanupProcManager());
        table = std::make_unique<OpenTable>();
        ASSERT_EQ(0, table->Error());
        GetObjInfoTableIdx();
        context = std::make_unique<TestContext>();
        const std::vector<Terminal> terminals(2, {GetBooleanTDR(), false});
        program =
            std::make_unique<LoadedVI>(Diagram, terminals, std::vector<LoadedVI*>{}, VIFlags{}, "Test.vi", *context);
        program->Init();
        SuperCluster* const panel = MakeFullPanel(program->vi);
        // The first goes from 5 to 25 and the second from 35 to 55, so they don't overlap.
        for (int16_t i = 0; i < 2; i++) {
            const Rect place = {int16_t(30 * i + 5), 10, int16_t(30 * i + 25), 60};
            booleans[i] = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
            AddPart<MultiCosmetic>(booleans[i], kMultiCosmeticClass, kButtonPart, place);
        }
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
    }
    // Undoes SetUp backwards: the VI goes before the context it lives in, and the table after
    // both.
    void TearDown() override {
        program.reset();
        context.reset();
        DisposeObjInfoTableIdx();
        table.reset();
        DisposeCleanupProcManager();
        PanelProgramsTest::TearDown();
    }
    // The node's block, and which procedure carries it out. The block outlives the program's run.
    void SetNode(PostedProcBlock* posted, int32_t procedure) {
        gPosted = posted;
        gProcedure = procedure;
        posted->caller = &program->Get()->entryQE;
        posted->done = AllocOccur();
        // When the occurrence fires, the handler puts the sleeping element of the program back
        // into the run queue.
        posted->waitHandler = AllocOccurHdlr(
            posted->done, [](void* element) { EnQRunQ(static_cast<QE*>(element)); }, posted->caller);
    }
    static void EndNode() {
        DeallocOccurHdlr(gPosted->waitHandler);
        DeallocOccur(gPosted->done);
    }
    void RunProgram() {
        ASSERT_EQ(0, program->vi.Execution().Go());
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    }

    StdBool* booleans[2] = {};
    std::unique_ptr<OpenTable> table;
    std::unique_ptr<TestContext> context;

private:
    // The first entry posts the block and returns 0 to sleep if the post succeeds, or goes on to
    // kWhenDone if it doesn't. The second entry removes the cleanup procedure and ends the
    // diagram.
    static int64_t Diagram(DSHeader* header, QE* element, int64_t state) {
        constexpr int64_t kWhenDone = kDiagram + 1;
        if (state == kWhenDone) {
            RTSetCleanupProc(nullptr, nullptr, kCleanOnClumpAbort);
            return kEndOfDiagram;
        }
        // This is set before the post, because the block may be done, and the element queued
        // again, before the post returns.
        element->resumeState = kWhenDone;
        // An abort fires the handler by hand; otherwise the element would sleep on.
        const CleanupProc goOn = [](void* handler) {
            FireOccurHdlr(static_cast<MagicCookie>(reinterpret_cast<uintptr_t>(handler)));
        };
        RTSetCleanupProc(goOn, reinterpret_cast<void*>(uintptr_t{gPosted->waitHandler}), kCleanOnClumpAbort);
        return ExecPostedProcRecPost(header, gPosted, gProcedure, 0) ? 0 : kWhenDone;
    }
    inline static PostedProcBlock* gPosted;
    inline static int32_t gProcedure;
};
