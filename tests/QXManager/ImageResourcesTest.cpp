/*
 * Puts hand-built resources into a resource file in memory, loads them as images and checks what
 * they draw or which error comes back. Add stores the bytes, Get loads them through IGet, and the
 * expected pixels are rows of letters from Shown. Further tests keep pictures packed, save an
 * animation into the file and read it back, and count the users of a shared cursor. The resource
 * file must be open before Add or Get is called, which SetUp sees to.
 */
#include "ImagesFixture.h"
#include "QXManager/ImageFiles.h"
#include "QXManager/MNGAnimation.h"
#include "QXManager/MNGWriter.h"
#include "QXManager/qxpict.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"

namespace {

using namespace std::string_literals;
// The low 32 bits are the foreground, black here, and the high ones the background, white.
constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;

// The highest byte comes first, as the resources have it: Word(40, 2) gives 00 28. Bits above the
// given number of bytes are dropped, so a negative number can be passed as its unsigned form.
std::string Word(uint32_t value, int bytes) {
    std::string word;
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8) word += static_cast<char>(value >> shift);
    return word;
}

struct ImageResourcesTest : ImagesFixture {
    void SetUp() override {
        ImagesFixture::SetUp();
        ASSERT_EQ(kErrNone, GetResourceManagerService()->Acquire());
        ASSERT_EQ(kErrNone, RCreateMemFile(&m_file, 0, 0));
    }
    // Goes back in the reverse order of SetUp: the file needs the resource manager, and the
    // display goes last.
    void TearDown() override {
        RCloseFile(m_file);
        GetResourceManagerService()->Release();
        ImagesFixture::TearDown();
    }
    // An array of 5 takes four letters and the closing zero, so a type of another length doesn't
    // compile.
    void Add(const char (&type)[5], int32_t id, const std::string& bytes) const {
        UHandle data = DSNewHandle(bytes.size());
        memcpy(*data, bytes.data(), bytes.size());
        ASSERT_EQ(kErrNone, RAdd(data, m_file, FourCC(type), id, nullptr));
    }
    // When an error is expected, the result is of no use and callers drop it.
    int32_t Get(int32_t kind, int32_t id, MgErr expected = kErrNone) const {
        int32_t image = 0;
        EXPECT_EQ(expected, IGet(m_file, kind, id, &image)) << kind;
        return image;
    }
    uint32_t m_file = 0;
};

