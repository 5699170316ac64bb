/*
 * Turns values into bytes for network streams and back. The factory reads a flattened type, names
 * the formats it can have, and creates a converter for one of them: raw numbers, raw
 * one-dimensional arrays with a length in front, or flex data for everything else. A converter
 * handles single elements through a buffer, or many through a sequence, where an array of elements
 * has one dimension more than the element itself. Only raw numbers have a fixed size and can go
 * straight into a ring. The two functions at the end stand apart: they write whole variants
 * together with their types.
 */
#include "variable/StreamConverters.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/DynamicVariables.h"
#include "qxrt/Errors.h"
#include "tdcore/FlexData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

namespace zd::variable {

using namespace nwstreams;

namespace {

constexpr uint32_t kLengthBytes = 4;

const int32_t* DimsOf(UHandle array) {
    return reinterpret_cast<const int32_t*>(*array);
}
int64_t CountOf(const UHandle* array) {  // elements in the first dimension
    // A null handle counts as an empty array, and a negative size as 0.
    return *array ? std::max(DimsOf(*array)[0], 0) : 0;
}
// Gives the array these sizes, with all of its elements.
MgErr Resize(const TDImpPtr& type, UHandle* array, std::initializer_list<uint32_t> sizes) {
    uint64_t count = 1;
    // Each size is stored as an int32_t, so larger ones are refused, as is a product that
    // overflows 64 bits.
    for (const uint32_t size : sizes)
        if (__builtin_mul_overflow(count, uint64_t{size}, &count) || size > INT32_MAX) return kErrNoMemory;
    // This call learns only the total, so the single sizes are written over the header afterwards:
    // {3, 5} asks for 15 elements and then stores 3 and 5. For {3, 0} the total is 0 and the
    // handle may be null; a bare header of 8 bytes then keeps the 3.
    if (const MgErr err = SetArraySizeFromTDPtr(type, array, count)) return err;
    // Several empty rows are still several.
    if (!*array && sizes.size() > 1 && DSSetHSzOrNewHClr(array, sizes.size() * sizeof(uint32_t))) return kErrNoMemory;
    if (*array) std::copy(sizes.begin(), sizes.end(), reinterpret_cast<int32_t*>(**array));
    return kErrNone;
}

// ---- Plain numbers

class RawElements {
public:
    RawElements(const TDImpPtr& element, bool reversed)
        : size(element.DataSize()), m_order(reversed ? GetSwappingEndianizer() : GetNativeEndianizer()) {}
    void Copy(const uint8_t* from, uint8_t* to, size_t count) const { m_order->CopyRun(from, to, count, size); }
    // Serves writing and reading alike, because swapping four bytes twice restores them.
    uint32_t Length(uint32_t length) const { return m_order->Get32(&length); }
    const uint32_t size;

private:
    const Endianizer* const m_order;
};

// Base of the converters. A fixed size of 0 tells the library that elements vary in length and the
// ring functions are not to be used; a subclass that answers another size must override both of
// them. Release deletes the object, so a converter has to come from new and have one owner.
class Converter : public IDataConverter {
public:
    MgErr SerializeElementsToRing(uint32_t, const UHandle*, uint8_t*, uint8_t*, uint8_t*) override { return NoRing(); }
    MgErr DeserializeElementsFromRing(uint32_t, const uint8_t*, const uint8_t*, const uint8_t*, UHandle*) override {
        return NoRing();
    }
    uint32_t getFixedDataSize() const override { return 0; }
    void Release() override { delete this; }

private:
    static MgErr NoRing() {
        DbgMsg(kDWarn) << "Expected this function to not be called because getFixedDataSize() returned zero.";
        return kErrGeneric;
    }
};

class P2PRawScalarConverter final : public Converter {
public:
    P2PRawScalarConverter(const TDImpPtr& type, bool reversed) : m_raw(type, reversed), m_array(MakeArrayTD(1, type)) {}

