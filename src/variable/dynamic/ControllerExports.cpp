// Functions by which programs use controllers and their I/O variables.
#include "mgcore/QXExcept.h"
#include "qxrt/DynamicVariables.h"
#include "qxrt/Errors.h"
#include "variable/Status.h"
#include "variable/dynamic/DynamicRoutines.h"
#include "variable/dynamic/IOEngine.h"
#include "variable/dynamic/ObjectRefnums.h"

using namespace zd::variable;
using namespace zd::variable::dynamic;

namespace {

// view: answers the object's interface for the request, or null. The word of the request at errorAt is the address for
// the code.
template <class T, class View, class Work>
MgErr Run(const ObjectRefnums<T>& refnums, uint32_t refnum, View view, const uintptr_t* request, uint32_t errorAt,
          Work work) {
    const auto object = refnums.Find(refnum);
    // Without an object or a request nothing is written through the request, so these two codes
    // are seen only in the function's result.
    if (!object) return kErrNoObject;
    if (!request) return kErrBadArg;
    Status status;
    const MgErr thrown = TryMgErr([&] {
        if (auto* const able = view(*object.Get()))
            work(*able, &status);
        else
            status.SetError(kErrNotByVariable, kEngineComponent, QX_SOURCE_NAME, __LINE__);
    });
    // After an exception the program's code word isn't written either; the caller must look at the
    // result.
    if (thrown) return thrown;
    // The word at errorAt holds an address, and the code is stored there as well as returned. This
    // happens on success too, which replaces a code left by an earlier call.
    return **reinterpret_cast<int32_t* const*>(request + errorAt) = status.code;
}

// Looks the refnum up among the objects. One that isn't an I/O variable ends in kErrNotByVariable,
// without work being run.
template <class Work>
MgErr RunVariable(uint32_t refnum, const uintptr_t* request, uint32_t errorAt, Work work) {
    return Run(
        gObjects, refnum, [](IObject& object) { return object.AsIOVariable(); }, request, errorAt, work);
}
// The same for engines, whose refnums are kept in gEngines, apart from those of variables.
template <class Work>
MgErr RunEngine(uint32_t refnum, const uintptr_t* request, uint32_t errorAt, Work work) {
    return Run(
        gEngines, refnum, [](IEngine& engine) { return engine.AsIOVariableEngine(); }, request, errorAt, work);
}

// For words that hold the address of an argument. CodeAt is for words that are the argument;
// mixing them up would use a number as an address.
template <class T>
T* PointerAt(const uintptr_t* word) {
    return *reinterpret_cast<T* const*>(word);
}
// Keeps the low 32 bits of the word, read as a signed code.
int32_t CodeAt(const uintptr_t* word) {
    return static_cast<int32_t>(*word);
}

}  // namespace

// Word 0 is the address of the value to force, and word 1 the address for the code. As in the
// functions below, errorAt is the number of words that hold arguments, and must change along with
// them.
MgErr zd_variable_dynamic_IOVariable_Force(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunVariable(refnum, request, 1, [&](IIOVariable& variable, Status* status) {
        variable.Force(PointerAt<const QxVariant>(request), status);
    });
}
// There are no arguments, so word 0 is already the address for the code.
MgErr zd_variable_dynamic_IOVariable_Unforce(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunVariable(refnum, request, 0, [](IIOVariable& variable, Status* status) { variable.Unforce(status); });
}

MgErr zd_variable_dynamic_IOEngine_RefreshAutoPublished(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 0,
                     [](IIOVariableEngine& engine, Status* status) { engine.RefreshAutoPublished(status); });
}
MgErr zd_variable_dynamic_IOEngine_ClearForcing(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 0,
                     [](IIOVariableEngine& engine, Status* status) { engine.ClearForcing(status); });
}
MgErr zd_variable_dynamic_IOEngine_SetFault(uint32_t refnum, uint64_t, const uintptr_t* request) {
    // Word 0 is the fault code itself, word 1 the address of a flag byte, and word 2 the address
    // for the code of the result.
    return RunEngine(refnum, request, 2, [&](IIOVariableEngine& engine, Status* status) {
        // A null address for the flag counts as false.
        const auto* const flag = PointerAt<const uint8_t>(request + 1);
        engine.SetFault(CodeAt(request), flag && *flag, status);
    });
}
MgErr zd_variable_dynamic_IOEngine_ClearFault(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 1,
                     [&](IIOVariableEngine& engine, Status* status) { engine.ClearFault(CodeAt(request), status); });
}
MgErr zd_variable_dynamic_IOEngine_ClearAllFaults(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 0,
                     [](IIOVariableEngine& engine, Status* status) { engine.ClearAllFaults(status); });
}
MgErr zd_variable_dynamic_IOEngine_AddFaultConfig(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 1, [&](IIOVariableEngine& engine, Status* status) {
        // The address is handed on as it is, without a look at what lies there.
        engine.AddFaultConfig(PointerAt<const void>(request), status);
    });
}
MgErr zd_variable_dynamic_IOEngine_ClearFaultConfig(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 1, [&](IIOVariableEngine& engine, Status* status) {
        engine.ClearFaultConfig(CodeAt(request), status);
    });
}
MgErr zd_variable_dynamic_IOEngine_SyncToIOScan(uint32_t refnum, uint64_t, const uintptr_t* request) {
    // Passes the whole word, without the cut to 32 bits that CodeAt makes.
    return RunEngine(refnum, request, 1,
                     [&](IIOVariableEngine& engine, Status* status) { engine.SyncToIOScan(*request, status); });
}
MgErr zd_variable_dynamic_IOEngine_GetFaultListTimeCritical(uint32_t refnum, uint64_t, const uintptr_t* request) {
    return RunEngine(refnum, request, 2, [&](IIOVariableEngine& engine, Status* status) {
        // This is a copy of the caller's pointer. GetFaultList gets the address of the copy, so
        // the word in the request stays the same whatever happens to faults.
        auto faults = PointerAt<UPtr>(request);
        engine.GetFaultList(false, &faults, PointerAt<uint32_t>(request + 1), status);
    });
}
