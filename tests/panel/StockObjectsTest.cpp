/*
 * Checks that a panel whose saved text names stock objects by number gets their parts when it is
 * loaded. Control writes the XML of one control and Load wraps such texts into a heap with one
 * pane and loads it into a new VI. The test then finds the objects by their uid and compares what
 * the text said with what the stock objects added.
 */
#include "heapobjs/StockObjects.h"

#include "AppTexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "tdcore/SharedTDs.h"

namespace {

// A control of a panel, of which the file says its place and the text of its label.
std::string Control(int uid, const char* objectClass, int number, const char* bounds, const char* name) {
    // With uid 10, the outer element gets 100, the control 101 and its label 102, and the type is
    // 10 / 10 = 1. Load lists the outer elements as 100, 200 and so on, so callers must pass 10,
    // 20, 30 in this order.
    const std::string id = std::to_string(uid), type = std::to_string(uid / 10);
    return "<SL__arrayElement class=\"fPDCO\" uid=\"" + id + "0\"><typeDesc>TypeID(" + type +
           ")</typeDesc><ddo class=\"" + objectClass + "\" uid=\"" + id + "1\" stockObj=\"" + std::to_string(number) +
           "\"><typeDesc>TypeID(" + type + ")</typeDesc><bounds>(" + bounds +
           ")</bounds><partsList elements=\"3\"><SL__arrayElement index=\"0\" class=\"label\" uid=\"" + id +
           "2\"><textRec class=\"textHair\"><mode>64</mode><text>\"" + name +
           "\"</text><view>(1, 1, 17, 59)</view><bgColor>1000000</bgColor></textRec></SL__arrayElement></partsList>"
           "</ddo></SL__arrayElement>\n";
}

class StockObjectsThreadTest : public TextOnPanelTest {
protected:
    void TearDown() override {
        DisposeStockObjects();
        TextOnPanelTest::TearDown();
    }
    // The count goes into both lists of the text, so it must match the number of controls passed.
    ObjectHeap* Load(int32_t count, const std::string& controls) {
        std::string listed;
        for (int32_t i = 0; i < count; i++)
            listed += "<SL__arrayElement uid=\"" + std::to_string(100 * (i + 1)) + "\"/>";
        const std::string text =
            "<SL__rootObject class=\"oHExt\" uid=\"1\"><pBounds>(0, 0, 250, 420)</pBounds>"
            "<root class=\"superCluster\" uid=\"2\"><ddoList elements=\"" +
            std::to_string(count) + "\">" + controls +
            "</ddoList><paneHierarchy class=\"pane\" uid=\"3\"><bounds>(0, 0, 250, 420)</bounds><partsList "
            "elements=\"1\">"
            "<SL__arrayElement class=\"cosmetic\" uid=\"4\" stockObj=\"9\"><partID>28</partID><bounds>(0, 0, 250, 420)"
            "</bounds><image class=\"Image\"><ImageResID>-365</ImageResID></image></SL__arrayElement></partsList>"
            "<zPlaneList elements=\"" +
            std::to_string(count) + "\">" + listed + "</zPlaneList></paneHierarchy></root></SL__rootObject>";
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        // The text names types by number, from 1 on in this order, so they have to be there before
        // the heap is loaded.
        SetPanelTypes(*vi, {GetFloat64TDR(), GetStringTDR(), GetFloat64TDR()});
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        EXPECT_EQ(0, LoadHeap(heap, kXMLHeap, text.data(), text.size(), 0x22308000, nullptr));
        return heap;
    }
    TestApp app;
    AppTexts texts;
};

TEST_F(StockObjectsThreadTest, SavedPanelsSayOnlyWhatIsDifferent) {
    constexpr int32_t kNumbers[] = {9, 10, 79, 80, 81, 87, 91, 224};
    for (const int32_t number : kNumbers) {
        const BasicObject* const object = LookupStockObject(number);
        ASSERT_TRUE(object) << number;
        // Looking up by number and by class must agree: each of these numbers is the one stock
        // number of its object's class.
        EXPECT_EQ(std::vector{number}, StockNumbersForClass(ObjClassId(object)));
    }
    EXPECT_FALSE(LookupStockObject(1));

    // The third control is a numeric that names 81, the number of the string control. Such a
    // control must still load, but without the parts of the foreign stock object.
    ObjectHeap* const heap = Load(3, Control(10, "stdNumeric", 80, "30, 20, 74, 120", "Level") +
                                         Control(20, "stdString", 81, "100, 20, 144, 160", "Title") +
                                         Control(30, "stdNumeric", 81, "150, 20, 194, 120", "another class's"));
    auto* const level = static_cast<DDO*>(HeapUIDToObj(heap, 101));
    ASSERT_TRUE(ObjIsKindOf(level, kNumericClass));
    const auto* const name = static_cast<Label*>(FindPart(level, kLabelPart));
    ASSERT_TRUE(name);
    EXPECT_EQ(102u, name->uid);
    EXPECT_EQ("Level", StrOf(name->GetText()));
    // The text of the control has no frame, so a frame can come from nowhere but the stock object.
    // It must belong to the loaded control.
    const Part* const frame = FindPart(level, kFramePart);
    ASSERT_TRUE(frame);
    EXPECT_EQ(level, frame->owner);
    // The frame begins 20 below the top of its control: 30 + 20 = 50 here, and 100 + 20 = 120 for
    // the title.
    EXPECT_EQ(50, frame->bounds.top) << "it counts from the control";
    EXPECT_EQ(120, frame->bounds.right);
    auto* const title = static_cast<DDO*>(HeapUIDToObj(heap, 201));
    ASSERT_TRUE(ObjIsKindOf(title, kStringClass));
    EXPECT_EQ(120, FindPart(title, kFramePart)->bounds.top);
    const auto* const plain = static_cast<DDO*>(HeapUIDToObj(heap, 301));
    ASSERT_TRUE(ObjIsKindOf(plain, kNumericClass));
    EXPECT_FALSE(FindPart(plain, kFramePart));
}

}  // namespace
