#include "project/ProjectCfgAccess.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"

CProjectCfgAccess::CProjectCfgAccess(CProjectDataItem::Ref element)
    : ConfigManager(PathRef()), m_element(std::move(element)) {}

MgErr CProjectCfgAccess::Read(uint32_t type, ConstPStr name, void* value) {
    return Read(type, PStrToStdString(name), value);
}
MgErr CProjectCfgAccess::Write(uint32_t type, ConstPStr name, const void* value, bool memoryOnly) {
    return Write(type, PStrToStdString(name), value, memoryOnly);
}
MgErr CProjectCfgAccess::Remove(uint32_t type, ConstPStr name, bool memoryOnly) {
    return Remove(type, PStrToStdString(name), memoryOnly);
}

// Some callers use short numbers for the types of settings.
static uint32_t CodeOf(uint32_t type) {
    static constexpr char kCodes[][5] = {"Colr", "Rect", "PStr", "Bool", "I32 ", "Path", "",
                                         "",     "CPSt", "F32 ", "",     "LStr", "P255"};
    return type >= std::size(kCodes) ? type : *kCodes[type] ? FourCC(kCodes[type]) : 0;
}

// The layout of values in memory is the same for all settings: see mgcore/ConfigCoreTypes.cpp.

// u32 count | the pieces, each a length byte and its bytes
static MgErr FillList(const std::string& text, UHandle list) {
    std::string bytes(sizeof(uint32_t), 0);
    uint32_t count = 0;
    for (size_t begin = 0; begin <= text.size() && !text.empty(); count++) {
        const size_t end = std::min(text.find(':', begin), text.size());
        if (end - begin > UINT8_MAX) return kErrBadSettingText;
        bytes += static_cast<char>(end - begin);
        bytes.append(text, begin, end - begin);
        begin = end + 1;
    }
    memcpy(bytes.data(), &count, sizeof count);
    if (DSSetHandleSize(list, static_cast<int64_t>(bytes.size()))) return kErrNotTaken;
    memcpy(*list, bytes.data(), bytes.size());
    return kErrNone;
}
static MgErr FillPStr(const std::string& text, bool isHandle, void* value) {
    if (text.size() > UINT8_MAX) return kErrBadSettingText;
    if (isHandle && DSSetHandleSize(static_cast<UHandle>(value), static_cast<int64_t>(text.size() + 1)))
        return kErrNotTaken;
    StdStringToPStr(text, *static_cast<PStr*>(value));
    return kErrNone;
}

MgErr CProjectCfgAccess::Read(uint32_t given, const std::string& name, void* value) {
    const uint32_t type = CodeOf(given);
    const auto found = [](HResult result) { return result ? MgErr{kErrNoSetting} : MgErr{kErrNone}; };
    switch (type) {
        case FourCC("Colr"): {
            uint32_t color = 0;
            const MgErr err = found(m_element->GetUInt(name, &color));
            if (!err) memcpy(value, &color, sizeof color);
            return err;
        }
        case FourCC("I32 "):
            return found(m_element->GetInt(name, static_cast<int32_t*>(value)));
        case FourCC("Bool"): {
            bool on = false;
            const MgErr err = found(m_element->GetBool(name, &on));
            if (!err) *static_cast<int32_t*>(value) = on;
            return err;
        }
        case FourCC("F32 "): {
            double number = 0;
            const MgErr err = found(m_element->GetDouble(name, &number));
            if (!err) *static_cast<float*>(value) = static_cast<float>(number);
            return err;
        }
        default:
            break;
    }
    std::string text;
    if (m_element->GetString(name, &text)) return kErrNoSetting;
    switch (type) {
        case FourCC("NStr"):
            *static_cast<std::string*>(value) = text;
            return kErrNone;
        case FourCC("NStV"):
            SplitString(text, ":", static_cast<std::vector<std::string>*>(value), kKeepEmptyPieces);
            return kErrNone;
        case FourCC("Rect"): {
            auto* const sides = static_cast<int16_t*>(value);
            sscanf(text.c_str(), "%hd %hd %hd %hd", &sides[0], &sides[1], &sides[2], &sides[3]);
            return kErrNone;
        }
        case FourCC("PStr"):
        case FourCC("P255"):
            return FillPStr(text, type == FourCC("PStr"), value);
        case FourCC("LStr"):
            return StdStringToLStrHandleSafe(text, static_cast<LStrHandle*>(value));
        case FourCC("Path"): {
            auto path = static_cast<Path>(value);
            return TryMgErr([&] { return PathRef(text, PathRefFormatDisplay()).CopyToPath(&path); });
        }
        case FourCC("CPSt"):
            return FillList(text, static_cast<UHandle>(value));
        default:
            return kErrBadArg;
    }
}

MgErr CProjectCfgAccess::Write(uint32_t type, const std::string& name, const void* value, bool memoryOnly) {
    const bool saved = !memoryOnly;
    return TryMgErr([&]() -> MgErr {
        switch (CodeOf(type)) {
            case FourCC("Colr"):
                m_element->SetUInt(name, *static_cast<const uint32_t*>(value), saved);
                return kErrNone;
            case FourCC("I32 "):
                m_element->SetInt(name, *static_cast<const int32_t*>(value), saved);
                return kErrNone;
            case FourCC("Bool"):
                m_element->SetBool(name, *static_cast<const int32_t*>(value) != 0, saved);
                return kErrNone;
            case FourCC("F32 "):
                m_element->SetDouble(name, saved, *static_cast<const float*>(value));
                return kErrNone;
            case FourCC("P255"):
                m_element->SetString(name, PStrToStdString(*static_cast<const ConstPStr*>(value)), saved);
                return kErrNone;
            case FourCC("NStr"):
                m_element->SetString(name, *static_cast<const std::string*>(value), saved);
                return kErrNone;
            case FourCC("NStV"): {
                std::string text;
                JoinStrings(*static_cast<const std::vector<std::string>*>(value), ":", &text);
                m_element->SetString(name, text, saved);
                return kErrNone;
            }
            case FourCC("Path"):
                m_element->SetString(name, static_cast<const PathRef*>(value)->ToString(PathRefFormatDisplay()), saved);
                return kErrNone;
            case FourCC("Rect"): {
                const auto* const sides = static_cast<const int16_t*>(value);
                char text[32];
                snprintf(text, sizeof text, "%d %d %d %d", sides[0], sides[1], sides[2], sides[3]);
                m_element->SetString(name, text, saved);
                return kErrNone;
            }
            default:
                return kErrBadArg;
        }
    });
}

MgErr CProjectCfgAccess::Remove(uint32_t, const std::string& name, bool) {
    return m_element->RemoveProperty(name) ? MgErr{kErrBadArg} : kErrNone;
}
