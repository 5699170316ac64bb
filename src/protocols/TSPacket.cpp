/*
 * Builds messages in a growing buffer and takes received bodies apart, with the peer's version
 * choosing the form of types, data and error texts. Both classes keep the first error, so callers
 * can make a run of calls and ask for the status once at the end. The writer stops at an error,
 * whereas the reader may still return values after one, which mustn't be used before its status is
 * checked. Each Put method has a Read method that must change along with it.
 */
#include "protocols/TSPacket.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "tdcore/TD80ReadWrite.h"
#include "typedesc/OldTD.h"

namespace {

constexpr uint32_t kOldTypes = 0x07118000, kFirstWithOwnForms = 0x08504007;

// Types have the format of the last version that changed it.
uint32_t VersionOfTypes(uint32_t peerVersion) {
    // Peers before kFirstWithOwnForms get fixed formats, and those for types and data differ: for
    // 0x08202000, types are written as 0x08008000 and data as 0x07118000. From 0x08504007 on, both
    // use the peer's own version.
    return peerVersion < kFirstWithOwnForms ? kTSWithClasses : peerVersion;
}
uint32_t VersionOfData(uint32_t peerVersion) {
    return peerVersion < kFirstWithOwnForms ? kOldTypes : peerVersion;
}

}  // namespace

// Writing.

UHandle TCPServerPacket::Buffer::Detach() {
    // On success the caller owns the handle, and clearing the member keeps the buffer from using
    // it further. If trimming fails, the buffer keeps what it has.
    const UHandle handle = TrimHandle();
    if (handle) m_handle = nullptr;
    return handle;
}

TCPServerPacket::TCPServerPacket(uint32_t message, uint32_t uID, uint32_t peerVersion, MgErr err)
    : m_header{err, message, uID}, m_peerVersion(peerVersion) {
    // Leaves room for the header, which ReleasePacket fills in once the size is known. As the
    // header has an even size, Align gives the same result counted from the packet or from the
    // body.
    Reserve(TSHeader::kSize);
}
uint8_t* TCPServerPacket::Reserve(size_t size) {
    // Null after any error, which turns the later Put calls into no-ops. Code that writes to the
    // buffer directly must check m_err itself.
    return m_err ? nullptr : m_buffer.Reserve(size, &m_err);
}
void TCPServerPacket::PutWord(uint16_t value) {
    if (uint8_t* const to = Reserve(sizeof value)) GetSwappingEndianizer()->Copy16Out(&value, to);
}
void TCPServerPacket::PutLong(uint32_t value) {
    if (uint8_t* const to = Reserve(sizeof value)) GetSwappingEndianizer()->Copy32Out(&value, to);
}
void TCPServerPacket::PutQuad(uint64_t value) {
    if (uint8_t* const to = Reserve(sizeof value)) GetSwappingEndianizer()->Copy64Out(&value, to);
}
void TCPServerPacket::PutPStr(const std::string& text) {
    const size_t size = std::min<size_t>(text.size(), 255);
    // Length and text are reserved together, so a length byte can't end up without its text. A
    // text of 300 bytes is written as 255 and its first 255 bytes.
    if (uint8_t* const to = Reserve(1 + size)) {
        *to = static_cast<uint8_t>(size);
        std::memcpy(to + 1, text.data(), size);
    }
}
void TCPServerPacket::PutStdString(const std::string& text) {
    PutLong(static_cast<uint32_t>(text.size()));
    if (uint8_t* const to = Reserve(text.size())) std::memcpy(to, text.data(), text.size());
}
void TCPServerPacket::PutErrorText(const std::string& text) {
    TSHasLongErrorTexts(m_peerVersion) ? PutStdString(text) : PutPStr(text);
}
void TCPServerPacket::PutPath(Path path) {
    const size_t at = BeginCounted();
    // The path goes straight into the buffer, past Reserve, hence the check.
    if (!m_err) FlattenPathToBuffer(path, &m_buffer, GetSwappingEndianizer(), &m_err);
    EndCounted(at);
}
void TCPServerPacket::Align() {
    if (!(m_buffer.Count() & 1)) return;
    if (uint8_t* const to = Reserve(1)) *to = 0;
}

