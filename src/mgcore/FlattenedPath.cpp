// The stored form of a path, big-endian. Paths that fit take the older one:
//
//     0 "PTH0" | 4 u32 size of the rest | 8 u16 C type | 10 u16 names | 12 names: length byte, text as in the file
//     system 0 "PTH2" | 4 u32 size of the rest | 8 "abs ", "rel ", "unc ", "!pth" | 12 names: u16 length below 32768,
//     UTF-8 text
//
// "PTH1" is read like "PTH2". A null Path is "PTH0" and eight zero bytes. An up-level step has length 0.
#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathItemElementPriv.h"
#include "mgcore/PathRefPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

namespace {

constexpr uint32_t kTag0 = FourCC("PTH0"), kTag1 = FourCC("PTH1"), kTag2 = FourCC("PTH2");
// Has to stay below 32768. ReadLegacy takes the count as signed, so a higher one would turn
// negative and the path would come back without names.
constexpr uint32_t kMostLegacyNames = 16736;
// The older form has one byte for a length. The newer one has two, but ReadNew takes them as
// signed and refuses negative ones.
constexpr size_t kMostLegacyLength = 255, kMostLength = 32767;

// Not-a-path must stay the last entry: FlattenPathToBuffer searches only those before it and falls
// back on it when none matches.
constexpr struct {
    uint32_t code;
    uint16_t type;
    PathRef::RootKind kind;
} kKinds[] = {
    {FourCC("abs "), kAbsPathType, PathRef::kAbsolute},
    {FourCC("rel "), kRelPathType, PathRef::kRelative},
    {FourCC("unc "), kUNCPathType, PathRef::kUNC},
    {FourCC("!pth"), kNotAPathType, PathRef::kNotAPath},
};

// One name that is too long or not plain ASCII is enough to put the whole path into the newer
// form, as a path has a single tag for all its names.
bool FitsLegacyForm(const PathComponents& names) {
    return !gUTF8Paths && names.size() <= kMostLegacyNames &&
           std::all_of(names.begin(), names.end(), [](const PathItemElement* element) {
               const std::string& name = element->Name();
               return name.size() <= kMostLegacyLength && ValidateUTF8(name.data(), name.size()) == kPlainASCII;
           });
}

// The size counts what follows it: 4 bytes for type and count, then each name with its length
// byte. Names "a" and "bc" give 4 + 2 + 3 = 9, so the whole path takes 17 bytes. With the limits
// of FitsLegacyForm it is at most 4 + 16736 * 256, which fits 32 bits.
void WriteLegacy(const PathComponents& names, uint16_t type, BinDataWriter& out) {
    size_t size = 4;
    for (const PathItemElement* element : names) size += 1 + element->Name().size();
    out.WriteFourCC(kTag0);
    out.WriteUInt32(static_cast<uint32_t>(size));
    out.WriteUInt16(type);
    out.WriteUInt16(static_cast<uint16_t>(names.size()));
    for (const PathItemElement* element : names) out.WritePStrString(element->Name(), 1);
}

// Bytes that the locale can't convert are kept in both directions, so that the path still names its file.
std::string ToUTF8(const std::string& name) {
    std::string text;
    if (ValidateUTF8(name.data(), name.size()) != kPlainASCII && name.find('\0') == name.npos)
        SystemStdStringToUTF8(name, &text);
    // Empty means that the conversion gave nothing or wasn't tried, as for plain ASCII or a name
    // with a zero byte.
    return text.empty() ? name : text;
}
std::string FromUTF8(const std::string& text) {
    std::string name;
    // A name that ToUTF8 had to keep as it was is usually not valid UTF-8, so it passes here
    // unchanged too.
    if (ValidateUTF8(text.data(), text.size()) == kValidUTF8 && text.find('\0') == text.npos)
        name = StdStringToSystem(text, kUTF8Text);
    return name.empty() ? text : name;
}

// The names are collected first because the size stands before them and is known only after their
// conversion. This way a name that is too long also ends the call before anything is written.
void WriteNew(const PathComponents& names, uint32_t code, BinDataWriter& out) {
    std::string body;
    for (const PathItemElement* element : names) {
        const std::string name = ToUTF8(element->Name());
        if (name.size() > kMostLength) return out.SetStatus(kErrBadArg);  // no reader would accept it
        uint16_t length = static_cast<uint16_t>(name.size());
        // Swaps in place, so that the two bytes appended next are already in the stored order.
        out.GetEndianizer()->Copy16Out(&length, &length);
        body.append(reinterpret_cast<const char*>(&length), sizeof length) += name;
    }
    out.WriteFourCC(kTag2);
    out.WriteUInt32(static_cast<uint32_t>(4 + body.size()));
    out.WriteFourCC(code);
    out.WriteBytes(body.data(), body.size());
}

// Only err tells whether reading failed. The readers fill in detail even when they succeed.
struct Failure {
    MgErr err;
    const char* detail;
};

Failure ReadLegacy(BinDataReader& in, uint32_t size, PathRef* path) {
    // A null path has size 0, yet four more bytes follow it. They are consumed here, so that the
    // input stands behind all 12 bytes.
    if (size < 4) {
        in.GetBytes(4);
        *path = PathRef(PathRef::kNull);
        return {in.Status(), "error unflattening PTH0 data, small size"};
    }
    // Takes the whole body at once. The input then stands behind the path even if the type is
    // unknown or the names end before the body does.
    const uint8_t* body = in.GetBytes(size);
    if (!body) return {in.Status(), "PathRef unflatten constructor, read header"};
    const uint16_t type = in.GetEndianizer()->Get16(body);
    const int16_t count = static_cast<int16_t>(in.GetEndianizer()->Get16(body + 2));
    const auto* kind =
        std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& k) { return k.type == type; });
    if (kind == std::end(kKinds)) return {};  // not-a-path
    const uint8_t *at = body + 4, *end = body + size;
    const MgErr err = WalkPath(path, PathItemStorage::Root(kind->kind), [&](PathItemWalk& walk) {
        MgErr failed = kErrNone;
        for (int16_t i = 0; i < count && !failed; i++) {
            // The length byte itself is among the bytes left, hence >=. With 4 left a name of 3
            // bytes just fits; with 3 left it would run past the end.
            if (at == end || *at >= end - at) return MgErr{kErrPastEnd};
            failed = walk.Append({reinterpret_cast<const char*>(at + 1), *at});
            at += 1 + *at;
        }
        return failed;
    });
    return {err, "PathRef unflatten constructor, names"};
}

