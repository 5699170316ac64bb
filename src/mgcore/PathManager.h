// The process-wide tree of path elements.
#pragma once

class IServiceObject;
IServiceObject* GetPathManagerService();
