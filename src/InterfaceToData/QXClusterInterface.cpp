// Interfaces of clusters. The interfaces of their elements are made on first use, and kept.
#include <cstring>
#include <memory>

#include "InterfaceToData/QXDataImpl.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"

namespace {

const QXDataKind kCluster{IID_IQXCluster, IID_IQXCluster,
                          "CQXCluster::CQXCluster(IQXClusterTypeDescriptor*, int32*) : NULL typeDesc"};

// Decides which elements may be copied as plain bytes. The first range ends at kTCFloatExt, while
// the numeric range of QXDataInterfaceFactory goes on to kTCComplexExt.
bool IsScalar(uint16_t code) {
    return (code >= kTCInt8 && code <= kTCFloatExt) || (code >= kTCEnumUInt8 && code <= kTCEnumUInt32) ||
           code == kTCBooleanU16 || code == kTCBoolean;
}

class CQXCluster final : public CQXDataImpl<IQXCluster, IQXClusterTypeDescriptor, uint8_t> {
public:
    // A cluster that is taken over must be a pointer block of the memory manager.
    CQXCluster(IQXClusterTypeDescriptor* type, uint8_t* data, bool ownsData) : CQXDataImpl(kCluster, type, data) {
        m_ownsData = ownsData;
        // Read once; this count bounds every index check and sizes m_elements.
        type->GetNumElements(&m_count);
    }
    ~CQXCluster() override {
        // The element interfaces point into the block, so they are released before it is freed.
        m_elements.reset();
        if (!m_ownsData || !m_data) return;
        // What the elements own goes first, because it is found through the block that the next
        // line frees.
        TDR().DeflateDataEx(m_data, true);
        DSDisposePtr(m_data);
    }

    // Without copy, the caller shares the interface that the cluster holds, and changes made
    // through it land in the cluster. The added reference keeps that interface alive, but not the
    // memory it shows.
    MgErr GetElement(uint32_t index, bool copy, IQXData** element) override {
        if (!element) return kErrBadArg;
        *element = nullptr;
        IQXData* held;
        if (const MgErr err = FindElement(index, &held)) return err;
        if (copy) return held->Clone(element);
        held->AddRef();
        *element = held;
        return kErrNone;
    }
    MgErr SetElement(uint32_t index, IQXData* value) override {
        if (!value) return kErrBadArg;
        IQXData* held;
        // Serves as the index check here; the value is written through the element's address, not
        // through the held interface.
        if (const MgErr err = FindElement(index, &held)) return err;
        InterfaceRef<IQXTypeDescriptor> type;
        if (const MgErr err = m_type->GetElementType(index, type.Var())) return err;
        // A caller that sets an element with a type definition mostly has a plain value.
        if (const MgErr err = CheckValueType(type.Get(), value, kTDTypedefsDiffer)) return err;
        // The element is overwritten where it lies, so an interface handed out for it earlier
        // still points to the right address.
        return StoreValue(GetEltTDR(TDR(), index), value, GetElementDataPtr(index));
    }
    MgErr GetScalarElement(uint32_t index, uint32_t size, void* value) override {
        uint8_t* element;
        const MgErr err = FindScalar(index, size, value, &element);
        // FindScalar has matched size with the element's type, so the copy stays within the
        // element. On an error element is unset and must not be used.
        if (!err) std::memcpy(value, element, size);
        return err;
    }
    MgErr SetScalarElement(uint32_t index, uint32_t size, const void* value) override {
        uint8_t* element;
        const MgErr err = FindScalar(index, size, value, &element);
        if (!err) std::memcpy(element, value, size);
        return err;
    }

    // Adds no reference, so the caller must not release the result.
    virtual IQXClusterTypeDescriptor* PeekTypeDescriptor() { return m_type.Get(); }
    // Doesn't check the index; FindElement and FindScalar do so before they call it. The address
    // is worked out from m_data on each call and so follows SetInternalDataPtr.
    virtual void* GetElementDataPtr(uint32_t index) {
        if (!m_data) DbgMsg(kDAbort) << "CQXClusterImpl::GetCluster() : NULL m_cluster";
        return m_data + TDR().EltOffset(index);
    }
    void* GetInternalDataPtr(bool releaseOwnership) override {
        if (!m_data) DbgMsg(kDAbort) << "CQXClusterImpl::GetInternalDataPtr() : NULL m_cluster";
        return DataPtr(releaseOwnership);
    }

private:
    // The interface of an element in place; it belongs to the cluster.
    MgErr FindElement(uint32_t index, IQXData** element) {
        if (index >= m_count) return kErrClusterIndex;
        if (!m_elements) m_elements.reset(new (std::nothrow) InterfaceRef<IQXData>[m_count]);
        if (!m_elements) return kErrNoMemory;
        InterfaceRef<IQXData>& held = m_elements[index];
        void* data = GetElementDataPtr(index);
        if (held) {  // the interface may have been made to show another cluster
            void* base;
            if (held->QueryInterface(kQXDataInterfaceBaseId, &base) >= 0) {
                auto* object = static_cast<QXDataInterfaceBase*>(base);
                // If the cluster moved from 0x1000 to 0x2000, the interface of an element at
                // offset 8 still shows 0x1008 and is set to 0x2008 here. It is the same object, so
                // callers that already hold it see the move too.
                if (object->GetInternalDataPtr(false) != data) object->SetInternalDataPtr(data);
            }
        } else {
            InterfaceRef<IQXTypeDescriptor> type;
            if (const MgErr err = m_type->GetElementType(index, type.Var())) return err;
            // Made to refer, not to copy, so the cluster's memory stays the only home of the
            // value.
            if (const MgErr err = NewValueInterface(type.Get(), data, false, true, held.Var())) return err;
        }
        *element = held.Get();
        return kErrNone;
    }

    // Sets the address only when all checks pass. The size must match exactly: asking for 4 bytes
    // of an element whose DataSize is 2 gives kErrBadArg.
    MgErr FindScalar(uint32_t index, uint32_t size, const void* value, uint8_t** element) {
        if (!value) return kErrBadArg;
        if (index >= m_count) return kErrClusterIndex;
        const TDImpPtr& type = GetEltTDR(TDR(), index);
        if (size != type.DataSize()) return kErrBadArg;
        if (!IsScalar(type.TypeCode())) {
            DbgMsg(kDWarnInternal) << "GetSetScalarCommon: Unable to Handle Type Code = " << type.TypeCode();
            return kErrTypeNotSupported;
        }
        *element = static_cast<uint8_t*>(GetElementDataPtr(index));
        return kErrNone;
    }

    uint32_t m_count = 0;
    // Null until FindElement first needs it; after that, a slot stays empty until its element is
    // asked for.
    std::unique_ptr<InterfaceRef<IQXData>[]> m_elements;
};

}  // namespace

IQXCluster* NewQXCluster(IQXClusterTypeDescriptor* type, void* data, bool ownsData) {
    return new (std::nothrow) CQXCluster(type, static_cast<uint8_t*>(data), ownsData);
}
