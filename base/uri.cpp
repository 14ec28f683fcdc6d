/*
 * Cuts a URI reference into its components, writes it out again and resolves it against a base.
 * Parsing takes pieces off the front of one shrinking view, so the steps must keep the order
 * scheme, authority, path, query, fragment. Resolving fills gaps from the base and stops early
 * when the reference has its own scheme or authority; a merged path loses its dot segments last.
 */
#include "base/uri.h"

#include "common/checked.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace BSE {

namespace {

// Cuts off and returns what stands before the first of `ends`.
std::string_view TakeUntil(std::string_view& text, std::string_view ends) {
    // When none of `ends` occurs, npos makes substr take everything, so the last component needs
    // no case of its own.
    const std::string_view part = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(part.size());
    return part;
}

bool Take(std::string_view& text, std::string_view start) {
    if (!text.starts_with(start)) return false;
    text.remove_prefix(start.size());
    return true;
}

std::string MergePaths(std::string path, std::string_view base) {
    // A base of "/a/b" puts "/a/" in front. Without a slash rfind gives npos, which plus one is 0,
    // and nothing is added.
    if (!path.starts_with('/')) path.insert(0, base.substr(0, base.rfind('/') + 1));
    return RemoveDotSegments(path);
}

} // namespace

void CUriAuthority::Parse(std::string_view authority) {
    *this = {};
    text = authority;
    if (const std::size_t at = authority.find('@'); at != authority.npos) {
        userInformation = authority.substr(0, at);
        authority.remove_prefix(at + 1);
    }
    host = TakeUntil(authority, ":");
    if (Take(authority, ":")) {
        const long number = std::strtol(std::string(authority).c_str(), nullptr, 10);
        port = common::CheckedCast<std::int32_t>(number).value_or(0);
    }
}

void CUriReference::Parse(std::string_view text) {
    *this = {};
    // A colon behind a slash, "?" or "#" ends no scheme: "a/b:c" is all path.
    if (const std::size_t end = text.find_first_of(":/?#"); end != text.npos && text[end] == ':') {
        scheme = text.substr(0, end);
        text.remove_prefix(end + 1);
    }
    if (Take(text, "//")) authority.emplace().Parse(TakeUntil(text, "/?#"));
    path = TakeUntil(text, "?#");
    if (Take(text, "?")) query = TakeUntil(text, "#");
    if (Take(text, "#")) fragment = text;
}

std::string CUriReference::Compose() const {
    std::string text;
    if (scheme) text += *scheme + ':';
    if (authority) text += "//" + authority->text;
    text += path;
    if (query) text += '?' + *query;
    if (fragment) text += '#' + *fragment;
    return text;
}

void CUriReference::Resolve(const CUriReference& base) {
    if (scheme) return;
    scheme = base.scheme;
    if (authority) return;
    authority = base.authority;
    if (path.empty()) {
        path = base.path;
        if (!query) query = base.query;
        return;
    }
    const bool atRoot = base.authority && !base.authority->text.empty() && base.path.empty();
    path = MergePaths(path, atRoot ? "/" : base.path);
}

std::string RemoveDotSegments(std::string_view path) {
    if (path.empty()) return {};
    std::string result;
    if (Take(path, "/")) result = "/";
    const bool isRelative = result.empty();
    std::vector<std::string_view> kept;
    while (!path.empty()) {
        // A segment keeps its slash. The last one may have none; the minimum then turns npos into
        // the whole rest.
        const std::string_view segment = path.substr(0, std::min(path.find('/'), path.size() - 1) + 1);
        path.remove_prefix(segment.size());
        if (segment == "." || segment == "./") continue;
        // "/a/../../b" keeps "a/", drops it again, has nothing to drop for the second ".." and
        // ends as "/b".
        if (segment != ".." && segment != "../")
            kept.push_back(segment);
        else if (!kept.empty())
            kept.pop_back();
        else if (isRelative)
            result += "../";
    }
    for (std::string_view segment : kept) result += segment;
    return result.empty() ? "./" : result;
}

} // namespace BSE
