// Reinterprets the bytes of a value as another type. Numbers and similar types are copied and swapped in blocks; all
// others are converted through their saved form.
#include <algorithm>
#include <cstring>
#include <utility>

#include "InterfaceToData/ArrayInterface.h"
#include "data/DataManager.h"
#include "data/datatype.h"
#include "execsys/DSHeader.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tdcore/Above.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDString.h"
#include "typedesc/DSTM.h"

namespace {

constexpr uint32_t kVersion4 = 0x04008000, kFlagVersion4 = 1 << 22;

struct Bytes {
    const uint8_t* data = nullptr;
    size_t length = 0;
};
Bytes BytesOf(LStrHandle text) {
    return text ? Bytes{(*text)->str, static_cast<size_t>((*text)->cnt)} : Bytes{};
}

bool IsText(const TDImpPtr& type) {
    return type.IsString() || type.IsPict() || type.IsTag();
}

// The size of a type that is cast as a single word; 0 for types that need their saved form.
size_t WordSize(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode();
    if (type.IsFixedPoint()) return type.IsComplex() ? 0 : sizeof(uint64_t);
    if (type.IsRefnum()) return type.IsUDClassInst() || type.IsTagRefnum() ? 0 : type.DataSize();
    const bool isWord = (code >= kTCInt8 && code <= kTCFloat64) || (code >= kTCEnumUInt8 && code <= kTCEnumUInt32) ||
                        code == kTCUnitFloat32 || code == kTCUnitFloat64 || code == kTCBoolean;
    return isWord ? type.DataSize() : 0;
}

// The number of bits below a fixed-point number, which fills its 64 bits from the top.
int UnusedBits(const TDImpPtr& type) {
    return 64 - static_cast<int>(type.NumBits());
}

// Adjacent elements in memory. Those of a view with gaps are first copied together.
struct Elements {
    TDImpPtr type;
    const uint8_t* data = nullptr;
    size_t count = 0;
};

class CastSource {
public:
    CastSource(const TDImpPtr& type, const void* data, uint32_t version)
        : m_version(version), m_isName(type.IsStringOrSubString() || type.IsTag() || type.IsTagRefnum()) {
        if (IsText(type)) {
            m_bytes = BytesOf(Load<LStrHandle>(data));
        } else if (type.IsSubString()) {
            const auto* view = static_cast<const SubStringRec*>(data);
            m_bytes = {view->data, static_cast<size_t>(view->length)};
        } else {
            m_error = type.IsTagRefnum() ? TakeName(type, data) : TakeElements(type, data);
        }
    }
    MgErr Error() const { return m_error; }
    Bytes Get() const { return m_bytes; }
    bool IsName() const { return m_isName; }  // true: the bytes are the name by which a tag refnum is found
    // Empties the source's variable, whose place the result takes. The bytes stay.
    void LeavePlace(const TDImpPtr& type, void* data) {
        if (IsText(type))
            m_made.Reset(std::exchange(*static_cast<LStrHandle*>(data), nullptr));
        else if (type.IsArray())
            type.DeflateDataEx(data, true);
    }
    // Hands over the string with the bytes, if one was made.
    LStrHandle Release() { return m_made.Release(); }

private:
    MgErr TakeName(const TDImpPtr& type, const void* data) {
        const MgErr err = type.CopyDataConvert(GetStringTDR(), data, m_made.Var());
        m_bytes = BytesOf(m_made.Get());
        return err;
    }
    MgErr TakeElements(const TDImpPtr& type, const void* data) {
        if (type.IsSubArray()) {
            const TDImpPtr array = MakeArrayTDFromArrayBase(type).Canonical();
            const QXLocalArray copy(array);
            const MgErr err = type.CopyDataConvert(array, data, copy.data);
            return err ? err : TakeElements(array, copy.data);
        }
        if (type.IsArrayInterface()) {
            UHandle none = nullptr, *array = &none;
            IQXArray* const interface = Load<IQXArray*>(data);
            if (interface && FindArrayHandle(interface, &array) < 0) return kErrGeneric;
            return TakeElements(MakeArrayTDFromArrayBase(type).Canonical(), array);
        }
        if (!type.IsArray()) return Take({type, static_cast<const uint8_t*>(data), 1});
        const UHandle array = Load<UHandle>(data);
        size_t count = 0;
        if (array && !static_cast<const TDArrayImp&>(*type).CountElts(reinterpret_cast<const int32_t*>(*array), &count))
            return kErrBadArg;
        return Take({GetEltTDRFromContainer(type), ArrayElts(type, array), count});
    }
    MgErr Take(const Elements& elements) {
        const bool packed = elements.type.IsBoolean() && m_version == kVersion4;
        const size_t word = WordSize(elements.type);
        if (!word) return TakeSaved(elements);
        const size_t length = packed ? (elements.count + 15) / 16 * 2 : elements.count * word;
        if (const MgErr err = Make(length)) return err;
        uint8_t* bytes = (*m_made)->str;
        if (packed) {
            ConvertBoolArrayElts(reinterpret_cast<uint16_t*>(bytes), const_cast<uint8_t*>(elements.data),
                                 elements.count, std::max<int64_t>(elements.count, 1), kTCBooleanU16);
            GetSwappingEndianizer()->CopyRun(bytes, bytes, length / 2, 2);
        } else if (elements.type.IsFixedPoint()) {
            const size_t size = elements.type.DataSize();
            for (size_t i = 0; i < elements.count; i++) {
                const uint64_t value = Load<uint64_t>(elements.data + i * size) << UnusedBits(elements.type);
                GetSwappingEndianizer()->Copy64Out(&value, bytes + i * word);
            }
        } else {
            GetSwappingEndianizer()->CopyRun(elements.data, bytes, elements.count, word);
        }
        return kErrNone;
    }
    MgErr TakeSaved(const Elements& elements) {
        LStrOutputBuf out(0);
        QXDataWriter writer(&out, m_version, GetSwappingEndianizer());
        MgErr err = kErrNone;
        if (elements.count) elements.type.WriteData(writer, elements.data, elements.count, &err);
        if (!err) err = writer.Status();
        if (err) return err;
        m_made.Reset(out.ReleaseHandle(true));
        m_bytes = BytesOf(m_made.Get());
        return m_made ? kErrNone : kErrNoMemory;
    }
    MgErr Make(size_t length) {
        if (length > INT32_MAX) return kErrTextTooLong;
        m_made.Reset(reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + length)));
        if (!m_made) return kErrNoMemory;
        (*m_made)->cnt = static_cast<int32_t>(length);
        m_bytes = BytesOf(m_made.Get());
        return kErrNone;
    }

    const uint32_t m_version;
    const bool m_isName;
    AutoDSHandle<LStrHandle> m_made;
    Bytes m_bytes;
    MgErr m_error = kErrNone;
};

