// Values of arrays and of views of them.
#include <algorithm>
#include <cstring>
#include <memory>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/DefaultMemory.h"
#include "tdcore/QXData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDUtility.h"

#undef QX_SOURCE_NAME
// Reads, writes, copies, resets, checks and releases the values of arrays and of views. Arrays and
// views are first brought to one form, View, which holds the address of the first element and a
// size and stride for each dimension; ShapedCopy then moves or converts elements between two such
// shapes. The size code of the type decides the path: an array of any size is resized to the
// incoming count, while a fixed or bounded array keeps its preallocated block and gets missing
// elements filled with defaults. Resizing counts the old elements from the sizes stored in the
// block, so new sizes are stored after SetArraySizeFromTDPtr and before the elements follow.
#define QX_SOURCE_NAME "tdcore/TDArray"

namespace {

constexpr uint32_t kFirstByteBoolean = 0x04502004;  // in earlier data a word holds 16 Booleans
constexpr size_t kUncheckedElts = 64;               // more elements must lie in the input before memory is taken
constexpr size_t kMostCutShort = 0x20000;           // where a larger array ends too soon, its size is damaged
constexpr char kTooSmall[] = "Array exists whose type thinks it needs more memory than what is preallocated.";

// The cast is unchecked, so the caller must know already that the type is some kind of array.
const TDArrayBaseImp& Array(const TDImpPtr& type) { return static_cast<const TDArrayBaseImp&>(*type); }
UHandle& Value(void* data) { return *static_cast<UHandle*>(data); }
UHandle Value(const void* data) { return *static_cast<const UHandle*>(data); }
// The result points into the block. Take it anew after a call that may resize the handle, because
// the block can move.
int32_t* Sizes(UHandle array) { return reinterpret_cast<int32_t*>(*array); }

// The elements of an array or of a view.
struct View {
    // Null stands for a missing source. The copying code tests this before it looks at the sizes,
    // and then gives each destination element its default value.
    uint8_t* data = nullptr;
    std::vector<SubArrayDim> dims;
};

// An array with a block but no elements still gets a non-null address, just behind its header; a
// null address comes from a null handle. Rows lie without gaps: for sizes 2 by 3 and elements of 8
// bytes, the strides are 24 and 8.
View ViewOfArray(const TDArrayBaseImp& type, UHandle array) {
    View view{array ? *array + type.HeaderSize() : nullptr, std::vector<SubArrayDim>(type.NumDims())};
    if (array) LayOutRows(Sizes(array), static_cast<int32_t>(type.NumDims()), type.Elt().DataSize(), view.dims.data());
    return view;
}
// The dimensions are copied out of the value, so the result stays usable when the value itself is
// overwritten. The elements are still borrowed from their owner.
View ViewOf(const TDArrayBaseImp& type, const void* value) {
    if (!type.IsSubArray()) return ViewOfArray(type, Value(value));
    const auto* view = static_cast<const SliceRec*>(value);
    return {view->data, std::vector<SubArrayDim>(view->dims, view->dims + type.NumDims())};
}

// Strides are left out on purpose: whoever wants to move all bytes at once must also ask whether
// both shapes are contiguous.
bool SameSizes(const SubArrayDim* a, const SubArrayDim* b, int32_t nDims) {
    return std::equal(a, a + nDims, b, [](const SubArrayDim& x, const SubArrayDim& y) { return x.size == y.size; });
}

// Copies elements between two shapes with the same number of dimensions.
class ShapedCopy {
public:
    // Whether elements are plain is settled first, since m_numbers is worked out from it; the
    // members must therefore stay declared in this order. Enum destinations are kept off the fast
    // path for numbers, so each of their elements goes through CopyDataConvert.
    ShapedCopy(const TDImpPtr& from, const TDImpPtr& to, uint32_t options)
        : m_from(from), m_to(to), m_options(options), m_size(to.DataSize()), m_plain(IsSamePlain(from, to)),
          m_numbers(!m_plain && from.BasicNumericCode() && to.BasicNumericCode() && !to.HasEnum()) {}

    // True when elements can be moved as bytes: they have the same layout, and own nothing.
    static bool IsSamePlain(const TDImpPtr& from, const TDImpPtr& to) {
        // A shape code other than 0 marks elements that need treatment one by one, so it rules out
        // moving bytes. Types that differ in nothing but their typedefs still count as the same.
        return !to.ShapeCode() && !(to.CmpTD(from, kCmpTellLosses) & ~kTDTypedefsDiffer) && HasSameLayout(from, to);
    }
    bool Plain() const { return m_plain; }

    // Destination elements without a source get their default value. Source and destination may overlap.
    MgErr Run(const uint8_t* source, const SubArrayDim* sourceDims, uint8_t* destination, const SubArrayDim* dims,
              int32_t nDims) const {
        // Copy writes elements while it is still reading others, so an overlapping source is first
        // saved in a temporary array.
        return Overlap(source, sourceDims, destination, dims, nDims)
                   ? RunFromCopy(source, sourceDims, destination, dims, nDims)
                   : Copy(source, sourceDims, destination, dims, nDims);
    }
    MgErr Run(const View& source, const View& destination) const {
        return Run(source.data, source.dims.data(), destination.data, destination.dims.data(),
                   static_cast<int32_t>(destination.dims.size()));
    }

private:
    // Whether elements would be overwritten before they have been read.
    bool Overlap(const uint8_t* source, const SubArrayDim* sourceDims, const uint8_t* destination,
                 const SubArrayDim* dims, int32_t nDims) const {
        // Without a source nothing is read, so nothing can be overwritten too early. No dimensions
        // means a single element.
        if (!source || !destination || !nDims) return false;
        const uint8_t *first, *end, *firstTo, *endTo;
        // Compares the whole byte ranges, with the end excluded: a source at bytes 0 to 40 and a
        // destination at 40 to 80 do not overlap. Two interleaved columns of one matrix do count
        // as overlapping although they share no byte, which costs a temporary copy but gives the
        // same result.
        if (!Range(source, sourceDims, nDims, m_from.DataSize(), &first, &end) ||
            !Range(destination, dims, nDims, m_size, &firstTo, &endTo) || first >= endTo || firstTo >= end)
            return false;
        return !(m_plain && SameSizes(sourceDims, dims, nDims) && IsContiguousSubArray(sourceDims, nDims, m_size) &&
                 IsContiguousSubArray(dims, nDims, m_size));  // contiguous elements are moved at once
    }
    // Finds the lowest address and the end of the bytes that a shape covers. A negative stride
    // moves the start down instead of the end up: 5 elements of 8 bytes with stride -8 and data at
    // address 100 cover 68 to 108. False means that a dimension is empty, so there are no bytes to
    // compare.
    static bool Range(const uint8_t* data, const SubArrayDim* dims, int32_t nDims, int64_t size, const uint8_t** first,
                      const uint8_t** end) {
        *first = data;
        *end = data + size;
        for (int32_t i = 0; i < nDims; i++) {
            if (dims[i].size < 1) return false;
            (dims[i].stride < 0 ? *first : *end) += (dims[i].size - 1) * dims[i].stride;
        }
        return true;
    }
    // Defined further down because it needs CopyIntoArray, which in turn uses this class.
    MgErr RunFromCopy(const uint8_t* source, const SubArrayDim* sourceDims, uint8_t* destination,
                      const SubArrayDim* dims, int32_t nDims) const;

