// Packs values into bits as FPGAs hold them, and unpacks them; see the public header.
#include <algorithm>
#include <cstring>
#include <vector>

#include "data/datatype.h"
#include "fpga/FpgaTypes.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/PackedBits.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"

namespace {

constexpr uint32_t kMostFixedBits = 64;  // a value has at most so many; types may say more
// In memory the overflow flag is a byte behind the 8 bytes of the number.
constexpr uint32_t kOverflowOffset = 8;

// The cast is unchecked: callers must have looked at the type code first.
const TDFixedPointImp& FixedPointOf(const TDImpPtr& type) {
    return static_cast<const TDFixedPointImp&>(*type);
}
// Keeps the lowest bits: LowBits(0xFFF, 4) is 0xF. A shift by 64 is undefined, so 64 bits and more
// return the value as it is.
uint64_t LowBits(uint64_t value, uint32_t bits) {
    return bits < 64 ? value & ((uint64_t{1} << bits) - 1) : value;
}

// A field that all elements of an array have in the same place. The types are asked only once.
struct PackedField {
    // The offset counts bytes from the beginning of the array element, while bits is the width in
    // the packed form.
    uint32_t offset, bits;
    uint64_t mask;  // selects the field's bits among the 8 bytes there
    // Such a field fills a byte in memory but one bit when packed, and any byte other than 0
    // counts as 1.
    bool isBoolean;
};
// False when the size of a field depends on its value, or is more than 8 bytes.
bool ListFields(const TDImpPtr& type, uint32_t offset, std::vector<PackedField>* fields) {
    const auto add = [&](uint32_t at, uint32_t bits, bool isBoolean = false) {
        // The mask follows the size in memory: a Boolean needs its whole byte, since 2 is as true
        // as 1, while a 12-bit number needs 0xFFF.
        fields->push_back({at, bits, LowBits(~uint64_t{0}, isBoolean ? 8 : bits), isBoolean});
        return true;
    };
    if (type.IsBoolean()) return add(offset, 1, true);
    // Offsets of nested clusters add up, so each field ends up relative to the outermost element.
    // When one element can't be listed, the fields before it stay in the list, and the caller must
    // not use it.
    if (type.IsCluster()) {
        bool isListed = true;
        for (uint32_t i = 0; i < type.NumElts() && isListed; i++)
            isListed = ListFields(GetEltTDR(type, i), offset + type.EltOffset(i), fields);
        return isListed;
    }
    if (type.TypeCode() == kTCFixedPoint) {
        const TDFixedPointImp& number = FixedPointOf(type);
        if (!number.NumBits() || number.NumBits() > kMostFixedBits) return false;
        // The flag is listed before the number because the order of the list is the order of the
        // bits, which must agree with PackFixedPoint.
        if (number.IncludesOverflow()) add(offset + kOverflowOffset, 1);
        return add(offset, number.NumBits());
    }
    // PutAll loads at most 8 bytes for a field, so wider numbers and complex ones take the slow
    // way.
    if (!type.IsNumeric() || type.IsComplex() || type.DataSize() > 8) return false;
    return add(offset, 8 * type.DataSize());
}

// Writes and reads words from the highest bit of the first word on. The position moves on even when a value doesn't
// fit, so that no later value does.
class BitCursor {
public:
    BitCursor(uint32_t* words, size_t count) : m_words(words), m_end(uint64_t{32} * count) {}
    uint64_t Position() const { return m_position; }

