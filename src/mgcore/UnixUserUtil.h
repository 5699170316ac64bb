// Users and groups of the system, one question at a time: its database functions are not made for several threads.
#pragma once
#include <iosfwd>  // names std::string

#include "mgcore/MgTypes.h"

// The home folder of a user, for an empty name that of the environment; empty when there is none.
void GetUserHomeDir(std::string* folder, const std::string& userName);
// A name that the system does not know counts as an id when it is one in decimal digits; anything else is 1.
MgErr UserNameToUid(ConstPStr name, uint32_t* id);
MgErr GroupNameToGid(ConstPStr name, uint32_t* id);
// The id in digits when it has no name. The buffer has 256 bytes.
void UidToUserName(uint32_t id, PStr name);
void GidToGroupName(uint32_t id, PStr name);

class IServiceObject;
IServiceObject* GetUnixUserUtilService();
