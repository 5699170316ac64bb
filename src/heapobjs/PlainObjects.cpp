// Classes without fields of their own. Saved heaps may contain such objects: they are loaded and copied as all others.
#include "heapobjs/BasicObject.h"

static HeapClassRegistration<BasicObject> gClasses[] = {
    {3, "PrNodeList", -1, "None"},
    {4, "PrFrameList", -1, "None"},
    {5, "PrVIPartList", -1, "None"},
    {6, "GenericObject", -1, "GNRC"},
    {8, "DataObject", -1, "GNRC"},
    {131, "TypeDescriptor", 8, "GNRC"},
    {267, "UDClass IUse Link Information", 312, "GNRC"},
};
