// Measures the memory of values, for the figures that programs and the profiler show.
#include <algorithm>
#include <cstring>

#include "UDClass/UDClassInterface.h"
#include "data/ArrayRoutines.h"
#include "data/DataManager.h"
#include "execsys/Above.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Path.h"
#include "qxrt/Variant.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureDataImp.h"

namespace {

// Adds up handles and bytes while it descends through a value. The bytes of a value's own place
// are added where it is visited, and the blocks it owns come on top. Clusters add nothing
// themselves, so padding between their fields isn't counted.
class StatsVisitor {
public:
    // Counts the value at data. Memory from end on isn't read.
    void Visit(const TDImpPtr& type, const uint8_t* data, const uint8_t* end) {
        if (data >= end) return;
        // A shape code of 0 means that the value owns nothing, so its size is enough and its data
        // needn't be read.
        if (!type.ShapeCode()) return Add(0, type.DataSize());
        switch (type.TypeCode()) {
            // These add nothing within a larger value, whereas CalcDataSpaceStats gives the size
            // when one is the whole value.
            case kTCSubString:
            case kTCSubArray:
                return;
            case kTCString:
            case kTCPict:
            case kTCTag:
                return VisitText(type, Load<UHandle>(data));
            case kTCArray:
                return VisitArray(type, Load<UHandle>(data));
            case kTCCluster:
                for (uint32_t i = 0; i < type.NumElts(); i++)
                    VisitPart(GetEltTDR(type, i), data + type.EltOffset(i), end);
                return;
            case kTCMeasureData:
                // Measurement data lie in memory as their element type does, so the same address
                // is visited again with that type.
                return Visit(MeasureElementTD(type), data, end);
            case kTCRepeatedBlock:
                return VisitRow(GetEltTDRFromContainer(type), data, type.RepeatCount(), end);
            case kTCRefnum:
                return VisitInstance(type, Load<const UDClassInst*>(data));
            case kTCSet:
                return VisitSet(type, Load<const GSet*>(data));
            case kTCMap:
                return VisitMap(type, Load<const GMap*>(data));
            case kTCVariant:
                return VisitVariant(type, Load<const QxVariant*>(data));
            case kTCPath: {
                const Path path = Load<Path>(data);
                // A null path adds no handle, but its place still counts.
                return Add(path != nullptr, type.DataSize() + FPathMemorySize(path));
            }
            case kTCExtData:
                // Counts a fixed size and one handle, without looking at the value.
                return Add(1, type.IsOleVariant() ? 12 : 8);
            case kTCArrayInterface:
                DbgMsg(kDWarn) << "DSVisitProc : ???";
                return Add(1, type.DataSize());
            case kTCFunction:
            case kTCPolyVI:
                DbgMsg(kDWarn) << "DSVisitProc : what?";
                return;
            default:
                DbgMsg(kDWarn) << "CalcDSStats: unrecognized non-flat type: typeCode=" << int32_t{type.TypeCode()};
                // An unknown type is reported and counted as one handle with its own size, so the
                // sum stays an estimate.
                return Add(1, type.DataSize());
        }
    }
    const ValueStats& Stats() const { return m_stats; }

private:
    void Add(uint64_t handles, uint64_t bytes) {
        m_stats.handles += handles;
        m_stats.bytes += bytes;
    }
    // Narrows the end to this part, so that nothing inside it is counted beyond its own size.
    void VisitPart(const TDImpPtr& type, const uint8_t* data, const uint8_t* end) {
        Visit(type, data, std::min(end, data + type.DataSize()));
    }
    void VisitRow(const TDImpPtr& element, const uint8_t* data, uint64_t count, const uint8_t* end) {
        const size_t size = element.DataSize();
        // The end also stops the loop: if a count says 1000 but there is room for 10 elements, 10
        // are visited.
        for (uint64_t i = 0; i < count && data < end; i++, data += size) VisitPart(element, data, end);
    }

    // Counts a value whose data are in a handle. False when the handle can't be read.
    bool AddHandle(const TDImpPtr& type, UHandle handle, const char* complaint) {
        // Null is an ordinary empty value and isn't reported. The handle's own place is counted in
        // each case, but the handle only when it is good.
        const bool good = handle && !DSCheckHandle(handle);
        if (handle && !good) DbgMsg(kDWarn) << complaint << static_cast<const void*>(handle);
        Add(good, type.DataSize());
        return good;
    }
    void VisitText(const TDImpPtr& type, UHandle text) {
        // The whole block counts, with the length at its start: an 8-byte handle to a block of 14
        // bytes gives 1 handle and 22 bytes.
        if (AddHandle(type, text, "CalcDSStats detected bad string handle: ")) Add(0, DSGetHandleSize(text));
    }
    void VisitArray(const TDImpPtr& type, UHandle array) {
        if (!AddHandle(type, array, "CalcDSStats detected bad array handle: ")) return;
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        const auto nDims = static_cast<int32_t>(type.NumDims());
        // Elements that own nothing are covered by the size of the block. Otherwise only the sizes
        // are added here, 4 bytes for each dimension, and the elements add themselves when
        // visited.
        if (!element.ShapeCode()) return Add(0, DSGetHandleSize(array));
        Add(0, 4 * uint64_t{type.NumDims()});
        // Elements begin at the first aligned offset behind the sizes: with one dimension and an
        // alignment of 8, at byte 8.
        const size_t header = element.AlignOffset(4 * nDims);
        size_t count;
        // If the sizes can't be right, the handle and the sizes remain counted, but no element is
        // visited.
        if (CountArrayElts(nDims, ArraySizes(array), header, element.DataSize(), &count)) return;
        // The elements lie in a block of their own, so its end replaces the end that the caller
        // gave.
        VisitRow(element, *array + header, count, *array + DSGetHandleSize(array));
    }

