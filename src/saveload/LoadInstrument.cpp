// Brings a VI into memory step by step: the object, its code, the memory in which it runs, its links to other files.
// When a step fails, nothing of the VI stays.
#include "saveload/LoadInstrument.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <unordered_map>

#include "BIMG/ConsolidationReader.h"
#include "context/AppState.h"
#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "context/QXTarget.h"
#include "debugger/LoadTraceLog.h"
#include "execsys/CodeBlock.h"
#include "execsys/CodeProfile.h"
#include "execsys/SubVICalls.h"
#include "execsys/VIProgram.h"
#include "libraries/LibraryLoading.h"
#include "linker/Above.h"
#include "linker/CloseOperation.h"
#include "linker/DeferredAction.h"
#include "linker/FileKind.h"
#include "linker/LinkIdentityBreadCrumb.h"
#include "linker/LinkInfo.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StackLeft.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Application.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "saveload/Above.h"
#include "saveload/CodeLoading.h"
#include "saveload/LoadFailure.h"
#include "saveload/LoadScope.h"
#include "saveload/Prefetch.h"
#include "saveload/SourceOnly.h"
#include "tdcore/QXData.h"
#include "tracing/TracingEnvoy.h"
#include "typedesc/DataSpaceTypes.h"
#include "typedesc/TypeUtilities.h"
#include "vi/Above.h"
#include "vi/BadVI.h"
#include "vi/Clones.h"
#include "vi/FPDCODataInterface.h"
#include "vi/SaveRecord.h"
#include "vi/TagDataTable.h"
#include "vi/VIDisposal.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"

namespace {

// Ends a load, with the code of the failed step. Other exceptions end it, too, but have no such code.
struct StepFailure {
    LoadError error;
};
void Check(MgErr err, int32_t loadCode) {
    if (err) throw StepFailure{MakeLoadError(err, loadCode)};
}
void CheckLinks(MgErr err, int32_t loadCode) {
    Check(err, err == kErrNotSupported ? int32_t{kLoadVariableNodes} : loadCode);
}
void Check(LoadCode code) {
    if (code) throw StepFailure{MakeLoadError(kErrNone, code)};
}

template <class Steps>
LoadError Run(Steps steps) {
    LoadError error;
    const MgErr other = TryMgErr([&] {
        try {
            steps();
        } catch (const StepFailure& failure) {
            error = failure.error;
        }
    });
    return other ? MakeLoadError(other, kLoadFailed) : error;
}

// Clears bits of the flag words that had another meaning, or none, in older versions than these.
void DropOldFlags(VirtualInstrument& vi) {
    constexpr std::pair<uint32_t, VIFlags2> kMeanings[] = {{0x10002223, vi2AlwaysInline},
                                                           {0x10002230, vi2MayBeInlined},
                                                           {0x10002275, vi2Small},
                                                           {0x14008000, vi2FreesAfterCalls}};
    const uint32_t version = vi.Settings().savedVersion;
    for (const auto& [since, flag] : kMeanings)
        if (VersionShouldMutateToCurrent(version, since)) vi.flags2 &= ~flag;
    if (VersionShouldMutateToCurrent(version, 0x13002111)) vi.flags &= ~viReportsErrors;
    constexpr uint32_t kSinceSetting = 0x14002266;  // older versions only have the flag, not the setting
    if (VersionShouldMutateToCurrent(version, kSinceSetting))
        SetInlineSetting(vi, vi.flags2 & vi2AlwaysInline ? kInlineAlways : kInlineAutomatic);
}

class Loader {
public:
    Loader(LoadInstrumentSource& source, LoadState& load) : m_source(source), m_load(load) {}
    ~Loader() {
        if (!m_traced.IsNull()) QXTracingEnvoy::Instance().Deliver(&QXTracer::TraceVILoadEnd, &m_traced);
        if (m_taken) SetPurgeability(*m_taken, true);
        if (!m_vi) return;
        ForgetRefsOfVI(m_vi);  // programs may have got references meanwhile
        const AutoCloseOperation closing;
        CloseWhatItUses(*m_vi);
        if (m_vi->Program()) m_vi->Program()->DisposeClones();
        delete m_vi;  // also deletes its link objects and its program
    }
    Loader(const Loader&) = delete;
    Loader& operator=(const Loader&) = delete;

