/*
 * Answers a JSON request about a VI with a JSON text of figures and addresses. Keys set to true in
 * the request choose groups, kept as bits; the VI, its program and its data space are gathered
 * once in a Subject; then the table kMembers is walked in order, and the members of the chosen
 * groups are written. Last, the request can name a function from a registry, to which
 * RegisterInternalFunction adds. Values are visited only while the VI isn't running, unless the
 * request allows it.
 */
#include "server/InternalStats.h"

#include <cstring>
#include <map>

#include "context/QXContext.h"
#include "dataformats/JSONGenerator.h"
#include "dataformats/JSONTree.h"
#include "debugger/MemoryReports.h"
#include "execsupp/UniversalEscapeHatch.h"
#include "execsys/Above.h"
#include "execsys/CodeBlock.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/ProgramMemory.h"
#include "execsys/SubVICalls.h"
#include "execsys/VIProgram.h"
#include "qxrt/Strings.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/TDKinds.h"
#include "tracing/DesktopTrace.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

// Bit i stands for the name at place i of kGroupNames, so the two lists must keep the same order.
// kEverything is the twelve bits together.
enum Groups : uint32_t {
    kBasic = 0x1,
    kCloneNumbers = 0x2,
    kVILinks = 0x4,
    kDSLinks = 0x8,
    kCode = 0x10,
    kSizes = 0x20,
    kDataSpaces = 0x40,
    kPatches = 0x80,
    kDetails = 0x100,
    kDeepSizes = 0x200,
    kObjects = 0x400,
    kCompiler = 0x800,
    kEverything = 0xFFF,
};
// The keys of a request. "code_info" is at place 4, and 1 << 4 is 0x10, kCode.
constexpr const char* kGroupNames[] = {
    "basic_members", "ds_all_clone_nums", "vi_link_info",      "ds_link_info",
    "code_info",     "ds_size_info",      "ds_all_dataspaces", "ds_all_subvi_patches",
    "ds_details",    "ds_deep_sizes",     "ds_tmi_to_uid_map", "compiler_reflection"};

// Gathered once per request. It owns nothing, so what it points to must outlast it.
struct Subject {
    VirtualInstrument& vi;
    const VIProgram* program;  // null for a VI without a program
    const DataSpace* space;    // null for a VI without a program
    bool mayWalk;              // nobody changes the values, so they can be visited
    // Stays at its start value unless sizes are asked for and the values may be visited, so a
    // ds_deep_size of 0 can also mean not measured.
    ProgramMemory stats = {};
};
int64_t Address(const void* p) {
    return int64_t(reinterpret_cast<uintptr_t>(p));
}

template <class Give>
void ForEachSpace(const Subject& its, const Give& give) {
    for (const DataSpace* space = its.space; space; space = space->NextParallel()) give(*space);
}
// Writes one map per entry of the type map: the size of the value itself, the bytes found by
// following it, and the number of blocks. table is 0 or DSTM::kSecondTable, which is joined to the
// index to reach the second table.
void GiveDeepSizes(const Subject& its, JSONGenerator& out, uint32_t table) {
    out.OpenArray();
    // A null type map makes the count 0, so values that may be changing give an empty array and
    // aren't touched.
    const DSTM* const types = its.mayWalk && its.space ? its.space->Header()->typeMap : nullptr;
    const uint32_t count = !types ? 0 : table ? types->SecondCount() : types->Count();
    for (uint32_t i = 0; i < count; i++) {
        const DSTMEntry& entry = types->Get(i | table);
        // An entry without space still gets its map, with 0 for deep and n, so that place i of the
        // array stays entry i.
        const uint8_t* const value = entry.flags & DSTMEntry::kTakesNoSpace ? nullptr : its.space->Value(i | table);
        uint32_t blocks = 0;
        const size_t bytes = value && entry.type ? MemoryOfValue(entry.type, value, &blocks) : 0;
        out.OpenMap();
        out.String("top");
        out.Integer(entry.type ? entry.type.DataSize() : 0);
        out.String("deep");
        out.Integer(int64_t(bytes));
        out.String("n");
        out.Integer(blocks);
        out.CloseMap();
    }
    out.CloseArray();
}
void GivePatches(const Subject& its, JSONGenerator& out) {
    out.OpenArray();
    // The pair of null pointers is an empty range, so a VI without a data space gives an empty
    // array.
    for (const SubVICall& call : its.space ? SubVICallsOf(its.space->Header()) : SubVICalls{nullptr, nullptr}) {
        out.OpenMap();
        out.String("ds");
        out.Integer(Address(call.dataSpace));
        out.String("tag");
        out.Integer(call.dataSpace ? call.dataSpace->Header()->tag : 0);
        out.CloseMap();
    }
    out.CloseArray();
}

