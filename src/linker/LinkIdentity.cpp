// The table of all identities in use. A record leaves the table with the last identity that uses it. Only under the
// lock of its bucket can the count of a record go from 0 to 1, or the record end.
#include "linker/LinkIdentity.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "archives/QXLibp.h"
#include "context/BoundFile.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Archives.h"
#include "qxrt/PseudoPaths.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"

// Apart from count and location, a record doesn't change once it is in the table, so it can be
// read without the lock. Equal name, context and path lead to the same record.
struct LinkIdentityRecord {
    QualifiedName name;
    std::string display;
    uint64_t context;
    AutoPath path;
    // Of the last name alone, while BucketOf takes in the owners, the context and the path.
    uint32_t nameHash;
    // Lets the destructor find the bucket without hashing again.
    uint32_t bucket;
    // Filled in by GetKind when first needed; kNoLocation means that it isn't known yet.
    std::atomic<int32_t> location{kNoLocation};
    // Starts at 1 for the identity that Intern returns. Later access goes through the __atomic
    // functions.
    uint32_t count = 1;
};

namespace {

struct Bucket {
    std::mutex mutex;
    // These pointers don't count as uses; the last identity takes its record out and deletes it.
    std::vector<LinkIdentityRecord*> records;
};
constexpr uint32_t kBuckets = 8191;
// The table is never destroyed: identities in static objects may go after it.
Bucket& BucketAt(uint32_t index) {
    struct Buckets {
        Bucket all[kBuckets];
    };
    static Lasting<Buckets> buckets;
    return (*buckets).all[index];
}

bool IsSamePath(Path a, Path b) {
    // A null path equals only another null, and FPathCmp is spared nulls.
    return a && b ? !FPathCmp(a, b) : a == b;
}

int32_t CompareContexts(const LinkIdentityRecord& a, const LinkIdentityRecord& b) {
    // Compared rather than subtracted, as a difference of two uint64_t need not fit into the
    // result.
    return a.context < b.context ? -1 : a.context > b.context;
}

// Of all that tells identities apart: a damaged file may have any number whose last names are the same.
uint32_t BucketOf(const QualifiedName& name, uint64_t context, Path path) {
    // This takes the element's address, not its text. Equal paths must therefore share their
    // element, or the same identity could end up in two buckets.
    size_t hash = context + (path && path->Depth() ? reinterpret_cast<uintptr_t>(path->Element()) >> 4 : 0);
    for (int32_t i = 0; i < name.Size(); i++) hash = hash * 31 + std::hash<std::string>()(name[i]);
    return static_cast<uint32_t>(hash % kBuckets);
}

const std::string kNoText;

// Reads the record while another thread may replace it. The old record of a VI stays: see
// VirtualInstrument::SetIdentity.
LinkIdentityRecord* Now(LinkIdentityRecord* const& record) {
    return __atomic_load_n(&record, __ATOMIC_ACQUIRE);
}

}  // namespace

// Finds the record for this name, context and path, or adds one. Whatever doesn't need the table
// is prepared before the lock is taken. After an error the result is a null identity and the table
// is as before.
LinkIdentity LinkIdentity::Intern(const QualifiedName& given, uint64_t context, Path path) {
    LinkIdentity identity;
    const MgErr err = TryMgErr([&]() -> MgErr {
        auto made = std::make_unique<LinkIdentityRecord>();
        if (MgErr failed = made->name.Assign(given)) return failed;
        // A record has at least one name, if only an empty one, so that Last() has something to
        // return.
        if (!made->name.Size())
            if (MgErr failed = made->name.Insert(std::string(), 0)) return failed;
        made->nameHash = TextHash(made->name.Last(), true);  // the hash is visible to users in the names of clones
        made->bucket = BucketOf(made->name, context, path);
        Bucket& bucket = BucketAt(made->bucket);
        const std::lock_guard lock(bucket.mutex);
        for (LinkIdentityRecord* record : bucket.records) {
            // The hash is a quick first test. Different names may share it, so the names
            // themselves are compared as well.
            if (record->nameHash != made->nameHash || record->context != context || !(record->name == made->name) ||
                !IsSamePath(record->path, path))
                continue;
            // Relaxed order is enough, because the last user needs this same lock before it can
            // end the record.
            __atomic_fetch_add(&record->count, 1, __ATOMIC_RELAXED);
            identity.m_record = record;
            return kErrNone;
        }
        if (MgErr failed = made->name.ToString(&made->display)) return failed;
        // The record needs a copy of its own, as the caller keeps the given path.
        if (path) {
            *made->path.Var() = FEmptyPath(nullptr);
            if (!made->path) return kErrNoMemory;
            if (MgErr failed = FPathCpy(made->path, path)) return failed;
        }
        made->context = context;
        // The pointer is released only after push_back: if that throws, made still owns the record
        // and frees it.
        bucket.records.push_back(made.get());
        identity.m_record = made.release();
        return kErrNone;
    });
    if (err) DbgMsg(kDWarn) << "unable to make a link identity: " << err;
    return identity;
}

