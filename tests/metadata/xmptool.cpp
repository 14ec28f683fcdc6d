// Metadata for judges and for a look by hand; messages go to standard error:
//     xmptool xml IN OUT        reads XML and writes its root element again
//     xmptool copy IN OUT       reads a packet and writes it as ours
//     xmptool compare A B       tells what differs between two packets
#include "metadata/xml/document.h"
#include "metadata/xmp/compare.h"
#include "metadata/xmp/packet.h"
#include "tests/toolsupport.h"

#include <fstream>
#include <string_view>

namespace {

BSE::CByteStreamPtr Open(const char* path) {
    return OpenFile(path, BSE::FileMode::Read);
}

bool Save(const char* path, const std::string& text) {
    return static_cast<bool>(std::ofstream(path, std::ios::binary) << text << std::flush);
}

bool CopyXml(const char* from, const char* to, CErrorPrinter& printer) {
    XML::CDocument document(&printer);
    return document.Parse(*Open(from)) && Save(to, XML::Serialize(*document.GetDocumentElement()));
}

bool CopyPacket(const char* from, const char* to, CErrorPrinter& printer) {
    const auto result = XMP::ReadPacket(Open(from), &printer);
    return result.meta && Save(to, WritePacket(*result.meta));
}

bool Compare(const char* left, const char* right, CErrorPrinter& printer) {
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
    CErrorPrinter printer;
    printer.SetReportLevel(BSE::ReportLevel::Everything);
    return !operation ? 2 : operation(arguments[2], arguments[3], printer) ? 0 : 1;
}
