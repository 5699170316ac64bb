// Open files and their access rights.
#pragma once

class IServiceObject;
IServiceObject* GetFileManagerService();
