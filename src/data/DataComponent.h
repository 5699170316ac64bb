// How the components for typed data and the rest of the engine reach each other. Start-up fills the record before the
// first use; from then on all threads read it.
#pragma once
#include "mgcore/MgTypes.h"

class UDClassInterface;  // UDClass/UDClassInterface.h
class ITypeDesc;
class IMeasurementData;
class OleInterface;
class IXMLData;  // data/IXMLData.h
class RemotePanelInterface;
class QXEditor;

struct DataComponentWiring {  // null: that component is missing
    UDClassInterface* mi_UDClass = nullptr;
    ITypeDesc* mi_TypeDesc = nullptr;
    IMeasurementData* mi_MeasurementData = nullptr;
    OleInterface* mi_Ole = nullptr;
    IXMLData* mi_XMLData = nullptr;
    RemotePanelInterface* mi_remotePanelInterface = nullptr;
    QXEditor* mi_editorInterface = nullptr;
};
DataComponentWiring& GetDataComponentWiring();
MgErr InitDataComponent(const DataComponentWiring& interfaces);  // 1, and a report of each, when some are missing
MgErr CheckDataComponentInterfaces(const DataComponentWiring& interfaces);

class IDataComponent {  // what this component gives to the others
public:
    virtual MgErr NumericArrayResize(int32_t typeCode, int32_t nDims, UHandle* array, size_t count) = 0;

protected:
    ~IDataComponent() = default;
};
IDataComponent* GetDataComponent();

// How CompareData compares what belongs to other components; the type services register them.
class TDImpPtr;
int32_t CompareClassInstValues(const TDImpPtr& type, uint8_t mode, const void* a, const void* b, int32_t ordering,
                               int32_t flat, int32_t rawNumerics);
int32_t CompareExtDataValues(const TDImpPtr& type, uint8_t mode, const void* a, const void* b, int32_t ordering,
                             int32_t flat, int32_t rawNumerics);
