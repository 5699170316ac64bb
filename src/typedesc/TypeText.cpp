/*
 * Turns a short text into a type, by recursive descent. TypeFromText reads definitions first, then
 * one type, and accepts nothing behind it. ReadType lets ReadUnnamed read the type itself, which
 * calls ReadType again for the parts, and then applies a quoted name if one follows. The methods
 * share the position m_at, and skip blanks and comments before they look at a character. Errors in
 * the text are thrown and become a null type in TypeFromText, while a lack of memory leaves it as
 * bad_alloc.
 */
#include "typedesc/TypeText.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDVariant.h"
#include "typedesc/TDTable.h"

namespace {

// Each level of nesting is a recursion, so this limits the stack that a text can use.
constexpr uint32_t kMostNested = 100;

using Make = TDImpPtr (*)();
// Makes a function that returns a type by value out of a getter that returns a reference, so that
// getters and lambdas fit the same map.
template <const TDImpPtr& (*get)()>
TDImpPtr Shared() {
    return get();
}

// The map holds functions, not types, so a type is made or fetched only when its word is read.
const std::map<std::string, Make>& PlainTypes() {
    static const std::map<std::string, Make> types = {
        {"void", Shared<GetVoidTDR>},
        {"i8", Shared<GetInt8TDR>},
        {"i16", Shared<GetInt16TDR>},
        {"i32", Shared<GetInt32TDR>},
        {"i64", Shared<GetInt64TDR>},
        {"u8", Shared<GetUInt8TDR>},
        {"u16", Shared<GetUInt16TDR>},
        {"u32", Shared<GetUInt32TDR>},
        {"u64", Shared<GetUInt64TDR>},
        {"sgl", Shared<GetFloat32TDR>},
        {"dbl", Shared<GetFloat64TDR>},
        {"ext", Shared<GetFloatExtTDR>},
        {"csg", Shared<GetComplex64TDR>},
        {"cdb", Shared<GetComplex128TDR>},
        {"cxt", Shared<GetComplexExtTDR>},
        {"bool", Shared<GetBooleanTDR>},
        {"string", Shared<GetStringTDR>},
        {"path", Shared<GetPathTDR>},
        {"picture", Shared<GetPictTDR>},
        {"variant", Shared<GetVariantTDR>},
        {"time", Shared<GetTimestampTDR>},
        {"error", Shared<GetErrorIOTDR>},
        {"pointer", [] { return MakePtrTD(); }},
        {"cstring", [] { return TDImpPtr(new TDCStrImp); }},
        {"shortstring", [] { return TDImpPtr(new TDPStrImp); }},
        {"menu", [] { return MakeCanonicalRefnumTD(MakeCanonicalBasicOMId(kRefnumMenu)); }},
        {"waveform", [] { return MakeFloat64WaveformTD(); }},
        {"digitaltable", [] { return MakeDigitalTableTD(); }},
        {"digitalwaveform", [] { return MakeDigitalWaveformTD(); }},
        {"dynamicdata", [] { return MakeExpressDynamicTD(); }},
    };
    return types;
}

uint16_t RefnumKindOf(const std::string& word) {  // the kinds of refnums that contain the type of their values
    if (word == "datalog") return kRefnumDataLog;
    if (word == "queue") return kRefnumQueue;
    if (word == "notifier") return kRefnumNotifier;
    if (word == "userevent") return kRefnumUserEvent;
    return kRefnumNone;
}

[[noreturn]] void Fail(const std::string& what) {
    ThrowMgErr(kErrBadArg, what.c_str());
}
// Throws bad_alloc for a null type: types are only null without memory, whatever the text says.
template <class Type>
Type Made(Type type) {
    if (!type) throw std::bad_alloc();
    return type;
}
// Keeps a lack of memory apart from errors in the text, since only the latter become a message in
// TypeFromText.
void Check(MgErr err, const char* what) {
    if (err == kErrNoMemory) throw std::bad_alloc();
    if (err) Fail(what);
}

}  // namespace

