/*
 * Keeps one global pointer per manager, which the setter replaces and the getter returns; nothing
 * here owns or frees it.
 */
#include "tdcore/TDManagers.h"

#define TD_MANAGER(name)                                              \
    static I##name##ForTDCore* g##name;                               \
    void Set##name##ForTDCore(I##name##ForTDCore* manager) { g##name = manager; } \
    I##name##ForTDCore* Get##name##ForTDCore() { return g##name; }
TD_MANAGER(ReferenceManager)
TD_MANAGER(ObjectManager)
TD_MANAGER(QXObjectManager)
