// Clones of VIs whose calls run at the same time. A clone has a number, and a name that is made of it. The file of a VI
// may remember which call has which number, so that the names stay. UI thread only.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/MgTypes.h"

class QXDataReader;
class QXDataWriter;
class VirtualInstrument;

struct CloneSite {  // where a clone is called
    LinkIdentity caller;
    int32_t keyA, keyB;  // of the call in its caller
    int32_t Compare(const CloneSite& other) const;
};

// From 1 on, the lowest first.
class FreeNumbers {
public:
    struct Range {
        int32_t first, last;
    };
    int32_t Take();             // 0 when all are in use
    bool Take(int32_t number);  // false when it is in use
    void GiveBack(int32_t number);
    const std::vector<Range>& Ranges() const { return m_ranges; }  // in order, with gaps between them

private:
    std::vector<Range> m_ranges{{1, 0x7ffffffe}};
};

class CloneNumbers {
public:
    MgErr Take(const CloneSite& site, uint32_t* number);
    void GiveBack(uint32_t number);                  // nothing happens for one that was not taken
    const CloneSite* SiteOf(uint32_t number) const;  // null for one that was not taken
    void RenameCaller(const LinkIdentity& old, const LinkIdentity& now);

    // As the resource 'CLNM' of the VI. What is read here is free until its call takes it. On an error nothing is left.
    MgErr Read(QXDataReader& reader, uint64_t context);
    MgErr Write(QXDataWriter& writer) const;

private:
    struct Record {
        CloneSite site;
        int32_t number;
        bool isTaken;
    };
    std::vector<Record>::iterator Find(const CloneSite& site);  // the first that is not before it
    void Sort();

    std::vector<Record> m_records;  // by site, then by number
    size_t m_readCount = 0;         // of those that Read has left and no call has taken yet
    FreeNumbers m_free;
};

// Its master's name and a number: "Lib.qxlib:Main.vi:4210001". Null when memory runs out.
LinkIdentity MakeCloneName(uint32_t number, const LinkIdentity& master);

// Belongs to the caller, whose deleting it gives the number back. It has no memory to run in yet.
VirtualInstrument* NewCloneVI(MgErr* err, VirtualInstrument& of, const CloneSite& site);
