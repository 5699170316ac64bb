// Prepares what text and numbers need in the whole process.
#pragma once

class IServiceObject;
IServiceObject* GetSupportManagerService();
