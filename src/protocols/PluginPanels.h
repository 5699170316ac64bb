// Panels in windows of browsers: see qxrt/BrowserPlugin.h. On the UI thread.
#pragma once
#include <string>

#include "qxrt/BrowserPlugin.h"
#include "server/References.h"

class VirtualInstrument;

// Makes an instance that belongs to the engine and has no browser window; null when memory runs out.
PluginInstance* FPNewPluginInstance(const std::string& viName, const std::string& server, uint32_t port,
                                    bool takesControl);
void FPDisposePluginInstance(PluginInstance* instance);  // unless the instance belongs to its maker

MgErr FPCreateNewPluginClient(PluginInstance* instance);  // opens the instance's panel
// The instance's maker may free it as soon as its event is set.
void FPCloseClientInstance(PluginInstance* instance);

// Shows the panel in the browser's window, or in a window of its own when there is none. kErrVINotLoaded: it can't be
// shown.
MgErr ShowInPluginWindow(PluginInstance& instance, VirtualInstrument& vi);
void EndPluginPanel(PluginInstance& instance, MgErr why);  // the panel can't be opened
void ForgetPluginPanel(const VirtualInstrument& vi);       // the VI leaves memory
bool FPIsVIInPluginWindow(const VirtualInstrument& vi);

void FPSetPluginStatus(PluginInstance& instance, uint32_t status);
void FPSetPluginError(PluginInstance& instance, MgErr error, const std::string& text = {});
void FPSetPluginProgress(PluginInstance& instance, uint32_t done, uint32_t total);  // bytes

// Decides whether a page of the server may run the VI here, by the settings or by asking the user. kErrNotSupported:
// the settings forbid it; kErrCancelled: the user refuses. No part of the VI has been loaded yet.
MgErr MayRunForServer(const std::string& viName, const std::string& server);
MgErr FPRunVILocally(PluginInstance& instance);
