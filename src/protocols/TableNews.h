// How the cells of tables, lists and trees look now, and which items a tree has: for a viewer who comes later, and
// whose panel looks as it was saved. On the UI thread.
#pragma once
#include <functional>

#include "heapobjs/PropCall.h"

class BaseTable;
class Tree;

bool ChoosesCells(uint32_t property);  // programs choose cells by such a property, and then change these
bool ChangesItems(uint32_t method);    // of a tree

// Calls a function for each set of cells that differs from others: with the property that chooses them, and then with
// those by which they differ. Meanwhile they are the active cells.
void ForEachLook(BaseTable& table, const std::function<void(const PropEntry& property)>& tell);
// Calls a function for each method that has to be called so that another tree gets the same items.
void ForItems(const Tree& tree, const std::function<void(uint32_t method, const PropEntry& parameter)>& call);
