/*
 * Carries out the longer reads and writes of flattened data. Reads take their bytes from the input
 * buffer and writes reserve room in the output buffer, and both stop at the first error kept in
 * m_error. The text functions build on the plain ones: a length or count, then the bytes, then
 * padding where an alignment is given. A null from Reserve is no failure by itself, since a buffer
 * may only count, so the writes look at m_error to decide what they return.
 */
#include "mgcore/BinData.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/MemoryManager.h"

namespace {

constexpr int32_t kMostUncheckedCount = 2097152;  // long texts up to this size are made before their bytes are seen
constexpr size_t kStepSize = 65536;               // the step of long reads from a buffer that must fetch its bytes

// The bytes from a position up to the next multiple; 0 counts as 1.
uint32_t PaddingAfter(uint64_t position, uint32_t multiple) {
    // Position 13 with multiple 4 leaves 1 over and needs 3 more bytes; position 12 needs none.
    const uint64_t over = multiple ? position % multiple : 0;
    return over ? static_cast<uint32_t>(multiple - over) : 0;
}

}  // namespace

// ---- Reader ----

BinDataReader::~BinDataReader() = default;

void BinDataReader::Align(uint32_t multiple) {
    if (!m_error) ReadBytes(nullptr, PaddingAfter(m_in->Position(), multiple));
}

MgErr BinDataReader::Status() {
    // Asking for no bytes consumes nothing, but lets the buffer hand over its error.
    if (!m_error) m_in->GetBytes(0, &m_error);
    return m_error;
}

uint32_t BinDataReader::ReadFourCC() {
    uint32_t code = 0;
    // Copied as stored, without the swap that Read would make.
    if (const uint8_t* bytes = Take(sizeof code)) std::memcpy(&code, bytes, sizeof code);
    return code;
}

long double BinDataReader::ReadFloatExt() {
    long double value = 0;
    if (const uint8_t* bytes = Take(m_order->ExtendedSize())) m_order->ExtendedIn(bytes, &value);
    return value;
}

void BinDataReader::ReadPath(Path* path) {
    if (!m_error) m_error = UnflattenPathFromBuffer(m_in, path, m_order);
}

void BinDataReader::ReadPStr(PStr text, uint32_t alignment) {
    const uint8_t length = Read<uint8_t>();
    ReadBytes(text + 1, length);
    // The length is set only after the text has been read, so a failed read leaves an empty text.
    // Padding counts the length byte too: 4 characters with alignment 4 take 5 bytes and skip 3.
    text[0] = m_error ? 0 : length;
    ReadBytes(nullptr, PaddingAfter(length + 1u, alignment));
}

void BinDataReader::ReadPStrString(std::string& text, uint32_t alignment) {
    uint8_t shortText[256];
    ReadPStr(shortText, alignment);
    text.assign(reinterpret_cast<const char*>(shortText + 1), shortText[0]);
}

// Also 0, with an error, for an impossible count.
int32_t BinDataReader::ReadLStrCount() {
    const int32_t count = ReadInt32();
    // Small counts pass unchecked, and a shortage shows up when the bytes are read. After an
    // earlier error ReadInt32 gives 0, which passes as an empty text.
    if (count >= 0 && (count <= kMostUncheckedCount || static_cast<uint64_t>(count) <= m_in->BytesLeft())) return count;
    SetStatus(kErrBadFlattened);
    return 0;
}

void BinDataReader::ReadLStrString(std::string& text) {
    text.clear();
    const size_t count = static_cast<size_t>(ReadLStrCount());
    if (count == 0) return;
    try {
        // Bytes that are at hand are copied straight into the string; otherwise it is sized first
        // and ReadBytes fills it.
        if (const uint8_t* bytes = m_in->TakeFast(count)) {
            text.assign(reinterpret_cast<const char*>(bytes), count);
        } else {
            text.resize(count);
            ReadBytes(text.data(), count);
        }
    } catch (const std::bad_alloc&) {
        SetStatus(kErrNoMemory);
    }
}

LStrHandle BinDataReader::ReadLStrHandle() {
    const int32_t count = ReadLStrCount();
    if (count == 0) return nullptr;
    auto text = reinterpret_cast<LStrHandle>(DSNewHandle(sizeof count + static_cast<size_t>(count)));
    if (!text) {
        SetStatus(kErrNoMemory);
        return nullptr;
    }
    (*text)->cnt = count;
    // If this read fails, the handle is still returned, with its full count and a text of zeros.
    // The caller owns it even then and must look at the status.
    ReadBytes((*text)->str, static_cast<size_t>(count));
    return text;
}

