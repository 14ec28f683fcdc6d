// The form of the tables that the built-in schemas are written down in.
#pragma once

#include "metadata/xmp/namespaces.h"
#include "metadata/xmp/schemasets.h"

#include <cstdint>
#include <span>

namespace XMP::Tables {

// The schema sets that an entry is part of, one bit each.
using Sets = std::uint16_t;
template <typename... T>
constexpr Sets In(T... sets) {
    return static_cast<Sets>(((1u << static_cast<unsigned>(sets)) | ...));
}
inline constexpr Sets kAll = 0xFFFF;

struct Field {
    const char* name;
    const char* type;
    Requirement requirement = Requirement::Optional;
    Sets sets = kAll;
    const char* description = "";
};

// Without fields it is one of the built-in types, or any text.
struct Type {
    const char* name;
    std::string_view fieldNamespace = {};
    const char* prefix = "";
    std::span<const Field> fields = {};
    Sets sets = kAll;
    const char* description = "";
};

struct Property {
    struct Replacement {
        std::string_view nameSpace;
        const char* name = "";
        bool isRequired = true;
    };

    const char* name;
    const char* type;
    Category category;
    Replacement replacement = {};
    Sets sets = kAll;
    const char* description = "";
};

struct Schema {
    std::string_view nameSpace;
    const char* prefix;
    const char* description;
    Sets sets;
    std::span<const Type> types;
    std::span<const Property> properties;
    bool arePrefixesRequired = false; // its own and those of its types
};

extern const std::span<const Schema> kSchemas;

} // namespace XMP::Tables
