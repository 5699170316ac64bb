// Types and values for the tables of functions. The names are those in qxrt/Hosts.h.
#pragma once
#include "hosts/HostTypes.h"
#include "qxrt/Hosts.h"

// The form decides how a QXHostType is read and handed back, so a type from one form must not go
// to the functions of the other. Members are defined in HostValues.cpp, which instantiates both
// forms.
template <HostTypeForm form>
struct HostValues {
    static QXHostType GetTerminalType(QXHostType pane, uint32_t terminal);
    static UHandle NewArray(QXHostType array, int32_t count);
    static MgErr SetArraySize(QXHostType array, UHandle* values, int32_t count);
    // The walk from here to GetNextClusterType works for kRecord. For kHandle, these four
    // functions just log a message and return nullptr or 0.
    static void* GetFirstArrayElement(QXHostType* array, UHandle values, int32_t* elementSize);
    static void* GetNextArrayElement(void* element, int32_t elementSize);
    static QXHostType GetFirstClusterType(QXHostType cluster);
    static uint32_t GetNextClusterType(QXHostType* element, uint32_t offset);
    static void* NewData(QXHostType type, uint32_t* size);
    static MgErr DeflateData(QXHostType type, void* data);
    static MgErr GetRefnumOfName(LStrHandle name, QXHostType type, RefObject** refnum);
    static MgErr GetRefnumOfSession(uint64_t session, QXHostType type, RefObject** refnum);
    static MgErr GetSessionOfRefnum(RefObject* const* refnum, uint64_t* session, QXHostType type);
    static MgErr GetSessionKind(QXHostType type, uint32_t* kind);
};

// From here on, types are in the handle form. This function and the next take an index in place of
// a walk, but only the one for clusters checks its upper limit.
void* GetHostArrayElement(QXHostType array, UHandle values, int32_t index, QXHostType* element);
void* GetHostClusterElement(QXHostType cluster, void* value, int32_t index, QXHostType* element);
MgErr CopyHostData(QXHostType type, const void* from, void* to);
uint32_t GetHostNumberCode(QXHostType type);
QXHostType GetHostWaveformType(QXHostType type);
int32_t IsHostTypeValid(QXHostType type);
MgErr CoerceHostEnum(QXHostType type, void* value, int32_t reset);
MgErr HostVariantToXML(QxVariant** variant, LStrHandle* text);
MgErr GetHostRefnumInfo(RefObject* const* refnum, QXHostType type, LStrHandle* className, LStrHandle* kind,
                        LStrHandle* name, int32_t nameLength, uint64_t* session);
