// Real-time targets: machines that run programs for this one, which is called their host. Both must run the same
// version of the engine. The target listens while the setting RTMode is on. The access list of its application decides
// who is let in.
//
//     host     GoOnline -> DownloadApp -> RunVI ... AbortVI -> GoOnline(false)
//     target   StartRTTarget
//
// A program on the target shows its panel in the host's VI. On the UI thread.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class LinkObj;
class RTHostConnection;
class VirtualInstrument;

// --- The target

// Starts listening for hosts. Port 0: any free port; inUse gets its number. kErrAddressInUse: somebody listens on that
// port already.
MgErr StartRTTarget(uint64_t context, uint16_t port, uint16_t* inUse = nullptr);
void StopRTTarget();                          // also closes all lines between targets and hosts
bool HasRTHostConnection(uint64_t context);   // true while the host of this target is connected
void ShowPanelToHost(VirtualInstrument& vi);  // for a program that stops, so that its debugger on the host sees where

// --- The host

RTHostConnection* GetRTLink(uint64_t context);  // null unless the context is on line
// Tells whether the target has the VI as it is here. kErrConnectionClosed: the context isn't on line.
MgErr RTTargetHoldsVI(const VirtualInstrument& vi, bool* isHeld);
uint32_t GetTargetPlatformCode(uint64_t context);  // the platform of the context's programs, such as "ux64"
// Tells whether an item may be sent to the target. If not, the reason says why; when that is null, the errors of the
// context get it.
bool ValidateItemForDownload(const LinkObj& item, std::string* reason);
bool ValidateDownloadHierarchy(LinkObj& root, std::string* reason);  // checks all that the root uses, not itself
MgErr ResetRTTarget(uint64_t context);                               // ends all programs there; does nothing off line
// Measure the programs on the target. The snapshot has the format of tracing/VIProfiler.h. kErrConnectionClosed: off
// line; kErrBadArg: the profiler isn't switched on.
MgErr SwitchProfilerOfTarget(uint64_t context, bool on, bool withMemory);
MgErr GetProfileOfTarget(uint64_t context, std::vector<uint8_t>* snapshot);
