/*
 * Gives clients access to waveforms, and to arrays of them, through tables of function pointers.
 * Each object starts with the address of its table and refers to data that it either owns or only
 * shows. Fields works out where the parts of one waveform lie, and the operations read and change
 * them there, mostly through records. The array operations apply those for one waveform to
 * temporary objects. The conversion functions at the end recognise this code's own objects by
 * their tables and convert their data directly; they reach other objects through their operations,
 * with samples as doubles.
 */
#include "data/WaveformObjects.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "InterfaceToData/QXDataInterface.h"
#include "data/MeasurementData.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureData.h"

namespace {

// This number is put into each record that is read, and Version reports the same one.
constexpr uint32_t kRecordVersion = 4;

// Finds the kind that clients see for a flavor. The result 0 means that there is none, and
// CreateWaveformObject takes it as a failure.
uint32_t KindOf(int16_t flavor) {
    static constexpr struct {
        int16_t flavor;
        uint8_t kind;
    } kKinds[] = {{kMDTFloat32Waveform, kWaveformFloat32},
                  {kMDTFloat64Waveform, kWaveformFloat64},
                  {kMDTInt8Waveform, kWaveformInt8},
                  {kMDTInt16Waveform, kWaveformInt16},
                  {kMDTInt32Waveform, kWaveformInt32},
                  {kMDTDigitalWaveform, kWaveformDigital},
                  {kMDTDigitalTable, kWaveformDigitalData},
                  {kMDTFloatExtWaveform, kWaveformFloatExt},
                  {kMDTUInt8Waveform, kWaveformUInt8},
                  {kMDTUInt16Waveform, kWaveformUInt16},
                  {kMDTUInt32Waveform, kWaveformUInt32},
                  {kMDTInt64Waveform, kWaveformInt64},
                  {kMDTUInt64Waveform, kWaveformUInt64},
                  {kMDTComplex64Waveform, kWaveformComplex64},
                  {kMDTComplex128Waveform, kWaveformComplex128},
                  {kMDTComplexExtWaveform, kWaveformComplexExt}};
    for (const auto& row : kKinds)
        if (row.flavor == flavor) return row.kind;
    DbgMsg(kDWarnInternal) << "There are no objects for waveforms of flavor " << int32_t{flavor};
    return 0;
}

enum class Data { kShown, kOwned };  // whether the object owns its data, or only shows them

// The layout behind the interface: clients only know the table of operations.
struct Object {
    // Must stay the first member: clients find the operations through it, and IsOwn reads it
    // before it knows whose object it has.
    const void* operations;
    // The creator holds the first reference and gives it up with Release.
    uint32_t references = 1;
    uint32_t kind;  // the kind of the waveforms
    Data owns;
    TDImpPtr type;  // the type of the value
    void* data;

    // The value itself isn't copied. With kOwned, the object takes over its disposal, so the
    // caller must not dispose of it as well. For an array, waveformKind describes the elements.
    Object(const void* table, const TDImpPtr& valueType, void* value, uint32_t waveformKind, Data ownership)
        : operations(table), kind(waveformKind), owns(ownership), type(valueType), data(value) {}
    ~Object() {
        // For a view this is skipped, since the data are part of a value that someone else
        // disposes of.
        if (owns == Data::kOwned) QXDataPtr{type, data}.Dispose();
    }
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;
};
Object& Its(void* object) {
    // The cast checks nothing. It is valid for objects made here, whose tables hold the functions
    // that call it.
    return *static_cast<Object*>(object);
}

int32_t Query(void*, const void*, void**) {
    return kHResultFail;
}
uint32_t AddRef(void* object) {
    // Relaxed order is enough, because the caller already holds a reference and the object can't
    // vanish meanwhile. The result is the count before the call.
    return __atomic_fetch_add(&Its(object).references, 1, __ATOMIC_RELAXED);
}
uint32_t Release(void* object) {
    // The thread that drops the last reference must see what the others wrote before they dropped
    // theirs, which needs acquire and release order. Like AddRef, this returns the old count, so 1
    // means that the object is gone.
    const uint32_t before = __atomic_fetch_sub(&Its(object).references, 1, __ATOMIC_ACQ_REL);
    if (before == 1) delete &Its(object);
    return before;
}

// Pointers to the fields of a waveform. Missing ones are null: digital data only have samples.
struct Fields {
    ATime128* t0 = nullptr;
    double* dt = nullptr;
    uint8_t* status = nullptr;
    int32_t* code = nullptr;
    LStrHandle* source = nullptr;
    QxVariant** attributes = nullptr;
    TDImpPtr samplesType;  // the type of an array, or of the cluster of digital data
    uint8_t* samples;

