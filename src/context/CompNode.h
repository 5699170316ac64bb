// Where contexts are:
//
//     QXSystem "Default QXSystem" --- CompNode "localhost" --- QXTarget this machine
//                                              `-- contexts, with names that differ
//
// A system groups machines: there is the default one, and each project may have its own. Whoever holds a context holds
// its node, and that its system. UI thread only.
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
    // An empty name: the default one's. reuse: one that there is.
    static Ptr GetOrCreateSystem(const std::string& name, bool reuse, const QXGuidType* id = nullptr);
    static Ptr FindSystemByName(const std::string& name);  // the oldest
    ~QXSystem();
    QXSystem(const QXSystem&) = delete;
    QXSystem& operator=(const QXSystem&) = delete;

    const std::string& GetName() const { return m_name; }
    const QXGuidType& GetGUID() const { return m_id; }
    int32_t AdoptGUID(const QXGuidType& id);  // 1: it has one
    const std::vector<CompNode*>& GetCompNodes() const { return m_nodes; }
    CompNode* FindCompNode(const std::string& name, const QXTarget* target = nullptr) const;
    // 1: a system cannot be below itself.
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
    SettingsPtr settings;  // of the context itself; null: it has none
    std::shared_ptr<QXContextBinding> binding;
    QXGuidType openId{};  // the item of a project that it is opened for
};

class CompNode : public std::enable_shared_from_this<CompNode> {
public:
    using Ptr = std::shared_ptr<CompNode>;
    // The one that the system has of this name and target, or a new one. Throws 1418 without a name, 1 without a
    // system.
    static Ptr CreateCompNode(const QXSystem::Ptr& system, const std::string& name, std::shared_ptr<QXTarget> target);
    ~CompNode();
    CompNode(const CompNode&) = delete;
    CompNode& operator=(const CompNode&) = delete;

    const std::string& GetName() const { return m_name; }
    QXTarget* GetTarget() const { return m_target.get(); }  // may be null
    const QXSystem::Ptr& GetSystem() const { return m_system; }
    QXContext* FindContext(const std::string& name) const;
    // With a reference, which is the caller's. One of the name is taken when it has the same flags, else 1427; 5: it
    // must be new.
    QXContext* OpenQXContextObj(MgErr* err, const ContextRequest& request);
    // To another address of the machine, when all its contexts have gone off line. 1419: there is none.
    MgErr ReBind(const std::string& address);

private:
    friend QXContext;
    CompNode(QXSystem::Ptr system, const std::string& name, std::shared_ptr<QXTarget> target);

    const std::string m_name;
    const QXSystem::Ptr m_system;
    const std::shared_ptr<QXTarget> m_target;
    std::vector<QXContext*> m_contexts;
};

// This machine; made when it is first asked for. Null when that fails.
CompNode::Ptr OpenLocalHostObj();
CompNode::Ptr GetLocalHost();  // null unless it has been made
void CloseLocalHost();
// A context on another machine; see QXTarget::CreateQXTarget. Names: the machine's is that of the class when it is
// empty, the context's that of the machine.
QXContext* OpenPxQXContextObj(MgErr* err, const QXSystem::Ptr& system, const std::string& className, uint32_t kind,
                              const TargetOrigin& origin, const ContextRequest& request);
MgErr UpdateRTPxContextURL(uint64_t context, const std::string& address);  // 1428: not in this state

// The folders of this machine's class in a library, the special ones first.
std::vector<PathRef> GetTargetSupportFolders(const PathRef& library, const std::string& className);
