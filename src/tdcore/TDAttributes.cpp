/*
 * Stores, saves, compares and shares the label, typedef, enumeration and unit attributes of type
 * descriptors. An attribute is filled through its setters or ReadAttr while it is private; the
 * Intern functions then look for an equal one in the dictionary of its class, or file a copy
 * there. That lookup rests on Hash and IsEqual, so equal contents must give equal hashes, and code
 * that changes contents calls ClearHash. FlatAttrSize, WriteAttr and ReadAttr follow one saved
 * layout and have to change together. Label and item texts keep their length byte in memory too,
 * so they can be hashed and compared whole.
 */
#include "tdcore/TDAttributes.h"

#include <cstring>
#include <string_view>

#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDUtility.h"

namespace {

// Makes the text of an attribute from a short string: the length byte, then at most 255 bytes.
std::string MakePStr(const void* bytes, size_t length) {
    // The length has to fit in one byte. A text of 300 bytes is cut to 255; without the cut the
    // byte would hold 44 (300 - 256) while 300 bytes followed it.
    length = std::min(length, size_t{255});
    std::string text(1, static_cast<char>(length));
    text.append(static_cast<const char*>(bytes), length);
    return text;
}
// The length byte doesn't count itself, hence the + 1. The argument must not be null.
std::string MakePStr(ConstPStr text) { return std::string(reinterpret_cast<const char*>(text), text[0] + 1); }
ConstPStr AsPStr(const std::string& text) { return reinterpret_cast<ConstPStr>(text.data()); }

// Null gives an empty view, so a caller that must tell no text from an empty one has to check
// before.
std::string_view View(ConstPStr text) {
    return text ? std::string_view(reinterpret_cast<const char*>(text) + 1, text[0]) : std::string_view();
}
int32_t Order(std::string_view a, std::string_view b) { return a.compare(b); }

// Compares instead of subtracting, so large unsigned values such as time stamps can't wrap to the
// wrong sign.
template <class T>
int32_t OrderOf(T a, T b) {
    return a < b ? -1 : a > b ? 1 : 0;
}

// The common part of IsEqual. The contents are compared afterwards.
template <class T>
const T* SameKind(const T& a, const TDAttributeImp& b, bool isKind) {
    // Different hashes settle the matter without a look at the contents. The cast is valid because
    // isKind comes from the test for T's own class.
    return isKind && a.Hash() == b.Hash() ? static_cast<const T*>(&b) : nullptr;
}

template <class T>
using AttributeDictionary = Dictionary<TDCountedRef<T>, T>;

// One type per attribute class, so that MGSingleton keeps a separate dictionary for each.
template <class T>
struct NamedDictionary final : AttributeDictionary<T> {
    NamedDictionary() : AttributeDictionary<T>(kName) {}
    static const char* const kName;
};
// The names are constant-initialized, so they are already set if a dictionary is made during
// program start.
template <>
const char* const NamedDictionary<TDNameImp>::kName = "Name";
template <>
const char* const NamedDictionary<TDTypedefImp>::kName = "Typedef";
template <>
const char* const NamedDictionary<TDEnumImp>::kName = "Enum";
template <>
const char* const NamedDictionary<TDUnitsImp>::kName = "Unit";

// Answers the shared copy. The argument stays private. Null when memory runs out.
template <class T>
TDCountedRef<T> Intern(const TDCountedRef<T>& attr, TDCountedRef<T> (*copy)(const TDCountedRef<T>&)) {
    if (!attr) return {};
    auto& dictionary = MGSingleton<NamedDictionary<T>>();
    if (TDCountedRef<T> found = dictionary.Find(*attr)) return found;
    // Files a copy because the caller may go on changing its own object, and a filed one whose
    // hash changed could no longer be found. If the copy fails, nothing is inserted.
    TDCountedRef<T> fresh = copy(attr);
    if (fresh) dictionary.Insert(fresh);
    return fresh;
}

// Makes an object; null when memory runs out.
template <class T, class... Arguments>
TDCountedRef<T> New(const Arguments&... arguments) {
    // Covers the allocation of the object and a std::bad_alloc from its constructor, for example
    // when TDNameImp gets no memory for its text. Other exceptions pass through.
    try {
        return TDCountedRef<T>(new T(arguments...));
    } catch (const std::bad_alloc&) {
        return {};
    }
}

}  // namespace

