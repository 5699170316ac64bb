#include "kelvast/KelvastBuffer.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <new>

#include "extcode/ExternalCode.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"

namespace {

// The library's functions for its values. They stay loaded, since values may outlive the last connection.
struct FlexFunctions {
    HResult (*create)(IFlexData** value);
    HResult (*copy)(IFlexData* value, IFlexData** copy);
    HResult (*dispose)(IFlexData* value);
    HResult (*getSize)(IFlexData* value, uint32_t* size);
    HResult (*setAttribute)(IFlexData* value, const char* name, IFlexData* attribute);
    bool areFound;

    FlexFunctions() {
        ExtLib_t* library;
        MgErr err = LoadLibFromResDir("libzdvelkas.so", &library);
        const auto find = [&](const char* name, auto** function) {
            if (!err) err = LoadExternalFunc(name, library, reinterpret_cast<ExtProc*>(function));
        };
        find("ZDVelkasCCWFlexSetAttribute", &setAttribute);
        find("ZDVelkasCCWFlexCopy", &copy);
        find("ZDVelkasCCWFlexDelete", &dispose);
        find("ZDVelkasCCWFlexGetSize", &getSize);
        find("ZDVelkasCCWFlexCreate", &create);
        areFound = !err;
    }
};
const FlexFunctions& Flex() {
    static const FlexFunctions functions;
    return functions;
}

struct FlexDeleter {
    void operator()(IFlexData* value) const { Flex().dispose(value); }
};
using FlexValue = std::unique_ptr<IFlexData, FlexDeleter>;

FlexValue NewFlexValue() {
    IFlexData* value = nullptr;
    Flex().create(&value);
    return FlexValue(value);
}
FlexValue CopyFlexValue(IFlexData* source) {
    IFlexData* value = nullptr;
    Flex().copy(source, &value);
    return FlexValue(value);
}

class FlexKelvastBuffer final : public KelvastBuffer {
public:
    FlexKelvastBuffer() { Append(NewFlexValue()); }

    void Clear() override {
        m_hasUnread = false;
        while (!m_queue.empty()) TakeOldest();
        Append(NewFlexValue());
    }
    void Configure(int32_t maxBytes, int32_t maxPackets, bool diagnostics) override {
        m_maxBytes = std::max(maxBytes, 1);
        m_maxPackets = std::max(maxPackets, 1);
        m_diagnostics = diagnostics;
        while (m_queue.size() > 1 && (m_bytes > m_maxBytes || m_queue.size() > size_t(m_maxPackets))) TakeOldest();
    }
    void Enqueue(IFlexData* value) override {
        if (!m_hasUnread)
            while (!m_queue.empty()) TakeOldest();  // includes the value that was read last
        const int64_t size = SizeOf(value);
        while (!m_queue.empty() && (m_bytes + size > m_maxBytes || m_queue.size() >= size_t(m_maxPackets)))
            TakeOldest();
        m_hasUnread |= Append(CopyFlexValue(value));
    }
    void Dequeue(QxVariant* value) override {
        if (m_queue.empty()) {
            DbgMsg(kDWarn) << "Dequeue: Kelvast buffer is empty";
            return;
        }
        const bool stays = m_queue.size() == 1;
        Packet taken;
        if (!stays) taken = TakeOldest();
        IFlexData* const oldest = stays ? m_queue.front().value.get() : taken.value.get();
        m_hasUnread = !stays;
        if (m_diagnostics) {
            SetNumber(oldest, "Utilization (Packets)", PacketUtilisation());
            SetNumber(oldest, "Utilization (Bytes)", ByteUtilisation());
        }
        value->AssignFrom(oldest);
    }
    bool HasUnread() const override { return m_hasUnread; }
    int32_t MaxBytes() const override { return m_maxBytes; }
    int32_t MaxPackets() const override { return m_maxPackets; }
    bool Diagnostics() const override { return m_diagnostics; }
    double ByteUtilisation() const override { return static_cast<double>(m_bytes) / m_maxBytes; }
    double PacketUtilisation() const override { return static_cast<double>(m_queue.size()) / m_maxPackets; }

private:
    struct Packet {
        FlexValue value;
        int64_t size = 0;
    };
    static int64_t SizeOf(IFlexData* value) {
        uint32_t size = 0;
        Flex().getSize(value, &size);
        return size;
    }
    bool Append(FlexValue value) {
        if (!value) return false;
        const int64_t size = SizeOf(value.get());
        try {
            m_queue.push_back({std::move(value), size});
        } catch (const std::bad_alloc&) {
            return false;
        }
        m_bytes += size;
        return true;
    }
    Packet TakeOldest() {
        Packet oldest = std::move(m_queue.front());
        m_queue.pop_front();
        m_bytes -= oldest.size;
        return oldest;
    }
    void SetNumber(IFlexData* value, const char* attribute, double number) {
        if (!m_number) m_number = NewFlexValue();
        if (!m_number) return;
        m_number->SetDouble(number);
        Flex().setAttribute(value, attribute, m_number.get());
    }

