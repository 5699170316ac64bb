// A value inside an old bitfile, found by the names of its elements: value["VI"]["Name"].Text(). What is not there is
// empty.
#pragma once
#include <string>
#include <vector>

#include "tdcore/QXDataPtr.h"

class OldBitfileValue {
public:
    explicit OldBitfileValue(QXDataPtr value) : m_value(std::move(value)) {}

    OldBitfileValue operator[](const char* element) const;
    std::vector<OldBitfileValue> Elements() const;  // of an array

    bool IsTrue() const { return m_value.data && *static_cast<const uint8_t*>(m_value.data) == 1; }
    uint32_t Number() const {
        return m_value.data ? static_cast<uint32_t>(static_cast<int64_t>(m_value.GetDouble())) : 0;
    }
    std::string Text() const;   // as XML can hold it: UTF-8
    std::string Bytes() const;  // of a string or an array of bytes
    std::vector<uint32_t> Numbers() const;
    std::vector<std::string> Texts() const;
    const QXDataPtr& Value() const { return m_value; }

private:
    QXDataPtr m_value;
};