    // Works through one dimension per call and recurses into the next. Leading dimensions of size
    // 1 are skipped, which lets more shapes reach the fast paths below; but one whose source is
    // empty must stay, or an element would be read that the source does not have.
    MgErr Copy(const uint8_t* source, const SubArrayDim* sourceDims, uint8_t* destination, const SubArrayDim* dims,
               int32_t nDims) const {
        while (nDims && dims->size == 1 && (!source || sourceDims->size > 0)) dims++, sourceDims++, nDims--;
        if (!nDims && m_plain && source) {
            std::memmove(destination, source, static_cast<size_t>(m_size));
            return kErrNone;
        }
        // One element is left. A null source here comes from an index beyond the source in some
        // outer dimension, or from a source that is missing altogether.
        if (!nDims)
            return source ? m_from.CopyDataConvert(m_to, source, destination, m_options)
                          : m_to.ResetToDefaultData(destination);
        // Both shapes are dense and equal, so one move does all the remaining dimensions: 2 by 3
        // elements of 8 bytes are 48 bytes.
        if (m_plain && source && SameSizes(sourceDims, dims, nDims) &&
            IsContiguousSubArray(sourceDims, nDims, m_size) && IsContiguousSubArray(dims, nDims, m_size)) {
            std::memmove(destination, source, static_cast<size_t>(NSubArrayElts(nDims, dims, nullptr)) * m_size);
            return kErrNone;
        }
        // A single row with gaps. The source must be at least as long as the destination, because
        // this path cannot supply defaults; a shorter source goes on to the loop below.
        if (m_plain && source && nDims == 1 && dims->size <= sourceDims->size) {
            MoveElts(source, sourceDims->stride, destination, dims->stride, dims->size);
            return kErrNone;
        }
        int64_t i = 0;
        // Converts a dense row of numbers in one call and leaves i at the first element still to
        // do. With 3 source and 5 destination elements, i becomes 3 and the loop below gives
        // elements 3 and 4 their defaults. The lower bound of 0 keeps a negative size from turning
        // into a huge count.
        if (m_numbers && source && nDims == 1 && sourceDims->stride == m_from.DataSize() && dims->stride == m_size) {
            i = std::max<int64_t>(std::min(sourceDims->size, dims->size), 0);
            ConvertNumericRunByTDR(m_from, source, m_to, destination, static_cast<size_t>(i));
        }
        for (; i < dims->size; i++) {
            // Past the end of the source the address becomes null and stays so in the deeper
            // calls, so the whole remaining row or plane is set to defaults. The source sizes are
            // still passed on but are not looked at then.
            const uint8_t* inner = source && i < sourceDims->size ? source + i * sourceDims->stride : nullptr;
            if (const MgErr err = Copy(inner, sourceDims + 1, destination + i * dims->stride, dims + 1, nDims - 1))
                return err;
        }
        return kErrNone;
    }

    // Moves elements with gaps between them. The most frequent size is a constant for the compiler.
    void MoveElts(const uint8_t* source, int64_t sourceStride, uint8_t* destination, int64_t stride,
                  int64_t count) const {
        // Goes upwards without regard to one element overwriting another that is still to be read:
        // Run has already replaced an overlapping source by a copy.
        const auto move = [=](size_t size) {
            for (int64_t i = 0; i < count; i++) std::memmove(destination + i * stride, source + i * sourceStride, size);
        };
        if (m_size == 8)
            move(8);
        else
            move(static_cast<size_t>(m_size));
    }

