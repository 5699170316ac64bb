/*
 * Fills error clusters with a status, a code and a source text, and turns such source texts into
 * sentences for display. The setters differ in how they find the node's name and in who owns the
 * extra text, but all end in SetErrorIOClustWithAppendInfo, which joins name, callers, tag and
 * appended text and tells the observers. ErrorInWords goes the other way: it takes the tag out
 * again, or unpacks a list of errors in JSON. The tag is what separates the place of an error from
 * its explanation.
 */
#include "execsupp/ErrorClusters.h"

#include <strings.h>

#include <algorithm>
#include <new>

#include "dataformats/JSONTree.h"
#include "execsupp/CallChain.h"
#include "execsupp/TextResults.h"
#include "execsys/ExecObservers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"

namespace {

// A list of texts: 1 the layout of names and callers, 2 the name of a node without one.
constexpr int32_t kUnnamedNode = 10008;
// The index is the value of ErrorSourceTag, so the order must follow that enum. Entry 0 stands for
// no tag and is left out of searches.
constexpr std::string_view kTags[] = {"", "<ERR>", "<APPEND>", "<OBJ>"};

// Only the low 16 bits of kind count, and an unknown kind gives an empty text. The result is a
// view into source, so it must be copied before source changes.
std::string_view SourceText(int32_t kind, const void* source) {
    switch (kind & 0xFFFF) {
        case kSourceIsLStr:
            return TextOf(static_cast<LStrHandle>(const_cast<void*>(source)));
        case kSourceIsCStr:
            return static_cast<const char*>(source);
        case kSourceIsPStr:
            return TextOf(static_cast<ConstPStr>(source) + 1, *static_cast<ConstPStr>(source));
        default:
            return {};
    }
}

std::string LayOut(std::string_view name, const std::string& callers) {
    // The layout is looked up once and kept from then on. With the fallback, "Read" and "Main"
    // become "Read:  Main".
    static const std::string format = [] {
        const std::string text = GetAppIndString(kUnnamedNode, 1);
        return text.empty() ? std::string("%s:  %s") : text;
    }();
    return FillText(format, {name, callers});
}

// Takes out of the status what compiled code says about an error: 1 it is handled, 2 nobody takes it.
uint32_t ErrorTraceKind(uint32_t status) {
    constexpr uint32_t kIsHandled = 0x10000, kIsNotTaken = 0x20000;
    const uint32_t kind = status & (kIsHandled | kIsNotTaken);
    // With both bits set neither case holds: 0x10001 gives 1, 0x20001 gives 2 and 0x30001 gives 0.
    return kind == kIsHandled ? 1 : kind == kIsNotTaken ? 2 : 0;
}

// An empty name is passed on as a null source, which is what makes the setter put in the text for
// unnamed nodes.
MgErr SetFromName(ErrorCluster* cluster, uint32_t status, int32_t code, const std::string& name, LStrHandle appended,
                  DSHeader* dataSpace, uint32_t trace, bool addsDetail) {
    return SetErrorIOClustWithAppendInfo(cluster, status, code, kSourceIsCStr, name.empty() ? nullptr : name.c_str(),
                                         appended, dataSpace, trace, addsDetail);
}

}  // namespace

// Each argument replaces the next "%s". Filled parts are not searched again, so a "%s" inside an
// argument stays as it is. Arguments without a place are dropped, and places without an argument
// remain.
std::string FillText(std::string_view text, std::initializer_list<std::string_view> arguments) {
    std::string filled;
    for (const std::string_view argument : arguments) {
        const size_t place = text.find("%s");
        if (place == std::string_view::npos) break;
        filled.append(text.substr(0, place)).append(argument);
        text.remove_prefix(place + 2);
    }
    return filled.append(text);
}

