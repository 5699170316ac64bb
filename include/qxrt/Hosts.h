/* For hosts: programs and libraries that use the engine from outside, and code that programs call. A table of functions
 * starts it, opens VIs, calls them, reads and writes their properties, and walks through their values. Any thread may
 * call any of them; what needs the user interface waits for its thread.
 *
 *     const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
 *     QXClientRef client;
 *     uint32_t vi;
 *     QXHostParameter* values;
 *     QXHostType pane;
 *     char text[256];
 *     qx->InitQXClient(&client, kGenericClient, NULL);
 *     if (!qx->OpenVIRef(0, "/home/me/Twice.vi", 0, 0, &vi, &values, &pane, text)) {
 *         *(int32_t*)values[0].value = 21;
 *         values[0].kind = 0;
 *         if (!qx->CallVI(vi, 0, NULL, text)) printf("%d\n", *(int32_t*)values[1].value);
 *         qx->CloseVIRef(&vi);
 *     }
 *     qx->UninitQXClient(client);
 *
 * Results are error codes unless a line says otherwise. An error text has room for 256 bytes, or is null; it gets its
 * text when a function fails. 0 stands for this application where one is asked for.
 *
 * Types are handles, which stay good until the engine ends. In the old table they are the records of old versions,
 * which begin with their 16-bit size. */
#ifndef QXRT_HOSTS_H
#define QXRT_HOSTS_H

#include "qxrt/ClassCookies.h"
#include "qxrt/ImageData.h"
#include "qxrt/Occurrences.h"
#include "qxrt/Sessions.h"
#include "qxrt/Types.h"

typedef const void* QXHostType;
typedef struct QXHostContext QXHostContext; /* a thread that calls programs */

/* A terminal of a VI that is reserved for calls. As long as the kind isn't 0, an input has the value of its control. */
typedef struct {
    void* value; /* null: it has none */
    uint32_t kind;
    uint32_t reserved;
} QXHostParameter;

enum { /* of calls */
       kQXCallShowsPanel = 0x1,
       kQXCallClosesPanel = 0x2, /* afterwards, with the one before */
       kQXCallKeepsFocus = 0x4,
       kQXCallSuspends = 0x8,
       kQXCallLeavesUIAlone = 0x10, /* on the user interface's thread: it serves no events meanwhile */
       kQXCallReportsLeaks = 0x20,
       kQXCallIsRoot = 0x40, /* on that thread: loops inside it count as the main one */
       kQXCallShowsClosedPanel = 0x80,
       kQXCallIsOpenedWith = 0x100,
       kQXCallSuspendsOrShows = 0x200, /* suspends; a VI of the user interface's system shows its panel instead */
       kQXCallIsModal = 0x400
};

/* The methods of VIs that hosts need most, and a property. The answer of a method is value 0; its parameters follow. */
enum {
    kQXRunVI = 1003,      /* by itself, with the values on its panel. 1: uint8_t, 0 doesn't wait for its end */
    kQXAbortVI = 1004,    /* whoever has started it */
    kQXSetControl = 1009, /* 1: LStrHandle, its name; 2 and 3: its type and its value, as the next one gives them */
    kQXGetControl = 1010, /* 0: LStrHandle, its value, flattened; 1: LStrHandle, its name; 2: UHandle, its type */
    kQXOpenPanel = 1060,
    kQXClosePanel = 1061,
    kQXVIState = 557 /* uint32_t: 0 it can't run, 1 idle, 2 runs, 3 reserved by a caller */
};

