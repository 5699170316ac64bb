// Listeners through which other machines reach the application: each of its contexts may have one. They are off until a
// setting or a program switches them on. The access list of the context decides who is let in. On the UI thread.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class IServiceObject;
IServiceObject* GetTCPServerService();  // starts the listeners of all contexts whose settings ask for it

MgErr TSSetServerStatus(uint64_t context, bool on);
MgErr RestartTCPServer(uint64_t context);                      // applies the present settings to a server that listens
void ShutDownTCPServer(uint64_t context);                      // also closes its connections; context 0: all contexts
bool GetTCPServerStatus(uint64_t context, std::string* text);  // whether it listens; text is for users, or null
void TSCloseAllServerConns(uint64_t context);                  // context 0: all contexts
size_t CountTSConnections();                                   // any thread

bool TakesTSClients();  // false: clients are refused when they greet; any thread
void TakeTSClients(bool on);
