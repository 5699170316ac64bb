// A panel is saved in one of five forms, each with a type of resource of its own. The binary forms are compressed since
// version 0x08006101:
//
//     compressed     u32 size of the uncompressed form | a zlib stream
//     uncompressed   u32 length | the stream of objects
//
// Other resources with the VI's id belong to the panel: FPSE u32 number of objects; GTMI u32 count, and for each graph
// its UID and the index of its type; DTHP the types of its objects; FPTS their tags. Numbers are big-endian.
#include "panel/PanelLoading.h"

#include <algorithm>
#include <cstring>

#include "QXManager/Fonts.h"
#include "events/ProgramEvents.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectHeap.h"
#include "linker/Above.h"
#include "linker/LinkIdentityBreadCrumb.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/ZUncompress.h"
#include "panel/PanelLinks.h"
#include "panel/PanelOpening.h"
#include "panel/VIDescription.h"
#include "panes/Pane.h"
#include "qxrt/Errors.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "tdcore/QXData.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/TypeUtilities.h"
#include "vi/ObjectTags.h"
#include "vi/SaveRecord.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"
#include "windows/Display.h"

constexpr uint32_t kBinaryIsCompressed = 0x08006101, kFirstWithText = 0x08602004;

// Finds the resource with the panel. When there are several, the first form in this list counts.
static MgErr FindHeapResource(RFReader& file, int32_t id, uint32_t version, AutoDSHandle<>* bytes, uint32_t* form) {
    static constexpr struct {
        uint32_t type, form;
    } kForms[] = {{FourCC("FPHb"), kBinary2},
                  {FourCC("FPHc"), kBinary3},
                  {FourCC("FPHT"), kVerboseText},
                  {FourCC("FPHX"), kXMLHeap},
                  {FourCC("FPHB"), kLegacyBinary}};
    MgErr err = kErrNone;
    for (const auto& one : kForms) {
        const uint8_t* start;
        uint32_t size;
        if ((err = file.GetPtr(one.type, id, &start, &size))) continue;
        *form = one.form;
        if (IsTextHeapFormat(one.form) && version < kFirstWithText) return kErrNoPermission;
        if ((err = DSSetHandleFromBytes(bytes->Var(), start, size))) return err;
        if (IsTextHeapFormat(one.form) || version < kBinaryIsCompressed) return kErrNone;
        const AutoDSHandle<> packed(bytes->Release());
        return ZUncompressHandle(packed.Get(), bytes->Var());
    }
    return err;
}

// The number of objects that the file promises. It only helps to reserve room, since files may say anything.
static uint32_t ExpectedObjects(RFReader& file, int32_t id) {
    const uint8_t* bytes;
    uint32_t size;
    if (file.GetPtr(FourCC("FPSE"), id, &bytes, &size) || size < sizeof(uint32_t)) return 256;
    MemInputBuf buffer(bytes, size);
    return BinDataReader(&buffer, GetSwappingEndianizer()).ReadUInt32();
}

static MgErr LoadGraphTypes(VirtualInstrument& vi, RFReader& file, int32_t id) {
    const uint8_t* bytes;
    uint32_t size;
    if (file.GetPtr(FourCC("GTMI"), id, &bytes, &size)) return kErrNone;
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    for (uint32_t left = in.ReadUInt32(); left && !in.Status(); left--) {
        const int32_t uid = in.ReadInt32(), index = in.ReadInt32();
        if (in.Status()) break;
        if (MgErr err = SetGraphTypeMapIndex(vi, uid, index)) return err;
    }
    return in.Status();
}

static MgErr LoadObjectTypes(VirtualInstrument& vi, RFReader& file, int32_t id) {
    if (gTypeManager->HasInstrTypeRec(vi.Settings())) return kErrNone;
    // When the VI's code has its own types, those of the panel haven't been read yet.
    const uint8_t* bytes;
    uint32_t size;
    if (!vi.Settings().OwnTypes()->Count() && !file.GetPtr(FourCC("VCTP"), id, &bytes, &size)) {
        const TypeLoadResult types = LoadListOfThisVIsSrcTypes(vi.Settings(), *FindResChain(file.GetRefNum()), id);
        if (types.failed) return types.err;
    }
    MgErr err = gTypeManager->NewInstrTypeRec(vi.Settings());
    if (err) {
        DbgMsg(kDWarn) << "Error " << err << " found from gTypeManager->RegisterVI in LoadVIHeapNew";
    } else if ((err = gTypeManager->LoadVIDataTypes(vi.Settings(), id, file))) {
        DbgMsg(kDWarn) << "Error " << err << " found from gTypeManager->LoadVIDataTypes in LoadVIHeapNew";
        gTypeManager->RemoveInstrTypeRec(vi.Settings());
    }
    return err;
}

