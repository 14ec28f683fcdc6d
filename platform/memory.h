#pragma once

#include <cstddef>
#include <vector>

namespace platform {

// For a large block that is about to be filled, which is much faster then: it gets large pages where the
// system has them, and the small ones at its ends are mapped all at once. That takes less than 4 MB before it
// is needed, whatever the size. It concerns only the block's own addresses, which keep their large pages if
// the allocator hands them out again.
void PrepareToFill(void* memory, std::size_t size);

// The same for an empty vector that will get so many bytes. A large one has room to spare, so that its end
// can be a large page, too.
void ReserveToFill(std::vector<unsigned char>& bytes, std::size_t size);

// For a mapped file: what has been looked at leaves the memory, and is read again when it is needed.
void ForgetPages(const void* file, std::size_t size);

} // namespace platform
