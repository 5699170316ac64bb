// What people see of image files.
#include <sys/stat.h>
#include <zlib.h>

#include <cstring>

#include "Fuzz.h"
#include "ImagesFixture.h"
#include "QXManager/ImageFiles.h"
#include "TempFolder.h"
#include "qxrt/ImageData.h"
#include "qxrt/Images.h"

namespace {

using namespace std::string_literals;

// Four bytes, the highest first, as PNG chunks and the header of the window dump below have them:
// 100 becomes 00 00 00 64. The cast keeps the lowest byte of what was shifted.
std::string Word(uint32_t value) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
}
// Takes the four letters of the type and the data in one string, so it needs at least four bytes.
// The length in front counts the data alone, hence the 4 taken off, while the sum behind covers
// letters and data. One byte of data makes a chunk of 13 bytes.
std::string Chunk(const std::string& typeAndData) {
    const auto* bytes = reinterpret_cast<const Bytef*>(typeAndData.data());
    const uLong sum = crc32(0, bytes, static_cast<uInt>(typeAndData.size()));
    return Word(static_cast<uint32_t>(typeAndData.size() - 4)) + typeAndData + Word(static_cast<uint32_t>(sum));
}

struct PictureFilesTest : ImagesFixture {
    // What IGetFile returns is kept in m_error, which has to be looked at before the image is
    // used. Whoever calls releases the image.
    int32_t Open(const std::string& bytes) {
        int32_t image = 0;
        m_error = IGetFile(TextPath(m_folder.Write("image", bytes).c_str()).Get(), &image, 0);
        return image;
    }
    const TempFolder m_folder;
    MgErr m_error = 0;
};

TEST_F(PictureFilesTest, KeepTheirColours) {
    const uint32_t colors[] = {0xFF0000, 0x0000FF};
    const struct {
        const char* name;
        int32_t depth;
        uint32_t colorCount;
        // The bits of 0x60 are 0110 0000, of which four pixels take the upper four: red, blue,
        // blue, red.
        std::vector<uint8_t> pixels;
        // With a palette, tRNS holds an alpha byte for each index from 0 on: 0xFF and 0 leave
        // index 0 opaque and clear index 1. Without one it names a colour in three 16-bit numbers;
        // 0x00FF, 0, 0 is the red of the first pixel.
        std::string transparent;  // a chunk
        const char* shown;        // over green
    } cases[] = {
        {"two colours", 1, 2, {0x60, 0}, "", "rbbr\n"},
        {"one colour", 8, 1, {0, 0, 0, 0}, "", "rrrr\n"},
        {"an index is transparent", 8, 2, {0, 1, 1, 0}, "tRNS\0"s, "gbbg\n"},
        {"a bit is transparent", 1, 2, {0x60, 0}, "tRNS\xFF\0"s, "rggr\n"},
        {"a true colour is transparent",
         24,
         0,
         {255, 0, 0, 0, 0, 255, 0, 0, 255, 0, 0, 0},
         "tRNS\0\xFF\0\0\0\0"s,
         "gbb#\n"},
    };
    const Rect to = {0, 0, 1, 4};
    for (const auto& c : cases) {
        std::string png;
        ASSERT_EQ(kErrNone,
                  WritePNG(&png, -1, 4, 1, c.depth, c.pixels.data(), c.colorCount ? colors : nullptr, c.colorCount));
        // The place that is found is that of the letters, and the length field lies four bytes
        // before them. PNG wants this chunk ahead of the pixels, but behind the palette.
        if (!c.transparent.empty()) png.insert(png.find("IDAT") - 4, Chunk(c.transparent));
        const int32_t image = Open(png);
        ASSERT_EQ(kErrNone, m_error) << c.name;
        Paint({0, 0, 40, 40}, 0x00FF00);
        IDraw(image, nullptr, &to, uint64_t{0xFFFFFF} << 32, uint64_t{0xFFFFFF} << 32);
        EXPECT_EQ(c.shown, Shown(4, 1)) << c.name;
        IRelease(image);
    }
}

