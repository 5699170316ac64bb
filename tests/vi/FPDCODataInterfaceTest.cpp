/*
 * Checks that the values of a VI's controls live in a table of the VI, which its panel only
 * shares. The fixture writes defaults into the program's data and then fills the table from them.
 * Loading a panel connects its controls to the table's records, so a change made through a control
 * is still there when the panel is unloaded and loaded again. Further tests cover clones, shared
 * defaults, controls whose type doesn't fit, and the moving of records.
 */
#include "vi/FPDCODataInterface.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "execsupp/TextResults.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "heapobjs/FPDCO.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOfVI.h"
#include "vi/Clones.h"

namespace {

template <class T>
T& As(void* data) {
    return *static_cast<T*>(data);
}
// Controls are found by their heap UID: index 0 has 10, index 1 has 20.
FPDCO* Controller(const VirtualInstrument& vi, int32_t index) {
    return static_cast<FPDCO*>(HeapUIDToObj(vi.GetFPHeap(), uint32_t(10 * index + 10)));
}

// A VI that was saved with a number, 42, and a text.
class FPDCODataInterfaceThreadTest : public ExecSystemThreadTest {
protected:
    FPDCODataInterfaceThreadTest() {
        EXPECT_EQ(0, NewTypeManager());
        Start();
        // The diagram ends at once, so the values change only where a test changes them.
        program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t) -> int64_t { return kEndOfDiagram; },
                                             std::vector<Terminal>{{GetInt32TDR(), true}, {GetStringTDR(), false}});
        program->Init();
        SetPanelTypes(program->vi, {GetInt32TDR(), GetStringTDR()});
        DSHeader* const header = program->Get();
        As<int32_t>(DCODefaultData(header, *GetFPDCOInfo(header, 0))) = 42;
        As<LStrHandle>(DCODefaultData(header, *GetFPDCOInfo(header, 1))) = LongText("saved").Release();
        // Comes after both defaults are written, because the table takes its values from them.
        EXPECT_EQ(0, program->vi.FPData().Init(program->vi));
    }
    // The program has to go while the type manager still exists. Left to the member's own
    // destructor, it would go only after this body, when both have been shut down.
    ~FPDCODataInterfaceThreadTest() override {
        program.reset();
        FinishExec();
        DisposeTypeManager();
    }
    std::unique_ptr<LoadedVI> program;
};

TEST_F(FPDCODataInterfaceThreadTest, AVIHasTheValuesOfItsPanelBeforeThatIsLoadedAndAfterItHasGone) {
    FPDCODataInterface& table = program->vi.FPData();
    EXPECT_TRUE(table.IsUpToDate());
    ASSERT_EQ(2, table.GetCount());
    EXPECT_EQ(42, As<int32_t>(table.GetDefaultDataPtr(0)));
    EXPECT_EQ("saved", TextOf(As<LStrHandle>(table.GetOperateDataPtr(1))));
    double number = 7;
    // The value is converted to the type of the control: the double 7 is read back below as an
    // int32.
    EXPECT_EQ(0, table.SetOperateDataPtr(0, {GetFloat64TDR(), &number}));

    LoadPanelOf(program->vi, 2);
    EXPECT_EQ(table.GetDCORecord(0), Controller(program->vi, 0)->data);
    EXPECT_EQ(7, As<int32_t>(Controller(program->vi, 0)->DataPtr(nullptr, 0)));
    As<int32_t>(Controller(program->vi, 0)->DataPtr(nullptr, 0)) = 8;
    // Drops the panel with its controls. The 8 written through a control survives in the table's
    // record, which the next panel gets.
    EXPECT_EQ(0, program->vi.SetFPHeap(nullptr));
    LoadPanelOf(program->vi, 2);
    EXPECT_EQ(8, As<int32_t>(Controller(program->vi, 0)->DataPtr(nullptr, 0)));
    // The last argument picks the value: 0 gave the current 8 above, 1 gives the default, still
    // 42.
    EXPECT_EQ(42, As<int32_t>(Controller(program->vi, 0)->DataPtr(nullptr, 1)));
}

