// Named values that programs keep with the objects of a VI's panel, by the objects' UIDs. All clones share them.
#pragma once
#include <map>

#include "vi/TagDataTable.h"

class ObjectTagRegistry {
public:
    TagDataTable* Find(uint32_t uid);  // null when the object has no tags
    TagDataTable& Ensure(uint32_t uid) { return m_tables[uid]; }
    bool Delete(uint32_t uid, const std::string& name);
    void RemoveObject(uint32_t uid) { m_tables.erase(uid); }

    // Sets the tag of all objects that have it, and answers how many these are.
    int32_t SetWhereItIs(const std::string& name, const QxVariant& value);
    int32_t SetAttributeWhereItIs(const std::string& name, uint32_t attribute);
    int32_t DeleteEverywhere(const std::string& name);
    int32_t Clear();  // answers how many tags there were

    MgErr Read(QXDataReader& reader);  // reads the saved format

private:
    std::map<uint32_t, TagDataTable> m_tables;  // by UID; no table is empty
};

ObjectTagRegistry* GetObjectTags(const VirtualInstrument& vi);  // null when no object has ever had a tag
ObjectTagRegistry& EnsureObjectTags(VirtualInstrument& vi);
