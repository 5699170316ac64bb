// Panels with controls that contain others or have cells, as files have them.
#include "Fuzz.h"
#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/Collection.h"
#include "controls/DataMenu.h"
#include "controls/TabControl.h"
#include "controls/VariantControl.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "tables/Grid.h"
#include "tables/TableControl.h"
#include "tables/Tree.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "vi/FPDCODataInterface.h"

namespace {

// The values are places, counted from 1, in the type list that Load gives to SetPanelTypes, so
// both must keep the same order. kTable is thus the fifth type, a two-dimensional array of
// strings. kOneNumber has to stay last, as AnyPanel takes it for the number of types.
enum Type { kNumber = 1, kArray, kCluster, kText, kTable, kBoolean, kPath, kVariant, kOneNumber };

// The constructor writes the whole panel, and Bytes hands it out. The helpers append to the one
// stream in call order, so each must close what it opens. The uids are fixed and tests look
// objects up by them or by place in the panel's ddoList, so a new object needs an unused uid.
class PanelStream {
public:
    // The defaults give a sound panel. foreignElement replaces the cluster's second number by a
    // reference, onPage is the uid that the first tab page lists, and arrayClass writes the
    // array's items under another class.
    explicit PanelStream(int32_t foreignElement = 0, int32_t onPage = 40, int32_t arrayClass = kArrayClass)
        : m_foreignElement(foreignElement), m_arrayClass(arrayClass) {
        m_out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        m_out.Array(SaveTag("ddoList"), 7);
        // A controller has a round uid and its control the next one, as 10 and 11. The order
        // counts too: tests fetch the controls as 0 array, 1 tabs, 2 cluster, 3 number on the
        // page, 4 table, 5 listbox and 6 tree.
        Controller(10, kArray, [this] { Array(11); });
        Controller(20, kNumber, [=, this] { Tabs(21, onPage); });
        Controller(30, kCluster, [this] { Cluster(31); });
        Controller(40, kNumber, [this] { Number(SaveTag("ddo"), 41, 0, {120, 20, 140, 90}); });  // on a page
        Controller(50, kTable, [this] { Cells(kTableControlClass, 51, kTable, {210, 10, 270, 190}); });
        Controller(60, kNumber, [this] { Cells(kListboxControlClass, 61, kNumber, {280, 10, 340, 95}); });
        Controller(70, kText, [this] { Cells(kTreeClass, 71, kText, {280, 100, 340, 190}); });
        m_out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
        m_out.Array(SaveTag("zPlaneList"), 6);
        // Controller 40 is left out because the tab page lists it, and 70 because it lies in the
        // grouper 80 below. Five references and the grouper make the six that the list announces.
        for (const int32_t uid : {10, 20, 30, 50, 60}) m_out.Reference(kArrayElementTag, uid);
        m_out.Object(kArrayElementTag, kGrouperClass, 80).Array(SaveTag("partsList"), 1);
        m_out.Reference(kArrayElementTag, 70).Close(SaveTag("partsList")).Close(kArrayElementTag);
        m_out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    }
    const std::string& Bytes() const { return m_out.Bytes(); }

private:
    using Box = std::initializer_list<int>;