    void Load(const LinkIdentity& identity) {
        Prepare(identity);
        if (m_isLinked) {
            const std::string name = identity.GetDisplayString();
            LoadTraceLogPhase("LoadSubVIs", name.c_str());
            ReadDataSpaceLinks(MakeDataSpaceLinkObj());
            ReadLinks(MakeLinkObj());
            LoadTraceLogPhase("Done LoadSubVIs", name.c_str());
        }
        InitProgram();
        EnterContext();
        MakeClones();
    }
    VirtualInstrument* Get() const { return m_vi; }
    // Hands the VI over. After that the loader only keeps it in memory, while events are handled at the end of the
    // load.
    VirtualInstrument* Take() { return m_taken = std::exchange(m_vi, nullptr); }
    uint32_t SavedVersion() const { return m_savedVersion; }

    // ---- The steps of a load
    void Prepare(const LinkIdentity& identity) {
        TellStatus(identity);
        if (IsTracing()) {
            m_traced = identity;
            QXTracingEnvoy::Instance().Deliver(&QXTracer::TraceVILoadStart, &m_traced);
        }
        RefuseOf(identity);
        const bool comesAlone = m_load.flags & (kLoadWithoutLinks | kLoadWithoutSubVIs | kLoadWithoutCode);
        if (m_source.HasObjFile() && !comesAlone) PrefetchAllVIImagesForLoad(identity, &m_source, m_load);
        CreateVI(identity);
        ApplyLoadFlags();
        SettleFlags();
        LoadTypes();
        LoadOfKind();
        m_isLinked = !comesAlone;
        m_isShownOnly = comesAlone && !(m_load.flags & kLoadWithoutCode);
        if (m_isLinked) LoadClasses();
        if (m_isLinked || m_isShownOnly) LoadProgram();
        if (m_isShownOnly && !(m_load.flags & kLoadWithoutLinks)) MakeLinkObj();
    }
    bool IsLinked() const { return m_isLinked; }

    // Reads the VI's references, which also loads the VIs and files behind them.
    LinkObj* MakeDataSpaceLinkObj() {
        DataSpace* const space = m_vi->Execution().DataBlock();
        if (!space || m_vi->GetKind() == kProbeVI) return nullptr;
        MgErr err;
        LinkObj* const object = CreateDSLinkObj(&err, *space, m_vi->Identity(), &m_load);
        Check(err, kLoadDataSpaceLinks);
        return object;
    }
    void ReadDataSpaceLinks(LinkObj* object) {
        if (object) ReadLinksOf(*object, FourCC("LIds"), FourCC("CLId"), kLoadDataSpaceLinks, false);
    }
    LinkObj* MakeLinkObj() {
        MgErr err;
        const uint32_t type = m_vi->GetKind() == kControlVI ? kControlLink : kVILink;
        LinkObj* const object = CreateVILinkObj(&err, *m_vi, type, m_vi->Identity(), &m_load);
        Check(err, kLoadLinks);
        return object;
    }
    void ReadLinks(LinkObj* object) {
        if (m_vi->GetKind() != kProbeVI) ReadLinksOf(*object, FourCC("LIvi"), FourCC("CLIv"), kLoadLinks, true);
    }

    // Prepares the program. Call it for callees first.
    void InitProgram() {
        if (DataSpace* const space = Space()) {
            Check(InitDataSpace(space), kLoadFailed);
            Check(m_vi->FPData().Init(*m_vi), kLoadFailed);
            Check(LoadBindings(*m_vi, m_source.GetReader(), 0), kLoadFailed);
        }
        if (m_isLinked || m_isShownOnly) LoadPanel();
    }
    void EnterContext() {
        if (m_vi->GetKind() != kProbeVI && !(m_load.flags & kLoadWithoutLinks))
            Check(TestSetInsert(*m_vi), kLoadFailed);
    }
    void MakeClones() {
        if (Space()) Check(m_vi->Program()->CreateClones(), kLoadFailed);
        m_vi->flags6 &= ~vi6IsBeingLoaded;  // only now, because a VI whose load fails must not have clones elsewhere
        if (Space()) VIProgram::CreateClonesForCallers(*m_vi);
        m_vi->SetExecState(Space() && !IsVIBad(*m_vi, kAnyBadReason) ? uint32_t{kVIIsIdle} : 0);
    }

private:
    static void TellStatus(const LinkIdentity& identity) {
        if (!GetSetting("numStatusItemsToLog")) return;
        const QXContext* const context = QXContext::Find(identity.GetContext());
        WriteStatusMessage("Loading: %s (%s) %z", identity.GetDisplayString().c_str(),
                           context ? context->GetName().c_str() : "", identity.GetPath());
    }

