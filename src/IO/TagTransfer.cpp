// Numbers are signed, of 32 bits, big-endian. Classes and devices stand as positions in a table of texts:
//
//     table    count N | N texts, each with a NUL in 256 bytes
//     filter   rescan | device | bits | sub-type class | kind | type class | table
//     list     table | rescan | kind | type class | bits | sub-type class | device | count | entries
//     entry    length | length | name | type class | sub-type class | device | flags | extra | 16 zeros
#include "IO/TagTransfer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "IO/Above.h"
#include "IO/TagClassNames.h"
#include "context/Bindings.h"
#include "context/QXTarget.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"

std::string RemoteTargetName(uint64_t context) {
    const QXTarget* const target = FindTargetOf(context);
    const std::string host = target ? ParseHostAndPort(target->GetName()).host : std::string();
    const bool isHere = host == "127.0.0.1" || StdStringCaseEqual(host, "localhost");
    return target && !isHere && target->GetIPAddress() ? target->GetName() : ViewedMachineOf(context);
}

// An entry with an empty name takes 7 numbers of 4 bytes and 16 zeros, 28 + 16 = 44. The reader
// uses this least size to refuse counts that the remaining bytes can't hold.
constexpr size_t kSlot = 256, kEntry = 44, kReserved = 16;

// Writing.

namespace {
// Names are collected apart from the bytes. PutTable writes those placed so far, so a name first
// placed after it would get a position that the reader doesn't find in the table.
class MessageWriter {
public:
    void Put(int32_t value) {
        const uint32_t swapped = __builtin_bswap32(uint32_t(value));
        m_bytes.append(reinterpret_cast<const char*>(&swapped), sizeof swapped);
    }
    void Put(const std::string& text) { m_bytes += text; }
    void PutZeros(size_t count) { m_bytes.append(count, '\0'); }
    // Negative numbers stand for no name and pass unchanged. Names 7, 9, 7 give 0, 1, 0. The
    // second search is needed because push_back may have made found invalid.
    int32_t Place(int32_t name) {  // the position of a name in the table
        if (name < 0) return name;
        const auto found = std::find(m_names.begin(), m_names.end(), name);
        if (found == m_names.end()) m_names.push_back(name);
        return int32_t(std::find(m_names.begin(), m_names.end(), name) - m_names.begin());
    }
    void PutTable() {
        Put(int32_t(m_names.size()));
        for (const int32_t name : m_names) {
            // Cleared for each name, so what follows the text in its 256 bytes goes out as zeros.
            char text[kSlot] = {};
            TagClassStringCopy(name, text);
            m_bytes.append(text, sizeof text);
        }
    }
    std::string Take() { return std::move(m_bytes); }

private:
    std::string m_bytes;
    std::vector<int32_t> m_names;
};
}  // namespace

std::string WriteTagListFilter(const TagListFilter& filter) {
    MessageWriter out;
    // Both classes take their positions before the device does: classes 5 and -1 with device 8
    // give 0, -1 and 1.
    const int32_t typeClass = out.Place(filter.typeClass), subTypeClass = out.Place(filter.subTypeClass);
    for (const int32_t value : {int32_t(filter.rescan), out.Place(filter.device), int32_t(filter.bits), subTypeClass,
                                int32_t(filter.kind), typeClass})
        out.Put(value);
    out.PutTable();
    return out.Take();
}

std::string FlattenTagList(const TagList& list) {
    MessageWriter out;
    const TagListFilter& filter = list.filter;
    // The table goes out before the numbers that point into it, so the names are placed first. The
    // later calls of Place only look positions up.
    for (const int32_t name : {filter.typeClass, filter.subTypeClass, filter.device}) out.Place(name);
    for (const TagListEntry& entry : list.entries)
        for (const int32_t name : {entry.typeClass, entry.subTypeClass, entry.device}) out.Place(name);
    out.PutTable();
    for (const int32_t value :
         {int32_t(filter.rescan), int32_t(filter.kind), out.Place(filter.typeClass), int32_t(filter.bits),
          out.Place(filter.subTypeClass), out.Place(filter.device), int32_t(list.entries.size())})
        out.Put(value);
    for (const TagListEntry& entry : list.entries) {
        const auto length = int32_t(entry.name.size());
        // The length goes out twice, and ReadEntries refuses an entry whose two lengths differ.
        out.Put(length);
        out.Put(length);
        out.Put(entry.name);
        for (const int32_t value : {out.Place(entry.typeClass), out.Place(entry.subTypeClass), out.Place(entry.device),
                                    int32_t(entry.flags), entry.extra})
            out.Put(value);
        out.PutZeros(kReserved);
    }
    return out.Take();
}

// Reading. Impossible data ends it.

