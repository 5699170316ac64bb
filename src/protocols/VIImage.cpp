/*
 * Packs a VI that is served into one message for a viewer's panel, and loads a VI from the bytes
 * of a file in memory. FPServerBuildVIImage has Describe collect the facts about the VI and Build
 * put them together with the file and a row of blocks, each behind its size. One of the blocks
 * holds the present values from FPMakeOperateData. Steps that throw run inside TryMgErr, and a
 * failure while building is also reported to the viewer.
 */
#include "protocols/VIImage.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/QXTarget.h"
#include "data/PanelBytes.h"
#include "debugger/VIDebugger.h"
#include "execsys/DataSpace.h"
#include "linker/FileLocator.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panelmenus/MenuFiles.h"
#include "panelmenus/MenuTrees.h"
#include "panelmenus/RunTimeMenus.h"
#include "protocols/PanelConnection.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteVI.h"
#include "protocols/ServedVIs.h"
#include "saveload/VIFromMemory.h"
#include "tdcore/TDUtilityCompare.h"
#include "vi/Clones.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"
#include "windows/PostWork.h"

namespace {

constexpr uint32_t kThisPlatform = FourCC("ux64");

// Numbers in the packet go through here, so they share one byte order. The place needn't be
// aligned: Build writes behind blocks of any length.
void Put32(uint32_t number, uint8_t* at) {
    GetSwappingEndianizer()->Copy32Out(&number, at);
}

// True if the control's present value equals its default value.
bool HasSavedValue(const FPDCOData& control) {
    return !CompareDataTDR(control.Type(), control.operate.data, control.defaultValue.data, 0, 0);
}
// Decides whether values have to be sent at all; one differing control is enough. Indexes without
// a record are skipped.
bool HasOwnValues(const VirtualInstrument& vi) {
    const FPDCODataInterface& values = vi.FPData();
    for (int32_t i = 0; i < values.GetCount(); i++)
        if (const FPDCOData* const control = values.GetDCORecord(i); control && !HasSavedValue(*control)) return true;
    return false;
}

// Reads the VI's own file. A file on the disk is read right into its place; a VI in an archive or an application is
// flattened first.
class FileOfVI {
public:
    // A constructor can't return an error, so it is kept in the member error, which has to be
    // checked before Size and ReadInto are used.
    explicit FileOfVI(const VirtualInstrument& vi) {
        // A clone is sent with the file of its master.
        const PathRef path = RealPath(vi.GetMasterVI()->Identity());
        uint64_t size = 0;
        // With this argument is_regular_file doesn't throw. A path that can't be examined counts
        // as no file, and the VI is flattened.
        std::error_code unknown;
        if (std::filesystem::is_regular_file(path.ToString(PathRefFormatUnix()), unknown) &&
            !FMOpen(&m_file, AutoPath(path), kOpenReadOnly, kDenyWriteOnly)) {
            // The file stays open until the destructor and others are kept from writing, so that
            // the size found here still fits in ReadInto.
            error = FGetEOF64(m_file, &size);
            m_size = size;
            return;
        }
        error = FlattenVIForTarget(vi, kThisPlatform, m_bytes.Var());
        m_size = m_bytes ? static_cast<size_t>(DSGetHandleSize(m_bytes.Get())) : 0;
    }
    ~FileOfVI() {
        if (m_file) FMClose(m_file);
    }
    FileOfVI(const FileOfVI&) = delete;
    FileOfVI& operator=(const FileOfVI&) = delete;