    static void RefuseOf(const LinkIdentity& identity) {
        if (!identity.GetContext()) {
            DbgMsg(kDWarnInternal) << "context is NULL in LoadInstrument";
            Check(kErrBadArg, kLoadFailed);
        }
        const QXTarget* const target = FindTargetOf(identity.GetContext());
        if (target && target->VIsDisabled()) Check(kErrNotSupported, kLoadRefused);
        if (const QXContext* const context = QXContext::Find(identity.GetContext()); context && context->IsClosing()) {
            DbgMsg(kDWarn) << "You cannot load an instrument into a context that is being destroyed. All VIs are "
                              "supposed to be gone by this point. "
                           << identity;
            Check(kErrGeneric, kLoadFailed);
        }
    }

    void CreateVI(const LinkIdentity& identity) {
        bool loadable;
        uint32_t ofCode;
        Check(m_source.CheckSavedVersion(0, &loadable, &m_savedVersion));
        Check(m_source.GetObjVersion7(m_savedVersion, &ofCode));
        UHandle saved;
        if (m_source.HasObjFile()) {
            Check(m_source.GetResource(kObjectSaveRecord, 0, &saved), kLoadNoVersion);
        } else if (m_source.GetResource(kSaveRecord, 0, &saved)) {
            if (m_source.ResourceExists(kObjectSaveRecord, 0)) Check(kErrOtherKindOfFile, kLoadNoSaveRecord);
            Check(kLoadOlderVersion);
        }
        if (ofCode == m_savedVersion) ofCode = 0;
        VISaveRecord record;
        Check(ReadSaveRecord(*saved, static_cast<size_t>(DSGetHandleSize(saved)), ofCode, &record), kLoadNoVersion);
        MgErr err;
        const uint16_t wanted = m_load.flags & kLoadWithoutLinks  ? uint16_t{kDialogVI}
                                : m_load.flags & kLoadWithoutCode ? uint16_t{kStandardVI}
                                                                  : kAnyVI;
        m_vi = CreateVIOfKind(record.kind, identity, wanted, &err);
        Check(err, kLoadNoVersion);
        SetPurgeability(*m_vi, false);  // events are handled while the VI is loaded
        Check(ApplySaveRecord(*m_vi, saved, ofCode), kLoadNoVersion);
        void* password = nullptr;
        bool isReady = false;
        if (!m_source.QueryPreloadedData(kPreloadedPassword, 0, &password, &isReady) && isReady)
            m_vi->Settings().digest = *static_cast<const MD5Bytes*>(password);
        if (m_load.flags & kLoadPrivateData) m_vi->flags2 |= vi2PrivateData;
        m_isClassData = m_load.flags & kLoadPrivateData && m_source.ResourceExists(FourCC("TM8D"), 0);
        m_load.flags &= ~uint64_t{kLoadPrivateData};  // the types that the VI uses have files of their own
        m_vi->flags2 &= ~vi2AbortRuns;
    }

    // Some flags depend on this load, and are for this VI alone, not for its callees.
    void ApplyLoadFlags() {
        VirtualInstrument& vi = *m_vi;
        const auto take = [this](uint64_t flag) {
            const bool isOn = m_load.flags & flag;
            m_load.flags &= ~flag;
            return isOn;
        };
        // Set until all callees are loaded. Events are handled meanwhile: requests for the VI fail then, and only its
        // load can dispose of it.
        vi.flags6 |= vi6IsBeingLoaded;
        if (take(kLoadMarksVI)) vi.flags4 |= vi4LoadMark;
        if (take(kLoadStaysApart)) {
            vi.flags5 |= vi5ShowsNoUpdates;
            vi.flags6 |= vi6IgnoresLibrary;
        }
        if (m_load.flags & kLoadWithoutSubVIs)
            vi.flags7 |= vi7ShowsRemoteVI;
        else if (m_load.flags & kLoadInstancesOnly)
            vi.flags3 |= vi3IsDebuggedElsewhere;
        if (m_load.flags & kLoadIgnoresFile) vi.flags5 |= vi5IgnoresFile;
        if (m_load.flags & kLoadLaysOutPanes) vi.flags6 |= vi6LaysOutPanes;
        if (m_load.flags & kLoadSourceOnly || IsTemplateFile(vi.Identity().GetName())) vi.flags7 |= vi7TemplateCopy;

        uint32_t date = 0;
        const bool hasDate = m_load.flags & kLoadSaysSourceDate  ? m_load.flags & kLoadHasSourceDate
                             : FIsAPath(vi.Identity().GetPath()) ? !m_source.GetSourceModDate(&date) && date
                                                                 : false;
        if (hasDate) vi.flags6 |= vi6HasSourceDate;
        if (m_source.ResourceExists(FourCC("HIDL"), 0)) vi.flags6 |= vi6HasHiddenLibrary;
        vi.flags3 |= vi3InRequest;
    }

