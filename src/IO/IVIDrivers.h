// Drivers that follow the IVI standards: libraries whose functions begin with the driver's prefix. A session is opened
// through the driver of its class ("IviDmm"), and has a second one through the instrument's own driver.
#pragma once
#include <memory>
#include <string>

#include "qxrt/ExternalCode.h"
#include "qxrt/Instruments.h"
#include "tdcore/TDImpPtr.h"

// The class in a refnum's type, which is named like its driver.
struct IVIClass {
    std::string prefix;  // empty for any instrument
    bool isSpecific = false;
    std::string Library() const { return "lib" + prefix + ".so"; }
};
IVIClass IVIClassOf(const TDImpPtr& type);
inline int32_t IVIEntryOf(const TDImpPtr& type) {  // the index in IVISessionRecord
    return IVIClassOf(type).isSpecific;
}

// The exported functions of the same names, with the driver that a type names.
MgErr IVIAttributeDSTM(uint32_t operation, RefObject* refnum, LStrHandle channel, const char* names, uint32_t attribute,
                       void* value, uint32_t typeCode, ErrorCluster* error, int32_t argument, DSHeader* dataSpace,
                       uint32_t noError, const DSTM* types, uint32_t index, uint32_t trace);
MgErr IVICookieToSesnDSTM(RefObject* refnum, uint32_t* session, const DSTM* types, uint32_t index);

class IVIDriver {
public:
    using Status = int32_t;
    static MgErr Load(const std::string& prefix, const std::string& library, const std::string& getter,
                      const std::string& setter, std::shared_ptr<const IVIDriver>* out);
    IVIDriver() = default;
    IVIDriver(const IVIDriver&) = delete;
    IVIDriver& operator=(const IVIDriver&) = delete;
    ~IVIDriver();

    // This is the library that all old drivers share; it has only the functions of the first group.
    bool isEngine = false;
    Status (*getValue)(uint32_t, const char*, uint32_t, int32_t, void*) = nullptr;
    Status (*setInt)(uint32_t, const char*, uint32_t, int32_t, int32_t) = nullptr;
    Status (*setReal)(uint32_t, const char*, uint32_t, int32_t, double) = nullptr;
    Status (*setText)(uint32_t, const char*, uint32_t, int32_t, const char*) = nullptr;
    Status (*engineGetString)(uint32_t, const char*, uint32_t, int32_t, int32_t, char*) = nullptr;
    Status (*clearError)(uint32_t) = nullptr;

    Status (*getInt32)(uint32_t, const char*, uint32_t, int32_t*) = nullptr;
    Status (*getInt64)(uint32_t, const char*, uint32_t, int64_t*) = nullptr;
    Status (*getReal64)(uint32_t, const char*, uint32_t, double*) = nullptr;
    Status (*getBoolean)(uint32_t, const char*, uint32_t, uint16_t*) = nullptr;
    Status (*getString)(uint32_t, const char*, uint32_t, int32_t, char*) = nullptr;
    Status (*setInt32)(uint32_t, const char*, uint32_t, int32_t) = nullptr;
    Status (*setInt64)(uint32_t, const char*, uint32_t, int64_t) = nullptr;
    Status (*setReal64)(uint32_t, const char*, uint32_t, double) = nullptr;
    Status (*setBoolean)(uint32_t, const char*, uint32_t, uint16_t) = nullptr;
    Status (*setString)(uint32_t, const char*, uint32_t, const char*) = nullptr;
    Status (*reset)(uint32_t, const char*, uint32_t) = nullptr;
    Status (*getError)(uint32_t, Status*, int32_t, char*) = nullptr;
    Status (*getErrorInfo)(uint32_t, Status*, Status*, char*) = nullptr;
    Status (*errorMessage)(uint32_t, Status, char*) = nullptr;
    Status (*getSpecificHandle)(uint32_t, uint32_t*) = nullptr;

private:
    ExtLib_t* m_library = nullptr;
};
