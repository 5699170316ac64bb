// The value types of settings that only a user interface has, and their texts:
//
//     Colr ff8000          or transparent, or 1000000 and the number of a system colour
//     Rect 100x50+20+10    width, height, left, top
//     Font "Courier" 12 BI  name, size, and letters for bold, italic, strikeout, underline and outline
#include "QXManager/ConfigUITypes.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/ConfigTypeRegistry.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Rectangles.h"

namespace {

MgErr ParseColor(const std::string& text, void* value) {
    uint32_t color = kNoColor;
    if (!StdStringCaseEqual(text, "transparent")) {
        color = static_cast<uint32_t>(strtoul(text.c_str(), nullptr, 16));
        uint8_t isValid = 0;
        DColorToPenColor(color, &isValid);
        if (!isValid) return kErrBadArg;
    }
    *static_cast<uint32_t*>(value) = color;
    return kErrNone;
}
MgErr FormatColor(const void* value, std::string* text) {
    const uint32_t color = *static_cast<const uint32_t*>(value);
    char digits[9];
    snprintf(digits, sizeof digits, "%08x", color);
    *text = color == kNoColor ? "transparent" : digits;
    return kErrNone;
}

MgErr ParseRect(const std::string& text, void* value) {
    int width, height, left, top;
    if (sscanf(text.c_str(), "%dx%d+%d+%d", &width, &height, &left, &top) != 4) return kErrBadSettingText;
    *static_cast<Rect*>(value) = {static_cast<int16_t>(top), static_cast<int16_t>(left),
                                  static_cast<int16_t>(top + height), static_cast<int16_t>(left + width)};
    return kErrNone;
}
MgErr FormatRect(const void* value, std::string* text) {
    const Rect& r = *static_cast<const Rect*>(value);
    char words[64];
    snprintf(words, sizeof words, "%dx%d+%d+%d", r.right - r.left, r.bottom - r.top, r.left, r.top);
    *text = words;
    return kErrNone;
}

constexpr struct {
    char letter;
    uint16_t style;  // 0: the letter sets the weight
} kFontLetters[] = {{'B', 0}, {'I', kItalic}, {'S', kStrikeout}, {'U', kUnderline}, {'O', kOutline}};

// Makes the font; the caller gets a reference to it.
MgErr ParseFont(const std::string& text, void* value) {
    const size_t start = text.find('"'), end = text.find('"', start + 1);
    if (start == std::string::npos || end == std::string::npos || end - start < 2 || end - start > 256)
        return kErrBadSettingText;
    int size, read = 0;
    if (sscanf(text.c_str() + end + 1, " %d%n", &size, &read) != 1 || size < 1 || size > INT16_MAX)
        return kErrBadSettingText;
    uint16_t style = 0;
    int16_t weight = 0;
    for (char c : text.substr(end + 1 + size_t(read))) {
        for (const auto& known : kFontLetters) {
            if ((c & ~0x20) != known.letter) continue;
            style |= known.style;
            if (!known.style) weight = kBoldWeight;
        }
    }
    uint8_t name[256];
    CToPStr(text.substr(start + 1, end - start - 1).c_str(), name);
    *static_cast<int32_t*>(value) = TNewFont(name, static_cast<int16_t>(size), style, weight);
    return kErrNone;
}
MgErr FormatFont(const void* value, std::string* text) {
    const int32_t font = *static_cast<const int32_t*>(value);
    if (!TIsValidFont(font)) return kErrBadArg;
    uint8_t name[256];
    int16_t size, weight;
    uint16_t style;
    TGetFontInfo(font, name, &size, &style, &weight);
    *text = '"' + std::string(name + 1, name + 1 + name[0]) + "\" " + std::to_string(size);
    std::string letters;
    for (const auto& known : kFontLetters)
        if (known.style ? style & known.style : weight > 0) letters += known.letter;
    if (!letters.empty()) *text += ' ' + letters;
    return kErrNone;
}

constexpr struct {
    uint32_t type;
    ConfigParseProc parse;
    ConfigFormatProc format;
} kTypes[] = {{FourCC("Colr"), ParseColor, FormatColor}, {0, ParseColor, FormatColor},
              {FourCC("Rect"), ParseRect, FormatRect},   {1, ParseRect, FormatRect},
              {FourCC("Font"), ParseFont, FormatFont},   {7, ParseFont, FormatFont}};

class ConfigUITypes_Service final : public RefcountedServiceObject_T<ConfigUITypes_Service> {
    const char* GetName() const override { return "ConfigUITypes"; }
    MgErr Initialize() override {
        for (const auto& one : kTypes) {
            const MgErr err = CfgRegisterType(one.type, one.parse, one.format);
            if (!err) continue;
            Uninitialize();
            return err;
        }
        return kErrNone;
    }
    MgErr Uninitialize() override {
        for (const auto& one : kTypes) CfgUnregisterType(one.type);
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetConfigUITypesService() {
    return ConfigUITypes_Service::Instance();
}
