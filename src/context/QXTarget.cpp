/*
 * Makes targets and answers questions about them from two sources: a target's own settings, and
 * the configuration of its class, which is looked up by name at each request. CreateQXTarget
 * registers the class, then makes the binding for the contexts and the target itself.
 * RegisterContext ties a context to the class and to a source of symbols. GoOnline exchanges the
 * context's behavior for running programs while it moves the binding from one state to another.
 * The functions at the end start from a context's number and reach the target through the
 * context's node.
 */
#include "context/QXTarget.h"

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "context/Above.h"
#include "context/ContextParts.h"
#include "context/ExecBehaviors.h"
#include "context/TargetFolders.h"
#include "execsys/CodeBlock.h"
#include "linker/FileLocator.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Network.h"
#include "vi/Above.h"
#include "vi/VI.h"

static constexpr int32_t kTargetIDNames = 10001;

// Takes a creation kind, not a value of GetTargetKind. Larger numbers than the table has get its
// last name: 10 is cut to 7, which gives "NZT".
const char* GetTargetKindName(uint32_t kind) {
    static constexpr const char* kNames[] = {"LocalHost", "RT", "FPGA", "PDA", "Embedded", "DSP", "FP", "NZT"};
    return kNames[std::min<size_t>(kind, std::size(kNames) - 1)];
}

// The use of the class that is added here is released in the destructor. The switches are read
// once, so later changes of the settings don't reach them.
QXTarget::QXTarget(const std::string& className, const TargetOrigin& origin)
    : m_className(className), m_name(origin.name), m_settings(origin.settings), m_id(origin.id) {
    AddTargetClassUse(m_className);
    m_indicatorConstants = ReadSwitch("indicatorConstantsEnabled");
    m_disablesVIs = ReadSwitch("DisableVIs");
}
QXTarget::~QXTarget() {
    ReleaseTargetClassUse(m_className);
}

// The target's own setting wins over that of its class. The class is asked only after
// kErrNoSetting; any other error ends the search too, with the value as Read left it. A switch
// that neither of them has is off.
bool QXTarget::ReadSwitch(const char* name) const {
    int32_t value = 0;
    if (m_settings && m_settings->Read(FourCC("Bool"), std::string(name), &value) != kErrNoSetting) return value;
    if (const TargetClassPtr chain = GetClassConfiguration()) chain->QueryChainCfgAccess(FourCC("Bool"), name, &value);
    return value;
}

std::shared_ptr<QXTarget> QXTarget::CreateQXTarget(const std::string& className, uint32_t kind,
                                                   const TargetOrigin& origin, const PathRef& folder,
                                                   std::shared_ptr<QXContextBinding>* binding) {
    if (className.empty()) ThrowMgErr(kErrNoTargetClass, "THROW QXTarget::CreateQXTarget() Invalid target classs");
    TargetClassSource source;
    source.directory = LeafQXTargetDir(className, folder);
    // A local desktop may stay without a folder; the other kinds fall back to the application's
    // library.
    if (kind && !source.directory.Depth()) source.directory = GetApplicationLibrary();
    source.kind = kind;
    // Must precede the making of the target, whose constructor already reads switches from the
    // configuration of the class.
    if (const MgErr err = RegisterTargetClass(className, source))
        ThrowMgErr(err, "QXTarget::CreateQXTarget(): Fail to register target classs");
    const auto give = [&](std::shared_ptr<QXContextBinding> made) {
        if (binding) *binding = std::move(made);
    };
    switch (kind) {
        case kMakeLocalDesktop:
            give(std::make_shared<LocalHostBinding>(origin.settings));
            return std::make_shared<LocalDesktop>(className, origin);
        case kMakeRealTime:
        // Both kinds give the same target and binding. The name holds the port besides the host,
        // and only the port goes into the binding.
        case kMakeRealTimeHostSide:
            give(std::make_shared<RTPxBinding>(ParseHostAndPort(origin.name).port, "", "", origin.settings));
            return std::make_shared<QXRTTarget>(className, origin);
        case kMakeRemotePanels:
            give(std::make_shared<TargetBinding>(origin.settings));
            return std::make_shared<QXFPTarget>(className, origin);
        default:
            break;
    }
    DbgMsg(kDWarn) << "QX " << GetTargetKindName(kind) << " is not supported";
    ThrowMgErr(kErrNotSupported, "QXTarget::CreateQXTarget() Custom Target Not Supported yet!");
}

