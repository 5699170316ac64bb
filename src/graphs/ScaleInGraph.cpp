// What scales ask of the graph that they belong to.
#include "graphs/ColorMarkers.h"
#include "graphs/Scale.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/DDO.h"

bool ScaleShowsItems(const Scale* scale) {
    return ObjIsKindOf(scale->owner, kDDOClass) &&
           static_cast<const DDO*>(scale->owner)->HasItemScale(scale, -1, nullptr, nullptr);
}

uint32_t ColorOfScale(const Scale* scale, double value) {
    return ColorRampColorAt(scale, value);
}

const Part* PlotAreaOfScale(const Scale* scale) {
    return ObjIsKindOf(scale->owner, kGraphClass) ? FindPart(scale->owner, kContentPart) : nullptr;
}

bool MayRangeShrink(Scale*, double, double, bool*, bool*) {
    return true;
}

bool MakeRoomInGraph(Scale*, const Rect&) {
    return false;
}
