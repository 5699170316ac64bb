// Which machines may reach a server, and which VIs. Entries allow with "+" and forbid with "-"; the last one that
// applies decides, and without one nothing is allowed:
//
//     +*  -10.0.0.*  +lab7  -*.example.org  c+192.168.1.7      machines; "c+" also lets them take control of panels
//     +*  -Secret.vi  60+/data/**                              VIs, by name or path, perhaps with a number
//
// A list doesn't change once it is made: who has it may go on using it on any thread.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "mgcore/Path.h"

enum AccessFlags : uint32_t { kAccessKind = 0xF, kAccessAllows = 0x20000, kAccessControls = 0x40000 };

struct TCPAccessEntry {
    enum Kind : uint32_t { kInvalid = 1, kAnyHost, kAddress, kHostName, kAddressPattern, kDomain };
    uint32_t kindFlags = kInvalid;
    uint32_t mask = 0, address = 0;
    std::string text;  // in lower case, without the sign; for an invalid entry the whole text
};
struct VIAccessEntry {
    enum Kind : uint32_t { kInvalid = 1, kAnyVI, kName, kPath };
    uint32_t kindFlags = kInvalid;
    std::string text;
    int32_t number = 0;
};
using TCPAccessList = std::shared_ptr<const std::vector<TCPAccessEntry>>;
using VIAccessList = std::shared_ptr<const std::vector<VIAccessEntry>>;

TCPAccessEntry ParseTCPAccessEntry(const std::string& text);
VIAccessEntry ParseVIAccessEntry(const std::string& text, int32_t usualNumber = 0);
TCPAccessList BuildTCPAccessList(const std::vector<std::string>& texts);
VIAccessList BuildVIAccessList(const std::vector<std::string>& texts, int32_t usualNumber = 0);

// The entry that decides; null for none. strict: an entry that can't be understood or resolved forbids. Names are
// looked up, so this may wait: don't call it on a thread that others need.
const TCPAccessEntry* TCPAccessLookup(const TCPAccessList& list, uint32_t address, bool strict);
const VIAccessEntry* VIAccessLookup(const VIAccessList& list, const std::string& name, Path path);

// An entry for either address of this machine counts for both.
bool TCPAccessAllowed(const TCPAccessList& list, uint32_t address, bool strict);
bool TCPAccessMayControl(const TCPAccessList& list, uint32_t address, bool strict);
bool HostAllowed(const TCPAccessList& list, const std::string& host);
bool VIAccessAllowed(const VIAccessList& list, const std::string& name, Path path);
int32_t VIAccessNumber(const VIAccessList& list, const std::string& name, Path path);  // 0 when no entry applies

// Checks the right to come in, or another right, and calls answer. Names are looked up on a thread of its own; without
// names the answer comes at once. Too many checks at a time are refused.
using AccessAnswer = void (*)(bool allowed, uint64_t refcon);
void CheckTCPAccess(const TCPAccessList& list, uint32_t address, bool strict, AccessAnswer answer, uint64_t refcon,
                    uint32_t right = kAccessAllows);
// Checks a server's new connection, and also finds the name of its machine: the address for a machine without a name
// or whose name takes long, null when that fails, too, and for a machine that isn't allowed.
using PeerAnswer = void (*)(bool allowed, ConstPStr name, uint64_t refcon);
void CheckTCPPeer(const TCPAccessList& list, uint32_t address, bool strict, PeerAnswer answer, uint64_t refcon);
