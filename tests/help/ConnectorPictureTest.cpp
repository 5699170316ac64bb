/*
 * Checks the layout of the picture that context help draws for a VI's connector, and the terminal
 * cells behind it. Load must run before Make, because Make draws the VI of the program that Load
 * creates. Two tests also write a front panel as a heap stream and load it into the VI, so that
 * the cells come from a saved connector pane, sound in one and damaged in the other. The last test
 * needs no VI and turns a pattern by itself.
 */
#include "help/ConnectorPicture.h"

#include "AppTexts.h"
#include "actions/RunningPanel.h"
#include "heapobjs/PropCall.h"
#include "panel/PanelOfVI.h"
#include "qxrt/Images.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFunction.h"

namespace {

class ConnectorPictureThreadTest : public PanelProgramsTest {
protected:
    void Load(const std::vector<Terminal>& terminals) {
        program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; }, terminals);
    }
    ConnectorPicture Make(int32_t mostWidth = -1) {
        ConnectorPicture picture;
        ConnectorPictureOptions options;
        options.mostWidth = mostWidth;
        EXPECT_EQ(0, CreateVIContextHelpImage(program->vi, options, &picture));
        // The image is given back here, so callers may use the positions in the returned picture
        // but not its image.
        IRelease(picture.image);
        return picture;
    }
    const AppTexts texts;
};

TEST_F(ConnectorPictureThreadTest, EachTerminalHasItsNameBesideTheIcon) {
    std::vector<Terminal> terminals;
    for (int i = 0; i < 9; i++) terminals.push_back({Named(GetInt32TDR(), "a number that goes in"), false});
    terminals.push_back({Named(GetStringTDR(), "a name that is longer than forty characters, by far"), true});
    terminals.push_back({Named(MakeArrayTD(1, GetStringTDR()), "texts"), true});
    terminals.push_back({GetVoidTDR(), true});
    Load(terminals);
    const ConnectorPicture picture = Make();
    ASSERT_EQ(11u, picture.terminals.size()) << "the last one is not used";
    for (const PictureTerminal& one : picture.terminals) {
        SCOPED_TRACE(one.index);
        // Comparing with isOutput checks both directions: an output's label starts right of the 32
        // wide icon, and an input's label doesn't.
        EXPECT_EQ(one.isOutput, one.label.left > picture.icon.h + 32);
        EXPECT_EQ(!one.isOutput, one.label.right < picture.icon.h);
        EXPECT_GE(one.label.left, 0);
        EXPECT_GE(one.label.top, 0);
        for (const PictureTerminal& other : picture.terminals) {
            Rect both;
            EXPECT_FALSE(&other != &one && DSectRect(&one.label, &other.label, &both)) << "over " << other.index;
        }
    }
    const auto widthOf = [](const ConnectorPicture& made) {
        int32_t right = 0;
        for (const PictureTerminal& one : made.terminals) right = std::max<int32_t>(right, one.label.right);
        return right;
    };
    // Terminal 9 is the first output and comes after the nine inputs, hence the number 10.
    const ConnectorPicture narrow = Make(120);
    EXPECT_EQ(10, narrow.terminals[9].number) << "behind the inputs";
    EXPECT_LT(widthOf(narrow), widthOf(picture) / 2);
}

