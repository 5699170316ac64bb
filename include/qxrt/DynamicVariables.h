/* Variables, containers and engines that programs reach by URL, such as zd.var.file:/data%3A/log.txt. A refnum is one
 * that is open. Results are error codes: 1 or 1055 for no such refnum, 1018 for a kind of variable that there is not,
 * 0x8BBB0060 for one of another class. Requests are the parameters of nodes that call libraries; the unnamed arguments
 * are theirs as well.
 *
 *     LStrHandle scheme = NULL, host = NULL, port = NULL;
 *     LStrArrayHandle names = NULL; // "Pumps", "Level"
 *     zd_variable_dynamic_SplitURL("zd.var.sp://localhost/Pumps/Level", &scheme, &host, &port, &names);
 */
#ifndef QXRT_DYNAMICVARIABLES_H
#define QXRT_DYNAMICVARIABLES_H

#include "qxrt/Strings.h"
#include "qxrt/Variant.h"

#ifdef __cplusplus
class DSTM;
#else
typedef struct DSTM DSTM;
#endif

/* The classes, each with the scheme of its URLs; null for any scheme. */
#define DYNAMIC_VARIABLE_CLASSES(X)             \
    X(VariableEngine, nullptr)                  \
    X(VariableObject, nullptr)                  \
    X(VariableContainer, nullptr)               \
    X(Variable, nullptr)                        \
    X(FileVariableEngine, "zd.var.file")        \
    X(FileVariable, "zd.var.file")              \
    X(VBXVariableEngine, "zd.var.vbx")          \
    X(VBXVariableContainer, "zd.var.vbx")       \
    X(VBXVariable, "zd.var.vbx")                \
    X(IOVariableEngine, "zd.var.io")            \
    X(IOVariableContainer, "zd.var.io")         \
    X(IOVariable, "zd.var.io")                  \
    X(SingleProcessVariableEngine, "zd.var.sp") \
    X(SingleProcessVariable, "zd.var.sp")       \
    X(NetworkVariableEngine, "zd.var.net")      \
    X(NetworkVariable, "zd.var.net")

/* Opening takes two steps: the first function finds the class of the tag and its complete form, the second one opens
 * that and gives a refnum. */
QX_EXPORT MgErr zd_variable_dynamic_TagLeafClassForTag(LStrHandle* tag, const char* requestedClass, uint32_t* context,
                                                       LStrHandle* leafClass, LStrHandle* resolvedTag,
                                                       uint32_t* isRemote, const void* tree, void* argument);
#define TAG_OPEN_DECLARATION(Class, scheme)                                                                       \
    QX_EXPORT MgErr zd_variable_dynamic_##Class##_TagOpen(LStrHandle* name, LStrHandle leafClass, LStrHandle tag, \
                                                          uint64_t* refnum);
DYNAMIC_VARIABLE_CLASSES(TAG_OPEN_DECLARATION)
#undef TAG_OPEN_DECLARATION
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_TagClose(uint64_t refnum);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_TagClose(uint64_t refnum);

/* Network streams, such as zd.dex://rig1/Results. Events 1 and 2: n elements were written or can be read; events 3
 * and 4 concern the connection. */
QX_EXPORT MgErr zd_variable_dynamic_DataExchange_TagLeafClassForTag(LStrHandle* tag, const char* requestedClass,
                                                                    uint32_t* context, LStrHandle* leafClass,
                                                                    LStrHandle* resolvedTag, uint32_t* isRemote,
                                                                    const void* tree, void* argument);
QX_EXPORT MgErr zd_variable_dynamic_DataExchange_TagOpen(LStrHandle* name, LStrHandle leafClass, LStrHandle tag,
                                                         uint64_t* refnum);

QX_EXPORT MgErr zd_variable_dynamic_DataExchange_RegisterEvent(uint32_t refnum, uint32_t event, uint64_t unused,
                                                               const uint32_t* const* n);
QX_EXPORT MgErr zd_variable_dynamic_DataExchange_RegisterEventComplete(uint32_t refnum, uint32_t event);
QX_EXPORT MgErr zd_variable_dynamic_DataExchange_UnregisterEvent(uint32_t refnum, uint32_t event);

/* Methods that only controllers and their I/O variables have; others answer 0x8BBB004E. request is a list of words;
 * the last one points to the place for the error code. */
