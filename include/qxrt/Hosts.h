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

/* A terminal of a VI that is reserved for calls. As long as kind isn't 0, an input uses the value of its control. */
typedef struct {
    void* value; /* null: the terminal has no value */
    uint32_t kind;
    uint32_t reserved;
} QXHostParameter;

enum { /* options for calls */
       kQXCallShowsPanel = 0x1,
       kQXCallClosesPanel = 0x2, /* closes the panel afterwards; together with the one before */
       kQXCallKeepsFocus = 0x4,
       kQXCallSuspends = 0x8,
       kQXCallLeavesUIAlone = 0x10, /* on the user-interface thread: doesn't handle events during the call */
       kQXCallReportsLeaks = 0x20,  /* afterwards closes what the VI has left open, and notes it in the log */
       kQXCallIsRoot = 0x40,        /* on the user-interface thread: loops within the call count as the main loop */
       kQXCallShowsClosedPanel = 0x80,
       kQXCallIsOpenedWith = 0x100,
       kQXCallSuspendsOrShows = 0x200, /* suspends; a VI of the user interface's system shows its panel instead */
       kQXCallIsModal = 0x400,
       kQXCallIsStep = 0x800 /* a step of the host: panels show the abort button that he has installed for them */
};

/* The methods and properties of VIs that hosts need most. Value 0 is the result of a method; its parameters follow. */
enum {
    kQXRunVI = 1003,      /* runs independently, with the values on its panel, and is aborted when both that and your
                           * reference are closed. 1: uint8_t, 0 doesn't wait for its end */
    kQXAbortVI = 1004,    /* aborts the VI; a call only through the reference of that call, through others 1000. It can
                           * run again when kQXVIState isn't 2 any more. To get a new version of its file, call
                           * CloseVIRef only then: a VI that still runs stays in memory for the next reference. */
    kQXSetControl = 1009, /* 1: LStrHandle, its name; 2 and 3: its type and its value, as the next one gives them */
    kQXGetControl = 1010, /* 0: LStrHandle, its value, flattened: numbers are big-endian, texts and arrays have their
                           * sizes in front; 1: LStrHandle, its name; 2: UHandle, its type */
    kQXGetPanelImage = 1059, /* 1: uint8_t, 0 takes the whole panel, 1 what its window shows; 2: int32_t, its depth: 24;
                              * 3: ImageData, which PrintImageToFile writes as PNG. The panel needn't be open. */
    kQXOpenPanel = 1060, /* 1: uint8_t, 0 doesn't activate it; 2: int32_t, 1 normal, 3 hidden, 4 minimized, 5 maximized.
                          * 1150: it is open already */
    kQXClosePanel = 1061,
    kQXOpenPanelInWindow = 1143, /* 1: uint64_t, the number of an X window of the host; see HostWindows.h */
    kQXPanelIsOpen = 534,        /* uint8_t: 0 also when the user has closed it */
    kQXVIState = 557             /* uint32_t: 0 it can't run, 1 idle, 2 runs, 3 reserved by a caller */
};

/* Other languages find the functions by their places: the version is in place 0, each place has 8 bytes, and a name
 * with [3] takes three of them. The comments tell the place of the first function below them. */
