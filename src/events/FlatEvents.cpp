/*
 * Turns events into bytes and back with the type descriptors of their records. FlattenEvent clears
 * the addresses in a copy and appends the flattened record; GenerateEvent looks up the maker for
 * the type, which reads the bytes into a record and puts the receiver's own header in. One table
 * decides for both directions which records travel. Changes of a value go their own way, because
 * their record holds just pointers to the values. Lack of memory becomes an error code on one side
 * and null on the other.
 */
#include "events/FlatEvents.h"

#include <algorithm>

#include "data/DataManager.h"
#include "events/EventRecords.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "typedesc/BuiltinTypes.h"

namespace {

constexpr size_t kLengthBytes = 4;

// Flattens into a temporary handle and copies from it, so that the bytes land behind those already
// there. On failure the string is unchanged.
MgErr Append(const TDImpPtr& type, const void* data, std::string* bytes) {
    const UHandle flat = FlattenToNewHandle(nullptr, type, data);
    if (!flat) return kErrNoMemory;
    bytes->append(reinterpret_cast<const char*>(*flat), DSGetHandleSize(flat));
    DSDisposeHandle(flat);
    return kErrNone;
}
// Reads one value from the front and moves the view past it. On failure the view stays where it
// was, and data must not be used.
bool Take(std::string_view* bytes, const TDImpPtr& type, void* data) {
    MgErr err = kErrNone;
    const size_t end = UnflattenDataFromBuffer(bytes->data(), bytes->size(), type, data, {}, &err);
    // The end is checked too, because remove_prefix must not go beyond the end of the view.
    if (err || end > bytes->size()) return false;
    bytes->remove_prefix(end);
    return true;
}

template <class Record>
EventPtr Make(const EventD& header, std::string_view bytes) {
    // The descriptor, not a constructor, fills this room. The zeros give a known value to bytes
    // that it doesn't cover.
    alignas(Record) uint8_t room[sizeof(Record)] = {};
    if (!Take(&bytes, gEventDataTDs[Record::kSlot], room)) return nullptr;
    // The record lies in raw bytes, so nothing else would destroy it. This also happens when
    // make_shared throws.
    struct Received {
        Record& record;
        ~Received() { record.~Record(); }
    } const received{*reinterpret_cast<Record*>(room)};
    static_cast<EventD&>(received.record) = header;  // the received bytes can't set the header
    return std::make_shared<EventOf<Record>>(received.record);
}

struct SentEvent {
    uint32_t type;
    EventPtr (*make)(const EventD& header, std::string_view bytes);
    int32_t slot = -1;  // for types with several records
};
// A type that isn't listed is refused on both sides. Types with several records have a row for
// each slot.
constexpr SentEvent kSentEvents[] = {
    {kUserMenuSelectionEvent, Make<MenuSelectedD>},
    {kAppMenuSelectionEvent, Make<MenuSelectedD>},
    {kMenuSelectionQuestion, Make<MenuSelectedD>},
    {kMouseUpEvent, Make<MouseEventD>},
    {kMouseDownEvent, Make<MouseEventD>},
    {kMouseDownQuestion, Make<MouseEventD>},
    {kMouseMoveEvent, Make<MouseMoveD>},
    {kKeyUpEvent, Make<KeyUpD>},
    {kListBoxDoubleClickEvent, Make<ListBoxDblClkD>},
    {kMouseLeaveEvent, Make<PlainEventD>},
    {kMouseEnterEvent, Make<PlainEventD>},
    {kPanelResizeEvent, Make<PanelSizedD>},
    {kTreeDoubleClickEvent, Make<TreeDblClkD>},
    {kKeyDownEvent, Make<KeyEventD>},
    {kKeyRepeatEvent, Make<KeyEventD>},
    {kKeyDownQuestion, Make<KeyEventD>},
    {kKeyRepeatQuestion, Make<KeyEventD>},
    {kPanelCloseEvent, Make<PlainEventD>},
    {kPanelCloseQuestion, Make<PlainEventD>},
    {kAppInstanceCloseEvent, Make<AppCloseD>},
    {kAppInstanceCloseQuestion, Make<AppCloseD>},
    {kTreeDropEvent, Make<TreeDropD>},
    {kTreeDropQuestion, Make<TreeDropD>},
    {kTreeDragEvent, Make<TreeDragD>},
    {kTreeDragQuestion, Make<TreeDragD>},
    {kTreeItemOpenEvent, Make<TreeItemOpenCloseD>},
    {kTreeItemCloseEvent, Make<TreeItemOpenCloseD>},
    {kTreeItemOpenQuestion, Make<TreeItemOpenCloseD>},
    {kTreeItemCloseQuestion, Make<TreeItemOpenCloseD>},
    {kVIWillBePurgedEvent, Make<PlainEventD>},
    {kScaleRangeChangeEvent, Make<GraphScaleRngChgD>},
    {kPlotAttributeChangeEvent, Make<PlotAttrChgD>},
    {kCursorGrabEvent, Make<CursorEventD>},
    {kCursorMoveEvent, Make<CursorEventD>},
    {kCursorReleaseEvent, Make<CursorEventD>},
    {kCursorGrabQuestion, Make<CursorEventD>},
    {kDragStartingEvent, Make<DragStartingD>},
    {kDragStartingQuestion, Make<DragStartingD>},
    {kDragEndedEvent, Make<DragEndedD>},
    {kDragSourceUpdateQuestion, Make<GiveFeedbackD>},
    {kFacadeDataChangeEvent, Make<PlainEventD>},
    {kFacadeDirectionChangeEvent, Make<PlainEventD>},
    {kFacadeDisplayStateChangeEvent, Make<PlainEventD>},
    {kFacadeExecStateChangeEvent, Make<PlainEventD>},
    {kMenuActivationQuestion, Make<MenuActivationD>},
    {kShortcutMenuActivationQuestion, Make<PopUpActivationD>},
    {kUserShortcutMenuSelectionEvent, Make<PopUpSelectedD>},
    {kAppShortcutMenuSelectionEvent, Make<PopUpSelectedD>},
    {kShortcutMenuSelectionQuestion, Make<PopUpSelectedD>},
    {kPlotMenuSelectionQuestion, Make<PopUpSelectedD>},
    {kCursorMenuSelectionQuestion, Make<PopUpSelectedD>},
    {kCellEditEvent, Make<SCLCellEditD>, SCLCellEditD::kSlot},
    {kCellEditEvent, Make<MCLCellEditD>, MCLCellEditD::kSlot},
    {kCellEditEvent, Make<TreeCellEditD>, TreeCellEditD::kSlot},
    {kCellEditQuestion, Make<SCLCellEditD>, SCLCellEditD::kSlot},
    {kCellEditQuestion, Make<MCLCellEditD>, MCLCellEditD::kSlot},
    {kCellEditQuestion, Make<TreeCellEditD>, TreeCellEditD::kSlot},
    {kDragEnterQuestion, Make<DropTargetD>},
    {kDragOverQuestion, Make<DropTargetD>},
    {kDropQuestion, Make<DropTargetD>},
    {kPaneSizeEvent, Make<PaneSizeD>},
    {kDragLeaveEvent, Make<DropTargetLeaveD>},
    {kControlNotification1, Make<PlainEventD>},
    {kControlNotification2, Make<PlainEventD>},
    {kControlNotification3, Make<PlainEventD>},
    {kAutoscaleRangeChangeEvent, Make<GraphAutoScaleRngChgD>},
    {kMouseWheelEvent, Make<MouseWheelD>},
    {kVIRedrawEvent, Make<PlainEventD>},
    {kAppCursorChangedEvent, Make<AppCursorChangedD>},
};
// For an edited cell the slot has to fit as well, so the default of -1 finds no row for it. Rows
// without a slot fit whatever slot is given.
const SentEvent* FindSent(uint32_t type, int32_t slot) {
    const auto found = std::find_if(std::begin(kSentEvents), std::end(kSentEvents), [&](const SentEvent& one) {
        return one.type == type && (one.slot < 0 || one.slot == slot);
    });
    return found == std::end(kSentEvents) ? nullptr : found;
}

// Clears the addresses: other machines don't learn those of this process.
void Blank(EventD* header) {
    header->heap = nullptr;
    header->callback = nullptr;
    header->callbackArgument = nullptr;
    header->ref = 0;
}

// Writes four parts: the length of the record, the record, the old value and the new one. The
// length lets the receiver step over the record without reading it.
MgErr FlattenValueChange(const ValueChangedD& change, std::string* bytes) {
    // Takes the place of the real record and must be laid out as its descriptor says. Only the
    // header is copied; both pointers to the values stay null.
    struct {
        EventD header;
        void* values[2];
    } record{change, {}};
    Blank(&record.header);
    // Keeps room for the length, which is known only after the record has been appended.
    bytes->assign(kLengthBytes, 0);
    if (const MgErr err = Append(gEventDataTDs[ValueChangedD::kSlot], &record, bytes)) return err;
    const auto length = static_cast<uint32_t>(bytes->size() - kLengthBytes);
    // The highest byte comes first: a length of 300 is written as 0, 0, 1, 44.
    for (size_t i = 0; i < kLengthBytes; i++) (*bytes)[i] = static_cast<char>(length >> (8 * (kLengthBytes - 1 - i)));
    if (const MgErr err = Append(change.valueType, change.oldValue, bytes)) return err;
    return Append(change.valueType, change.newValue, bytes);
}
// Skips the sent record, as the header is made here, and reads the values with the type of the
// receiver's own control. Without data for that control there is no event.
EventPtr GenerateValueChange(const EventD& header, std::string_view bytes, const QXDataPtr& value) {
    if (bytes.size() < kLengthBytes || !value.data) return nullptr;
    size_t length = 0;
    for (size_t i = 0; i < kLengthBytes; i++) length = length << 8 | static_cast<uint8_t>(bytes[i]);
    bytes.remove_prefix(kLengthBytes);
    // A length beyond the remaining bytes means damage. Without the test remove_prefix would leave
    // the view.
    if (length > bytes.size()) return nullptr;
    bytes.remove_prefix(length);
    MgErr err = kErrNone, errOfNow = kErrNone;
    QXLocalValue old(value.type, &err), now(value.type, &errOfNow);
    if (err || errOfNow || !Take(&bytes, value.type, old.data)) return nullptr;
    // Nothing after the old value means that the new one wasn't sent, and the control's present
    // value stands in.
    const bool hasNow = !bytes.empty();
    if (hasNow && !Take(&bytes, value.type, now.data)) return nullptr;
    return std::make_shared<EventOf<ValueChangedD>>(header, old.data, hasNow ? now.data : value.data, value.type);
}

}  // namespace

MgErr FlattenEvent(const Event& event, std::string* bytes) try {
    bytes->clear();
    const EventD& data = event.Data();
    if (data.source != kSourceInterface) return kErrNotSupported;
    if (data.type == kValueChangeEvent) return FlattenValueChange(static_cast<const ValueChangedD&>(data), bytes);
    // Works on a copy, since clearing the addresses in the event itself would take them from
    // others who still read it.
    const EventPtr copy = FindSent(data.type, event.Slot()) ? event.Copy() : nullptr;
    if (!copy) return kErrNotSupported;
    Blank(&copy->Data());
    return Append(gEventDataTDs[event.Slot()], &copy->Data(), bytes);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

EventPtr GenerateEvent(const EventSource& source, uint32_t type, std::string_view bytes, const QXDataPtr& value,
                       int32_t slot) try {
    // The header names the receiver's source and carries the time of arrival, not that of the
    // sender.
    const EventD header = MakeEventD(source, type);
    if (type == kValueChangeEvent) return GenerateValueChange(header, bytes, value);
    const SentEvent* const sent = FindSent(type, slot);
    return sent ? sent->make(header, bytes) : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}
