// A program and a user who do anything: after each step the window shows what it would show if all of it were drawn
// again, and undo gives back the values that were there.
#include "AppTexts.h"
#include "Fuzz.h"
#include "dialogs/DialogPanel.h"
#include "dialogs/DialogText.h"
#include "graphs/ColorMarkers.h"
#include "graphs/CursorLegend.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphSupport.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/KeyFocus.h"
#include "panel/WindowPicture.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDUtilityCompare.h"
#include "undo/Transactions.h"
#include "windows/TipStrips.h"

namespace {

// Gives a value other contents of the same type. It goes down through arrays and clusters until it
// comes to strings, booleans and numbers; a type of another kind is left alone. By chance the new
// contents can equal the old ones.
void Change(QXDataPtr value, FuzzRandom& random) {
    const TDImpPtr& type = value.type;
    if (type.IsMeasureData()) {
        // Of measure data the element 2 is changed, and the others stay as they are.
        Change(GraphInMemoryTest::Element(value, 2), random);
    } else if (type.IsArray()) {
        // One time in three the array gets a new size, of 0 to 5 rows and 0 to 4 columns, so empty
        // arrays occur as well.
        if (random() % 3 == 0) {
            const auto rows = int32_t(random() % 6), columns = int32_t(random() % 5);
            EXPECT_EQ(0, type.NumDims() == 2 ? value.SetArraySize2D(rows, columns) : value.SetArraySize(rows));
        }
        // Counted after the new size is set, so that added elements get contents too. In two
        // dimensions the index runs through all rows.
        for (int32_t i = int32_t(value.ArrayElementCount()); i--;) Change(value.Element(i), random);
    } else if (type.IsCluster()) {
        for (int32_t i = int32_t(type.NumElts()); i--;) Change(value.Element(i), random);
    } else if (type.IsString()) {
        static const char* const kTexts[] = {"", "a", "12", "one two three"};
        EXPECT_EQ(0, value.SetString(kTexts[random() % std::size(kTexts)]));
    } else if (type.IsBoolean()) {
        *static_cast<uint8_t*>(value.data) ^= 1;
    } else if (type.IsNumeric()) {
        // Steps from the present value and fixed ones, among them zero and a negative one. From 4
        // it can go to 5, 2, 0, 1, -1, 3, 20 or 100.
        const double now = value.GetDouble(), others[] = {now + 1, now / 2, 0, 1, -1, 3, 20, 100};
        value.SetDouble(others[random() % std::size(others)]);
    }
}

class RandomStepsFuzzThreadTest : public GraphOnPanelTest {
protected:
    // Builds a new panel, lets the caller fill it, and then takes up to 40 steps, each by the user
    // or by a program. The controls are made before Open, so the window has them when it first
    // shows.
    void Run(const std::function<void(FuzzRandom&)>& make) {
        Fuzz(4, [&](FuzzRandom& random) {
            vi.reset(CreateVI(kStandardVI, {}, nullptr));
            panel = MakeFullPanel(*vi, {0, 0, 260, 400});
            // Null unless the caller adds a graph. Write goes by it, so a pointer from an earlier
            // panel must not remain.
            graph = nullptr;
            make(random);
            Open();
            // Ends at the first failure, as the steps after it would start from a state that is
            // already wrong.
            for (int step = 0; step < 40 && !HasFailure(); step++) {
                SCOPED_TRACE(step);
                random() % 2 ? Operate(random) : m_isOfDialog ? WriteAny(random) : Write(random);
            }
        });
    }
    // With controls as dialogs have them, and names above these.
    void MakeControls(const char* text) {
        DialogText dialog;
        ASSERT_TRUE(ParseDialog(text, &dialog));
        // Takes the place of the VI that Run has made, and of its panel. So panel must be set anew
        // below, or it would point into the VI that is gone.
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        ASSERT_EQ(0, MakeDialogPanel(*vi, dialog));
        panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
        for (int32_t i = 0; i < panel->ddoList->count; i++) {
            auto* const control = static_cast<DDO*>(static_cast<FPDCO*>(panel->ddoList->At(i))->ddo);
            const Rect& own = control->bounds;
            // The name takes the 16 pixels above its control: one whose top is at 80 gets a name
            // from 64 to 80.
            Label* const name = AddText(control, kLabelPart, {int16_t(own.top - 16), own.left, own.top, own.right});
            EXPECT_EQ(0, name->SetText(reinterpret_cast<const uint8_t*>("Name"), 4));
            control->Size(nullptr, 0);
        }
        // From now on Run uses WriteAny, which relies on the names made here.
        m_isOfDialog = true;
    }

private:
    // Holds copies, in the order of the panel's list, so that a later step can be compared with
    // what was there before it.
    struct Values {  // of all controls
        explicit Values(const SuperCluster* panel) {
            for (int32_t i = 0; i < panel->ddoList->count; i++) {
                auto* const controller = static_cast<FPDCO*>(panel->ddoList->At(i));
                const QXDataPtr now = {ObjGetTDR(controller->ddo), controller->DataPtr(controller->ddo, 0)};
                all.push_back(std::make_unique<QXLocalValue>(now.type));
                EXPECT_EQ(0, all.back()->CopyFrom(now));
            }
        }
        // Goes by position and by the number of controls on this side, so both must have been
        // taken from the same panel.
        bool operator==(const Values& other) const {
            for (size_t i = 0; i < all.size(); i++)
                if (CompareDataTDR(all[i]->type, all[i]->data, other.all[i]->data, 0, 0)) return false;
            return true;
        }
        std::vector<std::unique_ptr<QXLocalValue>> all;
    };

