// Values written to files in their saved form, and read from them.
#include "execsupp/FileBinary.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "InterfaceToData/ArrayInterface.h"
#include "execsupp/FileElements.h"
#include "execsupp/FileText.h"
#include "execsupp/WriteBuffer.h"
#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "objmgr/Sessions.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataManager.h"
#include "typedesc/DSTM.h"

namespace {

constexpr uint32_t kVersion4 = 0x04008000;
constexpr size_t kPiece = 1 << 18;
constexpr size_t kSizeBytes = sizeof(int32_t);  // the size of a string's length and of each array size

bool IsPlainArray(const TDImpPtr& type) {
    return type.IsArray() && PlainNumberWidth(GetEltTDRFromContainer(type));
}

// Collects the errors of one routine's writes. For a file without buffers they depend on the size of the write that
// failed. Small pieces are written together: who follows the file meanwhile finds a text with its size, or neither.
class Writer {
public:
    Writer(OpenFile& file, MagicCookie refnum) : m_file(file), m_refnum(refnum), m_start(file.Position()) {}
    bool Write(const void* bytes, size_t count) {
        if (count > sizeof m_held - m_heldSize) WriteHeld();
        if (count > sizeof m_held) return WriteOut(bytes, count);
        std::memcpy(m_held + m_heldSize, bytes, count);
        m_heldSize += count;
        return !m_error;
    }
    void Fail(MgErr err) {
        if (!m_error) m_error = err;
    }
    MgErr Finish() {
        WriteHeld();
        return m_error = m_file.Written(m_error, m_start);
    }

private:
    void WriteHeld() { WriteOut(m_held, std::exchange(m_heldSize, 0)); }
    bool WriteOut(const void* bytes, size_t count) {
        if (!m_error)
            m_error =
                UnbufferedIOError(WriteToFile(m_file.Get(), bytes, count), m_refnum, static_cast<int64_t>(count), true);
        return !m_error;
    }