// Limits values that have just been stored to the items of their enumeration.
void PinEnums(const TDImpPtr& type, uint8_t* data, size_t count) {
    const TDEnumImpPtr names = type.GetEnum();
    const uint32_t items = names ? names->NumItems() : 0, size = type.DataSize();
    for (; items && count; count--, data += size) {
        uint32_t value = 0;
        std::memcpy(&value, data, size);
        if (value < items) continue;
        value = items - 1;
        std::memcpy(data, &value, size);
    }
}
void PinFixedPoints(const TDImpPtr& type, uint8_t* data, size_t count) {
    const auto& fixed = static_cast<const TDFixedPointImp&>(*type);
    const int unused = UnusedBits(type);
    const size_t size = type.DataSize();
    for (; count; count--, data += size) {
        const uint64_t word = fixed.Coerce(Load<uint64_t>(data) >> unused);
        std::memset(data, 0, size);  // the value hasn't overflowed
        std::memcpy(data, &word, sizeof word);
    }
}
void PinElements(const TDImpPtr& type, uint8_t* data, size_t count) {
    if (type.HasEnum())
        PinEnums(type, data, count);
    else if (type.IsFixedPoint())
        PinFixedPoints(type, data, count);
}

class CastDestination {
public:
    CastDestination(const TDImpPtr& type, void* data, const FlatForm& form)
        : m_type(type), m_data(data), m_form(form) {}

    MgErr Store(CastSource& source) {
        if (IsText(m_type)) return StoreText(source);
        if (m_type.IsTagRefnum())
            return source.IsName() ? FindName(source.Get()) : StoreWord(source.Get(), m_type.DataSize());
        if (m_type.IsArray()) return m_type.NumDims() == 1 ? StoreArray(source.Get()) : MgErr{kErrBadArg};
        const size_t size = WordSize(m_type);
        return size ? StoreWord(source.Get(), size) : StoreSaved(source.Get());
    }

private:
    bool Packed(const TDImpPtr& type) const { return type.IsBoolean() && m_form.version == kVersion4; }

