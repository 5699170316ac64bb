/*
 * Answers questions about types: which type is equivalent to another, how many bits a saved value
 * takes, and what precision a target can handle. The functions share no state of their own.
 * BitAccurateDataSize goes down through clusters, arrays and blocks by calling itself, and leaves
 * numbers to NumberBits. It adds and multiplies with Plus and Times, so a huge type can't wrap
 * around to a small size.
 */
#include "data/datatype.h"

#include "UDClass/UDClassInterface.h"
#include "context/ExecutionTarget.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Numerics.h"
#include "mgcore/Settings.h"
#include "qxrt/TypedData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureDataImp.h"

namespace {

// A product that stops at the largest number, since types from files may have any sizes.
uint64_t Times(uint64_t a, uint64_t b) {
    uint64_t product;
    return __builtin_mul_overflow(a, b, &product) ? UINT64_MAX : product;
}
uint64_t Plus(uint64_t a, uint64_t b) {
    uint64_t sum;
    return __builtin_add_overflow(a, b, &sum) ? UINT64_MAX : sum;
}

// NumBits of a fixed-point type covers one part of a complex number, so a complex one counts
// twice. The overflow flag adds one bit for both parts together: 20 bits, complex, with the flag
// make 20 * 2 + 1 = 41.
uint64_t NumberBits(const TDImpPtr& type) {
    const TDRFixedPoint fixed(type);
    if (!fixed) return type.NumBits();
    return type.NumBits() * (type.IsComplex() ? 2 : 1) + fixed->IncludesOverflow();
}

}  // namespace

TDImpPtr GetMeasureDataEquivTDR(const TDImpPtr& type) {
    return type.IsExpressDynamic() ? GetEltTDR(MeasureElementTD(type), 0) : type;
}

TDImpPtr GetClusterForClustUDClassOrMeasData(const TDImpPtr& type) {
    if (type.IsMeasureData()) return MeasureElementTD(type);
    if (type.IsCluster()) return type;
    UDClassInterface* const classes = GetUDClassInterface();
    // Without the class interface an instance gets null, like a type that has no such cluster.
    return classes && type.IsUDClassInst() ? classes->InstDataCluster(type) : TDImpPtr();
}

TDImpPtr GetArrayEltTDROrVoid(const TDImpPtr& type) {
    return type.IsArrayBase() ? GetEltTDRFromContainer(type) : GetVoidTDR();
}

bool IsClusterOfAnalogWaveforms(const TDImpPtr& type) {
    // An empty cluster must be refused here, since the loop would find no wrong element and answer
    // true.
    if (!type.IsCluster() || !type.NumElts()) return false;
    for (uint32_t i = 0; i < type.NumElts(); i++)
        if (!GetEltTDR(type, i).IsAnalogWaveform()) return false;
    return true;
}

uint32_t DataSizeTDR(const TDImpPtr* type) { return type ? type->DataSize() : 0; }

uint64_t BitAccurateDataSize(const TDImpPtr& type) {
    switch (type.TypeCode()) {
        case kTCVoid:
        case kTCString:
        case 49:
        case kTCPict:
        case kTCTag:
        case kTCVoidBlock:
        case kTCSet:
        case kTCMap: return 0;
        case kTCBooleanU16: return 16;
        case kTCBoolean:
        case kTCVariant:
        case kTCRefnum:
        case kTCPtr:
        case kTCPtrTo: return 1;
        case kTCPath:
        case kTCCStr:
        case kTCPStr:
        case kTCArrayDataPtr: return 64;
        case kTCSubString: return 192;
        case 129: return 32;
        case kTCArray:
        case kTCSubArray: {
            // Only an array with a limit has a fixed size: up to 10 Booleans of 16 bits take 160
            // bits.
            const int32_t code = DimSizeCode(type);
            return code == TDArrayBaseImp::kVariable
                       ? 0
                       : Times(TDArrayBaseImp::Limit(code), BitAccurateDataSize(GetEltTDRFromContainer(type)));
        }
        case kTCCluster: {
            uint64_t bits = 0;
            for (uint32_t i = 0; i < type.NumElts(); i++) bits = Plus(bits, BitAccurateDataSize(GetEltTDR(type, i)));
            return bits;
        }
        case kTCMeasureData: return BitAccurateDataSize(MeasureElementTD(type));
        case kTCBlock:
        // Widened before the multiplication, so that 2^29 bytes give 2^32 bits and don't overflow.
        case kTCAlignedBlock: return uint64_t{type.BlockSize()} * 8;
        case kTCTypeBlock: return BitAccurateDataSize(GetEltTDRFromContainer(type));
        case kTCRepeatedBlock: return Times(type.RepeatCount(), BitAccurateDataSize(GetEltTDRFromContainer(type)));
        case kTCExtData:
            if (type.IsOleVariant()) return uint64_t{type.DataSize()} * 8;
            DbgMsg(kDWarn) << "IUnknown and IDispatch don't have a bit accurate data size.";
            return 0;
        case kTCFunction:
        case kTCPolyVI: DbgMsg(kDWarnInternal) << "Ignore this if called from PrintTD"; return 0;
        default: break;
    }
    // Number types without a case of their own come here through the default. Whatever is left
    // gets a warning and 0.
    if (type.IsNumeric()) return NumberBits(type);
    DbgMsg(kDWarn) << "datasize unknown type";
    return 0;
}

void CopyNumericData(const TDImpPtr& type, const void* source, void* destination) {
    if (type.IsNumeric()) type.CopyData(source, destination);
}

uint16_t LimitFloatTypeToTarget(uint16_t typeCode, const ExecutionTarget* target) {
    // Only the low four bits are compared, so that types with units are limited like plain ones.
    const uint16_t plain = typeCode & 0xF;
    if (!target || typeCode > kTCUnitComplexExt || plain < kTCFloat32 || plain > kTCComplexExt) return typeCode;
    // The type codes of real numbers are ordered by precision, and so are those of complex numbers.
    const int32_t level = (plain - kTCFloat32) % 3, most = target->MostPreciseFloat();
    // Takes off just the difference in levels, so the upper bits stay, and complex stays complex.
    // kTCComplexExt has level 2; if the target's best is 1, the code goes down by 1.
    return most < level ? static_cast<uint16_t>(typeCode - level + most) : typeCode;
}

bool DataPreallocationEnabled(uint64_t context) {
    // When this setting is off, neither autoPreallocate nor the target can turn preallocation on.
    if (!GetSetting(kDataPreallocationAllowed)) return false;
    if (GetSetting("autoPreallocate")) return true;
    const ExecutionTarget* target = QXContextGetTarget(context);
    return target && target->PreallocatesData();
}
