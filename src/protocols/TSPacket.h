// Writes and reads the bodies of messages between applications, in the format that the peer's version knows. All
// numbers are big-endian.
//
//     TCPServerPacket reply(kTSGetVIRefReturn, uID, peerVersion);
//     reply.PutLong(refnum);
//     reply.PutStdString(text);
//     connection.Send(reply);
#pragma once
#include <string>

#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "protocols/TSMessages.h"
#include "tdcore/TDImpPtr.h"

class TCPServerPacket {
public:
    TCPServerPacket(uint32_t message, uint32_t uID, uint32_t peerVersion, MgErr err = kErrNone);

    void PutWord(uint16_t value);
    void PutLong(uint32_t value);
    void PutQuad(uint64_t value);
    void PutPStr(const std::string& text);       // with a length byte; texts are cut at 255 bytes
    void PutStdString(const std::string& text);  // with a 32-bit length
    void PutErrorText(const std::string& text);  // as one of these two, depending on the peer's version
    void PutPath(Path path);                     // with its size in front
    void Align();                                // to an even offset
    void PutTypeDescriptor(const TDImpPtr& type);
    void PutData(const TDImpPtr& type, const void* data);

    // Enclose a part that has its size in front.
    size_t BeginCounted();
    void EndCounted(size_t at);

    uint32_t PeerVersion() const { return m_peerVersion; }
    uint32_t Message() const { return m_header.message; }
    MgErr Status() const { return m_err; }  // after an error the packet is useless
    AutoDSHandle<> ReleasePacket();         // null after an error

private:
    class Buffer final : public GrowingOutputBuf {
    public:
        Buffer() : GrowingOutputBuf(0, INT32_MAX) { SetHandle(DSNewHandle(kUsual), kUsual); }
        uint8_t* At(size_t offset) { return *m_handle + offset; }
        UHandle Detach();

    private:
        static constexpr size_t kUsual = 512;
    };
    uint8_t* Reserve(size_t size);

    TSHeader m_header;
    const uint32_t m_peerVersion;
    MgErr m_err = kErrNone;
    Buffer m_buffer;
};

// Reads a message body, which may contain anything. Missing parts read as 0 or as empty, and set the status for good.
class TCPPacketInflateHelper {
public:
    TCPPacketInflateHelper(const uint8_t* body, size_t size, uint32_t peerVersion, uint64_t context)
        : m_start(body), m_at(body), m_end(body + size), m_peerVersion(peerVersion), m_context(context) {}

    uint16_t ReadWord();
    uint32_t ReadLong();
    uint64_t ReadQuad();
    std::string ReadPStr();
    std::string ReadStdString();
    std::string ReadErrorText();
    PathRef ReadPath(size_t size);
    void Align();
    TDImpPtr ReadTypeDescriptor();
    bool SkipNoType();  // skips an empty type; false: there is a type
    // Reads a value into existing data. 42 when the value isn't exactly as long as the body, but for one byte that
    // aligns.
    void UnFlattenData(const TDImpPtr& type, void* data);

    // Reads the next bytes as a body of their own. It needn't be read to its end.
    TCPPacketInflateHelper ReadPart(size_t size);

    size_t BytesLeft() const { return static_cast<size_t>(m_end - m_at); }
    uint32_t PeerVersion() const { return m_peerVersion; }
    uint64_t Context() const { return m_context; }
    MgErr Status() const { return m_err; }
    void Fail(MgErr err) {
        if (!m_err) m_err = err;
    }

private:
    const uint8_t* Take(size_t size, const char* what);

    const uint8_t *m_start, *m_at, *m_end;
    const uint32_t m_peerVersion;
    const uint64_t m_context;
    MgErr m_err = kErrNone;
};
