#include <cstring>

#include "InterfaceToData/IQXData.h"
#include "InterfaceToData/QXTypeDescriptorImpl.h"
#include "tdcore/TDAttributes.h"

namespace {

class CQXNumericTypeDescriptor final : public CQXTypeDescriptorImpl<IQXNumericTypeDescriptor> {
public:
    explicit CQXNumericTypeDescriptor(const TDImpPtr& type)
        : CQXTypeDescriptorImpl(type, IID_IQXNumericTypeDescriptor) {}

    MgErr GetNumericKind(uint32_t* kind) override {
        const uint16_t code = m_type.TypeCode();
        const bool plain = code <= kTCComplexExt;
        const MgErr err = Answer<uint32_t>(kind, plain ? code : 0);
        return plain ? err : MgErr{kErrBadArg};
    }
    int32_t IsEnum() override { return m_type.HasEnum(); }
    MgErr GetNumEnumItems(uint32_t* count) override {
        if (!count) return kErrBadArg;
        return IsEnum() ? Answer(count, m_type.GetEnum()->NumItems()) : MgErr{kErrGeneric};
    }
    MgErr GetEnumItemName(uint32_t index, const char** text, uint64_t* length) override {
        if (!text || !length) return kErrBadArg;
        // the type keeps the name alive as long as this object exists
        const ConstPStr name = IsEnum() ? m_type.GetEnum()->ItemName(index) : nullptr;
        if (!name) return kErrGeneric;
        *text = reinterpret_cast<const char*>(name + 1);
        return Answer<uint64_t>(length, *name);
    }
    MgErr GetEnumItemNameString(uint32_t index, IQXString** name) override {
        if (!name) return kErrBadArg;
        const char* text;
        uint64_t length;
        if (const MgErr err = GetEnumItemName(index, &text, &length)) return err;
        return NewNameString(text, length, name);
    }
    MgErr GetEnumItemIndex(const char* text, uint64_t length, uint32_t* index) override {
        if (!text || !length || !index) return kErrBadArg;
        const char* name;
        uint64_t nameLength;
        for (uint32_t i = 0; !GetEnumItemName(i, &name, &nameLength); i++)
            if (nameLength == length && !std::memcmp(name, text, length)) return Answer(index, i);
        return kErrGeneric;
    }
    MgErr GetEnumItemIndexFromString(IQXString* name, uint32_t* index) override {
        if (!name || !index) return kErrBadArg;
        if (!IsEnum()) return kErrGeneric;
        const uint8_t* bytes;
        uint64_t length;
        if (const MgErr err = name->GetData(&bytes, &length)) return err;
        return GetEnumItemIndex(reinterpret_cast<const char*>(bytes), length, index);
    }
};

}  // namespace

IQXTypeDescriptor* NewNumericTypeDescriptor(const TDImpPtr& type) {
    return new (std::nothrow) CQXNumericTypeDescriptor(type);
}
