// Asks people which terminals of an interface's method belong together. The dialog is a program of the installation,
// which changes the method through its reference.
#include "abilities/Ability.h"
#include "abilities/InterfaceLinkObj.h"
#include "context/QXContext.h"
#include "heapobjs/Above.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Files.h"
#include "server/CallVI.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/ObjectClasses.h"
#include "undo/SignatureBackup.h"
#include "undo/Transactions.h"
#include "vi/VIDisposal.h"
#include "vi/VIKinds.h"

MgErr ConfigureMethodSignature(VIRef& ref, MethodRequest&) {
    constexpr int32_t kLookChange = 15;
    if (!ref.VI() || !ref.VI()->IsMethodVI()) return kErrNoMethod;
    auto& vi = static_cast<MethodVI&>(*ref.VI());
    if (const MgErr err = EnsurePanel(vi)) return err;
    PathRef program;
    if (FResDir(&program)) return kErrNoMemory;
    program.Append("plugins").Append("xinterface").Append("methedit.vpk").Append("Call Configure Method Dialog.vi");
    uint32_t method = 0;
    if (const MgErr err = GetRefOfVI(&vi, nullptr, &method)) return err;

    std::vector<std::string> usual;  // terminals that all methods have
    if (const QXLibrary* const library = GetOwningLibrary(vi); library && library->IsKindOf(kXInterfaceLink))
        for (const AbilityParam& param : GAbility(kXCtlMethod).GetSignature()) usual.push_back(param.name);
    QXLocalValue skipped(MakeArrayTD(1, GetStringTDR()).Canonical());
    if (const MgErr err = GiveTexts(skipped, usual)) return err;
    uint8_t isCancelled = 0;
    VICallParams params;
    params.Input("Skip Params", skipped.type, skipped.data);
    params.Input("MethVI Refnum", QXObjClassType(QXObjClassTableIndex(int32_t(ref.serverClass))), &method);
    params.Output("Canceled", GetBooleanTDR(), &isCancelled);

    const VIHold hold(vi);
    BeginTransaction(&vi, kLookChange, nullptr, kSingle);
    BkUpSignature(vi);
    const QXContext* const context = QXContext::FindByName("ZD.QX.Editor");
    const uint32_t application = context ? QXContextGetThisAppRefnum(context->GetNumber()) : UINT32_MAX;
    const MgErr err = TryMgErr([&] { return CallVIByPath(AutoPath(program), 0, params, application); });
    if (err || isCancelled)
        AbortTransaction(&vi);
    else
        EndTransaction(&vi);
    return err;
}
