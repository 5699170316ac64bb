// An entry:
//
//     {
//     <tab>key: value
//     ...
//     }
//
// where texts are quoted as in JSON and values end with ";". Tools read it: keys and their order stay.
#include "linker/BrokenVILog.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>
#include <unordered_set>

#include "dataformats/JSONGenerator.h"
#include "debugger/LogText.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileLoc.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/OpSystemInfo.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/QXExcept.h"
#include "mgcore/QXGuid.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "saveload/LoadScope.h"
#include "typedesc/TypeUtilities.h"
#include "vi/VI.h"
#include "vi/VIDependencies.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"

namespace {

// The local time: 2024-05-01T130509, or with colons and microseconds.
std::string TimeText(bool isPrecise) {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    tm local{};
    localtime_r(&now.tv_sec, &local);
    char text[64];
    const size_t size = strftime(text, sizeof text, isPrecise ? "%Y-%m-%dT%H:%M:%S" : "%Y-%m-%dT%H%M%S", &local);
    // strftime answers the length without the final zero, so the fraction goes right behind the
    // seconds: 45678901 ns become ".045678".
    if (isPrecise) snprintf(text + size, sizeof text - size, ".%06d", static_cast<int>(now.tv_nsec / 1000));
    return text;
}

std::string Quoted(const std::string& text) {
    std::string quoted;
    JSONGenerator::Quote(text, &quoted);
    return quoted;
}
// A null path gives empty text, which is then quoted like any other.
std::string PathText(Path path) {
    return path ? PathRef(path).ToString(PathRefFormatUnix()) : std::string();
}
// Takes the four bytes in the order in which they lie in memory. The length is given, so a zero
// byte doesn't cut the text short.
std::string FourCCText(uint32_t code) {
    return {reinterpret_cast<const char*>(&code), sizeof code};
}
// Leaves the braces open: the callers add their own endings, "; }" or ";}", which differ by a
// blank.
std::string NameAndPath(const std::string& name, const std::string& path, const char* between) {
    return "{ name: " + Quoted(name) + ";" + between + "path: " + Quoted(path);
}
std::string Unknown(const char* what) {
    return NameAndPath(what, what, " \t") + "; }";
}

template <class List>
std::string ListText(const List& list) {
    if (list.empty()) return "[];";
    std::string text = "[ ";
    // Two items give "[ a,", then "b" on an indented line of its own, then "];". The first item
    // gets no comma.
    for (size_t i = 0; i < list.size(); i++) text += (i ? ",\n\t\t\t\t" : "") + BrokenVIText(list[i]);
    return text + "\n\t\t];";
}

// The VI by which the log knows a caller: for an instance that was made for its caller's types, the malleable VI.
const VirtualInstrument* KnownAs(const VirtualInstrument* vi) {
    // May answer null for an instance whose malleable VI isn't found, so callers test the result.
    return IsMalleableInstance(vi) ? GetMalleableVI(*vi) : vi;
}
bool IsLeaving(const VirtualInstrument& vi) {
    return vi.linkObj && vi.linkObj->GetFlags() & kLinkObjIsRemoved;
}
bool IsMalleable(const VirtualInstrument& vi) {
    return vi.GetKind() == kStandardVI && vi.flags2 & vi2Malleable;
}

// The callers above a VI, up to a program that nobody calls.
std::vector<const VirtualInstrument*> FindCallChain(const VirtualInstrument& vi, bool* isRecursive) {
    // Goes up by one caller at a time, the first that is neither malleable nor seen, so this is
    // one chain of possibly many. Suppose A and B call each other: from A the chain is B, then B
    // has only A, which was seen, and *isRecursive becomes true. If a program C also calls B, the
    // chain goes on to C, and the circle isn't reported when C has no callers.
    std::vector<const VirtualInstrument*> chain;
    // The VI itself counts as seen, so a circle back to it ends the walk.
    std::unordered_set<const VirtualInstrument*> seen{&vi};
    *isRecursive = false;
    for (const VirtualInstrument* last = &vi; last;) {
        const VirtualInstrument* next = nullptr;
        bool wasThere = false;
        for (const VirtualInstrument* const caller : last->Settings().callers.All()) {
            if (IsMalleable(*caller)) continue;
            if (!seen.insert(caller).second) {
                wasThere = true;
                continue;
            }
            next = caller;
            break;
        }
        if (next)
            chain.push_back(next);
        else
            *isRecursive = wasThere;
        last = next;
    }
    // The nearest caller of a malleable VI is taken for the instance made from it, which isn't a
    // caller in its own right. This must come before the entries are replaced.
    if (IsMalleable(vi) && !chain.empty()) chain.erase(chain.begin());
    for (const VirtualInstrument*& one : chain)
        if (const VirtualInstrument* const known = KnownAs(one)) one = known;
    // Instances are dropped only now, because the walk had to pass through them to reach the
    // callers above. Dropping them earlier would cut the chain.
    std::erase_if(chain, [](const VirtualInstrument* one) { return bool(one->flags2 & vi2IsInstance); });
    return chain;
}

// Lists the direct callers by identity, not by pointer, so a caller can be named even when only a
// reference to it is at hand. A VI that calls through two instances of the same malleable VI
// appears twice.
std::vector<LinkIdentity> FindCallers(const VirtualInstrument& vi) {
    std::vector<LinkIdentity> callers;
    for (const VirtualInstrument* const caller : vi.Settings().callers.All()) {
        if (IsLeaving(*caller)) continue;
        // The instance was made from this VI for its callers: these count.
        if (IsMalleable(vi) && IsMalleableInstance(caller)) {
            for (const VirtualInstrument* const user : caller->Settings().callers.All())
                if (!IsMalleableInstance(user)) callers.push_back(user->Identity());
            continue;
        }
        if (const VirtualInstrument* const known = KnownAs(caller))
            callers.push_back(known->Identity());
        else if (const LinkRef* const ref = GetMalleableVILinkRef(*caller))
            callers.push_back(ref->GetIdentity());
    }
    return callers;
}

// The mutex guards both other fields. The path is chosen at the first entry and kept, so later
// entries go to the same file although its name contains a time.
struct {
    std::mutex mutex;
    std::string path;
    bool hasHeader = false;
} gLog;

std::string Header() {
    const OpSystemInfo& system = *GetOpSystemInfo();
    const char* const appPath = GetProgramFile();
    std::string text = "HEADER: {\n";
    const auto add = [&text](const char* key, const std::string& value) {
        text += std::string("\t") + key + ": " + value + "\n";
    };
    add("AppName", MGApp()->GetAppName());
    add("EditorVersion", std::string(MGApp()->GetVersionString()) + " 64-bit");
    add("AppModDate", MGApp()->GetAppModDate());
    // A std::string must not be made from a null pointer, so an unknown program path becomes empty
    // text.
    add("AppPath", appPath ? appPath : "");
    add("OSName", system.GetOSName());
    add("OSVers", system.GetOSVersion());
    add("OSBuild", system.GetVersionNumber());
    return text + "}\n";
}

// write may take less than it is given: if 60 of 100 bytes went out, the next call starts at byte
// 60. A call interrupted by a signal is repeated, and other errors throw.
void WriteAll(int file, const std::string& text) {
    for (size_t done = 0; done < text.size();) {
        const ssize_t count = write(file, text.data() + done, text.size() - done);
        if (count < 0 && errno != EINTR) ThrowMgErr(kErrIO, "the log of broken VIs");
        if (count > 0) done += static_cast<size_t>(count);
    }
}

void LogString(const std::string& entry) {
    if (!MGApp()) return;
    // Held until the entry is written, so that entries of several threads don't mix and the header
    // is written by one of them.
    const std::lock_guard hold(gLog.mutex);
    if (gLog.path.empty()) {
        const std::string name = std::string(MGApp()->GetAppName()) + "_BrokenVILog_" + TimeText(false);
        const std::unique_ptr<FileLoc> place(NewFileLoc(kFileLocLog, name.c_str(), true));
        // The entry is lost, but the path stays empty, so the next entry tries again.
        if (!place) return;
        gLog.path = place->GetPath();
    }
    // Closes the file also when WriteAll throws.
    struct File {
        const int number = OpenOwnLog(gLog.path.c_str(), true);
        ~File() {
            if (number >= 0) close(number);
        }
    } const file;
    if (file.number < 0) return;
    if (!gLog.hasHeader) WriteAll(file.number, Header());
    // Set only after the header has gone out: if writing it throws, the next entry writes it
    // again.
    gLog.hasHeader = true;
    WriteAll(file.number, entry + "\n");
}

}  // namespace

