/*
 * Follows an error from its code to the reader. A code decides severity and message text, named
 * properties fill the placeholders of that text, and contexts add properties while a report climbs
 * through their parents to a handler. The handler then records, filters or prints what arrives.
 * CErrorRecorder stands at the end of most chains, so the tests can look at the errors and codes
 * that got through.
 */
#include "base/error.h"
#include "base/errorcodes.h"
#include "base/errorcontext.h"
#include "base/errorhandlers.h"
#include "base/streams/memory.h"
#include "tests/errorrecorder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <string>

using namespace BSE;

namespace {

// Keeps what reaches the root of a chain.
class CPlace : public CBasicErrorContext {
public:
    CPlace(IErrorContext* parent, const char* name, int value)
        : CBasicErrorContext(parent), m_name(name), m_value(value) {}
    void AddContext(IError& error) override { error.GetProperties().SetInt(m_name, m_value); }

private:
    // Only the pointer is kept, so the name has to outlive the context; the tests pass string
    // literals.
    const char* m_name;
    int m_value;
};

} // namespace

TEST(Messages, GeneratedFilesAreUpToDate) {
    const std::string command = "python3 " KALVEX_TEST_DIR "/../../scripts/messages.py --check";
    EXPECT_EQ(std::system(command.c_str()), 0);
}

TEST(Messages, SomeCodesHaveTwoNamesAndSomeNoText) {
    EXPECT_EQ(CError(VANTORIL_E_FONTPROG).GetMessage(), CError(PDF_CREATOR_E_FONTPROG).GetMessage());
    EXPECT_EQ(CError(VANTORIL_E_FONTNOTFOUND).GetMessage(), u"The font cannot be found.");
    // These codes have no text at all, which is nullopt and not an empty string.
    for (const std::uint32_t code :
         {BSE_INFO_UNITTEST1, BSE_WARNING_UNITTEST1, BSE_ERROR_UNITTEST1, BSE_ERROR_UNITTEST2})
        EXPECT_EQ(FindMessage(code), std::nullopt) << code;
}

TEST(Error, SeverityFollowsTheCode) {
    EXPECT_EQ(CError(PDF_E_FILEOPEN).GetSeverity(), Severity::Error);
    EXPECT_EQ(CError(PDF_W_BINARY).GetSeverity(), Severity::Warning);
    EXPECT_EQ(CError(PDF_I_VERSION).GetSeverity(), Severity::Information);
    // A small code without severity bits counts as information here, although the report levels
    // below treat it like an error.
    EXPECT_EQ(CError(5).GetSeverity(), Severity::Information);
}

TEST(Error, FillsTheFieldsOfItsMessage) {
    CError error(BSE_E_HTTP_REQ); // Failed to send HTTP %verb% request to http://%host%%resource%.
    CErrorProperties& properties = error.GetProperties();
    // 0xFF cannot occur in UTF-8, so the message shows U+FFFD in its place.
    properties.SetText("host", "h\xFF");
    properties.SetInt("verb", -12);
    // The first value of a name stays: the message still says -12. Only after Remove does a new
    // value take hold.
    properties.SetInt("verb", 2);
    EXPECT_EQ(error.GetMessage(), u"Failed to send HTTP -12 request to http://h\uFFFD%resource%.");
    // Building the message marks the properties it used; CStreamErrorHandler lists the ones left
    // over.
    EXPECT_TRUE(properties.Find("verb")->used);
    properties.Remove("verb");
    properties.SetInt("verb", 2);
    EXPECT_EQ(error.GetMessage(), u"Failed to send HTTP 2 request to http://h\uFFFD%resource%.");

    // The clone is taken before "resource" is set and must not see it, so the two errors may not
    // share their properties.
    const CErrorPtr copy = error.Clone();
    properties.SetReal("resource", 0.5);
    EXPECT_EQ(error.GetMessage(), u"Failed to send HTTP 2 request to http://h\uFFFD0.5.");
    EXPECT_EQ(copy->GetProperties().Find("resource"), nullptr);
    // An unknown code gives an empty message, not a failure.
    EXPECT_EQ(CError(0x12345678).GetMessage(), u"");
}

TEST(Error, KeepsTheMeaningOfExceptions) {
    const auto codeOf = [](auto thrown) {
        return ErrorFromException(std::make_exception_ptr(thrown))->GetCode();
    };
    EXPECT_EQ(codeOf(std::bad_alloc()), BSE_ERROR_MEMORY_ALLOCATE);
    EXPECT_EQ(codeOf(CError(PDF_E_FILEOPEN)), PDF_E_FILEOPEN);
    // An int is neither an allocation failure nor a CError, so it falls back to the general fatal
    // code.
    EXPECT_EQ(codeOf(7), PDF_E_FATAL);
}

