// Passes standard input through one image filter to standard output, for judges that are programs of their
// own:
//     imagetool encode|decode FILTER [NAME=NUMBER ...]
// where the names are those of the filter's parameters. Decoded rows come without a header.
#include "base/filters/dct.h"
#include "base/filters/fax.h"
#include "base/filters/jbig2.h"
#include "base/filters/jpx.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"

#include <cstdlib>
#include <map>
#include <string>

namespace {

using namespace BSE;

// What the arguments leave out keeps the parameter's own default.
class CSettings {
public:
    CSettings(int count, char** arguments) {
        for (int i = 0; i < count; ++i) {
            const std::string argument = arguments[i];
            const std::size_t sign = argument.find('=');
            // K=-1 is stored as -1 under K. A name that is given twice keeps its last number, and
            // text that is no number counts as 0.
            m_values[argument.substr(0, sign)] = std::atoi(arguments[i] + sign + 1);
        }
    }
    template <typename T>
    void Get(const char* name, T& value) const {
        // The cast lets one number serve integers, flags and enumerations, so a color space is
        // given by its numeric value. Names that nobody asks for are ignored without a word, so a
        // misspelled one just leaves the default.
        if (const auto found = m_values.find(name); found != m_values.end())
            value = static_cast<T>(found->second);
    }

private:
    std::map<std::string, int> m_values;
};

CCCITTFaxParameters FaxParameters(const CSettings& settings) {
    CCCITTFaxParameters parameters;
    settings.Get("K", parameters.K);
    settings.Get("Columns", parameters.Columns);
    settings.Get("Rows", parameters.Rows);
    settings.Get("BlackIs1", parameters.BlackIs1);
    settings.Get("EncodedByteAlign", parameters.EncodedByteAlign);
    settings.Get("EndOfLine", parameters.EndOfLine);
    settings.Get("EndOfBlock", parameters.EndOfBlock);
    settings.Get("IsRowAligned", parameters.IsRowAligned);
    settings.Get("IsLowBitFirst", parameters.IsLowBitFirst);
    return parameters;
}

template <typename Parameters>
Parameters ImageParameters(const CSettings& settings) {
    Parameters parameters;
    settings.Get("Width", parameters.Width);
    settings.Get("Height", parameters.Height);
    // Decided at compile time for each type, so one function serves parameters with different
    // members. Only Components is tested: a type that has it must have ColorSpace and Quality as
    // well, or this won't compile.
    if constexpr (requires { parameters.Components; }) {
        settings.Get("Components", parameters.Components);
        settings.Get("ColorSpace", parameters.ColorSpace);
        settings.Get("Quality", parameters.Quality);
    }
    if constexpr (requires { parameters.ColorTransform; })
        settings.Get("ColorTransform", parameters.ColorTransform);
    if constexpr (requires { parameters.BitsPerComponent; })
        settings.Get("BitsPerComponent", parameters.BitsPerComponent);
    return parameters;
}

CByteStreamPtr MakeEncoder(const std::string& name, CByteStreamPtr target, const CSettings& settings) {
    if (name == "fax") return new CCCITTFaxEncodeFilter(target, FaxParameters(settings), nullptr);
    if (name == "dct")
        return new CDCTEncodeFilter(target, ImageParameters<CDCTParameters>(settings), nullptr);
    if (name == "jbig2")
        return new CJBIG2EncodeFilter(target, ImageParameters<CJBIG2Parameters>(settings), nullptr);
    if (name == "jpx")
        return new CJPXEncodeFilter(target, ImageParameters<CJPXParameters>(settings), nullptr);
    // An unknown name gives null, which main answers with status 2.
    return nullptr;
}

CByteStreamPtr MakeDecoder(const std::string& name, CByteStreamPtr source, const CSettings& settings) {
    if (name == "fax") {
        CCCITTFaxParameters parameters = FaxParameters(settings);
        return new CCCITTFaxDecodeFilter(source, &parameters, nullptr);
    }
    if (name == "dct") {
        auto parameters = ImageParameters<CDCTParameters>(settings);
        return new CDCTDecodeFilter(source, &parameters, nullptr);
    }
    // These two get no parameters, so NAME=NUMBER arguments have no effect when they decode.
    if (name == "jbig2") return new CJBIG2DecodeFilter(source, nullptr, nullptr);
    if (name == "jpx") return new CJPXDecodeFilter(source, nullptr, nullptr);
    return nullptr;
}

} // namespace

int main(int count, char** arguments) {
    // Status 2 means a wrong call and 1 that the data or the streams failed, so a judge can tell
    // them apart.
    if (count < 3) return 2;
    const CSettings settings(count - 3, arguments + 3);
    // Any other word means decoding.
    const bool encodes = std::string(arguments[1]) == "encode";
    const auto standard = MakeObject<CFileStream>(std::u16string_view(), FileMode::Read, nullptr);
    CByteStreamPtr input = MakeObject<CMemoryStream>(); // codecs read in any order
    // The copying leaves the position at the end, so without Rewind the filter would find nothing
    // to read.
    if (!input->CopyFrom(standard.Get(), kToEnd) || !input->Rewind()) return 1;
    CByteStreamPtr output = new CFileStream({}, FileMode::CreateReadWrite, nullptr);
    // A filter takes the place of the stream it works on: an encoder stands in front of the output
    // and is written to, a decoder in front of the input and is read from. The copying below is
    // then the same for both directions.
    CByteStreamPtr& filtered = encodes ? output : input;
    filtered =
        encodes ? MakeEncoder(arguments[2], output, settings) : MakeDecoder(arguments[2], input, settings);
    if (!filtered) return 2;
    // What was made of damaged data is written as well.
    const bool isWhole = filtered->IsValid() && output->CopyFrom(input.Get(), kToEnd);
    // Finish comes first in the condition so that it runs even after a failed copy; an encoder
    // needs it to write its last data.
    return output->Finish() && isWhole ? 0 : 1;
}