// Answers whether the change deserves a log entry, and sends the debug messages on the way. A null
// VI gets an entry but no message. VIs that are being removed and instances get neither.
bool LogBrokenVIChange(const VirtualInstrument* vi, BrokenVIMode mode) {
    if (GetSetting("BrokenVI.DisableLogging")) return false;
    if (!vi) return true;
    if (IsLeaving(*vi) || vi->flags2 & vi2IsInstance) return false;
    {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDDump);
        DbgOutVI(
            message << (mode == kVINoLongerBroken ? "VI_NOTBROKEN" : "VI_BROKEN") << " (" << uint32_t{mode} << "): ",
            vi);
    }
    // A VI that has become sound is no reason for a warning, so the setting applies to the other
    // modes alone.
    if (mode != kVINoLongerBroken && GetSetting("BrokenVI.ShouldDWarn")) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
        DbgOutVI(message << "Possible broken VI (" << uint32_t{mode} << ") with vi ", vi);
    }
    return true;
}

// Writes to the debug messages only. No entry for the log file is made here, and the setting that
// disables the log isn't asked.
bool ReportBrokenLinkObj(const LinkObj& object) {
    if (object.GetFlags() & kLinkObjIsRemoved) return false;
    DbgMsg(kDDump) << "LINKOBJ_BROKEN: LinkObj w/ identity " << object.GetIdentity();
    if (GetSetting("BrokenVI.ShouldDWarn"))
        DbgMsg(kDWarn) << "Possible broken LinkObj w/ identity " << object.GetIdentity();
    return true;
}

