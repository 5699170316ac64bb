// The types of values that every configuration file may hold.
#pragma once

class IServiceObject;
IServiceObject* GetConfigCoreTypesService();
