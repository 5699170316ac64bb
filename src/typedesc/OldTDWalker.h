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

// The first versions whose records have...
constexpr uint32_t kOldTDStringKinds = 0x04502005;      // the length class of texts
constexpr uint32_t kOldTDPlainVariants = 0x06002055;    // no word behind a variant
constexpr uint32_t kOldTDTagTypes = 0x06006012;         // the type of a tag
constexpr uint32_t kOldTDIVINames = 0x06102025;         // the class name of an IVI session inside a text
constexpr uint32_t kOldTDTwoClassNames = 0x08002035;    // always both names of a user-defined class
constexpr uint32_t kOldTDObjectFlags = 0x08002127;      // what follows the class of an object refnum, in bits
constexpr uint32_t kOldTDTagTexts = 0x08102000;         // the class name of a user-defined tag

// The word behind the kind of a .NET refnum, whose class has two texts: its assembly and its name.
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
// Whether the class of an automation refnum stands there in a layout that nothing reads any more.
constexpr bool HasLostAutomationClass(uint32_t version) {
    return version < 0x05106016 || (version >= 0x06002001 && version < 0x06002022);
}
constexpr size_t PaddedTextSize(size_t length) { return (length + 2) & ~size_t{1}; }

// Steps over the fields of records in the order in which they stand, and never past the end of one.
class OldTDWalker {
public:
    enum Order { kNative, kToNative, kToStandard };
    // The last two change the order of each number as it is passed. Dry: they only look whether they could.
    explicit OldTDWalker(uint32_t version, Order order = kNative, bool dry = false)
        : m_version(version), m_order(order), m_converts(order != kNative && !dry) {}

    // Through a record and all inside it. False when something does not fit, or the type code is none.
    bool Walk(const uint8_t* record, const uint8_t* limit);
    // The same for the id of a refnum alone, which begins with the refnum kind. *size: its bytes.
    bool WalkOMId(const uint8_t* id, const uint8_t* limit, size_t* size);

    struct Body {
        std::vector<const uint8_t*> elts;  // the records in it
        // Behind them the times of a function, or the class names of an object refnum; null when there are none.
        const uint8_t* tail = nullptr;
        const uint8_t* end = nullptr;  // where the label stands
    };
    // Of one record, without looking into the others. For a refnum id, the records in that.
    bool List(const uint8_t* record, const uint8_t* limit, Body* body);
    bool ListOMId(const uint8_t* id, const uint8_t* limit, Body* body);

private:
    bool IsStandard() const { return m_order == kToNative; }
    size_t Left() const { return m_failed ? 0 : static_cast<size_t>(m_end - m_at); }
    void Fail() { m_failed = true; }
    uint16_t Peek() const;
    uint16_t Word();
    uint32_t Long();
    void Put(const uint8_t* at, uint16_t value) const;  // in the order that the record gets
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
    const uint8_t* m_at = nullptr;  // in the innermost record
    const uint8_t* m_end = nullptr;
    const uint8_t* m_start = nullptr;  // even offsets count from here
};

// The record inside the type definitions; of a record that has been walked.
const uint8_t* SkipTypedefPrefix(const uint8_t* record);
void ReportOldTDCode(int32_t typeCode);  // that nothing can be made of it
