// Data connections while the engine runs: those of diagrams, and the transport. Their library is loaded by the first
// one.
#pragma once

class IServiceObject;
IServiceObject* GetKelvastService();
