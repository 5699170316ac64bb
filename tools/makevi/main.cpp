// Makes a VI of a folder, examples/README.md tells what is in it, and of its diagram, which is compiled for any address
// (program.ld):
//
//     makevi counter.vi counter.bin examples/counter
#include <expat.h>

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>

#include "appcore/EngineCore.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MD5.h"
#include "panel/WindowAreas.h"
#include "qxrt/Numerics.h"
#include "saveload/HeapReadersPriv.h"
#include "saveload/SavedVI.h"
#include "tdcore/TDArray.h"
#include "vi/VIFactory.h"
#include "windows/Windows.h"

namespace {

// An error in the input, which is printed in the form of compiler messages.
struct Refusal {
    std::string file;
    uint64_t line;
    std::string why;
};

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw Refusal{path, 1, "can't be read"};
    return {std::istreambuf_iterator<char>(file), {}};
}

// A file that people write, maybe on a system with other ends of lines.
std::string ReadText(const std::string& path) {
    std::string text = ReadFile(path);
    // Each carriage return goes, not only those at the ends of lines. The line feeds stay, so
    // lines keep their numbers for messages.
    std::erase(text, '\r');
    return text;
}

// The terminals.

struct Interface {
    std::vector<Terminal> terminals;
    std::vector<uint64_t> lines;  // the line of each terminal
    std::string callee;           // the name of the called VI's folder; empty without a call
};

// Each "[]" at the end of the word is a dimension: "f64[][]" loses two of them and leaves "f64"
// with dimensions = 2. More than two dimensions give null, like an unknown word.
TDImpPtr TypeOf(std::string word, const std::string& name) {  // null for an unknown type
    uint32_t dimensions = 0;
    for (; word.ends_with("[]"); word.resize(word.size() - 2)) dimensions++;
    const char* const own = dimensions ? nullptr : name.c_str();
    const TDImpPtr type = word == "i32"      ? MakeNumericTD(kNumI32, own)
                          : word == "f64"    ? MakeNumericTD(kNumDouble, own)
                          : word == "bool"   ? MakeBooleanTD(own)
                          : word == "string" ? MakeStringTD(own)
                                             : TDImpPtr();
    if (!type || dimensions > 2) return {};
    return (dimensions ? MakeArrayTD(dimensions, type.Canonical(), name.c_str()) : type).Canonical();
}

// A line has a direction, a type and a name, as in "in f64[] Last values". The name is the rest of
// the line, so it may contain blanks. The order of the lines matters: MakeVI() pairs them by index
// with the controls of the panel.
Interface ReadInterface(const std::string& path) {
    Interface its;
    std::istringstream file(ReadText(path));
    std::string text;
    for (uint64_t line = 1; std::getline(file, text); line++) {
        std::istringstream words(text);
        std::string direction, type, name;
        if (!(words >> direction) || direction[0] == '#') continue;
        // Without std::ws the blank behind the type would become the first character of the name.
        // A line that ends behind the type leaves the name empty, which is refused below.
        words >> type >> std::ws;
        std::getline(words, name);
        if (direction == "calls") {
            its.callee = type;
            continue;
        }
        if (direction != "in" && direction != "out")
            throw Refusal{path, line, "a line begins with in, out or calls, not with " + direction};
        const TDImpPtr known = TypeOf(type, name);
        if (!known) throw Refusal{path, line, "no type: \"" + type + "\""};
        if (name.empty()) throw Refusal{path, line, "the control's name is missing"};
        its.terminals.push_back({known, direction == "out"});
        its.lines.push_back(line);
    }
    return its;
}

// Checks the panel: the engine ignores everything that it doesn't know, so that mistakes would go unnoticed.

