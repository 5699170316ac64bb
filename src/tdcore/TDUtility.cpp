/*
 * Holds the global switches of the type core, logs bad values and hashes short texts.
 */
#include "tdcore/TDUtility.h"

#include "mgcore/DebugStream.h"

TDSwitches gTDSwitches;

uint32_t LogDataProblem(const TDImp& type, uint32_t error, const void* data, const DbgFmtToDebugStream* offset) {
    if (!error) return 0;
    DebugStream stream(QX_SOURCE_NAME, __LINE__, kDPrintf);
    stream.SetHash(DbgSiteHash(QX_SOURCE_NAME, __LINE__))
        << "##VerifyData err " << DbgFmtNum("0x%08x", error) << " at type=" << DbgFmtNum("0x%04x", type.TypeCode())
        << ", data=" << DbgFmtPtr(data);
    if (offset) stream << ", eltOffset=" << *offset;
    return error;
}

uint32_t CStrHash(const char* text) {
    uint32_t hash = 0;
    if (!text) return hash;
    // The rotation grows with the position, so the order of characters counts: "ab" gives 97
    // turned by 1 = 194, then 194 + 98 = 292 turned by 2 = 1168.
    for (uint32_t i = 1; *text; i++) hash = RotateLeft32(hash + static_cast<uint8_t>(*text++), i);
    return hash;
}

uint32_t HashPStr(ConstPStr text) {
    uint32_t hash = 0;
    if (!text) return hash;
    for (uint32_t i = 1; i <= text[0] && text[i]; i++) hash = RotateLeft32(hash + text[i], i);
    return hash;
}
