// Writing a resource file: its changes into a copy that takes its place, or all of it into a new image.
//
//     header | data area: unchanged resources in the order in which they lay, then the changed ones | map
//
// What did not change moves only towards the start, so that nothing is overwritten before it is read. Everything that
// may fail for want of memory or room on the disk comes before the first write.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "mgcore/Endianizer.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/qxresfile.h"

struct QXResFile::Placed {
    ResEntry* entry;
    uint32_t size;
    uint32_t offset;
    bool stays;  // the data keep their place
    bool wasLoaded;
};

static uint64_t StoredSpace(uint32_t size) {
    return 4 + (uint64_t{size} + 3) / 4 * 4;
}

MgErr QXResFile::UpdateLocked() {
    if (!(m_map.Attributes() & kResMapChanged) || !m_io->HasBytes()) return kErrNone;
    if (const MgErr err = m_io->GetFile() ? ReplaceLocked() : WriteLocked()) return err;
    m_map.Attributes() &= ~kResMapChanged;
    return kErrNone;
}

// Replaces the file by a complete new one, since others may be reading the old file, even from a mapping. After a
// failure the map describes the old file again.
MgErr QXResFile::ReplaceLocked() {
    struct Stored {
        uint32_t dataOffset, attributes;
    };
    FileReplacement replacement;
    if (const MgErr err = replacement.BeginWithCopy(FDescriptor(m_io->GetFile()), m_io->State())) return err;
    AutoDescriptor copy(fcntl(replacement.Descriptor(), F_DUPFD_CLOEXEC, 0));
    File file;
    if (!copy) return ErrnoToMgErr(-1);
    if (const MgErr err = FOpenDescriptor(copy, kOpenReadWrite, &file)) return err;
    copy.Release();
    auto io = std::make_unique<ResFileIO>(file, false);
    const ResHeader header = m_map.Header();
    std::vector<Stored> stored(m_map.Count());
    for (uint32_t i = 0; i < stored.size(); i++)
        stored[i] = {m_map.Entries()[i].dataOffset, m_map.Entries()[i].attributes};
    m_io.swap(io);
    MgErr err = TryMgErr([&] { return WriteLocked(); });
    if (!err) err = replacement.Finish();
    if (!err) {
        if (replacement.KeepsPlace())
            m_io.swap(io);
        else
            dup3(replacement.Descriptor(), FDescriptor(m_io->GetFile()), O_CLOEXEC);
        m_io->NoteState();
        return kErrNone;
    }
    m_io.swap(io);
    m_map.Header() = header;
    for (uint32_t i = 0; i < stored.size(); i++) {
        m_map.Entries()[i].dataOffset = stored[i].dataOffset;
        m_map.Entries()[i].attributes = stored[i].attributes;
    }
    return err;
}

// Finds a place for the data of every entry, in the order of these places.
MgErr QXResFile::PlaceLocked(std::vector<Placed>* places, uint32_t* dataSize) {
    places->reserve(m_map.Count());
    for (ResEntry *entry = m_map.Entries(), *end = entry + m_map.Count(); entry != end; ++entry)
        places->push_back({entry, 0, 0, false, entry->resource != 0});
    const auto changed = [](const Placed& place) { return place.entry->attributes & kResChanged; };
    std::stable_sort(places->begin(), places->end(), [&](const Placed& a, const Placed& b) {
        if (changed(a) || changed(b)) return !changed(a);
        return a.entry->dataOffset < b.entry->dataOffset;
    });

    uint64_t offset = 0;
    bool stays = m_map.Header().dataOffset == ResHeader::kSize;
    for (Placed& place : *places) {
        stays = stays && !changed(place) && place.entry->dataOffset == offset;
        if (place.wasLoaded && !stays) {
            place.size = LoadedLocked(place.entry)->DataSize();
        } else if (const MgErr err = StoredSizeLocked(place.entry, &place.size)) {
            return err;
        }
        place.stays = stays;
        place.offset = static_cast<uint32_t>(offset);
        offset += StoredSpace(place.size);
        if (offset + m_map.Size() + ResHeader::kSize >= ResHeader::kLimit)
            return kErrIO;  // the same error as for limits of the system
    }
    *dataSize = static_cast<uint32_t>(offset);
    return kErrNone;
}

