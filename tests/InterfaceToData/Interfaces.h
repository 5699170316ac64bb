// Interfaces of values for tests.
#pragma once
#include <cstring>
#include <string>
#include <vector>

#include "InterfaceToData/IQXTypeDescriptor.h"
#include "InterfaceToData/QXDataInterface.h"
#include "tdcore/TDArray.h"
#include "wuq_shared/InterfaceRef.h"

// The result is cast without QueryInterface, so the caller has to name an interface that fits the
// type. The returned reference takes over the one from the factory and adds none. Under kRefer the
// object works on the caller's memory, which must therefore outlive it.
template <class Interface = IQXData>
InterfaceRef<Interface> NewInterface(const TDImpPtr& type, void* data, uint32_t mode = kRefer, bool resizable = true) {
    IQXData* object = nullptr;
    EXPECT_EQ(0, QXDataInterfaceFactoryFromTDR(type, data, mode, resizable, &object));
    return InterfaceRef<Interface>(static_cast<Interface*>(object));
}
template <class Interface = IQXTypeDescriptor>
InterfaceRef<Interface> NewTypeInterface(const TDImpPtr& type) {
    IQXTypeDescriptor* object = nullptr;
    EXPECT_EQ(0, QXTypeDescInterfaceFactory(type, &object));
    return InterfaceRef<Interface>(static_cast<Interface*>(object));
}

// The length is passed on explicitly, so zero bytes inside a text survive.
inline std::string StrOf(IQXString* string) {
    const uint8_t* bytes;
    uint64_t length;
    EXPECT_EQ(0, string->GetData(&bytes, &length));
    return std::string(reinterpret_cast<const char*>(bytes), length);
}
// The null handle is copied as an empty start value, so the string keeps storage of its own after
// this local is gone.
inline InterfaceRef<IQXString> NewString(const std::string& text) {
    LStrHandle none = nullptr;
    InterfaceRef<IQXString> string = NewInterface<IQXString>(GetStringTDR(), &none, kCopyValue);
    EXPECT_EQ(0, string->SetData(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    return string;
}

// How many references an object has.
inline uint32_t RefCount(IUnknown* object) {
    // Release returns the count that is left, so the pair changes nothing and the caller's own
    // reference is included.
    object->AddRef();
    return object->Release();
}

// The elements of an array of flat elements, in order.
template <class T>
std::vector<T> EltsOf(IQXArray* array) {
    // Reads from the first element onwards and ignores strides, so the elements must lie densely;
    // clone a view with steps first.
    uint64_t count;
    EXPECT_EQ(0, array->GetNumElements(&count));
    if (!count) return {};
    uint32_t nDims;
    array->GetNumDims(&nDims);
    // A pointer, then size and stride for each dimension, in words of 8 bytes: two dimensions take
    // 5 words.
    std::vector<uint64_t> specifier(1 + 2 * nDims);
    array->GetArraySpecifier(reinterpret_cast<ArraySpecifier*>(specifier.data()));
    const T* first = reinterpret_cast<const T*>(specifier[0]);
    return std::vector<T>(first, first + count);
}
inline std::vector<uint64_t> SizesOf(IQXArray* array) {
    uint32_t nDims;
    EXPECT_EQ(0, array->GetNumDims(&nDims));
    std::vector<uint64_t> sizes(nDims);
    EXPECT_EQ(0, array->GetDimSizes(sizes.data()));
    return sizes;
}
// An array of its own with numbers in order.
template <class T>
InterfaceRef<IQXArray> NewArray(const TDImpPtr& element, const std::vector<uint64_t>& sizes,
                                const std::vector<T>& elements) {
    // Starts from a null handle that the object takes over; Resize then makes the room.
    UHandle none = nullptr;
    InterfaceRef<IQXArray> array =
        NewInterface<IQXArray>(MakeArrayTD(static_cast<uint32_t>(sizes.size()), element), &none, kTakeOver);
    EXPECT_EQ(0, array->Resize(sizes.data()));
    std::vector<uint64_t> specifier(1 + 2 * sizes.size());
    array->GetArraySpecifier(reinterpret_cast<ArraySpecifier*>(specifier.data()));
    // The bytes are copied raw, so only flat elements may be given, and no more than the sizes
    // hold. Without elements the array stays as Resize filled it, which suits strings.
    if (!elements.empty())
        std::memcpy(reinterpret_cast<void*>(specifier[0]), elements.data(), elements.size() * sizeof(T));
    return array;
}
