// Handle the replies of parts to messages and actions, which may ask the owner to redraw the part, to make room for it,
// or to replace it: see ObjReply. The results are the remaining bits, for the owner's owner. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

uint32_t DDOCheckReply(BasicObject* object, int32_t partID, uint32_t reply);
uint32_t ScaleCheckReply(BasicObject* scale, int32_t partID, uint32_t reply);
// *member: the cluster's pane, or another object of the cluster. Receives the new object when it was replaced.
uint32_t ClusterCheckReply(BasicObject* cluster, BasicObject** member, uint32_t reply);