typedef struct QXHostFunctions {
    uint32_t version; /* 49, or 17 in the old table, which ends with GetSessionKind */
    uint32_t reserved;

    /* 1. The engine: see qxrt/Client.h. */
    MgErr (*InitQXClient)(QXClientRef* client, uint32_t kindAndOptions, void* arguments);
    MgErr (*UninitQXClient)(QXClientRef client);
    MgErr (*WaitQXClientReady)(QXClientRef client);

    /* 4. Applications and VIs. Without a machine the application is this one. A relative path starts from the folder of
     * the program, not from the working folder; on another machine paths are absolute, or the name of a VI in memory.
     * With values and pane, the VI is also reserved for calls; 1390 and 1559: its library doesn't allow that. options:
     * 0, or a sum of 0x8, with which the reference to a reentrant VI runs and shows a clone of its own, and 0x10, with
     * which the VI may show dialogs while it is loaded. */
    MgErr (*OpenAppRef)(const char* machine, uint32_t port, uint32_t timeoutMs, uint32_t* application, char* errorText);
    MgErr (*OpenVIRef)(uint32_t application, const char* path, uint32_t reserved, uint32_t options, uint32_t* vi,
                       QXHostParameter** values, QXHostType* pane, char* errorText);
    MgErr (*PrepareParameters)(uint32_t vi); /* where kind isn't 0, it is set to that of the terminal again */
    MgErr (*ReserveVI)(uint32_t vi, QXHostParameter** values, QXHostType* pane, char* errorText);
    MgErr (*UnreserveVI)(uint32_t vi, char* errorText);
    /* 1027: the VI isn't reserved; 1000: another thread is calling it; 1039: the call was aborted, or the user has
     * closed the window that shows the VI. thread may be null. Files and connections that the VI leaves open stay so
     * from call to call, until UnreserveVI or CloseVIRef, unless kQXCallReportsLeaks is among the options. A VI that
     * prints its panel needs it open: of a closed one the page has default values. */
    MgErr (*CallVI)(uint32_t vi, uint32_t options, QXHostContext* thread, char* errorText);
    MgErr (*CloseAppRef)(uint32_t* application); /* this one and the next set the number to 0 */
    MgErr (*CloseVIRef)(uint32_t* vi);
    QXHostContext* (*GetThread)(void); /* the calling thread */
    void (*ReleaseThread)(void);

    /* 14. Properties and methods, by their numbers; types of unknown ones are null. Reading replaces the old contents
     * of a value. A method takes the addresses of its result, which has index 0, and of all its parameters; null for
     * those that aren't needed. */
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

    /* 24. Values. Functions without an error code answer 0 or null after a failure. */
    QXHostType (*GetTerminalType)(QXHostType pane, uint32_t terminal);
    void* (*CreateQXClassInstance)(uint32_t kind, uint64_t word1, uint64_t word2, uint64_t word3, uint64_t word4,
                                   uint64_t word5);
    UHandle (*NewArray)(QXHostType array, int32_t count); /* makes an array with one dimension, like the next one */
    MgErr (*SetArraySize)(QXHostType array, UHandle* values, int32_t count);
    /* These two, and the two for clusters, are for the old table: the present one has GetArrayElement and
     * GetClusterElement. The first one replaces *array by the type of the elements. */
    void* (*GetFirstArrayElement)(QXHostType* array, UHandle values, int32_t* elementSize);
    void* (*GetNextArrayElement)(void* element, int32_t elementSize);
    /* Filled with zeros. The present table makes only clusters, and answers null for other types. */
    void* (*NewData)(QXHostType type, uint32_t* size);
    MgErr (*DisposeData)(void* data);
    QXHostType (*GetFirstClusterType)(QXHostType cluster);
    /* Gives the next element's offset in the cluster. */
    uint32_t (*GetNextClusterType)(QXHostType* element, uint32_t offset);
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
    MgErr (*Unsupported46[3])(void);                   /* answers 53, like all functions with this name */
    void (*ConvertNum)(int32_t fromCode, const void* from, int32_t toCode, void* to);
    MgErr (*Unsupported50[4])(void);

    /* 55. Refnums of instruments and of libraries' sessions. */
    MgErr (*GetNameOfRefnum)(RefObject* refnum, LStrHandle* name);
    MgErr (*GetRefnumOfName)(LStrHandle name, QXHostType type, RefObject** refnum);
    MgErr (*GetRefnumOfSession)(uint64_t session, QXHostType type, RefObject** refnum);
    MgErr (*GetSessionOfRefnum)(RefObject* const* refnum, uint64_t* session, QXHostType type);
    MgErr (*GetSessionKind)(QXHostType type, uint32_t* kind); /* 4 VISA, 3 IVI, 5 a library's session, 1 others */

    /* 60. The following functions exist only in the present table. */
    MgErr (*FindNamedItem)(uint32_t application, const char* name, void** item);
    /* The caller knows the size of the array: behind its end this gives an address, too. element can't be null here
     * or in the next one. */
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
    QXHostType (*NewTypeHandle)(const TDImpPtr* type); /* valid until it is released */
    MgErr (*DisposeTypeHandle)(QXHostType type);
    /* Priority of the programs that the thread calls: 0 to 4. */
    MgErr (*SetThreadPriority)(QXHostContext* thread, int32_t priority);
    MgErr (*FFileSystemCStrToPath)(const char* text, Path* path);
    MgErr (*FileInContainer)(Path path, uint32_t* type, uint32_t flags);

    /* 79. Projects, their items, and libraries among these. */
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

    /* 92. Others. */
    QXHostType (*GetWaveformDataType)(QXHostType waveform);
    int32_t (*IsTypeValid)(QXHostType type);
    /* The hook is called on the user-interface thread when an error of the engine, such as missing memory, has ended
     * a program that nobody called. 1: it is registered already, or wasn't registered. After unregistering, the hook
     * isn't called any more. */
    MgErr (*RegisterHook)(void (*hook)(void* vi));
    MgErr (*UnregisterHook)(void (*hook)(void* vi));
    QXHostType (*GetLibraryPropertyType)(uint32_t property);
    QXHostType (*GetLibraryMethodType)(uint32_t method, uint32_t parameter);
    MgErr (*InvokeLibraryMethod)(uint32_t library, uint32_t method, uint32_t count, void* const* values,
                                 char* errorText);
    MgErr (*GetLibraryProperty)(uint32_t library, uint32_t property, void* value, char* errorText);
    MgErr (*SetLibraryProperty)(uint32_t library, uint32_t property, const void* value, char* errorText);
    /* Gives the ids of the threads that can run what this thread calls: an array with a count, and from byte 8 on 16
     * bytes for each. */
    MgErr (*GetThreadIds)(QXHostContext* thread, UHandle* ids);
    MgErr (*Unsupported101)(void);
    /* Hold values of classes for the host by cookies; see qxrt/ClassCookies.h. The jar is the one that
     * GetClientCookieJar gives to clients without programs of their own. Each value gets a cookie. take: the values
     * are moved, and their variables hold the cookies instead; "cookies" may then be null. Otherwise the values are
     * copied. After an error the first values may have cookies; the others get 0. */
    MgErr (*HoldClassInstances)(UDClassInst** const* values, int32_t count, int32_t take, MagicCookie* cookies);
    MgErr (*ReleaseClassInstances)(CountedCookieHandle cookies);
    /* 1448: the value's class is neither the type's class nor derived from it; the value is then released, and its
     * variable is empty. */
    MgErr (*CheckClassInstance)(UDClassInst** value, QXHostType type);
    MgErr (*Unsupported105[2])(void);
    MgErr (*CoerceEnumValue)(QXHostType type, void* value, int32_t reset);
    MgErr (*InitQXClient2)(QXClientRef* client, uint32_t kindAndOptions, void* arguments, const char* prefPath);
    MgErr (*NotAvailable109[2])(void); /* answers 1043 */
    MgErr (*Unsupported111[3])(void);
    uint32_t* (*SetWord)(uint32_t word); /* stores a word for all users, and answers its address */
    int32_t (*WaitQXShuttingDown)(int32_t timeoutMs);
    MgErr (*UninitQXClientNoDelay)(QXClientRef client);
    MgErr (*CallVIOnSystem)(uint32_t vi, uint32_t options, int32_t execSystem, char* errorText);
    MgErr (*Unsupported118[7])(void);
    /* Gives the class of a session's refnum, the name of its kind, its name up to nameLength, and its session. Each
     * output may be null. */
    MgErr (*GetRefnumInfo)(RefObject* const* refnum, QXHostType type, LStrHandle* className, LStrHandle* kind,
                           LStrHandle* name, int32_t nameLength, uint64_t* session);
} QXHostFunctions;

QX_EXPORT QXHostFunctions* GetCInterfaceFunctionTable(void);
QX_EXPORT QXHostFunctions* GetCIntVIServerFuncs(void); /* gives the old table */

/* The same functions as in the old table. */
QX_EXPORT MgErr TSCookieToName(RefObject* refnum, LStrHandle* name);
QX_EXPORT MgErr TSNameToCookie(LStrHandle name, QXHostType type, RefObject** refnum);
QX_EXPORT MgErr TSSesnToCookie(uint64_t session, QXHostType type, RefObject** refnum);
QX_EXPORT MgErr TSCookieToSesn(RefObject* const* refnum, uint64_t* session, QXHostType type);

#endif
