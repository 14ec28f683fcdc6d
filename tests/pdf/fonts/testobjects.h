// Objects from their text, for tests of what fonts are made of.
#pragma once

#include "base/streams/memory.h"
#include "pdf/core/file.h"
#include "pdf/core/parser.h"
#include "pdf/core/streamobject.h"

#include <string_view>

// The length comes from the view, so zero bytes within the data are kept.
inline BSE::CByteStreamPtr MakeStream(std::string_view bytes) {
    return BSE::MakeObject<BSE::CMemoryStream>(
        std::span(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
}

inline PDF::CObjectPtr ParseObject(std::string_view text) {
    PDF::CParser parser(nullptr, BSE::MakeObject<BSE::CBufferedInputStream>(MakeStream(text)));
    // The parser starts from the scanner's current token, so the first one must be fetched
    // beforehand.
    parser.GetScanner().GetToken();
    return parser.ParseObject();
}

// Streams are indirect objects in PDF, so this one is created in the file. The dictionary is set
// first, then the data is attached to it.
inline PDF::CObjectPtr MakeStreamObject(PDF::CFile& file, std::string_view data,
                                        std::string_view dictionary = "<<>>") {
    const PDF::CIndirectPtr object = file.NewObject();
    object->SetValueObject(ParseObject(dictionary));
    object->SetStreamObject(PDF::Make<PDF::CStreamObject>(MakeStream(data)));
    return object;
}