#define CONTROLLER_METHODS(X)                                                 \
    X(IOVariable_Force) /* the value as a variant */                          \
    X(IOVariable_Unforce)                                                     \
    X(IOEngine_RefreshAutoPublished)                                          \
    X(IOEngine_ClearForcing)                                                  \
    X(IOEngine_SetFault)   /* its code, and a pointer to a flag */            \
    X(IOEngine_ClearFault) /* its code */                                     \
    X(IOEngine_ClearAllFaults)                                                \
    X(IOEngine_AddFaultConfig)           /* a pointer to the configuration */ \
    X(IOEngine_ClearFaultConfig)         /* the fault's code */               \
    X(IOEngine_SyncToIOScan)             /* how to wait */                    \
    X(IOEngine_GetFaultListTimeCritical) /* an array that stays as large as it is, and a pointer to its count */
#define CONTROLLER_METHOD_DECLARATION(name) \
    QX_EXPORT MgErr zd_variable_dynamic_##name(uint32_t refnum, uint64_t unused, const uintptr_t* request);
CONTROLLER_METHODS(CONTROLLER_METHOD_DECLARATION)
#undef CONTROLLER_METHOD_DECLARATION
#undef CONTROLLER_METHODS

/* Properties by number; data has the type of the property. */
typedef struct {
    int32_t operation; /* 0: get, 1: set */
    int32_t attribute;
    uint32_t flags;
    uint32_t type;
    void* data;
    int32_t result;
    int32_t reserved;
} VariableAttributeRequest;
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_TagGet(uint32_t refnum, int32_t attribute, void* data);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_TagGet(uint32_t refnum, int32_t attribute, void* data);
QX_EXPORT MgErr zd_variable_dynamic_FileVariable_TagGet(uint32_t refnum, int32_t attribute, void* data);
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_TagSet(uint32_t refnum, int32_t attribute, const void* data);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_TagSet(uint32_t refnum, int32_t attribute, const void* data);
QX_EXPORT MgErr zd_variable_dynamic_FileVariable_TagSet(uint32_t refnum, int32_t attribute, const void* data);
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_TagBatch(uint32_t refnum, uint64_t unused, int32_t goesOn,
                                                            uint64_t unused2, int32_t count,
                                                            VariableAttributeRequest* requests);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_TagBatch(uint32_t refnum, uint64_t unused, int32_t goesOn,
                                                            uint64_t unused2, int32_t count,
                                                            VariableAttributeRequest* requests);

/* The same functions for objects on other controllers, which are reached through their web service. A
 * VariableRemoteCall describes the call to repeat there. */
typedef struct {
    const char *library, *function;
    int32_t convention;
    int32_t rewritesURLs;  /* for batches: changes answers that contain "localhost" */
    const char* className; /* for batches: null for a request that belongs to the call before */
    uint64_t reserved[2];
    uint32_t* wait; /* *wait 1 ends the request, 2 lets it go on for 5 seconds; may be null */
} VariableRemoteCall;
typedef struct {
    VariableRemoteCall call;
    int32_t returnValue;
    /* For opening: an object whose session is used, or 0; for methods: the code in the error cluster. */
    int32_t session;
    uint32_t rewrittenParts; /* for methods: bits of the parameters in which "localhost" must be replaced */
} VariableRemoteMethod;
#define REMOTE_VARIABLE_CLASSES(X) X(IOVariableEngine) X(IOVariableContainer) X(IOVariable)
#define REMOTE_OPEN_DECLARATION(Class)                            \
    QX_EXPORT MgErr zd_variable_dynamic_##Class##_TagOpenProxied( \
        LStrHandle* name, LStrHandle* leafClass, LStrHandle* tag, const VariableRemoteMethod* call, uint64_t* refnum);
REMOTE_VARIABLE_CLASSES(REMOTE_OPEN_DECLARATION)
#undef REMOTE_OPEN_DECLARATION
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_TagCloseProxied(uint32_t refnum, const VariableRemoteCall* call);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_TagCloseProxied(uint32_t refnum, const VariableRemoteCall* call);
QX_EXPORT MgErr zd_variable_dynamic_ProxyRegisterClasses(uint32_t refnum, const void* classes, const uint32_t* wait);
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_TagBatchProxied(uint32_t refnum, const DSTM* types, int32_t goesOn,
                                                                   const LStrHandle* errorSource, int32_t count,
                                                                   VariableAttributeRequest* requests,
                                                                   const VariableRemoteCall* calls);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_TagBatchProxied(uint32_t refnum, const DSTM* types, int32_t goesOn,
                                                                   const LStrHandle* errorSource, int32_t count,
                                                                   VariableAttributeRequest* requests,
                                                                   const VariableRemoteCall* calls);