    // Compares the window with a fresh drawing of it. Up to 40 pixels may differ, for the caret;
    // anything a step has left behind beyond that is a failure.
    void Check(const std::string& step) const {
        constexpr size_t kCaret = 40;  // it blinks
        WMenuBarState();               // a tip over the panel comes and goes with the mouse
        EXPECT_GE(kCaret, PixelsLeftBehind(window)) << step;
    }
    // Reads a property of some object, changes what it got and writes that back, so that the value
    // has a fitting type. After 20 tries without a readable property the step passes with nothing
    // done.
    void Write(FuzzRandom& random) {
        // Of everything, of controls, scales, plots, cursors and graphs.
        static constexpr uint32_t kFirst[] = {0x632A800, 0x6332000, 0x632F000, 0x6330800, 0x632B400,
                                              0x632C000, 0x6341C00, 0x6343400, 0x1EE9D000};
        constexpr uint32_t kValue = 0x6332012, kBlinks = 0x6332003, kFlags = 0x632A80C;
        EXPECT_EQ(0, FinishKeyFocusEdit(panel->heap));  // what is being typed stays where its scale has been
        std::vector<BasicObject*> objects;
        for (int32_t i = 0; i < panel->ddoList->count; i++)
            objects.push_back(static_cast<FPDCO*>(panel->ddoList->At(i))->ddo);
        // The scales aren't in the panel's list, so they are added by hand, and the one for z if
        // the graph has it.
        if (graph) objects.insert(objects.end(), {x, y, graph});
        if (Scale* const z = graph ? FindScale(graph, kZScalePart) : nullptr) objects.push_back(z);
        for (int tries = 0; tries < 20; tries++) {
            BasicObject* const object = objects[random() % objects.size()];
            // One time in four it is the value that is written, with the object's own type. The
            // scales x and y are left out of that.
            const bool isValue = object != x && object != y && random() % 4 == 0;
            // A group and an offset from 0 to 23. Without a graph the first two groups are used,
            // with one all nine. Offset 18 in the second group gives 0x6332012, so kValue can be
            // drawn here too, but then with a type that is guessed.
            const uint32_t id = isValue ? kValue : kFirst[random() % (graph ? std::size(kFirst) : 2)] + random() % 24;
            if (id == kBlinks || id == kFlags) continue;
            // Which type a property has isn't known here, so one of four is tried. A wrong guess
            // shows as an error of the read and costs one try.
            const TDImpPtr types[] = {GetInt32TDR(), GetFloat64TDR(), GetBooleanTDR(), GetStringTDR()};
            PropRequest request(isValue ? ObjGetTDR(object) : types[random() % 4]);
            request.Read(object, {id});
            if (request.error) continue;
            Change(request.value, random);
            // The result isn't looked at: also after a write that is refused, the window must show
            // what a fresh drawing would.
            WriteProperty(object, id, request.value);
            char text[40];
            std::snprintf(text, sizeof text, "class %d property %X", ObjClassId(object), id);
            // One write for each step, so that a failure names the property that caused it.
            return Check(text);
        }
    }
    // Of a control or its name, whatever type it has.
    void WriteAny(FuzzRandom& random) {
        // The first id of each group and how many follow from there: {0x6337401, 55} goes up to
        // 0x6337437.
        static constexpr uint32_t kRanges[][2] = {{0x632A800, 24}, {0x6332000, 68}, {0x6333801, 12},
                                                  {0x6336800, 25}, {0x633B000, 33}, {0x633BC01, 9},
                                                  {0x6345800, 22}, {0x6337401, 55}, {0x632D800, 28}};
        constexpr uint32_t kBlinks = 0x6332003, kFlags = 0x632A80C;
        static const TDImpPtr pair = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical();
        static const TDImpPtr types[] = {GetInt32TDR(), GetBooleanTDR(), GetStringTDR(),
                                         MakeArrayTD(1, GetStringTDR()).Canonical(), pair};
        EXPECT_EQ(0, FinishKeyFocusEdit(panel->heap));
        // Unlike Write, this has no limit to its tries. It goes on until a property has been both
        // read and written.
        for (;;) {
            const auto index = int32_t(random() % uint32_t(panel->ddoList->count));
            BasicObject* object = static_cast<FPDCO*>(panel->ddoList->At(index))->ddo;
            // Takes the name in place of the control one time in four. MakeControls has given each
            // control one, so there is a part to be found.
            if (random() % 4 == 0) object = FindPart(object, kLabelPart);
            const auto& range = kRanges[random() % std::size(kRanges)];
            const uint32_t id = range[0] + random() % range[1];
            if (id == kBlinks || id == kFlags) continue;
            // The types are tried in turn until one can be read. If the write is then refused, the
            // break leaves this loop alone, and another object and property are drawn.
            for (const TDImpPtr& type : types) {
                PropRequest request(type);
                request.Read(object, {id});
                if (request.error) continue;
                Change(request.value, random);
                if (WriteProperty(object, id, request.value)) break;
                char text[40];
                std::snprintf(text, sizeof text, "class %d property %X", ObjClassId(object), id);
                return Check(text);
            }
        }
    }
    // Does one thing as a user would, then takes it back and does it again, and checks values and
    // window after each of the three.
    void Operate(FuzzRandom& random) {
        const Values before(panel);
        // Down to 215 and across to 314, which stays inside of the 260 by 400 that Run gives a
        // panel.
        const auto any = [&] { return Point{int16_t(random() % 216), int16_t(random() % 315)}; };
        const Point from = any(), to = any();
        static constexpr KeySym kKeys[] = {XK_Up,  XK_Down,   XK_Left,   XK_End, XK_Next,
                                           XK_Tab, XK_Return, XK_Delete, XK_a};
        const uint32_t kind = random() % 3;
        if (kind == 0) ClickAt(from.h, from.v);
        if (kind == 1) Drag({from, to});
        if (kind == 2) Key(kKeys[random() % std::size(kKeys)]);
        Check("user " + std::to_string(kind));
        // Taken before anything is undone, as this is what redo must bring back.
        const Values after(panel);
        int32_t steps = 0;  // what the press of a drag selects is one of its own
        // Undoes one transaction at a time until the values are those from before. A step that
        // changed no value needs none, and then undo isn't called at all. The count is kept for
        // the redo below.
        for (; steps < 3 && !(Values(panel) == before); steps++) ASSERT_EQ(0, UndoRedo(vi.get(), kUndo)) << kind;
        EXPECT_TRUE(Values(panel) == before) << kind;
        Check("undo");
        while (steps--) ASSERT_EQ(0, UndoRedo(vi.get(), kRedo));
        // There were as many redos as undos, so the values must be those right after the user's
        // step.
        EXPECT_TRUE(Values(panel) == after) << kind;
        Check("redo");
    }

