/*
 * Gives path values their life cycle: creating the empty default, copying, emptying, destroying,
 * and moving them to and from saved data. A value is one Path pointer, and the methods keep null
 * (no path) apart from the empty path. Path functions of the runtime do the work on a single path;
 * the methods here add the loops, the null cases and the status handling. The end of the file
 * makes the type and registers its factory.
 */
#include "tdcore/TDPath.h"

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "mgcore/Path.h"
#include "mgcore/PathRef.h"
#include "qxrt/Paths.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/QXData.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {
constexpr size_t kLeastFlatSize = 12;  // the size of a missing path
Path& Value(void* data) { return *static_cast<Path*>(data); }
Path Value(const void* data) { return *static_cast<const Path*>(data); }
}  // namespace

TDImpPtr TDPathImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDPathImp); }
TD_ACCEPT(TDPathImp, Path)
void TDPathImp::Dump(const char* prefix) const { DumpStringKind(*this, prefix, "path"); }
uint32_t TDPathImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return CompareTextTypes(*this, other, options);
}

// 0 means that the value is fine, and a null path counts as fine.
uint32_t TDPathImp::VerifyData(const void* data) const {
    constexpr bool kOnlyItsMemory = true;  // checks only the memory: the path may name nothing that exists
    if (!Value(data) || Value(data)->Validate(kOnlyItsMemory)) return 0;
    return LogDataProblem(*this, kBadBlock, data);
}

MgErr TDPathImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    // Looks at the value only if it is initialised; otherwise the bytes may be anything and must
    // not be taken for a path.
    if (initialised && Value(data)) return kErrNone;
    // Done before the allocation, so that a failure leaves null and not a stray pointer.
    if (clear) Value(data) = nullptr;
    const Path path = FEmptyPath(nullptr);
    if (!path) return kErrNoMemory;
    Value(data) = path;
    return kErrNone;
}

int64_t TDPathImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface*) const {
    if (!begin || begin >= end || !Value(begin)) return 0;
    // Disposing destroys the path itself; without it the path stays allocated and only becomes
    // empty.
    if (dispose)
        FDestroyPath(&Value(begin));
    else
        FEmptyPath(Value(begin));
    return 0;
}
int64_t TDPathImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface*) const {
    // Only the path's cache is flushed, and only when keep is false; the path itself stays.
    return begin && begin < end && !keep && Value(begin) ? static_cast<int64_t>(FFlushPathCache(Value(begin))) : 0;
}
MgErr TDPathImp::ResetToDefaultData(void* data) const {
    if (Value(data)) FEmptyPath(Value(data));
    return kErrNone;
}

MgErr TDPathImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    return CopyPath(Value(source), &Value(destination));
}
MgErr TDPathImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                     uint32_t) const {
    if (destinationType.IsPath()) return CopyPath(Value(source), &Value(destination));
    DbgMsg(kDWarn) << "CopyDataConvert:  destination is not a path!";
    return kErrBadArg;
}

size_t TDPathImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    MgErr err = kErrNone;
    // Null data is sized as a missing path, in line with WriteData, which writes a missing path
    // then. The null buffer means that the path is only measured.
    return data ? FlattenPathToBuffer(Value(data), nullptr, writer.GetEndianizer(), &err) : kLeastFlatSize;
}

size_t TDPathImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const size_t before = reader.BytesLeft();
    auto* paths = static_cast<Path*>(data);
    for (size_t i = 0; i < count && !*status; i++) {
        Path path = nullptr;  // stays null where the data have no path, which an existing path could not express
        *status = UnflattenPathFromBuffer(reader.GetInputBuf(), paths ? &path : nullptr, reader.GetEndianizer());
        // The path is read from the buffer directly, so the error has to be passed on to the
        // reader for later reads to see it.
        if (*status) {
            reader.SetStatus(*status);
        } else if (paths) {
            // The old path is destroyed only once the new one has been read, so a failure leaves
            // the old value whole. Elements must therefore hold null or a valid path on entry.
            if (paths[i]) FDestroyPath(&paths[i]);
            paths[i] = path;
        }
    }
    // The result is the input used up: 100 bytes left before and 76 after give 24. The minimum
    // keeps the unsigned difference from wrapping.
    return before - std::min(before, reader.BytesLeft());
}
size_t TDPathImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const auto* paths = static_cast<const Path*>(data);
    size_t written = 0;
    // Null data writes count missing paths. The loop ends at the first error, with the bytes
    // written so far as the result.
    for (size_t i = 0; i < count && !writer.Status(); i++) written += writer.WritePath(paths ? paths[i] : nullptr);
    *status = writer.Status();
    return written;
}

TDImpPtr MakePathTD(const char* name, int32_t strlen) {
    const TDImpPtr type(new (std::nothrow) TDPathImp(strlen));
    if (type && name && *name) type.SetName(name);
    return type;
}
const TDImpPtr& GetPathTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakePathTD().Canonical(); });
}
void RegisterPathFactory() {
    static TDSimpleFactory<TDPathImp> factory(GetPathTDR);
    RegisterTypeFactory(kTCPath, &factory);
}