    // Both types are held by reference, so they must outlive this object.
    const TDImpPtr& m_from;
    const TDImpPtr& m_to;
    const uint32_t m_options;
    // The size of a destination element. For plain elements it serves for the source too, because
    // both have the same layout.
    const int64_t m_size;
    const bool m_plain;
    const bool m_numbers;  // true: elements need only a conversion of numbers
};

// Tells an empty array that has a shape, such as 0 by 5, from one with zeros throughout. The shape
// is stored in the block, so the former must keep its block although it has no elements.
bool AnySize(const int32_t* sizes, uint32_t nDims) {
    return std::any_of(sizes, sizes + nDims, [](int32_t size) { return size != 0; });
}

// Makes the block of an array if it is missing, with room for everything that the type allows.
MgErr EnsureCapacity(const TDArrayImp& type, UHandle* array) {
    const auto capacity = static_cast<size_t>(type.Capacity());
    // A type without capacity leaves the handle null and still reports success, so callers have to
    // test the handle again afterwards.
    if (!*array) return capacity ? type.InflateDefData(array, false, true, nullptr) : MgErr{kErrNone};
    // An existing block is never enlarged here; it must already hold the header and the full
    // capacity. A one-dimensional array of 10 elements of 8 bytes, aligned to 8, needs 8 + 80 = 88
    // bytes.
    if (static_cast<size_t>(DSGetHandleSize(*array)) >= type.HeaderSize() + capacity * type.Elt().DataSize())
        return kErrNone;
    DbgMsg(kDWarn) << kTooSmall;
    return kErrNoMemory;
}

// Copies elements into an array value, with conversion.
MgErr CopyIntoArray(const TDImpPtr& from, const View& source, const TDImpPtr& arrayType, UHandle* array,
                    uint32_t options) {
    const auto& type = static_cast<const TDArrayImp&>(*arrayType);
    const uint32_t nDims = type.NumDims();
    const ShapedCopy copy(from, type.Elt(), options);
    // Fixed and bounded arrays keep their block: only the sizes of a bounded one are changed, and
    // the copy then fits the elements into that shape.
    if (type.DimSizeCode() != TDArrayBaseImp::kVariable) {
        if (const MgErr err = EnsureCapacity(type, array)) return err;
        if (!*array) return kErrNone;
        for (uint32_t i = 0; i < nDims; i++) {
            const int32_t limit = TDArrayBaseImp::Limit(type.Dims()[i]);
            int32_t& size = Sizes(*array)[i];
            // A bounded dimension takes the size of the source up to its limit: 12 source elements
            // with a limit of 10 give size 10, and no source gives 0. The sizes of a fixed array
            // are not written but must already match the type.
            if (TDArrayBaseImp::IsBounded(type.DimSizeCode())) {
                size = source.data ? static_cast<int32_t>(std::min<int64_t>(source.dims[i].size, limit)) : 0;
            } else if (size != limit) {
                DbgMsg(kDWarn) << "fixed size array prealloc'd wrong?";
                return kErrBadArg;
            }
        }
        // The copy runs after the sizes are stored, because the destination shape is read from
        // them. For a fixed size of 5 and a source of 3, the last 2 elements get defaults.
        return copy.Run(source, ViewOfArray(type, *array));
    }

    std::vector<int32_t> sizes(nDims);
    for (uint32_t i = 0; source.data && i < nDims; i++) {
        // Views have wider size fields than arrays, so a size must be shown to fit into 32 bits
        // before it is narrowed.
        if (source.dims[i].size < 0 || source.dims[i].size > INT32_MAX) return kErrBadArg;
        sizes[i] = static_cast<int32_t>(source.dims[i].size);
    }
    size_t count = 0;
    if (source.data && !type.CountElts(sizes.data(), &count)) return kErrNoMemory;
    // For a source of 0 by 5, the block is kept so that the 5 survives; with one dimension an
    // empty array has no shape to remember.
    const bool keep = !count && nDims > 1 && AnySize(sizes.data(), nDims);

    // For a view of the destination itself, the elements go to a new block before the old one changes.
    const uint8_t* block = *array ? **array : nullptr;
    UHandle fresh = nullptr;
    // Resizing the destination could release or move the elements that are about to be read. A
    // view of this block has its first element in it whatever the signs of its strides, so testing
    // that one address is enough.
    const bool inside = block && source.data >= block && source.data < block + DSGetHandleSize(*array);
    UHandle* target = inside ? &fresh : array;
    if (const MgErr err = SetArraySizeFromTDPtr(arrayType, target, count, keep)) return err;
    // The sizes may be stored only now, since the resize has counted the former elements from the
    // old ones. The handle can still be null when there are no elements.
    if (*target) std::memcpy(**target, sizes.data(), sizes.size() * sizeof(int32_t));
    const MgErr err = count ? copy.Run(source, ViewOfArray(type, *target)) : MgErr{kErrNone};
    if (inside) {
        // The exchange takes place after a failed copy as well: the array then holds the new
        // block, and the old block is released together with all that its elements own.
        std::swap(fresh, *array);
        type.DeflateData(&fresh, &fresh + 1, true, nullptr);
    }
    return err;
}

// Copies the source, in its own element type and without options, into a temporary array, then
// converts from there. The temporary block is new and cannot overlap the source, so the Run inside
// CopyIntoArray does not come back here.
MgErr ShapedCopy::RunFromCopy(const uint8_t* source, const SubArrayDim* sourceDims, uint8_t* destination,
                              const SubArrayDim* dims, int32_t nDims) const {
    const TDImpPtr type = MakeArrayTD(static_cast<uint32_t>(nDims), m_from);
    if (!type) return kErrNoMemory;
    UHandle copy = nullptr;
    const View view{const_cast<uint8_t*>(source), std::vector<SubArrayDim>(sourceDims, sourceDims + nDims)};
    MgErr err = CopyIntoArray(m_from, view, type, &copy, 0);
    if (!err) {
        const View copied = ViewOfArray(Array(type), copy);
        err = Copy(copied.data, copied.dims.data(), destination, dims, nDims);
    }
    // Reached after an error too, so whatever has been copied by then is released.
    type.DeflateDataEx(&copy, true);
    return err;
}

// Limits the size of a view's dimension by the source. False: a fixed size is longer than the source.
bool LimitSize(int32_t code, int64_t sourceSize, int64_t* size, const char* function) {
    // A bounded code of 8 turns a source of 12 into 8 and leaves a source of 5 at 5. A fixed code
    // of 8 accepts the 12 as well, but fails for the 5, because a view cannot invent the missing
    // elements. A dimension of any size takes the source size unlimited.
    const int64_t limit = TDArrayBaseImp::Limit(code);
    *size = code == TDArrayBaseImp::kVariable ? sourceSize : std::min(limit, sourceSize);
    if (!TDArrayBaseImp::IsFixed(code) || limit <= sourceSize) return true;
    DbgMsg(kDWarn) << function << " dim=" << limit << " dimsrc=" << sourceSize;
    return false;
}

// Copies no elements: the view shares those of the source, and is valid only while their owner
// keeps the block alive and in place. After an error the view may be partly filled and must not be
// used.
MgErr CopyIntoView(const View& source, const TDImpPtr& viewType, void* destination, const char* function) {
    auto* view = static_cast<SliceRec*>(destination);
    view->data = source.data;
    for (uint32_t i = viewType.NumDims(); i-- > 0;) {
        SubArrayDim& dim = view->dims[i];
        // A missing source gives an empty view and counts as success, even where the type asks for
        // a fixed size.
        if (!source.data) {
            dim = {};
            continue;
        }
        // The stride stays that of the source even when the size is cut. A view of 4 by 6 on an
        // array of 4 by 10 still steps 10 elements from row to row, and so is no longer
        // contiguous.
        dim.stride = source.dims[i].stride;
        if (!LimitSize(Array(viewType).Dims()[i], source.dims[i].size, &dim.size, function)) return kErrBadArg;
    }
    return kErrNone;
}

// The common way for arrays and views to be converted. The destination must be an array or a view
// with the same number of dimensions. A view as destination gets no conversion of elements, so the
// caller must make sure that the element types agree.
MgErr ConvertArray(const TDArrayBaseImp& type, const TDImpPtr& destinationType, const void* source, void* destination,
                   uint32_t options) {
    if (!destinationType.IsArray() && !destinationType.IsSubArray()) {
        DbgMsg(kDPrintf) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%08x", destinationType.TypeCode()) << ", tcSrc="
                         << DbgFmtNum("0x%08x", type.TypeCode());
        return kErrBadArg;
    }
    if (type.NumDims() != destinationType.NumDims()) {
        DbgMsg(kDPrintf) << "CopyDataConvert dims=" << ArrayNumDims(destinationType) << ", dimsSrc=" << type.NumDims();
        return kErrBadArg;
    }
    // Taken before the destination is touched. A null handle gives a view without data, which
    // empties a variable or bounded array and sets a fixed one to defaults.
    const View view = ViewOf(type, source);
    if (destinationType.IsSubArray())
        return CopyIntoView(view, destinationType, destination,
                            type.IsSubArray() ? "CopySubArrayToSubArray" : "CopyArrayToSubArray");
    return CopyIntoArray(type.Elt(), view, destinationType, &Value(destination), options);
}

// Reads the dimension sizes of an array.
class StreamSizes {
public:
    // Up to 8 dimensions are kept inside the object; 9 or more take memory from the heap. Errors
    // are not checked here: the caller must look at the reader's status before it uses a size.
    StreamSizes(QXDataReader& reader, uint32_t nDims) {
        if (nDims > std::size(m_few)) {
            m_many.reset(new int32_t[nDims]);
            m_sizes = m_many.get();
        }
        for (uint32_t i = 0; i < nDims; i++) m_sizes[i] = reader.ReadInt32();
    }
    int32_t operator[](size_t i) const { return m_sizes[i]; }
    const int32_t* Get() const { return m_sizes; }

private:
    int32_t m_few[8];
    std::unique_ptr<int32_t[]> m_many;
    // Points into the object itself when there are few dimensions, so the object must stay where
    // it was made.
    int32_t* m_sizes = m_few;
};

// Reads the elements of one array.
class EltReader {
public:
    EltReader(QXDataReader& reader, const TDImpPtr& element)
        : m_reader(reader), m_element(element), m_size(element.DataSize()) {}

