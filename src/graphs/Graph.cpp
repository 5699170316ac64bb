#include "graphs/Graph.h"

#include <utility>

#include "qxrt/MemoryManager.h"
#include "typedesc/TDTable.h"

static HeapClassRegistration<StdGraph> gClass(kGraphClass, "Graph/Chart", kDDOClass, "DDO ");

constexpr int32_t kGraphDataType = 452, kIntensityDataType = 471;

template <class Record>
static MgErr EnsureRecord(Record** record, int32_t typeIndex) {
    if (*record) return kErrNone;
    const TDImpPtr& type = LazyInitTDRTableEntry(typeIndex);
    if (type.DataSize() != sizeof(Record)) return kErrBadArg;
    auto made = reinterpret_cast<Record*>(DSNewPClr(sizeof(Record)));
    if (!made) return kErrNoMemory;
    if (type.InflateDefData(made, false, true)) {
        type.DeflateDataEx(made, true);
        DSDisposePtr(reinterpret_cast<UPtr>(made));
        return kErrNoMemory;
    }
    *record = made;
    return kErrNone;
}
template <class Record>
static void DisposeRecord(Record** record, int32_t typeIndex) {
    if (Record* old = std::exchange(*record, nullptr)) {
        LazyInitTDRTableEntry(typeIndex).DeflateDataEx(old, true);
        DSDisposePtr(reinterpret_cast<UPtr>(old));
    }
}
template <class Record>
static MgErr CopyRecord(Record* source, Record** copy, int32_t typeIndex) {
    *copy = nullptr;
    if (!source) return kErrNone;
    if (MgErr err = EnsureRecord(copy, typeIndex)) return err;
    return LazyInitTDRTableEntry(typeIndex).CopyData(source, *copy);
}

MgErr EnsureGraphData(StdGraph* graph) {
    return EnsureRecord(&graph->graphData, kGraphDataType);
}
MgErr EnsureIntensityData(StdGraph* graph) {
    return EnsureRecord(&graph->intensity, kIntensityDataType);
}
MgErr StdGraph::Dispose(int32_t mode) {
    DisposeRecord(&graphData, kGraphDataType);
    DisposeRecord(&intensity, kIntensityDataType);
    return DDO::Dispose(mode);
}
MgErr StdGraph::CompleteCopy(BasicObject* source, int32_t mode) {
    const auto from = static_cast<StdGraph*>(source);
    cachedImage = 0;
    const MgErr err = CopyRecord(from->graphData, &graphData, kGraphDataType),
                imageErr = CopyRecord(from->intensity, &intensity, kIntensityDataType);
    if (MgErr baseErr = DDO::CompleteCopy(source, mode)) return baseErr;
    return err ? err : imageErr;
}
