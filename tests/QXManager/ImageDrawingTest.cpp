/*
 * Draws icons, icon families and pixmaps into the window and compares the pixels with rows of
 * letters. The tests cover colors, masks, clipping, scaling and offscreen drawing, and two of them
 * read the pixels of pixmaps directly. Rectangles are given as top, left, bottom and right. Many
 * tests draw several times without clearing, so an expected text may contain what earlier calls
 * left, and the order of the calls matters.
 */
#include "ImagesFixture.h"
#include "mgcore/MemoryManager.h"

namespace {

// The foreground is in the low 32 bits and the background in the high ones.
constexpr ColorPair Pair(uint32_t fore, uint32_t back) {
    return fore | uint64_t{back} << 32;
}
constexpr ColorPair kPlain = Pair(0, 0xFFFFFF);

struct ImageDrawingTest : ImagesFixture {
    // An icon whose first rows begin with these pixels; the others are 0.
    static int32_t Icon(int32_t kind, std::initializer_list<std::initializer_list<uint8_t>> rows) {
        // A byte holds one pixel of an icon of 8 bits, two of 4 bits, or eight of a one-bit icon
        // or mask. The 1024 pixels thus take 1024, 512 or 128 bytes.
        const int perByte = kind == kIcon8 ? 1 : kind == kIcon4 ? 2 : 8;
        UHandle data = DSNewHClr(size_t(1024 / perByte));
        int v = 0;
        for (const auto& row : rows) {
            int h = 0;
            for (const uint8_t pixel : row) {
                // The leftmost pixel is in the highest bits. With eight to a byte, pixel 2 is
                // shifted by 8 - 1 * 3 = 5; with two, the first is shifted by 4 and the second by
                // 0. Pixels are or-ed in, which needs the cleared handle.
                const int shift = 8 - 8 / perByte * (h % perByte + 1);
                (*data)[(v * 32 + h) / perByte] |= static_cast<uint8_t>(pixel << shift);
                h++;
            }
            v++;
        }
        int32_t image;
        EXPECT_EQ(kErrNone, ICreateDataImage(kind, data, &image));
        return image;
    }
    static void Draw(int32_t image, const Rect& source, const Rect& destination, ColorPair colors = kPlain,
                     int32_t mask = 0) {
        IDrawMasked(image, &source, &destination, colors, kPlain, mask);
    }
};

TEST_F(ImageDrawingTest, IconsOfOneBitTakeTheColoursGiven) {
    const int32_t icon = Icon(kIcon1, {{1, 0, 1}, {0, 1}});
    Draw(icon, {0, 0, 2, 3}, {1, 1, 3, 4}, Pair(0xFF0000, 0x0000FF));
    EXPECT_EQ("....\n.rbr\n.brb\n", Shown(4, 3));
    // Without a background the 0 bits leave the window alone: the b in the second row is from the
    // drawing before.
    Draw(icon, {0, 0, 2, 3}, {0, 0, 2, 3}, Pair(0x00FF00, kNoColor));  // the rest stays
    EXPECT_EQ("g.g.\n.gbr\n.brb\n", Shown(4, 3));
    Draw(icon, {0, 0, 2, 3}, {0, 0, 2, 3}, Pair(kNoColor, kNoColor));
    EXPECT_EQ("g.g.\n.gbr\n", Shown(4, 2));
    Draw(icon, {0, 0, 2, 3}, {0, 0, 4, 6}, Pair(0, 0xFFFFFF));  // twice as large
    EXPECT_EQ("##..##\n##..##\n..##..\n..##..\n", Shown(6, 4));
}

TEST_F(ImageDrawingTest, MasksAndClipsLimitWhatIsDrawn) {
    const int32_t icon = Icon(kIcon8, {{35, 35, 35, 35}, {255, 255, 255, 255}});
    const int32_t mask = Icon(kIconMask, {{1, 1, 1, 0}, {0, 1, 1, 1}});
    const Rect clip = {0, 1, 40, 40};
    WSetClipRect(&clip, nullptr);
    Draw(icon, {0, 0, 2, 4}, {0, 0, 2, 4}, kPlain, mask);
    // Column 0 is cut off by the clip. The mask 1 1 1 0 then leaves columns 1 and 2 of the red
    // row, and 0 1 1 1 leaves columns 1 to 3 of the black one.
    EXPECT_EQ(".rr.\n.###\n", Shown(4, 2));
    Draw(icon, {0, 0, 1, 4}, {2, 0, 3, 4});
    // A row of four pixels takes five characters with its line break, so 10 skips two rows, and 15
    // below skips three.
    EXPECT_EQ(".rrr\n....\n", Shown(4, 4).substr(10));
    const int32_t dots = Icon(kIcon1, {{1, 0, 1, 1}});
    Draw(dots, {0, 0, 1, 4}, {3, 0, 4, 4}, Pair(0xFF0000, kNoColor), mask);
    // The dots 1 0 1 1 under the mask 1 1 1 0 leave columns 0 and 2, and the clip removes column
    // 0.
    EXPECT_EQ("..r.\n", Shown(4, 4).substr(15));
}

TEST_F(ImageDrawingTest, FamiliesShowTheirBestIconWhereTheirMaskIs) {
    const int32_t icon1 = Icon(kIcon1, {{1, 1, 1}, {1, 0, 1}, {1, 1, 1}});
    // It is one column wider than the other two, so column 3 would not stay red if this icon were
    // chosen.
    const int32_t icon4 = Icon(kIcon4, {{5, 5, 5, 5}, {5, 5, 5, 5}});  // the old drawing, of 16 colors
    const int32_t icon8 = Icon(kIcon8, {{255, 255, 255}, {255, 0, 255}, {255, 255, 255}});
    int32_t family;
    ASSERT_EQ(kErrNone, ICreateIconFamily(&family));
    ASSERT_EQ(kErrNone, ISetIconFamily(family, icon1, icon4, icon8));
    Paint({0, 0, 40, 40}, 0xFF0000);
    const Rect to = {0, 0, 32, 32};
    IDraw(family, nullptr, &to, kPlain, kPlain);
    EXPECT_EQ("###r\n#.#r\n###r\nrrrr\n", Shown(4, 4));  // the white within is opaque
    EXPECT_TRUE(IPtInImage(PackPoint({1, 1}), family, &to));
    EXPECT_FALSE(IPtInImage(PackPoint({1, 3}), family, &to));
    Rect bounds;
    // The area is 64 pixels wide, twice the size of an icon, so the outline of 3 pixels becomes 6.
    const Rect scale = {100, 100, 164, 164};
    ASSERT_EQ(kErrNone, IGetIconMaskBounds(family, &scale, &bounds));
    const Rect expected = {100, 100, 106, 106};
    EXPECT_TRUE(DEqualRect(&expected, &bounds));
}

TEST_F(ImageDrawingTest, PixmapsAreScaledAsTheyAreNow) {
    const Rect bounds = {10, 20, 12, 22}, to = {0, 0, 4, 4};
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 0, &pixmap, 0));
    // The second round repaints the same pixmap. A scaled copy kept from the first round would
    // still show red.
    for (const uint32_t color : {0xFF0000u, 0x00FF00u}) {
        IPortSave save;
        IOpen(pixmap, &save);
        Paint(bounds, 0);
        Paint({10, 20, 11, 21}, color);
        IClose(pixmap, &save);
        IDraw(pixmap, nullptr, &to, kPlain, kPlain);
        EXPECT_EQ(color == 0xFF0000 ? "rr##\nrr##\n####\n####\n" : "gg##\ngg##\n####\n####\n", Shown(4, 4));
    }
    // The bottom is 32776, which wraps to -32760 in 16 bits. Creating such a pixmap succeeds, but
    // drawing from it leaves the window as it was.
    const Rect wrapped = {32760, 0, -32760, 9}, source = {32760, 0, 32767, 9};  // its end is beyond 16 bits
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &wrapped, 0, &pixmap, 0));
    IDraw(pixmap, &source, &to, kPlain, kPlain);
    EXPECT_EQ("gg##\ngg##\n####\n####\n", Shown(4, 4)) << "it has no pixels to read";
}