    bool Packed() const { return m_element.IsBoolean() && m_reader.GetVersion() < kFirstByteBoolean; }
    // Whether the input can contain so many elements.
    bool Fits(size_t count, size_t packedWords) const {
        // Small counts pass unchecked, since they take little memory. Larger ones must be covered
        // by the bytes that are left, so that a damaged size cannot cause a huge allocation: 1000
        // elements of at least 4 saved bytes need 4000 bytes of input.
        if (count <= kUncheckedElts) return true;
        const size_t least = Packed() ? 2 : LeastSavedSize(m_element, m_reader);
        if (!least)
            // The elements themselves charge for their memory.
            return count <= kMostMemoryForNothing / std::max(m_size, size_t{1});
        // Dividing the bytes that are left avoids the overflow that multiplying the count could
        // cause. Packed Booleans are counted in words of 2 bytes: 5 rows of 20 take 10 words.
        return (Packed() ? packedWords : count) <= m_reader.BytesLeft() / least;
    }
    // With a null address the elements are read and dropped, which moves the reader past them.
    MgErr Read(uint8_t* elements, size_t count) {
        MgErr err = m_reader.Status();
        if (count && !err) m_element.ReadData(m_reader, elements, count, &err);
        return err;
    }
    MgErr ReadPacked(uint8_t* elements, size_t count, size_t rowLength, size_t words) {
        // Nothing is to be stored, but the words are still skipped so that the reader stands at
        // the following data.
        if (!elements || !count) {
            m_reader.ReadBytes(nullptr, words * 2);
            return m_reader.Status();
        }
        std::vector<uint16_t> bits(words);
        // The order matters: the status is checked before the words are used, and their byte order
        // is set right before bits are taken out. The row length is needed because each row begins
        // with a new word: a row of 20 takes 2 words and leaves 12 bits unused.
        m_reader.ReadBytes(bits.data(), words * 2);
        if (const MgErr err = m_reader.Status()) return err;
        m_reader.GetEndianizer()->CopyRun(bits.data(), bits.data(), words, 2);
        return ConvertBoolArrayElts(bits.data(), elements, static_cast<int64_t>(count), static_cast<int64_t>(rowLength),
                                    kTCBoolean);
    }
    // Reads elements into an array of another shape. Elements without a place are dropped; places without an element
    // get their default value.
    MgErr ReadShaped(const int32_t* read, bool hasInput, uint8_t* elements, const SubArrayDim* dims, int32_t nDims) {
        while (nDims && (!hasInput || *read == 1) && (!elements || dims->size == 1)) read++, dims++, nDims--;
        // One position is left, with an input element, a place, or both. Input without a place is
        // read and dropped, and a place without input gets its default.
        if (!nDims) {
            if (hasInput) return Read(elements, 1);
            return elements ? m_element.ResetToDefaultData(elements) : MgErr{kErrNone};
        }
        // Runs over the longer of the two, since all input must be used up in its saved order. A
        // saved row of 5 for 3 places drops elements 3 and 4; a saved row of 3 for 5 places sets
        // places 3 and 4 to defaults.
        const int64_t inputs = hasInput ? *read : 0, places = elements ? dims->size : 0;
        for (int64_t i = 0; i < std::max(inputs, places); i++) {
            uint8_t* place = i < places ? elements + i * dims->stride : nullptr;
            if (const MgErr err = ReadShaped(read + 1, i < inputs, place, dims + 1, nDims - 1)) return err;
        }
        return kErrNone;
    }

private:
    QXDataReader& m_reader;
    const TDImpPtr& m_element;
    const size_t m_size;
};

size_t PackedWords(uint32_t nDims, const int32_t* sizes) {
    return static_cast<size_t>(NPackedBoolWords(static_cast<int32_t>(nDims), sizes, nullptr));
}

// Reads the sizes, checks them against the type and the remaining input, and only then takes
// memory. On success the reader has gone past all saved elements, even those for which the array
// has no place.
MgErr ReadArray(const TDArrayImp& type, QXDataReader& reader, UHandle* array) {
    const uint32_t nDims = type.NumDims();
    const StreamSizes sizes(reader, nDims);
    if (const MgErr err = reader.Status()) return err;
    size_t count;
    if (!type.CountElts(sizes.Get(), &count)) return kErrBadFlattened;
    EltReader elements(reader, type.Elt());
    const bool packed = elements.Packed() && nDims;
    const size_t words = packed ? PackedWords(nDims, sizes.Get()) : 0;
    // The error depends on the count: above 131072 elements the size itself is taken to be
    // damaged, below that the input is taken to have ended early.
    if (!elements.Fits(count, words)) return count > kMostCutShort ? MgErr{kErrBadFlattened} : reader.CutShortError();
    const auto read = [&](uint8_t* place) {
        return packed ? elements.ReadPacked(place, count, static_cast<size_t>(sizes[nDims - 1]), words)
                      : elements.Read(place, count);
    };
    // Without a destination the array is skipped, but its elements are still read.
    if (!array) return read(nullptr);

    // With this flag in the reader, fixed and bounded arrays too are resized to the saved sizes.
    if (type.DimSizeCode() == TDArrayBaseImp::kVariable || (reader.GetFlags() & QXDataReader::kFixedSizesVary)) {
        // Such elements may need memory beyond the block itself, so the reader is charged for the
        // whole count before the resize. The product is formed as a double, so it cannot wrap
        // around.
        if (type.Elt().ShapeCode() && !reader.ChargeMemory(static_cast<double>(count) * RoomSetAside(type.Elt())))
            return reader.Status();
        const bool keep = !count && nDims > 1 && AnySize(sizes.Get(), nDims);
        if (const MgErr err = SetArraySizeFromTDPtr(TDImpPtr(const_cast<TDArrayImp*>(&type)), array, count, keep))
            return err;
        // The sizes are stored before the elements are read. New elements have their defaults from
        // the resize, so the array stays consistent when reading stops halfway.
        if (*array) std::memcpy(**array, sizes.Get(), nDims * sizeof(int32_t));
        return read(*array ? **array + type.HeaderSize() : nullptr);
    }

    if (const MgErr err = EnsureCapacity(type, array)) return err;
    // The type has no room for any element; the saved ones are read and dropped.
    if (!*array) return read(nullptr);
    bool sameShape = true;
    for (uint32_t i = 0; i < nDims; i++) {
        int32_t& size = Sizes(*array)[i];
        const int32_t limit = TDArrayBaseImp::Limit(type.Dims()[i]);
        if (TDArrayBaseImp::IsBounded(type.DimSizeCode())) {
            size = std::min(sizes[i], limit);
        } else if (size != limit) {
            DbgMsg(kDWarn) << "fixed size array prealloc'd wrong?";
            // Unlike CopyIntoArray, which gives up here, reading corrects the size and goes on.
            // EnsureCapacity has already made sure that the block is large enough.
            size = limit;
        }
        sameShape &= size == sizes[i];
    }
    const View places = ViewOfArray(type, *array);
    // With equal shapes the saved order is the order in memory, so all elements are read in one
    // run.
    if (sameShape) return read(places.data);
    if (!packed)
        return elements.ReadShaped(sizes.Get(), count != 0, places.data, places.dims.data(),
                                   static_cast<int32_t>(nDims));

    // Packed Booleans cannot be read one at a time, so for another shape they are all unpacked
    // into a buffer of bytes first. ShapedCopy then cuts the rows or fills them up.
    std::vector<uint8_t> booleans(count);
    if (const MgErr err = elements.ReadPacked(booleans.data(), count, static_cast<size_t>(sizes[nDims - 1]), words))
        return err;
    View all{booleans.data(), std::vector<SubArrayDim>(nDims)};
    LayOutRows(sizes.Get(), static_cast<int32_t>(nDims), 1, all.dims.data());
    // For saved sizes such as 0 by 5, the source is marked as missing and all places get defaults.
    if (!count) all.data = nullptr;
    return ShapedCopy(type.Elt(), type.Elt(), 0).Run(all, places);
}

// Null sizes are written as a 0 for each dimension, which is the saved form of an empty array.
MgErr WriteSizes(QXDataWriter& writer, const int32_t* sizes, uint32_t nDims) {
    for (uint32_t i = 0; i < nDims; i++) writer.WriteInt32(sizes ? sizes[i] : 0);
    return writer.Status();
}

MgErr WriteElts(QXDataWriter& writer, const TDImpPtr& element, const uint8_t* elements, size_t count) {
    // When the byte order needs no change, clusters made of plain numbers go out in one piece as
    // they lie in memory. Otherwise the element type writes them field by field.
    if (!writer.GetEndianizer()->IsSwapping() && element.IsCluster() && IsPlainNumericTD(element)) {
        writer.WriteBytes(elements, count * element.DataSize());
        return writer.Status();
    }
    MgErr err = kErrNone;
    element.WriteData(writer, elements, count, &err);
    return err;
}

MgErr WriteArray(const TDArrayBaseImp& type, QXDataWriter& writer, UHandle array) {
    const uint32_t nDims = type.NumDims();
    size_t count = 0;
    if (array && !type.CountElts(Sizes(array), &count)) {
        DbgMsg(kDWarn) << "Array number of elements overflowed";
        array = nullptr;
    }
    // A null handle is written as zeros. The sizes go first because ReadArray needs them to know
    // how many elements follow.
    if (const MgErr err = WriteSizes(writer, array ? Sizes(array) : nullptr, nDims)) return err;
    if (!count) return kErrNone;
    uint8_t* elements = *array + type.HeaderSize();
    // Booleans are packed for earlier data only. Without dimensions there is no last size to give
    // the row length, so the single element is written in the ordinary way.
    if (!type.Elt().IsBoolean() || writer.GetVersion() >= kFirstByteBoolean || !nDims)
        return WriteElts(writer, type.Elt(), elements, count);

    std::vector<uint16_t> words(PackedWords(nDims, Sizes(array)));
    ConvertBoolArrayElts(words.data(), elements, static_cast<int64_t>(count), Sizes(array)[nDims - 1], kTCBooleanU16);
    writer.GetEndianizer()->CopyRun(words.data(), words.data(), words.size(), 2);
    writer.WriteBytes(words.data(), words.size() * 2);
    return writer.Status();
}

// Writes the elements in the order of an array, last dimension fastest, and in the longest runs
// possible. A view of 4 by 6 on rows of 10 is not contiguous, so it becomes 4 runs of 6 elements.
MgErr WriteViewElts(QXDataWriter& writer, const TDImpPtr& element, const uint8_t* data, const SubArrayDim* dims,
                    int32_t nDims) {
    while (nDims && dims->size == 1) dims++, nDims--;
    if (!nDims) return WriteElts(writer, element, data, 1);
    if (IsContiguousSubArray(dims, nDims, element.DataSize()))
        return WriteElts(writer, element, data, static_cast<size_t>(NSubArrayElts(nDims, dims, nullptr)));
    for (int64_t i = 0; i < dims->size; i++)
        if (const MgErr err = WriteViewElts(writer, element, data + i * dims->stride, dims + 1, nDims - 1)) return err;
    return kErrNone;
}

// Visits the elements in the order in which an array would store them. The caller must rule out a
// view without data.
template <class Visit>
void ForEachViewed(const uint8_t* data, const SubArrayDim* dims, int32_t nDims, Visit visit) {
    while (nDims && dims->size == 1) dims++, nDims--;
    if (!nDims) return visit(data);
    for (int64_t i = 0; i < dims->size; i++) ForEachViewed(data + i * dims->stride, dims + 1, nDims - 1, visit);
}

// The saved size of packed Booleans, where each row begins with a new word.
size_t PackedSize(uint64_t count, uint64_t rowLength) {
    // For 40 Booleans in rows of 20: 2 rows of 2 words, so 8 bytes, where 40 bits without gaps
    // would need 5. The row length must not be 0; callers make sure of that by asking only when
    // there are elements.
    return count / rowLength * ((rowLength + 15) / 16) * 2;
}

// The saved size of a value whose type determines it.
size_t FlatSizeOfType(const TDArrayBaseImp& type, QXDataWriter& writer) {
    const TDImpPtr self(const_cast<TDArrayBaseImp*>(&type));
    // A count of 0 leaves just the bytes of the sizes. Otherwise every dimension is fixed, which
    // is why the limit of the last one can serve as the row length below.
    const uint64_t count = FixedArrayEltCount(self);
    const size_t sizes = 4 * type.NumDims();
    if (count && type.NumDims() && type.Elt().IsBoolean() && writer.GetVersion() < kFirstByteBoolean)
        return sizes + PackedSize(count, static_cast<uint64_t>(TDArrayBaseImp::Limit(type.Dims().back())));
    return sizes + (count ? count * type.Elt().FlatDataSize(writer, nullptr) : 0);
}

void StoreDefaultSizes(const TDArrayBaseImp& type, UHandle array) {
    // Fixed dimensions get their size, bounded and variable ones 0. The block must exist and have
    // room for the sizes.
    for (uint32_t i = 0; i < type.NumDims(); i++)
        Sizes(array)[i] = TDArrayBaseImp::IsFixed(type.Dims()[i]) ? TDArrayBaseImp::Limit(type.Dims()[i]) : 0;
}

// Copies an array with Booleans of the other style: they are packed into words, or unpacked.
MgErr CopyOtherBooleans(const TDArrayBaseImp& type, const TDArrayBaseImp& target, UHandle source,
                        UHandle* destination) {
    // A missing source is carried over by releasing the destination's block.
    if (!source) return DSDisposeHandleVar(destination);
    const uint32_t nDims = type.NumDims();
    int32_t overflow;
    const int64_t count = NArrayElts(static_cast<int32_t>(nDims), Sizes(source), &overflow);
    const size_t words = PackedWords(nDims, Sizes(source));
    if (overflow || !nDims) return kErrNoMemory;
    const bool pack = type.Elt().IsBoolean();
    const size_t header = 4 * nDims;  // Booleans of both kinds follow the sizes without a gap
    // A fixed or bounded destination keeps room for its full capacity even when the source has
    // fewer elements at present.
    const size_t room =
        static_cast<size_t>(target.Capacity()) * target.Elt().DataSize();  // for fixed and bounded arrays
    if (const MgErr err = DSSetHandleSizeOrNewHandle(
            destination, header + std::max(room, pack ? words * 2 : static_cast<size_t>(count))))
        return err;
    std::memcpy(**destination, *source, header);
    // These addresses are taken after the resize, which may have moved the destination block.
    // Packing reads the source as bytes and writes words; unpacking goes the other way through the
    // same call.
    uint8_t* packed = (pack ? **destination : *source) + header;
    uint8_t* bytes = (pack ? *source : **destination) + header;
    return ConvertBoolArrayElts(reinterpret_cast<uint16_t*>(packed), bytes, count, Sizes(source)[nDims - 1],
                                pack ? kTCBooleanU16 : kTCBoolean);
}

// Copies between fixed and bounded arrays, whose blocks never change their size.
MgErr CopyPreallocated(const TDArrayImp& type, const TDArrayImp& target, UHandle source, UHandle* destination,
                       uint32_t options, uint64_t context) {
    // One capacity serves both sides: the two types differ at most in the style of their Booleans,
    // so they have room for the same number of elements.
    const size_t capacity = static_cast<size_t>(type.Capacity());
    const auto total = [capacity](const TDArrayImp& array) {
        return array.HeaderSize() + capacity * array.Elt().DataSize();
    };
    if (!type.Elt().DataSize()) return kErrNone;
    if (source && static_cast<size_t>(DSGetHandleSize(source)) < total(type)) {
        DbgMsg(kDWarn)
            << "Attempting to copy from array whose type thinks it needs more memory than what is preallocated.";
        return kErrNoMemory;
    }
    if (*destination && static_cast<size_t>(DSGetHandleSize(*destination)) < total(target)) {
        DbgMsg(kDWarn)
            << "Attempting to copy to an array whose type thinks it needs more memory than what is preallocated.";
        return kErrNoMemory;
    }
    // A missing destination is first made with defaults, which is already the whole result when
    // the source is missing too.
    if (!*destination) {
        if (!capacity) return kErrNone;
        if (const MgErr err = target.InflateDefData(destination, false, true, nullptr)) return err;
        if (!source) return kErrNone;
    }
    if (!source && capacity) return target.ResetToDefaultData(destination);
    if (source)
        std::memcpy(**destination, *source, 4 * type.NumDims());
    else
        StoreDefaultSizes(target, *destination);
    // Copies the full capacity, not just the current size: in a bounded array the elements beyond
    // the size exist as well and may own memory.
    return source ? CopyElts(type.Elt(), target.Elt(), *source + type.HeaderSize(), **destination + target.HeaderSize(),
                             capacity, options, context)
                  : MgErr{kErrNone};
}

// target is the type itself, or the same type with Booleans of the other style, if the destination has those.
MgErr CopyArray(const TDArrayImp& type, const TDArrayImp& target, UHandle from, UHandle* to, uint32_t options,
                uint64_t context) {
    const bool convert = &type != &target, variable = type.DimSizeCode() == TDArrayBaseImp::kVariable;
    const TDImpPtr& element = type.Elt();
    // A fixed or bounded array without a source is left to CopyPreallocated, which resets the
    // destination instead of releasing its block.
    if (convert && (element.IsBoolean() || element.IsBooleanU16()) && (from || variable))
        return CopyOtherBooleans(type, target, from, to);
    if (!variable) return CopyPreallocated(type, target, from, to, options, context);
    const auto nDims = static_cast<int32_t>(type.NumDims());
    // Elements that own nothing need no visit one by one, so sizes and elements are copied
    // together.
    if (!convert && !element.ShapeCode() && !element.IsBooleanU16())
        return CopyFlatArray(type.HeaderSize(), from, to, nDims, static_cast<int32_t>(element.DataSize()));

    size_t count = 0;
    if (from && !type.CountElts(Sizes(from), &count)) return kErrNoMemory;
    // A source of 0 by 5 has no elements, but its sizes must still reach the destination, so the
    // block is kept.
    const bool keep = from && !count && nDims > 1 && AnySize(Sizes(from), type.NumDims());
    if (!count && !*to && !keep) return kErrNone;
    if (const MgErr err = SetArraySizeFromTDPtr(TDImpPtr(const_cast<TDArrayImp*>(&target)), to, count, keep))
        return err;
    if (!from) {
        StoreDefaultSizes(target, *to);
        return kErrNone;
    }
    std::memcpy(**to, *from, 4 * type.NumDims());
    return CopyElts(element, target.Elt(), *from + type.HeaderSize(), **to + target.HeaderSize(), count, options,
                    context);
}

}  // namespace