TEST_F(ImageResourcesTest, IconsComeAloneAndAsFamilies) {
    // An icon has 32 rows of 4 bytes, 128 in all. C0 sets the first two pixels and E0 the first
    // three, so the mask is one pixel wider than the icon. The s suffix keeps the zero bytes,
    // where a plain literal would end.
    const std::string icon = "\xC0\0\0\0"s + std::string(124, '\0'), mask = "\xE0\0\0\0"s + std::string(124, '\0');
    Add("ICN#", 1, icon + mask);
    // One byte for each pixel, 32 * 32 = 1024. The third pixel is white but inside the mask, the
    // fourth lies outside.
    Add("icl8", 1, "\xFF\x23\0"s + std::string(1021, '\0'));
    Add("ICON", 2, icon);
    const Rect all = {0, 0, 32, 32};
    IDraw(Get(kIcon1, 1), nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("##..\n", Shown(4, 1));
    IDraw(Get(kIconMask, 1), nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("###.\n", Shown(4, 1));
    // On blue ground a pixel that the mask leaves out can be told from a white one.
    Paint(all, 0x0000FF);
    const int32_t family = Get(kIconFamily, 1);
    IDraw(family, nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("#r.b\n", Shown(4, 1));
    EXPECT_NE(0, IGetImageField(family, 1));

    Get(kIcon1, 2);
    Get(kIconMask, 2, kErrNotInFile);
    Get(kIconFamily, 3, 16);
    Get(kWindowImage, 1, 16);
    RFReader file(m_file);
    int32_t lean;
    // The last argument, false, leaves field 1 empty, which the family loaded by Get has. Fields 3
    // and 4 are filled all the same.
    ASSERT_EQ(kErrNone, ILoadImage(file, kIconFamily, 1, &lean, false));
    EXPECT_EQ(0, IGetImageField(lean, 1));
    EXPECT_NE(0, IGetImageField(lean, 3));
    EXPECT_NE(0, IGetImageField(lean, 4));
}

// A bitmap is stored as a PNG file, behind a clip and in front of a mask.
TEST_F(ImageResourcesTest, PicturesAreUnpacked) {
    const uint32_t colors[] = {0xFF0000, 0x00FF00};
    const uint8_t pixels[] = {0, 1, 1, 0};
    std::string png;
    ASSERT_EQ(kErrNone, WritePNG(&png, -1, 2, 2, 8, pixels, colors, 2));
    // The header is a rectangle of four words, 0, 0, 2, 2, and the depth. Its first 8 bytes serve
    // again as the place of the clip and of the bitmap.
    const std::string header = Word(0, 4) + Word(2, 2) + Word(2, 2) + Word(24, 2), place = header.substr(0, 8);
    // The negated length tells the reader that a PNG file follows and not plain rows. The mask has
    // 2 bytes for each row: C0 shows both pixels of the first row, 40 only the second pixel of the
    // next, so blue shows through at its left.
    const std::string fields = Word(-static_cast<uint32_t>(png.size()), 4) + place + Word(8, 2) + Word(0, 4) +
                               Word(0xFFFFFF, 4) + Word(1, 2) + Word(0x8000, 2) + png + "\xC0\0\x40\0"s;
    // Each record is an opcode, a length of 4 bytes and the data. The 6 bytes of "unused" are
    // counted in the length, so the reader must go on by the length and not by what it has used.
    const std::string records = Word(22, 2) + Word(8, 4) + place + Word(40, 2) +
                                Word(static_cast<uint32_t>(fields.size()) + 6, 4) + fields + "unused"s;
    Add("DSIM", 1, header + Word(0, 2) + Word(static_cast<uint32_t>(records.size()), 4) + records);  // the older form
    Add("DSIM", 2, header + Word(0, 4) + Word(0, 4) + records);
    const Rect all = {0, 0, 2, 2};
    for (const int32_t id : {1, 2}) {
        // Blue ground marks both the masked pixel and the third column, which the picture doesn't
        // reach.
        Paint({0, 0, 40, 40}, 0x0000FF);
        const int32_t picture = Get(kPictureImage, id);
        IDraw(picture, nullptr, &all, kPlain, kPlain);
        EXPECT_EQ("rgb\nbrb\n", Shown(3, 2)) << id;
        EXPECT_FALSE(IPictHasReferences(picture));
    }
    // The 22 bytes are the length (4), the place (8), the depth (2) and two colours (4 each). The
    // count behind them becomes 0, so the colours must come from the PNG file. Opcode 29 has no
    // mask, unlike 40.
    const std::string bare = fields.substr(0, 22) + Word(0, 2) + png;  // without colours of its own
    Add("DSIM", 4, header + Word(0, 4) + Word(0, 4) + Word(29, 2) + Word(uint32_t(bare.size()), 4) + bare);
    IDraw(Get(kPictureImage, 4), nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("rg\ngr\n", Shown(2, 2));
    // Cutting 40 bytes off the end damages the bitmap, while the clip before it stays whole.
    Add("DSIM", 3, header + Word(0, 4) + Word(0, 4) + records.substr(0, records.size() - 40));
    DebugCapture capture;
    const int32_t cut = Get(kPictureImage, 3);  // what is whole stays
    EXPECT_TRUE(IIsImageInUse(cut));
}

// As long as both settings say so: they take less memory then, but show the same.
TEST_F(ImageResourcesTest, BitmapsOfPicturesCanStayPacked) {
    // The place is 40 rows of 100 pixels, which makes 4000 bytes at a byte each.
    const std::string place = Word(0, 4) + Word(40, 2) + Word(100, 2), header = place + Word(24, 2);
    std::string pixels, noise;
    // Stripes ten pixels wide, the same in each row as 100 is a multiple of 20, pack very well.
    for (uint32_t i = 0; i < 4000; i++) pixels += char(i % 20 < 10);
    // The fixed seed gives the same noise in each run. The unsigned product may wrap around, and
    // the top byte of the state is taken.
    for (uint32_t i = 0, state = 1; i < 4000; i++) noise += char((state = state * 1103515245 + 12345) >> 24);
    const auto bitmap = [&](const std::string& bits, uint32_t opcode, const std::string& mask) {
        const std::string fields = Word(4000, 4) + place + Word(8, 2) + Word(0, 4) + Word(0xFFFFFF, 4) + Word(1, 2) +
                                   Word(0x8000, 2) + Word(0, 2) + Word(0xFFFF, 2) + Word(0, 4) + Word(1, 2) +
                                   Word(0, 2) + Word(0xFFFF, 2) + Word(0, 2) + bits + mask;
        return Word(opcode, 2) + Word(uint32_t(fields.size()), 4) + fields;
    };
    // A mask row of 100 bits needs 13 bytes and is rounded up to an even 14.
    Add("DSIM", 1, header + Word(0, 4) + Word(0, 4) + bitmap(pixels, 40, std::string(14 * 40, '\xFF')));
    Add("DSIM", 2, header + Word(0, 4) + Word(0, 4) + bitmap(noise, 29, ""));
    const auto size = [](int32_t picture) { return DSGetHandleSize(FindImage(picture)->picture.stream); };
    const int32_t plain = Get(kPictureImage, 1), random = Get(kPictureImage, 2);
    // The same two resources are loaded again with both settings on, so the images of a pair
    // differ only in how their bitmaps are kept.
    SetSetting(kKeepPicturesPacked, 1);
    SetSetting(kPackPictures, 1);
    const int32_t packed = Get(kPictureImage, 1), randomToo = Get(kPictureImage, 2);
    SetSetting(kKeepPicturesPacked, 0);
    EXPECT_LT(size(packed), size(plain) / 2);
    EXPECT_EQ(size(random), size(randomToo)) << "a file of noise is no smaller";
    int32_t isEqual = 0;
    EXPECT_EQ(kErrNone, ICompare(plain, packed, &isEqual));
    EXPECT_TRUE(isEqual);
    UHandle stream = nullptr;
    // Unpacks a copy, as the picture still owns the stream it was loaded with.
    ASSERT_EQ(kErrNone, DSCopyHandle(&stream, FindImage(packed)->picture.stream));
    EXPECT_EQ(kErrNone, CompressDecompressBitMapsInQXPict(&stream, false));
    EXPECT_LE(size(plain), DSGetHandleSize(stream));
    DSDisposeHandle(stream);
}

TEST_F(ImageResourcesTest, WhatMovesIsSavedWithAllItsFrames) {
    int32_t images[2];
    // The two animations have the same first frame and differ by one bit in the second, so a
    // comparison or a save that stops after the first frame would be noticed.
    for (const uint32_t last : {0, 1}) {
        MNGWriter writer({1, 1, 2, 0, false});
        const uint32_t colors[] = {0xFF123456, 0xFF000000 | last};
        EXPECT_EQ(kErrNone, writer.Add(&colors[0], 200));
        EXPECT_EQ(kErrNone, writer.Add(&colors[1], 200));
        AnimatedImage* animation = nullptr;
        ASSERT_EQ(kErrNone, NewMNGAnimation(writer.Finish(), &animation));
        ASSERT_EQ(kErrNone, ICreateAnimatedImage(animation, &images[last]));
    }
    RFReadWrite file(m_file);
    EXPECT_EQ(kErrNone, IAdd(images[1], file, nullptr, 7));
    const int32_t saved = Get(kAnimatedImage, 7);
    for (const int32_t which : {0, 1}) {
        // Starts at -1, so that a result never written matches neither 0 nor 1. Only images[1] was
        // saved, hence the expected result is the index itself.
        int32_t isEqual = -1;
        EXPECT_EQ(kErrNone, ICompare(images[which], saved, &isEqual));
        EXPECT_EQ(which, isEqual);
    }
}

TEST_F(ImageResourcesTest, PNGImagesAndBitmapsBecomePixmaps) {
    std::string png;
    // Four bytes for each pixel, alpha first: 255, 0, 255, 0 is solid green. The second has alpha
    // 0, so its colour is not seen and the white ground stays.
    const uint8_t pixels[] = {255, 0, 255, 0, 0, 1, 2, 3};
    ASSERT_EQ(kErrNone, WritePNG(&png, -1, 2, 1, 32, pixels, nullptr, 0));
    Add("PNGI", 1, png);
    // Rows of 2 bytes, then the rectangle 0, 0, 1, 3. A0 is 1010 0000 in bits, which gives black,
    // white, black.
    Add("bmap", 1, Word(0, 4) + Word(2, 2) + Word(0, 4) + Word(1, 2) + Word(3, 2) + "\xA0\0"s);
    Rect all = {0, 0, 1, 2};
    IDraw(Get(kPNGImage, 1), nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("g.\n", Shown(2, 1));
    all.right = 3;
    IDraw(Get(kPixmapImage, 1), nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("#.#\n", Shown(3, 1));
    const int32_t bitmap = Get(kPixmapImage, 1);
    const Rect larger = {0, 0, 2, 4};
    ASSERT_EQ(kErrNone, IResizePixmap(bitmap, m_window, &larger, -1, 1));
    EXPECT_EQ(nullptr, FindImage(bitmap)->pixmap.record->bits);  // which are as large as before
    IDraw(bitmap, nullptr, &larger, kPlain, kPlain);
    EXPECT_EQ("#.#.\n....\n", Shown(4, 2));
    // Claims 30000 rows of 2 bytes but brings only one row, so it has to be refused before the
    // rows are read.
    Add("bmap", 2, Word(0, 4) + Word(2, 2) + Word(0, 4) + Word(30000, 2) + Word(3, 2) + "\xA0\0"s);
    Get(kPixmapImage, 2, kErrBadArg);
    Add("PNGI", 2, png.substr(0, 60));
    Get(kPNGImage, 2, kErrBadArg);
}

// Symbols lie on rows of any colour. The black ones take the colour of the row's text.
TEST_F(ImageResourcesTest, PartsOfPNGImagesShowWhatIsBehindThem) {
    std::string png;
    const uint8_t pixels[] = {255, 0,   255, 0,   0, 0, 0, 0, 255, 255, 255, 255,  // green, nothing, white
                              0,   255, 255, 255, 0, 0, 0, 0, 255, 0,   0,   0};   // nothing twice, black
    ASSERT_EQ(kErrNone, WritePNG(&png, -1, 3, 2, 32, pixels, nullptr, 0));
    const struct {
        Rect part;
        const char* shown;
    } cases[] = {{{0, 0, 1, 3}, "gr.\n"}, {{1, 0, 2, 3}, "rrb\n"}};
    for (const auto& c : cases) {
        int32_t image = 0;
        ASSERT_EQ(kErrNone, ICreateFromPNGPart(png, c.part, &image));
        const Rect all = {0, 0, 1, 3};
        Paint(all, 0xFF0000);
        // Blue is the text and red the row. The black pixel turns blue, while green and white keep
        // their colours.
        const ColorPair blueOnRow = 0x0000FF | uint64_t{0xFF0000} << 32;
        IDraw(image, nullptr, &all, blueOnRow, blueOnRow);
        EXPECT_EQ(c.shown, Shown(3, 1));
        IRelease(image);
    }
    // Columns 2 to 4 of an image that is only 3 wide.
    int32_t none = 0;
    EXPECT_EQ(kErrBadArg, ICreateFromPNGPart(png, {0, 2, 1, 4}, &none)) << "beyond the image";
}

TEST_F(ImageResourcesTest, CursorsAreSharedByName) {
    Add("CURS", 1, std::string(64, '\x55') + Word(99, 2) + Word(4, 2));
    const int32_t cursor = Get(kCursorImage, 1);
    // The result is 1 when the cursor changes and 0 when it is already the one shown.
    EXPECT_EQ(1, ISetCursor(cursor, m_window));
    EXPECT_EQ(0, ISetCursor(cursor, m_window));
    EXPECT_EQ(1, ISetCursor(-1, m_window));
    int32_t first, second;
    ASSERT_EQ(kErrNone, ICreateSystemCursor(2, &first));
    ASSERT_EQ(kErrNone, ICreateSystemCursor(2, &second));
    EXPECT_EQ(first, second);
    ASSERT_EQ(kErrNone, INamedImageRegister(&second, "wait", true, 0));
    // After two creations and a registration under the same name, the first release leaves the
    // image in use and the second ends it.
    ASSERT_EQ(kErrNone, INamedImageRelease(first));
    EXPECT_TRUE(IIsImageInUse(first));
    ASSERT_EQ(kErrNone, INamedImageRelease(first));
    EXPECT_FALSE(IIsImageInUse(first));
    EXPECT_EQ(kErrBadArg, ICreateSystemCursor(6, &first));
}

}  // namespace
