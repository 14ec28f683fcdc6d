// What content streams need of the document that they belong to. The document implements it.
#pragma once

#include "common/budget.h"
#include "pdf/color/colorspace.h"
#include "pdf/core/file.h"
#include "pdf/fonts/fontcache.h"

namespace PDF {

class IContentDocument {
public:
    virtual ~IContentDocument() = default;

    [[nodiscard]] virtual CFile& GetFile() = 0;
    // With its claim of PDF/A conformance.
    [[nodiscard]] virtual const CVersion& GetVersion() = 0;
    [[nodiscard]] virtual CFontCache& GetFonts() = 0;
    [[nodiscard]] virtual CColorSpaceCache& GetColorSpaces() = 0;
    // Of an optional-content group or membership dictionary.
    [[nodiscard]] virtual bool IsOCVisible(const CObjectPtr& membership) = 0;
    // What may be read of all contents together, in bytes. Beyond it nothing is read.
    [[nodiscard]] virtual common::Budget& GetContentBudget() = 0;
    // Numbers the names of resources that are added to pages: 0, 1, 2 ...
    [[nodiscard]] virtual std::uint32_t TakeResourceNumber() = 0;
};

} // namespace PDF
