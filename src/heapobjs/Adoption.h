// Every control of a panel has a data controller, which the panel's root has in its list. Objects that come to a panel
// together get theirs here. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class FPDCO;
class Grouper;
class StdCluster;

constexpr uint32_t kAdopted = 1, kAdoptionFailed = 2;

bool IsOfSameHeap(const BasicObject* adopter, const BasicObject* child);  // a stranger is reported

// The controller of a control, which it gets when it has none; in the panel's list in any case, where a new one comes
// to the place. takeOut: from where it was.
uint32_t EnsureFPDCO(StdCluster* panel, BasicObject* control, int32_t place, FPDCO** controller, bool takeOut);
// For all controls in the group. 0: it isn't what it should be, and stays as it is.
uint32_t AdoptGrouperToSupC(StdCluster* panel, Grouper* group);
void RemoveFPDCOsIn(StdCluster* panel, const BasicObject* object);  // of the list, and itself: it leaves the panel
uint32_t AdoptPanesToSupC(StdCluster* panel, BasicObject* panes);   // for all on a pane, or on those of a splitter
