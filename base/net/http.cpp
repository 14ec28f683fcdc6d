#include "base/net/http.h"

#include "base/error.h"
#include "base/product.h"
#include "base/streams/buffered.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/budget.h"
#include "common/hexdigit.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace BSE {
namespace {

constexpr std::string_view kComponent = "HTTP Module";
constexpr std::size_t kLongestRequest = 1024;
constexpr std::size_t kLongestLine = 65536;
constexpr int kMostHeaderLines = 1000;
constexpr std::uint64_t kLargestInMemory = 0xA00000;

bool IsControl(char c) {
    return static_cast<unsigned char>(c) < 0x20 || c == 0x7F;
}

// What isn't printable ASCII can't stand in a request line; everything else is the URL's own business.
std::string Escape(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (c > ' ' && c < 0x7F) {
            escaped += c;
        } else {
            escaped += {'%', common::kHexDigits[c >> 4 & 15], common::kHexDigits[c & 15]};
        }
    }
    return escaped;
}

template <typename Number>
std::optional<Number> ParseWhole(std::string_view text, int base = 10) {
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return number;
}

std::string Unescape(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = text[i] == '%' && i + 2 < text.size()
                              ? ParseWhole<unsigned char>(text.substr(i + 1, 2), 16)
                              : std::nullopt;
        plain += byte ? static_cast<char>(*byte) : text[i];
        if (byte) i += 2;
    }
    return plain;
}

