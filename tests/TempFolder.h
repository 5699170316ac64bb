// A folder of a test's own, removed with everything in it.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// It can't be copied, because the end of either copy would remove the folder under the other.
class TempFolder {
public:
    TempFolder() {
        // mkdtemp replaces the six X in place, so the name must be a string that can be written
        // to.
        std::string name = std::filesystem::temp_directory_path() / "qxrt-test-XXXXXX";
        m_path = mkdtemp(name.data());
    }
    ~TempFolder() { std::filesystem::remove_all(m_path); }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::filesystem::path& Path() const { return m_path; }
    std::string operator/(const std::string& name) const { return m_path / name; }
    std::string Write(const std::string& name, const std::string& text) const {  // returns the file's path
        std::ofstream(m_path / name, std::ios::binary) << text;
        return m_path / name;
    }
    std::string Read(const std::string& name) const {
        std::ifstream stream(m_path / name, std::ios::binary);
        // A file that can't be opened reads as empty text.
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    // Counts the direct entries; a subfolder is one, whatever it holds.
    auto Count() const { return std::distance(std::filesystem::directory_iterator(m_path), {}); }

private:
    std::filesystem::path m_path;
};
