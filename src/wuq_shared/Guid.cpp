#include "wuq_shared/Guid.h"

#include <cstring>
#include <iterator>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/GuidGenerator.h"

namespace zd::pemso {

// Each X stands for a digit. The digits of the three numbers at the beginning come first.
static constexpr wchar_t kForm[] = L"{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}";

static int32_t HexValue(wchar_t c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

Guid::Guid(const WideString& text) {
    bool valid = text.Length() == std::size(kForm) - 1;
    uint8_t bytes[16] = {};  // in the order of the text
    for (uint32_t i = 0, digit = 0; valid && i < text.Length(); i++) {
        if (kForm[i] != 'X') {
            valid = text[i] == kForm[i];
            continue;
        }
        const int32_t value = HexValue(text[i]);
        valid = value >= 0;
        bytes[digit / 2] = static_cast<uint8_t>(bytes[digit / 2] << 4 | (value & 15));
        digit++;
    }
    if (!valid) ZDThrow(exception::BadGuidString());
    m_value.data1 = uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
    m_value.data2 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
    m_value.data3 = static_cast<uint16_t>(bytes[6] << 8 | bytes[7]);
    std::memcpy(m_value.data4, bytes + 8, 8);
}

void Guid::CreateNew() {
    osdep::GenerateGuid(&m_value);
}

void Guid::ToString(WideString* text) const {
    char plain[kGuidTextSize];
    QXGuidToString(m_value, plain);
    text->Assign(L"{");
    for (const char* c = plain; *c; c++) text->Append(1, static_cast<wchar_t>(*c >= 'a' ? *c - 'a' + 'A' : *c));
    text->Append(1, L'}');
}

bool Guid::operator==(const Guid& other) const {
    return QXGuidEqual(m_value, other.m_value);
}
bool Guid::operator<(const Guid& other) const {
    return std::memcmp(&m_value, &other.m_value, sizeof m_value) < 0;
}

int32_t GuidFromWideCStr(const wchar_t* text, QXGuidType* guid) {
    try {
        *guid = Guid(WideString(text)).Value();
        return 0;
    } catch (const exception::BadGuidString&) {
        *guid = {};
        return 1;
    }
}

}  // namespace zd::pemso
