// One place on the page where a symbol is drawn.
#pragma once

#include <cstdint>

#include "codecs/jbig2/component.h"
#include "codecs/jbig2/symboldictionary.h"

namespace jbig2 {

struct JB2_Symbol_Instance {
    std::int64_t x = 0; // the symbol's top left corner
    std::int64_t y = 0;
    JB2_Symbol* symbol = nullptr;
    JB2_Component* component = nullptr; // what it stands for on the page
    bool refined = false;               // the text region codes how the component differs from the symbol
    bool absorbed = false;              // another instance's symbol draws this one too
};

} // namespace jbig2
