// Bitmaps in recorded pictures as PNG files, which take less room. Their records begin alike:
//
//     i32 size of the pixels | Rect, depth, colours: 18 bytes | i16 colours - 1 | with colours: u16 flags
//         plain    | the colours | the pixels | masked: the mask
//         packed   the size is that of the file, below 0 | the file, with the colours | the mask | 6 unused bytes
#include <algorithm>
#include <cstring>
#include <vector>

#include "QXManager/ImageFiles.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "QXManager/qxpict.h"
#include "mgcore/MemoryManager.h"

namespace {

// Converts the bitmaps of a recorded picture between plain pixels and PNG files by writing a new
// stream that takes the old one's place. CompressDecompressBitMapsInQXPict first looks whether a
// record needs it, then sends bitmaps through WritePacked or WriteUnpacked and copies other
// records unchanged. The sign of a bitmap's first number tells the two forms apart. UnpackedCopy
// gives a player plain bitmaps and leaves the picture's own stream alone.
constexpr size_t kFields = 18, kUnused = 6;

// Keeps the raw bytes, so that they go into the new record unchanged. Numbers have their high byte
// first: top, left, bottom and right at 0, 2, 4 and 6, the depth at 8, two colours at 10 and 14.
struct BitmapFields {
    uint8_t bytes[kFields] = {};
    uint16_t flags = 0;

    uint32_t Number(size_t at, size_t count) const {
        uint32_t number = 0;
        for (size_t i = 0; i < count; i++) number = number << 8 | bytes[at + i];
        return number;
    }
    int32_t Width() const { return int16_t(Number(6, 2)) - int16_t(Number(2, 2)); }
    int32_t Height() const { return int16_t(Number(4, 2)) - int16_t(Number(0, 2)); }
    int32_t Depth() const { return int16_t(Number(8, 2)); }
    size_t MaskSize(uint16_t opcode) const {
        return opcode == kOpCopyMaskedBits ? RowBytes(Width(), 1) * size_t(std::max(Height(), 0)) : 0;
    }
};

bool IsBitmap(const PictureReader& in) {
    return in.Opcode() == kOpCopyBits || in.Opcode() == kOpCopyMaskedBits;
}

MgErr WriteUnpacked(PictureReader& in, BinDataWriter& out) {
    BinDataReader& data = in.Data();
    // A size of -300 stands for a file of 300 bytes.
    const size_t pngSize = size_t{0} - static_cast<size_t>(int64_t{data.ReadInt32()});
    BitmapFields fields;
    data.ReadBytes(fields.bytes, kFields);
    if (data.ReadInt16()) fields.flags = data.ReadUInt16();
    if (data.Status() || pngSize > in.DataLeft()) return kErrBadArg;
    const std::string_view png(reinterpret_cast<const char*>(data.GetBytes(pngSize)), pngSize);

    PNGInfo info;
    uint32_t colors[256] = {};
    // This first pass gets no pixels: the sides have to match the recorded Rect before memory is
    // taken for them.
    if (MgErr err = ReadPNG(png, &info, nullptr, colors)) return err;
    if (info.width != uint32_t(fields.Width()) || info.height != uint32_t(fields.Height())) return kErrBadArg;
    std::vector<uint8_t> pixels(size_t{info.rowBytes} * info.height);
    if (MgErr err = ReadPNG(png, &info, pixels.data(), nullptr)) return err;
    const uint32_t colorCount = info.depth > 1 ? info.colorCount : 0;  // the file knows its colours best
    const size_t maskSize = fields.MaskSize(in.Opcode());
    if (maskSize > in.DataLeft()) return kErrBadArg;

    out.Write(in.Opcode());
    out.Write(static_cast<int32_t>(4 + kFields + BitmapColorsSize(colorCount) + pixels.size() + maskSize));
    out.Write(static_cast<int32_t>(pixels.size()));
    out.WriteBytes(fields.bytes, kFields);
    WriteBitmapColors(out, fields.flags, colors, colorCount, true);
    out.WriteBytes(pixels.data(), pixels.size());
    if (maskSize) out.WriteBytes(data.GetBytes(maskSize), maskSize);
    return kErrNone;
}

// Writes a bitmap as a file. False when the record has to stay as it is: its sizes are wrong, or a file is no smaller.
bool WritePacked(PictureReader& in, BinDataWriter& out) {
    BinDataReader& data = in.Data();
    const auto size = static_cast<size_t>(data.ReadInt32());
    BitmapFields fields;
    data.ReadBytes(fields.bytes, kFields);
    const int32_t lastColor = data.ReadInt16(), width = fields.Width(), height = fields.Height();
    std::vector<uint32_t> colors;
    if (lastColor) {
        fields.flags = data.ReadUInt16();
        if (lastColor < 0 || size_t(lastColor) >= in.DataLeft() / 8) return false;
        colors.resize(size_t(lastColor) + 1);
        for (uint32_t& color : colors) color = in.ReadColorEntry();
    } else if (fields.Depth() == 1) {
        // Bit 0 stands for the background at 14 and bit 1 for the foreground at 10, hence this
        // order.
        colors = {fields.Number(14, 4) & 0xFFFFFF, fields.Number(10, 4) & 0xFFFFFF};
    }
    const size_t maskSize = fields.MaskSize(in.Opcode());
    // The order of the tests matters: size <= DataLeft has to hold before the subtraction for the
    // mask, which would wrap around otherwise.
    const bool isWhole = width > 0 && height > 0 && IsPixelDepth(fields.Depth()) && !data.Status() &&
                         size >= RowBytes(width, fields.Depth()) * size_t(height) && size <= in.DataLeft() &&
                         maskSize <= in.DataLeft() - size;
    std::string png;
    if (!isWhole || WritePNG(&png, -1, uint32_t(width), uint32_t(height), fields.Depth(), data.GetBytes(size),
                             colors.data(), uint32_t(colors.size())))
        return false;
    size_t packedSize = 4 + kFields + 2 + (lastColor ? 2 : 0) + png.size() + maskSize + kUnused;
    // Rounds up to an even length. A file of 301 bytes without mask and colours gives 4 + 18 + 2 +
    // 301 + 6 = 331, so 332, and seven unused bytes are written below.
    packedSize += packedSize & 1;
    // Nothing has been written so far, so the caller can still copy the record as it was.
    if (packedSize >= in.Size()) return false;
    out.Write(in.Opcode());
    out.Write(static_cast<int32_t>(packedSize));
    out.Write(-static_cast<int32_t>(png.size()));
    out.WriteBytes(fields.bytes, kFields);
    out.Write(static_cast<int16_t>(lastColor));
    if (lastColor) out.Write(fields.flags);
    out.WriteBytes(png.data(), png.size());
    if (maskSize) out.WriteBytes(data.GetBytes(maskSize), maskSize);
    const uint8_t unused[kUnused + 1] = {};
    out.WriteBytes(unused, kUnused + ((png.size() + maskSize) & 1));
    return true;
}

}  // namespace