// Their colours take 12 bytes each, in older ones of ours 16.
TEST_F(PictureFilesTest, WindowDumpsOfOtherProgramsKeepTheirColours) {
    std::string dump;
    // These 25 words are 100 bytes, as the first one says, so the colours follow at once, with no
    // window name between.
    for (const uint32_t word : {100, 7, 2, 8, 4, 1, 0, 1, 8, 1, 8, 8, 4, 3, 0, 0, 0, 8, 2, 2, 4, 1, 0, 0, 0})
        dump += Word(word);
    // A colour is its index in four bytes, then red, green and blue in two each, flags and a
    // filler. Steps of 16 bytes would miss the second colour and the pixels 0, 1, 1, 0 at the end.
    dump += Word(0) + "\xFF\xFF\0\0\0\0\7\0"s + Word(1) + "\0\0\0\0\xFF\xFF\7\0"s + "\0\1\1\0"s;
    const int32_t image = Open(dump);
    ASSERT_EQ(kErrNone, m_error);
    const Rect to = {0, 0, 1, 4};
    IDraw(image, nullptr, &to, uint64_t{0xFFFFFF} << 32, uint64_t{0xFFFFFF} << 32);
    EXPECT_EQ("rbbr\n", Shown(4, 1));
    IRelease(image);
}

TEST_F(PictureFilesTest, PipesAreNotWaitedFor) {
    const std::string name = m_folder / "pipe";
    // Nobody writes to this pipe, so a plain open for reading would block and the test would hang.
    ASSERT_EQ(0, mkfifo(name.c_str(), 0600));
    int32_t image;
    EXPECT_EQ(kErrNotFound, IGetFile(TextPath(name.c_str()).Get(), &image, 0));
    EXPECT_FALSE(IIsAnimatedImageFile(TextPath(name.c_str()).Get()));
    uint32_t width, rowBytes;
    int32_t height;
    uint16_t depth;
    for (const char* const file : {name.c_str(), "/dev/zero"}) {
        EXPECT_EQ(kErrIO, PNGToQXImagePreflight(file, &width, &width, &depth, &rowBytes, 0)) << file;
        EXPECT_FALSE(JPEGToQXImagePreflight(file, &width, &height)) << file;
    }
}

TEST_F(PictureFilesTest, TakeOnlyWhatIsSeenWhenTheyAreEnlarged) {
    const uint8_t pixels[] = {255, 0, 0, 0, 0, 255, 0, 255, 0, 0, 0, 0};
    std::string png;
    ASSERT_EQ(kErrNone, WritePNG(&png, -1, 2, 2, 24, pixels, nullptr, 0));
    const int32_t image = Open(png);
    // The picture becomes 30004 wide and high, so each of its 2 by 2 pixels covers 15002. The
    // border between them falls at -15000 + 15002 = 2, amid the 4 by 4 that are looked at.
    // Enlarged as a whole it would have some 900 million pixels.
    const Rect huge = {-15000, -15000, 15004, 15004};
    IDraw(image, nullptr, &huge, uint64_t{0xFFFFFF} << 32, uint64_t{0xFFFFFF} << 32);
    EXPECT_EQ("rrbb\nrrbb\ngg##\ngg##\n", Shown(4, 4));

    // Again, from what the display has kept, and at other places and sizes.
    const ColorPair plain = uint64_t{0xFFFFFF} << 32;
    const Rect clip = {1, 1, 3, 3}, shifted = {-14999, -14999, 15005, 15005}, small = {0, 0, 2, 2};
    Paint({0, 0, 40, 40}, 0xFFFFFF);
    WClipSave save;
    WLimitClip(&clip, &save);
    IDraw(image, nullptr, &huge, plain, plain);
    WRestoreClip(&save);
    EXPECT_EQ("....\n.rb.\n.g#.\n....\n", Shown(4, 4));
    IDraw(image, nullptr, &shifted, plain, plain);
    EXPECT_EQ("rrrb\nrrrb\nrrrb\nggg#\n", Shown(4, 4));
    IDraw(image, nullptr, &small, plain, plain);
    EXPECT_EQ("rbrb\ng#rb\n", Shown(4, 2));
}

