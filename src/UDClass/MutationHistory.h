// What the private data of a class were in earlier versions: so data that were saved then can still be read. The
// class's file has it, as text. Any thread may ask.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "UDClass/ClassSource.h"
#include "tdcore/QXDataPtr.h"

struct MutationRecord {
    static constexpr uint32_t kUnchanged = 0xFFFFFFFE, kNew = 0xFFFFFFFF;  // in the map

    uint8_t nameKey = 0;  // 0: the class had its present name
    ClassVersion version;
    TDImpPtr type;
    // For each element of the type, a cluster before what is in it: the element of the record before from which it
    // comes. What is missing is new.
    std::vector<uint32_t> map;
    QXDataPtr defaults;                           // of the type; owned
    uint16_t levelsAdded = 0, levelsRemoved = 0;  // above the class, since then

    MutationRecord() = default;
    MutationRecord(MutationRecord&& other) noexcept;
    MutationRecord& operator=(MutationRecord&& other) noexcept;
    ~MutationRecord() { defaults.Dispose(); }

    MgErr Read(QXDataReader& reader, const LinkIdentity& udClass);
    MgErr Mutate(const QXDataPtr& before, const QXDataPtr& now) const;  // a value of the record before to one of this
};

class MutationHistory {
public:
    // Null for none; it is damaged then, or that of another class.
    static std::shared_ptr<const MutationHistory> Read(const std::string& text, const LinkIdentity& udClass);

    // A value that was saved in another version, to one of the present type. 1401: that version is later; 1402: nobody
    // knows it any more, or the class had other parents then.
    MgErr ReadOldData(QXDataReader& reader, const ClassVersion& version, const ClassVersion& present,
                      const TDImpPtr& type, void* data) const;

private:
    const MutationRecord* Find(const ClassVersion& version) const;
    std::vector<MutationRecord> m_records;  // those of former names first, then in the order of their versions
};
bool operator<(const ClassVersion& a, const ClassVersion& b);
