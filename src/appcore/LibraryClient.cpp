/*
 * Opens the programs of a built library in an application context of their own and lets host
 * threads call them through numbered entries. A host reserves an entry, which gives it a record
 * pointing to the types and values of a free caller; it fills in the values, calls, reads the
 * results and gives the record back. The plain functions further down find the client and pass the
 * work on to it. Loading and disposal belong to the UI thread, while calls may come from several
 * threads, so a counter of threads inside tells when the programs may go. The last part keeps an
 * error text for each thread and resizes arrays by their type descriptions.
 */
#include "appcore/LibraryClient.h"

#include <atomic>
#include <cstring>
#include <filesystem>

#include "BIMG/BIMGBoundFile.h"
#include "BIMG/BIMGLoader.h"
#include "appcore/AppTrailer.h"
#include "context/CompNode.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "editor/BuiltApplication.h"
#include "execsys/CodeBlock.h"
#include "execsys/EContext.h"
#include "execsys/PanelTransfer.h"
#include "execsys/VIEntryPoint.h"
#include "linker/BrokenVILog.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/Time.h"
#include "mgcore/UncancelledScope.h"
#include "qxrt/Arrays.h"
#include "qxrt/ErrorClusters.h"
#include "qxrt/Resources.h"
#include "qxrt/Strings.h"
#include "qxrt/Threads.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureDataImp.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

// The part of a client that belongs to the UI thread.
struct LibraryClient::Programs {
    // A number and not a pointer, so the destructor can look up whether the context still exists.
    uint64_t context = 0;
    std::vector<VirtualInstrument*> held;
    std::vector<std::unique_ptr<VIEntryPoint>> entries;
    std::shared_ptr<BIMGLoader> image;
    uint32_t file = 0;  // the library, open as a resource file
    ~Programs() {
        // The order matters: the entries go before the VIs they were made from become purgeable,
        // and the context lets go of the bound file before that file is closed. The list of entry
        // points is emptied before the reference to the context is given up.
        entries.clear();
        for (VirtualInstrument* const vi : held) SetPurgeability(*vi, true);
        SetBoundFile(context, nullptr);
        if (file) RCloseFile(file);
        QXContext* const its = QXContext::Find(context);
        if (!its) return;
        its->Parts().entryPoints.clear();
        its->ReleaseRef();
    }
};
// The tables through which glue code finds the terminals of one caller. Each call record belongs to one of the uses.
// When the record has been given back its use is closed, even if others have got the same caller meanwhile.
struct LibraryClient::Parameters {
    // A record carries the address of one of these. Comparing it with "open" shows whether the
    // record is still the current one for its caller.
    struct Use {
        Parameters* its;
        bool IsOpen() const { return its->open == this; }
    };
    // The tables are filled once for each caller and hold the addresses of its types and values,
    // so a host writes straight into the caller's own storage.
    Parameters(ProxyCaller* ofEntry, uint32_t number) : caller(ofEntry), entry(number) {
        for (Use& use : uses) use.its = this;
        for (int32_t i = 0; i < caller->Terminals(); i++) {
            types.push_back(&caller->Type(i));
            values.push_back({caller->Value(i), 0});
        }
    }
    // Takes the uses in turn, so an older record has another address than the current one. After
    // 64 reservations of the same caller the first address comes round again: next = 64 gives
    // uses[0].
    const Use* Open() { return open = &uses[next++ % std::size(uses)]; }

    ProxyCaller* const caller;
    const uint32_t entry;
    std::vector<const void*> types;
    std::vector<QXParameter> values;
    Use uses[64];
    size_t next = 0;                        // changed only by the thread that has reserved the caller
    std::atomic<const Use*> open{nullptr};  // null while the caller isn't reserved
};
// A plain cast without a check: the record must come from Reserve, and its program must not be
// null.
static const LibraryClient::Parameters::Use& UseOf(const QXCallRecord& record) {
    return *static_cast<const LibraryClient::Parameters::Use*>(record.program);
}

