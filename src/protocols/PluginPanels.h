// Panels in windows of browsers: see qxrt/BrowserPlugin.h. On the UI thread.
#pragma once
#include <string>

#include "qxrt/BrowserPlugin.h"
#include "server/References.h"

class VirtualInstrument;

// One of the engine's own, without a window of a browser; null when memory runs out.
PluginInstance* FPNewPluginInstance(const std::string& viName, const std::string& server, uint32_t port,
                                    bool takesControl);
void FPDisposePluginInstance(PluginInstance* instance);  // unless it belongs to who has made it

MgErr FPCreateNewPluginClient(PluginInstance* instance);  // opens its panel
void FPCloseClientInstance(PluginInstance* instance);     // who has made it may free it as soon as its event says so

// The panel comes into the browser's window, or into one of its own when there is none. 1011: it can't be shown.
MgErr ShowInPluginWindow(PluginInstance& instance, VirtualInstrument& vi);
void EndPluginPanel(PluginInstance& instance, MgErr why);  // it doesn't come
void ForgetPluginPanel(const VirtualInstrument& vi);       // which leaves memory
bool FPIsVIInPluginWindow(const VirtualInstrument& vi);

void FPSetPluginStatus(PluginInstance& instance, uint32_t status);
void FPSetPluginError(PluginInstance& instance, MgErr error, const std::string& text = {});
void FPSetPluginProgress(PluginInstance& instance, uint32_t done, uint32_t total);  // bytes

// Whether a page of the server may run the VI here: as the settings say, or else the user. 53: it is forbidden; 43: he
// doesn't want it. Nothing of the VI has been loaded.
MgErr MayRunForServer(const std::string& viName, const std::string& server);
MgErr FPRunVILocally(PluginInstance& instance);
