// What the private data of a class were in earlier versions, and who was above it then: so data that were saved then
// can still be read. The class's file has it, as text. Any thread may ask.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "UDClass/ClassSource.h"
#include "tdcore/QXDataPtr.h"

class OMUDClass;

struct MutationRecord {
    static constexpr uint32_t kUnchanged = 0xFFFFFFFE, kNew = 0xFFFFFFFF;  // in the map
    static constexpr uint16_t kAllLevels = 0xFFFF;

    uint8_t nameKey = 0;  // 0: the class had its present name; else that former name, from 1
    ClassVersion version;
    TDImpPtr type;
    // For each element of the type, a cluster before what is in it: the element of the record before from which it
    // comes, counted the same way. What is missing is new. One kUnchanged: the type is as it was.
    std::vector<uint32_t> map;
    QXDataPtr defaults;   // of the type; owned
    LinkIdentity parent;  // the class above it; without a path
    uint8_t flags = 0;    // this one, and the next two, are only kept
    uint32_t engineVersion = 0;
    std::string comments;
    uint8_t parentNameKey = 0;   // what the class above it was called then
    uint16_t levelsAdded = 0;    // right above the class, since then
    uint16_t levelsRemoved = 0;  // that were there then; kAllLevels: all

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
    MgErr Mutate(const void* before, void* now) const;  // a value of the record before to one of this

private:
    friend class MutationHistory;
    void Swap(MutationRecord& other);
    struct Source {
        TDImpPtr type;  // null for an element that does not exist
        uint32_t offset;
    };
    TDImpPtr m_before;              // the type of the record before
    std::vector<Source> m_sources;  // its elements that the map names, in the order of the map
};

class MutationHistory {
public:
    // That which the text says, or when it is damaged, that of another class or not up to date, only the present
    // version. Null when memory runs out.
    static std::shared_ptr<const MutationHistory> Make(const std::string& text, const OMUDClass& udClass);

    const MutationRecord* Find(uint8_t nameKey, const ClassVersion& version) const;  // null for none
    const std::vector<MutationRecord>& Records() const { return m_records; }         // the present one is the last
    std::string FormerName(uint8_t nameKey) const;
    // A value of the record to one of the class's data, which are of the type.
    MgErr MutateToPresent(const MutationRecord& record, const void* value, const TDImpPtr& type, void* now) const;
    // Whether data of the record are laid out as those of the present version.
    bool IsLikePresent(const MutationRecord& record) const { return &record >= &m_records[m_firstLikePresent]; }

    MgErr Write(const LinkIdentity& udClass, std::string* text) const;  // as class files have it
    MgErr ToG(UHandle* array) const;                                    // of GetMutationHistoryTDR, for programs

private:
    MgErr Read(const std::string& text, const LinkIdentity& udClass);
    MgErr TakePresent(const OMUDClass& udClass);
    void Link(const OMUDClass& udClass);
    std::vector<MutationRecord> m_records;  // those of former names first, then in the order of their versions
    std::vector<std::string> m_formerNames;
    size_t m_firstLikePresent = 0;
    bool m_endsAsClass = false;  // the class's data are of the present record's type
};
bool operator<(const ClassVersion& a, const ClassVersion& b);
