/*
 * Grows and frees the tree of class definitions. GetClassDefForOMClass climbs to the topmost
 * ancestor and, on the way back, lets FindOrAddClassDef find or append one node per level, so that
 * a parent exists before its child.
 */
#include "execsupp/RefObjClassDef.h"

#include <mutex>
#include <new>

#include "objmgr/RefnumClasses.h"

RefObjClassDefInternal::~RefObjClassDefInternal() {
    delete m_child;
    for (RefObjClassDefInternal *node = m_next, *next; node; node = next) {  // a loop, no recursion: there may be many
        next = node->m_next;
        node->m_next = nullptr;
        delete node;
    }
}

const RefObjClassDefInternal* FindOrAddClassDef(const RefObjClassDefInternal* parent, const char* name) {
    static std::mutex mutex;  // guards changes of the tree
    static RefObjClassDefInternal root("", nullptr);  // the top-level classes are its siblings
    const std::lock_guard hold(mutex);
    RefObjClassDefInternal** link = parent ? &const_cast<RefObjClassDefInternal*>(parent)->m_child : &root.m_next;
    for (; *link; link = &(*link)->m_next)
        if ((*link)->m_name == name) return *link;
    try {
        auto* const made = new RefObjClassDefInternal(name, parent);
        // Release makes the finished node visible to readers who follow the link without the
        // mutex.
        __atomic_store_n(link, made, __ATOMIC_RELEASE);
        return made;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

const RefObjClassDefInternal* GetClassDefForOMClass(const OMClass* omClass) {
    if (!omClass) return nullptr;
    const OMClass* const parent = OMFirstParentClass(omClass);
    const RefObjClassDefInternal* const parentDef = GetClassDefForOMClass(parent);
    // A parent without a definition means that memory ran out; going on would file the class as a
    // top-level one.
    return parent && !parentDef ? nullptr : FindOrAddClassDef(parentDef, OMClassDataName(omClass));
}
