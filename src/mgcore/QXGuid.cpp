#include "mgcore/QXGuid.h"

#include <pthread.h>
#include <sys/random.h>

#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"

static_assert(sizeof(QXGuidType) == 16);

// Fetches a few random GUIDs with one call of the system, since projects give one to each of their items. Not more,
// since such variables of all libraries that a host loads late share some 1600 bytes. A child process must not use
// those of its parent.
namespace {
struct GuidStock {
    QXGuidType guids[4];
    int left = 0;
};
thread_local GuidStock gStock;
}  // namespace

void QXGuidGenerate(QXGuidType* guid) {
    static const int atFork = pthread_atfork(nullptr, nullptr, [] { gStock.left = 0; });
    GuidStock& stock = gStock;
    if (!stock.left || atFork) {
        // So few bytes come in one piece, as soon as the system's source is ready.
        while (getrandom(stock.guids, sizeof stock.guids, 0) != static_cast<ssize_t>(sizeof stock.guids)) {
            if (errno != EINTR) {
                DbgMsg(kDAbort) << "QXGuidGenerate: the system gives no random bytes";
                return;
            }
        }
        stock.left = std::size(stock.guids);
    }
    *guid = stock.guids[--stock.left];
}

MgErr StringToQXGuid(const char* text, QXGuidType* guid) {
    if (!text) return kErrBadArg;
    if (!guid) return kErrNone;
    if (std::strlen(text) != kGuidTextSize - 1) return kErrBadGuidText;
    const auto read = [text](int at, int digits) {
        uint32_t value = 0;
        std::from_chars(text + at, text + at + digits, value, 16);
        return value;
    };
    guid->data1 = read(0, 8);
    guid->data2 = static_cast<uint16_t>(read(9, 4));
    guid->data3 = static_cast<uint16_t>(read(14, 4));
    for (int i = 0; i < 8; i++) guid->data4[i] = static_cast<uint8_t>(read((i < 2 ? 19 : 20) + 2 * i, 2));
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

bool QXGuidEqual(const QXGuidType& a, const QXGuidType& b) {
    return !std::memcmp(&a, &b, sizeof a);
}

DebugStream& operator<<(DebugStream& stream, const QXGuidType& guid) {
    char text[kGuidTextSize];
    QXGuidToString(guid, text);
    return stream << text;
}