TEST_F(ConnectorPictureThreadTest, APanelSaysWhereItsTerminalsLie) {
    Load({{GetInt32TDR(), false}, {GetInt32TDR(), true}});
    SetPanelTypes(program->vi, {GetInt32TDR()});
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Object(SaveTag("conPane"), kConnectorPaneClass, 5).Int(SaveTag("conId"), 4801);
    out.Array(SaveTag("cons"), 2);
    for (int i = 0; i < 2; i++) {
        out.Open(kArrayElementTag, {{kClassAttribute, 500}});
        // Only the first terminal refers to a control, by the number 10 of an object that is
        // written further down, so the reference comes before its target. The second stays
        // unconnected.
        if (!i) out.Reference(0, 10);
        // The cells are top, left, bottom, right: {0, 0, 32, 16} and {0, 16, 32, 32}, the two
        // halves of a 32 by 32 square.
        out.Int(1, i).Int(2, 1).Shorts(3, {0, 16 * i, 32, 16 * i + 16}).Close(kArrayElementTag);
    }
    out.Close(SaveTag("cons")).Close(SaveTag("conPane"));
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 10).Int(SaveTag("typeDesc"), 1);
    out.Object(SaveTag("ddo"), kNumericClass, 11).Int(SaveTag("typeDesc"), 1).Close(SaveTag("ddo"));
    out.Close(kArrayElementTag).Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag);
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    ASSERT_EQ(0, program->vi.SetFPHeap(heap));
    ASSERT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, nullptr));

    const ConnectorPattern pattern = ConnectorPatternOf(program->vi);
    ASSERT_EQ(2u, pattern.terminals.size());
    EXPECT_EQ(4801, pattern.number);
    EXPECT_EQ(10u, pattern.terminals[0].control);
    EXPECT_EQ(16, pattern.terminals[1].cell.left);
    EXPECT_EQ(uint32_t{kPtabOutput}, pattern.terminals[1].flags);

    ConnectorPane* const pane = FindConnectorPane(heap);
    ASSERT_TRUE(pane);
    ConnectorPane copy = *pane;  // as a clone's panel has it
    // The plain copy shares the cons pointer with pane. CompleteCopy has to give it an array of
    // its own, or Dispose on the copy could take away what pane still uses below.
    EXPECT_EQ(0, copy.CompleteCopy(pane, 0));
    EXPECT_NE(pane->cons, copy.cons);
    EXPECT_EQ(10u, copy.cons[0].control);
    copy.Dispose(0);
    EXPECT_EQ(nullptr, pane->Terminal(2));
    UHandle refnums = nullptr;
    PropEntry wanted;
    wanted.id = 0x239A8403;
    wanted.type = GetInt32ArrayTDR();
    wanted.data = &refnums;
    PropCall call;
    call.prop = &wanted;
    pane->Property(call);
    EXPECT_EQ(0, call.error);
    // The array's data starts with its int32_t count, so the two references are at 1 and 2.
    const auto* const given = reinterpret_cast<const int32_t*>(*refnums);
    EXPECT_EQ(2, given[0]);
    EXPECT_NE(0, given[1]);
    EXPECT_EQ(0, given[2]) << "nothing is connected";
    DSDisposeHandle(refnums);
    // Cleared so that the last check shows that a refused type stores nothing.
    refnums = nullptr;
    wanted.type = MakeArrayTD(1, GetStringTDR()).Canonical();
    pane->Property(call);
    EXPECT_EQ(1, call.error) << "references are no texts";
    EXPECT_FALSE(refnums);
}

TEST_F(ConnectorPictureThreadTest, DamagedPlacesOfTerminalsDontCount) {
    Load({{GetInt32TDR(), false}, {GetInt32TDR(), true}});
    const ConnectorPicture sound = Make();
    // In turn: an empty box, a box whose bottom lies above its top, a cell far outside its box,
    // and a box that is 32767 + 32768 = 65535 wide, more than an int16_t can hold.
    const struct {
        Rect box, cell;
    } cases[] = {{{0, 0, 0, 0}, {0, 0, 32, 16}},
                 {{0, 0, -32, 32}, {0, 0, 32, 16}},
                 {{0, 0, 32, 32}, {-30000, 30000, -29000, 31000}},
                 {{-32768, -32768, 32767, 32767}, {0, 0, 32, 16}}};
    for (const auto& [box, cell] : cases) {
        HeapStream out;
        out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        out.Object(SaveTag("conPane"), kConnectorPaneClass, 5).Int(SaveTag("conId"), 1);
        out.Shorts(SaveTag("sizeRect"), {box.top, box.left, box.bottom, box.right}).Array(SaveTag("cons"), 2);
        for (int i = 0; i < 2; i++) {
            out.Open(kArrayElementTag, {{kClassAttribute, 500}});
            out.Shorts(3, {cell.top, cell.left, cell.bottom, cell.right}).Close(kArrayElementTag);
        }
        out.Close(SaveTag("cons")).Close(SaveTag("conPane")).Close(SaveTag("root")).Close(kRootObjectTag);
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        ASSERT_EQ(0, program->vi.SetFPHeap(heap));
        ASSERT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, nullptr));
        ASSERT_TRUE(FindConnectorPane(heap));
        EXPECT_EQ(sound.icon.h, Make().icon.h);
    }
}

TEST(ConnectorPatternTest, TurnsInQuarters) {
    ConnectorPattern pattern;
    pattern.terminals = {{0, 0, 0, {0, 0, 10, 8}}};
    const auto cell = [&pattern] {
        const Rect& r = pattern.terminals[0].cell;
        return std::vector<int>{r.top, r.left, r.bottom, r.right};
    };
    // The argument is the orientation to end in, not a further turn. 1 is a quarter clockwise in a
    // 32 by 32 square: the bottom 10 becomes the left 32 - 10 = 22, and the right 8 becomes the
    // bottom.
    pattern.Turn(1);
    EXPECT_EQ((std::vector<int>{0, 22, 8, 32}), cell());
    // Mirrored left to right, the first cell is {0, 24, 10, 32}; the quarter turn then makes it
    // {24, 22, 32, 32}.
    pattern.Turn(5);
    EXPECT_EQ((std::vector<int>{24, 22, 32, 32}), cell()) << "mirrored";
    pattern.Turn(2);
    EXPECT_EQ((std::vector<int>{22, 24, 32, 32}), cell());
    pattern.Turn(0);
    EXPECT_EQ((std::vector<int>{0, 0, 10, 8}), cell());
}

}  // namespace
