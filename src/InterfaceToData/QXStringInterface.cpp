// Interfaces of strings. Their blocks grow when necessary, and never shrink.
#include <cstring>
#include <memory>

#include "InterfaceToData/QXDataImpl.h"
#include "InterfaceToData/QXTypeDescriptorImpl.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"

namespace {

constexpr uint64_t kMostBytes = 0x7FFFFFFB;  // with its count, a string stays below 2 GB
const QXDataKind kString{IID_IQXString, IID_IQXString,
                         "CQXLStrString::CQXLStrString(IQXStringTypeDescriptor*, std::string*) : NULL typeDesc"};

class CQXLStrString final : public CQXDataImpl<IQXString, IQXStringTypeDescriptor, LStrHandle> {
public:
    CQXLStrString(IQXStringTypeDescriptor* type, LStrHandle* data) : CQXDataImpl(kString, type, data) {}
    CQXLStrString(IQXStringTypeDescriptor* type, LStrHandle value) : CQXDataImpl(kString, type, value, true) {}

    MgErr GetData(const uint8_t** bytes, uint64_t* length) override {
        if (!bytes || !length) return kErrBadArg;
        *bytes = Text() ? (*Text())->str : nullptr;
        *length = Count();
        return kErrNone;
    }
    MgErr GetCString(const char** text) override {
        if (!text) return kErrBadArg;
        *text = nullptr;
        if (!Count()) return kErrNone;
        if (const MgErr err = Grow(Count() + 1)) return err;
        (*Text())->str[Count()] = 0;
        *text = reinterpret_cast<const char*>((*Text())->str);
        return kErrNone;
    }

    MgErr SetData(const uint8_t* bytes, uint64_t length) override {
        return Splice(0, Count(), bytes, bytes ? length : 0);
    }
    MgErr Append(const uint8_t* bytes, uint64_t length) override {
        const uint64_t count = Count(), capacity = Capacity();
        const uint64_t room = capacity < kMostBytes ? capacity : kMostBytes;
        if (!bytes || length > room || count > room - length) return Splice(count, 0, bytes, bytes ? length : 0);
        if (!length) return kErrNone;
        LStr* text = *Text();  // there is room: the text won't move
        std::memmove(text->str + count, bytes, length);
        text->cnt = static_cast<int32_t>(count + length);
        return kErrNone;
    }
    MgErr Insert(uint64_t offset, const uint8_t* bytes, uint64_t length) override {
        return bytes && length && offset <= Count() ? Splice(offset, 0, bytes, length) : MgErr{kErrBadArg};
    }
    MgErr Replace(uint64_t offset, const uint8_t* bytes, int64_t length) override {
        if (!bytes || length < 1 || length > INT32_MAX || offset >= Count()) return kErrBadArg;
        std::memmove((*Text())->str + offset, bytes, Within(offset, static_cast<uint64_t>(length)));
        return kErrNone;
    }
    MgErr Delete(uint64_t offset, int64_t length) override {
        if (length < 1 || length > INT32_MAX || offset >= Count()) return kErrBadArg;
        return Splice(offset, Within(offset, static_cast<uint64_t>(length)), nullptr, 0);
    }
    MgErr Clear() override { return Splice(0, Count(), nullptr, 0); }

    MgErr SetString(IQXString* source) override {
        return WithData(source, [this](const uint8_t* bytes, uint64_t length) { return SetData(bytes, length); });
    }
    MgErr AppendString(IQXString* source) override {
        return WithData(source, [this](const uint8_t* bytes, uint64_t length) { return Append(bytes, length); });
    }
    MgErr InsertString(uint64_t offset, IQXString* source) override {
        return WithData(source,
                        [=, this](const uint8_t* bytes, uint64_t length) { return Insert(offset, bytes, length); });
    }
    MgErr ReplaceString(uint64_t offset, IQXString* source) override {
        return WithData(source, [=, this](const uint8_t* bytes, uint64_t length) {
            return Replace(offset, bytes, static_cast<int64_t>(length));
        });
    }

    MgErr GetCapacity(uint64_t* capacity) override {
        if (!capacity) return kErrBadArg;
        *capacity = Capacity();
        return kErrNone;
    }
    MgErr Reserve(uint64_t capacity) override { return capacity <= kMostBytes ? Grow(capacity) : MgErr{kErrBadArg}; }
    int32_t IsEmpty() override { return !Count(); }
    MgErr GetLength(uint64_t* length) override {
        if (!length) return kErrBadArg;
        *length = Count();
        return kErrNone;
    }
    MgErr GetByte(uint64_t index, uint8_t* byte) override {
        if (!byte || index >= Count()) return kErrBadArg;
        *byte = (*Text())->str[index];
        return kErrNone;
    }

