#include "UDClass/ClassDataVisitor.h"

#include "UDClass/UDClassInst.h"
#include "qxrt/Variant.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"

static MgErr VisitArray(const TDImpPtr& type, void* data, ClassDataVisitor& visitor) {
    const QXDataPtr array{type, data};
    const int64_t count = array.ArrayElementCount();
    const QXArrayDataPtr first = count ? array.ArrayElementPtr() : QXArrayDataPtr();
    for (int64_t i = 0; first.data && i < count; i++)
        if (const MgErr err = VisitUDClassData(first.type, ValueAt(first.data, size_t(i * first.stride)), visitor))
            return err;
    return kErrNone;
}

MgErr VisitUDClassData(const TDImpPtr& type, void* data, ClassDataVisitor& visitor) {
    if (!data || !type.ShapeCode() || !(type.ContainsVariantOrClass() || type.IsUDClassInst())) return kErrNone;
    switch (type.TypeCode()) {
        case kTCRefnum: {
            if (!type.IsUDClassInst()) return kErrNone;
            auto* const value = static_cast<UDClassInst**>(data);
            bool descend = true;
            if (const MgErr err = visitor.Visit(type, value, &descend)) return err;
            if (!descend || !*value || (*value)->udClass->IsPlaceholder()) return kErrNone;
            return VisitUDClassData(ClassOf(**value).DataTD(), (*value)->data, visitor);
        }
        case kTCCluster:
            for (uint32_t i = 0; i < type.NumElts(); i++)
                if (const MgErr err = VisitUDClassData(GetEltTDR(type, i), ValueAt(data, type.EltOffset(i)), visitor))
                    return err;
            return kErrNone;
        case kTCVariant: {
            const auto* const variant = Load<const QxVariant*>(data);
            return variant ? VisitUDClassData(*QxVariantGetType(variant), QxVariantGetDataPtr(variant), visitor)
                           : MgErr{kErrNone};
        }
        case kTCArray:
            return VisitArray(type, data, visitor);
        case kTCSet: {
            const auto* const set = Load<const GSet*>(data);
            if (!set) return kErrNone;
            const TDImpPtr& element = GetEltTDRFromContainer(type);
            return ForEachGElement(*set, [&](GIterator at) {  // a value is the same one with memory of its own
                return VisitUDClassData(element, const_cast<void*>(set->IterElement(at)), visitor);
            });
        }
        case kTCMap: {
            const auto* const map = Load<const GMap*>(data);
            if (!map) return kErrNone;
            return ForEachGElement(*map, [&](GIterator at) {
                const MgErr err = VisitUDClassData(GetEltTDR(type, 0), const_cast<void*>(map->IterKey(at)), visitor);
                return err ? err : VisitUDClassData(GetEltTDR(type, 1), map->IterValue(at), visitor);
            });
        }
        default:
            return kErrNone;
    }
}

MgErr SeparateClassData(const TDImpPtr& type, void* data) {
    struct Separate final : ClassDataVisitor {
        MgErr Visit(const TDImpPtr&, UDClassInst** value, bool*) override { return SeparateFromDefaultDefault(value); }
    } separate;
    return VisitUDClassData(type, data, separate);
}

bool ContainsPlaceholderData(const TDImpPtr& type, const void* data) {
    constexpr MgErr kFound = 43;
    struct Find final : ClassDataVisitor {
        MgErr Visit(const TDImpPtr&, UDClassInst** value, bool*) override {
            return *value && (*value)->udClass->IsPlaceholder() ? kFound : MgErr{kErrNone};
        }
    } find;
    return VisitUDClassData(type, const_cast<void*>(data), find) == kFound;
}
