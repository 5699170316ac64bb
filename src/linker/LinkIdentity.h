// Names an item that can be linked to, whether it is in memory or not: by its qualified name, its application context
// and its path. Copies are cheap, and the same three have one record, whoever asks. Any thread may use them.
#pragma once
#include <iosfwd>  // names std::string
#include <utility>

#include "mgcore/Path.h"

class DebugStream;
class QXDataReader;
class QXDataWriter;
class QualifiedName;
struct LinkIdentityRecord;

constexpr uint32_t kLinkIdentityBuckets = 751;

enum LinkLocation : int32_t {  // of an item's file
    kInArchiveFile = 0,
    kPlainFile = 1,
    kNoLocation = 2,  // it has no absolute path
    kInZipFile = 3,
    kInPackedLibraryFile = 4,
};

class LinkIdentity {
public:
    LinkIdentity() = default;  // null
    // A name without segments becomes one that is empty; path may be null. Null when memory runs out.
    static LinkIdentity Intern(const QualifiedName& name, uint64_t context, Path path);
    static LinkIdentity InitFromPath(Path path, uint64_t context);  // named like the file
    // The same item but for one thing; null from null. A null path means none.
    LinkIdentity WithQualifiedName(const QualifiedName& name) const;
    LinkIdentity WithContext(uint64_t context) const;
    LinkIdentity WithPath(Path path) const;
    LinkIdentity(const LinkIdentity& other);
    LinkIdentity(LinkIdentity&& other) noexcept : m_record(std::exchange(other.m_record, nullptr)) {}
    // In one step: programs ask for that of their VI while it is renamed, which keeps what it was called.
    LinkIdentity& operator=(LinkIdentity other) noexcept {
        LinkIdentityRecord* const before = m_record;
        __atomic_store_n(&m_record, other.m_record, __ATOMIC_RELEASE);
        other.m_record = before;
        return *this;
    }
    ~LinkIdentity();

    // Valid as long as the identity. Those of the null identity are empty, its path is null.
    bool IsNull() const { return !m_record; }
    const QualifiedName& GetQualifiedName() const;
    const std::string& GetName() const;           // its last segment
    const std::string& GetDisplayString() const;  // "library:name"
    uint64_t GetContext() const;
    Path GetPath() const;
    LinkLocation GetKind() const;  // found out once
    bool IsInPackedLibrary() const;
    // Of its last segment. The first is below kLinkIdentityBuckets; it stands in the names of clones.
    uint32_t GetHash() const;
    uint32_t GetWideHash() const;

    bool SameRecord(const LinkIdentity& other) const { return m_record == other.m_record; }
    bool Matches(const LinkIdentity& other) const;  // wherever they lie; false for null
    bool operator==(const LinkIdentity& other) const { return Matches(other); }
    // By name, then by context: -1, 0 or 1. A null one equals nothing: -1.
    int32_t Compare(const LinkIdentity& other) const;
    bool operator<(const LinkIdentity& other) const;
    int32_t CompareOwnNames(const LinkIdentity& other) const;  // as Compare, but by the last segments

    // All false for null.
    bool SameNameAndPath(const LinkIdentity& other) const;  // the last segments, in any context
    bool IsSameItemInOtherContext(const LinkIdentity& other) const;
    // Whether all names of this one lead the other's, in the same context; with childOnly it has exactly one more.
    bool IsPrefixOf(const LinkIdentity& other, bool childOnly) const;

    // As saved: the path begins with a symbolic folder, or is relative to that of relativeTo, where it can be. Reading
    // leaves it like that. The context is not saved: without one, that of relativeTo is taken. Either may be none when
    // the other is given. On an error *out is null.
    MgErr Flatten(QXDataWriter& writer, const LinkIdentity& relativeTo) const;
    static MgErr Unflatten(QXDataReader& reader, const LinkIdentity& relativeTo, uint64_t context, LinkIdentity* out);

private:
    LinkIdentityRecord* m_record = nullptr;
};
DebugStream& operator<<(DebugStream& stream, const LinkIdentity& identity);
