// Users and groups of the system. One question at a time, since the system's database functions don't support several
// threads.
#pragma once
#include <iosfwd>  // for std::string

#include "mgcore/MgTypes.h"

// The home folder of a user, or for an empty name that of the environment. Empty for none.
void GetUserHomeDir(std::string* folder, const std::string& userName);
// A name that the system doesn't know may be an id in decimal digits; kErrBadArg for anything else.
MgErr UserNameToUid(ConstPStr name, uint32_t* id);
MgErr GroupNameToGid(ConstPStr name, uint32_t* id);
// Writes the id in digits if it has no name. The buffer has 256 bytes.
void UidToUserName(uint32_t id, PStr name);
void GidToGroupName(uint32_t id, PStr name);

class IServiceObject;
IServiceObject* GetUnixUserUtilService();
