// What tests of file routines share: a folder of their own, types, and open files counted.
#pragma once
#include "data/Arrays.h"
#include "execsupp/FileRefNums.h"
#include "mgcore/FilesForTests.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

class FileRoutines : public testing::Test {
protected:
    FileRoutines() { EXPECT_EQ(0, GetFileIOService()->Acquire()); }
    ~FileRoutines() override { EXPECT_EQ(0, GetFileIOService()->Release()); }

    // Gives the index in m_map, which the routines need together with &m_map.
    uint32_t Type(const char* text) { return AddType(m_map, TypeFromText(text)); }
    AutoPath At(const std::string& name) const { return AutoPath(P(m_folder / name)); }
    // The test has to close the refnum.
    MagicCookie Open(const std::string& name, uint16_t operation = kFileOpenOrCreate,
                     uint16_t access = kOpenReadWrite) const {
        MagicCookie refnum = 0;
        EXPECT_EQ(0, FPOpenFilePrim(At(name), operation, access, &refnum, 0)) << name;
        return refnum;
    }
    // The number is the bare path pointer and holds only as long as the AutoPath. A temporary made
    // in the argument list, as in AsFile(At("f")), lasts until the whole call is over.
    static uint64_t AsFile(const AutoPath& path) { return reinterpret_cast<uint64_t>(path.Get()); }

    StartTypes m_types;
    DSTM m_map;
    TempFolder m_folder;
};