class PanelCheck {
public:
    // The constructor does the whole check, so an object exists only for a panel that has passed
    // it. The handlers run below expat's C functions, through which no exception may pass: they
    // only note a refusal, and it's thrown here once the parser is freed.
    PanelCheck(const std::string& path, const std::string& text) : m_path(path), m_parser(XML_ParserCreate("utf-8")) {
        XML_SetUserData(m_parser, this);
        XML_SetElementHandler(
            m_parser, [](void* self, const char* name, const char** values) { Of(self).Begin(name, values); },
            [](void* self, const char* name) { Of(self).End(name); });
        XML_SetCharacterDataHandler(m_parser, [](void* self, const char* more, int count) {
            Of(self).m_open.back().text.append(more, size_t(count));
        });
        const bool isWhole = XML_Parse(m_parser, text.data(), int(text.size()), true) == XML_STATUS_OK;
        const XML_Error error = XML_GetErrorCode(m_parser);
        // A refusal by a handler also ends the parse with an error. The noted one says more, so
        // expat's error counts only when there is none.
        if (!isWhole && m_refusal.why.empty()) {
            // In "<a><b></a>" the end of a doesn't reach End(), so b is still the last open
            // element and its line is reported. The same goes for a text that ends too early. An
            // empty file has no open element and gets expat's own words.
            const bool isOpen = error == XML_ERROR_TAG_MISMATCH || error == XML_ERROR_NO_ELEMENTS;
            if (isOpen && !m_open.empty()) Refuse(m_open.back().line, "<" + m_open.back().name + "> isn't closed");
            else Refuse(Line(), XML_ErrorString(error));
        }
        // Waits for the end of the panel, since a list may name objects that come later. It must
        // precede XML_ParserFree(), because Refuse() uses the parser.
        if (isWhole) CheckPlanes();
        XML_ParserFree(m_parser);
        if (!m_refusal.why.empty()) throw m_refusal;
    }
    const std::vector<uint64_t>& Controls() const { return m_controls; }  // the line of each control
    const std::vector<std::string>& Classes() const { return m_classes; }
    // The control that shows a history; -1 when there is none.
    int32_t Chart() const { return m_chart; }

private:
    struct Element {
        std::string name, text;
        uint64_t line;
        int elements, children;  // elements: -1 if the number isn't given
        bool isControl;
    };
    static PanelCheck& Of(void* self) { return *static_cast<PanelCheck*>(self); }
    uint64_t Line() const { return XML_GetCurrentLineNumber(m_parser); }
    // The first refusal stays. The parser is stopped for good, but expat may still make a few
    // calls, so the handlers must work even after this.
    void Refuse(uint64_t line, const std::string& why) {
        if (m_refusal.why.empty()) m_refusal = {m_path, line, why};
        XML_StopParser(m_parser, false);
    }

    // An object that no zPlaneList names is invisible.
    void CheckPlanes() {
        for (const auto& [uid, line] : m_shown)
            if (!m_uids.contains(uid)) Refuse(line, "no object has uid " + uid);
        for (const auto& [uid, line] : m_members)
            if (!m_shown.contains(uid)) Refuse(line, "uid " + uid + " has no line in zPlaneList");
    }

    static bool IsClass(const std::string& name) {
        static const std::set<std::string> kOfParts = {"textHair", "fontRun",  "Image",
                                                       "SubCosm",  "SubLabel", "ColorPair"};
        return kOfParts.contains(name) || FindTag(kHeapClassTags, name.c_str())->id != kEndTag;
    }
    void Begin(const char* name, const char** values) {
        Element element = {name, "", Line(), -1, 0, false};
        std::string uid;
        bool isObject = false;
        for (; *values; values += 2) {
            const std::string attribute = values[0], value = values[1];
            if (attribute == "class" && !IsClass(value)) Refuse(Line(), "no class: \"" + value + "\"");
            if (attribute == "class") isObject = true, element.isControl = value == "fPDCO";
            if (attribute == "uid") uid = value;
            const bool isOfControl = element.name == "ddo" && !m_open.empty() && m_open.back().isControl;
            if (attribute == "class" && isOfControl) m_classes.push_back(value);
            if (attribute == "elements") element.elements = std::atoi(value.c_str());
        }
        // Only an element with a class defines its uid; in the lists a uid refers to an object and
        // may occur again. The insertion comes last in the condition, so those uids don't get into
        // the set.
        if (isObject && !uid.empty() && !m_uids.insert(uid).second) Refuse(Line(), "another object has uid " + uid);
        // From here to the next control, m_controls.size() is this control's number counted from
        // 1; End() relies on it.
        if (element.isControl) m_controls.push_back(Line());
        if (!m_open.empty()) {
            m_open.back().children++;
            if (m_open.back().name == "zPlaneList") m_shown.emplace(uid, Line());
            if (m_open.back().name == "ddoList") m_members.emplace_back(uid, Line());
        }
        // Pushed even after a refusal: expat may still call End() for an empty element, which
        // takes the last one off.
        m_open.push_back(element);
    }
    // The engine reads the two digits behind each percent sign as a byte.
    static bool HasLonePercent(const std::string& text) {
        const auto isDigit = [&](size_t at) { return at < text.size() && std::isxdigit(uint8_t(text[at])); };
        // Only the part from the first quotation mark on is searched. "50%25" passes, as 2 and 5
        // are digits and the search goes on behind them; "50% off" stops at the blank and counts
        // as a lone sign.
        size_t at = text.find('"');
        while (at != text.npos && (at = text.find('%', at)) != text.npos && isDigit(at + 1) && isDigit(at + 2)) at += 3;
        return at != text.npos;
    }
    void End(const std::string& name) {
        // A copy, since the element is taken off before the checks: m_open.back() is its parent
        // there.
        const Element ended = m_open.back();
        m_open.pop_back();
        if (ended.elements >= 0 && ended.elements != ended.children)
            Refuse(ended.line, "it has " + std::to_string(ended.children) + " elements, and says " +
                                   std::to_string(ended.elements));
        if (HasLonePercent(ended.text)) Refuse(ended.line, "a percent sign is written as %25");
        if (name == "histTDOffset") m_chart = int32_t(m_controls.size()) - 1;
        // Types are numbered from 1 in the order of the controls: the second control must have
        // exactly "TypeID(2)", without blanks around it.
        const std::string type = "TypeID(" + std::to_string(m_controls.size()) + ")";
        if (name == "typeDesc" && !m_open.empty() && m_open.back().isControl && ended.text != type)
            Refuse(ended.line, "the type of this control is " + type);
    }