// The top bit says that nobody may enter any more. The 31 bits below it count the threads inside.
static constexpr uint32_t kClosed = 0x80000000;
// Counts a thread as inside for as long as the object lives. Test it before touching m_programs.
class LibraryClient::Use {
public:
    // The thread is counted first and looks at m_programs afterwards, so End either sees it in the
    // count or has already closed the door. A refused thread is counted too, since the destructor
    // subtracts in both cases: 0x80000000 becomes 0x80000001 and then 0x80000000 again.
    explicit Use(LibraryClient& client) : m_uses(client.m_uses), m_isOne(!(m_uses++ & kClosed) && client.m_programs) {}
    ~Use() { m_uses--; }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    explicit operator bool() const { return m_isOne; }

private:
    std::atomic<uint32_t>& m_uses;
    const bool m_isOne;
};

LibraryClient::LibraryClient(const QXLibraryArguments* arguments) {
    // A null string becomes an empty name instead of being skipped, because a name's place in the
    // list is also its entry number.
    for (uint32_t i = 0; arguments && arguments->strings && i < arguments->count; i++)
        m_names.emplace_back(arguments->strings[i] ? arguments->strings[i] : "");
    std::error_code failed;  // a relative path is meant from the host's present folder
    // If the path can't be completed it becomes empty, and Initialize refuses an empty one.
    if (!m_names.empty()) m_names.back() = std::filesystem::absolute(m_names.back(), failed);
    if (arguments) m_servesUI = !arguments->waitsWithoutUI;
}
LibraryClient::~LibraryClient() {
    // With kClosed set, End has already disposed of the programs or has chosen to keep them.
    if (!m_programs || m_uses & kClosed) return;
    // The last reference may fall on any host thread, but the programs must go on the UI thread.
    // So the reference moves to the heap and travels there with the posted work.
    auto* const last = new std::shared_ptr<Programs>(std::move(m_programs));
    // If this can't be posted, the engine has ended, and all programs with it.
    PostWork([last] { delete last; });
}

// Loads one VI from inside the library and makes its entry. The library's path serves as a folder:
// "/opt/a.so" and "x.vi" give "/opt/a.so/x.vi".
MgErr LibraryClient::OpenEntry(const std::string& name, const std::string& library) {
    DbgMsg(kDPrintf) << "Shared Library Entry Point String: " << name.c_str();
    PathRef path(library, PathRefFormatUnix());
    path.Append(PathRef(name, PathRefFormatDisplay()));
    MgErr err = kErrNone;
    const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(path), m_programs->context);
    VirtualInstrument* const vi = LoadVIByIdentity(identity, kLoadQuietly, &err);
    // A load can give no VI and yet no error; that counts as not found.
    if (err || !vi) return err ? err : MgErr{kErrNotFound};
    // The VI must stay in memory while hosts may call it. It is noted in "held" before the entry
    // is made, so that the destructor undoes this even if making the entry fails.
    SetPurgeability(*vi, false);
    m_programs->held.push_back(vi);
    QXContext::Find(m_programs->context)->Parts().entryPoints.push_back(vi);
    if (WaitsForDebugger(m_programs->context)) ExecBehaviorOf(*vi).PauseVI(*vi);
    std::unique_ptr<VIEntryPoint> entry = VIEntryPoint::Make(&err, vi);
    // Entries are added in the order of the names, and Initialize stops at the first failure, so
    // after success entry i belongs to name i.
    if (!err) m_programs->entries.push_back(std::move(entry));
    return err;
}

// Opens the settings file beside the library. Its section has the name of the library.
static MgErr OpenSettings(const std::string& library, SettingsPtr* settings) {
    // The name is written into the string's own buffer, which therefore gets its length
    // beforehand. Read it with c_str(), since zeros may be left at the end.
    std::string file(library.size() + 6, '\0');
    CfgFileNameFromLibName(library.c_str(), file.data());
    const PathRef path(file.c_str(), PathRefFormatUnix());
    ConfigManager* manager = nullptr;
    if (const MgErr err = CfgOpenConfigFile(AutoPath(path), &manager)) return err;
    *settings = HoldSettings(manager);
    // A missing manager without an error is accepted, and the section name is then left alone.
    if (!manager) return kErrNone;
    // The manager is still used below, so the settings must hold it before this reference is given
    // up.
    manager->Release();
    const std::string name = path.ElementName();
    // Only the last extension goes: "a.b.ini" gives the section "a.b". A name without a dot stays
    // whole, since rfind then gives npos.
    manager->SetSectionName(name.substr(0, name.rfind('.')));
    return kErrNone;
}
// The context is named after the library's path. If that name is taken, as when the same library
// is opened twice, it gets a unique one, since the request insists on a new context.
static QXContext* OpenContextOf(const std::string& library, MgErr* err) {
    ContextRequest request;
    request.name = QXContext::FindByName(library) ? MakeUniqueContextName(library) : library;
    request.flags = kPrivateContext | kApplyChanges_NoParticipation | kDebuggedWithoutRequest;
    request.mustBeNew = true;
    *err = OpenSettings(library, &request.settings);
    return *err ? nullptr : GetLocalHost()->OpenQXContextObj(err, request);
}

