// Names an item that can be linked to, whether or not it is in memory: by its qualified name, its application context
// and its path. Copies are cheap: equal identities share one record. Any thread may use them.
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

enum LinkLocation : int32_t {  // where the file of an item is
    kInArchiveFile = 0,
    kPlainFile = 1,
    kNoLocation = 2,  // the item has no absolute path
    kInZipFile = 3,
    kInPackedLibraryFile = 4,
};

class LinkIdentity {
public:
    LinkIdentity() = default;  // null
    // An empty name becomes one with a single empty segment. path may be null. Null when memory runs out.
    static LinkIdentity Intern(const QualifiedName& name, uint64_t context, Path path);
    static LinkIdentity InitFromPath(Path path, uint64_t context);  // the name is that of the file
    // The same item with one thing changed; null for a null identity. A null path means none.
    LinkIdentity WithQualifiedName(const QualifiedName& name) const;
    LinkIdentity WithContext(uint64_t context) const;
    LinkIdentity WithPath(Path path) const;
    LinkIdentity(const LinkIdentity& other);
    LinkIdentity(LinkIdentity&& other) noexcept : m_record(std::exchange(other.m_record, nullptr)) {}
    // Replaces the record in one step: programs may ask for their VI's identity while it is renamed. The VI keeps the
    // old record.
    LinkIdentity& operator=(LinkIdentity other) noexcept {
        LinkIdentityRecord* const before = m_record;
        __atomic_store_n(&m_record, other.m_record, __ATOMIC_RELEASE);
        other.m_record = before;
        return *this;
    }
    ~LinkIdentity();

    // The answers are valid as long as the identity. A null identity has empty texts and a null path.
    bool IsNull() const { return !m_record; }
    const QualifiedName& GetQualifiedName() const;
    const std::string& GetName() const;           // the last segment
    const std::string& GetDisplayString() const;  // "library:name"
    uint64_t GetContext() const;
    Path GetPath() const;
    LinkLocation GetKind() const;  // found out only once
    bool IsInPackedLibrary() const;
    // Hashes of the last segment. The first is below kLinkIdentityBuckets, and is a part of the names of clones.
    uint32_t GetHash() const;
    uint32_t GetWideHash() const;

    bool SameRecord(const LinkIdentity& other) const { return m_record == other.m_record; }
    // Whether both have the same names and context, wherever the files are; false for null.
    bool Matches(const LinkIdentity& other) const;
    bool operator==(const LinkIdentity& other) const { return Matches(other); }
    // Compares names, then contexts: -1, 0 or 1. A null identity equals nothing: -1.
    int32_t Compare(const LinkIdentity& other) const;
    bool operator<(const LinkIdentity& other) const;
    int32_t CompareOwnNames(const LinkIdentity& other) const;  // as Compare, but by the last segments

    // These are false for null identities.
    bool SameNameAndPath(const LinkIdentity& other) const;  // only the last segment counts, in any context
    bool IsSameItemInOtherContext(const LinkIdentity& other) const;
    // Whether the other name begins with this whole name, in the same context. childOnly: it has exactly one segment
    // more.
    bool IsPrefixOf(const LinkIdentity& other, bool childOnly) const;

    // The saved form. The path begins with a symbolic folder, or is relative to that of relativeTo, where that is
    // possible; reading leaves it like that. The context isn't saved: the reader gives it, or else that of relativeTo
    // is taken. Each of them may be missing when the other is given. On an error *out is null.
    MgErr Flatten(QXDataWriter& writer, const LinkIdentity& relativeTo) const;
    static MgErr Unflatten(QXDataReader& reader, const LinkIdentity& relativeTo, uint64_t context, LinkIdentity* out);

private:
    LinkIdentityRecord* m_record = nullptr;
};
DebugStream& operator<<(DebugStream& stream, const LinkIdentity& identity);
