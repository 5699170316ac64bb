// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "UDClass/UDClassXML.h"
#include "data/XMLDataWriter.h"

// Without a value the element has only a name. What an instance holds cannot be written.
uint32_t WriteUDClassDataXML(XMLDataWriter* writer, ConstPStr label, const void* data, uint32_t) {
    if (data && writer) writer->SetError(kErrNotSupported);
    return XMLWriteOrCountText(writer, "<Object>\n<Name>") + XMLWriteOrCountPStr(writer, label) +
           XMLWriteOrCountText(writer, "</Name>\n</Object>\n");
}
MgErr ReadUDClassDataXML(XMLDataReader&, const TDImpPtr&, void*) {
    return kErrNotSupported;
}
