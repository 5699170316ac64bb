/*
 * Writes two kinds of text reports through a small class that owns the open file. The table of
 * memory goes through the contexts, the VIs in each and the data spaces of each VI's program. It
 * measures each data space into a row, adds the rows up for the context, and the contexts for the
 * total. The list of contents goes through the VIs of a single context, clones included, and
 * writes a line about each.
 */
#include "debugger/MemoryReports.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <memory>
#include <string>

#include "context/QXContext.h"
#include "debugger/LogText.h"
#include "execsys/CodeBlock.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/ProgramMemory.h"
#include "execsys/VIProgram.h"
#include "mgcore/FileLoc.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QualifiedName.h"
#include "vi/Clones.h"
#include "vi/VI.h"
#include "vi/VISet.h"

namespace {

// Uses UTC, so names and dates don't depend on the time zone. The result has to fit into 63
// characters.
std::string Time(const char* format) {
    const time_t now = time(nullptr);
    tm fields;
    gmtime_r(&now, &fields);
    char text[64];
    strftime(text, sizeof text, format, &fields);
    return text;
}

// Test it before calling Write or Path, since these use the file and the place without checking
// them.
class Report {
public:
    Report(const std::string& name, bool append) : m_place(NewFileLoc(kFileLocLog, name.c_str(), false)) {
        const int file = m_place ? OpenOwnLog(m_place->GetPath(), append) : -1;
        // fdopen doesn't empty a file, not even with "w"; OpenOwnLog has already done that when
        // append is false.
        m_file = file < 0 ? nullptr : fdopen(file, append ? "a" : "w");
        // Without a stream nobody else would close the descriptor. Otherwise fclose closes both.
        if (file >= 0 && !m_file) close(file);
    }
    ~Report() {
        if (m_file) fclose(m_file);
    }
    Report(const Report&) = delete;
    Report& operator=(const Report&) = delete;
    explicit operator bool() const { return m_file; }
    std::string Path() const { return m_place->GetPath(); }
    // The format is argument 2 because the hidden "this" counts as the first.
    __attribute__((format(printf, 2, 3))) void Write(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        vfprintf(m_file, format, arguments);
        va_end(arguments);
    }

private:
    const std::unique_ptr<FileLoc> m_place;
    FILE* m_file;
};

// Serves as a row, as the sums of a context and as the total. A new field has to be added in Add
// for sums as well, and a new column both in Write and at the same place in the heading of
// WriteDSStatsFile.
struct Sums {
    uint64_t vis = 0, spaces = 0, blocks = 0, bytes = 0, size = 0, stateful = 0, invariant = 0, unstructured = 0,
             structured = 0, padding = 0, code = 0, nodes = 0, probes = 0;

    // Leaves vis and code alone, since a VI may have several data spaces but these two count once
    // for each VI. WriteVI sets them.
    void Add(const DataSpace& space, const ProgramMemory& its) {
        spaces++;
        blocks += its.blocks;
        bytes += its.Total();
        size += space.Size();
        stateful += its.stateful;
        invariant += its.invariant;
        unstructured += its.unstructured;
        structured += its.structured;
        padding += its.padding;
        const Debuggee::TableSizes tables = Debuggee::GetTableSizes(space.Header());
        nodes += tables.nodes;
        probes += tables.probes;
    }
    void Add(const Sums& more) {
        vis += more.vis;
        spaces += more.spaces;
        blocks += more.blocks;
        bytes += more.bytes;
        size += more.size;
        stateful += more.stateful;
        invariant += more.invariant;
        unstructured += more.unstructured;
        structured += more.structured;
        padding += more.padding;
        code += more.code;
        nodes += more.nodes;
        probes += more.probes;
    }
    // Each number brings the tab before it, so the caller must have written the first three
    // columns without a tab at their end. vis and spaces have no columns; the lines with sums show
    // them in the third one.
    void Write(Report& to) const {
        to.Write("\t%lu\t%lu\t%lu\t%lu\t%lu\t%lu\t%lu\t%lu\t%lu\t%lu\t%lu", blocks, bytes, size, nodes, probes,
                 stateful, invariant, unstructured, structured, padding, code);
    }
};

std::string QualifiedNameOf(const VirtualInstrument& vi) {
    std::string name;
    vi.Identity().GetQualifiedName().ToString(&name);
    return name;
}
// Writes a line for each parallel data space. A VI without a program is counted but gets no line.
// The code is shown only in the first line: with three data spaces and 1000 bytes of code, the
// lines have 1000, 0 and 0, and the context gets 1000 once.
void WriteVI(Report& to, const VirtualInstrument& vi, Sums* context) {
    context->vis++;
    const VIProgram* const program = const_cast<VirtualInstrument&>(vi).Program();
    const uint64_t codeSize = program && program->block ? program->block->Size() : 0;
    context->code += codeSize;
    bool isFirst = true;
    for (const DataSpace* space = program ? program->space.get() : nullptr; space; space = space->NextParallel()) {
        Sums row;
        const VirtualInstrument* const its = space->Header()->vi;
        const bool standsStill = its && its->GetExecState() < kVIRuns;  // then nobody changes its values meanwhile
        row.Add(*space, GetProgramMemory(*space, standsStill));
        // Has to happen before the row gets its code size, which the context already contains;
        // otherwise it would be counted twice.
        context->Add(row);
        row.code = isFirst ? codeSize : 0;
        to.Write("\t\t%s", QualifiedNameOf(vi).c_str());
        row.Write(to);
        // Reentrancy and path are the same for the whole VI, so only its first line has them.
        if (std::exchange(isFirst, false)) {
            to.Write("\t%s", ReentrancyWord(vi));
            const PathRef file(vi.Identity().GetPath());
            if (file.IsAPath()) to.Write("\t%s", file.ToString(PathRefFormatUnix()).c_str());
        }
        to.Write("\n");
    }
}

}  // namespace

