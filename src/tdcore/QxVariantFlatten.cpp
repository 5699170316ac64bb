// The saved form of variants: u32 header | type | data | i32 count of attributes, each a long string and a variant.
#include <algorithm>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StackLeft.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataType.h"

namespace {

constexpr uint32_t kLastWithSizeHeader = 0x08002183;  // up to this version the header is the byte count
constexpr uint32_t kVersionOfSizeHeader = 0x07108001;  // the version with which such a variant is read

// Each value is a whole variant with its own header, so attributes of attributes are written by
// recursion.
void WriteAttributes(const QxVariant& variant, QXDataWriter& writer) {
    writer.WriteInt32(static_cast<int32_t>(variant.GetAttributeCount()));
    for (const auto& [name, value] : variant.GetAttributes()) {
        writer.WriteLStrString(name);
        QxVariantFlattenInternal(value, writer);
    }
}

// A variant without a type is written with the void type, so that ReadTD finds one. Data follow
// only if the variant has them; ReadBody decides the same way after making a default value.
void WriteBody(const QxVariant& variant, QXDataWriter& writer) {
    const TDImpPtr& type = variant.Type() ? variant.Type() : GetVoidTDR();
    writer.WriteTD(type);
    if (variant.Data()) writer.WriteData(type, variant.Data(), 1);
    WriteAttributes(variant, writer);
}

// The number of bytes that write() would add to this writer's output.
template <class Write>
size_t SizeOf(QXDataWriter& writer, Write write) {
    PreflightOutputBuf counter;
    OutputBuf* output = writer.SetOutputBuf(&counter);
    write();
    writer.SetOutputBuf(output);
    return counter.Count();
}

// Headers of 8.0 and later are versions; earlier ones are byte counts.
bool IsVersion(uint32_t header, uint32_t readerVersion) {
    // The first two hex digits give the major version and the fifth the stage: 0x12008000 gives 10
    // * 1 + 2 = 12 and stage 8, so it is a version. A byte count would have to reach 0x08000000,
    // or 134217728, to look like one.
    const uint32_t major = 10 * (header >> 28) + (header >> 24 & 15), stage = header >> 12 & 15;
    return readerVersion > kLastWithSizeHeader && major >= 8 && (stage == 2 || stage == 4 || stage == 6 || stage == 8);
}

MgErr ReadAttributes(QXDataReader& reader, QxVariant::Attributes& attributes) {
    int32_t left = reader.ReadInt32();
    if (const MgErr err = reader.Status()) return err;
    if (left < 0) return kErrBadFlattened;
    for (bool unnamed = false; left; left--) {
        std::string name;
        reader.ReadLStrString(name);
        if (const MgErr err = reader.Status()) return err;
        // One attribute may have the empty name, a second may not. Any other name can come twice,
        // and then the later value replaces the earlier.
        if (name.empty() && unnamed) return kErrBadFlattened;
        unnamed |= name.empty();
        QxVariant* value = nullptr;
        if (const MgErr err = QxVariantReadFlattened(reader, &value)) {
            delete value;
            return err;
        }
        try {
            QxVariant*& place = attributes[name];
            delete place;
            place = value;
        } catch (const std::bad_alloc&) {
            delete value;
            return kErrNoMemory;
        }
    }
    return kErrNone;
}

MgErr ReadBody(QXDataReader& reader, QxVariant& variant, QxVariant::Attributes& attributes) {
    const TDImpPtr type = reader.ReadTD();
    if (const MgErr err = reader.Status()) return err;
    if (type) {
        if (type.DataSize() && (reader.GetFlags() & QXDataReader::kUnflattenFromString))
            if (const MgErr err = TDRContainsUnresolvedForDiagUDClass(type))
                return err;  // compiled code must not load classes
        // The room for the default value is charged before SetContents allocates it, so a type
        // that asks for too much ends the read first.
        if (!reader.ChargeMemory(RoomForDefault(type))) return reader.Status();
        // Makes a default value, and then reads the data into the variant's own block.
        QxVariant::SetOptions options;
        options.keepAttributes = true;
        if (const MgErr err = variant.SetContents(nullptr, type, options)) return err;
        if (variant.Data()) reader.ReadData(type, variant.Data(), 1);
        if (const MgErr err = reader.Status()) return err;
    }
    const MgErr err = ReadAttributes(reader, attributes);
    return err ? err : reader.Status();
}

}  // namespace

