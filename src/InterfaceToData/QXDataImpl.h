// The common part of all data interfaces. For the sources of the kinds, which report under their own names.
#pragma once
#include <new>

#include "InterfaceToData/IQXTypeDescriptor.h"
#include "InterfaceToData/QXDataInterface.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDImpPtr.h"
#include "wuq_shared/InterfaceRef.h"

struct QXDataKind {
    const InterfaceId& interfaceId;
    const InterfaceId& classId;  // the object also answers to this identifier
    const char* noType;          // the report for an object without a type
};

bool HaveSameValue(const TDImpPtr& type, const void* a, const void* b);
// Answers kErrBadArg for a value of another type. allowed: the differences that are accepted, as bits of TDCmpResult.
MgErr CheckValueType(IQXTypeDescriptor* type, IQXData* value, uint32_t allowed = 0);
// Copies the value over the one at destination.
MgErr StoreValue(const TDImpPtr& type, IQXData* value, void* destination);

// D is what lies at the value's address. The value is the object's own (the value form), or lies elsewhere (the pointer
// form). The destructor and SetInternalDataPtr have the slots behind the kind's interface; GetInternalDataPtr has the
// one that the kind gives it.
template <class Interface, class TypeInterface, class D>
class CQXDataImpl : public Interface, public QXDataInterfaceBase {
public:
    CQXDataImpl(const QXDataKind& kind, TypeInterface* type, D* data)
        : m_data(data), m_kind(kind), m_type(InterfaceRef<TypeInterface>::Share(type)) {
        if (!type) DbgMsg(kDAbort) << kind.noType;
    }
    CQXDataImpl(const QXDataKind& kind, TypeInterface* type, const D& value, bool ownsData)
        : CQXDataImpl(kind, type, &m_value) {
        m_value = value;
        m_ownsData = ownsData;
    }
    CQXDataImpl(const CQXDataImpl&) = delete;
    CQXDataImpl& operator=(const CQXDataImpl&) = delete;

    HResult QueryInterface(const InterfaceId& id, void** out) override {
        if (!out) return kHResultBadArg;
        if (id == kQXDataInterfaceBaseId) {
            *out = static_cast<QXDataInterfaceBase*>(this);
            return kHResultOK;
        }
        if (id != m_kind.interfaceId && id != m_kind.classId && id != IID_IUnknown && id != IID_IQXData)
            return kHResultNoInterface;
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

    MgErr GetTypeDescriptor(IQXTypeDescriptor** type) override {
        if (!type) return kErrBadArg;
        m_type->AddRef();
        *type = m_type.Get();
        return kErrNone;
    }
    MgErr Equals(IQXData* other, int32_t* equal) override {
        if (!other || !equal) return kErrBadArg;
        *equal = false;
        InterfaceRef<IQXTypeDescriptor> otherType;
        if (const MgErr err = other->GetTypeDescriptor(otherType.Var())) return err;
        uint32_t differences;
        if (const MgErr err = m_type->CompareType(otherType.Get(), &differences)) return err;
        if (differences) return kErrNone;
        void* base;
        if (const HResult result = other->QueryInterface(kQXDataInterfaceBaseId, &base); result < 0) {
            DbgMsg(kDWarnInternal) << "CQXDataImpl::Equals : data input was not a QXDataInterfaceBase";
            return HResultToMgErr(result);
        }
        const void* otherData = static_cast<QXDataInterfaceBase*>(base)->GetInternalDataPtr(false);
        if (!m_data || !otherData) return kErrBadArg;
        *equal = HaveSameValue(TDR(), m_data, otherData);
        return kErrNone;
    }
    MgErr Clone(IQXData** clone) override {
        if (!clone) return kErrBadArg;
        *clone = nullptr;
        return QXDataInterfaceFactory(m_type.Get(), GetInternalDataPtr(false), kCopyValue, true, clone);
    }

    virtual ~CQXDataImpl() {
        if (m_refCount)
            DbgMsg(kDWarnInternal) << "CQXDataImpl::~CQXDataImpl : Reference Count was not zero (count = " << m_refCount
                                   << ")";
    }
    MgErr SetInternalDataPtr(void* data) override {
        if (HasOwnValue()) {
            DbgMsg(kDWarn) << "Invalid call to SetInternalDataPtr for non-pointer interface";
            return kErrBadArg;
        }
        m_data = static_cast<D*>(data);
        return kErrNone;
    }

protected:
    bool HasOwnValue() const { return m_data == &m_value; }
    void* DataPtr(bool releaseOwnership) {
        if (releaseOwnership) m_ownsData = false;
        return m_data;
    }
    const TDImpPtr& TDR() const {
        const TDImpPtr* type = nullptr;
        m_type->GetTDR(&type);
        return *type;
    }

    D* m_data;
    bool m_ownsData = false;  // the object frees what the value owns
    const QXDataKind& m_kind;
    const InterfaceRef<TypeInterface> m_type;

private:
    uint32_t m_refCount = 1;
    D m_value{};
};

// Makes the interface of a value in an array, a cluster or a data space. kErrTypeNotSupported for an array there that
// is an interface itself.
MgErr NewValueInterface(IQXTypeDescriptor* type, void* data, bool copy, bool resizable, IQXData** out);

// The factories of the kinds. OwnsData without makeCopy takes the handle over.
MgErr QXBooleanInterfaceFactory(IQXBooleanTypeDescriptor* type, void* data, bool makeCopy, IQXData** out);
MgErr QXNumericInterfaceFactory(uint16_t typeCode, IQXNumericTypeDescriptor* type, void* data, bool makeCopy,
                                IQXData** out);
MgErr QXStringInterfaceFactory(IQXStringTypeDescriptor* type, LStrHandle* data, bool makeCopy, bool ownsData,
                               IQXString** out);
MgErr QXUHandleArrayInterfaceFactory(IQXArrayTypeDescriptor* type, void* data, bool makeCopy, bool ownsData,
                                     bool resizable, IQXArray** out);
IQXCluster* NewQXCluster(IQXClusterTypeDescriptor* type, void* data, bool ownsData);

// Makes an object of a kind's class; kErrNoMemory when memory runs out.
template <class Interface>
MgErr AnswerNew(Interface* object, Interface** out) {
    *out = object;
    return object ? kErrNone : kErrNoMemory;
}
