/*
 * Serializes typed data, variants included, into a length-prefixed flex stream inside a blob, and
 * provides two blob classes plus entry points for hosts. A first run of the writer has no output
 * memory and only adds up sizes; the blob is then sized, and a second run with the same arguments
 * fills it. Both runs take the same path through the type and the data, and they share a record of
 * decisions and image bytes, so the second must visit attributes and images in the order of the
 * first. Type descriptions come before data, and both recurse through clusters, arrays and
 * variants up to a fixed depth.
 */
#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "InterfaceToData/QXDataInterface.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Path.h"
#include "qxrt/Paths.h"
#include "tdcore/FlexCodes.h"
#include "tdcore/FlexData.h"
#include "tdcore/FlexRow.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDUtility.h"
#include "wuq_shared/FlexElements.h"

namespace {

// Borrowed pointer, neither allocated nor freed here. While it is null, a refnum has no flex form.
IFlexImageFlattener* gImageFlattener;

// How variants are written: wrapped ones have a length and a code of their own, others are replaced by their value.
struct Mode {
    bool even = false;       // one-byte values are padded to two bytes
    bool element = false;    // the value is an element of a cluster or an array
    bool lossless = false;
    bool unwrapped = false;  // this one variant is replaced by its value
    // An unwrapped variant inside an array or a lossless stream is the one exception, because its
    // caller has already written the length around it.
    bool WrapsVariants() const { return (lossless || element) && !unwrapped; }
    Mode In(bool evenElement) const { return {evenElement, true, lossless, false}; }
    // Drops only the unwrapped flag, so a variant found further inside is wrapped again if the
    // lossless or element flag asks for it.
    Mode Inside() const { return {even, element, lossless, false}; }
};

// What the counting run finds out for the writing run, in order.
struct Counted {
    struct Image {
        AutoDSPtr<> bytes;
        uint32_t size;
    };
    // Holds one entry per attribute in visiting order, an outer attribute before those nested in
    // its value. The measure marker gets no entry.
    std::vector<bool> sent;  // whether each attribute of wrapped variants is written
    std::vector<Image> images;
};

// Writes to memory, or only counts. The caller runs it twice, so that the memory is large enough.
class FlexWriter {
public:
    // Counting starts at the given offset rather than at zero, which leaves room for a header that
    // the caller fills in later.
    FlexWriter(uint8_t* out, int64_t start, Counted* counted) : m_out(out), m_size(start), m_counted(*counted) {}
    int64_t Size() const { return m_size; }

    // False for values without a flex form.
    bool Type(const TDImpPtr& type, const void* data, Mode mode, int depth, int measureDepth);
    bool Data(const TDImpPtr& type, const void* data, Mode mode, int depth);
    bool Value(const TDImpPtr& type, const void* data, Mode mode, int depth) {
        return Type(type, data, mode, depth, -1) && Data(type, data, mode, depth);
    }

private:
    template <class T>
    void Put(T value) {
        PutBytes(&value, sizeof value);
    }
    // The size advances even without output memory, which is what makes the counting run work. The
    // test on size lets empty strings pass a null pointer.
    void PutBytes(const void* bytes, int64_t size) {
        if (m_out && size) std::memcpy(m_out + m_size, bytes, static_cast<size_t>(size));
        m_size += size;
    }
    // Parity is taken from the position in the whole stream, not from the length of the last
    // value, so the header must have an even size.
    void PadToEven() {
        if (m_size & 1) Put(uint8_t{0});
    }
    // Writes a 32-bit length that counts itself, at the end of its scope.
    class Length {
    public:
        // The start is stored before the placeholder is written, so the length includes its own 4
        // bytes. The destructor fills in the real value, also when a function returns early. An
        // attribute name "ab" gives 4 for the length, 2 for the string code, 4 for the count and 2
        // characters, so 12.
        explicit Length(FlexWriter& writer) : m_writer(writer), m_start(writer.m_size) { writer.Put(int32_t{0}); }
        ~Length() {
            const auto length = static_cast<int32_t>(m_writer.m_size - m_start);
            if (m_writer.m_out) std::memcpy(m_writer.m_out + m_start, &length, sizeof length);
        }

    private:
        FlexWriter& m_writer;
        const int64_t m_start;
    };

