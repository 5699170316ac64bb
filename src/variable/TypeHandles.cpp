/*
 * Turns flattened type records into type descriptors and back. Records are kept in standard byte
 * order, so reading passes them through StandardizeOldTD before ConvertOldTDToTDR, and writing
 * does so after WriteOldTDRecord. The handle functions put a count of 16-bit words before the
 * record, while ReadFlattenedTypeDescriptor relies on the size at the record's own start.
 */
#include "variable/TypeHandles.h"

#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/OldTD.h"
#include "wuq_shared/Exception.h"

namespace zd::variable {

constexpr uint32_t kVersion = 0x22308000;

// Takes the record by value, because the byte order is changed in place and the caller's bytes
// must stay as they are.
static TDImpPtr ReadRecord(std::vector<uint8_t> record, uint64_t context) {
    if (StandardizeOldTD(record.data(), kOldTDToNative, kVersion, record.size())) return nullptr;
    return ConvertOldTDToTDR(record.data(), context, kVersion, record.size());
}

void QXTypeDescriptorHdlToTDR(TDImpPtr* type, UHandle handle, uint64_t context) {
    const int64_t bytes = handle ? DSGetHandleSize(handle) : 0;
    const int32_t count = bytes > 4 ? *reinterpret_cast<const int32_t*>(*handle) : 0;
    *type = GetVoidTDR();
    // A handle of 12 bytes has room for (12 - 4) / 2 = 4 words, so a count of 5 is reported.
    if (count <= 1 || count > (bytes - 4) / 2) {
        DbgMsg(kDPrintf) << "zd::variable::QXTypeDescriptorHdlToTDR: tdhandle not big enough!";
        return;
    }
    const uint8_t* const record = *handle + 4;
    if (const TDImpPtr read = ReadRecord({record, record + 2 * size_t(count)}, context)) *type = read;
}

std::vector<uint8_t> FlattenTypeDescriptor(const TDImpPtr& type) {
    std::vector<uint8_t> record;
    MgErr err = WriteOldTDRecord(type, kVersion, 0, &record);
    if (!err) err = StandardizeOldTD(record.data(), kOldTDToStandard, kVersion, record.size());
    if (err) ZDThrow(pemso::qx::QXErrorException(err));
    return record;
}

void TDRToQXTypeDescriptorHdl(const TDImpPtr& type, UHandle* handle) {
    const std::vector<uint8_t> record = FlattenTypeDescriptor(type);
    if (const MgErr err = DSSetHSzOrNewHClr(handle, record.size() + 4)) ZDThrow(pemso::qx::QXErrorException(err));
    *reinterpret_cast<int32_t*>(**handle) = static_cast<int32_t>(record.size() / 2);
    std::memcpy(**handle + 4, record.data(), record.size());
}

void ReadFlattenedTypeDescriptor(TDImpPtr* type, const uint8_t** position, const uint8_t* end) {
    const uint8_t* const record = *position;
    const int64_t left = end - record;
    // The size is in bytes, high byte first, and includes these two: 00 08 means 8. After a throw,
    // type and position are unchanged.
    const int64_t size = left < 2 ? 0 : record[0] << 8 | record[1];
    TDImpPtr read;
    if (size >= 4 && size <= left) read = ReadRecord({record, record + size}, 0);
    if (!read) ZDThrow(pemso::exception::DeserializationError());
    *type = read;
    *position += size;
}

}  // namespace zd::variable