    MgErr SerializeElement(const void* value, ElementBuffer* buffer) override {
        const MgErr err = buffer->Resize(m_raw.size);
        if (!err) m_raw.Copy(static_cast<const uint8_t*>(value), buffer->GetWritableData(), 1);
        return err;
    }
    MgErr SerializeElements(uint32_t count, const UHandle* array, WritingSequence* sequence) override {
        const uint8_t* element = *array ? ArrayElts(m_array, *array) : nullptr;
        // Stops at the smaller of the requested count and the real length. With a null array the
        // loop doesn't run, so the null element pointer is never used. Elements before a failing
        // one have been committed already.
        for (int64_t i = 0; i < std::min<int64_t>(count, CountOf(array)); i++, element += m_raw.size) {
            if (const MgErr err = SerializeElement(element, sequence->Next())) return err;
            sequence->Commit();
        }
        return kErrNone;
    }
    MgErr DeserializeElement(const ElementBuffer* buffer, void* value) override {
        // A longer buffer is accepted and its surplus ignored; a shorter one would be read past
        // its end.
        if (buffer->GetSize() < m_raw.size) return kErrGeneric;
        m_raw.Copy(buffer->GetData(), static_cast<uint8_t*>(value), 1);
        return kErrNone;
    }
    MgErr DeserializeElements(ReadingSequence* sequence, UHandle* array) override {
        const uint32_t count = sequence->Count();
        if (const MgErr err = Resize(m_array, array, {count})) return err;
        for (uint32_t i = 0; i < count; i++)
            if (const MgErr err =
                    DeserializeElement(sequence->Next(), ArrayElts(m_array, *array) + size_t{i} * m_raw.size))
                return err;
        return kErrNone;
    }

    MgErr SerializeElementsToRing(uint32_t count, const UHandle* array, uint8_t* destination, uint8_t* ring,
                                  uint8_t* ringEnd) override {
        const auto all = static_cast<size_t>(std::min<int64_t>(count, CountOf(array)));
        // The elements may wrap around the end of the ring. With 8-byte elements, 16 bytes left
        // before ringEnd and 5 elements to write, first is 2, and the other 3 go to the start of
        // the ring. An element is never split, and the caller must have made sure that there is
        // room for all of them.
        const size_t first = std::min(all, static_cast<size_t>(ringEnd - destination) / m_raw.size);
        const uint8_t* const elements = all ? ArrayElts(m_array, *array) : nullptr;
        m_raw.Copy(elements, destination, first);
        m_raw.Copy(elements + first * m_raw.size, ring, all - first);
        return kErrNone;
    }
    MgErr DeserializeElementsFromRing(uint32_t count, const uint8_t* source, const uint8_t* ring,
                                      const uint8_t* ringEnd, UHandle* array) override {
        if (const MgErr err = Resize(m_array, array, {count})) return err;
        // The same split as in SerializeElementsToRing; both must agree on where the run wraps.
        const size_t first = std::min<size_t>(count, static_cast<size_t>(ringEnd - source) / m_raw.size);
        uint8_t* const elements = count ? ArrayElts(m_array, *array) : nullptr;
        m_raw.Copy(source, elements, first);
        m_raw.Copy(ring, elements + first * m_raw.size, count - first);
        return kErrNone;
    }
    uint32_t getFixedDataSize() const override { return m_raw.size; }

private:
    const RawElements m_raw;
    const TDImpPtr m_array;
};

// Sends each one-dimensional array as a 4-byte length, which counts itself, followed by the
// numbers, both in the chosen byte order. Three 8-byte numbers give a length of 28. Many arrays at
// once are the rows of a two-dimensional array and so share one length.
class P2PRawArrayConverter final : public Converter {
public:
    P2PRawArrayConverter(const TDImpPtr& type, bool reversed)
        : m_raw(GetEltTDRFromContainer(type), reversed),
          m_row(type),
          m_rows(MakeArrayTD(2, GetEltTDRFromContainer(type))) {}