    // The callback runs between the opening and the closing of the controller, which is what makes
    // the control its child in the stream.
    template <class Function>
    void Controller(int32_t uid, int32_t type, const Function& control) {
        m_out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), type);
        control();
        m_out.Close(kArrayElementTag);
    }
    void Place(int32_t partID, Box place) { m_out.Int(SaveTag("partID"), partID).Shorts(SaveTag("bounds"), place); }
    void Text(int32_t uid, int32_t classId, int32_t partID, Box place) {
        m_out.Object(kArrayElementTag, classId, uid);
        Place(partID, place);
        // Of the two label classes used here, the numeric one gets a format for its number.
        if (classId == kNumericLabelClass) m_out.Value(SaveTag("format"), "%d");
        m_out.Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, 0).Value(3, "").Shorts(4, place);
        m_out.Value(5, HeapStream::Number(0xFFFFFF)).Close(SaveTag("textRec")).Close(kArrayElementTag);
    }
    void Look(int32_t uid, int32_t partID, Box place) {
        m_out.Object(kArrayElementTag, kCosmeticClass, uid);
        Place(partID, place);
        m_out.Close(kArrayElementTag);
    }
    // Takes two uids, its own and the next one for its label, so 310 also uses 311. The tag is a
    // parameter because a number may be a ddo, a part or an element of a list.
    void Number(int32_t tag, int32_t uid, int32_t partID, Box place) {
        m_out.Object(tag, kNumericClass, uid).Int(SaveTag("typeDesc"), kNumber);
        Place(partID, place);
        m_out.Array(SaveTag("partsList"), 1);
        Text(uid + 1, kNumericLabelClass, 10, place);
        m_out.Close(SaveTag("partsList")).Close(tag);
    }
    // The class comes from the constructor, while the type stays kArray and the parts stay the
    // same. With kStringClass or kScaleClass the index display, uid 100, thus lies in an object
    // that is no array.
    void Array(int32_t uid) {
        m_out.Object(SaveTag("ddo"), m_arrayClass, uid).Int(SaveTag("typeDesc"), kArray);
        Place(0, {10, 10, 62, 172});
        m_out.Array(SaveTag("partsList"), 5);
        Number(kArrayElementTag, 100, kIndexDisplayPart, {10, 10, 30, 45});
        Look(110, kVerticalBarPart, {10, 160, 50, 172});
        Look(111, kHorizontalBarPart, {50, 50, 62, 160});
        Look(112, kContentPart, {10, 50, 50, 160});
        Look(113, kFramePart, {10, 50, 50, 160});
        m_out.Close(SaveTag("partsList"));
        Number(SaveTag("ddo"), 120, 0, {10, 50, 30, 80});
        // One row and two columns are visible, which the load test finds again as lastCell with v
        // 1 and h 2. The index 2 in the next line comes back as the first element in view.
        m_out.Shorts(SaveTag("nRC"), {1, 2}).Shorts(SaveTag("oRC"), {0, 0});
        m_out.Array(SaveTag("arrayIndices"), 1).Int(kArrayElementTag, 2).Close(SaveTag("arrayIndices"));
        m_out.Close(SaveTag("ddo"));
    }
    void Tabs(int32_t uid, int32_t control) {
        m_out.Object(SaveTag("ddo"), kTabControlClass, uid).Int(SaveTag("typeDesc"), kNumber);
        Place(0, {80, 10, 150, 180});
        m_out.Array(SaveTag("partsList"), 2).Object(kArrayElementTag, kTabArrayClass, 200);
        Place(kTabPagePart, {80, 10, 100, 180});
        m_out.Int(SaveTag("objFlags"), TabArray::kOnTop).Shorts(SaveTag("frontRow"), {80, 10, 100, 180});
        m_out.Shorts(SaveTag("tInset"), {20, 40}).Array(SaveTag("partsList"), 1);
        Text(201, kLabelClass, kTabCaptionPart, {80, 10, 100, 60});
        m_out.Close(SaveTag("partsList")).Close(kArrayElementTag);
        Look(210, kContentPart, {100, 10, 150, 180});
        m_out.Close(SaveTag("partsList")).Array(SaveTag("pageList"), 2);
        // Both pages have the same bounds, so what tells them apart on the screen is which one is
        // selected.
        for (const int32_t page : {220, 221}) {
            m_out.Object(kArrayElementTag, kPageClass, page).Shorts(SaveTag("bounds"), {100, 10, 150, 180});
            // The comparison serves as the count: 1 for page 220, which lists the control, and 0
            // for page 221. It has to agree with the condition in the next line.
            m_out.Array(SaveTag("zPlaneList"), page == 220);
            if (page == 220) m_out.Reference(kArrayElementTag, control);
            m_out.Close(SaveTag("zPlaneList")).Close(kArrayElementTag);
        }
        m_out.Close(SaveTag("pageList")).Array(SaveTag("tabControlPageInfoArray"), 2);
        // The captions go with the pages by place, so "two" is that of page 221.
        for (const char* const caption : {"one", "two"})
            m_out.Open(kArrayElementTag).Int(0, 0).Value(1, caption).Close(kArrayElementTag);
        m_out.Close(SaveTag("tabControlPageInfoArray")).Close(SaveTag("ddo"));
    }
    void Cluster(int32_t uid) {
        m_out.Object(SaveTag("ddo"), kClusterClass, uid).Int(SaveTag("typeDesc"), kCluster);
        Place(0, {160, 10, 200, 180});
        m_out.Array(SaveTag("partsList"), 1);
        Look(300, kContentPart, {160, 10, 200, 180});
        m_out.Close(SaveTag("partsList")).Array(SaveTag("ddoList"), 2);
        Number(kArrayElementTag, 310, 0, {5, 5, 25, 45});
        // A foreign element is a reference to an object written elsewhere: 21 is the tab control
        // that controller 20 has, and 31 is this cluster, still open at this point. No object 320
        // is written in that case.
        if (m_foreignElement)
            m_out.Reference(kArrayElementTag, m_foreignElement);
        else
            Number(kArrayElementTag, 320, 0, {5, 55, 25, 95});
        m_out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 330);
        m_out.Array(SaveTag("zPlaneList"), 2).Reference(kArrayElementTag, 310).Reference(kArrayElementTag, 320);
        m_out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("ddo"));
    }

    // The count has to come before the elements, so it is taken from the list itself.
    void Texts(int32_t tag, std::initializer_list<const char*> texts) {
        m_out.Array(tag, int32_t(texts.size()));
        for (const char* const text : texts) m_out.Value(kArrayElementTag, text);
        m_out.Close(tag);
    }
    // Writes a table, a listbox or a tree, which share the grid, the scroll bars, the cell
    // attributes and the headers. What a listbox adds goes to the tree as well; the node list goes
    // to the tree alone.
    void Cells(int32_t heapClass, int32_t uid, int32_t type, Box place) {
        const int *const at = place.begin(), top = at[0], left = at[1], bottom = at[2], right = at[3];
        // The bars take 12 on the right and at the bottom: the table at 210, 10, 270, 190 keeps
        // 210, 10, 258, 178 for its cells. A Box merely refers to its numbers, and these live as
        // long as this variable does.
        const Box cells = {top, left, bottom - 12, right - 12};
        // Multiplying keeps the parts of the three controls apart and away from the other uids,
        // which end at 330. Control 51 has its parts from 5100 to 5105.
        const int32_t part = uid * 100;
        m_out.Object(SaveTag("ddo"), heapClass, uid).Int(SaveTag("typeDesc"), type);
        m_out.Int(SaveTag("objFlags"), BaseTable::kShowsColumnHeaders | BaseTable::kShowsSelection);
        Place(0, place);
        m_out.Array(SaveTag("partsList"), 4);
        Look(part, kVerticalBarPart, {top, right - 12, bottom - 12, right});
        Look(part + 1, kHorizontalBarPart, {bottom - 12, left, bottom, right - 12});
        m_out.Object(kArrayElementTag, kGridClass, part + 2);
        Place(kGridPart, cells);
        m_out.Array(SaveTag("partsList"), 1);
        Look(part + 3, kContentPart, cells);
        m_out.Close(SaveTag("partsList")).Object(SaveTag("label"), kLabelClass, part + 4);
        m_out.Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, 0).Value(3, "").Shorts(4, cells);
        m_out.Value(5, HeapStream::Number(0xFFFFFF)).Close(SaveTag("textRec")).Close(SaveTag("label"));
        m_out.Close(kArrayElementTag);
        Look(part + 5, kFramePart, place);
        m_out.Close(SaveTag("partsList"));
        m_out.Int(SaveTag("tableFlags"),
                  BaseTable::kColumnsAreSized | BaseTable::kHeadersAreEdited | BaseTable::kRowsFitText);
        m_out.Int(SaveTag("indexPosRow"), 1).Int(SaveTag("indexPosCol"), 0);
        m_out.Open(SaveTag("activeCell")).Int(0, 1).Int(1, 1).Close(SaveTag("activeCell"));
        m_out.Array(SaveTag("attributeList"), 2);
        const bool hasFieldTags = heapClass == kTreeClass;  // files may number the items in either way
        // The tree's items are written under their field tags, those of the table and the listbox
        // under their numbers. One load thus covers both forms, and the width, for example, is
        // either item 6 or the tag of "width".
        const auto item = [hasFieldTags](int32_t place, int32_t tag) { return hasFieldTags ? tag : place; };
        // The first entry is for every row, the second for row 2, and both are for every column.
        // Cell 2, 1 therefore falls under both; they hold the same look, so the expected width of
        // 40 does not depend on which one wins.
        for (const int32_t row : {int32_t{kEveryIndex}, 2}) {
            m_out.Open(kArrayElementTag).Int(item(0, SaveTag("cellPosRow")), row);
            m_out.Int(item(1, SaveTag("cellPosCol")), kEveryIndex).Int(item(5, SaveTag("bgColor")), 0xFFFF00);
            m_out.Int(item(6, SaveTag("width")), 40).Int(item(7, SaveTag("height")), 15);
            m_out.Int(item(8, SaveTag("flags")), kCellWidth | kCellHeight | kCellBackColor).Close(kArrayElementTag);
        }
        m_out.Close(SaveTag("attributeList"));
        Texts(SaveTag("columnHeaders"), {"first", "second"});
        if (heapClass != kTableControlClass) {
            m_out.Int(SaveTag("listboxFlags"), BaseListbox::kShowsSymbols | BaseListbox::kEditsItems);
            m_out.Open(SaveTag("baseListboxItemStrings"), {{kClassAttribute, 0}}).Array(0, 2);
            // Three rows of two columns, whose texts follow row by row. The text at row 1, column
            // 1 is number 1 * 2 + 1 = 3 from zero, "d", and the one at row 2, column 0 is number
            // 4, "e".
            m_out.Int(kArrayElementTag, 3).Int(kArrayElementTag, 2).Close(0);
            Texts(1, {"a", "b", "c", "d", "e", "f"});
            m_out.Close(SaveTag("baseListboxItemStrings"));
        }
        if (heapClass == kTreeClass) {
            m_out.Int(SaveTag("treeFlags"), Tree::kLines | Tree::kParentsSelectable | 1);
            m_out.Array(SaveTag("treeNodeArray"), 3);
            // Each node lies one level below the one before it, which makes a chain: node 1 is the
            // parent of node 2.
            for (const int32_t level : {0, 1, 2})
                m_out.Open(kArrayElementTag)
                    .Int(0, 0)
                    .Value(1, std::to_string(level))
                    .Int(2, level)
                    .Close(kArrayElementTag);
            m_out.Close(SaveTag("treeNodeArray"));
        }
        m_out.Close(SaveTag("ddo"));
    }

    const int32_t m_foreignElement;  // of the cluster; 0: it has its own
    const int32_t m_arrayClass;
    HeapStream m_out;
};