// Everything runs inside TryMgErr, so an exception becomes an error code. Whatever was opened
// before a failure stays in m_programs and is disposed of with it.
MgErr LibraryClient::Initialize() {
    if (m_names.empty() || m_names.back().empty()) return kErrUnspecified;
    const MgErr err = TryMgErr([&]() -> MgErr {
        const std::string& library = m_names.back();
        uint32_t flags = 0;
        if (const MgErr failed = ReadAppTrailer(library.c_str(), &flags)) return failed;
        MgErr failed = kErrNone;
        QXContext* const context = OpenContextOf(library, &failed);
        if (!context) return failed;
        // Made as soon as the context exists, so that its destructor gives back the reference if a
        // later step fails.
        m_programs = std::make_shared<Programs>();
        m_programs->context = context->GetNumber();
        // Emptied first, so that the reasons gathered below come from this load.
        ClearMissingDependencies();
        const PathRef file(library, PathRefFormatUnix());
        // A built image is loaded as a whole here, and its failure ends the opening. A resource
        // file is only opened and bound; if that fails, the opening goes on and the entries show
        // whether their VIs can be loaded.
        if (flags & kHasBuiltImage) {
            SetBoundFile(context->GetNumber(), std::make_shared<BIMGBoundFile>(file, context->GetNumber(), flags));
            const MgErr none = LoadOwnImage(file, m_programs->context, &m_programs->image, &m_errorText);
            if (none) return none;
        } else if (!ROpenFile(AutoPath(file), 1, &m_programs->file, nullptr, nullptr)) {
            SetBoundFile(context->GetNumber(), std::make_shared<RsrcFileBoundFile>(m_programs->file, flags, file));
        }
        // The last name is the library's path and no entry: with "A.vi", "B.vi" and "/opt/l.so", i
        // takes the values 0 and 1.
        for (size_t i = 0; i + 1 < m_names.size(); i++) {
            const MgErr thrown = TryMgErr([&] { failed = OpenEntry(m_names[i], library); });
            if (!failed && !thrown) continue;
            m_errorText = m_names[i];
            // The text begins with the entry's name, and each reason follows on a line of its own.
            // A reason ending in "/A.vi" is left out for the entry "A.vi", as it would only name
            // it again.
            for (const std::string& why : {GetFirstMissingDependency(), GetFirstBrokenItem()})
                if (!why.empty() && !why.ends_with("/" + m_names[i])) m_errorText += "\n" + why;
            return failed ? failed : thrown;
        }
        return kErrNone;
    });
    // The host gets at least the library's path, whichever step has failed.
    if (err && m_errorText.empty() && !m_names.empty()) m_errorText = m_names.back();
    return err;
}
// Closes the entries but keeps them in place, since calls may still be running in them.
void LibraryClient::Close() {
    if (m_programs)
        for (const auto& entry : m_programs->entries) entry->Close();
}
void LibraryClient::End() {
    constexpr int64_t kLongestMs = 10000;
    if (!m_programs) return;
    Close();
    // From here on a new thread finds the bit and is refused, so the count can only fall for good.
    // When m_uses equals kClosed, nobody is inside.
    m_uses |= kClosed;
    for (const int64_t start = MonotonicMs(); m_uses != kClosed && MonotonicMs() - start < kLongestMs; ThSleep(1)) {
        // Repeated in each round, about every millisecond, until the last thread has left or 10
        // seconds have passed.
        for (const auto& entry : m_programs->entries) entry->AbortCalls();
        WMainLoop(0, 0);  // the calls may run on this thread, or wait for it
    }
    if (m_uses == kClosed)
        m_programs.reset();
    else  // a call that doesn't come back keeps the programs for ever
        (void)new std::shared_ptr<Programs>(m_programs);
}