    OpenFile& m_file;
    const MagicCookie m_refnum;
    const uint64_t m_start;
    MgErr m_error = kErrNone;
    uint8_t m_held[8192];
    size_t m_heldSize = 0;
};

void WriteText(Writer& out, const TDImpPtr& type, const void* data, bool sizes, const Endianizer* order) {
    const uint8_t* text = nullptr;
    int32_t length = 0;
    if (type.IsSubString()) {
        const auto& view = *static_cast<const SubStringRec*>(data);
        if (view.stride != 1) DbgMsg(kDWarn) << "substring has stride==" << view.stride << "?";
        text = view.data;
        length = view.length;
    } else if (const LStrHandle handle = *static_cast<const LStrHandle*>(data)) {
        text = (*handle)->str;
        length = std::max((*handle)->cnt, 0);
    }
    uint8_t size[kSizeBytes];
    order->Copy32Out(&length, size);
    if (sizes) out.Write(size, sizeof size);
    if (length > 0) out.Write(text, static_cast<size_t>(length));
}

// Writes numbers straight from the array's memory, or in pieces whose bytes are put in order.
void WriteNumbers(Writer& out, const TDImpPtr& type, UHandle array, bool sizes, const Endianizer* order) {
    const uint32_t nDims = type.NumDims();
    for (uint32_t i = 0; sizes && i < nDims; i++) {
        const int32_t size = array ? reinterpret_cast<int32_t*>(*array)[i] : 0;
        uint8_t bytes[kSizeBytes];
        order->Copy32Out(&size, bytes);
        out.Write(bytes, sizeof bytes);
    }
    if (!array) return;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const size_t width = PlainNumberWidth(element);
    const auto count =
        static_cast<size_t>(NArrayElts(static_cast<int32_t>(nDims), reinterpret_cast<int32_t*>(*array), nullptr));
    const size_t size = count * element.DataSize();
    const uint8_t* from = ArrayElts(type, array);
    if (!order->IsSwapping() || width == 1) {
        out.Write(from, size);
        return;
    }
    WriteBuffer buffer;
    uint8_t* const piece = buffer.Reserve(std::min(size, kPiece));
    if (!piece) return out.Fail(kErrNoMemory);
    for (size_t done = 0; done < size; done += kPiece) {
        const size_t step = std::min(size - done, kPiece);
        order->CopyRun(from + done, piece, step / width, width);
        if (!out.Write(piece, step)) return;
    }
}

void WriteNumber(Writer& out, const void* data, size_t size, size_t width, const Endianizer* order) {
    uint8_t stored[16];
    order->CopyRun(data, stored, size / width, width);
    out.Write(stored, size);
}

MgErr WriteFlattened(Writer& out, const TDImpPtr& type, const void* data, bool sizes, const FlatForm& form) {
    const OneSaving saving;
    const size_t size = GetQXDataManager()->GetFlatDataSize(type, data, form.version);
    WriteBuffer buffer;
    uint8_t* const bytes = buffer.Reserve(size);
    MgErr err = kErrNoMemory;
    uint8_t* const end = bytes ? FlattenDataToBuffer(bytes, size, type, data, form, &err) : nullptr;
    if (!end) return err;
    const size_t written = static_cast<size_t>(end - bytes);
    const size_t dropped = !sizes && type.IsArrayOrSubArray() ? std::min(written, kSizeBytes * type.NumDims()) : 0;
    if (written > dropped) out.Write(bytes + dropped, written - dropped);
    return kErrNone;
}

// ---- Reading

// The count of a read: a number, or a cluster of one for each dimension.
int32_t ClusterEltCount(const TDImpPtr& type) {
    return type.IsCluster() ? static_cast<int32_t>(type.NumElts()) : 1;
}

MgErr ReadOne(File file, const TDImpPtr& type, void* data, const FlatForm& form) {
    ElementReader reader(file, type, form);
    reader.Read(static_cast<uint8_t*>(data), 1);
    return reader.Error();
}

// Reads element after element into a view with gaps. Answers how many were read.
size_t ReadIntoView(ElementReader& reader, uint8_t* data, const SubArrayDim* dims, uint32_t nDims) {
    if (!nDims) return reader.Read(data, 1);
    size_t got = 0;
    for (int64_t i = 0; i < dims->size && !reader.Error(); i++)
        got += ReadIntoView(reader, data + i * dims->stride, dims + 1, nDims - 1);
    return got;
}

MgErr ReadInPlace(File file, const TDImpPtr& type, void* data, const FlatForm& form, int32_t* count) {
    if (!type.IsArrayOrSubArray()) {
        const MgErr err = ReadOne(file, type, data, form);
        *count = !err;
        return err;
    }
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const auto nDims = static_cast<int32_t>(type.NumDims());
    ElementReader reader(file, element, form);
    size_t got;
    if (type.IsSubArray()) {
        const auto* view = static_cast<const SliceRec*>(data);
        if (!view->data) return kErrNone;
        got = IsContiguousSubArray(view->dims, nDims, element.DataSize())
                  ? reader.Read(view->data, static_cast<size_t>(NSubArrayElts(nDims, view->dims, nullptr)))
                  : ReadIntoView(reader, view->data, view->dims, static_cast<uint32_t>(nDims));
    } else {
        auto* handle = static_cast<UHandle*>(data);
        if (type.IsArrayInterface()) {
            IUnknown* const held = *static_cast<IUnknown**>(data);
            if (!held) return kErrNone;
            if (FindArrayHandle(held, &handle) < 0) return kErrGeneric;
        }
        const UHandle array = *handle;
        if (!array) return kErrNone;
        got = reader.Read(ArrayElts(type, array),
                          static_cast<size_t>(NArrayElts(nDims, reinterpret_cast<int32_t*>(*array), nullptr)));
    }
    *count = static_cast<int32_t>(got);
    return reader.Error();
}

}  // namespace

