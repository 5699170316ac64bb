// Data that the class of a tag or refnum attaches to its type: a variant, or nothing. An empty variant counts as
// nothing.
#pragma once
#include "tdcore/TDImpPtr.h"

class QxVariant;

class TDUserData {
public:
    TDUserData() = default;
    TDUserData(const TDUserData&) = delete;
    TDUserData& operator=(const TDUserData&) = delete;
    ~TDUserData() { Clear(); }

    const QxVariant* Get() const { return m_variant; }
    explicit operator bool() const { return m_variant != nullptr; }
    MgErr Set(const QxVariant* source);  // copies the data; after a failure the old data stay
    void Clear();

    uint32_t Hash() const;
    bool IsEqual(const TDUserData& other) const;
    int32_t Compare(const TDUserData& other) const;  // compares the contents; "nothing" comes first

    size_t FlatSize(QXDataWriter& writer) const;
    MgErr Write(QXDataWriter& writer) const;
    MgErr Read(QXDataReader& reader);
    void Dump(const char* prefix) const;

private:
    QxVariant* m_variant = nullptr;
};
