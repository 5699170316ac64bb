/*
 * Keeps named variants in a list and converts them to and from their saved form. Set is the one
 * place that adds tags, and it looks for the name first, so names stay unique; ReadTag goes
 * through it as well. Values are owned by their tags, and callers' variants are copied. A value
 * that can't be decoded need not spoil the rest: if its size was saved, the tag is kept with a
 * void value and the error in readErr.
 */
#include "vi/TagDataTable.h"

#include <algorithm>
#include <utility>

#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

const TagDataTable::Tag* TagDataTable::Find(const std::string& name) const {
    // The pointer that results is good only until the next tag is added or deleted, as the vector
    // may move its elements.
    const auto found = std::find_if(m_tags.begin(), m_tags.end(), [&](const Tag& tag) { return tag.name == name; });
    return found == m_tags.end() ? nullptr : &*found;
}

MgErr TagDataTable::Set(const std::string& name, const QxVariant& value, const uint32_t* attribute,
                        QxVariant* previous) {
    return TryMgErr([&]() -> MgErr {
        // Copied before anything changes, so a lack of memory leaves the old tag intact, and the
        // value passed in may even be the tag's own.
        auto copy = std::make_unique<QxVariant>(value);
        Tag* const old = const_cast<Tag*>(Find(name));
        // Done before the replacement: if the old value can't be handed over, the tag keeps it.
        // For a new tag, previous becomes void.
        if (previous)
            if (const MgErr err = old ? previous->Copy(old->value.get()) : previous->SetToVoid()) return err;
        if (old) {
            old->value = std::move(copy);
            old->readErr = kErrNone;
            if (attribute) old->attribute = *attribute;
        } else {
            m_tags.push_back({name, attribute ? *attribute : 0, std::move(copy)});
        }
        return kErrNone;
    });
}

bool TagDataTable::SetAttribute(const std::string& name, uint32_t attribute) {
    Tag* const tag = const_cast<Tag*>(Find(name));
    if (tag) tag->attribute = attribute;
    return tag;
}

bool TagDataTable::Delete(const std::string& name) {
    return std::erase_if(m_tags, [&](const Tag& tag) { return tag.name == name; });
}

// Big-endian: i32 tags | for each: name, i32 size of its value, the flattened variant. Before version 15 without the
// size.
constexpr uint32_t kFirstWithSize = 0x15002111;

MgErr TagDataTable::ReadTag(QXDataReader& reader) {
    constexpr uint32_t kIsSaved = 1;  // tags in files always have this attribute
    return TryMgErr([&]() -> MgErr {
        const bool hasSize = !VersionShouldMutateToCurrent(reader.GetVersion(), kFirstWithSize);
        std::string name;
        reader.ReadLStrString(name);
        const int32_t size = hasSize ? reader.ReadInt32() : 0;
        if (const MgErr err = reader.Status()) return err;
        // Checked before the buffer is allocated, so that a damaged size such as -1, or one beyond
        // the data, is refused instead of used as a length.
        if (size < 0 || static_cast<size_t>(size) > reader.BytesLeft()) return kErrPastEnd;
        QxVariant* value = nullptr;
        MgErr err = kErrNone;
        if (hasSize) {
            // The value is decoded from its own bytes. The main reader thus moves on by exactly
            // the saved size, even when decoding stops early or fails.
            std::vector<uint8_t> bytes(static_cast<size_t>(size));
            reader.ReadBytes(bytes.data(), bytes.size());
            MemInputBuf in(bytes.data(), bytes.size());
            QXDataReader of(reader.GetTypeMap(), &in, GetSwappingEndianizer());
            GetVariantTDR().ReadData(of, &value, 1, &err);
            if (!err) err = of.Status();
        } else {
            GetVariantTDR().ReadData(reader, &value, 1, &err);
        }
        // Takes ownership before any return below, so the variant is freed on every path.
        const std::unique_ptr<QxVariant> own(value);
        // With a size, the error is moved to readErr and reading can continue. Without one it
        // stays in err and ends the reading, since nobody knows where the next tag begins.
        const MgErr readErr = hasSize ? std::exchange(err, kErrNone) : MgErr{kErrNone};
        if (!err) err = Set(name, own && !readErr ? *own : QxVariant(), &kIsSaved);
        if (err) return err;
        // Set has just cleared readErr and may have moved the tags, so the error is stored
        // afterwards and the tag is looked up anew.
        const_cast<Tag*>(Find(name))->readErr = readErr;
        return reader.Status();
    });
}

MgErr TagDataTable::Read(QXDataReader& reader) {
    // A count of zero or less reads nothing. After an error, the tags that were already read stay
    // in the table.
    for (int32_t left = reader.ReadInt32(); left > 0 && !reader.Status(); left--)
        if (const MgErr err = ReadTag(reader)) return err;
    return reader.Status();
}

MgErr TagDataTable::Write(QXDataWriter& writer) const {
    writer.WriteInt32(static_cast<int32_t>(m_tags.size()));
    for (const Tag& tag : m_tags) {
        // The size is written ahead of the value, so each value is first flattened into a buffer
        // of its own.
        HandleOutputBuf out(256);
        MgErr err = kErrNone;
        {
            // The inner block ends this writer before the buffer gives up its handle.
            QXDataWriter value(&out, writer.GetVersion(), GetSwappingEndianizer());
            const QxVariant* const data = tag.value.get();
            GetVariantTDR().WriteData(value, &data, 1, &err);
            if (!err) err = value.Status();
        }
        // By now the count and perhaps some tags have been written, so the output is incomplete
        // and the caller has to discard it.
        if (err) return err;
        const AutoDSHandle<> bytes(out.ReleaseHandle(false));
        // No handle means that nothing was written; the tag then gets size 0 and no bytes.
        const int64_t size = bytes ? DSGetHandleSize(bytes.Get()) : 0;
        writer.WriteLStrString(tag.name);
        writer.WriteInt32(static_cast<int32_t>(size));
        if (size) writer.WriteBytes(*bytes.Get(), static_cast<size_t>(size));
    }
    return writer.Status();
}

TagDataTable* GetVITagTable(const VirtualInstrument& vi) {
    return vi.Settings().tags.get();
}
TagDataTable& EnsureVITagTable(VirtualInstrument& vi) {
    std::unique_ptr<TagDataTable>& tags = vi.Settings().tags;
    if (!tags) tags = std::make_unique<TagDataTable>();
    return *tags;
}