MgErr WriteBinaryToByteStream(MagicCookie refnum, bool sizes, const void* data, const TDImpPtr& type,
                              const FlatForm& form) {
    OpenFile file(refnum);
    if (!file || !data || !type) return kErrBadArg;
    Writer out(file, refnum);
    if (type.IsStringOrSubString())
        WriteText(out, type, data, sizes, form.order);
    else if (const uint32_t width = PlainNumberWidth(type))
        WriteNumber(out, data, type.DataSize(), width, form.order);
    else if (IsPlainArray(type))
        WriteNumbers(out, type, *static_cast<const UHandle*>(data), sizes, form.order);
    else if (const MgErr err = WriteFlattened(out, type, data, sizes, form))
        return err;
    return out.Finish();
}

MgErr FPWriteBinary(uint64_t file, int32_t isPath, const void* data, const DSTM* types, uint32_t index,
                    MagicCookie* refnum, uint32_t options, uint16_t byteOrder) {
    const TDImpPtr& type = TypeAt(types, static_cast<int32_t>(index));
    const FlatForm form = {options & kWriteOldLayout ? kVersion4 : kRunningVersion, EndianizerForByteOrder(byteOrder)};
    FileArgument target(file, isPath, kFileReplaceOrCreate, kOpenReadWrite, refnum);
    if (target.Error()) return target.Error();
    return target.Finish(WriteBinaryToByteStream(target.Refnum(), options & kWriteSizes, data, type, form));
}

MgErr FPReadBinary(uint64_t file, int32_t isPath, MagicCookie* refnum, const int32_t* count, void* data,
                   const DSTM* types, int32_t countIndex, int32_t elementIndex, uint32_t index, uint16_t byteOrder,
                   uint32_t options, const void* dataSpace) {
    const TDImpPtr &type = TypeAt(types, static_cast<int32_t>(index)), &element = TypeAt(types, elementIndex);
    if (!data || !type) return kErrBadArg;
    if (countIndex < 0) count = nullptr;
    const int32_t nDims = ClusterEltCount(TypeAt(types, countIndex));
    const auto read = [&](const OpenFile& open) -> MgErr {
        if (!open) return kErrBadArg;
        const FlatForm form = {options & kReadOldLayout ? kVersion4 : kRunningVersion,
                               EndianizerForByteOrder(byteOrder), DataSpaceContext(dataSpace)};
        if (!element) return ReadTextValue(open.Get(), count ? *count : -1, nullptr, type, data);
        if (!count) return ReadOne(open.Get(), type, data, form);
        return ReadArrayOfElements(open.Get(), element, count, nDims, type, data, form);
    };
    const bool all = count ? nDims == 1 && *count == -1 : !element;
    MgErr err = count && *count < -1 ? MgErr{kErrBadArg} : MgErr{kErrNone};
    if (!err) {
        FileArgument source(file, isPath, kFileOpen, kOpenReadOnly, refnum);
        err = source.Error();
        if (!err) err = TryMgErr([&] { return read(OpenFile(source.Refnum())); });
        err = source.Finish(err);
    } else if (refnum) {
        *refnum = isPath ? 0 : static_cast<MagicCookie>(file);
    }
    if (err && err != kErrEOF) EmptyUnreadData(type, data);
    return err == kErrEOF && all ? MgErr{kErrNone} : err;
}

MgErr FPReadBinaryInPlace(MagicCookie refnum, void* data, const DSTM* types, int32_t index, uint16_t byteOrder,
                          int32_t* count, const void* dataSpace) {
    int32_t got = 0;
    const OpenFile file(refnum);
    const TDImpPtr& type = TypeAt(types, index);
    const FlatForm form = {kRunningVersion, EndianizerForByteOrder(byteOrder), DataSpaceContext(dataSpace)};
    const MgErr err = file && type && data ? TryMgErr([&] { return ReadInPlace(file.Get(), type, data, form, &got); })
                                           : MgErr{kErrBadArg};
    if (count) *count = got;
    return err;
}
