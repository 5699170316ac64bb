#include "PythonSupport/PythonTypes.h"

#include <cstring>
#include <string>
#include <vector>

#include "execsupp/TextResults.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataManager.h"

namespace {

using MakeProc = PythonTypeHandle* (*PythonFunctions::*)(PythonTypeContext*);
constexpr struct {
    uint16_t code;
    MakeProc make;
} kPlainTypes[] = {
    {kTCInt8, &PythonFunctions::CreateInt8Type},          {kTCInt16, &PythonFunctions::CreateInt16Type},
    {kTCInt32, &PythonFunctions::CreateInt32Type},        {kTCInt64, &PythonFunctions::CreateInt64Type},
    {kTCUInt8, &PythonFunctions::CreateUInt8Type},        {kTCUInt16, &PythonFunctions::CreateUInt16Type},
    {kTCUInt32, &PythonFunctions::CreateUInt32Type},      {kTCUInt64, &PythonFunctions::CreateUInt64Type},
    {kTCEnumUInt8, &PythonFunctions::CreateUInt8Type},    {kTCEnumUInt16, &PythonFunctions::CreateUInt16Type},
    {kTCEnumUInt32, &PythonFunctions::CreateUInt32Type},  {kTCFloat32, &PythonFunctions::CreateFloatType},
    {kTCUnitFloat32, &PythonFunctions::CreateFloatType},  {kTCFloat64, &PythonFunctions::CreateDoubleType},
    {kTCUnitFloat64, &PythonFunctions::CreateDoubleType}, {kTCBoolean, &PythonFunctions::CreateBool8Type},
    {kTCString, &PythonFunctions::CreateStringType},
};

// Strings may hold any bytes: invalid parts become a replacement character.
std::string UTF8Of(std::string_view text) {
    std::wstring wide;
    SystemToWString(text, &wide);
    return WStringToUTF8(wide);
}

// Callbacks. They get arrays and strings as the addresses of their handles.

bool Yes() {
    return true;
}

bool IsASCII(std::string_view text) {
    return ValidateUTF8(text.data(), text.size()) == kPlainASCII;
}
void CopyUTF8StringToQXString(LStrHandle* text, const char* utf8, uint32_t length) {
    if (!text) {
        DbgMsg(kDWarn) << "CopyUTF8StringToQXString: Expected a non-NULL string handle pointer!";
        return;
    }
    while (length && utf8 && !utf8[length - 1]) length--;  // the length may include the NUL at the end
    const std::string_view given(utf8, utf8 ? length : 0);
    if (IsASCII(given)) {
        SetText(text, given);
        return;
    }
    std::string own;
    WStringToStdString(ReadUTF8(given), &own);  // characters that the encoding lacks become question marks
    SetText(text, own);
}
uint32_t GetQXStringUTF8Length(const LStrHandle* text) {
    if (!text) {
        DbgMsg(kDWarn) << "GetQXStringUTF8Length: Expected a non-NULL string handle pointer!";
        return 0;
    }
    const std::string_view own = TextOf(*text);
    return static_cast<uint32_t>(IsASCII(own) ? own.size() : UTF8Of(own).size());
}
void CopyQXStringToUTF8String(const LStrHandle* text, char* utf8) {
    if (!text || !utf8) {
        DbgMsg(kDWarn) << "CopyQXStringToUTF8String: Expected a non-NULL string handle pointer!";
        return;
    }
    const std::string_view own = TextOf(*text);
    if (own.empty()) return;
    if (IsASCII(own)) {
        std::memcpy(utf8, own.data(), own.size());
    } else {
        const std::string converted = UTF8Of(own);
        std::memcpy(utf8, converted.data(), converted.size());
    }
}

bool IsArray(const PythonTypeContext* context) {
    if (context->type.IsArray()) return true;
    DbgMsg(kDWarn) << "Expected to get a TDArray but got something else";
    return false;
}
const int32_t* SizesOf(UHandle array) {
    return reinterpret_cast<const int32_t*>(*array);
}

void GetArraySizes(const void* array, const PythonTypeContext* context, uint32_t* sizes) {
    if (!IsArray(context)) return;
    const auto handle = *static_cast<const UHandle*>(array);
    const size_t bytes = context->type.NumDims() * sizeof *sizes;
    if (handle)
        std::memcpy(sizes, SizesOf(handle), bytes);
    else
        std::memset(sizes, 0, bytes);
}
void* GetArrayData(const void* array, const PythonTypeContext* context) {
    return IsArray(context) ? ArrayElts(context->type, *static_cast<const UHandle*>(array)) : nullptr;
}
void* GetArrayElement(const void* array, const uint32_t* indices, const PythonTypeContext* context) {
    if (!IsArray(context)) return nullptr;
    const auto handle = *static_cast<const UHandle*>(array);
    if (!handle) return nullptr;
    size_t place = 0;
    for (uint32_t i = 0; i < context->type.NumDims(); i++) {
        const auto size = static_cast<uint32_t>(SizesOf(handle)[i]);
        if (indices[i] >= size) return nullptr;
        place = place * size + indices[i];
    }
    return ArrayElts(context->type, handle) + place * GetEltTDRFromContainer(context->type).DataSize();
}
void* GetClusterElement(void* cluster, uint32_t index, const PythonTypeContext* context) {
    if (context->type.IsCluster() && index < context->type.NumElts())
        return static_cast<uint8_t*>(cluster) + context->type.EltOffset(index);
    DbgMsg(kDWarn) << "Expected to get a TDCluster but got something else";
    return nullptr;
}

void ResizeArray(void* array, const uint32_t* sizes, const PythonTypeContext* context) {
    if (!IsArray(context)) return;
    const TDImpPtr& type = context->type;
    const auto& td = static_cast<const TDArrayBaseImp&>(*type);
    const std::vector<int32_t> wanted(sizes, sizes + td.NumDims());
    auto* const handle = static_cast<UHandle*>(array);
    size_t count;
    if (!td.CountElts(wanted.data(), &count) || SetArraySizeFromTDPtr(type, handle, count)) {
        *context->isOutOfMemory = true;
        type.ResetToDefaultData(array);  // empty
        return;
    }
    if (*handle) std::memcpy(**handle, wanted.data(), wanted.size() * sizeof wanted[0]);
}

}  // namespace

