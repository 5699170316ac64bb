// Refnums and tab controls are plain controls yet: they contain nothing but their parts, and all pages
// show.
#include "controls/Containers.h"
#include "controls/String.h"

// Names of instruments are strings without a list.
static HeapClassRegistration<StdString> gTagClass(kTagClass, "Tag", kStringClass, "DDO ");

bool IsCurrentPage(const BasicObject*) {
    return true;
}
bool IsPageEnabled(const BasicObject*) {
    return true;
}
uint32_t SubPanelFlags(const BasicObject*) {
    return 0;
}
