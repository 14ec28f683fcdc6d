// One PDF file: reads its structure, loads objects on demand, writes objects one by one.
#pragma once

#include "base/errorcontext.h"
#include "pdf/core/copymap.h"
#include "pdf/core/indirect.h"
#include "pdf/core/version.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace PDF {

class CSecurityHandler;
struct CFileParts;

// What a file begins with: "%PDF-" or "%FDF-".
enum class FileMarker { PDF, FDF };

// A file is empty, then opened or created, then closed, and can be used again. Objects of a file must not
// outlive it, except copied streams, which hold on to the source's bytes themselves.
//
// A new file is written as it grows: every stored object is appended at once and dropped from memory. Save
// adds the cross-reference section; Close tells whether everything has reached the target.
class CFile : public BSE::CBasicErrorContext {
public:
    explicit CFile(BSE::IErrorContext* parent = nullptr);
    ~CFile() override;
    CFile(const CFile&) = delete;
    CFile& operator=(const CFile&) = delete;

    // Reads header, cross-reference sections and trailer; rebuilds the table by a scan when they are damaged.
    // Objects of an encrypted file can be read once Authenticate has succeeded.
    virtual bool Open(BSE::CByteStreamPtr stream, bool writable = false);
    // `unbuffered` writes straight into the stream; otherwise it gets all at Close.
    virtual bool Create(BSE::CByteStreamPtr stream, bool unbuffered = false);
    virtual bool Close();
    // Gives up a file being written: no trailer, nothing copied to the target.
    void Abandon();
    bool Save();

    // Without a value, under the first number that is free.
    [[nodiscard]] CIndirectPtr NewObject();
    // A stream of these data, compressed; nothing when that fails.
    [[nodiscard]] CIndirectPtr NewStream(std::span<const unsigned char> data);
    [[nodiscard]] CIndirectPtr NewStream(std::string_view text);
    // Lets go of all values that can be read again and that nobody is using.
    void UnloadObjects();
    // An unknown number gives an object without a value; only one that no object can have gives nothing.
    [[nodiscard]] CObjectPtr GetObject(std::uint32_t number, std::uint32_t generation = 0);
    // Never makes an entry: empty for free and unknown numbers.
    [[nodiscard]] CIndirectPtr GetInputObject(std::uint32_t number, std::uint32_t generation = 0);

    [[nodiscard]] CObjectPtr GetRoot() const;
    [[nodiscard]] CObjectPtr GetInfo() const;
    [[nodiscard]] CObjectPtr GetEncrypt() const;
    void SetRoot(const CObjectPtr& root);
    void SetInfo(const CObjectPtr& info);
    [[nodiscard]] const std::array<CString, 2>& GetID() const;
    // One more than the highest object number.
    [[nodiscard]] std::uint32_t GetObjectCount() const;

    // True for a file that isn't encrypted.
    bool Authenticate(const CTextString& password);
    // Encrypted, and nobody has given the password yet.
    [[nodiscard]] bool IsLocked() const;
    bool SetEncryption(std::unique_ptr<CSecurityHandler> handler);
    [[nodiscard]] CSecurityHandler* GetSecurityHandler() const;

    // The header's version, raised by the catalog's; and the conformance record that reports are judged by.
    [[nodiscard]] CVersion::Number GetFileVersion() const;
    // Whether the header's second line marks the file as binary, as PDF/A demands.
    [[nodiscard]] bool HasBinaryComment() const;
    void SetVersion(std::uint32_t major, std::uint32_t minor);
    [[nodiscard]] CVersion& GetVersion();
    // For an opened file whose metadata claim PDF/A: reports what its structure breaches, and has all objects
    // read again, which then do so themselves.
    void SetClaim(const CVersion& claim);
    // Close then rewrites the output for fast display over a network, or reports why it stays as it was.
    void SetLinearize(bool linearize);

    [[nodiscard]] BSE::CByteStreamPtr GetStream() const;
    [[nodiscard]] bool HasValidStream() const;
    // Of the stream as it is now, 0 without one: what budgets of work are measured by.
    [[nodiscard]] std::uint64_t GetLength() const;
    [[nodiscard]] std::u16string GetName() const;
    void SetFileName(std::u16string_view name);
    // False, and reported, once something of the stream couldn't be read or its end has gone since the file
    // was opened. What was read until then may lack objects that the file has.
    bool CheckInput();

    // Which objects were copied here from other files.
    [[nodiscard]] CCopyMap& GetCopyMap();

    void AddContext(BSE::IError& error) override;

    // For the classes of this folder.
    [[nodiscard]] CFileParts& GetParts() { return *m_parts; }

protected:
    // For files that have no cross-reference sections.
    bool OpenByScan(BSE::CByteStreamPtr stream, FileMarker marker);
    // An FDF file gets none.
    bool CreateAs(BSE::CByteStreamPtr stream, FileMarker marker, bool unbuffered = false);

private:
    bool SetInput(const BSE::CByteStreamPtr& stream);
    void ReadCatalogVersion();

    std::unique_ptr<CFileParts> m_parts;
};

} // namespace PDF
