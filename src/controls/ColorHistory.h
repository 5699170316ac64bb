// A short list of colors, some with names. A full list loses its oldest color.
#pragma once
#include <string>
#include <vector>

class ColorHistory {
public:
    static constexpr uint32_t kUnused = 0x1000002;  // is no color, and never in the list
    struct Entry {
        uint32_t color;
        std::string name;
    };

    // unique: the list has each color once, at its latest place, and takes only true colors.
    ColorHistory(size_t capacity, bool unique) : m_capacity(capacity), m_unique(unique) {}
    size_t Count() const { return m_entries.size(); }
    size_t Capacity() const { return m_capacity; }
    const Entry& Get(size_t i) const { return m_entries[i]; }  // 0: the oldest
    void RemoveAt(size_t i) { m_entries.erase(m_entries.begin() + long(i)); }
    void Push(uint32_t color, std::string name = {});
    void Clear() { m_entries.clear(); }

private:
    const size_t m_capacity;
    const bool m_unique;
    std::vector<Entry> m_entries;
};
