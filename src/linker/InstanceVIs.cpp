/*
 * Works out the names and paths of VIs that live inside another file: instances in their owner,
 * and pieces in an amalgamator. One group of functions goes from container to contained item and
 * back, and the Fix functions bring a name into line with a path whose containing file is now
 * called something else. Another pair builds and parses default instance names with fixed columns.
 * InstanceVITable reads the owner's list of instances and finds a resource number by name.
 */
#include "linker/InstanceVIs.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Resources.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"

static constexpr char kInstance[] = "Instance";

bool IsInstanceVIName(const QualifiedName& name) {
    // The marker is the last part but one: {"Main.vi", "Instance", "A.vi"} has it at index 1.
    return name.Size() >= 2 && name[name.Size() - 2] == kInstance;
}
bool IsInstanceVIIdentity(const LinkIdentity& identity) {
    return IsInstanceVIName(identity.GetQualifiedName());
}
bool IsInstanceVI(const VirtualInstrument* vi) {
    // This goes by the VI's flag, while the two functions above go by the name alone.
    return vi && vi->flags2 & vi2IsInstance;
}

bool AreRelatedInstanceIdentities(const LinkIdentity& a, const LinkIdentity& b) {
    if (!IsInstanceVIIdentity(a) && !IsInstanceVIIdentity(b)) return false;
    for (const LinkIdentity* const one : {&a, &b}) {
        // An identity without a path can't be excluded by its file type and is judged by its name
        // only.
        if (!FIsAPath(one->GetPath())) continue;
        const uint32_t type = PathStringTypeFromExtension(PathRef(one->GetPath()).ElementName());
        for (const char* library : {"LIBR", "QXXC", "CLIB", "QXSC", "LIBP"})
            if (type == FourCC({library[0], library[1], library[2], library[3], 0})) return false;
    }
    const QualifiedName &first = a.GetQualifiedName(), &second = b.GetQualifiedName();
    // The shorter name must be the beginning of the longer one. {"Main.vi"} and {"Main.vi",
    // "Instance", "A.vi"} are compared in one part and are related; two instances of one owner
    // differ in the third part and aren't.
    return first.StartsWithSameNames(second, std::min(first.Size(), second.Size()));
}

// The item that contains this one: its name has so many parts less, and its path is that of the containing file.
static LinkIdentity ContainerOf(const LinkIdentity& identity, int32_t parts, bool isInPath) {
    const QualifiedName& name = identity.GetQualifiedName();
    if (name.Size() < 2) {
        DbgMsg(kDWarn) << "Being asked to compute owner identity on non-instance format name " << identity;
        return {};
    }
    QualifiedName owner;
    // Failure gives a null identity, which callers have to test for.
    if (owner.PrependNames(name, std::min(parts, name.Size()))) return {};
    const bool hasPath = FIsAPath(identity.GetPath());
    const AutoPath path(hasPath && isInPath ? PathRef(identity.GetPath()).Parent() : PathRef(identity.GetPath()));
    return LinkIdentity::Intern(owner, identity.GetContext(), hasPath ? path.Get() : nullptr);
}

LinkIdentity GetInstanceVIIdentity(const LinkIdentity& owner, const std::string& text) {
    QualifiedName name;
    if (name.Assign(owner.GetQualifiedName()) || name.Insert(kInstance, name.Size()) || name.Insert(text, name.Size()))
        return {};
    if (!FIsAPath(owner.GetPath())) return LinkIdentity::Intern(name, owner.GetContext(), nullptr);
    PathRef path(owner.GetPath());
    // The marker goes into the name but not into the path. An owner {"Main.vi"} at /p/Main.vi with
    // the text "A.vi" gives {"Main.vi", "Instance", "A.vi"} at /p/Main.vi/A.vi.
    return LinkIdentity::Intern(name, owner.GetContext(), AutoPath(path.Append(text)));
}
LinkIdentity GetOwnerIdentity(const LinkIdentity& instance) {
    // Two parts of the name go, the marker and the instance's own, but just one element of the
    // path.
    return ContainerOf(instance, 2, true);
}