// This overload is needed beside the one for std::string: without it a literal would convert to
// bool rather than to a string, and be logged as "true;".
std::string BrokenVIText(const char* text) {
    return Quoted(text) + ";";
}
std::string BrokenVIText(const std::string& text) {
    return Quoted(text) + ";";
}
std::string BrokenVIText(bool value) {
    return value ? "true;" : "false;";
}
std::string BrokenVIText(const LinkIdentity& identity) {
    return NameAndPath(identity.GetDisplayString(), PathText(identity.GetPath()), " ") + ";}";
}
std::string BrokenVIText(const VirtualInstrument* vi) {
    return vi ? BrokenVIText(vi->Identity()) : Unknown("<NULL_VI>");
}
std::string BrokenVIText(const LinkObj* object) {
    if (!object) return "{ type: \"<NULL_LINKOBJ>\"; ident: " + Unknown("<NULL_LINKOBJ>") + "; }";
    return "{ type: " + Quoted(FourCCText(object->GetType())) + "; ident: " + BrokenVIText(object->GetIdentity()) +
           "; }";
}
std::string BrokenVIText(const LinkRef* ref) {
    if (!ref) return "{ refType: \"<NULL_LINKREF>\"; refIdent: " + Unknown("<NULL_LINKREF>") + "; }";
    return "{ refType: " + Quoted(FourCCText(ref->GetType())) + "; refIdent: " + BrokenVIText(ref->GetIdentity()) +
           "; }";
}
std::string BrokenVIText(const TDImpPtr& type) {
    AutoDSHandle<LStrHandle> tree;
    // Without a type, or when it can't be turned into text, the braces stay but are empty, so the
    // value keeps its shape.
    if (!type || TDRToText(tree.Var(), type, 0, 0, kTDRTextCompact)) return "{\t\t}";
    std::string text = LStrHandleToStdString(tree.Get());
    // Two characters replace two, so the text keeps its length, and the search goes on behind the
    // replacement. The tab indents each further line.
    for (size_t at = 0; (at = text.find("\r\n", at)) != std::string::npos; at += 2) text.replace(at, 2, "\n\t");
    return "{\t" + text + "\t}";
}
std::string BrokenVIText(const QXGuidType& signature) {
    char text[kGuidTextSize] = "";
    QXGuidToString(signature, text);
    return Quoted(text);
}

std::string BrokenVIFlagsText(const VirtualInstrument& vi) {
    const auto hex = [](uint32_t bits, bool isSigned) {  // the later words are written as signed numbers of 64 bits
        char text[24];
        // With only the top bit set, an unsigned word gives 0x80000000 and a signed one
        // 0xffffffff80000000. Both branches have the 64 bits that %llx expects.
        snprintf(text, sizeof text, "0x%llx", isSigned ? static_cast<unsigned long long>(int32_t(bits)) : bits);
        return std::string(text);
    };
    return "{ viflags: " + hex(vi.flags.GetBits(), false) + "; viflags4: " + hex(vi.flags4.GetBits(), true) +
           "; viflags6: " + hex(vi.flags6.GetBits(), true) + "; }";
}
std::string BrokenVITime() {
    return TimeText(true);
}

// For events that don't concern a certain VI: only the setting decides, and no debug message is
// sent. The braces opened here are closed by the destructor.
BrokenVILogEntry::BrokenVILogEntry(const char* callSite) : m_isWanted(!GetSetting("BrokenVI.DisableLogging")) {
    if (!m_isWanted) return;
    m_text = "\n{";
    Add("callSite", callSite).Add("timestamp", TimeText(true));
}

