// The palettes of VI archives: which files they show, one for VIs and one for controls. A palette is a square grid of
// slots in one resource, and the names of what they show in another one.
#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"

namespace {

// The two file types that have palettes, and the two resource types that make up one palette: its
// grid of slots and the names for them.
constexpr uint32_t kViType = FourCC("QXIN"), kControlType = FourCC("QXCC"), kSlots = FourCC("PLM2"),
                   kNames = FourCC("CPST");
// Ids of the palettes' resources. They are negative, while a slot holds an entry's id from 1 to
// 65535, so the two can't meet.
constexpr int32_t kViPalette = -1, kControlPalette = -2;
// Marks a slot that shows a file of the archive itself. With all bits set it reads the same in
// either byte order.
constexpr uint32_t kShowsEntry = UINT32_MAX;

// 0 u16 id, 0 for a free slot | 3 kind | 4 u32 | 8 a short string, with a zero byte behind it where its size is odd
struct Slot {
    std::string head = std::string(8, '\0');
    std::string text;  // with its length, as name
    std::string name = std::string(1, '\0');

    // High byte first, whatever the machine: the bytes 1 and 2 give 258. The casts keep bytes
    // above 127 from being taken as negative.
    uint16_t Id() const {
        return static_cast<uint16_t>(static_cast<uint8_t>(head[0]) << 8 | static_cast<uint8_t>(head[1]));
    }
    // Keeps the lower 16 bits, so ids must be in range before; AddPALMEntry sees to that.
    void SetId(int32_t id) {
        head[0] = static_cast<char>(id >> 8);
        head[1] = static_cast<char>(id);
    }
    bool ShowsEntry() const { return GetSwappingEndianizer()->Get32(head.data() + 4) == kShowsEntry; }
};

// Keeps the length byte in front. Names compared in this form have to match in length and in each
// byte, so case counts.
std::string Named(ConstPStr name) {
    return {reinterpret_cast<const char*>(name), 1 + size_t{*name}};
}
// High byte first, as Palette::Word reads it. Bits above the lower 16 are lost.
void Append16(std::string* bytes, size_t value) {
    *bytes += static_cast<char>(value >> 8);
    *bytes += static_cast<char>(value);
}
// Changes the handle that the resource file gave out, and RChanged makes the file write it.
// Without that the change would be forgotten.
MgErr Store(UHandle resource, const std::string& bytes) {
    if (DSSetHandleSize(resource, bytes.size())) return kErrNoMemory;
    std::memcpy(*resource, bytes.data(), bytes.size());
    return RChanged(resource);
}

// Reads both resources at once and joins them into slots, one name for each slot in order. Users
// look at error before anything else, change the slots in memory and call Write; nothing is stored
// before that. The handles belong to the archive and are not freed here.
class Palette {
public:
    Palette(uint32_t archive, int32_t id) {
        error = RGet(archive, kSlots, id, &m_slotData);
        if (!error) error = RGet(archive, kNames, id, &m_nameData);
        if (error)
            DbgMsg(kDPrintf) << "Failed to get the string list";
        else
            error = Read();
    }
    // A free slot has the empty name, so searching for an empty name finds one. The pointer holds
    // until slots are added or removed.
    Slot* Find(ConstPStr name) {
        for (Slot& slot : slots)
            if (slot.name == Named(name)) return &slot;
        return nullptr;
    }
    MgErr Write() {
        std::string grid, names(4, '\0');
        Append16(&grid, m_width);
        Append16(&grid, slots.size());
        for (const Slot& slot : slots) {
            grid += slot.head + slot.text;
            // Keeps the next slot on an even offset. The text for a VI is 1 + 8 = 9 bytes, so it
            // gets one zero byte and the slot takes 8 + 10 = 18.
            if (slot.text.size() % 2) grid += '\0';
            names += slot.name;
        }
        const uint32_t count = static_cast<uint32_t>(slots.size());
        GetSwappingEndianizer()->Copy32Out(&count, names.data());
        const MgErr err = Store(m_slotData, grid);
        return err ? err : Store(m_nameData, names);
    }
    // As long as the grid is small it has a column to spare.
    Slot* Add() {
        // The count is stored in 16 bits and read back with a sign, so more than 32767 slots would
        // come back as none.
        if (slots.size() >= INT16_MAX) return nullptr;
        // From an empty palette the first five slots give widths 1 to 5. The width then stays 5 up
        // to 25 slots, and the 26th makes it 6, as 5 * 5 no longer suffices.
        if (m_width <= 4 && m_width >= slots.size()) m_width++;
        slots.emplace_back();
        while (m_width * m_width < slots.size()) m_width++;
        return &slots.back();
    }

