// The places of contexts:
//
//     QXSystem "Default QXSystem" --- CompNode "localhost" --- QXTarget this machine
//                                              `-- contexts, each with its own name
//
// A system groups machines: there is a default one, and each project may have its own. A context keeps its node alive,
// and a node its system. For the UI thread.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "context/QXTarget.h"

class CompNode;
class QXContext;

class QXSystem : public std::enable_shared_from_this<QXSystem> {
public:
    using Ptr = std::shared_ptr<QXSystem>;
    // An empty name means that of the default system. reuse: answers an existing system of that name.
    static Ptr GetOrCreateSystem(const std::string& name, bool reuse, const QXGuidType* id = nullptr);
    static Ptr FindSystemByName(const std::string& name);  // the oldest one of that name
    ~QXSystem();
    QXSystem(const QXSystem&) = delete;
    QXSystem& operator=(const QXSystem&) = delete;

    const std::string& GetName() const { return m_name; }
    const QXGuidType& GetGUID() const { return m_id; }
    int32_t AdoptGUID(const QXGuidType& id);  // 1: the system has an id already
    const std::vector<CompNode*>& GetCompNodes() const { return m_nodes; }
    CompNode* FindCompNode(const std::string& name, const QXTarget* target = nullptr) const;
    // kErrBadArg: that would put a system below itself.
    MgErr AddSubSystem(QXSystem& child);
    void RemoveSubSystem(QXSystem& child);
    QXSystem* FindSubSystem(const std::string& name) const;

private:
    friend CompNode;
    QXSystem(const std::string& name, const QXGuidType& id) : m_name(name), m_id(id) {}
    bool IsBelow(const QXSystem& other) const;

    const std::string m_name;
    QXGuidType m_id;
    std::vector<CompNode*> m_nodes;
    std::vector<Ptr> m_parents;
    std::vector<QXSystem*> m_children;
};

struct ContextRequest {
    std::string name;
    uint32_t flags = 0;
    bool mustBeNew = false;
    SettingsPtr settings;  // the context's own settings, or null
    std::shared_ptr<QXContextBinding> binding;
    QXGuidType openId{};  // the project item for which the context is opened
};

class CompNode : public std::enable_shared_from_this<CompNode> {
public:
    using Ptr = std::shared_ptr<CompNode>;
    // Finds the node with this name and target in the system, or makes one. Throws kErrNoMachineName without a name,
    // kErrBadArg without a system.
    static Ptr CreateCompNode(const QXSystem::Ptr& system, const std::string& name, std::shared_ptr<QXTarget> target);
    ~CompNode();
    CompNode(const CompNode&) = delete;
    CompNode& operator=(const CompNode&) = delete;

    const std::string& GetName() const { return m_name; }
    QXTarget* GetTarget() const { return m_target.get(); }  // may be null
    const QXSystem::Ptr& GetSystem() const { return m_system; }
    QXContext* FindContext(const std::string& name) const;
    // Opens a context, and gives the caller a reference. An existing context with that name and the same flags is
    // reused. kErrOtherContextFlags: it has other flags; kErrFileBusy: the request demands a new one.
    QXContext* OpenQXContextObj(MgErr* err, const ContextRequest& request);
    // Takes all contexts of the machine off line, and changes its address. kErrNoAddress: the address is empty.
    MgErr ReBind(const std::string& address);

private:
    friend QXContext;
    CompNode(QXSystem::Ptr system, const std::string& name, std::shared_ptr<QXTarget> target);

    const std::string m_name;
    const QXSystem::Ptr m_system;
    const std::shared_ptr<QXTarget> m_target;
    std::vector<QXContext*> m_contexts;
};

// The node of this machine, which is made at the first call. Null when that fails.
CompNode::Ptr OpenLocalHostObj();
CompNode::Ptr GetLocalHost();  // null before OpenLocalHostObj
void CloseLocalHost();
// Opens a context on another machine; see QXTarget::CreateQXTarget. An empty machine name becomes that of the class, an
// empty context name that of the machine.
QXContext* OpenPxQXContextObj(MgErr* err, const QXSystem::Ptr& system, const std::string& className, uint32_t kind,
                              const TargetOrigin& origin, const ContextRequest& request);
// kErrMachineInUse: the binding's state doesn't allow it.
MgErr UpdateRTPxContextURL(uint64_t context, const std::string& address);

// The folders for this machine's class in a library, the most specific ones first.
std::vector<PathRef> GetTargetSupportFolders(const PathRef& library, const std::string& className);
