// Functions that the nodes of programs call to open, read, write and search variables by URL. refnum: a number of
// ObjectRefnums.h, in the low 32 bits of a session. A node's error flag becomes 1 on failure, and otherwise keeps its
// value.
#pragma once
#include "variable/dynamic/ObjectBase.h"

struct RefObject;
class DSTM;

namespace zd::variable::dynamic {

// What reading or writing needs. If nobody has opened the object, it is opened as the refnum's type says; if its access
// isn't enough, that is widened.
struct NodeAccess {
    bool mustBeOpen;  // an open node must have opened the object
    Access access;
    bool readsTime;
    DSHeader* dataSpace;     // null: any type will do
    uint32_t type;           // type of the node's value
    bool anyType;            // allows any type, for objects that an open node has opened
    bool movesMany = false;  // the node's array holds several elements of a stream
};
// True: the program must wait, complete the opening, and call again.
bool PrepareNodeAccess(IObject& object, const NodeAccess& node, OpenWait* wait, Status* status);

MgErr SharedVariableDynamicOpen(uint32_t flavour, const uint32_t* refnum, DSHeader* dataSpace, int32_t type,
                                uint32_t refnumType, const uint8_t* access, uint32_t bufferSize, uint32_t* wait,
                                uint32_t* second, uint32_t* failed);
MgErr SharedVariableDynamicOpenForNode(uint32_t refnum, DSHeader* dataSpace, int32_t type, uint32_t refnumType,
                                       uint32_t access, uint32_t* failed);
MgErr SharedVariableDynamicReadCallback(uint32_t mustBeOpen, uint32_t form, const uint32_t* refnum, DSHeader* dataSpace,
                                        uint32_t type, uint32_t anyType, uint32_t readsTime, void* value,
                                        ATime128* time, uint32_t* wait, uint32_t* second, uint32_t* failed,
                                        uint32_t* result);
MgErr SharedVariableDynamicWriteCallback(uint32_t mustBeOpen, uint32_t form, const uint32_t* refnum,
                                         DSHeader* dataSpace, uint32_t type, uint32_t anyType, const void* value,
                                         uint32_t* wait, uint32_t* second, uint32_t* failed, uint32_t* result);
// Reads one of the values that a variable buffers. *mustWait: call again when the occurrence was raised. When a stream
// has no value, the node gets the default value of its type.
MgErr SharedVariableDynamicReadElements(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace, uint32_t type,
                                        uint32_t anyType, uint32_t readsTime, void* value, ATime128* time,
                                        uint8_t* timedOut, uint8_t* mustWait, uint32_t* wait, uint32_t* failed,
                                        uint32_t* result);
// Answers refnums, of the type at refnumType, for the objects below a container. type: the wanted type of variables; 0:
// any.
MgErr SharedVariableDynamicSearch(const uint32_t* refnum, uint32_t unused, const DSTM* types, uint32_t type,
                                  LStrHandle pattern, const uint8_t* access, uint32_t refnumType, UHandle* found);
MgErr GetVariableObjRef(RefObject** refnum, DSHeader* dataSpace, uint32_t type);  // this machine's engine for a type

}  // namespace zd::variable::dynamic
