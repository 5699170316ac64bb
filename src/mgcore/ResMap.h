// The map of a resource file: which resources it holds, in memory and as bytes. In memory it is one handle in native
// byte order with the layout of the file, without gaps:
//
//     0   header of the file: 0 'RSRC' | 4 0D 0A | 6 u16 version | 8 file type | 12 creator | 16 u32 map offset
//                             | 20 u32 map size | 24 u32 data offset | 28 u32 data size
//     32  8 reserved bytes | 40 u32 attributes | 44 u32 offset of the type list, 52 | 48 u32 offset of the name list or
//     0 52  types - 1, then for each type, in the order in which they were added: 0 type | 4 resources - 1
//         | 8 offset of its entries from 52
//     ..  the entries, by types: 0 id | 4 offset of its name in the name list or -1 | 8 u32 attributes
//         | 12 u32 offset of its data in the data area | 16 u32 cookie of the loaded resource, in the file 0
//     ..  name list: one length byte and the text each, in the order in which they were added
//
// A map without resources ends after 52 bytes. All pointers into the map are valid until the next Add or Remove.
#pragma once
#include "mgcore/MemoryManager.h"
#include "qxrt/Resources.h"

struct ResHeader {
    uint32_t magic;
    uint8_t lineEnd[2];
    uint16_t version;
    uint32_t fileType;
    uint32_t creator;
    uint32_t mapOffset;
    uint32_t mapSize;
    uint32_t dataOffset;
    uint32_t dataSize;

    static constexpr uint32_t kSize = 32;
    // An upper bound for all sizes and offsets in a file, and for the file itself.
    static constexpr uint32_t kLimit = 0x80000000;
    static ResHeader New(uint32_t fileType, uint32_t creator);  // the header of a file without resources
    void Read(const uint8_t* bytes);
    void Write(uint8_t* bytes) const;
    bool IsRecognised() const;
    int32_t Check(uint64_t fileSize) const;  // 0, or the number of the check that has failed
};
static_assert(sizeof(ResHeader) == ResHeader::kSize);

struct ResType {
    uint32_t type;
    int32_t last;  // the number of resources less 1
    uint32_t entriesOffset;

    uint32_t Count() const { return static_cast<uint32_t>(last) + 1; }
};

struct ResEntry {
    int32_t id;
    int32_t nameOffset;
    uint32_t attributes;
    uint32_t dataOffset;
    uint32_t resource;
};

// Attributes of resources.
constexpr uint32_t kResChanged = 2;  // the data are not written yet
constexpr uint32_t kResProtected = 8;
constexpr uint32_t kResAttributes = 2 | 4 | 8 | 16 | 32;  // all attributes that a file may contain
// Attributes of maps.
constexpr uint32_t kResMapChanged = 32;
constexpr uint32_t kResMapReadOnly = 128;
constexpr uint32_t kResMapAttributes = 32 | 64 | 128;

class ResMap {
public:
    static constexpr uint32_t kEmptySize = 52;
    enum Validation { kStrict, kWeak };  // kWeak checks only what reading and changing the map relies on
    enum : int32_t { kHeadersDiffer = 7, kTypesBeyondMap = 11, kNamesBeyondMap = 12 };  // the numbers of some checks

    MgErr MakeEmpty(const ResHeader& header);  // 0 or kErrNoMemory
    // Reads the map of a file with this header. When a check fails, *failedCheck is its number, and the result is 42.
    MgErr Read(const ResHeader& header, const uint8_t* bytes, size_t size, Validation validation, int32_t* failedCheck);
    MgErr CopyFrom(const ResMap& other);
    void Dispose();
    bool IsMade() const { return bool(m_map); }

    ResHeader& Header() { return Start()->header; }
    const ResHeader& Header() const { return Start()->header; }
    uint32_t& Attributes() { return Start()->attributes; }
    uint32_t Size() const { return m_size; }
    void Write(uint8_t* bytes) const;  // writes Size() bytes

    uint32_t CountTypes() const { return m_types; }
    uint32_t Count() const { return m_entries; }  // of all types
    ResType* Types() const { return reinterpret_cast<ResType*>(*m_map.Get() + kEmptySize + 4); }
    ResType* FindType(uint32_t type) const;  // null for none
    const ResType* TypeOf(const ResEntry* entry) const;
    ResEntry* Entries() const { return reinterpret_cast<ResEntry*>(Types() + m_types); }  // the entries of all types
    ResEntry* Entries(const ResType* type) const;
    ResEntry* Find(uint32_t type, int32_t id) const;  // null for none
    ConstPStr Name(const ResEntry* entry) const;      // empty for an entry without a name

    // The new entry is marked as changed. kErrResCannotAdd when the id is in use. After any failure the map is as
    // before.
    MgErr Add(uint32_t type, int32_t id, ConstPStr name, ResEntry** entry);
    void Remove(const ResEntry* entry);

private:
    struct Head {
        ResHeader header;
        uint8_t reserved[8];
        uint32_t attributes;
        uint32_t typesOffset;
        uint32_t namesOffset;
    };
    static_assert(sizeof(Head) == kEmptySize);
    class Checker;

    Head* Start() const { return reinterpret_cast<Head*>(*m_map.Get()); }
    uint8_t* Names() const { return reinterpret_cast<uint8_t*>(Entries() + m_entries); }
    uint32_t NamesSize() const;
    uint32_t OffsetOf(const void* place) const;
    void OpenGap(uint32_t offset, uint32_t size);
    void CloseGap(uint32_t offset, uint32_t size);
    void RemoveName(const ResEntry* entry);
    void SortById();
    void LayOut();  // call it after a change: sets the map's size and all offsets in it

    AutoDSHandle<> m_map;
    uint32_t m_size = 0;  // the handle may be larger
    uint32_t m_types = 0;
    uint32_t m_entries = 0;
};
