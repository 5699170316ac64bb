// Recording. Pens and fonts are not stored by their numbers, which mean nothing later: the first use of each, and of
// each state of a pen, appends a definition, and what follows names it by its place among the definitions.
//
// Images, regions and text records that an operation uses are named by number and address. Such references hold only in
// streams that were recorded here; all others are without.
#include "QXManager/qxpict.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstring>
#include <new>
#include <vector>

#include "QXManager/Fonts.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/TextRecord.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "windows/Windows.h"

// A pen or font that a stream defines.
struct PictureTool {
    uint16_t opcode;  // opcode of the definition
    // Filled in for kOpNewPen only; a font definition leaves it at its initial values.
    PenState pen;
    // A length byte followed by that many bytes. It stays zeroed in the definition of a pen.
    uint8_t font[kStashedFontSize + 1];
};
// Later records store a place in this vector, so entries may be appended but neither removed nor
// reordered. Tools() makes the table when it is first asked for; IEndPicture, IEmptyPicture and
// ReleasePicture delete it.
struct PictureTools {
    std::vector<PictureTool> tools;
};

namespace {

// Two bytes of opcode and four of data size. The stored size does not count these six bytes.
constexpr size_t kRecordHeader = 6;

// The arguments of an operation, in the order in which they are stored:
//   u 32 bits   s 16 bits   p h and v   r Rect   P pen   S mask and state of a pen   i image   C pair of colours
//   n count, then  q points, one more than that, or  Q 32-bit ones, or  k points, as many   x 5 bytes   M 128 bytes
//   R region   f real number   T all arguments of a text   t text record
constexpr auto kArguments = [] {
    // An entry that stays null makes IRecord refuse the opcode, whereas an empty string means an
    // operation without arguments. The letters follow the order in which callers pass their
    // values, and IReleasePictRefs depends on the layout that results, so a change here may need
    // one there.
    std::array<const char*, 51> types = {};
    for (const int opcode : {kOpSetPixel, kOpMove, kOpMoveTo, kOpLine, kOpLineTo, kOpSetOrigin}) types[opcode] = "p";
    for (const int opcode : {kOpFrameRect, kOpPaintRect, kOpFrameOval, kOpPaintOval, kOpLimitClip, kOpSetClip})
        types[opcode] = "r";
    for (const int opcode : {kOpFrameArc, kOpPaintArc, kOpFrameRoundRect, kOpPaintRoundRect}) types[opcode] = "rss";
    for (const int opcode : {kOpFrameRgn, kOpPaintRgn}) types[opcode] = "R";
    types[kOpSelectNormPen] = types[kOpSetResolution] = "uu";
    types[kOpSelectPen] = "Puu";
    types[kOpSetPenState] = "PS";
    types[kOpGrayOutRect] = "ru";
    types[kOpPolyLine] = "nq";
    types[kOpPaintPoly] = "nuq";
    types[kOpPolyLine32] = "nQ";
    types[kOpPaintPoly32] = "nuQ";
    types[kOpTextBox] = "T";
    types[kOpTextRecord] = "t";
    types[kOpDrawImage] = "irrCC";
    types[kOpDrawMasked] = "irrCCi";
    types[kOpMHLineTo] = "pu";
    types[kOpPolyPattern] = "xnkr";
    types[kOpPaintIconMask] = "Mr";
    types[kOpRestoreResolution] = "";
    types[kOpFadeRect] = "ruf";
    types[kOpFadeImage] = "rif";
    types[kOpForceBW] = "u";
    return types;
}();

// The first four bytes of a stream hold the length of all records after them, in the machine's own
// byte order and without counting themselves. memcpy asks for no alignment of the block.
int32_t StreamSize(UHandle stream) {
    int32_t size;
    memcpy(&size, *stream, sizeof size);
    return size;
}

// The vertical coordinate goes first, although callers pass h before v; PictureReader::ReadPoint
// expects this order.
void WritePoint(BinDataWriter& out, Point p) {
    out.Write(p.v);
    out.Write(p.h);
}
// A null rectangle is stored as four zeros, so the record keeps its layout.
void WriteRect(BinDataWriter& out, const Rect* r) {
    const Rect given = r ? *r : Rect{};
    for (const int16_t edge : {given.top, given.left, given.bottom, given.right}) out.Write(edge);
}
// Writes the chosen fields with no gaps for the others, so what is written can be read back only
// with the same mask. The order of the tests is part of the format.
void WritePenFields(BinDataWriter& out, uint32_t mask, const PenState& state) {
    if (mask & kPenFore) out.Write(state.fore);
    if (mask & kPenBack) out.Write(state.back);
    if (mask & kPenPattern) out.WriteBytes(state.pattern, sizeof state.pattern);
    if (mask & kPenWidth) out.Write(state.width);
    if (mask & kPenMode) out.Write(state.mode);
    if (mask & kPenStyle) out.Write(state.style);
    if (mask & kPenFillRule) out.Write(static_cast<uint16_t>(state.fillRule));
    if (mask & kPenExtra) out.Write(int32_t{state.extra});
}
// Leaves the field extra out of the comparison: the definition that PenTool writes has zero in its
// place, so pens that differ there alone can share one.
bool SamePen(const PenState& a, const PenState& b) {
    return a.fore == b.fore && a.back == b.back && !memcmp(a.pattern, b.pattern, sizeof a.pattern) &&
           a.width == b.width && a.mode == b.mode && a.style == b.style && a.fillRule == b.fillRule;
}

// Adds one record to the end of the stream: header, then the gathered data. If the data could not
// be gathered, the picture is gone or there is no room, the operation is dropped and the stream
// keeps its old contents and length.
void Append(int32_t picture, uint16_t opcode, BinDataWriter& data, HandleOutputBuf& buffer) {
    UHandle bytes = data.Status() ? nullptr : buffer.ReleaseHandle(false);
    Image* found = FindImage(picture);
    if (!bytes || !found) return;
    const size_t size = static_cast<size_t>(DSGetHandleSize(bytes));
    UHandle stream = found->picture.stream;
    // With 10 bytes of records so far and 4 bytes of new data, used is 4 + 10 = 14 and needed is
    // 14 + 6 + 4 = 24. If the handle is smaller than that, it grows to 36 bytes, and the length
    // stored at the end is 20.
    const size_t used = sizeof(int32_t) + size_t(StreamSize(stream)), needed = used + kRecordHeader + size;
    // The length in front is a signed 32-bit number and could not express more.
    if (needed > INT32_MAX) return;
    // Makes room for further operations, too; IEndPicture gives back what is left.
    if (needed > static_cast<size_t>(DSGetHandleSize(stream)) && DSSetHandleSize(stream, needed + needed / 2)) return;
    // The header is put together by hand with the high byte first, whatever the machine;
    // PictureReader::Next reads it back through the swapping endianizer.
    const uint8_t header[] = {static_cast<uint8_t>(opcode >> 8), static_cast<uint8_t>(opcode),
                              static_cast<uint8_t>(size >> 24),  static_cast<uint8_t>(size >> 16),
                              static_cast<uint8_t>(size >> 8),   static_cast<uint8_t>(size)};
    // The address is taken from the handle only now, because growing may have moved the block.
    memcpy(*stream + used, header, sizeof header);
    memcpy(*stream + used + sizeof header, *bytes, size);
    const int32_t length = static_cast<int32_t>(needed - sizeof(int32_t));
    memcpy(*stream, &length, sizeof length);
}

// The picture must exist and have its record; nothing is checked here. IRecord has made sure of
// that before any argument is written.
PictureTools& Tools(int32_t picture) {
    PictureRecord& record = *FindImage(picture)->picture.record;
    if (!record.tools) record.tools = new PictureTools;
    return *record.tools;
}

// Answers the place of a pen among the definitions, and defines it if necessary; -1 for the current pen.
int32_t PenTool(int32_t picture, int32_t pen) {
    // Pens are compared by state and not by number: two equal pens share a definition, and a pen
    // that was changed between two uses gets a second one.
    PenState state;
    if (pen < 0 || DGetPenState(pen, kPenAll, &state)) return -1;
    std::vector<PictureTool>& tools = Tools(picture).tools;
    for (size_t i = 0; i < tools.size(); i++)
        if (tools[i].opcode == kOpNewPen && SamePen(tools[i].pen, state)) return static_cast<int32_t>(i);

    HandleOutputBuf buffer(32);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    // The fill rule is left to the next line, which writes it in its own type and not cut to 16
    // bits as WritePenFields does. A zero follows in place of the extra field.
    WritePenFields(out, kPenAll & ~kPenFillRule & ~kPenExtra, state);
    out.Write(state.fillRule);
    out.Write(uint32_t{0});
    // The definition goes straight into the stream, while the operation that uses the pen is still
    // being gathered in another buffer. So it precedes its first use.
    Append(picture, kOpNewPen, out, buffer);
    tools.push_back({kOpNewPen, state, {}});
    return static_cast<int32_t>(tools.size()) - 1;
}

// Answers the place of a font among the definitions, and defines it if necessary; standard fonts are below 0.
int32_t FontTool(int32_t picture, int32_t font) {
    // A font that is no longer valid is recorded as the application font, so the text is still
    // drawn.
    if (font == gStandardFonts.application || !TIsValidFont(font)) return kApplicationFontCode;
    if (font == gStandardFonts.system) return kSystemFontCode;
    if (font == gStandardFonts.dialog) return kDialogFontCode;
    PictureTool tool = {kOpNewFont, {}, {}};
    TStashFont(font, tool.font);
    std::vector<PictureTool>& tools = Tools(picture).tools;
    for (size_t i = 0; i < tools.size(); i++)
        if (tools[i].opcode == kOpNewFont && !memcmp(tools[i].font, tool.font, tool.font[0]))
            return static_cast<int32_t>(i);
    HandleOutputBuf buffer(sizeof tool.font);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    // Writes the length byte and the text, rounded up to an even number of bytes: for a length of
    // 4, (4 + 2) & ~1 = 6, which is five bytes and one of padding; for 5 it is also 6, without
    // padding.
    out.WriteBytes(tool.font, (tool.font[0] + 2u) & ~1u);
    Append(picture, kOpNewFont, out, buffer);
    tools.push_back(tool);
    return static_cast<int32_t>(tools.size()) - 1;
}

// The lower half of the pair is stored first.
void WriteColors(BinDataWriter& out, ColorPair colors) {
    out.Write(static_cast<uint32_t>(colors));
    out.Write(static_cast<uint32_t>(colors >> 32));
}
// Takes its arguments in exactly the order in which kOpTextBox passes them, so each va_arg has to
// stay in its place. A negative length counts as 0.
void WriteText(int32_t picture, BinDataWriter& out, va_list arguments) {
    const int32_t length = std::max(va_arg(arguments, int32_t), 0);
    out.Write(length);
    WriteRect(out, va_arg(arguments, const Rect*));
    out.Write(va_arg(arguments, uint32_t));
    out.WriteBytes(va_arg(arguments, const uint8_t*), size_t(length));
    // Keeps what follows at an even offset. The stored length does not include this byte: a text
    // of 5 bytes takes up 6 but still says 5.
    if (length & 1) out.Write(uint8_t{0});
    out.Write(FontTool(picture, va_arg(arguments, int32_t)));
    WriteColors(out, va_arg(arguments, ColorPair));
    WriteColors(out, va_arg(arguments, ColorPair));
}

// Walks the letters and takes one or more arguments for each. Nothing can check the types that the
// caller really passed; a wrong one spoils all arguments after it.
void WriteArguments(int32_t picture, const char* types, BinDataWriter& out, va_list arguments) {
    // Set by 'n' and used by the point letters, so 'n' has to come before them in a string.
    int32_t count = 0;
    for (; *types; types++) {
        switch (*types) {
            case 'u':
                out.Write(va_arg(arguments, uint32_t));
                break;
            case 's':
                // Short integers arrive as int in a variable argument list and are cut back here.
                out.Write(static_cast<int16_t>(va_arg(arguments, int32_t)));
                break;
            case 'p': {
                // h has to be taken first, since it is passed first, though it is stored second.
                const int16_t h = static_cast<int16_t>(va_arg(arguments, int32_t));
                WritePoint(out, {static_cast<int16_t>(va_arg(arguments, int32_t)), h});
                break;
            }
            case 'r':
                WriteRect(out, va_arg(arguments, const Rect*));
                break;
            case 'P':
                out.Write(PenTool(picture, va_arg(arguments, int32_t)));
                break;
            case 'S': {
                const uint32_t mask = va_arg(arguments, uint32_t);
                const PenState* state = va_arg(arguments, const PenState*);
                // Without a state the mask is stored as 0, which tells a reader that no fields
                // follow.
                out.Write(state ? mask : 0);
                if (state) WritePenFields(out, mask, *state);
                break;
            }
            case 'i':
                out.Write(IReferenceForPicture(picture, va_arg(arguments, int32_t)));
                break;
            case 'C':
                WriteColors(out, va_arg(arguments, ColorPair));
                break;
            case 'T':
                // The list is used up inside WriteText and, by the rules of C, must not be read
                // here afterwards. This letter therefore has to be the last of its string.
                WriteText(picture, out, arguments);
                break;
            case 't':  // names a copy, as for regions
                out.Write(reinterpret_cast<uint64_t>(TDuplicate(va_arg(arguments, TextRecord*), false)));
                break;
            case 'n':
                out.Write(count = va_arg(arguments, int32_t));
                break;
            case 'q':
            case 'k': {
                const Point* points = va_arg(arguments, const Point*);
                // The comparison adds one for 'q': a count of 4 stores five points there and four
                // for 'k'.
                for (int32_t i = 0; i < count + (*types == 'q'); i++) WritePoint(out, points[i]);
                break;
            }
            case 'Q': {
                const Point32* points = va_arg(arguments, const Point32*);
                for (int32_t i = 0; i <= count; i++) {
                    out.Write(points[i].v);
                    out.Write(points[i].h);
                }
                break;
            }
            case 'x':
                out.WriteBytes(va_arg(arguments, const uint8_t*), 5);
                break;
            case 'M':
                out.WriteBytes(va_arg(arguments, const uint8_t*), 128);
                break;
            case 'R':
                out.Write(CopyRegionReference(va_arg(arguments, Region)));
                break;
            default:  // case 'f'
                // A float is passed as double in a variable argument list.
                out.WriteFloat32(static_cast<float>(va_arg(arguments, double)));
                break;
        }
    }
}

// Gives up one use of an image. Only a copy that IReferenceForPicture made for a picture is
// released, and only once no use is left; other images merely lose the count.
void ReleaseReference(int32_t image) {
    if (!FindImage(image)) return;
    IDecUsedInQXPict(image);
    const Image* found = FindImage(image);
    if (found->flags & kOwnedByPicture && !found->usedInQXPict) IRelease(image);  // copies of the picture use it
}

}  // namespace