// Only what is seen is scaled, and it has the pixels that it would have in the whole.
TEST_F(ImageDrawingTest, ClippedPartsLookAsInTheWhole) {
    // Five pixels are stretched to 17 rows and 13 columns, so they differ in size. Scaling the
    // clipped part from its own corner would move their edges, and the diagonal shows this in both
    // directions.
    const Rect bounds = {0, 0, 5, 5}, to = {1, 2, 18, 15}, clip = {4, 5, 11, 12};
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 0, &pixmap, 0));
    IPortSave save;
    IOpen(pixmap, &save);
    Paint(bounds, 0xFF0000);
    for (int16_t i = 0; i < 5; i++) Paint({i, i, static_cast<int16_t>(i + 1), static_cast<int16_t>(i + 1)}, 0x0000FF);
    IClose(pixmap, &save);
    IDraw(pixmap, nullptr, &to, kPlain, kPlain);
    const std::string whole = Shown(20, 20);
    Paint({0, 0, 40, 40}, 0xFFFFFF);
    WSetClipRect(&clip, nullptr);
    IDraw(pixmap, nullptr, &to, kPlain, kPlain);
    const std::string part = Shown(20, 20);
    // Inside the clip both drawings must agree, and outside it the window stays white. Rows are 21
    // characters apart because of the line break.
    for (size_t v = 0; v < 20; v++)
        for (size_t h = 0; h < 20; h++)
            EXPECT_EQ(v >= 4 && v < 11 && h >= 5 && h < 12 ? whole[v * 21 + h] : '.', part[v * 21 + h])
                << v << " " << h;
}