    // Writes up to 64 bits; the bits above them in value are zero. The words must begin as zeros.
    MgErr Put(uint64_t value, uint32_t bits) {
        // The position moves before the check, so after one failure it stays behind the end and
        // later calls fail too.
        const uint64_t at = m_position;
        m_position += bits;
        if (m_position > m_end) return kErrBadArg;
        if (!bits) return kErrNone;  // the position may lie behind the last word
        const uint32_t used = at % 32;
        uint32_t* const word = m_words + at / 32;
        // The value fits into the current word. With 4 bits used and 8 to write, the shift is 20,
        // which puts them right below the used ones.
        if (used + bits <= 32) {
            *word |= static_cast<uint32_t>(value << (32 - used - bits));
            return kErrNone;
        }
        // The highest bits fill the current word and the rest begins the next one at its top. With
        // 24 bits used and 16 to write, later is 8: the upper 8 bits end this word and the lower 8
        // are shifted left by 24.
        const uint32_t later = used + bits - 32;  // so many bits go into the next word
        *word |= static_cast<uint32_t>(value >> later);
        if (later <= 32) {
            word[1] = static_cast<uint32_t>(value << (32 - later));
        } else {
            // The value touches three words. With 16 bits used and 64 to write, later is 48: 16
            // bits go into the first word, 32 into the second, and the last 16 to the top of the
            // third.
            word[1] = static_cast<uint32_t>(value >> (later - 32));
            word[2] = static_cast<uint32_t>(value << (64 - later));
        }
        return kErrNone;
    }
    // Writes the same fields of so many values. False, with nothing written, when they don't fit.
    bool PutAll(const std::vector<PackedField>& fields, const uint8_t* data, uint64_t count, uint32_t step) {
        uint64_t bitsOfOne = 0, open = 0;  // open: bits that don't fill a word yet
        for (const PackedField& field : fields) bitsOfOne += field.bits;
        // Dividing the room by the size of one element avoids the product, which could overflow
        // for a huge count. Elements without bits fit in any number.
        if (m_position > m_end || (bitsOfOne && count > (m_end - m_position) / bitsOfOne)) return false;
        uint32_t* word = m_words + m_position / 32;
        uint32_t used = m_position % 32;
        // Words are stored whole below, so the bits that are already in the current word are taken
        // along; otherwise the first store would wipe them out.
        if (used) open = *word >> (32 - used);
        m_position += bitsOfOne * count;
        // Fewer than 32 bits are waiting before each call, so at most 63 are afterwards. With 24
        // waiting and 16 more, the upper 32 of the 40 are stored and 8 remain. Bits stored earlier
        // may still stand above them in open, but the casts drop those.
        const auto put = [&](uint64_t value, uint32_t bits) {  // for up to 32 bits
            open = open << bits | value;
            used += bits;
            if (used < 32) return;
            used -= 32;
            *word++ = static_cast<uint32_t>(open >> used);
        };
        const uint8_t* const end = data + count * step;
        for (const uint8_t* one = data; one < end; one += step)
            for (const PackedField& field : fields) {
                const uint8_t* const at = one + field.offset;
                uint64_t value = 0;
                // Near the end of the array a load of 8 bytes would read beyond it, so only the
                // bytes that exist are copied and the others stay zero. Bytes of neighboring
                // fields that come along are removed by the mask.
                if (end - at >= 8)
                    std::memcpy(&value, at, 8);
                else
                    std::memcpy(&value, at, static_cast<size_t>(end - at));
                value &= field.mask;
                if (field.isBoolean) value = value != 0;
                // A wide field goes in two parts, the high one first: 40 bits are put as 8 and
                // then 32.
                if (field.bits > 32) put(value >> 32, field.bits - 32);
                put(static_cast<uint32_t>(value), std::min(field.bits, 32u));
            }
        // The remaining bits move to the top of the last word, as Put would leave them: 5 bits are
        // shifted left by 27, with zeros below.
        if (used) *word = static_cast<uint32_t>(open << (32 - used));
        return true;
    }
    // Collects the bits word by word, the highest first, and stores to value only on success.
    // Reading 16 bits at position 24 takes 8 from the end of one word and 8 from the top of the
    // next.
    MgErr Get(uint32_t bits, uint64_t* value) {
        const uint64_t at = m_position;
        m_position += bits;
        if (m_position > m_end) return kErrBadArg;
        uint64_t got = 0;
        for (uint64_t from = at; from < m_position;) {
            const uint32_t used = from % 32, count = std::min<uint64_t>(32 - used, m_position - from);
            // The left shift drops the bits already read, the right shift those that come later.
            // As count is 1 to 32, both shifts stay below 32.
            got = got << count | (m_words[from / 32] << used >> (32 - count));
            from += count;
        }
        *value = got;
        return kErrNone;
    }
    // Doesn't check the end; the next Get notices when the position has gone too far.
    void Skip(uint32_t bits) { m_position += bits; }

private:
    // Borrowed from the caller, who must keep them as long as the cursor is in use.
    uint32_t* const m_words;
    const uint64_t m_end;
    uint64_t m_position = 0;
};

// Packs values into bits.

class BitPacker {
public:
    BitPacker(uint32_t* words, size_t count) : m_to(words, count) {}
    uint64_t Position() const { return m_to.Position(); }