LinkIdentity LinkIdentity::InitFromPath(Path path, uint64_t context) {
    QualifiedName name;
    const MgErr err =
        TryMgErr([&] { return name.Insert(FIsAPath(path) ? PathRef(path).ElementName() : std::string(), 0); });
    return err ? LinkIdentity() : Intern(name, context, path);
}

LinkIdentity LinkIdentity::WithQualifiedName(const QualifiedName& name) const {
    // Like the next two, this replaces one part, keeps the others, and leaves this identity alone.
    // Null stays null.
    return m_record ? Intern(name, GetContext(), GetPath()) : LinkIdentity();
}
LinkIdentity LinkIdentity::WithContext(uint64_t context) const {
    return m_record ? Intern(GetQualifiedName(), context, GetPath()) : LinkIdentity();
}
LinkIdentity LinkIdentity::WithPath(Path path) const {
    return m_record ? Intern(GetQualifiedName(), GetContext(), path) : LinkIdentity();
}

LinkIdentity::LinkIdentity(const LinkIdentity& other) : m_record(Now(other.m_record)) {
    // No lock is needed: the other identity holds the record, so its count is at least 1.
    if (m_record) __atomic_fetch_add(&m_record->count, 1, __ATOMIC_RELAXED);
}

LinkIdentity::~LinkIdentity() {
    if (!m_record) return;
    // With a count of 2, the exchange makes it 1 and the work is done. With 1, the lock comes
    // first, since Intern may be raising the count at that moment. When an exchange fails, count
    // gets the current value and the loop tests it again.
    uint32_t count = __atomic_load_n(&m_record->count, __ATOMIC_RELAXED);
    while (count > 1)  // only the last one needs the lock
        if (__atomic_compare_exchange_n(&m_record->count, &count, count - 1, true, __ATOMIC_RELEASE, __ATOMIC_RELAXED))
            return;
    Bucket& bucket = BucketAt(m_record->bucket);
    const std::lock_guard lock(bucket.mutex);
    if (__atomic_sub_fetch(&m_record->count, 1, __ATOMIC_ACQ_REL)) return;  // somebody has found the record meanwhile
    // Still under the lock of the last decrement, so Intern can't come across a record whose count
    // is 0.
    std::erase(bucket.records, m_record);
    delete m_record;
}

const QualifiedName& LinkIdentity::GetQualifiedName() const {
    // Read just once, so that the test and the use see the same record.
    const LinkIdentityRecord* const record = Now(m_record);
    return record ? record->name : QualifiedName::Empty();
}
const std::string& LinkIdentity::GetName() const {
    return GetQualifiedName().Last();
}
const std::string& LinkIdentity::GetDisplayString() const {
    const LinkIdentityRecord* const record = Now(m_record);
    return record ? record->display : kNoText;
}
uint64_t LinkIdentity::GetContext() const {
    const LinkIdentityRecord* const record = Now(m_record);
    return record ? record->context : 0;
}
Path LinkIdentity::GetPath() const {
    const LinkIdentityRecord* const record = Now(m_record);
    // The path stays the record's and is shared; whoever wants to change it must copy it first, as
    // Flatten does.
    return record ? record->path.Get() : nullptr;
}