    // Clears flags that were saved with the VI, but tell of its last time in memory.
    void SettleFlags() {
        VirtualInstrument& vi = *m_vi;
        vi.flags |= viLoadedToRun | viIsLocked;
        vi.flags &= ~(viSavesLinks | viNotReservable | viUsesBadVI);
        if (m_load.flags & kLoadWithoutSubVIs)
            vi.flags &= ~viReentrant;
        else if (vi.flags & viCallsRunInClones)
            vi.flags = (vi.flags & ~viCallsRunInClones) | viHasClones;
        vi.flags2 &= ~vi2CodeIsApart;
        DropOldFlags(vi);
        vi.flags3 &= ~vi3OfThisProcess;
        uint64_t state = (vi.GetInstrState() | viIsClosed) & ~viStateOfThisProcess;
        if (!(state & viHasDebugCode)) state &= ~viDebugCapable;
        if (state & viLogsAtCompletion) vi.flags |= viNeedsPanelData;
        vi.SetInstrState(state);
        vi.SetExecState(0);  // until the VI can run
    }

    TMTypeList* Types() {
        return m_load.sharedTypes ? m_load.sharedTypes.get() : m_hasCodeTypes ? &m_codeTypes : &m_vi->Settings().types;
    }
    PersistTDData TypesOfData() { return PersistTDData(Types(), ContextOfVI(m_vi), m_vi->Settings().fileVersion); }

    void LoadTypes() {
        VISettingsRecord& settings = m_vi->Settings();
        settings.sharedTypes = m_load.sharedTypes;
        if (!m_load.sharedTypes) {
            constexpr uint32_t kOfCode = FourCC("VCTO");
            m_hasCodeTypes = KeepsCodeApart() && m_source.ResourceExists(kOfCode, 0);
            ResChain& file = m_source.GetResChainFor(m_hasCodeTypes ? kOfCode : FourCC("VCTP"), 0);
            const TypeLoadResult result =
                m_hasCodeTypes
                    ? LoadConsolidatedTypeList(file, kOfCode, 0, settings.Context(), settings.fileVersion, &m_codeTypes)
                    : LoadListOfThisVIsSrcTypes(settings, file, 0);
            if (result.failed) Check(result.err ? result.err : kErrCannotLoad, kLoadFailed);
        }
        PersistTDData types = TypesOfData();
        const MgErr err = m_source.GetTypeResource(types, FourCC("CONP"), 0, &settings.conPaneType);
        if (err != kErrNotInFile || !(m_vi->GetInstrState() & viRunning)) Check(err, kLoadConnectorPane);
        TDImpPtr seenByCallers;  // for methods; images of built applications have none
        const MgErr none = m_source.GetTypeResource(types, FourCC("CPC2"), 0, &seenByCallers);
        if (none != kErrNotInFile) Check(none, kLoadConnectorPane);
        settings.interfaceType = (none ? settings.conPaneType : seenByCallers).Canonical();
    }

    void LoadClasses() {
        const TMTypeList& types = *Types();
        const bool hasValues =
            std::any_of(types.begin(), types.end(), [](const TDImpPtr& type) { return type.IsUDClassInst(); });
        const bool comesWithThem = m_load.consolidated && m_load.flags & kLoadFromImage;
        if (!hasValues || comesWithThem) return;
        ReadLinkInfo(FourCC("LIvi"), FourCC("CLIv"), kLoadLinks, false,
                     [&](QXDataReader& reader) { return LoadClassesOf(m_vi->Identity(), reader, m_load); });
    }