void GiveMember(JSONGenerator& out, const char* key, int64_t value) {
    out.String(key);
    out.Integer(value);
}
uint32_t CodeWord(const Subject& its, size_t offset) {  // a word of the code block, counted from its start
    uint32_t word = 0;
    // Copied bytewise, as the offset may not be aligned. The caller must choose an offset whose
    // four bytes lie in the block; without code the word is 0.
    if (its.program && its.program->block) std::memcpy(&word, its.program->block->Start() + offset, sizeof word);
    return word;
}
Debuggee::TableSizes TableSizes(const Subject& its) {
    return its.space ? Debuggee::GetTableSizes(its.space->Header()) : Debuggee::TableSizes{};
}

using Give = void (*)(const Subject& its, JSONGenerator& out);
constexpr Give kNotSupported = [](const Subject&, JSONGenerator& out) { out.String("not supported"); };
// Turns a function that gives a number into one that writes it. The function is a template
// argument, not a captured value, so the result is a plain pointer that the constexpr table can
// hold.
template <auto number>
constexpr Give Number = [](const Subject& its, JSONGenerator& out) { out.Integer(int64_t(number(its))); };

// The members of the text, in this order.
constexpr struct {
    const char* key;
    uint32_t group;
    Give give;
} kMembers[] = {
    {"vi_pointer", kBasic, Number<[](const Subject& its) { return Address(&its.vi); }>},
    {"vi_sizeof", kBasic, Number<[](const Subject&) { return sizeof(VirtualInstrument); }>},
    {"vi_shared_data_sizeof", kBasic, Number<[](const Subject&) { return sizeof(VISettingsRecord); }>},
    {"vi_nclumps", kBasic, Number<[](const Subject& its) { return its.space ? its.space->Header()->nClumps : 0; }>},
    {"vi_reentrancy", kBasic, [](const Subject& its, JSONGenerator& out) { out.String(ReentrancyWord(its.vi)); }},
    {"vi_ncallees", kBasic, Number<[](const Subject& its) { return its.vi.Settings().callees.All().size(); }>},
    {"ds_block", kBasic, Number<[](const Subject& its) { return Address(its.space); }>},
    {"code_block", kCode,
     Number<[](const Subject& its) { return its.program ? Address(its.program->block.get()) : 0; }>},
    {"code_begin", kCode, Number<[](const Subject& its) {
         return its.program && its.program->block ? Address(its.program->block->Start()) : 0;
     }>},
    {"code_size", kCode,
     Number<[](const Subject& its) { return its.program && its.program->block ? its.program->block->Size() : 0; }>},
    {"code_pointers", kCode,
     [](const Subject& its, JSONGenerator& out) {
         out.OpenArray();
         const CProcs* const procs = its.space ? its.space->Header()->cprocs : nullptr;
         for (size_t i = 0; procs && i < kRunProcCount; i++) out.Integer(Address(procs->operations[i]));
         // The slot at kRunProcCount holds a count, not an address; Address serves here to turn it
         // back into a number. With 3 in it, three further pointers follow from runProcs.
         const int64_t count = procs ? Address(procs->operations[kRunProcCount]) : 0;
         for (int64_t i = 0; i < count; i++) out.Integer(Address(reinterpret_cast<const void*>(procs->runProcs[i])));
         out.CloseArray();
     }},
    {"code_entry", kCode,
     [](const Subject& its, JSONGenerator& out) {
         out.OpenMap();
         // The offsets below count from the start of the block, and the last word read, at 40,
         // ends at 44, within the 48 bytes. Without code the words are 0.
         GiveMember(out, "sizeof", 48);
         GiveMember(out, "offset_to_init_ptrs_proc", CodeWord(its, 0));
         GiveMember(out, "ptab_offset", CodeWord(its, 8));
         GiveMember(out, "n_basic_blocks", CodeWord(its, 24));
         GiveMember(out, "code_end_offset", CodeWord(its, 40));
         out.CloseMap();
     }},
    {"code_end", kCode,
     [](const Subject& its, JSONGenerator& out) {  // a record of 32 bytes, and the names that follow it
         const CodeBlock* const block = its.program ? its.program->block.get() : nullptr;
         const bool hasNames = block && block->CountNames();
         out.OpenMap();
         GiveMember(out, "sizeof", 32);
         if (hasNames) {
             out.String("signature_name");
             out.String(std::string(block->Name(0)));
         }
         // Two steps: the word at 40 tells where this record starts, and the word at 24 in it is
         // the answer. If the first is 4096, the second is read at 4120. With no names neither is
         // read.
         GiveMember(out, "code_end_offset", hasNames ? CodeWord(its, CodeWord(its, 40) + 24) : 0);
         out.CloseMap();
     }},
    {"compiler_vectorNodeIDs", kCompiler, kNotSupported},
    {"compiler_loopInvNodeIDs", kCompiler, kNotSupported},
    {"compiler_constFoldedNodeIDs", kCompiler, kNotSupported},
    {"ds_begin", kSizes, Number<[](const Subject& its) { return its.space ? Address(its.space->Header()) : 0; }>},
    {"ds_top_size", kSizes, Number<[](const Subject& its) { return its.space ? its.space->Size() : 0; }>},
    {"ds_header_size", kSizes, Number<[](const Subject&) { return sizeof(DSHeader); }>},
    {"ds_deep_nblocks", kSizes, Number<[](const Subject& its) { return its.stats.blocks; }>},
    {"ds_deep_size", kSizes, Number<[](const Subject& its) { return its.stats.Total(); }>},
    {"ds_tm_nitems", kSizes,
     Number<[](const Subject& its) { return its.space ? its.space->Header()->typeMap->Count() : 0; }>},
    {"ds_hilite_table_size", kSizes, Number<[](const Subject& its) { return TableSizes(its).nodes; }>},
    {"ds_probe_table_size", kSizes, Number<[](const Subject& its) { return TableSizes(its).probes; }>},
    {"ds_all_clone_nums", kCloneNumbers,
     [](const Subject& its, JSONGenerator& out) {
         out.OpenArray();
         ForEachSpace(its, [&](const DataSpace& space) {
             const VirtualInstrument* const owner = space.Header()->vi;
             out.Integer(owner ? owner->GetCloneNumber() : 0);
         });
         // A VI without a data space still gives one number here, while ds_all_dataspaces is empty
         // in that case.
         if (!its.space) out.Integer(0);
         out.CloseArray();
     }},
    {"ds_all_dataspaces", kDataSpaces,
     [](const Subject& its, JSONGenerator& out) {
         out.OpenArray();
         ForEachSpace(its, [&](const DataSpace& space) { out.Integer(Address(space.Header())); });
         out.CloseArray();
     }},
    {"ds_all_subvi_patches", kPatches, GivePatches},
    {"vi_link_info", kVILinks, kNotSupported},
    {"ds_link_info", kDSLinks, kNotSupported},
    {"ds_details", kDetails, kNotSupported},
    {"ds_deep_sizes", kDeepSizes, [](const Subject& its, JSONGenerator& out) { GiveDeepSizes(its, out, 0); }},
    {"ds_deep_invar_sizes", kDeepSizes,
     [](const Subject& its, JSONGenerator& out) { GiveDeepSizes(its, out, DSTM::kSecondTable); }},
    {"ds_tmi_to_uid_map", kObjects, kNotSupported},
};