typedef struct QXHostFunctions {
    uint32_t version; /* 49, or 17 in the old table, which ends with GetSessionKind */
    uint32_t reserved;

    /* The engine: see qxrt/Client.h. */
    MgErr (*InitQXClient)(QXClientRef* client, uint32_t kindAndOptions, void* arguments);
    MgErr (*UninitQXClient)(QXClientRef client);
    MgErr (*WaitQXClientReady)(QXClientRef client);

    /* Applications and VIs. Without a machine the application is this one. A relative path begins in the folder of the
     * program, not in the working folder. With values and pane, the VI is reserved for calls at once; 1390 and 1559:
     * its library doesn't allow that. */
    MgErr (*OpenAppRef)(const char* machine, uint32_t port, uint32_t timeoutMs, uint32_t* application, char* errorText);
    MgErr (*OpenVIRef)(uint32_t application, const char* path, uint32_t reserved, uint32_t options, uint32_t* vi,
                       QXHostParameter** values, QXHostType* pane, char* errorText);
    MgErr (*PrepareParameters)(uint32_t vi); /* kinds that are not 0 say again what each terminal is */
    MgErr (*ReserveVI)(uint32_t vi, QXHostParameter** values, QXHostType* pane, char* errorText);
    MgErr (*UnreserveVI)(uint32_t vi, char* errorText);
    /* 1027: it isn't reserved; 1000: another thread calls it; 1039: the call was aborted, or the user has closed
     * the window that shows the VI. The thread may be null. */
    MgErr (*CallVI)(uint32_t vi, uint32_t options, QXHostContext* thread, char* errorText);
    MgErr (*CloseAppRef)(uint32_t* application); /* these two make it 0 */
    MgErr (*CloseVIRef)(uint32_t* vi);
    QXHostContext* (*GetThread)(void); /* the calling one */
    void (*ReleaseThread)(void);

    /* Properties and methods, by their numbers; null for types that there are not. Of a method 0 is the answer. Reading
     * replaces what the value holds. A method takes the addresses of its answer and its parameters, as many as it has;
     * null for those that the caller does without. */
    QXHostType (*GetAppPropertyType)(uint32_t property);
    QXHostType (*GetVIPropertyType)(uint32_t property);
    QXHostType (*GetAppMethodType)(uint32_t method, uint32_t parameter);
    QXHostType (*GetVIMethodType)(uint32_t method, uint32_t parameter);
    MgErr (*GetAppProperty)(uint32_t application, uint32_t property, void* value, char* errorText);
    MgErr (*GetVIProperty)(uint32_t vi, uint32_t property, void* value, char* errorText);
    MgErr (*SetAppProperty)(uint32_t application, uint32_t property, const void* value, char* errorText);
    MgErr (*SetVIProperty)(uint32_t vi, uint32_t property, const void* value, char* errorText);
    MgErr (*InvokeAppMethod)(uint32_t application, uint32_t method, uint32_t count, void* const* values,
                             char* errorText);
    MgErr (*InvokeVIMethod)(uint32_t vi, uint32_t method, uint32_t count, void* const* values, char* errorText);

    /* Values. 0 and null stand for failures of functions that give no error. */
    QXHostType (*GetTerminalType)(QXHostType pane, uint32_t terminal);
    void* (*CreateQXClassInstance)(uint32_t kind, uint64_t word1, uint64_t word2, uint64_t word3, uint64_t word4,
                                   uint64_t word5);
    UHandle (*NewArray)(QXHostType array, int32_t count); /* of one dimension, as the next */
    MgErr (*SetArraySize)(QXHostType array, UHandle* values, int32_t count);
    /* These two, and the two for clusters, belong to the old table: the present one has GetArrayElement and
     * GetClusterElement. The first one makes the type that of the elements. */
    void* (*GetFirstArrayElement)(QXHostType* array, UHandle values, int32_t* elementSize);
    void* (*GetNextArrayElement)(void* element, int32_t elementSize);
    void* (*NewData)(QXHostType type, uint32_t* size); /* cleared */
    MgErr (*DisposeData)(void* data);
    QXHostType (*GetFirstClusterType)(QXHostType cluster);
    uint32_t (*GetNextClusterType)(QXHostType* element, uint32_t offset); /* where the next one lies in the cluster */
    MgErr (*LStrFromPtr)(LStrHandle* text, int32_t count, const void* bytes);
    MgErr (*FTextToPath)(const char* text, int32_t length, Path* path);
    MgErr (*FSetPathType)(Path path, uint32_t type);
    MgErr (*FPathToDSString)(Path path, LStrHandle* text);
    int32_t (*FIsAPath)(Path path);
    void (*GetErrorText)(MgErr error, char* text);
    MgErr (*FileInArchive)(Path archive, ConstPStr name, uint32_t* type);
    UHandle (*DSNewHClr)(size_t size);
    MgErr (*DSSetHandleSizeOrNewHandle)(UHandle* handle, size_t size);
    MgErr (*DSDisposeHandle)(UHandle handle);
    MgErr (*FDestroyPath)(Path* path);
    void (*MoveBlock)(const void* from, void* to, size_t size);
    MgErr (*DeflateData)(QXHostType type, void* data); /* frees what the value owns */
    MgErr (*Unsupported46[3])(void);                   /* 53, as all with this name */
    void (*ConvertNum)(int32_t fromCode, const void* from, int32_t toCode, void* to);
    MgErr (*Unsupported50[4])(void);

    /* Refnums of instruments and of libraries' sessions. */
    MgErr (*GetNameOfRefnum)(RefObject* refnum, LStrHandle* name);
    MgErr (*GetRefnumOfName)(LStrHandle name, QXHostType type, RefObject** refnum);
    MgErr (*GetRefnumOfSession)(uint64_t session, QXHostType type, RefObject** refnum);
    MgErr (*GetSessionOfRefnum)(RefObject* const* refnum, uint64_t* session, QXHostType type);
    MgErr (*GetSessionKind)(QXHostType type, uint32_t* kind); /* 4 VISA, 3 IVI, 5 of a library, 1 others */

    /* From here on only in the present table. */
    MgErr (*FindNamedItem)(uint32_t application, const char* name, void** item);
    void* (*GetArrayElement)(QXHostType array, UHandle values, int32_t index, QXHostType* element);
    void* (*GetClusterElement)(QXHostType cluster, void* value, int32_t index, QXHostType* element);
    /* 0 i8, 1 u8, 2 i16 and so on to 7 u64; 8 extended, 9 double, 10 single, 11 to 13 complex in the other order; 14
     * Boolean; 15 others. */
    uint32_t (*GetNumberCode)(QXHostType type);
    MgErr (*OpenVIRefByName)(uint32_t application, const char* name, uint32_t reserved, uint32_t options, uint32_t* vi,
                             QXHostParameter** values, QXHostType* pane, char* errorText);
    MgErr (*OpenVIRefByPath)(uint32_t application, const char* path, uint32_t reserved, uint32_t options, uint32_t* vi,
                             QXHostParameter** values, QXHostType* pane, char* errorText);
    MgErr (*CopyData)(QXHostType type, const void* from, void* to);
    MgErr (*Unsupported66)(void);
    int32_t (*GGetOneErrorCode)(int32_t code, LStrHandle* text);
    MgErr (*FireOccurrence)(const MagicCookie* occurrence);
    MgErr (*PrintImageToFile)(const char* path, const ImageData* image);
    MgErr (*VariantToXML)(QxVariant** variant, LStrHandle* text);
    MgErr (*CallInUIThread)(uint64_t word1, void (*function)(uint64_t, uint64_t, uint64_t, uint64_t), uint64_t word2,
                            uint64_t word3, uint64_t word4);
    QXHostType (*GetTypeHandle)(const TDImpPtr* type);
    QXHostType (*NewTypeHandle)(const TDImpPtr* type); /* until it is released */
    MgErr (*DisposeTypeHandle)(QXHostType type);
    MgErr (*SetThreadPriority)(QXHostContext* thread, int32_t priority); /* of the programs that it calls: 0 to 4 */
    MgErr (*FFileSystemCStrToPath)(const char* text, Path* path);
    MgErr (*FileInContainer)(Path path, uint32_t* type, uint32_t flags);

    /* Projects, their items, and libraries among these. */
    QXHostType (*GetProjectPropertyType)(uint32_t property);
    QXHostType (*GetItemPropertyType)(uint32_t property);
    QXHostType (*GetProjectMethodType)(uint32_t method, uint32_t parameter);
    QXHostType (*GetItemMethodType)(uint32_t method, uint32_t parameter);
    MgErr (*OpenProject)(uint32_t application, const char* path, uint32_t* project, uint32_t* itsApplication,
                         char* errorText);
    MgErr (*CloseProject)(uint32_t* project, uint32_t* itsApplication);
    MgErr (*InvokeProjectMethod)(uint32_t project, uint32_t method, uint32_t count, void* const* values,
                                 char* errorText);
    MgErr (*GetProjectProperty)(uint32_t project, uint32_t property, void* value, char* errorText);
    MgErr (*SetProjectProperty)(uint32_t project, uint32_t property, const void* value, char* errorText);
    MgErr (*CloseProjectItem)(uint32_t* item);
    MgErr (*InvokeItemMethod)(uint32_t item, uint32_t method, uint32_t count, void* const* values, char* errorText);
    MgErr (*GetItemProperty)(uint32_t item, uint32_t property, void* value, char* errorText);
    MgErr (*SetItemProperty)(uint32_t item, uint32_t property, const void* value, char* errorText);

    QXHostType (*GetWaveformDataType)(QXHostType waveform);
    int32_t (*IsTypeValid)(QXHostType type);
    /* Called on the user interface's thread when an error of the engine, such as no memory, has ended a program that
     * nobody calls. 1: it is there already, or wasn't. What the hook uses may go once it is unregistered. */
    MgErr (*RegisterHook)(void (*hook)(void* vi));
    MgErr (*UnregisterHook)(void (*hook)(void* vi));
    QXHostType (*GetLibraryPropertyType)(uint32_t property);
    QXHostType (*GetLibraryMethodType)(uint32_t method, uint32_t parameter);
    MgErr (*InvokeLibraryMethod)(uint32_t library, uint32_t method, uint32_t count, void* const* values,
                                 char* errorText);
    MgErr (*GetLibraryProperty)(uint32_t library, uint32_t property, void* value, char* errorText);
    MgErr (*SetLibraryProperty)(uint32_t library, uint32_t property, const void* value, char* errorText);
    /* An array of the ids of the threads that can run what the thread calls: a count, and from byte 8 on 16 bytes each.
     */
    MgErr (*GetThreadIds)(QXHostContext* thread, UHandle* ids);
    MgErr (*Unsupported101)(void);
    /* Values of classes that the host holds by cookies, in the jar that GetClientCookieJar has for clients without
     * programs of their own: see qxrt/ClassCookies.h. Each value gets its cookie. take: their variables hold no values
     * then, but the cookies, and the list of these may be null; else they are copied. After an error the first ones may
     * have their cookies; others of the list stay 0. */
    MgErr (*HoldClassInstances)(UDClassInst** const* values, int32_t count, int32_t take, MagicCookie* cookies);
    MgErr (*ReleaseClassInstances)(CountedCookieHandle cookies);
    /* 1448: the value's class is neither that of the type nor below it; then the value is released, and its variable
     * empty. */
    MgErr (*CheckClassInstance)(UDClassInst** value, QXHostType type);
    MgErr (*Unsupported105[2])(void);
    MgErr (*CoerceEnumValue)(QXHostType type, void* value, int32_t reset);
    MgErr (*InitQXClient2)(QXClientRef* client, uint32_t kindAndOptions, void* arguments, const char* prefPath);
    MgErr (*NotAvailable109[2])(void); /* 1043 */
    MgErr (*Unsupported111[3])(void);
    uint32_t* (*SetWord)(uint32_t word); /* one for all, and where it lies */
    int32_t (*WaitQXShuttingDown)(int32_t timeoutMs);
    MgErr (*UninitQXClientNoDelay)(QXClientRef client);
    MgErr (*CallVIOnSystem)(uint32_t vi, uint32_t options, int32_t execSystem, char* errorText);
    MgErr (*Unsupported118[7])(void);
    /* The class of a session's refnum, what its kind is called, its name up to the length, and its session. Each may be
     * null. */
    MgErr (*GetRefnumInfo)(RefObject* const* refnum, QXHostType type, LStrHandle* className, LStrHandle* kind,
                           LStrHandle* name, int32_t nameLength, uint64_t* session);
} QXHostFunctions;

QX_EXPORT QXHostFunctions* GetCInterfaceFunctionTable(void);
QX_EXPORT QXHostFunctions* GetCIntVIServerFuncs(void); /* the old one */

/* As in the old table. */
QX_EXPORT MgErr TSCookieToName(RefObject* refnum, LStrHandle* name);
QX_EXPORT MgErr TSNameToCookie(LStrHandle name, QXHostType type, RefObject** refnum);
QX_EXPORT MgErr TSSesnToCookie(uint64_t session, QXHostType type, RefObject** refnum);
QX_EXPORT MgErr TSCookieToSesn(RefObject* const* refnum, uint64_t* session, QXHostType type);

#endif