void TCPServerPacket::PutTypeDescriptor(const TDImpPtr& type) {
    if (m_err) return;
    // Newer peers get a 32-bit size and the flattened type. Older ones get a bare record, which
    // needs no size in front because it starts with its own 16-bit size.
    if (m_peerVersion >= kTSWithClasses) {
        PersistTDData persist(VersionOfTypes(m_peerVersion));
        AutoDSHandle<> list;
        m_err = FlattenOneType(persist, type, list.Var());
        const auto size = static_cast<uint32_t>(DSGetHandleSize(list.Get()));
        if (m_err) return;
        PutLong(size);
        if (uint8_t* const to = Reserve(size)) std::memcpy(to, *list, size);
        return;
    }
    std::vector<uint8_t> record;
    m_err = WriteOldTDRecord(type, kOldTypes, 0, &record);
    // Puts the record into the byte order of the wire, in place, before it is copied.
    if (!m_err) m_err = StandardizeOldTD(record.data(), kOldTDToStandard, kOldTypes, record.size());
    if (uint8_t* const to = Reserve(record.size())) std::memcpy(to, record.data(), record.size());
}
void TCPServerPacket::PutData(const TDImpPtr& type, const void* data) {
    if (m_err) return;
    // No size is written, and UnFlattenData takes all the rest of a body as the value. So a value
    // should come last, or be enclosed by BeginCounted and EndCounted and read through ReadPart.
    QXDataWriter writer(&m_buffer, VersionOfData(m_peerVersion), GetSwappingEndianizer());
    type.WriteData(writer, data, 1, &m_err);
    if (!m_err) m_err = writer.Status();
}

size_t TCPServerPacket::BeginCounted() {
    // An offset rather than a pointer, because the buffer may move while it grows. The zero is a
    // placeholder for EndCounted. Parts can be nested, as each has its own offset.
    const auto at = static_cast<size_t>(m_buffer.Count());
    PutLong(0);
    return at;
}
void TCPServerPacket::EndCounted(size_t at) {
    if (m_err) return;
    // The size doesn't count its own four bytes: with the part begun at 16 and 30 bytes in the
    // buffer, it is 30 - 16 - 4 = 10.
    const auto size = static_cast<uint32_t>(m_buffer.Count() - at - sizeof(uint32_t));
    GetSwappingEndianizer()->Copy32Out(&size, m_buffer.At(at));
}

AutoDSHandle<> TCPServerPacket::ReleasePacket() {
    // This is an error in building the packet. The error given to the constructor is part of the
    // message and is sent in its header.
    if (m_err) return AutoDSHandle<>();
    m_header.size = static_cast<uint32_t>(m_buffer.Count()) - TSHeader::kSize;
    m_header.Write(m_buffer.At(0));
    // The buffer is given away here, so this must be the last call on a packet, and be made once.
    AutoDSHandle<> packet(m_buffer.Detach());
    if (!packet) m_err = kErrNoMemory;
    return packet;
}

// Reading.

const uint8_t* TCPPacketInflateHelper::Take(size_t size, const char* what) {
    // Compares sizes instead of adding to m_at, as a huge size from the message could overflow the
    // pointer. On failure the position stays, so a later, smaller read can still succeed; the
    // status remains set.
    if (size > BytesLeft()) {
        DbgMsg(kDWarnInternal) << "TCPPacketInflateHelper::" << what << ": ofst(" << int64_t(m_at - m_start) << ")+"
                               << uint64_t(size) << " > size(" << int64_t(m_end - m_start) << ")";
        Fail(kErrBadArg);
        return nullptr;
    }
    const uint8_t* const bytes = m_at;
    m_at += size;
    return bytes;
}
uint16_t TCPPacketInflateHelper::ReadWord() {
    const uint8_t* const from = Take(2, "ReadWord");
    return from ? GetSwappingEndianizer()->Get16(from) : uint16_t{0};
}
uint32_t TCPPacketInflateHelper::ReadLong() {
    const uint8_t* const from = Take(4, "ReadLong");
    return from ? GetSwappingEndianizer()->Get32(from) : 0;
}
uint64_t TCPPacketInflateHelper::ReadQuad() {
    uint64_t value = 0;
    if (const uint8_t* const from = Take(8, "ReadQuad")) GetSwappingEndianizer()->Copy64In(from, &value);
    return value;
}
std::string TCPPacketInflateHelper::ReadPStr() {
    const uint8_t* const size = Take(1, "ReadPStr");
    const uint8_t* const text = size ? Take(*size, "ReadPStr") : nullptr;
    return text ? std::string(text, text + *size) : std::string();
}
std::string TCPPacketInflateHelper::ReadStdString() {
    const uint32_t size = ReadLong();
    // Take checks the size against the body before any memory is allocated for it. If the size
    // itself was missing, it is 0 and the text is empty.
    const uint8_t* const text = Take(size, "ReadLStrHandle");
    return text ? std::string(text, text + size) : std::string();
}
std::string TCPPacketInflateHelper::ReadErrorText() {
    return TSHasLongErrorTexts(m_peerVersion) ? ReadStdString() : ReadPStr();
}
PathRef TCPPacketInflateHelper::ReadPath(size_t size) {
    const uint8_t* const from = Take(size, "ReadPath");
    // The size that PutPath writes in front must have been read by the caller. A size of 0 gives
    // an empty path and no error.
    if (!from || !size) return {};
    MemInputBuf in(from, size);
    AutoPath path;
    if (const MgErr err = UnflattenPathFromBuffer(&in, path.Var(), GetSwappingEndianizer())) {
        Fail(err);
        return {};
    }
    return PathRef(path);
}
void TCPPacketInflateHelper::Align() {
    // Counted from m_start, which a part made by ReadPart shares with its parent, so padding
    // inside a part falls where the writer put it.
    if ((m_at - m_start) & 1) Take(1, "Align");
}

