// Reads the tagged entries that the compilers of old bitfiles have left, and makes compilation results of them.
#include <algorithm>
#include <cstdio>

#include "FixedPoint/FXP.h"
#include "fpga/BitfileRecords.h"
#include "fpga/OldBitfile.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"

namespace {

// One DMA channel in the same form for each version of its entry. ReadChannel fills it, and the
// functions below only turn it into text.
struct OldDmaChannel {
    // It is already escaped, so it goes into the XML as it is. Sorting and the search for register
    // blocks use the escaped form too.
    std::string name;  // the name in XML
    // Entries before version 2 have no data type and keep kDmaU32.
    uint32_t depth = 0, number = 0, baseAddress = 0, dataType = kDmaU32, versionMark = 0;
    bool isFromTarget = false;
    // ReadChannel sets it on both of its paths, and DataTypeText relies on that.
    TDImpPtr numberType;
};

// Describes a plain 32-bit number as fixed point: unsigned, with 32 bits of which all 32 are
// integer bits. Its range is 0 to 4294967295 in steps of 1.
TDImpPtr PlainU32AsFixedPoint() {
    const TDWFixedPoint type = MakeFixedPointTD();
    if (!type) throw std::bad_alloc();
    type->SetEncoding(false, 32, 32);
    return type;
}

// Converts a variant's value to the given type. Throws 91 and others when it doesn't fit.
void Convert(const OldBitfileValue& data, const QXDataPtr& value) {
    // The data of a variant element is a pointer to the variant, hence the two levels. A missing
    // element has no data and is passed on as a null variant.
    const QxVariant* const variant = data.Value().data ? *static_cast<QxVariant**>(data.Value().data) : nullptr;
    if (const MgErr err = QxVariant::GetTypedValue(variant, value.data, value.type)) ThrowMgErr(err, "provider data");
}

// The version selects the type to which the variant is converted: 0 and 1 have the short entry, 2
// has the typed one. Later versions are refused, since their elements are unknown here.
OldDmaChannel ReadChannel(const OldBitfileValue& data, uint32_t version) {
    constexpr uint32_t kTyped = 2;
    if (version > kTyped) ThrowMgErr(kErrBadArg, "version of a DMA channel");
    QXLocalValue value(version == kTyped ? GetTypedDmaChannelTDR() : GetOldDmaChannelTDR());
    Convert(data, value);
    const OldBitfileValue from(value);
    OldDmaChannel made;
    AppendEscaped(&made.name, from["Name"].Text(), kAttributeEscapes);
    made.depth = from["Depth"].Number();
    made.number = from["DMA Channel"].Number();
    made.baseAddress = from["Base Address"].Number();
    // The flag is seen from the target: true becomes the direction TargetToHost.
    made.isFromTarget = from["Write?"].IsTrue();
    // Versions 0, 1 and 2 give the marks 0, 1 and 1. ApplyProviderData uses the mark when no entry
    // states a bitstream version.
    made.versionMark = std::min(version, 1u);
    if (version == kTyped) {
        made.dataType = from["Data Type"].Number();
        // The element is part of the typed entry, so its data exists, but the variant pointer in
        // it can be null. Without a fixed-point type in it, the general one is used.
        const QxVariant* const properties = *static_cast<QxVariant**>(from["FXP Properties"].Value().data);
        if (properties && properties->Type().IsFixedPoint()) made.numberType = properties->Type();
        if (!made.numberType) made.numberType = GetFixedPointTDR();
    } else {
        made.numberType = PlainU32AsFixedPoint();
    }
    return made;
}

// The text isn't escaped here, because it may hold nested elements. Callers must pass text that is
// already fit for XML.
std::string Element(const char* name, const std::string& text) {
    return std::string("<") + name + ">" + text + "</" + name + ">\r\n";
}
// Makes the children of DataType. A boolean gets fixed values instead of those of its number type:
// range 0 to 1, delta 1, unsigned, 32 bits. For the plain U32 the results are delta 1, maximum
// 4294967295, minimum 0 and 32 for both lengths.
std::string DataTypeText(const OldDmaChannel& channel) {
    const TDRFixedPoint number(channel.numberType);
    const bool isBoolean = channel.dataType == kDmaBoolean;
    // A number beyond the table gives an empty SubType instead of a read past its end.
    const std::string_view name =
        channel.dataType < std::size(kDmaTypeNames) ? kDmaTypeNames[channel.dataType] : std::string_view();
    return "\r\n" + Element("Delta", BitfileRealText(isBoolean ? 1 : number->RangeDelta().ToDouble())) +
           Element("IntegerWordLength", std::to_string(isBoolean ? 32 : number->IntegerWordLength())) +
           Element("Maximum", BitfileRealText(isBoolean ? 1 : number->MaxAsDouble())) +
           Element("Minimum", BitfileRealText(isBoolean ? 0 : number->MinAsDouble())) +
           Element("Signed", !isBoolean && number->IsSigned() ? "true" : "false") +
           Element("SubType", std::string(name)) +
           Element("WordLength", std::to_string(isBoolean ? 32 : number->NumBits()));
}
// The base address isn't written here but only referred to: the tag must equal the name of the
// block that RegisterBlockText writes or PutChannelsInto renames. The channel's number serves both
// as ControlSet and as Number.
std::string ChannelText(const OldDmaChannel& channel) {
    const std::string indent(8, ' ');
    return "<Channel name=\"" + channel.name + "\">\r\n" + indent +
           Element("BaseAddressTag", "ZdQxFpga" + channel.name) + indent +
           Element("ControlSet", std::to_string(channel.number)) + indent + Element("DataType", DataTypeText(channel)) +
           indent + Element("Direction", channel.isFromTarget ? "TargetToHost" : "HostToTarget") + indent +
           Element("Implementation", std::string(kDmaImplementations[channel.isFromTarget ? 0 : 1])) + indent +
           Element("Number", std::to_string(channel.number)) + indent +
           Element("NumberOfElements", std::to_string(channel.depth)) + indent + Element("UserVisible", "true") +
           "       </Channel>\r\n";
}
std::string RegisterBlockText(const OldDmaChannel& channel) {
    // The longest text, 0xffffffff, needs 11 characters with its end. An address of 4096 becomes
    // 0x1000.
    char address[16];
    std::snprintf(address, sizeof address, "0x%x", channel.baseAddress);
    return " <RegisterBlock name=\"ZdQxFpga" + channel.name + "\">\r\n" + std::string(11, ' ') +
           Element("Offset", address) + "          </RegisterBlock>\r\n";
}

constexpr std::string_view kListBegin = "<DmaChannelAllocationList>", kListEnd = "</DmaChannelAllocationList>",
                           kFpga = "<ZdFpga>";

// Inserts the channels into the tree. False when the tree has no place for them.
bool PutChannelsInto(std::string* tree, const std::vector<OldDmaChannel>& channels, const std::string& text) {
    // This is a search in plain text, so a tag with attributes or blanks inside isn't found.
    const size_t begin = tree->find(kListBegin), end = tree->find(kListEnd), fpga = tree->find(kFpga);
    // A missing begin is npos, the largest value, and fails the comparison by itself, but a
    // missing end would pass it and needs its own test. An existing list loses its former
    // contents. Without a list, a new one goes right behind the opening tag, and without that tag
    // the tree stays unchanged.
    if (begin < end && end != tree->npos)
        tree->replace(begin + kListBegin.size(), end - begin - kListBegin.size(), text);
    else if (fpga != tree->npos)
        tree->insert(fpga + kFpga.size(), std::string(kListBegin) + text + std::string(kListEnd));
    else
        return false;
    // Gives the existing blocks the prefix that BaseAddressTag refers to. For each channel only
    // the first block with exactly its name is renamed.
    for (const OldDmaChannel& channel : channels) {
        const std::string tag = "<RegisterBlock name=\"" + channel.name + "\">";
        const size_t at = tree->find(tag);
        if (at != tree->npos) tree->replace(at, tag.size(), "<RegisterBlock name=\"ZdQxFpga" + channel.name + "\">");
    }
    return true;
}
// The fallback when there is no usable tree. Only here are register blocks made from the base
// addresses of the channels.
std::string MakeTree(const std::vector<OldDmaChannel>& channels, const std::string& text) {
    std::string blocks;
    for (const OldDmaChannel& channel : channels) blocks += RegisterBlockText(channel);
    return "<CompilationResults>\r\n   <ZdFpga>\r\n      <DmaChannelAllocationList>\r\n        " + text +
           "\r\n      </DmaChannelAllocationList>\r\n      <RegisterBlockList>\r\n        " + blocks +
           "\r\n      </RegisterBlockList>\r\n      <version>1</version>\r\n   </ZdFpga>\r\n</CompilationResults>";
}

}  // namespace

