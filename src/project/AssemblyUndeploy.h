// Assemblies are taken from machines again by the hosts that run them: which machines, which names there, and the
// connection to each host.
#pragma once
#include <string>

#include "project/DeploymentModel.h"

// An empty one, with a reference.
HResult NewAssemblyUndeployContext(IqxAssemblyUndeployContext** out);

// To the host at an address. 0x80004002 when the library for it is missing.
HResult CreateAssemblyHostEndPoint(uint32_t flags, const wchar_t* address, IqxAssemblyHostEndPoint** out);
// Of a machine; "127.0.0.1" when its item has none. One that can't be read is a failure, not this machine.
HResult GetTargetAddress(IqxProjectItem* target, std::string* address);
// The item that the framework object's project has for an identifier. 0x80004005 for none.
HResult FindItemForIM(IUnknown* provider, const CZDIM& identity, IqxProjectItem** out);
// Whether its face is that of a machine, which its type may not say.
bool IsTargetIM(IpzOrvel4* provider, const CZDIM& identity);
// By which name its host knows an item: those of all that stand above it in its machine, and its own.
HResult GetAssemblyItemPath(IpzOrvel4* provider, const CZDIM* item, wchar_t** out);
