#include "execsupp/FileElements.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "mgcore/DebugStream.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDStringBaseImp.h"

namespace {

constexpr uint32_t kFirstByteBoolean = 0x04502004;  // earlier data hold 16 Booleans to a word
constexpr size_t kFirstRoom = 1024;                 // elements, while nobody knows how many there are

// An array that grows while it is read. Its elements count as one row until the end.
class GrowingArray {
public:
    GrowingArray(const TDImpPtr& type, int32_t nDims, UHandle* array) : m_type(type), m_nDims(nDims), m_array(array) {}
    MgErr Resize(size_t count) {
        if (const MgErr err = SetArraySizeFromTDPtr(m_type, m_array, count)) return err;
        for (int32_t i = 0; *m_array && i < m_nDims; i++)
            Sizes()[i] = i + 1 < m_nDims ? 1 : static_cast<int32_t>(count);
        return kErrNone;
    }
    // Gives the array its final sizes; elements that were not read get their default value.
    MgErr Finish(int32_t* dims, size_t got) {
        if (const MgErr err = Resize(got)) return err;
        RectangularizeArray(dims, m_nDims, got);
        const auto all = static_cast<size_t>(NArrayElts(m_nDims, dims, nullptr));
        if (all != got)
            if (const MgErr err = Resize(all)) return err;
        if (*m_array) std::memcpy(Sizes(), dims, sizeof(int32_t) * m_nDims);
        return kErrNone;
    }
    uint8_t* At(size_t index) {
        return ArrayElts(m_type, *m_array) + index * GetEltTDRFromContainer(m_type).DataSize();
    }

private:
    int32_t* Sizes() { return reinterpret_cast<int32_t*>(**m_array); }
    const TDImpPtr& m_type;
    const int32_t m_nDims;
    UHandle* const m_array;
};

// Reads Booleans as old data hold them: each row starts with a new word.
MgErr ReadPackedBooleans(File file, int32_t* dims, int32_t nDims, const FlatForm& form, GrowingArray& array) {
    const uint64_t left = BytesLeftInFile(file);
    if (dims[0] < 0 && nDims == 1)
        dims[0] = static_cast<int32_t>(std::min<uint64_t>(left / 2 * 16, INT32_MAX / 16 * 16));
    int32_t overflow;
    const int32_t row = dims[nDims - 1];
    const int64_t words = NPackedBoolWords(nDims, dims, &overflow), rowWords = (int64_t{row} + 15) / 16;
    if (overflow) return kErrNoMemory;
    std::vector<uint16_t> bits(static_cast<size_t>(std::min<uint64_t>(words, left / 2 + 1)));
    size_t got;
    MgErr err = ReadFromFile(file, bits.data(), bits.size() * 2, &got);
    got /= 2;
    if (err && err != kErrEOF) return err;
    if (static_cast<int64_t>(got) < words) err = kErrEOF;
    if (got) form.order->CopyRun(bits.data(), bits.data(), got, 2);
    const int64_t whole = rowWords ? static_cast<int64_t>(got) / rowWords : 0;
    const int64_t count = whole * row + std::min<int64_t>((static_cast<int64_t>(got) - whole * rowWords) * 16, row);
    if (const MgErr resized = array.Resize(static_cast<size_t>(count))) return resized;
    if (count)
        if (const MgErr converted = ConvertBoolArrayElts(bits.data(), array.At(0), count, row, kTCBoolean))
            return converted;
    const MgErr finished = array.Finish(dims, static_cast<size_t>(count));
    return finished ? finished : err;
}

MgErr ReadArray(File file, const TDImpPtr& element, int32_t* dims, int32_t nDims, const FlatForm& form,
                GrowingArray& array, RecordSource* records) {
    if (element.IsBoolean() && form.version < kFirstByteBoolean && !records)
        return ReadPackedBooleans(file, dims, nDims, form, array);
    const bool all = nDims == 1 && dims[0] < 0;
    int32_t overflow = 0;
    const size_t wanted = all ? INT32_MAX : static_cast<size_t>(NArrayElts(nDims, dims, &overflow));
    if (overflow || wanted > INT32_MAX) return kErrNoMemory;

    // Elements of one size are counted beforehand. For others, and for those of a pipe, the array grows as they come.
    size_t most = records ? std::min(wanted, records->Left()) : wanted, room = std::min(most, kFirstRoom);
    const size_t size = records ? 0 : SavedElementSize(element, form);
    const uint64_t left = BytesLeftInFile(file);
    // A part of them isn't read, either.
    if (all && size && left != kUnknownFileSize && left / size > INT32_MAX) return kErrNoMemory;
    if (size && left != kUnknownFileSize) room = most = static_cast<size_t>(std::min<uint64_t>(wanted, left / size));
    if (all && !records && !size && element.IsFixedSize()) room = most = 0;  // without bytes there is no end of them
    if (const MgErr err = array.Resize(room)) return err;
    size_t got = 0;
    MgErr err = kErrNone;
    while (!err && got < most) {
        if (records && (err = records->SeekNext())) break;
        const size_t row = records ? std::min(most, got + records->InARow()) : most;
        ElementReader reader(file, element, form);
        while (!reader.Error() && got < row) {
            if (got == room) {
                room = std::min(most, 2 * room);
                if ((err = array.Resize(room))) return err;
            }
            const size_t read = reader.Read(array.At(got), std::min(room, row) - got);
            got += read;
            if (records) records->Advance(read);
        }
        err = reader.Error();
    }
    if (all) dims[0] = static_cast<int32_t>(got);
    const MgErr finished = array.Finish(dims, got);
    if (err || finished) return finished ? finished : err;
    return got < wanted && !all ? kErrEOF : kErrNone;
}

}  // namespace

