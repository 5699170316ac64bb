// A VI comes into memory step by step: the object, its code, the memory that it runs in, its links with all that it
// uses. Whatever fails, nothing of it stays.
#include "saveload/LoadInstrument.h"

#include <memory>

#include "execsys/CodeBlock.h"
#include "execsys/VIProgram.h"
#include "linker/LinkInfo.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Resources.h"
#include "saveload/Above.h"
#include "saveload/CodeLoading.h"
#include "saveload/LoadInstrumentSource.h"
#include "tdcore/QXData.h"
#include "typedesc/DataSpaceTypes.h"
#include "typedesc/TypeUtilities.h"
#include "vi/BadVI.h"
#include "vi/FPDCODataInterface.h"
#include "vi/SaveRecord.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"

namespace {

constexpr MgErr kErrCannotLoad = 1124, kErrSavedByNewer = 1125, kErrSavedByOlder = 1126, kErrOnlyCode = 1059;
constexpr uint64_t kDebugCode = 0x40000000, kNeedsCompile = 0x2000;
constexpr VIFlags7 kLoadedWithoutSubVIs = MakeVIFlags7(0x2000000);

void Check(MgErr err, const char* step) {
    if (err) ThrowMgErr(err, step);
}

class Loader {
public:
    Loader(const LoadInstrumentSource& source, LoadState& load) : m_source(source), m_load(load) {}
    ~Loader() {
        if (m_vi && m_vi->Program()) m_vi->Program()->DisposeClones();
        delete m_vi;  // with its link objects and its program
    }
    Loader(const Loader&) = delete;
    Loader& operator=(const Loader&) = delete;

    VirtualInstrument* Load(const LinkIdentity& identity) {
        CreateVI(identity);
        SettleFlags();
        LoadTypes();
        LoadOfKind();
        if (!(m_load.flags & (kLoadWithoutLinks | kLoadWithoutSubVIs))) {
            LoadProgram();
            LoadLinks();
        }
        Finish();
        return std::exchange(m_vi, nullptr);
    }

private:
    void CreateVI(const LinkIdentity& identity) {
        uint32_t version;
        const LoadCode code = m_source.CheckSavedVersion(&version);
        if (code) ThrowMgErr(code == kLoadNewerVersion ? kErrSavedByNewer : kErrSavedByOlder, "the version of a VI");
        UHandle saved;
        if (m_source.GetResource(kSaveRecord, &saved))
            ThrowMgErr(m_source.ResourceExists(kObjectSaveRecord) ? kErrOnlyCode : kErrSavedByOlder, "a save record");
        VISaveRecord record;
        Check(ReadSaveRecord(*saved, static_cast<size_t>(DSGetHandleSize(saved)), 0, &record), "a save record");
        MgErr err;
        const uint16_t wanted = m_load.flags & kLoadWithoutLinks ? uint16_t{kDialogVI} : kAnyVI;
        m_vi = CreateVIOfKind(record.kind, identity, wanted, &err);
        Check(err, "making a VI");
        Check(ApplySaveRecord(*m_vi, saved, 0), "a save record");
    }

    // Some of what a VI was saved with says what happened to it in memory then, and some depends on this load.
    void SettleFlags() {
        VirtualInstrument& vi = *m_vi;
        vi.flags |= viLoadedToRun | MakeVIFlags(0x2000);
        vi.flags &= ~(MakeVIFlags(0x40000000) | viNotReservable | viUsesBadVI);
        if (m_load.flags & kLoadWithoutSubVIs) {
            vi.flags &= ~viReentrant;
            vi.flags7 |= kLoadedWithoutSubVIs;
        } else if (vi.flags & viCallsRunInClones) {
            vi.flags = (vi.flags & ~viCallsRunInClones) | viHasClones;
        }
        vi.flags2 &= ~MakeVIFlags2(0x1400);
        vi.flags3 |= MakeVIFlags3(0x400000);
        uint64_t state = (vi.GetInstrState() | 0x800000) & ~uint64_t{0x20000000 | 0x884A4803};
        if (!(state & kDebugCode)) state &= ~viDebugCapable;
        vi.SetInstrState(state);
        vi.SetExecState(0);  // until it can run
    }

