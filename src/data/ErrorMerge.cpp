#include "data/ErrorMerge.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "data/JSONText.h"
#include "dataformats/YAJLDataFormat.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"

namespace {

constexpr std::string_view kOneMarker = "<JSONErrorSingle_1.0>", kListMarker = "<JSONErrorMultiple_1.0>";

std::string_view TextOf(LStrHandle text) {
    return text && (*text)->cnt > 0 ? std::string_view(reinterpret_cast<const char*>((*text)->str), (*text)->cnt)
                                    : std::string_view();
}

struct JSONErrors {
    int32_t kind;
    std::string_view body;  // the single record, or the records between the brackets of a list
};
// Finds the records in the source of an error. Anybody may write a marker into such a text, so the rest must look
// right, too.
JSONErrors Parse(std::string_view text) {
    const auto inside = [&](std::string_view marker, char first, char last) {
        return text.size() > marker.size() + 1 && text.substr(0, marker.size()) == marker &&
               text[marker.size()] == first && text.back() == last;
    };
    if (inside(kOneMarker, '{', '}')) return {kOneJSONError, text.substr(kOneMarker.size())};
    if (inside(kListMarker, '[', ']'))
        return {kJSONErrorList, text.substr(kListMarker.size() + 1, text.size() - kListMarker.size() - 2)};
    return {kPlainSource, text};
}

MgErr Store(LStrHandle* text, const std::string& value) {
    if (value.size() > INT32_MAX) return kErrTextTooLong;
    return LStrFromPtr(text, static_cast<int32_t>(value.size()), value.data());
}

// Makes the record of an error. Its source may be followed by "<ERR>" and texts to be inserted into the error's
// message.
std::string RecordOf(const ErrorCluster& error) {
    const std::string_view text = TextOf(error.source);
    const size_t mark = text.find('<');
    const bool hasSubstitution = mark != text.npos && StdStringCaseEqual(std::string(text.substr(mark, 5)), "<err>");
    YAJLDataFormat json(true);
    const auto generate = [&json](const char* name, std::string_view value) {
        std::string buffer;
        value = AnsiStrToUtf8Str(value, &buffer);
        json.GenerateStringMember(name, value.data(), value.size());
    };
    {
        const YAJLDataFormat::Map record(json);
        json.GenerateBoolMember("status", error.status);
        json.GenerateIntegerMember("code", error.code);
        if (hasSubstitution) generate("substitutionText", text.substr(mark + 5));
        generate("source", hasSubstitution ? text.substr(0, mark) : text);
    }
    std::string record = json.GetText();
    record.pop_back();  // removes the line break
    return record;
}

// The text with further records, which may be several with commas between them.
std::string WithRecords(std::string_view text, std::string_view records) {
    const JSONErrors old = Parse(text);
    std::string joined(kListMarker);
    joined += '[';
    joined += old.body;
    if (!old.body.empty() && !records.empty()) joined += ',';
    joined += records;
    return joined += ']';
}

// Leaves out the records that are known already. An error that was handed to several nodes comes back from each of
// them, and in a loop the text would double each time. Thousands may come one by one: a single record is searched only
// among the last ones, as it comes again soon if at all.
std::string NewRecords(std::string_view known, std::string_view records) {
    constexpr std::string_view kBetween = "\n},{\n";  // there are no line breaks within texts
    constexpr size_t kSearched = 16384;
    const bool isList = records.find(kBetween) != records.npos;
    const size_t from = isList ? 0 : known.size() - std::min(known.size(), kSearched);
    std::string added;
    for (size_t next = 0; !records.empty();) {  // where the next one is likely, as most lists begin alike
        const size_t last = records.find(kBetween);
        const std::string_view record = records.substr(0, last == records.npos ? last : last + 2);
        records.remove_prefix(std::min(record.size() + 1, records.size()));
        const size_t at = known.substr(next).starts_with(record) ? next : known.find(record, from);
        if (at == known.npos)
            added.append(added.empty() ? "" : ",").append(record);
        else
            next = std::min(at + record.size() + 1, known.size());
    }
    return added;
}

// Adds records to a text. Programs do this repeatedly, so a text that is a list already is only extended.
MgErr AddRecords(LStrHandle* text, std::string_view records) {
    const JSONErrors old = Parse(TextOf(*text));
    if (old.kind != kJSONErrorList) return Store(text, WithRecords(TextOf(*text), records));
    if (records.empty()) return kErrNone;
    const bool comma = !old.body.empty();
    const size_t length = TextOf(*text).size(), longer = length + comma + records.size();
    if (longer > INT32_MAX) return kErrTextTooLong;
    const std::string own(records);  // a copy, since they may be part of the same text
    if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(*text), sizeof(int32_t) + longer)) return err;
    uint8_t* at = (**text)->str + length - 1;
    if (comma) *at++ = ',';
    std::memcpy(at, own.data(), own.size());
    at[own.size()] = ']';
    (**text)->cnt = static_cast<int32_t>(longer);
    return kErrNone;
}

}  // namespace

int32_t JSONErrorKind(const LStrHandle* source) { return source ? Parse(TextOf(*source)).kind : int32_t{kPlainSource}; }

MgErr AppendJSONError(LStrHandle* text, bool append, const void* record, size_t length, bool isList) {
    return TryMgErr([&] {
        std::string_view records(static_cast<const char*>(record), length);
        if (!append || TextOf(*text).empty())
            return Store(text, std::string(isList ? kListMarker : kOneMarker).append(records));
        if (isList && length > 1) records = records.substr(1, length - 2);
        return AddRecords(text, records);
    });
}

MgErr ErrorToJSON(const ErrorCluster& error, LStrHandle* text, bool append) {
    return TryMgErr([&] {
        const std::string record = RecordOf(error);
        return AppendJSONError(text, append, record.data(), record.size(), false);
    });
}

MgErr MergeErrorsAsJSON(ErrorCluster* first, const ErrorCluster* second) {
    if (!first || !second) return kErrBadArg;
    return TryMgErr([&] {
        const JSONErrors own = Parse(TextOf(first->source)), other = Parse(TextOf(second->source));
        const std::string record = own.kind == kPlainSource ? RecordOf(*first) : std::string();
        const std::string added = NewRecords(own.kind == kPlainSource ? record : own.body,
                                             other.kind == kPlainSource ? RecordOf(*second) : std::string(other.body));
        if (added.empty()) return MgErr{kErrNone};
        if (own.kind != kPlainSource) return AddRecords(&first->source, added);
        return Store(&first->source, WithRecords(std::string(kOneMarker) + record, added));
    });
}

MgErr MergeErrorClusters(ErrorCluster* first, ErrorCluster* second) {
    if (!first || !second) return kErrBadArg;
    const bool isReport = second->status || (!first->status && second->code);
    if (!isReport) return kErrNone;
    if (first->status || (first->code && !second->status)) return MergeErrorsAsJSON(first, second);
    first->status = second->status;
    first->code = second->code;
    std::swap(first->source, second->source);
    return kErrNone;
}
