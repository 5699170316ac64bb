/*
 * Reads the save record of a VI and turns it into the state of a VI in memory. ReadSaveRecord
 * decodes the bytes into a VISaveRecord, with the version deciding which of the later fields are
 * there. ApplySaveRecord calls it and then copies the result into the VI and its settings,
 * correcting combinations that a VI can't have. CreateVIOfKind settles which kind of VI to make,
 * and GetSavedVersion looks through several resources for the version alone.
 */
#include "vi/SaveRecord.h"

#include <algorithm>

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResFile.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "vi/VIFactory.h"

namespace {

// True for two early series of releases, whose version numbers are higher than the format of their records.
bool IsEarly(uint32_t version, uint32_t lastOfSecond) {
    // The end of the second series depends on the field in question, so callers pass it. With
    // 0x08002024 as the end, 0x08002020 is early and 0x08002030 is not.
    return (version >= 0x07002000 && version <= 0x07002012) || (version >= 0x08002014 && version <= lastOfSecond);
}

template <class Bytes>
void ReadRaw(BinDataReader& in, Bytes* out) {
    static_assert(sizeof(Bytes) == 16);
    in.ReadBytes(out, sizeof *out);
}

}  // namespace

// Big-endian:
//   0 u32 saved version | 4 u32 flags | 8 u32 flags2 | 12 u32 flags word | 16 u16 options | 18 u16 x 3 of the window
//   24 u32 instrument state | 28 u32 execution state | 32 u16 priority | 34 u16 kind | 36 i32 execution system
//   40 u32 x 3 | 52 signature 0 | 68 u32 x 2 unused | 76 i16 menu setting | 78 u16 unused | 80 signature 1
//   96 unused | 120 signature 3 | 136 i8 inline setting | 137 unused | 140 u32 | 144 digest | 160
// Older versions end before, or have no meaning there.
MgErr ReadSaveRecord(const void* bytes, size_t size, uint32_t codeVersion, VISaveRecord* out) {
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    // Filled here and copied to out at the very end, so the caller's record is untouched after an
    // error.
    VISaveRecord r;
    r.menuSetting = -1;
    r.savedVersion = in.ReadUInt32();
    // The version of a separate code file takes precedence, and from here on it decides the layout
    // too.
    r.fileVersion = codeVersion ? codeVersion : r.savedVersion;
    r.flags = MakeVIFlags(in.ReadUInt32()) & ~viIsChanging;
    r.flags2 = MakeVIFlags2(in.ReadUInt32());
    r.savedFlagsWord = in.ReadUInt32();
    // Keeps bits 1 to 3 only: 0x001F becomes 0x000E.
    r.savedOptions = in.ReadUInt16() & 0xE;
    r.windowKind = in.ReadUInt16() & 0xEFFF;
    r.windowFlags = in.ReadUInt16();
    r.hiddenButtons = in.ReadUInt16();
    r.instrState = in.ReadUInt32() & ~0x10000000u;
    r.execState = in.ReadUInt32();
    r.priority = in.ReadUInt16();
    r.kind = in.ReadUInt16();
    r.execSystem = in.ReadInt32();
    for (uint32_t& word : r.loadTriple) word = in.ReadUInt32();
    ReadRaw(in, &r.signatures[0]);

    const uint32_t version = r.fileVersion;
    // Moves forward only, since the difference is unsigned, so the fields below must be read in
    // the order of their offsets. After signature 0 the position is 68, and goTo(76) skips 8
    // bytes; if the menu setting isn't read, goTo(80) skips 12.
    const auto goTo = [&](size_t offset) { in.ReadBytes(nullptr, offset - buffer.Position()); };
    // True when the version is not older than the one that introduced the field.
    const auto has = [&](uint32_t since) { return !VersionShouldMutateToCurrent(version, since); };
    if (version >= 0x07004005 && !IsEarly(version, 0x08002024)) {
        goTo(76);
        r.menuSetting = in.ReadInt16();
    }
    if (version >= 0x07006069 && !IsEarly(version, 0x08002048)) {
        goTo(80);
        ReadRaw(in, &r.signatures[1]);
    } else {
        // Records without this signature get a fresh one, so reading the same old record twice
        // gives two different values.
        QXGuidGenerate(&r.signatures[1]);
    }
    if (has(0x10006101)) {
        goTo(120);
        ReadRaw(in, &r.signatures[3]);
    }
    if (has(0x14002265)) {
        goTo(136);
        // The signed byte is widened with its sign: 0xFF is read as -1 and becomes 0xFFFFFFFF.
        r.inlineSetting = static_cast<uint32_t>(in.ReadInt8());
    }
    if (has(0x15006015)) {
        goTo(140);
        r.savedWord = in.ReadInt32();
    }
    if (has(0x16004002)) {
        goTo(144);
        ReadRaw(in, &r.digest);
    }
    // One test serves for all reads above, so a record that is too short for its version is
    // refused here.
    if (MgErr err = in.Status()) return err;

    // Early versions had another number for one kind.
    const VIFlags2 oldKind = vi2OldKind;
    // The flag marks the old kind only in versions before 0x08002055. It has to be tested before
    // it is cleared below.
    if (version < 0x08002055 && r.flags2 & oldKind)
        r.kind = kUnsupportedVI;
    else if (r.kind == kSubSystemVI && IsEarly(version, 0x08002112))
        r.kind = kUnsupportedVI;
    if (version < 0x08002055) r.flags2 &= ~oldKind;
    *out = r;
    return kErrNone;
}

