/*
 * Loads a VI's tag table from its file, and tells from such a table whether the VI counts as saved
 * without code.
 */
#include "saveload/SourceOnly.h"

#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "saveload/LoadInstrumentSource.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "vi/TagDataTable.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

bool GetSourceOnlyTag(const TagDataTable* tags, bool* present) {
    uint8_t value = 0;
    // A tag whose contents can't be read as a boolean counts as absent: present becomes false and
    // the setting decides.
    const TagDataTable::Tag* const tag = tags ? tags->Find("ZD.QX.All.SourceOnly") : nullptr;
    *present = tag && !tag->value->GetContents(&value, GetBooleanTDR());
    if (*present) return value;
    return GetSetting("sourceOnlyEnvironment");
}

MgErr LoadVITagsIntoVI(VirtualInstrument& vi, LoadInstrumentSource& source) {
    UHandle data;
    // Most callers need no special case for files without tags, as kErrNotInFile becomes success
    // here.
    if (const MgErr err = source.GetResource(FourCC("VITS"), 0, &data)) return err == kErrNotInFile ? MgErr{0} : err;
    const int64_t size = DSGetHandleSize(data);
    if (!size) return kErrNone;
    // Tested before anything is parsed, but after the empty case, so empty data from a newer
    // version is no error.
    if (vi.Settings().savedVersion > kRunningVersion) return kErrTooNew;
    return TryMgErr([&]() -> MgErr {
        PersistTDData types(nullptr, ContextOfVI(&vi), vi.Settings().savedVersion);
        MemInputBuf in(*data, static_cast<size_t>(size));
        QXDataReader reader(&types, &in, GetSwappingEndianizer());
        return EnsureVITagTable(vi).Read(reader);
    });
}
