/*
 * Reads and writes the properties of a file, a group or a channel, and moves them between the
 * library and the engine's variables, variants and attributes. The nodes at the end lock the file,
 * load or create the object and then hand over to the helpers above them. StoredProperty fetches a
 * value in its stored type, and GetStored or SetVariant fits it to the output. Some names stand
 * for settings of the library instead, and a table gives their types and owners. Lookups work on
 * what the library has loaded, so reading an object comes before asking for its properties.
 */
#include "kvrf/Properties.h"

#include <algorithm>
#include <cstring>

#include "execsupp/TextResults.h"
#include "kvrf/KvsNames.h"
#include "kvrf/KvsNode.h"
#include "kvrf/KvsTypes.h"
#include "mgcore/ATime128.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/MeasurementFiles.h"
#include "qxrt/Numerics.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "typedesc/TDTable.h"

namespace {

constexpr char kChannelLength[] = "ZD_ChannelLength", kDataType[] = "ZD_DataType", kStartTime[] = "wf_start_time",
               kStartOffset[] = "wf_start_offset";

// ---- Names of settings that the library keeps elsewhere. Stored properties of the same name come first.

enum class Setting {
    kChannelLength,
    kDataType,
    kMinimumBufferSize,
    kDiskCacheSize,
    kDiskGapSize,
    kBlockSize,
    kFileSize
};
enum Owners { kOfAny, kOfChannels, kOfOthers };
// type is the code in which the setting's number is exchanged: GetOneProperty converts from it and
// SetNumericProperty to it. SetKVRFProperty refuses readOnly names before it looks at the value.
struct ReservedName {
    const char* name;
    Setting setting;
    Owners owners;
    uint32_t type;
    bool readOnly;
};
constexpr ReservedName kReserved[] = {
    {kChannelLength, Setting::kChannelLength, kOfChannels, kKvsUInt64, true},
    {kDataType, Setting::kDataType, kOfChannels, kKvsUInt16, true},
    {"ZD_MinimumBufferSize", Setting::kMinimumBufferSize, kOfAny, kKvsUInt32, false},
    {"ZD_DiskCacheSize", Setting::kDiskCacheSize, kOfOthers, kKvsUInt32, false},
    {"ZD_DiskGapSize", Setting::kDiskGapSize, kOfOthers, kKvsUInt32, false},
    {"ZD_InMemoryWriteBlockSize", Setting::kBlockSize, kOfOthers, kKvsInt64, false},
    {"ZD_InMemoryFileSize", Setting::kFileSize, kOfOthers, kKvsInt64, true},
};
// Looks at the name alone. Writing uses this one, so a number under a reserved name goes to the
// setting whatever the object is; reading uses FindReservedOf.
const ReservedName* FindReserved(const std::string& name) {
    for (const ReservedName& row : kReserved)
        if (name == row.name) return &row;
    return nullptr;
}
const ReservedName* FindReservedOf(const std::string& name, uint64_t file, uint64_t object) {
    const ReservedName* const row = FindReserved(name);
    if (!row || row->owners == kOfAny) return row;
    // Both sides are true for a channel's setting on a channel, and both false for the others on a
    // file or group. ZD_DiskGapSize asked of a channel compares true with false and gives null.
    return (KvsLevelOf(file, object) == kKvsChannelLevel) == (row->owners == kOfChannels) ? row : nullptr;
}

uint64_t ChannelLength(uint64_t file, uint64_t object) {
    uint64_t count = kKvsNone;
    KvsObjRawGetCntIM(&count, 0, 1, file, object, 1);
    return count;
}

uint64_t GetSetting(Setting setting, uint64_t file, uint64_t object) {
    uint64_t value = 0;
    uint32_t word = 0;
    switch (setting) {
        case Setting::kChannelLength:
            return ChannelLength(file, object);
        case Setting::kDataType:
            KvsObjRawGetType(&word, file, object);
            // The upper half holds a size for complex types, and wouldn't fit the 16-bit type that
            // the table gives this setting.
            return word & 0xFFFF;
        case Setting::kMinimumBufferSize:
            KvsObjRawMinBufSizeGet(&value, file, object);
            break;
        case Setting::kDiskCacheSize:
            KvsFileDiskPropGet(0, &value, file);
            break;
        case Setting::kDiskGapSize:
            KvsFileDiskPropGet(1, &value, file);
            break;
        case Setting::kBlockSize:
            KvsFileInMemBlockSizeGet(file, &value);
            break;
        case Setting::kFileSize:
            // Data still waiting in the buffer must be written first to count in the size. The
            // read then has no destination and is made for the size alone.
            KvsFileBufFlush(3, file);
            KvsFileInMemReadBytes(file, nullptr, 0, -1, &value);
            break;
    }
    return value;
}
// Takes the number in the type of the setting's row. The casts to 32 bits lose nothing, because
// SetNumericProperty has converted to kKvsUInt32 before.
void SetSetting(Setting setting, uint64_t value, uint64_t file, uint64_t object) {
    switch (setting) {
        case Setting::kMinimumBufferSize:
            return KvsObjRawMinBufSizeSet(value, file, object);
        case Setting::kDiskCacheSize:
            return KvsFileDiskPropSet(0, static_cast<uint32_t>(value), file);
        case Setting::kDiskGapSize:
            return KvsFileDiskPropSet(1, static_cast<uint32_t>(value), file);
        case Setting::kBlockSize:
            return KvsFileInMemBlockSizeSet(file, value);
        case Setting::kChannelLength:
        case Setting::kDataType:
        case Setting::kFileSize:
            break;
    }
    ThrowKvsError(kErrKvsReadOnly);
}

// ---- Reading

// A property's value as the file holds it.
class StoredProperty {
public:
    // Checking the type here keeps extended numbers out. The other types in the table need at most
    // the 16 bytes of m_bytes.
    StoredProperty(uint64_t file, uint64_t object, uint64_t index) : m_file(file), m_object(object), m_index(index) {
        KvsPropGetInfoA(&m_name, &m_type, file, object, index);
        CheckKVRFDataType(m_type);
    }
    const char* Name() const { return TextOrEmpty(m_name); }
    uint32_t Type() const { return m_type; }
    // The result points into this object, so it must be used or copied before the object goes
    // away. Each call fetches the value from the library again.
    const void* Value() {  // for a string, the address of its handle
        if (m_type != kKvsString) {
            KvsPropGetA(m_bytes, m_file, m_object, m_index);
            return m_bytes;
        }
        KvsText text;
        KvsPropGetA(&text, m_file, m_object, m_index);
        CheckKvs(SetText(m_text.Var(), TextOrEmpty(text)));
        return m_text.Var();
    }
    // Null when no variable can hold the value.
    const TDImpPtr& VariableType() const {
        // MapKVSDataTypeToTDR would give a void type for kKvsVoid and a warning for fixed-point
        // numbers. Both have to be null here, which SetVariant takes as a value that can't be
        // delivered.
        return m_type == kKvsVoid || m_type == kKvsFixedPoint || m_type == 0xFFFFFFFF ? GetNullTDR()
                                                                                      : MapKVSDataTypeToTDR(m_type);
    }

private:
    uint64_t m_file, m_object, m_index;
    KvsText m_name;
    uint32_t m_type = 0xFFFFFFFF;
    alignas(16) uint8_t m_bytes[16] = {};
    AutoDSHandle<LStrHandle> m_text;
};

void StoreNumber(uint32_t from, const void* value, const TDImpPtr& type, void* out) {
    if (type.BasicNumericCode())
        ConvertNum(static_cast<int32_t>(from), value, type.BasicNumericCode(), out);
    else
        type.ConvertFrom(MapKVSDataTypeToTDR(from), value, out);
}

void SetVariant(QxVariant** variant, const void* value, const TDImpPtr& type) {
    if (!type) ThrowKvsError(kErrKvsNoPropertyType);
    CheckKvs(QxVariantSetContents(variant, value, &type));
}

struct Outputs {
    void *first, *value;  // the flag "found" and the value, or names and values; each may be null
    const TDImpPtr& type;
    bool all;

