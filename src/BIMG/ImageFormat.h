// The image of a built application or a packed library: all its VIs and libraries in one block of bytes. Numbers are
// big-endian.
//
//     0 "BIMG" | 4 u32 length of this header | 8 u8 system, 9 u8 processor that it was built for | 10 u32 bytes in all
//     14 u32 version of the engine that wrote it | 18 u32 format, 34 | 22 u32 libraries | 26 u32 VIs
//     30 u32 whether compatible versions may load it, since 0x17004020
//     77 sections, each u32 length and so many bytes; most of them are compressed: u32 size of what is inside, a zlib
//     stream
//
// Resources stand by their types, not by VIs. Large sections come in twelve pieces, each for a part of the VIs.
#pragma once
#include <algorithm>
#include <atomic>
#include <span>

#include "BIMG/MultiThreadEngine.h"
#include "mgcore/Endianizer.h"

struct ImageHeader {
    uint32_t length = 0, savedVersion = 0, libraries = 0, vis = 0;
    uint8_t system = 0, processor = 0;
    bool loadsInCompatibleVersion = false;
};
// Answers kErrPastEnd for bytes that are no image, or a damaged one, and kErrOtherFormat for a resource file or another
// format.
MgErr ReadImageHeader(std::span<const uint8_t> image, ImageHeader* header);

// The number of pieces into which the items are divided.
constexpr uint32_t kQuartiles = 12;
struct ItemRange {
    uint32_t first, end;
};
ItemRange WorkRange(uint32_t count, uint32_t index, uint32_t parts = kQuartiles);
uint32_t ThreadIndexForItem(uint32_t item, uint32_t count, uint32_t parts = kQuartiles);  // whose range holds the item

// Reads from a section. The first error stays.
class SectionReader {
public:
    explicit SectionReader(std::span<const uint8_t> bytes, MgErr error = kErrNone) : m_bytes(bytes), m_error(error) {}
    MgErr Status() const { return m_error; }
    size_t BytesLeft() const { return m_error ? 0 : m_bytes.size(); }
    std::span<const uint8_t> ReadBytes(size_t count) {
        if (count > m_bytes.size()) Fail();
        if (m_error) return {};
        const std::span<const uint8_t> bytes = m_bytes.first(count);
        m_bytes = m_bytes.subspan(count);
        return bytes;
    }
    uint32_t ReadUInt32() {
        const std::span<const uint8_t> bytes = ReadBytes(4);
        return bytes.empty() ? 0 : GetSwappingEndianizer()->Get32(bytes.data());
    }
    uint32_t ReadTypeCode();  // in the form of FourCC
    uint32_t ReadVarUInt();   // 7 bits a byte, the lowest first, with the top bit in all but the last one
    std::span<const uint8_t> ReadBlock() { return ReadBytes(ReadVarUInt()); }
    void Fail(MgErr error = kErrPastEnd) {
        if (!m_error) m_error = error;
    }

private:
    std::span<const uint8_t> m_bytes;
    MgErr m_error;
};

// Is told when a section can be read. Called under the pool's lock.
class ILoadSectionComplete {
public:
    virtual void SectionComplete(uint32_t part, uint32_t quartile) = 0;  // also when the section can't be read
    virtual bool IsReadyToDecompress(uint32_t part) const = 0;
    virtual int32_t GetLoadPriority() const = 0;
    virtual bool HasLoadFailed() const = 0;

protected:
    ~ILoadSectionComplete() = default;
};

// One section. The pool decompresses it, once, when the loader needs it.
class LoadSection final : public TaskToDo {
public:
    LoadSection(ILoadSectionComplete& loader, const void* owner, uint32_t part, uint32_t quartile, bool isCompressed)
        : TaskToDo(owner), m_loader(loader), m_part(part), m_quartile(quartile), m_isCompressed(isCompressed) {}
    ~LoadSection() override { FreeData(); }

    MgErr Take(SectionReader& image);  // the section's bytes, which aren't copied
    void QueueIfReady(MultiThreadEngine& engine);
    SectionReader Read() const { return SectionReader(m_data, m_error); }  // call it when the section is complete
    void FreeData();

    void Run() override;
    int32_t GetPriority() const override { return std::max(m_loader.GetLoadPriority(), INT32_MIN + 1) - 1; }
    bool ShouldDiscard() const override { return m_loader.HasLoadFailed(); }

private:
    ILoadSectionComplete& m_loader;
    const uint32_t m_part, m_quartile;
    const bool m_isCompressed;
    std::atomic<bool> m_isPending{false};
    std::span<const uint8_t> m_source, m_data;
    uint8_t* m_buffer = nullptr;
    MgErr m_error = kErrNone;
};
