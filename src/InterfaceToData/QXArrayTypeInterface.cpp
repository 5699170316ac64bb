/*
 * Describes array types: the element type is read from the container type and wrapped by the
 * descriptor factory, while the number of dimensions comes straight from the type held by the
 * common base.
 */
#include "InterfaceToData/QXTypeDescriptorImpl.h"
#include "tdcore/TDContainer.h"

namespace {

class CQXArrayTypeDescriptor final : public CQXTypeDescriptorImpl<IQXArrayTypeDescriptor> {
public:
    explicit CQXArrayTypeDescriptor(const TDImpPtr& type) : CQXTypeDescriptorImpl(type, IID_IQXArrayTypeDescriptor) {}

    MgErr GetElementType(IQXTypeDescriptor** type) override {
        return QXTypeDescInterfaceFactory(GetEltTDRFromContainer(m_type), type);
    }
    MgErr GetNumDims(uint32_t* count) override { return Answer(count, m_type.NumDims()); }
};

}  // namespace

IQXTypeDescriptor* NewArrayTypeDescriptor(const TDImpPtr& type) {
    return new (std::nothrow) CQXArrayTypeDescriptor(type);
}
