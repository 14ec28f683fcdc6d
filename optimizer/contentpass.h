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
#include <deque>
#include <span>
#include <unordered_map>

namespace PDF {

class COptContentCopier;

// Made for one save, by the copy pass. Writes anew what the analysis has decided on, and nothing else. The
// old operators stay even then where they are shorter and look the same.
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
    void WritePage(int number, const CPage& source, const CObjectPtr& page,
                   std::span<const CAnnotationPtr> flattened);
    // The counterpart of a form that is written anew, which happens after the current page or in Finish.
    // Empty for all other objects.
    [[nodiscard]] CObjectPtr CopyForm(const CObjectPtr& object);
    // False when content couldn't be written that had to be.
    [[nodiscard]] bool Finish();

    // Whether fields or notes have become artifacts, which screen readers pass over.
    [[nodiscard]] bool HidesNotes() const { return m_hidesNotes; }

    // --- For content copiers ---
    // Of a form of the input.
    [[nodiscard]] CContentRecord GetRecord(const CObjectPtr& form) const;
    // For images of the input.
    [[nodiscard]] bool IsVisible(const CObjectPtr& image) const;
    [[nodiscard]] const CImageResult* FindResult(const CObjectPtr& image) const;

    [[nodiscard]] CDocument& GetInput() const { return m_input; }
    [[nodiscard]] CDocument& GetOutput() const { return m_output; }
    [[nodiscard]] CObjectCopier& GetObjectCopier() const { return m_objects; }
    [[nodiscard]] const COptions& GetOptions() const { return m_options; }

private:
    struct CNewContent {
        BSE::CByteStreamPtr data;
        bool canOldStay; // which would look the same
    };
    struct CWaitingForm {
        CObjectPtr source;
        CObjectLock copy;
    };
    [[nodiscard]] CObjectPtr WriteContents(const CPage& source, const CContentRecord& record,
                                           CUsedResources& resources, const BSE::CByteStreamPtr& overlay);
    [[nodiscard]] CNewContent RewritePage(const CPage& source, CUsedResources& resources,
                                          const BSE::CByteStreamPtr& overlay);
    void WriteWaitingForms();
    void WriteForm(const CObjectPtr& form, CObjectLock lock);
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
    std::unordered_map<std::uint32_t, int> m_uses; // of content streams, by pages
    CObjectPtr m_save;                             // a content stream that holds a q
    // No form is written in the middle of another: resources lead from form to form without end, and in
    // circles.
    std::deque<CWaitingForm> m_waitingForms;
    bool m_hasFailed = false;
    bool m_hidesNotes = false;
};

} // namespace PDF
