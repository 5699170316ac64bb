/*
 * Fetches a VI's title, description, help, print record and icon from its file when they are first
 * needed, and supplies the icon that panels and printed pages show. The results lie in the
 * settings of the master VI, and vi7IsDescribed marks them as read. A loader that has the file
 * open calls LoadVIDescriptiveResources; others come through LoadVIDescription, which locates the
 * file itself and sets the mark even after an error.
 */
#include "panel/VIDescription.h"

#include <cstring>

#include "QXManager/Images.h"
#include "archives/ArchiveReading.h"
#include "heapobjs/OHExtension.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Toolbar.h"
#include "panel/VIPrinting.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "saveload/VIFileInfo.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"

std::string NameForUsers(const VirtualInstrument& vi) {
    const bool isElsewhere = vi.flags7 & vi7ShowsRemoteVI || vi.flags3 & vi3IsDebuggedElsewhere;
    return isElsewhere && vi.GetTitle() ? PStrToStdString(vi.GetTitle()) : GetVIDisplayName(&vi);
}

MgErr LoadVIDescriptiveResources(VirtualInstrument& vi, RFReader& file, int32_t id) {
    VirtualInstrument& master = *vi.GetMasterVI();
    if (master.flags7 & vi7IsDescribed) return kErrNone;
    VISettingsRecord& its = master.Settings();
    // A print record that is there already stays, since it may hold changed settings.
    if (!GetPrintRecord(master)) SetPrintRecord(master, LoadPrintInfo(file, id, its.savedVersion));
    uint8_t title[256];
    bool hasHelp = false;
    AutoPath helpPath;
    VIDocumentation out;
    out.title = title;
    out.description = its.description.Var();
    out.helpPath = helpPath.Var();
    out.helpTag = its.helpTag.Var();
    out.helpText = its.helpDocument.Var();
    out.helpFlag = &hasHelp;
    if (const MgErr err = ReadVIDocumentation(file.GetRefNum(), out)) return err;
    its.helpFlagA = EntryHasHelpFlag(file.GetRefNum(), id);
    its.helpFlagB = hasHelp;
    if (FIsAPath(helpPath))
        if (const MgErr err = SetHelpPath(master, helpPath)) return err;
    master.flags7 |= vi7IsDescribed;
    ILoadImage(file, kIconFamily, id, &its.icon, false);
    // Only VIs without a title get the one from the file, so a title set earlier survives.
    for (VirtualInstrument* one = &master; title[0] && one; one = one->NextClone())  // clones may exist already
        if (const MgErr err = one->GetTitle() ? MgErr{kErrNone} : one->SetTitle(title)) return err;
    return kErrNone;
}

int32_t GetDefaultVIIcon() {
    constexpr size_t kRows = 32, kRowBytes = 4;
    constexpr int32_t kTag = 128;  // marks this icon: another image may have got its number since
    static int32_t icon;
    // The number alone doesn't prove that the image is still this one, so its tag is compared too;
    // otherwise the icon is made anew.
    if (IIsImageInUse(icon) && IGetImageTag(icon) == kTag) return icon;
    UHandle bits = DSNewHClr(kRows * kRowBytes);
    if (!bits) return 0;
    uint8_t* const rows = *bits;
    for (size_t i = 0; i < kRows; i++) {
        // One bit per pixel, 32 to a row: 0x80 in byte 0 sets the leftmost pixel and 1 in byte 3
        // the rightmost. Rows 0 and 31 are filled afterwards, which closes the frame.
        rows[i * kRowBytes] = 0x80;
        rows[i * kRowBytes + 3] = 1;
    }
    std::memset(rows, 0xFF, kRowBytes);
    std::memset(rows + (kRows - 1) * kRowBytes, 0xFF, kRowBytes);
    // The bits are disposed of here only if no image could be made from them.
    if (ICreateDataImage(kIcon1, bits, &icon)) DSDisposeHandle(bits);
    if (icon) ISetImageTag(icon, kTag);
    return icon;
}

void LoadVIDescription(VirtualInstrument& vi) {
    VirtualInstrument& master = *vi.GetMasterVI();
    // A VI without a path has no file to read, and stays unmarked so that it can be described once
    // it has one.
    if (master.flags7 & vi7IsDescribed || !FIsAPath(master.Identity().GetPath())) return;
    const VIHold hold(master);  // opening files lets events be handled
    const LoadStateScope load(master.Identity(), kLoadQuietly | kLoadSearchesNot);
    LinkIdentity found = master.Identity();
    LoadInstrumentSource* source = nullptr;
    MgErr err = LocateVISource(&found, kAnyVIFile, load.Get(), &source);
    if (!err) err = LoadVIDescriptiveResources(master, source->GetReader(), 0);
    ReleaseLoadSource(&source);
    if (err) DbgMsg(kDPrintf) << "The description of " << master.Identity() << " cannot be read: " << err;
    master.flags7 |= vi7IsDescribed;  // don't try again
}

int32_t GetVIIcon(VirtualInstrument& vi) {
    LoadVIDescription(vi);
    const int32_t icon = vi.Settings().icon;
    return icon ? icon : GetDefaultVIIcon();
}

void DrawIconPane(ObjectHeap* heap, const Rect& pane, const Rect& icon) {
    DrawToolbarGround(pane);
    constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
    VirtualInstrument* const vi = HeapGetVI(heap);
    const int32_t image = vi ? GetVIIcon(*vi) : 0;
    if (image) IDraw(image, nullptr, &icon, kBlackOnWhite, kBlackOnWhite);
}
