/*
 * Parses the texts of access lists and decides by them whether a machine or a VI is let in. Lists
 * are searched from the end, so the last entry that applies wins, and without one the answer is
 * no. Entries with numeric addresses are compared by bits, while those with names may need a name
 * server. CheckTCPAccess therefore searches without names first, and hands the question to
 * NCLookUpLater only when the search comes to an entry that can't be decided otherwise. The lists
 * are shared pointers, so a waiting check keeps its list alive.
 */
#include "server/AccessLists.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>

#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "network/connect.h"

namespace {

constexpr uint32_t kLoopbackAddress = 0x7F000001;

bool IsLetter(char c) {
    // Capitals are missing because ParseTCPAccessEntry turns them into small letters first.
    return (c >= 'a' && c <= 'z') || c == '-' || c == '_';
}

// Whether the name has labels between dots, the last of which is no number.
bool IsHostName(const std::string& name) {
    bool isEmpty = true, hasLetter = false;
    for (const char c : name) {
        // A dot after an empty label ends the test, which refuses ".a" and "a..b".
        if (c == '.' ? isEmpty : !IsDigit(c) && !IsLetter(c)) return false;
        // Each dot resets this, so only the last label counts: "10.example" is a name,
        // "example.10" is not.
        hasLetter = c != '.' && (hasLetter || IsLetter(c));
        isEmpty = c == '.';
    }
    return !isEmpty && hasLetter;
}

// Reads an address of up to four numbers; a star stands for the remaining ones.
bool ReadAddress(const std::string& text, TCPAccessEntry* entry) {
    // For "10.0.*" the loop leaves numbers = 2, address = 0x0A00 and mask = 0xFFFF. Shifted by 16
    // bits, they become 0x0A000000 and 0xFFFF0000.
    const char *at = text.data(), *const end = at + text.size();
    uint32_t numbers = 0, address = 0, mask = 0;
    for (;; at++) {  // at++ skips the dot
        // The star must be the last character and follow at least one number.
        if (numbers && at + 1 == end && *at == '*') break;
        // The narrow type makes from_chars refuse anything above 255.
        uint8_t number;
        const auto read = std::from_chars(at, end, number);
        if (read.ec != std::errc() || ++numbers > 4) return false;
        address = address << 8 | number;
        mask = mask << 8 | 0xFF;
        at = read.ptr;
        if (at == end) break;
        if (*at != '.') return false;
    }
    const bool isPattern = at != end;
    // A full address needs four numbers, a pattern one to three. The shift below is therefore at
    // most 24 bits, never the undefined 32.
    if (isPattern ? numbers > 3 : numbers != 4) return false;
    const uint32_t missing = 8 * (4 - numbers);
    entry->address = address << missing;
    entry->mask = mask << missing;
    entry->kindFlags = isPattern ? TCPAccessEntry::kAddressPattern : TCPAccessEntry::kAddress;
    return true;
}

TCPAccessEntry::Kind KindOfHost(const std::string& text, TCPAccessEntry* entry) {
    if (text.empty()) return TCPAccessEntry::kInvalid;
    if (text == "*") return TCPAccessEntry::kAnyHost;
    if (text[0] == '*')
        return text[1] == '.' && IsHostName(text.substr(2)) ? TCPAccessEntry::kDomain : TCPAccessEntry::kInvalid;
    if (text.find_first_not_of("0123456789.*") != std::string::npos)
        return IsHostName(text) ? TCPAccessEntry::kHostName : TCPAccessEntry::kInvalid;
    return ReadAddress(text, entry) ? TCPAccessEntry::Kind(entry->kindFlags) : TCPAccessEntry::kInvalid;
}

// An empty result means that the name could not be resolved, which FindEntry treats as unknown and
// not as a mismatch.
std::vector<uint32_t> AddressesOf(const std::string& name) {
    uint8_t text[256];
    StdStringToPStr(name, text);
    NCAddressList** list = nullptr;
    std::vector<uint32_t> found;
    if (!NCStrToIPArray(text, nullptr, &list)) found.assign((*list)->ip, (*list)->ip + (*list)->cnt);
    // The list is freed also when the lookup has failed, since it may have been allocated by then.
    if (list) DSDisposeHandle(reinterpret_cast<UHandle>(list));
    return found;
}
bool HasAddress(const std::string& name, uint32_t address) {
    const std::vector<uint32_t> all = AddressesOf(name);
    return std::find(all.begin(), all.end(), address) != all.end();
}

// Whether this machine's name stands for the address. It means all addresses of the machine: many have 127.0.1.1 for
// the name in /etc/hosts, or nothing.
bool IsOwnAddress(const std::string& name, uint32_t address) {
    return StdStringCaseEqual(name, NCOwnName()) && HasAddress("", address);
}

// The name of an address. The name that its name server gives counts only when it leads back to the address: anybody
// can run such a server.
std::string NameOfAddress(uint32_t address) {
    uint8_t text[256];
    if (NCIPToStr2(address, text, 0)) return {};
    std::string name = PStrToStdString(text);
    in_addr itself;  // a number such as 10.0.0.5 or 0xa000005 leads back to the address without any name server
    if (inet_aton(name.c_str(), &itself) || !HasAddress(name, address)) return {};
    // Entries are stored in small letters and ends_with compares exactly.
    std::transform(name.begin(), name.end(), name.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; });
    return name;
}