PathRef QXTarget::GetTargetDirPath() const {
    const TargetClassPtr chain = GetClassConfiguration();
    return chain ? chain->folders[0].directory : PathRef();
}
MgErr QXTarget::GetConfigString(const std::string& name, std::string* value) const {
    return m_settings && !name.empty() ? m_settings->Read(FourCC("NStr"), name, value) : MgErr{kErrNoSetting};
}
MgErr QXTarget::SetConfigString(const std::string& name, const std::string& value, bool memoryOnly) const {
    return m_settings && !name.empty() ? m_settings->Write(FourCC("NStr"), name, &value, memoryOnly)
                                       : MgErr{kErrNoSetting};
}
// Only the names ignore case; the classes must match exactly. Targets with an empty class equal
// nothing, not even themselves.
bool QXTarget::Equals(const QXTarget& other) const {
    return HasSameClass(other) && StdStringCaseEqual(m_name, other.m_name);
}
TargetPlatform QXTarget::GetPlatform() const {
    return ReadTargetPlatform(GetClassConfiguration().get(), 0, 0);
}

void QXTarget::RegisterContext(uint64_t context) {
    SetContextClass(context, m_className);
    // The provider shares the target's settings, so it sees symbols that are changed there later.
    // Because of the false, a context that is registered twice keeps its first provider.
    m_symbols.RegisterProvider(context, std::make_shared<DefaultIppSymbolPrvdr>(m_settings), false);
}
void QXTarget::UnregisterContext(uint64_t context) {
    m_symbols.UnregisterProvider(context);
    SetContextClass(context, "");
}

namespace {

// For contexts whose programs run on another machine, and show their panels here. Connecting to one isn't supported.
class RemotePanelExecSubSys final : public DefaultExecBehavior {
    // A run command is refused, while running continuously and aborting report success without
    // doing anything.
    MgErr CheckRunCommand(VirtualInstrument&) override { return kErrBadArg; }
    MgErr RunVIContinuously(VirtualInstrument&) override { return kErrNone; }
    MgErr AbortVI(VirtualInstrument&, bool) override { return kErrNone; }
    bool IsRTHostSide() const override { return true; }
};

}  // namespace

std::unique_ptr<TargetExecBehavior> QXTarget::CreateExecBehavior() const {
    return nullptr;
}
// This is also the behavior to which GoOnline returns when the context goes offline or connecting
// fails.
std::unique_ptr<TargetExecBehavior> QXRTTarget::CreateExecBehavior() const {
    return std::make_unique<VirtualTargetExecBehavior>();
}
std::unique_ptr<TargetExecBehavior> QXFPTarget::CreateExecBehavior() const {
    return std::make_unique<RemotePanelExecSubSys>();
}

// Returns 0 for an empty name as well as for one that can't be resolved, so callers can't tell
// these apart.
static uint32_t AddressOf(const std::string& host) {
    uint32_t address = 0;
    return host.empty() || NCStrToIPs(AsPStr(host), &address) ? 0 : address;
}
uint32_t QXRTTarget::GetIPAddress() const {
    return AddressOf(ParseHostAndPort(GetName()).host);
}
TargetPlatform QXRTTarget::GetPlatform() const {
    constexpr uint32_t kPharLap = 15, kProcessor = 3;
    return ReadTargetPlatform(GetClassConfiguration().get(), kPharLap, kProcessor);
}
std::string QXRTTarget::GetDescription(uint64_t context) const {
    // The context's name was given by the user; the target's is an address.
    const QXContext* const its = QXContext::Find(context);
    return DescribeRTTarget(context, its ? its->GetName() : GetName());
}
// Serves both directions, since GoOffline calls it with hostSide false. Each direction has a state
// for being under way and one for being done: kCntxtHostSide and kCntxtLocal for connecting,
// kCntxtTargetSide and kCntxtOffline for disconnecting. A request in the first state gives
// kErrInProgress, in the second kErrNone, and neither changes anything.
MgErr QXRTTarget::GoOnline(uint64_t context, bool hostSide) {
    QXContext* const found = QXContext::Find(context);
    // This copy shares ownership, so the binding outlives the context if that is closed during the
    // call.
    const std::shared_ptr<QXContextBinding> binding = found ? found->Parts().binding : nullptr;
    if (!binding) return kErrNoContext;
    const uint32_t state = binding->GetState();
    if (state == kCntxtBadState) return kErrNotInThisState;
    if (state == (hostSide ? kCntxtHostSide : kCntxtTargetSide)) return kErrInProgress;
    if (state == (hostSide ? kCntxtLocal : kCntxtOffline)) return kErrNone;
    // Keeps the context while it waits for the connection, since the user may close it.
    found->AddRef();
    binding->SetState(hostSide ? kCntxtHostSide : kCntxtTargetSide);
    MgErr err = SetTargetExecBehavior(
        *found, hostSide ? MakeRTHostExecBehavior(binding->GetPort()) : std::make_unique<VirtualTargetExecBehavior>());
    // CloseNow closes a context in spite of references, so the one taken above doesn't guarantee
    // that found is still valid. The number tells. When the context is gone, found must not be
    // touched, not even to release the reference.
    if (!QXContext::Find(context)) return kErrNoContext;
    // kErrInProgress isn't a failure here: the new behavior and state stay, and the caller gets
    // the code.
    if (err && err != kErrInProgress) {
        SetTargetExecBehavior(*found, std::make_unique<VirtualTargetExecBehavior>());
        binding->SetState(kCntxtOffline);
        DbgMsg(kDWarn) << "QXTarget::GoOnline(): Failed to SetTargetExecBehavior on QXContext: " << err;
    }
    found->ReleaseRef();
    return err;
}

