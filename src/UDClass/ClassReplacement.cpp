/*
 * Moves values from a former class object to the class that is now loaded under the same name.
 * ReplaceAllClassData takes the list of replaced classes from the manager, and ReplaceEverywhere
 * searches class defaults, registered parameters and VIs for their values. These places share one
 * visitor, Replacement, which builds a new value with TakeUp and swaps it in for the old one. The
 * instance count of the former class tells when the search can stop early. VIs in use are put off:
 * the manager keeps the class, and a cleanup proc starts the replacement again after the run.
 */
#include "UDClass/ClassReplacement.h"

#include <atomic>

#include "UDClass/Above.h"
#include "UDClass/ClassDataVisitor.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/FlatClassData.h"
#include "UDClass/MutationHistory.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "vi/FPDCODataInterface.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

// Takes over the data of each class that is still among the parents, converted as its history says. Data of the current
// version stay as they are.
static MgErr TakeUpLevels(const UDClassInst& kept, OMUDClass& udClass, UDClassInst** made) {
    // Starts from the present defaults, so a level that is gone, or for which ChangedLevel answers
    // null, needs no work. For a former class C below B the loop visits C and then B; the data of
    // B are dropped if today's C no longer descends from B.
    SetToClassDefault(made, udClass);
    for (const OMUDClass* before = &ClassOf(kept); !before->IsRoot(); before = before->GetParentClass()) {
        OMUDClassRef now;
        OMUDClassMgr::Get()->FindUDClassByName(before->Name(), before->Context(), IUDClassMgr::kLoaded, &now);
        const bool isThere = now && now->LevelIndex() >= 0 && (now.Get() == &udClass || udClass.IsDescendantOf(*now));
        const void* const level = isThere ? ChangedLevel(*before, kept) : nullptr;
        if (!level) continue;
        // The new value may still be the class's shared default, so it needs data of its own
        // before anything is written into it.
        if (const MgErr err = SeparateFromDefaultDefault(made)) return err;
        // The offset comes from the parent but is used in the data of a lower class. This relies
        // on a level lying at the same place in the data of all descendants.
        void* const to = ValueAt((*made)->data, size_t(now->LevelOffset()));
        // CmpTD answers zero for equal types. The data can then be copied directly, even if the
        // version numbers differ.
        if (!before->LevelTD().CmpTD(now->LevelTD())) {
            if (const MgErr err = now->LevelTD().CopyData(level, to, 0, now->Context())) return err;
            continue;
        }
        // A changed type needs the history record of the version that wrote the data. The record's
        // type must also equal the type of these data, since the conversion goes by the record;
        // otherwise the level is refused with kErrOlderClassData.
        const auto history = now->GetHistory();
        const MutationRecord* const record = history ? history->Find(0, before->Version()) : nullptr;
        if (!record || record->type.CmpTD(before->LevelTD())) return kErrOlderClassData;
        if (const MgErr err = history->MutateToPresent(*record, level, now->LevelTD(), to)) return err;
    }
    return kErrNone;
}

// Makes the same value for the class that is in memory now. 7: there is still none.
static MgErr TakeUp(const UDClassInst& kept, UDClassInst** made) {
    const OMUDClass& former = ClassOf(kept);
    OMUDClassRef udClass;
    if (const MgErr err =
            OMUDClassMgr::Get()->FindUDClassByName(former.Name(), former.Context(), IUDClassMgr::kLoaded, &udClass))
        return err;
    // A real class is converted level by level. A placeholder has just the saved bytes, which are
    // unflattened below; without bytes the value becomes the class's default.
    if (!former.IsPlaceholder()) return TakeUpLevels(kept, *udClass, made);
    const LStrHandle bytes = GetPlaceholderFlatData(kept);
    if (!bytes) {
        SetToClassDefault(made, *udClass);
        return kErrNone;
    }
    MemInputBuf in((*bytes)->str, size_t((*bytes)->cnt));
    QXDataReader reader(&in, kRunningVersion, former.Context(), GetSwappingEndianizer());
    const MgErr err = UnflattenUDClassData(reader, *udClass, made, 1);
    // Bytes left over mean that the data and the class don't match, so this is an error even if
    // unflattening gave none.
    return err || !reader.BytesLeft() ? err : kErrPastEnd;
}

