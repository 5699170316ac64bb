// The differences between flavors of measurement data that no cluster type can express. tdcore/Above.h finds the
// manager. The order of the virtual functions is fixed.
#pragma once
#include "tdcore/TDImpPtr.h"

class IMDTBase {
public:
    virtual int16_t GetFlavor() const = 0;
    virtual MgErr InflateDefData(void* data, bool initialised) = 0;
    virtual bool IsDefaultData(const void* data) = 0;
    virtual const TDImpPtr& GetArrayTDR() const = 0;  // the type of one-dimensional arrays of the flavor
    virtual const TDImpPtr& GetTDR() const = 0;
    virtual uint32_t DataShape(uint32_t selector) = 0;
    virtual TDImpPtr GetElementTDR() const = 0;  // the type of its samples; null for flavors without samples
    // Called for the flavor of the destination.
    virtual MgErr CopyConvert(const IMDTBase& sourceClass, const void* source, void* destination, uint32_t flags) = 0;
    virtual const char* GetName() const = 0;
    virtual ~IMDTBase() = default;
    virtual const TDImpPtr& GetClusterTDR() const = 0;  // the layout of its values
};
class IMDTManagerForTDCore {
public:
    virtual IMDTBase* GetMDTClass(int16_t flavor) = 0;  // null for an unknown flavor
    // Kinds are flavors. When dynamic data are converted from or to another type, that kind is the negative type code.
    virtual MgErr CopyConvertMeasureData(const void* source, void* destination, int16_t sourceKind,
                                         int16_t destinationKind, uint32_t flags) = 0;
    virtual MgErr CopyConvertDynamicData(const void* source, void* destination, int16_t sourceKind,
                                         int16_t destinationKind, uint32_t flags) = 0;

protected:
    ~IMDTManagerForTDCore() = default;
};
