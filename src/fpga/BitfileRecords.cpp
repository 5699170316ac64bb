#include "fpga/BitfileRecords.h"

#include <algorithm>

#include "fpga/BitfileParser.h"
#include "libraries/ProjectXMLFormat.h"
#include "qxrt/Bitfiles.h"
#include "qxrt/Errors.h"

void ReadRecord(BitfileParser& parser, BitfileInfo* info) {
    info->signatureRegister = ParseHexBytes(parser.GetText("Bitfile/SignatureRegister"));
    info->signatureGuids = ParseHexBytes(parser.GetText("Bitfile/SignatureGuids"));
    info->signatureNames = ParseHexBytes(parser.GetText("Bitfile/SignatureNames"));
    info->compilationStatus = parser.GetText("Bitfile/CompilationStatus");
    info->timeStamp = parser.GetText("Bitfile/TimeStamp");
    info->bitstreamVersion = ParseBitfileUnsigned(parser.GetText("Bitfile/BitstreamVersion"));
    info->bitstreamMD5 = ParseHexBytes(parser.GetText("Bitfile/BitstreamMD5"));
}
void ReadRecord(BitfileParser& parser, VIName* name) {
    name->text = parser.GetText("Bitfile/VI/Name");
}
void ReadRecord(BitfileParser& parser, BitfileIcon* icon) {
    icon->imageType = ParseBitfileSigned(parser.GetText("Bitfile/VI/Icon/ImageType"));
    icon->imageDepth = ParseBitfileSigned(parser.GetText("Bitfile/VI/Icon/ImageDepth"));
    icon->image = ParseBase64Bytes(parser.GetText("Bitfile/VI/Icon/Image"));
    icon->mask = ParseBase64Bytes(parser.GetText("Bitfile/VI/Icon/Mask"));
    icon->colors = ParseBitfileColors(parser.GetText("Bitfile/VI/Icon/Colors"));
    const auto side = [&](const char* name) { return static_cast<int16_t>(ParseBitfileSigned(parser.GetText(name))); };
    icon->left = side("Bitfile/VI/Icon/Rectangle/Left");
    icon->top = side("Bitfile/VI/Icon/Rectangle/Top");
    icon->right = side("Bitfile/VI/Icon/Rectangle/Right");
    icon->bottom = side("Bitfile/VI/Icon/Rectangle/Bottom");
}
void ReadRecord(BitfileParser& parser, RegisterMapInfo* map) {
    ReadRegisterMap(parser, &map->registers);
}
void ReadRecord(BitfileParser& parser, VIInfo* info) {
    info->name = parser.GetText("Bitfile/VI/Name");
    ReadRecord(parser, &info->icon);
    ReadRegisterMap(parser, &info->registers);
}
void ReadRecord(BitfileParser& parser, ProjectInfo* info) {
    info->targetClass = parser.GetText("Bitfile/Project/TargetClass");
    info->autoRunWhenDownloaded = ParseBitfileBool(parser.GetText("Bitfile/Project/AutoRunWhenDownloaded"));
    info->compilationResults = parser.GetXml(kCompilationResults);
    info->multipleUserClocks = ParseBitfileBool(parser.GetText("Bitfile/Project/MultipleUserClocks"));
    info->allowImplicitEnableRemoval = ParseBitfileBool(parser.GetText("Bitfile/Project/AllowImplicitEnableRemoval"));
}
void ReadRecord(BitfileParser& parser, BitfileAll* all) {
    ReadRecord(parser, &all->project);
    ReadRecord(parser, &all->vi);
    ReadRecord(parser, &all->info);
}
void ReadRecord(BitfileParser& parser, BitstreamBytes* bitstream) {
    bitstream->bytes = ParseBase64Bytes(parser.GetText("Bitfile/Bitstream"));
}

template <size_t kCount>
static uint32_t FindName(const std::string_view (&names)[kCount], std::string_view text) {
    const std::string_view name = TrimBlanks(text);
    return static_cast<uint32_t>(
        std::find_if(names, names + kCount, [&](std::string_view one) { return SameName(one, name); }) - names);
}
void ReadRecord(BitfileParser& parser, DmaChannelInfo* info) {
    const std::string list = std::string(kCompilationResults) + "/ZdFpga/DmaChannelAllocationList";
    for (const auto& element : parser.Find(list).children) {
        const auto text = [&](const char* name) -> const std::string& { return parser.GetText(name, element.get()); };
        if (!SameName(element->name, "Channel") || !ParseBitfileBool(text("UserVisible"))) continue;
        DmaChannel channel;
        channel.name = element->GetAttribute("name");
        channel.numberOfElements = ParseBitfileUnsigned(text("NumberOfElements"));
        channel.number = ParseBitfileUnsigned(text("Number"));
        channel.wordLength = ParseBitfileUnsigned(text("DataType/WordLength"));
        channel.subType = FindName(kDmaTypeNames, text("DataType/SubType"));
        if (channel.subType == std::size(kDmaTypeNames)) continue;
        channel.implementation = FindName(kDmaImplementations, text("Implementation"));
        if (channel.implementation == std::size(kDmaImplementations))
            ThrowMgErr(kErrNoBitfileElement, channel.name.c_str());
        channel.controlSet = ParseBitfileUnsigned(text("ControlSet"));
        channel.isSigned = ParseBitfileBool(text("DataType/Signed"));
        channel.integerWordLength = ParseBitfileSigned(text("DataType/IntegerWordLength"));
        channel.maximum = ParseBitfileReal(text("DataType/Maximum"));
        channel.minimum = ParseBitfileReal(text("DataType/Minimum"));
        channel.delta = ParseBitfileReal(text("DataType/Delta"));
        info->channels.push_back(std::move(channel));
    }
}

// Exported functions.

MgErr FPGABitfile_GetBitfileParser(BitfileParser** parser, const char* path) {
    if (!parser) return kErrBadArg;
    *parser = nullptr;
    return TryBitfile([&] {
        *parser = new BitfileParser;
        if (!path) ThrowMgErr(kErrBadArg, "no path");
        (*parser)->Load(path);
    });
}
MgErr FPGABitfile_DeleteBitfileParser(BitfileParser* parser) {
    if (!parser) return kErrBadArg;
    delete parser;
    return kErrNone;
}

template <class Record>
static MgErr GetRecord(BitfileParser* parser, Record** record) {
    if (!parser || !record || *record) return kErrBadArg;
    return TryBitfile([&] {
        auto made = std::make_unique<Record>();
        ReadRecord(*parser, made.get());
        *record = made.release();
    });
}
#define BITFILE_RECORD(name, Record)                                      \
    MgErr FPGABitfileGet_##name(BitfileParser* parser, Record** record) { \
        return GetRecord(parser, record);                                 \
    }                                                                     \
    MgErr FPGABitfileGet_Destroy_##name(Record* record) {                 \
        delete record;                                                    \
        return kErrNone;                                                  \
    }
BITFILE_RECORD(BitfileInfo, BitfileInfo)
BITFILE_RECORD(VIName, VIName)
BITFILE_RECORD(Icon, BitfileIcon)
BITFILE_RECORD(RegisterMapInfo, RegisterMapInfo)
BITFILE_RECORD(DmaChannelInfo, DmaChannelInfo)
BITFILE_RECORD(VIInfo, VIInfo)
BITFILE_RECORD(ProjectInfo, ProjectInfo)
BITFILE_RECORD(All, BitfileAll)
BITFILE_RECORD(Bitstream, BitstreamBytes)
#undef BITFILE_RECORD