uint64_t LibraryClient::Context() {
    const Use use(*this);
    return use ? m_programs->context : 0;
}
// The tables stay in the map as long as the client, so a record that was given back still points
// to valid memory and can be recognised as closed.
LibraryClient::Parameters& LibraryClient::ParametersOf(ProxyCaller* caller, uint32_t entry) {
    const std::lock_guard hold(m_mutex);
    std::unique_ptr<Parameters>& its = m_parameters[caller];
    if (!its) its = std::make_unique<Parameters>(caller, entry);
    return *its;
}

MgErr LibraryClient::Reserve(uint32_t entry, QXCallRecord* record) {
    const Use use(*this);
    if (!use || entry >= m_programs->entries.size()) return kErrUnspecified;
    VIEntryPoint& its = *m_programs->entries[entry];
    ProxyCaller* caller = nullptr;
    if (const MgErr err = its.Reserve(&caller)) return err;
    const MgErr err = TryMgErr([&] {
        Parameters& given = ParametersOf(caller, entry);
        *record = {given.types.data(), given.values.data(), const_cast<Parameters::Use*>(given.Open())};
    });
    // Without its tables the caller can't be used, so it goes back to the entry at once.
    if (err) its.Release(caller);
    return err;
}
MgErr LibraryClient::Release(uint32_t entry, const QXCallRecord& record) {
    const Use isHere(*this);
    // A variable and not a reference, because a failed exchange overwrites it with the use that is
    // open. That is why "its" is fetched before the exchange.
    const Parameters::Use* use = &UseOf(record);
    Parameters& its = *use->its;
    // When two threads give the record back, only one of them does it.
    if (!isHere || entry != its.entry || !its.open.compare_exchange_strong(use, nullptr)) return kErrUnspecified;
    ProxyCaller* const caller = its.caller;
    // Comes after the use is closed: once the entry has the caller back, another thread may
    // reserve it and open the next use.
    m_programs->entries[entry]->Release(caller);
    return kErrNone;
}
MgErr LibraryClient::Call(uint32_t entry, const QXCallRecord& record) {
    const Use isHere(*this);
    const UncancelledScope uncancelled;
    const Parameters::Use& use = UseOf(record);
    if (!isHere || entry != use.its->entry || !use.IsOpen()) return kErrUnspecified;
    ProxyCaller* const caller = use.its->caller;
    // The call is made as it is on other threads, and on the UI thread when the client serves the
    // user interface. Otherwise handlesOS is 0 during the call and then gets its former value
    // back, which may belong to a call further out.
    if (m_servesUI || !IsUIThreadContext()) return caller->Call();
    EContext* const context = GetCurrentEContext();
    const uint32_t served = std::exchange(context->handlesOS, 0);
    const MgErr err = caller->Call();
    context->handlesOS = served;
    return err;
}

// --- Functions that the glue code of a built library calls

static void GiveText(std::string_view message, char* text, int32_t size) {
    // The size includes the final zero: with 8 bytes at most 7 bytes of text are copied. Without a
    // buffer or room for the zero nothing is written.
    if (!text || size < 1) return;
    const size_t length = MBCutLength(message.data(), message.size(), static_cast<size_t>(size - 1));
    memcpy(text, message.data(), length);
    text[length] = 0;
}

// The text is set in each case: a fixed message if there is no such client, the client's own text
// after an error, and an empty one on success.
MgErr WaitQXDLLReady(QXClientRef client, char* text, int32_t size) {
    MgErr err = kErrNone;
    const std::shared_ptr<LibraryClient> library = FindLibraryClient(client, &err);
    GiveText(!library ? "Invalid client" : err ? std::string_view(library->ErrorText()) : "", text, size);
    return err;
}

