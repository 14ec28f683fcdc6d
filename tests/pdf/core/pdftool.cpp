// Shows and copies PDF files from the command line, so that other programs can judge what this library reads
// and writes:
//
//     pdftool copy IN OUT [PASSWORD]         everything that the catalog and the information dictionary reach
//     pdftool dump IN [PASSWORD]             all objects, laid out like `qpdf --json`, with digests of data
//     pdftool stream IN NUMBER [PASSWORD]    the decoded data of one stream
#include "base/hash.h"
#include "base/unicode.h"
#include "pdf/core/file.h"
#include "pdf/core/traverser.h"
#include "tests/toolsupport.h"

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace {

using namespace PDF;

// The password is tried even when it is empty, and just after the file could be opened.
bool Open(CFile& file, const std::string& path, const std::string& password) {
    return file.Open(OpenFile(path, BSE::FileMode::Read, &file)) &&
           file.Authenticate(CTextString(BSE::ToUtf16(password)));
}

// Copies what the two dictionaries reach, through a single copier. The result is that of Close, so
// a target that can't be finished counts as a failure too.
bool Copy(CFile& source, const std::string& path, BSE::IErrorContext& errors) {
    CFile target(&errors);
    if (!target.Create(OpenFile(path, BSE::FileMode::CreateReadWrite, &target))) return false;
    const CVersion::Number version = source.GetFileVersion();
    target.SetVersion(version.major, version.minor);
    CObjectCopier copier(source, target);
    target.SetRoot(copier.Copy(source.GetRoot()));
    target.SetInfo(copier.Copy(source.GetInfo()));
    return target.Close();
}

// The cast matters where char is signed: the byte E9 would otherwise be extended to ffffffe9 and
// cut to ff by the buffer, which holds two digits and the final zero.
std::string ToHex(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", static_cast<unsigned char>(byte));
        text += digits;
    }
    return text;
}

// The result is a finished JSON value, either a quoted digest or a bare null, so callers must not
// put quotes around it.
std::string GetDigest(const BSE::CByteStreamPtr& stream) {
    unsigned char digest[BSE::CHashMD5::kLength];
    BSE::CHashMD5 hash;
    if (!stream.IsValid() || !hash.AddStream(stream.Get(), digest)) return "null";
    return '"' + ToHex({reinterpret_cast<const char*>(digest), sizeof digest}) + '"';
}

// Names and strings are bytes: "/" and "b:" lead their hexadecimal form.
void Print(const CObjectPtr& object) {
    switch (object.GetType()) {
    case ObjectType::None:
    // A stream's data has no JSON form here; Dump handles streams itself and passes their
    // dictionary.
    case ObjectType::Stream:
        std::fputs("null", stdout);
        return;
    case ObjectType::Boolean:
        std::fputs(object.GetBoolean() ? "true" : "false", stdout);
        return;
    case ObjectType::Integer:
        // The cast fits the argument to %lld on platforms where the 64-bit integer is a long.
        std::printf("%lld", static_cast<long long>(object.GetInteger64()));
        return;
    case ObjectType::Real:
        // Twelve significant digits, so reals that differ beyond them print alike.
        std::printf("%.12g", object.GetReal());
        return;
    case ObjectType::String:
        std::printf("\"b:%s\"", ToHex(object.GetString().GetBytes()).c_str());
        return;
    case ObjectType::Name:
        std::printf("\"/%s\"", ToHex(object.GetName()).c_str());
        return;
    // A reference is printed, not followed; this is what ends the recursion when objects refer to
    // each other in a circle.
    case ObjectType::Indirect:
        std::printf("\"%u %u R\"", object.GetObjNumber(), object.GetIndirect()->GetId().generation);
        return;
    case ObjectType::Array:
        std::putchar('[');
        for (int i = 0; i < object.GetSize(); ++i) {
            if (i > 0) std::putchar(',');
            Print(object[i]);
        }
        std::putchar(']');
        return;
    case ObjectType::Dictionary:
        std::putchar('{');
        const char* separator = "";
        // Entries leaves out keys with a null value, so /Empty null doesn't show in a dump.
        for (const auto& [key, value] : Entries(object)) {
            std::printf("%s\"/%s\":", separator, ToHex(key).c_str());
            Print(value);
            separator = ",";
        }
        std::putchar('}');
        return;
    }
}

void Dump(CFile& file) {
    // The first object found opens the outer brace with this; later ones get a comma instead, also
    // when numbers before them were skipped.
    const char* separator = "{";
    // Number 0 is left out, as it heads the list of free objects in a PDF file and holds no value.
    for (std::uint32_t number = 1; number < file.GetObjectCount(); ++number) {
        const CIndirectPtr object = file.GetInputObject(number);
        if (!object) continue;
        std::printf("%s\n\"obj:%u %u R\":", separator, number, object->GetId().generation);
        separator = ",";
        if (object.IsStream()) {
            std::fputs("{\"stream\":{\"dict\":", stdout);
            // GetDirect leads to the value itself; given the pointer to the object, Print would
            // write just its reference.
            Print(object.GetDirect()); // before decoding adds to it
            std::printf(",\"stored\":%s,\"decoded\":%s}}", GetDigest(object.GetStream()).c_str(),
                        GetDigest(object.GetDecodedStream()).c_str());
        } else {
            std::fputs("{\"value\":", stdout);
            Print(object.GetDirect());
            std::putchar('}');
        }
    }
    std::puts("\n}");
}

bool WriteStream(CFile& file, std::uint32_t number) {
    const BSE::CByteStreamPtr data = file.GetInputObject(number).GetDecodedStream();
    if (!data.IsValid()) return false;
    std::vector<unsigned char> block(65536);
    // Read tells how much it got; the last block may be short, and 0 ends the loop.
    while (const std::uint64_t got = data->Read(block.data(), block.size()))
        std::fwrite(block.data(), 1, got, stdout);
    // Output may still sit in the buffer, so a failure to write it shows up at the flush and
    // reaches the exit status.
    return std::fflush(stdout) == 0;
}

} // namespace

// Exit status 2 means wrong usage, 1 that the file couldn't be opened or the command failed, and 0
// success; scripts rely on the difference between zero and the rest.
int main(int count, char** arguments) {
    const std::vector<std::string> words(arguments + 1, arguments + count);
    const std::string command = words.empty() ? "" : words[0];
    // The number of words before the optional password, command included. For copy it is 3, so
    // words[3] is the password if there is one; 0 marks an unknown command.
    const std::size_t own = command == "dump" ? 2 : command == "copy" || command == "stream" ? 3 : 0;
    if (own == 0 || words.size() < own) {
        std::fputs("usage: pdftool copy IN OUT | dump IN | stream IN NUMBER  [PASSWORD]\n", stderr);
        return 2;
    }
    // Declared before the file, which keeps its address, so that it is destroyed after it.
    CErrorPrinter errors;
    CFile file(&errors);
    if (!Open(file, words[1], words.size() > own ? words[own] : "")) return 1;
    if (command == "copy") return Copy(file, words[2], errors) ? 0 : 1;
    // Text that isn't a number becomes 0.
    if (command == "stream") return WriteStream(file, std::strtoul(words[2].c_str(), nullptr, 10)) ? 0 : 1;
    Dump(file);
    return 0;
}
