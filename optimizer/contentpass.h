// The pass that writes the content of pages and forms again, shorter and with the resources that it uses.
#pragma once

#include "optimizer/analysis.h"
#include "optimizer/imagepass.h"
#include "optimizer/options.h"
#include "optimizer/redundantobjects.h"
#include "optimizer/usedresources.h"
#include "pdf/annotations/annotation.h"
#include "pdf/document/document.h"

#include <cstdint>
#include <span>
#include <unordered_map>

namespace PDF {

class COptContentCopier;

// Made for one save, by the copy pass. New content takes the place of the old one only where it is shorter,
// or where the old one would look different; and never where the old one can't be read.
//
// First AddPage for every page, then the pages and forms as they are copied, then Finish.
class CContentPass {
public:
    CContentPass(CDocument& input, CDocument& output, CObjectCopier& objects, const COptions& options,
                 const CAnalysis& analysis, const CImagePass& images,
                 const CRedundantObjectOptimizer& redundantObjects)
        : m_input(input), m_output(output), m_objects(objects), m_options(options), m_analysis(analysis),
          m_images(images), m_redundantObjects(redundantObjects), m_resources(objects) {}

    void AddPage(const CPage& page);
    // Enters resources and contents, with the appearances of the annotations over everything else.
    void WritePage(const CPage& source, const CObjectPtr& page, std::span<const CAnnotationPtr> flattened);
    // The counterpart of a form XObject.
    [[nodiscard]] CObjectPtr CopyForm(const CObjectPtr& form);
    void Finish() { m_resources.Finish(); }

    // --- For content copiers ---
    enum class FormKind {
        Usual,
        Empty,     // there is nothing to draw, or nothing but the form itself
        Dependent, // draws with the resources of whoever draws it
    };
    // Of a form in the output.
    [[nodiscard]] FormKind GetKind(const CObjectPtr& form) const;
    // For images of the input.
    [[nodiscard]] bool IsVisible(const CObjectPtr& image) const;
    [[nodiscard]] const CImageResult* FindResult(const CObjectPtr& image) const;
    // Of a form of the input: see CAnalysis::colorHeirs.
    [[nodiscard]] bool IsColorHeir(const CObjectPtr& form) const;

    [[nodiscard]] CDocument& GetInput() const { return m_input; }
    [[nodiscard]] CDocument& GetOutput() const { return m_output; }
    [[nodiscard]] CObjectCopier& GetObjectCopier() const { return m_objects; }
    [[nodiscard]] const COptions& GetOptions() const { return m_options; }

private:
    struct CNewContent {
        BSE::CByteStreamPtr data;
        bool isWanted;   // if it is shorter than the old one
        bool canOldStay; // which would look the same
    };
    [[nodiscard]] CNewContent RewritePage(const CPage& source, CUsedResources& resources,
                                          const BSE::CByteStreamPtr& overlay);
    [[nodiscard]] CObjectPtr CopyForm(const CObjectPtr& form, const CObjectPtr& resources,
                                      const CObjectPtr& defaultBox);
    void WriteForm(const CObjectPtr& form, const CIndirectPtr& copy, const CObjectPtr& resources,
                   const CObjectPtr& defaultBox);
    [[nodiscard]] CObjectPtr CopyAppearance(const CAnnotation& annotation);
    // Content that draws the appearances after a Q; null when there is nothing to draw.
    [[nodiscard]] BSE::CByteStreamPtr DrawAppearances(std::span<const CAnnotationPtr> annotations,
                                                      CUsedResources& resources);
    [[nodiscard]] std::int64_t GetContentSize(const CObjectPtr& contents) const;
    [[nodiscard]] CObjectPtr CopyContents(const CObjectPtr& contents, const BSE::CByteStreamPtr& overlay);

    CDocument& m_input;
    CDocument& m_output;
    CObjectCopier& m_objects;
    const COptions& m_options;
    const CAnalysis& m_analysis;
    const CImagePass& m_images;
    const CRedundantObjectOptimizer& m_redundantObjects;

    CSharedResources m_resources;
    std::unordered_map<std::uint32_t, int> m_uses;         // of content streams, by pages
    std::unordered_map<std::uint32_t, FormKind> m_unusual; // forms of the output
    CObjectPtr m_save;                                     // a content stream that holds a q
    int m_formDepth = 0;
};

} // namespace PDF
