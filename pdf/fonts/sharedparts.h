#pragma once

#include "pdf/core/object.h"

#include <cstdint>
#include <map>
#include <memory>
#include <tuple>
#include <typeindex>

namespace PDF {

// What the fonts of a document, and texts that name one, have read from objects that several of them refer
// to: CMaps, widths, texts. There are files with thousands of fonts on one large CMap, which is read once and
// held once. Clear it before the document's file closes.
class CSharedParts {
public:
    // `read` gives a std::shared_ptr<const TPart>; it is called on the first request. `variant` tells apart
    // what is read from one object in different ways.
    template <typename TPart, typename TRead>
    [[nodiscard]] std::shared_ptr<const TPart> Get(const CObjectPtr& object, TRead read,
                                                   std::uintptr_t variant = 0) {
        // Of the others the address may soon be that of another object.
        if (!object.IsIndirect()) return read();
        const auto [part, isNew] =
            m_parts.try_emplace({object.Get(), std::type_index(typeid(TPart)), variant});
        if (isNew) part->second = read();
        return std::static_pointer_cast<const TPart>(part->second);
    }

private:
    std::map<std::tuple<const CObject*, std::type_index, std::uintptr_t>, std::shared_ptr<const void>>
        m_parts;
};

} // namespace PDF
