// Old type records: the form in which older versions, external code and protocols describe a type. Numbers are native
// in memory; saved ones are in standard order, big-endian.
//
//   u16 size | u8 type code | u8 flags | body by type code | label, when the type word has 0x4000
//
// The types that a type is made of stand in its body as whole records. Texts have a length byte and are padded to an
// even size unless the table of bodies says otherwise. A type definition wraps the record of the type itself; their
// label stands behind that, or in it.
//
// Records come from files, peers and external code: whoever reads one lets an OldTDWalker go through it first.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

enum OldTDFlags : uint16_t { kOldTDEphemeral = 0x0200, kOldTDNamed = 0x4000, kOldTDFlag3 = 0x8000 };
constexpr size_t kLargestOldTD = 65535;
constexpr uint32_t kMostNestedOldTDs = 256;

// The first versions whose records have:
constexpr uint32_t kOldTDStringKinds = 0x04502005;    // the length class of texts
constexpr uint32_t kOldTDPlainVariants = 0x06002055;  // no word behind variants
constexpr uint32_t kOldTDTagTypes = 0x06006012;       // the type of tags
constexpr uint32_t kOldTDIVINames = 0x06102025;       // the class name of an IVI session inside of a text
constexpr uint32_t kOldTDTwoClassNames = 0x08002035;  // always both names of a user-defined class
constexpr uint32_t kOldTDObjectFlags = 0x08002127;    // flags for the data behind an object refnum's class
constexpr uint32_t kOldTDTagTexts = 0x08102000;       // the class name of user-defined tags

// The word behind the kind of a .NET refnum. Its class has two texts: the assembly and the name.
constexpr uint16_t kOldTDDotNetClass = 0x0310, kOldTDDotNetTexts = 0x0300;

inline uint16_t OldTDWord(const uint8_t* at) {
    uint16_t value;
    __builtin_memcpy(&value, at, sizeof value);
    return value;
}
inline uint32_t OldTDLong(const uint8_t* at) {
    uint32_t value;
    __builtin_memcpy(&value, at, sizeof value);
    return value;
}
// True when automation refnums of this version have their class in a layout that is no longer read.
constexpr bool HasLostAutomationClass(uint32_t version) {
    return version < 0x05106016 || (version >= 0x06002001 && version < 0x06002022);
}
constexpr size_t PaddedTextSize(size_t length) { return (length + 2) & ~size_t{1}; }

// Walks over the fields of records in their order, and never beyond the end of a record.
class OldTDWalker {
public:
    enum Order { kNative, kToNative, kToStandard };
    // kToNative and kToStandard convert each number on the way. dry: only checks whether that would be possible.
    explicit OldTDWalker(uint32_t version, Order order = kNative, bool dry = false)
        : m_version(version), m_order(order), m_converts(order != kNative && !dry) {}

    // Walks over a record and all records within it. False when its size is wrong, or a type code is unknown.
    bool Walk(const uint8_t* record, const uint8_t* limit);
    // Walks over the id of a refnum, which begins with the refnum kind. *size: the number of its bytes.
    bool WalkOMId(const uint8_t* id, const uint8_t* limit, size_t* size);

    struct Body {
        std::vector<const uint8_t*> elts;  // the records within it
        // What follows these records: the times of a function, or the class names of an object refnum. Null: nothing.
        const uint8_t* tail = nullptr;
        const uint8_t* end = nullptr;  // the place of the label
    };
    // Lists a single record, without walking into those within it. ListOMId does the same for a refnum id.
    bool List(const uint8_t* record, const uint8_t* limit, Body* body);
    bool ListOMId(const uint8_t* id, const uint8_t* limit, Body* body);

private:
    bool IsStandard() const { return m_order == kToNative; }
    size_t Left() const { return m_failed ? 0 : static_cast<size_t>(m_end - m_at); }
    void Fail() { m_failed = true; }
    uint16_t Peek() const;
    uint16_t Word();
    uint32_t Long();
    void Put(const uint8_t* at, uint16_t value) const;  // writes in the order of the converted record
    void Skip(size_t count);
    void Text();
    void PaddedText();
    void Pad();

    void Record(const uint8_t* record, const uint8_t* limit);
    bool EltFits() const;
    void Elt();
    void OptionalElt(bool kept);
    void Tag();
    void Refnum(uint16_t typeWord, bool alone);
    void Automation();
    void ObjectRefnum();
    uint16_t ObjectFlags(bool* has);
    void EventRegistration();

    uint32_t m_version;
    Order m_order;
    bool m_converts;
    bool m_failed = false;
    uint32_t m_depth = 0;
    Body* m_list = nullptr;
    const uint8_t* m_at = nullptr;  // the position in the innermost record
    const uint8_t* m_end = nullptr;
    const uint8_t* m_start = nullptr;  // fields are aligned to even distances from here
};

// The record behind the prefixes of type definitions. It must have been walked over before.
const uint8_t* SkipTypedefPrefix(const uint8_t* record);
void ReportOldTDCode(int32_t typeCode);  // reports a type code that isn't supported
