// What the nodes of programs that ask for something have in common. What a request does may end the program that waits
// for it: then the node's memory has gone, and only its record tells.
#pragma once
#include "execsys/PostedProcedures.h"
#include "qxrt/ErrorClusters.h"
#include "server/References.h"

bool AnswerNode(const PostedProcRecord* record, NodeCallBlock& call, MgErr err, const std::string& text);
// The request goes on: the node sleeps until that has ended. take: stores what the node gets besides the error; it
// isn't called when the program has ended: then the VI reference that the node was to get is closed, if there is one.
// 1, the answer of the node's procedure.
using TakeForNode = void (*)(AsyncRef& ended, NodeCallBlock& call);
uint32_t SleepUntilEnd(PostedProcRecord* record, NodeCallBlock& call, AsyncRef* pending, TakeForNode take,
                       uint32_t openedVI = 0);