    // Appends one value, going down into clusters and arrays, with the first element in the
    // highest bits. The loads are unsigned, so the upper bits of the 64-bit argument are zero, as
    // BitCursor::Put requires; a sign-extended load would spoil bits that are already written.
    MgErr Pack(const TDImpPtr& type, const uint8_t* data) {
        switch (const uint16_t code = type.TypeCode()) {
            case kTCInt8:
            case kTCUInt8:
            case kTCEnumUInt8:
                return m_to.Put(*data, 8);
            case kTCInt16:
            case kTCUInt16:
            case kTCEnumUInt16:
                return m_to.Put(Load<uint16_t>(data), 16);
            case kTCInt32:
            case kTCUInt32:
            case kTCFloat32:
            case kTCEnumUInt32:
            case kTCUnitFloat32:
                return m_to.Put(Load<uint32_t>(data), 32);
            case kTCInt64:
            case kTCUInt64:
            case kTCFloat64:
            case kTCUnitFloat64:
                return m_to.Put(Load<uint64_t>(data), 64);
            case kTCFloatExt:
            case kTCUnitFloatExt:
                return PutExtended(data);
            case kTCComplex64:
            case kTCUnitComplex64:
                return Put({{Load<uint32_t>(data), 32}, {Load<uint32_t>(data + 4), 32}});
            case kTCComplex128:
            case kTCUnitComplex128:
                return Put({{Load<uint64_t>(data), 64}, {Load<uint64_t>(data + 8), 64}});
            case kTCComplexExt:
            case kTCUnitComplexExt: {
                const MgErr err = PutExtended(data);
                return err ? err : PutExtended(data + type.DataSize() / 2);
            }
            case kTCBoolean:
                return m_to.Put(*data != 0, 1);
            case kTCBooleanU16:
                DbgMsg(kDWarnInternal) << "can't flatten old-style boolean";
                return kErrNone;
            // These have no bits in the packed form and are no error; unpacking gives a null
            // handle for them.
            case kTCString:
            case kTCPict:
            case kTCTag:
            case kTCSubString:
                return kErrNone;
            case kTCArray:
                return PackArray(type, data);
            case kTCSubArray:
                return PackSubArray(type, data);
            case kTCCluster:
                return PackCluster(static_cast<const TDClusterImp&>(*type), data);
            case kTCFixedPoint:
            case kTCComplexFixedPoint:
                return PackFixedPoint(type, data, code == kTCComplexFixedPoint);
            case kTCRefnum:
                // One zero bit holds the place of such a refnum, and BitUnpacker skips it again.
                if (IsFPGAResourceRefnumType(type)) return m_to.Put(0, 1);
                return Unsupported();
            case 0x31:
            case kTCPath:
            case kTCVariant:
            case kTCMeasureData:
            case kTCSet:
            case kTCMap:
            case kTCExtData:
            case 0xF0:
            case 0xF2:
                return Unsupported();
            default:
                return PackBytes(type, data);
        }
    }

private:
    struct Field {
        uint64_t value;
        uint32_t bits;
    };
    MgErr Put(std::initializer_list<Field> fields) {
        MgErr err = kErrNone;
        // Writes the fields in the order of the braces and stops at the first error.
        for (const Field& field : fields)
            if (!err) err = m_to.Put(field.value, field.bits);
        return err;
    }
    static MgErr Unsupported() {
        // The caller sees success and no bits for such a value; only the debug stream tells of it.
        DbgMsg(kDWarn) << "Unsupported type in flatten to bit compacted vector.";
        return kErrNone;
    }

