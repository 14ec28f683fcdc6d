// Codecs and parsers answer alike when their data are damaged and when they got no memory. Damage is worked
// around, and the work reported as done; missing memory must end it.
#pragma once

#include <cerrno>
#include <new>

namespace BSE {

// Made before a library is called. Believes malloc, which says in errno that it has failed; callbacks that do
// more than compute must leave errno as it was.
class CMemoryWatch {
public:
    CMemoryWatch() { errno = 0; }
    // Throws when there wasn't enough memory.
    void Check() const {
        if (errno == ENOMEM) throw std::bad_alloc();
    }
};

} // namespace BSE
