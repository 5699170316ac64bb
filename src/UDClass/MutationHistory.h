// The private data of a class in earlier versions, and its parents at that time. With it, values that were saved then
// can still be read. The class's file contains it as text. Any thread may ask.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "UDClass/ClassSource.h"
#include "tdcore/QXDataPtr.h"

class OMUDClass;

struct MutationRecord {
    static constexpr uint32_t kUnchanged = 0xFFFFFFFE, kNew = 0xFFFFFFFF;  // special entries of the map
    static constexpr uint16_t kAllLevels = 0xFFFF;

    uint8_t nameKey = 0;  // 0: the present name of the class; else the number of a former one, from 1
    ClassVersion version;
    TDImpPtr type;
    // One entry for each element of the type, and for each cluster one before those of its elements: the number of the
    // element in the record before from which the data come. New elements have kNew. A single kUnchanged: the type has
    // not changed.
    std::vector<uint32_t> map;
    QXDataPtr defaults;   // the defaults of the type; owned
    LinkIdentity parent;  // the parent class; without a path
    uint8_t flags = 0;    // this field and the next two are only stored
    uint32_t engineVersion = 0;
    std::string comments;
    uint8_t parentNameKey = 0;   // the parent's name at that time
    uint16_t levelsAdded = 0;    // classes that were inserted directly above the class since then
    uint16_t levelsRemoved = 0;  // classes above it that were removed since then; kAllLevels: all of them

    MutationRecord() = default;
    MutationRecord(MutationRecord&& other) noexcept : MutationRecord() { Swap(other); }
    MutationRecord& operator=(MutationRecord&& other) noexcept {
        Swap(other);
        return *this;
    }
    ~MutationRecord() { defaults.Dispose(); }

    MgErr Read(QXDataReader& reader, const LinkIdentity& udClass);
    MgErr Write(QXDataWriter& writer, const LinkIdentity& udClass) const;
    bool IsUnchanged() const { return map.size() == 1 && map[0] == kUnchanged; }
    MgErr Mutate(const void* before, void* now) const;  // converts a value of the record before to this record

private:
    friend class MutationHistory;
    void Swap(MutationRecord& other);
    struct Source {
        TDImpPtr type;  // null for an element that doesn't exist
        uint32_t offset;
    };
    TDImpPtr m_before;              // the type of the record before
    std::vector<Source> m_sources;  // the source of each entry in the map
};

class MutationHistory {
public:
    // Makes the history from its text. When that is damaged, belongs to another class or isn't up to date, the history
    // has only the present version. Null when memory runs out.
    static std::shared_ptr<const MutationHistory> Make(const std::string& text, const OMUDClass& udClass);

    const MutationRecord* Find(uint8_t nameKey, const ClassVersion& version) const;  // null for none
    // The last record is the present one.
    const std::vector<MutationRecord>& Records() const { return m_records; }
    std::string FormerName(uint8_t nameKey) const;
    // Converts a value of the record to the class's present data, whose type is given.
    MgErr MutateToPresent(const MutationRecord& record, const void* value, const TDImpPtr& type, void* now) const;
    // Whether data of the record have the layout of the present version.
    bool IsLikePresent(const MutationRecord& record) const { return &record >= &m_records[m_firstLikePresent]; }

    MgErr Write(const LinkIdentity& udClass, std::string* text) const;  // writes the text for class files
    // Writes an array of GetMutationHistoryTDR for programs.
    MgErr ToG(UHandle* array) const;

private:
    MgErr Read(const std::string& text, const LinkIdentity& udClass);
    MgErr TakePresent(const OMUDClass& udClass);
    void Link(const OMUDClass& udClass);
    std::vector<MutationRecord> m_records;  // records of former names first, then in the order of versions
    std::vector<std::string> m_formerNames;
    size_t m_firstLikePresent = 0;
    bool m_endsAsClass = false;  // the last record has the type of the class's data
};
bool operator<(const ClassVersion& a, const ClassVersion& b);