MgErr ApplyProviderData(const OldBitfileValue& list, uint32_t* bitstreamVersion, bool* multipleUserClocks,
                        std::string* compilationResults) {
    return TryMgErr([&] {
        std::string tree;
        // A version of 0 counts as not stated, and the mark of the last channel read takes its
        // place.
        uint32_t version = 0, versionMark = 0;
        std::vector<OldDmaChannel> channels;
        // Entries may come in any order, and those with other descriptions are skipped. Channels
        // are collected, whereas a repeated version or tree replaces the earlier one.
        for (const OldBitfileValue& entry : list.Elements()) {
            const std::string what = entry["Description"].Text();
            const OldBitfileValue data = entry["Data"];
            if (SameName(what, "zd.qx.fpga.bitstream.version")) {
                QXLocalValue number(GetUInt32TDR());
                Convert(data, number);
                version = OldBitfileValue(number).Number();
            } else if (SameName(what, "TarResTree_CompilationResults")) {
                QXLocalValue text(GetStringTDR());
                Convert(data, text);
                tree = OldBitfileValue(text).Text();
            } else if (SameName(what, "MultipleUserClocks")) {
                QXLocalValue flag(GetBooleanTDR());
                Convert(data, flag);
                *multipleUserClocks = OldBitfileValue(flag).IsTrue();
            } else if (SameName(what, "DMA Channels")) {
                const OldBitfileValue number(entry.Value().Element(0));  // the element's name is "version" or "Version"
                OldDmaChannel channel = ReadChannel(data, number.Number());
                versionMark = channel.versionMark;
                // Keeps the channels sorted by name, and those with equal names in the order of
                // the file. The move is only a cast at this point, so the search still sees the
                // whole channel.
                channels.insert(std::upper_bound(channels.begin(), channels.end(), channel,
                                                 [](const OldDmaChannel& a, const OldDmaChannel& b) {
                                                     return CompareNames(a.name, b.name) < 0;
                                                 }),
                                std::move(channel));
            }
        }
        // The text is made after the loop, when the order of the channels is final.
        std::string text;
        for (const OldDmaChannel& channel : channels) text += ChannelText(channel);
        if (tree.empty() || !PutChannelsInto(&tree, channels, text)) tree = MakeTree(channels, text);
        *compilationResults = std::move(tree);
        *bitstreamVersion = version ? version : versionMark;
    });
}
