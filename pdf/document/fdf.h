// Files with annotations for a document that they name (ISO 32000-1, 12.7.7).
#pragma once

#include "pdf/document/documentcopier.h"

#include <map>
#include <vector>

namespace FDF {

class CFile final : public PDF::CFile {
public:
    using PDF::CFile::CFile;

    [[nodiscard]] static bool IsFDF(const BSE::CByteStreamPtr& stream);
    bool Open(BSE::CByteStreamPtr stream, bool writable = false) override;
    // Its root and what that refers to must be stored before Close, as in a new PDF file.
    bool CreateFDF(BSE::CByteStreamPtr stream);
};

// Copies the document that an FDF file names, with the file's annotations on its pages. One that the document
// has under the same name is replaced. Values of form fields are left alone.
class CMerger final : private PDF::CDocumentCopier {
public:
    struct CResult {
        BSE::CByteStreamPtr document; // in a temporary file; null, and reported, when there is none
        bool wasEncrypted = false;    // which the new document never is
    };
    // The password is that of the document. An FDF file isn't taken for one, so none leads in a circle.
    [[nodiscard]] static CResult Merge(const BSE::CByteStreamPtr& stream, const PDF::CTextString& password,
                                       BSE::IErrorContext& errors);

private:
    CMerger(PDF::CDocument& input, PDF::CDocument& output, CFile& file);
    bool CopyInfo() override;
    void CompletePage(int number, const PDF::CObjectPtr& page) override;
    [[nodiscard]] PDF::CObjectPtr MakeIndirect(const PDF::CObjectPtr& annotation);
    [[nodiscard]] PDF::CObjectPtr CopyAnnotation(PDF::CObjectCopier& copier, const PDF::CObjectPtr& source,
                                                 const PDF::CObjectPtr& page);

    CFile& m_file;
    std::map<std::int64_t, std::vector<PDF::CObjectPtr>> m_annotations; // by page, from 1
    bool m_endsClaims = false;
};

} // namespace FDF
