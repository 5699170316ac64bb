// The values that programs give each other in calls. The caller hands over a table with the address of each value; the
// called program reaches its terminals through slots that point to the values. For runs without a caller a program has
// a table of its own, whose values lie in its cells: each has the value, then the address of the control's value in the
// diagram.
#pragma once
#include "execsys/DSHeader.h"

struct FPDCOInfo;

// The table of a call in compiled code, or a program's own table. The compiler writes it; the entries follow the
// header.
struct ParamTable {
    static constexpr uint32_t kTag = FourCC("PTAB");
    struct Entry {
        void* data;
        uint32_t flags;  // in a program's own table: the size of the value, and kParamIsLinked
        uint32_t reserved;
    };
    CallSite site;
    uint32_t tag;  // 32
    uint32_t reserved36;
    uint64_t options;
    void* callRecord;  // 48
    int32_t count;
    uint32_t reserved60;

    Entry* Entries() { return reinterpret_cast<Entry*>(this + 1); }
    const Entry* Entries() const { return reinterpret_cast<const Entry*>(this + 1); }
};
static_assert(offsetof(ParamTable, tag) == 32 && offsetof(ParamTable, count) == 56 && sizeof(ParamTable) == 64 &&
              sizeof(ParamTable::Entry) == 16);
constexpr uint32_t kMostParamBytes = 0x8000000, kParamIsLinked = 0x40000000;

// Lists of controls that the compiler makes for a program.
enum ControlList : uint32_t {
    kShownOnEntry = 0,      // their values go to the panel when a caller enters
    kServicedOnEntry = 1,   // their values go to the panel on entry when that is shown
    kReturnedControls = 3,  // their values go back to a caller
    kPaneControls = 4,      // the controls on the connector pane
    kReadOnEntry = 5,       // the panel may have values that the call needs
    kControlLists
};
struct ControlIndices {
    const uint32_t *first, *last;
    const uint32_t* begin() const { return first; }
    const uint32_t* end() const { return last; }
};
ControlIndices ControlsOf(const DSHeader* program, ControlList list);

const FPDCOInfo* ControlOfTerminal(const DSHeader* program, int32_t terminal);  // null for an unused terminal
// The value of a terminal to which a caller gives none: that of the control. Null when the terminal has no control.
void* CalleesValue(DSHeader* program, uint32_t terminal);

// Prepares the lists and the program's own table in its data space. kErrBadArg for damaged descriptions.
MgErr InitControlLists(DSHeader* program, uint32_t* codeInfo);
MgErr InitParameters(DSHeader* program, uint32_t* codeInfo);
// Call it after the program's memory has moved from there.
void MoveParameters(DSHeader* program, const uint8_t* from, uint32_t size);

// Gives the terminals the values that were typed on the panel, before a run without a caller.
MgErr UseOwnValues(DSHeader* program);
// The value of a control to which no caller gives one; null for none. An array of fixed size is reached through a
// slice, which is laid over it.
void* OwnValue(DSHeader* program, const FPDCOInfo& control);
// Copies the values that go back to a caller to the addresses in its table.
MgErr CopyResults(DSHeader* program, const ParamTable& caller);