// Counts the line breaks before the position, starting from 1: behind two of them it gives 3.
size_t TypeTextReader::Line() const {
    return static_cast<size_t>(std::count(m_text.begin(), m_text.begin() + static_cast<ptrdiff_t>(m_at), '\n')) + 1;
}

void TypeTextReader::SkipBlanks() {  // also skips comments
    while (m_at < m_text.size()) {
        // A comment ends at the line break, which the next pass skips as a blank. In a last line
        // without one, find gives npos, and min turns that into the end of the text.
        if (m_text[m_at] == '#')
            m_at = std::min(m_text.find('\n', m_at), m_text.size());
        else if (isspace(static_cast<unsigned char>(m_text[m_at])))
            m_at++;
        else
            break;
    }
}

char TypeTextReader::Peek() {  // 0 at the end of the text
    SkipBlanks();
    return m_at < m_text.size() ? m_text[m_at] : '\0';
}

bool TypeTextReader::AtEnd() {
    return !Peek();
}

// Moves on only if the character fits, so a caller can try one and then go on with another.
bool TypeTextReader::Next(char c) {
    if (Peek() != c) return false;
    m_at++;
    return true;
}

void TypeTextReader::Expect(char c) {
    if (!Next(c)) Fail(std::string("expected ") + c);
}

bool TypeTextReader::ReadDefinition() {
    SkipBlanks();
    const size_t start = m_at;
    if (ReadWord() != "type") {
        // The word belongs to the type that follows the definitions, so the position goes back for
        // ReadType.
        m_at = start;
        return false;
    }
    const std::string name = ReadWord();
    // The type is read before its name is entered, so a definition can use earlier ones but not
    // itself. A name that is already defined fails.
    if (name.empty() || !m_defined.emplace(name, ReadType().Canonical()).second) Fail("expected a new name");
    return true;
}

int32_t TypeTextReader::ReadNumber() {
    if (!isdigit(static_cast<unsigned char>(Peek()))) Fail("expected a number");
    int32_t number = 0;
    // The range is checked after each digit. The number is at most 65535 before the next one, so
    // it can't exceed 655359 and the int32_t doesn't overflow.
    for (; m_at < m_text.size() && isdigit(static_cast<unsigned char>(m_text[m_at])); m_at++)
        if ((number = number * 10 + m_text[m_at] - '0') > UINT16_MAX) Fail("number out of range");
    return number;
}

// Gives an empty word when the next character is neither a letter nor a digit; ReadUnnamed then
// ends in "unknown type".
std::string TypeTextReader::ReadWord() {
    SkipBlanks();
    const size_t start = m_at;
    while (m_at < m_text.size() && isalnum(static_cast<unsigned char>(m_text[m_at]))) m_at++;
    return std::string(m_text.substr(start, m_at - start));
}

std::string TypeTextReader::ReadQuoted() {
    Expect('"');
    // There are no escapes: the text ends at the next quote, and may contain line breaks.
    const size_t end = m_text.find('"', m_at);
    if (end == std::string_view::npos) Fail("text without end");
    const std::string text(m_text.substr(m_at, end - m_at));
    m_at = end + 1;
    return text;
}

template <class Read>
void TypeTextReader::ReadItems(Read read) {  // reads { item, item }
    Expect('{');
    // Empty braces are allowed, but a comma must be followed by another item, so "{ u8, }" fails.
    if (Next('}')) return;
    do read();
    while (Next(','));
    Expect('}');
}

TDImpPtr TypeTextReader::ReadType() {
    // An exception leaves the depth raised, so a reader can't be used further after an error.
    if (++m_depth > kMostNested) Fail("nested too deeply");
    TDImpPtr type = Made(ReadUnnamed());
    m_depth--;
    if (Peek() != '"') return type;
    // An interned type is shared, so a name set on it would show up wherever it is used. For u16
    // "cpuID" the name therefore goes on a copy, which isn't interned yet.
    if (type.IsInterned()) type = Made(type.StrippedCopy());
    Check(type.SetName(ReadQuoted()), "this type takes no name");
    return type;
}