BrokenVILogEntry::BrokenVILogEntry(const VirtualInstrument* vi, BrokenVIMode mode, const char* callSite)
    : m_isWanted(LogBrokenVIChange(vi, mode)) {
    // Indexed by the value of BrokenVIMode, so the order of the texts must follow that enum.
    static constexpr const char* kModes[] = {"VI_BROKEN", "VI_NEEDS_TYPEPROP", "VI_NEEDS_COMPILE",
                                             "VI_NO_LONGER_BROKEN", "NULLMode"};
    if (!m_isWanted) return;
    m_text = "\n{";
    Add("mode", kModes[mode])
        .Add("callSite", callSite)
        .Add("timestamp", TimeText(true))
        .AddText("vi", BrokenVIText(vi));
    if (!vi) return;
    // An exception ends only the collecting. What has been added so far stays in the text and is
    // still written by the destructor.
    if (const MgErr err = TryMgErr([&] { AddStateOf(*vi); })) DbgMsg(kDDump) << "exception in a log entry :" << err;
}

void BrokenVILogEntry::AddStateOf(const VirtualInstrument& vi) {
    // The references hang on the link object, so without it the entry says why these lists are
    // absent.
    if (!vi.linkObj) {
        Add("linkageIncompleteError", "cannot report callers without a VILinkObj");
        return;
    }
    std::vector<const LinkRef*> missing;
    std::vector<const LinkObj*> bad;
    for (VILinkRefsIterator refs(vi.linkObj); refs.More(); refs.Next()) {
        const LinkRef* const ref = refs.Current();
        if (ref->LoadFailed()) missing.push_back(ref);
        const LinkObj* refee = ref->GetRefee();
        // A bad instance is reported as the malleable VI it was made from, if that is found. That
        // VI may have no link object, hence the test for null below.
        if (refee && IsMalleableInstance(refee->GetVI()))
            if (const VirtualInstrument* const made = GetMalleableVI(*refee->GetVI())) refee = made->linkObj;
        if (refee && refee->IsBad()) bad.push_back(refee);
    }
    if (!missing.empty()) AddText("missingRefees", ListText(missing));
    if (!bad.empty()) AddText("badRefees", ListText(bad));
    bool isRecursive;
    // This call also sets isRecursive, so it has to come before the test.
    AddText("callchain", ListText(FindCallChain(vi, &isRecursive)));
    if (isRecursive) Add("callChainWasRecursive", true);
    AddText("callers", ListText(FindCallers(vi)));
}

// Appends the text as it is: it must be quoted already and end with ";". In an entry that isn't
// wanted this does nothing, so callers can chain without asking.
BrokenVILogEntry& BrokenVILogEntry::AddText(const char* key, const std::string& text) {
    if (m_isWanted) ((m_text += "\n\t") += key).append(": ") += text;
    return *this;
}

// The entry reaches the file only here, in one piece, when the object goes out of scope. Errors
// are caught, because an exception must not leave a destructor; the text then goes to the debug
// messages instead.
BrokenVILogEntry::~BrokenVILogEntry() {
    if (!m_isWanted) return;
    if (const MgErr err = TryMgErr([this] { LogString(m_text + "\n}\n"); }))
        DbgMsg(kDDump) << "BrokenVILog::LogString failed err=\"" << err << "\"; " << m_text.c_str();
}

// ---- What the client of a built library is told

namespace {
std::string gFirstMissing, gFirstBroken;
bool gIsMissingSure;
}  // namespace

void SetFirstMissingDependency(const std::string& text, bool isSure) {
    // The first text stays, except that a sure one replaces an unsure one. After unsure "a", sure
    // "b" and sure "c", the answer is "b".
    if (!gFirstMissing.empty() && (!isSure || gIsMissingSure)) return;
    gFirstMissing = text;
    gIsMissingSure = isSure;
}
std::string GetFirstMissingDependency() {
    return gFirstMissing;
}
void SetFirstBrokenItem(const std::string& text) {
    // Later items don't replace the first one until ClearMissingDependencies has run. Empty text
    // counts as none.
    if (gFirstBroken.empty()) gFirstBroken = text;
}
std::string GetFirstBrokenItem() {
    return gFirstBroken;
}
void ClearMissingDependencies() {
    gFirstMissing.clear();
    gFirstBroken.clear();
    gIsMissingSure = false;
}
