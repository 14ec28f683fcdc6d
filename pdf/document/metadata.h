// What a document says about itself: the information dictionary and the XMP packet.
#pragma once

#include "metadata/xmp/history.h"
#include "metadata/xmp/tree.h"
#include "pdf/core/file.h"
#include "pdf/core/version.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

// What is set goes to both places, and what one of them lacks is filled in from the other. Where they differ,
// nothing tells which is right, and both stay; only in PDF/A the XMP counts. That has rules of its own for
// much of what happens here, so the version of the document is needed throughout.
class CMetadata {
public:
    // Of a document as it is: both objects may be empty. What is wrong with the XMP is reported to the file.
    // New objects are made there too; the version is looked at when it is needed, not before.
    CMetadata(CFile& file, const CVersion& version, CObjectPtr info, const CObjectPtr& xmp);

    [[nodiscard]] CObjectPtr GetInfoDictionary(bool create);
    void SetInfoDictionary(CObjectPtr info) { m_info = std::move(info); }
    // Null when there is none, or none that could be read.
    [[nodiscard]] const XMP::CMeta* GetXMP() const { return m_xmp.get(); }
    // Takes over that of another document, apart from when and by what it was written.
    void CopyXMP(const CMetadata& source);
    // The PDF/A level that the XMP claims; none when it claims none that we know.
    [[nodiscard]] CVersion GetIdentification() const;
    // PDF/UA, and the declarations of well-tagged PDF.
    void DropAccessibilityClaim();
    // The latest version of PDF that the claimed part of PDF/X allows; nothing without such a claim.
    [[nodiscard]] std::optional<CVersion::Number> GetPrintVersion() const;
    // PDF/X and its kin.
    void DropPrintClaim();

    // In both places; an empty text removes what both have. A text that isn't a date changes no date.
    void SetInfoEntry(std::u16string_view key, std::u16string_view value);

    // To be recorded by the next save.
    void AddHistoryEvent(std::string_view action) { m_events.push_back({std::string(action), {}}); }
    // Enters what is true of the file about to be written. Date and producer stay if there are any.
    void PrepareSave();
    // The XMP as a new object of the file; null when there is none.
    [[nodiscard]] CObjectPtr StoreXMP() const;

private:
    void RepairXMP();
    void CreateXMP();
    void Synchronise(bool isXMPComplete);
    void Identify();

    [[nodiscard]] std::u16string GetInfoText(std::string_view key) const;
    void SetInfoText(std::string_view key, std::u16string_view text); // an empty one deletes the entry

    CFile& m_file;
    const CVersion& m_version;
    CObjectPtr m_info;
    std::unique_ptr<XMP::CMeta> m_xmp;
    bool m_wasCompressed;   // the packet that it was read from
    bool m_hasGaps = false; // not all of that could be read
    // What the XMP says of PDF/X, once somebody has asked: each image does.
    mutable std::optional<std::string> m_printClaim;
    std::vector<XMP::CHistoryEvent> m_events;
};

} // namespace PDF
