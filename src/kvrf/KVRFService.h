// Measurement files while the engine runs. Start-up does not need their library; the first node does.
#pragma once

class IServiceObject;
IServiceObject* GetKVSFileAPIService();