// Sends the three items as already chosen, so no menu has to be shown or clicked. Callers check
// nothing afterwards: what counts is that the commands come back, also for a control without a
// value.
void UseDataMenu(DDO* control) {
    const ObjWatcher lives(control);
    for (const int32_t item : {kReinitializeItem, kCopyDataItem, kCutDataItem}) {
        ActionRecord record;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = item;
        // Asked again before each item, as the command before it may have removed the control; the
        // remaining items are then left out.
        if (lives) DataMenuPopUp(control, record);
    }
}

class ContainersLoadThreadTest : public PanelProgramsTest {
protected:
    // Returns null when the loader reports an error or leaves the heap without a root, which the
    // tests with damaged bytes expect to happen. The vi is returned with its heap set, so the
    // objects must not be used after the vi is gone.
    std::unique_ptr<VirtualInstrument> Load(const std::string& bytes) {
        std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        const TDImpPtr number = GetInt32TDR();
        // The types are set before the heap is loaded, because the objects in it name them by
        // index. The order is that of the Type values.
        SetPanelTypes(*vi, {number, MakeArrayTD(1, number), (MakeClusterTD() << number << number).Canonical(),
                            GetStringTDR(), MakeArrayTD(2, GetStringTDR()), GetBooleanTDR(), GetPathTDR(),
                            GetVariantTDR(), (MakeClusterTD() << number).Canonical()});
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        if (LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr) || !HeapExtension(heap)->root)
            return nullptr;
        // Large enough for all of PanelStream's controls, whose furthest edges are 340 at the
        // bottom and 190 on the right. TheyDoNoHarm picks its clicks from the same 200 by 350.
        HeapExtension(heap)->pBounds = {0, 0, 350, 200};
        return vi;
    }
};

