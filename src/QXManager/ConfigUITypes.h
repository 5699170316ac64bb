// Colours and rectangles as settings.
#pragma once
class IServiceObject;
IServiceObject* GetConfigUITypesService();
