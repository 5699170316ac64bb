// The library that runs Python for programs. It is loaded when the first session is opened. Each of its functions is
// called as a member of the same name:
//
//     Python().DestroyZDPythonType(type);
#pragma once
#include "mgcore/MgTypes.h"

struct PythonSessionHandle;   // these belong to the library, which hands them out
struct PythonObjectHandle;
struct PythonTypeHandle;
struct PythonSerializer;
struct PythonSessionOptions;
struct PythonTypeContext;     // the engine's own: callbacks get it back

using PythonAnswerProc = bool (*)();
using PythonCopyFromUTF8Proc = void (*)(LStrHandle* text, const char* utf8, uint32_t length);
using PythonCopyToUTF8Proc = void (*)(const LStrHandle* text, char* utf8);
using PythonUTF8LengthProc = uint32_t (*)(const LStrHandle* text);
using PythonSizesProc = void (*)(const void* array, const PythonTypeContext* type, uint32_t* sizes);
using PythonDataProc = void* (*)(const void* array, const PythonTypeContext* type);
using PythonArrayElementProc = void* (*)(const void* array, const uint32_t* indices, const PythonTypeContext* type);
using PythonClusterElementProc = void* (*)(void* cluster, uint32_t index, const PythonTypeContext* type);
using PythonResizeProc = void (*)(void* array, const uint32_t* sizes, const PythonTypeContext* type);

// clang-format off
// X: result, name and parameters of those that are called. Texts are UTF-8. Y: those that only have to be there.
#define PYTHON_ENTRIES(X, Y)                                                                                           \
    Y(IsPythonVersionInstalled) Y(OpenPythonSession)                                                                   \
    X(int32_t, OpenPythonSessionWithOptions, PythonSessionHandle** session, const char* version, const char* unused,   \
      bool unusedToo, char* error, uint32_t errorSize, PythonSessionOptions* options)                                  \
    X(int32_t, ClosePythonSession, PythonSessionHandle* session, char* error, uint32_t errorSize)                      \
    X(int32_t, CallPythonFunction, PythonObjectHandle** result, PythonSessionHandle* session, const char* folder,      \
      const char* module, const char* function, const void* parameters, uint32_t count, PythonTypeHandle* resultType,  \
      char* error, uint32_t errorSize)                                                                                 \
    Y(CallPythonFunctionWithOptions)                                                                                   \
    X(int32_t, MarshallIn, void* object, PythonSessionHandle* session, const void* value, PythonTypeHandle* type,      \
      PythonSerializer* serializer, char* error, uint32_t errorSize)                                                   \
    X(int32_t, MarshallOut, PythonSessionHandle* session, PythonObjectHandle* object, void* value,                     \
      PythonTypeHandle* type, PythonSerializer* serializer, bool typed, char* error, uint32_t errorSize)               \
    X(PythonTypeHandle*, CreateBool8Type, PythonTypeContext*) Y(CreateBool16Type) Y(CreateBool32Type)                  \
    X(PythonTypeHandle*, CreateInt8Type, PythonTypeContext*) X(PythonTypeHandle*, CreateInt16Type, PythonTypeContext*) \
    X(PythonTypeHandle*, CreateInt32Type, PythonTypeContext*)                                                          \
    X(PythonTypeHandle*, CreateInt64Type, PythonTypeContext*)                                                          \
    X(PythonTypeHandle*, CreateUInt8Type, PythonTypeContext*)                                                          \
    X(PythonTypeHandle*, CreateUInt16Type, PythonTypeContext*)                                                         \
    X(PythonTypeHandle*, CreateUInt32Type, PythonTypeContext*)                                                         \
    X(PythonTypeHandle*, CreateUInt64Type, PythonTypeContext*)                                                         \
    X(PythonTypeHandle*, CreateFloatType, PythonTypeContext*)                                                          \
    X(PythonTypeHandle*, CreateDoubleType, PythonTypeContext*)                                                         \
    X(PythonTypeHandle*, CreateStringType, PythonTypeContext*)                                                         \
    X(PythonTypeHandle*, CreateArrayType, PythonTypeHandle* element, uint32_t dimensions, PythonTypeContext*)          \
    X(PythonTypeHandle*, CreateClusterType, PythonTypeHandle* const* elements, uint32_t count, PythonTypeContext*)     \
    X(PythonTypeHandle*, CreateClusterTypeWithNamedFields, PythonTypeHandle* const* elements, uint32_t count,          \
      const char* name, const char* const* fields, PythonTypeContext*)                                                 \
    X(PythonTypeHandle*, CreatePythonObjectType, PythonTypeContext*)                                                   \
    X(void, SetMarshallToNumpyAttribute, PythonTypeHandle* array, bool on) Y(SetTupleMarshallingStrictnessAttribute)   \
    X(void, DestroyZDPythonType, PythonTypeHandle* type)                                                               \
    X(PythonSerializer*, CreateSerializationDeserializationInterface)                                                  \
    X(void, DestroySerializationDeserializationInterface, PythonSerializer*)                                           \
    X(void, SetAreArrayElementsContiguous, PythonSerializer*, PythonAnswerProc)                                        \
    X(void, SetAreArrayElementsRowMajor, PythonSerializer*, PythonAnswerProc)                                          \
    X(void, SetCopyFromUTF8String, PythonSerializer*, PythonCopyFromUTF8Proc)                                          \
    X(void, SetCopyToUTF8String, PythonSerializer*, PythonCopyToUTF8Proc)                                              \
    X(void, SetGetArrayDataPtr, PythonSerializer*, PythonDataProc)                                                     \
    X(void, SetGetArrayElement, PythonSerializer*, PythonArrayElementProc)                                             \
    X(void, SetGetArraySizes, PythonSerializer*, PythonSizesProc)                                                      \
    X(void, SetGetClusterElement, PythonSerializer*, PythonClusterElementProc)                                         \
    X(void, SetGetStringUTF8Length, PythonSerializer*, PythonUTF8LengthProc)                                           \
    X(void, SetResizeArray, PythonSerializer*, PythonResizeProc)                                                       \
    X(PythonSessionOptions*, CreateOpenPythonSessionOptions)                                                           \
    X(void, DestroyOpenPythonSessionOptions, PythonSessionOptions*)                                                    \
    X(void, SetShowConsole, PythonSessionOptions*, bool on)                                                            \
    X(void, SetPythonDLLName, PythonSessionOptions*, const char*)                                                      \
    X(void, SetPythonEXEPath, PythonSessionOptions*, const char*)                                                      \
    Y(CreateCallPythonFunctionOptions) Y(DestroyCallPythonFunctionOptions) Y(AddFilePathToIgnoreInErrorCallStack)      \
    Y(RemoveFilePathToIgnoreInErrorCallStack) Y(StartPythonHost)
// clang-format on

struct PythonFunctions {
#define X(Result, name, ...) Result (*name)(__VA_ARGS__);
#define Y(name)
    PYTHON_ENTRIES(X, Y)
#undef X
#undef Y
};
const PythonFunctions& Python();  // only while there is a session

MgErr LoadPythonInterface();  // kErrNoPythonInterface when it is missing or lacks a function
void UnloadPythonInterface();
