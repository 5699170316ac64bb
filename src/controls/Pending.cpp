// Controls of refnums are plain ones yet: they contain nothing but their parts.
#include "controls/Containers.h"
#include "controls/String.h"

// Names of instruments are strings without a list.
static HeapClassRegistration<StdString> gTagClass(kTagClass, "Tag", kStringClass, "DDO ");

uint32_t SubPanelFlags(const BasicObject*) {
    return 0;
}
