/*
 * Gives each new clone of a VI a number, builds names from such numbers and makes the clone
 * itself. NewCloneVI asks the master's CloneNumbers for a number, which looks first for a record
 * that Read has reserved for the same call and otherwise takes the lowest number from FreeNumbers.
 * No number is in a free range and in a record at once: Read takes its numbers out of the ranges,
 * and GiveBack moves a number from its record back to them. Searches by site rely on the order
 * that Compare defines.
 */
#include "vi/Clones.h"

#include <algorithm>
#include <string>

#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "vi/VISet.h"

int32_t CloneSite::Compare(const CloneSite& other) const {
    // SameRecord spares the full comparison of names when both callers share a record.
    if (const int32_t order = caller.SameRecord(other.caller) ? 0 : caller.Compare(other.caller)) return order;
    if (callerClone != other.callerClone) return callerClone < other.callerClone ? -1 : 1;
    return call == other.call ? 0 : call < other.call ? -1 : 1;
}
CloneSite SiteOfCall(const VirtualInstrument& caller, int32_t call) {
    // All clones of a caller give the identity of their master here, and differ only in the second
    // field.
    return {caller.GetMasterVI()->Identity(), static_cast<int32_t>(caller.GetCloneNumber()), call};
}

int32_t FreeNumbers::Take() {
    if (m_ranges.empty()) return 0;
    // A range is never left empty: after its last number it goes, so that front() has a number to
    // give whenever there is a range.
    const int32_t number = m_ranges.front().first++;
    if (m_ranges.front().first > m_ranges.front().last) m_ranges.erase(m_ranges.begin());
    return number;
}

static auto RangeAt(std::vector<FreeNumbers::Range>& ranges, int32_t number) {  // the first to end at number or later
    return std::lower_bound(ranges.begin(), ranges.end(), number,
                            [](const FreeNumbers::Range& range, int32_t value) { return range.last < value; });
}

// Shrinks or splits the range that holds the number. From {3, 9}, taking 9 leaves {3, 8}, taking 3
// leaves {4, 9}, and taking 5 leaves {3, 4} and {6, 9}.
bool FreeNumbers::Take(int32_t number) {
    const auto range = RangeAt(m_ranges, number);
    if (range == m_ranges.end() || number < range->first) return false;
    if (number == range->last) {
        if (range->first < range->last--) return true;
        m_ranges.erase(range);
    } else if (const Range before{range->first, number - 1}; range->first = number + 1, before.first <= before.last) {
        // The upper part was cut before this, because the insertion makes the iterator invalid.
        m_ranges.insert(range, before);
    }
    return true;
}

// Keeps the ranges apart by joining neighbours: with {1, 4} and {6, 9} free, giving back 5 leaves
// the one range {1, 9}. Numbers below 1 and those that are free already change nothing.
void FreeNumbers::GiveBack(int32_t number) {
    auto next = RangeAt(m_ranges, number);
    if (number < 1 || (next != m_ranges.end() && next->first <= number)) return;
    const bool joinsNext = next != m_ranges.end() && next->first == number + 1;
    const bool joinsPrevious = next != m_ranges.begin() && next[-1].last == number - 1;
    if (joinsNext && joinsPrevious) {
        next[-1].last = next->last;
        m_ranges.erase(next);
    } else if (joinsNext) {
        next->first = number;
    } else if (joinsPrevious) {
        next[-1].last = number;
    } else {
        m_ranges.insert(next, {number, number});
    }
}

std::vector<CloneNumbers::Record>::iterator CloneNumbers::Find(const CloneSite& site) {
    return std::lower_bound(
        m_records.begin(), m_records.end(), site,
        [](const Record& record, const CloneSite& wanted) { return record.site.Compare(wanted) < 0; });
}

void CloneNumbers::Sort() {
    std::sort(m_records.begin(), m_records.end(), [](const Record& a, const Record& b) {
        const int32_t order = a.site.Compare(b.site);
        return order ? order < 0 : a.number < b.number;
    });
}

MgErr CloneNumbers::Take(const CloneSite& site, uint32_t* number) {
    // One call may have several clones, when its caller runs several times at once, and thousands when nobody waits for
    // its end.
    const auto end =
        std::upper_bound(m_records.begin(), m_records.end(), site,
                         [](const CloneSite& wanted, const Record& record) { return wanted.Compare(record.site) < 0; });
    // Without unclaimed records from Read there is nothing to look for, which spares a walk over
    // all clones of a busy call.
    if (m_readCount) {
        const auto record = std::find_if(Find(site), end, [](const Record& one) { return !one.isTaken; });
        if (record != end) {
            record->isTaken = true;
            m_readCount--;
            *number = static_cast<uint32_t>(record->number);
            return kErrNone;
        }
    }
    return TryMgErr([&]() -> MgErr {
        // The record comes first: if the insertion fails for lack of memory, no number has been
        // taken yet that would be lost.
        const auto record = m_records.insert(end, {site, 0, true});
        record->number = m_free.Take();
        if (!record->number) {
            m_records.erase(record);
            return kErrNoMemory;
        }
        *number = static_cast<uint32_t>(record->number);
        return kErrNone;
    });
}