// These return the same singletons that Intern uses, so the collector works on the very entries
// that interning finds.
ITDDictionary& GetNameDictionary() { return MGSingleton<NamedDictionary<TDNameImp>>(); }
ITDDictionary& GetTypedefDictionary() { return MGSingleton<NamedDictionary<TDTypedefImp>>(); }
ITDDictionary& GetEnumDictionary() { return MGSingleton<NamedDictionary<TDEnumImp>>(); }
ITDDictionary& GetUnitsDictionary() { return MGSingleton<NamedDictionary<TDUnitsImp>>(); }

// Names: length byte | text | a zero when needed to make the length even

TDNameImp::TDNameImp(const void* bytes, size_t length) {
    // Length 0 with a non-null pointer makes an empty text, stored as a single zero byte, which is
    // not the same as no text. SetText removes the text in that case.
    if (bytes) m_text = MakePStr(bytes, length);
}
uint32_t TDNameImp::ComputeHash() const { return HashPStr(Text()); }
bool TDNameImp::IsEqual(const TDAttributeImp& other) const {
    const TDNameImp* name = SameKind(*this, other, other.IsName());
    return name && m_text == name->m_text;
}
// The stored text already includes the length byte: "ab" takes 3 bytes, rounded up to 4, and "abc"
// takes exactly 4.
MgErr TDNameImp::FlatAttrSize(size_t* size, uint32_t) const {
    *size += (m_text.size() + 1) & ~size_t{1};
    return kErrNone;
}
MgErr TDNameImp::WriteAttr(TDDataWriter& writer) const {
    // The 2 asks for padding to an even length. ReadAttr must pass the same number to stay in
    // step.
    writer.WritePStr(Text(), 2);
    return writer.Status();
}
MgErr TDNameImp::ReadAttr(TDDataReader& reader) {
    // Room for the length byte and 255 bytes of text. Reading into a local buffer keeps the old
    // text when the reader fails.
    uint8_t text[256];
    reader.ReadPStr(text, 2);
    if (const MgErr err = reader.Status()) return err;
    return SetText(text + 1, text[0]);
}
void TDNameImp::Dump(const char* prefix) const {
    // Size 1 is an empty text, which is left out like a missing one.
    if (m_text.size() > 1) DbgMsg(kDPrintf) << prefix << "name = '" << DbgFmtPStr(Text()) << "'";
}
MgErr TDNameImp::SetText(const void* bytes, size_t length) {
    ClearHash();
    if (bytes && length)
        m_text = MakePStr(bytes, length);
    else
        m_text.clear();
    return kErrNone;
}
MgErr TDNameImp::GetText(std::string* text) const {
    if (!text) return kErrBadArg;
    // Without a text this gives an empty string and still succeeds.
    text->assign(View(Text()));
    return kErrNone;
}
uint32_t TDNameImp::CompareNames(const TDNameImp& other) const {
    if (m_text.empty() != other.m_text.empty()) return 1;
    return m_text == other.m_text ? 0 : 2;
}
int32_t TDNameImp::OrderNames(const TDNameImp& other) const {
    // No text sorts before an empty one, and two without text are equal. This has to come first,
    // because View makes both cases look the same.
    if (m_text.empty() || other.m_text.empty()) return OrderOf(!m_text.empty(), !other.m_text.empty());
    // The length bytes must stay out of the comparison: "abc" sorts before "b" although its length
    // byte is larger.
    return Order(View(Text()), View(other.Text()));
}

TDNameImpPtr CopyNameAttr(const TDNameImpPtr& source) {
    if (!source) return {};
    // Keeps an empty text apart from none, so that the copy is equal to its source.
    ConstPStr text = source->Text();
    return New<TDNameImp>(text ? text + 1 : nullptr, text ? size_t{text[0]} : 0);
}
TDNameImpPtr InternName(const TDNameImpPtr& name) { return Intern(name, CopyNameAttr); }

// Typedefs: u32 time stamp | qualified name

