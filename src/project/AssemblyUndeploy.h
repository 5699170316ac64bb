// Takes assemblies from machines again, with the help of the hosts that run them: collects the machines and the names
// of the assemblies there, and connects to each host.
#pragma once
#include <string>

#include "project/DeploymentModel.h"

// Makes an empty context; the caller gets a reference.
HResult NewAssemblyUndeployContext(IqxAssemblyUndeployContext** out);

// Connects to the host at an address. 0x80004002 when the library for it is missing.
HResult CreateAssemblyHostEndPoint(uint32_t flags, const wchar_t* address, IqxAssemblyHostEndPoint** out);
// The address of a machine; "127.0.0.1" when its item has none. Fails when the address can't be read, rather than
// answer this machine.
HResult GetTargetAddress(IqxProjectItem* target, std::string* address);
// Finds the project item for an identifier, in the project of the framework object. 0x80004005 when there is none.
HResult FindItemForIM(IUnknown* provider, const CZDIM& identity, IqxProjectItem** out);
// Whether the item is a machine: some are known as such only by their faces, not by their types.
bool IsTargetIM(IpzOrvel4* provider, const CZDIM& identity);
// The path by which the host knows an item: the names of the items above it in its machine, and its own.
HResult GetAssemblyItemPath(IpzOrvel4* provider, const CZDIM* item, wchar_t** out);
