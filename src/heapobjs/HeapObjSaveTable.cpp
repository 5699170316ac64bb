/*
 * Merges the saved fields of a class with its parent's into one list sorted by tag, so that a
 * binary search finds a tag. The list points into the classes' arrays of fields, which must
 * outlive it, and lookups of tags answer rows of a constant table or kEndOfTags, not null.
 */
#include "heapobjs/HeapObjSaveTable.h"

#include <algorithm>
#include <array>
#include <cstring>

static constexpr auto kRows = [] {
    std::array<SLTag, kSaveTagNameCount> rows{};
    for (int32_t i = 0; i < kSaveTagNameCount; i++) rows[size_t(i)] = {SaveTagOfRow(i), kSaveTagNames[i]};
    return rows;
}();

static bool IsBefore(const std::pair<int32_t, const SaveField*>& field, int32_t tag) {
    return field.first < tag;
}

HeapObjSaveTable::HeapObjSaveTable(std::span<const SaveField> fields, const HeapObjSaveTable* parent) {
    if (parent) m_fields = parent->m_fields;
    for (const SaveField& field : fields) {
        const auto at = std::lower_bound(m_fields.begin(), m_fields.end(), field.Tag(), IsBefore);
        // A field whose tag the parent has too takes the parent's place, so a tag occurs once.
        if (at != m_fields.end() && at->first == field.Tag())
            at->second = &field;
        else
            m_fields.insert(at, {field.Tag(), &field});
    }
}

const SaveField* HeapObjSaveTable::FindEntryById(int32_t tag) const {
    const auto at = std::lower_bound(m_fields.begin(), m_fields.end(), tag, IsBefore);
    return at != m_fields.end() && at->first == tag ? at->second : nullptr;
}
const SLTag* HeapObjSaveTable::FindById(int32_t tag) const {
    const SaveField* field = FindEntryById(tag);
    return field ? &kRows[size_t(field->row)] : &kEndOfTags;
}
const SLTag* HeapObjSaveTable::FindByName(const char* name) const {
    // The list isn't sorted by name, so this looks at one field after the other.
    for (const auto& [tag, field] : m_fields) {
        if (!std::strcmp(kSaveTagNames[field->row], name)) return &kRows[size_t(field->row)];
    }
    return &kEndOfTags;
}
