#include "context/CompNode.h"

#include <algorithm>

#include "archives/PseudoPaths.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/TargetFolders.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

static constexpr char kDefaultSystem[] = "Default QXSystem";

// All existing systems, the oldest first.
static std::vector<QXSystem*>& Systems() {
    static auto& systems = *new std::vector<QXSystem*>;
    return systems;
}

// --- Systems

QXSystem::Ptr QXSystem::FindSystemByName(const std::string& name) {
    for (QXSystem* const system : Systems())
        if (!name.empty() && system->m_name == name) return system->shared_from_this();
    return nullptr;
}
QXSystem::Ptr QXSystem::GetOrCreateSystem(const std::string& asked, bool reuse, const QXGuidType* id) {
    const std::string name = asked.empty() ? kDefaultSystem : asked;
    if (Ptr there = reuse ? FindSystemByName(name) : nullptr) return there;
    Ptr made(new QXSystem(name, id ? *id : *QXGuidNull()));
    Systems().push_back(made.get());
    return made;
}
QXSystem::~QXSystem() {
    for (const Ptr& parent : m_parents) std::erase(parent->m_children, this);
    std::erase(Systems(), this);
}
int32_t QXSystem::AdoptGUID(const QXGuidType& id) {
    if (!QXGuidEqual(m_id, *QXGuidNull())) return 1;
    m_id = id;
    return 0;
}
CompNode* QXSystem::FindCompNode(const std::string& name, const QXTarget* target) const {
    for (CompNode* const node : m_nodes) {
        if (node->GetName() != name) continue;
        if (!target || (node->GetTarget() && node->GetTarget()->Equals(*target))) return node;
    }
    return nullptr;
}
bool QXSystem::IsBelow(const QXSystem& other) const {
    const auto leadsThere = [&](const Ptr& parent) { return parent->IsBelow(other); };
    return this == &other || std::any_of(m_parents.begin(), m_parents.end(), leadsThere);
}
MgErr QXSystem::AddSubSystem(QXSystem& child) {
    if (IsBelow(child)) return kErrBadArg;
    if (std::find(m_children.begin(), m_children.end(), &child) != m_children.end()) return kErrNone;
    m_children.reserve(m_children.size() + 1);
    child.m_parents.push_back(shared_from_this());
    m_children.push_back(&child);
    return kErrNone;
}
void QXSystem::RemoveSubSystem(QXSystem& child) {
    const Ptr itself = shared_from_this();  // the child may hold the last reference
    std::erase(m_children, &child);
    std::erase(child.m_parents, itself);
}
QXSystem* QXSystem::FindSubSystem(const std::string& name) const {
    for (QXSystem* const child : m_children)
        if (child->m_name == name) return child;
    return nullptr;
}

// --- Nodes

CompNode::CompNode(QXSystem::Ptr system, const std::string& name, std::shared_ptr<QXTarget> target)
    : m_name(name), m_system(std::move(system)), m_target(std::move(target)) {
    m_system->m_nodes.push_back(this);
}
CompNode::~CompNode() {
    std::erase(m_system->m_nodes, this);
}
CompNode::Ptr CompNode::CreateCompNode(const QXSystem::Ptr& system, const std::string& name,
                                       std::shared_ptr<QXTarget> target) {
    if (!system) ThrowMgErr(kErrBadArg, "Computing Node can only be created under a valid QXSystem");
    if (name.empty()) ThrowMgErr(kErrNoMachineName, "THROW CompNode::CompNode(): Missing machine alias");
    if (CompNode* const there = system->FindCompNode(name, target.get())) return there->shared_from_this();
    if (!target) DbgMsg(kDWarn) << "Failed to set qx target for comp node: " << name.c_str();
    return Ptr(new CompNode(system, name, std::move(target)));
}

QXContext* CompNode::FindContext(const std::string& name) const {
    for (QXContext* const context : m_contexts)
        if (context->GetName() == name && !context->IsClosing()) return context;
    return nullptr;
}

QXContext* CompNode::OpenQXContextObj(MgErr* err, const ContextRequest& request) {
    *err = kErrNone;
    QXContext* const there = FindContext(request.name);
    if (!there) return QXContext::Make(err, request, this);
    if (request.mustBeNew)
        *err = kErrFileBusy;
    else if (there->GetFlags() != request.flags)
        *err = kErrOtherContextFlags;
    if (*err) return nullptr;
    there->AddRef();
    return there;
}