    size_t Size() const { return m_size; }
    // The caller provides Size() bytes at the given place.
    MgErr ReadInto(uint8_t* to) {
        if (!m_file) {
            std::memcpy(to, *m_bytes, m_size);
            return kErrNone;
        }
        size_t got = 0;
        return ReadFromFile(m_file, to, m_size, &got);
    }
    MgErr error = kErrNone;

private:
    File m_file = nullptr;
    AutoDSHandle<> m_bytes;
    size_t m_size = 0;
};

std::string BytesOf(const AutoDSHandle<>& handle) {
    return handle ? std::string(reinterpret_cast<const char*>(*handle.Get()), size_t(DSGetHandleSize(handle.Get())))
                  : std::string();
}
// The first call, without a buffer, just tells the size; the second one writes.
std::string Flat(Path path) {
    std::string bytes(static_cast<size_t>(FFlattenPath(path, nullptr)), '\0');
    FFlattenPath(path, reinterpret_cast<uint8_t*>(bytes.data()));
    return bytes;
}
// Adds two blocks: the VI's present menu bar in the format of files, and the one with which its runs begin, also with
// its size.
void AddMenus(VirtualInstrument& vi, std::vector<std::string>* blocks) {
    const BaseMenu* const bar = GetVIRunTimeMenu(&vi);
    const ProgramMenu ofRuns = GetMenuOfRuns(&vi);
    // Four bytes for the format, and for the second block four more for the size: 100 bytes of
    // items make a block of 108.
    uint8_t head[8];
    Put32(kMenuFormat, head);
    // Both blocks are added even if they stay empty, because blocks are known by their position
    // and those behind would move up.
    blocks->resize(blocks->size() + 2);
    if (bar) blocks->end()[-2] = std::string(head, head + 4) + FlattenRTMenuData(NewRTMenuDataFromMenu(bar, true));
    if (ofRuns.empty()) return;
    const std::string items = FlattenRTMenuData(ofRuns);
    Put32(static_cast<uint32_t>(items.size()), head + 4);
    blocks->end()[-1] = std::string(head, head + 8) + items;
}

// Makes all blocks that follow the VI's file.
std::vector<std::string> BlocksOf(VirtualInstrument& vi, bool isDebugging, const std::string& values) {
    std::vector<std::string> blocks(2);  // empty: the file contains the code
    if (isDebugging) {
        const Path path = vi.Identity().GetPath();
        blocks.push_back(Flat(path));
        blocks.push_back(Flat(AutoPath(RealPath(vi.Identity()))));
    }
    blocks.push_back(values);
    blocks.emplace_back();
    AddMenus(vi, &blocks);
    if (isDebugging) {
        const FPBytes numbers = FlatCloneNumbers(vi);
        blocks.emplace_back(numbers.begin(), numbers.end());
    }
    return blocks;
}

// Needs a VI with a data space, which FPServerBuildVIImage checks before. The qualified name and
// the key are left for the caller to fill in.
FPVIImageInfo Describe(VirtualInstrument& vi, bool isDebugging) {
    const DSHeader& program = *vi.Execution().DataBlock()->Header();
    FPVIImageInfo info;
    info.isInstance = vi.IsClone();
    info.flags = GetVIStateBits(vi);
    info.windowKind = vi.windowKind & 15u;
    // Whoever debugs gets the VI's name. Others get the title of its window, or the display string
    // if there is no title.
    const ConstPStr title = isDebugging ? nullptr : vi.GetTitle();
    info.name = title         ? PStrToStdString(title)
                : isDebugging ? vi.Identity().GetName()
                              : vi.Identity().GetDisplayString();
    info.version = vi.Settings().savedVersion;
    info.savedInfo = static_cast<uint32_t>(vi.Settings().savedWord);
    info.kind = vi.GetKind();
    info.priority = program.basePriority;
    info.panelByte = program.panelFollowsCalls;
    info.hasValues = HasOwnValues(vi);
    // Without a debugger for this VI the word keeps its initial value. For a host the caller
    // replaces it.
    if (const std::shared_ptr<VIDebugger> debugger = isDebugging ? GetVIDebugger(&vi) : nullptr)
        info.dataSpaceWord = debugger->Id();
    return info;
}

// Writes the info, the size and bytes of the file, and each block behind its size, after room for
// the header, which isn't filled in here. The packet is set at the very end, so an error leaves it
// as it was.
MgErr Build(VirtualInstrument& vi, bool isDebugging, FPVIImageInfo info, AutoDSHandle<>* packet) {
    // The viewer would show the values at wrong controls.
    if (CheckFileOf(vi) == kErrFileHasChanged) return kErrFileHasChanged;
    FileOfVI file(vi);
    if (file.error) return file.error;
    AutoDSHandle<> values;
    if (const MgErr err = FPMakeOperateData(vi, &values)) return err;
    // The blocks must be complete before the handle is made, as their sizes decide its size.
    const std::vector<std::string> blocks = BlocksOf(vi, isDebugging, BytesOf(values));
    // Each block costs four bytes more than its contents. A file of 1000 bytes and six empty
    // blocks take 4 + 1000 + 24 = 1028 bytes besides header and info.
    size_t size = kFPHeaderSize + FPVIImageInfo::kSize + 4 + file.Size();
    for (const std::string& one : blocks) size += 4 + one.size();
    // Checked before the handle is made, and it also keeps each single size within the 32 bits
    // that Put32 writes.
    if (size > INT32_MAX) return kErrNoMemory;  // no message can be larger
    AutoDSHandle<> made(DSNewHandle(size));
    if (!made) return kErrNoMemory;
    uint8_t* at = *made.Get() + kFPHeaderSize;
    info.Write(at);
    at += FPVIImageInfo::kSize;
    Put32(static_cast<uint32_t>(file.Size()), at);
    // Reads the file right into the packet, so that a large one isn't held in memory twice.
    if (const MgErr err = file.ReadInto(at + 4)) return err;
    at += 4 + file.Size();
    for (const std::string& one : blocks) {
        Put32(static_cast<uint32_t>(one.size()), at);
        std::memcpy(at + 4, one.data(), one.size());
        at += 4 + one.size();
    }
    *packet = std::move(made);
    return kErrNone;
}

}  // namespace