    TMTypeList* Types() const { return m_load.sharedTypes ? m_load.sharedTypes : &m_vi->Settings().types; }
    PersistTDData TypesOfData() const {
        return PersistTDData(Types(), ContextOfVI(m_vi), m_vi->Settings().fileVersion);
    }

    void LoadTypes() {
        VISettingsRecord& settings = m_vi->Settings();
        if (!m_load.sharedTypes)
            if (const TypeLoadResult result = LoadListOfThisVIsSrcTypes(settings, m_source.GetResChain(), 0);
                result.failed)
                ThrowMgErr(result.err ? result.err : kErrCannotLoad, "the types of a VI");
        PersistTDData types = TypesOfData();
        const MgErr err = m_source.GetTypeResource(types, FourCC("CONP"), &settings.conPaneType);
        if (err != kErrResNotFound || !(m_vi->GetInstrState() & kNeedsCompile)) Check(err, "a connector pane");
    }

    // What only VIs of its kind have.
    void LoadOfKind() {
        UHandle data;
        if (m_vi->IsMethodVI() && !m_source.GetResource(FourCC("VIMS"), &data)) {
            auto signature = std::make_unique<MethodSignature>();
            Read(data, [&](QXDataReader& reader) { return signature->Load(reader); });
            static_cast<MethodVI*>(m_vi)->signature = std::move(signature);
        }
        if (m_vi->GetKind() == kSubSystemVI && !m_source.GetResource(FourCC("SBSP"), &data)) {
            Read(data, [&](QXDataReader& reader) {
                static_cast<SubSystemVI*>(m_vi)->LoadSettings(reader);
                return MgErr{kErrNone};
            });
        }
    }

    // A VI whose code cannot be used is in memory, but broken.
    void LoadProgram() {
        auto* const program = new VIProgram;
        m_vi->SetProgram(program);
        const CodeState state = LoadCodeBlock(m_vi, m_source.GetResFile(), 0, &program->block);
        constexpr MgErr kErrWrongProcessor = 22, kErrWrongTarget = 57;
        if (state == CodeState::kOtherProcessor) ThrowMgErr(kErrWrongProcessor, "compiled code");
        if (state == CodeState::kOtherTarget) ThrowMgErr(kErrWrongTarget, "compiled code");
        if (state == CodeState::kDamaged) ThrowMgErr(kErrPastEnd, "compiled code");
        const std::span<uint8_t> patches = program->block ? program->block->PatchBlock() : std::span<uint8_t>();
        if (!program->block || (!patches.empty() && PatchCode(patches, *program->block, true))) {
            const uint16_t kind = m_vi->GetKind();
            if (kind != kControlVI && kind != kUnsupportedVI && kind != kStatechartVI) m_vi->flags |= viCodeReleased;
            return;
        }
        program->code = NewCProcs(*program->block);
        if (!program->code) ThrowMgErr(kErrNoMemory, "compiled code");

        TypeMapOptions options;
        options.version = m_vi->Settings().fileVersion;
        options.context = ContextOfVI(m_vi);
        options.sharedTypes = Types();
        Check(LoadDataSpaceTypeMap(&program->types, 0, m_source.GetResChain(), options, nullptr), "a type map");
        MgErr err;
        program->space = DataSpace::Create(&err, m_vi, &program->types, program->code.get());
        Check(err, "a data space");
        LoadDefaults(*program);
        m_vi->Execution().SetDataBlock(program->space.get());
    }

