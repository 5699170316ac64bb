#include "execsys/PanelTransfer.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "Texts.h"
#include "execsys/DataSpace.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"

namespace {

// A program with two controls: a number, and a text that is copied as strings are.
class PanelTransferTest : public testing::Test, public IFrontPanelExec {
protected:
    enum { kNumber, kText };
    PanelTransferTest() {
        Add(GetVoidTDR());
        const TDImpPtr state = (MakeClusterTD() << GetUInt64TDR() << GetUInt64TDR() << GetUInt64TDR()).Canonical();
        const uint32_t buffers[] = {Add((MakeClusterTD() << state << GetInt32TDR()).Canonical()),
                                    Add((MakeClusterTD() << state << GetStringTDR()).Canonical())};
        const uint32_t table = Add(GetUInt32TDR());
        for (size_t i = 1; i < 2 * sizeof(FPDCOInfo) / 4; i++) Add(GetUInt32TDR());
        MgErr err = -1;
        space = DataSpace::Create(&err, nullptr, &types, nullptr);
        EXPECT_EQ(0, err);
        program = space->Header();
        program->nDCOs = 2;
        program->dcoTableOffset = static_cast<int32_t>(types.Offset(table));
        for (int16_t i : {kNumber, kText}) {
            FPDCOInfo* const control = GetFPDCOInfo(program, i);
            control->index = i;
            control->bufItem = buffers[i];
            control->dataItem = control->secondItem = DSTM::kNoValue;
            control->copyProcIdx = i == kNumber ? 3 : 7;
        }
        EXPECT_EQ(0, InitPanelTransfer(program));
        program->tracksPanelTransfer = program->panelFollowsCalls = program->showsWrites = 1;
        SetFrontPanelExec(this);
    }
    ~PanelTransferTest() override {
        SetFrontPanelExec(nullptr);
        DisposePanelTransfer(program);
    }
    uint32_t Add(const TDImpPtr& type) {
        uint32_t index = 0;
        EXPECT_EQ(0, types.AddTD(type, 0, &index));
        return index;
    }
    MgErr Write(int32_t value, int32_t mode) {
        return WriteDCOTransferData(program, kNumber, &value, mode, nullptr, nullptr, false);
    }
    int32_t Read(int32_t mode) {  // -1: there was nothing
        int32_t value = -1;
        EXPECT_EQ(0, ReadDCOTransferData(program, kNumber, &value, mode, nullptr, nullptr));
        return value;
    }
    MgErr ScheduleDisplayUpdate(DSHeader*, int32_t) override { return updates++, kErrNone; }
    MgErr UpdateForCall(DSHeader*, QE*) override { return kErrNotSupported; }
    void ShowForCall(DSHeader*, uint8_t) override {}
    void CallEnded(DSHeader*, uint8_t) override {}

