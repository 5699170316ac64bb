// Link information as files have it, for tests.
#pragma once
#include <functional>
#include <string>

#include "linker/LinkIds.h"
#include "linker/LinkInfo.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/QXData.h"

// What the VIs of an image share, while they are saved for one.
struct ImageTables {
    std::function<uint32_t(const std::string& name)> identityOf;  // its number
    TMTypeList* types = nullptr;                                  // of a packed library
};
inline const ImageTables* gSavedFor;

// The link information of a holder, with references that a test writes.
class SavedLinks {
public:
    // types: that the rest of the file shares, if it does.
    explicit SavedLinks(uint32_t count, PersistTDData* types = nullptr)
        : writer(types ? types : &ownTypes, &out, GetSwappingEndianizer()) {
        writer.WriteUInt16(1);
        writer.WriteFourCC(FourCC("QXIN"));
        writer.WriteUInt32(count);
    }
    SavedLinks& AddBasic(const char* type, const char* name, uint32_t levels, const char* path = nullptr) {
        writer.WriteUInt16(2);
        for (int i = 0; i < 4; i++) writer.WriteUInt8(static_cast<uint8_t>(type[i]));
        if (gSavedFor) {
            writer.WriteUInt8(static_cast<uint8_t>(gSavedFor->identityOf(name)));
            return *this;
        }
        EXPECT_EQ(0, LinkId(name, 0, path).Flatten(writer, holder));
        writer.WriteUInt32(levels);
        return *this;
    }
    SavedLinks& Add(const char* type, const char* name, uint32_t levels, const TDImpPtr& saved,
                    const char* path = nullptr) {
        AddBasic(type, name, levels, path);
        writer.WriteTD(saved);
        writer.WriteUInt8(0x43);
        writer.WriteUInt32(0);  // flags
        return *this;
    }
    UHandle Release() {
        writer.WriteUInt16(3);
        EXPECT_EQ(0, writer.Status());
        return out.ReleaseHandle(true);
    }
    template <class F>
    MgErr ReadWith(F read) {
        AutoDSHandle<> bytes(Release());
        MemInputBuf in(*bytes, DSGetHandleSize(bytes.Get()));
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        return read(reader);
    }
    MgErr Read(LinkObj& object) {
        return ReadWith([&](QXDataReader& reader) { return UnflattenLinkRefs(object, reader, {}, nullptr); });
    }

    LinkIdentity holder = {};  // paths are relative to its own
    PersistTDData ownTypes{kRunningVersion};
    HandleOutputBuf out{64};
    QXDataWriter writer;
};