int32_t IReferenceForPicture(int32_t picture, int32_t image) {
    const Image *found = FindImage(image), *drawing = FindImage(picture);
    // 0 means no image. A picture also gets it for itself, as it would otherwise contain itself.
    if (!found || image == picture) return 0;
    // These images cannot be named directly, so the picture gets a duplicate that belongs to it.
    // The picture itself must exist, as its flags are read without a check.
    if (found->flags & (kBorrowedStream | kRecorded) || drawing->flags & kCopiesImages) {
        int32_t copy;
        if (IDuplicate(image, &copy)) return 0;
        uint16_t& flags = FindImage(copy)->flags;
        // Clearing kBorrowedStream lets ReleasePicture free the stream of the copy along with it;
        // kOwnedByPicture lets ReleaseReference release the copy after its last use.
        flags = static_cast<uint16_t>((flags & ~(kBorrowedStream | kRecorded)) | kOwnedByPicture);
        image = copy;
    }
    IIncUsedInQXPict(image);
    return image;
}
uint64_t CopyRegionReference(Region region) {  // the caller's region may be gone by the time the picture is played
    // If no region can be made, the reference is 0, which IReleasePictRefs passes over. Otherwise
    // the copy belongs to the stream and is destroyed there.
    Region copy = DRectRgn(nullptr);
    if (copy && region) DCombineRgn(copy, region, region, 1);
    return reinterpret_cast<uint64_t>(copy);
}

