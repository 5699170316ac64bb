/*
 * Describes Boolean types; the common descriptor base does the work and is given this kind's
 * interface identifier and the type.
 */
#include "InterfaceToData/QXTypeDescriptorImpl.h"

namespace {

class CQXBooleanTypeDescriptor final : public CQXTypeDescriptorImpl<IQXBooleanTypeDescriptor> {
public:
    explicit CQXBooleanTypeDescriptor(const TDImpPtr& type)
        : CQXTypeDescriptorImpl(type, IID_IQXBooleanTypeDescriptor) {}
};

}  // namespace

IQXTypeDescriptor* NewBooleanTypeDescriptor(const TDImpPtr& type) {
    return new (std::nothrow) CQXBooleanTypeDescriptor(type);
}
