// What a document's content shows, as the passes need it that make fonts and images smaller.
//
// One rule binds all passes. Content that is copied as it stands finds every image, glyph and resource as it
// was. Content that is written anew loses nothing that shows.
//
// Images are cropped and split, and resources left out, in the trust that whatever draws them is written
// anew. So the analysis alone decides, once for each page and form, and the copy follows its CContentRecord
// by whatever way and in whatever order it gets there. These are copied, and so is all that they draw:
// - patterns, glyphs, soft masks and templates;
// - the appearances of annotations that stay: editors look for fonts in their resources;
// - forms under a crypt filter, and those that have no resources of their own;
// - whatever the analysis hasn't read to its end, which may draw all that its resources list.
// Some content is copied alone: pages and forms in which the parser met a mistake, of which each reader makes
// something else, and forms that are the content of a page as well, or name a thing that only others list.
// What they draw has been read like everything else; it may become smaller, but their images can't be cut,
// and those that nothing else draws keep their colours.
#pragma once

#include "optimizer/newdrawings.h"
#include "pdf/core/object.h"

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <set>
#include <unordered_map>

namespace PDF {

// How an image is used wherever the document draws it.
struct CImageRecord {
    int page = 0; // the first one that shows it
    std::int32_t width = 0;
    std::int32_t height = 0;
    // The samples that can be seen, columns from the left, rows from the bottom; the second bound isn't among
    // them.
    std::int32_t x0 = 0;
    std::int32_t x1 = 0;
    std::int32_t y0 = 0;
    std::int32_t y1 = 0;
    // In samples per inch, the lowest of all places.
    double resolutionX = 0;
    double resolutionY = 0;
    // Drawn by content that is copied as well, wherever that may be; or another image needs it, as its mask
    // for instance. The image must stay whole then.
    bool isDrawnByCopies = false;
    // Drawn by content that is copied alone: nobody would place the parts.
    bool isUncut = false;
    // Drawn by content that is written anew: it changes its colours with that.
    bool isDrawnAnew = false;
    // Drawn half transparent, through a soft mask or blended with what is below it. It must stay one image
    // then: of two that lie on each other, the lower one would show through.
    bool isBlended = false;
    // An earlier save has made it out of a scan: one of the two coarse layers, or a picture on the page.
    bool isEarlierLayer = false;
    bool isEarlierPicture = false;

    [[nodiscard]] bool IsVisible() const { return x0 < x1 && y0 < y1; }
    void Add(const CImageRecord& other) { // one more place
        x0 = std::min(x0, other.x0);
        x1 = std::max(x1, other.x1);
        y0 = std::min(y0, other.y0);
        y1 = std::max(y1, other.y1);
        resolutionX = std::min(resolutionX, other.resolutionX);
        resolutionY = std::min(resolutionY, other.resolutionY);
        isDrawnByCopies |= other.isDrawnByCopies;
        isUncut |= other.isUncut;
        isDrawnAnew |= other.isDrawnAnew;
        isBlended |= other.isBlended;
        isEarlierLayer |= other.isEarlierLayer;
        isEarlierPicture |= other.isEarlierPicture;
    }
};

// What becomes of the content of a page or form, wherever the document draws it.
struct CContentRecord {
    bool isCopied = false;       // as it stands; written anew otherwise
    bool lendsResources = false; // to something within it: none of them may go
    bool hasPainted = false;     // nobody needs to draw it otherwise
    // It sets colours without choosing a colour space: it means the one that is current where it is drawn.
    bool isColorHeir = false;
    std::array<bool, 2> overprint = {}; // as in CContentPlace
    // By the largest scale that it is drawn at, to within a factor of two: its drawings need more digits
    // then.
    double enlargement = 1;

    void Add(const CContentRecord& other) { // one more place
        isCopied |= other.isCopied;
        lendsResources |= other.lendsResources;
        hasPainted |= other.hasPainted;
        isColorHeir |= other.isColorHeir;
        for (std::size_t i = 0; i < overprint.size(); ++i) overprint[i] |= other.overprint[i];
        enlargement = std::max(enlargement, other.enlargement);
    }
};

// The data of such streams can't be taken over without a change: they are copied as they are.
[[nodiscard]] inline bool HasCryptFilter(const CObjectPtr& stream) {
    const CObjectPtr filter = stream["Filter"];
    return (filter.IsArray() ? filter[0] : filter).IsName("Crypt");
}

// Not every annotation is an object with a number.
struct CAnnotationPlace {
    int page = 0;
    int index = 0; // in the page's array
    friend auto operator<=>(const CAnnotationPlace&, const CAnnotationPlace&) = default;
};

// Made by the analysis pass, and read only from then on. The optimizer keeps it until the input closes or is
// read anew.
//
// The codes that are shown of each font are marked in the fonts themselves, see CFont.
struct CAnalysis {
    // Image XObjects by number; of redundant ones the representative. In their order, so that lists are, too.
    std::map<std::uint32_t, CImageRecord> images;
    // Pages by their place in the document; forms like images.
    std::unordered_map<std::uint32_t, CContentRecord> pages;
    std::unordered_map<std::uint32_t, CContentRecord> forms;
    // Annotations that can't become part of their page: nothing draws them as readers do, or readers may stop
    // at a mistake in front of them.
    std::set<CAnnotationPlace> liveAnnotations;
    CNewDrawings newDrawings;
    // Annotations that stay rely on the document's interactive form, though it may list no field that stays.
    bool needsItsForm = false;
    // Something relies on the colours of the document as they are: transfer functions for instance, default
    // colour spaces, or content that nobody has read.
    bool needsItsColors = false;
    // Some content has a default colour space for RGB and none for gray.
    bool lacksDefaultGray = false;
    // There was too much content to read, or it nested too deeply. All of it is copied then.
    bool isIncomplete = false;
    // Of annotations, too: none of them goes then, or becomes part of its page.
    bool hasUnreadAnnotations = false;

    // Null for an image that no content draws; those are copied as they are.
    [[nodiscard]] const CImageRecord* FindImage(const CObjectPtr& image) const {
        const auto found = images.find(image.GetObjNumber());
        return found != images.end() ? &found->second : nullptr;
    }
    [[nodiscard]] CContentRecord GetPage(int number) const { return Get(pages, number); }
    // Any object that isn't known as a form is copied.
    [[nodiscard]] CContentRecord GetForm(const CObjectPtr& form) const {
        return Get(forms, form.GetObjNumber());
    }

private:
    static CContentRecord Get(const std::unordered_map<std::uint32_t, CContentRecord>& records,
                              std::uint32_t key) {
        const auto found = records.find(key);
        return found != records.end() ? found->second : CContentRecord{.isCopied = true, .hasPainted = true};
    }
};

} // namespace PDF