TEST_F(FPDCODataInterfaceThreadTest, ACloneHasValuesOfItsOwn) {
    LoadPanelOf(program->vi, 2);
    const std::unique_ptr<VirtualInstrument> clone(program->vi.Clone(1));
    ASSERT_EQ(0, LoadPanelHeap(*clone));
    EXPECT_EQ(clone->FPData().GetDCORecord(1), Controller(*clone, 1)->data);
    // Writing 8 in the clone must leave the 42 of the original alone, so the two can't share a
    // record.
    As<int32_t>(Controller(*clone, 0)->DataPtr(nullptr, 0)) = 8;
    EXPECT_EQ(42, As<int32_t>(Controller(program->vi, 0)->DataPtr(nullptr, 0)));
    EXPECT_EQ("saved", TextOf(As<LStrHandle>(Controller(*clone, 1)->DataPtr(nullptr, 0))));
}

TEST_F(FPDCODataInterfaceThreadTest, AnInstanceBeginsWithWhatWasSaved) {
    // Changes only the live data of the original. The new clone must still read 42, which was
    // saved, and not 5.
    As<int32_t>(DCODefaultData(program->Get(), *GetFPDCOInfo(program->Get(), 0))) = 5;  // as a run leaves it
    MgErr err = -1;
    const VirtualInstrument* const clone = program->vi.Program()->NewClone(&err, {program->vi.Identity(), 0, 1});
    ASSERT_EQ(0, err);
    int32_t number = 0;
    EXPECT_EQ(0, ReadDCOTransferData(ProgramOf(clone), 0, &number, kReadForDiagram, nullptr, nullptr));
    EXPECT_EQ(42, number);
}

TEST_F(FPDCODataInterfaceThreadTest, ADefaultValueLivesAsLongAsSomebodySharesIt) {
    FPDCODataInterface& table = program->vi.FPData();
    FPDCOData* const copy = FPDCOData::NewCopy(*table.GetDCORecord(1), true);
    ASSERT_TRUE(copy);
    // The copy points to the very same default rather than to a duplicate, and has no current
    // value. The text must therefore outlive the table's records, which go next.
    EXPECT_EQ(table.GetDefaultDataPtr(1), copy->defaultValue.data);
    EXPECT_FALSE(copy->operate.GetHandle());
    table.RemoveAll();
    EXPECT_EQ("saved", TextOf(As<LStrHandle>(copy->defaultValue.data)));
    copy->Release();
}

// A damaged panel could say anything.
TEST_F(FPDCODataInterfaceThreadTest, AControlOfAnotherTypeDoesNotTouchTheProgramsValue) {
    uint32_t index;
    // The panel now calls its first control a text, while the program still holds a number for it.
    EXPECT_EQ(0, gTypeManager->SetType({&program->vi.Settings(), kPanelHeap}, 1, GetStringTDR()));
    EXPECT_EQ(0, gTypeManager->AddType(program->vi.Settings(), GetInt32TDR(), &index));
    DebugCapture messages;
    LoadPanelOf(program->vi, 2);
    EXPECT_FALSE(messages.Messages().empty());
    // The control gets neither the table's record nor any data, since using an int32 as a string
    // handle would follow a number as a pointer.
    EXPECT_NE(program->vi.FPData().GetDCORecord(0), Controller(program->vi, 0)->data);
    EXPECT_FALSE(Controller(program->vi, 0)->DataPtr(nullptr, 0));
}

TEST_F(FPDCODataInterfaceThreadTest, RecordsMoveWithTheListOfControls) {
    FPDCODataInterface& table = program->vi.FPData();
    FPDCOData *const first = table.GetDCORecord(0), *const second = table.GetDCORecord(1);
    FPDCOData* const added = FPDCOData::New(GetInt32TDR());
    // The list is now first, added, second. Index 5 lies beyond its end and is refused below,
    // whereas AddDCO at 4 lengthens the list to five and leaves index 3 empty.
    EXPECT_EQ(0, table.InsertDCO(1, added));
    EXPECT_FALSE(table.IsUpToDate());
    DebugCapture messages;
    EXPECT_EQ(1, table.InsertDCO(5, added));
    EXPECT_EQ(0, table.AddDCO(4, added));
    ASSERT_EQ(5, table.GetCount());
    EXPECT_EQ(first, table.GetDCORecord(0));
    EXPECT_EQ(second, table.GetDCORecord(2));
    EXPECT_FALSE(table.GetDCORecord(3));
    // Everything moves down by one: added, second, an empty place, added. Index 4 is now outside,
    // and gives null as -1 does.
    table.RemoveDCO(0);
    EXPECT_EQ(added, table.GetDCORecord(0));
    EXPECT_EQ(added, table.GetDCORecord(3));
    EXPECT_FALSE(table.GetDCORecord(-1));
    EXPECT_FALSE(table.GetDCORecord(4));
    // Gives up the test's own reference, the one that came from New.
    added->Release();
}

}  // namespace
