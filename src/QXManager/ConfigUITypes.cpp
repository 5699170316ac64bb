// The value types of settings that only a user interface has, and their texts:
//
//     Colr ff8000          or transparent, or 1000000 and the number of a system colour
//     Rect 100x50+20+10    width, height, left, top
#include "QXManager/ConfigUITypes.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "QXManager/Colors.h"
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
    if (sscanf(text.c_str(), "%dx%d+%d+%d", &width, &height, &left, &top) != 4) return kCfgBadText;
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
    uint32_t type;
    ConfigParseProc parse;
    ConfigFormatProc format;
} kTypes[] = {{FourCC("Colr"), ParseColor, FormatColor},
              {0, ParseColor, FormatColor},
              {FourCC("Rect"), ParseRect, FormatRect},
              {1, ParseRect, FormatRect}};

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
