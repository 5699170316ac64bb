// What the linker's objects tell of who owns them.
#pragma once
#include <cstdint>

uint64_t LinkOwnerContext(const void* owner);  // the application context of an object's link identity; 0 for none
