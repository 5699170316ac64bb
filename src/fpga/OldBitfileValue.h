// A value inside an old bitfile, found by the names of its elements: value["VI"]["Name"].Text(). A missing value is
// empty.
#pragma once
#include <string>
#include <vector>

#include "tdcore/QXDataPtr.h"

class OldBitfileValue {
public:
    explicit OldBitfileValue(QXDataPtr value) : m_value(std::move(value)) {}

    OldBitfileValue operator[](const char* element) const;
    std::vector<OldBitfileValue> Elements() const;  // the elements of an array

    bool IsTrue() const { return m_value.data && *static_cast<const uint8_t*>(m_value.data) == 1; }
    uint32_t Number() const {
        return m_value.data ? static_cast<uint32_t>(static_cast<int64_t>(m_value.GetDouble())) : 0;
    }
    std::string Text() const;   // the text in UTF-8, without characters that XML can't hold
    std::string Bytes() const;  // the bytes of a string, or of an array of bytes
    std::vector<uint32_t> Numbers() const;
    std::vector<std::string> Texts() const;
    const QXDataPtr& Value() const { return m_value; }

private:
    QXDataPtr m_value;
};
