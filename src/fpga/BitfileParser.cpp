#include "fpga/BitfileParser.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fpga/BitfileValues.h"
#include "fpga/OldBitfile.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/AutoDescriptor.h"
#include "mgcore/FileManager.h"
#include "mgcore/MD5.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/XMLWriter.h"

namespace {

constexpr size_t kParseStep = 4096, kLargeText = 1 << 20;
constexpr uint32_t kMostNested = 256;  // real files have about 20
constexpr int32_t kNewestCompatible = 5;

// Reads size bytes, or fewer at the end of the file.
size_t ReadFully(int file, void* buffer, size_t size) {
    size_t got = 0;
    while (got < size) {
        const ssize_t count = read(file, static_cast<char*>(buffer) + got, size - got);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        got += static_cast<size_t>(count);
    }
    return got;
}
int OpenBitfile(const std::string& path) {
    // Without O_NONBLOCK a pipe would wait for its writer.
    AutoDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat info;
    if (!file || fstat(file, &info) || !S_ISREG(info.st_mode)) ThrowMgErr(kErrBadArg, path.c_str());
    return file.Release();
}

struct BitfileVersions {
    int32_t major = -1, oldestCompatible = -1;
    bool IsReadable() const { return oldestCompatible <= major && oldestCompatible <= kNewestCompatible; }
};

// Looks for the versions in the raw bytes, since the oldest bitfiles are no XML. Tags with blanks in them aren't found.
class VersionScan {
public:
    explicit VersionScan(int file) : m_file(file) { m_found.fill(kNowhere); }
    BitfileVersions Run() {
        std::string window;  // the last bytes that were read, with the end of those before them: a tag may lie in both
        for (size_t at = 0, count = kBlock; count == kBlock && !IsDone(); at += count) {
            window.erase(0, window.size() - std::min(window.size(), kOverlap));
            const size_t kept = window.size();
            window.resize(kept + kBlock);
            count = ReadFully(m_file, &window[kept], kBlock);
            window.resize(kept + count);
            Look(window, at - kept);
        }
        BitfileVersions versions;
        versions.major = NumberBetween(kMajor, kMajorEnd);
        versions.oldestCompatible = NumberBetween(kOldest, kOldestEnd);
        if (versions.oldestCompatible == -1) versions.oldestCompatible = versions.major > 3 ? 4 : versions.major;
        lseek(m_file, 0, SEEK_SET);
        return versions;
    }

private:
    enum Tag { kMajor, kMajorEnd, kOldest, kOldestEnd, kDocumentation, kBitstream, kTags };
    static constexpr std::string_view kText[kTags] = {"<BitfileVersion>",
                                                      "</BitfileVersion>",
                                                      "<OldestCompatibleMajorBitfileVersion>",
                                                      "</OldestCompatibleMajorBitfileVersion>",
                                                      "<Documentation>",
                                                      "<Bitstream>"};
    static constexpr size_t kBlock = 2048, kOverlap = 40, kNowhere = SIZE_MAX;

    bool Has(Tag tag) const { return m_found[tag] != kNowhere; }
    bool IsDone() const { return (Has(kMajorEnd) && Has(kOldestEnd)) || Has(kDocumentation) || Has(kBitstream); }
    void Look(std::string_view bytes, size_t offset) {
        for (size_t at = 0; (at = bytes.find('<', at)) != bytes.npos; at++)
            for (int tag = 0; tag < kTags; tag++)
                if (bytes.substr(at, kText[tag].size()) == kText[tag])
                    m_found[tag] = std::min(m_found[tag], offset + at);
    }
    int32_t NumberBetween(Tag begin, Tag end) const {
        if (!Has(end) || m_found[begin] > m_found[end]) return -1;
        char text[64] = {};
        const size_t from = m_found[begin] + kText[begin].size();
        const ssize_t count =
            pread(m_file, text, std::min(sizeof text - 1, m_found[end] - from), static_cast<off_t>(from));
        return count < 0 ? -1 : static_cast<int32_t>(std::strtol(text, nullptr, 10));
    }