// A number that is only reserved doesn't count as in use, so SiteOf and GiveBack pass over it.
static auto HasNumber(uint32_t number) {
    return [number](const auto& one) { return one.isTaken && static_cast<uint32_t>(one.number) == number; };
}
const CloneSite* CloneNumbers::SiteOf(uint32_t number) const {
    const auto record = std::find_if(m_records.begin(), m_records.end(), HasNumber(number));
    return record == m_records.end() ? nullptr : &record->site;
}
void CloneNumbers::GiveBack(uint32_t number) {
    const auto record = std::find_if(m_records.begin(), m_records.end(), HasNumber(number));
    if (record == m_records.end()) return;
    // A number that came from Read loses its reservation here as well, and any call may get it
    // next. m_readCount stays, since Take has already lowered it for this record.
    m_records.erase(record);
    TryMgErr([&] { m_free.GiveBack(static_cast<int32_t>(number)); });  // without memory the number isn't used again
}

void CloneNumbers::RenameCaller(const LinkIdentity& old, const LinkIdentity& now) {
    for (Record& record : m_records)
        if (record.site.caller == old) record.site.caller = now;
    // The caller is the first key of the order, so the binary searches would miss records without
    // this.
    Sort();
}

// Big-endian: "CLNM" | u32 records | for each: u32 number | u32 call | u32 clone of the caller | names of the caller
constexpr uint32_t kCloneNamesTag = FourCC("CLNM");

MgErr CloneNumbers::Read(QXDataReader& reader, uint64_t context) {
    *this = {};
    // With another tag the table stays empty, and the result is an error only if the reader has
    // one.
    if (reader.ReadFourCC() != kCloneNamesTag) return reader.Status();
    const uint32_t count = reader.ReadUInt32();
    const MgErr err = TryMgErr([&]() -> MgErr {
        for (uint32_t i = 0; i < count; i++) {
            const uint32_t number = reader.ReadUInt32(), call = reader.ReadUInt32(), clone = reader.ReadUInt32();
            QualifiedName caller;
            const MgErr failed = caller.Unflatten(reader);
            if (failed || reader.Status()) return failed ? failed : reader.Status();
            // This also drops 0 and 0x7fffffff, which lie outside the free ranges. When a number
            // occurs twice, the first record keeps it.
            if (number > INT32_MAX || !m_free.Take(static_cast<int32_t>(number))) continue;  // the number is taken
            m_records.push_back({{LinkIdentity::Intern(caller, context, nullptr), static_cast<int32_t>(clone),
                                  static_cast<int32_t>(call)},
                                 static_cast<int32_t>(number),
                                 false});
        }
        Sort();
        m_readCount = m_records.size();
        return reader.Status();
    });
    // Drops the records read so far, and makes their numbers free again.
    if (err) *this = {};
    return err;
}

MgErr CloneNumbers::Write(QXDataWriter& writer) const {
    writer.WriteFourCC(kCloneNamesTag);
    writer.WriteUInt32(static_cast<uint32_t>(m_records.size()));
    // Reserved records that no call has taken are written too, so a reservation outlasts a save in
    // which its call had no clone.
    for (const Record& record : m_records) {
        writer.WriteUInt32(static_cast<uint32_t>(record.number));
        writer.WriteUInt32(static_cast<uint32_t>(record.site.call));
        writer.WriteUInt32(static_cast<uint32_t>(record.site.callerClone));
        if (const MgErr err = record.site.caller.GetQualifiedName().Flatten(writer)) return err;
    }
    return writer.Status();
}

LinkIdentity MakeCloneName(uint32_t number, const LinkIdentity& master) {
    const bool isSimple = GetSetting("simpleCloneSuffixes");
    QualifiedName name;
    // With the hash 421, clone 1 gets 4210001. The result is cut to 32 bits; the simple form is
    // just the number.
    const uint32_t suffix = isSimple ? number : master.GetHash() * 10000 + number;
    if (name.Assign(master.GetQualifiedName()) || name.Insert(std::to_string(suffix), name.Size())) return {};
    return master.WithQualifiedName(name);
}

VirtualInstrument* NewCloneVI(MgErr* err, VirtualInstrument& of, const CloneSite& site) {
    // When the VI is a clone itself, the new one still comes from the master, which has the
    // numbers for all of them.
    VirtualInstrument& master = *of.GetMasterVI();
    uint32_t number = 0;
    *err = TryMgErr([&] { return master.GetCloneNumbers().Take(site, &number); });
    if (*err) return nullptr;
    VirtualInstrument* const clone = master.Clone(number);
    *err = clone ? kErrNone : MgErr{kErrNoMemory};
    // A clone joins the set of VIs only if its master is in it.
    if (clone && master.inSet.place) *err = TestSetInsert(*clone);
    if (!*err) return clone;
    // This is reached with or without a clone. Deleting null does nothing, and GiveBack ignores a
    // number that has no taken record, so it may have been returned before.
    delete clone;
    master.GetCloneNumbers().GiveBack(number);
    return nullptr;
}
