// Offers names that modules of projects know, such as those of tags, tasks and servers, to the controls on the panels
// of programs in the project's contexts.
#pragma once
#include <cstdint>

class IpzOrvel4;

void RegisterModuleNames(IpzOrvel4* orvel, uint64_t context);