// Goes through the controls of the undamaged panel and compares each with what PanelStream wrote.
// The tests with changed streams build on this one: it shows that the plain stream is read as
// meant.
TEST_F(ContainersLoadThreadTest, WhatTheyContainIsTheirs) {
    const std::unique_ptr<VirtualInstrument> vi = Load(PanelStream().Bytes());
    ASSERT_TRUE(vi);
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    const auto control = [&](int32_t i) { return static_cast<FPDCO*>(panel->ddoList->At(i))->ddo; };
    auto* const array = static_cast<IndexArray*>(control(0));
    ASSERT_TRUE(array->Element());
    EXPECT_EQ(1, array->lastCell.v);
    EXPECT_EQ(2, array->lastCell.h);
    EXPECT_EQ(std::vector<int32_t>{2}, array->View().first);

    auto* const tabs = static_cast<TabControl*>(control(1));
    ASSERT_EQ(2, tabs->PageCount());
    EXPECT_EQ("two", tabs->Pages()[1].caption);
    // The number's owner is its controller 40, and the owner of that is the page. The panel's
    // ddoList names the controller as well, but the page is the one that owns it.
    EXPECT_EQ(tabs->PageAt(0), control(3)->owner->owner);
    EXPECT_TRUE(ObjIsShown(control(3)));
    // The number is visible before this because page 0 is in front; it lies on that page and must
    // vanish with it.
    tabs->SelectPage(1);
    EXPECT_FALSE(ObjIsShown(control(3)));
    EXPECT_NE(nullptr, static_cast<StdCluster*>(control(2))->ElementAt(1));

    auto* const table = static_cast<TableControl*>(control(4));
    ASSERT_TRUE(table->GetGrid() && table->GetGrid()->Editor());
    // Headers are read like cells, with kHeaderIndex as the row.
    EXPECT_EQ("second", table->CellText({kHeaderIndex, 1}));
    EXPECT_EQ("d", static_cast<Listbox*>(control(5))->CellText({1, 1}));
    auto* const tree = static_cast<Tree*>(control(6));
    EXPECT_EQ("e", tree->CellText({2, 0}));
    EXPECT_EQ(1, tree->Items().ParentOf(2));
    EXPECT_TRUE(IsInGroup(tree));
    // The table's attributes were written with numbers and the tree's with field tags; both must
    // give the same look.
    for (BaseTable* const cells : {static_cast<BaseTable*>(table), static_cast<BaseTable*>(tree)}) {
        EXPECT_EQ(40, cells->Cells().looks.At({2, 1}).width);
        EXPECT_EQ(0xFFFF00u, cells->Cells().looks.At({2, 1}).backColor);
    }
}

TEST_F(ContainersLoadThreadTest, ATabControlIsNotOnItsPages) {
    constexpr int32_t kController = 20, kTabs = 21, kPage = 220;
    // Each of these on page 220 would close a ring of owners: the controller of the tab control,
    // the tab control itself, or the page in itself. Nothing about the result is compared;
    // loading, opening and clicking have to come to an end.
    for (const int32_t object : {kController, kTabs, kPage}) {
        const std::unique_ptr<VirtualInstrument> vi = Load(PanelStream(0, object).Bytes());
        ASSERT_TRUE(vi);
        EXPECT_TRUE(OpenFrontPanel(vi.get(), true));
        WindowsFixture::Pump();
        // At x 50 and y 120 the click lands on the page area, which reaches from 100 to 150
        // downwards.
        Click(HeapGetWindow(vi->GetFPHeap()), 50, 120);
        WindowsFixture::Pump();
    }
}
TEST_F(ContainersLoadThreadTest, AClusterIsNotInItself) {
    constexpr int32_t kTabs = 21, kItself = 31;
    // The cluster's own uid would make it its own element, and the tab control already belongs to
    // controller 20. In both cases the reference must be dropped while the cluster's own number
    // stays as element 0.
    for (const int32_t element : {kItself, kTabs}) {
        const std::unique_ptr<VirtualInstrument> vi = Load(PanelStream(element).Bytes());
        ASSERT_TRUE(vi);
        auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
        auto* const cluster = static_cast<StdCluster*>(static_cast<FPDCO*>(panel->ddoList->At(2))->ddo);
        EXPECT_NE(nullptr, cluster->ElementAt(0));
        EXPECT_EQ(nullptr, cluster->ElementAt(1));
        EXPECT_TRUE(OpenFrontPanel(vi.get(), true));
        WindowsFixture::Pump();
    }
}

