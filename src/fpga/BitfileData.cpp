// Converts the records of bitfiles to values of programs.
#include <cstring>

#include "fpga/BitfileParser.h"
#include "fpga/BitfileRecords.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Bitfiles.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "wuq_shared/NumericCast.h"
#include "wuq_shared/String.h"

static void Check(MgErr err, const char* detail) {
    if (err) ThrowMgErr(err, detail);
}

void* NewArrayElements(const TDImpPtr& array, UHandle* var, size_t count) {
    if (!*var) {  // the block is made for the first element
        Check(SetArraySizeFromTDPtr(array, var, 1, true), "array");
        *reinterpret_cast<int32_t*>(**var) = 1;
    }
    for (const size_t size : {size_t{0}, count}) {
        Check(SetArraySizeFromTDPtr(array, var, size, true), "array");
        *reinterpret_cast<int32_t*>(**var) = static_cast<int32_t>(size);
    }
    return ArrayElts(array, *var);
}

namespace {

TDImpPtr StringArray() {
    return MakeArrayTD(1, GetStringTDR());
}
const TDImpPtr& SubControlArrayTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        TDWMultiContainer cluster = MakeClusterTD();
        cluster << GetStringTDR() << GetUInt8ArrayTDR() << StringArray() << GetUInt32ArrayTDR() << GetBooleanTDR()
                << GetPathTDR();
        return MakeArrayTD(1, cluster.Canonical());
    });
}
const TDImpPtr& RegisterArrayTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        const TDImpPtr &text = GetStringTDR(), &flag = GetBooleanTDR(), &bytes = GetUInt8ArrayTDR(),
                       &number = GetUInt32TDR(), &numbers = GetUInt32ArrayTDR();
        TDWMultiContainer cluster = MakeClusterTD();
        cluster << text << flag << flag << bytes << flag << StringArray() << numbers << number << number << number
                << flag << flag << GetPathTDR() << number << flag << flag << GetUInt8TDR() << SubControlArrayTDR()
                << flag << flag;
        return MakeArrayTD(1, cluster.Canonical());
    });
}

void SetBytes(UHandle* var, const void* bytes, size_t size, size_t elementSize) {
    Check(DSSetHandleSizeOrNewHandle(var, sizeof(int32_t) + size), "bytes");
    *reinterpret_cast<int32_t*>(**var) = static_cast<int32_t>(size / elementSize);
    if (size) std::memcpy(**var + sizeof(int32_t), bytes, size);
}
void Set(UHandle* var, const BitfileBytes& bytes) {
    if (bytes.size() > INT32_MAX) ThrowMgErr(kErrNoMemory, "bytes");
    SetBytes(var, bytes.data(), bytes.size(), 1);
}
void Set(UHandle* var, const std::vector<uint32_t>& numbers) {
    SetBytes(var, numbers.data(), numbers.size() * sizeof(uint32_t), sizeof(uint32_t));
}

class Filler {
public:
    explicit Filler(uint8_t utf8) : m_isUtf8(utf8 != 0) {}

    void Set(LStrHandle* var, const std::string& text) const {
        const std::string bytes = m_isUtf8 ? text.substr(0, text.find('\0')) : BitfileTextToSystem(text);
        ::Set(reinterpret_cast<UHandle*>(var), bytes);
    }
    void Set(UHandle* var, const std::vector<std::string>& texts) const {
        auto* const handles = static_cast<LStrHandle*>(NewArrayElements(StringArray(), var, texts.size()));
        for (size_t i = 0; i < texts.size(); i++) Set(&handles[i], texts[i]);
    }
    void Set(UHandle* var, const std::vector<RegisterInfo>& registers) const {
        auto* to = static_cast<FPGAQxRegister*>(NewArrayElements(RegisterArrayTDR(), var, registers.size()));
        for (const RegisterInfo& from : registers) Set(*to++, from);
    }
    void Set(FPGAQxIcon& to, const BitfileIcon& from) const {
        to.imageType = from.imageType;
        to.imageDepth = from.imageDepth;
        ::Set(&to.image, from.image);
        ::Set(&to.mask, from.mask);
        ::Set(&to.colors, from.colors);
        to.left = from.left;
        to.top = from.top;
        to.right = from.right;
        to.bottom = from.bottom;
    }
    void Set(FPGAQxBitfileInfo& to, const BitfileInfo& from) const {
        ::Set(&to.signatureRegister, from.signatureRegister);
        ::Set(&to.signatureGuids, from.signatureGuids);
        ::Set(&to.signatureNames, from.signatureNames);
        ::Set(&to.bitstreamMD5, from.bitstreamMD5);
        Set(&to.timeStamp, from.timeStamp);
        Set(&to.compilationStatus, from.compilationStatus);
        to.bitstreamVersion = from.bitstreamVersion;
    }
    void Set(FPGAQxVIInfo& to, const VIInfo& from) const {
        Set(&to.name, from.name);
        Set(to.icon, from.icon);
        Set(&to.registers, from.registers);
    }
    void Set(FPGAQxProject& to, const ProjectInfo& from) const {
        // Removes the declaration, but not the line break behind it.
        std::string results = from.compilationResults;
        const size_t begin = results.find("<?"), end = results.find("?>");
        if (begin != results.npos) {
            if (end == results.npos || end < begin) ThrowMgErr(kErrBadArg, "compilation results");
            results.erase(begin, end + 2 - begin);
        }
        Set(&to.targetClass, from.targetClass);
        to.autoRunWhenDownloaded = from.autoRunWhenDownloaded;
        Set(&to.compilationResults, results);
        to.multipleUserClocks = from.multipleUserClocks;
        to.allowImplicitEnableRemoval = from.allowImplicitEnableRemoval;
    }

private:
    void Set(uint8_t* hasTypedef, Path* path, const TypedefRef& from) const {
        *hasTypedef = from.hasTypedef;
        Check(FTextToPath(from.path.data(), static_cast<int32_t>(from.path.size()), path), from.path.c_str());
    }
    void Set(FPGAQxSubControl& to, const SubControlInfo& from) const {
        Set(&to.name, from.name);
        ::Set(&to.flattenedType, from.flattenedType);
        Set(&to.hasTypedef, &to.typedefPath, from.typeDefinition);
        Set(&to.nameHierarchy, from.nameHierarchy);
        ::Set(&to.itemOrder, from.itemOrder);
    }
    void Set(FPGAQxRegister& to, const RegisterInfo& from) const {
        Set(&to.name, from.name);
        to.hidden = from.hidden;
        to.indicator = from.indicator;
        ::Set(&to.flattenedType, from.flattenedType);
        to.grouped = from.grouped;
        Set(&to.groupNames, from.groupNames);
        ::Set(&to.groupIds, from.groupIds);
        to.offset = from.offset;
        to.sizeInBits = from.sizeInBits;
        to.registerClass = from.registerClass;
        to.internal = from.internal;
        Set(&to.hasTypedef, &to.typedefPath, from.typeDefinition);
        to.id = from.id;
        to.bidirectional = from.bidirectional;
        to.synchronous = from.synchronous;
        to.mechanicalAction = from.mechanicalAction;
        auto* control = static_cast<FPGAQxSubControl*>(
            NewArrayElements(SubControlArrayTDR(), &to.subControls, from.subControls.size()));
        for (const SubControlInfo& one : from.subControls) Set(*control++, one);
        to.accessMayTimeout = from.accessMayTimeout;
        to.registerNode = from.registerNode;
    }
    const bool m_isUtf8;
};