    void LoadDefaults(VIProgram& program) {
        constexpr uint32_t kHasNoDefaults = 0xC00;
        if (program.types.SummaryFlags() & kHasNoDefaults) return;
        UHandle saved;
        AutoDSHandle<> unfolded;
        if (m_source.GetResource(FourCC("DFDD"), &saved)) {
            Check(m_source.GetResource(FourCC("DFDS"), &saved), "default data");
            Check(ZUncompressHandle(saved, unfolded.Var()), "default data");
            saved = unfolded.Get();
        }
        Read(saved, [&](QXDataReader& reader) {
            return program.space->UnflattenDefaults(reader, m_vi->Settings().fileVersion);
        });
    }

    template <class F>
    void Read(UHandle data, F read) {
        if (!data) return;
        PersistTDData types = TypesOfData();
        MemInputBuf in(*data, static_cast<size_t>(DSGetHandleSize(data)));
        QXDataReader reader(&types, &in, GetSwappingEndianizer(), QXDataReader::kFromFile);
        Check(read(reader), "reading a VI");
    }

    // Other panels are loaded when somebody needs them.
    void LoadPanel() {
        if (!(m_load.flags & kLoadOpensPanel)) return;
        RFReader file(m_source.GetResFile());
        Check(LoadPanelHeap(*m_vi, file, 0), "a panel");
    }

    // What the VI uses is loaded while its references are read.
    void LoadLinks() {
        const VITypes kind = m_vi->GetKind();
        UHandle links;
        MgErr err;
        LinkObj* object = nullptr;
        const auto read = [&](QXDataReader& reader) { return UnflattenLinkRefs(*object, reader, {}, &m_load); };
        if (DataSpace* const space = m_vi->Execution().DataBlock(); space && kind != kProbeVI) {
            object = CreateDSLinkObj(&err, *space, m_vi->Identity(), &m_load);
            Check(err, "linking a data space");
            if (!m_source.GetResource(FourCC("LIds"), &links)) Read(links, read);
        }
        object = CreateVILinkObj(&err, *m_vi, kind == kControlVI ? kControlLink : kVILink, m_vi->Identity(), &m_load);
        Check(err, "linking a VI");
        if (kind == kProbeVI) return;
        Check(m_source.GetResource(FourCC("LIvi"), &links), "the links of a VI");
        Read(links, read);
    }

    void Finish() {
        VIProgram* const program = m_vi->Program();
        const bool hasMemory = program && program->space;
        if (hasMemory) {
            Check(InitDataSpace(program->space.get()), "a data space");
            Check(m_vi->FPData().Init(*m_vi), "the values of a panel");
        }
        if (!(m_load.flags & (kLoadWithoutLinks | kLoadWithoutSubVIs))) LoadPanel();
        if (m_vi->GetKind() != kProbeVI && !(m_load.flags & kLoadWithoutLinks))
            Check(TestSetInsert(*m_vi), "a VI comes into memory");
        if (hasMemory) Check(program->CreateClones(), "clones of what a VI calls");
        m_vi->SetExecState(hasMemory && !IsVIBad(*m_vi, kAnyBadReason) ? uint32_t{kVIIsIdle} : 0);
    }

    const LoadInstrumentSource& m_source;
    LoadState& m_load;
    VirtualInstrument* m_vi = nullptr;
};

}  // namespace

VirtualInstrument* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** source,
                                  LoadState& load) {
    const struct Reading {
        Reading(LoadState& state, LoadInstrumentSource* from, Path path)
            : load(state), source(state.currentSource), before(state.currentPath) {
            load.currentSource = from;
            load.currentPath = path;
        }
        ~Reading() {
            load.currentSource = source;
            load.currentPath = before;
        }
        LoadState& load;
        LoadInstrumentSource* const source;
        const Path before;
    } reading(load, *source, identity.GetPath());
    VirtualInstrument* vi = nullptr;
    *err = TryMgErr([&] { vi = Loader(**source, load).Load(identity); });
    if (*err) DbgMsg(kDPrintf) << "can't load vi:" << identity << ", mgerr= " << *err;
    if (!(load.flags & kLoadKeepsSource)) ReleaseLoadSource(source);
    return vi;
}