TDTypedefImp::~TDTypedefImp() {
    if (m_path) FDestroyPath(&m_path);
}
uint32_t TDTypedefImp::ComputeHash() const {
    // The 1 gives typedefs that differ only in having a path different hashes. What the path
    // contains is left to IsEqual.
    uint32_t hash = m_timeStamp + m_name.Size() + (m_path ? 1 : 0);
    for (int32_t i = 0; i < m_name.Size(); i++) hash += CStrHash(m_name[i].c_str());
    return hash;
}
bool TDTypedefImp::IsEqual(const TDAttributeImp& other) const {
    const TDTypedefImp* theirs = SameKind(*this, other, other.IsTypedef());
    // The pointer test settles the case of two missing paths without calling FPathCmp.
    return theirs && m_timeStamp == theirs->m_timeStamp && m_name == theirs->m_name &&
           (m_path == theirs->m_path || FPathCmp(m_path, theirs->m_path) == 0);
}
MgErr TDTypedefImp::FlatAttrSize(size_t* size, uint32_t version) const {
    // The time stamp, and the two words around the typedef in its record.
    *size += 8 + m_name.FlatSize(version);
    return kErrNone;
}
MgErr TDTypedefImp::WriteAttr(TDDataWriter& writer) const {
    // FlatAttrSize counts 4 bytes more than are written here, for the words around the typedef.
    writer.WriteUInt32(m_timeStamp);
    return m_name.Flatten(writer);
}
MgErr TDTypedefImp::ReadAttr(TDDataReader& reader) {
    ClearHash();
    m_timeStamp = reader.ReadUInt32();
    // The name is read into a local object, so a failed read leaves m_name alone. The time stamp
    // has already been replaced by then.
    QualifiedName name;
    MgErr err;
    if (reader.GetVersion() < 0x08006016) {  // a single name with padding
        uint8_t text[256];
        reader.ReadPStr(text, 2);
        err = reader.Status();
        if (!err) err = name.Insert(text, 0);
    } else {
        err = name.Unflatten(reader);
    }
    return err ? err : SetQualifiedName(name);
}
void TDTypedefImp::SkipFlattened(TDBodyCursor& cursor) {
    // Skips the time stamp, then takes the names by their length bytes: a single name "Abc" takes
    // 4 + 4 + 1 + 3 = 12 bytes. Testing failed ends the loop early when the count is larger than
    // the data can hold.
    cursor.Skip(4);
    for (uint32_t names = cursor.ReadNumber(4); names && !cursor.failed; names--) cursor.Skip(cursor.ReadNumber(1));
}
void TDTypedefImp::Dump(const char* prefix) const {
    std::string name;
    m_name.ToString(&name);
    DbgMsg(kDPrintf) << prefix << "control name = '" << name.c_str() << "'";
    if (m_timeStamp) DbgMsg(kDPrintf) << prefix << "time stamp = " << DbgFmtNum("0x%08x", m_timeStamp);
}
MgErr TDTypedefImp::SetQualifiedName(const QualifiedName& name) {
    ClearHash();
    return m_name.Assign(name);
}
void TDTypedefImp::SetTimeStamp(uint32_t timeStamp) {
    ClearHash();
    m_timeStamp = timeStamp;
}
MgErr TDTypedefImp::SetPath(Path path) {
    ClearHash();
    // The copy is made before the old path is destroyed. A failure therefore keeps the old path,
    // and passing the attribute's own GetPath() works. Null just removes the path.
    Path copy = path;
    if (path)
        if (const MgErr err = FPathToPath(&copy)) return err;
    if (m_path) FDestroyPath(&m_path);
    m_path = copy;
    return kErrNone;
}
uint32_t TDTypedefImp::CompareTypedefs(const TDTypedefImp& other, uint32_t options) const {
    // Different names count whatever the options say. Paths aren't compared, unlike in IsEqual.
    if (!(m_name == other.m_name)) return kTDDifferent;
    return !(options & kCmpIgnoreTypedefTimes) && m_timeStamp != other.m_timeStamp ? uint32_t{kTDDifferent} : 0;
}
int32_t TDTypedefImp::OrderTypedefs(const TDTypedefImp& other) const {
    // The time stamp outranks the name. Paths are ignored, so a result of 0 doesn't imply IsEqual.
    if (const int32_t order = OrderOf(m_timeStamp, other.m_timeStamp)) return order;
    return m_name.Compare(other.m_name);
}

