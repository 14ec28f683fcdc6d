// What the classes behind CFile share. Only for this folder.
#pragma once

#include "pdf/core/copymap.h"
#include "pdf/core/filereader.h"
#include "pdf/core/filewriter.h"
#include "pdf/core/recentvalues.h"
#include "pdf/core/sharedvalues.h"
#include "pdf/core/streamobject.h"
#include "pdf/core/xref.h"

#include <array>
#include <memory>

namespace PDF {

// Lives from one Close of the file to the next.
//
// Positions kept anywhere (in the table, in objects, in Prev entries) count from the "%PDF-" marker: bytes
// before it are tolerated. Only the reads and writes of the stream itself add the header's position.
struct CFileParts {
    explicit CFileParts(CFile& file) noexcept : table(file), copies(file), reader(file), writer(file) {}

    struct Trailer {
        CObjectPtr root;
        CObjectPtr encrypt;
        CObjectPtr info;
        std::array<CString, 2> id;
    };

    // What the JBIG2 images read last have in common; thousands may share it.
    struct JBIG2Globals {
        std::uint32_t number = 0; // of the object
        BSE::CByteStreamPtr data; // null when there is none to be read
        bool isTooLarge = false;
    };

    std::u16string name; // given by a host; outlasts a Close
    CVersion version;    // what reports are judged by; none for a new file
    bool linearize = false;

    std::shared_ptr<CStreamSource> source; // null while there is no stream
    std::int64_t inputLength = 0;          // when it was opened
    CFileParser::Header header;            // the version is raised by that of the catalog
    Trailer trailer;
    CRecentValues recentValues; // objects take themselves off when the table goes
    CSharedValues sharedValues;
    JBIG2Globals jbig2Globals;
    CXRefTable table;
    CCopyMap copies;
    CFileReader reader;
    CFileWriter writer;
};

} // namespace PDF