// Functions that a request can name.

bool IsKind(const JSONNode* node, JSONNode::Kind kind) {
    return node && node->kind == kind;
}
InternalFunctionResult SelectDebugCodePath(VirtualInstrument& vi, const JSONTree& tree, const JSONNode& parameters,
                                           JSONGenerator& result) {
    const JSONNode* const wanted = tree.Member(parameters, "debug_code_path");
    const bool on = IsKind(wanted, JSONNode::kTrue);
    DataSpace* const space = vi.Execution().DataBlock();
    if ((!on && !IsKind(wanted, JSONNode::kFalse)) || !space)
        return {0, "did not find valid value for debug_code_path key"};
    // The byte can hold other flags, so the bit is changed in one atomic step that leaves the rest
    // alone. The step gives the byte as it was before, from which oldVal is taken.
    const std::atomic_ref flags(space->Header()->hasHiliteTable);
    const uint8_t old = on ? flags.fetch_or(Debuggee::kRunsDebugCode) : flags.fetch_and(~Debuggee::kRunsDebugCode);
    result.String("oldVal");
    result.Bool(old & Debuggee::kRunsDebugCode);
    result.String("newVal");
    result.Bool(on);
    return {};
}
// Acts on the context named in the request, not on the VI. A missing context_name ends in
// kErrBadArg, like an unknown one.
InternalFunctionResult SetTraceOptions(VirtualInstrument&, const JSONTree& tree, const JSONNode& parameters,
                                       JSONGenerator& result) {
    const JSONNode* const wanted = tree.Member(parameters, "trace_handled_errors");
    if (!IsKind(wanted, JSONNode::kTrue) && !IsKind(wanted, JSONNode::kFalse))
        return {0, "did not find valid value for any extended option"};
    const JSONNode* const name = tree.Member(parameters, "context_name");
    std::string buffer;
    const QXContext* const context =
        IsKind(name, JSONNode::kString) ? KWT::FindContext(std::string(tree.String(*name, &buffer))) : nullptr;
    if (!context) return {kErrBadArg, "failed to find named context"};
    bool before = false;
    const MgErr err = KWT::SetErrorIOKind1(context->GetNumber(), IsKind(wanted, JSONNode::kTrue), &before);
    result.String("previousValue");
    result.Bool(before);
    return {err, err ? "the context is not being traced" : ""};
}
// Made on first use and not destroyed, so registrations from static initialisers work whatever
// their order.
std::map<std::string, InternalFunction>& Functions() {
    static auto& all = *new std::map<std::string, InternalFunction>{{"KWOT_ExtendedOptions", SetTraceOptions},
                                                                    {"VISelectDebugCodePath", SelectDebugCodePath}};
    return all;
}