std::string ErrorInWords(std::string_view sentence, int32_t code, const std::string& source) {
    constexpr int32_t kMostShown = 5;
    // The text before the tag goes into the sentence, and what follows the tag comes after it.
    // "Error %s at %s." with 7 and "Read<ERR>\nNo file" gives "Error 7 at Read.", then "No file"
    // on a new line.
    const auto one = [sentence](const std::string& number, std::string_view text) {
        int32_t start, end;
        const bool hasTag = FindErrorSourceTag(text, &start, &end) != ErrorSourceTag::kNone;
        const std::string_view place = text.substr(0, hasTag ? size_t(start) : text.npos);
        return FillText(sentence, {number, place}) + std::string(hasTag ? text.substr(size_t(end) + 1) : "");
    };
    JSONTree errors;
    if (!source.starts_with("<JSONError") || !errors.Parse(std::string_view(source).substr(source.find('>') + 1)))
        return one(std::to_string(code), source);
    const JSONNode* error = errors.Root();
    int32_t left = 1;
    if (error->isNumbers) return one(std::to_string(code), source);
    if (error->kind == JSONNode::kArray) {
        left = int32_t(error->length);
        error = errors.First(*error);
    }
    std::string all;
    for (int32_t shown = 0; left; left--, error = errors.Next(*error)) {
        // Reached with errors still left, so five errors are shown without the dots and a sixth
        // brings them. An empty array never enters the loop and falls back to the plain source
        // below.
        if (shown++ == kMostShown) return all + "\n\n...";
        const auto text = [&](const char* name) {
            std::string buffer;
            const JSONNode* const value = error->kind == JSONNode::kObject ? errors.Member(*error, name) : nullptr;
            if (!value) return buffer;
            // Text that is no string is taken as written, so a code may be a number in the JSON.
            // The copy is needed because the view may point into buffer, which ends here.
            return std::string(value->kind == JSONNode::kString ? errors.String(*value, &buffer) : errors.Text(*value));
        };
        const std::string detail = text("substitutionText");
        all += (all.empty() ? "" : "\n\n") + one(text("code"), text("source")) +
               (detail.empty() || detail.front() == '\n' ? "" : "\n") + detail;
    }
    return all.empty() ? one(std::to_string(code), source) : all;
}

std::string NodeName(int32_t list, int32_t argument) {
    constexpr int32_t kCommonNames = 2356;
    std::string name = GetAppIndString(list ? list : kCommonNames, 1);
    // The number is added only to a name that was found; an unnamed node stays empty so that
    // callers can tell.
    if (!name.empty() && argument > 0) name += " (arg " + std::to_string(argument) + ")";
    return name;
}

std::string_view GetErrorSourceTag(ErrorSourceTag tag) {
    return kTags[static_cast<size_t>(tag)];
}

ErrorSourceTag FindErrorSourceTag(std::string_view text, int32_t* start, int32_t* end) {
    *start = *end = -1;
    // Only the first "<" and the next ">" are looked at, so "a<b> <ERR>" counts as having no tag.
    // Both positions are inclusive: "Read<err>" gives 4 and 8, as case does not matter.
    const size_t open = text.find('<'), close = text.find('>', std::min(open, text.size()));
    if (open == std::string_view::npos || close == std::string_view::npos) return ErrorSourceTag::kNone;
    const std::string_view found = text.substr(open, close + 1 - open);
    for (size_t i = 1; i < std::size(kTags); i++) {
        if (found.size() != kTags[i].size() || strncasecmp(found.data(), kTags[i].data(), found.size())) continue;
        *start = static_cast<int32_t>(open);
        *end = static_cast<int32_t>(close);
        return static_cast<ErrorSourceTag>(i);
    }
    return ErrorSourceTag::kNone;
}

