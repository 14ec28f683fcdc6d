/*
 * Turns a path or URL into one readable stream, choosing the source by the scheme in front. Plain
 * HTTP is fetched completely before the stream is returned, other web addresses go to the plug-in
 * stream, and the rest is opened as a file, which is copied to a temporary one when it can't seek.
 * Failures of the HTTP client become error objects here, because the client itself only returns
 * codes.
 */
#include "base/net/inputstream.h"

#include "base/errorcodes.h"
#include "base/net/http.h"
#include "base/net/inetstream.h"
#include "base/streams/filestream.h"
#include "base/streams/filter.h"
#include "base/unicode.h"

#include <initializer_list>
#include <utility>

namespace BSE {
namespace {

// A server that says nothing for so long won't say any more.
constexpr int kTimeoutSeconds = 120;

void Report(IErrorContext* context, std::uint32_t code,
            std::initializer_list<std::pair<const char*, std::string_view>> texts,
            std::initializer_list<std::pair<const char*, std::int64_t>> numbers = {}) {
    auto error = std::make_unique<CError>(code);
    for (const auto& [name, text] : texts) error->GetProperties().SetText(name, text);
    for (const auto& [name, number] : numbers) error->GetProperties().SetInt64(name, number);
    ReportError(context, std::move(error));
}

// False when the request didn't get out, which has been reported then.
bool Request(CHTTP& client, const CURL& url, IErrorContext* context) {
    // An invalid URL skips the connection and ends in the request error below. A failed connection
    // returns early, so that it is reported once, with its own code.
    if (url.IsValid()) {
        if (!client.Connect(url.GetHost(), url.GetPort(), kTimeoutSeconds)) {
            Report(context, BSE_E_TCP_CONN, {{"host", url.GetHost()}}, {{"port", url.GetPort()}});
            return false;
        }
        // Has to be set before the request is sent, as it travels in the headers.
        if (!url.GetUserInfo().empty()) client.SetBasicAuthorization(url.GetUserInfo());
        if (client.SendRequest(url.GetResource())) return true;
    }
    Report(context, BSE_E_HTTP_REQ,
           {{"verb", "GET"}, {"host", url.GetHost()}, {"resource", url.GetResource()}});
    return false;
}

CByteStreamPtr Fetch(std::u16string_view address, IErrorContext* context) {
    const CURL url(ToUtf8(address));
    CHTTP client;
    CByteStreamPtr body;
    int status = 200; // hosts know a failed request by the last error, which tells this number
    if (Request(client, url, context)) body = client.ReadResponse(status);
    // There are three ways to get here. A request that didn't get out was reported already and
    // leaves 200, so a second error with 200 follows. A reply that broke off sets 0, and the
    // connection's error is reported. A refusal such as 404 is reported with that number.
    if (!body.IsValid()) {
        const std::string shown = ToUtf8(RemoveUserInfo(address));
        if (status == 0) {
            Report(context, BSE_E_TCP_RESP, {{"url", shown}}, {{"code", client.GetError()}});
        } else {
            Report(context, BSE_E_HTTP_RESP, {{"url", shown}}, {{"code", status}});
        }
    }
    // Wrapped even when the body is null, so that the caller gets an object to ask. The name comes
    // from the parsed URL, without user information.
    return MakeObject<CDelegateFilter>(body, ToUtf16(url.GetURL()));
}

// Documents are read from their end: what comes through a pipe is gathered first.
CByteStreamPtr MakeSeekable(CByteStreamPtr stream) {
    // A stream that didn't open goes back as it is, for the caller to find out.
    if (!stream.IsValid() || stream->IsSeekable()) return stream;
    const auto copy = MakeObject<CTempFileStream>();
    // The copy stands at its end after writing and must be rewound. If either step fails, a stream
    // without a file is returned instead of half a document.
    if (!copy->CopyFrom(stream.Get(), kToEnd) || !copy->Rewind())
        return MakeObject<CFileStream>(platform::File());
    // Keeps the name of the source; the temporary file's name would mean nothing to the caller.
    return MakeObject<CDelegateFilter>(copy, stream->GetName());
}

} // namespace

CByteStreamPtr OpenInputStream(std::u16string_view pathOrUrl, IErrorContext* context) {
    // Must be tested before IsWebAddress, which accepts "http:" too and would send it to the
    // plug-in.
    if (pathOrUrl.starts_with(u"http:")) return Fetch(pathOrUrl, context);
    if (IsWebAddress(pathOrUrl)) return MakeObject<CInetStream>(pathOrUrl);
    if (pathOrUrl.empty()) return MakeObject<CFileStream>(platform::File()); // not the standard input
    return MakeSeekable(MakeObject<CFileStream>(pathOrUrl, FileMode::Read, context));
}

bool IsWebAddress(std::u16string_view text) {
    return text.starts_with(u"http:") || text.starts_with(u"https:") || text.starts_with(u"ftp:");
}

bool IsHttpUrl(std::u16string_view text) {
    // Stricter than IsWebAddress, which is content with "http:" without slashes and also takes
    // "ftp:".
    return text.starts_with(u"http://") || text.starts_with(u"https://");
}

} // namespace BSE