// The record is emptied first, so after a failed reservation its program is null, which the
// functions below refuse.
MgErr ReserveEPDS(uint32_t entry, QXClientRef client, QXCallRecord* record) {
    if (!record) return kErrUnspecified;
    *record = {};
    MgErr err = kErrNone;
    const std::shared_ptr<LibraryClient> library = FindLibraryClient(client, &err);
    return err ? err : library->Reserve(entry, record);
}
MgErr ReleaseEPDS(uint32_t entry, QXClientRef client, const QXCallRecord* record) {
    if (!record || !record->program) return kErrUnspecified;
    MgErr err = kErrNone;
    const std::shared_ptr<LibraryClient> library = FindLibraryClient(client, &err);
    return err ? err : library->Release(entry, *record);
}
// The result tells whether the call was possible. Errors of the program itself are among its values.
MgErr CallVIFromDll(uint32_t entry, QXClientRef client, const QXCallRecord* record) {
    if (!record || !record->program) return kErrUnspecified;
    MgErr err = kErrNone;
    // This reference keeps the client and the tables behind the record alive during the call, even
    // if another thread closes the client meanwhile.
    const std::shared_ptr<LibraryClient> library = FindLibraryClient(client, &err);
    return err ? err : library->Call(entry, *record);
}
// Puts the saved default of a control into the caller's value. It needs no client, since the
// record leads to the caller and from there to the program.
MgErr CopyDefForQXDLL(const QXCallRecord* record, int32_t terminal) {
    if (!record || !record->program || !UseOf(*record).IsOpen()) return kErrUnspecified;
    ProxyCaller* const caller = UseOf(*record).its->caller;
    if (terminal < 0 || terminal >= caller->Terminals() || !caller->Value(terminal)) return kErrUnspecified;
    DSHeader* const callee = caller->Callee();
    const FPDCOInfo* const control = ControlOfTerminal(callee, terminal);
    const FPDCOData* const saved = control ? callee->vi->FPData().GetDCORecord(control->index) : nullptr;
    if (!saved) return kErrNone;  // the program doesn't use the terminal
    // The value is copied, since hosts may change a part of it before the call, and find the result there.
    return TryMgErr([&] {
        // The saved type and the type of the terminal may differ, so the data is converted on its
        // way.
        return saved->Type().CopyDataConvert(caller->Type(terminal), saved->defaultValue.data, caller->Value(terminal));
    });
}

// Threads need no preparation: this only tells whether the client is ready.
MgErr CreateEntryPointECForDLL(QXClientRef client) {
    if (!GetSetting("EnableExcursionFreeExecSystems")) return kErrUnspecified;
    MgErr err = kErrNone;
    FindLibraryClient(client, &err);
    return err;
}
void ReleaseEntryPointECForDLL() {}
void ReleaseThreadEC() {}

// --- The last error

static thread_local std::unique_ptr<std::string> gLastError;

// The text belongs to the calling thread, so a host must ask on the thread where it was set. Where
// none was set, the answer is empty.
void QXGetLastErrorMsg(char* text, int32_t size) {
    GiveText(gLastError ? std::string_view(*gLastError) : "", text, size);
}
void QXClearLastErrorMsg() {
    if (gLastError) gLastError->clear();
}
// Accepts data only if it is laid out like ErrorCluster: three elements, the same size, and the
// code and source at the same offsets. Anything else gives null, so the callers below never read
// through a wrong layout.
static const ErrorCluster* AsErrorCluster(const TDImpPtr* type, const void* data) {
    const bool isOne = type && data && type->AsCluster() && type->NumElts() == 3 &&
                       type->DataSize() == sizeof(ErrorCluster) && type->EltOffset(1) == offsetof(ErrorCluster, code) &&
                       type->EltOffset(2) == offsetof(ErrorCluster, source);
    return isOne ? static_cast<const ErrorCluster*>(data) : nullptr;
}
void QXSetLastErrorMsg(const TDImpPtr* type, const void* errorCluster) {
    // With its final zero the longest text fills 4096 bytes.
    constexpr size_t kLongest = 4095;
    const ErrorCluster* const error = AsErrorCluster(type, errorCluster);
    if (!error) return;
    // Exceptions end here, as the function has no result that could tell of them.
    TryMgErr([&] {
        if (!gLastError) gLastError = std::make_unique<std::string>();
        const std::string source = LStrHandleToStdString(error->source);
        gLastError->assign(source, 0, MBCutLength(source.data(), source.size(), kLongest));
        // Texts are copied by length, so a zero inside would stay in the middle: "ab", a zero and
        // "cd" become just "ab".
        if (const size_t end = gLastError->find('\0'); end != std::string::npos) gLastError->resize(end);
    });
}
int32_t GetErrCodeFromErrClst(const TDImpPtr* type, const void* errorCluster) {
    const ErrorCluster* const error = AsErrorCluster(type, errorCluster);
    // Data that isn't an error cluster gives 0, just like a cluster without an error.
    return error ? error->code : 0;
}

