/*
 * Adds the items for a scale to a shortcut menu and carries out the one that was chosen.
 * ScaleMenuOfControl serves both stages: while the menu is being built it appends the items, and
 * afterwards it takes the chosen item and hands it to DoScaleMenuItem. Both stages find the marker
 * anew from record.where, so the record must still hold the place of the click when the item is
 * carried out. Changes to the ramp and the markers pass through Changed, which calculates the
 * bounds again and hands the old ones on for the owner.
 */
#include "graphs/ScaleMenus.h"

#include <cmath>

#include "graphs/ChoiceMenu.h"
#include "graphs/ColorMarkers.h"
#include "graphs/Scale.h"
#include "graphs/ScalePriv.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "tdcore/SharedTDs.h"

namespace {

// The values are not in order: kOwnMarkersItem becomes 1226, which is below kMappingItem, and
// kLogarithmicItem becomes 1229.
enum Item : int32_t {
    kColorRampItem = 172,
    kInterpolatesItem = 185,
    kMarkersItem = 262,
    kAddMarkerItem = 263,
    kDeleteMarkerItem = 264,
    kMarkerColorItem = 265,
    kMappingItem = 1227,
    kAutoMarkersItem = 1225,
    kOwnMarkersItem,
    kLinearItem = 1228,
    kLogarithmicItem,
};
constexpr int32_t kMarkersMenu = 143, kMappingMenu = 104;

// Null when the item was not added or is disabled. AddChoice accepts that and adds nothing, so a
// disabled item has no choices below it.
BaseMenu* AddBelow(ActionRecord& record, int32_t item, int32_t menuID, bool enabled) {
    const int32_t position = AddShortcutItem(record, item, enabled);
    return position && enabled ? MakeObjHMenu(record.popUp.menus[0], position, menuID) : nullptr;
}
void AddChoice(const ActionRecord& record, BaseMenu* menu, int32_t item, bool checked) {
    const int32_t position = menu ? InsertAppMenuItem(record.popUp.section, menu, item) : 0;
    if (position && checked) MenuCheckItem(menu, position, true);
}

// Takes the reply of a setter. Zero or a failure is passed on untouched; otherwise the caller gets
// kReplyResized alone, whatever bits the setter gave. The scale is updated before and after its
// bounds are calculated, to cover the place it leaves and the place it takes.
uint32_t Changed(Scale* scale, const Rect& before, uint32_t reply) {
    if (!reply || reply & kReplyFailed) return reply;
    if (scale->objFlags & Scale::kColorScale) RebuildColorTable(scale);
    oUpdate(scale, 0);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    OwnerFollowsScale(scale, before);
    return kReplyResized;
}

void PickMarkerColor(Scale* scale, int32_t marker, Point where) {
    constexpr int32_t kColorsOfMarker = 115;
    const uint32_t* const now = ScaleMarkerColorPtr(scale, marker);
    if (!now) return;
    ChoiceMenu menu(kColorsOfMarker);
    const auto setColor = [=](uint32_t color) {
        // Looked up again at each call instead of relying on the pointer from before the menu was
        // opened; the marker may have gone by then.
        uint32_t* const place = ScaleMarkerColorPtr(scale, marker);
        if (!place || *place == color) return;
        *place = color;
        RebuildColorTable(scale);
        RedrawOwnerOfColors(scale);
    };
    menu.AddColor(kMarkerColorItem, *now, setColor, setColor);
    menu.PopUp(scale, where);
}

}  // namespace

void AddScaleMenuItems(Scale* scale, ActionRecord& record) {
    const bool isColored = scale->objFlags & Scale::kColorScale, hasMarkers = scale->objFlags & Scale::kHasMarkers;
    const bool hasItems = ScaleShowsItems(scale);
    const int32_t marker = ScaleHitTest(scale, record.where).marker;
    // A circular scale without a ramp gets the item too, but disabled.
    if (const Part* const ramp = FindPart(scale, kColorRampPart); isColored || scale->IsCircular())
        AddShortcutItem(record, kColorRampItem, ramp, ramp && !ramp->IsHidden());
    BaseMenu* const kinds = AddBelow(record, kMarkersItem, kMarkersMenu, !hasItems);
    AddChoice(record, kinds, kAutoMarkersItem, !hasMarkers);
    AddChoice(record, kinds, kOwnMarkersItem, hasMarkers);
    AddShortcutItem(record, kAddMarkerItem, hasMarkers);
    // Markers below kFirstInnerMarker can be recoloured but not deleted.
    AddShortcutItem(record, kDeleteMarkerItem, hasMarkers && marker >= kFirstInnerMarker);
    if (isColored) {
        AddShortcutItem(record, kMarkerColorItem, hasMarkers && marker >= 0);
        AddShortcutItem(record, kInterpolatesItem, true, !(scale->objFlags & Scale::kDiscreteColors));
    }
    BaseMenu* const mappings = AddBelow(record, kMappingItem, kMappingMenu, ScaleNotFixedByGraphStyle(scale));
    AddChoice(record, mappings, kLinearItem, scale->map.mappingMode != kLogarithmicMapping);
    AddChoice(record, mappings, kLogarithmicItem, scale->map.mappingMode == kLogarithmicMapping);
}