const char* ReentrancyWord(const VirtualInstrument& vi) {
    const VIFlags flags = vi.GetMasterVI()->flags;
    // The flag for the pool matters only if calls run in clones at all; without that, the answer
    // is "non" whatever the other flag says.
    return !(flags & viCallsRunInClones) ? "non" : flags & viUsesClonePool ? "pool" : "pre";
}

std::string WriteDSStatsFile() {
    const std::string date = Time("%Y-%m-%dT%H%M%SZ");
    // A second report in the same second follows the first one in the file, with its own heading.
    Report report("QX-DSStats-" + date + ".txt", true);
    if (!report) return {};
    report.Write(
        "date\tcontext\tviName\tdsNBlks\tdsNBytes\tdsSz\thiliteTabSz\tprobeTabSz\tstatefulData\tinvariantData\t"
        "unstructuredTemporaryData\tstructuredTemporaryData\tpadding\tcodeSz\treentrancy\tpath\n%s\n",
        date.c_str());
    Sums all;
    for (const QXContext* const context : QXContext::All()) {
        report.Write("\t%s\n", context->GetName().c_str());
        Sums its;
        // Clones get no lines here and aren't counted as VIs.
        for (TestSetIterator vis(context->GetNumber()); const VirtualInstrument* const vi = vis.Next();)
            if (!vi->IsClone()) WriteVI(report, *vi, &its);
        report.Write("\t\t== %lu:%lu (vi:ds)==", its.vis, its.spaces);
        its.Write(report);
        report.Write("\n\n");
        all.Add(its);
    }
    report.Write("\t\t==TOTAL %lu:%lu (vi:ds)==", all.vis, all.spaces);
    all.Write(report);
    report.Write("\n\n");
    return report.Path();
}

static std::string DescribeClones(VirtualInstrument& vi) {
    char text[96];
    if (vi.IsClone()) {
        // The call that a clone belongs to is recorded in its master, under the number of the
        // clone.
        const CloneSite* const site = vi.GetMasterVI()->GetCloneNumbers().SiteOf(vi.GetCloneNumber());
        if (!site) return ": clone : no clone information ?";
        snprintf(text, sizeof text, ": clone : cloneNumber %4u , callerCloneNumber %4d , callNodeID %4d ",
                 vi.GetCloneNumber(), site->callerClone, site->call);
    } else if (vi.flags & viReentrant) {
        int32_t count = 0;
        // The chain starts behind the VI, so the VI itself isn't counted.
        for (const VirtualInstrument* clone = vi.NextClone(); clone; clone = clone->NextClone()) count++;
        snprintf(text, sizeof text, ": %s reentrant : number of clones %4d ",
                 vi.flags & viUsesClonePool ? "pooled" : "preallocated", count);
    } else {
        return ": non-reentrant ";
    }
    return text;
}
// With a number, the name contains only the day, for example
// "QX_RTE(3)-Context-Contents-2024-05-01.txt", and a later report of that day replaces the file.
// Without one, the name goes down to the second. The name is also answered when the file couldn't
// be opened.
std::string WriteContextContentsFile(const QXContext& context, const char* situation, bool isRunTime, uint32_t number) {
    std::string name = isRunTime ? "QX_RTE" : "QX_IDE";
    if (number) name += "(" + std::to_string(number) + ")";
    name += "-Context-Contents-" + Time(number ? "%Y-%m-%d" : "%Y-%m-%dT%H%M%S") + ".txt";
    Report report(name, false);
    if (!report) return name;
    report.Write("%s\n%s\n", situation ? situation : "unknown situation", context.GetName().c_str());
    for (TestSetIterator vis(context.GetNumber()); VirtualInstrument* const vi = vis.Next();)
        report.Write("\t%s%s\n", QualifiedNameOf(*vi).c_str(), DescribeClones(*vi).c_str());
    return name;
}
