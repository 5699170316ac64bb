#include "tdcore/TDSubString.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

const SubStringRec& View(const void* data) { return *static_cast<const SubStringRec*>(data); }

template <class T>
TDImpPtr MakeLike(const TDImpPtr& source) {
    if (!source.IsStringBase()) return {};
    T* type = new (std::nothrow) T(source->NameAttr(), source->TypedefAttr(), StringKind(source));
    if (type) type->SetFlags(source->Flags());
    return TDImpPtr(type);
}

}  // namespace

TDImpPtr TDSubStringImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDSubStringImp); }
TD_ACCEPT(TDSubStringImp, SubString)
void TDSubStringImp::Dump(const char* prefix) const { DumpStringKind(*this, prefix, "substring"); }
uint32_t TDSubStringImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    return CompareStringTypes(*this, other, options);
}

uint32_t TDSubStringImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return layout ? GetSubStringRecTDR().DataSize(layout) : uint32_t{sizeof(SubStringRec)};
}
uint32_t TDSubStringImp::Alignment(const ITargetPlatformAlignment* layout) const {
    return layout ? layout->GetPointerSize() : sizeof(void*);
}

uint32_t TDSubStringImp::VerifyData(const void* data) const {
    const SubStringRec& view = View(data);
    if (view.length > 0 ? view.data && view.stride == 1 : !view.length && (view.stride == 0 || view.stride == 1))
        return 0;
    return LogDataProblem(*this, kBadBlock, data);
}

MgErr TDSubStringImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    return initialised || !clear ? MgErr{kErrNone} : ResetToDefaultData(data);
}
MgErr TDSubStringImp::ResetToDefaultData(void* data) const {
    std::memset(data, 0, sizeof(SubStringRec));
    return kErrNone;
}

size_t TDSubStringImp::FlatDataSize(QXDataWriter&, const void* data) const {
    if (data) return static_cast<size_t>(std::max(View(data).length, 0)) + 4;
    return IsFixedLength() ? LengthLimit() + 4 : 0;
}

size_t TDSubStringImp::ReadData(QXDataReader& reader, void*, size_t, MgErr* status) const {
    DbgMsg(kDWarn) << "ReadData does not handle subStrings!";
    reader.SetStatus(kErrBadArg);
    *status = kErrBadArg;
    return 0;
}

// Writes the same form as for strings, so that it can be read as one.
size_t TDSubStringImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const auto* views = static_cast<const SubStringRec*>(data);
    const size_t start = writer.BytesWritten();
    for (size_t i = 0; i < count && !writer.Status(); i++) {
        const SubStringRec view = views ? views[i] : SubStringRec{nullptr, 0, 1};
        if (view.length < 0) {
            writer.SetStatus(kErrBadArg);
            break;
        }
        writer.WriteInt32(view.length);
        if (view.stride == 1 || view.length < 2) {
            writer.WriteBytes(view.data, static_cast<size_t>(view.length));
            continue;
        }
        DbgMsg(kDWarn) << "QXDataWriter::WriteData : substring stride == " << view.stride << "?";
        for (int32_t at = 0; at < view.length; at++) writer.WriteUInt8(view.data[at * view.stride]);
    }
    *status = writer.Status();
    return writer.BytesWritten() - start;
}

MgErr TDSubStringImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    std::memmove(destination, source, sizeof(SubStringRec));
    return kErrNone;
}

MgErr TDSubStringImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                          uint32_t) const {
    const SubStringRec view = View(source);
    const int32_t strlen = ::StringKind(destinationType);
    if (destinationType.IsSubString()) {
        auto& copy = *static_cast<SubStringRec*>(destination);
        copy = view;
        // A view never goes beyond the bytes from which it was made, whatever length its type has.
        if (strlen != kVariable) copy.length = std::min(view.length, strlen & INT32_MAX);
        return kErrNone;
    }
    auto* text = static_cast<LStrHandle*>(destination);
    if (destinationType.IsTag()) return CopySString(&view, text);
    if (!destinationType.IsString()) {
        DbgMsg(kDWarn) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%04x", destinationType.TypeCode()) << ", tcSrc="
                       << DbgFmtNum("0x%04x", TypeCode());
        return kErrBadArg;
    }
    return strlen == kVariable ? CopySString(&view, text) : CopySBndFixString(&view, text, strlen);
}

void RegisterSubStringFactory() {
    static TDSimpleFactory<TDSubStringImp> factory;
    RegisterTypeFactory(kTCSubString, &factory);
}

const TDImpPtr& GetSubStringTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeSubStringTDWithName(nullptr); });
}

const TDImpPtr& GetSubStringRecTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        return (MakeClusterTD("SubStringRec")
                << MakePtrTD("dataPtr") << MakeNumericTD(kTCInt32, "length") << MakePtrTD("stride"))
            .Canonical();
    });
}

TDImpPtr MakeSubStringTDWithName(const char* name, int32_t strlen) {
    const TDImpPtr type(new (std::nothrow) TDSubStringImp(strlen));
    if (type && name && *name) type.SetName(name);
    return type.Canonical();
}

TDImpPtr MakeSubStringLike(const TDImpPtr& string) { return MakeLike<TDSubStringImp>(string); }
TDImpPtr MakeStringLike(const TDImpPtr& subString) { return MakeLike<TDStringImp>(subString); }
