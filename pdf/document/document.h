// One PDF document: the catalog and what hangs on it.
#pragma once

#include "common/budget.h"
#include "pdf/content/contentdocument.h"
#include "pdf/core/version.h"
#include "pdf/document/metadata.h"
#include "pdf/document/nametree.h"
#include "pdf/document/optionalcontent.h"
#include "pdf/document/page.h"
#include "pdf/document/pagetree.h"
#include "pdf/fonts/textfont.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace PDF {

struct CInstalledFont;
struct CStandardFont;

// Who may open a new document, and what for. Passwords alone allow everything.
struct CProtection {
    CTextString userPassword;
    CTextString ownerPassword;
    std::uint32_t permissions = kNoPermissionsGiven;
    int keyBits = 128;
    std::string stringFilter; // V2, AESV2 or AESV3; empty for what the key length suggests
    std::string streamFilter;

    static constexpr std::uint32_t kNoPermissionsGiven = 0xFFFFFFFF;
    [[nodiscard]] bool IsWanted() const {
        return permissions != kNoPermissionsGiven || !userPassword.IsEmpty() || !ownerPassword.IsEmpty();
    }
};

// Either read from a stream or written to one; Open and Create close what was open. Used by one thread at a
// time.
//
// Runtime objects made from the document (fonts, colour spaces) are its own and die with
// Close.
//
// A new document is written as it grows, and is complete once Close has said so. Destroying or abandoning it
// leaves an unfinished file behind.
class CDocument : public IContentDocument {
public:
    // With a file of its own, which reports to `errors`.
    explicit CDocument(BSE::IErrorContext* errors = nullptr);
    // Over a file that somebody else has opened and closes.
    explicit CDocument(CFile& file);
    ~CDocument() override;
    CDocument(const CDocument&) = delete;
    CDocument& operator=(const CDocument&) = delete;

    // A portable collection of a single document is opened as that document, and an FDF file as the document
    // that it names, with its annotations.
    bool Open(BSE::CByteStreamPtr stream, const CTextString& password = {});
    // `unbuffered` as for CFile. The version is the one set before; it must not claim PDF/A for a protected
    // document.
    bool Create(BSE::CByteStreamPtr stream, const CProtection& protection = {}, bool unbuffered = false);
    // False when anything that belongs to the document didn't reach its stream.
    virtual bool Flush();
    virtual bool Close();
    // Closes without finishing what was being written.
    void Abandon();
    // Gives back the memory of what has been read. It is read again when somebody asks for it, but fonts that
    // were made from the document are gone.
    void Unload();
    // What has been opened, for reading it again: of an FDF file the document that was made with it.
    [[nodiscard]] BSE::CByteStreamPtr GetStream() const {
        return (m_ownFile ? *m_ownFile : *m_file).GetStream();
    }
    [[nodiscard]] bool IsOpen() const { return m_catalog != nullptr; }
    // Of an opened document: it was stored encrypted, be it only by the collection around it.
    [[nodiscard]] bool WasEncrypted() const { return m_wasEncrypted; }

    [[nodiscard]] CFile& GetFile() override { return *m_file; }
    [[nodiscard]] const CObjectPtr& GetCatalog() const { return m_catalog; }
    [[nodiscard]] CObjectPtr GetAcroForm() const { return m_catalog["AcroForm"]; }
    // Null while the document is closed.
    [[nodiscard]] CBTree* GetPageTree() { return m_pages.get(); }
    [[nodiscard]] int GetPageCount() { return m_pages ? m_pages->GetPageCount() : 0; }
    // Pages count from 1; other numbers give no page.
    [[nodiscard]] CPage GetPage(int number) const {
        return CPage(m_pages ? m_pages->GetPage(number) : CObjectPtr());
    }

    // Of an opened document: the PDF/A level that its metadata claim, else the version of the file. No file
    // of version 2.0 counts as PDF/A.
    [[nodiscard]] const CVersion& GetVersion() override;
    void SetVersion(const CVersion& version);
    void SetVersionCode(std::uint32_t code) { SetVersion(CVersion(code)); }
    // What both versions allow, see CVersion::Combine.
    void MergeVersion(std::uint32_t code);
    void SetMinVersion(std::uint32_t major, std::uint32_t minor);