static MgErr LoadObjectTags(VirtualInstrument& vi, RFReader& file, int32_t id) {
    const uint8_t* bytes;
    uint32_t size;
    if (GetObjectTags(vi) || file.GetPtr(FourCC("FPTS"), id, &bytes, &size)) return kErrNone;
    PersistTDData types(nullptr, ContextOfVI(&vi), vi.Settings().savedVersion);
    MemInputBuf buffer(bytes, size);
    QXDataReader in(&types, &buffer, GetSwappingEndianizer());
    return TryMgErr([&] { return EnsureObjectTags(vi).Read(in); });
}

// Adjusts texts to their fonts, when these differ from the fonts where the panel was saved.
static void FitTextsToFonts(RFReader& file, ObjectHeap* heap) {
    const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
    BasicObject* const root = HeapExtension(heap)->root;
    if (!root || !TIsValidFont(standard[0]) || TCheckStoredFonts(file.GetRefNum(), standard, 3)) return;
    if (!gTextErr && !GetSetting("checkFontSize")) return;
    ObjMessage message{};
    oMessage(root, kFontsMessage, message);
}

// Opens the VI's file to load the panel, which happens when somebody needs it. By then the file can hold another
// version of the VI, with other types and controls: the user's input would reach the wrong controls of the program in
// memory.

static MgErr OpenFileOf(const VirtualInstrument& vi, LoadState& load, LoadInstrumentSource** source) {
    LinkIdentity found = vi.Identity();
    return LocateVISource(&found, kAnyVIFile, load, source);
}
static bool HasAnotherVersion(LoadInstrumentSource& source, VirtualInstrument& vi) {
    const UHandle loaded = vi.Settings().settingsResource.Get();
    const uint32_t type = source.HasObjFile() ? kObjectSaveRecord : kSaveRecord;
    UHandle saved = nullptr;
    if (!loaded || vi.Settings().sharedTypes || source.GetResource(type, 0, &saved)) return false;
    const int64_t size = DSGetHandleSize(loaded);
    return DSGetHandleSize(saved) != size || std::memcmp(*saved, *loaded, size_t(size));
}
MgErr CheckFileOf(VirtualInstrument& vi) {
    VirtualInstrument& master = *vi.GetMasterVI();
    const VIHold hold(master);
    const LoadStateScope load(master.Identity(), kLoadQuietly | kLoadSearchesNot);
    LoadInstrumentSource* source = nullptr;
    if (const MgErr err = OpenFileOf(master, load.Get(), &source)) return err;
    const bool isReplaced = HasAnotherVersion(*source, master);
    ReleaseLoadSource(&source);
    return isReplaced ? MgErr{kErrFileHasChanged} : MgErr{kErrNone};
}

// Registers the panel with programs that run already, and wait for its events.
static MgErr TellPrograms(VirtualInstrument& vi) {
    const MgErr err = RegisterLoadedPanel(&vi);
    if (err) vi.SetFPHeap(nullptr);
    return err;
}