// --- Memory and arrays

UHandle DSNewHClrForDLL(size_t size) {
    return DSNewHClr(size);
}
MgErr DSSetHandleSizeForDLL(void* handle, size_t size) {
    return DSSetHandleSize(static_cast<UHandle>(handle), size);
}
// The source comes first, the other way round than with memcpy.
void MoveBlockForDLL(const void* from, void* to, size_t size) {
    MoveBlock(from, to, size);
}
int32_t StrLenForDLL(const char* text) {
    return static_cast<int32_t>(StrLen(text));
}
int32_t GetSharedLibPathForDLL(char* text, const void* address) {
    return GetSharedLibPath(text, address);
}

// Goes one step down into a type. Measure data is entered through the cluster that it holds, and
// an index beyond the last element gives an empty type.
static TDImpPtr PartOf(const TDImpPtr& type, uint32_t index) {
    if (type.IsArrayBase()) return GetEltTDRFromContainer(type);  // all elements have the same type
    const TDImpPtr& cluster = type.IsMeasureData() ? TDRead<TDMeasureDataImp>(type)->EltTD() : type;
    return index < cluster.NumElts() ? GetEltTDR(cluster, index) : TDImpPtr();
}
MgErr ResizeArrayFromTDR(UHandle* array, uint32_t dimensions, uint32_t count, const TDImpPtr* type) {
    constexpr uint32_t kMostDimensions = 64;
    // The type must be that of the array itself, not of its elements. The limit also keeps the
    // number of dimensions within the signed type used below.
    if (!array || !type || !type->IsArrayBase() || !dimensions || dimensions > kMostDimensions) return kErrBadArg;
    const TDImpPtr& element = GetEltTDRFromContainer(*type);
    return TryMgErr(
        [&] { return SetArraySizeFromTDR(element, static_cast<int32_t>(dimensions), array, count, false); });
}
// Follows a path of indexes from the outer type to the array: {2, 0} with depth 2 means the third
// element, and in it the first. A depth of 0 or less does nothing and counts as success.
MgErr ResizeArrayHandleInContainer(const TDImpPtr* type, const uint32_t* elements, int32_t depth, uint32_t count,
                                   UHandle* array, uint32_t dimensions) {
    if (depth <= 0) return kErrNone;
    if (!type || !elements) return kErrBadArg;
    TDImpPtr its = *type;
    const MgErr err = TryMgErr([&]() -> MgErr {
        for (int32_t i = 0; i < depth; i++) {
            its = PartOf(its, elements[i]);
            if (!its) return kErrGeneric;
        }
        return kErrNone;
    });
    return err ? err : ResizeArrayFromTDR(array, dimensions, count, &its);
}

// The first 4 bytes hold a number that tells how to read the rest, which is a list of types. The
// first type in the list is taken, and an empty list is an error.
static MgErr ReadFlatType(const void* bytes, int32_t length, TDImpPtr* type) {
    if (!bytes || length < 4) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        const auto* const start = static_cast<const char*>(bytes);
        PersistTDData persist(GetSwappingEndianizer()->Get32(start));
        TMTypeList list;
        const MgErr err = UnFlattenListOfTypesFromBuffer(persist, start + 4, static_cast<size_t>(length - 4), list,
                                                         nullptr, true, GetSwappingEndianizer());
        if (err) return err;
        *type = list.Count() ? *list.begin() : TDImpPtr();
        return *type ? kErrNone : MgErr{kErrBadArg};
    });
}
MgErr DLLResizeArray(UHandle* array, uint32_t dimensions, uint32_t count, const void* flatType, int32_t length) {
    TDImpPtr type;
    const MgErr err = ReadFlatType(flatType, length, &type);
    return err ? err : ResizeArrayFromTDR(array, dimensions, count, &type);
}
MgErr DLLDeflateArray(UHandle* array, const void* flatType, int32_t length) {
    TDImpPtr type;
    if (const MgErr err = ReadFlatType(flatType, length, &type)) return err;
    // A type without dimensions is no array and is refused.
    if (!array || !type.NumDims()) return kErrBadArg;
    type.DeflateDataEx(array, true);
    return kErrNone;
}