TEST_F(ImageDrawingTest, PixmapsOfOneBitKeepDarkPixels) {
    const Rect bounds = {0, 0, 2, 4};
    int32_t bitmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 1, &bitmap, 0));
    IPortSave save;
    IOpen(bitmap, &save);
    Paint({0, 0, 1, 2}, 0);
    // Dark blue counts as dark and sets the bits of the row, while yellow clears one: 1 0 1 1, or
    // 0xB0. Set bits are later drawn in the foreground color, blue.
    Paint({1, 0, 2, 4}, 0x000080);
    Paint({1, 1, 2, 2}, 0xFFFF00);
    IClose(bitmap, &save);
    Draw(bitmap, bounds, bounds, Pair(0x0000FF, 0xFF0000));
    EXPECT_EQ("bbrr\nbrbb\n", Shown(4, 2));
    int32_t depth = 0;
    Rect r = {};
    uint32_t rowBytes = 0, size = 0;
    uint8_t bits[4] = {};
    // Without a buffer the call gives just the sizes, here two rows of two bytes; the second call
    // fills the bits.
    ASSERT_EQ(kErrNone, IGetHostBits(bitmap, 0, &depth, &r, &rowBytes, &size, nullptr, nullptr));
    EXPECT_EQ(4u, size);
    ASSERT_EQ(kErrNone, IGetHostBits(bitmap, 0, &depth, &r, &rowBytes, &size, bits, nullptr));
    EXPECT_EQ(0xC0, bits[0]);
    EXPECT_EQ(0xB0, bits[2]);
}

TEST_F(ImageDrawingTest, PixelsComeBackInEveryDepth) {
    const Rect bounds = {0, 0, 2, 3};
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 24, &pixmap, 0));
    // Red, white and black, then blue, green and yellow, with red in the first byte.
    const uint8_t pixels[18] = {255, 0, 0, 255, 255, 255, 0, 0, 0, 0, 0, 255, 0, 255, 0, 255, 255, 0};
    ASSERT_EQ(kErrNone, IPutHostBits(pixmap, 0, 24, &bounds, 0, pixels));
    // Rows of 1 and 8 bits are padded to an even length, but those of 24 bits keep their 9 bytes.
    // Pixels of 16 bits have the high byte first, so red is F8 00. Those of 32 bits start with
    // blue and end with a 0.
    const struct {
        int32_t depth;
        uint32_t rowBytes;
        std::vector<uint8_t> bits;
    } cases[] = {
        {1, 2, {0xA0, 0, 0x80, 0}},
        {8, 4, {35, 0, 255, 0, 210, 185, 5, 0}},
        {16, 6, {0xF8, 0, 0xFF, 0xFF, 0, 0, 0, 0x1F, 0x07, 0xE0, 0xFF, 0xE0}},
        {24, 9, {pixels, pixels + 18}},
        {32, 12, {0, 0, 255, 0, 255, 255, 255, 0, 0, 0, 0, 0, 255, 0, 0, 0, 0, 255, 0, 0, 0, 255, 255, 0}},
    };
    for (const auto& c : cases) {
        int32_t depth = c.depth;
        Rect r = {};
        uint32_t rowBytes = 0, size = 0;
        ASSERT_EQ(kErrNone, IGetHostBits(pixmap, 0, &depth, &r, &rowBytes, &size, nullptr, nullptr));
        EXPECT_EQ(c.rowBytes, rowBytes);
        std::vector<uint8_t> bits(size);
        ASSERT_EQ(kErrNone, IGetHostBits(pixmap, 0, &depth, &r, &rowBytes, &size, bits.data(), nullptr));
        EXPECT_EQ(c.bits, bits) << c.depth;
    }
}

TEST_F(ImageDrawingTest, OffscreenDrawingAppearsAtOnce) {
    WClipSave outer, inner;
    const Rect area = {1, 1, 4, 4}, part = {2, 2, 3, 3};
    ASSERT_EQ(kErrNone, IDrawOffscreen(&area, &outer));
    Paint({0, 0, 40, 40}, 0);
    // This nests in the first offscreen area, so the areas have to be copied back in reverse
    // order. The inner copy reaches only the outer area, and the window stays white until the
    // outer one is copied too.
    ASSERT_EQ(kErrNone, IDrawOffscreen(&part, &inner));
    Paint({0, 0, 40, 40}, 0xFF0000);
    ICopyOffscreen(&inner, 1);
    EXPECT_EQ("....\n....\n", Shown(4, 2));
    ICopyOffscreen(&outer, 1);
    EXPECT_EQ(".....\n.###.\n.#r#.\n.###.\n.....\n", Shown(5, 5));
    // After both copies, drawing goes to the window's port again.
    EXPECT_EQ(m_port, gPort.image);
}

}  // namespace
