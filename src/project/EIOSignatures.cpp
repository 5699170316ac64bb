/*
 * Computes two texts for FPGA builds: one strings together the settings of a build, the other is
 * the hexadecimal digest of a VI and its callees. GetBuildSpecSignatureText reads the settings
 * from a property bag in the order of a table. ComputeVISignature gets the digest by path or,
 * failing that, from the loaded VI, and stores it in the item's properties. The remaining
 * functions adapt these two to callers that have an interface pointer or a refnum, and turn the
 * result into the string type and error code that the caller expects.
 */
#include "project/EIOSignatures.h"

#include "InterfaceToData/QXDataInterface.h"
#include "linker/LinkIdentity.h"
#include "linker/VISignatures.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectRefs.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "qxrt/Projects.h"

namespace {

struct BuildSetting {
    enum Kind { kText, kSwitch, kNumber } kind;
    const wchar_t* name;
    const char* standard;  // the value of a missing text; the characters behind a number
};
// Bitfiles contain the text made of these names: never change their order or spelling.
constexpr BuildSetting kBuildSettings[] = {
    {BuildSetting::kText, L"BuildSpecDecription", ""},
    {BuildSetting::kSwitch, L"AllowEnableRemoval", ""},
    {BuildSetting::kSwitch, L"RunWhenLoaded", ""},
    {BuildSetting::kNumber, L"Comp.Version.Major", "."},
    {BuildSetting::kNumber, L"Comp.Version.Minor", "."},
    {BuildSetting::kNumber, L"Comp.Version.Fix", "."},
    {BuildSetting::kNumber, L"Comp.Version.Build", ""},
    {BuildSetting::kText, L"Comp.Vivado.Strategy", "balanced"},
    {BuildSetting::kText, L"Comp.Vivado.OptDirective", "balanced"},
    {BuildSetting::kText, L"Comp.Vivado.PlaceDirective", "balanced"},
    {BuildSetting::kText, L"Comp.Vivado.PhysOptDirective", "balanced"},
    {BuildSetting::kText, L"Comp.Vivado.RouteDirective", "balanced"},
    {BuildSetting::kSwitch, L"Comp.Vivado.RunPowerOpt", ""},
    {BuildSetting::kSwitch, L"Comp.Vivado.EnableMultiThreading", ""},
    {BuildSetting::kText, L"Comp.Xilinx.DesignStrategy", "balanced"},
    {BuildSetting::kText, L"Comp.Xilinx.SynthGoal", "speed"},
    {BuildSetting::kText, L"Comp.Xilinx.SynthEffort", "normal"},
    {BuildSetting::kText, L"Comp.Xilinx.MapEffort", "default(noTiming)"},
    {BuildSetting::kText, L"Comp.Xilinx.ParEffort", "standard"},
    {BuildSetting::kText, L"Sim.TopLvlModelName", ""},
    {BuildSetting::kSwitch, L"Sim.SignalsToExport.CLIP", ""},
    {BuildSetting::kSwitch, L"Sim.SignalsToExport.ZDPI", ""},
    {BuildSetting::kSwitch, L"Sim.SignalsToExport.EIO", ""},
    {BuildSetting::kSwitch, L"Sim.SignalsToExport.TopLvlCtrlInd", ""},
};

// Never fails: a setting that can't be read counts as its standard text, as FALSE or as 0. A text
// that is present but empty stays empty and is not replaced by the standard.
std::string Read(IqxProjectPropertyBag& bag, const BuildSetting& setting) {
    if (setting.kind == BuildSetting::kText) {
        wchar_t* text = nullptr;
        return bag.GetStringProperty(setting.name, &text) >= 0 && text ? TakeWideStr(text) : setting.standard;
    }
    uint32_t isOn = 0;
    if (setting.kind == BuildSetting::kSwitch)
        return bag.GetBooleanProperty(setting.name, &isOn) >= 0 && isOn ? "TRUE" : "FALSE";
    int32_t number = 0;
    if (bag.GetIntegerProperty(setting.name, &number) < 0) number = 0;
    return std::to_string(number) + setting.standard;
}

MgErr Give(const std::string& utf8, LStrHandle* text) {
    return text ? WStringToLStrHandle(UTF8ToWString(utf8), text) : MgErr{kErrBadArg};
}

}  // namespace

std::string GetBuildSpecSignatureText(IqxProjectPropertyBag& bag) {
    std::string text;
    for (const BuildSetting& setting : kBuildSettings) text += Read(bag, setting);
    return text;
}

