// What a document says about itself: the information dictionary and the XMP stream.
#pragma once

#include "pdf/core/file.h"
#include "pdf/core/values.h"

#include <optional>
#include <span>
#include <string_view>

namespace PDF {

// The XMP stream is carried along as it is; entries change in the information dictionary alone.
class CMetadata {
public:
    // Both may be empty. New objects are made in `file`.
    CMetadata(CFile& file, CObjectPtr info, CObjectPtr xmp)
        : m_file(file), m_info(std::move(info)), m_xmp(std::move(xmp)) {}

    [[nodiscard]] CObjectPtr GetInfoDictionary(bool create);
    [[nodiscard]] const CObjectPtr& GetXMP() const { return m_xmp; }
    // The PDF/A level that the XMP claims; none when it claims none that we know.
    [[nodiscard]] CVersion GetIdentification() const;
    // Makes a packet claim the level of this version, or none. Its length stays.
    static void ChangeIdentification(std::span<unsigned char> packet, const CVersion& version);

    // Sets an entry, or deletes it. Dates come as text in PDF's form; what isn't one changes nothing.
    bool SetInfoEntry(std::u16string_view key, std::optional<std::u16string_view> value);
    // Enters now and this library, unless there is a date or a producer already.
    void PrepareSave();

private:
    CFile& m_file;
    CObjectPtr m_info;
    CObjectPtr m_xmp;
};

} // namespace PDF