    // Loads resources that only some VIs have, or VIs of some kinds.
    void LoadOfKind() {
        Check(LoadVITagsIntoVI(*m_vi, m_source), kLoadTags);
        bool isKnown;
        if (GetSourceOnlyTag(GetVITagTable(*m_vi), &isKnown))
            m_vi->flags2 |= vi2CodeIsApart;
        else if (isKnown)
            m_vi->flags7 |= vi7HasItsCode;
        if (m_vi->flags2 & vi2CodeIsApart) RefuseWithoutCode();
        UHandle data;
        if (!m_source.GetResource(FourCC("RTSG"), 0, &data)) {  // the signature of the code's target
            QXGuidType signature;
            if (DSGetHandleSize(data) < int64_t{sizeof signature}) Check(kErrPastEnd, kLoadSignature);
            std::memcpy(&signature, *data, sizeof signature);
            UnsafeSetVISignature(*m_vi, signature, 2);
        }
        AutoPath log;
        if (!m_source.GetPathResource(FourCC("DLLP"), 0, log.Var()) && FIsAPath(log))
            BindToSavedLog(*m_vi, PathRef(log));
        if (!m_source.GetResource(FourCC("CLNM"), 0, &data))  // keeps the numbers in the names of its clones
            Read(data, kLoadCloneName,
                 [this](QXDataReader& reader) { return m_vi->GetCloneNumbers().Read(reader, ContextOfVI(m_vi)); });
        if (m_vi->IsMethodVI() && !m_source.GetResource(FourCC("VIMS"), 0, &data)) {
            auto signature = std::make_unique<MethodSignature>();
            Read(data, kLoadKindSettings, [&](QXDataReader& reader) { return signature->Load(reader); });
            static_cast<MethodVI*>(m_vi)->signature = std::move(signature);
        }
        if (m_vi->GetKind() == kSubSystemVI && !m_source.GetResource(FourCC("SBSP"), 0, &data)) {
            Read(data, kLoadKindSettings, [&](QXDataReader& reader) {
                static_cast<SubSystemVI*>(m_vi)->LoadSettings(reader);
                return MgErr{kErrNone};
            });
        }
    }

    // Refuses a VI that was saved without its code: this engine has no compiler to make it.
    void RefuseWithoutCode() const {
        const bool needsNone = m_vi->GetKind() == kControlVI && !(m_vi->flags2 & vi2PrivateData);
        if (needsNone || m_source.HasObjFile() || RTEHasObjCacheAccess()) return;
        if (m_load.flags & (kLoadWithoutLinks | kLoadWithoutSubVIs | kLoadWithoutCode)) return;
        if (!m_source.ResourceExists(FourCC("VCDD"), 0) && !m_source.ResourceExists(FourCC("VICD"), 0))
            Check(kErrNoCodeInFile, kLoadLacksCode);
    }

    TypeMapOptions GetTypeMapOptions() {
        TypeMapOptions options;
        options.version = m_vi->Settings().fileVersion;
        options.context = ContextOfVI(m_vi);
        options.sharedTypes = Types();
        return options;
    }

    // A VI whose code cannot be used is in memory, but broken.
    bool LoadCode(VIProgram& program) {  // false: the VI is loaded without code
        if (m_vi->flags2 & vi2HasOldCode && m_vi->GetKind() != kControlVI) Check(kLoadNeedsCompiler);
        const TypeMapOptions types = GetTypeMapOptions();
        const CodeState state = LoadCodeBlock(m_vi, m_source, 0, &program.block, &types);
        if (state == CodeState::kOtherProcessor) Check(kLoadBadCode);
        if (state == CodeState::kOtherTarget) Check(kLoadOtherTarget);
        if (state == CodeState::kDamaged) Check(kErrPastEnd, kLoadUncompress);
        const std::span<uint8_t> patches = program.block ? program.block->PatchBlock() : std::span<uint8_t>();
        if (!program.block || (!patches.empty() && PatchCode(patches, *program.block, true))) {
            const uint16_t kind = m_vi->GetKind();
            if (kind != kControlVI && kind != kUnsupportedVI && kind != kStatechartVI) m_vi->flags |= viCodeReleased;
            return false;
        }
        return true;
    }
    void LoadProgram() {
        auto* const program = new VIProgram;
        m_vi->SetProgram(program);
        if (UHandle data; IsStandardLikeVI(m_vi->GetKind()) && !m_source.GetResource(FourCC("GCPR"), 0, &data)) {
            Read(data, kLoadOk, [program](QXDataReader& in) {
                program->profile = std::make_unique<CodeProfile>();
                if (program->profile->Read(in)) program->profile.reset();  // the VI runs without a profile
                return MgErr{kErrNone};
            });
        }
        const bool runsHere = !m_isShownOnly && ExecBehaviorOf(*m_vi).RunsLocally(),
                   hasCode = runsHere && LoadCode(*program);
        // The default values of a class are needed without code, too.
        if (runsHere && !hasCode && !m_isClassData) return;
        program->code = hasCode ? NewCProcs(*program->block) : NewCProcs(1);
        if (!program->code) Check(kErrNoMemory, kLoadFailed);

        const TypeMapOptions options = GetTypeMapOptions();
        ResChain& types = m_source.GetResChainFor(FourCC("TM8D"), 0);
        Check(LoadDataSpaceTypeMap(&program->types, 0, types, options, nullptr), kLoadDefaultData);
        MgErr err;
        program->space = DataSpace::Create(&err, m_vi, &program->types, program->code.get());
        Check(err, kLoadDataSpace);
        LoadDefaults(*program);
        m_vi->Execution().SetDataBlock(program->space.get());
    }

