// The properties, or the parameters of a method, that another machine asks for: in its request, in memory, and in the
// reply. Also for who wraps them in messages of his own.
#pragma once
#include <memory>
#include <vector>

#include "heapobjs/PropCall.h"
#include "protocols/TSPacket.h"

// Whoever handles a value takes any number for a number, and looks himself what a reference is to. Others must be what
// he wants, but for the items of enumerations.
bool ServesAs(const TDImpPtr& given, const TDImpPtr& wanted);

class ParamVector {
public:
    explicit ParamVector(bool ofMethod) : m_isMethod(ofMethod) {}
    ~ParamVector();
    ParamVector(const ParamVector&) = delete;
    ParamVector& operator=(const ParamVector&) = delete;

    struct Addressee {  // whose class tells the types; 0: the caller's are as good as any
        int32_t classId = 0;
        uint32_t method = 0;
    };
    // message: what the request came with. The error is also the body's status. 2: there is nothing in it; 42: a type
    // or a value is not what it should be.
    MgErr Inflate(TCPPacketInflateHelper& body, uint32_t message, const Addressee& its);
    std::vector<PropEntry>& Entries() { return m_entries; }

    struct Outcome {  // of properties
        int32_t errorIndex = 0;
        MgErr error = kErrNone;
        const std::string& text;
    };
    void Flatten(TCPServerPacket& reply, const Outcome& outcome) const;

private:
    MgErr InflateEntry(TCPPacketInflateHelper& body, uint32_t message, const Addressee& its, PropEntry* entry);
    MgErr InflateId(TCPPacketInflateHelper& body, PropEntry* entry);

    struct Sent {            // what the client said of an entry
        uint32_t flags = 0;  // the reply says it, too
        TDImpPtr type;
    };
    const bool m_isMethod;
    std::vector<PropEntry> m_entries;
    std::vector<Sent> m_sent;
    std::vector<std::unique_ptr<uint32_t[]>> m_paths;
    double m_defaultBytes = 0;  // that the values take before anybody has stored anything into them
};

// The same as a client writes them, and reads them back into its entries. 1: the server answers something else; 42: a
// value has another type.
void PutParamVector(TCPServerPacket& request, bool ofMethod, const PropEntry* entries, int32_t count);
void PutInfoWord(TCPServerPacket& request, uint64_t word);  // of a method that no class has
struct ParamOutcome {
    int32_t errorIndex = 0;
    MgErr error = kErrNone;
    std::string text;
};
MgErr TakeParamVector(TCPPacketInflateHelper& reply, bool ofMethod, PropEntry* entries, int32_t count,
                      ParamOutcome* outcome);
