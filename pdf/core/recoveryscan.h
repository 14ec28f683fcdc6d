// Finds the objects of a file that lost its cross-reference table.
#pragma once

#include "base/streams/literalsearch.h"
#include "pdf/core/xref.h"

#include <vector>

namespace PDF {

// Reads a whole file once, looking only for the keywords that objects, streams and trailers begin with. The
// data of streams are skipped: what looks like an object there is none. Where a number occurs more than once,
// the last one holds. What the end of the file cuts off is entered as the oldest word on its object.
//
// Positions of objects count from the header, those of ranges from the start of the input.
class CRecoveryScan {
public:
    struct Range {
        std::int64_t begin = 0;
        std::int64_t end = 0;
    };
    struct Place {
        std::uint32_t number = 0;
        std::int64_t position = 0;
    };

    CRecoveryScan(const BSE::CByteStreamPtr& input, std::int64_t headerOffset);

    void Run(CXRefTable& found);
    // What may be trailer dictionaries, those of cross-reference streams included, in the order of the file.
    [[nodiscard]] const std::vector<Range>& GetTrailers() const { return m_trailers; }
    [[nodiscard]] const std::vector<Place>& GetObjectStreams() const { return m_objectStreams; }
    // Where the rows of the tables behind the newest cross-reference stream begin.
    [[nodiscard]] const std::vector<std::int64_t>& GetNewestTables() const { return m_newestTables; }

private:
    void EnterObject(std::int64_t keyword, CXRefTable& found);
    void LeaveCutObject(CXRefTable& found) const;
    [[nodiscard]] std::int64_t SkipStream(std::int64_t keyword);

    std::shared_ptr<BSE::CFileWindow> m_window;
    BSE::CStreamEndSearch m_streamEnds;
    std::int64_t m_headerOffset;
    Place m_object;                 // the one that the scan is in; number 0 when it is in none
    std::int64_t m_objectValue = 0; // where its value begins
    CXRefTable::Entry m_replaced;   // what was known of it before
    std::vector<Range> m_trailers;
    std::vector<Place> m_objectStreams;
    std::vector<std::int64_t> m_newestTables;
};

} // namespace PDF
