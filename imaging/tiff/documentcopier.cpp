/*
 * Copies a range of pages, each with the tree of images below it, into the output document.
 * CopyImage first has CopySubImages copy what is below an image, CopyChain calls CopyImage again
 * for each image of a chain, and the image itself is written last. A failure anywhere below a page
 * fails that page and ends the copy.
 */
#include "imaging/tiff/documentcopier.h"

#include "common/depthguard.h"

#include <algorithm>
#include <vector>

namespace TIFF {
namespace {

// Links between images may form loops. No real page has as many images below it.
constexpr int kDeepestImage = 8;
// Counted for each page, over all levels together.
constexpr int kMostSubImages = 1000;

} // namespace

bool CDocumentCopier::Copy(CDocument& input, int first, int last) {
    const auto count = static_cast<int>(input.GetPageCount());
    if (!IsValid() || first == 0 || last == 0 || count == 0) return false;
    // Of 5 pages, 2 to -1 copies pages 2 to 5, and 7 to 9 copies page 5 alone.
    if (first < 0 || first > count) first = count;
    if (last < 0 || last > count) last = count;
    if (first > last) return false;
    for (int i = first; i <= last; ++i) {
        const auto from = input.GetPage(static_cast<std::uint32_t>(i));
        if (!from.IsValid()) continue;
        const auto to = m_output->CreatePage();
        if (!to) return false;
        // Pages that were skipped use up no number, and a further call of Copy counts on.
        to->format.pageNumber = m_pageCount++;
        m_subImageCount = 0;
        if (!ProcessPage(*to, *from)) return false;
    }
    return true;
}

bool CDocumentCopier::CopyImage(CImage& to, CImage& from) {
    // The count is already one ahead, so m_pageCount - 1 is the current page, for the images below
    // it too.
    return CopySubImages(to, from) &&
           to.WriteCopy(from, m_pageCount - 1, m_convertOldJPEG ? Compression::JPEG : Compression::OldJPEG);
}

bool CDocumentCopier::CopySubImages(CImage& to, CImage& from) {
    const common::DepthGuard level(m_depth, kDeepestImage);
    if (!level.Ok()) return false;
    for (std::size_t i = 0; auto first = from.GetSubImage(i); ++i) {
        const auto copy = CopyChain(std::move(first));
        if (!copy || !to.AddSubImage(*copy)) return false;
    }
    return true;
}

// From its end, since each image has to know where the next one stands.
BSE::CObjectPtr<CImage> CDocumentCopier::CopyChain(BSE::CObjectPtr<CImage> first) {
    // Collected whole before anything is written, so a chain that loops fails at the limit. For A,
    // B, C the copies are written as C, B, A, and A's is returned.
    std::vector<BSE::CObjectPtr<CImage>> chain;
    for (auto image = std::move(first); image; image = image->GetNextImage()) {
        if (++m_subImageCount > kMostSubImages) return nullptr;
        chain.push_back(image);
    }
    BSE::CObjectPtr<CImage> next;
    for (auto image = chain.rbegin(); image != chain.rend(); ++image) {
        auto copy = BSE::MakeObject<CImage>(*m_output);
        if (next) copy->SetNextImage(*next);
        if (!CopyImage(*copy, **image)) return nullptr;
        next = copy;
    }
    return next;
}

} // namespace TIFF