// Empty for a VI that isn't reentrant. Errors are thrown, so callers need a TryMgErr around it, as
// FPServerBuildVIImage has.
FPBytes FlatCloneNumbers(VirtualInstrument& vi) {
    if (!vi.IsReentrant()) return {};
    constexpr size_t kRoom = 1024;
    HandleOutputBuf out(kRoom);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    if (const MgErr err = vi.GetMasterVI()->GetCloneNumbers().Write(writer)) ThrowMgErr(err, "clone numbers");
    // The temporary AutoDSHandle takes over the released handle and frees it once the bytes are
    // copied.
    const std::string bytes = BytesOf(AutoDSHandle<>(out.ReleaseHandle(true)));
    return {bytes.begin(), bytes.end()};
}

// Returns null just with an error set: a loader that gives neither a VI nor an error is reported
// as kErrGeneric.
VirtualInstrument* LoadVIFromMemImage(const FPBlock& file, const LinkIdentity& identity, uint64_t flags, MgErr* err) {
    const uint32_t count = file.size;
    // The loader is given the size in front of the bytes: a file of 1000 bytes makes a handle of
    // 1004. The size is copied as it is in memory, not through Put32. The handle is freed on
    // return.
    const AutoDSHandle<> bytes(DSNewHandle(sizeof count + count));
    *err = bytes ? kErrNone : kErrNoMemory;
    if (!bytes) return nullptr;
    std::memcpy(*bytes, &count, sizeof count);
    std::memcpy(*bytes + sizeof count, file.bytes, count);
    VirtualInstrument* const vi = ExtractAndLoadVIFromHandle(err, identity, bytes.Get(), flags);
    if (!vi && !*err) *err = kErrGeneric;
    return vi;
}

