// The VIs in memory. Each application context has its own in one list, where a VI stands before all that call it: who
// walks it from the start meets callees before callers, and from the end callers before callees. UI thread only.
#pragma once
#include <string>

#include "linker/LinkIdentity.h"

class VirtualInstrument;

enum class TestSetChange {
    kMembership,  // the VI comes into memory, or leaves it
    kReorder,     // it only moves, because its callers or callees are others now
};
// Into the set of its context. An error leaves it out.
MgErr TestSetInsert(VirtualInstrument& vi, TestSetChange change = TestSetChange::kMembership);
bool TestSetRemove(VirtualInstrument& vi, TestSetChange change = TestSetChange::kMembership);  // false: in none
// When one has become a caller of the other, which then stands before it.
MgErr TestSetOrder(VirtualInstrument& caller, VirtualInstrument& callee);

// Whether a pointer from earlier still is that of a VI in memory; it may point anywhere.
bool IsValidVI(const VirtualInstrument* vi);
VirtualInstrument* FindVIByIdentity(const LinkIdentity& identity);        // null when it is not in memory
VirtualInstrument* FindMasterVIByIdentity(const LinkIdentity& identity);  // for a clone the VI that it is one of

// Walks the VIs of a context, callees first. What happens to the current one, or to any other, is no matter:
//
//     for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();)
class TestSetIterator {
public:
    explicit TestSetIterator(uint64_t context) : TestSetIterator(context, false) {}
    ~TestSetIterator();
    TestSetIterator(const TestSetIterator&) = delete;
    TestSetIterator& operator=(const TestSetIterator&) = delete;
    VirtualInstrument* Next();  // null at the end

protected:
    TestSetIterator(uint64_t context, bool topDown);

private:
    friend bool TestSetRemove(VirtualInstrument& vi, TestSetChange change);
    VirtualInstrument* After(const VirtualInstrument* vi) const;

    const bool m_topDown;
    VirtualInstrument* m_next;
    TestSetIterator* const m_outer;  // all of them are chained
};
class TopDownTestSetIterator : public TestSetIterator {  // callers first
public:
    explicit TopDownTestSetIterator(uint64_t context) : TestSetIterator(context, true) {}
};

// Names for new VIs, which nothing in the context has: "Untitled 3". That of a probe begins with its number and goes on
// with what it shows.
std::string NewUntitledName(uint16_t kind, uint64_t context, const std::string& probed = {});
// The same in the place of a path's last name, which is what a probe shows.
MgErr NewUntitledPath(Path path, uint16_t kind, uint64_t context);
// For a copy of a VI that is in memory for a while only; nothing in any context has this name.
std::string MakeTempVIName(const std::string& base);