    MgErr SerializeElement(const void* value, ElementBuffer* buffer) override {
        const auto* const array = static_cast<const UHandle*>(value);
        return Write(*array ? ArrayElts(m_row, *array) : nullptr, CountOf(array), buffer);
    }
    MgErr SerializeElements(uint32_t, const UHandle* array, WritingSequence* sequence) override {
        if (!*array) return kErrNone;
        // The requested count is not looked at: every row is sent. Rows without elements still go
        // out, as a length of 4 alone, so the reader gets the right number of rows.
        const int64_t rows = CountOf(array), length = std::max(DimsOf(*array)[1], 0);
        const uint8_t* row = ArrayElts(m_rows, *array);
        for (int64_t i = 0; i < rows; i++, row += length * m_raw.size) {
            if (const MgErr err = Write(row, length, sequence->Next())) return err;
            sequence->Commit();
        }
        return kErrNone;
    }
    MgErr DeserializeElement(const ElementBuffer* buffer, void* value) override {
        uint32_t count;
        if (const MgErr err = ReadCount(buffer, &count)) return err;
        auto* const array = static_cast<UHandle*>(value);
        if (const MgErr err = Resize(m_row, array, {count})) return err;
        if (count) m_raw.Copy(buffer->GetData() + kLengthBytes, ArrayElts(m_row, *array), count);
        return kErrNone;
    }
    MgErr DeserializeElements(ReadingSequence* sequence, UHandle* array) override {
        const uint32_t rows = sequence->Count();
        uint32_t length = 0;
        // The first pass only checks that all rows have the same length. The array is thus resized
        // once, and is still untouched when rows differ or a length is bad. Rewind then starts the
        // sequence again for the pass that copies.
        for (uint32_t i = 0; i < rows; i++) {
            uint32_t own;
            if (const MgErr err = ReadCount(sequence->Next(), &own)) return err;
            if (i && own != length) return kErrStreamRowsDiffer;
            length = own;
        }
        if (const MgErr err = Resize(m_rows, array, {rows, length})) return err;
        sequence->Rewind();
        for (uint32_t i = 0; i < rows && length; i++)
            m_raw.Copy(sequence->Next()->GetData() + kLengthBytes,
                       ArrayElts(m_rows, *array) + size_t{i} * length * m_raw.size, length);
        return kErrNone;
    }

private:
    MgErr Write(const uint8_t* elements, int64_t count, ElementBuffer* buffer) const {
        // Computed in 64 bits, so that a size too large for the 4-byte length is noticed before it
        // is cut off.
        const int64_t bytes = count * m_raw.size + kLengthBytes;
        if (bytes > UINT32_MAX) return kErrNoMemory;
        if (const MgErr err = buffer->Resize(static_cast<uint32_t>(bytes))) return err;
        const uint32_t length = m_raw.Length(static_cast<uint32_t>(bytes));
        std::memcpy(buffer->GetWritableData(), &length, kLengthBytes);
        m_raw.Copy(elements, buffer->GetWritableData() + kLengthBytes, static_cast<size_t>(count));
        return kErrNone;
    }
    // Answers the number of complete elements in the buffer.
    MgErr ReadCount(const ElementBuffer* buffer, uint32_t* count) const {
        uint32_t length;
        if (buffer->GetSize() < kLengthBytes) return kErrNoMemory;
        std::memcpy(&length, buffer->GetData(), kLengthBytes);
        length = m_raw.Length(length);
        // A length below 4 would wrap in the subtraction that follows, and one beyond the buffer
        // would let callers read past its end. Bytes that don't fill an element are dropped: a
        // length of 30 with 8-byte elements gives 26 / 8 = 3.
        if (length < kLengthBytes || length > buffer->GetSize()) return kErrNoMemory;
        *count = (length - kLengthBytes) / m_raw.size;
        return kErrNone;
    }

    const RawElements m_raw;
    const TDImpPtr m_row, m_rows;
};

// ---- Everything else

class BufferBlob final : public IZDBlob {  // shows a library's buffer to the writer of flex data
public:
    explicit BufferBlob(ElementBuffer* buffer) : m_buffer(buffer) {}
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    // References aren't counted: the object lives on the stack of SerializeElement for one call,
    // so the writer must not keep it. The memory belongs to the library's buffer.
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
    const char* GetData() const override { return reinterpret_cast<const char*>(m_buffer->GetData()); }
    int32_t GetLength() const override { return static_cast<int32_t>(m_buffer->GetSize()); }
    char* GetWritableData() override { return reinterpret_cast<char*>(m_buffer->GetWritableData()); }
    HResult SetLength(int32_t length, bool) override {
        return m_buffer->Resize(static_cast<uint32_t>(length)) ? kHResultNoMemory : kHResultOK;
    }

private:
    ElementBuffer* const m_buffer;
};

// Converts values of any type through flex data. The buffers hold only values; the flattened type
// is kept here and handed to the reader with each element. For elements that are arrays, the outer
// array holds their numbers in one block, so single rows are rebuilt as arrays of their own for
// writing and merged again after reading.
class P2PFlexDataConverter final : public Converter {
public:
    P2PFlexDataConverter(const TDImpPtr& type, std::string flatType)
        : m_type(type),
          m_flatType(std::move(flatType)),
          m_dims(type.IsArrayBase() ? type.NumDims() : 0),
          m_element(m_dims ? GetEltTDRFromContainer(type) : type),
          m_array(MakeArrayTD(m_dims + 1, m_element)) {}