// Their value is a number, but each has the one of a button for programs.
TEST_F(ContainersLoadThreadTest, RadioButtonsAreBooleans) {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 3).Int(SaveTag("typeDesc"), kNumber);
    out.Object(SaveTag("ddo"), kRadioButtonsClass, 4).Int(SaveTag("typeDesc"), kNumber).Array(SaveTag("ddoList"), 2);
    for (const int32_t uid : {5, 6})
        out.Object(kArrayElementTag, kBooleanClass, uid).Int(SaveTag("typeDesc"), kBoolean).Close(kArrayElementTag);
    out.Close(SaveTag("ddoList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    const std::unique_ptr<VirtualInstrument> vi =
        Load(out.Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag).Bytes());
    ASSERT_TRUE(vi);
    // No value is written for the radio buttons, and then the first button, uid 5, must read as
    // true and uid 6 as false. The request asks for a Boolean, so the result may be read as one
    // byte.
    for (const int32_t uid : {5, 6}) {
        PropRequest value(GetBooleanTDR());
        value.Read(HeapUIDToObj(vi->GetFPHeap(), uid), {0x6332012});
        EXPECT_EQ(0, value.error);
        EXPECT_EQ(uid == 5, *static_cast<uint8_t*>(value.value.data));
    }
}

TEST_F(ContainersLoadThreadTest, ATextInASetOfNumbersIsNoMemberOfIt) {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 3).Int(SaveTag("typeDesc"), kNumber);
    out.Object(SaveTag("ddo"), kSetClass, 4).Int(SaveTag("typeDesc"), kNumber).Array(SaveTag("partsList"), 1);
    out.Object(kArrayElementTag, kArrayClass, 5).Int(SaveTag("partID"), kElementPart).Int(SaveTag("typeDesc"), kArray);
    out.Object(SaveTag("ddo"), kStringClass, 6).Int(SaveTag("typeDesc"), kText).Close(SaveTag("ddo"));
    out.Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    const std::unique_ptr<VirtualInstrument> vi =
        Load(out.Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag).Bytes());
    ASSERT_TRUE(vi);
    // The types are counted from 1, so 0 means that the text has lost its type. The file gave it
    // kText, which does not fit an element of a set of numbers.
    EXPECT_EQ(0u, HeapUIDToObj(vi->GetFPHeap(), 6)->TypeDescIndex());
}

// What is typed there would go into the array's value.
TEST_F(ContainersLoadThreadTest, ANumberInATextOrAScaleIsNotItsValue) {
    // The stream stays that of the array, with its index display as a part, but the object around
    // it is now a text or a scale.
    for (const int32_t inPlaceOfArray : {kStringClass, kScaleClass}) {
        const std::unique_ptr<VirtualInstrument> vi = Load(PanelStream(0, 40, inPlaceOfArray).Bytes());
        ASSERT_TRUE(vi);
        auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
        auto* const object = static_cast<Grouper*>(static_cast<FPDCO*>(panel->ddoList->At(0))->ddo);
        Part* const number = object ? FindPart(object, kIndexDisplayPart) : nullptr;
        ASSERT_TRUE(number);
        // The object must still find its own value; it is the number in it that gets none.
        EXPECT_NE(nullptr, object->DataPtr(object, 0));
        EXPECT_EQ(nullptr, object->DataPtr(number, 0));
    }
}

// A cluster of one number shows the value of the number that it lies in; a text there would take that for its own.
TEST_F(ContainersLoadThreadTest, ATextInAPartOfANumberHasNoValue) {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 3).Int(SaveTag("typeDesc"), kNumber);
    out.Object(SaveTag("ddo"), kNumericClass, 4).Int(SaveTag("typeDesc"), kNumber).Array(SaveTag("partsList"), 1);
    // The nesting is number 4, cluster 5 as its value display, text 6 in that cluster. The
    // cluster's type has a single number, so it could pass for the value of number 4.
    out.Object(kArrayElementTag, kClusterClass, 5).Int(SaveTag("partID"), kValueDisplayPart);
    out.Int(SaveTag("typeDesc"), kOneNumber).Array(SaveTag("ddoList"), 1);
    out.Object(kArrayElementTag, kStringClass, 6).Int(SaveTag("typeDesc"), kText).Close(kArrayElementTag);
    out.Close(SaveTag("ddoList")).Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo"));
    const std::unique_ptr<VirtualInstrument> vi = Load(
        out.Close(kArrayElementTag).Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag).Bytes());
    ASSERT_TRUE(vi);
    auto* const text = static_cast<DDO*>(HeapUIDToObj(vi->GetFPHeap(), 6));
    EXPECT_EQ(nullptr, text->owner->DataPtr(text, 0));
    // The commands must also cope with a control whose owner has no value for it.
    UseDataMenu(text);
}