// kUnknown says that the lookup gave nothing; what follows from it depends on strict and on
// whether the entry allows or forbids.
enum class Match { kNo, kYes, kUnknown };

// The last entry that applies. names: whether names may be looked up; if not, needsNames tells that they have to be.
const TCPAccessEntry* FindEntry(const std::vector<TCPAccessEntry>& list, uint32_t address, bool strict, bool names,
                                bool* needsNames) {
    // Filled when the first domain entry needs it, so one search asks for the peer's name at most
    // once.
    std::optional<std::string> peer;
    const auto matches = [&](const TCPAccessEntry& one) {
        if ((one.kindFlags & kAccessKind) == TCPAccessEntry::kHostName) {
            const std::vector<uint32_t> all = AddressesOf(one.text);
            if (all.empty()) return Match::kUnknown;
            return std::find(all.begin(), all.end(), address) != all.end() ? Match::kYes : Match::kNo;
        }
        if (!peer) peer = NameOfAddress(address);
        if (peer->empty()) return Match::kUnknown;
        const std::string domain = one.text.substr(1);  // includes the dot
        // With ".example.com", "a.example.com" matches, but "example.com" and "badexample.com" do
        // not.
        return peer->size() > domain.size() && peer->ends_with(domain) ? Match::kYes : Match::kNo;
    };
    for (size_t i = list.size(); i--;) {
        const TCPAccessEntry& one = list[i];
        const uint32_t kind = one.kindFlags & kAccessKind;
        if (kind == TCPAccessEntry::kAddress || kind == TCPAccessEntry::kAddressPattern) {
            if (!((address ^ one.address) & one.mask)) return &one;
            continue;
        }
        if (kind == TCPAccessEntry::kAnyHost) return &one;
        // Tested before names is looked at, so this machine's own name is also recognised in a
        // search without names.
        if (kind == TCPAccessEntry::kHostName && IsOwnAddress(one.text, address)) return &one;
        Match match = Match::kUnknown;
        if (kind != TCPAccessEntry::kInvalid) {
            // The search can't go on to earlier entries, because this one would take precedence if
            // it matched.
            if (!names) {
                *needsNames = true;
                return nullptr;
            }
            match = matches(one);
        }
        if (match == Match::kYes) return &one;
        // Under strict, a ban that can't be checked counts as a match, so a failing name server
        // does not lift it. An allowing entry in doubt is passed over. Invalid entries carry no
        // kAccessAllows, so under strict they forbid everyone whom no later entry has matched.
        if (match == Match::kUnknown && strict && !(one.kindFlags & kAccessAllows)) return &one;
    }
    return nullptr;
}

// A false answer is final only while *needsNames is still false; otherwise the caller has to ask
// again with names.
bool IsAllowed(const TCPAccessList& list, uint32_t address, bool strict, bool names, bool* needsNames,
               uint32_t right = kAccessAllows) {
    const auto allows = [&](uint32_t one) {
        const TCPAccessEntry* const entry = FindEntry(*list, one, strict, names, needsNames);
        return entry && entry->kindFlags & right;
    };
    if (!list) return false;
    if (allows(address)) return true;
    // Control needs an entry for the very address by which this machine came in.
    if (right == kAccessControls) return false;
    uint32_t own = 0;
    // When the first search has stopped at a name, its result is still open, and the machine's
    // other address must not decide in its place.
    if (*needsNames || NCStrToIPs(nullptr, &own) || !own) return false;
    if (address == kLoopbackAddress) return allows(own);
    return address == own && allows(kLoopbackAddress);
}

}  // namespace

