#include "mgcore/QXGuid.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "mgcore/DebugStream.h"

static_assert(sizeof(QXGuidType) == 16);

void QXGuidGenerate(QXGuidType* guid) {
    // So few bytes come all at once, once the system's source is ready.
    while (getrandom(guid, sizeof *guid, 0) != static_cast<ssize_t>(sizeof *guid)) {
        if (errno != EINTR) {
            DbgMsg(kDAbort) << "QXGuidGenerate: the system gives no random bytes";
            return;
        }
    }
}

MgErr StringToQXGuid(const char* text, QXGuidType* guid) {
    constexpr MgErr kErrBadGuidText = 121;
    if (!text) return kErrBadArg;
    if (!guid) return kErrNone;
    if (std::strlen(text) != kGuidTextSize - 1) return kErrBadGuidText;
    *guid = {};
    std::sscanf(text, "%x-%hx-%hx-", &guid->data1, &guid->data2, &guid->data3);
    for (int i = 0; i < 8; i++) {
        unsigned byte = 0;
        std::sscanf(text + (i < 2 ? 19 + 2 * i : 20 + 2 * i), "%2x", &byte);
        guid->data4[i] = static_cast<uint8_t>(byte);
    }
    return kErrNone;
}

MgErr QXGuidToString(const QXGuidType& guid, char* text) {
    if (!text) return kErrNone;
    const uint8_t* b = guid.data4;
    std::snprintf(text, kGuidTextSize, "%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", guid.data1, guid.data2,
                  guid.data3, b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7]);
    return kErrNone;
}

const QXGuidType* QXGuidNull() {
    static constexpr QXGuidType null{};
    return &null;
}

bool QXGuidEqual(const QXGuidType& a, const QXGuidType& b) { return !std::memcmp(&a, &b, sizeof a); }

DebugStream& operator<<(DebugStream& stream, const QXGuidType& guid) {
    char text[kGuidTextSize];
    QXGuidToString(guid, text);
    return stream << text;
}
