/*
 * Loads a panel with five controls and a free label from XML text, opens it, places a decoration
 * and two labels on it and saves the window's pixels as a picture. SetUp first fills a resource
 * file in memory from two files under /tmp. Load then wraps the strings made by Control into a
 * whole panel heap for a new VI. The checks cover error codes and the replies of the placing
 * calls, while the picture itself is compared with nothing.
 */
#include "heapobjs/StockObjects.h"
#include <fstream>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "panel/NewObjects.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "tdcore/SharedTDs.h"

namespace {

// A control of a panel, of which the file says its place and the text of its label.
std::string Control(int uid, const char* objectClass, int number, const char* bounds, const char* name) {
    // The uids and the type all come from one number: 10 gives the element 100, the ddo 101, the
    // label 102 and TypeID(1). Numbers therefore go up in tens, in step with the types and the
    // uids that Load expects.
    const std::string id = std::to_string(uid), type = std::to_string(uid / 10);
    return "<SL__arrayElement class=\"fPDCO\" uid=\"" + id + "0\"><typeDesc>TypeID(" + type +
           ")</typeDesc><ddo class=\"" + objectClass + "\" uid=\"" + id + "1\" stockObj=\"" + std::to_string(number) +
           "\"><typeDesc>TypeID(" + type + ")</typeDesc><bounds>(" + bounds +
           ")</bounds><partsList elements=\"3\"><SL__arrayElement index=\"0\" class=\"label\" uid=\"" + id +
           "2\"><textRec class=\"textHair\"><mode>64</mode><text>\"" + name +
           "\"</text><view>(1, 1, 17, 59)</view><bgColor>1000000</bgColor></textRec></SL__arrayElement></partsList>"
           "</ddo></SL__arrayElement>\n";
}

}  // namespace
#include <cstdio>
#include <fstream>
// Writes a binary PPM: a text header with width, height and the highest value 255, then three
// bytes for each pixel. The size comes from the content rectangle, so the pixels have to cover
// exactly that area, row by row.
static void SavePictureOf(WindHandle window, const char* file) {
    const std::vector<uint32_t> pixels = PictureOf(window);
    Rect r;
    WGetContentRect(window, &r);
    FILE* out = fopen(file, "wb");
    fprintf(out, "P6 %d %d 255\n", r.right - r.left, r.bottom - r.top);
    // Shifting binds tighter than masking, so each channel is moved down first: 0x00FF8000 gives
    // the bytes 255, 128, 0.
    for (uint32_t p : pixels) { fputc(p >> 16 & 255, out); fputc(p >> 8 & 255, out); fputc(p & 255, out); }
    fclose(out);
}
namespace {
class ZzStockLookThreadTest : public TextOnPanelTest {
protected:
    void TearDown() override {
        // The stock objects go before the base fixture takes down what it has set up.
        DisposeStockObjects();
        TextOnPanelTest::TearDown();
    }
    // count must be the number of Control strings, made with 10, 20, 30 and so on, because they
    // are listed again by uid. others may hold one element at most: it adds exactly one to the
    // count of the z-plane list, however long it is.
    ObjectHeap* Load(int32_t count, const std::string& controls, const std::string& others = "") {
        std::string listed;
        // These elements have a uid and nothing else, so they refer to controls written out in the
        // ddoList: 100 to 500 for a count of five.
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
            std::to_string(count + (others.empty() ? 0 : 1)) + "\">" + listed + others +
            "</zPlaneList></paneHierarchy></root></SL__rootObject>";
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        // TypeID(1) to TypeID(5) in the text mean these in their order, so the control made with
        // 10 is a float and the one made with 50 a path.
        SetPanelTypes(*vi, {GetFloat64TDR(), GetStringTDR(), GetBooleanTDR(), GetInt32TDR(), GetPathTDR()});
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        EXPECT_EQ(0, LoadHeap(heap, kXMLHeap, text.data(), text.size(), 0x22308000, nullptr));
        return heap;
    }
    TestApp app;
    void SetUp() override {
        TextOnPanelTest::SetUp();
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        EXPECT_EQ(0, RCreateMemFile(&app.resFile, 0, 0));
        // Lines that begin with a comment mark are dropped, so a comment in that file must fit on
        // its line. The other lines go into one resource with their line breaks.
        std::ifstream in("/tmp/p1a_stock.xml");
        std::string line, all;
        while (std::getline(in, line)) if (!line.starts_with("<!--")) all += line + "\n";
        EXPECT_EQ(0, RFReadWrite(app.resFile).AddFromPtr(all.data(), uint32_t(all.size()), FourCC("FPHX"), 1, nullptr));
        std::ifstream t("/tmp/p1a_templates.bin", std::ios::binary);
        // Each record has a head of three 32-bit words in the machine's byte order: type, number
        // and count of bytes. That many bytes follow, and the loop ends when no whole head is
        // left.
        uint32_t head[3];
        while (t.read(reinterpret_cast<char*>(head), 12)) {
            std::string bytes(head[2], 0);
            t.read(bytes.data(), head[2]);
            EXPECT_EQ(0, RFReadWrite(app.resFile).AddFromPtr(bytes.data(), head[2], head[0], int32_t(head[1]), nullptr));
        }
    }
};

TEST_F(ZzStockLookThreadTest, Look) {
    ObjectHeap* const heap =
        Load(5,
             Control(10, "stdNumeric", 80, "10, 10, 54, 110", "Level") +
                 Control(20, "stdString", 81, "10, 130, 54, 270", "Title") +
                 Control(30, "stdBool", 79, "10, 300, 58, 380", "Pump") +
                 Control(40, "stdRing", 87, "80, 10, 124, 130", "Mode") +
                 Control(50, "stdPath", 91, "80, 150, 124, 350", "File"),
             "<SL__arrayElement class=\"label\" uid=\"900\" stockObj=\"10\"><bounds>(200, 20, 218, "
             "200)</bounds><textRec class=\"textHair\"><mode>64</mode><text>\"a free text\"</text><view>(201, 21, 217, "
             "199)</view><bgColor>1000000</bgColor></textRec></SL__arrayElement>");
    Open();
    WindowsFixture::Pump();
    EXPECT_EQ(uint32_t{kReplyResized}, PlaceDecorationAt(heap, {140, 30}, true));
    EXPECT_EQ(uint32_t{kReplyResized}, PlaceLabelWithText(heap, {150, 120}, "placed text", true));
    EXPECT_EQ(uint32_t{kReplyResized}, PlaceLabelAt(heap, "another", {180, 120}));
    // Handles what the placing calls have left to do in the window before its pixels are read.
    WindowsFixture::Pump();
    SavePictureOf(window, "/tmp/p1a_look.ppm");
}

}  // namespace