namespace {

class Replacement final : public ClassDataVisitor {
public:
    explicit Replacement(const OMUDClass& former) : m_former(former) {}
    MgErr result = kErrNone;

private:
    // Whether to descend is decided after the swap, so the data of a new value are searched for
    // the former class too. The first error stays in result; later ones don't overwrite it.
    MgErr Visit(const TDImpPtr& type, UDClassInst** value, bool* descend) override {
        if (*value && (*value)->udClass == &m_former)
            // Continues with the other values after an error.
            if (const MgErr err = Replace(type, value); !result) result = err;
        // Defaults belong to their classes, and are replaced there.
        *descend = !IsDefaultDefault(*value);
        return kErrNone;
    }
    // Builds the new value beside the old one and swaps last, so an error leaves the old value in
    // place. What is released at the end is the old value after success, and the unfinished one
    // after an error.
    MgErr Replace(const TDImpPtr& type, UDClassInst** value) const {
        UDClassInst* made = nullptr;
        const MgErr err = TakeUp(**value, &made);
        const OMUDClassRef declared = FindClassOfType(type);
        // A place declared for class B can't hold a value whose class no longer descends from B;
        // such a value becomes B's default. The error is tested first because made may still be
        // null after one.
        const bool fits =
            err || !declared || made->udClass == declared.Get() || ClassOf(*made).IsDescendantOf(*declared);
        if (!fits) SetToClassDefault(&made, *declared);
        if (!err) std::swap(made, *value);
        ReleaseUDClassInst(&made);
        return err;
    }
    bool ReplacesValues() const override { return true; }

    const OMUDClass& m_former;
};

// Doesn't descend, since the whole value is exchanged for its type's default and the values inside
// it go with it.
class Reset final : public ClassDataVisitor {
    MgErr Visit(const TDImpPtr& type, UDClassInst** value, bool* descend) override {
        *descend = false;
        return type.ResetToDefaultData(value);
    }
    bool ReplacesValues() const override { return true; }
};

class Count final : public ClassDataVisitor {
public:
    explicit Count(const OMUDClass* udClass) : m_class(udClass) {}
    uint32_t count = 0;

private:
    MgErr Visit(const TDImpPtr&, UDClassInst** value, bool* descend) override {
        // Without a class, null values count as well; with one, they don't. A counted value isn't
        // entered, so a value of the class inside another value of the same class isn't counted
        // again.
        const bool counts = !m_class || (*value && (*value)->udClass == m_class);
        count += counts;
        *descend = !counts && !IsDefaultDefault(*value);
        return kErrNone;
    }
    const OMUDClass* const m_class;
};

// Visits the values in the VI's data space and on its panel. Answers the first error.
MgErr VisitUDClassDataInVI(VirtualInstrument& vi, ClassDataVisitor& visitor) {
    struct Walk {
        ClassDataVisitor& visitor;
        MgErr result = kErrNone;
        void Visit(const TDImpPtr& type, void* data) {
            if (const MgErr err = VisitUDClassData(type, data, visitor); !result) result = err;
        }
    } walk{visitor};
    const DataSpace* const space = vi.Execution().DataBlock();
    const DSTM* const types = space ? space->Header()->typeMap : nullptr;
    // The first table begins at index 1, the second at 0 with kSecondTable set in the index: its
    // entry 3 is asked for as 3 | kSecondTable. Without a data space types is null, and nothing is
    // visited here.
    for (const uint32_t table : {uint32_t{0}, DSTM::kSecondTable})
        for (uint32_t i = table ? 0 : 1; types && i < (table ? types->SecondCount() : types->Count()); i++) {
            const DSTMEntry& entry = types->Get(i | table);
            if (entry.flags & kDSNoDeflate || !entry.type) continue;  // the value belongs to another entry
            if (uint8_t* const value = space->Value(i | table)) walk.Visit(entry.type, value);
        }
    for (int32_t i = 0; i < vi.FPData().GetCount(); i++)
        if (FPDCOData* const record = vi.FPData().GetDCORecord(i))
            for (const QXDataPtr* const value : {&record->operate, &record->defaultValue, &record->old})
                walk.Visit(value->type, value->data);
    // Captures nothing and gets the walk through the untyped argument, so the controls report into
    // the same result as the places above.
    const ControlValueVisit visit = [](const TDImpPtr& type, void* data, void* its) {
        static_cast<Walk*>(its)->Visit(type, data);
    };
    VisitValuesOfControls(vi, visit, &walk);
    VisitStatesOfControls(vi, visit, &walk);
    return walk.result;
}

}  // namespace

MgErr FindAndReplaceDataForUDClass(const TDImpPtr& type, void* data, const OMUDClass& former) {
    Replacement replacement(former);
    const MgErr err = VisitUDClassData(type, data, replacement);
    // Replacement's Visit returns no errors, so err can come from the walk alone. A failed
    // replacement takes precedence over it.
    return replacement.result ? replacement.result : err;
}
MgErr FindAndReplaceDataForUDClassInVI(VirtualInstrument& vi, const OMUDClass& former) {
    Replacement replacement(former);
    const MgErr err = VisitUDClassDataInVI(vi, replacement);
    RedrawClassObjects(vi);
    return replacement.result ? replacement.result : err;
}
uint32_t CountUDClassData(const TDImpPtr& type, void* data, const OMUDClass* udClass) {
    Count all(udClass);
    VisitUDClassData(type, data, all);
    return all.count;
}
uint32_t CountUDClassDataInVI(VirtualInstrument& vi, const OMUDClass* udClass) {
    Count all(udClass);
    VisitUDClassDataInVI(vi, all);
    return all.count;
}
MgErr ResetUDClassDataInVI(VirtualInstrument& vi) {
    Reset reset;
    const MgErr err = VisitUDClassDataInVI(vi, reset);
    RedrawClassObjects(vi);
    return err;
}