namespace {
// A null m_at marks the message as impossible, and stays null. Take then answers null and Get
// answers 0, so callers can read several values in a row and check At once, before they use them.
class MessageReader {
public:
    MessageReader(const uint8_t* bytes, const uint8_t* end) : m_at(bytes), m_end(end) {}
    int32_t Get() {
        uint32_t value = 0;
        if (const uint8_t* const from = Take(sizeof value)) std::memcpy(&value, from, sizeof value);
        return int32_t(__builtin_bswap32(value));
    }
    const uint8_t* Take(size_t count) {
        // Compares with the bytes left instead of moving the pointer first, so a count such as
        // SIZE_MAX can't overflow it.
        if (!m_at || count > size_t(m_end - m_at)) return m_at = nullptr;
        return std::exchange(m_at, m_at + count);
    }
    int32_t GetCount(size_t sizeOfEach) {
        const int32_t count = Get();
        // With 1000 bytes left and 44 for each entry, a count of 22 passes and 23 fails. Dividing
        // avoids a product that could overflow.
        if (m_at && (count < 0 || size_t(count) > size_t(m_end - m_at) / sizeOfEach)) m_at = nullptr;
        return m_at ? count : 0;
    }
    void GetTable() {
        m_names.assign(size_t(GetCount(kSlot)), -1);
        for (int32_t& name : m_names) {
            char text[kSlot];
            // Take can't fail here, since GetCount has found 256 bytes for each name.
            std::memcpy(text, Take(kSlot), kSlot);
            text[kSlot - 1] = 0;
            name = TagClassStringIndex(text);
        }
    }
    // A position past the table gives -1 and doesn't end the reading. In a table of 3, position 2
    // is the last that finds a name.
    int32_t NameAt(int32_t place) const {
        if (place < 0) return place;
        return size_t(place) < m_names.size() ? m_names[size_t(place)] : -1;
    }
    const uint8_t* At() const { return m_at; }

private:
    const uint8_t* m_at;
    const uint8_t* const m_end;
    std::vector<int32_t> m_names;
};
}  // namespace

const uint8_t* ReadTagListFilter(const uint8_t* bytes, const uint8_t* end, TagListFilter* filter) {
    MessageReader in(bytes, end);
    TagListFilter read;
    read.rescan = uint32_t(in.Get());
    const int32_t device = in.Get();
    read.bits = uint32_t(in.Get());
    const int32_t subTypeClass = in.Get();
    read.kind = uint32_t(in.Get());
    const int32_t typeClass = in.Get();
    // The positions read above can be resolved only now, since the table follows them. The
    // caller's filter is written after this check, so a failure leaves it untouched.
    if (TryMgErr([&] { in.GetTable(); }) || !in.At()) return nullptr;
    read.typeClass = in.NameAt(typeClass);
    read.subTypeClass = in.NameAt(subTypeClass);
    read.device = in.NameAt(device);
    *filter = read;
    return in.At();
}

static void ReadEntries(MessageReader& in, std::vector<TagListEntry>* entries) {
    in.GetTable();
    in.Take(6 * sizeof(int32_t));  // skips the filter of the other machine's last question
    const int32_t count = in.GetCount(kEntry);
    for (int32_t i = 0; i < count && in.At(); i++) {
        TagListEntry entry;
        const int32_t length = in.Get();
        // Take(SIZE_MAX) is sure to fail, which marks the message as impossible when the lengths
        // differ or are negative. An empty name passes, since Take(0) answers a position.
        const uint8_t* const name = in.Get() == length && length >= 0 ? in.Take(size_t(length)) : in.Take(SIZE_MAX);
        if (!name) return;
        entry.name.assign(reinterpret_cast<const char*>(name), size_t(length));
        entry.typeClass = in.NameAt(in.Get());
        entry.subTypeClass = in.NameAt(in.Get());
        entry.device = in.NameAt(in.Get());
        entry.flags = uint32_t(in.Get());
        entry.extra = in.Get();
        in.Take(kReserved);
        // An entry cut off behind its name is added, too. StoreRemoteTagList then finds a null
        // position and drops the whole vector.
        entries->push_back(std::move(entry));
    }
}

const uint8_t* StoreRemoteTagList(const uint8_t* bytes, const uint8_t* end, const std::string& target, bool changed) {
    TagListFilter filter;
    bytes = ReadTagListFilter(bytes, end, &filter);
    if (!bytes) return nullptr;
    // Held from the search to the return, since the list found is changed in place.
    const TagListLock hold;
    TagList* const list = FindOrMakeTagList(filter, target, false);
    if (!list) return nullptr;
    // Such a message ends with the filter, so the stored entries and the time of the last scan
    // stay as they are.
    if (!changed) {
        list->remoteState = TagList::kIdle;
        return bytes;
    }
    MessageReader in(bytes, end);
    std::vector<TagListEntry> entries;
    if (TryMgErr([&] { ReadEntries(in, &entries); }) || !in.At()) return nullptr;
    list->entries = std::move(entries);
    list->EntriesChanged();
    list->ForgetServed();
    list->ApplyFilter(true, filter);
    list->remoteState = TagList::kAnswered;
    list->lastScan = MilliSecs();
    return in.At();
}

TagList* TagListForClient(const std::string& client, uint32_t id, const TagListFilter& filter, bool* changed) {
    // Without a list, RefreshForClient isn't called and the caller's flag becomes false.
    TagList* const list = FindOrMakeTagList(filter, "localhost", true);
    *changed = list && list->RefreshForClient(client, id, filter);
    return list;
}