MgErr LoadPanelHeap(VirtualInstrument& vi, RFReader& file, int32_t id) {
    if (vi.GetFPHeap()) return kErrNone;
    const LinkIdentityBreadCrumb crumb("LoadFPHeapResources", vi.Identity());
    const uint32_t version = vi.Settings().savedVersion;
    AutoDSHandle<> bytes;
    uint32_t form;
    if (MgErr err = FindHeapResource(file, id, version, &bytes, &form)) return err;
    MemInputBuf buffer(*bytes, DSGetHandleSize(bytes.Get()));
    BinDataReader in(&buffer, GetSwappingEndianizer());
    const uint32_t length = in.ReadUInt32();
    const uint8_t* stream = length ? in.GetBytes(length) : nullptr;
    if (MgErr err = in.Status()) return err;
    if (MgErr err = LoadGraphTypes(vi, file, id)) return err;

    StartFonts();
    ObjectHeap* heap = NewObjHeap(kPanelHeap, kExtensionClass, ExpectedObjects(file, id));
    if (!heap) return kErrNoMemory;
    MgErr err = vi.SetFPHeap(heap);
    if (!err) err = LoadObjectTypes(vi, file, id);
    if (!err) err = TryMgErr([&] { return LoadHeap(heap, form, stream, length, version, &file); });
    if (const MgErr failed =
            err ? MgErr{kErrNone} : LoadVIDescriptiveResources(vi, file, id))  // the panel works without it
        DbgMsg(kDPrintf) << "The description of " << vi.Identity() << " cannot be read: " << failed;
    if (err) {
        vi.SetFPHeap(nullptr);
        return err;
    }
    if (const MgErr failed = LoadObjectTags(vi, file, id))
        DbgMsg(kDWarn) << "Not all tags of the panel of " << vi.Identity() << " can be read: " << failed;
    FitTextsToFonts(file, heap);
    if (const MgErr failed = TryMgErr([&] { return LoadPanelLinks(vi, file, id); }))
        DbgMsg(kDWarn) << "Not all that the panel of " << vi.Identity() << " refers to is known: " << failed;
    return TellPrograms(vi);
}

// Moves the panel of a clone, so that it doesn't cover the master's or those of other clones.
static void PlaceBesideOthers(const VirtualInstrument& master, const VirtualInstrument& clone) {
    constexpr int32_t kDown = 20, kRight = 60;
    int32_t place = 1;
    for (const VirtualInstrument* one = master.NextClone(); one && one != &clone; one = one->NextClone()) place++;
    OHExtension& panel = *HeapExtension(clone.GetFPHeap());
    panel.origin = {int16_t(std::min(panel.origin.v + place * kDown, INT16_MAX)),
                    int16_t(std::min(panel.origin.h + place * kRight, INT16_MAX))};
}

static MgErr CopyPanelOf(VirtualInstrument& master, VirtualInstrument& clone) {
    if (MgErr err = LoadPanelHeap(master)) return err;
    KeepPanelPosition(master.GetFPHeap());
    const AutoReserveScratch scratch(master.GetFPHeap(), kCloneScratch);
    ObjectHeap* copy = nullptr;
    if (MgErr err = CloneObjHeap(master.GetFPHeap(), &copy)) return err;
    ReleaseScratch(copy, kCloneScratch);
    if (MgErr err = clone.SetFPHeap(copy)) return err;
    PlaceBesideOthers(master, clone);
    BindPanelLinks(clone);
    const OHExtension* const extension = HeapExtension(copy);
    if (extension->root) extension->root->objFlags &= ~kPanelDrawingWaits;  // only the master's program can end that
    const ObjList* const controllers = ControllersOf(copy);
    for (int32_t i = 0; controllers && i < controllers->count; i++) {
        BasicObject* const controller = controllers->At(i);
        if (!ObjIsKindOf(controller, kFPDCOClass)) continue;
        if (MgErr err = static_cast<FPDCO*>(controller)->ShareData()) {
            clone.SetFPHeap(nullptr);
            return err;
        }
    }
    return TellPrograms(clone);
}

MgErr LoadPanelHeap(VirtualInstrument& vi) {
    if (vi.GetFPHeap()) return kErrNone;
    const VIHold hold(vi);  // opening files lets events be handled
    if (vi.IsClone()) return CopyPanelOf(*vi.GetMasterVI(), vi);
    const LoadStateScope load(vi.Identity(), kLoadQuietly | kLoadSearchesNot);
    LoadInstrumentSource* source = nullptr;
    if (MgErr err = OpenFileOf(vi, load.Get(), &source)) return err;
    const MgErr err = TryMgErr([&] {
        if (!HasAnotherVersion(*source, vi)) return LoadPanelHeap(vi, source->GetReader(), 0);
        DbgMsg(kDWarn) << "The file of " << vi.Identity() << " has changed: its panel is that of another program";
        return MgErr{kErrFileHasChanged};
    });
    ReleaseLoadSource(&source);
    return err;
}
