// Bitfiles for tests.
#pragma once
#include <string>

#include "ConfigFixture.h"
#include "fpga/BitfileParser.h"
#include "fpga/BitfileRecords.h"
#include "tdcore/Values.h"

class BitfileTest : public ConfigTest {
    StartTypes m_types;
};

inline std::string XmlElement(const std::string& name, const std::string& content) {
    return "<" + name + ">" + content + "</" + name + ">\n";
}
// The types are hex text and a type element; either may be empty.
inline std::string RegisterXml(const std::string& name, const std::string& flattened, const std::string& datatype,
                               const std::string& more = {}) {
    return "<Register>" + more + XmlElement("Name", name) + XmlElement("Hidden", "false") +
           XmlElement("Indicator", " TRUE\n") + XmlElement("Datatype", datatype) +
           XmlElement("FlattenedType", flattened) +
           XmlElement("Grouping", "<Member><Name>group</Name><ID>3</ID></Member>") + XmlElement("Offset", "12 ") +
           XmlElement("SizeInBits", "16") + XmlElement("Class", "0") + XmlElement("Internal", "false") +
           XmlElement("TypedefPath", "") + XmlElement("ID", "7") + XmlElement("Bidirectional", "false") +
           XmlElement("Synchronous", "true") + XmlElement("MechanicalAction", "Latch") +
           XmlElement("AccessMayTimeout", "true") + XmlElement("RegisterNode", "false") +
           XmlElement("SubControlList", "") + "</Register>\n";
}

struct TestBitfile {
    std::string version = "4.0", oldestCompatible, registers, channels, bitstream = "AQID\r\n BA==";
    std::string project = XmlElement("TargetClass", "Target") + XmlElement("AutoRunWhenDownloaded", "true") +
                          XmlElement("MultipleUserClocks", "false") + XmlElement("AllowImplicitEnableRemoval", "true");
    std::string name = "Ma\xC3\x9F.vi", end;

    std::string Xml() const {
        const std::string results =
            XmlElement("CompilationResults", XmlElement("ZdFpga", XmlElement("DmaChannelAllocationList", channels) +
                                                                      XmlElement("BaseAddressOnDevice", "98307")));
        return "<?xml version=\"1.0\"?>\n<Bitfile>" + XmlElement("BitfileVersion", version) +
               (oldestCompatible.empty() ? "" : XmlElement("OldestCompatibleMajorBitfileVersion", oldestCompatible)) +
               XmlElement("SignatureRegister", "0a FF\n1") + XmlElement("SignatureGuids", "") +
               XmlElement("SignatureNames", "1g") + XmlElement("TimeStamp", "now") +
               XmlElement("CompilationStatus", "a &lt; b") + XmlElement("BitstreamVersion", "2") +
               XmlElement("VI", XmlElement("Name", name) + XmlElement("RegisterList", registers) +
                                    XmlElement("Icon", XmlElement("ImageType", "0") + XmlElement("ImageDepth", "-8") +
                                                           XmlElement("Image", "AQI=") + XmlElement("Mask", "") +
                                                           XmlElement("Colors", "AAECAwQFBg==") +
                                                           XmlElement("Rectangle",
                                                                      "<Left>0</Left><Top>-1</Top>"
                                                                      "<Right>32</Right><Bottom>32</Bottom>"))) +
               XmlElement("Project", project + XmlElement("CompilationResultsTree", results)) +
               (version[0] > '3' ? XmlElement("BitstreamMD5", "00") : "") + XmlElement("Bitstream", bitstream) + end +
               "</Bitfile>";
    }
};
