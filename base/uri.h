#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace BSE {

class CUriAuthority {
public:
    std::string text; // as written
    std::string userInformation;
    std::string host;
    std::int32_t port = 0; // 0 when none is given

    void Parse(std::string_view authority);
};

// A URI reference in its components (RFC 3986, 4.1). A component that is missing differs from one that is
// there but empty. Nothing is decoded, escaped or folded.
class CUriReference {
public:
    std::optional<std::string> scheme;
    std::optional<CUriAuthority> authority;
    std::string path;
    std::optional<std::string> query;
    std::optional<std::string> fragment;

    CUriReference() = default;
    explicit CUriReference(std::string_view text) { Parse(text); }

    void Parse(std::string_view text);
    // The whole text; what was parsed comes out as it went in.
    [[nodiscard]] std::string Compose() const;
    // Makes this reference absolute. One that has a scheme stays as it is, dots included.
    void Resolve(const CUriReference& base);
};

// Takes "." and ".." out of a path. Leading ".." of a relative path stay; a path that comes out empty is
// "./".
[[nodiscard]] std::string RemoveDotSegments(std::string_view path);

} // namespace BSE
