#include <cstring>
#include <string>

#include "mgcore/ConfigManager.h"
#include "mgcore/MD5.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Random.h"
#include "qxrt/Digests.h"

static bool IsDigestKey(const LStr& given) {
    std::string key = "Qarnix.digests.2.1";
    CfgGetDefault(FourCC("NStr"), "digestKey", &key);
    return key == std::string_view(reinterpret_cast<const char*>(given.str), static_cast<size_t>(given.cnt));
}

static MgErr SetBytes(LStrHandle text, const void* bytes, int32_t count) {
    if (DSSetHandleSize(reinterpret_cast<UHandle>(text), sizeof(int32_t) + static_cast<size_t>(count)))
        return kErrBadArg;
    (*text)->cnt = count;
    std::memcpy((*text)->str, bytes, static_cast<size_t>(count));
    return kErrNone;
}

MgErr GetMD5Digest(LStrHandle text, LStrHandle key) {
    if (!text || !key) return kErrBadArg;
    if (!IsDigestKey(**key)) {
        double random[2];
        for (double& one : random) RandomGen(&one);
        if (SetBytes(text, random, sizeof random)) return kErrBadArg;
    }
    const MD5Bytes digest = MD5Of((*text)->str, static_cast<size_t>((*text)->cnt));
    return SetBytes(key, digest.data(), digest.size());
}
