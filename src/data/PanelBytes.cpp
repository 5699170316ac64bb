/*
 * Packs a control's value, and if wanted the points of its chart histories, into one handle for
 * display, and sets a control from flattened bytes. A payload consists of the caller's header
 * room, one descriptor per history, the value and then the histories. The descriptors are filled
 * in last, because the sizes are known only then. A caller that passes its own positions reads the
 * ring called shown and removes nothing, while one without them reads the ring called added, whose
 * sent points are forgotten after success. Each history is read or trimmed under its record's
 * mutex.
 */
#include "data/PanelBytes.h"

#include <algorithm>
#include <cstring>

#include "data/ChartHistory.h"
#include "data/DataManager.h"
#include "execsys/DSHeader.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VI.h"

RTTransferDataWriter::RTTransferDataWriter(OutputBuf* out, uint32_t flags, void* context, const void* value)
    : QXDataWriter(out, kRunningVersion, GetSwappingEndianizer()), m_context(context), m_flags(flags), m_value(value) {}
// A failure is only logged here, so whoever uses the writer must ask for Status before it goes out
// of scope.
RTTransferDataWriter::~RTTransferDataWriter() {
    if (const MgErr err = Status()) DbgMsg(kDPrintf) << "RTTransferDataWriter finished with " << err << " error";
}

