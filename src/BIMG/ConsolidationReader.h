// Reads the link information in the image of an application, where each identity stands once, in a table of the image.
#pragma once
#include "linker/LinkIdentity.h"
#include "tdcore/QXData.h"

class QXConsolidationReader : public QXDataReader {
public:
    static constexpr uint32_t kKind = FourCC("QXCR");
    using QXDataReader::QXDataReader;

    uint32_t GetKind() const override { return kKind; }
    virtual bool IsConsolidated() const { return false; }           // else identities stand in the records
    virtual LinkIdentity ReadIdentity() { return LinkIdentity(); }  // by its number; null for one that is not there
};