    // In memory an extended number has 10 bytes: the significand with its leading 1, then sign and exponent. The form
    // of 128 bits leaves that 1 out.
    MgErr PutExtended(const uint8_t* data) {
        const uint64_t significand = Load<uint64_t>(data);
        const uint16_t exponent = Load<uint16_t>(data + 8);
        // The three fields make 128 bits. For 1.0 the exponent is 0x3FFF and the significand has
        // just its leading 1, so the shift leaves 0. When the 16 bits of sign and exponent are all
        // zero, there is no leading 1 to drop.
        return Put({{exponent, 16}, {exponent ? significand << 1 : significand, 64}, {0, 48}});
    }
    MgErr PackFixedPoint(const TDImpPtr& type, const uint8_t* data, bool isComplex) {
        const TDFixedPointImp& number = FixedPointOf(type);
        const uint32_t bits = number.NumBits();
        if (bits > kMostFixedBits) return kErrBadArg;
        // The second number begins at half the size of the value. No overflow bit is written for
        // complex numbers, and UnpackFixedPoint expects none.
        if (isComplex)
            return Put({{LowBits(Load<uint64_t>(data), bits), bits},
                        {LowBits(Load<uint64_t>(data + type.DataSize() / 2), bits), bits}});
        if (number.IncludesOverflow())
            if (const MgErr err = m_to.Put(data[kOverflowOffset] & 1, 1)) return err;
        // A negative number has its sign extended through all 64 bits in memory. Without the mask,
        // -1 in 5 bits would bring 64 ones instead of 0x1F and run into the bits before it.
        return m_to.Put(LowBits(Load<uint64_t>(data), bits), bits);
    }
    MgErr PackCluster(const TDClusterImp& cluster, const uint8_t* data) {
        const uint32_t* const offsets = cluster.Offsets();
        const std::vector<TDImpPtr>& elements = cluster.Elts();
        MgErr err = kErrNone;
        // Some clusters have no table of offsets; those are asked for each offset instead.
        for (uint32_t i = 0; i < elements.size() && !err; i++)
            err = Pack(elements[i], data + (offsets ? offsets[i] : cluster.EltOffset(i, nullptr)));
        return err;
    }

