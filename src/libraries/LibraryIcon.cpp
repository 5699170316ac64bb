/*
 * Makes an icon image from the icon property of a library. Whether the property holds bytes or the
 * record itself, the same local record gets filled, and the image is made from that. A library
 * without the property, or with an empty pixel array, gives 0 silently; a failure gives 0 with a
 * warning.
 */
#include "libraries/LibraryIcon.h"

#include <cstdlib>
#include <memory>

#include "QXManager/Images.h"
#include "libraries/QXLibrary.h"
#include "libraries/VariantProperty.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/ImageData.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "typedesc/TDTable.h"

// Files contain the record of the image data, or its bytes, compressed or not.
int32_t NewLibraryIcon(QXLibrary& library) {
    constexpr int32_t kIconRecord = 371;
    constexpr uint32_t kMostBytes = 1 << 20;  // real icons have some thousand bytes
    QxVariant* stored = nullptr;
    bool isFound = false;
    MgErr err = GetPropertyAsVariant(*library.root.GetBag(), "ZD.Lib.Icon", &stored, &isFound);
    const std::unique_ptr<QxVariant> holds(stored);
    if (!isFound) return 0;
    QXLocalValue record(LazyInitTDRTableEntry(kIconRecord));
    QXLocalArray bytes(kTCUInt8);
    if (!err && !record.data) err = kErrNoMemory;
    // GetContents fails when the variant holds something other than a byte array; the contents are
    // then tried as the record itself, below.
    if (!err && stored && !stored->GetContents(bytes.data, bytes.type)) {
        const auto count = static_cast<uint32_t>(bytes.ArrayElementCount());
        const void* const saved = count ? bytes.Element(0).data : nullptr;
        uint8_t* unpacked = nullptr;
        uint32_t size = 0;
        // Failing to unpack is no error: the bytes are then read as they stand. Unpacked data may
        // have at most 1 << 20 = 1048576 bytes.
        const bool isPacked = saved && !ZUncompressData(saved, count, &unpacked, &size, kMostBytes);
        // Has to outlive the input buffer, which reads from this memory.
        const std::unique_ptr<uint8_t, decltype(&free)> holdsBytes(unpacked, free);
        MemInputBuf in(isPacked ? unpacked : saved, isPacked ? size : count);
        QXDataReader reader(&in, library.fileVersion, library.GetIdentity().GetContext(), GetSwappingEndianizer());
        record.type.ReadData(reader, record.data, 1, &err);
        if (!err) err = reader.Status();
    } else if (!err) {
        err = stored ? stored->GetContents(record.data, record.type) : MgErr{kErrBadArg};
    }
    constexpr int32_t kPixels = 2;
    int32_t icon = 0;
    if (!err && !record.Element(kPixels).ArrayElementCount()) return 0;
    if (!err) err = IImageDataToIcon(static_cast<const ImageData*>(record.data), kIcon8, &icon);
    if (err)
        DbgMsg(kDWarn) << "The icon of " << library.GetIdentity().GetDisplayString().c_str() << " is damaged: " << err;
    return err ? 0 : icon;
}
