// Reads the link information in an image. Each identity stands once, in a table of the image; records refer to it by
// its number, of 7 bits a byte.
#pragma once
#include <memory>
#include <utility>

#include "linker/LinkIdentity.h"
#include "tdcore/QXData.h"

class ObjectConsolidatorReader;

class QXConsolidationReader final : public QXDataReader {
public:
    static constexpr uint32_t kKind = FourCC("QXCR");
    // consolidated: the table of the image. Without it identities stand in the records, as in files.
    QXConsolidationReader(PersistTDData* types, InputBuf* in, std::shared_ptr<ObjectConsolidatorReader> consolidated)
        : QXDataReader(types, in, GetSwappingEndianizer(), kFromFile), m_consolidated(std::move(consolidated)) {}

    uint32_t GetKind() const override { return kKind; }
    bool IsConsolidated() const { return m_consolidated != nullptr; }
    LinkIdentity ReadIdentity();  // null when the number names no identity

private:
    const std::shared_ptr<ObjectConsolidatorReader> m_consolidated;
};
