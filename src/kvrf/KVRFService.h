// The service for measurement files. The engine starts without their library, which the first node loads.
#pragma once

class IServiceObject;
IServiceObject* GetKVSFileAPIService();
