// Arrays of interfaces that modules pass to each other: they come from malloc, and hold a reference to each element.
#pragma once
#include <cstdlib>
#include <vector>

#include "wuq_shared/IUnknown.h"
#include "wuq_shared/InterfaceRef.h"

template <class Interface>
using InterfaceList = std::vector<InterfaceRef<Interface>>;

template <class Interface>
InterfaceList<Interface> TakeInterfaces(Interface** array, uint32_t count) {
    InterfaceList<Interface> list;
    for (uint32_t i = 0; array && i < count; i++) list.emplace_back(array[i]);
    std::free(array);
    return list;
}

// Makes an array for a module; null for an empty list.
template <class Interface>
HResult GiveInterfaces(InterfaceList<Interface> list, uint32_t* count, Interface*** out) {
    if (count) *count = 0;
    if (out) *out = nullptr;
    if (!count || !out) return kHResultNullPointer;
    if (list.empty()) return kHResultOK;
    *out = static_cast<Interface**>(std::malloc(list.size() * sizeof(Interface*)));
    if (!*out) return kHResultNoMemory;
    for (InterfaceRef<Interface>& one : list) (*out)[(*count)++] = one.Detach();
    return kHResultOK;
}