    const std::string m_path;
    const XML_Parser m_parser;
    std::vector<Element> m_open;
    std::vector<uint64_t> m_controls;
    std::vector<std::string> m_classes;
    int32_t m_chart = -1;
    std::set<std::string> m_uids;
    std::map<std::string, uint64_t> m_shown;                  // what zPlaneLists name, with their lines
    std::vector<std::pair<std::string, uint64_t>> m_members;  // what ddoLists have
    Refusal m_refusal;
};

// Reads the panel like the engine, which silently ignores values that it can't use. Numbers are stored as their bytes
// there; people write them as numbers.
class PanelReader final : public LoadXML2 {
public:
    // The text must be the one that the context reads: ReadNumber() finds its place in m_text from
    // the number of bytes left.
    PanelReader(LoadContext& in, const std::string& path, const std::string& text)
        : LoadXML2(in), m_path(path), m_text(text) {}
    // Goes from the last number to the first, so the insertions don't shift the offsets still to
    // be used. The number 1.5 in a 64-bit field becomes "1.5 (%x3FF8000000000000)". Everything up
    // to the next tag is replaced, so bytes that were already there aren't doubled.
    std::string WithBytesOfNumbers() const {
        std::string all = m_text;
        for (auto number = m_numbers.rbegin(); number != m_numbers.rend(); ++number)
            all.replace(number->end, all.find('<', number->end) - number->end, " (%x" + number->bytes + ")");
        return all;
    }
    [[noreturn]] void Refuse(const std::string& why) const { RefuseAt(m_in, why); }

    SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) override {
        // A copy from before the read, because the message needs the name and line of the element
        // that wasn't found.
        LoadContext at = m_in;
        const SaveLoadErr err = LoadXML2::BeginObject(tags, tag, attributes);
        if (err != kSLNotFound) return err;
        char name[256] = "";
        if (at.Match(" <")) at.ReadName(name, sizeof name);
        RefuseAt(at, "no element: <" + std::string(name) + ">");
    }
    SaveLoadErr SkipObject(const SLTag& tag) override {  // the value can't be read; elements of lists are skipped
        if (tag.id != kArrayElementTag) Refuse("no value for <" + std::string(tag.name) + ">");
        return LoadXML2::SkipObject(tag);
    }
    SaveLoadErr ReadInteger(int32_t* out, uint32_t size) override {  // checked, since the engine reads "0x10" as 0
        const SaveLoadErr err = LoadXML2::ReadInteger(out, size);
        m_in.SkipSpace();
        return err || m_in.Peek() == '<' ? err : SaveLoadErr{kSLWrongContent};
    }
    SaveLoadErr ReadFloat64(double* out) override {
        return ReadNumber(out) ? Keep("%016lX", std::bit_cast<uint64_t>(*out)) : kSLWrongContent;
    }
    SaveLoadErr ReadFloat32(float* out) override {  // bytes are stored in the opposite order
        double number;
        if (!ReadNumber(&number)) return kSLWrongContent;
        *out = static_cast<float>(number);
        // For 1.5 the bits are 3FC00000, and 0000C03F is written.
        return Keep("%08lX", ReverseBytes(std::bit_cast<uint32_t>(*out)));
    }