    // The count leaves out the padding: "MDT" takes 4 bytes of count, 3 characters and 1 zero, 8
    // in all, but its count says 3.
    void Text(const void* bytes, int32_t count) {
        Put(count);
        PutBytes(bytes, count);
        PadToEven();
    }
    void Extended(const void* value) {
        uint8_t stored[16];
        FlattenExtended(value, stored);
        PutBytes(stored, sizeof stored);
    }
    void MeasureMarker(int16_t flavor);
    bool Attribute(const std::string& name, QxVariant* const& value, int depth);
    bool Attributes(const QxVariant& variant, int depth, bool isWrapped);
    void FixedPointType(const TDFixedPointImp& type);
    void FixedPointData(const TDFixedPointImp& type, const void* data, bool even);
    bool VariantData(const QxVariant* variant, Mode mode, int depth);
    void PathData(Path path);
    bool ArrayData(const TDImpPtr& type, const void* data, Mode mode, int depth);
    bool Elements(const TDImpPtr& element, const FlexRow& row, const uint8_t* data, const SubArrayDim* dims,
                  int32_t nDims, Mode mode, int depth);
    bool Image(const TDImpPtr& type, const void* data);
    // Sets a flag that tells a value that cannot be expressed from a hard failure such as too much
    // nesting. Attributes() may skip the first kind but passes on the second.
    bool HasNoForm() {
        m_hasNoForm = true;
        return false;
    }

