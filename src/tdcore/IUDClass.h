// The type core's view of classes that programs define. A value of such a class is the address of an instance, which
// the class manager owns. All default values of a class share one instance.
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
    virtual void ReleaseRef() const = 0;            // the last release destroys the object
    virtual const QualifiedName& Name() const = 0;  // the present name: types may still have an earlier one
    virtual const TDImpPtr& InstanceTD() const = 0;
    virtual bool IsValid() const = 0;
    virtual bool IsPlaceholder() const = 0;                      // stands for a class that could not be loaded
    virtual bool IsAncestorOf(const IUDClass& other) const = 0;  // false for the class itself
    virtual uint32_t WireColor() const = 0;
    virtual UDClassInst* DefaultInst() = 0;
    virtual void CountDefaultInst() = 0;                       // counts one more value with the default instance
    virtual bool IsNameShownInProbes() const { return true; }  // false: show the name of a class above it

protected:
    ~IUDClass() = default;
};
using UDClassPtr = TDCountedRef<IUDClass>;

class IUDClassMgr {
public:
    enum Find { kLoaded = 0, kLoad = 3 };  // kLoad: makes a placeholder for a class that can't be loaded

    virtual MgErr FindClass(const QualifiedName& name, uint64_t context, Find how, UDClassPtr* found) = 0;
    virtual int64_t ReleaseInst(UDClassInst* inst, bool notify) = 0;  // answers the number of freed bytes
    virtual MgErr CopyInst(const void* source, void* destination, uint32_t options, uint64_t context) = 0;
    virtual MgErr ConvertInst(const UDClassInst* inst, IUDClass& to, void* destination) = 0;
    virtual size_t FlatInstSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) = 0;
    virtual MgErr WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) = 0;
    virtual MgErr ReadInsts(QXDataReader& reader, IUDClass& udClass, uint16_t flags, void* data, size_t count) = 0;
    // The class whose name is shown: that of the type, or one below it.
    virtual const IUDClass& ClassToShow(const UDClassInst&, const IUDClass& declared) { return declared; }

protected:
    ~IUDClassMgr() = default;
};
void SetUDClassMgr(IUDClassMgr* manager);  // called at start-up; until then no class is found
IUDClassMgr* GetUDClassMgr();

// kErrNotFound when there is no such class.
MgErr FindUDClass(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, UDClassPtr* found);