TCPAccessEntry ParseTCPAccessEntry(const std::string& text) {
    TCPAccessEntry entry;
    // "c+" allows and gives control as well. There is no "c-": its sign would be read as 'c',
    // which makes the entry invalid.
    const bool controls = text.starts_with("c+");
    const size_t prefix = controls ? 2 : 1;
    const char sign = text.empty() ? '\0' : text[prefix - 1];
    if (sign == '+' || sign == '-') {
        std::string host = text.substr(prefix);
        for (char& c : host)
            if (c >= 'A' && c <= 'Z') c = char(c + 'a' - 'A');
        // The rights are added after this assignment, which would overwrite them.
        entry.kindFlags = KindOfHost(host, &entry);
        if (entry.kindFlags != TCPAccessEntry::kInvalid) {
            if (sign == '+') entry.kindFlags |= kAccessAllows | (controls ? uint32_t{kAccessControls} : 0);
            entry.text = std::move(host);
            return entry;
        }
    }
    // An invalid entry keeps its whole text, sign included, so that a message can show what was
    // written.
    entry.text = text;
    return entry;
}

// The form is an optional number, a sign and a pattern: "3+Main.vi" allows Main.vi with the number
// 3, and "-Main.vi" forbids it with usualNumber.
VIAccessEntry ParseVIAccessEntry(const std::string& text, int32_t usualNumber) {
    VIAccessEntry entry;
    entry.text = text;
    entry.number = usualNumber;
    const char* const end = text.data() + text.size();
    const char* at = text.data();
    // Testing for a digit first keeps from_chars from taking the sign '-' as part of a negative
    // number.
    if (at != end && IsDigit(*at)) {
        const auto read = std::from_chars(at, end, entry.number);
        // A number too large for the type leaves entry.number at usualNumber, and the entry gets
        // no kind.
        if (read.ec != std::errc()) return entry;
        at = read.ptr;
    }
    if (end - at < 2 || (*at != '+' && *at != '-') || text.find_first_of("\"|<>") != std::string::npos) return entry;
    entry.text.assign(at + 1, end);
    entry.kindFlags = entry.text == "*"                           ? VIAccessEntry::kAnyVI
                      : entry.text.find('/') != std::string::npos ? VIAccessEntry::kPath
                                                                  : VIAccessEntry::kName;
    if (*at == '+') entry.kindFlags |= kAccessAllows;
    return entry;
}

TCPAccessList BuildTCPAccessList(const std::vector<std::string>& texts) {
    auto list = std::make_shared<std::vector<TCPAccessEntry>>();
    for (const std::string& text : texts) {
        list->push_back(ParseTCPAccessEntry(text));
        // Invalid entries stay in the list, because a strict search lets them forbid.
        if (list->back().kindFlags == TCPAccessEntry::kInvalid)
            std::fprintf(stderr, "An access list in the settings has \"%s\", which names no machine.\n", text.c_str());
    }
    return list;
}
VIAccessList BuildVIAccessList(const std::vector<std::string>& texts, int32_t usualNumber) {
    auto list = std::make_shared<std::vector<VIAccessEntry>>();
    for (const std::string& text : texts) list->push_back(ParseVIAccessEntry(text, usualNumber));
    return list;
}

// The result points into the list, so it is valid only while the caller holds the list. The search
// may wait for a name server.
const TCPAccessEntry* TCPAccessLookup(const TCPAccessList& list, uint32_t address, bool strict) {
    bool needsNames = false;
    return list ? FindEntry(*list, address, strict, true, &needsNames) : nullptr;
}
bool TCPAccessAllowed(const TCPAccessList& list, uint32_t address, bool strict) {
    bool needsNames = false;
    return IsAllowed(list, address, strict, true, &needsNames);
}
// Looks up only the given address, without the exchange of loopback and own address that
// TCPAccessAllowed makes.
bool TCPAccessMayControl(const TCPAccessList& list, uint32_t address, bool strict) {
    const TCPAccessEntry* const entry = TCPAccessLookup(list, address, strict);
    return entry && entry->kindFlags & kAccessControls;
}
// A name that can't be resolved is refused; otherwise the first address found is tested strictly.
bool HostAllowed(const TCPAccessList& list, const std::string& host) {
    const std::vector<uint32_t> addresses = AddressesOf(host);
    return !addresses.empty() && TCPAccessAllowed(list, addresses.front(), true);
}