LinkLocation LinkIdentity::GetKind() const {
    // Null identities and paths that aren't absolute get no location, and nothing is remembered
    // for them.
    if (!m_record || !FIsAbsPath(GetPath())) return kNoLocation;
    int32_t location = m_record->location;
    if (location != kNoLocation) return static_cast<LinkLocation>(location);
    TryMgErr([&] {
        const PathRef path(GetPath()), holder = path.Parent();
        // A folder can't be a bound file, so the question is skipped. Otherwise a bound file's
        // kind has precedence over what the disk shows. With none bound, /p/Tools/Main.vi is
        // kInArchiveFile if /p/Tools is a file, but neither a packed library nor a zip file.
        const int32_t bound = holder.IsFolder() ? -1 : GetBoundFileKind(GetContext(), holder);
        location = bound >= 0                 ? (bound == IBoundFile::kWithItems ? kInZipFile : kInArchiveFile)
                   : holder.IsFolder()        ? kPlainFile
                   : QXLibpPathInQXLibp(path) ? kInPackedLibraryFile
                   : ZipPathInZip(GetPath())  ? kInZipFile
                   : holder.IsFile()          ? kInArchiveFile
                                              : kPlainFile;
    });
    // Remembered for all identities that share the record. If an exception ended the search, this
    // is still kNoLocation, and the next call tries again.
    m_record->location = location;
    return static_cast<LinkLocation>(location);
}

bool LinkIdentity::IsInPackedLibrary() const {
    // The name can tell even without a path: Tools.qxlibp:Main.vi is inside one, while
    // Tools.qxlibp alone has no colon after it and is not found by this test.
    return GetKind() == kInPackedLibraryFile || GetDisplayString().find(".qxlibp:") != std::string::npos;
}

uint32_t LinkIdentity::GetHash() const {
    return m_record ? m_record->nameHash % kLinkIdentityBuckets : 0;
}
uint32_t LinkIdentity::GetWideHash() const {
    return m_record ? m_record->nameHash : 0;
}

bool LinkIdentity::Matches(const LinkIdentity& other) const {
    // Null matches nothing, not even another null. Paths don't count, so two different records can
    // match.
    if (!m_record || !other.m_record) return false;
    return m_record == other.m_record ||
           (m_record->context == other.m_record->context && m_record->name == other.m_record->name);
}

int32_t LinkIdentity::Compare(const LinkIdentity& other) const {
    // With a null on either side the result is -1, in both directions, so the order means
    // something only for two real identities. Those that differ only in their paths give 0.
    if (!m_record || !other.m_record) return -1;
    if (const int32_t order = m_record->name.Compare(other.m_record->name)) return order < 0 ? -1 : 1;
    return CompareContexts(*m_record, *other.m_record);
}

int32_t LinkIdentity::CompareOwnNames(const LinkIdentity& other) const {
    if (!m_record || !other.m_record) return -1;
    // Owners are left out here: X:B and Y:B in the same context give 0.
    if (const int32_t order = GetName().compare(other.GetName())) return order < 0 ? -1 : 1;
    return CompareContexts(*m_record, *other.m_record);
}

bool LinkIdentity::SameNameAndPath(const LinkIdentity& other) const {
    // Owners and contexts may differ; two null paths count as the same.
    return m_record && other.m_record && GetName() == other.GetName() && IsSamePath(GetPath(), other.GetPath());
}

bool LinkIdentity::IsSameItemInOtherContext(const LinkIdentity& other) const {
    return SameNameAndPath(other) && GetContext() != other.GetContext();
}

bool LinkIdentity::IsPrefixOf(const LinkIdentity& other, bool childOnly) const {
    if (!m_record || !other.m_record || GetContext() != other.GetContext()) return false;
    const QualifiedName &names = m_record->name, &others = other.m_record->name;
    // A is a prefix of A, A:B and A:B:C, but with childOnly just of A:B.
    if (others.Size() < names.Size() || (childOnly && others.Size() != names.Size() + 1)) return false;
    return names.StartsWithSameNames(others, names.Size());
}

