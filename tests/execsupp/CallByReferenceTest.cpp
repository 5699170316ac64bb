/*
 * Prepares calls of a VI by reference and checks what ends up in the parameter tables. A test
 * makes a callee and a caller, initialises both and fills in `pristine`; Prepare then has
 * CBRPrepareCall derive `working` from it and note the outcome in the call record. The diagrams
 * end at once, as their code plays no part here.
 */
#include "execsupp/CallByReference.h"

#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "tdcore/TDCluster.h"

namespace {

int64_t Ends(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

// A node, and the VI that its reference means.
class CallByReferenceThreadTest : public ExecSystemThreadTest {
protected:
    // The calls get just the address of `head` and find the entries behind it, so `entries` must
    // follow it directly.
    struct Table {
        ParamTable head = {};
        ParamTable::Entry entries[4] = {};
    };
    CallByReferenceThreadTest() {
        Start();
        pristine.head.tag = ParamTable::kTag;
        pristine.head.callRecord = &record;
    }
    MgErr Prepare(LoadedVI& callee, LoadedVI& caller) {
        DataSpace* const space = callee.space.get();
        return CBRPrepareCall(7, &space, caller.Get(), &working.head, &pristine.head, nullptr, &copied, &unsliced, 0,
                              scratch, &crosses);
    }
    CallRecord record = {};
    Table pristine, working;
    uint32_t copied = 0, unsliced = 0;
    int32_t values[4] = {};
    void* scratch[4] = {&values[0], &values[1], &values[2], &values[3]};
    // Starts at a value that is neither true nor false, so that a 0 afterwards shows that the call
    // has set it.
    uint8_t crosses = 9;
};

TEST_F(CallByReferenceThreadTest, InputsThatAreNotWiredHaveTheValueOfTheControl) {
    LoadedVI callee(Ends, {{GetInt32TDR(), false}, {GetInt32TDR(), false}, {GetInt32TDR(), true}});
    LoadedVI caller(Ends);
    callee.Init();
    caller.Init();
    int32_t given = 5, result = 0;
    pristine.head.count = 3;
    pristine.entries[0].data = &given;
    // Marks the second input as not wired. Its working entry then points at the callee's own value
    // of that control and has the flag 0x40000000, while wired entries keep the pointers they were
    // given.
    pristine.entries[1].flags = 0x80000000;
    pristine.entries[2].data = &result;
    pristine.head.site.flags = kCallSiteWaits | 1;
    ASSERT_EQ(0, Prepare(callee, caller));
    EXPECT_EQ(0, crosses);
    EXPECT_EQ(&given, working.entries[0].data);
    EXPECT_EQ(CalleesValue(callee.Get(), 1), working.entries[1].data);
    EXPECT_EQ(0x40000000u, working.entries[1].flags);
    EXPECT_EQ(&result, working.entries[2].data);
    EXPECT_EQ(1u, pristine.head.site.flags);
    EXPECT_EQ(7u, record.viRef);

    DataSpace* const space = callee.space.get();
    // The count comes first, then the flags of each parameter. Clearing the output flag of the
    // third makes the list differ from the callee's pane, and the answer changes from 0 to 1.
    uint32_t expected[] = {3, 0, 0, kPtabOutput};
    uint8_t* words = reinterpret_cast<uint8_t*>(expected);
    EXPECT_EQ(0, CBRCheckConPaneFlags(&space, &words));
    expected[3] = 0;
    EXPECT_EQ(1, CBRCheckConPaneFlags(&space, &words));
}

TEST_F(CallByReferenceThreadTest, AVICannotCallWhatCallsIt) {
    LoadedVI callee(Ends), caller(Ends);
    callee.Init();
    caller.Init();
    EXPECT_EQ(1042, Prepare(caller, caller));
    // Makes the callee the caller's caller, so that the call would close a circle. The search has
    // to follow this link, not just compare the two VIs as in the case above.
    caller->caller = &callee->entryQE;
    EXPECT_EQ(1042, Prepare(callee, caller));
    EXPECT_EQ(1042, record.status);
    caller->caller = nullptr;
    EXPECT_EQ(0, Prepare(callee, caller));
}

TEST_F(CallByReferenceThreadTest, AnOutputMayUseTheMemoryOfItsInput) {
    LoadedVI callee(Ends, {{GetInt32TDR(), false}, {GetInt32TDR(), true}}), caller(Ends);
    const TDImpPtr pane = MakeEmptyFunctionTD();
    for (const uint32_t flags : {0u, kPtabOutput | kPtabInPlace | 0u}) {
        ASSERT_EQ(0, pane.AppendEltTD(GetInt32TDR()));
        ASSERT_EQ(0, AppendFunctionPtabEntry(pane, flags));
    }
    callee.vi.Settings().conPaneType = pane.Canonical();
    callee.Init();
    caller.Init();
    pristine.head.count = 2;
    pristine.entries[0].flags = 0x80000000;  // not wired
    ASSERT_EQ(0, Prepare(callee, caller));
    // The input is not wired and the output was given no data, so both end up in the second
    // scratch value, the one of the output.
    EXPECT_EQ(&values[1], working.entries[0].data);
    EXPECT_EQ(&values[1], working.entries[1].data);
    EXPECT_EQ(2u, copied);
}

}  // namespace