// Other threads may be reading the default: it gets new data, and the old ones stay as long as the class.
MgErr OMUDClass::TakeUpFormer(const OMUDClass& former) {
    if (m_kind != kRegular) return kErrNone;
    {
        const std::lock_guard hold(m_historyMutex);
        m_history.reset();  // the defaults in the history are read again
    }
    if (!CountUDClassData(m_dataTD, m_default->data, &former)) return kErrNone;
    // The copy is converted where no other thread sees it, and a single atomic exchange then makes
    // it the default. This happens after an error too, so the values that could be replaced are
    // taken up anyway.
    UDClassInst* fresh = m_default;
    if (const MgErr err = SeparateFromDefaultDefault(&fresh)) return err;
    const MgErr err = FindAndReplaceDataForUDClass(m_dataTD, fresh->data, former);
    fresh->data = std::atomic_ref(m_default->data).exchange(fresh->data);
    m_formerDefaults.push_back(fresh);
    return err;
}
// Each pair holds the other one's data.
void OMUDClass::DropFormerDefaults() {
    // Undoes the exchanges from the last to the first. After two of them the default holds data C,
    // the second instance B and the first A. The swaps bring back B and then A, so C and B are
    // disposed with the instances they were made for.
    for (; !m_formerDefaults.empty(); m_formerDefaults.pop_back()) {
        std::swap(m_default->data, m_formerDefaults.back()->data);
        DisposeUDClassInst(m_formerDefaults.back());
    }
}

// Replaces the values of a running program when it has ended.
static void ReplaceAfterRun(VirtualInstrument& vi) {
    // The cleanup proc replaces nothing itself but posts an event, so the work comes later. By
    // then the manager or the VI may be gone, hence the tests; IsValidVI must come before the
    // pointer is used as a VI.
    const CleanupProc ended = [](void* its) {
        const UserProc again = [](uint64_t argument, uint64_t, uint64_t, uint64_t) {
            auto* const master = reinterpret_cast<VirtualInstrument*>(argument);
            if (!OMUDClassMgr::Get()) return;
            if (IsValidVI(master) && IsVIInUse(*master)) return ReplaceAfterRun(*master);  // the program runs again
            OMUDClassMgr::Get()->ReplaceKeptByRuns();
            ReplaceAllClassData();
        };
        PostUserProcEvent(again, reinterpret_cast<uintptr_t>(its), 0, 0, 0, true);
    };
    SetCleanupProcForVI(&vi, ended, &vi, kCleanOnIdle);
}

static MgErr ReplaceEverywhere(const OMUDClassMgr::Replaced& replaced) {
    const OMUDClass& former = *replaced.former;
    MgErr result = kErrNone;
    const auto note = [&](MgErr err) {
        if (!result) result = err;
    };
    const auto classes = OMUDClassMgr::Get()->GetClasses();
    // The count is asked again for each class, so the loop does no more work once the last value
    // is replaced.
    for (const auto& one : *classes)
        if (former.CountInsts()) note(static_cast<OMUDClass&>(*one).TakeUpFormer(former));
    if (former.CountInsts())
        note(ForEachRegisteredParams(
            [](TDImpPtr& type, void* data, void* old) {
                return FindAndReplaceDataForUDClass(type, data, *static_cast<const OMUDClass*>(old));
            },
            const_cast<OMUDClass*>(&former)));
    std::vector<VirtualInstrument*> running;
    for (TestSetIterator all(replaced.context); VirtualInstrument* const vi = all.Next();) {
        // Without instances of the former class there is nothing left to find, in running VIs or
        // on the clipboard either.
        if (!former.CountInsts()) return result;
        if (IsVIInUse(*vi))
            running.push_back(vi);
        else
            note(FindAndReplaceDataForUDClassInVI(*vi, former));
    }
    std::vector<VirtualInstrument*> clipboard;
    ListSpecialVIs(replaced.context, &clipboard);
    for (VirtualInstrument* const vi : clipboard) note(FindAndReplaceDataForUDClassInVI(*vi, former));
    // Values may remain in the running VIs. The end of one VI starts a new pass, in which VIs
    // still in use are put off again.
    if (running.empty() || !former.CountInsts()) return result;
    for (VirtualInstrument* const vi : running) ReplaceAfterRun(*vi);
    OMUDClassMgr::Get()->KeepForRuns(replaced);
    return result;
}
void ReplaceAllClassData() {
    // An error with one class is logged, and the next class still gets its turn.
    for (const OMUDClassMgr::Replaced& replaced : OMUDClassMgr::Get()->TakeReplaced())
        if (const MgErr err = TryMgErr([&] { return ReplaceEverywhere(replaced); }))
            DbgMsg(kDWarn) << "not all values of " << replaced.former->Identity() << " could be taken up: " << err;
}