// The first would take gigabytes.
TEST_F(PictureFilesTest, AreRefusedWhenTheyCannotHoldWhatTheyClaim) {
    const std::string side = Word(32767);
    // The sums are right, so what is left to object to is the size: 32767 by 32767 pixels of four
    // bytes, for which IDAT brings two bytes.
    Open("\x89PNG\r\n\x1A\n" + Chunk("IHDR" + side + side + "\x08\6\0\0\0"s) + Chunk("IDAT\x78\x01"s) + Chunk("IEND"));
    EXPECT_EQ(kErrBadArg, m_error);
    Open("\xFF\xD8\xFF\xC0\0\x0B\x08\x7F\xFF\x7F\xFF\1\1\x11\0\xFF\xDA\0\x08\1\1\0\0\x3F\0"s);
    EXPECT_EQ(kErrBadArg, m_error);
}

// Sound ones of every kind whose sizes, depths and colours say something else; the sums of PNG chunks are right.
TEST_F(PictureFilesTest, FuzzedFilesDoNoHarm) {
    const uint8_t pixels[] = {0, 1, 1, 0, 1, 0, 0, 1, 0, 1, 1, 0, 1, 0, 0, 1, 0, 1, 1, 0, 1, 0, 0, 1};
    const uint32_t colors[] = {0xFF0000, 0x0000FF};
    std::vector<std::string> sound(3);
    ASSERT_EQ(kErrNone, WritePNG(&sound[0], -1, 4, 2, 8, pixels, colors, 2));
    ASSERT_EQ(kErrNone, WriteJPEG(&sound[1], 80, 4, 2, 24, pixels, nullptr));
    const Rect r = {0, 0, 2, 3};
    int32_t pixmap;
    File file;
    const TextPath dump(m_folder.Write("dump", "").c_str());
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &r, 24, &pixmap, 0));
    ASSERT_EQ(kErrNone, FMOpen(&file, dump.Get(), kOpenWriteOnlyTruncate, kDenyReadWrite));
    ASSERT_EQ(kErrNone, IDumpImage(pixmap, file));
    FMClose(file);
    sound[2] = m_folder.Read("dump");
    uint32_t read = 0;
    const uint32_t all = Fuzz(400, [&](FuzzRandom& random) {
        const size_t kind = random() % sound.size();
        std::string bytes = sound[kind];
        // A JPEG file may change anywhere, the others within their first 100 bytes, where sizes
        // and depths stand. The first eight bytes always stay, so that a PNG file keeps its
        // signature.
        const size_t header = kind == 1 ? bytes.size() : 100;
        for (uint32_t left = random() % 3; left; left--) {
            char& byte = bytes[8 + random() % (std::min(header, bytes.size()) - 8)];
            byte = static_cast<char>(random() % 2 ? random() : byte + random() % 5 - 2);
        }
        // Goes from chunk to chunk of the PNG file and puts the same one back with a new sum, so
        // that damage gets past that check. Each has 12 bytes besides its data. A damaged length
        // that reaches beyond the end stops the walk.
        for (size_t at = 8; !kind && at + 12 <= bytes.size();) {  // the sums
            uint32_t length;
            std::memcpy(&length, &bytes[at], 4);
            length = __builtin_bswap32(length);
            if (length > bytes.size() - at - 12) break;
            const std::string chunk = Chunk(bytes.substr(at + 4, length + 4));
            bytes.replace(at, chunk.size(), chunk);
            at += chunk.size();
        }
        std::filesystem::remove(m_folder / "image");
        const int32_t image = Open(bytes);
        IIsAnimatedImageFile(TextPath((m_folder / "image").c_str()).Get());
        if (m_error) return;
        read++;
        const Rect to = {0, 0, 8, 8};
        IDraw(image, nullptr, &to, 0, 0);
        ImageData data = {};
        if (!IImageToImageData(image, 1, &data)) IDisposeImageData(&data);
        IRelease(image);
    });
    // If nearly all files were refused, the drawing above would hardly be tried: of 400 runs more
    // than 40 have to be read.
    EXPECT_LT(all / 10, read);
}

}  // namespace
