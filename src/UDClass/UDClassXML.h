// Writes instances of classes as elements in the XML text of typed values, and reads them.
#pragma once
#include "tdcore/TDImpPtr.h"

class XMLDataReader;
class XMLDataWriter;

// Writes the "Object" element of a value; data may be null, and the options are those of the writer. Answers the
// length. Without a writer it only counts. A failure sets the writer's error.
uint32_t WriteUDClassDataXML(XMLDataWriter* writer, ConstPStr label, const void* data, uint32_t options);
// Reads the part between the element's name and its end tag.
MgErr ReadUDClassDataXML(XMLDataReader& reader, const TDImpPtr& type, void* data);
// The nearest common ancestor of both classes, which may be one of them.
TDImpPtr CommonUDClassInstTD(const TDImpPtr& a, const TDImpPtr& b);