    void LoadDefaults(VIProgram& program) {
        constexpr uint32_t kHasNoDefaults = 0xC00;
        if (program.types.SummaryFlags() & kHasNoDefaults) return;
        UHandle saved;
        AutoDSHandle<> unfolded;
        if (m_source.GetResource(FourCC("DFDD"), 0, &saved)) {
            Check(m_source.GetResource(FourCC("DFDS"), 0, &saved), kLoadDefaultData);
            Check(ZUncompressHandle(saved, unfolded.Var()), kLoadUncompress);
            saved = unfolded.Get();
        }
        Read(saved, kLoadDataSpace, [&](QXDataReader& reader) {
            return program.space->UnflattenDefaults(reader, m_vi->Settings().fileVersion);
        });
        for (SubVICall& call : SubVICallsOf(program.space->Header()))
            call.dataSpace = nullptr;  // the file may hold an old address
    }

    template <class F>
    void Read(UHandle data, int32_t loadCode, F read, void (*check)(MgErr, int32_t) = Check) {
        if (!data) return;
        PersistTDData types = TypesOfData();
        MemInputBuf in(*data, static_cast<size_t>(DSGetHandleSize(data)));
        QXDataReader reader(&types, &in, GetSwappingEndianizer(), QXDataReader::kFromFile);
        check(read(reader), loadCode);
    }

    // Loads the panel if it is needed now. Other panels are loaded later; but a copy of a template has no file from
    // which its panel could come later, and the files of a running application may be replaced by their next version
    // before its dialogs open. An image stays in memory. In a host panels come later all the same: loading one opens
    // the display, and a host that never shows any would end with it.
    void LoadPanel() {
        const bool leavesFile = m_load.flags & kLoadSourceOnly,
                   isNeeded = m_load.flags & (kLoadOpensPanel | kLoadNeedsPanel | kLoadNeedsPanelOfItem),
                   isForRuns =
                       m_vi->flags & (viKeepsPanel | viShowsWhenCalled) || m_vi->GetInstrState() & viPrintsAtCompletion,
                   mayWait = !isForRuns || m_load.flags & kLoadFromImage || !MGGetIsTopLevel(nullptr);
        if (!leavesFile && !isNeeded && mayWait) return;
        const MgErr err = LoadPanelHeap(*m_vi, m_source.GetReader(), 0);
        if (isNeeded || (leavesFile && err != kErrNotInFile)) Check(err, kLoadPanel);
    }

    // In images links refer to identities that are stored there only once.
    template <class F>
    void ReadLinkInfo(uint32_t type, uint32_t typeInImage, int32_t loadCode, bool isNeeded, F read) {
        UHandle links;
        if (m_load.consolidated && !m_source.GetResource(typeInImage, 0, &links)) {
            PersistTDData types = TypesOfData();
            MemInputBuf in(*links, static_cast<size_t>(DSGetHandleSize(links)));
            QXConsolidationReader reader(&types, &in, m_load.consolidated);
            return CheckLinks(read(reader), loadCode);
        }
        const MgErr err = m_source.GetResource(type, 0, &links);
        if (err && isNeeded) Check(err, loadCode);
        if (!err) Read(links, loadCode, read, CheckLinks);
    }
    void ReadLinksOf(LinkObj& object, uint32_t type, uint32_t typeInImage, int32_t loadCode, bool isNeeded) {
        ReadLinkInfo(type, typeInImage, loadCode, isNeeded,
                     [&](QXDataReader& reader) { return UnflattenLinkRefs(object, reader, {}, &m_load); });
    }
    DataSpace* Space() const { return m_vi->Program() ? m_vi->Program()->space.get() : nullptr; }

