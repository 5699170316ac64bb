// Files and folders; the functions stand in the public header.
#pragma once
#include "mgcore/Path.h"
#include "qxrt/Files.h"

MgErr ErrnoToMgErr(int32_t error);  // a system error; a negative number means errno

class IServiceObject;
IServiceObject* GetFileManagerService();