PythonSerializerScope::PythonSerializerScope() : m_serializer(Python().CreateSerializationDeserializationInterface()) {
    const PythonFunctions& python = Python();
    python.SetAreArrayElementsContiguous(m_serializer, Yes);
    python.SetAreArrayElementsRowMajor(m_serializer, Yes);
    python.SetCopyFromUTF8String(m_serializer, CopyUTF8StringToQXString);
    python.SetCopyToUTF8String(m_serializer, CopyQXStringToUTF8String);
    python.SetGetStringUTF8Length(m_serializer, GetQXStringUTF8Length);
    python.SetGetArraySizes(m_serializer, GetArraySizes);
    python.SetGetArrayDataPtr(m_serializer, GetArrayData);
    python.SetGetArrayElement(m_serializer, GetArrayElement);
    python.SetGetClusterElement(m_serializer, GetClusterElement);
    python.SetResizeArray(m_serializer, ResizeArray);
}

PythonType::PythonType(const TDImpPtr& type, PythonTypeOptions options) : m_options(options) {
    // Inside of other types refnums are values of 4 bytes, which the library does not know.
    m_type = type.IsPythonObjectRefnum() ? Python().CreatePythonObjectType(NewContext(type)) : Make(type);
}
PythonType::~PythonType() {
    if (m_type) Python().DestroyZDPythonType(m_type);
}
PythonTypeContext* PythonType::NewContext(const TDImpPtr& type) {
    return &m_contexts.emplace_back(PythonTypeContext{type, &m_isOutOfMemory});
}

PythonTypeHandle* PythonType::Make(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode();
    for (const auto& plain : kPlainTypes)
        if (plain.code == code) return (Python().*plain.make)(NewContext(type));
    if (type.IsArray()) return MakeArray(type);
    if (type.IsCluster()) return MakeCluster(type);
    if (!type.IsRefnum()) DbgMsg(kDWarn) << "Unexpected type";
    return nullptr;
}
PythonTypeHandle* PythonType::MakeArray(const TDImpPtr& type) {
    PythonTypeContext* const context = NewContext(type);
    PythonTypeHandle* const element = Make(GetEltTDRFromContainer(type));
    PythonTypeHandle* const array = Python().CreateArrayType(element, type.NumDims(), context);
    Python().SetMarshallToNumpyAttribute(array, m_options.numpy);
    return array;
}
PythonTypeHandle* PythonType::MakeCluster(const TDImpPtr& type) {
    PythonTypeContext* const context = NewContext(type);
    std::vector<PythonTypeHandle*> elements;
    std::vector<std::string> names;
    for (uint32_t i = 0; i < type.NumElts(); i++) {
        elements.push_back(Make(GetEltTDR(type, i)));
        if (m_options.named) names.push_back(UTF8Of(PStrToStdString(GetEltTDR(type, i).GetName())));
    }
    const auto count = static_cast<uint32_t>(elements.size());
    if (!m_options.named) return Python().CreateClusterType(elements.data(), count, context);
    std::vector<const char*> fields;
    for (const std::string& name : names) fields.push_back(name.c_str());
    return Python().CreateClusterTypeWithNamedFields(
        elements.data(), count, UTF8Of(PStrToStdString(type.GetName())).c_str(), fields.data(), context);
}
