// The I/O variables of a controller, for tests: numbers in Mod1, and a lamp in Mod2. Variables can go and come again.
#include <array>
#include <cmath>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "qxrt/Time.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr MgErr kWent = -66208, kNoSuchVariable = -66210;

struct Variable {
    uint16_t type;  // 10: double, 33: Boolean
    uint32_t bytes;
    std::array<uint8_t, 8> value = {};
};
// The map sorts by name, and containers take their elements in that order. The keys are paths
// without a machine.
std::map<std::string, Variable> gVariables = {
    {"Mod1\\AI0", {10, 8}}, {"Mod1\\AI1", {10, 8}}, {"Mod1\\AI2", {10, 8}}, {"Mod2\\Lamp", {33, 1}}};
std::map<uint64_t, std::string> gReferences;
uint64_t gLast;
uint8_t gMode;

// The search starts at 2 to skip the leading backslashes. In \\localhost\Mod1\AI0 it stops at
// index 11, which leaves Mod1\AI0. A URL with nothing after the machine gives an empty path.
std::string PathOf(const std::string& url) {  // without the machine
    const size_t end = url.find('\\', 2);
    return end == std::string::npos ? std::string() : url.substr(end + 1);
}
std::string PathOf(const wchar_t* url) {
    std::string text;
    // Each character is cut to one byte, so only names in plain ASCII come through unchanged.
    for (; *url; url++) text += static_cast<char>(*url);
    return PathOf(text);
}
std::wstring Wide(const std::string& text) {
    return std::wstring(text.begin(), text.end());
}

// Finds the variable itself or all within a container: Mod1 gives three, Mod1\AI0 one. The added
// backslash keeps Mod from matching Mod1. An empty path finds nothing. The pointers point into the
// map and hold as long as their entries stay.
std::vector<Variable*> Below(const std::string& path) {
    std::vector<Variable*> found;
    for (auto& [name, variable] : gVariables)
        if (name == path || name.starts_with(path + '\\')) found.push_back(&variable);
    return found;
}

template <class Work>
MgErr With(uint64_t reference, uint8_t mode, uint8_t* failed, Work work) {
    // The reference is looked up at each call, so one that was closed or cleared ends as kWent and
    // the work doesn't run.
    const auto found = gReferences.find(reference);
    const std::vector<Variable*> variables =
        found == gReferences.end() ? std::vector<Variable*>() : Below(found->second);
    // The mode is kept before the check, so GetLastIOMode also reports that of a failed call.
    gMode = mode;
    *failed = variables.empty();
    if (variables.empty()) return kWent;
    for (Variable* const one : variables) work(*one);
    return 0;
}

}  // namespace

EXPORT uint8_t GetLastIOMode() {
    return gMode;
}
// Only the references go; the variables keep their values and can be referenced again under new
// numbers.
EXPORT void RenewIOVariables() {  // references to them are void
    gReferences.clear();
}