bool DoScaleMenuItem(Scale* scale, int32_t item, const ActionRecord& record, uint32_t* reply) {
    const Rect before = scale->bounds;
    const ObjWatcher lives(scale);
    *reply = 0;
    switch (item) {
        case kColorRampItem: {
            // The ramp alone decides: if it is hidden all three parts are shown, else all are
            // hidden, even if a box differed before.
            const bool show = PartIsHidden(scale, kColorRampPart);
            bool hasChanged = ShowHidePart(scale, kColorRampPart, show);
            for (const int32_t id : {kColorBelowPart, kColorAbovePart}) hasChanged |= ShowHidePart(scale, id, show);
            *reply = Changed(scale, before, hasChanged ? uint32_t{kReplyResized} : 0);
            return true;
        }
        case kInterpolatesItem: {
            if (!(scale->objFlags & Scale::kColorScale)) return false;  // it is for the colors of the graph
            // The new value, the opposite of the present one: discrete colours become
            // interpolated.
            uint8_t interpolates = scale->objFlags & Scale::kDiscreteColors ? 1 : 0;
            *reply = SetColorScaleAttr(scale, int32_t(ColorScaleAttr::Interpolates), {GetBooleanTDR(), &interpolates},
                                       false, nullptr);
            return true;
        }
        case kAutoMarkersItem:
        case kOwnMarkersItem:
            *reply = Changed(scale, before, SetScaleMarkersAuto(scale, item == kAutoMarkersItem));
            return true;
        case kAddMarkerItem:
            *reply = Changed(scale, before, ScaleMarkerAdd(scale, ScaleValueAt(scale, record.where)));
            return true;
        case kDeleteMarkerItem:
            *reply = Changed(scale, before, ScaleMarkerDelete(scale, ScaleHitTest(scale, record.where).marker));
            return true;
        case kMarkerColorItem:
            PickMarkerColor(scale, ScaleHitTest(scale, record.where).marker, record.where);
            return true;
        case kLinearItem:
        case kLogarithmicItem: {
            int32_t mapping = item == kLinearItem ? kLinearMapping : kLogarithmicMapping;
            MgErr err = kErrNone;
            *reply = SetScaleAttr(scale, ScaleAttr::Mapping, {GetInt32TDR(), &mapping}, &err, false);
            // The scale may be gone after the change, so the watcher is asked before the scale is
            // used again.
            if (lives && *reply) OwnerFollowsScale(scale, before);
            return true;
        }
        default:
            return false;
    }
}

// Whether the menu offers the items of the scale here. The area within a knob's arc belongs to its dial.
static bool IsOverScale(Scale* scale, Point where) {
    if (!scale || scale->IsHidden() || !DPtInRect(PackPoint(where), &scale->bounds)) return false;
    const Point centre = scale->map.arcCentre;
    // For a knob with radius 50, a click 30 across and 40 down from the centre has the distance 50
    // and counts as on the scale; one nearer counts only if it hits a part.
    return !scale->IsCircular() || std::hypot(where.h - centre.h, where.v - centre.v) >= scale->map.radius ||
           ScaleHitTest(scale, where).partID;
}
uint32_t ScaleMenuOfControl(Scale* scale, ActionRecord& record) {
    if (!IsOverScale(scale, record.where)) return 0;
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        AddScaleMenuItems(scale, record);
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    uint32_t reply = 0;
    // An item that isn't one of the scale's leaves the reply 0, since DoScaleMenuItem clears it
    // first.
    if (item) DoScaleMenuItem(scale, item, record, &reply);
    return reply;
}
