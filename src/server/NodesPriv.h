// Functions for the nodes of programs that make requests. A request may end the program that waits for it: then the
// node's memory has gone, and only the record of its posted procedure tells that.
#pragma once
#include "execsys/PostedProcedures.h"
#include "qxrt/ErrorClusters.h"
#include "server/References.h"

bool AnswerNode(const PostedProcRecord* record, NodeCallBlock& call, MgErr err, const std::string& text);
// Lets a node sleep until its request has ended. take: stores the node's results besides the error; it isn't called
// when the program has ended meanwhile: then openedVI, the reference for the node, is closed, if there is one. Answers
// 1, the answer of the node's procedure.
using TakeForNode = void (*)(AsyncRef& ended, NodeCallBlock& call);
uint32_t SleepUntilEnd(PostedProcRecord* record, NodeCallBlock& call, AsyncRef* pending, TakeForNode take,
                       uint32_t openedVI = 0);
