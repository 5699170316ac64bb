// What is still to be built here answers that there is none.
#include "InterfaceToData/ArrayInterface.h"
#include "tdcore/StaticTDR.h"

const TDImpPtr& GetArrayInterfaceTDR() {
    return GetEmptyTDR();
}