uint8_t* ArrayElts(const TDImpPtr& array, UHandle value) {
    // The address holds only until the handle is resized or released.
    return value && array.IsArrayBase() ? *value + Array(array).HeaderSize() : nullptr;
}

MgErr SetArraySizeFromTDPtr(const TDImpPtr& array, UHandle* value, size_t count, bool keep) {
    if (!array.IsArrayBase()) return kErrGeneric;
    const TDArrayBaseImp& type = Array(array);
    if (!type.Elt() || !value) return kErrBadArg;
    // The former count comes from the sizes in the block, which is why callers must not store the
    // new ones first. If 5 were stored over 3 before the call, two elements that do not exist yet
    // would be taken for old ones and get no default.
    size_t before = 0;
    if (*value && !type.CountElts(Sizes(*value), &before)) {
        DbgMsg(kDWarn) << "SetArraySizeFromTDPtr: array too large? nstrt=" << before;
        return kErrBadArg;
    }
    return ResizeArrayElts(type.Elt(), type.HeaderSize(), value, before, count, keep);
}

MgErr CopyArrayFixedSize(const TDImpPtr& sourceType, const TDImpPtr& destinationType, void* destination,
                         const void* source) {
    if (!source || !destination || ArrayNumDims(sourceType) != ArrayNumDims(destinationType)) return kErrBadArg;
    // Types that are no arrays also report 0 dimensions, so for two of them the call succeeds
    // without copying.
    if (!ArrayNumDims(sourceType)) return kErrNone;
    const View to = ViewOf(Array(destinationType), destination);
    // A destination without a block or data has no places to fill, and its size may not change
    // here.
    if (!to.data) return kErrNone;
    return ShapedCopy(Array(sourceType).Elt(), Array(destinationType).Elt(), 0)
        .Run(ViewOf(Array(sourceType), source), to);
}

