// News of a project's items: what was added, what has gone and what has changed. It goes up the tree, and who observes
// an item hears of all that is below it.
#pragma once
#include <deque>

#include "project/Project.h"
#include "project/ProjectModel.h"
#include "wuq_shared/InterfaceRef.h"

struct ProjectItemNews {
    struct Batch {
        std::vector<InterfaceRef<IqxProjectItem>> added, removed;
        std::vector<InterfaceRef<IqxProjectItemChange>> changes;
        Batch Share() const;
        void Append(const Batch& other);
        bool IsEmpty() const { return added.empty() && removed.empty() && changes.empty(); }
    };
    struct Observer {
        int64_t cookie;
        InterfaceRef<IqxProjectItemObserver> object;
    };
    std::vector<Observer> observers;
    uint32_t suppressed = 0;
    int32_t deferred = 0;
    Batch pending;  // while it is deferred
    bool isDelivering = false;
    std::deque<Batch> queue;  // what came during a delivery

    static void Notify(CProjectItem& item, const Batch& batch);  // also those above it

private:
    static void Deliver(const std::shared_ptr<CProjectItem*>& life, Batch batch);
};

// The changes of items, for observers.
InterfaceRef<IqxProjectItemChange> NewNameChange(CProjectItem& item, const std::string& oldName);
InterfaceRef<IqxProjectItemChange> NewURLChange(CProjectItem& item, const std::string& oldURL);
InterfaceRef<IqxProjectItemChange> NewParentChange(CProjectItem& item, CProjectItem* oldParent);
InterfaceRef<IqxProjectItemChange> NewOrderChange(CProjectItem& item, CProjectItem* oldPrevious);
InterfaceRef<IqxProjectItemChange> NewAncestorMove(CProjectItem& item, CProjectItem& ancestor);
InterfaceRef<IqxProjectItemChange> NewPropertyChange(CProjectItem& item, const std::string& name,
                                                     const std::string& oldValue);
// To observers, and to the programs that were compiled with it when it is one of the symbols. The item may go.
void TellPropertyChange(CProjectItem& item, const std::string& name, const std::string& oldValue);

// What happens in such a scope is told at its end. The item may go meanwhile.
class NotifyDeferral {
public:
    explicit NotifyDeferral(CProjectItem& item) : m_life(item.GetLife()) { item.DeferNotify(); }
    ~NotifyDeferral() {
        if (*m_life) (*m_life)->EndDeferNotify();
    }
    NotifyDeferral(const NotifyDeferral&) = delete;
    NotifyDeferral& operator=(const NotifyDeferral&) = delete;

private:
    const std::shared_ptr<CProjectItem*> m_life;
};
class NotifySuppression {  // nobody hears of it
public:
    explicit NotifySuppression(CProjectItem& item) : m_life(item.GetLife()) { item.DisableNotify(); }
    ~NotifySuppression() {
        if (*m_life) (*m_life)->EnableNotify();
    }
    NotifySuppression(const NotifySuppression&) = delete;
    NotifySuppression& operator=(const NotifySuppression&) = delete;

private:
    const std::shared_ptr<CProjectItem*> m_life;
};