bool LinkIdentity::operator<(const LinkIdentity& other) const {
    // Compare returns -1 for nulls either way round, which would put each before the other, so
    // they are excluded first.
    return m_record && other.m_record && Compare(other) < 0;
}

// Padding to 4 | u32 names | each a length byte and the name | padding to 2 | the path, flattened
MgErr LinkIdentity::Flatten(QXDataWriter& writer, const LinkIdentity& relativeTo) const {
    AutoPath path;
    // A copy is made because the path is turned into a relative or pseudo path in place, and the
    // record's own is shared. A path that isn't absolute is written as it is.
    if (FIsAPath(GetPath())) {
        *path.Var() = FEmptyPath(nullptr);
        if (!path) return kErrNoMemory;
        if (const MgErr err = FPathCpy(path, GetPath())) return err;
        const Path reference = FIsAPath(relativeTo.GetPath()) ? relativeTo.GetPath() : nullptr;
        if (FIsAbsPath(path) && !PathToPseudoOrRelPath(path, reference, 1, nullptr)) return kErrNoMemory;
    }
    // Names and path, with their padding, must come in the order in which Unflatten reads them.
    // The context is not written; the reader supplies it.
    writer.Align(4);
    if (const MgErr err = GetQualifiedName().Flatten(writer)) return err;
    writer.Align(2);
    writer.WritePath(path);
    return writer.Status();
}

// Up to this version: i32 size | that many bytes of names, each a length byte and the name; an empty one ends them |
// the path, flattened
constexpr uint32_t kLastWithNameBlock = 0x08002107;

static MgErr ReadNameBlock(QXDataReader& reader, QualifiedName* names) {
    std::string block;
    reader.ReadLStrString(block);
    if (const MgErr err = reader.Status()) return err;
    // The bytes 1 'A' 2 'B' 'C' 0 give the names A and BC: the position goes from 0 to 2 to 5,
    // where the zero ends the loop. A block without that zero ends with its size.
    for (size_t at = 0; at < block.size() && block[at];) {
        // Through uint8_t, as a plain char may be signed and would turn lengths above 127 into
        // huge numbers.
        const size_t length = static_cast<uint8_t>(block[at++]);
        // The position is at most the block's size here, so the subtraction can't wrap around.
        if (length > block.size() - at) return kErrPastEnd;
        if (const MgErr err = names->InsertBytes(block.data() + at, length, names->Size())) return err;
        at += length;
    }
    return kErrNone;
}

MgErr LinkIdentity::Unflatten(QXDataReader& reader, const LinkIdentity& relativeTo, uint64_t context,
                              LinkIdentity* out) {
    *out = LinkIdentity();
    // The file holds no context, so one of the two arguments has to provide it; context goes first
    // if both do.
    if (!context && relativeTo.IsNull()) {
        DbgMsg(kDWarn) << "Do not pass NULL for both context & relativeTo";
        return kErrGeneric;
    }
    return TryMgErr([&]() -> MgErr {
        QualifiedName names;
        if (reader.GetVersion() > kLastWithNameBlock) {
            reader.Align(4);
            if (const MgErr err = names.Unflatten(reader)) return err;
            reader.Align(2);
        } else if (const MgErr err = ReadNameBlock(reader, &names)) {
            return err;
        }
        AutoPath path;
        reader.ReadPath(path.Var());
        // Tested before the table is touched, so that data cut short leaves no identity behind.
        // The path is then used as it was read, and nothing here makes it absolute again.
        if (const MgErr err = reader.Status()) return err;
        *out = Intern(names, context ? context : relativeTo.GetContext(), path);
        // Intern reports a failure only by a null identity, which is passed on as a lack of
        // memory.
        return out->IsNull() ? kErrNoMemory : kErrNone;
    });
}

// Gives, for example, [LinkIdentity "X:B" [ 5], with NULL Context in place of a context of 0.
DebugStream& operator<<(DebugStream& stream, const LinkIdentity& identity) {
    stream << "[LinkIdentity \"" << identity.GetDisplayString().c_str() << "\" [ ";
    if (identity.GetContext())
        stream << identity.GetContext();
    else
        stream << "NULL Context";
    return stream << "]";
}
