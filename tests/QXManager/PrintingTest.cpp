/*
 * Prints pages through the whole path from drawing calls to the print command and examines what
 * arrives. The command is replaced: by cat, which keeps the PostScript for a search in its text,
 * or by Ghostscript, which turns it into bitmaps that PrintedPage reads. Print wraps the opening
 * and closing of job, document and pages around a function that draws one page. Settings are
 * shared by all tests of the process, so whoever changes one puts it back. Places on paper are
 * points from the printable corner, half an inch inside the sheet.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <cmath>
#include <sstream>

#include "DebugCapture.h"
#include "InUTF8.h"
#include "LocaleFolder.h"
#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Fades.h"
#include "QXManager/Fonts.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/PrintSettings.h"
#include "QXManager/Shapes.h"
#include "QXManager/TextRecord.h"
#include "TempFolder.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessMark.h"
#include "windows/WindowsFixture.h"

namespace {

struct PrintingTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());
        PInit();
        // The command gets the document on its standard input, so this keeps it where Printed
        // finds it.
        SetCommand("cat > " + Document());
    }
    void TearDown() override {
        SetCommand("lpr");
        WindowsFixture::TearDown();
    }
    static void SetCommand(const std::string& command) { PrintConfig().command.SetValue(&command); }
    std::string Document() const { return folder / "document.ps"; }
    std::string Printed() const { return folder.Read("document.ps"); }

    template <class Draw>
    void Print(Draw draw, int pages = 1) {
        POpen(nullptr);
        // The holder disposes of the record at the end, also when the assertion below leaves
        // early. Such a failure leaves only Print, and the test itself goes on.
        const AutoDSHandle<> record(reinterpret_cast<UHandle>(PDefault()));
        const auto handle = reinterpret_cast<PrintRecordHandle>(record.Get());
        WSetupSave save;
        ASSERT_NE(nullptr, POpenDoc(handle, &save));
        for (int page = 0; page < pages; page++) {
            POpenPage(handle);
            draw(page);
            PClosePage(handle);
        }
        PCloseDoc(handle, &save);
        PClose();
    }

    TempFolder folder;
};

// The places and sizes here are looked up by number in ThePrinterShowsWhatWasDrawn; whoever moves
// a shape has to change them there too.
void DrawSamples() {
    // The colour goes into the lower half of the pair, and the upper one says that there is no
    // background.
    const auto text = [](const char* t, Rect r, uint32_t flags, uint32_t color) {
        DDrawTextInRect(&r, flags, reinterpret_cast<const uint8_t*>(t), int32_t(strlen(t)), gStandardFonts.application,
                        color | uint64_t{kNoColor} << 32, kBlackOnWhite);
    };
    DSelectNormPen(0xFF0000, 0);
    Rect r = {10, 10, 60, 110};
    DPaintRect(&r);
    DSelectNormPen(0x0000FF, 0);
    DFrameRect(&r);
    r = {10, 130, 60, 230};
    DPaintOval(&r);
    DSelectNormPen(0, 0);
    DFrameOval(&r);
    r = {10, 250, 60, 350};
    DPaintRoundRect(&r, 20, 20);
    DPaintArc(&(r = {70, 10, 120, 60}), 0, 90);
    DFrameArc(&(r = {70, 70, 120, 120}), 90, 180);
    // Points are vertical first. The sixth repeats the first, so that five lines close the star.
    // They cross, and the middle must stay empty: the test finds white there.
    const Point star[] = {{70, 150}, {120, 170}, {85, 135}, {85, 165}, {120, 130}, {70, 150}};
    DPaintPoly(star, 5, 2);
    DPolyLine(star, 5);
    DSelectPen(gGrayPen, 0, 0xFFFFFF);
    DPaintRect(&(r = {70, 200, 120, 250}));
    DMoveTo(360, 120);  // where the pattern begins anew
    DLineTo(360, 80);
    DMoveTo(370, 88);
    DLineTo(410, 88);
    DMoveTo(430, 70);
    DLineTo(470, 110);
    PenState dashed = {};
    dashed.fore = 0x008000;
    dashed.width = 3;
    dashed.style = 1;
    const int32_t pen = DNewPen(-1, kPenFore | kPenWidth | kPenStyle, &dashed);
    DSelectPen(pen, 0, 0xFFFFFF);
    DMoveTo(260, 70);
    DLineTo(350, 120);
    DDestroyPen(pen);
    // Parentheses and backslashes have a meaning in PostScript strings and have to arrive as text.
    // The literal is in two parts because C is a hexadecimal digit and would become part of the
    // escape before it.
    text(
        "Left (text) \\ of 20 \xC2\xB0"
        "C",
        {130, 10, 150, 180}, 0, 0);
    text("Right", {130, 200, 150, 350}, kAlignRight, 0x800000);
    text("\xCE\xA9 \xCE\xBC \xE2\x82\xAC", {150, 10, 170, 100}, 0, 0x0000FF);
    text("Upwards", {130, 360, 230, 380}, kRotatedText2, 0);
    text("Downwards", {130, 390, 230, 410}, kRotatedText1, 0);
    text("Several words that have to be wrapped into lines, which lie below each other.", {180, 10, 260, 120},
         kWrapWords, 0);
    int32_t image = 0;
    const Rect bounds = {0, 0, 20, 30};
    if (!ICreatePixmap(gCurWind, &bounds, 0, &image, 0)) {
        IPortSave save;
        IOpen(image, &save);
        // Thirty columns whose red grows by 8, so that a colour tells the column: 29 * 8 = 232
        // makes the last one 0xE80040.
        for (int i = 0; i < 30; i++) {
            DSelectNormPen(uint32_t(i * 8) << 16 | 0x40, 0);
            DPaintRect(&(r = {0, int16_t(i), 20, int16_t(i + 1)}));
        }
        IClose(image, &save);
        IDraw(image, nullptr, &(r = {180, 140, 220, 200}), kBlackOnWhite, kBlackOnWhite);
        // Columns 20 to 29, whose reds go from 160 (0xA0) to 232 (0xE8), drawn at twice their
        // size.
        const Rect part = {10, 20, 20, 30};
        IDraw(image, &part, &(r = {350, 10, 370, 30}), kBlackOnWhite, kBlackOnWhite);
        DFadeImage(&(r = {180, 220, 220, 280}), image, 0.5f);
        IRelease(image);
    }
    DSelectNormPen(0, 0);
    DPaintRect(&(r = {180, 300, 220, 350}));
    // Half of the black rectangle of 40 by 50 turns white, which leaves about 1000 dark pixels.
    DFadeRect(&r, 0xFFFFFF, 0.5f);
    DrawOval(&(r = {280, 200, 330, 250}), 0xFF0000, 0x0000FF, kPlainShape, 4, 0);
    DrawHalfOval(&(r = {280, 260, 330, 310}), 0xFF0000, 0x0000FF, kPlainShape | kFramedStyle, kRightShape);
    constexpr uint32_t kFlat = kPlainShape | kStyledShape | kFramedStyle;
    DrawOval(&(r = {280, 320, 330, 370}), 0xFF0000, kNoColor, kFlat, 1, 0);
    DrawRndRect(&(r = {280, 380, 330, 430}), kNoColor, 0x0000FF, kFlat, 1, 0);
    DrawRndRect(&(r = {280, 440, 330, 490}), 0xFF0000, kNoColor, kFlat, 1, 0);
    const float scale = 0.7f;
    PSBeginSectionScale(&scale, 0, 0);
    // Left and right are both 151, so the clip is empty and the rectangle below mustn't show. At a
    // scale of 0.7 it would lie from 280 to 350 down and from 70 to 140 across, within the area
    // that the test searches.
    const Rect nothing = {400, 151, 500, 151};  // the clip of what its pane doesn't show
    WSetClipRect(&nothing, nullptr);
    DPaintRect(&(r = {400, 100, 500, 200}));
    PSEndSectionScale();
}

// A page as the printer shows it, a pixel for each point.
struct PrintedPage {
    // Reads a binary PPM file: a word for the kind, perhaps a comment line, width, height, the
    // largest value, then three bytes a pixel.
    explicit PrintedPage(const std::string& ppm) {
        std::istringstream in(ppm);
        std::string word;
        in >> word >> std::ws;
        if (in.peek() == '#') std::getline(in, word);
        in >> width >> height >> word;
        // Just one character parts the header from the pixels. Skipping all white space could
        // swallow pixels whose bytes look like it.
        in.get();
        pixels.assign(std::istreambuf_iterator<char>(in), {});
    }
    uint32_t At(int h, int v) const {  // from the corner of what can be printed on
        // The printable corner lies 36 points, half an inch, from both edges of the sheet. With a
        // width of 612, h 50 and v 30 give (66 * 612 + 86) * 3 = 121434.
        const size_t at = (size_t(v + 36) * size_t(width) + size_t(h + 36)) * 3;
        // Behind the last pixel comes a value that no pixel can have, as those use 24 bits.
        // DarkPixels takes it for light.
        if (at + 2 >= pixels.size()) return 0xFFFFFFFF;
        const auto part = [&](size_t i) { return uint32_t{uint8_t(pixels[at + i])}; };
        return part(0) << 16 | part(1) << 8 | part(2);
    }
    // Goes by the blue byte alone, so red counts as dark and pure blue doesn't.
    int DarkPixels(Rect r) const {
        int dark = 0;
        for (int v = r.top; v < r.bottom; v++)
            for (int h = r.left; h < r.right; h++) dark += (At(h, v) & 0xFF) < 0x80;
        return dark;
    }
    int width = 0, height = 0;
    std::string pixels;
};

TEST_F(PrintingTest, ThePrinterShowsWhatWasDrawn) {
    // At 72 dots per inch a pixel is a point, and 612 by 792 of them are a Letter sheet.
    // Ghostscript puts the number of the page in place of %d, from 1 on.
    SetCommand("gs -q -dBATCH -dNOPAUSE -sDEVICE=ppmraw -r72 -g612x792 -sOutputFile=" + (folder / "page%d.ppm") + " -");
    const std::vector<uint32_t> wide(25000 * 2, 0xFF204060);  // printers take no string as long as its rows
    const Rect line = {240, 100, 260, 300};
    const auto drawWide = [&wide, &line] {
        const PixelBlock block = {reinterpret_cast<const uint8_t*>(wide.data()), 25000, 2, 32};
        PSCopyImage(block, {0, 0, 25000, 2}, {}, {}, false, {100, 100, 200, 300}, 0, 0);
        DSelectNormPen(0xFF0000, 0);
        // Drawn behind the wide image, so it shows that the printer was still in step after all
        // those rows.
        const Rect after = {210, 100, 230, 300};
        DPaintRect(&after);
        const std::string text = "\xCE\xA9" + std::string(1000, 'M');  // the printer lacks its first letter
        DDrawTextInRect(&line, 0, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                        gStandardFonts.application, kBlackOnWhite, kBlackOnWhite);
    };
    // The second page just chooses a pen and has to come out blank, but it must come out. The
    // third has the long rows and the long text.
    Print([&](int page) { page == 2 ? drawWide() : page ? DSelectNormPen(0, 0) : DrawSamples(); }, 3);
    ASSERT_EQ(0, PError());
    const PrintedPage page(folder.Read("page1.ppm"));
    ASSERT_EQ(612, page.width);
    // Horizontal before vertical, unlike in the rectangles. The shades of the images tell which
    // column was printed where.
    const struct {
        const char* what;
        int h, v;
        uint32_t color;
    } places[] = {
        {"rectangle", 50, 30, 0xFF0000},     {"its frame", 10, 30, 0x0000FF},     {"oval", 180, 35, 0x0000FF},
        {"beside it", 132, 12, 0xFFFFFF},    {"wedge", 40, 80, 0x000000},         {"the rest of it", 20, 80, 0xFFFFFF},
        {"in the star", 150, 90, 0xFFFFFF},  {"image, left", 141, 200, 0x000040}, {"image, right", 198, 200, 0xE80040},
        {"faded image", 278, 200, 0xE80040}, {"without ink", 400, 400, 0xFFFFFF}, {"lamp", 225, 305, 0x0000FF},
        {"ring, left", 201, 305, 0xFF0000},  {"ring, right", 248, 305, 0xFF0000}, {"half oval", 300, 305, 0x0000FF},
        {"in a ring", 345, 305, 0xFFFFFF},   {"without frame", 382, 305, 0x0000FF}, {"in a frame", 465, 305, 0xFFFFFF},
        {"part, left", 10, 360, 0xA00040},   {"part, right", 28, 360, 0xE80040},
    };
    for (const auto& place : places) EXPECT_EQ(place.color, page.At(place.h, place.v)) << place.what;
    const Rect texts[] = {
        {130, 10, 150, 180}, {130, 300, 150, 350}, {130, 360, 230, 380}, {130, 390, 230, 410}, {180, 10, 260, 120}};
    // Letters can't be compared pixel by pixel, since fonts differ, so some ink in each place has
    // to do.
    for (const Rect& r : texts) EXPECT_GT(page.DarkPixels(r), 20) << r.top << " " << r.left;
    EXPECT_EQ(0, page.DarkPixels({130, 200, 150, 290})) << "it stands on the right";
    EXPECT_NEAR(1000, page.DarkPixels({180, 300, 220, 350}), 300) << "what is faded shows";
    EXPECT_EQ(0, page.DarkPixels({270, 60, 360, 150})) << "what is clipped away doesn't";
    // The line is 40 points long and half of it is gaps.
    EXPECT_NEAR(20, page.DarkPixels({80, 358, 122, 363}), 4) << "a dotted line, upright";
    EXPECT_NEAR(20, page.DarkPixels({86, 368, 91, 413}), 4) << "and one that is level";
    // A diagonal of 40 by 40. Were the whole square filled, there would be 1600 dark pixels.
    EXPECT_NEAR(80, page.DarkPixels({65, 425, 115, 475}), 50) << "a slanted one is no rectangle";
    EXPECT_EQ(0, PrintedPage(folder.Read("page2.ppm")).DarkPixels({0, 0, 720, 540}));
    const PrintedPage last(folder.Read("page3.ppm"));
    EXPECT_EQ(0x204060, last.At(200, 150));
    EXPECT_EQ(0xFF0000, last.At(200, 220));
    EXPECT_NEAR(1000, last.DarkPixels(line), 700) << "a line that is longer than the page";
}

TEST_F(PrintingTest, TextsInOldEncodingsAreReadableOnPaper) {
    LocaleFolder locales(LC_CTYPE);
    if (!locales.Use("el_GR", "ISO-8859-7")) GTEST_SKIP() << "needs localedef and its sources";
    const Rect line = {40, 10, 60, 300};
    Print([&](int) {
        // In ISO 8859-7 the byte 0xD9 is a capital omega.
        DDrawTextInRect(&line, 0, reinterpret_cast<const uint8_t*>("5 \xD9"), 3, gStandardFonts.application,
                        kBlackOnWhite, kBlackOnWhite);
    });
    ASSERT_EQ(0, PError());
    // As text, the string would begin with these characters. Even the digit goes into the picture,
    // as the whole text is drawn in one way.
    EXPECT_EQ(std::string::npos, Printed().find("(5 ")) << "the printer has no Greek letters, so it gets a picture";
}

TEST_F(PrintingTest, LettersThatThePrinterLacksAreUnderlinedInAllFonts) {
    constexpr int kFonts = 50;  // for each a larger one is made, so that their table grows meanwhile
    const Rect line = {40, 10, 200, 300};
    std::vector<int32_t> fonts;
    // In UTF-8 the two bytes below are one letter, so one underline is due for each text.
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.UTF-8"));
    Print([&](int) {
        for (int i = 0; i < kFonts; i++) {
            // Sizes go from 50 to 99, so no two fonts are the same. They are kept until printing
            // is over and disposed of afterwards.
            fonts.push_back(TModifyFont(gStandardFonts.application, nullptr, int16_t(50 + i), kUnderline, 0,
                                        kChangeSize | kChangeStyle));
            DDrawTextInRect(&line, 0, reinterpret_cast<const uint8_t*>("\xCE\xA9"), 2, fonts.back(),
                            uint64_t{kNoColor} << 32, kBlackOnWhite);
        }
    });
    setlocale(LC_CTYPE, "C");
    for (const int32_t font : fonts) TDisposeFont(font);
    const std::string text = Printed();
    int lines = 0;
    // An underline is a filled rectangle in the document, and nothing else on this page is, so
    // their number must be that of the fonts.
    for (size_t at = text.find(" rect fill"); at != text.npos; at = text.find(" rect fill", at + 1)) lines++;
    EXPECT_EQ(kFonts, lines);
}

TEST_F(PrintingTest, LongLinesComeInArraysThatPrintersTake) {
    std::vector<Point32> points;
    // A zigzag of 70001 points, where each point can be told by its number in the text.
    // DPolyLine32 gets the count of lines, one less.
    for (int32_t i = 0; i <= 70000; i++) points.push_back({i % 2, i});
    Print([&](int) {
        DSelectNormPen(0, 0);
        DPolyLine32(points.data(), int32_t(points.size()) - 1);
    });
    const std::string printed = Printed();
    // Arrays in PostScript hold up to 65535 elements. The first ends with point 65535, and the
    // next line starts from that same point, so there is no gap between them. Horizontal comes
    // first in the text.
    const size_t end = printed.find("[65535 1]] polyLine\n65535 1[[65536 0]");
    ASSERT_NE(std::string::npos, end);
    EXPECT_NE(std::string::npos, printed.find("[70000 0]] polyLine\n", end));
}

// A page can't be read, so what lies below has to come from elsewhere.
TEST_F(PrintingTest, PicturesShineThroughOnPaper) {
    SetCommand("gs -q -dBATCH -dNOPAUSE -sDEVICE=ppmraw -r72 -g612x792 -sOutputFile=" + (folder / "page%d.ppm") + " -");
    const Rect frame = {0, 0, 100, 100};
    // Makes a picture of 100 by 100 and records what the given function draws. The caller releases
    // it.
    const auto record = [&frame](auto draw) {
        int32_t picture = 0;
        EXPECT_EQ(0, ICreatePict(gCurWind, &frame, 0, nullptr, 0, &picture));
        IPortSave save;
        IOpen(picture, &save);
        draw();
        IClose(picture, &save);
        return picture;
    };
    Print([&](int) {
        Rect r;
        // The inner picture is played within the outer one. Half of its blue has to mix with the
        // outer's red, which gives 0x800080, and its own rectangle comes out black although the
        // outer one draws in red.
        const int32_t inner = record([&] {
            DFadeRect(&(r = {0, 0, 50, 100}), 0x0000FF, 0.5f);
            DPaintRect(&(r = {80, 0, 100, 100}));  // by the pen that it began with
        });
        const int32_t outer = record([&] {
            DSelectNormPen(0xFF0000, 0);
            DPaintRect(&frame);
            DFadeRect(&(r = {0, 0, 40, 40}), 0x00FF00, 0.5f);
            // Red on red: it would show if the fade before it had left its green as the pen.
            DPaintRect(&(r = {50, 0, 60, 40}));
            IDraw(inner, nullptr, &(r = {0, 50, 100, 100}), kBlackOnWhite, kBlackOnWhite);
            DSelectNormPen(0x00FF00, 0);
            DPaintRect(&(r = {90, 0, 100, 10}));
        });
        // The outer picture is enlarged twice, so the page's point 140, 140 is its point 20, 20,
        // where half green over red makes 0x808000.
        IDraw(outer, nullptr, &(r = {100, 100, 300, 300}), kBlackOnWhite, kBlackOnWhite);
        const int32_t fine = record([&] {
            ISetDrawResolution(144, 144);
            DSelectNormPen(0xFF00FF, 0);
            DPaintRect(&frame);  // half as large
            // From here on a unit is a point again. The frame before ended at 50, while this
            // corner lies at 90, so 45 and 95 show colour and 55 is white.
            IRestoreDrawResolution(nullptr, nullptr);
            DSelectNormPen(0xFF00FF, 0);
            DPaintRect(&(r = {90, 90, 100, 100}));
        });
        IDraw(fine, nullptr, &(r = {400, 100, 500, 200}), kBlackOnWhite, kBlackOnWhite);
        for (const int32_t picture : {outer, inner, fine}) IRelease(picture);
    });
    const PrintedPage page(folder.Read("page1.ppm"));
    // Each part of the colour may be off by up to 5, as mixing and printing round.
    const auto isNear = [&](int h, int v, uint32_t expected) {
        bool all = true;
        for (int shift : {0, 8, 16})
            all &= std::abs(int(page.At(h, v) >> shift & 0xFF) - int(expected >> shift & 0xFF)) < 6;
        return all;
    };
    EXPECT_TRUE(isNear(140, 140, 0x808000)) << std::hex << page.At(140, 140);
    EXPECT_TRUE(isNear(140, 210, 0xFF0000)) << std::hex << page.At(140, 210);
    EXPECT_TRUE(isNear(250, 140, 0x800080)) << std::hex << page.At(250, 140);
    EXPECT_TRUE(isNear(250, 280, 0x000000)) << std::hex << page.At(250, 280);
    EXPECT_TRUE(isNear(110, 290, 0x00FF00)) << std::hex << page.At(110, 290);
    EXPECT_TRUE(isNear(145, 445, 0xFF00FF)) << std::hex << page.At(145, 445);
    EXPECT_TRUE(isNear(155, 455, 0xFFFFFF)) << std::hex << page.At(155, 455);
    EXPECT_TRUE(isNear(195, 495, 0xFF00FF)) << std::hex << page.At(195, 495);
}

TEST_F(PrintingTest, AFailedCommandIsThePrintErrorAndLeavesNoFiles) {
    const std::string list = folder / "files";
    // Tells the rights and the size of the file behind its input, then fails. The rights can be
    // seen because the document reaches the command as a file.
    SetCommand("stat -L -c '%a %s' /dev/stdin > " + list + "; exit 1;");
    Print([](int) { DrawSamples(); });
    EXPECT_EQ(29, PError());
    EXPECT_EQ("600 ", folder.Read("files").substr(0, 4)) << "nobody else reads it";
    // The file that the document waited in must be gone even though the command failed.
    EXPECT_FALSE(std::filesystem::exists("/tmp/vipg" + ProcessMark() + ".000"));
    EXPECT_EQ(0, PJobDialog(nullptr)) << "nobody is asked after an error";
}

TEST_F(PrintingTest, AFileOfTheUserGetsAllPagesOnce) {
    const AutoPath path(PathRef(folder / "mine.ps", PathRefFormatUnix()));
    // While gPSUserFile is set, the document goes into that file and no command gets it. The test
    // opens and closes the file itself and sets the pointer back, or later tests would print into
    // a closed file.
    ASSERT_EQ(0, FCreate(&gPSUserFile, path, 0600, kOpenReadWrite, kDenyNeither, nullptr));
    // One pixel per page, at different places, so that the pages can be counted in the text.
    Print([](int page) { DSetPixel(page, 7); }, 3);
    FMClose(gPSUserFile);
    gPSUserFile = nullptr;
    EXPECT_EQ(0, PError());
    const std::string text = folder.Read("mine.ps");
    const auto count = [&text](const std::string& word) {
        int found = 0;
        for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) found++;
        return found;
    };
    // Three pages, but a single document header.
    EXPECT_EQ(1, count("%!PS-Adobe"));
    EXPECT_EQ(3, count("SetPixel"));
    EXPECT_EQ(3, count("showpage"));
    EXPECT_FALSE(std::filesystem::exists(Document())) << "the printer gets nothing";
}

TEST_F(PrintingTest, ImagesKeepTheirShadesWhenNothingElseIsPrintedInColor) {
    static constexpr Rect kPlace = {0, 0, 8, 8};
    int32_t image = 0;
    ASSERT_EQ(0, ICreatePixmap(Make('a', 0), &kPlace, 0, &image, 0));
    {
        // Drawing goes to the image until the end of this block, so it has to be closed before
        // printing starts.
        const ImagePort port(image);
        DSelectNormPen(0x808080, 0);
        DPaintRect(&kPlace);
    }
    const int32_t off = 0, on = 1;
    PrintConfig().colorPrinting.SetValue(&off);
    Print([image](int) { IDraw(image, nullptr, &kPlace, kBlackOnWhite, kBlackOnWhite); });
    PrintConfig().colorPrinting.SetValue(&on);
    // Two neighbouring pixels in hexadecimal, with their red, green and blue kept though colour
    // printing is off.
    EXPECT_NE(std::string::npos, Printed().find("808080808080"));
    IRelease(image);
}

struct PrintingInUTF8Test : InUTF8<PrintingTest> {};

TEST_F(PrintingInUTF8Test, LettersThatThePrinterLacksLookTheSameWithoutColors) {
    const Rect line = {40, 10, 60, 300};
    std::string letters[2];
    // First without colours, then with them, so that the setting is on again when the loop ends.
    for (const int32_t inColor : {0, 1}) {
        PrintConfig().colorPrinting.SetValue(&inColor);
        Print([&](int) {
            DDrawTextInRect(&line, 0, reinterpret_cast<const uint8_t*>("5 \xE2\x82\xAC"), 5, gStandardFonts.application,
                            uint64_t{kNoColor} << 32);
        });
        const std::string text = Printed();
        // From the last mask to the end of the document. If no mask was printed, substr throws and
        // the test fails.
        letters[inColor] = text.substr(text.rfind("imagemask"));
    }
    EXPECT_EQ(letters[1], letters[0]);
}

// Another program converts them, of which this one only does what the test needs.
TEST_F(PrintingTest, WithoutPostScriptPagesAreBitmaps) {
    // Stands in for xpr: checks the first argument and appends the page, its fourth, to the file
    // named by the third. Appending matters, because it is called for each page.
    const std::string converter = folder.Write("xpr", "#!/bin/sh\n[ $1 = -portrait ] && cat $4 >> $3\n");
    chmod(converter.c_str(), 0700);
    const std::string path = getenv("PATH");
    // The folder goes in front of the path, so that this xpr is found before an installed one.
    setenv("PATH", (folder.Path().string() + ":" + path).c_str(), 1);
    const int32_t off = 0, on = 1;
    PrintConfig().postScriptPrinting.SetValue(&off);
    Print([](int) { DrawSamples(); }, 2);
    PrintConfig().postScriptPrinting.SetValue(&on);
    setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(0, PError());
    EXPECT_FALSE(std::filesystem::exists(PGetPrintFileName()));
    // For each page 100 bytes of header, two colours of 12 bytes and 720 rows of 68, since 540
    // bits need 67.5 bytes: 49084, and twice that for both.
    EXPECT_EQ(size_t{2 * (100 + 2 * 12 + 720 * 68)}, Printed().size()) << "headers, colours, rows";

    int32_t page = 0;
    // The file has two dumps one after the other, and reading must make do with what follows the
    // first.
    ASSERT_EQ(0, IGetFile(AutoPath(PathRef(Document(), PathRefFormatUnix())), &page, 0)) << "the first one";
    Rect bounds = {};
    IGetRect(page, &bounds);
    EXPECT_EQ(540, RectWidth(&bounds));
    EXPECT_EQ(720, RectHeight(&bounds));
    IRelease(page);
}

TEST_F(PrintingTest, MarginsLeaveRoomOrNone) {
    POpen(nullptr);
    const auto record = PDefault();
    ASSERT_NE(nullptr, record);
    const float kNaN = std::nanf("");
    // Mode 1 takes inches, mode 2 centimetres, and mode 0 ignores the numbers. Results are in
    // points from the corner half an inch inside: 2.54 cm are 72 points, so top is 72 - 36 = 36
    // and bottom 792 - 72 - 36 = 684. Less than half an inch becomes half an inch, as for the
    // bottom margin of 0.
    const struct {
        uint32_t mode, landscape;
        PrintMargins margins;
        Rect printable;
    } cases[] = {
        {0, 0, {9, 9, 9, 9}, {0, 0, 720, 540}},
        {2, 0, {2.54f, 2.54f, 2.54f, 2.54f}, {36, 36, 684, 504}},
        {1, 1, {1, 0.5f, 0, 2}, {36, 0, 540, 612}},
        {1, 0, {1e30f, 1, 1, 1}, {}},
        {1, 0, {6, 1, 6, 1}, {}},
        {1, 0, {kNaN, 1, 1, 1}, {0, 36, 684, 504}},
    };
    // Margins that leave no room, such as 6 and 6 inches on a sheet of 11, give an empty
    // rectangle. One that is no number counts as the least margin, so top becomes 0 there.
    for (const auto& c : cases) {
        (*record)->marginMode = c.mode;
        (*record)->landscape = c.landscape;
        (*record)->requested = c.margins;
        PValidate(record);
        EXPECT_TRUE(DEqualRect(&c.printable, &(*record)->printable))
            << c.mode << " " << c.margins.top << " " << (*record)->printable.top << " " << (*record)->printable.bottom;
    }
    DSDisposeHandle(reinterpret_cast<UHandle>(record));
}

}  // namespace