    void SetFound(bool found) const {
        if (first) *static_cast<uint8_t*>(first) = found;
    }
    // Runs before the work and again after an error, so that a failed call leaves no half-filled
    // arrays and no value of an earlier call. Types other than those tested here keep their value.
    void Reset() const {
        if (all) {
            if (first) SizeArrayHandle1D(static_cast<UHandle*>(first), LazyInitTDRTableEntry(908), 0);
            if (value) SizeArrayHandle1D(static_cast<UHandle*>(value), LazyInitTDRTableEntry(910), 0);
            return;
        }
        SetFound(false);
        if (!value) return;
        if (type.IsVariant())
            CheckKvs(QxVariantSetToEmpty(static_cast<QxVariant**>(value)));
        else if (type.IsString())
            CheckKvs(SetText(static_cast<LStrHandle*>(value), {}));
        else if (IsKvsFlat(type))
            std::memset(value, 0, type.DataSize());
    }
};

// A channel with samples gets two entries in front that aren't stored properties. With 3 stored
// ones and 100 samples, the arrays have 5 elements: ZD_ChannelLength, ZD_DataType, then the stored
// ones from index 2.
void GetAllProperties(const Outputs& out, uint64_t file, uint64_t object) {
    uint64_t count = 0;
    KvsObjGetPropCnt(&count, file, object);
    const uint64_t length = ChannelLength(file, object), leading = length ? 2 : 0;
    if (count > 0x7FFFFFFF) ThrowKvsError(kErrBadArg);
    // These stay null for an output that isn't wanted, and the steps below test them, so names can
    // be read without fetching stored values.
    auto* names = static_cast<LStrHandle*>(nullptr);
    auto* values = static_cast<QxVariant**>(nullptr);
    if (out.first)
        names = reinterpret_cast<LStrHandle*>(
            SizeArrayHandle1D(static_cast<UHandle*>(out.first), LazyInitTDRTableEntry(908), count + leading));
    if (out.value)
        values = reinterpret_cast<QxVariant**>(
            SizeArrayHandle1D(static_cast<UHandle*>(out.value), LazyInitTDRTableEntry(910), count + leading));
    if (leading) {
        const auto type = static_cast<uint16_t>(GetSetting(Setting::kDataType, file, object));
        if (names) CheckKvs(SetText(names, kChannelLength));
        if (names) CheckKvs(SetText(names + 1, kDataType));
        if (values) SetVariant(values, &length, GetUInt64TDR());
        if (values) SetVariant(values + 1, &type, GetUInt16TDR());
    }
    for (uint64_t i = 0; i < count; i++) {
        StoredProperty property(file, object, i);
        if (names) CheckKvs(SetText(names + leading + i, property.Name()));
        if (values) SetVariant(values + leading + i, property.Value(), property.VariableType());
    }
}

// Stores the property in the output. False when its type doesn't fit.
bool GetStored(StoredProperty& property, const TDImpPtr& type, void* out) {
    // A variant takes the value in its stored type, so a mismatch can't arise. A type that no
    // variable can hold throws instead.
    if (type.IsVariant()) {
        SetVariant(static_cast<QxVariant**>(out), property.Value(), property.VariableType());
        return true;
    }
    if (type.IsString()) {
        // Nothing is converted to text: a number asked for as a string returns false, and the
        // caller reports it as not found.
        if (property.Type() != kKvsString) return false;
        CheckKvs(SetText(static_cast<LStrHandle*>(out), TextOf(*static_cast<const LStrHandle*>(property.Value()))));
        return true;
    }
    if (type.IsBoolean() || type.IsTimestamp()) {
        if (property.Type() != (type.IsBoolean() ? kKvsBoolean : kKvsTimestamp)) return false;
        std::memcpy(out, property.Value(), type.DataSize());
        return true;
    }
    if (!type.IsNumeric()) return true;
    // Numbers with a unit have their own codes, and may be read as numbers without one.
    const uint32_t code = type.TypeCode(), itsCode = property.Type() & 0xFFFF;
    // A variable with code 26 takes a stored 10 as it is, since clearing 0x10 gives 10. The
    // reverse, a stored 26 for a variable with code 10, goes on to the conversion below.
    if (code == itsCode || (code & ~0x10u) == itsCode) {
        std::memcpy(out, property.Value(), KVRFDataTypeSize(property.Type()));
        return true;
    }
    const TDImpPtr& stored = property.VariableType();
    // CmpTD tells what a conversion would lose. Any of the masked bits refuses the value, so the
    // property counts as not found rather than giving a changed number.
    if (!stored.IsNumeric() || (stored.CmpTD(type, kCmpTellLosses) & 0x7FC0)) return false;
    CheckKvs(stored.CopyDataConvert(type, property.Value(), out));
    return true;
}

void GetOneProperty(const Outputs& out, const std::string& name, uint64_t file, uint64_t object) {
    const uint64_t index = FindKVRFProperty(name.c_str(), file, object);
    // A stored property ends the search even when its type doesn't fit, so a setting of the same
    // name can't step in.
    if (index != kKvsNone) {
        StoredProperty property(file, object, index);
        out.SetFound(!out.value || GetStored(property, out.type, out.value));
        return;
    }
    if (!out.value || !out.type.IsNumeric()) return;
    const ReservedName* const row = FindReservedOf(name, file, object);
    if (!row) return;
    const uint64_t value = GetSetting(row->setting, file, object);
    // value has 64 bits but is read in the row's type, for example as 32 bits. This relies on the
    // low bytes coming first in memory.
    StoreNumber(row->type, &value, out.type, out.value);
    out.SetFound(true);
}

// Reads one object's properties into the buffer, or only the named one. The object is the first one there.
uint64_t ReadObject(const std::string& path, const std::string* property, uint64_t file) {
    // The iterator and the filters are state that the library keeps for the file, so old ones have
    // to go first. Otherwise they could still choose what this read loads.
    KvsFileBufIteratorSetA(0, nullptr, file);
    KvsFileBufFilterClear(file);
    if (property)
        KvsFileBufPropFilterAddA(path.c_str(), property->c_str(), 1, file);
    else
        KvsFileBufFilterAddA(path.c_str(), 0, file);
    uint32_t status = 0;
    uint64_t count = 0;
    KvsFileBufReadEx(1, &status, file);
    KvsFileBufGetObjCnt(&count, file);
    // No object after the read means that the path isn't in the file; the nodes turn kKvsNone into
    // kErrKvsNoObject.
    return count ? FirstKvsObject(file) : kKvsNone;
}

// ---- Writing

void SetTextProperty(const char* name, const std::string& text, uint64_t file, uint64_t object) {
    // The text goes as a C string and would end at a NUL inside. SetKVRFProperty refuses such a
    // text, and WriteAttributesAsKVRFProperties cuts it.
    KvsPropSetA(name, kKvsString, text.c_str(), file, object);
}

// Where the horizontal axis isn't time, the start is a number.
void MoveStartTime(uint64_t file, uint64_t object) {
    uint64_t index = FindKVRFProperty(kStartTime, file, object);
    if (index == kKvsNone) {  // an earlier call may have written it
        KvsText path;
        uint32_t status = 0;
        KvsFileBufGetObjPathA(&path, file, object);
        KvsFileBufFilterClear(file);
        KvsFileBufFilterAddA(path.Get(), 0, file);
        KvsFileBufReadEx(1, &status, file);
        index = FindKVRFProperty(kStartTime, file, object);
    }
    // start has the layout of a time stamp, so a value of another type mustn't be read into it.
    if (index == kKvsNone || !KVRFPropertyHasType(file, object, index, kKvsTimestamp)) return;
    ATime128 start = {};
    KvsPropGetA(&start, file, object, index);
    // A start of 12.5 becomes a wf_start_offset of 12.5, and wf_start_time becomes zero. The
    // number has to be taken before start is cleared.
    const auto offset = static_cast<double>(Fixed128ToExtended(start));
    // A zero start beside an existing offset means that the move is done. Moving again would
    // replace the offset with 0.
    if (offset == 0 && FindKVRFProperty(kStartOffset, file, object) != kKvsNone)
        return;  // an earlier call has moved it
    start = {};
    KvsPropSetA(kStartOffset, kKvsDouble, &offset, file, object);
    KvsPropSetA(kStartTime, kKvsTimestamp, &start, file, object);
}

// Some names also set the properties that go with them. ZD_ExpXDimension with "f" adds wf_xname
// "Frequency" and wf_xunit_string "Hz", and moves the start time. With "V" it adds wf_xname "V"
// and moves the start, too, but leaves the unit alone.
void SetStringProperty(const std::string& name, const std::string& text, uint64_t file, uint64_t object) {
    SetTextProperty(name.c_str(), text, file, object);
    if (name == "ZD_UnitDescription") SetTextProperty("unit_string", text, file, object);
    if (name != "ZD_ExpXDimension") return;
    SetTextProperty("wf_xname", text == "t" ? "Time" : text == "f" ? "Frequency" : text, file, object);
    if (text == "t" || text == "f") SetTextProperty("wf_xunit_string", text == "t" ? "s" : "Hz", file, object);
    if (text != "t") MoveStartTime(file, object);
}

void SetNumericProperty(const std::string& name, const void* value, const TDImpPtr& type, uint64_t file,
                        uint64_t object) {
    if (const ReservedName* const row = FindReserved(name)) {
        // The conversion writes 4 bytes for a kKvsUInt32 setting. The preset 0 then leaves the
        // upper half 0, so SetSetting gets the right 64-bit number.
        uint64_t number = 0;
        if (type.BasicNumericCode())
            ConvertNum(type.BasicNumericCode(), value, static_cast<int32_t>(row->type), &number);
        else
            type.ConvertTo(value, MapKVSDataTypeToTDR(row->type), &number);
        return SetSetting(row->setting, number, file, object);
    }
    if (type.IsFixedPoint()) ThrowKvsError(kErrKvsNoPropertyType);  // the format of the number would be lost
    uint32_t code = type.TypeCode();
    // Single and double numbers with a unit keep their codes. Others lose 0x10 and get their full
    // code, so an extended number with a unit turns from 27 into 11 and is refused by the next
    // check.
    if (code != kTCUnitFloat32 && code != kTCUnitFloat64) code = KvsFullTypeOf(code & ~0x10u);
    CheckKVRFDataType(code);
    KvsPropSetA(name.c_str(), code, value, file, object);
}

}  // namespace

