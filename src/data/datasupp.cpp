/*
 * Keeps the interfaces that the data component gets from other components, and compares values of
 * objects and of external data. InitDataComponent stores the interfaces before it checks them, so
 * they are in place even when it answers an error. Objects of one context are compared by the
 * class interface stored there, and those of two contexts by class name, layout and data. Without
 * that interface, objects can only be ordered by address.
 */
#include "UDClass/UDClassInterface.h"
#include "data/DataComponent.h"
#include "data/ITypeDesc.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "qxrt/Arrays.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

DataComponentWiring gWiring;

class DataComponentImpl final : public IDataComponent {
    MgErr NumericArrayResize(int32_t typeCode, int32_t nDims, UHandle* array, size_t count) override {
        return ::NumericArrayResize(typeCode, nDims, array, count);
    }
};

// Gives -1, 0 or 1 by address. Such an order holds only while the objects stay where they are.
int32_t Order(const void* a, const void* b) { return int32_t{a > b} - int32_t{a < b}; }

// The classes of two contexts are different ones even when they are the same library. Their values are equal when the
// classes have the same name and layout and the data are equal.
int32_t CompareAcrossContexts(const UDClassInst& a, const UDClassInst& b, uint8_t mode, int32_t ordering, int32_t flat,
                              int32_t rawNumerics) {
    const int32_t classes = Order(a.udClass, b.udClass);
    // Without ordering the addresses of the classes decide, and the names and data aren't looked
    // at.
    if (!ordering) return classes;
    if (const int32_t names = a.udClass->Name().Compare(b.udClass->Name())) return names;
    UDClassInterface& manager = *gWiring.mi_UDClass;
    const TDImpPtr type = manager.ClassDataTD(*a.udClass), other = manager.ClassDataTD(*b.udClass).StrippedCopy();
    // The types are compared in one context, as their contexts would otherwise make them differ.
    // The change is made on a copy, which leaves the type of the second class alone.
    other.SetContextAll(manager.ClassContext(*a.udClass));
    if (type.CmpTD(other.Canonical(), kCmpGeneric | kCmpNames)) return classes;
    // The layouts are equal here, so the type of the first class describes both data.
    return CompareData(type, mode, a.data, b.data, ordering, flat, rawNumerics);
}

}  // namespace

DataComponentWiring& GetDataComponentWiring() { return gWiring; }

MgErr InitDataComponent(const DataComponentWiring& interfaces) {
    gWiring = interfaces;
    return CheckDataComponentInterfaces(gWiring);
}

MgErr CheckDataComponentInterfaces(const DataComponentWiring& interfaces) {
    MgErr err = kErrNone;
// The comma joins the warning and the error into one statement under the if. The check goes on
// after a missing field, so one call reports all of them.
#define REQUIRE(field) \
    if (!interfaces.field) DbgMsg(kDWarn) << #field " interface is required", err = kErrBadArg;
    REQUIRE(mi_UDClass)
    REQUIRE(mi_TypeDesc)
    REQUIRE(mi_MeasurementData)
    REQUIRE(mi_Ole)
    REQUIRE(mi_XMLData)
    REQUIRE(mi_remotePanelInterface)
    REQUIRE(mi_editorInterface)
#undef REQUIRE
    return err;
}

IDataComponent* GetDataComponent() { return &MGSingleton<DataComponentImpl>(); }

int32_t CompareClassInstValues(const TDImpPtr&, uint8_t mode, const void* a, const void* b, int32_t ordering, int32_t flat,
                               int32_t rawNumerics) {
    const UDClassInst *first = *static_cast<UDClassInst*const*>(a), *second = *static_cast<UDClassInst*const*>(b);
    UDClassInterface* const manager = gWiring.mi_UDClass;
    // The same instance, or two nulls, gives 0. A null against an instance is ordered by address,
    // before anything is dereferenced.
    if (first == second || !first || !second || !manager) return Order(first, second);
    if (manager->ClassContext(*first->udClass) == manager->ClassContext(*second->udClass))
        return manager->CompareInsts(*first, *second);
    return CompareAcrossContexts(*first, *second, mode, ordering, flat, rawNumerics);
}

int32_t CompareExtDataValues(const TDImpPtr& type, uint8_t, const void* a, const void* b, int32_t, int32_t flat, int32_t) {
    // Of the settings just flat is passed on; mode, ordering and rawNumerics have no effect on
    // external data.
    return GetTypeDescInterface()->CompareDataTDRExtData(type, a, b, flat);
}
