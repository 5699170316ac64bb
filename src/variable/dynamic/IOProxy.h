// I/O variables of other controllers, which are configured through the web service there. An object here stands for one
// on the controller.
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
    // Fails with 0x8BBB005F: values can be read and written only on the controller.
    uint32_t GetAccessCapabilities(Status* status) const override;

    void Create(const HeaderLines& headers, const FormFields& form, ConnectionWord word, Status* status);
    // Fails with kErrNoControllerSession before Create.
    std::string GetProperties(const FormFields& form, ConnectionWord word, Status* status) const;
    std::string InvokeMethod(const HeaderLines& headers, const FormFields& form, ConnectionWord word,
                             Status* status) const;
    void Delete(const HeaderLines& headers, ConnectionWord word, Status* status) const;

    bool GetVersion(ConnectionWord word, Status* status);  // whether the service can work with this engine
    uint32_t GetNegotiatedVersion() const { return m_service.GetNegotiatedVersion(); }
    // Sends a class to the service, which must know it before it makes objects of it. Known classes aren't sent again.
    void ProxyRegisterClasses(const void* records, const ClassRecord& record, ConnectionWord word, Status* status);
    void ResolveClass(const std::string& className, const void* records, const ClassRecord& record, ConnectionWord word,
                      std::string* leafClass, std::string* tag, Status* status);
    // Replaces "localhost" in URLs from the service by the name of its machine, in texts and arrays of texts.
    void RewriteLocalURLs(const TDImpPtr& type, void* value, Status* status) const;

    const std::string& GetRemoteSession() const { return m_session; }
    uint32_t localRefnum = 0;  // the object here that answers what the service can't; 0: none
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
    std::string m_session;  // the object's name on the controller
    std::vector<RegisteredClass> m_classes;
};

// Repeats a method call on the controller. parameters: a block of this type, whose pointers get the answers.
void InvokeThere(const IOObjectProxied& proxy, int32_t method, const VariableRemoteMethod& call, uintptr_t* parameters,
                 const TDImpPtr& type, Status* status);
// Answers the URLs of the objects below the proxy's. wanted: a type, or null for any.
std::vector<std::string> SearchThere(const IOObjectProxied& proxy, const TDImpPtr& wanted, LStrHandle pattern,
                                     const char* className, const uint8_t* access, Status* status);

// Asks the controller for the class of the object that a URL names, and the usual form of the URL. -356004, 56 and 63
// mean that it has no such service.
int32_t GetRemoteIOAttributes(const URL& url, const std::string& requested, const BrowseCall& call, std::string* path,
                              std::string* className);

}  // namespace zd::variable::dynamic
