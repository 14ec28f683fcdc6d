// A small HTTP/1.1 client, made for fetching one document: no redirects, no proxies, and no reply whose end
// can't be told from a broken connection.
#pragma once

#include "base/map.h"
#include "base/net/tcp.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace BSE {

// The parts of an HTTP URL. URLs come out of documents: one with control characters, which could add lines to
// a request, isn't valid.
class CURL {
public:
    explicit CURL(std::string_view url);

    [[nodiscard]] bool IsValid() const { return m_isValid; }
    // In brackets when it is an IPv6 address.
    [[nodiscard]] const std::string& GetHost() const { return m_host; }
    [[nodiscard]] std::uint16_t GetPort() const { return m_port; }
    // From the first slash on, with the query, without a fragment.
    [[nodiscard]] const std::string& GetResource() const { return m_resource; }
    // "name:password", decoded; never to be shown. Empty when there is none.
    [[nodiscard]] const std::string& GetUserInfo() const { return m_userInfo; }
    // Without user information, and without the port that every server has; empty when there is no host.
    [[nodiscard]] std::string GetURL() const;

private:
    std::string m_host;
    std::string m_resource;
    std::string m_userInfo;
    std::uint16_t m_port = 80;
    bool m_isValid;
};

// The URL without the name and password that may stand in front of its host, for everything that is shown.
[[nodiscard]] std::u16string RemoveUserInfo(std::u16string_view url);

// One request and its reply, in this order: Connect, SendRequest, ReadResponse.
class CHTTP {
public:
    enum class Verb { Get = 2, Post = 4, Put = 5 };

    CHTTP();

    bool Connect(const std::string& host, std::uint16_t port, int timeoutSeconds = -1);
    // False when name or value would break the request apart.
    bool SetHeader(std::string_view name, std::string_view value);
    void RemoveHeader(std::string_view name) { m_headers.RemoveKey(name); }
    bool SetBasicAuthorization(std::string_view userInfo);

    // Blanks and other characters that can't stand in a request are percent-encoded.
    bool SendRequest(std::string_view resource, Verb verb = Verb::Get,
                     std::span<const unsigned char> body = {});
    // A server may go on for ever, and whatever it sends is kept on the disk. No PDF is larger (ISO 32000-1,
    // C.1).
    static constexpr std::uint64_t kLargestBody = 10'000'000'000;
    // The whole body, or null: when there is none, when `status` isn't one of success, and when the reply
    // broke off, is larger than `largest` or can't be understood, which leaves `status` at 0.
    [[nodiscard]] CByteStreamPtr ReadResponse(int& status, std::uint64_t largest = kLargestBody);

    // Why the connection failed.
    [[nodiscard]] platform::Code GetError() const;

private:
    [[nodiscard]] std::string BuildRequest(std::string_view resource, Verb verb, std::size_t bodyLength);

    CObjectPtr<CTCPStream> m_connection;
    CBasicMap<std::string, std::string> m_headers;
};

} // namespace BSE
