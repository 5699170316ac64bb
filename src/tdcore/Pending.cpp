// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "tdcore/FlexData.h"


MgErr ReadFlexIntoVariant(const void*, int64_t, QxVariant*, uint8_t) { return kErrNotSupported; }
MgErr WriteFlexFromVariant(const QxVariant&, IZDBlob*) { return kErrNotSupported; }

