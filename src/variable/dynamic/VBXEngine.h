// Network variables by URL, such as zd.var.vbx://plc1/Plant/Temp. The browser tells which items exist, the tagger their
// values.
#pragma once
#include "variable/dynamic/ObjectBase.h"

namespace zd::variable {
struct TaggerError;
}

namespace zd::variable::dynamic {

// Functions that only network variables have. They fail with 0x8BBB006A while the variable isn't open.
class IVBXVariable {
public:
    virtual IObject::Ptr AsContainerView(Status* status) const = 0;  // null unless the variable is also a container
    virtual void SetBufferSize(int32_t size, Status* status) = 0;    // valid from the next connection on; 0: one value
    virtual uint32_t GetBufferSize(Status* status) const = 0;
    virtual uint32_t GetBufferedCount(Status* status) = 0;
    virtual bool IsConnected(Status* status) = 0;
    virtual void GetErrorStatus(std::vector<TaggerError>* errors, Status* status) = 0;
    virtual void GetQuality(uint32_t* a, uint32_t* b, Status* status) = 0;

protected:
    ~IVBXVariable() = default;
};

IEngine::Ptr OpenVBXEngine(const URL& url);  // null for a URL with a port, like OpenVBXObject
IObject::Ptr OpenVBXObject(const URL& url, const std::string& className, Status* status);
bool HasVBXValue(const URL& url, Status* status);  // whether a container is also a variable
// Answers the class of an item. requested: chooses if it is both a variable and a container.
void GetVBXClass(const URL& url, const std::string& requested, std::string* className, Status* status);

}  // namespace zd::variable::dynamic