// Long reads go in steps, so that a buffer which must fetch its bytes needs no room for all of them.
void BinDataReader::ReadBytes(void* destination, size_t count) {
    auto* to = static_cast<uint8_t*>(destination);
    if (const uint8_t* bytes = m_error ? nullptr : m_in->TakeFast(count)) {
        if (to) std::memcpy(to, bytes, count);
        return;
    }
    // A count of 150000 is read as 65536, 65536 and 18928 bytes.
    for (size_t done = 0, step; done < count; done += step) {
        step = std::min(count - done, kStepSize);
        const uint8_t* bytes = Take(step);
        if (to && bytes) std::memcpy(to + done, bytes, step);
        // Clears from the start, including what earlier steps have copied, so the destination
        // never keeps half a value.
        if (to && !bytes) std::memset(to, 0, count);
        if (!bytes) return;
    }
}

// ---- Writer ----

BinDataWriter::~BinDataWriter() {
    ReportStreamEnd("BinDataWriter", m_error);
}

uint8_t* BinDataWriter::ReserveSlow(size_t count) {
    // The buffer may answer null without an error when it only counts. Having no buffer at all is
    // an error, even for a write of 0 bytes that gets here.
    if (m_out) return m_out->Reserve(count, &m_error);
    m_error = kErrBadArg;
    return nullptr;
}

MgErr BinDataWriter::Status() {
    if (!m_error && m_out) m_out->Reserve(0, &m_error);
    return m_error;
}

OutputBuf* BinDataWriter::SetOutputBuf(OutputBuf* out) {
    OutputBuf* previous = m_out;
    // The error stays as it is, so a writer that has failed writes nothing to the new buffer
    // either.
    m_out = out;
    return previous;
}

size_t BinDataWriter::Align(uint32_t multiple) {
    const size_t padding = m_out ? PaddingAfter(m_out->Count(), multiple) : 0;
    if (uint8_t* bytes = Reserve(padding)) std::memset(bytes, 0, padding);
    return m_error ? 0 : padding;
}

size_t BinDataWriter::WriteFloatExt(long double value) {
    const size_t size = m_order->ExtendedSize();
    if (uint8_t* bytes = Reserve(size)) m_order->ExtendedOut(&value, bytes);
    return m_error ? 0 : size;
}

size_t BinDataWriter::WritePath(Path path) {
    // The path goes to the buffer without passing through Reserve, so the missing buffer must be
    // caught here.
    if (!m_out) SetStatus(kErrBadArg);
    if (m_error) return 0;
    const size_t size = FlattenPathToBuffer(path, m_out, m_order, &m_error);
    return Status() ? 0 : size;
}

size_t BinDataWriter::WriteShortText(const void* text, size_t length, uint32_t alignment) {
    // Five characters with alignment 4 take 1 + 5 + 2 = 8 bytes, reserved in one piece.
    const size_t padding = PaddingAfter(length + 1, alignment), size = 1 + length + padding;
    if (uint8_t* bytes = Reserve(size)) {
        bytes[0] = static_cast<uint8_t>(length);
        std::memcpy(bytes + 1, text, length);
        std::memset(bytes + 1 + length, 0, padding);
    }
    return m_error ? 0 : size;
}

size_t BinDataWriter::WritePStr(ConstPStr text, uint32_t alignment) {
    return text ? WriteShortText(text + 1, text[0], alignment) : 0;
}

size_t BinDataWriter::WritePStrString(const std::string& text, uint32_t alignment) {
    // The length must fit into one byte, so longer texts are cut at 255.
    return WriteShortText(text.data(), std::min<size_t>(text.size(), 255), alignment);
}

size_t BinDataWriter::WriteLongText(const void* text, int64_t length) {
    // The count is stored as a signed 32-bit number, so a larger length, or a negative one from a
    // damaged LStr, is refused before anything is written.
    if (length < 0 || length > INT32_MAX) {
        SetStatus(kErrBadFlattened);
        return 0;
    }
    const size_t size = WriteInt32(static_cast<int32_t>(length)) + WriteBytes(text, static_cast<size_t>(length));
    return m_error ? 0 : size;
}

size_t BinDataWriter::WriteLStrString(const std::string& text) {
    return WriteLongText(text.data(), static_cast<int64_t>(text.size()));
}

size_t BinDataWriter::WriteLStr(const LStr* text) {
    return text ? WriteLongText(text->str, text->cnt) : WriteLongText(nullptr, 0);
}

size_t BinDataWriter::WriteBytes(const void* source, size_t count) {
    // An empty text may come with a null source, which must not reach memcpy.
    if (count == 0) return 0;
    if (uint8_t* bytes = Reserve(count)) std::memcpy(bytes, source, count);
    return m_error ? 0 : count;
}