    uint8_t* const m_out;
    int64_t m_size;
    Counted& m_counted;
    // Read positions in the shared record. They belong to the writer, so the second run starts
    // again at zero while the record itself stays.
    size_t m_nextSent = 0, m_nextImage = 0;
    bool m_withoutImages = false;  // set within attributes of wrapped variants
    bool m_hasNoForm = false;      // the last value failed since it has no flex form
};

// The code of a type that needs no further description, or 0.
uint16_t PlainCode(const TDImpPtr& type) {
    // Type() and Data() both branch on this result, so a code added here also needs a matching
    // data layout in Data(). Zero sends them on to their handling of compound and special types.
    switch (PlainNumericCode(type.TypeCode())) {
        case kTCInt8: return kFlexI8;
        case kTCInt16: return kFlexI16;
        case kTCInt32: return kFlexI32;
        case kTCInt64: return kFlexI64;
        case kTCUInt8: return kFlexU8;
        case kTCUInt16: return kFlexU16;
        case kTCUInt32: return kFlexU32;
        case kTCUInt64: return kFlexU64;
        case kTCFloat32: return kFlexSGL;
        case kTCFloat64: return kFlexDBL;
        case kTCFloatExt: return kFlexEXT;
        case kTCComplex64: return kFlexCSG;
        case kTCComplex128: return kFlexCDB;
        case kTCComplexExt: return kFlexCXT;
        case kTCBooleanU16: return kFlexI16;
        case kTCBoolean: return kFlexBool;
        case kTCString:
        case kTCTag:
        case kTCSubString: return kFlexString;
        case kTCPict: return kFlexPict;
        case kTCPath: return kFlexPath;
        case kTCMeasureData: return type.IsTimestamp() ? uint16_t{kFlexTimestamp} : uint16_t{0};
        default: return 0;
    }
}

void FlexWriter::MeasureMarker(int16_t flavor) {
    Put(uint16_t{kFlexAttribute});
    // Lives until the function returns, so the entry's length spans the name, the cluster's type
    // and the cluster's data.
    const Length entry(*this);
    Put(uint16_t{kFlexAttributeName});
    {
        const Length name(*this);
        Put(uint16_t{kFlexString});
        Text(kMeasureMarkerName, sizeof kMeasureMarkerName - 1);
    }
    Put(uint16_t{kFlexCluster});
    Put(uint16_t{2});
    for (const uint16_t code : {kFlexString, kFlexI16}) {
        // Each element description consists of its own 4-byte length and a 2-byte code, hence 6.
        Put(int32_t{6});
        Put(code);
    }
    Text("MDT", 3);
    Put(flavor);
}

bool FlexWriter::Attribute(const std::string& name, QxVariant* const& value, int depth) {
    Put(uint16_t{kFlexAttribute});
    const Length length(*this);
    Put(uint16_t{kFlexAttributeName});
    {
        const Length nameLength(*this);
        Put(uint16_t{kFlexString});
        Text(name.data(), static_cast<int32_t>(name.size()));
    }
    // With neither the lossless nor the element flag set, the variant is replaced by its value, so
    // the attribute holds the value's type followed by its data. The added depth lets the nesting
    // limit stop attributes that contain attributes.
    return Value(GetVariantTDR(), &value, {true, false, false, false}, depth + 1);
}

// Writes a variant's attributes. Within clusters, attributes without a flex form are left out; elsewhere they are an
// error.
bool FlexWriter::Attributes(const QxVariant& variant, int depth, bool isWrapped) {
    const bool withoutImages = m_withoutImages;
    // Being inside a wrapped variant's attribute is inherited: unwrapped variants below it also
    // leave out what has no form. A failing return does not restore the member, but a caller that
    // carries on after a failure had already set it.
    m_withoutImages = isWrapped = isWrapped || withoutImages;
    const QxVariant::Attributes& all = variant.GetAttributes();
    std::vector<bool>& sent = m_counted.sent;
    for (auto entry = all.rbegin(); entry != all.rend(); ++entry) {
        if (!isWrapped) {
            if (!Attribute(entry->first, entry->second, depth)) return false;
            continue;
        }
        if (entry->first == kMeasureMarkerName) continue;  // the type contains this one
        if (m_out) {
            // Fails rather than reading past the record if the writing run meets more attributes
            // than were counted.
            if (m_nextSent >= sent.size()) return false;
            // The entry is consumed even when the attribute is left out, which keeps later entries
            // in step.
            if (sent[m_nextSent++] && !Attribute(entry->first, entry->second, depth)) return false;
            continue;
        }
        const int64_t size = m_size;
        const size_t index = sent.size();
        // The entry is added before the attribute is tried, so that entries for nested attributes
        // follow it, in the order in which the writing run reads them.
        sent.push_back(true);
        if (Attribute(entry->first, entry->second, depth)) continue;
        // Clearing the flag while reading it keeps a later hard failure from being taken for a
        // value without a form.
        if (!std::exchange(m_hasNoForm, false)) return false;
        m_size = size;
        // Nested attributes of the one left out will not be visited when writing, so their entries
        // must go. If this one has index 2 and its value added 3 and 4, three entries remain and
        // the last becomes false. Images need no such step, as none are recorded here.
        sent.resize(index + 1);
        sent[index] = false;
    }
    m_withoutImages = withoutImages;
    return true;
}

void FlexWriter::FixedPointType(const TDFixedPointImp& type) {
    const bool fullRange = type.HasFullRange();
    Put(uint16_t{fullRange ? kFlexFixedPoint : kFlexFixedPointWithRange});
    Put(uint8_t(type.IsSigned() ? 0xFF : 0));
    Put(uint8_t(type.IncludesOverflow() ? 0xFF : 0));
    Put(static_cast<uint16_t>(type.NumBits()));
    Put(type.IntegerWordLength());
    // A type with the full range needs no limits; otherwise minimum, maximum and delta follow,
    // each with its own sign, word lengths and bits, padded to an even position.
    if (fullRange) return;
    for (const FXP& number : {type.RangeMin(), type.RangeMax(), type.RangeDelta()}) {
        Put(uint8_t{number.IsSigned()});
        Put(uint8_t{0});
        Put(static_cast<uint16_t>(number.WordLength()));
        Put(number.IntegerWordLength());
        const uint64_t bits = number.Bits();
        PutBytes(&bits, FlexWordLengthToBytes(static_cast<uint16_t>(number.WordLength())));
        PadToEven();
    }
}

void FlexWriter::FixedPointData(const TDFixedPointImp& type, const void* data, bool even) {
    PutBytes(data, FlexWordLengthToBytes(static_cast<uint16_t>(type.NumBits())));
    // The overflow flag is the lowest bit of the byte after the 8-byte value in memory. In the
    // stream it directly follows the value, whose width depends on the number of bits.
    if (type.IncludesOverflow()) Put(uint8_t(static_cast<const uint8_t*>(data)[8] & 1 ? 0xFF : 0));
    if (even) PadToEven();
}

// Describes the type, and for a variant that is replaced by its value also writes its attributes
// first. A measureDepth of -1 means that the next measure type writes a marker; otherwise it is
// the depth of the one that wrote the last marker.
bool FlexWriter::Type(const TDImpPtr& type, const void* data, Mode mode, int depth, int measureDepth) {
    if (depth > kMostFlexNesting) return false;
    if (const uint16_t code = PlainCode(type)) {
        Put(code);
        return true;
    }
    if (type.TypeCode() == kTCFixedPoint) {
        FixedPointType(static_cast<const TDFixedPointImp&>(*type));
        return true;
    }
    if (type.IsCluster()) {
        Put(uint16_t{kFlexCluster});
        Put(static_cast<uint16_t>(type.NumElts()));
        for (uint32_t i = 0; i < type.NumElts(); i++) {
            const Length length(*this);
            // No data is passed down, so a variant inside a cluster is described only by the
            // variant code. Its actual type goes with its data.
            if (!Type(GetEltTDR(type, i), nullptr, mode.In(true), depth + 1, measureDepth)) return false;
        }
        return type.NumElts() <= INT16_MAX;
    }
    if (type.IsArrayInterface()) return HasNoForm();
    if (type.IsArrayOrSubArray()) {
        Put(uint16_t{kFlexArray});
        Put(static_cast<uint16_t>(type.NumDims()));
        // Starts after the code and the dimension count, so it covers itself and the element's
        // description only.
        const Length length(*this);
        if (type.NumDims() > kMostFlexDims) {
            DbgMsg(kDWarn) << "QxVariantFlattenHelper: nDims too large.";
            return HasNoForm();
        }
        return Type(GetEltTDRFromContainer(type), nullptr, mode.In(false), depth + 1, measureDepth);
    }
    if (type.IsMeasureData()) {
        if (measureDepth < 0) {
            measureDepth = depth;
            MeasureMarker(MeasureDataKind(type));
        }
        // Suppresses the marker one level down, then allows it again. If a measure type at depth 2
        // writes one, another at depth 4 inside it writes none, since 4 > 2, but passes on -1, so
        // a third inside that one writes its own.
        return Type(MeasureElementTD(type), nullptr, mode, depth + 1, depth > measureDepth ? -1 : measureDepth);
    }
    if (type.IsVariant()) {
        const QxVariant* variant = data ? *static_cast<QxVariant* const*>(data) : nullptr;
        const bool isEmpty = !variant || variant->Type().IsVoid();  // attributes belong to the empty form, too
        if (mode.WrapsVariants() || isEmpty) {
            Put(uint16_t{kFlexVariant});
            return true;
        }
        if (!Attributes(*variant, depth, false)) return false;
        if (!variant->Type().IsVariant()) return Type(variant->Type(), variant->Data(), mode.Inside(), depth + 1, -1);
        // A variant that directly holds another variant keeps the variant code; VariantData() then
        // writes the inner one with a length and a type.
        Put(uint16_t{kFlexVariant});
        return true;
    }
    if (type.IsRefnum() && gImageFlattener && type.IsSame(gImageFlattener->GetVisionImageType())) {
        Put(uint16_t{kFlexImage});
        return true;
    }
    if (type.IsFunction()) DbgMsg(kDWarn) << "Really? There's a functionCode in here?";
    if (type.IsPolyVI()) DbgMsg(kDWarn) << "Really? There's a polyVICode in here?";
    return HasNoForm();
}

bool FlexWriter::VariantData(const QxVariant* variant, Mode mode, int depth) {
    if (!variant || !variant->Data()) {
        const Length length(*this);
        // For a variant that is not wrapped, this puts the attributes inside the empty form's
        // length. Without attributes the form takes 10 bytes: 4 of length, 2 of code and 4 of
        // zero.
        if (variant && !Attributes(*variant, depth, mode.WrapsVariants())) return false;
        Put(uint16_t{kFlexEmpty});
        Put(uint32_t{0});
        return true;
    }
    // Type() has already written the attributes and the type of the value, so only the data is
    // left. This test must agree with the choice made there, or type and data would no longer
    // match.
    if (!mode.WrapsVariants() && !variant->Type().IsVariant())
        return Data(variant->Type(), variant->Data(), mode.Inside(), depth + 1);
    const Length length(*this);
    if (mode.WrapsVariants() && !Attributes(*variant, depth, true)) return false;
    return Value(variant->Type(), variant->Data(), mode.Inside(), depth + 1);
}

// A null path becomes kind 2 with no names, 4 bytes in all.
void FlexWriter::PathData(Path path) {
    constexpr uint16_t kNotAPath = 2;
    uint32_t kind = kNotAPath;
    if (path) FGetPathType(path, &kind);
    if (kind > INT16_MAX) DbgMsg(kDWarn) << "FlattenToVIFlexDataWorker:  Path Type is too big for an int16";
    const int32_t depth = path ? std::max(FDepth(path), 0) : 0;
    if (depth > INT16_MAX) DbgMsg(kDWarn) << "FlattenToVIFlexDataWorker: Path cnt too big for an int16";
    Put(static_cast<uint16_t>(kind));
    Put(static_cast<uint16_t>(depth));
    // The bound is cut to 16 bits just as the stored count is, so the number of names matches the
    // count.
    for (int32_t i = 0; i < static_cast<uint16_t>(depth); i++) {
        uint8_t name[256] = {0};
        FNameAtIndex(path, i, name);
        // The first byte of each name is its length, hence the extra byte. Names follow each other
        // without padding; only the whole path is padded.
        PutBytes(name, name[0] + 1);
    }
    PadToEven();
}

// The library keeps the bytes that it was asked the size of until they are fetched. The counting run fetches them: the
// writing run may never come.
bool FlexWriter::Image(const TDImpPtr& type, const void* data) {
    // Images inside attributes of wrapped variants count as having no form, so the attribute is
    // left out. This also means that a dropped attribute never leaves an image in the record.
    if (m_withoutImages) return HasNoForm();
    if (!gImageFlattener || !type.IsSame(gImageFlattener->GetVisionImageType())) return false;
    std::vector<Counted::Image>& images = m_counted.images;
    if (!m_out) {
        uint32_t size = 0;
        if (gImageFlattener->FlattenVisionImage(data, nullptr, &size) || size > INT32_MAX) return false;
        // At least one byte is requested, so that an empty image is not mistaken for failed memory
        // allocation.
        AutoDSPtr<> bytes(DSNewPtr(std::max(size, 1u)));
        if (!bytes || gImageFlattener->FlattenVisionImage(data, bytes.Get(), &size)) return false;
        images.push_back({std::move(bytes), size});
    }
    // Both runs read the image through the same position; the counting run has just added the one
    // it reads.
    if (m_nextImage >= images.size()) return false;
    const Counted::Image& image = images[m_nextImage++];
    Text(image.bytes.Get(), static_cast<int32_t>(image.size));
    return true;
}

bool FlexWriter::Data(const TDImpPtr& type, const void* data, Mode mode, int depth) {
    if (depth > kMostFlexNesting) return false;
    const auto* bytes = static_cast<const uint8_t*>(data);
    switch (const uint16_t code = PlainCode(type)) {
        case 0: break;
        case kFlexBool:
            Put(uint8_t(*bytes ? 0xFF : 0));
            if (mode.even) PadToEven();
            return true;
        case kFlexEXT: Extended(bytes); return true;
        case kFlexCXT:
            Extended(bytes);
            // In memory the second part starts 10 bytes after the first, although each part takes
            // 16 bytes in the stream.
            Extended(bytes + 10);
            return true;
        case kFlexString:
        case kFlexPict:
            if (type.IsSubString()) {
                const auto& view = *static_cast<const SubStringRec*>(data);
                // A substring is a pointer and a length rather than a handle; a negative length is
                // written as empty.
                Text(view.data, std::max(view.length, 0));
            } else {
                const LStrHandle text = *static_cast<const LStrHandle*>(data);
                Text(text ? (*text)->str : nullptr, text ? (*text)->cnt : 0);
            }
            return true;
        case kFlexPath: PathData(*static_cast<const Path*>(data)); return true;
        default:
            PutBytes(data, type.DataSize());
            if (mode.even && code < kFlexI16) PadToEven();
            return true;
    }
    if (type.TypeCode() == kTCFixedPoint) {
        FixedPointData(static_cast<const TDFixedPointImp&>(*type), data, mode.even);
        return true;
    }
    // The data has no trace of the measure type: it is that of the underlying element, and only
    // the type description carries the marker.
    if (type.IsMeasureData()) return Data(MeasureElementTD(type), data, mode, depth + 1);
    if (type.IsCluster()) {
        for (uint32_t i = 0; i < type.NumElts(); i++)
            if (!Data(GetEltTDR(type, i), bytes + type.EltOffset(i), mode.In(true), depth + 1)) return false;
        return true;
    }
    if (type.IsArrayOrSubArray()) return ArrayData(type, data, mode, depth);
    if (type.IsVariant()) return VariantData(*static_cast<QxVariant* const*>(data), mode, depth);
    return type.IsRefnum() && Image(type, data);
}

bool FlexWriter::ArrayData(const TDImpPtr& type, const void* data, Mode mode, int depth) {
    const auto nDims = ArrayNumDims(type);
    if (static_cast<uint32_t>(nDims) > kMostFlexDims) return false;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    // Booleans of 16 bits are packed, 16 to a word.
    if (type.IsArrayInterface() || element.IsBooleanU16()) return HasNoForm();
    SubArrayDim dims[kMostFlexDims] = {};
    const uint8_t* first;
    if (type.IsSubArray()) {
        // A sub-array's record starts with a pointer to its first element, followed directly by
        // the size and stride of each dimension.
        first = *static_cast<uint8_t* const*>(data);
        std::copy_n(reinterpret_cast<const SubArrayDim*>(static_cast<void* const*>(data) + 1), nDims, dims);
    } else {
        const UHandle array = *static_cast<const UHandle*>(data);
        first = ArrayElts(type, array);
        // An ordinary array stores only its sizes in front of the elements, so the strides are
        // worked out here. Elements() can then treat both kinds alike.
        if (array) LayOutRows(reinterpret_cast<const int32_t*>(*array), nDims, element.DataSize(), dims);
    }
    // Sizes are written even for an array without elements; one with no memory gets a zero for
    // every dimension.
    for (int32_t i = 0; i < nDims; i++) Put(static_cast<int32_t>(first ? dims[i].size : 0));
    int32_t overflow;
    if (first && NSubArrayElts(nDims, dims, &overflow) > 0 &&
        !Elements(element, FlexRow(element), first, dims, nDims, mode, depth))
        return false;
    // Elements are not padded singly, only the array as a whole: three one-byte elements in one
    // dimension take 4 + 3 + 1 = 8 bytes.
    PadToEven();
    return m_size <= INT32_MAX;
}

bool FlexWriter::Elements(const TDImpPtr& element, const FlexRow& row, const uint8_t* data, const SubArrayDim* dims,
                          int32_t nDims, Mode mode, int depth) {
    if (!nDims) {
        // A variant is written as a whole: its length, then its type and data.
        if (!element.IsVariant()) return Data(element, data, mode.In(false), depth + 1);
        const Length length(*this);
        // The length above already wraps this variant, so the last flag stops a second wrapping
        // even in a lossless stream. Padding is switched on again, because the variant's content
        // is laid out like a separate value.
        return Value(element, data, {true, false, mode.lossless, true}, depth + 1);
    }
    // Flat elements of the innermost dimension are written as one row instead of one at a time.
    // The counting run adds the same number of bytes without touching the data.
    if (nDims == 1 && row.IsFlat()) {
        if (m_out) row.Write(data, dims->stride, dims->size, m_out + m_size);
        m_size += dims->size * row.ElementSize();
        return true;
    }
    // Each step peels off one dimension and moves by its stride in bytes; the 64-bit index keeps
    // the product from overflowing 32 bits.
    for (int64_t i = 0; i < dims->size; i++)
        if (!Elements(element, row, data + i * dims->stride, dims + 1, nDims - 1, mode, depth)) return false;
    return true;
}

}  // namespace

