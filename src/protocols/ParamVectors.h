// The properties, or the parameters of a method, that another machine asks for: as its request has them, in memory, and
// in the reply. Other messages can contain them, too.
#pragma once
#include <memory>
#include <vector>

#include "heapobjs/PropCall.h"
#include "protocols/TSPacket.h"

// Tells whether a value of one type may be given where another is wanted. Any number serves as a number, any reference
// as a reference, and any enumeration as an enumeration: the handler checks the rest. All other types must match.
bool ServesAs(const TDImpPtr& given, const TDImpPtr& wanted);

class ParamVector {
public:
    explicit ParamVector(bool ofMethod) : m_isMethod(ofMethod) {}
    ~ParamVector();
    ParamVector(const ParamVector&) = delete;
    ParamVector& operator=(const ParamVector&) = delete;

    struct Addressee {  // whose class tells the types; 0: the types of the caller are accepted
        int32_t classId = 0;
        uint32_t method = 0;
    };
    // Reads the entries of a request; message is its number. The error also becomes the body's status. kErrNoMemory:
    // there are no entries; kErrGeneric: a type or a value isn't what it should be.
    MgErr Inflate(TCPPacketInflateHelper& body, uint32_t message, const Addressee& its);
    std::vector<PropEntry>& Entries() { return m_entries; }

    struct Outcome {  // the result of getting or setting properties
        int32_t errorIndex = 0;
        MgErr error = kErrNone;
        const std::string& text;
    };
    void Flatten(TCPServerPacket& reply, const Outcome& outcome) const;

private:
    MgErr InflateEntry(TCPPacketInflateHelper& body, uint32_t message, const Addressee& its, PropEntry* entry);
    MgErr InflateId(TCPPacketInflateHelper& body, PropEntry* entry);

    struct Sent {            // what the client has sent for an entry
        uint32_t flags = 0;  // sent back in the reply
        TDImpPtr type;
    };
    const bool m_isMethod;
    std::vector<PropEntry> m_entries;
    std::vector<Sent> m_sent;
    std::vector<std::unique_ptr<uint32_t[]>> m_paths;
    double m_defaultBytes = 0;  // the total size of the values before anything is stored in them
};

// The client's side: writes a request, and reads the reply into the entries. 1: the reply doesn't match the request;
// 42: a value has another type.
void PutParamVector(TCPServerPacket& request, bool ofMethod, const PropEntry* entries, int32_t count);
void PutInfoWord(TCPServerPacket& request, uint64_t word);  // for a method that no class has
struct ParamOutcome {
    int32_t errorIndex = 0;
    MgErr error = kErrNone;
    std::string text;
};
MgErr TakeParamVector(TCPPacketInflateHelper& reply, bool ofMethod, PropEntry* entries, int32_t count,
                      ParamOutcome* outcome);
