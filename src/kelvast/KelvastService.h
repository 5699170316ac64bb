// The service for data connections: those of diagrams, and the transport. The first connection loads the library.
#pragma once

class IServiceObject;
IServiceObject* GetKelvastService();
