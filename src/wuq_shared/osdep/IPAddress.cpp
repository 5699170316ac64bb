/*
 * Reads addresses from text, raw bytes or socket structures into one value, and tests and orders
 * such values. Parse tries the IPv6 parser, then the IPv4 one, on a scratch value, and copies it
 * to the object only once a parser has accepted the text. The parsers refuse text by returning
 * false or by an UnableToConvert from the number conversion, and Parse treats both alike.
 */
#include "wuq_shared/osdep/IPAddress.h"

#include <net/if.h>
#include <netinet/in.h>

#include <algorithm>
#include <cstring>

#include "wuq_shared/Exception.h"
#include "wuq_shared/NumberText.h"
#include "wuq_shared/Vector.h"

namespace zd::pemso::osdep {

namespace {

constexpr size_t kSizes[] = {0, 4, 16};  // bytes of an address, by its family

// Keeps empty fields, as ParseIPv6 finds "::" by them: "::1" split at ':' gives "", "" and "1".
Vector<NarrowString> SplitFields(const NarrowString& text, char separator) {
    Vector<NarrowString> fields;
    for (uint32_t from = 0;;) {
        const uint32_t to = text.Find(separator, from);
        if (to == kNpos) {
            fields.Append(text.Substr(from));
            return fields;
        }
        fields.Append(text.Substr(from, to - from));
        from = to + 1;
    }
}

// The parsers below throw UnableToConvert for malformed numbers.
bool ParseIPv4(const NarrowString& text, uint8_t out[4]) {
    const Vector<NarrowString> fields = SplitFields(text, '.');
    if (fields.Count() != 4) return false;
    for (const NarrowString& field : fields) {
        *out = StringToUInt8Strict(field, 10);
        // out moves on whatever the sign test gives, so the next number lands in the next byte.
        if (*out++ && field[0] == '-') return false;
    }
    return true;
}

// Cuts the scope off the text, so that only the address is left to split. The name of an interface
// is tried before a number, and a "%" with nothing behind it is refused.
bool ParseScope(NarrowString* text, uint32_t* scope) {
    *scope = 0;
    const uint32_t percent = text->RFind('%');
    if (percent == kNpos) return true;
    const NarrowString name = text->Substr(percent + 1);
    text->Erase(percent);
    if (name.IsEmpty()) return false;
    *scope = if_nametoindex(name.CStr());
    if (!*scope) *scope = StringToUInt32Strict(name, 10);
    return true;
}

bool ParseIPv6(NarrowString text, uint8_t out[16], uint32_t* scope) {
    constexpr uint32_t kLongestNumber = 4;  // a longer field is an IPv4 address with dots
    if (!ParseScope(&text, scope)) return false;
    const Vector<NarrowString> fields = SplitFields(text, ':');
    if (fields.Count() < 3 || fields.Count() > 8) return false;
    int32_t gap = 16, gaps = 0;  // gap: the number of bytes that "::" stands for
    for (const NarrowString& field : fields) {
        if (!field.IsEmpty())
            gap -= field.Length() > kLongestNumber ? 4 : 2;
        else if (&field != fields.begin() && &field != fields.end() - 1)
            gaps++;
    }
    // After this test the numbers and the gap make up exactly 16 bytes, so the loop below stays
    // inside out.
    if (gaps > 1 || gap < 0 || (!gaps && gap)) return false;

    for (const NarrowString& field : fields) {
        if (field.IsEmpty()) {
            if (&field != fields.begin() && &field != fields.end() - 1) out += gap;  // the skipped bytes are 0 already
        } else if (field.Length() > kLongestNumber) {
            if (!ParseIPv4(field, out)) return false;
            out += 4;
        } else {
            const uint16_t value = StringToUInt16Strict(field, 16);
            *out++ = static_cast<uint8_t>(value >> 8);
            *out++ = static_cast<uint8_t>(value);
        }
    }
    return true;
}

}  // namespace

IPAddress::IPAddress(Family addressFamily, ConstBuffer address) : family(addressFamily) {
    // The family is checked first because it is the index into kSizes.
    if ((family != kIPv4 && family != kIPv6) || address.Size() != kSizes[family]) ZDThrow(exception::InvalidArgument());
    std::memcpy(bytes, address.Data(), address.Size());
}

IPAddress::IPAddress(const sockaddr* address, uint32_t length) {
    if (address->sa_family == AF_UNSPEC) return;
    if (address->sa_family == AF_INET && length >= sizeof(sockaddr_in)) {
        family = kIPv4;
        std::memcpy(bytes, &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, 4);
    } else if (address->sa_family == AF_INET6 && length >= sizeof(sockaddr_in6)) {
        const auto* in6 = reinterpret_cast<const sockaddr_in6*>(address);
        family = kIPv6;
        std::memcpy(bytes, &in6->sin6_addr, 16);
        scope = in6->sin6_scope_id;
    } else {
        ZDThrow(exception::InvalidArgument());
    }
}

IPAddress::IPAddress(const NarrowString& text) {
    if (!Parse(text)) ZDThrow(exception::InvalidArgument());
}

bool IPAddress::Parse(const NarrowString& text) {
    Clear();
    if (text.IsEmpty()) return true;
    IPAddress parsed;
    try {
        if (text.Find(':') != kNpos && ParseIPv6(text, parsed.bytes, &parsed.scope)) parsed.family = kIPv6;
    } catch (const exception::UnableToConvert&) {
    }
    if (!parsed.family) {
        // A failed IPv6 attempt may have left bytes or a scope behind.
        parsed.Clear();
        try {
            if (text.Find('.') != kNpos && ParseIPv4(text, parsed.bytes)) parsed.family = kIPv4;
        } catch (const exception::UnableToConvert&) {
        }
    }
    if (parsed.family) *this = parsed;
    return family != kNone;
}

bool IPAddress::IsAny() const {
    // Without the family test the empty address would pass, as a range of no bytes meets the
    // condition.
    return family && std::all_of(bytes, bytes + kSizes[family], [](uint8_t byte) { return !byte; });
}

bool IPAddress::IsLoopback() const {
    if (family == kIPv4) return bytes[0] == 127;
    constexpr uint8_t kLoopback[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    return family == kIPv6 && !std::memcmp(bytes, kLoopback, 16);
}

int32_t IPAddress::Compare(const IPAddress& other) const {
    if (family != other.family) return family < other.family ? -1 : 1;
    return std::memcmp(bytes, other.bytes, kSizes[family]);
}

}  // namespace zd::pemso::osdep
