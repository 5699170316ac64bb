#include "variable/dynamic/RemoteConfiguration.h"

#include <memory>
#include <mutex>
#include <shared_mutex>

#include "data/DataManager.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/RemoteConfiguration.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "variable/dynamic/Attributes.h"
#include "wuq_shared/RefnumMap.h"
#include "wuq_shared/qx/EngineText.h"

namespace zd::variable::dynamic {

std::string EncodeHex(const void* bytes, size_t count) {
    constexpr const char kDigits[] = "0123456789abcdef";
    const auto* const from = static_cast<const uint8_t*>(bytes);
    std::string text(2 * count, '\0');
    for (size_t i = 0; i < count; i++) {
        text[2 * i] = kDigits[from[i] >> 4];
        text[2 * i + 1] = kDigits[from[i] & 15];
    }
    return text;
}

static int32_t DigitOf(char sign) {  // -1: it is no digit
    if (sign >= '0' && sign <= '9') return sign - '0';
    const char letter = static_cast<char>(sign | 0x20);
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

MgErr DecodeHex(std::string_view text, std::vector<uint8_t>* bytes) {
    bytes->resize(text.size() / 2);
    for (size_t i = 0; i < bytes->size(); i++) {
        const int32_t high = DigitOf(text[2 * i]), low = DigitOf(text[2 * i + 1]);
        if (high < 0 || low < 0) return kErrGeneric;
        (*bytes)[i] = static_cast<uint8_t>(high << 4 | low);
    }
    return kErrNone;
}

static FlatForm FormOf(uint32_t version) {
    FlatForm form;
    form.version = version;
    return form;
}

TDImpPtr TypeForText(const TDImpPtr& type) {
    if (type.IsTagRefnum()) return GetStringTDR();
    if (type.IsArrayBase() && GetEltTDRFromContainer(type).IsTagRefnum()) return MakeArrayTD(1, GetStringTDR());
    return type;
}

MgErr ValueToHexText(const TDImpPtr& type, uint32_t version, const void* value, std::string* text) {
    const UHandle flat = FlattenToNewHandle(nullptr, type, value, FormOf(version));
    if (!flat) return kErrNoMemory;
    const std::unique_ptr<UPtr, decltype(&DSDisposeHandle)> owner(flat, DSDisposeHandle);
    *text = EncodeHex(*flat, static_cast<size_t>(DSGetHandleSize(flat)));
    return kErrNone;
}

MgErr HexTextToValue(const TDImpPtr& type, uint32_t version, std::string_view text, void* value, size_t* consumed) {
    std::vector<uint8_t> bytes;
    if (const MgErr err = DecodeHex(text, &bytes)) return err;
    MgErr err = kErrNone;
    const size_t end = UnflattenDataFromBuffer(bytes.data(), bytes.size(), type, value, FormOf(version), &err);
    if (consumed) *consumed = end;
    return err;
}

MgErr TypeToHexText(const TDImpPtr& type, uint32_t version, std::string* text) {
    HandleOutputBuf output(4096);
    QXDataWriter writer(&output, version, GetSwappingEndianizer());
    writer.WriteTD(type);
    if (const MgErr err = writer.Status()) return err;
    const UHandle flat = output.ReleaseHandle(false);  // the output still owns the handle
    if (!flat) return kErrNoMemory;
    *text = EncodeHex(*flat, static_cast<size_t>(DSGetHandleSize(flat)));
    return kErrNone;
}

MgErr HexTextToType(std::string_view text, uint32_t version, TDImpPtr* type) {
    std::vector<uint8_t> bytes;
    if (const MgErr err = DecodeHex(text, &bytes)) return err;
    MemInputBuf input(bytes.data(), bytes.size());
    QXDataReader reader(&input, version, 0, GetSwappingEndianizer());
    *type = reader.ReadTD();
    return *type ? reader.Status() : MgErr{kErrGeneric};
}

// ---- Blocks of parameters

namespace {

struct Parameter {
    TDImpPtr type;
    uint32_t offset;
    TDImpPtr Target() const { return type.IsPtrTo() ? GetEltTDRFromContainer(type) : TDImpPtr(); }  // null: none
};
std::vector<Parameter> ParametersOf(const TDImpPtr& cluster) {
    std::vector<Parameter> parameters;
    for (uint32_t i = 0; i < cluster.NumElts(); i++)
        parameters.push_back({GetEltTDR(cluster, i), cluster.EltOffset(i)});
    return parameters;
}

void** PointerAt(void* block, const Parameter& parameter) {
    return reinterpret_cast<void**>(static_cast<uint8_t*>(block) + parameter.offset);
}

// Disposes of a value in a block of its own, with all that it owns, but not the targets of its pointers.
struct Disposer {
    TDImpPtr type;
    void operator()(void* value) const {
        type.DeflateDataEx(value, true);
        DSDisposePtr(static_cast<UPtr>(value));
    }
};
using ValuePtr = std::unique_ptr<void, Disposer>;

MgErr Unflatten(const TDImpPtr& type, uint32_t version, std::string_view text, ValuePtr* value, size_t* consumed) {
    *value = ValuePtr(DSNewPClr(std::max(type.DataSize(), 1u)), {type});
    return *value ? HexTextToValue(type, version, text, value->get(), consumed) : MgErr{kErrNoMemory};
}

// Reads a block. Engines write different sizes for pointers: their own, or 4 bytes.
MgErr UnflattenBlock(const TDImpPtr& type, const std::vector<Parameter>& parameters, uint32_t version,
                     const std::string& text, ValuePtr* block) {
    size_t consumed = 0;
    const MgErr asItIs = Unflatten(type, version, text, block, &consumed);
    if (!asItIs && consumed == text.size() / 2) {
        for (const Parameter& one : parameters)
            if (one.Target()) *PointerAt(block->get(), one) = nullptr;
        return kErrNone;
    }
    TDWMultiContainer cluster = MakeClusterTD();
    for (const Parameter& one : parameters) cluster << (one.Target() ? GetInt32TDR() : one.type);
    const TDImpPtr narrow = cluster.Canonical();
    ValuePtr stored;
    const MgErr err = Unflatten(narrow, version, text, &stored, &consumed);
    if (err || consumed != text.size() / 2) {
        DbgMsg(kDWarn) << "Received host side serialized bytes is WRONG!";
        return err == kErrNoMemory ? err : kErrControllerOtherBlock;
    }
    *block = ValuePtr(DSNewPClr(std::max(type.DataSize(), 1u)), {type});
    if (!*block) return kErrNoMemory;
    const std::vector<Parameter> from = ParametersOf(narrow);
    for (size_t i = 0; i < parameters.size(); i++)
        if (!parameters[i].Target())
            std::memcpy(PointerAt(block->get(), parameters[i]), PointerAt(stored.get(), from[i]),
                        parameters[i].type.DataSize());
    DSDisposePtr(static_cast<UPtr>(stored.release()));  // the block owns the contents now
    return kErrNone;
}

}  // namespace

MgErr SerializeParameterBlock(const TDImpPtr& type, uint32_t version, bool release, std::string* text,
                              std::vector<std::string>* pointerTexts, void* block) {
    if (!type.IsCluster()) return kErrControllerNoCluster;
    if (!block) return kErrGeneric;
    const std::vector<Parameter> parameters = ParametersOf(type);
    MgErr err = kErrNone;
    for (const Parameter& one : parameters) {
        const TDImpPtr target = one.Target();
        if (!target) continue;
        constexpr int32_t kNothing = 0;
        const void* const value = *PointerAt(block, one);
        std::string own;
        const MgErr flat = ValueToHexText(value ? target : GetInt32TDR(), version, value ? value : &kNothing, &own);
        if (!err) err = flat;
        pointerTexts->push_back(std::move(own));
    }
    const MgErr flat = ValueToHexText(type, version, block, text);
    if (!err) err = flat;
    if (!release) return err;
    for (const Parameter& one : parameters)
        if (const TDImpPtr target = one.Target())
            if (void* const value = std::exchange(*PointerAt(block, one), nullptr)) Disposer{target}(value);
    Disposer{type}(block);
    return err;
}

MgErr DeserializeParameterBlock(const TDImpPtr& type, uint32_t version, const std::string& text,
                                const std::vector<std::string>& pointerTexts, void** block) {
    if (!type.IsCluster()) return kErrControllerNoCluster;
    const std::vector<Parameter> parameters = ParametersOf(type);
    ValuePtr made;
    if (const MgErr err = UnflattenBlock(type, parameters, version, text, &made)) return err;
    std::vector<std::pair<void**, ValuePtr>> values;
    for (const Parameter& one : parameters) {
        const TDImpPtr target = one.Target();
        if (!target) continue;
        if (values.size() == pointerTexts.size()) return kErrControllerOtherBlock;
        ValuePtr value;
        if (const MgErr err = Unflatten(target, version, pointerTexts[values.size()], &value, nullptr)) return err;
        values.emplace_back(PointerAt(made.get(), one), std::move(value));
    }
    for (auto& [place, value] : values) *place = value.release();
    *block = made.release();
    return kErrNone;
}

MgErr UnflattenPointerTexts(const TDImpPtr& type, uint32_t version, const std::vector<std::string>& pointerTexts,
                            void* block) {
    if (!type.IsCluster()) return kErrControllerNoCluster;
    size_t next = 0;
    for (const Parameter& one : ParametersOf(type)) {
        const TDImpPtr target = one.Target();
        if (!target) continue;
        if (next == pointerTexts.size()) return kErrControllerOtherBlock;
        const std::string& text = pointerTexts[next++];
        void* const value = *PointerAt(block, one);
        const MgErr err = value ? HexTextToValue(target, version, text, value) : MgErr{kErrNone};
        if (err) return err;
    }
    return kErrNone;
}

// ---- Registered types

static std::shared_mutex gTypesMutex;
static pemso::RefnumMap<TDImpPtr> gTypes;

// Runs work, and answers `failure` for wrong refnums and for exceptions.
template <class Work>
static MgErr WithType(uint32_t refnum, MgErr failure, Work work) {
    try {
        const std::shared_lock lock(gTypesMutex);
        const TDImpPtr* const type = gTypes.Find(refnum);
        return type ? work(*type) : failure;
    } catch (const std::exception&) {
        return failure;
    }
}

}  // namespace zd::variable::dynamic

using namespace zd::variable::dynamic;

MgErr registerTDR(const char* text, uint32_t length, uint32_t version, uint32_t* refnum) {
    *refnum = 0;
    const MgErr err = TryMgErr([&] {
        TDImpPtr type;
        const MgErr read = text ? HexTextToType({text, length}, version, &type) : MgErr{kErrBadArg};
        if (read) return read;
        type = TypeForText(type);
        const std::unique_lock lock(gTypesMutex);
        *refnum = gTypes.Add(type);
        return MgErr{kErrNone};
    });
    return !err || err == kErrNoMemory ? err : kErrControllerNoType;
}

MgErr unregisterTDR(uint32_t refnum) {
    const std::unique_lock lock(gTypesMutex);
    if (!gTypes.Find(refnum)) return kErrControllerNoTypeRefnum;
    gTypes.Remove(refnum);
    return kErrNone;
}

uint32_t getDataSize(uint32_t refnum) {
    uint32_t size = 0;
    WithType(refnum, kErrGeneric, [&](const TDImpPtr& type) {
        size = type.DataSize();
        return MgErr{kErrNone};
    });
    return size;
}

MgErr serializePropertyValue(uint32_t refnum, uint32_t version, LStrHandle* text, void* value) {
    return WithType(refnum, kErrControllerNotSent, [&](const TDImpPtr& type) {
        std::string hex;
        MgErr err = ValueToHexText(type, version, value, &hex);
        if (!err) err = StdStringToLStrHandleSafe(hex, text);
        type.DeflateDataEx(value, true);
        return err ? kErrControllerNotSent : MgErr{kErrNone};
    });
}

MgErr deserializePropertyValue(uint32_t refnum, uint32_t version, const char* text, uint32_t length, void* value) {
    return WithType(refnum, kErrControllerBadValue, [&](const TDImpPtr& type) {
        return HexTextToValue(type, version, {text, length}, value);
    });
}

MgErr serializeInvokeMethodParameters(uint32_t refnum, uint32_t version, uint8_t release, LStrHandle* text,
                                      LStrArrayHandle* pointerTexts, void* block) {
    return WithType(refnum, kErrGeneric, [&](const TDImpPtr& type) {
        std::string hex;
        std::vector<std::string> texts;
        MgErr err = SerializeParameterBlock(type, version, release != 0, &hex, &texts, block);
        if (!err) err = StdStringToLStrHandleSafe(hex, text);
        if (!err) StoreTexts(texts, pointerTexts);
        return err;
    });
}

MgErr deserializeInvokeMethodParameters(uint32_t refnum, uint32_t version, uint8_t, LStrHandle text,
                                        LStrArrayHandle pointerTexts, void** block) {
    *block = nullptr;
    return WithType(refnum, kErrGeneric, [&](const TDImpPtr& type) {
        std::vector<std::string> texts;
        for (int32_t i = 0; pointerTexts && i < (*pointerTexts)->cnt; i++)
            texts.push_back(LStrHandleToStdString((*pointerTexts)->elt[i]));
        return DeserializeParameterBlock(type, version, LStrHandleToStdString(text), texts, block);
    });
}

MgErr zd_variable_dynamic_remconf_DetermineTargetSpecificPath() {
    return kErrGeneric;
}
