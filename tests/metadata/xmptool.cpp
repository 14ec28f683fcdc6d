// Metadata for judges and for a look by hand; messages go to standard error:
//     xmptool xml IN OUT        reads XML and writes its root element again
//     xmptool copy IN OUT       reads a packet and writes it as ours
//     xmptool compare A B       tells what differs between two packets
#include "base/errorhandlers.h"
#include "base/streams/filestream.h"
#include "base/unicode.h"
#include "metadata/xml/document.h"
#include "metadata/xmp/compare.h"
#include "metadata/xmp/packet.h"

#include <fstream>
#include <iostream>
#include <string_view>

namespace {

class CPrinter final : public BSE::CErrorHandler {
public:
    CPrinter() { SetReportLevel(BSE::ReportLevel::Everything); }

protected:
    void Handle(BSE::CErrorPtr error) override { std::cerr << BSE::ToUtf8(error->GetMessage()) << '\n'; }
};

BSE::CByteStreamPtr Open(const char* path) {
    return new BSE::CFileStream(BSE::ToUtf16(path), BSE::FileMode::Read, nullptr);
}

bool Save(const char* path, const std::string& text) {
    return static_cast<bool>(std::ofstream(path, std::ios::binary) << text << std::flush);
}

bool CopyXml(const char* from, const char* to, CPrinter& printer) {
    XML::CDocument document(&printer);
    return document.Parse(*Open(from)) && Save(to, XML::Serialize(*document.GetDocumentElement()));
}

bool CopyPacket(const char* from, const char* to, CPrinter& printer) {
    const auto result = XMP::ReadPacket(Open(from), &printer);
    return result.meta && Save(to, WritePacket(*result.meta));
}

bool Compare(const char* left, const char* right, CPrinter& printer) {
    const auto a = XMP::ReadPacket(Open(left), &printer);
    const auto b = XMP::ReadPacket(Open(right), &printer);
    return a.meta && b.meta && XMP::ReportDifferences(*a.meta, *b.meta);
}

} // namespace

int main(int count, char** arguments) {
    const std::string_view command = count == 4 ? arguments[1] : "";
    const auto operation = command == "xml"       ? CopyXml
                           : command == "copy"    ? CopyPacket
                           : command == "compare" ? Compare
                                                  : nullptr;
    CPrinter printer;
    return !operation ? 2 : operation(arguments[2], arguments[3], printer) ? 0 : 1;
}
