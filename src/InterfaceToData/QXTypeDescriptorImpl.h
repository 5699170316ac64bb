// The common part of the type-descriptor interfaces. For the sources of the kinds, which report under their own names.
#pragma once
#include <new>

#include "InterfaceToData/IQXTypeDescriptor.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDImpPtr.h"

template <class Interface>
class CQXTypeDescriptorImpl : public Interface {
public:
    CQXTypeDescriptorImpl(const TDImpPtr& type, const InterfaceId& id) : m_type(type), m_id(id) {}
    CQXTypeDescriptorImpl(const CQXTypeDescriptorImpl&) = delete;
    CQXTypeDescriptorImpl& operator=(const CQXTypeDescriptorImpl&) = delete;

    HResult QueryInterface(const InterfaceId& id, void** out) override {
        if (!out) return kErrBadArg;
        if (id != m_id && id != IID_IUnknown && id != IID_IQXTypeDescriptor) return kHResultNoInterface;
        AddRef();
        *out = static_cast<Interface*>(this);
        return kHResultOK;
    }
    uint32_t AddRef() override { return __atomic_add_fetch(&m_refCount, 1, __ATOMIC_SEQ_CST); }
    uint32_t Release() override {
        const uint32_t count = __atomic_sub_fetch(&m_refCount, 1, __ATOMIC_SEQ_CST);
        if (!count) delete this;
        return count;
    }

    MgErr CompareType(IQXTypeDescriptor* other, uint32_t* differences) override {
        return CompareTypeWithFlags(other, 0, differences);
    }
    MgErr CompareTypeWithFlags(IQXTypeDescriptor* other, uint32_t flags, uint32_t* differences) override {
        if (!other || !differences) return kErrBadArg;
        *differences = 0;
        const TDImpPtr* type = nullptr;
        if (const MgErr err = other->GetTDR(&type)) return err;
        *differences = m_type.CmpTD(*type, flags);
        return kErrNone;
    }
    MgErr GetTypeCode(uint16_t* code) override { return Answer(code, m_type.TypeCode()); }
    MgErr GetTDR(const TDImpPtr** type) override { return Answer<const TDImpPtr*>(type, &m_type); }

    virtual ~CQXTypeDescriptorImpl() {  // its slot must follow the operations of the kind
        if (m_refCount)
            DbgMsg(kDWarnInternal)
                << "CQXTypeDescriptorImpl::~CQXTypeDescriptorImpl : Reference Count was not zero (count = "
                << m_refCount << ")";
    }

protected:
    template <class T>
    static MgErr Answer(T* out, T value) {
        if (!out) return kErrBadArg;
        *out = value;
        return kErrNone;
    }
    const TDImpPtr m_type;  // fits the kind, and is never null

private:
    uint32_t m_refCount = 1;
    const InterfaceId& m_id;
};

// Make the type descriptor of a kind; null when memory runs out.
IQXTypeDescriptor* NewBooleanTypeDescriptor(const TDImpPtr& type);
IQXTypeDescriptor* NewNumericTypeDescriptor(const TDImpPtr& type);
IQXTypeDescriptor* NewStringTypeDescriptor(const TDImpPtr& type);
IQXTypeDescriptor* NewArrayTypeDescriptor(const TDImpPtr& type);
IQXTypeDescriptor* NewClusterTypeDescriptor(const TDImpPtr& type);

MgErr NewNameString(const void* bytes, size_t length, IQXString** out);  // the string owns a copy of the bytes