TEST(ErrorHandler, RecordsEverythingAndPassesWhatItsLevelAllows) {
    const std::uint32_t information = PDF_I_VERSION, warning = PDF_W_BINARY, error = PDF_E_FILEOPEN,
                        plain = 5;
    // Level 0 passes nothing, and 1 to 3 add errors, warnings and information in turn. The plain
    // code 5 passes from level 1 on, and a level out of range, such as 9, acts like 1.
    const struct {
        int level;
        std::vector<std::uint32_t> passed;
    } cases[] = {
        {0, {}},
        {1, {error, plain}},
        {2, {warning, error, plain}},
        {3, {information, warning, error, plain}},
        {9, {error, plain}},
    };
    for (const auto& test : cases) {
        // Flags and last code add up over a handler's life, so each level needs a fresh one.
        CErrorRecorder handler;
        handler.SetReportLevel(test.level);
        for (const std::uint32_t code : {information, warning, error, plain}) ReportError(&handler, code);
        std::vector<std::uint32_t> passed;
        for (const CErrorPtr& each : handler.errors) passed.push_back(each->GetCode());
        EXPECT_EQ(passed, test.passed) << test.level;
        // Last code and flags cover all four reports, even at level 0 where none is passed on.
        EXPECT_EQ(handler.GetLastCode(), plain);
        EXPECT_EQ(handler.GetFlags(), information | warning | error | 0x80000000);
    }
}

TEST(ErrorHandler, ContextsTellThePlaceNearestFirst) {
    CErrorRecorder handler;
    // The report goes from page to document to handler. Page sets "n" to 2 first, and as the first
    // value stays, document's 1 changes nothing. The pushed context has no parent and is asked by
    // the handler itself.
    CPlace document(&handler, "n", 1), page(&document, "n", 2), extra(nullptr, "stacked", 3);
    handler.PushContext(&extra);
    page.Report(std::make_unique<CError>(PDF_E_FILEOPEN));
    ASSERT_EQ(handler.errors.size(), 1u);
    const CErrorProperties& properties = handler.errors[0]->GetProperties();
    EXPECT_EQ(properties.Find("n")->GetInt(), 2);
    EXPECT_EQ(properties.Find("stacked")->GetInt(), 3);
    EXPECT_EQ(GetErrorHandler(&page), &handler);

    // Without a parent there is no handler to find; the report must end quietly.
    CBasicErrorContext lost;
    lost.Report(std::make_unique<CError>(PDF_E_FILEOPEN));
    EXPECT_EQ(GetErrorHandler(&lost), nullptr);
}

TEST(StreamErrorHandler, PrintsWhatTheMessageLeavesOut) {
    const auto output = MakeObject<CMemoryStream>();
    CStreamErrorHandler handler(output, TextEncoding::Utf8);
    auto error = std::make_unique<CError>(BSE_E_TCP_CONN);
    error->GetProperties().SetText("host", u"h\u00E9");
    error->GetProperties().SetInt("port", 80);
    // The message has no place for this property, so it appears on a line of its own below, unlike
    // host and port.
    error->GetProperties().SetText("File", "a.pdf");
    handler.Report(std::move(error));
    const CFormatArgument arguments[] = {"a.pdf"};
    handler.ReportMessage(PDF_M_CONVOPEN, arguments);
    std::vector<unsigned char> bytes;
    // Writing left the position at the end of the stream.
    output->Rewind();
    output->ReadToEnd(bytes);
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()),
              "\xEF\xBB\xBF"
              "0x8030001D - E - Failed to establish TCP connection to h\xC3\xA9:80.\r\n"
              "    - File: a.pdf\r\n"
              "- Opening file a.pdf.\r\n");
}

TEST(ApiErrorHandler, KeepsTheLastError) {
    CAPIErrorHandler handler;
    EXPECT_EQ(handler.GetLastError(), nullptr);
    ReportError(&handler, PDF_E_FILEOPEN);
    ReportError(&handler, BSE_E_UTF8);
    ReportError(&handler, PDF_W_BINARY);
    // The later warning moves the last code but leaves the last error alone.
    EXPECT_EQ(handler.GetLastError()->GetCode(), BSE_E_UTF8);
    EXPECT_EQ(handler.GetLastCode(), PDF_W_BINARY);
}