QX_EXPORT MgErr zd_variable_dynamic_VariableObject_InvokeMethodProxied(uint32_t refnum, int32_t method,
                                                                       const VariableRemoteMethod* call,
                                                                       uintptr_t* parameters, const DSTM* types,
                                                                       uint32_t type);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_InvokeMethodProxied(uint32_t refnum, int32_t method,
                                                                       const VariableRemoteMethod* call,
                                                                       uintptr_t* parameters, const DSTM* types,
                                                                       uint32_t type);

/* URLs. For a text that isn't a URL the outputs are unchanged. */
QX_EXPORT void zd_variable_dynamic_SplitURL(const char* text, LStrHandle* scheme, LStrHandle* host, LStrHandle* port,
                                            LStrArrayHandle* segments);
QX_EXPORT void zd_variable_dynamic_JoinURL(const char* scheme, const char* host, const char* port,
                                           LStrArrayHandle segments, LStrHandle* url);
QX_EXPORT void zd_variable_dynamic_FindSchemeForClass(const char* className, LStrHandle* scheme); /* "zd.var.file:" */
typedef struct {
    const uint8_t* keepsLocalhost; /* 0: replaces "localhost" by the machine's name */
    LStrHandle* url;
    int32_t* error;
} VariableURLRequest;
QX_EXPORT MgErr zd_variable_dynamic_GetURL(uint32_t refnum, uint64_t unused, const VariableURLRequest* request);

typedef struct {
    const LStrHandle* className;
    uint8_t* answer; /* whether the object belongs to that class or one derived from it */
    int32_t* error;  /* not used for engines */
} VariableKindRequest;
QX_EXPORT MgErr zd_variable_dynamic_IsKindOf(uint32_t refnum, uint64_t unused, const VariableKindRequest* request);
QX_EXPORT MgErr zd_variable_dynamic_VariableEngine_IsKindOf(uint32_t refnum, uint64_t unused,
                                                            const VariableKindRequest* request);

/* Finds the URLs of everything below a container. */
typedef struct {
    LStrArrayHandle* found;
    const LStrHandle* className; /* empty: finds variables */
    int32_t* error;
} VariableDescendantsRequest;
QX_EXPORT MgErr zd_variable_dynamic_FindDescendants(uint32_t refnum, uint64_t unused,
                                                    const VariableDescendantsRequest* request);
typedef struct {
    const QxVariant* type; /* null: any type */
    LStrHandle pattern, className;
    int32_t refnumType;
    const uint8_t* access; /* two bytes for reading and writing: 0 any, 1 allowed, 2 forbidden */
    LStrArrayHandle* found;
    int32_t* error;
} VariableSearchRequest;
QX_EXPORT MgErr zd_variable_dynamic_SharedVariableDynamicSearchMethod(uint32_t refnum, uint64_t unused,
                                                                      const VariableSearchRequest* request);

/* Convert a variant with its type to bytes, and back. 42 for an empty variant. */
QX_EXPORT MgErr QxVarToFlexDataLossless(QxVariant* const* variant, UHandle* bytes); /* an array of bytes */
QX_EXPORT MgErr FlexDataToQxVarLossless(const void* bytes, QxVariant* variant);

/* The data type of the variable that is stored in the type of a refnum. */
QX_EXPORT MgErr zd_variable_dynamic_TagHasEmbeddedDataType(const QxVariant* configuration, uint64_t unused,
                                                           uint32_t* answer);
QX_EXPORT MgErr zd_variable_dynamic_TagGetEmbeddedDataType(const QxVariant* configuration, uint64_t unused,
                                                           QxVariant** type);
QX_EXPORT MgErr zd_variable_dynamic_TagSetEmbeddedDataType(QxVariant** configuration, uint64_t unused,
                                                           const QxVariant* type);
/* *result: 0 when both are the same, 2 when the first can be used in place of the second, 1 when it can't. */
QX_EXPORT MgErr zd_variable_dynamic_TagCompareUserData(const QxVariant* a, const QxVariant* b, uint64_t unused,
                                                       uint32_t* result);

/* Called for I/O name controls. Selector 2 compares the attributes "userData1" and "userData2" of the input. */
QX_EXPORT MgErr Variable_GetInfo(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint32_t selector,
                                 const QxVariant* input, QxVariant** output);
QX_EXPORT MgErr DataExchange_GetInfo(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint32_t selector,
                                     const QxVariant* input, QxVariant** output);
QX_EXPORT MgErr Variable_GetIOControlNames(uint64_t a, uint64_t b, uint64_t c,
                                           UHandle* names); /* an array of one variant */
QX_EXPORT MgErr DataExchange_GetIOControlNames(uint64_t a, uint64_t b, uint64_t c, UHandle* names);

#endif
