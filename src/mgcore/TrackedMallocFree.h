// Allocation that keeps count of its blocks.
#pragma once

class IServiceObject;
IServiceObject* GetTrackedMallocFreeService();
