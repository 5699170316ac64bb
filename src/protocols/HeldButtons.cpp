#include "protocols/HeldButtons.h"

#include <utility>

#include "controls/Boolean.h"
#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/TrackedObject.h"
#include "protocols/FPObserver.h"
#include "protocols/ViewerEvents.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "undo/Backups.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

namespace {

// Finds the values of a control: one, or one for each element when the control is in an array. The array may itself be
// in a cluster, or in the elements of another array.
std::vector<uint8_t*> PlacesOf(BasicObject* control) {
    std::vector<uint8_t*> places;
    const auto valueOf = [&](int32_t which) { return static_cast<uint8_t*>(control->owner->DataPtr(control, which)); };
    BasicObject* const array = FindOwningArray(control);
    if (!array) {
        if (uint8_t* const value = valueOf(kDataIfThere)) places.push_back(value);
        return places;
    }
    // The value has the same place in each element as in the array's default element.
    const TDImpPtr type = ObjGetTDR(array);
    const auto* const usual = static_cast<uint8_t*>(array->DataPtr(array->ContainedControl(), kDataDefault));
    const uint8_t* const its = valueOf(kDataDefault);
    if (!type.IsArray() || !usual || !its || its < usual || its >= usual + GetEltTDRFromContainer(type).DataSize())
        return places;
    for (uint8_t* const value : PlacesOf(array)) {
        const QXDataPtr all{type, value};
        const int64_t count = all.ArrayElementCount();
        for (int32_t i = 0; i < count; i++)
            places.push_back(static_cast<uint8_t*>(all.Element(i).data) + (its - usual));
    }
    return places;
}
BasicObject* FindButton(const VirtualInstrument& vi, uint32_t uid) {
    BasicObject* const object = uid && vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), uid) : nullptr;
    return ObjIsKindOf(object, kBooleanClass) && object->owner ? object : nullptr;
}
std::vector<uint8_t> ValuesOf(BasicObject* button) {
    std::vector<uint8_t> values;
    for (const uint8_t* const value : PlacesOf(button)) values.push_back(*value);
    return values;
}

uint8_t* ValueOfButton(BasicObject* button, int32_t element) {
    const std::vector<uint8_t*> places = PlacesOf(button);
    // No element yet (-1) becomes an index beyond the last.
    const size_t at = FindOwningArray(button) ? static_cast<size_t>(element) : 0;
    return at < places.size() ? places[at] : nullptr;
}
// The value of the button that the viewer holds or has just released; null once it is as before.
uint8_t* PressedValue(const RemoteFPObserver& viewer, const VirtualInstrument& vi) {
    BasicObject* const button = FindButton(vi, viewer.held.uid);
    uint8_t* const value = button ? ValueOfButton(button, viewer.held.element) : nullptr;
    return value && *value != viewer.held.before ? value : nullptr;
}

}  // namespace

HeldElementSearch::HeldElementSearch(const VirtualInstrument& vi, RemoteFPObserver* viewer, int32_t control)
    : m_vi(vi), m_viewer(viewer) {
    BasicObject* const button = viewer && viewer->held.element < 0 ? FindButton(vi, viewer->held.uid) : nullptr;
    const BasicObject* const controller = button && FindOwningArray(button) ? FindDCOOwner(button) : nullptr;
    const FPDCOData* const its =
        ObjIsKindOf(controller, kFPDCOClass) ? static_cast<const FPDCO*>(controller)->data : nullptr;
    if (!its || its->operate.data != vi.FPData().GetOperateDataPtr(control)) return;
    m_button = button;
    m_before = ValuesOf(button);
}
void HeldElementSearch::NoteWhatHasChanged() {
    if (m_viewer && !IsBoolTracked(FindButton(m_vi, m_viewer->held.uid)) && !PressedValue(*m_viewer, m_vi))
        m_viewer->held = {};  // a released button is back
    if (!m_button) return;
    const std::vector<uint8_t> now = ValuesOf(m_button);
    for (size_t i = 0; i < now.size(); i++) {
        const uint8_t old = i < m_before.size() ? m_before[i] : uint8_t{0};
        if (now[i] == old) continue;
        m_viewer->held = {m_viewer->held.uid, old, int32_t(i)};
        return;
    }
}

void NotePressOfViewer(RemoteFPObserver& viewer, VirtualInstrument& vi, uint32_t uid) {
    BasicObject* const object = uid && vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), uid) : nullptr;
    SetObjTrackedElsewhere(&viewer, object);
    // The value of a released button comes after this note. That of a quick second press comes before the note of it.
    if ((!uid || uid == viewer.held.uid) && PressedValue(viewer, vi)) return;
    viewer.held = {};
    constexpr uint32_t kHow = StdBool::kBackOnRelease | StdBool::kLatches;
    BasicObject* const button = FindButton(vi, uid);
    if (!button || (button->objFlags & kHow) != StdBool::kBackOnRelease) return;
    const uint8_t* const value = ValueOfButton(button, -1);
    if (value || FindOwningArray(button)) viewer.held = {uid, value ? *value : uint8_t{0}, -1};
}
void LetGoForViewer(RemoteFPObserver& viewer, VirtualInstrument& vi, bool raisesEvent) {
    SetObjTrackedElsewhere(&viewer, nullptr);
    if (raisesEvent) RaiseMissingMouseUp(viewer, vi);
    uint8_t* const value = PressedValue(viewer, vi);
    const auto held = std::exchange(viewer.held, {});
    if (!value) return;
    BasicObject* const button = FindButton(vi, held.uid);
    BasicObject* shown = button;
    while (BasicObject* const array = FindOwningArray(shown)) shown = array;
    if (raisesEvent) BkUpDSObject(shown->heap, shown, 0);
    const uint8_t pressed = std::exchange(*value, held.before);
    oUpdate(shown, 0);
    const ObjWatcher lives(button);  // programs may close the panel
    if (BasicObject* const controller = FindDCOOwner(button)) DCOCheckReply(controller, kReplyValueChanged);
    if (raisesEvent && shown != button && lives)  // the array doesn't know which element this was
        RaiseEvent<ValueChangedD>(EventsOfControl(button), kValueChangeEvent, &pressed, &held.before, GetBooleanTDR());
}
