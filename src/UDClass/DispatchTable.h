// Which VI runs when a program calls a method of a value: that of the value's own class. A table never changes once
// others see it; a new one takes its place. So any thread may look into it.
//
// A method keeps its place in all classes below the one that brings it: a caller asks for the place once, and then goes
// by it whatever class the value has. The first row has all methods of the class, inherited or not; each interface that
// it implements has a row of its own, by its number.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class DataSpace;
class OMUDClass;
class VirtualInstrument;

struct DispatchEntry {
    std::string name;  // the method's name
    VirtualInstrument* vi = nullptr;
    DataSpace* space = nullptr;  // the data space in which the method runs
};

struct DispatchRow {
    uint32_t id;  // the number of an interface; 0 for the class itself
    std::vector<DispatchEntry> entries;
    int32_t Find(std::string_view name) const;  // -1 when there is no such method
};

struct DispatchTable {
    std::vector<DispatchRow> rows;
    std::vector<DataSpace*> spaces;  // a copy of the first row's data spaces, side by side, since every call looks here
    const DispatchRow* FindRow(uint32_t id) const {
        for (const DispatchRow& row : rows)
            if (row.id == id) return &row;
        return nullptr;
    }
    const DispatchEntry* Find(uint32_t id, int32_t index) const {  // null for a place that doesn't exist
        const DispatchRow* const row = id || rows.empty() ? FindRow(id) : &rows.front();
        return row && uint32_t(index) < row->entries.size() ? &row->entries[uint32_t(index)] : nullptr;
    }
};

std::unique_ptr<const DispatchTable> MakeDispatchTable(const OMUDClass& udClass);  // the parents must have their tables
