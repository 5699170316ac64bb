// What a part answers to a message or an action may ask something of its owner: to draw it again, to give it room, to
// take another object in its place. These do it; see ObjReply. They answer what is left for the owner's owner. For the
// UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

uint32_t DDOCheckReply(BasicObject* object, int32_t partID, uint32_t reply);
uint32_t ScaleCheckReply(BasicObject* scale, int32_t partID, uint32_t reply);
// *member: the cluster's pane, or another object of it; the new one when it was replaced.
uint32_t ClusterCheckReply(BasicObject* cluster, BasicObject** member, uint32_t reply);