TDTypedefImpPtr MakeTypedefAttr(const QualifiedName& name, uint32_t timeStamp) {
    TDTypedefImpPtr attr = New<TDTypedefImp>(timeStamp);
    // An attribute whose name couldn't be set is dropped, so the caller gets a complete one or
    // null.
    return attr && !attr->SetQualifiedName(name) ? attr : TDTypedefImpPtr();
}
TDTypedefImpPtr CopyTypedefAttr(const TDTypedefImpPtr& source) {
    if (!source) return {};
    TDTypedefImpPtr copy = MakeTypedefAttr(source->Name(), source->TimeStamp());
    // The copy needs a path of its own, because the destructor of each attribute destroys the path
    // it holds.
    return copy && !copy->SetPath(source->GetPath()) ? copy : TDTypedefImpPtr();
}
TDTypedefImpPtr InternTypedef(const TDTypedefImpPtr& typedefAttr) { return Intern(typedefAttr, CopyTypedefAttr); }

// Enumerations: u16 items | the items, each a length byte and text | a zero when the items take an odd number of bytes

uint32_t TDEnumImp::ComputeHash() const {
    uint32_t hash = 0;
    // The rotation grows with the position, so the order of the items enters the hash as it does
    // the comparison.
    for (uint32_t i = 0; i < NumItems(); i++) hash = RotateLeft32(HashPStr(AsPStr(m_items[i])) + hash, i + 1);
    return hash;
}
bool TDEnumImp::IsEqual(const TDAttributeImp& other) const {
    const TDEnumImp* theirs = SameKind(*this, other, other.IsEnum());
    return theirs && m_items == theirs->m_items;
}
MgErr TDEnumImp::FlatAttrSize(size_t* size, uint32_t) const {
    size_t bytes = 0;
    // Items include their length bytes: "off" and "on" take 4 + 3 = 7 bytes, rounded up to 8,
    // which makes 10 with the count.
    for (const std::string& item : m_items) bytes += item.size();
    *size += 2 + ((bytes + 1) & ~size_t{1});
    return kErrNone;
}
MgErr TDEnumImp::WriteAttr(TDDataWriter& writer) const {
    // The cast loses nothing, because AppendItem stops at 65535 items.
    writer.WriteUInt16(static_cast<uint16_t>(m_items.size()));
    size_t bytes = 0;
    for (const std::string& item : m_items) bytes += writer.WriteBytes(item.data(), item.size());
    if (bytes & 1) writer.WriteUInt8(0);
    return writer.Status();
}
MgErr TDEnumImp::ReadAttr(TDDataReader& reader) {
    // A count of 500 with 20 bytes left fails before Reserve takes memory for it.
    const uint16_t count = reader.ReadUInt16();
    // Each item takes at least one byte.
    if (!reader.Status() && count > reader.BytesLeft()) reader.SetStatus(kErrPastEnd);
    if (const MgErr err = reader.Status()) return err;
    // Items are added behind those already present, so the attribute should be empty before a
    // read.
    if (const MgErr err = Reserve(NumItems() + count)) return err;
    size_t bytes = 0;
    for (uint16_t i = 0; i < count; i++) {
        uint8_t text[256];
        reader.ReadPStr(text, 1);
        if (const MgErr err = reader.Status()) return err;
        if (const MgErr err = AppendPStr(text)) return err;
        bytes += text[0] + size_t{1};
    }
    // The sum includes the length bytes, so it is odd exactly when the padding byte follows the
    // last item.
    if (bytes & 1) reader.ReadUInt8();
    return reader.Status();
}
void TDEnumImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "# enum elements = " << NumItems();
    DbgMsg(kDPrintf) << prefix << "enum = {";
    for (const std::string& item : m_items) DbgMsg(kDPrintf) << prefix << "\t" << DbgFmtPStr(AsPStr(item));
    DbgMsg(kDPrintf) << prefix << "\t}";
}
// The pointer leads into m_items and is valid until the item changes or the list grows or is
// cleared.
ConstPStr TDEnumImp::ItemName(uint32_t index) const { return index < NumItems() ? AsPStr(m_items[index]) : nullptr; }
int32_t TDEnumImp::IndexOf(ConstPStr name) const {
    if (!name) return -1;
    // Brings the name into the stored form, so one comparison covers length and text.
    const std::string wanted = MakePStr(name);
    for (uint32_t i = 0; i < NumItems(); i++)
        if (m_items[i] == wanted) return static_cast<int32_t>(i);
    return -1;
}
MgErr TDEnumImp::AppendItem(const void* bytes, size_t length) {
    ClearHash();
    // Null is refused, but length 0 appends an item with an empty name.
    if (!bytes) return kErrBadArg;
    if (m_items.size() == 65535) return kErrGeneric;  // the limit of the saved count
    try {
        m_items.push_back(MakePStr(bytes, length));
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    return kErrNone;
}
// A null text is passed on for AppendItem to refuse, without a call of strlen.
MgErr TDEnumImp::AppendCString(const char* text) { return AppendItem(text, text ? std::strlen(text) : 0); }
MgErr TDEnumImp::AppendPStr(ConstPStr text) { return AppendItem(text ? text + 1 : nullptr, text ? text[0] : 0); }
MgErr TDEnumImp::SetItem(const char* text, uint32_t index) {
    ClearHash();
    if (!text || index >= NumItems()) return kErrBadArg;
    try {
        m_items[index] = MakePStr(text, std::strlen(text));
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    return kErrNone;
}
MgErr TDEnumImp::RemoveAllItems() {
    ClearHash();
    m_items.clear();
    return kErrNone;
}
MgErr TDEnumImp::Reserve(uint32_t count) {
    try {
        m_items.reserve(count);
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
    return kErrNone;
}
bool TDEnumImp::ItemsDiffer(const TDEnumImp* other) const {
    if (!other) return true;
    // {off, on} against {off, on, auto} doesn't differ. The smaller size also keeps std::equal
    // inside the shorter list.
    const size_t common = std::min(m_items.size(), other->m_items.size());
    return !std::equal(m_items.begin(), m_items.begin() + common, other->m_items.begin());
}
int32_t TDEnumImp::OrderEnums(const TDEnumImp& other) const {
    // Fewer items sort first. Behind this line both lists have the same size, so one index fits
    // both.
    if (const int32_t order = OrderOf(m_items.size(), other.m_items.size())) return order;
    for (size_t i = 0; i < m_items.size(); i++)
        if (const int32_t order = Order(View(AsPStr(m_items[i])), View(AsPStr(other.m_items[i])))) return order;
    return 0;
}

TDEnumImpPtr CopyEnumAttr(const TDEnumImpPtr& source) {
    TDEnumImpPtr copy = source ? New<TDEnumImp>() : TDEnumImpPtr();
    // A null source leaves copy null, so this returns before the source is used. A failure gives
    // null instead of a partial list.
    if (!copy || copy->Reserve(source->NumItems())) return {};
    for (uint32_t i = 0; i < source->NumItems(); i++)
        if (copy->AppendPStr(source->ItemName(i))) return {};
    return copy;
}
TDEnumImpPtr InternEnum(const TDEnumImpPtr& attr) { return Intern(attr, CopyEnumAttr); }

// Units: u16 entries | for each, ascending: i16 code, i16 exponent

namespace {
constexpr const char* kUnitNames[] = {"radians", "steradians", "seconds", "meters",   "kilograms",
                                      "amperes", "kelvins",    "moles",   "candelas", "invalid unit"};
constexpr int32_t kLastUnit = 9;
}  // namespace

uint32_t TDUnitsImp::ComputeHash() const {
    uint32_t hash = 0, i = 1;
    // The map runs in ascending order of codes, so the order in which units were set has no
    // effect. Meters squared alone gives 2 * 256 + 3 = 515, rotated by 1 to 1030.
    for (const auto& [code, exponent] : m_units) hash = RotateLeft32(exponent * 256 + hash + code, i++);
    return hash;
}
bool TDUnitsImp::IsEqual(const TDAttributeImp& other) const {
    const TDUnitsImp* theirs = SameKind(*this, other, other.IsUnits());
    return theirs && m_units == theirs->m_units;
}
MgErr TDUnitsImp::FlatAttrSize(size_t* size, uint32_t) const {
    *size += 2 + 4 * m_units.size();
    return kErrNone;
}
MgErr TDUnitsImp::WriteAttr(TDDataWriter& writer) const {
    writer.WriteUInt16(static_cast<uint16_t>(m_units.size()));
    for (const auto& [code, exponent] : m_units) {
        writer.WriteInt16(static_cast<int16_t>(code));
        writer.WriteInt16(exponent);
    }
    return writer.Status();
}
MgErr TDUnitsImp::ReadAttr(TDDataReader& reader) {
    ClearHash();
    const uint16_t count = reader.ReadUInt16();
    for (uint16_t i = 0; i < count; i++) {
        const int16_t code = reader.ReadInt16(), exponent = reader.ReadInt16();
        // Keeps values of a failed read out of the map. A repeated code ends with its last
        // exponent, and an exponent of 0 drops the unit.
        if (const MgErr err = reader.Status()) return err;
        if (const MgErr err = SetUnit(code, exponent)) return err;
    }
    return reader.Status();
}
void TDUnitsImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "# of units = " << NumUnits();
    DbgMsg(kDPrintf) << prefix << "units = {";
    for (const auto& [code, exponent] : m_units) {
        // Negative codes have no entry in kUnitNames. The others are valid indexes, since SetUnit
        // refuses codes above 9.
        if (code < 0)
            DbgMsg(kDPrintf) << prefix << "\tpolymorphic unit " << -code << " ^ " << exponent;
        else
            DbgMsg(kDPrintf) << prefix << "\t" << kUnitNames[code] << " ^ " << exponent;
    }
    DbgMsg(kDPrintf) << prefix << "\t}";
}
MgErr TDUnitsImp::SetUnit(int32_t code, int16_t exponent) {
    if (code > kLastUnit) return kErrBadArg;
    // The remainder keeps its sign, so -12 is stored as -2.
    if (code < 0) code %= 10;
    ClearHash();
    // Storing a 0 would make equal units compare as different and falsify NumUnits.
    if (!exponent) {
        m_units.erase(code);
        return kErrNone;
    }
    try {
        m_units[code] = exponent;
    } catch (const std::bad_alloc&) {
        return kErrGeneric;
    }
    return kErrNone;
}
MgErr TDUnitsImp::AddUnit(int32_t code, int16_t delta) {
    // The code is reduced as in SetUnit, so that the lookup finds the stored exponent. Meters with
    // exponent 1 and a delta of -1 reach 0 and disappear.
    return SetUnit(code, static_cast<int16_t>(GetExponent(code < 0 ? code % 10 : code) + delta));
}
int16_t TDUnitsImp::GetExponent(int32_t code) const {
    const auto found = m_units.find(code);
    return found == m_units.end() ? int16_t{0} : found->second;
}
// Negative codes sort first in the map, so the first key is enough.
bool TDUnitsImp::HasPolymorphicUnit() const { return !m_units.empty() && m_units.begin()->first < 0; }
int32_t TDUnitsImp::OrderUnits(const TDUnitsImp& other) const {
    // Fewer units sort first, whatever their codes.
    if (const int32_t order = OrderOf(m_units.size(), other.m_units.size())) return order;
    // The lowest code with different exponents decides; a missing exponent counts as 0.
    for (auto a = m_units.begin(), b = other.m_units.begin(); a != m_units.end() && b != other.m_units.end();
         ++a, ++b) {
        // With seconds^-1 meters on this side and meters amperes on the other, seconds (2) is
        // missing there, so -1 is compared with 0 and this side sorts first.
        if (a->first < b->first) return OrderOf<int32_t>(a->second, 0);
        if (a->first > b->first) return OrderOf<int32_t>(0, b->second);
        if (a->second != b->second) return OrderOf(a->second, b->second);
    }
    return 0;
}

TDUnitsImpPtr CopyUnitsAttr(const TDUnitsImpPtr& source) {
    TDUnitsImpPtr copy = source ? New<TDUnitsImp>() : TDUnitsImpPtr();
    if (!copy) return {};
    for (const auto& [code, exponent] : source->Units())
        if (copy->SetUnit(code, exponent)) return {};
    return copy;
}
TDUnitsImpPtr InternUnits(const TDUnitsImpPtr& attr) { return Intern(attr, CopyUnitsAttr); }

TDWEnum& TDWEnum::operator<<(const char* item) {
    // Has no attribute, so the rest of a failed chain ends here and is reported item by item.
    // Going on with the real list would give later items the wrong positions.
    static TDWEnum nowhere{TDEnumImpPtr()};
    const MgErr err = m_attr ? m_attr->AppendCString(item) : MgErr{kErrGeneric};
    if (!err) return *this;
    DbgMsg(kDWarnInternal) << "TDWEnum::operator<<: AppendString failed (" << err << ")";
    return nowhere;
}
TDWUnits& TDWUnits::operator<<(const TDUnit& unit) {
    // After a failure the chain goes on with the same attribute, so later units are still set.
    // They are stored by code, and a missing one doesn't shift them.
    if (const MgErr err = m_attr ? m_attr->SetUnit(unit.code, unit.exponent) : MgErr{kErrGeneric})
        DbgMsg(kDWarnInternal) << "TDWUnits::operator<<: SetUnit failed (" << err << ")";
    return *this;
}
