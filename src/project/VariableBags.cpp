// The settings of shared variables in the property bags of items.
#include "libraries/ProjectDataItem.h"
#include "project/ComObject.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectModel.h"
#include "qxrt/Variables.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/ExportCalls.h"
#include "wuq_shared/InterfaceRef.h"

using namespace zd::variable;

// Finds the element behind a bag and runs the work on it within dynamic::Try, whose result becomes
// the error code. Without an element the work doesn't run and the result is kErrBadArg.
template <class Work>
static MgErr With(void* bag, Work work) {
    // A cast from void* adjusts nothing, so callers have to pass exactly an IUnknown pointer.
    auto* const object = static_cast<IUnknown*>(bag);
    const InterfaceRef its(object ? QueryFor<IqxProjectPropertyBag>(object, kIqxProjectPropertyBagId) : nullptr);
    const CProjectDataItem::Ref element = GetElementOfPropertyBag(its.Get());
    return element ? dynamic::Try([&](Status*) { work(*element); }) : MgErr{kErrBadArg};
}

MgErr zd_variable_PropertyBagToVariable(void* bag, uint32_t* variable) {
    // The number is written just when the whole conversion succeeds; on an error the caller's
    // variable keeps its value.
    return With(bag, [=](const CProjectDataItem& its) {
        *variable = VariableManager::Instance().Register(PropertyBagToVariable(its));
    });
}
MgErr zd_variable_VariableToPropertyBag(uint32_t variable, void* bag, const uint32_t*, uint32_t) {
    // The last two arguments of the call are ignored.
    return With(bag, [=](CProjectDataItem& its) {
        VariableToPropertyBag(*VariableManager::Instance().GetVariable(variable), &its);
    });
}
MgErr zd_variable_MutatePropertyBag(void* bag, uint32_t version) {
    return With(bag, [=](CProjectDataItem& its) { MutatePropertyBag(&its, version); });
}
