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
        MgErr readErr = 0;  // of a value in the file that can't be read here; it is void then
    };
    const std::vector<Tag>& All() const { return m_tags; }  // in the order of their making
    const Tag* Find(const std::string& name) const;
    // Takes a copy. attribute: null leaves that of a tag that exists. previous, which may be null, gets the old value.
    MgErr Set(const std::string& name, const QxVariant& value, const uint32_t* attribute = nullptr,
              QxVariant* previous = nullptr);
    bool SetAttribute(const std::string& name, uint32_t attribute);  // false: there is no such tag
    bool Delete(const std::string& name);
    void Clear() { m_tags.clear(); }

    // As saved. What is read joins what is there.
    MgErr Read(QXDataReader& reader);
    MgErr ReadTag(QXDataReader& reader);
    MgErr Write(QXDataWriter& writer) const;

private:
    std::vector<Tag> m_tags;
};

TagDataTable* GetVITagTable(const VirtualInstrument& vi);  // null when it has never had a tag
TagDataTable& EnsureVITagTable(VirtualInstrument& vi);     // throws when memory runs out