// Overlapping slices are allowed, as Run saves the source first where needed. A source without
// data sets the destination to defaults.
MgErr CopySliceElts(const TDImpPtr& element, int32_t nDims, const SliceRec& source, const SliceRec& destination) {
    return ShapedCopy(element, element, 0).Run(source.data, source.dims, destination.data, destination.dims, nDims);
}

// Arrays.

MgErr TDArrayImp::InflateDefData(void* data, bool initialised, bool, HandleAllocationInterface* allocator) const {
    UHandle& array = Value(data);
    // Uninitialised storage holds no handle that could be released, so it is cleared first. An
    // existing block is kept, and its elements are inflated in place.
    if (!initialised) array = nullptr;
    size_t count = 0;
    if (array) {
        if (!CountElts(Sizes(array), &count)) return kErrBadArg;
    } else {
        // Checked first, because the product of capacity and element size below must not overflow.
        if (!CapacityFits()) return kErrNoMemory;
        count = static_cast<size_t>(Capacity());
        // A type of fixed 3 by any size has no elements at first but does have a size to remember,
        // so it gets a block with the sizes 3 and 0. If no dimension has such a size, the handle
        // stays null, which means an empty array.
        const bool sized =
            std::any_of(Dims().begin(), Dims().end(), [](int32_t code) { return code != kVariable && Limit(code); });
        if (!initialised && !count && !sized) return kErrNone;
        const size_t bytes = HeaderSize() + count * Elt().DataSize();
        array = DefaultMemory::Take(bytes) ? DSNewHClr(bytes) : nullptr;
        if (!array) return kErrNoMemory;
        StoreDefaultSizes(*this, array);
    }
    // Elements without a shape code have zero bytes as their default, and the new block is cleared
    // already.
    if (!Elt().ShapeCode() || !count) return kErrNone;
    const DefaultMemory together;
    const size_t size = Elt().DataSize();
    for (size_t i = 0; i < count; i++)
        if (const MgErr err = Elt().InflateDefData(*array + HeaderSize() + i * size, initialised, true, allocator))
            return err;
    return kErrNone;
}

