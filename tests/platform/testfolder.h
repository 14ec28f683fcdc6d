/*
 * Gives a test its own temporary directory and short calls to name, write and read files in it.
 * Write and Read use standard streams, so they can check file code independently.
 */
#pragma once

#include "platform/path.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

// A folder of a test's own, gone with everything in it when the test ends.
class TestFolder {
public:
    TestFolder() {
        std::string pattern = (std::filesystem::temp_directory_path() / "XXXXXX").native();
        // mkdtemp replaces the X's in place and creates the folder, so the pattern must be
        // writable.
        m_path = mkdtemp(pattern.data());
    }
    ~TestFolder() { std::filesystem::remove_all(m_path); }

    // An empty name gives the folder itself, with a trailing slash.
    [[nodiscard]] std::string Bytes(const std::string& name) const { return (m_path / name).native(); }
    [[nodiscard]] std::u16string Path(const std::string& name) const {
        return platform::PathText(Bytes(name));
    }
    void Write(const std::string& name, std::string_view content) const {
        std::ofstream(m_path / name, std::ios::binary) << content;
    }
    [[nodiscard]] std::string Read(const std::string& name) const {
        std::ostringstream content;
        content << std::ifstream(m_path / name, std::ios::binary).rdbuf();
        return content.str();
    }

private:
    std::filesystem::path m_path;
};
