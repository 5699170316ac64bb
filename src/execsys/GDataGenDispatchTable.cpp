// The functions for elements of collections whose type has routines of its own in compiled code.
#include <iterator>
#include <new>

#include "execsys/CodeRegistry.h"
#include "execsys/TypeSignature.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/Above.h"
#include "tdcore/GDataDispatchTable.h"

namespace {

// Uses the type's own routine for each function where there is one, and otherwise does the same as for every type.
class GDataGenDispatchTable final : public GDataDispatchTable {
public:
    // given: the routines of the caller; null for those that have been loaded.
    GDataGenDispatchTable(const TDImpPtr& type, const void* const* given) : GDataDispatchTable(type) {
        // An entry that stays null sends its method to another routine or to the base class.
        for (int32_t i = 0; i < kRoutines; i++) {
            const std::string signature = RoutineSignature(static_cast<GeneratedRoutine>(i), type);
            // A routine missing from the caller's list is neither counted nor looked up, so the
            // destructor leaves it alone.
            if (given && !given[i]) continue;
            // Whether a usage was added is kept for each routine, so that the destructor takes
            // back no more than was added here.
            m_isCounted[i] = GetCodeRegistry().AddUsage(signature) != 0;
            const CodeBlock* const code = given || !m_isCounted[i] ? nullptr : GetCodeRegistry().GetCode(signature);
            m_routines[i] = given ? given[i] : code ? code->Entry() : nullptr;
        }
    }
    ~GDataGenDispatchTable() override {
        for (int32_t i = 0; i < kRoutines; i++)
            if (m_isCounted[i])
                GetCodeRegistry().RemoveUsage(RoutineSignature(static_cast<GeneratedRoutine>(i), Type()));
    }

    MgErr NewData(GData* data) override {
        // A null pointer and an element that exists already are left to the general way; the
        // routines below only see an empty place.
        if (!data || *data) return GDataDispatchTable::NewData(data);
        if (const auto make = Routine<MgErr(GData*)>(kNewElement)) return make(data);
        // Without a routine that makes elements, a cleared block is allocated and the reset
        // routine prepares it.
        const auto reset = Routine<MgErr(void*)>(kResetElement);
        if (!reset) return GDataDispatchTable::NewData(data);
        *data = DSNewPClr(Type().DataSize());
        return *data ? reset(*data) : MgErr{kErrNoMemory};
    }
    MgErr ResetData(void* data) override {
        const auto reset = Routine<MgErr(void*)>(kResetElement);
        return data && reset ? reset(data) : GDataDispatchTable::ResetData(data);
    }
    void DisposeData(GData* data) override {
        if (const auto dispose = Routine<void(GData*)>(kDisposeElement); dispose && data && *data)
            dispose(data);
        else
            GDataDispatchTable::DisposeData(data);
    }
    MgErr CopyData(const void* source, void* destination) override {
        const auto copy = Routine<MgErr(const void*, void*)>(kCopyElement);
        return copy && source && destination ? copy(source, destination)
                                             : GDataDispatchTable::CopyData(source, destination);
    }
    bool IsEqual(const void* a, const void* b) override {
        // A type with a comparison but no equality of its own is equal where Compare gives 0, so
        // -1 and 1 both mean unequal. The general way comes last.
        if (const auto equal = Routine<Comparison>(kEqualElements)) return equal(a, b) != 0;
        return m_routines[kCompareElements] ? !Compare(a, b) : GDataDispatchTable::IsEqual(a, b);
    }
    int32_t Compare(const void* a, const void* b) override {
        const auto compare = Routine<Comparison>(kCompareElements);
        return compare ? compare(a, b) : GDataDispatchTable::Compare(a, b);
    }
    bool LessThan(const void* a, const void* b) override {
        const auto less = Routine<Comparison>(kElementIsLess);
        // Compare falls back by itself, so this also works without any routine: -1 gives true, 0
        // and 1 give false.
        return less ? less(a, b) != 0 : Compare(a, b) < 0;
    }

private:
    static constexpr int32_t kRoutines = kElementIsLess + 1;
    using Comparison = int32_t(const void*, const void*);
    // Nothing checks F against the routine; each caller has to name the signature that belongs to
    // the number.
    template <class F>
    F* Routine(GeneratedRoutine routine) const {
        return reinterpret_cast<F*>(const_cast<void*>(m_routines[routine]));
    }
    const void* m_routines[kRoutines] = {};
    bool m_isCounted[kRoutines] = {};
};

}  // namespace

// The list, when given, needs an entry for each of the kRoutines numbers, null or not. The result
// is null when there is no memory for the table.
GDataDispatchTable* NewGDataDispatchTable(const TDImpPtr& type, const void* operations) {
    return new (std::nothrow) GDataGenDispatchTable(type, static_cast<const void* const*>(operations));
}