private:
    struct Number {
        size_t end;
        std::string bytes;
    };
    [[noreturn]] void RefuseAt(const LoadContext& place, const std::string& why) const {
        int32_t line, column;
        place.GetLineAndColumn(&line, &column);
        throw Refusal{m_path, uint64_t(line), why};
    }
    // Reads the number with from_chars and notes where it ends. "+1" isn't a number here, and
    // "0x10" stops behind the 0, so both are refused.
    bool ReadNumber(double* out) {
        BeginValue();
        m_in.SkipSpace();
        const char* const end = m_text.data() + m_text.size();
        const char* const start = end - m_in.BytesLeft();
        const char* const behind = std::from_chars(start, end, *out).ptr;
        m_in.Take(size_t(behind - start));
        m_numbers.push_back({size_t(behind - m_text.data()), ""});
        m_in.SkipSpace();
        // Bytes may already follow the number. They aren't compared with it: the number counts,
        // and WithBytesOfNumbers() writes them anew.
        return behind != start && (m_in.Peek() == '<' || m_in.Match("(%x"));
    }
    SaveLoadErr Keep(const char* format, uint64_t bytes) {
        char text[17];
        snprintf(text, sizeof text, format, bytes);
        m_numbers.back().bytes = text;
        return kSLDone;
    }

    const std::string m_path, m_text;
    std::vector<Number> m_numbers;
};

// The engine's reader knows no comments: blanks take their place, so that lines keep their numbers.
std::string WithoutComments(std::string text) {
    // Both loops share at, so the search goes on behind the comment. Without an end, find gives
    // npos and the minimum is size - 3, so blanks go up to the end of the text; "<!--" has four
    // characters, so the subtraction can't wrap.
    for (size_t at = 0; (at = text.find("<!--", at)) != text.npos;)
        for (const size_t end = std::min(text.find("-->", at), text.size() - 3) + 3; at < end; at++)
            if (text[at] != '\n') text[at] = ' ';
    return text;
}

// Loads the panel with the engine's own loader into a VI that serves only this check; what is
// returned is the text with the bytes of its numbers. The reader throws a Refusal from within the
// load for elements and values that it can't use. An error of the loader itself is reported at the
// place that was reached.
std::string ReadPanel(const std::string& path, const std::string& text) {
    LoadContext bytes(text.data(), text.size());
    PanelReader reader(bytes, path, text);
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    vi->SetFPHeap(heap);
    BasicObject* root = HeapExtension(heap);
    if (HeapLoad(reader, heap, kRunningVersion, nullptr).LoadRoot(&root)) reader.Refuse("the panel ends here");
    return reader.WithBytesOfNumbers();
}

// The code.

TDImpPtr ChartType() {
    // This layout has to agree with StripChartRec, as program.cpp uses the value at gChart through
    // that type.
    const TDImpPtr points = MakeArrayTD(1, GetFloat64TDR()).Canonical();
    const TDImpPtr ring = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << points).Canonical();
    return (MakeClusterTD() << ring << GetInt32TDR() << GetInt16TDR() << GetInt16TDR() << GetUInt64TDR() << ring)
        .Canonical();
}

// Makes the block of code. The linker has put four places in front: the entry, the table of routines, and two numbers
// for the offsets of the chart's history and of the called VI in the VI's memory.
std::string MakeBlock(std::string code, uint32_t chart, uint32_t callee) {
    // The length of what precedes the code in the block: an entry at 32 in the code is written as
    // 64 + 32 = 96.
    constexpr uint32_t kStart = 64;
    const auto word = [](const std::string& from, size_t at) {
        uint32_t value = 0;
        // A place beyond the end reads as 0, which also ends the loop over the routines.
        if (at + sizeof value <= from.size()) std::memcpy(&value, from.data() + at, sizeof value);
        return value;
    };
    const uint32_t entry = word(code, 0), routines = word(code, 4);
    // The third and fourth words are themselves offsets: they tell where in the code the two
    // numbers lie that are overwritten here.
    code.replace(word(code, 8), sizeof chart, Raw(chart));
    code.replace(word(code, 12), sizeof callee, Raw(callee));

    std::string fixups;
    uint32_t count = 0;
    // The table has 8 bytes for each routine and ends with a 0. The low half holds module << 16 |
    // index, so EnQRunQ, with 1 and 27, is 65563. Each fixup takes this number and the place where
    // the address belongs.
    for (uint32_t at = routines; const uint32_t routine = word(code, at); at += 8, count++) {
        constexpr uint16_t kAddress = 1, kSection = 0;
        fixups += Raw(routine) + Raw(1u) + Raw(kAddress) + Raw(kSection) + Raw(at) + Raw(0);
    }
    std::string block = Block(code, {"makevi"});
    block.replace(0, 4, Raw(kStart + entry));
    block.replace(8, 4, Raw(static_cast<uint32_t>(block.size())));
    return block + Raw(0xBADEEBAD) + Raw(count) + Raw(1u) + Raw(uint64_t{0}) + Raw(kStart) + fixups + Raw(uint64_t{0});
}

