/*
 * Describes cluster types by reading the container type on each call, so no list of elements is
 * kept. Element types are wrapped by the descriptor factory, and elements can be looked up by
 * index or by name.
 */
#include <cstring>

#include "InterfaceToData/IQXData.h"
#include "InterfaceToData/QXTypeDescriptorImpl.h"
#include "tdcore/TDContainer.h"

namespace {

class CQXClusterTypeDescriptor final : public CQXTypeDescriptorImpl<IQXClusterTypeDescriptor> {
public:
    explicit CQXClusterTypeDescriptor(const TDImpPtr& type)
        : CQXTypeDescriptorImpl(type, IID_IQXClusterTypeDescriptor) {}

    MgErr GetNumElements(uint32_t* count) override { return Answer(count, m_type.NumElts()); }
    MgErr GetTotalNumElements(uint32_t* count) override { return Answer(count, m_type.CountClusterEltsDeep()); }
    MgErr GetElementType(uint32_t index, IQXTypeDescriptor** type) override {
        return QXTypeDescInterfaceFactory(GetEltTDR(m_type, index), type);
    }
    MgErr GetElementName(uint32_t index, IQXString** name) override {
        if (!name || index >= m_type.NumElts()) return kErrBadArg;
        const ConstPStr text = GetEltTDR(m_type, index).GetName();
        // The first byte of a name is its length and the characters follow: "ab" is stored as 2,
        // 'a', 'b'.
        return NewNameString(text + 1, *text, name);
    }
    MgErr GetElementIndex(IQXString* name, uint32_t* index) override {
        if (!name || !index) return kErrBadArg;
        *index = 0;
        const uint8_t* bytes;
        uint64_t length;
        if (const MgErr err = name->GetData(&bytes, &length)) return err;
        for (uint32_t i = 0; i < m_type.NumElts(); i++) {
            const ConstPStr text = GetEltTDR(m_type, i).GetName();
            // Lengths are compared first, so memcmp stays within both names and is skipped for
            // empty ones. With duplicate names the lowest index wins.
            if (*text == length && (!length || !std::memcmp(text + 1, bytes, length))) return Answer(index, i);
        }
        // The index is 0 here as well, so only the result code tells a miss from a match on the
        // first element.
        return kErrGeneric;
    }
};

}  // namespace

IQXTypeDescriptor* NewClusterTypeDescriptor(const TDImpPtr& type) {
    return new (std::nothrow) CQXClusterTypeDescriptor(type);
}
