// A table of types by number. A type's number is its position plus one; 0 is no type. Free positions are used again.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

class TMTypeList {
public:
    int32_t Count() const { return static_cast<int32_t>(m_types.size()); }  // free positions included
    const TDImpPtr& GetTD(int32_t position) const;                          // null when there is none
    MgErr SetTD(int32_t id, const TDImpPtr& type);                          // 1 when the id does not exist
    MgErr ClearTD(int32_t id) { return SetTD(id, TDImpPtr()); }
    MgErr Insert(const TDImpPtr& type, int32_t* id = nullptr);  // into the lowest free position
    MgErr Append(const TDImpPtr& type, int32_t* id = nullptr);  // at the end
    MgErr Clear();
    MgErr Reserve(int32_t entries);
    int32_t FindFreeSlot();  // a position, or -1
    const TDImpPtr* begin() const { return m_types.data(); }
    const TDImpPtr* end() const { return m_types.data() + m_types.size(); }

private:
    std::vector<TDImpPtr> m_types;
    int32_t m_firstFree = 0;  // no position below it is free
};
