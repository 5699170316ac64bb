// Resource files that are open in the process.
#pragma once

class IServiceObject;
IServiceObject* GetResourceManagerService();
