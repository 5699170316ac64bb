// The classes of sessions as a tree that only grows: its nodes can be read without a lock and compared by address.
#pragma once
#include <string>

class OMClass;
class RefObjClassDefInternal;

// The order of the virtual functions is fixed.
class IRefObjClassDef {
public:
    virtual ~IRefObjClassDef() = default;
    virtual const char* GetName() const = 0;
    virtual const RefObjClassDefInternal* GetParent() const = 0;
    virtual const RefObjClassDefInternal* GetNextSibling() const = 0;
    virtual const RefObjClassDefInternal* GetFirstChild() const = 0;
    virtual const RefObjClassDefInternal* GetNode() const = 0;
};

class RefObjClassDefInternal final : public IRefObjClassDef {
public:
    RefObjClassDefInternal(const char* name, const RefObjClassDefInternal* parent) : m_name(name), m_parent(parent) {}
    ~RefObjClassDefInternal() override;  // deletes the siblings behind it and the children, too
    RefObjClassDefInternal(const RefObjClassDefInternal&) = delete;
    RefObjClassDefInternal& operator=(const RefObjClassDefInternal&) = delete;

    const char* GetName() const override { return m_name.c_str(); }
    const RefObjClassDefInternal* GetParent() const override { return m_parent; }
    const RefObjClassDefInternal* GetNextSibling() const override { return __atomic_load_n(&m_next, __ATOMIC_ACQUIRE); }
    const RefObjClassDefInternal* GetFirstChild() const override { return __atomic_load_n(&m_child, __ATOMIC_ACQUIRE); }
    const RefObjClassDefInternal* GetNode() const override { return this; }

private:
    friend const RefObjClassDefInternal* FindOrAddClassDef(const RefObjClassDefInternal* parent, const char* name);
    const std::string m_name;
    const RefObjClassDefInternal* const m_parent;
    RefObjClassDefInternal* m_next = nullptr;
    RefObjClassDefInternal* m_child = nullptr;
};

// Finds the child of that name, or makes it when there is none; names are compared exactly. Without a parent it is a
// top-level class. Null when memory runs out.
const RefObjClassDefInternal* FindOrAddClassDef(const RefObjClassDefInternal* parent, const char* name);
const RefObjClassDefInternal* GetClassDefForOMClass(const OMClass* omClass);  // null for null