MgErr SetErrorIOClustWithAppendInfo(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t sourceKind,
                                    const void* source, LStrHandle appended, DSHeader* dataSpace, uint32_t trace,
                                    bool addsDetail) try {
    if (!cluster) {
        DbgMsg(kDWarnInternal) << "NULL error cluster";
        return kErrNone;
    }
    // Only bit 0 is stored; the higher bits are for ErrorTraceKind alone.
    cluster->status = status & 1;
    cluster->code = code;
    const std::string callers = dataSpace ? CallChainText(dataSpace) : std::string();
    // The text is built in a copy, so source and appended may even be the cluster's own source,
    // which is replaced only at the end.
    std::string text(source ? SourceText(sourceKind, source) : std::string_view());
    if (!callers.empty()) text = LayOut(source ? text : GetAppIndString(kUnnamedNode, 2), callers);
    if (const std::string_view more = TextOf(appended); !more.empty()) {
        int32_t start, end;
        // Appended text with a tag of its own keeps it; a second one would be shown to the user,
        // as only the first is cut out.
        if (FindErrorSourceTag(more, &start, &end) == ErrorSourceTag::kNone)
            text += GetErrorSourceTag(addsDetail ? ErrorSourceTag::kDetail : ErrorSourceTag::kDescription);
        text.append("\n").append(more);
    }
    const MgErr err = SetText(&cluster->source, text);
    // Observers hear of errors, not of warnings, whose status is 0, and also when storing the
    // source has failed.
    if (dataSpace && cluster->status)
        TellObservers<&ExecutionObserver::OnErrorIO>(ErrorTraceKind(status), dataSpace, cluster, trace);
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr SetErrorIOClust(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t sourceKind, const void* source,
                      DSHeader* dataSpace, uint32_t trace) {
    return SetErrorIOClustWithAppendInfo(cluster, status, code, sourceKind, source, nullptr, dataSpace, trace, false);
}
MgErr SetErrorIOClustFromRsrc(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                              DSHeader* dataSpace, uint32_t trace) {
    return SetFromName(cluster, status, code, NodeName(nameList, 0), nullptr, dataSpace, trace, false);
}
MgErr SetErrorIOClustWithArg(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList, int32_t argument,
                             DSHeader* dataSpace, uint32_t trace) {
    return SetFromName(cluster, status, code, NodeName(nameList, argument), nullptr, dataSpace, trace, false);
}
MgErr SetErrorIOClustWithArgAndSrc(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                   int32_t argument, LStrHandle text, DSHeader* dataSpace, int32_t textIsLast,
                                   int32_t hasExtra, ConstPStr extra, uint32_t trace) {
    // Without a text, extra is left out too.
    if (!text || !*text) return SetErrorIOClustWithArg(cluster, status, code, nameList, argument, dataSpace, trace);
    std::string name = NodeName(nameList, 0);
    // Noted before extra is added, so that extra alone does not get an argument number. "Read"
    // with extra "x" and argument 2 becomes "Read x (arg 2)".
    const bool isNamed = !name.empty();
    if (hasExtra && extra) name += " " + PStrToStdString(extra);
    if (isNamed && argument > 0) name += " (arg " + std::to_string(argument) + ")";
    if (!textIsLast) {
        // The joined text is built in text itself, which is thus more than an input. If that
        // fails, the error is still set, without a source.
        const bool isWhole = !SetText(&text, std::string(TextOf(text)) + " " + name);
        return SetErrorIOClust(cluster, status, code, kSourceIsLStr, isWhole ? text : nullptr, dataSpace, trace);
    }
    if (const MgErr err = SetFromName(cluster, status, code, name, nullptr, dataSpace, trace, false)) return err;
    // Here the text follows the callers as well, since they are already laid out with the name.
    // The observers have been told by now and saw the source without it.
    if (const MgErr err = SetText(&text, " " + std::string(TextOf(text)))) return err;
    return cluster ? SetText(&cluster->source, std::string(TextOf(cluster->source)).append(TextOf(text)))
                   : MgErr{kErrNone};
}
MgErr SetErrorIOClustWithRsrcAndErrString(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                          LStrHandle* text, DSHeader* dataSpace, uint32_t trace, int32_t addsDetail) {
    const MgErr err = SetFromName(cluster, status, code, NodeName(nameList, 0), text ? *text : nullptr, dataSpace,
                                  trace, addsDetail != 0);
    // The text is taken over from the caller and disposed of even after a failure, but only once
    // the setter has read it.
    if (text) DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
    return err;
}
static MgErr SetFromBlock(ErrorCluster* cluster, uint32_t status, int32_t code, const std::string& name,
                          NodeCallBlock* block, DSHeader* dataSpace, uint32_t trace) {
    const MgErr err = SetFromName(cluster, status, code, name, block->text, dataSpace, trace, true);
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&block->text));
    return err;
}
MgErr SetErrorIOClustWithRsrcAndParamBlock(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                           NodeCallBlock* block, DSHeader* dataSpace, uint32_t trace) {
    return SetFromBlock(cluster, status, code, NodeName(nameList, 0), block, dataSpace, trace);
}
MgErr SetErrorIOClustForPropNode(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                 PropNodeCallBlock* block, DSHeader* dataSpace, uint32_t trace) {
    // failedProperty serves as the argument number, so 2 adds " (arg 2)" to the name and 0 adds
    // nothing. The text in the block is disposed of afterwards.
    return SetFromBlock(cluster, status, code, NodeName(nameList, block->failedProperty), &block->node, dataSpace,
                        trace);
}
