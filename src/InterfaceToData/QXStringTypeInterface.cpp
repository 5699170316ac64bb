#include "InterfaceToData/QXTypeDescriptorImpl.h"
#include "tdcore/TDString.h"

namespace {

class CQXLStrStringTypeDescriptor final : public CQXTypeDescriptorImpl<IQXStringTypeDescriptor> {
public:
    explicit CQXLStrStringTypeDescriptor(const TDImpPtr& type)
        : CQXTypeDescriptorImpl(type, IID_IQXStringTypeDescriptor) {}

    int32_t IsVariableLength() override { return Kind() == TDStringBaseImp::kVariable; }
    int32_t IsBoundedLength() override { return Kind() > TDStringBaseImp::kVariable; }
    int32_t IsFixedLength() override { return Kind() < TDStringBaseImp::kVariable; }
    MgErr GetMaxLength(uint64_t* length) override {
        return Answer(length, IsVariableLength() ? UINT64_MAX : static_cast<uint64_t>(Kind() & INT32_MAX));
    }
    virtual int32_t IsWideString() {
        DbgMsg(kDWarnInternal) << "CQXLStrStringTypeDescriptorImpl::IsWideString : Not implemented";
        return false;
    }

private:
    int32_t Kind() const { return StringKind(m_type); }
};

}  // namespace

IQXTypeDescriptor* NewStringTypeDescriptor(const TDImpPtr& type) {
    return new (std::nothrow) CQXLStrStringTypeDescriptor(type);
}