    // Set by MakeControls and not cleared, as a test has controls of dialogs in all of its rounds
    // or in none.
    bool m_isOfDialog = false;
};

TEST_F(RandomStepsFuzzThreadTest, OnAGraph) {
    Run([&](FuzzRandom&) {
        AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
        GraphInMemoryTest::SetRows<double>(Value(), 4, {0, 3, 2, 0, 5, 1, 4, 4});
        AddTableParts(AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {155, 5, 240, 260}), {155, 5, 240, 260},
                      false);
        // Comes after the legend has been added, since the bounds are worked out from the parts.
        GraphBoundsFromParts(graph);
        // The numbers went straight into memory, not through the control, so the graph is marked
        // as still having its display to do.
        graph->objFlags |= kGraphDisplayPending;
        // One cursor that can be put anywhere and one that is bound to a plot, as a drag moves
        // them differently.
        for (const NewCursor kind : {NewCursor::Free, NewCursor::OnPlot}) AddGraphCursor(graph, kind);
    });
}
TEST_F(RandomStepsFuzzThreadTest, OnADigitalGraph) {
    Run([&](FuzzRandom&) {
        AddGraph(kDigitalGraph, MakeArrayTD(1, MakeDigitalWaveformTD()));
        graph->objFlags |= kGraphTreeLegend | kGraphShowsBuses | kGraphDisplayPending;
        // The second entry in the table of scales, counted from zero.
        ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, 1);
        entry->flags |= ScaleAttrEntry::kLinesApart;
        entry->scaleFlavor = ScaleAttrEntry::kDigital;
        ASSERT_EQ(0, Value().SetArraySize(1));
        // The digits lie two levels down: element 2 of the waveform is the table, and element 1 of
        // that holds the zeros and ones.
        const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(0), 2);
        GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 2, {0, 1, 1, 0, 0, 1, 1, 0});
    });
}
TEST_F(RandomStepsFuzzThreadTest, OnAnImage) {
    Run([&](FuzzRandom& random) {
        AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
        // Drawn anew for each panel, so both directions of the image are tried.
        graph->graphType = random() % 2 ? kTransposedIntensityGraph : kIntensityGraph;
        Scale* const z =
            AddScale(graph, {0, 270, 120, 290}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
        // Makes room for two markers before they are filled in. They put 0x0000FF at 0 and
        // 0xFF0000 at 10, so the data set below, from 0 to 5, start out in the lower half of the
        // colours.
        ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 2));
        (*z->map.markers)->markers[0] = {0, 0x0000FF};
        (*z->map.markers)->markers[1] = {10, 0xFF0000};
        ScaleCalcBounds(z);
        // Three entries, for x, y and z. The last doesn't exist before this call, so it can be
        // tied to its part only afterwards.
        ASSERT_EQ(3, SyncScaleTables(graph));
        ItemAt(graph->graphData->scales, 2)->partID = kZScalePart;
        GraphInMemoryTest::SetRows<double>(Value(), 4, {0, 3, 2, 0, 5, 1, 4, 4});
        GraphBoundsFromParts(graph);
        graph->objFlags |= kGraphDisplayPending;
    });
}
TEST_F(RandomStepsFuzzThreadTest, OnGraphsOfOtherData) {
    const TDImpPtr number = GetFloat64TDR(), array = MakeArrayTD(1, number), rows = MakeArrayTD(2, number);
    const TDImpPtr points = MakeArrayTD(1, MakeClusterTD() << number << number);
    const TDImpPtr phases = MakeClusterTD() << number << number << array << array;
    // Points as pairs, a pair of arrays, rows with two numbers before them, and a cluster of
    // several kinds of plots together.
    const struct {
        int16_t graphType;
        TDImpPtr type;
    } kinds[] = {{kXYGraph, points},
                 {kXYGraph, MakeArrayTD(1, MakeClusterTD() << array << array)},
                 {kTransposedWaveformGraph, MakeClusterTD() << number << number << rows},
                 {kMixedSignalGraph, MakeClusterTD() << rows << points << phases}};
    Run([&](FuzzRandom& random) {
        const auto& kind = kinds[random() % std::size(kinds)];
        AddGraph(kind.graphType, kind.type.Canonical());
        // One pass resizes an array one time in three. After four passes the chance that the outer
        // array was never resized is 16 in 81, so most panels start with some data.
        for (int i = 0; i < 4; i++) Change(Value(), random);
        graph->objFlags |= kGraphDisplayPending;
        for (const NewCursor cursor : {NewCursor::Free, NewCursor::OnPlot}) AddGraphCursor(graph, cursor);
    });
}
TEST_F(RandomStepsFuzzThreadTest, OnTablesAndLists) {
    Run([&](FuzzRandom&) {
        const Rect left = {10, 10, 110, 150}, right = {10, 160, 110, 300}, below = {120, 10, 200, 150};
        auto* const table = AddControl<TableControl>(panel, kTableControlClass, MakeArrayTD(2, GetStringTDR()), left);
        AddTableParts(table, left, true);
        // Seven rows and five columns of empty texts, so that there are cells to type into from
        // the start.
        ASSERT_EQ(0, QXDataPtr(ObjGetTDR(table), table->owner->DataPtr(table, 0)).SetArraySize2D(7, 5));
        auto* const list = AddControl<Listbox>(panel, kListboxControlClass, MakeArrayTD(1, GetInt32TDR()), right);
        AddTableParts(list, right, true);
        list->listboxFlags =
            BaseListbox::kHasColumns | BaseListbox::kSeveral | BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
        list->Data().texts.Resize(9, 3);
        // Fills nine rows of three row by row: 14 goes to row 4, column 2.
        for (int32_t i = 0; i < 27; i++) list->Data().texts.At(i / 3, i % 3) = std::to_string(i);
        auto* const tree = AddControl<Tree>(panel, kTreeClass, GetStringTDR(), below);
        AddTableParts(tree, below, false);
        tree->listboxFlags = BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
        // The number is the depth in the tree: pear and apple lie under fruit, and ear under corn.
        // Each item is inserted at the end, so the order here is the one shown.
        for (const auto& [text, level] : {std::pair{"fruit", 0}, {"pear", 1}, {"apple", 1}, {"corn", 0}, {"ear", 1}})
            tree->InsertItem(tree->Items().Count(), {{text}, "", level, 0, false});
        // Neither begins with a row that has the focus or was selected last. Zero would mean the
        // first row.
        for (BaseListbox* const one : {static_cast<BaseListbox*>(list), static_cast<BaseListbox*>(tree)})
            one->focusRow = one->lastSelRow = -1;
    });
}

TEST_F(RandomStepsFuzzThreadTest, OnControlsOfDialogs) {
    const AppTexts texts;
    Run([&](FuzzRandom&) {
        // Above each control more than the 16 pixels are free that its name needs: the first
        // string ends at 80 + 22 = 102 and the number begins at 125, so the name between them
        // takes 109 to 125.
        MakeControls(R"(dialog 1 "Any"
button 10 30 80 26 "OK"
checkbox 110 30 90 20 "Check"
radio 110 70 90 20 "Radio"
string 10 80 80 22 "text"
number 10 125 80 22
path 10 170 180 22
password 110 125 80 22
list 210 30 90 80
string 210 140 90 52 "several lines of text"
)");
    });
    // The VI belongs to the fixture and would outlive the texts, which end with this body. So it
    // is freed while they are still there.
    vi.reset();
}

}  // namespace
