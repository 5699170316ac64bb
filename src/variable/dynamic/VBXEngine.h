// Variables of the network by URL, such as zd.var.vbx://plc1/Plant/Temp. The browser knows what there is, the tagger
// the values.
#pragma once
#include "variable/dynamic/ObjectBase.h"

namespace zd::variable {
struct TaggerError;
}

namespace zd::variable::dynamic {

// What only variables of the network answer; 0x8BBB006A while they aren't open.
class IVBXVariable {
public:
    virtual IObject::Ptr AsContainerView(Status* status) const = 0;  // when it holds others, too; else null
    virtual void SetBufferSize(int32_t size, Status* status) = 0;    // from the next connection on; 0: one value
    virtual uint32_t GetBufferSize(Status* status) const = 0;
    virtual uint32_t GetBufferedCount(Status* status) = 0;
    virtual bool IsConnected(Status* status) = 0;
    virtual void GetErrorStatus(std::vector<TaggerError>* errors, Status* status) = 0;
    virtual void GetQuality(uint32_t* a, uint32_t* b, Status* status) = 0;

protected:
    ~IVBXVariable() = default;
};

IEngine::Ptr OpenVBXEngine(const URL& url);  // null for a URL with a port, here and below
IObject::Ptr OpenVBXObject(const URL& url, const std::string& className, Status* status);
bool HasVBXValue(const URL& url, Status* status);  // of a container that may be a variable, too
// requested: a container, where an item is both.
void GetVBXClass(const URL& url, const std::string& requested, std::string* className, Status* status);

}  // namespace zd::variable::dynamic
