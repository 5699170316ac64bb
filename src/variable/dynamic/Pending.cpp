// What needs the libraries of controllers: no engine and no variable there is belongs to one.
#include "qxrt/DynamicVariables.h"
#include "variable/dynamic/DynamicRoutines.h"
#include "variable/dynamic/ObjectRefnums.h"

using namespace zd::variable::dynamic;

template <class T>
static MgErr Refuse(const ObjectRefnums<T>& refnums, uint32_t refnum, int32_t* const* error) {
    if (!refnums.Find(refnum)) return kErrNoObject;
    return error ? **error = kNotSupportedByObject : kErrBadArg;
}
#define CONTROLLER_METHOD(name, refnums, errorAt)                                          \
    MgErr zd_variable_dynamic_##name(uint32_t refnum, uint64_t, int32_t* const* request) { \
        return Refuse(refnums, refnum, request ? request + (errorAt) : nullptr);           \
    }
CONTROLLER_METHODS(CONTROLLER_METHOD)
