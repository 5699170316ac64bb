/*
 * Takes over a resource handle, reverses the bytes of its count and checks once that the packed
 * strings fit the handle; Item and RemoveItem make no such check themselves.
 */
#include "mgcore/StringListResource.h"

#include "mgcore/MemoryManager.h"
#include "qxrt/Numerics.h"
#include "qxrt/Resources.h"

// Whether all strings lie within the handle.
static bool IsWhole(CPStrHandle list, int64_t size) {
    int64_t end = sizeof(int32_t);
    if (size < end || (*list)->cnt < 0) return false;
    const auto bytes = reinterpret_cast<const uint8_t*>(*list);
    for (int32_t i = 0; i < (*list)->cnt; i++) {
        // The length byte must lie inside before it is read. For "a" and "", end goes from 4 to 6
        // to 7.
        if (end >= size) return false;
        end += 1 + bytes[end];
    }
    return end <= size;
}

StringListResource::StringListResource(UHandle resource) {
    if (!resource || RDetach(resource)) return;
    m_list = reinterpret_cast<CPStrHandle>(resource);
    const int64_t size = DSGetHandleSize(resource);
    // IsWhole reads the count, so it has to be reversed first.
    if (size >= int64_t{sizeof(int32_t)}) RevBL(reinterpret_cast<uint32_t*>(&(*m_list)->cnt));
    if (!IsWhole(m_list, size)) Dispose();
}

ConstPStr StringListResource::Item(int32_t index) const {
    return m_list && (*m_list)->cnt ? CPStrIndex(m_list, index) : nullptr;
}

void StringListResource::RemoveItem(int32_t index) {
    if (m_list && (*m_list)->cnt) CPStrRemove(m_list, index);
}

void StringListResource::Dispose() {
    DSDisposeHandle(reinterpret_cast<UHandle>(m_list));
    m_list = nullptr;
}