MgErr QXResFile::WriteLocked() {
    ResHeader& header = m_map.Header();
    uint8_t headerBytes[ResHeader::kSize];
    std::vector<Placed> places;
    uint32_t dataSize = 0;
    if (m_map.Count())
        if (const MgErr err = PlaceLocked(&places, &dataSize)) return err;
    const uint32_t mapOffset = ResHeader::kSize + dataSize, mapSize = m_map.Count() ? m_map.Size() : 0;
    AutoDSPtr<> mapBytes(DSNewPtr(m_map.Size()));
    if (!mapBytes) return kErrNoMemory;

    // Data that would move towards the end are an exception: those of damaged files, and those behind a resource that
    // its owner has enlarged without saying so. Then everything is read before anything is written.
    const bool readFirst =
        header.dataOffset != ResHeader::kSize || std::any_of(places.begin(), places.end(), [](const Placed& place) {
            return !place.wasLoaded && place.entry->dataOffset < place.offset;
        });
    for (const Placed& place : places) {
        QXResource* resource = nullptr;
        if (!readFirst || place.stays) continue;
        if (const MgErr err = LoadLocked(place.entry, &resource)) return err;
    }
    if (const MgErr err = m_io->Reserve(mapOffset + mapSize)) return err;

    header.dataOffset = ResHeader::kSize;
    header.dataSize = std::max(header.dataSize, dataSize);
    for (const Placed& place : places)
        if (!place.stays)
            if (const MgErr err = WriteResourceLocked(place)) return err;
    header.dataSize = dataSize;
    header.mapOffset = mapOffset;
    m_map.Write(mapBytes.Get());
    if (const MgErr err = m_io->Write(mapOffset, mapBytes.Get(), mapSize)) return err;
    header.Write(headerBytes);
    if (const MgErr err = m_io->Write(0, headerBytes, sizeof headerBytes)) return err;
    if (const MgErr err = m_io->SetSize(mapOffset + mapSize)) return err;
    return m_io->Flush();
}

// Writes the size and the padding of a stored resource. The data belong behind the first 4 bytes.
static void PutFrame(uint8_t* to, uint32_t size) {
    std::memset(to + StoredSpace(size) - 4, 0, 4);
    GetSwappingEndianizer()->Copy32Out(&size, to);
}

// Data that weren't loaded are loaded only for this call. After a failure they stay loaded, since the file may have
// lost them.
MgErr QXResFile::WriteResourceLocked(const Placed& place) {
    QXResource* resource = nullptr;
    if (const MgErr err = LoadLocked(place.entry, &resource)) return err;
    const uint64_t offset = uint64_t{ResHeader::kSize} + place.offset, space = StoredSpace(place.size);
    uint8_t record[4096];
    if (space <= sizeof record) {
        PutFrame(record, place.size);
        if (place.size) std::memcpy(record + 4, resource->DataPtr(), place.size);
        if (const MgErr err = m_io->Write(offset, record, space)) return err;
    } else {
        std::memset(record, 0, 4);
        if (const MgErr err = m_io->Write(offset + space - 4, record, 4)) return err;  // writes the padding
        if (const MgErr err = m_io->Write(offset + 4, resource->DataPtr(), place.size)) return err;
        GetSwappingEndianizer()->Copy32Out(&place.size, record);
        if (const MgErr err = m_io->Write(offset, record, 4)) return err;
    }
    place.entry->dataOffset = place.offset;
    place.entry->attributes &= ~kResChanged;
    if (!place.wasLoaded) UnloadLocked(place.entry);
    return kErrNone;
}

MgErr QXResFile::BuildImageLocked(UHandle* image) {
    ResMap map;  // describes the image; the file's own map stays as it is
    if (const MgErr err = map.CopyFrom(m_map)) return err;
    const uint32_t count = m_map.Count();
    std::vector<uint32_t> sizes(count);
    uint64_t dataSize = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const ResEntry* entry = m_map.Entries() + i;
        if (QXResource* loaded = LoadedLocked(entry)) {
            sizes[i] = loaded->DataSize();
        } else if (const MgErr err = StoredSizeLocked(entry, &sizes[i])) {
            return err;
        }
        map.Entries()[i].dataOffset = static_cast<uint32_t>(dataSize);
        map.Entries()[i].attributes &= ~kResChanged;
        dataSize += StoredSpace(sizes[i]);
        if (dataSize + map.Size() + ResHeader::kSize >= ResHeader::kLimit) return kErrNoMemory;
    }
    map.Header().dataOffset = ResHeader::kSize;
    map.Header().dataSize = static_cast<uint32_t>(dataSize);
    map.Header().mapOffset = static_cast<uint32_t>(ResHeader::kSize + dataSize);

    AutoDSHandle<> made(DSNewHandle(ResHeader::kSize + dataSize + (count ? map.Size() : 0)));
    if (!made) return kErrNoMemory;
    map.Header().Write(*made);
    uint8_t* to = *made + ResHeader::kSize;
    for (uint32_t i = 0; i < count; ++i) {
        const ResEntry* entry = m_map.Entries() + i;
        PutFrame(to, sizes[i]);
        if (QXResource* loaded = LoadedLocked(entry)) {
            if (sizes[i]) std::memcpy(to + 4, loaded->DataPtr(), sizes[i]);
        } else if (const MgErr err =
                       m_io->Read(uint64_t{m_map.Header().dataOffset} + entry->dataOffset + 4, to + 4, sizes[i])) {
            return err;
        }
        to += StoredSpace(sizes[i]);
    }
    if (count) map.Write(to);
    *image = made.Release();
    return kErrNone;
}
