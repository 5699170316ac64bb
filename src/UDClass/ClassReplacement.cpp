#include "UDClass/ClassReplacement.h"

#include <atomic>

#include "UDClass/Above.h"
#include "UDClass/ClassDataVisitor.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/FlatClassData.h"
#include "UDClass/MutationHistory.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "execsys/DataSpace.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "typedesc/DSTM.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

// The same value, of the class that is there now. 7: there is none still.
static MgErr TakeUpPlaceholder(const UDClassInst& kept, UDClassInst** made) {
    const OMUDClass& placeholder = ClassOf(kept);
    OMUDClassRef udClass;
    if (const MgErr err = OMUDClassMgr::Get()->FindUDClassByName(placeholder.Name(), placeholder.Context(),
                                                                 IUDClassMgr::kLoaded, &udClass))
        return err;
    const LStrHandle bytes = GetPlaceholderFlatData(kept);
    if (!bytes) {
        SetToClassDefault(made, *udClass);
        return kErrNone;
    }
    MemInputBuf in((*bytes)->str, size_t((*bytes)->cnt));
    QXDataReader reader(&in, kRunningVersion, placeholder.Context(), GetSwappingEndianizer());
    const MgErr err = UnflattenUDClassData(reader, *udClass, made, 1);
    return err || !reader.BytesLeft() ? err : kErrPastEnd;
}

namespace {

class Replacement final : public ClassDataVisitor {
public:
    explicit Replacement(const OMUDClass& placeholder) : m_placeholder(placeholder) {}
    MgErr Result() const { return m_result; }

    void Replace(const TDImpPtr& type, void* data) {
        if (const MgErr err = VisitUDClassData(type, data, *this); err && !m_result) m_result = err;
    }

private:
    MgErr Visit(const TDImpPtr& type, UDClassInst** value, bool* descend) override {
        if (!*value || (*value)->udClass != &m_placeholder) {
            *descend = !IsDefaultDefault(*value);  // those are their classes'
            return kErrNone;
        }
        *descend = false;
        UDClassInst* made = nullptr;
        const MgErr err = TakeUpPlaceholder(**value, &made);
        const OMUDClassRef declared = FindClassOfType(type);
        const bool fits =
            err || !declared || made->udClass == declared.Get() || ClassOf(*made).IsDescendantOf(*declared);
        if (!fits) SetToClassDefault(&made, *declared);
        if (!err) std::swap(made, *value);
        ReleaseUDClassInst(&made);
        if (err && !m_result) m_result = err;
        return kErrNone;  // the others have their turn
    }
    bool ReplacesValues() const override { return true; }

    const OMUDClass& m_placeholder;
    MgErr m_result = kErrNone;
};

void ReplaceInDataSpace(const DataSpace& space, Replacement& replacement) {
    const DSTM* const types = space.Header()->typeMap;
    if (!types) return;
    for (const uint32_t table : {uint32_t{0}, DSTM::kSecondTable})
        for (uint32_t i = table ? 0 : 1; i < (table ? types->SecondCount() : types->Count()); i++) {
            const DSTMEntry& entry = types->Get(i | table);
            if (entry.flags & kDSNoDeflate || !entry.type) continue;  // what is there is another one's
            if (uint8_t* const value = space.Value(i | table)) replacement.Replace(entry.type, value);
        }
}

}  // namespace

MgErr FindAndReplaceDataForUDClass(const TDImpPtr& type, void* data, const OMUDClass& placeholder) {
    Replacement replacement(placeholder);
    replacement.Replace(type, data);
    return replacement.Result();
}

MgErr FindAndReplaceDataForUDClassInVI(VirtualInstrument& vi, const OMUDClass& placeholder) {
    Replacement replacement(placeholder);
    if (const DataSpace* const space = vi.Execution().DataBlock()) ReplaceInDataSpace(*space, replacement);
    for (int32_t i = 0; i < vi.FPData().GetCount(); i++)
        if (FPDCOData* const record = vi.FPData().GetDCORecord(i))
            for (const QXDataPtr* const value : {&record->operate, &record->defaultValue, &record->old})
                replacement.Replace(value->type, value->data);
    VisitValuesOfControls(
        vi, [](const TDImpPtr& type, void* data, void* its) { static_cast<Replacement*>(its)->Replace(type, data); },
        &replacement);
    RedrawClassObjects(vi, {});
    return replacement.Result();
}

// Other threads may just be reading the default: it gets new data, and the old ones stay as long as the class.
MgErr OMUDClass::TakeUpPlaceholders(const OMUDClass& placeholder) {
    if (m_kind != kRegular) return kErrNone;
    {
        const std::lock_guard hold(m_historyMutex);
        m_history.reset();  // the defaults in it are read anew
    }
    if (!ContainsPlaceholderData(m_dataTD, m_default->data)) return kErrNone;
    UDClassInst* fresh = m_default;
    if (const MgErr err = SeparateFromDefaultDefault(&fresh)) return err;
    const MgErr err = FindAndReplaceDataForUDClass(m_dataTD, fresh->data, placeholder);
    fresh->data = std::atomic_ref(m_default->data).exchange(fresh->data);
    m_formerDefaults.push_back(fresh);
    return err;
}
// Each pair has the data of the other one.
void OMUDClass::DropFormerDefaults() {
    for (; !m_formerDefaults.empty(); m_formerDefaults.pop_back()) {
        std::swap(m_default->data, m_formerDefaults.back()->data);
        DisposeUDClassInst(m_formerDefaults.back());
    }
}

static MgErr ReplaceEverywhere(const OMUDClass& placeholder, uint64_t context) {
    MgErr result = kErrNone;
    const auto note = [&](MgErr err) {
        if (!result) result = err;
    };
    const auto classes = OMUDClassMgr::Get()->GetClasses();
    for (const auto& one : *classes)
        if (placeholder.CountInsts()) note(static_cast<OMUDClass&>(*one).TakeUpPlaceholders(placeholder));
    if (placeholder.CountInsts())
        note(ForEachRegisteredParams(
            [](TDImpPtr& type, void* data, void* old) {
                return FindAndReplaceDataForUDClass(type, data, *static_cast<const OMUDClass*>(old));
            },
            const_cast<OMUDClass*>(&placeholder)));
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();)
        if (placeholder.CountInsts() && !IsVIInUse(*vi)) note(FindAndReplaceDataForUDClassInVI(*vi, placeholder));
    return result;
}
void ReplaceAllClassData() {
    for (const auto& [placeholder, context] : OMUDClassMgr::Get()->TakeReplaced())
        if (const MgErr err = ReplaceEverywhere(*placeholder, context))
            DbgMsg(kDWarn) << "not all values of " << placeholder->Identity() << " could be taken up: " << err;
}