    // The device space that the profile of the PDF/A output intent stands for; none without such an intent.
    [[nodiscard]] std::optional<TColorSpaceFamily> GetOutputIntent() const;
    // Whether it says what the colours of a device are. Any of them says what gray is.
    [[nodiscard]] bool HasOutputIntentFor(TColorSpaceFamily device) const;

    [[nodiscard]] CMetadata& GetMetadata();

    [[nodiscard]] CFontCache& GetFonts() override { return m_fonts; }
    [[nodiscard]] CColorSpaceCache& GetColorSpaces() override { return m_colorSpaces; }
    [[nodiscard]] common::Budget& GetContentBudget() override { return m_contentBudget; }
    // For whoever reads the contents of all pages once more.
    void RenewContentBudget();
    [[nodiscard]] std::uint32_t TakeResourceNumber() override { return m_resourceNumber++; }

    // Fonts for text that the library writes into the document; see pdf/fonts/fontbuilder.h. Each is made
    // once, and lives until they are finished.
    [[nodiscard]] ITextFont& CreateStandardFont(const CStandardFont& font, std::string_view encoding = {});
    // By the name of a font that is installed on this machine, in any case; null when none can be read, or
    // its maker forbids to embed it.
    [[nodiscard]] ITextFont* CreateFont(std::u16string_view name, std::string_view encoding);
    [[nodiscard]] ITextFont* CreateFont(const CInstalledFont& font, std::string_view encoding);
    // Embeds what the texts have shown of installed fonts. A new document does so when it closes; with an
    // opened one, do it before the texts are read or copied. False when a font couldn't be written.
    [[nodiscard]] bool FinishFonts();

    // Objects that the library has made for use in several places, by names of its own.
    [[nodiscard]] std::map<std::string, CObjectPtr>& GetSharedObjects() { return m_sharedObjects; }
    // What the drawing of annotations may read and write altogether, in bytes. In a small file thousands of
    // them can share one text.
    [[nodiscard]] common::Budget& GetDrawingBudget() { return m_drawingBudget; }

    // Visible as the default configuration has it (ISO 32000-1, 8.11.4.3).
    [[nodiscard]] bool IsOCVisible(const CObjectPtr& membership) override {
        return m_layers.IsVisible(membership);
    }
    [[nodiscard]] COptionalContent& GetOptionalContent() { return m_layers; }

    // Files to be embedded, by name; written with the document.
    [[nodiscard]] COutputNameTree& GetEmbeddedFiles() { return m_embeddedFiles; }
    // The file specification of an embedded file; empty when there is none.
    [[nodiscard]] CObjectPtr ReadEmbeddedFiles(const CObjectPtr& name);

private:
    // No real document comes near these.
    static constexpr std::uint64_t kLeastDrawingBudget = 5'000'000;
    static constexpr std::uint64_t kLeastContentBudget = 32'000'000;

    void ReadCatalog();
    void OpenInitialDocument();
    void CloseInitialDocument();
    bool Protect(const CProtection& protection);
    void CreateCatalog();
    void CompleteStructureTree();
    void StoreEmbeddedFiles();
    bool Complete();
    void ReleaseObjects();

    std::unique_ptr<CFile> m_ownFile;
    std::unique_ptr<CFile> m_initialFile; // the document inside a portable collection, while it is open
    CFile* m_file;
    CObjectPtr m_catalog;
    CObjectLock m_catalogLock; // of a new document, until it is finished: everything may refer to the catalog
    bool m_isNew = false;      // being written: there is something to finish
    bool m_wasEncrypted = false;
    CVersion m_version;
    bool m_isVersionKnown = false;

    CFontCache m_fonts;
    struct CTextFont {
        const void* source; // the standard or installed font
        std::string encoding;
        std::unique_ptr<ITextFont> font; // null when it couldn't be made
    };
    template <typename TMake>
    ITextFont* GetTextFont(const void* source, std::string_view encoding, TMake make);
    std::vector<CTextFont> m_textFonts; // in the order in which they were made
    std::map<std::string, CObjectPtr> m_sharedObjects;
    common::Budget m_drawingBudget{kLeastDrawingBudget};
    common::Budget m_contentBudget{kLeastContentBudget};
    CColorSpaceCache m_colorSpaces;
    std::uint32_t m_resourceNumber = 0;
    COptionalContent m_layers;
    COutputNameTree m_embeddedFiles;
    std::unique_ptr<CMetadata> m_metadata;
    std::unique_ptr<CBTree> m_pages;
};

} // namespace PDF
