#include "panel/DoitPaths.h"

#include <algorithm>
#include <iterator>

#include "heapobjs/OHExtension.h"
#include "heapobjs/Part.h"
#include "panel/PanelQueries.h"
#include "vi/VI.h"

BasicObject* FindDCOOwner(BasicObject* object) {
    while (object && !(object->Class() && object->Class()->kind == FourCC("DCO "))) object = object->owner;
    return object;
}

bool PartIsOperable(const BasicObject* part) {
    const VirtualInstrument* vi = HeapGetVI(part->heap);
    if (!vi || !(vi->GetInstrState() & viShowsLoggedData)) return !(part->objFlags & kObjIndicator);
    return part->IsKindOf(kPartClass) && PartIdIsOperablePart(static_cast<const Part*>(part)->partID);
}