// Records one operation in the picture that is the current port's image. The arguments must match
// the letters for the opcode in kArguments in number, order and type. Without a picture that has a
// stream, or for an opcode without letters, it only logs a warning.
void IRecord(int32_t opcode, ...) {
    const int32_t picture = gPort.image;
    const Image* found = FindImage(picture);
    if (!found || found->kind != kPictureImage || !found->picture.stream) {
        DbgMsg(kDWarn) << "IRecord - gPort has no image";
        return;
    }
    const char* types = opcode >= 0 && size_t(opcode) < kArguments.size() ? kArguments[size_t(opcode)] : nullptr;
    if (!types) {
        DbgMsg(kDWarn) << "IRecord: lost operation " << opcode;
        return;
    }
    HandleOutputBuf buffer(64);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    va_list arguments;
    va_start(arguments, opcode);
    // May append definitions of pens and fonts, and they land before this operation because its
    // own data waits in buffer until Append. The first kOpSelectPen with a pen thus follows its
    // kOpNewPen.
    WriteArguments(picture, types, out, arguments);
    va_end(arguments);
    Append(picture, static_cast<uint16_t>(opcode), out, buffer);
}

void IEmptyPicture(int32_t picture) {
    Image* found = ValidateImage(picture);
    if (!found) return;
    // Has to happen while the records are still there, since they are the only place that names
    // the images, regions and texts.
    if (found->picture.stream && found->picture.record->hasReferences) IReleasePictRefs(found->picture.stream);
    PictureRecord& record = *found->picture.record;
    ForgetPlayedBitmaps(record);
    // The definitions vanish with the records, so numbering has to start again at 0.
    delete record.tools;
    record.tools = nullptr;
    record.toolCount = 0;
    // From here on the stream holds what is recorded here, references included.
    record.hasReferences = true;
    if (DSSetHandleSizeOrNewHandle(&found->picture.stream, sizeof(int32_t)) == kErrNone)
        memset(*found->picture.stream, 0, sizeof(int32_t));
}
// Closes the recording. The number of definitions is kept, but the table is not: recording further
// without IEmptyPicture would number new definitions from 0 again while the stream still holds the
// earlier ones.
void IEndPicture(int32_t picture) {
    const Image* found = ValidateImage(picture);
    if (!found) return;
    PictureRecord& record = *found->picture.record;
    record.toolCount = record.tools ? static_cast<int32_t>(record.tools->tools.size()) : 0;
    delete record.tools;
    record.tools = nullptr;
    if (UHandle stream = found->picture.stream) DSSetHandleSize(stream, sizeof(int32_t) + size_t(StreamSize(stream)));
}