    LoadInstrumentSource& m_source;
    LoadState& m_load;
    VirtualInstrument *m_vi = nullptr, *m_taken = nullptr;
    LinkIdentity m_traced;  // the identity that tracers know for this load
    uint32_t m_savedVersion = 0;
    bool m_isLinked = false, m_isClassData = false, m_hasCodeTypes = false;
    TMTypeList m_codeTypes;  // types for all parts but the panel, when the compiler has made a list of its own
    // Loads the panel and the values without code: for a dialog, or a VI that runs on another machine.
    bool m_isShownOnly = false;
};

// Sets the source and the path that the load is reading, for the length of a scope.
class Reading {
public:
    Reading(LoadState& load, LoadInstrumentSource* source, Path path)
        : m_load(load),
          m_source(load.currentSource),
          m_path(load.currentPath),
          m_sharedTypes(std::exchange(load.sharedTypes, nullptr)),
          m_consolidated(std::exchange(load.consolidated, nullptr)) {
        load.currentSource = source;
        load.currentPath = path;
        source->PrepareLoadState(load);
    }
    ~Reading() {
        m_load.currentSource = m_source;
        m_load.currentPath = m_path;
        m_load.sharedTypes = m_sharedTypes;
        m_load.consolidated = m_consolidated;
    }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

private:
    LoadState& m_load;
    LoadInstrumentSource* const m_source;
    const Path m_path;
    const std::shared_ptr<TMTypeList> m_sharedTypes;
    const std::shared_ptr<ObjectConsolidatorReader> m_consolidated;
};

// Opens the panels of VIs that want that wherever they are loaded from. A load that asks for the panel opens it itself.
void ShowWhenAllIsLoaded(const VirtualInstrument& vi, const LoadState& load) {
    constexpr uint64_t kWithoutPanel =
        kLoadOpensPanel | kLoadWithoutLinks | kLoadWithoutCode | kLoadWithoutSubVIs | kLoadWithoutAll;
    struct Showing final : DeferredAction {
        explicit Showing(const VirtualInstrument& its) : vi(&its) {}
        void Run() override {
            if (IsValidVI(vi)) ShowPanelOfLoaded(const_cast<VirtualInstrument&>(*vi));
        }
        const VirtualInstrument* const vi;
    };
    if (vi.flags & viShowsPanelWhenLoaded && IsStandardLikeVI(vi.GetKind()) && !(load.flags & kWithoutPanel))
        TryMgErr([&] { QueueDeferredAction(new Showing(vi)); });
}

struct OneOfMany {
    LinkIdentity identity;
    uint32_t index;
    std::unique_ptr<Loader> loader;
    LoadError error;
    LinkObj *dataSpaceLinks = nullptr, *links = nullptr;
    bool isPlaced = false;
};

// Lists callees before their callers.
void PlaceInOrder(const std::unordered_map<const VirtualInstrument*, OneOfMany*>& all, OneOfMany& one,
                  std::vector<OneOfMany*>* order) {
    if (std::exchange(one.isPlaced, true)) return;
    for (const VirtualInstrument* const callee : one.loader->Get()->Settings().callees.All())
        if (const auto other = all.find(callee); other != all.end() && !IsStackShort())
            PlaceInOrder(all, *other->second, order);
    order->push_back(&one);
}

}  // namespace

