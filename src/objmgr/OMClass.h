// The classes of objects that refnums refer to, and their managers: one for each family of refnums. A manager decides
// which ids are its family's, finds the class that an id names, and may make it then.
//
// Any thread may ask. Who changes a list that others read makes a new one: they hold theirs while they read.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "tdcore/TDOMIdImp.h"

template <class Item>
class OMList {
public:
    using Items = std::vector<Item>;
    std::shared_ptr<const Items> Get() const {
        const std::lock_guard hold(m_mutex);
        return m_items;
    }
    template <class Change>
    auto Edit(Change change) {
        const std::lock_guard hold(m_mutex);
        if (m_items.use_count() == 1) {
            // The copy counts atomically, and so sees what the last reader did.
            const std::shared_ptr<Items> own = m_items;
            return change(*own);
        }
        auto items = std::make_shared<Items>(*m_items);
        const auto answer = change(*items);
        m_items = std::move(items);
        return answer;
    }
    void Add(const Item& item) {
        Edit([&](Items& items) { return items.push_back(item), true; });
    }

private:
    mutable std::mutex m_mutex;  // guards the pointer
    std::shared_ptr<Items> m_items = std::make_shared<Items>();
};

struct OMNames {
    std::string name, localizedName, dataName;
};
OMNames MakeOMNames(const std::string& localizedName, const std::string& name, const std::string& dataName);

class OMEvent : public TDRefCountedObj {
public:
    OMEvent(OMNames names, uint32_t code) : m_names(std::move(names)), m_code(code) {}
    const OMNames& Names() const { return m_names; }
    uint32_t Code() const { return m_code; }

private:
    const OMNames m_names;
    const uint32_t m_code;
};

class OMClass : public TDRefCountedObj {
public:
    struct Parent {
        TDCountedRef<OMClass> omClass;
        uint32_t flag;  // 0 for ordinary descent; otherwise events are not inherited
    };
    using Parents = OMList<Parent>;

    OMClass() = default;
    ~OMClass() override;
    void Init(const TDOMIdImpPtr& id, const OMNames& names);  // call it once, before others see the class

    virtual const TDOMIdImpPtr& Id() const { return m_id; }
    virtual const OMNames& Names() const { return m_names; }
    virtual bool MatchesId(const TDOMIdImpPtr& id) const;
    virtual bool IsShown() const { return true; }  // whether lists of classes contain it
    virtual bool IsAvailable() const { return true; }
    OMClass* NearestShownAncestor() const;  // null for none

    std::shared_ptr<const Parents::Items> GetParents() const { return m_parents.Get(); }
    OMClass* FirstParentClass() const;  // null for none
    bool HasFlaggedParent(const TDOMIdImpPtr& id) const;
    bool DescendsFrom(const OMClass* other) const;  // false for the class itself

    void AddEvent(const TDCountedRef<OMEvent>& event);     // the list stays sorted by name
    TDCountedRef<OMEvent> FindEvent(uint32_t code) const;  // an ancestor's event of that code comes first

    // Enter answers whether to continue with the parents, the last one first. Where it answers 0, the walk ends, and
    // Leave is told so.
    class Visitor {
    public:
        virtual bool Visit(OMClass* omClass) = 0;
        virtual void Leave(OMClass* omClass, bool goesOn) = 0;

    protected:
        ~Visitor() = default;
    };
    bool Traverse(Visitor& visitor);

private:
    friend class OMClassMgr;
    TDOMIdImpPtr m_id;
    OMNames m_names;
    Parents m_parents;
    OMList<TDCountedRef<OMEvent>> m_events;
};

class OMClassMgr {
public:
    using Classes = OMList<TDCountedRef<OMClass>>;

    OMClassMgr() = default;
    virtual ~OMClassMgr() = default;
    OMClassMgr(const OMClassMgr&) = delete;
    OMClassMgr& operator=(const OMClassMgr&) = delete;

    virtual MgErr Initialise() { return kErrNone; }  // called when the manager is registered
    virtual bool AcceptsKind(uint16_t kind) const = 0;
    virtual bool AcceptsId(const TDOMIdImpPtr& id) const { return AcceptsKind(OMIdKind(id)); }
    virtual OMClass* FindClassById(const TDOMIdImpPtr& id) const;
    // Makes the class of an id, unless it exists.
    virtual MgErr RegisterClass(const TDOMIdImpPtr& id, const OMNames& names);

    // Makes a missing class if the family can; or null.
    OMClass* FindClass(const TDOMIdImpPtr& id, bool* created = nullptr);
    OMClass* FindClassByDataName(const std::string& name) const;          // letter case doesn't count
    MgErr AddClass(OMClass* omClass);                                     // kErrBadArg for a class of another family
    MgErr RemoveClass(OMClass* omClass);                                  // kErrBadArg when the class isn't here
    void RemoveClasses(const std::vector<OMClass*>& some);
    // Does nothing when the parent is an ancestor already.
    MgErr AddParentForClass(OMClass* omClass, OMClass* parent, uint32_t flag);
    virtual bool IsAncestor(const TDOMIdImpPtr& id,
                            // Whether id's class is an ancestor of descendant's.
                            const TDOMIdImpPtr& descendant);
    std::vector<OMClass*> FindSubclasses(const OMClass* omClass) const;  // only the direct ones
    std::shared_ptr<const Classes::Items> GetClasses() const { return m_classes.Get(); }

protected:
    virtual OMClass* NewClass(const TDOMIdImpPtr&) { return new OMClass; }
    virtual MgErr CreateClassOnDemand(const TDOMIdImpPtr&) { return kErrNone; }

private:
    Classes m_classes;
};