    MgErr PackArray(const TDImpPtr& type, const uint8_t* data) {
        const UHandle handle = Load<UHandle>(data);
        // An array without a handle has no sizes to read, so it adds no bits.
        if (!handle || !BitAccurateDataSize(type)) return kErrNone;
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        const uint32_t nDims = type.NumDims();
        uint64_t count = 1;
        for (uint32_t i = 0; i < nDims; i++) {
            // The block begins with one 32-bit size for each dimension, and the elements follow.
            const int32_t size = Load<int32_t>(*handle + 4 * i);
            if (size < 0) {
                DbgMsg(kDWarn) << "Error in BitwiseOps::FlattenArray";
                return kErrNotSupported;
            }
            // Old-style Booleans lie 16 to a word along the last dimension, so 17 of them count as
            // 2 elements.
            count *= static_cast<uint64_t>(element.IsBooleanU16() && i + 1 == nDims ? (size + 15) / 16 : size);
        }
        const uint8_t* at = ArrayElts(type, handle);
        const uint32_t step = element.DataSize();
        std::vector<PackedField> fields;
        // The quick way asks for the types once and writes whole words. When it is refused nothing
        // has been written, so the loop below can start from the same position; it then packs the
        // elements that fit before it reports the error.
        if (ListFields(element, 0, &fields) && m_to.PutAll(fields, at, count, step)) return kErrNone;
        MgErr err = kErrNone;
        for (; count && !err; count--, at += step) err = Pack(element, at);
        return err;
    }
    MgErr PackSubArray(const TDImpPtr& type, const uint8_t* data) {
        const auto* const view = reinterpret_cast<const SliceRec*>(data);
        for (uint32_t i = 0; i < type.NumDims(); i++)
            if (view->dims[i].size < 0) {
                DbgMsg(kDWarn) << "Error in BitwiseOps::FlattenArray with subArray";
                return kErrNotSupported;
            }
        // Sizes and strides come from the view, since the elements of a subarray need not lie next
        // to each other.
        return PackDimension(GetEltTDRFromContainer(type), view->data, view->dims, type.NumDims());
    }
    // Goes through the dimensions from the outermost in. Each step moves by that dimension's
    // stride in bytes, and with no dimension left data points at one element.
    MgErr PackDimension(const TDImpPtr& element, const uint8_t* data, const SubArrayDim* dim, uint32_t left) {
        if (!left) return Pack(element, data);
        MgErr err = kErrNone;
        for (int32_t i = 0; i < dim->size && !err; i++, data += dim->stride)
            err = PackDimension(element, data, dim + 1, left - 1);
        return err;
    }
    // Writes the bytes of a value without a packed form as they lie in memory.
    MgErr PackBytes(const TDImpPtr& type, const uint8_t* data) {
        uint64_t bits = BitAccurateDataSize(type);
        // The loop takes its bytes straight from the value, so a type with more bits than its
        // memory has would make it read too far.
        if (bits > uint64_t{8} * type.DataSize()) return kErrBadArg;
        MgErr err = kErrNone;
        for (; bits >= 8 && !err; bits -= 8) err = m_to.Put(*data++, 8);
        // The rest comes from the high end of the last byte: of 12 bits, 8 are the first byte and
        // 4 the upper half of the second.
        return bits && !err ? m_to.Put(uint64_t{*data} >> (8 - bits), static_cast<uint32_t>(bits)) : err;
    }

    BitCursor m_to;
};

// Unpacks bits into values. Values that don't fit keep their old contents.

class BitUnpacker {
public:
    BitUnpacker(uint32_t* words, size_t count) : m_from(words, count) {}

