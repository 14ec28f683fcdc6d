/*
 * Gathers the entries of a cross-reference table into rows and writes them as a classic text table
 * or as a Flate-encoded binary stream, then writes the closing lines of the file. Both writers
 * take their rows from GetRows, so the two forms follow the same rules on what a section lists.
 * The offset that they return is meant for WriteTrailer, which therefore comes last. After a
 * stream section it needs no dictionary, because the trailer's entries already stand in that of
 * the stream.
 */
#include "pdf/core/filegenerator.h"

#include "pdf/core/file.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::uint32_t kFirstFreeGeneration = 65535;

// Never less than 2 bytes, so that the generation 65535 of object 0 fits. 70000 takes 3.
int GetWidth(std::uint64_t largest) {
    return largest < 1u << 16 ? 2 : largest < 1u << 24 ? 3 : largest <= 0xFFFFFFFF ? 4 : 8;
}

// Pads with zeros on the left and never cuts: 4711 at width 10 becomes 0000004711.
std::string ToDigits(std::uint64_t value, std::size_t width) {
    std::string digits = std::to_string(value);
    if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
    return digits;
}

} // namespace

// Free entries form a chain in the order of their numbers, which begins at object 0 (ISO 32000-1, 7.5.4).
std::vector<CFileGenerator::Row> CFileGenerator::GetRows(const CXRefTable& table, std::int64_t newFrom) {
    std::vector<Row> rows{{0, 0, 0, kFirstFreeGeneration}};
    // An index into `rows`, not an object number. It starts at the row of object 0, the head of
    // the chain.
    std::size_t lastFree = 0;
    for (std::uint32_t number = 1; number < table.GetCount(); ++number) {
        const CXRefTable::Entry& entry = table.GetEntry(number);
        if (entry.kind == CXRefTable::Kind::Used && entry.position >= 0) {
            if (entry.position >= newFrom)
                rows.push_back({number, 1, static_cast<std::uint64_t>(entry.position), entry.generation});
        } else if (entry.kind == CXRefTable::Kind::Compressed) {
            if (newFrom == 0) rows.push_back({number, 2, entry.streamNumber, entry.streamIndex});
        } else {
            // The previous free row learns its successor only now. With 3 and 5 free, row 0 leads
            // to 3, 3 to 5, and 5 keeps 0, which closes the chain.
            rows[lastFree].second = number;
            lastFree = rows.size();
            rows.push_back({number, 0, 0, 0});
        }
    }
    // An update that frees nothing doesn't need the head of the chain.
    if (newFrom != 0 && lastFree == 0) rows.erase(rows.begin());
    return rows;
}

std::int64_t CFileGenerator::WriteXRefTable(const CXRefTable& table, std::int64_t newFrom) {
    const std::vector<Row> rows = GetRows(table, newFrom);
    const std::int64_t start = Tell();
    BSE::CBufferedOutputStream& output = GetOutput();
    output.WriteString("xref\n");
    // In an update each free entry is a subsection of its own.
    const auto continues = [&](const Row& row, const Row& next) {
        return next.number == row.number + 1 && (newFrom == 0 || (row.type == 1 && next.type == 1));
    };
    for (auto row = rows.begin(); row != rows.end();) {
        // Each row takes 20 bytes: 10 digits, a space, 5 digits, a space, the letter and two bytes
        // of line end. CFileParser::ReadXRefTableFast counts on these widths.
        auto end = row + 1;
        while (end != rows.end() && continues(end[-1], *end)) ++end;
        output.WriteString(std::to_string(row->number) + ' ' + std::to_string(end - row) + '\n');
        for (; row != end; ++row)
            output.WriteString(ToDigits(row->second, 10) + ' ' + ToDigits(row->third, 5) +
                               (row->type == 1 ? " n\r\n" : " f\r\n"));
    }
    return start;
}

std::int64_t CFileGenerator::WriteXRefStream(CXRefTable& table, std::int64_t newFrom,
                                             const CObjectPtr& trailer) {
    const std::int64_t start = Tell();
    const CIndirectPtr stream = m_file.NewObject();
    stream->SetValueObject(trailer);
    trailer.AddEntry("Size", Make<CIntegerObject>(table.GetCount()));
    trailer.AddEntry("Type", Make<CNameObject>("XRef"));
    // Must happen before GetRows, or the section would lack the row of its own stream.
    table.SetPosition(stream.GetObjNumber(), start); // it lists itself

    const std::vector<Row> rows = GetRows(table, newFrom);
    // The second column holds offsets, of which `start` is the largest, or object numbers. With a
    // start of 70000 and 120 objects, W is [1 3 2].
    const int widths[] = {1, GetWidth(std::max<std::uint64_t>(start, table.GetCount())),
                          GetWidth(table.GetCount())};
    const CObjectPtr w = Make<CArrayObject>();
    for (const int width : widths) w.Add(Make<CIntegerObject>(width));
    trailer.AddEntry("W", w);

    const CObjectPtr index = Make<CArrayObject>();
    BSE::CBufferedOutputStream data(stream.GetEncodeFilter("FlateDecode"), BSE::ByteOrder::Big);
    const auto write = [&](std::uint64_t value, int width) {
        while (width-- > 0) data.WriteByte(static_cast<unsigned char>(value >> 8 * width));
    };
    for (std::size_t i = 0; i < rows.size(); ++i) {
        // A gap in the numbers opens a new pair of first number and count, and each row raises the
        // last count. Rows 0, 7 and 8 give [0 1 7 2].
        if (i == 0 || rows[i].number != rows[i - 1].number + 1) {
            index.Add(Make<CIntegerObject>(rows[i].number));
            index.Add(Make<CIntegerObject>(0));
        }
        const int last = index.GetSize() - 1;
        index.SetAt(last, Make<CIntegerObject>(index[last].GetInteger() + 1));
        write(rows[i].type, widths[0]);
        write(rows[i].second, widths[1]);
        write(rows[i].third, widths[2]);
    }
    if (!data.Finish()) GetOutput().SetFailed();
    trailer.AddEntry("Index", index);
    WriteAlone(*stream);
    stream->Unload();
    return start;
}

void CFileGenerator::WriteTrailer(const CObjectPtr& dictionary, std::int64_t startXRef) {
    if (dictionary) {
        GetOutput().WriteString("trailer\n");
        WriteDictionary(dictionary);
        WriteNewLine();
    }
    if (startXRef != 0) GetOutput().WriteString("startxref\n" + std::to_string(startXRef) + '\n');
    GetOutput().WriteString("%%EOF\n");
}

} // namespace PDF
