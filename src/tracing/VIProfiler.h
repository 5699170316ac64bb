// Measures how long calls of VIs take, how much of it in the VIs that they call, and how much memory their values use.
// Figures are sums since profiling was switched on for a context. A snapshot has them in this form:
//
//     u32 0 | u32 seconds | u8 with memory | i32 rows, and for each VI
//         i16 kind | qualified name | name | figures | f64 average | i32 n, and for each that it calls, or each
//         variable of a global VI
//             i16 0: a VI, 1: a node that calls what a reference names, 2: a variable | figures | f64 average |
//             both names, but for a variable | i32 the node or variable
//     figures   10 times, f64 seconds, see ProfileSlot | with memory 6 u32 | i32 calls
//
// Numbers are big-endian; a qualified name has a u32 in front, a name one byte. Switched and read on the UI thread.
#pragma once
#include <vector>

#include "execsys/DSHeader.h"
#include "qxrt/Tracing.h"

enum ProfileSlot : uint32_t {
    kOwnCode = 0,  // time that the VI's diagram ran
    kShowingValues = 1,
    kDrawingPanel = 2,
    kHandlingMouse = 3,
    kOwnTime = 5,  // the sum of the times above
    kCalledTime = 6,
    kWholeTime = 7,
    kShortestCall = 8,
    kLongestCall = 9,
    kProfileSlots = 10,
};
struct ProfileStats {
    int64_t ns[kProfileSlots] = {};
    uint64_t bytes[3] = {}, blocks[3] = {};  // average, least and most
    uint32_t count = 0;
};
// Adds the first record to the other. sums: adds up the memory, too; otherwise it becomes an average.
void MergeProfileStats(const ProfileStats& from, ProfileStats* into, bool withMemory, bool sums);

MgErr SetProfilingState(uint64_t context, bool on, bool withMemory);
bool IsProfiling(uint64_t context);
MgErr GatherSnapshotData(uint64_t context, std::vector<uint8_t>* snapshot);  // kErrBadArg: profiling is off

// These functions are for the observer, on the threads that run programs.
bool IsProfilerOn();
void ProfileStart(const QE* element);  // the element runs on this thread from now on; null: none does
void ProfileVICall(DSHeader* program);
// Ends the present call. node: that of the call in the caller's diagram.
void ProfileVIExit(DSHeader* program, uint32_t node);
void FreeDSProfile(DSHeader* program);

// Measures the time that a VI's panel takes, until the end of the scope. For the UI thread.
class ProfilePanelTime {
public:
    ProfilePanelTime(const VirtualInstrument* vi, ProfileSlot slot)
        : m_vi(IsProfilerOn() ? vi : nullptr), m_slot(slot) {
        if (m_vi) Begin();
    }
    ~ProfilePanelTime() {
        if (m_vi) End();
    }
    ProfilePanelTime(const ProfilePanelTime&) = delete;
    ProfilePanelTime& operator=(const ProfilePanelTime&) = delete;

private:
    void Begin();
    void End();  // works even if the VI has been disposed of
    const VirtualInstrument* const m_vi;
    const ProfileSlot m_slot;
    int64_t m_since = 0;
};