MgErr CompNode::ReBind(const std::string& address) {
    if (address.empty()) {
        DbgMsg(kDWarnInternal) << "CompNode::ReBind() Can not bind to NULL QXTarget";
        return kErrNoAddress;
    }
    if (!m_target) return kErrBadArg;
    for (const QXContext* const context : std::vector<QXContext*>(m_contexts))
        if (const MgErr err = m_target->GoOnline(context->GetNumber(), false)) return err;
    m_target->SetName(address);
    return kErrNone;
}

// --- This machine

static CompNode::Ptr& LocalHost() {
    static auto& local = *new CompNode::Ptr;
    return local;
}
CompNode::Ptr GetLocalHost() {
    return LocalHost();
}
void CloseLocalHost() {
    LocalHost().reset();
}

std::vector<PathRef> GetTargetSupportFolders(const PathRef& library, const std::string& className) {
    std::vector<PathRef> found;
    const LibraryDirectoryList libraries = GetLibraryDirectoriesFor(library, className);
    const auto take = [&](const PathRef& folder) {
        if (folder.IsFolder()) found.push_back(folder);
        return folder.IsFolder();
    };
    for (const char* const system : {"linux64", "linux", "unix"})
        for (const PathRef& one : libraries)
            if (!take(PathRef(one).Append("Targets").Append(system))) take(PathRef(one).Append("plat").Append(system));
    for (const PathRef& one : libraries) take(PathRef(one).Append("common"));
    for (const PathRef& one : libraries) take(one);
    return found;
}

CompNode::Ptr OpenLocalHostObj() {
    if (LocalHost()) return LocalHost();
    TryMgErr([] {
        const PathRef library = GetApplicationLibrary();
        if (!library.IsAPath()) return;
        TargetClassSource source;
        source.directories = GetTargetSupportFolders(library, kLocalHostClass);
        if (source.directories.empty()) {
            source.directory = LeafQXTargetDir(kLocalHostClass);
            source.root = library;
        }
        if (RegisterTargetClass(kLocalHostClass, source)) return;
        const TargetOrigin origin{"localhost", HoldSettings(CfgGetConfigManager())};
        const auto target = std::make_shared<LocalDesktop>(kLocalHostClass, origin);
        LocalHost() = CompNode::CreateCompNode(QXSystem::GetOrCreateSystem("", true), origin.name, target);
    });
    return LocalHost();
}

// --- Other machines

QXContext* OpenPxQXContextObj(MgErr* err, const QXSystem::Ptr& system, const std::string& className, uint32_t kind,
                              const TargetOrigin& origin, const ContextRequest& request) {
    QXContext* context = nullptr;
    *err = system ? kErrNone : kErrBadArg;
    if (!*err && className.empty()) *err = kErrNoTargetClass;
    if (*err) return nullptr;
    const MgErr thrown = TryMgErr([&] {
        const std::string machine = origin.name.empty() ? className : origin.name;
        ContextRequest wanted = request;
        if (wanted.name.empty()) wanted.name = machine;
        if (const CompNode* const node = system->FindCompNode(machine)) context = node->FindContext(wanted.name);
        if (context) return void(context->AddRef());
        std::shared_ptr<QXTarget> target =
            QXTarget::CreateQXTarget(className, kind, origin, PathRef(), &wanted.binding);
        context = CompNode::CreateCompNode(system, machine, std::move(target))->OpenQXContextObj(err, wanted);
    });
    if (thrown) *err = thrown;
    if (*err) DbgMsg(kDPrintf) << "_OpenPxQXContextObj : Failed to Open Proxy QXContext for the target";
    return context;
}

MgErr UpdateRTPxContextURL(uint64_t context, const std::string& address) {
    const QXContext* const found = QXContext::Find(context);
    if (!found) return kErrNone;
    const ContextParts& parts = found->Parts();
    const uint32_t state = parts.binding->GetState();
    if (state != kCntxtOffline && state != kCntxtConnecting) return kErrMachineInUse;
    QXTarget* const target = FindTargetOf(context);
    MgErr err = target ? target->GoOnline(context, false) : MgErr{kErrBadArg};
    if (!err) err = parts.node->ReBind(address);
    if (err)
        DbgMsg(kDWarnInternal) << "Failed to update URL err=" << DbgFmtHex("0x%08x", err);
    else
        parts.binding->SetAddress(address);
    return err;
}