// Frees what hangs on the picture, but not the Image itself. A borrowed stream is left alone
// together with its references. The references must be released before the handle that lists them
// is disposed of.
void ReleasePicture(const Image& picture) {
    if (picture.picture.stream && !(picture.flags & kBorrowedStream)) {
        if (picture.picture.record->hasReferences) IReleasePictRefs(picture.picture.stream);
        DSDisposeHandle(picture.picture.stream);
    }
    ForgetPlayedBitmaps(*picture.picture.record);
    delete picture.picture.record->tools;
    delete picture.picture.record;
}
// Releases everything the records name but leaves the records as they are. Afterwards the
// references are stale, so the stream must be emptied or disposed of and not walked a second time.
void IReleasePictRefs(UHandle stream) {
    for (PictureReader in(stream); in.Next();) {
        BinDataReader& data = in.Data();
        switch (in.Opcode()) {
            case kOpDrawImage:
            case kOpDrawMasked:
                ReleaseReference(data.ReadInt32());
                if (in.Opcode() == kOpDrawImage) break;
                // Steps over the two rectangles and two pairs of colours between the images: 2 * 8
                // + 2 * 8 = 32 bytes.
                data.ReadBytes(nullptr, 32);
                ReleaseReference(data.ReadInt32());
                break;
            case kOpFadeImage:
                in.ReadRect();
                ReleaseReference(data.ReadInt32());
                break;
            case kOpTextRecord:
                if (TextRecord* text = reinterpret_cast<TextRecord*>(data.ReadUInt64())) TDispose(text);
                break;
            case kOpFrameRgn:
            case kOpPaintRgn:
                if (Region region = reinterpret_cast<Region>(data.ReadUInt64())) DDestroyRgn(region);
                break;
            default:
                break;
        }
    }
}