// kKvsNone is the preset answer for a property that the library doesn't find. The search covers
// what is loaded, which is why MoveStartTime reads the object and asks again.
uint64_t FindKVRFProperty(const char* name, uint64_t file, uint64_t object) {
    uint64_t index = kKvsNone;
    KvsPropGetIdByNameA(name, &index, file, object);
    return index;
}

// Sorts by the value's type: numbers may be settings, and certain strings and Booleans write
// further properties. Other types, such as arrays, end at kErrKvsNoPropertyType.
void SetKVRFProperty(const std::string& name, const void* value, const TDImpPtr& type, uint64_t file, uint64_t object) {
    const ReservedName* const reserved = FindReserved(name);
    if (reserved && reserved->readOnly) ThrowKvsError(kErrKvsReadOnly);
    if (type.IsNumeric()) return SetNumericProperty(name, value, type, file, object);
    if (type.IsString()) {
        const std::string_view text = TextOf(*static_cast<const LStrHandle*>(value));
        if (text.find('\0') != text.npos) ThrowKvsError(kErrNulInText);
        return SetStringProperty(name, std::string(text), file, object);
    }
    if (!type.IsTimestamp() && !type.IsBoolean()) ThrowKvsError(kErrKvsNoPropertyType);
    KvsPropSetA(name.c_str(), type.IsBoolean() ? kKvsBoolean : kKvsTimestamp, value, file, object);
    // This flag is stored twice, as a Boolean and as text: true adds wf_time_pref "relative".
    if (type.IsBoolean() && name == "ZD_ExpIsRelativeTime")
        SetTextProperty("wf_time_pref", *static_cast<const uint8_t*>(value) ? "relative" : "absolute", file, object);
}

