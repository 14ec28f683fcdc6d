// Remembers what the analysis has read, so that a letterhead isn't read again for every letter.
#pragma once

#include "pdf/content/graphicsstate.h"

#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <optional>

namespace PDF {

// What reading some content has shown, together with all that it draws.
struct CFindings {
    bool hasPainted = false;
    bool drawsImages = false;
    bool usesFont = false;       // shows text in the font that was current where it is drawn
    bool isColorHeir = false;    // sets colours in the space that was current there
    bool namesResources = false; // whether they are its own or not
    bool lacksResources = false; // names one that isn't listed
    bool lendsResources = false; // something within it has no resources of its own, or lacks one
    bool isCutShort = false;     // where it draws a form that is being drawn; elsewhere it may show more
    bool isUnread = false;       // in part at least: other readers may make more of its data
    bool hasMistake = false;     // other readers may show something else

    void SetUnread() { isUnread = hasPainted = namesResources = true; }
    void SetMistaken() { hasMistake = hasPainted = namesResources = true; }
};

// Where content stands, as far as that makes a difference.
struct CContentPlace {
    int page = 0;
    std::uint32_t form = 0; // by number; none for the page's own content
    bool isCopied = false;  // the new document gets this content as it is
    // Readers write it anew when a field changes, with any character of its fonts.
    bool isVariableText = false;
    // The state that a form finds, where colours are converted: whether any of them overprint, and in mode 1.
    std::array<bool, 2> overprint = {};
    double reserve = 1; // how much larger the forms around it may be drawn without being read again
};

// All that may make one reading of the same content differ from another.
struct CCircumstances {
    CContentPlace place;
    // Unless it has its own: those of its font, or of the content that draws it.
    CObjectPtr borrowedResources = {};
    const CFont* font = nullptr;
    // These count for images alone, but for the enlargement. Where on the page content stands makes no
    // difference: it is cut to its own box, whatever else clips it.
    BSE::CTransformMatrix scale = {};
    BSE::CRect box = {};
    std::array<bool, 3> blending = {}; // by opacity, by a soft mask, by a blend mode

    // 0 where a mistake has left the scale unclear.
    [[nodiscard]] double GetEnlargement() const;
};

// Those of one stream, or of all glyphs of one font. A reading stands for all circumstances that differ only
// in what the content turned out to have no use for, or in that it is drawn smaller.
class CReadings {
public:
    static constexpr double kReserve = 2; // how much larger content may be drawn than it was read
    // Of all forms around it together. Any more would cost each place in it another digit.
    static constexpr double kMostReserve = 8;

    // Nothing when the content has to be read.
    [[nodiscard]] std::optional<CFindings> Find(const CCircumstances& circumstances) const;
    void Add(const CCircumstances& circumstances, const CFindings& findings);

private:
    struct CKey {
        CKey(const CCircumstances& circumstances, const CFindings& findings);
        friend auto operator<=>(const CKey&, const CKey&) = default;

        bool isCopied;
        bool isVariableText;
        std::array<bool, 2> overprint;
        std::optional<const CObject*> resources;
        std::optional<const CFont*> font;
        std::optional<std::array<std::uint64_t, 8>> geometry; // as bits: not all numbers have an order
        std::array<bool, 3> blending = {};
    };
    struct CReading {
        CFindings findings;
        CObjectPtr resources; // held, so that no others get their address
        double enlargement;
    };

    std::map<CKey, CReading> m_readings;
    CFindings m_latest; // say which circumstances to look for
};

} // namespace PDF