QXFPTarget::QXFPTarget(const std::string& className, const TargetOrigin& origin) : QXTarget(className, origin) {
    // The base class is complete at this point, so its destructor runs after the throw and
    // releases the use of the target class.
    if (origin.name.empty()) ThrowMgErr(kErrBadArg, "QXFPGATarget::QXFPGATarget(): Missing URL");
}
uint32_t QXFPTarget::GetIPAddress() const {
    return AddressOf(GetName());
}

// The table is indexed by GetTargetKind and gives the position in the list of names. LocalDesktop
// has kind 0 and takes string 6; the two network targets have kind 2 and take string 4. Kinds from
// 16 on take string 1.
std::string GetDefaultTargetIDName(const QXTarget& target) {
    static constexpr int32_t kEntries[] = {6, 4, 4, 2, 2, 2, 3, 3, 3, 7, 6, 6, 6, 6, 1, 8};
    const uint32_t kind = target.GetTargetKind();
    return GetAppIndString(kTargetIDNames, kind < std::size(kEntries) ? kEntries[kind] : 1);
}

// The platform is only checked for 0 and doesn't influence the bytes. A broken VI is reported but
// still read.
MgErr FlattenVIForTarget(const VirtualInstrument& vi, uint32_t platform, UHandle* bytes) {
    if (!platform || !bytes) return kErrBadArg;
    if (!vi.GetExecState()) DbgMsg(kDPrintf) << DbgStringVI(&vi).c_str() << " is broken";
    const LinkIdentity& item = vi.GetMasterVI()->Identity();
    const PathRef path = RealPath(item);
    // An item inside a loaded image is extracted from there, without a search for a file.
    if (const std::shared_ptr<BIMGLoader> image = FindImageOfItem(path)) return image->ExtractItemToHandle(path, bytes);
    // Must be declared before the locator, which works with its state and so has to be destroyed
    // first.
    const LoadStateScope load(item, kLoadQuietly);
    XMLFileLocator file(item, load.Get());
    const MgErr err = file.LookForFile();
    if (!err) *bytes = file.TakeBytes();
    return err;
}

QXTarget* FindTargetOf(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    const CompNode* const node = found ? found->Parts().node.get() : nullptr;
    return node ? node->GetTarget() : nullptr;
}
TargetPlatform GetPlatformOf(uint64_t context) {
    const QXTarget* const target = FindTargetOf(context);
    TargetPlatform platform = target ? target->GetPlatform() : GetOwnPlatform();
    // Without a target, or with one of kind 0, the project isn't asked.
    if (!target || !target->GetTargetKind()) return platform;
    // Find can't return null here, since FindTargetOf has just found a target through the same
    // number. The values from the class are already in platform, and the project's numbers go over
    // them.
    const QXGuidType& item = QXContext::Find(context)->Parts().openId;
    GetNumberOfTargetItem(item, L"TargetOSID", &platform.osType);
    GetNumberOfTargetItem(item, L"TargetCPUID", &platform.cpuType);
    return platform;
}
const ExecutionTarget* QXContextGetTarget(uint64_t context) {
    return FindTargetOf(context);
}