    DSTM types;
    std::unique_ptr<DataSpace> space;
    DSHeader* program = nullptr;
    int updates = 0;
};

TEST_F(PanelTransferTest, EachSideReadsWhatTheOtherWroteOnce) {
    EXPECT_EQ(0, Write(5, kWriteFromPanel));
    EXPECT_EQ(-1, Read(kReadForPanel));
    EXPECT_EQ(5, Read(kReadForDiagram));
    EXPECT_EQ(-1, Read(kReadForDiagram));
    EXPECT_EQ(0, Write(6, kWriteFromDiagram));
    EXPECT_EQ(0, Write(7, kWriteFromDiagram));
    EXPECT_EQ(-1, Read(kReadForDiagram));
    EXPECT_EQ(7, Read(kReadForPanel));
    EXPECT_EQ(-1, Read(kReadForPanel));
    EXPECT_EQ(7, Read(kReadAlways));
    EXPECT_EQ(1, updates);  // the second value came before the panel had read the first
}

TEST_F(PanelTransferTest, CallsThatShowNothingWriteOnlyWhenTheyMust) {
    program->showsWrites = 0;
    EXPECT_EQ(0, Write(5, kWriteFromDiagram));
    EXPECT_EQ(0, Read(kReadAlways));
    EXPECT_EQ(0, Write(5, kWriteFromDiagramAlways));
    EXPECT_EQ(-1, Read(kReadForDiagram));
    EXPECT_EQ(5, Read(kReadForPanel));
}

TEST_F(PanelTransferTest, UnchangedValuesAreNotShownAgain) {
    GetFPDCOInfo(program, kNumber)->compareFirst = 1;
    Write(5, kWriteForBoth);
    EXPECT_EQ(5, Read(kReadForPanel));
    EXPECT_EQ(5, Read(kReadForDiagram));
    EXPECT_EQ(0, Write(5, kWriteForBoth));
    EXPECT_EQ(1, updates);
    EXPECT_EQ(-1, Read(kReadForPanel));
    EXPECT_EQ(5, Read(kReadForDiagram));
}

TEST_F(PanelTransferTest, FlatValuesWaitUntilThePanelFollows) {
    int32_t value = 8, read = 0;
    program->tracksPanelTransfer = 0;
    EXPECT_EQ(0, WriteFlatTransferData(program, kNumber, &value, nullptr, nullptr));
    EXPECT_EQ(0, updates);
    program->tracksPanelTransfer = 1;
    value = 9;
    EXPECT_EQ(0, WriteFlatTransferData(program, kNumber, &value, nullptr, nullptr));
    EXPECT_EQ(1, updates);
    EXPECT_EQ(0, ReadFlatTransferData(program, kNumber, &read, nullptr, nullptr));
    EXPECT_EQ(9, read);
}

TEST_F(PanelTransferTest, GlobalsTellTheirCodeBeforeTheyChange) {
    static int32_t before;
    void (*const hook)(DSHeader*, const void*) = [](DSHeader* header, const void*) {
        ReadDCOTransferData(header, kNumber, &before, kReadAlways, nullptr, nullptr);
    };
    program->codeBlock = reinterpret_cast<uint8_t*>(hook) - 16;
    GetFPDCOInfo(program, kNumber)->preWriteHook = 16;
    Write(5, kWriteForBoth);
    const int32_t value = 6;
    EXPECT_EQ(0, WriteQXGlobal(program, kNumber, &value, nullptr, nullptr));
    EXPECT_EQ(5, before);
    EXPECT_EQ(6, Read(kReadForDiagram));
    EXPECT_EQ(6, Read(kReadForPanel));
}

TEST_F(PanelTransferTest, TextsAreCopied) {
    LongText text("of the panel"), read;
    EXPECT_EQ(0, WriteDCOTransferData(program, kText, text.Var(), kWriteFromPanel, nullptr, nullptr, false));
    (*text)->str[0] = 'X';
    EXPECT_EQ(0, ReadDCOTransferData(program, kText, read.Var(), kReadForDiagram, nullptr, nullptr));
    EXPECT_EQ("of the panel", read.Str());
}

TEST_F(PanelTransferTest, FlatHandlesKeepToTheirRoom) {
    program->tracksPanelTransfer = 0;
    GetFPDCOInfo(program, kText)->eltSize = 1;
    const auto write = [this](LongText& text, int32_t size) {
        return WriteFlatHandleTransferData(program, kText, text.UVar(), nullptr, nullptr, size);
    };
    const auto read = [this](LongText& text, int32_t size) {
        return ReadFlatHandleTransferData(program, kText, text.UVar(), nullptr, nullptr, size);
    };
    LongText text("eight by"), out, none, shorter("four"), longer("longer than that");
    EXPECT_EQ(0, write(text, 0));
    EXPECT_EQ(0, read(out, 0));
    EXPECT_EQ("eight by", out.Str());
    EXPECT_EQ(0, write(shorter, 12));
    EXPECT_EQ(0, read(out, 12));
    EXPECT_EQ("four", out.Str());
    DebugCapture messages;
    EXPECT_EQ(1, write(longer, 12));
    EXPECT_EQ(1, write(longer, 100));  // the buffer has less room than the caller says
    EXPECT_TRUE(messages.Has(3, "bad handle size in WriteFlatHandleTransferData()"));
    EXPECT_EQ(0, write(none, 0));
    EXPECT_EQ(0, read(out, 0));
    EXPECT_EQ("", out.Str());
}

TEST_F(PanelTransferTest, RefusesWhatTheTableCannotMean) {
    DebugCapture messages;
    EXPECT_EQ(0, WriteDCOTransferData(program, 2, nullptr, kWriteForBoth, nullptr, nullptr, false));
    GetFPDCOInfo(program, kNumber)->copyProcIdx = 18;
    EXPECT_EQ(1, Write(5, kWriteForBoth));
    EXPECT_TRUE(messages.Has(3, "copyProcIdx is out of range fpe->copyProcIdx:18"));
    EXPECT_EQ(0, *reinterpret_cast<int32_t*>(space->Value(1) + sizeof(TransferBuffer)));
    DisposePanelTransfer(program);
    GetFPDCOInfo(program, kText)->index = 7;
    EXPECT_EQ(1, InitPanelTransfer(program));
    EXPECT_EQ(nullptr, GetFPDCOInfo(program, kNumber));
}

// A damaged file can name a way of copying that leaves a text to both copies.
TEST_F(PanelTransferTest, ValuesAreCopiedByTheirTypeWhenTheTableIsWrong) {
    constexpr uint8_t kEightBytes = 4, kWhole = 6, kAsText = 7, kFlatArray = 9;
    for (const uint8_t copy : {kEightBytes, kWhole, kFlatArray}) {
        DisposePanelTransfer(program);
        GetFPDCOInfo(program, kText)->copyProcIdx = copy;
        GetFPDCOInfo(program, kNumber)->copyProcIdx = copy == kWhole ? kAsText : copy;
        ASSERT_EQ(0, InitPanelTransfer(program));
        LongText text("a text of the program"), out;
        EXPECT_EQ(0, WriteDCOTransferData(program, kText, text.Var(), kWriteForBoth, nullptr, nullptr, false));
        EXPECT_EQ(0, ReadDCOTransferData(program, kText, out.Var(), kReadAlways, nullptr, nullptr));
        EXPECT_EQ("a text of the program", out.Str());
        EXPECT_EQ(0, Write(5, kWriteForBoth));
        EXPECT_EQ(5, Read(kReadAlways));
    }
}

}  // namespace
