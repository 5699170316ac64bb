// Compiled code calls the engine by numbers: a routine reference has the module's id in its high 16 bits and the index
// in the module's table in its low ones. An index, once given, keeps its routine for ever.
//
// A module is a table and a class, here one with two routines:
//
//     static const Routine kRoutines[] = {
//         /* 0 */ ROUTINE(First), MISSING(Second),
//     };
//     struct ExampleCallbacks final : CallbackModule_T<ExampleCallbacks, 99, 2> {
//         static constexpr const char* kName = "ExampleCallbacks";
//         using CallbackModule_T::CallbackModule_T;
//     };
//     ICallbackModule* GetExampleCallbacks() {
//         static ExampleCallbacks module(kRoutines);
//         return &module;
//     }
#pragma once
#include <cstdint>

namespace gencode {

using Routine = void (*)();

void CallToNonexistentRoutine();  // stands for every routine that there is not

#define ROUTINE(name) reinterpret_cast<gencode::Routine>(name)
// A routine that nobody has built yet. Who builds it writes ROUTINE here.
#define MISSING(name) gencode::CallToNonexistentRoutine

// The order of the virtual functions is fixed.
class ICallbackModule {
public:
    virtual int16_t GetModuleID() const = 0;
    virtual uint16_t GetRoutineCount() const = 0;
    virtual const char* GetModuleName() const = 0;
    virtual int32_t Reserved1() const { return 1; }
    virtual Routine GetRoutine(int16_t index) const = 0;  // null outside of the table
    virtual int32_t Reserved2() const { return 0; }
    virtual int32_t Reserved3() const { return -1; }
    virtual int32_t FindRoutine(Routine routine) const = 0;  // its first index, or -1
    // Routines have no names in this engine: -1.
    virtual int32_t FindRoutineByName(const char*) const { return -1; }
    virtual int32_t FindRoutineByNameInRange(const char*, int32_t, int32_t) const { return -1; }
    virtual ~ICallbackModule() = default;
};

template <class Module, int16_t id, int16_t count>
class CallbackModule_T : public ICallbackModule {
public:
    explicit CallbackModule_T(const Routine (&routines)[count]) : m_routines(routines) {}
    int16_t GetModuleID() const final { return id; }
    uint16_t GetRoutineCount() const final { return count; }
    const char* GetModuleName() const final { return Module::kName; }
    Routine GetRoutine(int16_t index) const final {
        return static_cast<uint16_t>(index) < count ? m_routines[index] : nullptr;
    }
    int32_t FindRoutine(Routine routine) const final {
        for (int32_t i = 0; i < count; i++)
            if (m_routines[i] == routine) return i;
        return -1;
    }

private:
    const Routine* m_routines;
};

}  // namespace gencode
