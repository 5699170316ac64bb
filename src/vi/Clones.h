// Clones of VIs whose calls run at the same time. Each clone has a number, and a name made of it. The file of a VI may
// remember the numbers of its calls, so that the names stay the same. UI thread only.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/MgTypes.h"

class QXDataReader;
class QXDataWriter;
class VirtualInstrument;

struct CloneSite {  // the place where a clone is called
    LinkIdentity caller;
    int32_t callerClone;  // the number of the caller's clone that calls; 0: the caller itself
    int32_t call;         // identifies the call within the caller's code
    int32_t Compare(const CloneSite& other) const;
};
CloneSite SiteOfCall(const VirtualInstrument& caller, int32_t call);  // caller: maybe a clone

// The free numbers for clones, from 1 on. The lowest is taken first.
class FreeNumbers {
public:
    struct Range {
        int32_t first, last;
    };
    int32_t Take();             // 0 when all numbers are in use
    bool Take(int32_t number);  // false when the number is in use
    void GiveBack(int32_t number);
    const std::vector<Range>& Ranges() const { return m_ranges; }  // in ascending order, with gaps between them

private:
    std::vector<Range> m_ranges{{1, 0x7ffffffe}};
};

class CloneNumbers {
public:
    MgErr Take(const CloneSite& site, uint32_t* number);
    void GiveBack(uint32_t number);                  // ignores numbers that aren't in use
    const CloneSite* SiteOf(uint32_t number) const;  // null when the number isn't in use
    void RenameCaller(const LinkIdentity& old, const LinkIdentity& now);

    // Reads the resource 'CLNM' of the VI. The numbers in it are reserved for their calls. After an error there are
    // none.
    MgErr Read(QXDataReader& reader, uint64_t context);
    MgErr Write(QXDataWriter& writer) const;

private:
    struct Record {
        CloneSite site;
        int32_t number;
        bool isTaken;
    };
    std::vector<Record>::iterator Find(const CloneSite& site);  // the first record that doesn't lie before the site
    void Sort();

    std::vector<Record> m_records;  // sorted by site, then by number
    size_t m_readCount = 0;         // how many records from Read no call has taken yet
    FreeNumbers m_free;
};

// The name of a clone: that of its master, and a number, "Lib.qxlib:Main.vi:4210001". Null when memory runs out.
LinkIdentity MakeCloneName(uint32_t number, const LinkIdentity& master);

// Makes a clone that belongs to the caller; deleting it frees the number. It has no memory to run in yet.
VirtualInstrument* NewCloneVI(MgErr* err, VirtualInstrument& of, const CloneSite& site);