// Reads the record, and hands it to give.
template <class Record, class Give>
MgErr GetAs(BitfileParser* parser, const void* to, Give give) {
    if (!parser || !to) return kErrBadArg;
    return TryBitfile([&] {
        Record record;
        ReadRecord(*parser, &record);
        give(record);
    });
}

}  // namespace

MgErr FPGAQxBitfile_GetBitfileParser(BitfileParser** parser, const char* path) {
    return FPGABitfile_GetBitfileParser(parser, path);
}
MgErr FPGAQxBitfile_DeleteBitfileParser(BitfileParser* parser) {
    return FPGABitfile_DeleteBitfileParser(parser);
}
MgErr FPGAQxBitfileGet_BitfileInfo(BitfileParser* parser, FPGAQxBitfileInfo* info, uint8_t utf8) {
    return GetAs<BitfileInfo>(parser, info, [&](const BitfileInfo& record) { Filler(utf8).Set(*info, record); });
}
MgErr FPGAQxBitfileGet_VIName(BitfileParser* parser, LStrHandle* name, uint8_t utf8) {
    return GetAs<VIName>(parser, name, [&](const VIName& record) { Filler(utf8).Set(name, record.text); });
}
MgErr FPGAQxBitfileGet_Icon(BitfileParser* parser, FPGAQxIcon* icon) {
    return GetAs<BitfileIcon>(parser, icon, [&](const BitfileIcon& record) { Filler(1).Set(*icon, record); });
}
MgErr FPGAQxBitfileGet_RegisterMapInfo(BitfileParser* parser, UHandle* registers, uint8_t utf8) {
    return GetAs<RegisterMapInfo>(
        parser, registers, [&](const RegisterMapInfo& record) { Filler(utf8).Set(registers, record.registers); });
}
MgErr FPGAQxBitfileGet_VIInfo(BitfileParser* parser, FPGAQxVIInfo* info, uint8_t utf8) {
    return GetAs<VIInfo>(parser, info, [&](const VIInfo& record) { Filler(utf8).Set(*info, record); });
}
MgErr FPGAQxBitfileGet_ProjectInfo(BitfileParser* parser, FPGAQxProject* project, uint8_t utf8) {
    return GetAs<ProjectInfo>(parser, project, [&](const ProjectInfo& record) { Filler(utf8).Set(*project, record); });
}
MgErr FPGAQxBitfileGet_All(BitfileParser* parser, FPGAQxAll* all, uint8_t utf8) {
    if (!all) return kErrBadArg;
    MgErr err = FPGAQxBitfileGet_ProjectInfo(parser, &all->project, utf8);
    if (!err) err = FPGAQxBitfileGet_VIInfo(parser, &all->vi, utf8);
    return err ? err : FPGAQxBitfileGet_BitfileInfo(parser, &all->info, utf8);
}
MgErr FPGAQxBitfileGet_Bitstream(BitfileParser* parser, UHandle* bytes) {
    return GetAs<BitstreamBytes>(parser, bytes, [&](const BitstreamBytes& record) { Set(bytes, record.bytes); });
}
MgErr FPGAQxBitfileGet_Utf8BitfileContents(const char* path, LStrHandle* text) {
    if (!path || !text) return kErrBadArg;
    std::string contents;
    const MgErr err = TryBitfile([&] { contents = GetBitfileContents(path); });
    const MgErr given = TryBitfile([&] { Filler(1).Set(text, contents); });
    return err ? err : given;
}
MgErr FPGABitfileGet_BitfileContents(const void* path, void* contents) {
    if (!path || !contents) return kErrBadArg;
    return TryBitfile([&] {
        const std::string file = static_cast<const zd::pemso::NarrowString*>(path)->CStr();
        auto& text = *static_cast<zd::pemso::NarrowString*>(contents);
        text.Erase(0);
        const std::string bytes = GetBitfileContents(file);
        text.Append(bytes.data(), zd::pemso::NumericCast<uint32_t>(bytes.size()));
    });
}