// Writes an internal_function member with the name, a result map and the error. A request that
// isn't complete, or names no known function, gets error 42 and the list of known names in the
// result.
void CallFunction(VirtualInstrument& vi, const JSONTree& tree, const JSONNode& request, JSONGenerator& out) {
    constexpr int32_t kNoFunction = 42;
    const JSONNode* const nameNode =
        request.kind == JSONNode::kObject ? tree.Member(request, "function_name") : nullptr;
    const JSONNode* const parameters =
        request.kind == JSONNode::kObject ? tree.Member(request, "function_params") : nullptr;
    std::string buffer, name = "unknown";
    if (IsKind(nameNode, JSONNode::kString)) name = tree.String(*nameNode, &buffer);
    InternalFunctionResult result = {kNoFunction, "failed to get function parameters object"};
    const auto found = Functions().find(name);
    const bool isComplete = IsKind(nameNode, JSONNode::kString) && IsKind(parameters, JSONNode::kObject);
    out.String("internal_function");
    out.OpenMap();
    out.String("function_name");
    out.String(name);
    out.String("result");
    out.OpenMap();
    if (isComplete && found != Functions().end()) {
        // The function writes its members into the open result map and must leave that map open,
        // as it is closed below.
        result = found->second(vi, tree, *parameters, out);
    } else {
        if (isComplete) result.text = "function not found in registry";
        out.String("available_functions");
        out.OpenArray();
        for (const auto& [known, function] : Functions()) out.String(known);
        out.CloseArray();
    }
    out.CloseMap();
    out.String("error_code");
    out.Integer(result.error);
    out.String("error_string");
    out.String(result.text);
    out.CloseMap();
}