// Keeps the pointer without taking ownership, so the object must outlive its use here. Passing
// null turns image support off.
void SetFlexImageFlattener(IFlexImageFlattener* flattener) { gImageFlattener = flattener; }
IFlexImageFlattener* GetFlexImageFlattener() { return gImageFlattener; }

MgErr FlattenToVIFlexData(IZDBlob* blob, const TDImpPtr& type, const void* data, bool withType, bool withData,
                          bool lossless) {
    if (!blob || (!withType && !withData)) return kErrBadArg;
    const Mode mode{true, false, lossless, false};
    // Both runs go through this one function, so they cannot differ in what they are asked to
    // write.
    const auto write = [&](FlexWriter& writer) {
        return (!withType || writer.Type(type, data, mode, 0, -1)) && (!withData || writer.Data(type, data, mode, 0));
    };
    constexpr int64_t kHeader = 4;
    Counted counted;
    FlexWriter counter(nullptr, kHeader, &counted);
    // The largest 32-bit value itself is refused because it is odd, and rounding it up below would
    // overflow.
    if (!write(counter) || counter.Size() >= INT32_MAX) return kErrGeneric;
    // Rounds up to an even size: 9 becomes 10, and 10 stays 10.
    const auto size = static_cast<int32_t>((counter.Size() + 1) & ~int64_t{1});
    if (const MgErr err = HResultToMgErr(blob->SetLength(size, true))) return err;
    auto* out = reinterpret_cast<uint8_t*>(blob->GetWritableData());
    if (!out) return kErrGeneric;
    // Clears the byte that rounding may have added. It is done before the writing run, which
    // overwrites it if the data reaches that far.
    out[size - 1] = 0;
    FlexWriter writer(out, kHeader, &counted);
    if (!write(writer)) return kErrGeneric;
    // The header holds the size of the whole stream, with the header itself and the final padding
    // included.
    std::memcpy(out, &size, sizeof size);
    return kErrNone;
}

