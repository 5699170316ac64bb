// The listeners through which other machines reach the application: each of its contexts may have one. They are off
// until a setting or a program switches them on, and let in whom the access list of the context allows. On the UI
// thread.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class IServiceObject;
IServiceObject* GetTCPServerService();  // from its start on the contexts listen whose settings say so

MgErr TSSetServerStatus(uint64_t context, bool on);
MgErr RestartTCPServer(uint64_t context);                      // with its present settings, if it listens
void ShutDownTCPServer(uint64_t context);                      // with its connections; 0: of all contexts
bool GetTCPServerStatus(uint64_t context, std::string* text);  // whether it listens; text, for users, may be null
void TSCloseAllServerConns(uint64_t context);                  // 0: of all contexts
size_t CountTSConnections();                                   // any thread

bool TakesTSClients();  // otherwise they are refused when they greet; any thread
void TakeTSClients(bool on);