TEST_F(ContainersLoadThreadTest, AnyControlMayBeAllOfAPanel) {
    int32_t controls = 0;
    for (int32_t classId = 0; classId < kHeapClasses; classId++) {
        // Tries each class there is as the root. The front panel is left out, being the usual root
        // and no control under test; classes that are no controls drop out after loading.
        if (!HeapClassById(classId) || classId == kFrontPanelClass) continue;
        HeapStream out;
        out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), classId, 2);
        out.Int(SaveTag("typeDesc"), kNumber).Close(SaveTag("root")).Close(kRootObjectTag);
        const std::unique_ptr<VirtualInstrument> vi = Load(out.Bytes());
        BasicObject* const root = vi ? HeapUIDToObj(vi->GetFPHeap(), 2) : nullptr;
        if (!ObjIsKindOf(root, kDDOClass)) continue;
        SCOPED_TRACE(classId);
        controls++;
        ActionRecord record;
        // The menu is built first, and UseDataMenu then sends the items as chosen, so both phases
        // run on a control that has no panel around it.
        record.popUp.phase = kBuildMenu;
        oInternalPopUp(root, record);
        UseDataMenu(static_cast<DDO*>(root));
    }
    // Without a lower limit the test would pass even if hardly any class got through the two
    // conditions above.
    EXPECT_LT(30, controls);
}

// They would take one kind of pointer for another.
TEST_F(ContainersLoadThreadTest, ControlsInOthersDoNotShowTheirValues) {
    const std::initializer_list<int> place = {10, 10, 50, 90};
    // Each case puts a control of one type as a part into a control of another, such as a path
    // into a text. Both take up the same place, so the click at 20, 20 falls within the inner one
    // too.
    const struct {
        int32_t outer, outerType, inner, innerType;
    } cases[] = {{kSubPanelClass, kBoolean, kPathClass, kPath},     {kPathClass, kPath, kStringClass, kText},
                 {kStringClass, kText, kPathClass, kPath},          {kVariantClass, kVariant, kStringClass, kText},
                 {kStringClass, kText, kTableControlClass, kTable}, {kTableControlClass, kTable, kArrayClass, kArray}};
    for (const auto& c : cases) {
        HeapStream out;
        out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 3).Int(SaveTag("typeDesc"), c.outerType);
        out.Object(SaveTag("ddo"), c.outer, 4).Int(SaveTag("typeDesc"), c.outerType).Shorts(SaveTag("bounds"), place);
        out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, c.inner, 5).Int(SaveTag("typeDesc"), c.innerType);
        out.Shorts(SaveTag("bounds"), place).Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo"));
        out.Close(kArrayElementTag).Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 6);
        out.Array(SaveTag("zPlaneList"), 1).Reference(kArrayElementTag, 3).Close(SaveTag("zPlaneList"));
        const std::unique_ptr<VirtualInstrument> vi =
            Load(out.Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag).Bytes());
        ASSERT_TRUE(vi);
        BasicObject* const inner = HeapUIDToObj(vi->GetFPHeap(), 5);
        // The owner must refuse to hand out a value here. Opening and clicking afterwards draw and
        // use the inner control without one.
        EXPECT_EQ(nullptr, inner->owner->DataPtr(inner, 0)) << c.outer << " with " << c.inner;
        EXPECT_TRUE(OpenFrontPanel(vi.get(), true));
        WindowsFixture::Pump();
        Click(HeapGetWindow(vi->GetFPHeap()), 20, 20);
        WindowsFixture::Pump();
    }
}

// It is a part that names an object of its own.
TEST_F(ContainersLoadThreadTest, ControlsWhoseAnnexNamesThemAreCopied) {
    // These are all the uids in the stream: the extension, the panel, the controller, the number
    // and the annex itself. Copying the number copies its annex, and a copy that followed the
    // reference without limit would come back to where it started.
    for (const int32_t named : {1, 2, 3, 4, 5}) {
        HeapStream out;
        out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 3).Int(SaveTag("typeDesc"), kNumber);
        out.Object(SaveTag("ddo"), kNumericClass, 4).Int(SaveTag("typeDesc"), kNumber).Array(SaveTag("partsList"), 1);
        out.Object(kArrayElementTag, kAnnexClass, 5).Int(SaveTag("partID"), kAnnexPart);
        out.Reference(SaveTag("wizData"), named).Close(kArrayElementTag).Close(SaveTag("partsList"));
        out.Close(SaveTag("ddo")).Close(kArrayElementTag).Close(SaveTag("ddoList")).Close(SaveTag("root"));
        const std::unique_ptr<VirtualInstrument> vi = Load(out.Close(kRootObjectTag).Bytes());
        ASSERT_TRUE(vi);
        EXPECT_EQ(0u, CopyDataOf(static_cast<DDO*>(HeapUIDToObj(vi->GetFPHeap(), 4)))) << named;
    }
}