TDImpPtr TypeTextReader::ReadUnnamed() {
    const std::string word = ReadWord();
    // Plain types come before definitions, and definitions before the words below. A definition
    // called "i32" is thus never found, while one called "array" hides the built-in word.
    if (const auto found = PlainTypes().find(word); found != PlainTypes().end()) return found->second();
    if (const auto found = m_defined.find(word); found != m_defined.end()) return found->second;
    if (word == "entry") {
        const TDImpPtr type = m_entry(ReadNumber());
        if (!type) Fail("there is no such entry yet");
        return type;
    }
    if (word == "array") {
        // The number is optional: "array 2 dbl" has two dimensions, "array dbl" has one.
        const int32_t dimensions = isdigit(static_cast<unsigned char>(Peek())) ? ReadNumber() : 1;
        return MakeArrayTDWithDims(static_cast<uint32_t>(dimensions), ReadType());
    }
    if (word == "cluster") {
        const TDWMultiContainer cluster = Made(MakeClusterTD());
        ReadItems([&] {
            if (cluster.AppendEltTD(ReadType())) throw std::bad_alloc();
        });
        return cluster;
    }
    if (word == "enum") return ReadEnum();
    if (word == "plivex") return ReadPlivex();
    if (word == "object") {
        // ReadNumber allows at most 65535, so the cast loses nothing.
        const auto classId = static_cast<uint16_t>(ReadNumber());
        return MakeCanonicalRefnumTD(MakeCanonicalQXObjOMId(classId, TDImpPtr()));
    }
    if (word == "tag") {
        const auto kind = static_cast<uint32_t>(ReadNumber());
        return kind == kTagUserDefined ? MakeUserDefinedTagTD(nullptr) : MakeTagTDWithName(kind, "");
    }
    // For example "queue i32". The type of the values is interned before it goes into the refnum.
    if (const uint16_t kind = RefnumKindOf(word); kind != kRefnumNone)
        return MakeCanonicalRefnumTD(MakeCanonicalContainerOMId(kind, ReadType().Canonical()));
    Fail("unknown type \"" + word + "\"");
}

TDImpPtr TypeTextReader::ReadEnum() {  // reads u16 { "a", "b" }
    const std::string number = ReadWord();
    // Any word other than u8 and u16 first gets the code of u32, and the next line sorts out the
    // wrong ones: "i8" fails there.
    const uint16_t code = number == "u8" ? kTCEnumUInt8 : number == "u16" ? kTCEnumUInt16 : kTCEnumUInt32;
    if (code == kTCEnumUInt32 && number != "u32") Fail("an enumeration is a u8, u16 or u32");
    const TDEnumImpPtr items(new TDEnumImp);
    ReadItems([&] { Check(items->AppendCString(ReadQuoted().c_str()), "too many items"); });
    return MakeEnumTD(code, items);
}

TDImpPtr TypeTextReader::ReadPlivex() {  // reads "Task" tag 9
    const TDOMIdImpPtr id = MakeEphemeralUserDefinedOMId(kRefnumUserDefinedTag, "QUARV", ReadQuoted().c_str());
    // The quoted name was read when the id was made, so the type is read behind it. A failure here
    // counts as a lack of memory, not as an error in the text.
    if (!id || static_cast<TDIOBaseOMIdImp&>(*id).SetTagTD(ReadType().Canonical())) throw std::bad_alloc();
    return MakeCanonicalRefnumTD(id);
}

TDImpPtr TypeFromText(const char* text) {
    try {
        TypeTextReader reader(text, [](int32_t index) { return Made(TDImpPtr(LazyInitTDRTableEntry(index))); });
        // Stops at the first word that isn't "type", so definitions can't follow the type itself.
        while (reader.ReadDefinition()) {
        }
        TDImpPtr type = reader.ReadType();
        if (!reader.AtEnd()) Fail("text behind the type");
        return Made(type.Canonical());
    } catch (const QXExcept& wrong) {
        // The caller gets null after an error in the text, and has to expect that.
        DbgMsg(kDAbort) << wrong.GetDetail() << " in the type " << text;
        return TDImpPtr();
    }
}
