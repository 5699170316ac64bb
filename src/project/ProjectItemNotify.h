// Tells observers about added, removed and changed items. An observer of an item is told about everything below it,
// too.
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
    Batch pending;  // collects changes while they are deferred
    bool isDelivering = false;
    std::deque<Batch> queue;  // changes that were made during a delivery

    static void Notify(CProjectItem& item, const Batch& batch);  // also tells the observers of all items above it

private:
    static void Deliver(const std::shared_ptr<CProjectItem*>& life, Batch batch);
};

// Make the descriptions of changes that observers get.
InterfaceRef<IqxProjectItemChange> NewNameChange(CProjectItem& item, const std::string& oldName);
InterfaceRef<IqxProjectItemChange> NewURLChange(CProjectItem& item, const std::string& oldURL);
InterfaceRef<IqxProjectItemChange> NewParentChange(CProjectItem& item, CProjectItem* oldParent);
InterfaceRef<IqxProjectItemChange> NewOrderChange(CProjectItem& item, CProjectItem* oldPrevious);
InterfaceRef<IqxProjectItemChange> NewAncestorMove(CProjectItem& item, CProjectItem& ancestor);
InterfaceRef<IqxProjectItemChange> NewPropertyChange(CProjectItem& item, const std::string& name,
                                                     const std::string& oldValue);
// Tells observers about a changed property. If that holds the symbols for conditional code, the programs compiled with
// them are told, too. The item may be removed meanwhile.
void TellPropertyChange(CProjectItem& item, const std::string& name, const std::string& oldValue);

// Collects the changes of an item, and tells them at the end of the scope. The item may be removed meanwhile.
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
class NotifySuppression {  // observers aren't told about changes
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