VirtualInstrument* BatchedLoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource& source,
                                         LoadState& load) {
    std::vector<OneOfMany> all;  // destroyed last, since it holds the VIs
    const Reading reading(load, &source, identity.GetPath());
    const DeferralScope deferral;
    RegisterLoadInProgress scope(&load);
    // The first VI of the image is loaded with the caller's flags. The others are loaded like callees, and may be of
    // kinds that are not supported.
    const uint64_t flags = load.flags,
                   ofOthers = (flags & (~kLoadFlagsOfItem | uint64_t{kLoadFromImage})) | uint64_t{kLoadMember};
    *err = TryMgErr([&] {
        const uint32_t end = source.GetEndVI();
        for (uint32_t i = source.GetFirstVI(); i < end; i++) {
            source.SetCurrentVI(i);
            const LinkIdentity* const entry = source.GetCurrentVIEntry(&identity);
            if (entry && FindMasterVIByIdentity(*entry)) continue;  // another load has needed it before
            all.push_back({entry ? *entry : identity, i, std::make_unique<Loader>(source, load), {}});
        }
    });
    if (*err) return nullptr;
    const auto step = [&](OneOfMany& one, auto work) {
        if (load.isCancelled && !one.error) one.error = MakeLoadError(kErrCancelled, kLoadFailed);
        if (one.error) return;
        source.SetCurrentVI(one.index);
        load.flags = one.identity.SameRecord(identity) ? flags : ofOthers;
        one.error = Run([&] { work(*one.loader); });
    };
    const auto forAll = [&](auto work) {
        for (OneOfMany& one : all) step(one, [&](Loader& loader) { work(one, loader); });
    };
    forAll([&](OneOfMany& one, Loader& loader) {
        const bool isShown = !(flags & kLoadWithoutProgress);
        if (isShown && PostLoadProgress(kLoadsItem, one.identity, PathRef(one.identity.GetPath())) == kStopLoad)
            load.isCancelled = true;
        // Cancelling also ends the loads of earlier VIs of the image.
        Check(load.isCancelled ? kErrCancelled : MgErr{kErrNone}, kLoadFailed);
        loader.Prepare(one.identity);
    });
    // Makes the links of all VIs before anything else is loaded, so that they find each other.
    forAll([](OneOfMany& one, Loader& loader) {
        if (!loader.IsLinked()) return;
        one.dataSpaceLinks = loader.MakeDataSpaceLinkObj();
        one.links = loader.MakeLinkObj();
    });
    forAll([](OneOfMany& one, Loader& loader) {
        if (!loader.IsLinked()) return;
        loader.ReadDataSpaceLinks(one.dataSpaceLinks);
        loader.ReadLinks(one.links);
    });
    std::vector<OneOfMany*> order;
    *err = TryMgErr([&] {
        std::unordered_map<const VirtualInstrument*, OneOfMany*> good;
        for (OneOfMany& one : all)
            if (!one.error) good[one.loader->Get()] = &one;
        for (OneOfMany& one : all)
            if (!one.error) PlaceInOrder(good, one, &order);
    });
    for (OneOfMany& one : all)
        if (*err && !one.error) one.error = MakeLoadError(*err, kLoadFailed);
    for (OneOfMany* const one : order) step(*one, [](Loader& loader) { loader.InitProgram(); });
    for (OneOfMany* const one : order) step(*one, [](Loader& loader) { loader.EnterContext(); });
    for (OneOfMany* const one : order) step(*one, [](Loader& loader) { loader.MakeClones(); });
    load.flags = flags;

    // Failed VIs go before the others are released, since they may use one of these.
    bool isTold = false;  // one report is enough for an image
    for (OneOfMany& one : all) {
        if (!one.error) continue;
        if (one.error.mgErr != kErrVIKindNotSupported) *err = one.error.mgErr;
        if (one.error.mgErr == kErrCancelled) {  // nobody has to be told who has cancelled it
            one.loader.reset();
            continue;
        }
        if (!(flags & kLoadFromImage && std::exchange(isTold, true)))
            ReportLoadFailure(one.identity, one.error, load, one.loader->SavedVersion());
        // Who opens an image itself, as an application does, has no other way to learn which VI has failed.
        if (one.error.mgErr == *err && identity.Matches(load.root))
            load.whyNot = LoadFailureText(one.identity, one.error, one.loader->SavedVersion());
        scope.RegisterLoadFailure(one.identity, one.error);
        one.loader.reset();
    }
    VirtualInstrument* first = nullptr;
    for (OneOfMany& one : all) {
        if (one.error) continue;
        VirtualInstrument* const vi = one.loader->Take();
        ShowWhenAllIsLoaded(*vi, load);
        if (&one == &all[0]) first = vi;
        scope.RegisterLoadedVI(vi);
    }
    return first;
}

VirtualInstrument* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** source,
                                  LoadState& load) {
    const LinkIdentityBreadCrumb crumb("Loading", identity);
    auto loader = std::make_unique<Loader>(**source, load);  // destroyed last, since it holds the VI
    const Reading reading(load, *source, identity.GetPath());
    const DeferralScope deferral;
    RegisterLoadInProgress scope(&load);
    const std::string name = identity.GetDisplayString();
    LoadTraceLogPhase("StartLoad", name.c_str());
    const LoadError error = Run([&] { loader->Load(identity); });
    const uint32_t savedVersion = loader->SavedVersion();
    VirtualInstrument* const vi = error ? nullptr : loader->Take();
    if (error) loader.reset();
    if (vi) ShowWhenAllIsLoaded(*vi, load);
    LoadTraceLogPhase("Done Load", name.c_str());
    if (error) {
        ReportLoadFailure(identity, error, load, savedVersion);
        scope.RegisterLoadFailure(identity, error);
    }
    scope.RegisterLoadedVI(vi);
    *err = error.mgErr;
    if (!(load.flags & kLoadKeepsSource)) ReleaseLoadSource(source);
    return vi;
}