bool HasAnySize(const TDImpPtr& type) {
    if (type.IsString()) return static_cast<const TDStringBaseImp&>(*type).IsVariableLength();
    if (!type.IsArray() || DimSizeCode(type) != TDArrayBaseImp::kVariable) return false;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    return !element.IsString() || HasAnySize(element);
}

uint32_t PlainNumberWidth(const TDImpPtr& type) {
    if (!type.IsBasicNumeric() || type.HasEnum()) return 0;
    switch (type.TypeCode() & 0xF) {  // covers numbers with a unit, too
        case kTCInt8:
        case kTCUInt8:
            return 1;
        case kTCInt16:
        case kTCUInt16:
            return 2;
        case kTCInt32:
        case kTCUInt32:
        case kTCFloat32:
        case kTCComplex64:
            return 4;
        case kTCInt64:
        case kTCUInt64:
        case kTCFloat64:
        case kTCComplex128:
            return 8;
    }
    return 0;
}

MgErr AsFileError(MgErr err) {
    return err == kErrPastEnd ? MgErr{kErrEOF} : err;
}

size_t SavedElementSize(const TDImpPtr& element, const FlatForm& form) {
    if (PlainNumberWidth(element)) return element.DataSize();
    if (!element.IsFixedSize()) return 0;
    QXDataWriter writer(static_cast<OutputBuf*>(nullptr), form.version,
                        form.order);  // extended numbers: 10 or 16 bytes
    return element.FlatDataSize(writer, nullptr);
}

ElementReader::ElementReader(File file, const TDImpPtr& element, const FlatForm& form)
    : m_file(file), m_element(element), m_form(form), m_width(PlainNumberWidth(element)), m_size(element.DataSize()) {
    if (m_width) return;
    if (BytesLeftInFile(file) != kUnknownFileSize) m_savedSize = SavedElementSize(element, form);
    m_in.emplace(file);
    m_reader.emplace(&*m_in, form.version, form.context, form.order, QXDataReader::kFromFile);
}

bool ElementReader::ReadValues(uint8_t* place, size_t count) {
    m_element.ReadData(*m_reader, place, count, &m_error);
    if (!m_error) m_error = m_reader->Status();
    m_error = AsFileError(m_error);
    return !m_error;
}

size_t ElementReader::Read(uint8_t* place, size_t count) {
    if (m_error || !count) return 0;
    if (m_width) {
        size_t got;
        m_error = ReadFromFile(m_file, place, count * m_size, &got);
        const size_t whole = got / m_size;
        std::memset(place + whole * m_size, 0, got - whole * m_size);
        if (m_form.order->IsSwapping()) m_form.order->CopyRun(place, place, whole * m_size / m_width, m_width);
        return whole;
    }
    size_t done = 0;
    const size_t there =
        m_savedSize ? static_cast<size_t>(std::min<uint64_t>(count, m_in->BytesLeft() / m_savedSize)) : 0;
    if (there && ReadValues(place, there)) done = there;
    while (!m_error && done < count && ReadValues(place + done * m_size, 1)) done++;
    return done;
}

void RectangularizeArray(int32_t* dims, int32_t nDims, size_t got) {
    size_t inner = 1;
    int32_t i = got ? nDims - 1 : -1;
    for (; i > 0 && inner * dims[i] < got; i--) inner *= dims[i];
    if (got)
        dims[i] = static_cast<int32_t>((got + inner - 1) / inner);
    else
        i = nDims;
    while (i-- > 0) dims[i] = got ? 1 : 0;
}

MgErr ReadArrayOfElements(File file, const TDImpPtr& element, const int32_t* dims, int32_t nDims, const TDImpPtr& type,
                          void* data, const FlatForm& form, RecordSource* records) {
    const char* wrong = nullptr;
    if (element.IsArrayOrSubArray())
        wrong = "tdrElt cannot be of array type";
    else if (!dims)
        wrong = "NULL pointer passed in parameter 'dims'";
    else if (nDims <= 0)
        wrong = "nDims cannot be <= 0";
    if (wrong) DbgMsg(kDWarn) << wrong;
    if (wrong || !element || !data || ArrayNumDims(type) != nDims) return kErrBadArg;
    for (int32_t i = 0; i < nDims; i++)
        if (dims[i] < (nDims == 1 ? -1 : 1)) return kErrBadArg;

    std::vector<int32_t> sizes(dims, dims + nDims);
    const TDImpPtr plain = HasAnySize(type) ? type : MakeArrayTD(static_cast<uint32_t>(nDims), element);
    return FillPlainly(plain, type, data, [&](void* value) {
        GrowingArray array(plain, nDims, static_cast<UHandle*>(value));
        return ReadArray(file, element, sizes.data(), nDims, form, array, records);
    });
}