namespace {

// The type of a history's points: the fourth element of the ring that the record begins with.
TDImpPtr ArrayTDRFromHistoryTMI(const DSTM& types, uint32_t index) {
    // Each step yields an empty type if its check fails, and the following checks then fail as
    // well. A bad index or an unexpected structure thus ends in the single warning below.
    constexpr uint32_t kPoints = 3;
    const bool isThere = index < types.Count();
    const TDImpPtr history = isThere ? types.Get(index).type : TDImpPtr();
    const TDImpPtr ring = history.IsCluster() && history.NumElts() ? TDImpPtr(GetEltTDR(history, 0)) : TDImpPtr();
    const bool isRing = ring.IsCluster() && ring.NumElts() > kPoints;
    const TDImpPtr points = isRing ? TDImpPtr(GetEltTDR(ring, kPoints)) : TDImpPtr();
    if (points.IsArray()) return points;
    DbgMsg(kDWarn) << "ArrayTDRFromHistoryTMI: Incorrect assumption about " << (isRing ? "array" : "cluster")
                   << " structure";
    return {};
}

void WriteNumber(QXDataWriter& writer, uint32_t number) {
    writer.WriteUInt32(number);
}

// What a descriptor says about one history. The byte count includes the numbers in front of the
// points.
struct WrittenHistory {
    uint32_t bytes, points, plots;
};
// Three numbers of four bytes each. It has to change together with WrittenHistory and the loop
// that writes the descriptors.
constexpr size_t kDescriptorSize = 12;

// Appends the running total, the number of points, the number of plots if there are two
// dimensions, and then the points from oldest to newest. The results in written and total are set
// only on success.
MgErr WriteHistory(DSHeader* program, const ChartHistoryPlace& place, uint32_t* since, OutputBuf& out,
                   WrittenHistory* written, int32_t* total) {
    const TDImpPtr array = ArrayTDRFromHistoryTMI(*program->typeMap, place.typeIndex);
    StripChartRec* const found = array ? ChartRecordAt(program, place.offset) : nullptr;
    if (!found) return kErrBadArg;
    StripChartRec& record = *found;
    // Held until everything is written, so the program has to wait with its next point.
    const ThMutexScope lock(record.mutex);
    const int32_t dimensions = record.dimensions;
    if (dimensions != 1 && dimensions != 2) {
        DbgMsg(kDWarn) << "Invalid Dimsize " << dimensions;
        return kErrBadArg;
    }
    ChartHistoryRing& ring = since ? record.shown : record.added;
    const auto* const sizes = ring.buffer ? reinterpret_cast<const int32_t*>(*ring.buffer) : nullptr;
    // Without a buffer the capacity is 0, so a request for points fails the check below.
    const int64_t capacity = sizes ? sizes[0] : 0, plots = sizes && dimensions == 2 ? sizes[1] : 1;
    const int64_t room = ring.buffer ? int64_t(DSGetHandleSize(ring.buffer)) - record.dataOffset : 0;
    const TDImpPtr& element = GetEltTDRFromContainer(array);
    // A step is one point across all plots: with three plots of 8-byte numbers it is 24 bytes.
    const int64_t size = element.DataSize(), step = size * plots;
    // The caller's position can't be ahead of the total unless the count has started again, so
    // everything still held is sent.
    if (since && *since > static_cast<uint32_t>(ring.total)) {
        DbgMsg(kDWarn) << "GetStripChartHistory: *prevXValue is not correct, setting it to zero.";
        *since = 0;
    }
    // With a capacity of 1024, a total of 1000 and a position of 950 give 50 points. A total of
    // 5000 and a position of 0 give 1024, as the older ones have been overwritten.
    const int64_t wanted = since ? std::min<int64_t>(capacity, int64_t{ring.total} - *since) : ring.held;
    // Everything that the pointer arithmetic below relies on. Dividing the room by the step avoids
    // a product that could overflow, and the test of step before it prevents a division by zero.
    const bool isSound = wanted >= 0 && wanted <= capacity && plots >= 0 && ring.position >= 0 &&
                         ring.position <= capacity && (!wanted || (step > 0 && capacity <= room / step));
    if (!isSound) return kErrBadArg;

    const uint64_t before = out.Count();
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    WriteNumber(writer, static_cast<uint32_t>(ring.total));
    WriteNumber(writer, static_cast<uint32_t>(wanted));
    if (dimensions == 2) WriteNumber(writer, static_cast<uint32_t>(plots));
    const uint8_t* const points = ring.buffer ? *ring.buffer + record.dataOffset : nullptr;
    // The points may continue at the ring's beginning.
    const int64_t last = std::min<int64_t>(wanted, ring.position), first = wanted - last;
    MgErr err = kErrNone;
    const auto write = [&](int64_t from, int64_t count) {
        if (count && !err) element.WriteData(writer, points + from * step, static_cast<size_t>(count * plots), &err);
    };
    // With a capacity of 10, a position of 3 and 5 points wanted, last is 3 and first is 2: steps
    // 8 and 9 are written, then 0 to 2. Without a wrap the first call writes nothing.
    write(capacity - first, first);
    write(ring.position - last, last);
    if (!err) err = writer.Status();
    if (err) return err;
    *written = {static_cast<uint32_t>(out.Count() - before), static_cast<uint32_t>(wanted),
                static_cast<uint32_t>(plots)};
    *total = ring.total;
    return kErrNone;
}

// Removes points that have been sent from the history, since nobody else needs them. The program may have added more
// meanwhile.
void ForgetSent(DSHeader* program, const ChartHistoryPlace& place, int32_t total) {
    // The mutex was free since WriteHistory, so the total may have grown: 120 sent out of 125
    // leaves 5. The minimum keeps the total from going negative if the count was restarted
    // meanwhile.
    StripChartRec& record = *ChartRecordAt(program, place.offset);
    const ThMutexScope lock(record.mutex);
    record.added.total -= std::min(total, record.added.total);
    record.added.held = std::min(record.added.held, record.added.total);
}

}  // namespace

