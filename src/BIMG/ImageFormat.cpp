/*
 * Checks an image's header, divides items into pieces and brings sections from the image to their
 * readers. Take notes where a section's bytes are; a plain or empty one is complete at once, while
 * a compressed one waits for QueueIfReady to give it to the pool, where Run unpacks it. Both ways
 * end in SectionComplete, after which the section may be read. Nothing is copied from the image,
 * so its bytes must outlive their use.
 */
#include "BIMG/ImageFormat.h"

#include <cstdlib>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"

MgErr ReadImageHeader(std::span<const uint8_t> image, ImageHeader* header) {
    constexpr uint32_t kFormat = 34, kFirstWithCompatible = 0x17004020;
    constexpr size_t kOldSize = 30, kSize = 34;
    const auto word = [&](size_t offset) { return GetSwappingEndianizer()->Get32(image.data() + offset); };
    if (image.size() < kSize) return kErrPastEnd;
    if (!std::memcmp(image.data(), "RSRC", 4)) return kErrOtherFormat;
    if (std::memcmp(image.data(), "BIMG", 4)) return kErrPastEnd;
    if (word(18) != kFormat) {
        DbgMsg(kDWarnInternal) << "internal BIMG file format is wrong version: " << word(18)
                               << ", expected: " << kFormat;
        return kErrOtherFormat;
    }
    if (word(10) != image.size()) return kErrPastEnd;
    *header = {word(4), word(14), word(22), word(26), image[8], image[9], false};
    // An old header may end at 30 bytes, where the first section would already begin, so a setting
    // answers instead of the word there.
    const bool isOld = VersionShouldMutateToCurrent(header->savedVersion, kFirstWithCompatible);
    header->loadsInCompatibleVersion = isOld ? GetSetting("PPLLoadInCompatibleQXVersionDefaultValue") : word(30) != 0;
    if (header->length < (isOld ? kOldSize : kSize) || header->length > image.size()) return kErrPastEnd;
    // Each VI has at least 4 bytes in a section that is not compressed, and each library more than one.
    if (header->vis > image.size() / 4 || header->libraries > image.size()) return kErrPastEnd;
    return kErrNone;
}

ItemRange WorkRange(uint32_t count, uint32_t index, uint32_t parts) {
    // With 5 items, pieces 0 to 4 get one each and the others the empty range {5, 5}.
    if (count <= parts && parts > 1) return {std::min(index, count), std::min(index + 1, count)};
    // The last piece takes the remainder: 30 items give 2 to each piece and 8 to piece 11.
    const uint32_t each = count / parts;
    return {index * each, index + 1 == parts ? count : (index + 1) * each};
}
uint32_t ThreadIndexForItem(uint32_t item, uint32_t count, uint32_t parts) {
    // Must agree with WorkRange: item 29 of 30 gives 14, cut to piece 11.
    return count <= parts ? item : std::min(item / (count / parts), parts - 1);
}

uint32_t SectionReader::ReadTypeCode() {
    uint32_t code = 0;
    const std::span<const uint8_t> bytes = ReadBytes(sizeof code);
    if (!bytes.empty()) std::memcpy(&code, bytes.data(), sizeof code);
    return code;
}
uint32_t SectionReader::ReadVarUInt() {
    constexpr uint32_t kMostBits = 35;
    uint32_t value = 0;
    for (uint32_t shift = 0; !m_error; shift += 7) {
        const std::span<const uint8_t> byte = ReadBytes(1);
        // A sixth byte is refused. The bytes AC 02 give 44 + 2 * 128 = 300.
        if (shift >= kMostBits) Fail();
        if (m_error) return 0;
        value |= static_cast<uint32_t>(uint64_t{byte[0] & 0x7Fu} << shift);
        if (!(byte[0] & 0x80)) return value;
    }
    return 0;
}

MgErr LoadSection::Take(SectionReader& image) {
    const uint32_t length = image.ReadUInt32();
    m_source = image.ReadBytes(length);
    if (const MgErr err = image.Status()) return err;
    if (m_isCompressed && length) {
        m_isPending = true;
        return kErrNone;
    }
    m_data = m_source;
    m_loader.SectionComplete(m_part, m_quartile);
    return kErrNone;
}
void LoadSection::QueueIfReady(MultiThreadEngine& engine) {
    // The exchange lets one caller win, so the section is queued once even when several threads
    // ask.
    if (m_isPending && m_loader.IsReadyToDecompress(m_part) && m_isPending.exchange(false)) engine.AddTask(*this);
}

void LoadSection::Run() {
    uint32_t size = 0;
    // After a failed load the unpacking is skipped, but the section is still reported.
    if (!m_loader.HasLoadFailed()) m_error = ZUncompressData(m_source.data(), m_source.size(), &m_buffer, &size);
    if (m_buffer) m_data = {m_buffer, size};
    m_loader.SectionComplete(m_part, m_quartile);
}
void LoadSection::FreeData() {
    free(m_buffer);
    // Cleared so that the destructor can call this again.
    m_buffer = nullptr;
    m_data = {};
}