// Writes the statistics for modules that look for large users of memory, and gives the path of the file.
int64_t GivePathOfNewStats(uint64_t, uint64_t, uint64_t text) {
    // The file is written before the argument is looked at, so a null text still makes a new file
    // and then gives kErrBadArg.
    const std::string path = WriteDSStatsFile();
    return text ? LStrFromPtr(reinterpret_cast<LStrHandle*>(text), int32_t(path.size()), path.data()) : kErrBadArg;
}
// The comma expression registers the function while static objects are set up; the flag only gives
// it a place to run.
[[maybe_unused]] const bool gIsRegistered =
    (UniversalEscapeHatch::RegisterImplementation(18, GivePathOfNewStats), true);

}  // namespace

// A name that is already known gets the new function, the built-in ones included.
void RegisterInternalFunction(const std::string& name, InternalFunction function) {
    Functions()[name] = std::move(function);
}

// A request that isn't a JSON object chooses nothing and gives an empty map, not an error.
std::string VIPrintInternalStats(VirtualInstrument& vi, const std::string& request) {
    JSONTree tree;
    const bool isObject = tree.Parse(request) && tree.Root()->kind == JSONNode::kObject;
    // The number 1 or the text "true" doesn't count; the value must be the JSON literal true.
    const auto isTrue = [&](const char* key) {
        return isObject && IsKind(tree.Member(*tree.Root(), key), JSONNode::kTrue);
    };
    uint32_t groups = isTrue("everything") ? uint32_t{kEverything} : 0;
    // With code_info and ds_size_info true this gives 0x10 | 0x20, which is 0x30.
    for (uint32_t i = 0; i < std::size(kGroupNames); i++) groups |= isTrue(kGroupNames[i]) ? 1u << i : 0;

    Subject its = {vi, vi.GetMasterVI()->Program(), vi.Execution().DataBlock(),
                   vi.GetExecState() < kVIRuns || isTrue("allow_unsafe")};
    if (its.mayWalk && its.space && groups & kSizes) its.stats = GetProgramMemory(*its.space, true);
    JSONGenerator out(true);
    out.OpenMap();
    for (const auto& member : kMembers) {
        if (!(member.group & groups)) continue;
        out.String(member.key);
        member.give(its, out);
    }
    // Comes after the members, so they show the state before the function changed something. It
    // runs without a chosen group too, and "everything" doesn't call one.
    if (const JSONNode* const function = isObject ? tree.Member(*tree.Root(), "internal_function") : nullptr)
        CallFunction(vi, tree, *function, out);
    out.CloseMap();
    return std::string(out.Text());
}

// Parameter 0 is the answer and 1 the request. When the caller doesn't take the answer, nothing
// runs, not even a function that the request names.
MgErr GetInternalStats(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    if (!given.Has(0)) return kErrNone;
    return given.Give(0, VIPrintInternalStats(*ref.TargetVI(), given.Text(1)));
}
