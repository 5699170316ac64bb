/*
 * Keeps the table with the help of m_firstFree, a lower bound for the free positions. SetTD lowers
 * it when a position is emptied, FindFreeSlot moves it up past used ones, and Insert fills what
 * that finds or falls back to Append.
 */
#include "tdcore/TMTypeList.h"

#include <new>

const TDImpPtr& TMTypeList::GetTD(int32_t position) const {
    // The reference may point into the vector, so it is invalid once an Insert or Append makes the
    // vector grow.
    return position >= 0 && position < Count() ? m_types[position] : GetNullTDR();
}

MgErr TMTypeList::SetTD(int32_t id, const TDImpPtr& type) {
    const int32_t position = id - 1;
    if (id < 1 || position >= Count()) return kErrBadArg;
    m_types[position] = type;
    if (!type && position < m_firstFree) m_firstFree = position;
    return kErrNone;
}

int32_t TMTypeList::FindFreeSlot() {
    while (m_firstFree < Count() && m_types[m_firstFree]) m_firstFree++;
    return m_firstFree < Count() ? m_firstFree : -1;
}

MgErr TMTypeList::Insert(const TDImpPtr& type, int32_t* id) {
    const int32_t position = FindFreeSlot();
    if (position < 0) return Append(type, id);
    // m_firstFree may stay here: the next search steps over the position now that it is in use.
    m_types[position] = type;
    if (id) *id = position + 1;
    return kErrNone;
}

MgErr TMTypeList::Append(const TDImpPtr& type, int32_t* id) {
    try {
        m_types.push_back(type);
    } catch (const std::exception&) {
        return kErrGeneric;
    }
    if (id) *id = Count();
    return kErrNone;
}

MgErr TMTypeList::Clear() {
    m_types.clear();
    m_firstFree = 0;
    return kErrNone;
}

MgErr TMTypeList::Reserve(int32_t entries) {
    // A negative count would become a huge size in reserve.
    if (entries <= 0) return kErrNone;
    try {
        m_types.reserve(entries);
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
    return kErrNone;
}
