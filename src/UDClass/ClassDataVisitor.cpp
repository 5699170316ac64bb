/*
 * Walks through a value along its type, and shows each class value it meets to a visitor.
 * VisitUDClassData is the centre: clusters, arrays, variants, sets and maps lead back to it for
 * their parts, and so does the data inside a class value, unless the visitor declines to descend.
 * The first error ends the walk and is the answer, so a visitor can also use one to stop early.
 * The last two functions are such visitors: one separates values from shared defaults, the other
 * searches for placeholders.
 */
#include "UDClass/ClassDataVisitor.h"

#include <algorithm>
#include <vector>

#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "qxrt/Errors.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDContainer.h"

// The first element is asked for only if there are any; element i lies i strides after it. With a
// stride of 8, the third one is at 16.
static MgErr VisitArray(const TDImpPtr& type, void* data, ClassDataVisitor& visitor) {
    const QXDataPtr array{type, data};
    const int64_t count = array.ArrayElementCount();
    const QXArrayDataPtr first = count ? array.ArrayElementPtr() : QXArrayDataPtr();
    for (int64_t i = 0; first.data && i < count; i++)
        if (const MgErr err = VisitUDClassData(first.type, ValueAt(first.data, size_t(i * first.stride)), visitor))
            return err;
    return kErrNone;
}

// The variant only learns whether to go on, so the error is kept in the visitor object and read
// afterwards. A null variant counts as empty.
static MgErr VisitVariant(const QxVariant* variant, ClassDataVisitor& visitor) {
    struct Contents final : IQxVariantVisitor {
        explicit Contents(ClassDataVisitor& its) : visitor(its) {}
        int32_t Visit(const TDImpPtr& type, const void* data) override {
            constexpr int32_t kGoOn = 1, kStop = 2;
            result = VisitUDClassData(type, const_cast<void*>(data), visitor);
            return result ? kStop : kGoOn;
        }
        ClassDataVisitor& visitor;
        MgErr result = kErrNone;
    } contents(visitor);
    if (variant) variant->Visit(&contents);
    return contents.result;
}

namespace {

// Lets sets and maps apply the walk to their elements. It holds the type and the visitor by
// reference, and mustn't outlive them.
class Converter final : public GDataConverter {
public:
    Converter(const TDImpPtr& type, ClassDataVisitor& visitor) : m_type(type), m_visitor(visitor) {}
    MgErr Convert(void* data) override { return VisitUDClassData(m_type, data, m_visitor); }
    bool IsNeeded() const { return m_type.ContainsVariantOrClass() || m_type.IsUDClassInst(); }

private:
    const TDImpPtr& m_type;
    ClassDataVisitor& m_visitor;
};

}  // namespace

MgErr VisitUDClassData(const TDImpPtr& type, void* data, ClassDataVisitor& visitor) {
    // Leaves out whole branches that can hold no class value, so big arrays of plain numbers cost
    // nothing. Variants have to be looked into, since their type doesn't tell what they contain.
    if (!data || !type.ShapeCode() || !(type.ContainsVariantOrClass() || type.IsUDClassInst())) return kErrNone;
    switch (type.TypeCode()) {
        case kTCRefnum: {
            if (!type.IsUDClassInst()) return kErrNone;
            auto* const value = static_cast<UDClassInst**>(data);
            bool descend = true;
            if (const MgErr err = visitor.Visit(type, value, &descend)) return err;
            // Reads the variable again, as the visitor may have replaced or emptied it. The data
            // of a placeholder isn't walked.
            if (!descend || !*value || (*value)->udClass->IsPlaceholder()) return kErrNone;
            return VisitUDClassData(ClassOf(**value).DataTD(), (*value)->data, visitor);
        }
        case kTCCluster:
            for (uint32_t i = 0; i < type.NumElts(); i++)
                if (const MgErr err = VisitUDClassData(GetEltTDR(type, i), ValueAt(data, type.EltOffset(i)), visitor))
                    return err;
            return kErrNone;
        case kTCVariant:
            return VisitVariant(Load<const QxVariant*>(data), visitor);
        case kTCArray:
            return VisitArray(type, data, visitor);
        case kTCSet: {
            auto* const set = Load<GSet*>(data);
            if (!set) return kErrNone;
            Converter elements(GetEltTDRFromContainer(type), visitor);
            bool isLess = false;
            // A replaced element may sort differently, so the set itself has to carry out the
            // change.
            if (visitor.ReplacesValues()) return set->Transform(elements, &isLess);
            // A separated value is equal to the old one: the order of the set stays.
            return ForEachGElement(*set, [&](GIterator at) {
                return elements.Convert(const_cast<void*>(set->IterElement(at)));
            });
        }
        case kTCMap: {
            auto* const map = Load<GMap*>(data);
            if (!map) return kErrNone;
            Converter keys(GetEltTDR(type, 0), visitor), values(GetEltTDR(type, 1), visitor);
            // Keys that can't contain class values get no converter, and stay as they are.
            if (visitor.ReplacesValues()) return map->Transform(keys.IsNeeded() ? &keys : nullptr, &values, nullptr);
            return ForEachGElement(*map, [&](GIterator at) {
                const MgErr err = keys.Convert(const_cast<void*>(map->IterKey(at)));
                return err ? err : values.Convert(map->IterValue(at));
            });
        }
        default:
            return kErrNone;
    }
}

MgErr SeparateClassData(const TDImpPtr& type, void* data) {
    struct Separate final : ClassDataVisitor {
        MgErr Visit(const TDImpPtr&, UDClassInst** value, bool* descend) override {
            *descend = false;  // the values inside are separated when somebody writes to them
            return SeparateFromDefaultDefault(value);
        }
    } separate;
    return VisitUDClassData(type, data, separate);
}

// The visitor answers kErrCancelled when it finds a placeholder, which ends the walk; here that
// means true. Without a class manager the answer is false.
bool ContainsPlaceholderData(const TDImpPtr& type, const void* data) {
    struct Find final : ClassDataVisitor {
        MgErr Visit(const TDImpPtr&, UDClassInst** value, bool* descend) override {
            if (!*value) return kErrNone;
            // If the default of A contains that of B, and B's contains A's, the walk comes to A a
            // second time, finds it in the list and doesn't descend again. Other values aren't
            // listed.
            if (IsDefaultDefault(*value)) {  // the defaults of two classes may contain each other
                *descend = std::find(defaults.begin(), defaults.end(), *value) == defaults.end();
                if (*descend) defaults.push_back(*value);
            }
            return (*value)->udClass->IsPlaceholder() ? kErrCancelled : MgErr{kErrNone};
        }
        std::vector<const UDClassInst*> defaults;
    } find;
    return OMUDClassMgr::Get() && VisitUDClassData(type, const_cast<void*>(data), find) == kErrCancelled;
}