    void VisitVariant(const TDImpPtr& type, const QxVariant* variant) {
        uint64_t handles = 0, bytes = 0;
        QxVariantGetCompleteDataSize(variant, &handles, &bytes);
        Add(handles, type.DataSize() + bytes);
    }
    void VisitInstance(const TDImpPtr& type, const UDClassInst* inst) {
        // The instance is the default, which belongs to the class.
        if (!inst || inst == inst->udClass->DefaultInst()) return Add(0, type.DataSize());
        Add(1, type.DataSize() + sizeof *inst);
        UDClassInterface* const classes = GetUDClassInterface();
        // Without the class services the type of the private data is unknown, and only the
        // instance itself is counted.
        const TDImpPtr data = classes ? classes->ClassDataTD(*inst->udClass) : TDImpPtr();
        const auto* bytes = static_cast<const uint8_t*>(inst->data);
        if (data && bytes) Visit(data, bytes, bytes + data.DataSize());
    }

    // Counts elements: those that own nothing together, others one by one.
    void VisitElement(const TDImpPtr& type, const void* element) {
        const auto* data = static_cast<const uint8_t*>(element);
        Visit(type, data, data + type.DataSize());
    }
    template <class Collection, class VisitOne>
    void VisitElements(const Collection& collection, VisitOne visit) {
        GIterator iterator;
        // If there is no iterator, the elements' contents are left out of the sum. One that was
        // made has to be disposed after the loop.
        if (collection.NewIterator(&iterator)) return;
        for (collection.IterBegin(iterator); !collection.IterAtEnd(iterator); collection.IterNext(iterator))
            visit(iterator);
        collection.DisposeIterator(&iterator);
    }
    void VisitSet(const TDImpPtr& type, const GSet* set) {
        if (!set) return Add(0, type.DataSize());
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        // One handle for the set and one for each element, plus 8 bytes for each element. A set of
        // 5 numbers of 4 bytes gives 6 handles and, with its own 8 bytes, 8 + 40 + 20 = 68 bytes.
        Add(1 + set->Size(), type.DataSize() + 8 * set->Size());
        if (!element.ShapeCode()) return Add(0, set->Size() * element.DataSize());
        VisitElements(*set, [&](GIterator at) { VisitElement(element, set->IterElement(at)); });
    }
    void VisitMap(const TDImpPtr& type, const GMap* map) {
        if (!map) return Add(0, type.DataSize());
        const TDImpPtr &key = GetEltTDR(type, 0), &value = GetEltTDR(type, 1);
        // As for sets, but each entry counts twice, for key and value. With 3 entries, that makes
        // 7 handles and 48 bytes on top of the map's own place.
        Add(1 + 2 * map->Size(), type.DataSize() + 16 * map->Size());
        if (!key.ShapeCode()) Add(0, map->Size() * key.DataSize());
        if (!value.ShapeCode()) Add(0, map->Size() * value.DataSize());
        if (!key.ShapeCode() && !value.ShapeCode()) return;
        VisitElements(*map, [&](GIterator at) {
            // A side that owns nothing was added above by multiplication, so visiting it here
            // would count it twice.
            if (key.ShapeCode()) VisitElement(key, map->IterKey(at));
            if (value.ShapeCode()) VisitElement(value, map->IterValue(at));
        });
    }

    ValueStats m_stats;
};

}  // namespace

// Measures a single value with the size of its type. blocks may be null, and receives the lower 32
// bits of the number of handles.
size_t MemoryOfValue(const TDImpPtr& type, const void* value, uint32_t* blocks) {
    const ValueStats stats = CalcDataSpaceStats(value, type.DataSize(), type);
    if (blocks) *blocks = static_cast<uint32_t>(stats.handles);
    return stats.bytes;
}
ValueStats CalcDataSpaceStats(const void* data, uint32_t size, const TDImpPtr& type) {
    // The given size is the answer here, and data isn't read, so it may be null for such types.
    if (!type.ShapeCode() || type.IsSubArrayOrSubString()) return {0, size};
    if (!data) {
        DbgMsg(kDWarn) << "CalcDSStats: p = NULL!";
        return {};
    }
    StatsVisitor visitor;
    // The size limits the top level only; blocks that the value owns are measured to their own
    // ends.
    visitor.Visit(type, static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size);
    return visitor.Stats();
}