// Replaces one part of the name, to follow the path.
static MgErr Rename(LinkIdentity* identity, int32_t index, const std::string& text) {
    QualifiedName name;
    if (const MgErr err = name.Assign(identity->GetQualifiedName())) return err;
    // Callers compute the index from the size of the name, so it can fall below 0. The identity is
    // replaced only at the very end and stays unchanged on error.
    if (index < 0 || index >= name.Size()) return kErrGeneric;
    name.Remove(index);
    if (const MgErr err = name.Insert(text, index)) return err;
    const LinkIdentity fixed = identity->WithQualifiedName(name);
    if (fixed.IsNull()) return kErrNoMemory;
    *identity = fixed;
    return kErrNone;
}

MgErr FixInstanceVIIdentity(LinkIdentity* identity) {
    if (!IsInstanceVIIdentity(*identity) || !FIsAPath(identity->GetPath())) return kErrNone;
    int32_t levels = 1;
    LinkIdentity owner = GetOwnerIdentity(*identity);
    // An instance may itself own instances, so this climbs to the outermost owner, whose path ends
    // in the file on disk.
    for (; IsInstanceVIIdentity(owner); levels++) owner = GetOwnerIdentity(owner);
    if (owner.IsNull()) return kErrNoMemory;
    // Each level takes two parts. {"Old.vi", "Instance", "A.vi", "Instance", "B.vi"} has 5 parts
    // and 2 levels: 5 - 1 - 4 = 0, so "Old.vi" takes the name that the file has in the path. A
    // library in front would move the index to 1.
    return Rename(identity, identity->GetQualifiedName().Size() - 1 - 2 * levels,
                  PathRef(owner.GetPath()).ElementName());
}

bool IsAmalgamationPieceName(const QualifiedName& name) {
    return name.Size() >= 2 && PathStringTypeFromExtension(name[name.Size() - 2]) == FourCC("QXSC");
}
LinkIdentity GetAmalgamatorIdentity(const LinkIdentity& piece) {
    return ContainerOf(piece, 1, true);
}
LinkIdentity GetAmalgamationPieceIdentity(Path amalgamator, const LinkIdentity& piece) {
    PathRef path(amalgamator);
    // Without a path for the amalgamator the piece gets none either, rather than its bare name.
    if (path.IsAPath()) path.Append(piece.GetName());
    return piece.WithPath(AutoPath(path));
}
MgErr FixAmalgamationPieceIdentity(LinkIdentity* identity) {
    const QualifiedName& name = identity->GetQualifiedName();
    const PathRef path(identity->GetPath());
    if (!IsAmalgamationPieceName(name) || path.Depth() < 2) return kErrNone;
    // The amalgamator is the part before the last. For a piece at /p/New/S.vi that part becomes
    // "New"; the depth test above ensures that there is such a parent.
    return Rename(identity, name.Size() - 2, path.Parent().ElementName());
}

// "Instance " | the number in 11 characters | the length of the owner's name in 3 | that name | " .vi"
static constexpr char kPrefix[] = "Instance ", kSuffix[] = " .vi";
// sizeof counts the terminating zero, hence the 1 less: the prefix has 9 characters.
static constexpr size_t kPrefixSize = sizeof kPrefix - 1, kNumberSize = 11, kLengthSize = 3;

MgErr MakeDefaultInstanceName(const std::string& owner, int32_t resourceId, std::string* name) {
    // 9 for the prefix, 11 and 3 for the numbers, 228 for the owner and 4 for the suffix make 255.
    constexpr size_t kLongest = 228;  // so that the whole name fits into 255 bytes
    if (owner.size() > kLongest) return kErrGeneric;
    char numbers[32];
    // The widths must match kNumberSize and kLengthSize, by which the parser cuts. Number 12 and
    // "Main.vi" give 9 blanks and "12", then 2 blanks and "7". Even the lowest int32_t fits into
    // 11 characters.
    snprintf(numbers, sizeof numbers, "%11d%3d", resourceId, static_cast<int>(owner.size()));
    return TryMgErr([&] { *name = kPrefix + (numbers + owner) + kSuffix; });
}

