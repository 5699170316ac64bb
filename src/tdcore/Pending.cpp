// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "tdcore/FlexData.h"
#include "tdcore/GCollection.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TypeManager.h"

GSet* NewGSet(uint32_t, const TDImpPtr&, uint64_t, const void*) { return nullptr; }
GMap* NewGMap(uint32_t, const TDImpPtr&, const TDImpPtr&, uint64_t, const void*, const void*) { return nullptr; }
MgErr CopyDataByFlattening(const TDImpPtr&, const void*, const TDImpPtr&, void*) { return kErrNotSupported; }

MgErr ReadFlexIntoVariant(const void*, int64_t, QxVariant*, uint8_t) { return kErrNotSupported; }
MgErr WriteFlexFromVariant(const QxVariant&, IZDBlob*) { return kErrNotSupported; }

MgErr RegisterRecursiveType(const TDImpPtr&) { return kErrNotSupported; }
