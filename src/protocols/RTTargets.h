// Real-time targets: machines that run programs of this one, which is their host then. Both are engines of one version.
// The target listens while the setting RTMode is on, and lets in whom the access list of its application allows.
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

// Port 0: any. 60: somebody listens there already.
MgErr StartRTTarget(uint64_t context, uint16_t port, uint16_t* inUse = nullptr);
void StopRTTarget();                          // and all lines between targets and hosts
bool HasRTHostConnection(uint64_t context);   // its host is there
void ShowPanelToHost(VirtualInstrument& vi);  // who debugs it sees where it stands

// --- The host

RTHostConnection* GetRTLink(uint64_t context);  // null unless the context is on line
// 66: the context isn't on line. Held: the target has the VI as it is here.
MgErr RTTargetHoldsVI(const VirtualInstrument& vi, bool* isHeld);
uint32_t GetTargetPlatformCode(uint64_t context);  // of the code that programs of the context need; "ux64"
// What speaks against sending it: 0 for nothing. The reason may be null: then the errors of the context get it.
bool ValidateItemForDownload(const LinkObj& item, std::string* reason);
bool ValidateDownloadHierarchy(LinkObj& root, std::string* reason);  // what it uses, but not itself
MgErr ResetRTTarget(uint64_t context);  // ends all that runs there; nothing happens off line
// Measures the programs there; the snapshot is that of tracing/VIProfiler.h. 66: off line; 1: it is not switched on.
MgErr SwitchProfilerOfTarget(uint64_t context, bool on, bool withMemory);
MgErr GetProfileOfTarget(uint64_t context, std::vector<uint8_t>* snapshot);