    // Reads in the order in which BitPacker::Pack writes. It knows fewer types, and those it
    // doesn't know are errors here, because the position of everything behind them would be
    // unclear.
    MgErr Unpack(const TDImpPtr& type, uint8_t* data) {
        const uint16_t code = type.TypeCode();
        switch (code) {
            case kTCInt8:
            case kTCUInt8:
            case kTCEnumUInt8:
                return Take<uint8_t>(data);
            case kTCInt16:
            case kTCUInt16:
            case kTCEnumUInt16:
                return Take<uint16_t>(data);
            case kTCInt32:
            case kTCUInt32:
            case kTCFloat32:
            case kTCEnumUInt32:
            case kTCUnitFloat32:
                return Take<uint32_t>(data);
            case kTCInt64:
            case kTCUInt64:
            case kTCFloat64:
            case kTCUnitFloat64:
                return Take<uint64_t>(data);
            case kTCComplex64:
            case kTCUnitComplex64: {
                const MgErr err = Take<uint32_t>(data);
                return err ? err : Take<uint32_t>(data + 4);
            }
            case kTCComplex128:
            case kTCUnitComplex128: {
                const MgErr err = Take<uint64_t>(data);
                return err ? err : Take<uint64_t>(data + 8);
            }
            case kTCBoolean:
                return Take<uint8_t>(data, 1);
            case kTCString:
            case kTCPict:
            case kTCTag:
            case kTCSubString:
                std::memset(data, 0, sizeof(UHandle));
                return kErrNone;
            case kTCArray:
                return UnpackArray(type, data);
            case kTCSubArray:
                DbgMsg(kDWarnInternal) << "Why are we unflattening a subarray";
                return kErrBadArg;
            case kTCCluster: {
                MgErr err = kErrNone;
                for (uint32_t i = 0; i < type.NumElts() && !err; i++)
                    err = Unpack(GetEltTDR(type, i), data + type.EltOffset(i));
                return err;
            }
            case kTCFixedPoint:
            case kTCComplexFixedPoint:
                return UnpackFixedPoint(type, data, code == kTCComplexFixedPoint);
            case kTCRefnum:
                if (!IsFPGAResourceRefnumType(type)) break;
                m_from.Skip(1);
                std::memset(data, 0, type.DataSize());
                return kErrNone;
            default:
                break;
        }
        DbgMsg(kDWarnInternal) << "Invalid Type for BitwiseOps::UnflattenData";
        return kErrBadArg;
    }

private:
    // Fewer bits than T has are filled up with zeros, so a Boolean becomes a byte of 0 or 1. The
    // copy puts no demand on the alignment of data.
    template <class T>
    MgErr Take(uint8_t* data, uint32_t bits = 8 * sizeof(T)) {
        uint64_t value;
        if (const MgErr err = m_from.Get(bits, &value)) return err;
        const T number = static_cast<T>(value);
        std::memcpy(data, &number, sizeof number);
        return kErrNone;
    }
    MgErr TakeFixed(const TDFixedPointImp& type, uint8_t* data) {
        const uint32_t bits = type.NumBits();
        uint64_t value = 0;
        if (const MgErr err = m_from.Get(bits, &value)) return err;
        // Moves the sign bit to bit 63 and back, which fills the upper bits with it: 0x1F in 5
        // bits goes left and right by 59 and becomes -1. Zero bits are left out because a shift by
        // 64 is undefined.
        if (bits && type.IsSigned())
            value = static_cast<uint64_t>(static_cast<int64_t>(value << (64 - bits)) >> (64 - bits));
        std::memcpy(data, &value, sizeof value);
        return kErrNone;
    }
    MgErr UnpackFixedPoint(const TDImpPtr& type, uint8_t* data, bool isComplex) {
        const TDFixedPointImp& number = FixedPointOf(type);
        if (number.NumBits() > kMostFixedBits) return kErrBadArg;
        // The flag comes before the number in the bits, though it lies behind it in memory.
        if (!isComplex && number.IncludesOverflow())
            if (const MgErr err = Take<uint8_t>(data + kOverflowOffset, 1)) return err;
        const MgErr err = TakeFixed(number, data);
        return err || !isComplex ? err : TakeFixed(number, data + type.DataSize() / 2);
    }

    // The array has its sizes, and room for all elements.
    MgErr UnpackArray(const TDImpPtr& type, uint8_t* data) {
        const TDRead<TDArrayBaseImp> array(type);
        // Arrays of variable size are left as they are and take no bits.
        if (!TDArrayBaseImp::IsFixed(array->DimSizeCode())) return kErrNone;
        const TDImpPtr& element = array->Elt();
        const uint64_t count = static_cast<uint32_t>(array->Capacity()), step = element.DataSize();
        const UHandle handle = Load<UHandle>(data);
        const uint64_t room = handle ? static_cast<uint64_t>(DSGetHandleSize(handle)) : 0;
        // Checked before anything is written, since the loop below would otherwise run beyond the
        // block. An empty array needs no block at all.
        if (count && room < array->HeaderSize() + count * step) {
            DbgMsg(kDWarnInternal)
                << "BitwiseUnflattenArrayTDR called on array that does not seem to be prealloced correctly";
            return kErrBadArg;
        }
        MgErr result = kErrNone;
        // Wrong sizes in the block don't stop the unpacking: there is room enough, so the elements
        // are filled in and the error is returned at the end.
        for (uint32_t i = 0; count && i < array->NumDims(); i++)
            if (Load<int32_t>(*handle + 4 * i) != TDArrayBaseImp::Limit(array->Dims()[i])) {
                DbgMsg(kDWarnInternal) << "Data Size does match type descriptor";
                result = kErrBadArg;
            }
        uint8_t* at = count ? *handle + array->HeaderSize() : nullptr;
        // An error within an element ends the loop at once, and the elements before it keep their
        // new values.
        for (uint64_t i = 0; i < count; i++, at += step)
            if (const MgErr err = Unpack(element, at)) return err;
        return result;
    }

