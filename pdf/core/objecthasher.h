// A text key for a PDF object, to find what has been made from an equal one.
#pragma once

#include "pdf/core/traverser.h"

#include <string>

namespace PDF {

// Equal keys mean equal values that refer to the same objects of one file: references count by their number
// and aren't followed, so nothing is loaded. A key is good while its document is open. One hasher makes one
// key.
class CObjectHasher final : private CObjectTraverser {
public:
    // 32 hexadecimal digits.
    [[nodiscard]] std::string GetDigest(const CObjectPtr& object);

private:
    CObjectPtr Boolean(const CObjectPtr& object) override;
    CObjectPtr Integer(const CObjectPtr& object) override;
    CObjectPtr Real(const CObjectPtr& object) override;
    CObjectPtr String(const CObjectPtr& object) override;
    CObjectPtr Name(const CObjectPtr& object) override;
    CObjectPtr Dictionary(const CObjectPtr& object) override;
    CObjectPtr Array(const CObjectPtr& object) override;
    CObjectPtr Indirect(const CObjectPtr& object) override;
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override;

    void Write(std::string_view tag, std::string_view bytes);
    void Write(std::string_view tag, std::uint64_t number);

    BSE::CHashMD5 m_hash;
};

} // namespace PDF
