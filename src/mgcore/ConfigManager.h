// The settings of the engine and its programs. The engine reads its switches and numbers by GetSetting (Settings.h),
// and texts, paths and lists by CfgGetDefault:
//
//     std::string language;
//     CfgGetDefault(FourCC("NStr"), "AppLanguage", &language);
#pragma once
#include <iosfwd>

#include "mgcore/MgTypes.h"
#include "mgcore/Strings.h"
#include "qxrt/Configuration.h"
#include "qxrt/Errors.h"
#include "qxrt/Rectangles.h"

// The types of settings whose value is a T: four characters each.
template <class T>
constexpr const char* kCfgTypes = "";
template <>
inline constexpr const char* kCfgTypes<int32_t> = "BoolI32 ColrFont";
template <>
inline constexpr const char* kCfgTypes<uint32_t> = "Colr";
template <>
inline constexpr const char* kCfgTypes<float> = "F32 ";
template <>
inline constexpr const char* kCfgTypes<Rect> = "Rect";
template <>
inline constexpr const char* kCfgTypes<PStr> = "P255";
template <>
inline constexpr const char* kCfgTypes<LStrHandle> = "LStr";
template <>
inline constexpr const char* kCfgTypes<CPStr*> = "CPStECPS";
template <>
inline constexpr const char* kCfgTypes<PathRef> = "Path";
template <>
inline constexpr const char* kCfgTypes<Path> = "Pthp";
template <>
inline constexpr const char* kCfgTypes<std::string> = "NStr";
template <template <class...> class Vector, class... More>
constexpr const char* kCfgTypes<Vector<std::string, More...>> = "NStVENSV";
template <template <class...> class List, class... More>
constexpr const char* kCfgTypes<List<PathRef, More...>> = "PRfL";

// Any of these types. The compiler refuses others, so that no setting is written over a variable that can't hold it.
template <class T>
class CfgTypeOf {
public:
    using Type = CfgTypeOf;  // for parameters: T is deduced from the value alone
    consteval CfgTypeOf(uint32_t code) : m_code(code) {
        const char* known = kCfgTypes<T>;
        // Without a match this runs past the end, which the compiler refuses.
        while (FourCC({known[0], known[1], known[2], known[3], 0}) != code) known += 4;
    }
    operator uint32_t() const { return m_code; }

private:
    uint32_t m_code;
};

// The same with a C string for the name. A text of more than 255 bytes names no setting.
template <class T>
MgErr CfgGetDefault(typename CfgTypeOf<T>::Type type, const char* name, T* value) {
    uint8_t text[256];
    return __builtin_strlen(name) > 255 ? MgErr{kErrNoSetting}
                                        : (CToPStr(name, text), CfgGetDefault(type, text, value));
}

class MemoryMapConfigOperations;
class ZDINIConfigOperations;

// Settings as typed values, kept in a file and, for those that must not reach it, in memory. Memory comes first. Any
// thread may use one; the reference count belongs to one thread. The order of the virtual functions is fixed.
//
// type selects what value points to: see qxrt/Configuration.h and ConfigCoreTypes.h. Names lose blanks and tabs at
// their ends; letter case counts in memory only.
class ConfigManager {
public:
    explicit ConfigManager(const PathRef& file);  // the default file for an invalid path
    virtual ~ConfigManager();
    ConfigManager(const ConfigManager&) = delete;
    ConfigManager& operator=(const ConfigManager&) = delete;

    virtual void AddRef();       // a new object has no reference
    virtual uint32_t Release();  // the last one deletes it
    virtual MgErr Read(uint32_t type, ConstPStr name, void* value);
    virtual MgErr Read(uint32_t type, const std::string& name, void* value);
    virtual MgErr Write(uint32_t type, ConstPStr name, const void* value, bool memoryOnly);
    virtual MgErr Write(uint32_t type, const std::string& name, const void* value, bool memoryOnly);
    virtual MgErr Remove(uint32_t type, ConstPStr name, bool memoryOnly);
    // Removing a missing setting is no error.
    virtual MgErr Remove(uint32_t type, const std::string& name, bool memoryOnly);
    virtual MgErr GetFilePath(Path* path);
    virtual MgErr GetSectionName(LStrHandle* name);
    virtual void SetSectionName(const std::string& name);  // the section in the file
    virtual MgErr GetMemoryTokens(LStrArrayHandle* names, LStrArrayHandle* texts, int32_t* count);
    virtual MgErr ParseValue(uint32_t type, const std::string& text, void* value);
    virtual MgErr FormatValue(uint32_t type, const void* value, std::string* text);
    virtual void CheckKnownToken(const std::string& name);  // reports a name that isn't among the known ones

protected:
    ZDINIConfigOperations* m_file = nullptr;  // owned
    MemoryMapConfigOperations* m_memory = nullptr;
    const char* const* m_knownTokens = nullptr;  // null: every name is known
    uint32_t m_knownTokenCount = 0;

private:
    uint32_t m_references = 0;
};

ConfigManager* CfgGetConfigManager();  // stays the service's; null while that doesn't run
MgErr CfgGetConfigFilePath(Path* path);
// Makes a manager of another file with one reference, which is the caller's. Answers 0 with null for an invalid path.
MgErr CfgOpenConfigFile(Path file, ConfigManager** manager);
// The settings file that belongs to a library: "/opt/my.software/libx.so.1" gives "/opt/my.software/libx.conf". out has
// room for the name and 6 bytes.
void CfgFileNameFromLibName(const char* libraryName, char* out);

class IServiceObject;
IServiceObject* GetConfigManagerService();