void SetKVRFPropertyFromVariant(const std::string& name, const QxVariant* value, uint64_t file, uint64_t object) {
    SetKVRFProperty(name, QxVariantGetDataPtr(value), *QxVariantGetType(value), file, object);
}

void WriteAttributesAsKVRFProperties(const QxVariant* attributes, uint64_t file, uint64_t object, uint64_t inFile) {
    if (!attributes) return;
    for (const auto& [name, value] : attributes->GetAttributes()) {
        const TDImpPtr& type = *QxVariantGetType(value);
        if (type.IsTimestamp() && name == "ZD_ExpTimeStamp" && inFile != kKvsNone) {
            uint64_t index = kKvsNone;
            KvsFilePropGetIdByNameA(name.c_str(), &index, file, inFile);
            // The time stamp already in the file stays, so a later write to the same object
            // doesn't replace it.
            if (index != kKvsNone) continue;
        }
        // An attribute that can't be written must not stop the writing of samples.
        if (type.IsString() && !FindReserved(name)) {
            const std::string_view text = TextOf(*static_cast<const LStrHandle*>(value->Data()));
            // A text of "ab", NUL, "cd" is stored as "ab". Without a NUL, find gives npos and the
            // whole text is kept.
            SetStringProperty(name, std::string(text.substr(0, text.find('\0'))), file, object);
        } else {
            SetKVRFPropertyFromVariant(name, value, file, object);
        }
    }
}