MgErr WriteFlexFromVariant(const QxVariant& variant, IZDBlob* blob) {
    return FlattenToVIFlexData(blob, variant.Type(), variant.Data(), true, true, false);
}

HResult CZDLBlobNoDispose::SetLength(int32_t length, bool reallocate) {
    if (length == m_size) return kHResultOK;
    // Shrinking without reallocation keeps the buffer and also the recorded length, so GetLength()
    // must not be taken for the smaller size.
    if (length < m_size && !reallocate) return m_bytes ? kHResultOK : kHResultNoMemory;
    if (m_foreign) {
        DbgMsg(kDWarnInternal) << "CZDLBlobNoDispose::SetSize(): Trying to free a pointer we didn't allocate";
        return kHResultFail;
    }
    // The old contents are not carried over, so a caller must set the length before it writes. A
    // length of zero or less just frees the buffer and succeeds.
    if (m_bytes) DSDisposePtr(reinterpret_cast<UPtr>(m_bytes));
    m_bytes = length > 0 ? reinterpret_cast<char*>(DSNewPtr(static_cast<size_t>(length))) : nullptr;
    m_size = m_bytes ? length : 0;
    return m_bytes || length <= 0 ? kHResultOK : kHResultNoMemory;
}

CZDLBlob::~CZDLBlob() { DSDisposeHandle(reinterpret_cast<UHandle>(m_text)); }
// The handle holds a 4-byte count followed by the characters. The second argument is ignored: the
// handle is resized on every call.
HResult CZDLBlob::SetLength(int32_t length, bool) {
    if (length < 0 || DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(&m_text), 4 + static_cast<size_t>(length)))
        return kHResultNoMemory;
    (*m_text)->cnt = length;
    return kHResultOK;
}