// Appends to text, which must not be null and should be empty at the start. After an error it may
// already hold the digits, so callers use it only when the result is kErrNone.
MgErr ComputeVISignature(CProjectItem* item, std::string* text) {
    if (!item) return kErrBadArg;
    // This is a success with an unchanged text, so callers hand out an empty signature for
    // dependencies.
    if (item->IsUnderDependencies(true)) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        constexpr uint64_t kLoadFlags = 22;
        AutoDSHandle<LStrHandle> digest;
        const LinkIdentity identity = item->GetLinkIdentity();
        // The handle tells whether this worked, not a result code: if it is still null, the VI is
        // loaded below and the digest is taken from it.
        CalcVIHierarchySignatureOfPath(identity.GetPath(), identity.GetContext(), digest.Var(),
                                       VISignatureKind::kSecond);
        // Has to be fetched before Resolve: afterwards item may be a dangling pointer, and only
        // *life, null by then, can tell.
        const std::shared_ptr<CProjectItem*> life = item->GetLife();
        if (!digest.Get()) {
            MgErr err = kErrNone;
            VirtualInstrument* const vi = item->Resolve(&err, kLoadFlags);
            // A missing VI without an error code must not pass for success, so it is reported as
            // lack of memory.
            if (!vi) return err ? err : MgErr{kErrNoMemory};
            err = CalcVIHierarchySignatureOfVI(vi, digest.Var(), VISignatureKind::kSecond);
            if (err) return err;
        }
        const LStr& bytes = **digest.Get();
        // Writes two digits for each byte, the high half first: 58 is 3 * 16 + 10 and becomes
        // "3A".
        for (int32_t i = 0; i < bytes.cnt; i++)
            for (const int digit : {bytes.str[i] >> 4, bytes.str[i] & 15}) *text += "0123456789ABCDEF"[digit];
        IqxProjectItem* wrapper = nullptr;
        // Loading may have removed the item.
        if (!*life || CProjectItem::GetWrapper(*life, &wrapper) < 0) return kErrBadArg;
        const InterfaceRef<IqxProjectItem> held(wrapper);
        IqxProjectPropertyBag* bag = nullptr;
        if (wrapper->GetPropertyBag(&bag) < 0 || !bag) {
            DbgMsg(kDWarn) << "No property bag found";
            return kErrBadArg;
        }
        const InterfaceRef<IqxProjectPropertyBag> properties(bag);
        // Failing to save is only logged, as the caller has its digest all the same. A missing
        // property bag, in contrast, is an error.
        if (bag->SetStringProperty(L"ZD.QX.FPGA.viSignature", UTF8ToWString(*text).c_str(), 0) < 0)
            DbgMsg(kDWarnInternal) << "Couldn't save ZD.QX.FPGA.viSignature";
        return kErrNone;
    });
}

MgErr GetBuildSpecSignatureString(void* item, LStrHandle* text) {
    const InterfaceRef<IqxProjectPropertyBag> bag(
        QueryFor<IqxProjectPropertyBag>(static_cast<IUnknown*>(item), kIqxProjectPropertyBagId));
    if (!bag) return kErrBadArg;
    return TryMgErr([&] { return Give(GetBuildSpecSignatureText(*bag.Get()), text); });
}
// A null refnum pointer leaves its null, which ComputeVISignature answers with kErrBadArg. A null
// text is noticed only by Give, after the digest has been computed and stored.
MgErr GetVISignatureString(const uint32_t* item, LStrHandle* text) {
    CProjectItem* const its = item ? GetItemOfRefnum(*item) : nullptr;
    std::string signature;
    const MgErr err = ComputeVISignature(its, &signature);
    return err ? err : Give(signature, text);
}

// The caller may pass a null out to have the digest only computed and stored in the item. Each
// error of the computation becomes kHResultFail, also when the object is not a project item.
HResult CProjectServerSite::GetIOSignatureText(IUnknown* object, wchar_t** out) {
    if (!object) return kHResultNullPointer;
    const InterfaceRef<IqxProjectItem> item(QueryFor<IqxProjectItem>(object, kIqxProjectItemId));
    std::string text;
    if (ComputeVISignature(item ? GetItemOfWrapper(item.Get()) : nullptr, &text)) return kHResultFail;
    return out ? GiveWideStr(text, out) : kHResultOK;
}

// The engine needs no such identifiers while programs run.
uint64_t EIOGetViScopedUniqueID(void) {
    return 0;
}
int32_t EIOGetLocalConfigLinkRefCount(void) {
    return 0;
}