    BitCursor m_from;
};

const TDImpPtr& TypeIn(QxVariant* const* holder) {
    return *QxVariantGetType(*holder);
}
// A handle of words begins with a 32-bit count, and the words follow it.
uint32_t* WordsOf(UHandle handle) {
    return reinterpret_cast<uint32_t*>(*handle + sizeof(int32_t));
}
// Rounds up without adding 31 first, which could overflow: 33 bits need 2 words, 32 need 1.
uint64_t WordsFor(uint64_t bits) {
    return bits / 32 + (bits % 32 != 0);
}

// Packs a value and sets the count of words. The words must be zeros on entry, because
// BitCursor::Put combines bits with what is there. The count is set even after an error.
MgErr PackInto(const TDImpPtr& type, const void* data, UHandle words, size_t count) {
    BitPacker packer(WordsOf(words), count);
    const MgErr err = packer.Pack(type, static_cast<const uint8_t*>(data));
    // After a failure the position lies behind the end, and the count must not exceed the words
    // that exist.
    const uint64_t bits = std::min<uint64_t>(packer.Position(), 32 * count);
    *reinterpret_cast<int32_t*>(*words) = static_cast<int32_t>(WordsFor(bits));
    // A result of less than one word stands at the low end of it, not the high one: 5 bits are
    // shifted right by 27. Unpack undoes this.
    if (bits && bits < 32) *WordsOf(words) >>= 32 - bits;
    return err;
}
MgErr NewWords(uint64_t count, UHandle* words) {
    // The count is stored as a signed 32-bit number, so larger ones are refused like a lack of
    // memory. The old handle is disposed of only when the new one exists, and a failure leaves the
    // caller with what he had.
    const UHandle made = count <= INT32_MAX ? DSNewHClr(sizeof(int32_t) + 4 * count) : nullptr;
    if (!made) return kErrNoMemory;
    DSDisposeHandleVar(words);
    *words = made;
    return kErrNone;
}

MgErr Unpack(const TDImpPtr& type, const UHandle* words, void* data) {
    const uint64_t bits = BitAccurateDataSize(type);
    // Without words or data there is nothing to do, which is an error only if the type has bits.
    if (!words || !*words || !data) return bits ? kErrBadArg : kErrNone;
    // How many words the block can hold behind the count: 16 bytes give 3. A block too small for
    // the count itself gives -1 and is treated as empty.
    const int64_t size = DSGetHandleSize(*words), room = size / 4 - 1;
    const int32_t count = room < 0 ? 0 : Load<int32_t>(**words);
    // The stored count may be smaller than the room but not larger, or the reading would leave the
    // block.
    if (count < 0 || count > room) return kErrBadArg;
    if (!count) return kErrNone;
    // Moves a value of less than a word to the high end, where the cursor begins: 5 bits go left
    // by 27, and for 32 the outer remainder makes the shift 0. The copy leaves the caller's words
    // unchanged.
    uint32_t only = *WordsOf(*words) << (32 - bits % 32) % 32;  // the value must stand at the low end of its word
    return BitUnpacker(count == 1 ? &only : WordsOf(*words), static_cast<size_t>(count))
        .Unpack(type, static_cast<uint8_t*>(data));
}

}  // namespace

