/*
 * Decides by type which values count as FPGA resources or nameable registers, and builds the type
 * of dynamic interface refnums. The register test calls itself for array elements and cluster
 * elements, so one unfit element deep inside rules out the whole type.
 */
#include "fpga/FpgaTypes.h"

#include <cstring>

#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdKinds.h"

bool IsFPGAResourceRefnumType(const TDImpPtr& type) {
    constexpr const char* kResources[] = {"FPGA Clock",     "FPGA FIFO",  "FPGA Memory", "FPGA Register",
                                          "FPGA Handshake", "Async Wire", "FPGA I/O",    "voskRefnumTag"};
    if (type.IsOccurrenceRefnum()) return true;
    // For other refnums the name stays null, and the loop then finds nothing.
    const char* const name = type.IsUDTagRefnum() ? OMIdTypeName(GetOMIdPtr(type)) : nullptr;
    for (const char* const resource : kResources)
        if (name && !std::strcmp(name, resource)) return true;
    return false;
}

bool IsFpgaRegisterType(const TDImpPtr& type) {
    // An error cluster is accepted whole, before the loop below could look at its elements.
    // Fixed-point comes before the numeric rule, which passes only integers and 32-bit floats.
    if (type.IsErrorCluster() || type.IsBoolean() || type.IsFixedPoint()) return true;
    if (type.IsNumeric()) return type.IsInteger() || type.PlainCode() == kTCFloat32;
    if (type.IsArray())
        return type.NumDims() == 1 && TDArrayBaseImp::IsFixed(type.DimSize(0)) &&
               IsFpgaRegisterType(GetEltTDRFromContainer(type));
    if (!type.IsCluster()) return false;
    for (uint32_t i = 0; i < type.NumElts(); i++)
        if (!IsFpgaRegisterType(GetEltTDR(type, i))) return false;
    return true;
}

const TDImpPtr& GetDynamicFpgaInterfaceType() {
    static StaticTDR holder;
    return holder.Get([] {
        return MakeCanonicalRefnumTD(TDSetOMIdFromKind(kRefnumUserDefined, "FPGA Interface Dynamic", "Generic Thing"));
    });
}