// Makes a picture, either empty for recording or around an existing stream. A depth of 0 takes
// that of the window. ReleasePicture will dispose of a given stream too, unless flags contains
// kBorrowedStream.
MgErr ICreatePict(WindHandle window, const Rect* bounds, int32_t depth, UHandle stream, int32_t flags, int32_t* image) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    const bool own = !stream;
    if (own) stream = DSNewHClr(sizeof(int32_t));
    auto* record = stream ? new (std::nothrow)
                                PictureRecord{*bounds, depth ? depth : WGetDepth(window), 0, nullptr, own}
                          : nullptr;
    if (!record) {
        // On failure only a stream made here is disposed of; a given one stays with the caller.
        if (own && stream) DSDisposeHandle(stream);
        IFreeImageRecord(*image);
        *image = 0;
        return kErrCannotDraw;
    }
    made->kind = kPictureImage;
    made->flags = static_cast<uint16_t>(flags | kOwnsData | (gPort.printing ? kForPrinting : 0));
    made->picture = {stream, record};
    if (own) return kErrNone;

    // Worked out in 64 bits with a sign, so a handle shorter than the length field gives a
    // negative room and is not touched. For a handle of 100 bytes that claims 200, the length is
    // corrected to 96.
    const int64_t room = static_cast<int64_t>(DSGetHandleSize(stream)) - int64_t{sizeof(int32_t)};
    if (room >= 0 && (StreamSize(stream) > room || StreamSize(stream) < 0)) {
        DbgMsg(kDWarnInternal) << "ICreatePict:: handleSize is smaller than indicated picture size";
        const int32_t size = static_cast<int32_t>(room);
        memcpy(*stream, &size, sizeof size);
    }
    // Finds the number of definitions that IEndPicture would have stored for a picture recorded
    // here.
    for (PictureReader in(stream); in.Next();)
        record->toolCount += in.Opcode() == kOpNewPen || in.Opcode() == kOpNewFont;
    return kErrNone;
}