size_t QxVariantFlattenInternal(const QxVariant* variant, QXDataWriter& writer) {
    if (writer.Status()) return 0;
    // Attributes can nest deeply, and each level comes through here again, so the stack that is
    // left sets the limit.
    if (IsStackShort()) {
        writer.SetStatus(kErrNoMemory);
        return 0;
    }
    static const QxVariant empty;
    if (!variant) variant = &empty;
    QxVariant::CheckSane(variant, false);
    const size_t start = writer.BytesWritten();
    // A body of 20 bytes gets the header 24. Nested variants don't measure themselves again while
    // an outer one is counting: otherwise a body at depth 3 would be written 2 * 2 * 2 = 8 times,
    // and this way it is 4.
    if (writer.GetVersion() > kLastWithSizeHeader ||
        writer.IsCountingOnly())  // while counting, the header's value doesn't matter: it has 4 bytes
        writer.WriteUInt32(writer.GetVersion());
    else
        writer.WriteUInt32(static_cast<uint32_t>(4 + SizeOf(writer, [&] { WriteBody(*variant, writer); })));
    WriteBody(*variant, writer);
    return writer.Status() ? 0 : writer.BytesWritten() - start;
}

size_t QxVariantFlattenedSizeInWriter(const QxVariant* variant, QXDataWriter& writer) {
    return SizeOf(writer, [&] { QxVariantFlattenInternal(variant, writer); });
}

size_t QxVariantFlattenedSize(const QxVariant* variant, uint32_t version) {
    PreflightOutputBuf counter;
    QXDataWriter writer(&counter, version, GetSwappingEndianizer());
    QxVariantFlattenInternal(variant, writer);
    return counter.Count();
}

// Unlike the flattened form, this counts no header for the variant itself and nothing for a
// missing type: null gives 0, a variant without type, data and attributes gives 48.
int64_t QxVariantFootprintSize(const QxVariant* variant) {
    if (!variant) return 0;
    QxVariant::CheckSane(variant, false);
    PreflightOutputBuf counter;
    QXDataWriter writer(&counter, GetRunningVersion(), GetSwappingEndianizer());
    if (variant->Type()) writer.WriteTD(variant->Type());
    if (variant->Data()) writer.WriteData(variant->Type(), variant->Data(), 1);
    if (variant->GetAttributeCount()) WriteAttributes(*variant, writer);
    return 48 + static_cast<int64_t>(counter.Count());
}

static MgErr Unflatten(QXDataReader& reader, QxVariant& variant) {
    const QXNestScope nesting(reader);
    variant.SetToVoid();
    const uint32_t header = reader.ReadUInt32();
    if (const MgErr err = reader.Status()) return err;
    if (header > kRunningVersion) return kErrTooNew;
    const bool isVersion = IsVersion(header, reader.GetVersion());
    // A byte count includes the 4 bytes of the header itself, so it can't be smaller.
    if (!isVersion && header < 4) return kErrPastEnd;
    // Holds for the whole body, nested variants included. Inside a variant with a byte count the
    // version is below kLastWithSizeHeader, so IsVersion takes the headers of its attributes as
    // byte counts too.
    const QXDataReaderVersionScope version(reader, isVersion ? header : kVersionOfSizeHeader);
    // Collected apart and swapped in only after the whole body was read, so a failure never leaves
    // the variant with part of them.
    QxVariant::Attributes attributes;
    const MgErr err = ReadBody(reader, variant, attributes);
    if (err)
        variant.SetToVoid();
    else
        variant.SwapAttributes(attributes);
    QxVariant::FreeAttributes(attributes);  // the old attributes, or those that were read before a failure
    return err;
}

// With a null slot the variant is read and dropped, which moves the reader past it. A variant
// allocated here that turns out empty is given up; one that the caller passed in stays.
MgErr QxVariantReadFlattened(QXDataReader& reader, QxVariant** slot) {
    QxVariant* skipped = nullptr;
    if (!slot) slot = &skipped;
    const bool isNew = !*slot;
    if (const MgErr err = QxVariantAllocateIfNeeded(slot)) return err;
    const MgErr err = Unflatten(reader, **slot);
    if (isNew && ((*slot)->IsEmpty() || skipped)) QxVariantSetToEmpty(slot);
    return err;
}
