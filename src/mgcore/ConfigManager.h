// The settings of the engine and its programs.
#pragma once

class IServiceObject;
IServiceObject* GetConfigManagerService();
