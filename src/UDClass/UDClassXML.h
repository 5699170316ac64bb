// Instances of the classes that programs define, as elements of the XML text of typed values.
#pragma once
#include "tdcore/TDImpPtr.h"

class XMLDataReader;
class XMLDataWriter;

// The "Object" element of a value, whose address may be null; the options are the writer's. Without a writer it only
// counts. The length; a failure is the writer's error.
uint32_t WriteUDClassDataXML(XMLDataWriter* writer, ConstPStr label, const void* data, uint32_t options);
// Reads what is between the element's name and its end tag.
MgErr ReadUDClassDataXML(XMLDataReader& reader, const TDImpPtr& type, void* data);
// For values of both classes: the nearest class above them, which may be one of them.
TDImpPtr CommonUDClassInstTD(const TDImpPtr& a, const TDImpPtr& b);
