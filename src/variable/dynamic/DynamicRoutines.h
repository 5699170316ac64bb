// What the nodes of programs call to open, read, write and search variables by URL. refnum: of ObjectRefnums.h, in the
// low 32 bits of a session. A node's error flag becomes 1 when it fails, and stays else.
#pragma once
#include "variable/dynamic/ObjectBase.h"

struct RefObject;
class DSTM;

namespace zd::variable::dynamic {

// What reading or writing needs of the object: it is opened as the refnum's type says when nobody has, or opened wider.
struct NodeAccess {
    bool mustBeOpen;  // by an open node
    Access access;
    bool readsTime;
    DSHeader* dataSpace;     // null: any type will do
    uint32_t type;           // of the node
    bool anyType;            // of objects that an open node has opened
    bool movesMany = false;  // its array holds several elements of a stream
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
// One of the values that a variable buffers. *mustWait: call again when the occurrence was raised. When a stream has no
// value, the node gets the first one of its type.
MgErr SharedVariableDynamicReadElements(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace, uint32_t type,
                                        uint32_t anyType, uint32_t readsTime, void* value, ATime128* time,
                                        uint8_t* timedOut, uint8_t* mustWait, uint32_t* wait, uint32_t* failed,
                                        uint32_t* result);
// The refnums of what lies below a container, of the type at refnumType. type: 0 for variables of any.
MgErr SharedVariableDynamicSearch(const uint32_t* refnum, uint32_t unused, const DSTM* types, uint32_t type,
                                  LStrHandle pattern, const uint8_t* access, uint32_t refnumType, UHandle* found);
MgErr GetVariableObjRef(RefObject** refnum, DSHeader* dataSpace, uint32_t type);  // to this machine's engine of a type

}  // namespace zd::variable::dynamic