    MgErr StoreText(CastSource& source) {
        LStrHandle& text = *static_cast<LStrHandle*>(m_data);
        const Bytes bytes = source.Get();
        const LStrHandle made = source.Release();
        if (!made) return LStrFromPtr(&text, static_cast<int32_t>(bytes.length), bytes.data);
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
        text = made;
        return kErrNone;
    }
    MgErr FindName(Bytes bytes) {
        AutoDSHandle<LStrHandle> name(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
        if (!name) return kErrNoMemory;
        if (bytes.length)
            if (const MgErr err = LStrFromPtr(name.Var(), static_cast<int32_t>(bytes.length), bytes.data)) return err;
        return FindTagRefnum(m_type, *name, m_data);
    }

    // Stores a single word. A text that is too short fills the most significant bytes.
    MgErr StoreWord(Bytes bytes, size_t size) {
        uint8_t word[sizeof(uint64_t)] = {};
        if (bytes.length) std::memcpy(word, bytes.data, std::min(bytes.length, size));
        std::memset(m_data, 0, m_type.DataSize());
        if (Packed(m_type))
            *static_cast<uint8_t*>(m_data) = word[0] >> 7;
        else
            GetSwappingEndianizer()->CopyRun(word, m_data, 1, size);
        PinElements(m_type, static_cast<uint8_t*>(m_data), 1);
        return kErrNone;
    }
    // Reads a value from its saved form. Parts that are missing at the end keep their default value.
    MgErr StoreSaved(Bytes bytes) {
        m_type.DeflateDataEx(m_data, true);
        if (const MgErr err = m_type.InflateDefData(m_data, false, true)) return err;
        MgErr ignored;
        UnflattenDataFromBuffer(bytes.data, bytes.length, m_type, m_data, m_form, &ignored);
        return kErrNone;
    }

    MgErr Resize(size_t count) {
        UHandle* array = static_cast<UHandle*>(m_data);
        if (count > INT32_MAX) return kErrNoMemory;
        if (const MgErr err = SetArraySizeFromTDPtr(m_type, array, count)) return err;
        if (*array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
        return kErrNone;
    }
    uint8_t* First() const { return ArrayElts(m_type, *static_cast<UHandle*>(m_data)); }

    MgErr StoreArray(Bytes bytes) {
        const TDImpPtr& element = GetEltTDRFromContainer(m_type);
        const size_t size = WordSize(element);
        if (!size) return StoreSavedElements(element, bytes);
        if (Packed(element)) return StorePacked(bytes);
        const size_t count = bytes.length / size;
        if (const MgErr err = Resize(count)) return err;
        uint8_t* elements = First();
        if (!count) return kErrNone;
        const size_t step = element.DataSize();
        if (step == size)
            GetSwappingEndianizer()->CopyRun(bytes.data, elements, count, size);
        else
            for (size_t i = 0; i < count; i++)
                GetSwappingEndianizer()->CopyRun(bytes.data + i * size, elements + i * step, 1, size);
        PinElements(element, elements, count);
        return kErrNone;
    }
    MgErr StorePacked(Bytes bytes) {
        const size_t count = (bytes.length + 1) / 2 * 16;
        if (const MgErr err = Resize(count)) return err;
        uint8_t* elements = First();
        for (size_t i = 0; i < count; i++) elements[i] = i / 8 < bytes.length && (bytes.data[i / 8] >> (7 - i % 8) & 1);
        return kErrNone;
    }
    // Reads as many elements as the text has. An incomplete last element is an error.
    MgErr StoreSavedElements(const TDImpPtr& element, Bytes bytes) {
        const size_t least = FlatDataSizeFor(element, nullptr, m_form.version), most = least ? bytes.length / least : 0;
        if (const MgErr err = Resize(most)) return err;
        size_t read = 0, at = 0;
        MgErr err = kErrNone;
        for (; read < most && at < bytes.length && !err; read++)
            at += UnflattenDataFromBuffer(bytes.data + at, bytes.length - at, element,
                                          First() + read * element.DataSize(), m_form, &err);
        if (err) read--;
        if (read < most)
            if (const MgErr resizeErr = Resize(read)) return resizeErr;
        return err ? MgErr{kErrBadArg} : kErrNone;
    }

    const TDImpPtr m_type;
    void* const m_data;
    const FlatForm m_form;
};

}  // namespace

MgErr TypeCast(const DSTM* types, uint32_t sourceIndex, uint32_t index, const void* source, void* data, uint32_t flags,
               const void* dataSpace) {
    const TDImpPtr &sourceType = DSTMGetTD(*types, sourceIndex)->type, &type = DSTMGetTD(*types, index)->type;
    if (!data) return kErrBadArg;
    if (!source) {
        type.DeflateDataEx(data, true);
        return type.InflateDefData(data, false, true);
    }
    FlatForm form;
    if (flags & kFlagVersion4) form.version = kVersion4;
    form.context = DataSpaceContext(dataSpace);
    CastSource from(sourceType, source, form.version);
    if (const MgErr err = from.Error()) return err;
    if (source == data) from.LeavePlace(sourceType, data);
    if (!HasBoundedSize(type)) return CastDestination(type, data, form).Store(from);
    // Strings and arrays of limited size get as much as they have room for.
    TDImpPtr unbounded = type.IsPict() ? GetPictTDR() : TDImpPtr();
    if (!unbounded && !GetUnboundedTDR(type, &unbounded)) return kErrBadArg;
    const QXLocalValue value(unbounded);
    const MgErr err = CastDestination(unbounded, value.data, form).Store(from);
    return err ? err : unbounded.CopyDataConvert(type, value.data, data);
}
