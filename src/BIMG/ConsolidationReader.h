// Reads the link information in an image, where each identity stands once, in a table of the image, and is referred to
// by its number, of 7 bits a byte.
#pragma once
#include <memory>
#include <utility>

#include "linker/LinkIdentity.h"
#include "tdcore/QXData.h"

class ObjectConsolidatorReader;

class QXConsolidationReader final : public QXDataReader {
public:
    static constexpr uint32_t kKind = FourCC("QXCR");
    // consolidated: the table; without it identities stand in the records, as in files.
    QXConsolidationReader(PersistTDData* types, InputBuf* in, std::shared_ptr<ObjectConsolidatorReader> consolidated)
        : QXDataReader(types, in, GetSwappingEndianizer(), kFromFile), m_consolidated(std::move(consolidated)) {}

    uint32_t GetKind() const override { return kKind; }
    bool IsConsolidated() const { return m_consolidated != nullptr; }
    LinkIdentity ReadIdentity();  // null for one that is not there

private:
    const std::shared_ptr<ObjectConsolidatorReader> m_consolidated;
};