    // Expects an object for one waveform, since data is taken as the start of its cluster. The
    // elements are, in order, start time, interval, samples, error and attributes. The pointers
    // lead into the object's data and own nothing.
    explicit Fields(const Object& object) : samples(static_cast<uint8_t*>(object.data)) {
        const TDImpPtr cluster = MeasureElementTD(object.type);
        // The whole value is the cluster of samples here, so samples keeps its initial address and
        // the other pointers stay null.
        if (object.kind == kWaveformDigitalData) {
            samplesType = cluster;
            return;
        }
        const auto at = [&](uint32_t field) { return static_cast<uint8_t*>(object.data) + cluster.EltOffset(field); };
        t0 = reinterpret_cast<ATime128*>(at(0));
        dt = reinterpret_cast<double*>(at(1));
        samplesType = GetEltTDR(cluster, 2);
        // The samples of a digital waveform are measurement data themselves. This step goes on to
        // the cluster inside, so both digital kinds have the same sort of samplesType.
        if (object.kind == kWaveformDigital) samplesType = MeasureElementTD(samplesType);
        // This is the address of the field with the handle, not of the elements. It stays valid
        // when the samples are resized, while a handle or an element pointer read earlier may not.
        samples = at(2);
        const TDImpPtr& error = GetEltTDR(cluster, 3);
        // The error is a cluster within the cluster. Its status comes first, so only the code and
        // the source need a further offset.
        status = at(3);
        code = reinterpret_cast<int32_t*>(at(3) + error.EltOffset(1));
        source = reinterpret_cast<LStrHandle*>(at(3) + error.EltOffset(2));
        attributes = reinterpret_cast<QxVariant**>(at(4));
    }
    // The status is derived from the sign: -20 sets it to true, while 5 is stored as a code with a
    // false status. Digital data have no error field and are left alone.
    void SetError(int32_t error) const {
        if (!status) return;
        *status = error < 0;
        *code = error;
    }
    // Puts everything except the samples back to its initial state. The source and the attributes
    // are emptied, but their handle and variant are kept for later use.
    void Reset() const {
        if (!t0) return;
        *t0 = {};
        *dt = 1;
        SetError(0);
        if (*source) (**source)->cnt = 0;
        if (*attributes) (*attributes)->ReleaseContents();
    }
};

int32_t SizeOf(UHandle array, int32_t dimension) {
    // The sizes are 32-bit numbers at the start of the array. A null handle is an empty array, so
    // each size is 0.
    return array ? reinterpret_cast<const int32_t*>(*array)[dimension] : 0;
}

bool MayUse(const void* object, const void* record, const void* owner) {
    // A record without an owner fits any waveform, which is what WriteAll needs for the records
    // from ReadAll. One with an owner fits only the object it was read from.
    const bool isValid = object && record && (!owner || owner == object);
    if (!isValid) DbgMsg(kDWarnInternal) << "The record belongs to another waveform";
    return isValid;
}

MgErr ResizeSamples(Object& object, int32_t count) {
    const Fields fields(object);
    if (count < 0) return kErrBadArg;
    // The samples of both digital kinds are a cluster and end here. They are resized by
    // ResizeDigital, which needs two sizes.
    if (!fields.samplesType.IsArray() || fields.samplesType.NumDims() != 1) return kErrGeneric;
    return SetArraySize(GetEltTDRFromContainer(fields.samplesType), reinterpret_cast<UHandle*>(fields.samples), count);
}
int32_t Resize(QXWaveform* object, int32_t count) {
    if (const MgErr err = ResizeSamples(Its(object), count)) return MgErrToHResult(err);
    // A new length starts a new waveform for these kinds, so a caller has to resize first and
    // write the time, interval and error afterwards.
    if (Its(object).kind >= kWaveformFloat64) Fields(Its(object)).Reset();
    return kHResultOK;
}

int32_t Read(QXWaveform* object, uint32_t flags, QXWaveformRecord* record) {
    if (!object || !record) return kHResultBadArg;
    Object& own = Its(object);
    if (own.kind != kWaveformFloat64 && own.kind != kWaveformInt16) return kHResultFail;
    // With this flag the record is input too: its count is the wanted number of samples. It must
    // be used before the record is cleared below.
    if (flags & kReadResizes)
        if (const MgErr err = ResizeSamples(own, record->count)) return MgErrToHResult(err);
    const Fields fields(own);
    // The handle is loaded after the resizing, which may have replaced it.
    const UHandle array = *reinterpret_cast<UHandle*>(fields.samples);
    *record = {};
    record->dt = *fields.dt;
    // The time is cut to the precision of a double. ReadExtended passes it on unchanged.
    record->t0 = static_cast<double>(Fixed128ToExtended(*fields.t0));
    // The resizing is done, so its flag isn't reported back.
    record->flags = flags & ~uint32_t{kReadResizes};
    record->count = SizeOf(array, 0);
    record->kind = own.kind;
    // Clients get the samples in place and can change them through this pointer. It holds until
    // the array is next resized.
    record->samples = ArrayElts(fields.samplesType, array);
    record->sampleSize = GetEltTDRFromContainer(fields.samplesType).DataSize();
    record->error = *fields.code;
    record->owner = object;
    record->version = kRecordVersion;
    return kHResultOK;
}

int32_t Write(QXWaveform* object, const QXWaveformRecord* record) {
    if (!MayUse(object, record, record ? record->owner : nullptr)) return kHResultBadArg;
    const Object& own = Its(object);
    // For other kinds, the record is ignored and the call still succeeds.
    if (own.kind != kWaveformFloat64 && own.kind != kWaveformInt16 && own.kind != kWaveformDigital) return kHResultOK;
    const Fields fields(own);
    // Only time, interval and error are taken over. The samples need no copy, as the record points
    // at the waveform's own array.
    Fixed128FromDouble(fields.t0, record->t0);
    *fields.dt = record->dt;
    fields.SetError(record->error);
    return kHResultOK;
}

int32_t SetError(QXWaveform* object, int32_t code) {
    Fields(Its(object)).SetError(code);
    return kHResultOK;
}
int32_t Version(QXWaveform*) {
    return kRecordVersion;
}

int32_t ResizeDigital(QXWaveform* object, int32_t rows, int32_t columns, uint32_t withTransitions) {
    const Object& own = Its(object);
    if (own.kind != kWaveformDigital && own.kind != kWaveformDigitalData) return kHResultFail;
    if (rows < 0 || columns < 0) return kHResultBadArg;
    const Fields fields(own);
    // The cluster of digital samples begins with the array of transitions, and the two-dimensional
    // data follow.
    const QXDataPtr transitions{GetEltTDR(fields.samplesType, 0), fields.samples};
    QXDataPtr data{GetEltTDR(fields.samplesType, 1), fields.samples + fields.samplesType.EltOffset(1)};
    MgErr err = data.SetArraySize2D(rows, columns);
    // Only bit 0 of the argument counts. There is one transition for each row, and they aren't
    // touched if the data couldn't be resized. The copied QXDataPtr still refers to the same
    // array.
    if (!err && withTransitions & 1) err = QXDataPtr(transitions).SetArraySize(rows);
    return MgErrToHResult(err);
}

int32_t ReadExtended(QXWaveform* object, uint32_t flags, QXWaveformExtendedRecord* record) {
    if (!object || !record) return kHResultBadArg;
    const Object& own = Its(object);
    const Fields fields(own);
    *record = {};
    // These fields are set before the kind is checked, so a client learns the kind even from a
    // call that fails.
    record->version = kRecordVersion;
    record->flags = flags;
    record->kind = own.kind;
    if (own.kind < kWaveformFloat64) return kHResultFail;
    // Digital data have neither a time nor an interval and report 0 and 1 instead.
    record->t0 = fields.t0 ? *fields.t0 : ATime128{};
    record->dt = fields.dt ? *fields.dt : 1;
    record->owner = object;
    if (own.kind != kWaveformDigital && own.kind != kWaveformDigitalData) {
        const UHandle array = *reinterpret_cast<UHandle*>(fields.samples);
        record->count = SizeOf(array, 0);
        record->columns = 1;
        // An empty array gives a null pointer. Other arrays are treated as one column with count
        // rows.
        record->samples = record->count ? ArrayElts(fields.samplesType, array) : nullptr;
        return kHResultOK;
    }
    const UHandle transitions = *reinterpret_cast<UHandle*>(fields.samples);
    const UHandle data = *reinterpret_cast<UHandle*>(fields.samples + fields.samplesType.EltOffset(1));
    // The rows are the samples and the columns the signals within each: sizes 100 and 8 give a
    // count of 100 and 8 columns.
    record->count = SizeOf(data, 0);
    record->columns = SizeOf(data, 1);
    record->samples = ArrayElts(GetEltTDR(fields.samplesType, 1), data);
    record->transitions = ArrayElts(GetEltTDR(fields.samplesType, 0), transitions);
    return kHResultOK;
}

int32_t WriteExtended(QXWaveform* object, const QXWaveformExtendedRecord* record) {
    if (!MayUse(object, record, record ? record->owner : nullptr)) return kHResultBadArg;
    const Fields fields(Its(object));
    // Kinds below this one, and digital data without a start time, have nothing to store. The call
    // succeeds without a change.
    if (Its(object).kind < kWaveformFloat64 || !fields.t0) return kHResultOK;
    *fields.t0 = record->t0;
    *fields.dt = record->dt;
    fields.SetError(record->error);
    return kHResultOK;
}

// Attributes of waveforms.

QxVariant** AttributesOf(QXWaveform* object, const char* name) {
    // A null result covers bad arguments and kinds without attributes alike. Otherwise the result
    // is the address of the field, and the variant in it may still be null, so callers check both.
    if (!object || !name || !*name || Its(object).kind < kWaveformFloat64) return nullptr;
    return Fields(Its(object)).attributes;
}
// The exception handler covers the whole function, so that running out of memory reaches the
// client as a result code, not as an exception.
int32_t SetAttribute(QXWaveform* object, const char* name, const void* value, const TDImpPtr& type) try {
    QxVariant** const attributes = AttributesOf(object, name);
    // The address of the field is passed because the first attribute may find no variant there.
    return MgErrToHResult(attributes ? QxVariant::SetAttributeInHolder(attributes, name, value, type)
                                     : MgErr{kErrBadArg});
} catch (const std::bad_alloc&) {
    return MgErrToHResult(kErrNoMemory);
}
int32_t GetAttribute(QXWaveform* object, const char* name, void* value, const TDImpPtr& type) try {
    QxVariant** const attributes = AttributesOf(object, name);
    if (!attributes || !value) return kHResultBadArg;
    // A waveform without a variant isn't an error: the call succeeds and value keeps what it had.
    return *attributes ? MgErrToHResult((*attributes)->GetAttribute(name, value, type)) : kHResultOK;
} catch (const std::bad_alloc&) {
    return MgErrToHResult(kErrNoMemory);
}

int32_t DeleteAttribute(QXWaveform* object, const char* name) try {
    QxVariant** const attributes = AttributesOf(object, name);
    if (!attributes) return kHResultBadArg;
    if (!*attributes) return kHResultOK;
    // An unknown name is an error only if there is a variant at all. Without one, the check above
    // has already reported success.
    return (*attributes)->HasAttribute(name) ? MgErrToHResult((*attributes)->DeleteAttribute(name)) : kHResultBadArg;
} catch (const std::bad_alloc&) {
    return MgErrToHResult(kErrNoMemory);
}
int32_t SetText(QXWaveform* object, const char* name, LStrHandle text) {
    // The value of a string type is its handle, so the handle's address is passed and not the
    // characters.
    return SetAttribute(object, name, &text, GetStringTDR());
}
int32_t GetText(QXWaveform* object, const char* name, LStrHandle* text) {
    // The old text is emptied first, so that a waveform without attributes doesn't seem to return
    // it.
    if (text && *text) (**text)->cnt = 0;
    return GetAttribute(object, name, text, GetStringTDR());
}
int32_t SetInt32(QXWaveform* object, const char* name, int32_t value) {
    return SetAttribute(object, name, &value, GetInt32TDR());
}
int32_t GetInt32(QXWaveform* object, const char* name, int32_t* value) {
    return GetAttribute(object, name, value, GetInt32TDR());
}
int32_t SetFloat64(QXWaveform* object, const char* name, double value) {
    return SetAttribute(object, name, &value, GetFloat64TDR());
}
int32_t GetFloat64(QXWaveform* object, const char* name, double* value) {
    return GetAttribute(object, name, value, GetFloat64TDR());
}
int32_t SetBoolean(QXWaveform* object, const char* name, int32_t value) {
    // The interface uses 32-bit numbers for Booleans, while the stored value is a single byte.
    const uint8_t isTrue = value != 0;
    return SetAttribute(object, name, &isTrue, GetBooleanTDR());
}
int32_t GetBoolean(QXWaveform* object, const char* name, int32_t* value) {
    if (!value) return kHResultBadArg;
    // Starts with the caller's value, which survives if the waveform has no attributes. It then
    // comes back as 0 or 1, so 7 becomes 1.
    uint8_t isTrue = *value != 0;
    const int32_t result = GetAttribute(object, name, &isTrue, GetBooleanTDR());
    if (!result) *value = isTrue != 0;
    return result;
}

TDImpPtr ArrayOfCode(uint8_t typeCode) {  // null for codes other than plain numbers
    // Booleans are handled apart, since they aren't among the numeric types.
    const TDImpPtr element = typeCode == kTCBoolean ? GetBooleanTDR() : MakeNumericTD(typeCode);
    return element ? MakeArrayTD(1, element.Canonical()).Canonical() : TDImpPtr();
}
int32_t SetArrayAttribute(QXWaveform* object, const char* name, uint8_t typeCode, const void* values, int32_t count) {
    const TDImpPtr type = ArrayOfCode(typeCode);
    // Null values are accepted for an empty array only.
    if (!type || count < 0 || (count && !values)) return kHResultBadArg;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    AutoDSHandle<> array;
    if (const MgErr err = SetArraySize(element, array.Var(), count)) return MgErrToHResult(err);
    // The size is computed as a size_t. In 32 bits, 600 million elements of 8 bytes would
    // overflow.
    if (count) std::memcpy(ArrayElts(type, array.Get()), values, size_t{element.DataSize()} * uint32_t(count));
    return SetAttribute(object, name, array.Var(), type);
}
int32_t GetArrayAttribute(QXWaveform* object, const char* name, uint8_t typeCode, void* values, int32_t capacity,
                          int32_t* count) {
    QxVariant** const attributes = AttributesOf(object, name);
    const TDImpPtr type = ArrayOfCode(typeCode);
    if (!attributes || !type || !count || capacity < 0) return kHResultBadArg;
    // Without a variant, count is left as it was, so a client should set it before the call.
    if (!*attributes) return kHResultOK;
    const TDImpPtr stored = (*attributes)->GetAttributeType(name);
    // Elements of another type could have another size.
    const bool isSame = stored && stored.IsArray() && stored.NumDims() == 1 &&
                        GetEltTDRFromContainer(stored).TypeCode() == GetEltTDRFromContainer(type).TypeCode();
    if (!isSame) return kHResultBadArg;
    AutoDSHandle<> array;
    if (const int32_t result = GetAttribute(object, name, array.Var(), type)) return result;
    *count = SizeOf(array.Get(), 0);
    // Without a buffer, the call only tells the count, so a client can ask first and then
    // allocate. With one, the count is cut to the capacity: of 10 elements and room for 4, the
    // first 4 are copied and count is 4.
    if (!values) return kHResultOK;
    *count = std::min(*count, capacity);
    const size_t size = GetEltTDRFromContainer(type).DataSize();
    if (*count) std::memcpy(values, ArrayElts(type, array.Get()), size * uint32_t(*count));
    return kHResultOK;
}

// The entries are matched by position, so their order must be the one of the members in
// QXWaveformOperations.
constexpr QXWaveformOperations kOperations = {
    Query,        AddRef,        Release,           Resize,           Read,       Write,
    SetError,     Version,       DeleteAttribute,   SetText,          GetText,    SetInt32,
    GetInt32,     SetFloat64,    GetFloat64,        SetBoolean,       GetBoolean, ResizeDigital,
    ReadExtended, WriteExtended, SetArrayAttribute, GetArrayAttribute};

// Creates a view for a client, who must release it. It doesn't keep data alive, so it must not be
// used after the value is disposed of or moved.
int32_t MakeView(const TDImpPtr& type, void* data, uint32_t kind, QXWaveform** out) {
    if (!out) return kHResultBadArg;
    *out = reinterpret_cast<QXWaveform*>(new (std::nothrow) Object(&kOperations, type, data, kind, Data::kShown));
    return *out ? kHResultOK : MgErrToHResult(kErrNoMemory);
}

// Arrays of waveforms.

UHandle& ArrayOf(void* object) {
    // Returns a reference, so that resizing can store a changed handle in the value itself.
    return *static_cast<UHandle*>(Its(object).data);
}
int32_t Count(QXWaveformArray* object) {
    return SizeOf(ArrayOf(object), 0);
}
void* ElementOf(QXWaveformArray* object, int32_t index) {
    const TDImpPtr& type = Its(object).type;
    // The index isn't checked here. Element and ForEach compare it with the count first.
    return ArrayElts(type, ArrayOf(object)) + size_t{GetEltTDRFromContainer(type).DataSize()} * uint32_t(index);
}
int32_t Element(QXWaveformArray* object, int32_t index, QXWaveform** out) {
    // The new object points into the array. Resizing the array can move the elements and leave it
    // with an old address.
    if (index < 0 || index >= Count(object)) return kHResultFail;
    return MakeView(GetEltTDRFromContainer(Its(object).type), ElementOf(object, index), Its(object).kind, out);
}
int32_t NotSupported(QXWaveformArray*) {
    return kHResultFail;
}
// Calls function with each waveform. The object exists only during the call.
template <class Function>
int32_t ForEach(QXWaveformArray* object, int32_t count, Function function) {
    // A count below the array's size is allowed and covers the first elements.
    if (count < 0 || count > Count(object)) return kHResultFail;
    for (int32_t i = 0; i < count; i++) {
        // The object lies on the stack with a reference count of 1. The function must not release
        // it or keep its address, or it would be deleted as if it came from new.
        Object one(&kOperations, GetEltTDRFromContainer(Its(object).type), ElementOf(object, i), Its(object).kind,
                   Data::kShown);
        // The first failure ends the loop. Waveforms handled before it keep their changes.
        if (const int32_t result = function(reinterpret_cast<QXWaveform*>(&one), i)) return result;
    }
    return kHResultOK;
}
int32_t ResizeArray(QXWaveformArray* object, uint32_t kind, int32_t count, int32_t samples) {
    // Kind 1 is accepted whatever the array holds, and ConvertAll uses it. Any other number must
    // be the array's own kind.
    if (kind != 1 && kind != Its(object).kind) return kHResultFail;
    if (count < 0) return kHResultBadArg;
    const MgErr err = SetArraySize(GetEltTDRFromContainer(Its(object).type), &ArrayOf(object), count);
    // A negative number of samples means that only the array is resized and the waveforms in it
    // stay as they are.
    if (err || samples < 0) return MgErrToHResult(err);
    return ForEach(object, count, [samples](QXWaveform* one, int32_t) { return Resize(one, samples); });
}
int32_t Clear(QXWaveformArray* object) {
    return MgErrToHResult(SetArraySize(GetEltTDRFromContainer(Its(object).type), &ArrayOf(object), 0));
}
// The records have no owner, since the objects for single waveforms are temporary.
int32_t ReadAll(QXWaveformArray* object, int32_t count, QXWaveformRecord* records) {
    if (!records) return kHResultBadArg;
    return ForEach(object, count, [records](QXWaveform* one, int32_t i) {
        // With flags of 0, Read takes nothing from the record, so the client needn't initialise
        // it.
        const int32_t result = Read(one, 0, &records[i]);
        records[i].owner = nullptr;
        return result;
    });
}
int32_t WriteAll(QXWaveformArray* object, int32_t count, const QXWaveformRecord* records) {
    if (!records) return kHResultBadArg;
    // A record that still names an owner is refused, since the temporary object is a different
    // one.
    return ForEach(object, count, [records](QXWaveform* one, int32_t i) { return Write(one, &records[i]); });
}
int32_t ReadAllExtended(QXWaveformArray* object, int32_t count, QXWaveformExtendedRecord* records) {
    if (!records) return kHResultBadArg;
    return ForEach(object, count, [records](QXWaveform* one, int32_t i) {
        const int32_t result = ReadExtended(one, 0, &records[i]);
        records[i].owner = nullptr;
        return result;
    });
}
int32_t WriteAllExtended(QXWaveformArray* object, int32_t count, const QXWaveformExtendedRecord* records) {
    if (!records) return kHResultBadArg;
    return ForEach(object, count, [records](QXWaveform* one, int32_t i) { return WriteExtended(one, &records[i]); });
}
// These entries too are matched by position. The same Query, AddRef and Release serve all three
// tables, because their objects have the same layout.
constexpr QXWaveformArrayOperations kArrayOperations = {
    Query, AddRef,       Release, Count,    Element,         NotSupported,    ResizeArray,
    Clear, NotSupported, ReadAll, WriteAll, ReadAllExtended, WriteAllExtended};

// These show a single waveform as an array with one element.
int32_t CountOfOne(void*) {
    return 1;
}
int32_t ElementOfOne(void* object, int32_t index, QXWaveform** out) {
    // The view shares the data of this object but holds no reference to it, so it must not outlive
    // it.
    return index ? kHResultFail : MakeView(Its(object).type, Its(object).data, Its(object).kind, out);
}
int32_t NotSupportedByOne(void*) {
    return kHResultFail;
}
int32_t ResizeOne(void* object, uint32_t kind, int32_t samples) {
    // Unlike Resize, this changes just the samples and keeps time, interval, error and attributes.
    return kind == 1 ? MgErrToHResult(ResizeSamples(Its(object), samples)) : kHResultBadArg;
}
int32_t SetErrorOfOne(void* object, int32_t code) {
    // The cast is possible because SetError uses nothing but the Object behind the pointer.
    return SetError(static_cast<QXWaveform*>(object), code);
}
constexpr QXSingleWaveformOperations kSingleOperations = {
    Query, AddRef, Release, CountOfOne, ElementOfOne, NotSupportedByOne, ResizeOne, NotSupportedByOne, SetErrorOfOne};

// Conversion between objects and values.

bool IsOwn(const void* object) {  // a client's object has another table
    // Objects of either side begin with a pointer to their table, so it can be read before the
    // type is known.
    const void* const table = *static_cast<const void* const*>(object);
    return table == &kOperations || table == &kArrayOperations || table == &kSingleOperations;
}

// Gives a program's value as a waveform of doubles. A value that is one already is used directly.
struct Doubles {
    explicit Doubles(const TDImpPtr& valueType) : isSame(MeasureDataKind(valueType) == kMDTFloat64Waveform) {
        // The constructor's body runs after copy and err have their initial values, so a failed
        // allocation is kept in err. Users must check it before they touch copy.
        if (!isSame) err = copy.Allocate();
    }
    ~Doubles() {
        // A value that is used directly belongs to the program and stays. Only the temporary
        // waveform is disposed of.
        if (!isSame) copy.Dispose();
    }
    Doubles(const Doubles&) = delete;
    Doubles& operator=(const Doubles&) = delete;
    const bool isSame;
    QXDataPtr copy{GetMDTClass(kMDTFloat64Waveform)->GetTDR(), nullptr};
    MgErr err = kErrNone;
};

constexpr size_t kSampleSize = sizeof(double);

MgErr ReadClient(QXWaveform* client, QXWaveformRecord* record) {
    if (const int32_t result = client->operations->read(client, 0, record)) return HResultToMgErr(result);
    // The callers copy samples by this count and pointer, so both are checked first. Null samples
    // are accepted only with a count of 0.
    const bool isKnown = record->kind == kWaveformFloat64 && record->count >= 0 && (!record->count || record->samples);
    return isKnown ? kErrNone : MgErr{kErrBadArg};
}

MgErr GiveToClient(const void* value, const TDImpPtr& type, QXWaveform* client) {
    Doubles doubles(type);
    MgErr err = doubles.err;
    // A waveform of another flavor is first converted into the temporary one of doubles.
    if (!err && !doubles.isSame)
        err = CopyConvertMeasureData(value, doubles.copy.data, MeasureDataKind(type), kMDTFloat64Waveform, 0);
    if (err) return err;
    const auto& waveform = *static_cast<const WaveformRec*>(doubles.isSame ? value : doubles.copy.data);
    const int32_t count = SizeOf(waveform.y, 0);
    QXWaveformRecord record = {};
    // This first read rejects a client with other samples before its size is changed.
    err = ReadClient(client, &record);
    if (!err) err = HResultToMgErr(client->operations->resize(client, count));
    // The client may have moved its samples when it was resized, so the pointer must be fetched
    // again. The count is compared as well, because the copy below would write past a shorter
    // array.
    if (!err) err = ReadClient(client, &record);
    if (!err && record.count < count) err = kErrBadArg;
    if (err) return err;
    record.t0 = static_cast<double>(Fixed128ToExtended(waveform.t0));
    record.dt = waveform.dt;
    record.error = waveform.code;
    if (count) std::memcpy(record.samples, ArrayElts(GetFloat64ArrayTDR(), waveform.y), kSampleSize * uint32_t(count));
    // The samples are already in the client's memory. This call hands over the start time,
    // interval and error, and it comes last because resizing may reset them.
    return HResultToMgErr(client->operations->write(client, &record));
}

MgErr TakeFromClient(QXWaveform* client, void* value, const TDImpPtr& type) {
    QXWaveformRecord record = {};
    Doubles doubles(type);
    MgErr err = doubles.err ? doubles.err : ReadClient(client, &record);
    if (err) return err;
    auto& waveform = *static_cast<WaveformRec*>(doubles.isSame ? value : doubles.copy.data);
    // The waveform's own array is resized, so the samples are copied and the client can be
    // released afterwards.
    err = SetArraySize(GetFloat64TDR(), &waveform.y, record.count);
    if (err) return err;
    if (record.count)
        std::memcpy(ArrayElts(GetFloat64ArrayTDR(), waveform.y), record.samples, kSampleSize * uint32_t(record.count));
    Fixed128FromDouble(&waveform.t0, record.t0);
    waveform.dt = record.dt;
    waveform.status = record.error < 0;
    waveform.code = record.error;
    if (waveform.source) (*waveform.source)->cnt = 0;  // records have neither a source nor attributes
    QxVariantSetToEmpty(&waveform.attributes);
    // If the value has another flavor, it has not been touched so far and receives everything from
    // the temporary waveform here.
    return doubles.isSame ? kErrNone
                          : CopyConvertMeasureData(&waveform, value, kMDTFloat64Waveform, MeasureDataKind(type), 0);
}

MgErr ConvertOne(void* value, const TDImpPtr& type, void* object, bool toObject) {
    const int16_t flavor = MeasureDataKind(type);
    if (!flavor) return kErrBadArg;
    // An own object's data can be converted directly between any two flavors that
    // CopyConvertMeasureData accepts, without the limits of a record. Objects with the
    // single-waveform table pass here too, as only arrays are refused.
    if (IsOwn(object)) {
        Object& own = Its(object);
        if (own.operations == &kArrayOperations) return kErrBadArg;
        const int16_t its = MeasureDataKind(own.type);
        return toObject ? CopyConvertMeasureData(value, own.data, flavor, its, 0)
                        : CopyConvertMeasureData(own.data, value, its, flavor, 0);
    }
    auto* const client = static_cast<QXWaveform*>(object);
    // Other objects are known by their operations alone. Their samples have to be doubles.
    return toObject ? GiveToClient(value, type, client) : TakeFromClient(client, value, type);
}

// Converts all waveforms of an array. The receiving array is resized first.
MgErr ConvertAll(void* value, const TDImpPtr& type, void* object, bool toObject) {
    if (!type.IsArray() || type.NumDims() != 1) return kErrBadArg;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    UHandle& array = *static_cast<UHandle*>(value);
    if (IsOwn(object) && Its(object).operations != &kArrayOperations) return kErrBadArg;
    // With equal flavors on both sides, the whole array is copied at once. An own array of another
    // flavor goes on below and is used through its table like a client's.
    if (IsOwn(object) && MeasureDataKind(element) == MeasureDataKind(GetEltTDRFromContainer(Its(object).type)))
        return toObject ? type.CopyData(value, Its(object).data) : type.CopyData(Its(object).data, value);
    auto* const client = static_cast<QXWaveformArray*>(object);
    const int32_t count = toObject ? SizeOf(array, 0) : client->operations->count(client);
    // ResizeArray takes a negative number as a sign to leave the samples alone. Each waveform gets
    // its length later, when it is converted.
    constexpr int32_t kSamplesStay = -1;
    MgErr err = count < 0  ? MgErr{kErrBadArg}
                : toObject ? HResultToMgErr(client->operations->resize(client, 1, count, kSamplesStay))
                           : SetArraySize(element, &array, count);
    for (int32_t i = 0; i < count && !err; i++) {
        QXWaveform* one = nullptr;
        err = HResultToMgErr(client->operations->element(client, i, &one));
        // A client could report success without giving an object, so the pointer is checked before
        // it is used.
        if (!err && !one) err = kErrBadArg;
        if (err) break;
        err = ConvertOne(ArrayElts(type, array) + size_t{element.DataSize()} * uint32_t(i), element, one, toObject);
        // The reference from element is given back whether the conversion worked or not. The
        // loop's condition then stops at an error, and waveforms converted before it stay
        // converted.
        one->operations->release(one);
    }
    return err;
}

MgErr Convert(void* value, const TDImpPtr* type, void* object, int32_t direction, bool toObject) {
    if (!value || !type || !object) return kErrBadArg;
    // Despite its name, direction only chooses between one waveform and an array. Which side
    // receives the data is decided by toObject.
    if (direction == kOneWaveform) return ConvertOne(value, *type, object, toObject);
    if (direction == kArrayOfWaveforms) return ConvertAll(value, *type, object, toObject);
    DbgMsg(kDWarnInternal) << (toObject ? "BldDllConvertQXDataToZDCOMTDR" : "BldDllConvertZDCOMToQXDataTDR")
                           << " : No support for this waveform object";
    return kErrBadArg;
}

}  // namespace

