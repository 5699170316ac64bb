// Named values that programs keep with a VI, each with a word of attributes: 1 for those that are saved with it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"
#include "tdcore/QxVariant.h"

class QXDataReader;
class QXDataWriter;
class VirtualInstrument;

class TagDataTable {
public:
    struct Tag {
        std::string name;
        uint32_t attribute = 0;
        std::unique_ptr<QxVariant> value;
        MgErr readErr = 0;  // the error of a saved value that can't be read here, and is void
    };
    const std::vector<Tag>& All() const { return m_tags; }  // in the order in which they were made
    const Tag* Find(const std::string& name) const;
    // Sets a tag to a copy of the value. attribute null: an existing tag keeps its attribute. previous, which may be
    // null, gets the old value.
    MgErr Set(const std::string& name, const QxVariant& value, const uint32_t* attribute = nullptr,
              QxVariant* previous = nullptr);
    bool SetAttribute(const std::string& name, uint32_t attribute);  // false: there is no such tag
    bool Delete(const std::string& name);
    void Clear() { m_tags.clear(); }

    // Read the saved format. Tags that are read are added to the present ones.
    MgErr Read(QXDataReader& reader);
    MgErr ReadTag(QXDataReader& reader);
    MgErr Write(QXDataWriter& writer) const;

private:
    std::vector<Tag> m_tags;
};

TagDataTable* GetVITagTable(const VirtualInstrument& vi);  // null when the VI has never had a tag
TagDataTable& EnsureVITagTable(VirtualInstrument& vi);     // throws when memory runs out
