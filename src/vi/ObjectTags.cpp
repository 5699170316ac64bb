/*
 * Manages the tag tables of a VI's objects, one table for each UID, in a registry that the VI's
 * settings own. Changes to a single tag are left to TagDataTable, while the registry finds the
 * tables, counts what was changed and drops tables that have become empty. The registry itself is
 * made by the first call of EnsureObjectTags.
 */
#include "vi/ObjectTags.h"

#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

TagDataTable* ObjectTagRegistry::Find(uint32_t uid) {
    const auto found = m_tables.find(uid);
    return found == m_tables.end() ? nullptr : &found->second;
}
bool ObjectTagRegistry::Delete(uint32_t uid, const std::string& name) {
    TagDataTable* const tags = Find(uid);
    if (!tags || !tags->Delete(name)) return false;
    // The last tag takes its table with it, which makes pointers from Find for this UID invalid.
    if (tags->All().empty()) m_tables.erase(uid);
    return true;
}

int32_t ObjectTagRegistry::SetWhereItIs(const std::string& name, const QxVariant& value) {
    int32_t count = 0;
    for (auto& [uid, tags] : m_tables) {
        // Set would add a missing tag, so objects without the name have to be passed over first.
        if (!tags.Find(name)) continue;
        // The first failure ends the loop. Objects before it have the new value and are counted;
        // those after it keep the old one.
        if (tags.Set(name, value)) break;
        count++;
    }
    return count;
}
int32_t ObjectTagRegistry::SetAttributeWhereItIs(const std::string& name, uint32_t attribute) {
    int32_t count = 0;
    for (auto& [uid, tags] : m_tables) count += tags.SetAttribute(name, attribute);
    return count;
}
int32_t ObjectTagRegistry::DeleteEverywhere(const std::string& name) {
    int32_t count = 0;
    for (auto& [uid, tags] : m_tables) count += tags.Delete(name);
    // Empty tables go after the loop, since erasing one inside it would invalidate the iterator in
    // use.
    std::erase_if(m_tables, [](const auto& one) { return one.second.All().empty(); });
    return count;
}
int32_t ObjectTagRegistry::Clear() {
    int32_t count = 0;
    for (const auto& [uid, tags] : m_tables) count += int32_t(tags.All().size());
    m_tables.clear();
    return count;
}

// Big-endian: u32 tags | for each: u32 UID of its object, and the tag in the format of TagDataTable.
MgErr ObjectTagRegistry::Read(QXDataReader& reader) {
    return TryMgErr([&]() -> MgErr {
        // The count comes from the data and may be too high; the status of the reader ends the
        // loop when the bytes run out.
        for (uint32_t left = reader.ReadUInt32(); left && !reader.Status(); left--) {
            const uint32_t uid = reader.ReadUInt32();
            TagDataTable& tags = Ensure(uid);
            const MgErr err = tags.ReadTag(reader);
            // When the first tag of an object can't be read, the table that Ensure just made is
            // removed again. This must come before the return, and tags must not be used after it.
            if (tags.All().empty()) RemoveObject(uid);
            if (err) return err;
        }
        return reader.Status();
    });
}

ObjectTagRegistry* GetObjectTags(const VirtualInstrument& vi) {
    return vi.Settings().objectTags.get();
}
ObjectTagRegistry& EnsureObjectTags(VirtualInstrument& vi) {
    std::unique_ptr<ObjectTagRegistry>& tags = vi.Settings().objectTags;
    if (!tags) tags = std::make_unique<ObjectTagRegistry>();
    return *tags;
}
