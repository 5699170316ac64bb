// Names that modules of projects know: of their tags, tasks and servers. Panels of programs in the project's contexts
// list them in their controls.
#pragma once
#include <cstdint>

class IpzOrvel4;

void RegisterModuleNames(IpzOrvel4* orvel, uint64_t context);