EXPORT MgErr ICVGetVariableReference(const char* url, uint8_t, uint16_t, uint64_t* reference) {
    const std::string path = PathOf(url);
    if (Below(path).empty()) return kNoSuchVariable;
    // Numbers start at 1 and go on rising after a renewal, so an old reference can't hit a newer
    // entry.
    gReferences[*reference = ++gLast] = path;
    return 0;
}
EXPORT MgErr ICVGetFxpVariableReference(const char*, uint8_t, uint8_t, uint16_t, int16_t, uint64_t*) {
    return kNoSuchVariable;
}
EXPORT MgErr ICVCloseVariableReference(uint64_t reference, uint32_t*) {
    return gReferences.erase(reference) ? 0 : kWent;
}
// Elements are variables here: 3 for a reference to Mod1, 1 for one to Mod1\AI0.
EXPORT MgErr ICVGetSessionSizeInElements(uint64_t reference, uint32_t* read, uint32_t* written) {
    *read = *written = static_cast<uint32_t>(Below(gReferences[reference]).size());
    return 0;
}
EXPORT MgErr ICVReadVariable(uint64_t reference, void* value, ATime128* time, uint8_t mode, uint8_t* failed) {
    if (time) *time = {};
    return With(reference, mode, failed, [&](Variable& one) { std::memcpy(value, one.value.data(), one.bytes); });
}
EXPORT MgErr ICVWriteVariable(uint64_t reference, const void* value, uint8_t mode, uint8_t* failed) {
    return With(reference, mode, failed, [&](Variable& one) { std::memcpy(one.value.data(), value, one.bytes); });
}
// Elements are packed without gaps in name order. For Mod1, AI0 is at byte 0, AI1 at 8 and AI2 at
// 16, so the caller needs room for 24 bytes.
EXPORT MgErr ICVReadContainer(uint64_t reference, void* elements, uint8_t mode, uint8_t* failed) {
    auto* to = static_cast<uint8_t*>(elements);
    // The capture is by reference so that the position moves on from one variable to the next.
    return With(reference, mode, failed, [&](Variable& one) {
        std::memcpy(to, one.value.data(), one.bytes);
        to += one.bytes;
    });
}
EXPORT MgErr ICVWriteContainer(uint64_t reference, const void* elements, uint8_t mode, uint8_t* failed) {
    const auto* from = static_cast<const uint8_t*>(elements);
    return With(reference, mode, failed, [&](Variable& one) {
        std::memcpy(one.value.data(), from, one.bytes);
        from += one.bytes;
    });
}
EXPORT MgErr ICVCheckReadWriteAccess(const wchar_t* url, uint8_t* canRead, uint8_t* canWrite) {
    *canRead = *canWrite = !Below(PathOf(url)).empty();
    return *canRead ? 0 : kNoSuchVariable;
}
// Lists one level below the URL and appends to both lists in step. With only a machine in the URL,
// start is empty and the children are Mod1 and Mod2.
EXPORT MgErr ICVGetChildren(const wchar_t* url, std::vector<std::wstring>* urls, std::vector<std::wstring>* classes) {
    const std::string path = PathOf(url), start = path.empty() ? path : path + '\\';
    std::string last;
    for (const auto& [name, variable] : gVariables) {
        if (!name.starts_with(start)) continue;
        const size_t end = name.find('\\', start.size());
        // Without a further backslash, end is npos and the child is the whole name, a variable
        // rather than a container.
        const std::string child = name.substr(0, end);
        // Names with the same parent are neighbours in the sorted map, so comparing with the last
        // child is enough to list Mod1 once for its three variables.
        if (child != last) urls->push_back(L"\\\\localhost\\" + Wide(child));
        if (child != last) classes->emplace_back(end == std::string::npos ? L"IOVariable" : L"IOVariableContainer");
        last = child;
    }
    return 0;
}
EXPORT MgErr ICVGetDescendants(const wchar_t*, std::vector<std::wstring>*, std::vector<std::wstring>*) {
    return 0;
}
EXPORT MgErr ICVResolveURLAndGetLeafClassName(const wchar_t* url, const wchar_t*, std::wstring* resolved,
                                              std::wstring* className) {
    // The answer names localhost whatever machine the URL had.
    const std::string path = PathOf(url);
    if (Below(path).empty()) return kNoSuchVariable;
    *resolved = L"\\\\localhost\\" + Wide(path);
    *className = gVariables.count(path) ? L"IOVariable" : L"IOVariableContainer";
    return 0;
}
EXPORT MgErr ICVGetVarDatatype(const wchar_t* url, uint16_t* type, uint8_t*, uint16_t*, int32_t*) {
    // Only a full path matches here; a container such as Mod1 has no type and gives
    // kNoSuchVariable.
    const auto found = gVariables.find(PathOf(url));
    if (found == gVariables.end()) return kNoSuchVariable;
    *type = found->second.type;
    return 0;
}