// RFC 4648, 4
std::string Base64(std::string_view bytes) {
    static constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    for (; !bytes.empty(); bytes.remove_prefix(std::min<std::size_t>(3, bytes.size()))) {
        std::uint32_t group = 0;
        for (std::size_t i = 0; i < 3; ++i)
            group = group << 8 | (i < bytes.size() ? static_cast<unsigned char>(bytes[i]) : 0);
        for (std::size_t i = 0; i < 4; ++i)
            text += i <= bytes.size() ? digits[group >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

// A line without its CR LF. Nothing when the data or the longest line end before it.
std::optional<std::string> ReadLine(CBufferedInputStream& input) {
    std::string line;
    for (int c = input.ReadByte(); c >= 0 && line.size() < kLongestLine; c = input.ReadByte()) {
        if (c == '\r' && input.PeekByte() == '\n') {
            input.ReadByte();
            return line;
        }
        line += static_cast<char>(c);
    }
    return std::nullopt;
}

// HTTP/1.1 200 OK; some servers leave the reason out.
int ParseStatus(std::string_view line) {
    if (!line.starts_with("HTTP/")) return 0;
    const std::size_t blank = line.find(' ');
    if (blank == line.npos) return 0;
    line.remove_prefix(blank + 1);
    const int status = ParseWhole<int>(line.substr(0, line.find(' '))).value_or(0);
    return status >= 100 && status <= 999 ? status : 0;
}

struct Framing {
    std::optional<std::uint64_t> length;
    bool isChunked = false;
};

std::optional<Framing> ReadHeaders(CBufferedInputStream& input) {
    static constexpr std::string_view lengthName = "content-length:";
    Framing framing;
    for (int i = 0; i < kMostHeaderLines; ++i) {
        auto line = ReadLine(input);
        if (!line) return std::nullopt;
        if (line->empty()) return framing;
        for (char& c : *line)
            if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
        if (!framing.length && line->starts_with(lengthName)) {
            const std::size_t first = line->find_first_not_of(" \t", lengthName.size());
            const std::size_t last = line->find_last_not_of(" \t");
            if (first != line->npos)
                framing.length =
                    ParseWhole<std::uint64_t>(std::string_view(*line).substr(first, last + 1 - first));
            if (!framing.length) return std::nullopt;
        }
        framing.isChunked |= line->starts_with("transfer-encoding:") && line->find("chunked") != line->npos;
    }
    return std::nullopt;
}

bool CopyExactly(CBufferedInputStream& input, std::uint64_t count, IByteStream& body) {
    unsigned char block[4096];
    while (count > 0) {
        const std::uint64_t got = input.Read(block, std::min<std::uint64_t>(count, sizeof block));
        if (got == 0 || !body.WriteAll(block, got)) return false;
        count -= got;
    }
    return true;
}

// RFC 9112, 7.1
bool ReadChunks(CBufferedInputStream& input, common::Budget room, IByteStream& body) {
    while (const auto line = ReadLine(input)) {
        const std::size_t digits = std::min(line->find_first_not_of("0123456789abcdefABCDEF"), line->size());
        const auto size = ParseWhole<std::uint64_t>(std::string_view(*line).substr(0, digits), 16);
        if (!size) {
            Trace(TraceSeverity::Error, kComponent, "Invalid chunk.");
            return false;
        }
        if (*size == 0) return ReadHeaders(input).has_value(); // trailers
        if (!room.Take(*size) || !CopyExactly(input, *size, body)) return false;
        const auto end = ReadLine(input);
        if (!end || !end->empty()) return false;
    }
    return false;
}

} // namespace

CURL::CURL(std::string_view url) : m_isValid(std::ranges::none_of(url, IsControl)) {
    static constexpr std::string_view scheme = "http:";
    if (url.starts_with(scheme)) url.remove_prefix(scheme.size());
    if (url.starts_with("//")) url.remove_prefix(2);
    url = url.substr(0, url.find('#'));
    const std::size_t end = std::min(url.find_first_of("/?"), url.size());
    std::string_view authority = url.substr(0, end);
    m_resource = url.substr(end);
    if (!m_resource.starts_with('/')) m_resource.insert(0, 1, '/');

    // A password may hold an '@' itself.
    if (const std::size_t at = authority.rfind('@'); at != authority.npos) {
        m_userInfo = Unescape(authority.substr(0, at));
        authority.remove_prefix(at + 1);
    }
    const std::size_t bracket =
        authority.starts_with('[') ? std::min(authority.find(']'), authority.size()) : 0;
    const std::size_t colon = std::min(authority.find(':', bracket), authority.size());
    m_host = authority.substr(0, colon);
    if (colon + 1 < authority.size())
        m_port = ParseWhole<std::uint16_t>(authority.substr(colon + 1)).value_or(0);
    m_isValid = m_isValid && !m_host.empty() && m_port != 0;
}

std::string CURL::GetURL() const {
    if (m_host.empty()) return {};
    return "http://" + m_host + (m_port == 80 ? "" : ":" + std::to_string(m_port)) + m_resource;
}

std::u16string RemoveUserInfo(std::u16string_view url) {
    const std::size_t scheme = std::min(url.find(u':') + 1, url.size());
    const std::size_t start = std::min(url.find_first_not_of(u'/', scheme), url.size());
    const std::u16string_view authority = url.substr(start, url.find_first_of(u"/?#", start) - start);
    const std::size_t at = authority.rfind(u'@');
    return std::u16string(url).erase(start, at == authority.npos ? 0 : at + 1);
}

CHTTP::CHTTP() {
    SetHeader("User-Agent", kLibraryName);
}

bool CHTTP::Connect(const std::string& host, std::uint16_t port, int timeoutSeconds) {
    if (!SetHeader("Host", port == 80 ? host : host + ":" + std::to_string(port))) return false;
    const bool isBracketed = host.starts_with('[') && host.ends_with(']');
    m_connection =
        MakeObject<CTCPStream>(isBracketed ? host.substr(1, host.size() - 2) : host, port, timeoutSeconds);
    return m_connection.IsValid();
}

bool CHTTP::SetHeader(std::string_view name, std::string_view value) {
    const bool isSafe = !name.empty() && name.find_first_of(": ") == name.npos &&
                        std::ranges::none_of(name, IsControl) && std::ranges::none_of(value, IsControl);
    if (isSafe) m_headers.SetAt(name, std::string(value));
    return isSafe;
}

bool CHTTP::SetBasicAuthorization(std::string_view userInfo) {
    return SetHeader("Authorization", "Basic " + Base64(userInfo));
}

bool CHTTP::SendRequest(std::string_view resource, Verb verb, std::span<const unsigned char> body) {
    if (!m_connection.IsValid() || (verb != Verb::Get && !body.data())) return false;
    const std::string head = BuildRequest(resource, verb, body.size());
    if (head.size() > kLongestRequest) return false;
    std::vector<unsigned char> request(head.begin(), head.end());
    request.insert(request.end(), body.begin(), body.end());
    return m_connection->WriteAll(request.data(), request.size());
}

std::string CHTTP::BuildRequest(std::string_view resource, Verb verb, std::size_t bodyLength) {
    if (verb == Verb::Get) {
        RemoveHeader("Content-Length");
    } else {
        SetHeader("Content-Length", std::to_string(bodyLength));
    }
    std::string request = verb == Verb::Get ? "GET " : verb == Verb::Post ? "POST " : "PUT ";
    request += resource.empty() ? "/" : Escape(resource);
    request += " HTTP/1.1\r\n";
    for (const auto& [name, value] : m_headers) request += name + ": " + value + "\r\n";
    return request + "\r\n";
}

CByteStreamPtr CHTTP::ReadResponse(int& status, std::uint64_t largest) {
    status = 0;
    if (!m_connection.IsValid()) return nullptr;
    CBufferedInputStream input(m_connection);
    const auto line = ReadLine(input);
    if (line && line->empty()) {
        status = 503;
        return nullptr;
    }
    const int replied = line ? ParseStatus(*line) : 0;
    // Nobody needs the page that comes with a refusal.
    if (replied != 0 && (replied < 200 || replied > 299)) {
        status = replied;
        return nullptr;
    }
    const auto framing = replied != 0 ? ReadHeaders(input) : std::nullopt;
    if (!framing) return nullptr;
    if (!framing->isChunked && framing->length.value_or(0) == 0) {
        status = replied;
        return nullptr;
    }

    // Nobody knows beforehand how much comes in chunks.
    CByteStreamPtr body;
    if (!framing->isChunked && *framing->length < kLargestInMemory) {
        body = MakeObject<CMemoryStream>();
    } else {
        body = MakeObject<CTempFileStream>();
    }
    const bool isWhole = framing->isChunked
                             ? ReadChunks(input, common::Budget(largest), *body)
                             : *framing->length <= largest && CopyExactly(input, *framing->length, *body);
    if (!isWhole) {
        Trace(TraceSeverity::Error, kComponent,
              framing->isChunked ? "Error while reading chunked transfer coding." : "The reply broke off.");
        return nullptr;
    }
    status = replied;
    return body;
}

platform::Code CHTTP::GetError() const {
    return m_connection ? m_connection->GetError() : kErrorUnknownFatal;
}

} // namespace BSE