void ReadKVRFPropertyIntoVariant(QxVariant** variant, uint64_t file, uint64_t object, uint64_t index) {
    StoredProperty property(file, object, index);
    SetVariant(variant, property.Value(), property.VariableType());
}

void AddKVRFPropertyAsAttribute(QxVariant** variant, uint64_t file, uint64_t object, uint64_t index) {
    // Properties that don't become attributes. ZD_Scaling_Status needs its own entry, because the
    // prefix ZD_Scale tested below doesn't match it.
    static constexpr const char* kLayout[] = {"ZD_DigitalLine",
                                              "ZD_DigitalCompression",
                                              "ZD_DigitalNumberOfLines",
                                              "ZD_ArrayColumn",
                                              "wf_samples",
                                              "wf_time_pref",
                                              kStartOffset,
                                              kStartTime,
                                              "wf_xname",
                                              "wf_xunit_string",
                                              "unit_string",
                                              "ZD_Number_Of_Scales",
                                              "ZD_Scaling_Status"};
    uint32_t version = 0;
    // Only index 0 can be the name, so for others version stays 0 and the test below lets them
    // through. 4713 is what KVRFFormatVersionCode gives for version 2.
    if (!index) KvsFileVersionGetById(&version, file);
    if (version == 4713) return;  // this property is the object's own name
    StoredProperty property(file, object, index);
    const std::string name = property.Name();
    if (name.empty() || name.starts_with("ZD_Scale") ||
        std::find(std::begin(kLayout), std::end(kLayout), name) != std::end(kLayout))
        return;
    // The type is looked at after the names, so a left-out property whose type fits no variable
    // causes no error.
    const TDImpPtr& type = property.VariableType();
    if (!type) ThrowKvsError(kErrKvsNoPropertyType);
    CheckKvs(QxVariant::SetAttributeInHolder(variant, name, property.Value(), type));
}