int64_t TDArrayImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const {
    // Handles the single value at begin; a null handle has nothing to release. The result is the
    // number of bytes released, including those that the elements owned.
    if (!begin || begin >= end || !Value(begin)) return 0;
    UHandle& array = Value(begin);
    const int32_t code = DimSizeCode();
    const size_t header = HeaderSize(), size = Elt().DataSize();
    int64_t released = 0;
    if (Elt().ShapeCode()) {
        size_t count = 0;
        if (!CountElts(Sizes(array), &count)) {
            DbgMsg(kDWarn) << "Allocated array too large, ne = " << count;
            return 0;
        }
        // Elements beyond the current size of a bounded array can own memory too, so the full
        // capacity is visited.
        if (IsBounded(code)) count = static_cast<size_t>(Limit(code));
        // Elements whose bytes are dropped or cleared below must own nothing.
        const bool all = dispose || !IsBounded(code);
        for (size_t i = 0; i < count; i++) {
            uint8_t* element = *array + header + i * size;
            released += Elt().DeflateData(element, element + size, all, allocator);
        }
    }
    const int64_t total = DSGetHandleSize(array);
    if (dispose) {
        DisposeValueHandle(allocator, array);
        array = nullptr;
        return released + total;
    }
    // An array of any size shrinks to its header with zero sizes. With a header of 8 bytes and 10
    // elements of 8, the block goes from 88 to 8 bytes, and 80 are reported.
    if (code == kVariable) {
        if (ResizeValueHandle(allocator, array, header)) return released;
        std::memset(*array, 0, header);
        return released + total - static_cast<int64_t>(header);
    }
    // A fixed array keeps its sizes and has its elements cleared. A bounded one gets zero sizes
    // and keeps its elements, which is why they were not fully released above.
    if (IsFixed(code))
        std::memset(*array + header, 0, static_cast<size_t>(total) - header);
    else
        std::memset(*array, 0, 4 * NumDims());
    return released;
}

int64_t TDArrayImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const {
    if (!begin || begin >= end || !Value(begin)) return 0;
    UHandle& array = Value(begin);
    // The outermost dimension alone decides; an array without dimensions is treated as one of
    // fixed size 1.
    const int32_t first = NumDims() ? Dims()[0] : Fixed(1);
    const bool release = first == kVariable && !keep;
    int64_t released = 0;
    if (Elt().ShapeCode()) {
        size_t count = 0;
        if (!CountElts(Sizes(array), &count)) {
            DbgMsg(kDWarn) << "allocated array too large";
            return 0;
        }
        const size_t size = Elt().DataSize();
        for (size_t i = 0; i < count; i++) {
            uint8_t* element = *array + HeaderSize() + i * size;
            // When the block goes, the elements must give up all they own first; when it stays,
            // they are merely shrunk.
            released += release ? Elt().DeflateData(element, element + size, true, allocator)
                                : Elt().ShrinkData(element, element + size, keep, allocator);
        }
    }
    if (release) {
        released += DSGetHandleSize(array) + 4;
        DisposeValueHandle(allocator, array);
        array = nullptr;
    } else if (IsBounded(first) && !keep) {
        std::memset(*array, 0, 4 * NumDims());
    }
    return released;
}

MgErr TDArrayImp::ResetToDefaultData(void* data) const {
    UHandle& array = Value(data);
    const auto capacity = static_cast<size_t>(Capacity());
    // Without preallocated room the old block is released and the default value made anew, which
    // can be a null handle.
    if (!capacity) {
        DeflateData(data, &array + 1, true, nullptr);
        return InflateDefData(data, false, true, nullptr);
    }
    if (!array) {
        DbgMsg(kDWarn) << "ResetToDefaultArrayData?";
        return kErrBadArg;
    }
    StoreDefaultSizes(*this, array);
    uint8_t* elements = *array + HeaderSize();
    const size_t size = Elt().DataSize();
    // The full capacity is reset, not just the elements in use, so that a bounded array holds
    // defaults when it grows again.
    if (!Elt().ShapeCode()) {
        std::memset(elements, 0, capacity * size);
        return kErrNone;
    }
    for (size_t i = 0; i < capacity; i++)
        if (const MgErr err = Elt().ResetToDefaultData(elements + i * size)) return err;
    return kErrNone;
}

uint32_t TDArrayImp::VerifyData(const void* data) const {
    // The result is a set of error bits, 0 for a good value. A null handle is good, as it means an
    // empty array.
    constexpr uint32_t kBadSize = 0x1000, kBounded = 0x80;
    const UHandle array = Value(data);
    if (!array) return 0;
    uint32_t error = 0;
    size_t count = 0, checked = 0;
    const size_t size = Elt().DataSize();
    // The handle is checked before its sizes are read. An array without elements may lack the gap
    // behind its sizes: with one dimension and elements aligned to 8, then 4 bytes are enough,
    // otherwise 8 plus the elements.
    if (DSCheckHandle(array) || !CountElts(Sizes(array), &count) ||
        static_cast<size_t>(DSGetHandleSize(array)) < (count ? HeaderSize() : 4 * NumDims()) + count * size) {
        error = kBadBlock;
    } else {
        const int32_t code = DimSizeCode();
        const auto limit = static_cast<size_t>(Limit(code));
        // With the switch on, a bounded array may have fewer elements than its limit; in all other
        // cases the count must be equal to the limit.
        if (code != kVariable && (gTDSwitches.arrayDimCheckEnabled && IsBounded(code) ? limit < count : limit != count))
            error |= kBadSize;
        if (IsBounded(code) && !gTDSwitches.arrayDimCheckEnabled) error |= kBounded;
        if (Elt().ShapeCode())
            for (; checked < count; checked++)
                if (const uint32_t problem = Elt().VerifyData(*array + HeaderSize() + checked * size)) {
                    error |= problem;
                    break;
                }
    }
    // The loop stops at the first bad element, so this is its place in the block: the third
    // element of 8 bytes behind a header of 8 is at 0x00000018.
    const DbgFmtNum offset("0x%08x", static_cast<uint32_t>(HeaderSize() + checked * size));
    return LogDataProblem(*this, error, data, &offset);
}

bool TDArrayImp::IsFixedSize() const {
    // Both parts are needed: the element count must follow from the type, and each element must
    // have one size. A count of 0 makes the answer false.
    return FixedArrayEltCount(TDImpPtr(const_cast<TDArrayImp*>(this))) && Elt().IsFixedSize();
}

