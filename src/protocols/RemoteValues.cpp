/*
 * Puts flattened control values from another machine into one of two places: the panel's own
 * operate data, or the data space of a program that runs here. ShowValue does the first and
 * GiveValue the second, and both then redraw the control. FPApplyOperateData walks a packet with
 * the values of all controls and hands each to one of the two. Values entered by a viewer's user
 * take a separate path, because they need permission and are set while their connection is marked
 * as the one that changes the control.
 */
#include "protocols/RemoteValues.h"

#include <algorithm>
#include <cstring>

#include "data/DataManager.h"
#include "data/PanelBytes.h"
#include "execsys/DataSpace.h"
#include "mgcore/DebugStream.h"
#include "panel/UpdateQueue.h"
#include "protocols/FPObserver.h"
#include "protocols/HeldButtons.h"
#include "protocols/PanelCharts.h"
#include "protocols/PanelNews.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

static MgErr ShowValue(VirtualInstrument& vi, uint32_t control, const uint8_t* bytes, size_t size) {
    // The number is unsigned, and above INT32_MAX the cast would make it a negative index.
    FPDCOData* const data = control > INT32_MAX ? nullptr : vi.FPData().GetDCORecord(static_cast<int32_t>(control));
    if (!data) return kErrBadArg;
    MgErr err = kErrNone;
    const QXLocalValue value(data->Type(), &err);
    // Objects of classes that aren't here are kept as they are, and go back with the value.
    const FlatForm form{.context = ContextOfVI(&vi), .takesAnyClass = true};
    // Unflattens into a temporary value, so bytes that fail leave the operate data as they were.
    if (!err) UnflattenDataFromBuffer(bytes, size, value.type, value.data, form, &err);
    if (err) return err;
    auto* const now = static_cast<uint8_t*>(data->operate.data);
    // Swapping hands the new value over without a deep copy; the temporary is left with the old
    // one.
    std::swap_ranges(now, now + value.type.DataSize(), static_cast<uint8_t*>(value.data));
    DisplayOperateDataNow(vi, static_cast<int32_t>(control));
    return kErrNone;
}

void FinishScheduleUpdateDCODisplay(VirtualInstrument& vi, const FPControlDisplay& display) {
    // With 2 histories, a value of 8 bytes and 100 bytes in all, the value starts at 24, and the
    // 100 - 24 - 8 = 68 bytes of points start at 32.
    constexpr size_t kHistory = 12;  // the size of a history's description; the points of the charts follow the value
    const uint8_t* const value = display.bytes.data() + kHistory * display.histories;
    const size_t points = display.bytes.size() - kHistory * display.histories - display.valueSize;
    ShowSentPoints(vi, static_cast<int32_t>(display.control), display.histories, display.bytes.data(),
                   value + display.valueSize, points);
    if (const MgErr err = ShowValue(vi, display.control, value, display.valueSize))
        DbgMsg(kDWarnInternal) << "the value of control " << display.control << " can't be shown: " << err;
}

MgErr GiveValue(VirtualInstrument& vi, uint32_t control, const uint8_t* bytes, size_t size) {
    DataSpace* const space = vi.Execution().DataBlock();
    const auto index = static_cast<int32_t>(control);
    // Without a data space there is no program to take the value, which counts as a bad argument.
    const MgErr err =
        space ? SetControlFromBytes(space->Header(), index, bytes, size, kRunningVersion) : MgErr{kErrBadArg};
    if (!err) DisplayOperateDataNow(vi, index);
    return err;
}

MgErr FPApplyOperateData(VirtualInstrument& vi, const uint8_t* bytes, size_t size, bool forProgram) {
    if (!size) return kErrNone;  // no values: the VI has those that it was saved with
    const auto refuse = [](const char* why) {
        DbgMsg(kDWarn) << why;
        return MgErr{kErrGeneric};
    };
    // Copies the number out because values of any length precede it, so it may be unaligned. The
    // bytes are swapped after reading.
    const auto number = [bytes](size_t at) {
        uint32_t its;
        std::memcpy(&its, bytes + at, sizeof its);
        return __builtin_bswap32(its);
    };
    constexpr size_t kCount = 4, kRecord = 8;
    const auto controls = static_cast<uint32_t>(vi.FPData().GetCount());
    if (size < kCount || number(0) != controls) return refuse("NDCOs doesn't match");
    size_t at = kCount;
    // Each record is an index, a length and that many bytes. With a first value of 3 bytes, the
    // offset goes from 4 to 4 + 8 + 3 = 15.
    for (uint32_t i = 0; i < controls; i++) {  // checks all controls before changing any
        if (size - at < kRecord) return refuse("Bad packet");
        if (number(at) != i) return refuse("dcoIndex mismatch");
        // Compares the length with what is left instead of adding it to the offset, so a huge
        // length can't overflow. It also keeps the offset within size, so that the subtractions
        // don't wrap.
        if (number(at + 4) > size - at - kRecord) return refuse("Bad packet");
        at += kRecord + number(at + 4);
    }
    at = kCount;
    for (uint32_t i = 0; i < controls; i++) {
        const uint32_t its = number(at + 4);
        at += kRecord;
        // An empty value leaves the control as it is. A value that fails is logged, and the
        // controls after it still get theirs.
        if (its && (forProgram ? GiveValue(vi, i, bytes + at, its) : ShowValue(vi, i, bytes + at, its)))
            DbgMsg(kDWarnInternal) << "the value of control " << i << " can't be shown";
        at += its;
    }
    return kErrNone;
}

bool FinishUserUpdateDCODisplay(VirtualInstrument& vi, uint32_t control, const FPBytes& value, FPConnection* from) {
    DataSpace* const space = vi.Execution().DataBlock();
    const auto index = static_cast<int32_t>(control);
    if (!space || !UserMayChangeControl(vi, index)) return false;
    // Has to be made before the value is set, since it is asked afterwards what has changed.
    HeldElementSearch held(vi, from ? FindRemoteFPObserver(vi, *from) : nullptr, index);
    SetChangingViewer(from);
    const MgErr err = SetControlFromBytes(space->Header(), index, value.data(), value.size(), kRunningVersion);
    if (!err) {
        held.NoteWhatHasChanged();
        DisplayOperateDataNow(vi, index);
    }
    // Reset on failure, too, or later changes would be put down to this viewer.
    SetChangingViewer(nullptr);
    if (err) DbgMsg(kDWarnInternal) << "the value of a viewer can't be taken: " << err;
    return !err;
}