// A null since selects the mode that removes sent points. The payload is filled only on success,
// but since may have been resized or reset even if the call fails.
MgErr BuildDisplayPayload(DSHeader* program, int32_t control, uint32_t headerSize, bool withHistory,
                          std::vector<uint32_t>* since, DisplayPayload* payload) {
    constexpr uint32_t kForDisplay = 0x1000;
    constexpr size_t kFirstRoom = 4096;
    FPDCOData* const shown = program->vi->FPData().GetDCORecord(control);
    if (!shown) return kErrBadArg;
    const std::span<const ChartHistoryPlace> histories =
        withHistory ? ChartHistoriesOf(program, control) : std::span<const ChartHistoryPlace>();
    // Entries added here are zero, so a new reader starts with all points that the ring still
    // holds.
    if (since) since->resize(histories.size());
    HandleOutputBuf out(kFirstRoom);  // refuses more than 2 GB
    MgErr err = kErrNone;
    const size_t front = headerSize + histories.size() * kDescriptorSize;
    // Room for the header and the descriptors, zeroed. A header of 16 bytes and two histories make
    // 40 bytes, and the value starts right behind them.
    if (uint8_t* const room = out.Reserve(front, &err)) std::memset(room, 0, front);
    if (!err) {
        RTTransferDataWriter writer(&out, kForDisplay, nullptr, shown->operate.data);
        shown->Type().WriteData(writer, shown->operate.data, 1, &err);
        if (!err) err = writer.Status();
    }
    const uint64_t behindValue = out.Count();
    std::vector<WrittenHistory> written(histories.size());
    std::vector<int32_t> totals(histories.size());
    for (size_t i = 0; i < histories.size() && !err; i++)
        err = WriteHistory(program, histories[i], since ? &(*since)[i] : nullptr, out, &written[i], &totals[i]);
    // Returning before anything is forgotten means that a failed call loses no points.
    if (err) return err;
    const uint64_t all = out.Count();
    payload->bytes = out.ReleaseHandle(true);
    if (!payload->bytes) return kErrNoMemory;
    // Done only once the handle exists, since afterwards the removed points are nowhere but in the
    // payload.
    for (size_t i = 0; i < histories.size(); i++) {
        if (since)
            (*since)[i] = static_cast<uint32_t>(totals[i]);
        else
            ForgetSent(program, histories[i], totals[i]);
    }
    // Goes back to the room kept behind the header, using the same byte order as the rest.
    StaticOutputBuf descriptors(*payload->bytes + headerSize, histories.size() * kDescriptorSize);
    QXDataWriter writer(&descriptors, kRunningVersion, GetSwappingEndianizer());
    for (const WrittenHistory& one : written)
        for (const uint32_t number : {one.bytes, one.points, one.plots}) WriteNumber(writer, number);
    payload->valueSize = static_cast<uint32_t>(behindValue - front);
    payload->historySize = static_cast<uint32_t>(all - behindValue);
    payload->histories = static_cast<uint32_t>(histories.size());
    return kErrNone;
}

// The bytes are unflattened into a temporary value, so input that can't be read leaves the control
// unchanged.
MgErr SetControlFromBytes(DSHeader* program, int32_t control, const void* bytes, size_t size, uint32_t version) {
    FPDCOData* const shown = program->vi->FPData().GetDCORecord(control);
    if (!shown || !GetFPDCOInfo(program, control)) return kErrBadArg;
    QXDataPtr value{shown->Type(), nullptr};
    MgErr err = value.Allocate();
    if (err) return err;
    UnflattenDataFromBuffer(bytes, size, value.type, value.data,
                            {.version = version, .context = DataSpaceContext(program)}, &err);
    // The transfer comes first, and the displayed value is replaced only if it succeeds.
    if (!err) err = WriteDCOTransferData(program, control, value.data, kWriteFromPanel, nullptr, nullptr, false);
    if (!err) {
        auto* const now = static_cast<uint8_t*>(shown->operate.data);
        // Swapping moves the ownership of nested handles without a deep copy. The temporary then
        // holds the old value, which Dispose releases.
        std::swap_ranges(now, now + value.type.DataSize(), static_cast<uint8_t*>(value.data));
    }
    value.Dispose();
    // Sent last, so that listeners find the new value in place.
    if (!err) BroadcastNotification(VINotificationEvent(kDCOOperateValueChanged, program->vi, uint32_t(control), 1));
    return err;
}
