/*
 * Hands other components one shared object without state that finds the handle variable behind an
 * array interface and logs the interfaces that have none.
 */
#include "InterfaceToData/IQXInterfaceToDataImplInterface.h"

#include "InterfaceToData/ArrayInterface.h"
#include "mgcore/DebugStream.h"

namespace {

class CQXInterfaceToDataImplInterface final : public IQXInterfaceToDataImplInterface {
public:
    MgErr GetUHandleFromQXArrayHack(IQXArray* array, UHandle** handle) override {
        if (!array || !handle) return kErrBadArg;
        const HResult result = FindArrayHandle(array, handle);
        if (result < 0) DbgMsg(kDWarnInternal) << "GetUHandleFromQXArrayHack : qxArray was not a CQXArray";
        return HResultToMgErr(result);
    }
};

}  // namespace

IQXInterfaceToDataImplInterface* GetInterfaceToDataImplInterface() {
    // Built on the first call and kept until the program ends, so callers never release it.
    static CQXInterfaceToDataImplInterface object;
    return &object;
}
