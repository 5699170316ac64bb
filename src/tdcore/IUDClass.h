// Classes that programs define, as the type core sees them. A value of such a class is the address of an instance,
// which the class manager owns. The value of each class's default is one instance that all values share.
#pragma once
#include "tdcore/QualifiedName.h"
#include "tdcore/TDImpPtr.h"

class IUDClass;

struct UDClassInst {
    void* data;
    IUDClass* udClass;
};

class IUDClass {
public:
    virtual void AddRef() const = 0;
    virtual void ReleaseRef() const = 0;            // the last one destroys the object
    virtual const QualifiedName& Name() const = 0;  // the present one: types may still have an earlier one
    virtual const TDImpPtr& InstanceTD() const = 0;
    virtual bool IsValid() const = 0;
    virtual bool IsPlaceholder() const = 0;                      // stands for a class that could not be loaded
    virtual bool IsAncestorOf(const IUDClass& other) const = 0;  // not of itself
    virtual uint32_t WireColor() const = 0;
    virtual UDClassInst* DefaultInst() = 0;
    virtual void CountDefaultInst() = 0;                       // one more value holds it
    virtual bool IsNameShownInProbes() const { return true; }  // else that of a class above it

protected:
    ~IUDClass() = default;
};
using UDClassPtr = TDCountedRef<IUDClass>;

class IUDClassMgr {
public:
    enum Find { kLoaded = 0, kLoad = 3 };  // load: a placeholder stands for what cannot be loaded

    virtual MgErr FindClass(const QualifiedName& name, uint64_t context, Find how, UDClassPtr* found) = 0;
    virtual int64_t ReleaseInst(UDClassInst* inst, bool notify) = 0;  // the bytes freed
    virtual MgErr CopyInst(const void* source, void* destination, uint32_t options, uint64_t context) = 0;
    virtual MgErr ConvertInst(const UDClassInst* inst, IUDClass& to, void* destination) = 0;
    virtual size_t FlatInstSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) = 0;
    virtual MgErr WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) = 0;
    virtual MgErr ReadInsts(QXDataReader& reader, IUDClass& udClass, uint16_t flags, void* data, size_t count) = 0;
    // Whose name people see: that of the type's class, or of one below it.
    virtual const IUDClass& ClassToShow(const UDClassInst&, const IUDClass& declared) { return declared; }

protected:
    ~IUDClassMgr() = default;
};
void SetUDClassMgr(IUDClassMgr* manager);  // at start-up; until then no class is found
IUDClassMgr* GetUDClassMgr();

// 7 when there is none.
MgErr FindUDClass(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, UDClassPtr* found);