MgErr CreateWaveformObject(int16_t flavor, bool isArray, void** object) {
    *object = nullptr;
    IMDTBase* const its = GetMDTClass(flavor);
    // A flavor without a class skips the search, and one without a kind gives 0, so a single check
    // covers both.
    const uint32_t kind = its ? KindOf(flavor) : 0;
    if (!kind) return kErrBadArg;
    QXDataPtr value{isArray ? its->GetArrayTDR() : its->GetTDR(), nullptr};
    if (const MgErr err = value.Allocate()) return err;
    // The table is what makes the object an array or a single waveform for its clients. The value
    // must have the matching type, so both depend on isArray.
    const void* const table = isArray ? static_cast<const void*>(&kArrayOperations) : &kOperations;
    *object = new (std::nothrow) Object(table, value.type, value.data, kind, Data::kOwned);
    if (*object) return kErrNone;
    // Up to here the value has no owner that would dispose of it. Once an Object exists, its
    // destructor does so.
    value.Dispose();
    return kErrNoMemory;
}

const void* GetComVTable(int32_t number) {
    static constexpr const void* kTables[] = {&kOperations, &kArrayOperations, &kSingleOperations};
    // The numbers start at 1, so 2 gives the table for arrays.
    if (number >= 1 && number <= 3) return kTables[number - 1];
    DbgMsg(kDWarnInternal) << "There is no table " << number << " of waveforms";
    return nullptr;
}

MgErr BldDllConvertQXDataToZDCOMTDR(const void* value, const TDImpPtr* type, void* object, int32_t direction) {
    // Removing const is possible because the value is only read when the object receives the data.
    return Convert(const_cast<void*>(value), type, object, direction, true);
}
MgErr BldDllConvertZDCOMToQXDataTDR(void* object, void* value, const TDImpPtr* type, int32_t direction) {
    return Convert(value, type, object, direction, false);
}