TDImpPtr TCPPacketInflateHelper::ReadTypeDescriptor() {
    TDImpPtr type;
    if (m_peerVersion >= kTSWithClasses) {
        const uint32_t size = ReadLong();
        const uint8_t* const from = Take(size, "ReadTypeDescriptorFromFlatTDR");
        if (!from) return {};
        PersistTDData persist(nullptr, m_context, VersionOfTypes(m_peerVersion));
        TMTypeList list;
        const MgErr err = UnFlattenListOfTypesFromBuffer(persist, from, size, list, nullptr, true);
        // The list must hold exactly one type; any other number ends in kErrGeneric below.
        if (!err && list.Count() == 1) type = list.GetTD(0);
    } else {
        // A copy of the record is converted, so that the message stays as it came.
        const uint8_t* const start = Take(2, "ReadTypeDescriptorFromTDP");
        const uint16_t size = start ? GetSwappingEndianizer()->Get16(start) : uint16_t{0};
        // The size includes its own two bytes, so only size - 2 more are taken, and start then
        // covers the whole record. Below 4 it is refused, which also keeps the subtraction from
        // wrapping.
        if (!start || size < 4 || !Take(size - 2u, "ReadTypeDescriptorFromTDP")) {
            Fail(kErrGeneric);
            return {};
        }
        std::vector<uint8_t> record(start, start + size);
        if (!StandardizeOldTD(record.data(), kOldTDToNative, kOldTypes, record.size()))
            type = ConvertOldTDToTDR(record.data(), m_context, kOldTypes, record.size());
    }
    if (!type) Fail(kErrGeneric);
    return type;
}

bool TCPPacketInflateHelper::SkipNoType() {
    // An empty type is a size of zero, in the width that ReadTypeDescriptor expects for this peer.
    // When the body is too short the result is true as well, but the status is set.
    const size_t size = m_peerVersion >= kTSWithClasses ? 4 : 2;
    if (BytesLeft() >= size && std::any_of(m_at, m_at + size, [](uint8_t byte) { return byte != 0; })) return false;
    Take(size, "SkipNoType");
    return true;
}

void TCPPacketInflateHelper::UnFlattenData(const TDImpPtr& type, void* data) {
    if (m_err) return;
    MemInputBuf in(m_at, BytesLeft());
    QXDataReader reader(&in, VersionOfData(m_peerVersion), m_context, GetSwappingEndianizer());
    MgErr err = kErrNone;
    type.ReadData(reader, data, 1, &err);
    if (!err) err = reader.Status();
    // Limited to the bytes there are, so that a position past the end can't wrap around to a huge
    // rest. With 8 bytes left, a value of 7 passes as padded, while one of 6 leaves 2 and fails.
    const size_t left = BytesLeft() - std::min<size_t>(BytesLeft(), in.Position());
    if (!err && left > 1) err = kErrGeneric;
    if (err)
        DbgMsg(kDWarnInternal) << "TCPPacketInflateHelper::UnFlattenData: flatAmt=" << uint64_t(in.Position())
                               << "; expected " << uint64_t(BytesLeft())
                               << "; TypeCode=" << DbgFmtHex("0x%04x", type.TypeCode());
    // The body counts as used up even after an error. This has to follow the message above, which
    // still needs BytesLeft.
    m_at = m_end;
    if (err) Fail(err);
}

TCPPacketInflateHelper TCPPacketInflateHelper::ReadPart(size_t size) {
    // The copy takes over the version, the context and any earlier error. Errors that occur later
    // in the part don't reach this object, so the part's own status must be checked.
    TCPPacketInflateHelper part = *this;
    const uint8_t* const from = Take(size, "ReadPart");
    // If the bytes aren't there, the part is empty and carries the error, so reading from it can't
    // run into what follows.
    part.m_at = from ? from : m_end;
    part.m_end = from ? from + size : m_end;
    if (!from) part.m_err = m_err;
    return part;
}