// Writes the number of controls, and then for each its index, the size of its data and the data.
// When all values are the saved ones and alsoSaved is false, it succeeds with an empty packet, so
// callers must expect a null handle.
MgErr FPMakeOperateData(const VirtualInstrument& vi, AutoDSHandle<>* packet, bool alsoSaved) {
    constexpr uint32_t kForTransfer = 0x2000;
    constexpr size_t kRoom = 4096;
    packet->Reset();
    if (!alsoSaved && !HasOwnValues(vi)) return kErrNone;
    const FPDCODataInterface& values = vi.FPData();
    HandleOutputBuf out(kRoom);
    std::vector<size_t> ends;
    MgErr err = kErrNone;
    const auto put = [&](int32_t number) {
        // If there is no room, err is set and nothing is written; the loop ends by it.
        if (uint8_t* const room = out.Reserve(4, &err)) Put32(static_cast<uint32_t>(number), room);
    };
    put(values.GetCount());
    for (int32_t i = 0; i < values.GetCount() && !err; i++) {
        put(i);
        // Holds the place of the size, which isn't known until the data is written.
        put(0);
        // An index without a control still gets its record, with size 0, so that the count at the
        // beginning stays right.
        if (const FPDCOData* const control = values.GetDCORecord(i); control && !err) {
            RTTransferDataWriter writer(&out, kForTransfer, nullptr, control->operate.data);
            control->Type().WriteData(writer, control->operate.data, 1, &err);
            if (!err) err = writer.Status();
        }
        ends.push_back(out.Count());
    }
    if (err) return err;
    AutoDSHandle<> made(out.ReleaseHandle(true));
    if (!made) return kErrNoMemory;
    // Now the sizes are filled in. The first record begins behind the count, at 4. If it ends at
    // 32, its size is 32 - 4 - 8 = 20, written at 8, and the next record begins at 32.
    size_t begin = 4;
    for (const size_t end : ends) {
        Put32(static_cast<uint32_t>(end - begin - 8), *made.Get() + begin + 4);
        begin = end;
    }
    *packet = std::move(made);
    return kErrNone;
}

// Opens the panel of a library's entry point that is called for the first time, for whoever debugs the library. The
// host may close the library before the event comes.
static void ShowEntryPoint(VirtualInstrument& vi) {
    const DataSpace* const space = vi.Execution().DataBlock();
    if (!space || space->Header()->tracksPanelTransfer) return;  // the panel is open
    // Takes the number of the context and not a pointer, as the context may be gone by then and is
    // looked up again.
    PostWork([entry = &vi, number = ContextOfVI(&vi)] {
        const QXContext* const context = QXContext::Find(number);
        if (!context || !GetContextConfig(number)->debugServerOpensEntryPoints) return;
        // The pointer is just compared until it is found among the entry points, since the VI may
        // have been deleted meanwhile.
        const std::vector<const VirtualInstrument*>& all = context->Parts().entryPoints;
        if (std::find(all.begin(), all.end(), entry) != all.end()) OpenFrontPanelHeld(entry, true);
    });
}

// Gives a complete packet or none. Except for a null VI, which returns at once, a failure is also
// posted to the connection under the qualified name, so that the viewer doesn't wait for the
// panel.
MgErr FPServerBuildVIImage(FPServerConnection& connection, VirtualInstrument* vi, const std::string& qualifiedName,
                           uint32_t viKey, AutoDSHandle<>* packet) {
    if (!vi) return kErrBadArg;
    if (connection.isDebugging) ShowEntryPoint(*vi);
    // Describe reads the header of the data space, so a VI without one has to be refused here.
    MgErr err = vi->Execution().DataBlock() ? MgErr{kErrNone} : kErrNotByPrograms;
    if (!err) {
        // Errors come in two ways: Build returns its own through err, while those thrown on the
        // way arrive in failed and replace it.
        const MgErr failed = TryMgErr([&] {
            FPVIImageInfo info = Describe(*vi, connection.isDebugging);
            info.qualifiedName = qualifiedName;
            info.viKey = viKey;
            // For a host this word is the result of ShareVI, whatever Describe has put there.
            if (connection.isOfHost) info.dataSpaceWord = ShareVI(*vi, connection.Channel());
            err = Build(*vi, connection.isDebugging, info, packet);
        });
        if (failed) err = failed;
    }
    if (!err) return kErrNone;
    DbgMsg(kDWarnInternal) << "the panel of " << DbgStringVI(vi).c_str() << " can't be sent: " << err;
    packet->Reset();
    // The viewer learns of kErrNoMemory as such, and of any other error as kErrPanelNotOpened. The
    // caller gets the real one.
    connection.PostMessage(kFPDownloadVIFailed, 0, std::make_shared<FPName>(qualifiedName), 0,
                           err == kErrNoMemory ? err : kErrPanelNotOpened);
    return err;
}
