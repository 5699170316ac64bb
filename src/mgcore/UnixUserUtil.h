// Users and groups of the system.
#pragma once

class IServiceObject;
IServiceObject* GetUnixUserUtilService();
