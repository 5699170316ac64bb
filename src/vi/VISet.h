// The VIs in memory. Each application context has a list, in which a VI stands before all its callers: a walk from the
// start meets callees before callers, and one from the end callers before callees. UI thread only.
#pragma once
#include <string>

#include "linker/LinkIdentity.h"

class VirtualInstrument;

enum class TestSetChange {
    kMembership,  // the VI enters or leaves memory
    kReorder,     // the VI only moves, since its callers or callees have changed
};
// Puts a VI into the list of its context. After an error it isn't in the list.
MgErr TestSetInsert(VirtualInstrument& vi, TestSetChange change = TestSetChange::kMembership);
bool TestSetRemove(VirtualInstrument& vi, TestSetChange change = TestSetChange::kMembership);  // false: it was in none
// Restores the order when a VI has become a caller of another one.
MgErr TestSetOrder(VirtualInstrument& caller, VirtualInstrument& callee);

// Tells whether an old pointer is still that of a VI in memory; it may point anywhere.
bool IsValidVI(const VirtualInstrument* vi);
VirtualInstrument* FindVIByIdentity(const LinkIdentity& identity);        // null when the VI isn't in memory
VirtualInstrument* FindMasterVIByIdentity(const LinkIdentity& identity);  // for a clone's identity: its master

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
    TestSetIterator* const m_outer;  // all iterators are in one chain
};
class TopDownTestSetIterator : public TestSetIterator {  // the same walk, callers first
public:
    explicit TopDownTestSetIterator(uint64_t context) : TestSetIterator(context, true) {}
};

// A name for a new VI, unused in the context: "Untitled 3". The name of a probe begins with its number, followed by the
// name of what it shows.
std::string NewUntitledName(uint16_t kind, uint64_t context, const std::string& probed = {});
// Puts such a name in place of the last name in a path. For a probe, that last name tells what it shows.
MgErr NewUntitledPath(Path path, uint16_t kind, uint64_t context);
// A name for a temporary copy of a VI; it isn't used in any context.
std::string MakeTempVIName(const std::string& base);
