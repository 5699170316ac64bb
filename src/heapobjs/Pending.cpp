// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "heapobjs/Attachment.h"

// There are no attachments.
BasicObject* AttachmentGetHost(const BasicObject*) {
    return nullptr;
}
void AttachmentSetHost(BasicObject*, BasicObject*) {}
