// JSON objects member by member:
//
//     YAJLDataFormat json(true);
//     {
//         YAJLDataFormat::Map object(json);
//         json.GenerateBoolMember("status", true);
//     }
//     text = json.GetText();
#pragma once
#include "dataformats/JSONGenerator.h"

class YAJLDataFormat {
public:
    explicit YAJLDataFormat(bool beautify) : m_generator(beautify) {}

    class Map {  // the object stays open while this exists
    public:
        explicit Map(YAJLDataFormat& format) : m_generator(format.m_generator) { m_generator.OpenMap(); }
        ~Map() { m_generator.CloseMap(); }
        Map(const Map&) = delete;
        Map& operator=(const Map&) = delete;

    private:
        JSONGenerator& m_generator;
    };

    // Answers 0, or the generator's status after reporting it.
    int32_t GenerateStringMember(const std::string& key, const void* utf8, size_t length);
    int32_t GenerateIntegerMember(const std::string& key, int64_t value);
    int32_t GenerateBoolMember(const std::string& key, bool value);
    std::string GetText() const { return std::string(m_generator.Text()); }  // empty after a failure

private:
    JSONGenerator m_generator;
};
