/*
 * Keeps a VI's references to plain files, with the date and place by which a change is noticed.
 * ReadFileRef restores a saved reference and starts its load; LoadRefee then takes the file's
 * object from memory or has FileLocator search for it. BeforePatch compares that file with what
 * was saved, and AfterPatch drops the date when there is no refee.
 */
#include "linker/FileRefs.h"

#include "linker/FileLocator.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Files.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"

FilePathLinkObj::FilePathLinkObj(const LinkIdentity& identity) : LinkObj(identity) {
    const PathRef path = RealPath(identity);
    if (const MgErr err = FGetFileModDate(AutoPath(path), 0, &m_modDate, nullptr)) {
        DbgMsg(kDPrintf) << "FilePathLinkObj: err=" << err << "; Couldn't get mod date on file \"" << path << "\"";
        m_modDate = 0;
    }
}

FilePathLinkObj* FindOrCreateFilePathLinkObj(MgErr* err, const LinkIdentity& file, LoadState& load) {
    *err = kErrNone;
    if (LinkObj* const known = LookupLinkObj(file, kFileLink)) return static_cast<FilePathLinkObj*>(known);
    FileLocator locator(file, load, kFileLink);
    *err = locator.Locate();
    if (*err) return nullptr;
    // The object takes the identity of the file that was found, which may lie elsewhere than the
    // wanted one: BeforePatch compares the two. When Complete fails, the caller gets both an error
    // and an object.
    auto* const made = new FilePathLinkObj(locator.GetFound());
    *err = made->Complete(&load);
    return made;
}

bool VIToFileLinkRef::IsKindOf(uint32_t type) const {
    return type == kVIToFile || type == kVIToAnything || LinkRef::IsKindOf(type);
}
LinkObj* VIToFileLinkRef::LoadRefee(LoadState& load, MgErr* err) {
    const LinkRefWalk self(this);
    if (m_type == kVIToFileNoWarn) load.flags |= kLoadQuietly;
    LinkObj* const file = FindOrCreateFilePathLinkObj(err, GetIdentity(), load);
    // The reference can go away during the search, so its fields are touched only while self.one
    // is set.
    if (!file && self.one) {
        m_modDate = kNoDate;
        m_hasChanged = true;
    }
    return file;
}
void VIToFileLinkRef::BeforePatch(LinkObj& refee) {
    const PathRef wanted = RealPath(GetIdentity());
    const uint32_t date = static_cast<const FilePathLinkObj&>(refee).GetModDate();
    const bool isElsewhere = wanted.IsAPath() && !IsSameFile(wanted, RealPath(refee.GetIdentity()));
    // The exchange stands before isElsewhere so that the new date is stored in either case, and |=
    // keeps an earlier change. Saved 100 and found 120 sets the flag and stores 120; a second
    // patch at 120 leaves it set.
    m_hasChanged |= date != std::exchange(m_modDate, date) || isElsewhere;
}
MgErr VIToFileLinkRef::AfterPatch(LinkObj*) {
    // A file that turns up later differs from kNoDate, so BeforePatch counts it as changed.
    if (!GetRefee()) m_modDate = kNoDate;
    return kErrNone;
}

// The data of every reference | the file as the program names it | padding to 4 | u32 the file's date, or kNoDate
template <uint32_t type>
static MgErr ReadFileRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        std::string text;
        reader.ReadLStrString(text);
        reader.Align(4);
        const uint32_t modDate = reader.ReadUInt32();
        if (const MgErr err = reader.Status()) return err;
        const VirtualInstrument* const vi = refer.GetVI();
        if (vi && vi->flags & viLoadedToRun) return kErrNone;
        (new VIToFileLinkRef(saved.refee, refer, type, text, modDate))->Load(load);
        return kErrNone;
    });
}
static const LinkRefTypeRegistration gFiles(kVIToFile, ReadFileRef<kVIToFile>),
    gQuietFiles(kVIToFileNoWarn, ReadFileRef<kVIToFileNoWarn>);
