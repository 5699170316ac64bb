// Opens an FPGA by a bitfile. The library learns of each register and each FIFO by a text:
//
//     register:NAME:TYPE    internalRegister:NAME:TYPE    FIFO:name:TYPE
//
// TYPE is the bytes of a type record, and in names and types some characters are escaped.
#include <algorithm>
#include <cstring>

#include "fpga/BitfileParser.h"
#include "fpga/BitfileRecords.h"
#include "fpga/FpgaLibrary.h"
#include "fpga/FpgaTypes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "qxrt/Errors.h"
#include "qxrt/ExternalCode.h"
#include "qxrt/Fpga.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDOMIdRefnum.h"
#include "typedesc/DSTM.h"
#include "typedesc/OldTD.h"

namespace {

// Library statuses from here up are warnings and the opening goes on; other nonzero ones, negative
// ones included, are errors.
constexpr int32_t kFirstWarning = 32768;

// Replaces each character listed in escapes: a colon becomes \c, a NUL \0, and whatever else is
// listed becomes two backslashes, so escapes may hold only these three. The name a:b is written
// a\cb, which leaves bare colons free to separate the fields.
std::string Escaped(std::string_view text, std::string_view escapes) {
    std::string made;
    for (const char c : text) {
        if (escapes.find(c) == escapes.npos)
            made += c;
        else
            made.append(1, '\\').append(1, c == ':' ? 'c' : c == '\0' ? '0' : '\\');
    }
    return made;
}
std::string FormatFpgaResourceName(const char* prefix, std::string_view name, std::string_view type) {
    // The length 3 is needed because the literal holds a NUL, at which a plain string_view would
    // end and leave colons unescaped.
    return prefix + Escaped(name, "\\:") + ":" + Escaped(type, std::string_view("\\\0:", 3));
}

// The type record in 16-bit words, as they lie in memory.
std::string TypeWords(const TDImpPtr& type) {
    if (!type || type.IsVoid()) return std::string("\4\0\0\0", 4);
    const TDImpPtr plain = type.StrippedCopy();
    plain.ClearName();
    AutoDSHandle<> words;
    if (const MgErr err = TDRToOldTDHandle(plain.Canonical(), words.Var(), true)) ThrowMgErr(err, "type of a register");
    // The handle starts with a count of 16-bit words, not bytes, hence the doubling: a count of 3
    // gives 6 bytes, read from behind the count.
    int32_t count;
    std::memcpy(&count, *words.Get(), sizeof count);
    return {reinterpret_cast<const char*>(*words.Get()) + sizeof count, 2 * static_cast<size_t>(count)};
}

TDImpPtr MakeFifoFixedPointType(const DmaChannel& channel) {
    const TDWFixedPoint type = MakeFixedPointTD();
    if (!type) throw std::bad_alloc();
    // The cap comes before the narrowing: a word length of 65537 would otherwise wrap to 1 in 16
    // bits.
    auto bits = static_cast<uint16_t>(std::min(channel.wordLength, 64u));
    auto integerBits = static_cast<int16_t>(channel.integerWordLength);
    ValidateFixedPointLengths(nullptr, &bits, &integerBits);
    type->SetEncoding(channel.isSigned, bits, integerBits);
    return type.Canonical();
}
// The type in the form of a saved cluster: its code, an array of the words, and the direction.
std::string FifoType(const DmaChannel& channel) {
    const bool hasType = channel.subType == kDmaFixedPoint || channel.subType == kDmaCustom;
    const std::string words = TypeWords(hasType ? MakeFifoFixedPointType(channel) : TDImpPtr());
    std::string bytes;
    const auto put = [&](uint32_t value, int size) {
        while (size--) bytes += static_cast<char>(value >> 8 * size);
    };
    put(channel.subType, 4);
    put(static_cast<uint32_t>(words.size() / 2), 4);
    // Turns each little-endian word around, as put writes the highest byte first: the void record
    // 04 00 00 00 goes out as 00 04 00 00. Index i + 1 stays in range because TypeWords gives an
    // even number of bytes.
    for (size_t i = 0; i < words.size(); i += 2) bytes.append(1, words[i + 1]).append(1, words[i]);
    put(channel.implementation, 2);
    return bytes;
}

// Integers keep their own type code, which needs the codes from kTCInt8 to kTCUInt64 to lie
// together. A type without a case here, such as a cluster, counts as custom.
uint32_t FifoElementCode(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode();
    return code == kTCBoolean                     ? kDmaBoolean
           : code >= kTCInt8 && code <= kTCUInt64 ? uint32_t{code}
           : code == kTCFixedPoint                ? kDmaFixedPoint
           : code == kTCFloat32                   ? kDmaSingle
                                                  : kDmaCustom;
}
// The code is the text's position in kDmaImplementations, so the order of that table must agree
// with the implementation numbers in the channel records.
uint32_t FifoImplementationCode(const std::string& text) {
    const auto* const found = std::find(std::begin(kDmaImplementations), std::end(kDmaImplementations), text);
    if (found == std::end(kDmaImplementations)) ThrowMgErr(kErrBadArg, "invalid fifo implementation string");
    return static_cast<uint32_t>(found - kDmaImplementations);
}
// Item names are Pascal strings: byte 0 is the length and the characters follow. A type without an
// enum, or an enum without items, gives an empty string.
std::string FirstItem(const TDImpPtr& number) {
    const TDEnumImpPtr items = number.HasEnum() ? number.GetEnum() : TDEnumImpPtr();
    const ConstPStr item = items ? items->ItemName(0) : nullptr;
    return item ? std::string(reinterpret_cast<const char*>(item) + 1, *item) : std::string();
}
TDImpPtr UserDataType(const TDImpPtr& refnum) {
    const TDRead<TDRCRefnumImp> session(refnum);
    const QxVariant* const data = session ? session->GetUserData() : nullptr;
    return data ? data->Type() : TDImpPtr();
}

// Index i in each of the three arrays is one resource. The addresses and flags reach the library
// as bare pointers, so the lengths must stay equal; Add sees to that.
struct ResourceList {
    std::vector<std::string> descriptors;
    std::vector<uint32_t> addresses, flags;
    void Add(std::string descriptor, uint32_t address, uint32_t flag) {
        descriptors.push_back(std::move(descriptor));
        addresses.push_back(address);
        flags.push_back(flag);
    }
};

// Serves one opening. Read fills the bitfile records and the base address, AddResources makes
// m_registers and converts the FIFO names, and Compare relies on both, so Run must keep this
// order. A second Run on the same object would append to m_registers again.
class FpgaOpening {
public:
    // Answers a warning or 0, and throws errors.
    int32_t Run(const FpgaLibrary& library, const std::string& device, const PathRef& bitfile, uint32_t* reference,
                const TDImpPtr* interfaceType, bool runs) {
        constexpr uint32_t kAttributes = 0x88000000, kDoNotRun = 1;
        const std::string path = bitfile.ToString(PathRefFormatCommandLine());
        Read(path);
        const std::string signature = m_all.info.signatureRegister + '\0';
        const int32_t opened = library.open(path.c_str(), signature.data(), device.c_str(),
                                            kAttributes | (runs ? 0 : kDoNotRun), reference);
        // Cleared here because CheckStatus throws on an error; with a warning the reference is
        // kept and used below.
        if (opened && opened < kFirstWarning) *reference = 0;
        CheckStatus(opened);
        const int32_t added = AddResources(library, *reference);
        CheckStatus(added);
        if (interfaceType) Compare(*interfaceType);
        return opened ? opened : added;
    }

private:
    struct Register {
        std::string name;
        bool isIndicator;
        TDImpPtr type;
    };
    static void CheckStatus(int32_t status) {
        if (status && status < kFirstWarning) ThrowMgErr(status, "FPGA library");
    }