    MgErr SerializeElement(const void* value, ElementBuffer* buffer) override {
        BufferBlob blob(buffer);
        return TryMgErr([&] { return FlattenToVIFlexData(&blob, m_type, value, false, true, true); });
    }
    MgErr SerializeElements(uint32_t, const UHandle* array, WritingSequence* sequence) override {
        const int64_t count = CountOf(array);
        if (!count) return kErrNone;
        // The sizes after the first are those of one row, which all rows share.
        const size_t rowBytes = RowBytes(DimsOf(*array) + 1);
        const size_t header = m_dims ? RowHeader() : 0;
        AutoDSHandle<UHandle> row;  // holds one row after the other
        // One handle is enough for all rows, because they have the same size.
        if (m_dims && DSSetHSzOrNewHClr(row.Var(), header + rowBytes)) return kErrNoMemory;
        for (int64_t i = 0; i < count; i++) {
            const uint8_t* element = ArrayElts(m_array, *array) + static_cast<size_t>(i) * rowBytes;
            if (m_dims) {
                // Builds a complete array from the row: its sizes, padding up to the alignment of
                // the elements, then the elements. The copy is bitwise, so handles inside the
                // elements still belong to the outer array and must not be freed through the row.
                std::memcpy(*row.Get(), DimsOf(*array) + 1, m_dims * sizeof(int32_t));
                std::memcpy(*row.Get() + header, element, rowBytes);
            }
            // The value of an array is its handle, so the address of the handle is passed; other
            // elements are passed where they lie.
            if (const MgErr err =
                    SerializeElement(m_dims ? static_cast<const void*>(row.Var()) : element, sequence->Next()))
                return err;
            sequence->Commit();
        }
        return kErrNone;
    }

