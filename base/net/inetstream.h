#pragma once

#include "base/streams/stream.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace BSE {

// Entry points of the optional plug-in "inet.so" beside this library, which reads what our own client can't:
// "https:" and "ftp:" URLs.
struct InetFunctions {
    void* (*open)(const char16_t* url); // INetOpen; null on failure
    void (*close)(void* resource);      // INetClose
    // INetRead: the bytes delivered, 0 at the end, negative on failure.
    std::int32_t (*read)(void* resource, void* to, std::uint32_t count);
    // INetGetFilePointer: with origin 2 the length in bytes, 0xFFFFFFFF when unknown.
    std::uint32_t (*getPosition)(void* resource, int origin);
    // INetSetFilePointer: from the start (0) or from where it stands (1); returns the new position.
    std::uint32_t (*setPosition)(void* resource, std::int64_t offset, int origin);
};

// Not valid without the plug-in, or when that can't open the URL.
class CInetStream final : public IByteStream {
public:
    explicit CInetStream(std::u16string_view url);
    ~CInetStream() override;

    [[nodiscard]] bool IsValid() const override { return m_resource != nullptr; }
    [[nodiscard]] std::int64_t GetLength() override;
    [[nodiscard]] bool IsSeekable() const override { return true; }
    bool Rewind() override { return SetPos(0); }
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override;
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char*, std::uint64_t) override { return 0; }
    // The URL, without name and password.
    [[nodiscard]] std::u16string GetName() const override { return m_name; }

private:
    InetFunctions m_functions{};
    void* m_resource = nullptr;
    std::u16string m_name;
};

} // namespace BSE