MgErr CompressDecompressBitMapsInQXPict(UHandle* stream, bool compress) {
    bool isNeeded = false;
    // A bitmap needs work when its form isn't the wanted one: a negative size when unpacking, any
    // other when packing.
    for (PictureReader in(*stream); in.Next();) isNeeded |= IsBitmap(in) && (in.Data().ReadInt32() < 0) != compress;
    if (!isNeeded) return kErrNone;

    HandleOutputBuf buffer(size_t(DSGetHandleSize(*stream)) * (compress ? 1 : 2));
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    out.Write(int32_t{0});
    for (PictureReader in(*stream); in.Next();) {
        // Opcode and record size take six bytes, so byte 6 begins the bitmap's own size and its
        // top bit is the sign. The pointer still finds the whole record after WritePacked has
        // moved the reader.
        const uint8_t* const record = **stream + in.Offset();
        const bool isPacked = in.Size() >= 4 && record[6] & 0x80;
        if (IsBitmap(in) && isPacked && !compress) {
            if (MgErr err = WriteUnpacked(in, out)) return err;
        } else if (!IsBitmap(in) || isPacked || !compress || !WritePacked(in, out)) {
            out.WriteBytes(record, in.Size() + 6);
        }
    }
    if (MgErr err = out.Status()) return err;
    AutoDSHandle<> made(buffer.ReleaseHandle(true));
    if (!made.Get() || DSGetHandleSize(made.Get()) > INT32_MAX) return kErrNoMemory;
    const int32_t size = static_cast<int32_t>(DSGetHandleSize(made.Get())) - int32_t(sizeof size);
    // Fills in the length that was written as 0 above. It leaves out its own four bytes and is
    // copied as it lies in memory, past the writer's byte order.
    memcpy(*made.Get(), &size, sizeof size);
    // The old stream goes last, so an error above leaves the caller's handle as it was.
    DSDisposeHandle(*stream);
    *stream = made.Release();
    return kErrNone;
}
// The caller owns the copy. Null means that the picture isn't marked as packed, or that copying or
// unpacking failed.
UHandle UnpackedCopy(const Image& picture) {
    AutoDSHandle<> copy;
    const bool isMade = picture.picture.record->isPacked && !DSCopyHandle(copy.Var(), picture.picture.stream) &&
                        !CompressDecompressBitMapsInQXPict(copy.Var(), false);
    return isMade ? copy.Release() : nullptr;
}