// answer is called once on each path, possibly before this function returns, so the caller must
// have its refcon ready beforehand.
void CheckTCPAccess(const TCPAccessList& list, uint32_t address, bool strict, AccessAnswer answer, uint64_t refcon,
                    uint32_t right) {
    struct Check {
        TCPAccessList list;
        uint32_t address;
        bool strict;
        AccessAnswer answer;
        uint64_t refcon;
        uint32_t right;
    };
    bool needsNames = false;
    const bool allowed = IsAllowed(list, address, strict, false, &needsNames, right);
    if (!needsNames) return answer(allowed, refcon);
    // Holds copies of all arguments, the shared pointer to the list among them, since the caller's
    // may be gone when run starts.
    auto check = std::make_unique<Check>(Check{list, address, strict, answer, refcon, right});
    const auto run = [](void* argument) {
        const std::unique_ptr<Check> its(static_cast<Check*>(argument));
        bool wasNeeded = false;
        its->answer(IsAllowed(its->list, its->address, its->strict, true, &wasNeeded, its->right), its->refcon);
    };
    // If the lookup isn't accepted, check still owns the object and the answer is no.
    if (!NCLookUpLater(run, check.get(), address)) return answer(false, refcon);
    // run owns the object now and may already have deleted it, so nothing here may touch it any
    // more.
    check.release();
}

// Works in two steps, the access check and then the lookup of the name, which is made only for a
// peer that is allowed. A refused one is answered at once with a null name. The Peer travels
// through both as a number.
void CheckTCPPeer(const TCPAccessList& list, uint32_t address, bool strict, PeerAnswer answer, uint64_t refcon) {
    struct Peer {
        uint32_t address;
        PeerAnswer answer;
        uint64_t refcon;
    };
    const auto isChecked = [](bool allowed, uint64_t its) {
        // Frees the Peer when access is refused; otherwise ownership passes on to hasName, which
        // frees it after its answer.
        std::unique_ptr<Peer> peer(reinterpret_cast<Peer*>(its));
        if (!allowed) return peer->answer(false, nullptr, peer->refcon);
        const auto hasName = [](ConstPStr name, uint64_t named) {
            const std::unique_ptr<Peer> done(reinterpret_cast<Peer*>(named));
            done->answer(true, name, done->refcon);
        };
        constexpr int32_t kPatienceMs = 2000;  // the peer waits, and a lost name server says nothing
        // Must be read before the call: arguments are evaluated in no fixed order, and release()
        // leaves peer null.
        const uint32_t ip = peer->address;
        NCIPToStrLater(ip, false, hasName, reinterpret_cast<uint64_t>(peer.release()), kPatienceMs);
    };
    CheckTCPAccess(list, address, strict, isChecked, reinterpret_cast<uint64_t>(new Peer{address, answer, refcon}));
}

const VIAccessEntry* VIAccessLookup(const VIAccessList& list, const std::string& name, Path path) {
    const std::string place = path ? PathRef(path).ToString() : std::string();
    // Without a colon rfind gives npos, and npos + 1 is 0, so the whole name is taken. "A:B.vi"
    // gives "B.vi".
    const std::string ownName = name.substr(name.rfind(':') + 1);  // without its libraries
    const auto fits = [](const std::string& pattern, const std::string& text) {
        return FStrFitsPat(pattern.data(), text.data(), int32_t(pattern.size()), int32_t(text.size())) != 0;
    };
    // A null list counts as empty, so no entry applies.
    for (size_t i = list ? list->size() : 0; i--;) {
        const VIAccessEntry& one = (*list)[i];
        const uint32_t kind = one.kindFlags & kAccessKind;
        // Settings can't hold the full name of a library's VI, so whoever forbids it names it alone.
        const bool forbidsOwnName = !(one.kindFlags & kAccessAllows) && fits(one.text, ownName);
        // A forbidding name entry may fit the VI's own name or its full one, an allowing entry
        // must fit the full name. Kinds other than name and path apply to every VI, which includes
        // entries that could not be parsed.
        const bool applies = kind == VIAccessEntry::kName   ? forbidsOwnName || fits(one.text, name)
                             : kind == VIAccessEntry::kPath ? fits(one.text, place)
                                                            : true;
        if (applies) return &one;
    }
    return nullptr;
}
bool VIAccessAllowed(const VIAccessList& list, const std::string& name, Path path) {
    const VIAccessEntry* const entry = VIAccessLookup(list, name, path);
    return entry && entry->kindFlags & kAccessAllows;
}
// A forbidding entry gives its number too, so this doesn't tell whether the VI is allowed. 0 can
// mean that no entry applies.
int32_t VIAccessNumber(const VIAccessList& list, const std::string& name, Path path) {
    const VIAccessEntry* const entry = VIAccessLookup(list, name, path);
    return entry ? entry->number : 0;
}