// Whether a control of this class can have values of this type. Not all classes are known here.
bool Shows(const std::string& control, const TDImpPtr& type) {
    if (control == "stdString") return type.IsString();
    if (control == "stdBool") return type.IsBoolean();
    if (control == "stdNumeric" && type.IsArray()) return false;
    return (control != "stdNumeric" && control != "stdGraph") || (!type.IsString() && !type.IsBoolean());
}

void MakeVI(const std::string& vi, const std::string& codeFile, const std::string& from) {
    const std::string code = ReadFile(codeFile), panelFile = from + "/panel.xml",
                      terminalsFile = from + "/terminals.txt";
    const Interface its = ReadInterface(terminalsFile);
    SavedMore more;
    more.runsWhereCalled = true;  // else panels would stand still during a turn
    const std::string text = ReadText(panelFile);
    // Comes before ReadPanel(), so the engine's reader gets only well-formed XML. This check sees
    // the text with its comments, which expat knows; the reader gets it without them.
    const PanelCheck panel(panelFile, text);
    more.panel = ReadPanel(panelFile, WithoutComments(text));
    const std::string all = code + more.panel;
    more.signature = MD5Of(all.data(), all.size());
    const std::vector<uint64_t>& controls = panel.Controls();
    if (controls.size() > its.lines.size())
        throw Refusal{panelFile, controls[its.lines.size()], "this control has no line in terminals.txt"};
    if (controls.size() < its.lines.size())
        throw Refusal{terminalsFile, its.lines[controls.size()], "the panel has no control for this terminal"};
    for (size_t i = 0; i < controls.size() && i < panel.Classes().size(); i++)
        if (!Shows(panel.Classes()[i], its.terminals[i].type))
            throw Refusal{terminalsFile, its.lines[i],
                          "the panel's control for this line is a " + panel.Classes()[i] + ", which has another type"};

    more.terminals = its.terminals;
    more.value = ChartType();
    more.chart = panel.Chart();
    more.windowKind = kDecoratedStyle | kCloseBoxStyle | kMinimizableStyle;
    more.windowFlags = kFrameStatePanel;
    more.code = [&](DSTM& types) { return MakeBlock(code, types.Offset(kMoreValue), types.Offset(kCallee)); };
    const std::string callee = its.callee.empty() ? "" : its.callee + ".vi";
    // The called VI's folder lies beside this one. If its terminals.txt can't be read or has a
    // mistake, this VI is refused too.
    if (!callee.empty()) more.calleeTerminals = ReadInterface(from + "/../" + its.callee + "/terminals.txt").terminals;
    const TempFolder folder;
    SaveVI<nullptr>(folder, "made.vi", 0, callee.empty() ? nullptr : callee.c_str(), 0, true, true, more);
    // Written only if no check of the test library has failed. Otherwise an existing file of this
    // name stays as it was.
    if (!testing::UnitTest::GetInstance()->Failed()) std::ofstream(vi, std::ios::binary) << folder.Read("made.vi");
}

}  // namespace

int main(int count, char** words) {
    if (count != 4) {
        std::cerr << "usage: makevi VI CODE FOLDER\n";
        return 2;
    }
    if (StartEngineCore(0, nullptr, nullptr)) return 1;
    bool isRefused = false;
    try {
        MakeVI(words[1], words[2], words[3]);
    } catch (const Refusal& refusal) {
        std::cerr << refusal.file << ":" << refusal.line << ": " << refusal.why << "\n";
        isRefused = true;
    }
    StopEngineCore();
    return isRefused || testing::UnitTest::GetInstance()->Failed();
}