    MgErr error;
    std::vector<Slot> slots;

private:
    MgErr Read() {
        const char* at = reinterpret_cast<const char*>(*m_slotData);
        const char* const end = at + DSGetHandleSize(m_slotData);
        // Width and count take four bytes. Those of a new palette are zero, which reads as a grid
        // without slots.
        if (end - at < 4) return kErrGeneric;
        m_width = static_cast<size_t>(std::max<int>(Word(at), 0));
        const int count = Word(at + 2);
        at += 4;
        for (int i = 0; i < count; i++) {
            // Eight bytes of head and the length byte must be there before the length can be read.
            if (end - at < 9) return kErrGeneric;
            const int size = 1 + static_cast<uint8_t>(at[8]), padded = size + size % 2;
            if (end - at < 8 + size) return kErrGeneric;
            Slot& slot = slots.emplace_back();
            slot.head.assign(at, 8);
            slot.text.assign(at + 8, static_cast<size_t>(size));
            // The zero byte behind the last text may be missing, so the step never goes beyond the
            // end.
            at += std::min<int64_t>(8 + padded, end - at);
        }
        // The names that are there count, whatever their number in front says.
        at = reinterpret_cast<const char*>(*m_nameData);
        const char* const namesEnd = at + DSGetHandleSize(m_nameData);
        at += std::min<int64_t>(4, namesEnd - at);
        for (Slot& slot : slots) {
            const int size = at < namesEnd ? 1 + static_cast<uint8_t>(*at) : 0;
            // When names run out or one is cut off, the remaining slots keep the empty name, and
            // the palette still counts as read.
            if (!size || namesEnd - at < size) break;
            slot.name.assign(at, static_cast<size_t>(size));
            at += size;
        }
        return kErrNone;
    }
    // With a sign: two bytes of 255 give -1. Read takes a negative width as 0 and a negative count
    // as no slots.
    static int16_t Word(const char* at) {
        return static_cast<int16_t>(static_cast<uint8_t>(at[0]) << 8 | static_cast<uint8_t>(at[1]));
    }

    UHandle m_slotData = nullptr, m_nameData = nullptr;
    size_t m_width = 0;
};

// Picks the palette for a type. For other types id is set too, but the error tells callers not to
// use it.
MgErr PaletteOf(uint32_t type, const char* caller, int32_t* id) {
    *id = type == kControlType ? kControlPalette : kViPalette;
    if (type == kControlType || type == kViType) return kErrNone;
    DbgMsg(kDWarn) << "invalid fileType: " << type << " passed to " << caller;
    return kErrBadArg;
}

MgErr TakeOff(uint32_t archive, int32_t id, ConstPStr name) {
    Palette palette(archive, id);
    // An archive without this palette has nothing to take off, so that is a success.
    if (palette.error) return palette.error == kErrNotInFile ? MgErr{kErrNone} : palette.error;
    for (Slot& slot : palette.slots)
        if (slot.ShowsEntry() && slot.name == Named(name)) {
            // The slot is freed but stays, so that those behind it keep their places in the grid.
            // Free slots at the end are then dropped: with the ids 5, 0, 7, taking off 7 leaves
            // just 5.
            slot.SetId(0);
            slot.head.replace(4, 4, 4, '\0');
            slot.name.assign(1, '\0');
        }
    while (!palette.slots.empty() && !palette.slots.back().Id()) palette.slots.pop_back();
    return palette.Write();
}

// What editors show for a palette is the engine's own.
MgErr AddIcon(uint32_t archive, int32_t palette, ConstPStr name) {
    constexpr int32_t kViIcon = 6001, kControlIcon = 6002;
    RFReader engine(MGApp() ? MGApp()->GetAppResFile() : 0);
    RFReadWrite out(archive);
    for (const uint32_t type : {FourCC("ICON"), FourCC("icl8")}) {
        const uint8_t* bytes = nullptr;
        uint32_t size = 0;
        // An icon that the engine can't provide is left out; the palette works without it.
        if (engine.GetPtr(type, palette == kViPalette ? kViIcon : kControlIcon, &bytes, &size)) continue;
        if (const MgErr err = out.AddFromPtr(bytes, size, type, palette, name)) return err;
    }
    return kErrNone;
}

}  // namespace

