// How the nodes of running programs reach the value of a shared variable. Each kind of variable has an interface, which
// the compiler records by its GUID. It is stateless and used by any thread:
//
//     node      VariableNode, one for each node of a program; instance: what the interface keeps for it
//     variable  RunTimeInfo, one for all nodes that name the same variable; data: what the interface keeps for it
#pragma once
#include <string>

#include "qxrt/Occurrences.h"
#include "qxrt/Time.h"
#include "tdcore/TDImpPtr.h"
#include "wuq_shared/Guid.h"

struct DSHeader;

namespace zd::variable {

class IVariableRunTimeBase;

struct RunTimeInfo {  // the nodes of a program get its address
    IVariableRunTimeBase* runTime;
    const void* config;  // the record that the compiler has stored for the variable; the interface defines its layout
    void* data;
    const std::string* url;
};

struct VariableNode {
    uint32_t direction;  // 0: the node reads, else it writes
    uint32_t mode, option;
    uint64_t configuration;
    void* instance;  // valid from Reserve to Unreserve
    const RunTimeInfo* info;

    bool Writes() const { return direction != 0; }
};

class IVariableRunTimeBase {
public:
    enum Kind : uint32_t { kDataPointer, kProcedures, kCustomCode };

    virtual ~IVariableRunTimeBase() = default;
    Kind GetKind() const { return m_kind; }
    const pemso::Guid& GetGuid() const { return m_guid; }
    uint32_t LeastConfigBytes() const { return m_leastConfigBytes; }  // the interface reads this much of the record
    virtual void Startup() {}

    // Results are error codes. context: that of the program.
    virtual MgErr InitConfigVolatileData(const TDImpPtr& type, uint64_t context, const std::string& url,
                                         const void* config, void** data) = 0;
    virtual MgErr DisposeConfigVolatileData(const TDImpPtr& type, const void* config,
                                            void* data) = 0;  // data may be null
    virtual MgErr Reserve(const TDImpPtr&, DSHeader*, VariableNode*) { return kErrNone; }
    virtual MgErr Unreserve(const TDImpPtr&, DSHeader*, VariableNode*) { return kErrNone; }
    virtual bool NodeQuery() const { return false; }

protected:
    IVariableRunTimeBase(Kind kind, const pemso::Guid& guid, uint32_t leastConfigBytes)
        : m_kind(kind), m_leastConfigBytes(leastConfigBytes), m_guid(guid) {}

private:
    const Kind m_kind;
    const uint32_t m_leastConfigBytes;
    const pemso::Guid m_guid;
};

// An interface for programs that copy the value themselves, between LockData and UnlockData.
class IVariableRunTimeDataPointer : public IVariableRunTimeBase {
public:
    virtual void* GetDataPtr(const VariableNode* node) = 0;  // stays the same as long as the variable is loaded
    virtual void LockData(const VariableNode* node) = 0;
    virtual void UnlockData(const VariableNode* node) = 0;
    virtual bool GetTimestampFlag(const void* config) const = 0;  // whether the value has a time behind it

protected:
    IVariableRunTimeDataPointer(const pemso::Guid& guid, uint32_t leastConfigBytes)
        : IVariableRunTimeBase(kDataPointer, guid, leastConfigBytes) {}
};

// An interface with functions to read and write. *failed: 1 for an error; a code with *failed 0 is a warning.
class IVariableRunTimeProcs : public IVariableRunTimeBase {
public:
    virtual MgErr Read(const TDImpPtr& type, DSHeader* dataSpace, VariableNode* node, void* value, ATime128* time,
                       uint32_t* failed, uint64_t passThrough) = 0;
    virtual MgErr Write(const TDImpPtr& type, DSHeader* dataSpace, VariableNode* node, const void* value,
                        uint32_t* failed, uint64_t passThrough) = 0;
    virtual bool GetErrorText(const VariableNode*, MgErr, std::string*) { return false; }  // whether there is a text
    virtual bool FirstProcedureQuery() const { return false; }
    virtual bool SecondProcedureQuery() const { return false; }
    virtual MagicCookie GetNewDataNotificationOccurrence(const VariableNode* node) = 0;  // 0: there is none

protected:
    IVariableRunTimeProcs(const pemso::Guid& guid, uint32_t leastConfigBytes)
        : IVariableRunTimeBase(kProcedures, guid, leastConfigBytes) {}
};

// An interface for programs that call functions of this kind of variable directly.
class IVariableRunTimeCustomGencode : public IVariableRunTimeBase {
protected:
    IVariableRunTimeCustomGencode(const pemso::Guid& guid, uint32_t leastConfigBytes)
        : IVariableRunTimeBase(kCustomCode, guid, leastConfigBytes) {}
};

// Makes and registers all interfaces, when the engine starts.
void RegisterRunTimeInterfaces();
void DisposeRunTimeInterfaces();
IVariableRunTimeBase* FindRunTimeInterface(const pemso::Guid& guid);  // null when there is none
void RegisterRunTimeInterface(IVariableRunTimeBase* runTime);         // taken over; replaces one with its GUID

// Finds or makes the variable for a node, when its program is loaded. There is one variable for all programs of a
// context that name it by the same URL, interface and type; it is disposed of with the last of them. kErrGeneric: there
// is no such interface, or the record is too short for it.
MgErr LinkVariableNode(uint64_t context, const pemso::Guid& guid, const TDImpPtr& type, const std::string& url,
                       const void* config, uint32_t configBytes, const RunTimeInfo** info);
void UnlinkVariableNode(const RunTimeInfo* info);

constexpr QXGuidType MakeGuid(uint32_t a, uint16_t b, uint16_t c, uint64_t d) {  // d: the last two groups
    QXGuidType guid{a, b, c, {}};
    for (int32_t i = 0; i < 8; i++) guid.data4[i] = static_cast<uint8_t>(d >> (56 - 8 * i));
    return guid;
}
constexpr pemso::Guid kNetworkInterface(MakeGuid(0xA042DD0E, 0xA89E, 0x4630, 0x9BDEFFF8596DAC40)),
    kGlobalInterface(MakeGuid(0x6F4D119C, 0xCAB7, 0x415A, 0xA879AFA62CFCD56D)),
    kGlobal8ByteInterface(MakeGuid(0x6F8A21EA, 0x23C9, 0x4E21, 0xBD72260E03A3802D)),
    kTimeTriggeredInterface(MakeGuid(0x3A284698, 0x7080, 0x4E59, 0xBD36A55CEBBB268C)),
    kRTGlobalInterface(MakeGuid(0xD6FE0098, 0xE9E9, 0x421E, 0x96DBCEAC6EE60D8E)),
    kRTGlobalBufferedInterface(MakeGuid(0xC3865357, 0x2C96, 0x49FC, 0xAE43C267E63476D9)),
    kRTNetworkInterface(MakeGuid(0xEAE6F5FE, 0x8E7C, 0x483B, 0x8F9C5C16D103A4B3)),
    kIndustrialInterface(MakeGuid(0x3B7321DC, 0x0962, 0x48D3, 0xA3EB19D6BE8017C6)),
    kIndustrialLocalInterface(MakeGuid(0x1205AC33, 0x4AD6, 0x4A2D, 0xB4E9DF87BE969CC3));

}  // namespace zd::variable
