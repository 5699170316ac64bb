// Functions that the nodes of running programs call. For a node that was never linked to its variable they report a
// mistake and answer 42.
#pragma once
#include "variable/RunTimeInterface.h"

typedef struct QE QE;

namespace zd::variable {

MgErr NewVariableNode(uint32_t direction, uint32_t mode, uint32_t option, const uint64_t* configuration,
                      const RunTimeInfo* info, VariableNode** node);  // the node is null without info
MgErr GetVariableDataPtr(const VariableNode* node, void** value);
MgErr DisposeVariableNode(VariableNode* node);
MgErr ReserveVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node);
MgErr UnreserveVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node);
void LockVariable(const VariableNode* node);
void UnlockVariable(const VariableNode* node);
MgErr ReadVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node, void* value, ATime128* time,
                   uint32_t* failed, uint64_t passThrough);
MgErr WriteVariable(DSHeader* dataSpace, uint32_t type, VariableNode* node, const void* value, uint32_t* failed,
                    uint64_t passThrough);
uint32_t GetVariableErrorText(const VariableNode* node, MgErr error, LStrHandle* text);  // 1: there is a text
// Makes a handler that puts the element on its queue whenever the variable has a new value; 0 for variables that don't
// tell.
MgErr NewVariableHandler(const VariableNode* node, MagicCookie* handler, QE* element);
MgErr DisposeVariableHandler(MagicCookie handler);

// Answers the interface of the node, or null after a report.
IVariableRunTimeBase* RunTimeOf(const VariableNode* node);
const TDImpPtr& TypeOfNode(DSHeader* dataSpace, uint32_t type);
// Writes an error text about the variable: its URL, and a text of the interface.
MgErr FormatNodeErrorText(const VariableNode* node, const std::string& text, LStrHandle* out);

}  // namespace zd::variable