bool ParseDefaultInstanceName(const std::string& name, std::string* owner, int32_t* resourceId) {
    constexpr size_t kOwner = kPrefixSize + kNumberSize + kLengthSize;
    // The fixed part is 23 characters long; this test keeps the substr calls below within the
    // name. The prefix may be in any case.
    if (name.size() < kOwner || strncasecmp(name.c_str(), kPrefix, kPrefixSize)) return false;
    const long number = strtol(name.substr(kPrefixSize, kNumberSize).c_str(), nullptr, 10);
    const long length = strtol(name.substr(kPrefixSize + kNumberSize, kLengthSize).c_str(), nullptr, 10);
    // Text that isn't a number reads as 0 and is refused here. The length may reach at most to the
    // end of the name; what follows the owner isn't compared with the suffix. The results are
    // written only after this test.
    if (number <= 0 || number > INT32_MAX || length < 1 || static_cast<size_t>(length) > name.size() - kOwner)
        return false;
    *resourceId = static_cast<int32_t>(number);
    *owner = name.substr(kOwner, static_cast<size_t>(length));
    return true;
}

// The list in the owner's file: u32 count, then for each a length byte and the name, in 256 bytes. The place of an
// instance in this list, from 1, is the number of its resource.
MgErr InstanceVITable::Build(uint32_t file) {
    constexpr int64_t kEntry = 256;
    m_byName.clear();
    m_ids.clear();
    UHandle data = nullptr;
    // A file without the list has no instances: the table stays empty and that is no error.
    if (RGet(file, FourCC("VINS"), 0, &data)) return kErrNone;
    const int64_t size = DSGetHandleSize(data);
    uint32_t count = 0;
    if (size < int64_t{sizeof count}) return kErrNone;
    std::memcpy(&count, *data, sizeof count);
    // The count is stored with its high byte first. It is limited to the whole entries that the
    // data holds: 600 bytes have room for (600 - 4) / 256 = 2, whatever the count says.
    count = std::min(__builtin_bswap32(count), static_cast<uint32_t>((size - int64_t{sizeof count}) / kEntry));
    return TryMgErr([&] {
        for (uint32_t i = 0; i < count; i++) {
            const uint8_t* const entry = *data + sizeof count + i * kEntry;
            // The length byte is at most 255, so a name can't run past its 256 bytes. A duplicate
            // is left out, but later entries keep the number of their place.
            Insert({reinterpret_cast<const char*>(entry + 1), entry[0]}, static_cast<int32_t>(i + 1));
        }
    });
}

bool InstanceVITable::Insert(const std::string& name, int32_t resourceId) {
    // Names and numbers must both be unique; when either is taken, the table stays as it was.
    if (m_byName.contains(name) || m_ids.contains(resourceId)) {
        DbgMsg(kDWarn) << "Tried to insert duplicate " << (m_byName.contains(name) ? "name" : "RsrcID") << " entry ("
                       << name.c_str() << ", " << resourceId << ") into InstanceVITable";
        return false;
    }
    m_byName.emplace(name, resourceId);
    m_ids.insert(resourceId);
    return true;
}
int32_t InstanceVITable::Lookup(const std::string& name) const {
    const auto found = m_byName.find(name);
    // No entry from the file has the number -1, since those count from 1.
    return found == m_byName.end() ? -1 : found->second;
}
std::vector<std::string> InstanceVITable::Names() const {
    std::vector<std::string> names;
    for (const auto& [name, id] : m_byName) names.push_back(name);
    return names;
}