// Adds nothing to its base; the name puts the fuzz tests in a suite of their own, which can be
// picked or left out by a filter.
struct DamagedContainersFuzzThreadTest : ContainersLoadThreadTest {};

// Controls of any class and type, in any others.
class AnyPanel {
public:
    // The list of classes has to be complete before the first Control call, since ClassFor picks
    // from it. Uids 1 to 5 are for the frame that is written here, and the random objects count on
    // from 6.
    explicit AnyPanel(FuzzRandom& random) : m_random(random) {
        for (int32_t i = 0; i < kHeapClasses; i++)
            if (HeapClassById(i) && ClassIdIsKindOf(i, kDDOClass) && i != kFrontPanelClass && i != kDIderedaClass)
                m_classes.push_back(i);
        m_out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        m_out.Array(SaveTag("ddoList"), 2);
        for (const int32_t uid : {3, 4}) {
            // The controller and its control get the same type, while the control's class may be
            // one that does not suit it.
            const int32_t type = Type();
            m_out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), type);
            Control(SaveTag("ddo"), type, 0);
            m_out.Close(kArrayElementTag);
        }
        m_out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 5);
        m_out.Shorts(SaveTag("bounds"), {0, 0, 200, 200}).Array(SaveTag("zPlaneList"), 2);
        m_out.Reference(kArrayElementTag, 3).Reference(kArrayElementTag, 4).Close(SaveTag("zPlaneList"));
        m_out.Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    }
    const std::string& Bytes() const { return m_out.Bytes(); }
    // One past the last uid given out, so loops run from 6 to below it.
    int32_t Uids() const { return m_uid; }

private:
    int32_t Type() { return int32_t(m_random() % kOneNumber + 1); }
    // A third is what the type is for.
    int32_t ClassFor(int32_t type) {
        static constexpr int32_t kUsual[] = {kNumericClass, kArrayClass,        kClusterClass,
                                             kStringClass,  kTableControlClass, kBooleanClass,
                                             kPathClass,    kVariantClass,      kClusterClass};
        // In two of three cases any class is taken, otherwise the one for the type. The table
        // follows the order of Type, hence type - 1; its last entry is for kOneNumber, a cluster
        // as well.
        return m_random() % 3 ? m_classes[m_random() % m_classes.size()] : kUsual[type - 1];
    }
    // Calls itself for parts, for the two elements of a cluster and for the element of an array.
    // Below depth 3 nothing more is nested: parts are then plain ones and clusters and arrays stay
    // without elements, which bounds the size of the stream.
    void Control(int32_t tag, int32_t type, int32_t depth) {
        const int32_t classId = ClassFor(type), parts = int32_t(m_random() % 4);
        Begin(tag, classId).Int(SaveTag("typeDesc"), type).Array(SaveTag("partsList"), parts);
        for (int32_t i = 0; i < parts; i++) {
            if (depth < 3 && m_random() % 2)
                Control(kArrayElementTag, Type(), depth + 1);
            else
                Look();
        }
        m_out.Close(SaveTag("partsList"));
        if (depth < 3 && ClassIdIsKindOf(classId, kClusterClass)) {
            m_out.Array(SaveTag("ddoList"), 2);
            for (int i = 0; i < 2; i++) Control(kArrayElementTag, Type(), depth + 1);
            m_out.Close(SaveTag("ddoList"));
        } else if (depth < 3 && classId == kArrayClass) {
            Control(SaveTag("ddo"), Type(), depth + 1);
        }
        m_out.Close(tag);
    }
    void Look() {
        static constexpr int32_t kLooks[] = {kCosmeticClass, kLabelClass, kNumericLabelClass, kMultiLabelClass,
                                             kAnnexClass,    kGridClass,  kScaleClass,        kGrouperClass};
        const int32_t classId = kLooks[m_random() % std::size(kLooks)];
        Begin(kArrayElementTag, classId);
        // The uid is from 0 to 19, so it may be that of the annex, of something around it, of an
        // unrelated object or of none at all.
        if (classId == kAnnexClass) m_out.Reference(SaveTag("wizData"), int32_t(m_random() % 20));
        m_out.Close(kArrayElementTag);
    }
    // Gives out the next uid and leaves the object open: the caller adds its items and closes it
    // with the same tag.
    HeapStream& Begin(int32_t tag, int32_t classId) {
        static constexpr int32_t kParts[] = {0,
                                             kNumberTextPart,
                                             kTextPart,
                                             kRingTextPart,
                                             kContentPart,
                                             kAnnexPart,
                                             kValueDisplayPart,
                                             kIndexDisplayPart,
                                             kTypeDefControlPart,
                                             kElementPart,
                                             kWrappedValuePart,
                                             kScalePart,
                                             kGridPart};
        // At most 59, so each object ends by 119 and the test's clicks, from 0 to 119 both ways,
        // can reach it.
        const auto at = int32_t(m_random() % 60);
        return m_out.Object(tag, classId, m_uid++)
            .Int(SaveTag("partID"), kParts[m_random() % std::size(kParts)])
            .Shorts(SaveTag("bounds"), {at, at, at + 60, at + 60});
    }

    FuzzRandom& m_random;
    std::vector<int32_t> m_classes;
    int32_t m_uid = 6;
    HeapStream m_out;
};
// Whoever takes the value for another one finds something there.
void Fill(QXDataPtr value) {
    // The size comes first, since a new array may have no elements for the loop below to fill. Two
    // dimensions get 2 by 2, which makes four elements.
    if (value.type.IsArray()) value.type.NumDims() == 1 ? value.SetArraySize(2) : value.SetArraySize2D(2, 2);
    // Arrays and clusters are both walked by element, down to the texts and numbers in them.
    if (value.type.IsCluster() || value.type.IsArray())
        for (int32_t i = 0; i < value.ArrayElementCount(); i++) Fill(value.Element(i));
    if (value.type.IsString()) value.SetString("0123456789abcdef");
    if (value.type.IsNumeric()) value.SetInt32(0x1234567);
}

