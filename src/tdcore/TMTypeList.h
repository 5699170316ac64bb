// A numbered table of types. A type's number is its position plus one; 0 means no type. Free positions are used again.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

class TMTypeList {
public:
    int32_t Count() const { return static_cast<int32_t>(m_types.size()); }  // includes free positions
    const TDImpPtr& GetTD(int32_t position) const;                          // null for none
    MgErr SetTD(int32_t id, const TDImpPtr& type);                          // kErrBadArg for an unknown id
    MgErr ClearTD(int32_t id) { return SetTD(id, TDImpPtr()); }
    MgErr Insert(const TDImpPtr& type, int32_t* id = nullptr);  // uses the lowest free position
    MgErr Append(const TDImpPtr& type, int32_t* id = nullptr);  // adds it at the end
    MgErr Clear();
    MgErr Reserve(int32_t entries);
    int32_t FindFreeSlot();  // answers a position, or -1
    const TDImpPtr* begin() const { return m_types.data(); }
    const TDImpPtr* end() const { return m_types.data() + m_types.size(); }

private:
    std::vector<TDImpPtr> m_types;
    int32_t m_firstFree = 0;  // all positions below it are in use
};
