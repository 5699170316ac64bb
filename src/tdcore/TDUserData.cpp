/*
 * Owns at most one variant and passes hashing, comparison, saving and printing on to the variant
 * functions, with null standing for no data.
 */
#include "tdcore/TDUserData.h"

#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"

MgErr TDUserData::Set(const QxVariant* source) {
    QxVariant* copy = nullptr;
    // The copy is complete before Clear runs, so the source may even be the variant held here.
    if (!QxVariantIsEmpty(source))
        if (const MgErr err = QxVariantCopy(source, &copy)) {
            QxVariantDestroy(copy);
            return err;
        }
    Clear();
    m_variant = copy;
    return kErrNone;
}

void TDUserData::Clear() {
    if (m_variant) QxVariantDestroy(m_variant);
    m_variant = nullptr;
}

uint32_t TDUserData::Hash() const { return QxVariant::ComputeHash(m_variant); }
bool TDUserData::IsEqual(const TDUserData& other) const { return QxVariant::IsEqual(m_variant, other.m_variant); }

int32_t TDUserData::Compare(const TDUserData& other) const {
    // With one side missing the difference gives the order: nothing against something is 0 - 1 =
    // -1, and two missing values give 0.
    if (!m_variant || !other.m_variant) return int32_t{m_variant != nullptr} - int32_t{other.m_variant != nullptr};
    return CompareVariants(m_variant, other.m_variant, 1, 0);
}

size_t TDUserData::FlatSize(QXDataWriter& writer) const { return QxVariantFlattenedSizeInWriter(m_variant, writer); }

MgErr TDUserData::Write(QXDataWriter& writer) const {
    QxVariantFlattenInternal(m_variant, writer);
    return writer.Status();
}

MgErr TDUserData::Read(QXDataReader& reader) {
    // The old data go first, so after a failed read the object holds nothing.
    Clear();
    const MgErr err = QxVariantReadFlattened(reader, &m_variant);
    if (err) Clear();
    return err;
}

void TDUserData::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "user data = ";
    DbgPrintQxVariant(prefix, m_variant);
}
