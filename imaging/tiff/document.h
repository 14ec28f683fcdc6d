// A TIFF file (TIFF 6.0; not BigTIFF), read or written through any stream.
//
//     CDocument input(file, CDocument::Mode::Read, context);
//     for (unsigned i = 1; i <= input.GetPageCount(); ++i) ... input.GetPage(i) ...
//
//     CDocument output(target, CDocument::Mode::Write, context);
//     const auto page = output.CreatePage();
//     page->SetColorModel(ColorModel::Gray), page->format.width = ... page->SetSamples(rows);
//     if (!page->Write() || !output.Finish()) ... the file isn't good ...
#pragma once

#include "imaging/tiff/image.h"

#include <unordered_set>

namespace TIFF {

class CDocument : public BSE::CObject {
public:
    enum class Mode { Read, Write };

    // The context, which may be null, must outlive the document.
    CDocument(BSE::CByteStreamPtr file, Mode mode, BSE::IErrorContext* context);

    // False for a file that is no TIFF file or has no image.
    [[nodiscard]] bool IsValid() const override;
    // Walks the whole chain once; a chain that is damaged or leads back ends there.
    [[nodiscard]] virtual std::uint32_t GetPageCount();
    // Pages count from 1. Null when there is none or its tags make no image.
    [[nodiscard]] virtual BSE::CObjectPtr<CPage> GetPage(std::uint32_t number);
    [[nodiscard]] virtual BSE::CObjectPtr<CPage> CreatePage();
    // Passes on all that was written, and tells whether it arrived.
    bool Finish() { return m_output && m_output->Finish(); }

    [[nodiscard]] BSE::IErrorContext* GetErrorContext() const { return m_context; }
    // For the images of this document: the file that is read, or null; the one that is written, or null.
    [[nodiscard]] CFileReader& GetInput() { return m_input; }
    [[nodiscard]] BSE::CBufferedOutputStream* GetOutput() const { return m_output.Get(); }
    // Makes the directory at `offset` the last page. `linkPosition` is where its own link stands.
    bool LinkPage(std::uint32_t offset, std::uint32_t linkPosition);

private:
    bool OpenInput();
    // Walks on until page `number` is known.
    bool FindPage(std::uint32_t number);

    CFileReader m_input;
    BSE::CObjectPtr<BSE::CBufferedOutputStream> m_output;
    BSE::IErrorContext* m_context;
    std::vector<std::uint64_t> m_pages; // offsets of the directories that are known so far
    std::unordered_set<std::uint64_t> m_known;
    std::uint64_t m_next = 0; // of the page behind them; 0: there is none
    std::uint32_t m_linkPosition = 4;
};

} // namespace TIFF