// Functions for hosts and the supervisory module.

void FlattenToVIFlexDataDLL(QxVariant** variant, LStrHandle* text) {
    // The blob frees its own handle at the end of the function, so the caller gets a copy. If
    // writing fails, the caller's text stays as it was, and no error is returned.
    CZDLBlob blob;
    if (variant && *variant && text && !(*variant)->WriteFlexData(&blob))
        DSCopyHandle(reinterpret_cast<UHandle*>(text), reinterpret_cast<UHandle>(*blob.Var()));
}

// On success the buffer passes to the caller, who must release it with DSDisposePtr. The length is
// optional.
MgErr QxVarToPEMSOFlex(QxVariant* variant, void** bytes, int32_t* length) {
    if (!variant || !bytes || !QxVariant::CheckSane(variant, false)) return kErrBadArg;
    CZDLBlobNoDispose blob;
    const HResult result = variant->WriteFlexData(&blob);
    if (result || !blob.GetLength()) {
        // The buffer is released by hand here, since on failure the caller is not given the
        // pointer.
        if (blob.GetWritableData()) DSDisposePtr(reinterpret_cast<UPtr>(blob.GetWritableData()));
        return result ? result : kErrNoMemory;
    }
    *bytes = blob.GetWritableData();
    if (length) *length = blob.GetLength();
    return kErrNone;
}

MgErr PEMSOFlexToQxVar(const void* bytes, int32_t length, QxVariant** variant) {
    if (!bytes || !variant || length <= 0 || !QxVariant::CheckSane(*variant, false)) return kErrBadArg;
    // A variant created here stays with the caller even if reading the bytes then fails.
    if (const MgErr err = QxVariantAllocateIfNeeded(variant)) return err;
    CZDLBlobNoDispose blob(const_cast<void*>(bytes), length);
    return HResultToMgErr((*variant)->ReadFlexData(&blob));
}
