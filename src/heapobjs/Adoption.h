// Every control of a panel has a data controller, which the panel's root has in its list. Groups of objects that come
// to a panel get theirs here. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class FPDCO;
class Grouper;
class StdCluster;

constexpr uint32_t kAdopted = 1, kAdoptionFailed = 2;

// The controller of a control, which it gets when it has none; in the panel's list in any case. takeOut: from where it
// was.
uint32_t EnsureFPDCO(StdCluster* panel, BasicObject* control, FPDCO** controller, bool takeOut);
// For all controls in the group. 0: it isn't what it should be, and stays as it is.
uint32_t AdoptGrouperToSupC(StdCluster* panel, Grouper* group);