// The type comes from the variant and decides the number of words. A type without bits succeeds
// and leaves the words untouched.
MgErr BitwiseFlattenTDR(uint64_t, QxVariant** value, UHandle* words) {
    if (!value || !*value) return kErrBadArg;
    const TDImpPtr& type = TypeIn(value);
    const uint64_t count = WordsFor(BitAccurateDataSize(type));
    if (!count) return kErrNone;
    if (!words || !(*value)->Data()) return kErrBadArg;
    const uint64_t size = sizeof(int32_t) + 4 * count;
    // A handle that is large enough is used again, but must be cleared first because bits are
    // added to it; a smaller one is replaced by a new one.
    if (*words && count <= INT32_MAX && static_cast<uint64_t>(DSGetHandleSize(*words)) >= size)
        std::memset(**words, 0, size);
    else if (const MgErr err = NewWords(count, words))
        return err;
    return PackInto(type, (*value)->Data(), *words, count);
}
// An existing handle is never resized here: its size sets the limit, and a value that needs more
// gives an error from the packer. Only a missing handle is made to fit the type.
MgErr BitwiseFlattenRTTDR(uint64_t, QxVariant** type, const void* data, UHandle* words) {
    if (!type || !words) return kErrBadArg;
    const int64_t size = *words ? DSGetHandleSize(*words) : 0;
    // The first 4 bytes hold the count, so 12 bytes have room for 2 words and fewer than 8 for
    // none.
    const uint64_t count = !*words    ? WordsFor(BitAccurateDataSize(TypeIn(type)))
                           : size < 8 ? 0
                                      : static_cast<uint64_t>(size) / 4 - 1;
    if (!count) return kErrNone;
    if (!data) return kErrBadArg;
    if (*words)
        std::memset(**words, 0, static_cast<size_t>(size));
    else if (const MgErr err = NewWords(count, words))
        return err;
    return PackInto(TypeIn(type), data, *words, count);
}
MgErr BitwiseUnflattenTDR(uint64_t, UHandle* words, QxVariant** type, QxVariant** value) {
    if (!type || !value) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        MgErr err;
        QXLocalValue made(TypeIn(type), &err);
        // The default value gives fixed arrays the sizes and the room that UnpackArray demands.
        if (!err) err = made.InitDefault();
        if (!err) err = Unpack(made.type, words, made.data);
        // The new contents go into the variant only when everything was unpacked, so it keeps its
        // old value after an error.
        return err ? err : QxVariantSwapContents(value, made.data, &made.type);
    });
}
// Unpacks into the caller's memory without making a default value first, so fixed arrays in data
// must already have their sizes and room. After an error data may be partly changed.
MgErr BitwiseUnflattenRTTDR(uint64_t, UHandle* words, QxVariant** type, void* data) {
    return type ? Unpack(TypeIn(type), words, data) : MgErr{kErrBadArg};
}

// Keeps the low 32 bits and drops the rest without notice, so the number must have no more than
// that.
void FXPFlattenToU32(const uint64_t* number, uint32_t* word) {
    *word = static_cast<uint32_t>(*number);
}
// Extends the sign from the given number of bits and changes the word as well. With 5 bits the
// shift is 27, so 0x1F becomes -1 and the word 0xFFFFFFFF; with 32 bits the shift is 0.
void U32UnflattenToSignedFXP(uint32_t* word, int32_t bits, int64_t* number) {
    const uint32_t shift = (32 - static_cast<uint32_t>(bits)) % 32;
    const int32_t extended = static_cast<int32_t>(*word << shift) >> shift;
    *word = static_cast<uint32_t>(extended);
    *number = extended;
}
// Takes the whole word without a mask, so bits above the number's width must already be zero.
void U32UnflattenToUnsignedFXP(const uint32_t* word, uint64_t* number) {
    *number = *word;
}
