// Upper and lower case of every byte value in the process's locale.
#pragma once

class IServiceObject;
IServiceObject* GetStringUtilsLocaleCacheService();