TEST_F(DamagedContainersFuzzThreadTest, ControlsOfAnyTypeLieInAnyOthers) {
    int32_t shown = 0;
    const uint32_t runs = Fuzz(300, [&](FuzzRandom& random) {
        const AnyPanel any(random);
        const std::unique_ptr<VirtualInstrument> vi = Load(any.Bytes());
        if (!vi) return;
        for (const uint32_t uid : {3u, 4u}) {
            const auto* const controller = static_cast<FPDCO*>(HeapUIDToObj(vi->GetFPHeap(), uid));
            // Filled between loading and opening, so that the first drawing already meets these
            // values. A controller may have come out of loading without data.
            if (controller->data) Fill(controller->data->operate);
            if (controller->data) Fill(controller->data->defaultValue);
        }
        if (!OpenFrontPanel(vi.get(), true)) return;
        shown++;
        WindowsFixture::Pump();
        // The window is asked for anew each time, as a click may have closed the panel.
        for (int i = 0; i < 3 && HeapGetWindow(vi->GetFPHeap()); i++) {
            Click(HeapGetWindow(vi->GetFPHeap()), int(random() % 120), int(random() % 120));
            WindowsFixture::Pump();
        }
        // The commands may do away with the heap, so it is fetched again for each uid. Uids whose
        // objects were not loaded, or are no controls, are passed over.
        for (int32_t uid = 6; uid < any.Uids() && vi->GetFPHeap(); uid++) {
            BasicObject* const object = HeapUIDToObj(vi->GetFPHeap(), uint32_t(uid));
            if (ObjIsKindOf(object, kDDOClass)) UseDataMenu(static_cast<DDO*>(object));
        }
    });
    // A run that fails to load or open ends early and checks little. More than a quarter must get
    // as far as a window, or the test would say nothing.
    EXPECT_GT(shown, int32_t(runs / 4));
}

TEST_F(DamagedContainersFuzzThreadTest, TheyDoNoHarm) {
    const std::string bytes = PanelStream().Bytes();
    int32_t shown = 0;
    const uint32_t runs = Fuzz(200, [&](FuzzRandom& random) {
        std::string damaged = bytes;
        if (random() % 2) {  // a number that is as large or as small as can be
            // Looks for three zero bytes from a random place on and overwrites the four bytes
            // starting there, so the length stays the same. If none are found, find gives the
            // largest size_t, the condition below fails and the stream is used unchanged.
            const size_t at = damaged.find(std::string(3, '\0'), random() % damaged.size());
            if (at < damaged.size() - 4)
                damaged.replace(at, 4, HeapStream::Number(random() % 2 ? INT32_MAX : INT32_MIN));
        } else {
            damaged = Damaged(bytes, random);
        }
        const std::unique_ptr<VirtualInstrument> vi = Load(damaged);
        if (!vi || !OpenFrontPanel(vi.get(), true)) return;
        shown++;
        WindowsFixture::Pump();
        for (int i = 0; i < 4 && HeapGetWindow(vi->GetFPHeap()); i++) {
            Click(HeapGetWindow(vi->GetFPHeap()), int(random() % 200), int(random() % 350));
            WindowsFixture::Pump();
            // Asked again because the click before may have closed the window. The key is a digit,
            // which goes to whatever the click has put in focus.
            if (WindHandle window = HeapGetWindow(vi->GetFPHeap())) SendKey(window, '0' + random() % 10);
            WindowsFixture::Pump();
        }
        // One remainder is drawn for each run, so about ten of the 399 uids are tried instead of
        // all. The limit of 400 covers the uids up to 330; the parts that Cells numbers from 5100
        // on are not tried.
        const uint32_t any = random() % 40;
        for (uint32_t uid = 1; uid < 400 && vi->GetFPHeap(); uid++) {
            BasicObject* const object = uid % 40 == any ? HeapUIDToObj(vi->GetFPHeap(), uid) : nullptr;
            if (ObjIsKindOf(object, kDDOClass)) UseDataMenu(static_cast<DDO*>(object));
        }
    });
    // As above, enough of the damaged panels must still open for the clicks, keys and commands to
    // have been tried.
    EXPECT_GT(shown, int32_t(runs / 4));
}

}  // namespace