    const int m_file;
    std::array<size_t, kTags> m_found;  // where each tag begins for the first time
};

std::string ReadWholeFile(int file) {
    std::string bytes;
    struct stat info;
    if (fstat(file, &info)) ThrowMgErr(kErrBadArg, "fstat");
    bytes.resize(static_cast<size_t>(info.st_size));
    bytes.resize(ReadFully(file, bytes.data(), bytes.size()));
    return bytes;
}

void WriteElement(zd::pemso::XMLWriter& writer, const BitfileElement& element) {
    writer.WriteStartElement(element.name.c_str());
    for (const auto& [name, value] : element.attributes) writer.WriteAttribute(name.c_str(), value.c_str());
    for (const auto& child : element.children) WriteElement(writer, *child);
    if (element.children.empty()) writer.WriteValue(element.text.c_str());
    writer.WriteEndElement();
}

}  // namespace

MgErr BitfileErrorInCatch() {
    try {
        throw;
    } catch (const zd::pemso::exception::Exception& caught) {
        return caught.GetErrorCode();
    } catch (...) {
        QXExcept caught(kErrNone, "", __FILE__, __LINE__);
        return GetExceptionInCatch(caught, __FILE__, __LINE__).GetErrorCode();
    }
}

static bool ComesBefore(const std::pair<std::string, std::string>& attribute, std::string_view name) {
    return CompareNames(attribute.first, name) < 0;
}
const std::string& BitfileElement::GetAttribute(std::string_view attribute) const {
    const auto found = std::lower_bound(attributes.begin(), attributes.end(), attribute, ComesBefore);
    if (found == attributes.end() || !SameName(found->first, attribute)) ThrowMgErr(kErrNoBitfileElement, name.c_str());
    return found->second;
}
void BitfileElement::SetAttribute(const char* attribute, const char* value) {
    const auto found = std::lower_bound(attributes.begin(), attributes.end(), std::string_view(attribute), ComesBefore);
    if (found == attributes.end() || !SameName(found->first, attribute)) attributes.emplace(found, attribute, value);
}

BitfileParser::~BitfileParser() {
    if (m_file >= 0) close(m_file);
}

void BitfileParser::StartElement(const char* name, const char** attributes) {
    if (++m_depth > kMostNested) return Fail();
    auto element = std::make_unique<BitfileElement>();
    element->name = name;
    element->parent = m_current;
    for (; *attributes; attributes += 2) element->SetAttribute(attributes[0], attributes[1]);
    m_current->children.push_back(std::move(element));
    m_current = m_current->children.back().get();
}
void BitfileParser::EndElement(const char*) {
    m_depth--;
    m_current->isComplete = true;
    m_current = m_current->parent;
}
void BitfileParser::CharacterData(std::string_view text) {
    std::string& its = m_current->text;
    if (its.size() > kLargeText && its.capacity() - its.size() < text.size())  // large texts mostly are the bitstream
        its.reserve(its.size() + std::max(text.size(), std::min(BytesLeft(), 7 * its.size())));
    its.append(text);
}

size_t BitfileParser::BytesLeft() const {
    struct stat info;
    if (m_file < 0) return m_memory.size() - m_parsed + kParseStep;
    const off_t at = lseek(m_file, 0, SEEK_CUR);
    return fstat(m_file, &info) || at > info.st_size ? 0 : static_cast<size_t>(info.st_size - at) + kParseStep;
}

// Parses the next few KB. After an error every further call fails.
void BitfileParser::ParseMore() {
    if (m_document.isComplete) return;
    char buffer[kParseStep];
    std::string_view piece;
    if (m_file >= 0) {
        piece = {buffer, ReadFully(m_file, buffer, kParseStep)};
    } else {
        piece = std::string_view(m_memory).substr(m_parsed, kParseStep);
        m_parsed += piece.size();
    }
    const bool isLast = piece.size() < kParseStep;
    const Result result = Parse(piece, isLast);
    if (result != Result::kRead)
        ThrowMgErr(result == Result::kNoMemory ? kErrNoMemory : MgErr{kErrNoBitfileElement}, m_path.c_str());
    m_document.isComplete = isLast;
    if (isLast) m_memory = std::string();
}