    MgErr DeserializeElement(const ElementBuffer* buffer, void* value) override {
        // The values start after a 4-byte length. A shorter buffer would make the subtraction for
        // valuesLength wrap.
        if (buffer->GetSize() < kLengthBytes) return kErrGeneric;
        FlexReadOptions options;
        options.expected = m_type;
        options.lossless = true;
        options.values = buffer->GetData() + kLengthBytes;
        options.valuesLength = buffer->GetSize() - kLengthBytes;
        TDImpPtr read;
        void* block = nullptr;
        MgErr err =
            UnFlattenFromVIFlexData(&read, &block, m_flatType.data(), static_cast<int64_t>(m_flatType.size()), options);
        // The block has the type that was read, which may differ from m_type, so the value is
        // converted on its way to the caller. The block is ours and is released after a failure as
        // well.
        if (!err && block) err = read.CopyDataConvert(m_type, block, value);
        if (block) {
            read.DeflateDataEx(block, true);
            DSDisposePtr(static_cast<UPtr>(block));
        }
        return err;
    }
    MgErr DeserializeElements(ReadingSequence* sequence, UHandle* array) override {
        const uint32_t count = sequence->Count();
        if (!m_dims) {
            if (const MgErr err = Resize(m_array, array, {count})) return err;
            for (uint32_t i = 0; i < count; i++)
                if (const MgErr err = DeserializeElement(sequence->Next(),
                                                         ArrayElts(m_array, *array) + size_t{i} * m_type.DataSize()))
                    return err;
            return kErrNone;
        }
        // The sizes of the rows are known only once the first has been read, so ReadRow sizes the
        // array at index 0. Rows must therefore be read in order.
        for (uint32_t i = 0; i < count; i++)
            if (const MgErr err = ReadRow(sequence->Next(), i, count, array)) return err;
        return count ? MgErr{kErrNone} : SetArraySizeFromTDPtr(m_array, array, 0);
    }

private:
    // The elements of an array start at the first aligned offset behind its sizes: one size takes
    // 4 bytes, but elements aligned to 8 begin at 8.
    size_t RowHeader() const { return m_element.AlignOffset(m_dims * static_cast<uint32_t>(sizeof(int32_t))); }
    size_t RowBytes(const int32_t* dims) const {  // dims: of an existing array
        size_t bytes = m_element.DataSize();
        for (uint32_t i = 0; i < m_dims; i++) bytes *= static_cast<size_t>(std::max(dims[i], 0));
        return bytes;
    }
    // Reads a row, and moves its elements into the array. All rows must have the sizes of the first.
    MgErr ReadRow(const ElementBuffer* buffer, uint32_t index, uint32_t count, UHandle* array) {
        UHandle row = nullptr;
        MgErr err = DeserializeElement(buffer, &row);
        // A null row stands for an array whose sizes are all 0. These zeros replace its missing
        // header, so such rows compare equal to each other.
        const std::string empty(m_dims * sizeof(int32_t), '\0');
        const auto* const dims = row ? DimsOf(row) : reinterpret_cast<const int32_t*>(empty.data());
        const size_t bytes = RowBytes(dims);
        if (!err && !index) {
            // The first row fixes the size of the whole array: 4 rows of 2 by 3 need 24 elements.
            uint64_t elements = count;  // counted too, since elements may take no bytes
            for (uint32_t i = 0; i < m_dims && !err; i++)
                if (__builtin_mul_overflow(elements, static_cast<uint64_t>(std::max(dims[i], 0)), &elements))
                    err = kErrNoMemory;
            if (!err) err = SetArraySizeFromTDPtr(m_array, array, elements);
            // Without elements the handle may be null; the header is still needed for the number
            // of rows and for the comparison below.
            if (!err && !*array) err = DSSetHSzOrNewHClr(array, (m_dims + 1) * sizeof(int32_t));
            if (!err) {
                *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
                std::memcpy(**array + sizeof(int32_t), dims, m_dims * sizeof(int32_t));
            }
        }
        if (!err && std::memcmp(DimsOf(*array) + 1, dims, m_dims * sizeof(int32_t))) err = kErrStreamRowsDiffer;
        // Swapping moves the elements, with the handles in them, without a deep copy. What the
        // array held at this place ends up in the row and is freed with it, so nothing has two
        // owners.
        if (!err && bytes) SwapBlock(ArrayElts(m_array, *array) + index * bytes, ArrayElts(m_type, row), bytes);
        m_type.DeflateDataEx(&row, true);
        return err;
    }

    const TDImpPtr m_type;
    const std::string m_flatType;
    const uint32_t m_dims;  // dimensions of each element; 0: elements aren't arrays
    const TDImpPtr m_element, m_array;
};

class P2PDataConverterFactory final : public IDataConverterFactory {
public:
    // The caller's formats must have room for three entries. Flex data fits every type that can be
    // read, so it is always offered, and first.
    MgErr GetSupportedFormats(const void* type, uint32_t typeBytes, uint8_t* formats, uint32_t* count) override {
        return TryMgErr([&] {
            const TDImpPtr read = ReadType(type, typeBytes);
            *count = 0;
            formats[(*count)++] = kFlex;
            if (!HasRawFormat(read)) return;
            formats[(*count)++] = kBigEndian;
            formats[(*count)++] = kAsStored;
        });
    }
    MgErr CreateConverter(uint8_t format, const void* type, uint32_t typeBytes, IDataConverter** converter) override {
        *converter = nullptr;
        // The converter stays null after any failure; otherwise the caller owns it and ends it
        // with Release.
        return TryMgErr([&] {
            const TDImpPtr read = ReadType(type, typeBytes);
            if (format < kFlex || format > kAsStored) ThrowMgErr(kErrGeneric, "Invalid requested data format");
            if (format == kFlex) {
                *converter = new P2PFlexDataConverter(read, std::string(static_cast<const char*>(type), typeBytes));
                return;
            }
            if (!HasRawFormat(read)) ThrowMgErr(kErrGeneric, "Type is not simple enough for use with raw format");
            // Swapping gives big-endian bytes only where memory is little-endian.
            const bool reversed = format == kBigEndian;
            if (read.IsArray())
                *converter = new P2PRawArrayConverter(read, reversed);
            else
                *converter = new P2PRawScalarConverter(read, reversed);
        });
    }
    // Nothing to free: the factory is a static object that all callers share.
    void Release() override {}

private:
    // The library gets these numbers from GetSupportedFormats and hands one back to
    // CreateConverter. The range check there relies on kFlex being the lowest and kAsStored the
    // highest.
    enum Format : uint8_t { kFlex = 1, kBigEndian = 2, kAsStored = 3 };