// Reads no further than both the handle and the stated length allow; a negative length or a handle
// under four bytes counts as empty. It keeps a plain address into the block, so the stream must
// not be resized or disposed of while the reader is in use.
PictureReader::PictureReader(UHandle stream)
    : m_stream(*stream + sizeof(int32_t), static_cast<size_t>(DSGetHandleSize(stream)) >= sizeof(int32_t)
                                              ? std::min(static_cast<size_t>(DSGetHandleSize(stream)) - sizeof(int32_t),
                                                         static_cast<size_t>(std::max(StreamSize(stream), 0)))
                                              : 0),
      m_in(&m_stream, GetSwappingEndianizer()) {}

// Moves to the next record and answers false at the end or when a record claims more data than is
// left. Data() then covers this record alone, so a caller may leave fields unread without
// disturbing the next call.
bool PictureReader::Next() {
    if (m_stream.BytesLeft() < kRecordHeader) return false;
    // Offset of the header within the handle, length field included: the first record is at 4, and
    // if it has 10 bytes of data, the second is at 4 + 6 + 10 = 20.
    m_offset = sizeof(int32_t) + m_stream.Position();
    m_opcode = m_in.ReadUInt16();
    const int32_t size = m_in.ReadInt32();
    const uint64_t left = m_stream.BytesLeft();
    if (size < 0 || uint64_t(size) > left) {
        DbgMsg(kDPrintf) << "IDrawPicture: opcode's datasize larger than the rest of the picture's data...  opcode="
                         << m_opcode << " dataSize=" << size << "(+6)  pictSize=" << left;
        return false;
    }
    m_size = static_cast<size_t>(size);
    // The field reader works on this buffer, so the two are always replaced together, buffer
    // first.
    m_record = std::make_unique<MemInputBuf>(m_size ? m_in.GetBytes(m_size) : nullptr, m_size);
    m_fields = std::make_unique<BinDataReader>(m_record.get(), GetSwappingEndianizer());
    return true;
}

Point PictureReader::ReadPoint() {
    const int16_t v = m_fields->ReadInt16();
    return {v, m_fields->ReadInt16()};
}
Point32 PictureReader::ReadPoint32() {
    const int32_t v = m_fields->ReadInt32();
    return {v, m_fields->ReadInt32()};
}
// Takes eight bytes: a 16-bit number that is skipped, then red, green and blue with 16 bits each,
// of which the low byte counts. 0x0012, 0x0034 and 0x0056 give 0x123456.
uint32_t PictureReader::ReadColorEntry() {
    m_fields->ReadUInt16();
    uint32_t color = 0;
    for (int i = 0; i < 3; i++) color = color << 8 | (m_fields->ReadUInt16() & 0xFF);
    return color;
}
Rect PictureReader::ReadRect() {
    const Point topLeft = ReadPoint(), bottomRight = ReadPoint();
    return {topLeft.v, topLeft.h, bottomRight.v, bottomRight.h};
}
