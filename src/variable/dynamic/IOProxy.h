// I/O variables of other controllers, whose web service configures them. An object here stands for one there.
#pragma once
#include "qxrt/DynamicVariables.h"
#include "variable/dynamic/HTTPTransport.h"
#include "variable/dynamic/ObjectBase.h"

namespace zd::variable::dynamic {

// The class of a refnum, as the object manager describes it: a block whose texts and relatives are offsets from its
// start, 0 for none.
struct ClassRecord {
    uint64_t reserved, family, name, parent, nextSibling, firstChild;
    uint64_t texts[4], reserved2[3], text, reserved3, moreTexts[4];
    int32_t kind, values[4];
};
static_assert(offsetof(ClassRecord, text) == 104 && offsetof(ClassRecord, kind) == 152);

class IOObjectProxied final : public IObject {
public:
    IOObjectProxied(std::unique_ptr<URL> url, ConnectionWord word);
    IOObjectProxied* AsIOObjectProxied() override { return this; }
    uint32_t GetAccessCapabilities(Status* status) const override;  // 0x8BBB005F: only there

    void Create(const HeaderLines& headers, const FormFields& form, ConnectionWord word, Status* status);
    // -356008 before Create.
    std::string GetProperties(const FormFields& form, ConnectionWord word, Status* status) const;
    std::string InvokeMethod(const HeaderLines& headers, const FormFields& form, ConnectionWord word,
                             Status* status) const;
    void Delete(const HeaderLines& headers, ConnectionWord word, Status* status) const;

    bool GetVersion(ConnectionWord word, Status* status);  // whether the service speaks with this engine
    uint32_t GetNegotiatedVersion() const { return m_service.GetNegotiatedVersion(); }
    // The service must know a class before it makes objects of it; what it knows already isn't sent again.
    void ProxyRegisterClasses(const void* records, const ClassRecord& record, ConnectionWord word, Status* status);
    void ResolveClass(const std::string& className, const void* records, const ClassRecord& record, ConnectionWord word,
                      std::string* leafClass, std::string* tag, Status* status);
    // URLs of "localhost" there, in texts and arrays of them, become those of its machine.
    void RewriteLocalURLs(const TDImpPtr& type, void* value, Status* status) const;

    const std::string& GetRemoteSession() const { return m_session; }
    uint32_t localRefnum = 0;  // of the object that answers what the service doesn't; 0 for none
    bool isLocalEngine = false;

private:
    struct RegisteredClass {
        std::string name;
        std::vector<std::string> checksums;
    };
    void RegisterClass(const std::string& className, const void* records, const ClassRecord& record, bool force,
                       ConnectionWord word, std::string* leafClass, std::string* tag, Status* status);
    std::vector<std::string>& ChecksumsOf(const std::string& className);

    const ControllerService m_service;
    std::string m_session;  // the object's name there
    std::vector<RegisteredClass> m_classes;
};

// Repeats a call there; parameters: a block of the type, whose pointers get the answers.
void InvokeThere(const IOObjectProxied& proxy, int32_t method, const VariableRemoteMethod& call, uintptr_t* parameters,
                 const TDImpPtr& type, Status* status);
// The URLs of what lies below it. The type may be null for any.
std::vector<std::string> SearchThere(const IOObjectProxied& proxy, const TDImpPtr& wanted, LStrHandle pattern,
                                     const char* className, const uint8_t* access, Status* status);

// What the URL names there, and how it is written then. -356004, 56 and 63: nobody there speaks for its variables.
int32_t GetRemoteIOAttributes(const URL& url, const std::string& requested, const BrowseCall& call, std::string* path,
                              std::string* className);

}  // namespace zd::variable::dynamic