    void Read(const std::string& path) {
        BitfileParser parser;
        MgErr err = TryBitfile([&] {
            parser.Load(path);
            ReadRecord(parser, &m_all);
            ReadRecord(parser, &m_dma);
        });
        // Only for the two records is a missing element reported as a bad value; an error from the
        // base address below keeps its own code.
        if (err == kErrNoBitfileElement) err = kErrBadBitfileValue;
        if (!err)
            err = TryBitfile([&] {
                std::string base = kCompilationResults;
                base += "/ZdFpga/BaseAddressOnDevice";
                m_baseAddress = ParseBitfileUnsigned(parser.GetText(base));
            });
        if (err) ThrowMgErr(err, path.c_str());
    }

    int32_t AddResources(const FpgaLibrary& library, uint32_t reference) {
        // Keeps bits 2 to 21 of a register's offset. The base address is joined by OR, not added:
        // offset 0x100E and base 0x40003 give 0x4100C.
        constexpr uint32_t kAddressBits = 0x3FFFFC;
        ResourceList list;
        for (const RegisterInfo& one : m_all.vi.registers) {
            TDImpPtr type;
            // A register without a flattened type keeps an empty one, which TypeWords writes as
            // void. kErrGeneric is let pass too and the register is still listed; other errors end
            // the opening.
            const MgErr err = one.flattenedType.empty() ? kErrNone : ReadFlattenedTypeBytes(one.flattenedType, &type);
            if (err && err != kErrGeneric) ThrowMgErr(err, one.name.c_str());
            std::string name = BitfileTextToSystem(one.name);
            std::replace_if(
                name.begin(), name.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
            list.Add(FormatFpgaResourceName(one.internal ? "internalRegister:" : "register:", name, TypeWords(type)),
                     (one.offset & kAddressBits) | (m_baseAddress & ~3u), one.accessMayTimeout);
            // Internal registers and those of other types go to the library too, but Compare must
            // not find them. The name is moved only now, after the descriptor has been made from
            // it.
            if (!one.internal && IsFpgaRegisterType(type))
                m_registers.push_back({std::move(name), one.indicator, type});
        }
        for (DmaChannel& channel : m_dma.channels) {
            // Converted in place because Compare reads m_dma afterwards. Only the copy for the
            // descriptor is lowered, and only A to Z: a FIFO Data is listed as data but compared
            // as Data.
            channel.name = BitfileTextToSystem(channel.name);
            std::string name = channel.name;
            for (char& c : name) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
            list.Add(FormatFpgaResourceName("FIFO:", name, FifoType(channel)), channel.number, 0);
        }
        QXLocalArray texts(MakeArrayTD(1, GetStringTDR()));
        NewArrayElements(texts.type, static_cast<UHandle*>(texts.data), list.descriptors.size());
        for (size_t i = 0; i < list.descriptors.size(); i++)
            if (const MgErr err = texts.Element(static_cast<int32_t>(i)).SetString(list.descriptors[i]))
                ThrowMgErr(err, "resources");
        return library.addResources(reference, reinterpret_cast<LStrArrayHandle>(texts.GetHandle()),
                                    list.addresses.data(), list.flags.data());
    }

    // Compares the bitfile with a refnum's type. That type has three elements for each control: its name, its own type,
    // and whether it is an indicator. The same holds for FIFOs.
    void Compare(const TDImpPtr& refnum) const {
        const TDImpPtr type = UserDataType(refnum), any = UserDataType(GetDynamicFpgaInterfaceType());
        // Compare answers 0 for equal types. A refnum of the general dynamic type prescribes no
        // registers or FIFOs, so nothing is left to check.
        if (!type.Compare(any)) return;
        const TDImpPtr &controls = GetEltTDR(type, 0), &fifos = GetEltTDR(type, 1);
        // The check goes one way: each control of the refnum must be in the bitfile with the same
        // name, direction and type, while registers that only the bitfile has are let pass.
        for (uint32_t i = 0; i < controls.NumElts(); i++) {
            const TDImpPtr& control = GetEltTDR(controls, i);
            const std::string name = FirstItem(GetEltTDR(control, 0));
            const bool isIndicator = FirstItem(GetEltTDR(control, 2)) == "indicator";
            if (std::none_of(m_registers.begin(), m_registers.end(), [&](const Register& one) {
                    return one.name == name && one.isIndicator == isIndicator &&
                           !one.type.CmpTD(GetEltTDR(control, 1), kCmpTypedefAloneIsFine);
                }))
                ThrowMgErr(kErrOtherInterface, name.c_str());
        }
        // FIFOs are matched by element code, not by full type. An unknown implementation text
        // throws kErrBadArg, not kErrOtherInterface.
        for (uint32_t i = 0; i < fifos.NumElts(); i++) {
            const TDImpPtr& fifo = GetEltTDR(fifos, i);
            const std::string name = FirstItem(GetEltTDR(fifo, 0));
            const uint32_t code = FifoElementCode(GetEltTDR(fifo, 1));
            const uint32_t implementation = FifoImplementationCode(FirstItem(GetEltTDR(fifo, 2)));
            if (std::none_of(m_dma.channels.begin(), m_dma.channels.end(), [&](const DmaChannel& one) {
                    return one.name == name && one.subType == code && one.implementation == implementation;
                }))
                ThrowMgErr(kErrOtherInterface, name.c_str());
        }
    }

    BitfileAll m_all;
    DmaChannelInfo m_dma;
    uint32_t m_baseAddress = 0;
    std::vector<Register> m_registers;  // the registers that programs may name
};

}  // namespace

// The refnum's type is taken from types by index; -1 or a null table skips the comparison. Errors
// thrown inside come back as codes through TryMgErr, and an error goes before a warning.
int32_t FPOpenDynamicBitfileReference(LStrHandle device, Path bitfile, uint32_t* reference, const DSTM* types,
                                      int32_t type, int32_t run) {
    if (!reference) return kErrBadArg;
    *reference = 0;
    const FpgaLibrary* library;
    if (const MgErr err = BindFpgaInterfaceLibrary(&library)) return err;
    // Binding succeeds even if the library has just the index functions, so the opening ones are
    // checked separately.
    if (!library->CanOpen()) return kErrNotInFile;
    int32_t warning = 0;
    const MgErr err = TryMgErr([&] {
        const PathRef path(bitfile);
        if (!path.IsAPath() || !path.Depth()) ThrowMgErr(kErrBadArg, "bitfile");
        if (!path.Exists()) ThrowMgErr(kErrNotFound, path.ToString().c_str());
        const std::string name =
            device ? std::string(reinterpret_cast<const char*>((*device)->str), static_cast<size_t>((*device)->cnt))
                   : "";
        warning =
            FpgaOpening().Run(*library, name, path, reference,
                              type == -1 || !types ? nullptr : &types->Get(static_cast<uint32_t>(type)).type, run != 0);
    });
    return err ? err : warning;
}

// These entry points take no arguments, touch no state and report success, so calls to them need
// no order.
#define NOTHING_TO_BEGIN(name) \
    int32_t name(void) {       \
        return 0;              \
    }
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginRead)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginWrite)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginClose)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginWaitOnIrqs)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginAcknowledgeIrqs)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginRun)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginReadFifo)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginWriteFifo)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginConfigureFifo)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginStartFifo)
NOTHING_TO_BEGIN(FpgaSdkDynamicBeginStopFifo)
