/*
 * Computes a CRC-32 over the bytes in which a type would be saved: either its old record, or its
 * flattened form for the first listed version that accepts it.
 */
#include "server/TypeChecksum.h"

#include <zlib.h>

#include <vector>

#include "mgcore/MemoryManager.h"
#include "tdcore/QXData.h"
#include "tdcore/TD80ReadWrite.h"
#include "typedesc/OldTD.h"

// No bytes give 0, even with a null pointer. A failed call also leaves 0, so callers must look at
// the error.
static uint32_t ChecksumOf(const uint8_t* bytes, size_t size) {
    return static_cast<uint32_t>(crc32(0, bytes, static_cast<uInt>(size)));
}

MgErr GetTypeChecksum(const TDImpPtr& type, TypeForm form, uint32_t* checksum) {
    *checksum = 0;
    if (form == TypeForm::kOldRecord) {
        std::vector<uint8_t> record;
        const MgErr err = WriteOldTDRecord(type.StrippedCopy(), kOldTD7, 0, &record);
        if (!err) *checksum = ChecksumOf(record.data(), record.size());
        return err;
    }
    // The type is saved for the first of these versions that can save it, so that numbers that programs keep stay the
    // same.
    static constexpr uint32_t kVersions[] = {0x8008000,  0x8008005,  0x8208002,  0x8508002,  0x8608001,
                                             0x9008000,  0x10008000, 0x11008008, 0x12008004, 0x13008000,
                                             0x14008000, 0x15008000, 0x16008000, 0x17008000, 0x18008000,
                                             0x19008000, 0x20008000, 0x21008000, 0x22308000};
    MgErr err = kErrBadArg;
    // A type that fails for the first two versions but can be saved for 0x8208002 gets its
    // checksum from there. A version put in before that one could change the number; one added at
    // the end can't.
    for (const uint32_t version : kVersions) {
        PersistTDData persist(version);
        persist.SetThirdOption(form == TypeForm::kSavedAlone);
        AutoDSHandle<> flat;
        err = FlattenOneType(persist, type, flat.Var());
        if (err) continue;
        *checksum = ChecksumOf(*flat.Get(), static_cast<size_t>(DSGetHandleSize(flat.Get())));
        return kErrNone;
    }
    // No version could save the type; the error is that of the last attempt.
    return err;
}