    static TDImpPtr ReadType(const void* type, uint32_t typeBytes) {
        FlexReadOptions options;
        options.lossless = true;
        TDImpPtr read;
        // With a null block only the type is read. Errors are thrown, so callers need TryMgErr
        // around them.
        if (const MgErr err = UnFlattenFromVIFlexData(&read, nullptr, type, typeBytes, options))
            ThrowMgErr(err, "Failed UnflattenFromVIFlexData");
        return read;
    }
    static bool HasRawFormat(const TDImpPtr& type) {
        // An array qualifies only with one dimension, since the raw layout has room for a single
        // length.
        return type.IsArray() ? type.NumDims() == 1 && IsRawFormatType(GetEltTDRFromContainer(type))
                              : IsRawFormatType(type);
    }
};

}  // namespace

bool IsRawFormatType(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode();
    // Relies on the type codes from kTCInt8 to kTCFloat64 following one another without a type
    // that can't be copied as plain bytes; the Boolean lies outside that range.
    return (code >= kTCInt8 && code <= kTCFloat64) || code == kTCBoolean;
}

IDataConverterFactory* GetDataConverterFactory() {
    static P2PDataConverterFactory factory;
    return &factory;
}

}  // namespace zd::variable

// ---- Whole variants, with their types

MgErr QxVarToFlexDataLossless(QxVariant* const* variant, UHandle* bytes) {
    if (!bytes) return kErrBadArg;
    const QxVariant* const value = variant ? *variant : nullptr;
    if (!value || value->IsEmpty()) return kErrGeneric;  // an empty variant can't be written
    return TryMgErr([&]() -> MgErr {
        CZDLBlob blob;
        // Flattens into a blob first, so a failure here leaves the caller's array as it was. The
        // type is written along with the data, which lets FlexDataToQxVarLossless read it without
        // further knowledge.
        if (const MgErr err = FlattenToVIFlexData(&blob, value->Type(), value->Data(), true, true, true)) return err;
        const auto size = static_cast<size_t>(blob.GetLength());
        if (const MgErr err = SetArraySizeFromTDPtr(GetUInt8ArrayTDR(), bytes, size)) return err;
        *reinterpret_cast<int32_t*>(**bytes) = blob.GetLength();
        // Bytes need no alignment, so they follow the 4-byte array size directly.
        std::memcpy(**bytes + sizeof(int32_t), blob.GetData(), size);
        return kErrNone;
    });
}

MgErr FlexDataToQxVarLossless(const void* bytes, QxVariant* variant) {
    if (!bytes || !variant) return kErrBadArg;
    int32_t length;  // length of all bytes; the caller vouches for it
    std::memcpy(&length, bytes, sizeof length);
    FlexReadOptions options;
    options.lossless = true;
    TDImpPtr type;
    void* block = nullptr;
    // The first 4 bytes have been read already, so a smaller or negative length is passed on as 4
    // and the reader decides.
    MgErr err = UnFlattenFromVIFlexData(&type, &block, bytes, std::max(length, 4), options);
    if (!err) err = variant->SetContents(static_cast<const void*>(block), type);
    // The block belongs to this function and is released whether or not SetContents succeeded.
    // Deflating comes first, because it needs the block to find the handles inside.
    if (block) {
        type.DeflateDataEx(block, true);
        DSDisposePtr(static_cast<UPtr>(block));
    }
    return err;
}