    std::deque<Packet> m_queue;  // the value that was read last stays in it until another value comes
    int64_t m_bytes = 0;
    int32_t m_maxBytes = kKelvastUsualBytes, m_maxPackets = 1;
    bool m_hasUnread = false, m_diagnostics = false;
    FlexValue m_number;
};

class QxVariantKelvastBuffer final : public KelvastBuffer {
public:
    QxVariantKelvastBuffer() { Clear(); }
    void Clear() override {
        const int32_t none = 0;
        m_value.SetContents(&none, GetInt32TDR());
        m_hasUnread = false;
    }
    void Configure(int32_t, int32_t, bool) override {}
    void Enqueue(IFlexData* value) override { m_hasUnread |= !m_value.AssignFrom(value); }
    void Dequeue(QxVariant* value) override {
        value->Copy(&m_value);
        m_hasUnread = false;
    }
    bool HasUnread() const override { return m_hasUnread; }

private:
    QxVariant m_value;
    bool m_hasUnread = false;
};

// Reads a limit above 0; otherwise the old one stays.
void ReadLimit(const std::string& text, int32_t* limit) {
    const long long value = std::strtoll(text.c_str(), nullptr, 10);
    if (value > 0) *limit = static_cast<int32_t>(std::min<long long>(value, INT32_MAX));
}

}  // namespace

std::unique_ptr<KelvastBuffer> NewKelvastBuffer() try {
    if (Flex().areFound) return std::make_unique<FlexKelvastBuffer>();
    return std::make_unique<QxVariantKelvastBuffer>();
} catch (const std::bad_alloc&) {
    return nullptr;
}

BufferOptions ParseBufferOptions(const std::string& url) {
    BufferOptions result;
    const size_t begin = std::min(url.find_first_not_of('?'), url.size()), end = url.find('?', begin);
    result.url = url.substr(begin, end - begin);
    if (end == std::string::npos) return result;
    std::vector<std::string> options;
    SplitString(url.substr(end + 1), "&", &options, kDropEmptyPieces);
    char separator = '?';
    for (const std::string& option : options) {
        const size_t equals = option.find('=');
        const std::string name = option.substr(0, equals);
        const std::string value = equals == std::string::npos ? "" : option.substr(equals + 1);
        const auto is = [&name](const char* known) { return !strcasecmp(name.c_str(), known); };
        const bool isTrue = !strcasecmp(value.c_str(), "true");
        if (is("maxbytes") || is("maxpackets")) {
            ReadLimit(value, is("maxbytes") ? &result.maxBytes : &result.maxPackets);
            result.hasLimit = true;
        } else if (is("diag")) {
            result.diagnostics |= isTrue;
        } else if (is("noblock")) {
            result.saysNoBlocking = true;
            result.noBlocking = isTrue;
        } else {
            result.url += separator + option;
            separator = '&';
        }
    }
    return result;
}