MgErr CreateArchivePalettes(uint32_t archive) {
    for (const int32_t id : {kControlPalette, kViPalette}) {
        const auto name = reinterpret_cast<ConstPStr>(id == kViPalette ? "\13paletteMenu" : "\7ctlMenu");
        for (const uint32_t type : {kSlots, kNames}) {
            // Four zero bytes are a whole empty resource in both cases: width and count for the
            // slots, the count for the names.
            UHandle empty = DSNewHClr(4);
            if (!empty) return kErrNoMemory;
            if (const MgErr err = RAdd(empty, archive, type, id, name)) return err;
        }
        if (const MgErr err = AddIcon(archive, id, name)) return err;
    }
    return kErrNone;
}

MgErr ExistsPALMEntry(uint32_t archive, ConstPStr name, uint32_t type, int32_t* exists) try {
    if (!exists) {
        DbgMsg(kDWarn) << "null return pointer rexists passed into ExistsPALMEntry!";
        return kErrBadArg;
    }
    const ArchiveLock lock;
    int32_t id;
    *exists = 0;
    // exists is 0 by now, so callers that ignore the error see the file as not shown.
    if (const MgErr err = PaletteOf(type, "ExistsPALMEntry", &id)) return err;
    Palette palette(archive, id);
    if (!palette.error) *exists = palette.Find(name) != nullptr;
    return palette.error;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr AddPALMEntry(uint32_t archive, int32_t entry, uint32_t type, ConstPStr name) try {
    // The id has to fit the slot's 16 bits, and 0 would mark the slot as free.
    if (entry <= 0 || entry > UINT16_MAX) return kErrBadArg;
    const ArchiveLock lock;
    const bool isVi = type == kViType;
    Palette palette(archive, isVi ? kViPalette : kControlPalette);
    if (palette.error) return palette.error;
    // The first free slot is used again before the grid grows. Nobody looks whether the name is
    // there already; RenameArchiveEntry asks ExistsPALMEntry first.
    const auto unused =
        std::find_if(palette.slots.begin(), palette.slots.end(), [](const Slot& slot) { return !slot.Id(); });
    Slot* const slot = unused == palette.slots.end() ? palette.Add() : &*unused;
    if (!slot) return kErrResCannotAdd;
    // The length 3 is needed because a zero byte would end the string. Three zeros, the kind and
    // four bytes of 255 make the head's eight; the last four are kShowsEntry. SetId then fills the
    // first two: a VI with id 258 gets 1, 2, 0, 5, 255, 255, 255, 255.
    slot->head = std::string("\0\0\0", 3) + (isVi ? '\5' : '\1') + "\xff\xff\xff\xff";
    slot->SetId(entry);
    slot->text = isVi ? "\10InstrUse" : "\6DDOUse";
    slot->name = Named(name);
    return palette.Write();
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr RenamePALMEntry(uint32_t archive, uint32_t type, ConstPStr oldName, ConstPStr newName) try {
    const ArchiveLock lock;
    int32_t id;
    if (const MgErr err = PaletteOf(type, "RenamePALMEntry", &id)) return err;
    Palette palette(archive, id);
    if (palette.error) return palette.error;
    Slot* const slot = palette.Find(oldName);
    // An empty old name would match a free slot and give it a name without an entry.
    if (!slot || !*oldName) return kErrBadArg;
    slot->name = Named(newName);
    return palette.Write();
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr RmvPALMEntry(uint32_t archive, ConstPStr name) try {
    const ArchiveLock lock;
    // The type isn't known here, so both palettes are searched. An error on the first one leaves
    // the second untouched.
    const MgErr err = TakeOff(archive, kControlPalette, name);
    return err ? err : TakeOff(archive, kViPalette, name);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