// ---- The nodes

MgErr KVSFileGetProperties(uint32_t refnum, LStrHandle* group, LStrHandle* channel, void* found, void* value,
                           LStrHandle* name, const DSTM* types, int32_t valueType) {
    return RunKvsNode(kClearKvsBufferAndError, [&](qxKvsFileLock& lock) {
        const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(valueType))->type;
        const Outputs out{found, value, type, type.IsArrayOrSubArray()};
        // The outputs are emptied before the refnum is locked, so a bad refnum leaves no old
        // values in them.
        out.Reset();
        const uint64_t file = lock.LockRefnum(refnum);
        const std::string property(TextIn(name));
        try {
            const uint64_t object =
                ReadObject(MakeKVRFObjectPath(TextIn(group), TextIn(channel)), out.all ? nullptr : &property, file);
            if (object == kKvsNone) ThrowKvsError(kErrKvsNoObject);
            if (out.all)
                GetAllProperties(out, file, object);
            else
                GetOneProperty(out, property, file, object);
        } catch (...) {
            out.Reset();
            throw;
        }
    });
}

MgErr KVSFileSetProperties(uint32_t refnum, LStrHandle* group, LStrHandle* channel, LStrHandle* groupOut,
                           LStrHandle* channelOut, void* names, void* values, const DSTM* types, int32_t valuesType,
                           int32_t namesType) {
    if (!names || !values) return kErrNone;
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        const std::string_view groupName = TextIn(group);
        const std::string_view channelName = TextIn(channel);
        uint64_t object = kKvsNone;
        // A channel's group is created or found first, as a step of its own. Its handle isn't
        // needed afterwards, and object is set anew for the real target.
        if (!channelName.empty())
            KvsObjCreateOrGetExA(MakeKVRFObjectPath(groupName, {}).c_str(), kKvsGroupLevel, file, &object);
        const KvsLevel level = !channelName.empty() ? kKvsChannelLevel
                               : !groupName.empty() ? kKvsGroupLevel
                                                    : kKvsFileLevel;
        object = kKvsNone;
        KvsObjCreateOrGetExA(MakeKVRFObjectPath(groupName, channelName).c_str(), level, file, &object);

        const TDImpPtr& valueType = DSTMGetTD(*types, static_cast<uint32_t>(valuesType))->type;
        const TDImpPtr& nameType = DSTMGetTD(*types, static_cast<uint32_t>(namesType))->type;
        const auto set = [&](const void* name, const void* value, const TDImpPtr& type) {
            // A null handle as a name counts as no property, so its value is skipped without an
            // error.
            const LStrHandle text = *static_cast<const LStrHandle*>(name);
            if (!text) return;
            if (type.IsVariant())
                SetKVRFPropertyFromVariant(std::string(TextOf(text)), *static_cast<QxVariant* const*>(value), file,
                                           object);
            else
                SetKVRFProperty(std::string(TextOf(text)), value, type, file, object);
        };
        if (!valueType.IsArrayOrSubArray()) {
            if (!nameType.IsString()) ThrowKvsError(kErrBadArg);
            set(names, values, valueType);
        } else {
            if (!nameType.IsArrayOrSubArray() || !GetEltTDRFromContainer(nameType).IsString())
                ThrowKvsError(kErrBadArg);
            // The descriptions cover views with steps as well, so At finds the elements whatever
            // the layout. Entries without a partner are ignored: 3 names and 2 values set 2
            // properties. An empty array ends the loop before At, which divides by the number of
            // columns.
            const KvsArray allNames = DescribeArrayData(nameType, names),
                           allValues = DescribeArrayData(valueType, values);
            for (uint64_t i = 0; i < std::min(allNames.Count(), allValues.Count()); i++)
                set(allNames.At(i), allValues.At(i), GetEltTDRFromContainer(valueType));
        }
        if (groupOut) KvsPathToLStr(groupOut, true, false, file, object);
        if (channelOut) KvsPathToLStr(channelOut, false, true, file, object);
        if (KvsFileBufHasPathUpdate.Ask(file)) FinishKVRFBufferTransaction(file);
        KvsFileBufFlush(0, file);  // otherwise clearing the buffer would drop the new properties
    });
}

MgErr KVSFileReturnPropertyDataType(const uint32_t* refnum, LStrHandle group, LStrHandle channel, LStrHandle* name,
                                    int32_t* type) {
    *type = 0;
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(*refnum);
        // The whole object is loaded here. A missing object is an error, whereas a property that
        // is neither stored nor reserved leaves the type at 0.
        const uint64_t object = ReadObject(MakeKVRFObjectPath(TextOf(group), TextOf(channel)), nullptr, file);
        if (object == kKvsNone) ThrowKvsError(kErrKvsNoObject);
        if (!name) return;
        const std::string property(TextOf(*name));
        const uint64_t index = FindKVRFProperty(property.c_str(), file, object);
        if (index == kKvsNone) {
            if (const ReservedName* const row = FindReservedOf(property, file, object))
                *type = static_cast<int32_t>(row->type);
            return;
        }
        KvsText stored;
        uint32_t code = 0;
        // The answer is the low half of the code, so a complex 0x8000C comes out as 12.
        KvsPropGetInfoA(&stored, &code, file, object, index);
        *type = static_cast<int32_t>(code & 0xFFFF);
    });
}