Failure ReadNew(BinDataReader& in, uint32_t size, PathRef* path) {
    const uint32_t code = in.ReadFourCC();
    if (MgErr err = in.Status()) return {err, "PathRef unflatten constructor, subcode read"};
    const auto* kind =
        std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& k) { return k.code == code; });
    // Unlike an unknown type in the older form, an unknown code is an error.
    if (kind == std::end(kKinds)) return {kErrBadArg, "PathRef unflatten constructor, path type"};
    *path = PathRef(kind->kind);
    // Signed and wider than the size, so that a size below 4 becomes negative and ends as an error
    // instead of wrapping round to a huge rest.
    int64_t left = int64_t{size} - 4;
    while (left >= 2) {
        const int16_t length = in.ReadInt16();
        if (MgErr err = in.Status()) return {err, "PathRef unflatten constructor, name element length read"};
        if (length < 0) return {kErrPastEnd, "PathRef unflatten constructor, name element length negative"};
        left -= 2 + length;
        // Stops before the bytes are fetched, or a wrong length would consume data that follow the
        // path. With 5 bytes left, a name of length 4 needs 6 and leaves -1, which is reported
        // below.
        if (left < 0) break;
        const uint8_t* bytes = length ? in.GetBytes(static_cast<size_t>(length)) : nullptr;
        if (MgErr err = in.Status()) return {err, "PathRef unflatten constructor, name element data read"};
        const std::string text(reinterpret_cast<const char*>(bytes), static_cast<size_t>(length));
        // After an error the path holds the names read so far. The callers of ReadFlattened don't
        // hand it on: one throws, the other drops its local PathRef.
        if (MgErr err = path->AppendName(FromUTF8(text))) return {err, "PathRef unflatten constructor, name"};
    }
    return {left ? kErrPastEnd : kErrNone, "PathRef unflatten constructor, flattened size didn't match"};
}

Failure ReadFlattened(InputBuf* buffer, const Endianizer* order, PathRef* path) {
    if (!buffer || !order) return {kErrBadArg, "PathRef unflatten constructor, NULL parameter"};
    BinDataReader in(buffer, order);
    const uint32_t tag = in.ReadFourCC(), size = in.ReadUInt32();
    if (MgErr err = in.Status()) return {err, "PathRef unflatten constructor, header read"};
    if (tag == kTag0) return ReadLegacy(in, size, path);
    if (tag == kTag1 || tag == kTag2) return ReadNew(in, size, path);
    return {kErrPastEnd, "PathRef unflatten constructor, corrupt flattened format"};
}

}  // namespace

