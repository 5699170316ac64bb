/*
 * Checks reading GIF files at three levels: the decoder that unpacks blocks into a frame, the
 * reader that walks through a file and hands its parts to a GIFStrategy, and the animation built
 * from both. The files are put together from the string constants below, whole or with bytes
 * changed. A small compressor provides data for sizes and depths that the known image doesn't
 * cover. Damaged files and files that claim large sizes show what is kept, refused or merely
 * survived.
 */
#include <map>
#include <random>
#include <vector>

#include "Fuzz.h"
#include "QXManager/GIFAnimation.h"
#include "QXManager/GIFDecoder.h"
#include "QXManager/GIFReader.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/MNGAnimation.h"
#include "QXManager/Pixels.h"
#include "mgcore/FilesForTests.h"
#include "mgcore/MemoryManager.h"

using namespace std::string_literals;

namespace {

// The signature, a screen of 10 by 10 with the low byte first, flags for a table of four colours,
// ground 0, and then white, red, blue and black. That makes 13 + 12 = 25 bytes.
const std::string kHead = "GIF89a\x0A\0\x0A\0\x91\0\0"s + "\xFF\xFF\xFF\xFF\0\0\0\0\xFF\0\0\0"s;
// An image at 0, 0 of 10 by 10 without colours of its own, followed by the smallest code size, 2.
const std::string kImageHead = ",\0\0\0\0\x0A\0\x0A\0\0\2"s;
const std::string kData =
    "\x8C\x2D\x99\x87\x2A\x1C\xDC\x33\xA0\x02\x75\xEC\x95\xFA\xA8\xDE\x60\x8C\x04\x91\x4C\x01"s;
// 0x16 is the length of the one data block, 22, and the zero ends the list of blocks.
const std::string kImage = kImageHead + "\x16" + kData + "\0"s;
// Four bytes of content: the flag for transparency, a delay of zero in two bytes, and colour 0 as
// the transparent one.
const std::string kControl = "!\xF9\4\1\0\0\0\0"s;
const std::string kComment = "!\xFE\3abc\0"s;

// One byte for each pixel of a frame.
std::string Pixels(const std::vector<uint8_t>& frame, uint16_t width, uint16_t height, uint32_t depth) {
    const GIFRowLayout rows = GIFGetRowLayout(width, depth);
    std::string pixels;
    // The stored depth may differ from the one asked for, so the walk goes by the layout. The
    // first pixel is in the highest bits: at 2 bits each, the second of a byte is shifted down by
    // 8 - 2 - 2 = 4.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t bit = 0; bit < width * rows.depth; bit += rows.depth)
            pixels += static_cast<char>(frame[y * rows.rowBytes + bit / 8] >> (8 - rows.depth - bit % 8) &
                                        ((1 << rows.depth) - 1));
    return pixels;
}

// Goes on with a full table without clearing it.
std::string Compress(const std::string& pixels, uint32_t minimumCodeSize) {
    // The two codes behind the colours mean clear and end, so new entries begin at clear + 2. For
    // 2 bits that is 4 to clear, 5 to end, 6 for the first entry, and codes of 3 bits.
    const uint32_t clear = 1u << minimumCodeSize;
    std::map<std::string, uint32_t> table;
    for (uint32_t i = 0; i < clear; ++i) table[std::string(1, static_cast<char>(i))] = i;
    uint32_t next = clear + 2, size = minimumCodeSize + 1, bits = 0, held = 0;
    std::string out, current;
    // Codes are packed from the lowest bit up, and what doesn't fill a byte waits for the next
    // code.
    const auto put = [&](uint32_t code) {
        bits |= code << held;
        for (held += size; held >= 8; held -= 8, bits >>= 8) out += static_cast<char>(bits);
    };
    put(clear);
    for (const char pixel : pixels) {
        if (!table.count(current + pixel)) {
            put(table[current]);
            if (next < 4096) {
                // Codes get wider only when the entry that needs the new bit is made: at 3 bits,
                // entry 8 brings 4 bits. One code earlier the decoder, which is an entry behind,
                // would read the wrong number of bits.
                if (next == (1u << size)) ++size;
                table[current + pixel] = next++;
            }
            current.clear();
        }
        current += pixel;
    }
    put(table[current]);
    // The decoder makes one more entry after the last code, so the end code may already need the
    // next width, but never more than 12 bits.
    if (next == (1u << size) && size < 12) ++size;
    put(clear + 1);
    return out + static_cast<char>(bits);
}

std::vector<uint8_t> Decode(const std::string& data, uint8_t bits, uint16_t width, uint16_t height, bool interlaced,
                            size_t blockSize) {
    // The filling makes pixels that the decoder leaves out differ from the expected ones.
    std::vector<uint8_t> frame(GIFFrameBytes(width, height, bits), 0xEE);
    GIFDecoder decoder;
    EXPECT_EQ(0, decoder.Initialize(bits, frame.data(), width, height, interlaced, 1, bits));
    for (size_t at = 0; at < data.size(); at += blockSize) {
        // Blocks are cut without regard to codes, so the decoder has to carry unfinished bits from
        // one to the next.
        const std::string block = data.substr(at, blockSize);
        EXPECT_EQ(0, decoder.DecodeBlock(reinterpret_cast<const uint8_t*>(block.data()), block.size()));
    }
    return frame;
}

TEST(GIFTest, DecodesAKnownImage) {
    const std::vector<uint8_t> frame = Decode(kData, 2, 10, 10, false, 255);
    // Five pixels of 1 and five of 2 at two bits each make 55 6A A0. The fourth byte fills up the
    // row and must be written as zero, not left at 0xEE.
    EXPECT_EQ((std::vector<uint8_t>{0x55, 0x6A, 0xA0, 0}), std::vector<uint8_t>(frame.begin(), frame.begin() + 4));
    std::string digits;
    for (const char pixel : Pixels(frame, 10, 10, 2)) digits += static_cast<char>('0' + pixel);
    EXPECT_EQ("1111122222" "1111122222" "1111122222" "1110000222" "1110000222"
              "2220000111" "2220000111" "2222211111" "2222211111" "2222211111", digits);
}

TEST(GIFTest, DecodesEveryDepthAcrossBlocks) {
    std::mt19937 random(1);
    // One colour alone gives runs whose codes are used as soon as they are made, and 60000 random
    // pixels of 256 colours fill the table. The widths include rows that don't end on a whole
    // byte.
    const struct { uint8_t bits; uint16_t width, height; uint32_t colors; } cases[] = {
        {2, 7, 5, 4}, {3, 5, 9, 8}, {4, 301, 40, 1}, {5, 33, 3, 32}, {8, 300, 200, 256}, {8, 301, 200, 2},
    };
    for (const auto& c : cases)
        for (const size_t blockSize : {1, 7, 255}) {
            std::string pixels(size_t{c.width} * c.height, 0);
            for (char& pixel : pixels) pixel = static_cast<char>(random() % c.colors);
            const auto frame = Decode(Compress(pixels, c.bits), c.bits, c.width, c.height, false, blockSize);
            // Comparing inside EXPECT_TRUE keeps a failure from printing thousands of raw bytes.
            EXPECT_TRUE(pixels == Pixels(frame, c.width, c.height, c.bits)) << int{c.bits} << " bits, " << c.width;
        }
}

TEST(GIFTest, InterlacedRowsFindTheirPlacesAndSurplusPixelsAreDropped) {
    // Interlaced rows come in the order 0, 8, 4, 2, 6, 1, 3, 5, 7, 9, so pixel 1 lands in row 8
    // and pixel 5 in row 1. Three rows come as 0, 2, 1. The pixels left over must not be written
    // behind the frame.
    const std::string pixels = "\0\1\2\3\4\5\6\7\x8\x9\xF\xF\xF"s;
    EXPECT_EQ("\0\5\3\6\2\7\4\x8\1\x9"s, Pixels(Decode(Compress(pixels, 4), 4, 1, 10, true, 255), 1, 10, 4));
    EXPECT_EQ("\0\2\1"s, Pixels(Decode(Compress(pixels, 4), 4, 1, 3, true, 255), 1, 3, 4));
    EXPECT_EQ("\0\1\2"s, Pixels(Decode(Compress(pixels, 4), 4, 1, 3, false, 255), 1, 3, 4));
}

TEST(GIFTest, RefusesCodeSizesThatGIFDoesNotHave) {
    for (const uint8_t bits : {0, 1, 9, 12, 255}) {
        uint8_t frame[2], data = 0;
        GIFDecoder decoder;
        EXPECT_EQ(kErrBadArg, decoder.Initialize(bits, frame, 1, 1, false, 8, 8));
        // After a refusal the decoder takes no data either, so a caller who overlooks the first
        // error gets it again.
        EXPECT_EQ(kErrBadArg, decoder.DecodeBlock(&data, 1));
    }
}

TEST(GIFTest, FramesBeforeADamagedBlockStand) {
    const TempFolder folder;
    // A file that ends within its second image counts as good with one frame, while one that ends
    // before any image is an error. An image without data is counted although the reader fails.
    // The transparency set by a control still holds when a comment comes between it and the image.
    const struct { const char* what; std::string bytes; MgErr expected; uint32_t frames; bool transparent; } cases[] = {
        {"whole", kHead + kComment + kImage + kControl + kImage + ";", 0, 2, true},
        {"no image", kHead + ";", 0, 0, false},
        {"another version", "GIF88a" + kHead.substr(6) + kImage + ";", 1, 0, false},
        {"cut in the screen", kHead.substr(0, 9), 1, 0, false},
        {"cut in the colours", kHead.substr(0, 20), 1, 0, false},
        {"comment behind a control", kHead + kControl + kComment + kImage + ";", 0, 1, true},
        {"the same behind a frame", kHead + kImage + kControl + kComment + kImage + ";", 0, 2, true},
        {"cut in the second image", kHead + kImage + kImage.substr(0, 6), 0, 1, false},
        {"no data", kHead + kImageHead, 4, 1, false},
        {"comment longer than the file", kHead + "!\xFE\xFF" + "abc", 1, 0, false},
        {"unknown label", kHead + "!\x22" + kImage, 1, 0, false},
    };
    for (const auto& c : cases) {
        GIFInfo info;
        GIFReader reader(AutoPath(P(folder.Write("f", c.bytes))));
        EXPECT_EQ(c.expected, reader.Run(info)) << c.what;
        EXPECT_EQ(c.frames, info.FrameCount()) << c.what;
        EXPECT_EQ(c.transparent, info.HasTransparency()) << c.what;
    }
    GIFInfo info;
    EXPECT_EQ(kErrBadArg, GIFReader(AutoPath(P(folder / "missing"))).Run(info));
}

// Unpacks the images of any file the reader gets through. It relies on the order of the calls: the
// descriptor sets the size, the beginning of the data makes the frame, and the blocks fill it.
class Painter final : public GIFStrategy {
public:
    MgErr ImageDescriptor(const GIFImage& image, uint32_t) override {
        m_image = image;
        return 0;
    }
    MgErr ImageDataBegin(uint8_t bits, uint32_t) override {
        const uint64_t size = GIFFrameBytes(m_image.width, m_image.height, 8);
        // A damaged file can claim 65535 by 65535, so frames of a million bytes or more are
        // refused instead of allocated. An image without width or height ends up empty too and is
        // refused the same way.
        m_frame.assign(size < 1000000 ? size : 0, 0);
        // The decoder is cleared even when the frame is refused, as it would otherwise keep a
        // pointer into the former one.
        m_decoder = {};
        if (m_frame.empty()) return kErrNoMemory;
        return m_decoder.Initialize(bits, m_frame.data(), m_image.width, m_image.height, m_image.interlaced, 8, bits);
    }
    MgErr ImageDataBlock(const uint8_t* data, uint8_t length, uint32_t) override {
        return m_decoder.DecodeBlock(data, length);
    }
    MgErr Comment(UHandle text, size_t length, uint32_t) override {
        m_comment.assign(*text, *text + length);
        return 0;
    }
    std::string m_comment;

private:
    GIFImage m_image = {};
    std::vector<uint8_t> m_frame;
    GIFDecoder m_decoder;
};

TEST(GIFTest, FuzzDamagedFiles) {
    const TempFolder folder;
    const std::string whole = kHead + kComment + kImage + kControl + kImage + ";";
    Painter painter;
    EXPECT_EQ(0, GIFReader(AutoPath(P(folder.Write("f", whole)))).Run(painter));
    EXPECT_EQ("abc", painter.m_comment);
    // The results don't matter, since damaged files may fail in many ways. One painter serves all
    // rounds, so what a broken file leaves behind meets the next one.
    EXPECT_LT(0u, Fuzz(2000, [&](FuzzRandom& random) {
        GIFReader(AutoPath(P(folder.Write("f", Damaged(whole, random))))).Run(painter);
    }));
}

TEST(GIFTest, FilesWithoutTransparencyNameTheirGround) {
    const TempFolder folder;
    std::string head = kHead, small = kImage;
    head[11] = 2;              // blue
    // The low bytes of width and height in the image head make it 4 by 4 on a screen of 10 by 10,
    // which leaves pixels that no image covers.
    small[5] = small[7] = 4;   // of 10 by 10
    const struct { const char* what; std::string control; uint32_t beside; } cases[] = {
        {"opaque", "", 0xFF0000FF},
        {"transparent", kControl, 0},
    };
    for (const auto& c : cases) {
        AnimatedImage* image = nullptr;
        ASSERT_EQ(0, NewGIFAnimation(AutoPath(P(folder.Write("f", head + c.control + small + ";"))), &image)) << c.what;
        uint32_t last;
        // Pixel 99 is the last of the 100, outside the small image. It shows the blue ground if
        // the file is opaque, and nothing at all if it has transparency.
        memcpy(&last, image->CurrentFrame(0).pixels + 99 * 4, sizeof last);
        EXPECT_EQ(c.beside, last) << c.what;
        delete image;
    }
}

TEST(GIFTest, BecomesAMNGFileThatLooksTheSame) {
    const TempFolder folder;
    std::string small = kImage, clears = kControl;
    // The low bytes of left and top, so this image begins at 3, 3 and reaches past the screen.
    small[1] = small[3] = 3;  // it begins within the other one
    // Method 2, which clears the area of the frame before the next one, stands two bits up, next
    // to the flag for transparency: 8 + 1 = 9.
    clears[3] = 2 << 2 | 1;
    const auto open = [&](const std::string& bytes) {
        AnimatedImage* image = nullptr;
        EXPECT_EQ(0, NewGIFAnimation(AutoPath(P(folder.Write("f", kHead + bytes + ";"))), &image));
        return std::unique_ptr<AnimatedImage>(image);
    };
    // The other file differs in its last image only, so the comparison has to go through all the
    // frames to tell them apart.
    const std::unique_ptr<AnimatedImage> gif = open(clears + kImage + small + kControl + kImage),
                                         other = open(clears + kImage + small + kControl + small);
    AutoDSHandle<> bytes;
    ASSERT_EQ(0, gif->WriteToHandle(bytes.Var()));
    AnimatedImage* made = nullptr;
    ASSERT_EQ(0, NewMNGAnimation({reinterpret_cast<char*>(*bytes.Get()), size_t(DSGetHandleSize(bytes.Get()))}, &made));
    const std::unique_ptr<AnimatedImage> mng(made);
    EXPECT_TRUE(gif->CompareWith(*mng));
    EXPECT_TRUE(mng->CompareWith(*gif));
    EXPECT_FALSE(other->CompareWith(*mng)) << "in the last frame";
    EXPECT_EQ(gif->GetFrameDelay(), mng->GetFrameDelay());
}

// A file takes no more memory than its bytes can fill.
TEST(GIFTest, ClaimsOfSizeNeedBytes) {
    const TempFolder folder;
    const auto open = [&](const std::string& bytes) {
        AnimatedImage* image = nullptr;
        const MgErr err = NewGIFAnimation(AutoPath(P(folder.Write("f", bytes))), &image);
        delete image;
        return err;
    };
    // Low byte first, 0x2D40 is 11584. A square of that has more than 134 million pixels, against
    // a file of some sixty bytes.
    const std::string large = "\x40\x2D\x40\x2D"s;  // 11584 by 11584
    std::string screen = kHead + kImage + ";", frame = screen;
    // The size of the screen is at bytes 6 to 9. That of the image comes after its comma and four
    // bytes of position, hence the 5 in the next line.
    screen.replace(6, 4, large);
    frame.replace(kHead.size() + 5, 4, large);
    EXPECT_EQ(0, open(kHead + kImage + ";"));
    EXPECT_EQ(kErrBadArg, open(screen));
    EXPECT_EQ(kErrNoMemory, open(frame));
}

}  // namespace
