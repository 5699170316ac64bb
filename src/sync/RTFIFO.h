// Functions on real-time FIFOs for the rest of the engine.
#pragma once
#include "qxrt/RealTimeFIFOs.h"
#include "sync/FIFOLibrary.h"

class IServiceObject;
class TDImpPtr;
struct FIFODescriptor;
IServiceObject* GetRealTimeFIFOsService();

// hasTimestamps: slots have room for a time stamp. cleanup: the refnum is released when the running program ends.
MgErr RTFIFOCreateCore(const TDImpPtr& type, int32_t depth, int32_t elementsPerSlot, int32_t samples,
                       const LStrHandle* name, uint32_t kind, int32_t elementBytes, int32_t bytesPerSample,
                       uint32_t arrayOffset, bool create, bool hasTimestamps, uint8_t* created, uint32_t* refnum,
                       const uint16_t* options, bool cleanup);
void RTFIFOGetLibraryReadWrite(ReadCVESPRILProc** read, WriteCVESPRILProc** write);
// Calls work with the library's instance for a refnum, which stays valid meanwhile; kErrNoFIFORefnum for an unknown
// refnum.
MgErr WithRTFIFOInstance(uint32_t refnum, MgErr (*work)(FIFOInstance instance, void* argument), void* argument);
void DisposeFIFODescriptor(FIFODescriptor* descriptor);