    MgErr GetSubString(uint64_t offset, uint64_t length, IQXString** out) override {
        if (!out || offset >= Count() || length > INT32_MAX) return kErrBadArg;
        const uint8_t* bytes = (*Text())->str + offset;
        const uint64_t count = Within(offset, length);
        if (*out) return (*out)->SetData(bytes, count);
        InterfaceRef<IQXString> part(new (std::nothrow) CQXLStrString(m_type.Get(), LStrHandle{}));
        if (!part) return kErrNoMemory;
        if (const MgErr err = part->SetData(bytes, count)) return err;
        *out = part.Detach();
        return kErrNone;
    }

    ~CQXLStrString() override {
        if (m_ownsData) DSDisposeHandleVar(reinterpret_cast<UHandle*>(m_data));
    }
    void* GetInternalDataPtr(bool releaseOwnership) override { return DataPtr(releaseOwnership); }

private:
    LStrHandle Text() const { return m_data ? *m_data : nullptr; }
    uint64_t Count() const { return Text() ? static_cast<uint64_t>((*Text())->cnt) : 0; }
    uint64_t Capacity() const {
        return Text() ? static_cast<uint64_t>(DSGetHandleSize(reinterpret_cast<UHandle>(Text()))) - 4 : 0;
    }
    uint64_t Within(uint64_t offset, uint64_t length) const {
        return length < Count() - offset ? length : Count() - offset;
    }

    // Makes room for so many bytes. The string keeps its length.
    MgErr Grow(uint64_t capacity) {
        if (capacity <= Capacity()) return kErrNone;
        if (!m_data) return kErrBadArg;
        const bool made = !Text();
        if (const MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(m_data), capacity + 4)) return err;
        if (made) (*Text())->cnt = 0;
        return kErrNone;
    }

    // Replaces a range of the string by other bytes. On an error nothing has changed.
    MgErr Splice(uint64_t offset, uint64_t removed, const uint8_t* bytes, uint64_t length) {
        const uint64_t before = Count(), kept = before - removed;
        if (length > kMostBytes - kept) return kErrBadArg;
        std::unique_ptr<uint8_t[]> copy;  // needed when the new bytes lie in this string, which moves
        if (length && before && bytes >= (*Text())->str && bytes < (*Text())->str + before) {
            copy.reset(new (std::nothrow) uint8_t[length]);
            if (!copy) return kErrNoMemory;
            std::memcpy(copy.get(), bytes, length);
            bytes = copy.get();
        }
        if (const MgErr err = Grow(kept + length)) return err;
        if (!Text()) return kErrNone;
        uint8_t* place = (*Text())->str + offset;
        std::memmove(place + length, place + removed, before - offset - removed);
        if (length) std::memcpy(place, bytes, length);
        (*Text())->cnt = static_cast<int32_t>(kept + length);
        return kErrNone;
    }

    template <class Use>
    static MgErr WithData(IQXString* source, Use use) {
        if (!source) return kErrBadArg;
        const uint8_t* bytes;
        uint64_t length;
        const MgErr err = source->GetData(&bytes, &length);
        return err ? err : use(bytes, length);
    }
};

}  // namespace

MgErr QXStringInterfaceFactory(IQXStringTypeDescriptor* type, LStrHandle* data, bool makeCopy, bool ownsData,
                               IQXString** out) {
    if (!out || !data) return kErrBadArg;
    *out = nullptr;
    if (!makeCopy && !ownsData) return AnswerNew<IQXString>(new (std::nothrow) CQXLStrString(type, data), out);
    if (!ownsData) DbgMsg(kDWarnInternal) << "QXStringInterfaceFactory : Invalid to makeCopy and !interfaceOwnsData";
    AutoDSHandle<LStrHandle> copy;
    if (makeCopy)
        if (const MgErr err = DSCopyHandle(copy.UVar(), reinterpret_cast<UHandle>(*data))) return err;
    const MgErr err = AnswerNew<IQXString>(new (std::nothrow) CQXLStrString(type, makeCopy ? copy.Get() : *data), out);
    if (!err) copy.Release();
    return err;
}

MgErr NewNameString(const void* bytes, size_t length, IQXString** out) {
    LStrHandle empty = nullptr;
    IQXData* data = nullptr;
    if (const MgErr err = QXDataInterfaceFactoryFromTDR(GetStringTDR(), &empty, kTakeOver, true, &data)) return err;
    InterfaceRef<IQXString> name(static_cast<IQXString*>(data));
    if (const MgErr err = name->SetData(static_cast<const uint8_t*>(bytes), length)) return err;
    *out = name.Detach();
    return kErrNone;
}