// Elements only get more children meanwhile, so the search continues where it stopped.
BitfileElement* BitfileParser::FindOptional(std::string_view names, const BitfileElement* start) {
    const BitfileElement* at = start ? start : &m_document;
    for (size_t child = 0;; ParseMore()) {
        while (!names.empty()) {
            const std::string_view name = names.substr(0, names.find('/'));
            while (child < at->children.size() && !SameName(at->children[child]->name, name)) child++;
            if (child == at->children.size()) break;
            at = at->children[child].get();
            child = 0;
            names.remove_prefix(std::min(name.size() + 1, names.size()));
        }
        if (at->isComplete) return names.empty() ? const_cast<BitfileElement*>(at) : nullptr;
    }
}
BitfileElement& BitfileParser::Find(std::string_view names, const BitfileElement* start) {
    BitfileElement* const found = FindOptional(names, start);
    if (!found) ThrowMgErr(kErrNoBitfileElement, std::string(names).c_str());
    return *found;
}
const std::string& BitfileParser::GetText(std::string_view names, const BitfileElement* start) {
    return Find(names, start).text;
}
std::string BitfileParser::GetXml(std::string_view names) {
    const BitfileElement& element = Find(names);
    zd::pemso::MemBufferOutputBuffer out(0);
    zd::pemso::XMLWriter writer(out);
    WriteElement(writer, element);
    return {reinterpret_cast<const char*>(out.GetBuffer().Data()), out.GetBuffer().Size()};
}

void BitfileParser::Load(const std::string& path) {
    m_path = path;
    m_file = OpenBitfile(path);
    const BitfileVersions versions = VersionScan(m_file).Run();
    if (!versions.IsReadable()) ThrowMgErr(kErrBitfileTooNew, path.c_str());
    ReadDocument(versions.major);
    UpgradeTo4(versions.major);
}

// From version 2 on a bitfile is XML with a declared encoding.
void BitfileParser::ReadDocument(int32_t majorVersion) {
    if (majorVersion >= 2) return;
    const AutoDescriptor file(std::exchange(m_file, -1));
    if (majorVersion < 1) {
        m_memory = ReadOldBitfile(m_path);
        return;
    }
    std::wstring text;
    SystemToWString(ReadWholeFile(file), &text);
    m_memory = WStringToUTF8(text.substr(0, text.find(L'\0')));
}

void BitfileParser::UpgradeTo4(int32_t majorVersion) {
    if (majorVersion < 3) Insert("AllowImplicitEnableRemoval", "false", "Bitfile/Project", {});
    if (majorVersion <= 3) {
        const BitfileBytes bitstream = ParseBase64Bytes(GetText("Bitfile/Bitstream"));
        const MD5Bytes digest = MD5Of(bitstream.data(), bitstream.size());
        Insert("BitstreamMD5", HexText({reinterpret_cast<const char*>(digest.data()), digest.size()}, false), "Bitfile",
               "Bitfile/Bitstream");
    }
    Find("Bitfile/BitfileVersion").text = "4.0";
}

void BitfileParser::Insert(const char* name, std::string text, std::string_view parent, std::string_view before) {
    BitfileElement& owner = Find(parent);
    const BitfileElement* const next = before.empty() ? nullptr : &Find(before);
    auto element = std::make_unique<BitfileElement>();
    element->name = name;
    element->text = std::move(text);
    element->parent = &owner;
    element->isComplete = true;
    owner.children.insert(std::find_if(owner.children.begin(), owner.children.end(),
                                       [&](const auto& child) { return child.get() == next; }),
                          std::move(element));
}

std::string ReadWholeBitfile(const std::string& path) {
    if (access(path.c_str(), R_OK)) ThrowMgErr(ErrnoToMgErr(errno), path.c_str());
    return ReadWholeFile(AutoDescriptor(OpenBitfile(path)));
}
std::string GetBitfileContents(const std::string& path) {
    const AutoDescriptor file(OpenBitfile(path));
    const BitfileVersions versions = VersionScan(file).Run();
    if (!versions.IsReadable()) ThrowMgErr(kErrNoBitfileElement, path.c_str());
    if (versions.major > 3) return ReadWholeFile(file);
    BitfileParser parser;
    parser.Load(path);
    return parser.GetXml("Bitfile");
}
