// Gives the controls that come to a panel their data controllers. Every control has one, in the list of the panel's
// root. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class FPDCO;
class Grouper;
class StdCluster;

constexpr uint32_t kAdopted = 1, kAdoptionFailed = 2;

// Whether the child is in the adopter's heap. Reports an object of another heap.
bool IsOfSameHeap(const BasicObject* adopter, const BasicObject* child);

// Finds or makes the data controller of a control, and sees that it is in the panel's list, where a new one is put at
// `place`. takeOut: removes the control from its former owner.
uint32_t EnsureFPDCO(StdCluster* panel, BasicObject* control, int32_t place, FPDCO** controller, bool takeOut);
// Makes the controllers for all controls in the group. 0: the group is damaged, and stays unchanged.
uint32_t AdoptGrouperToSupC(StdCluster* panel, Grouper* group);
void RemoveFPDCOsIn(StdCluster* panel, const BasicObject* object);  // call it when the object leaves the panel
uint32_t AdoptPanesToSupC(StdCluster* panel, BasicObject* panes);   // for a pane, or for both sides of a splitter