size_t TDArrayImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    // Null data asks for the size that follows from the type alone.
    if (!data) return FlatSizeOfType(*this, writer);
    const UHandle array = Value(data);
    size_t count = 0, flat = 4 * NumDims();
    if (!array || !CountElts(Sizes(array), &count)) return flat;
    if (Elt().IsBoolean() && writer.GetVersion() < kFirstByteBoolean && NumDims())
        return flat + 2 * PackedWords(NumDims(), Sizes(array));
    // If all elements have the same saved size, one multiplication replaces a visit to each of
    // them.
    if (Elt().IsFixedSize()) return flat + (count ? count * Elt().FlatDataSize(writer, nullptr) : 0);
    const size_t size = Elt().DataSize();
    for (size_t i = 0; i < count; i++) flat += Elt().FlatDataSize(writer, *array + HeaderSize() + i * size);
    return flat;
}

size_t TDArrayImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const size_t before = reader.BytesLeft();
    auto* arrays = static_cast<UHandle*>(data);
    for (size_t i = 0; i < count && !*status; i++) {
        *status = ReadArray(*this, reader, arrays ? &arrays[i] : nullptr);
        // The error goes into the reader as well as the status, so that code which looks only at
        // the reader notices it too.
        if (*status) reader.SetStatus(*status);
    }
    // The minimum keeps the difference from wrapping around if the reader reports more bytes left
    // than before.
    return before - std::min(before, reader.BytesLeft());
}

size_t TDArrayImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const size_t start = writer.BytesWritten();
    const auto* arrays = static_cast<const UHandle*>(data);
    // Null data writes that many empty arrays.
    for (size_t i = 0; i < count && !*status; i++) *status = WriteArray(*this, writer, arrays ? arrays[i] : nullptr);
    return writer.BytesWritten() - start;
}

MgErr TDArrayImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    const UHandle from = Value(source);
    UHandle& to = Value(destination);
    // The same handle on both sides has nothing to copy, and resizing it would destroy the source.
    // Two null handles go on, because a fixed array must then still get its default block.
    if (from && from == to) return kErrNone;
    if (!(options & kCopyOtherBooleans)) return CopyArray(*this, *this, from, &to, options, context);
    // The local pointer keeps the other type alive during the copy.
    const TDImpPtr target = OtherBooleansTD(TDImpPtr(const_cast<TDArrayImp*>(this)));
    return target ? CopyArray(*this, static_cast<const TDArrayImp&>(*target), from, &to, options, context)
                  : MgErr{kErrNoMemory};
}

MgErr TDArrayImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                      uint32_t options) const {
    return ConvertArray(*this, destinationType, source, destination, options);
}

// Views.

bool TDSubArrayImp::IsFixedSize() const {
    return FixedArrayEltCount(TDImpPtr(const_cast<TDSubArrayImp*>(this))) && Elt().IsFixedSize();
}

int64_t TDSubArrayImp::ShrinkData(void* begin, void* end, bool, HandleAllocationInterface*) const {
    // A view owns nothing: clearing it drops the address and sizes, leaves the elements to their
    // owner, and releases 0 bytes.
    if (begin && begin < end) std::memset(begin, 0, DataSize(nullptr));
    return 0;
}

MgErr TDSubArrayImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    // Copies the address and dimensions, not the elements, so both views show the same ones
    // afterwards.
    std::memmove(destination, source, DataSize(nullptr));
    return kErrNone;
}

MgErr TDSubArrayImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                         uint32_t options) const {
    return ConvertArray(*this, destinationType, source, destination, options);
}

size_t TDSubArrayImp::ReadData(QXDataReader& reader, void*, size_t, MgErr* status) const {
    // A view has no storage for incoming elements. What WriteData saves for a view has the form of
    // an array and must be read with an array type.
    DbgMsg(kDWarn) << "ReadData does not handle subArrays!";
    reader.SetStatus(kErrBadArg);
    *status = kErrBadArg;
    return 0;
}

size_t TDSubArrayImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    if (!data) return FlatSizeOfType(*this, writer);
    const auto* view = static_cast<const SliceRec*>(data);
    const auto nDims = static_cast<int32_t>(NumDims());
    int32_t overflow;
    const int64_t count = NSubArrayElts(nDims, view->dims, &overflow);
    size_t flat = 4 * NumDims();
    // A view without data or elements is saved as its sizes alone.
    if (!view->data || overflow || !count) return flat;
    if (Elt().IsBoolean() && writer.GetVersion() < kFirstByteBoolean)
        return flat + PackedSize(static_cast<uint64_t>(count),
                                 nDims ? static_cast<uint64_t>(view->dims[nDims - 1].size) : 1);
    if (Elt().IsFixedSize()) return flat + static_cast<size_t>(count) * Elt().FlatDataSize(writer, nullptr);
    // Here the elements differ in saved size, so each one is measured, across the gaps of the
    // view.
    ForEachViewed(view->data, view->dims, nDims,
                  [&](const uint8_t* element) { flat += Elt().FlatDataSize(writer, element); });
    return flat;
}

// Writes the same form as for arrays, so that it can be read as one.
size_t TDSubArrayImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const size_t start = writer.BytesWritten();
    const auto nDims = static_cast<int32_t>(NumDims());
    const bool packed = Elt().IsBoolean() && writer.GetVersion() < kFirstByteBoolean;
    // The array type is needed only for packing, where each view goes through a temporary array.
    const TDImpPtr array = packed ? MakeArrayTD(NumDims(), Elt()) : TDImpPtr();
    const auto* value = static_cast<const uint8_t*>(data);
    for (size_t i = 0; i < count && !*status; i++) {
        const auto* view = reinterpret_cast<const SliceRec*>(value ? value + i * DataSize(nullptr) : nullptr);
        if (packed && view) {  // each row begins with a new word: so a copy is packed
            UHandle copy = nullptr;
            *status = ConvertArray(*this, array, view, &copy, 0);
            if (!*status) *status = WriteArray(Array(array), writer, copy);
            // Reached after errors too. Booleans own nothing, so releasing the block is enough.
            DSDisposeHandleVar(&copy);
            continue;
        }
        std::vector<int32_t> sizes(NumDims());
        int32_t overflow = 0;
        int64_t elements = 0;
        if (view && view->data) {
            elements = NSubArrayElts(nDims, view->dims, &overflow);
            for (int32_t d = 0; d < nDims; d++) {
                // A single size can exceed 32 bits even when the element count does not, for
                // example when another dimension is 0; it counts as overflow as well.
                overflow |= view->dims[d].size > INT32_MAX;
                sizes[d] = static_cast<int32_t>(view->dims[d].size);
            }
        }
        if (overflow) DbgMsg(kDWarn) << "Array number of elements overflowed";
        *status = WriteSizes(writer, overflow ? nullptr : sizes.data(), NumDims());
        // After an overflow just zeros were written, so no elements may follow, or a reader would
        // take them for the next value.
        if (elements && !overflow && !*status) *status = WriteViewElts(writer, Elt(), view->data, view->dims, nDims);
    }
    return writer.BytesWritten() - start;
}