MgErr ApplySaveRecord(VirtualInstrument& vi, UHandle saved, uint32_t codeVersion) {
    if (!saved) return kErrBadArg;
    VISaveRecord record;
    // Reading and copying the handle come first, because they can fail; the VI's flags and state
    // are changed only after both have succeeded.
    if (MgErr err = ReadSaveRecord(*saved, static_cast<size_t>(DSGetHandleSize(saved)), codeVersion, &record))
        return err;
    VISettingsRecord& settings = vi.Settings();
    // The first record that was applied stays as the copy; later calls don't replace it.
    if (!settings.settingsResource)
        if (MgErr err = DSCopyHandle(settings.settingsResource.Var(), saved)) return err;

    vi.flags = record.flags;
    vi.flags2 = record.flags2;
    if (vi.GetKind() == kDialogVI) vi.flags2 |= vi2PartOfApplication;
    vi.savedFlagsWord = record.savedFlagsWord;
    vi.windowKind = record.windowKind;
    vi.windowFlags = record.windowFlags;
    vi.hiddenButtons = record.hiddenButtons;
    uint64_t state = record.instrState;
    const bool isSubroutine = bool(vi.flags & viSubroutine);
    if (isSubroutine && state & viDebugCapable) {
        DbgMsg(kDPrintf) << "Fixing instrState, remove viDebugCapable from subroutine VI";
        state &= ~viDebugCapable;
    }
    vi.SetInstrState(state);
    vi.SetExecState(record.execState);

    // The assignment below overwrites all saved settings, this one included. The old value is put
    // back so that SetInlineSetting starts from what the VI really had.
    const uint32_t inlineSetting = settings.inlineSetting;
    static_cast<VISavedSettings&>(settings) = record;
    settings.inlineSetting = inlineSetting;
    SetInlineSetting(vi, record.inlineSetting);
    // The priority selects a run queue, and a file may say anything.
    settings.priority = isSubroutine ? 5 : std::min<uint16_t>(record.priority, 4);
    if (isSubroutine) settings.execSystem = -1;
    return kErrNone;
}

SavedVersionPlace GetSavedVersion(int32_t resourceId, ResChain& file, uint32_t* version) {
    constexpr struct {
        uint32_t type, offset;
        SavedVersionPlace place;
    } kPlaces[] = {
        {kSaveRecord, 0, kInSaveRecord}, {kObjectSaveRecord, 0, kInSaveRecord}, {FourCC("QXIN"), 96, kInOldRecord}};
    for (const auto& p : kPlaces) {
        Resource* resource;
        // A resource that is absent or too short makes the search go on with the next place. The
        // old record needs at least 100 bytes, for 4 bytes at offset 96. If no place fits, the
        // caller's version is left as it was.
        if (file.Get(p.type, resourceId, &resource) || resource->DataSize() < p.offset + 4) continue;
        *version = GetSwappingEndianizer()->Get32(resource->DataPtr() + p.offset);
        return p.place;
    }
    return kNoSavedVersion;
}

VirtualInstrument* CreateVIOfKind(uint16_t kind, const LinkIdentity& identity, uint16_t requested, MgErr* err) {
    *err = kErrNone;
    if (kind >= kVITypes)
        DbgMsg(kDWarnInternal) << "Bad VI type(" << kind << ") in " << identity.GetDisplayString().c_str();
    // kAnyVI doesn't pass this test, so the kind in the file stands. A file with a dialog and a
    // request for kStandardVI gives a standard VI, while any other mismatch except the reverse
    // gives kErrBadArg.
    if (requested < kVITypes && requested != kind) {
        const bool canBeEither =
            (kind == kDialogVI && requested == kStandardVI) || (kind == kStandardVI && requested == kDialogVI);
        if (!canBeEither) {
            *err = kErrBadArg;
            return nullptr;
        }
        kind = requested;
    }
    VirtualInstrument* const vi = CreateVI(static_cast<int16_t>(kind), identity, err);
    if (!vi && !*err) *err = kErrVIKindNotSupported;  // the kind has no factory
    return vi;
}