// The default constructor has completed the object before the body runs, so it can be assigned to,
// and its destructor runs if this throws.
PathRef::PathRef(InputBuf* in, const Endianizer* order) : PathRef() {
    const Failure failure = ReadFlattened(in, order, this);
    if (failure.err) ThrowMgErr(failure.err, failure.detail);
}

// Without a buffer it only counts. The result is what this call has added, since the buffer may
// hold earlier data, and 0 after an error.
size_t FlattenPathToBuffer(Path path, OutputBuf* buffer, const Endianizer* order, MgErr* error) {
    PreflightOutputBuf counting;
    BinDataWriter out(buffer ? buffer : &counting, order);
    const uint64_t start = out.GetOutputBuf()->Count();
    *error = TryMgErr([&] {
        if (!path) {
            out.WriteFourCC(kTag0);
            out.WriteUInt64(0);
            return;
        }
        const PathRef::RootKind root = path->GetRootKind();
        const auto* kind =
            std::find_if(std::begin(kKinds), std::end(kKinds) - 1, [&](const auto& k) { return k.kind == root; });
        const PathComponents names(path->Element());
        if (FitsLegacyForm(names))
            WriteLegacy(names, kind->type, out);
        else
            WriteNew(names, kind->code, out);
    });
    // The writer keeps its errors in its status instead of throwing them, among them the one
    // WriteNew sets for a long name.
    if (!*error) *error = out.Status();
    return *error ? 0 : static_cast<size_t>(out.GetOutputBuf()->Count() - start);
}

// Reads into a local PathRef first, so *path is untouched when the data are bad. Without path the
// data are only checked and skipped.
MgErr UnflattenPathFromBuffer(InputBuf* in, Path* path, const Endianizer* order) {
    return TryMgErr([&]() -> MgErr {
        PathRef read;
        if (MgErr err = ReadFlattened(in, order, &read).err) return err;
        // A null path can't be copied into an existing one, so that is an error. If *path is null
        // already, nothing is left to do.
        if (read.GetRootKind() == PathRef::kNull) return path && *path ? kErrBadArg : kErrNone;
        return path ? read.CopyToPath(path) : kErrNone;
    });
}

// Goes over the path twice, first to count and then to write. The buffer must have room for the
// size that a call without a buffer returns, as no length is passed. After an error the size is 0
// and the second pass is left out.
int32_t FFlattenPath(Path path, uint8_t* buffer) {
    MgErr err;
    const size_t size = FlattenPathToBuffer(path, nullptr, GetSwappingEndianizer(), &err);
    if (size > INT32_MAX) return 0;
    if (buffer && size) {
        StaticOutputBuf out(buffer, size);
        FlattenPathToBuffer(path, &out, GetSwappingEndianizer(), &err);
    }
    return err ? 0 : static_cast<int32_t>(size);
}

// Sets *consumed after a failure too, but both callers ignore it then.
static MgErr Unflatten(const uint8_t* buffer, size_t size, Path* path, size_t* consumed) {
    MemInputBuf in(buffer, size);
    const MgErr err = UnflattenPathFromBuffer(&in, path, GetSwappingEndianizer());
    *consumed = static_cast<size_t>(in.Position());
    return err;
}

int32_t FUnFlattenPath(const uint8_t* buffer, Path* path) {
    if (!buffer) return 0;
    // The caller gives no length, so the header has to tell it. The minimum of 4 covers the null
    // path, whose size 0 is followed by four bytes: 8 + 4 = 12.
    const uint32_t size = std::max(GetSwappingEndianizer()->Get32(buffer + 4), 4u);
    size_t consumed;
    return size > INT32_MAX - 8 || Unflatten(buffer, 8 + size_t{size}, path, &consumed)
               ? 0
               : static_cast<int32_t>(consumed);
}

// A failure gives length + 1, which no success can, since reading never consumes more than length.
int32_t FUnFlattenPathLen(const uint8_t* buffer, Path* path, int32_t length) {
    size_t consumed;
    if (!buffer || length < 0 || Unflatten(buffer, static_cast<size_t>(length), path, &consumed)) return length + 1;
    return static_cast<int32_t>(consumed);
}
