// How errors of the JPEG library, a C library that knows no exceptions, reach the DCT filters.
#pragma once

#include "base/errorcontext.h"
#include "base/memorywatch.h"

#include <csetjmp>
#include <cstdio>
#include <exception>
#include <jpeglib.h>

namespace BSE {

// The error manager of one codec object. All calls of the library go through Run.
class CJPEGErrors : public jpeg_error_mgr {
public:
    CJPEGErrors();

    // False when the library gave up or a callback stored an exception. The library jumps out of `work`,
    // which therefore must own nothing.
    template <typename Work>
    bool Run(Work work) {
        const CMemoryWatch memory;
        if (setjmp(m_escape) != 0) {
            StoreMissing(memory);
            return false;
        }
        work();
        return !m_exception;
    }
    // Callbacks mustn't throw through the library: they leave here what they caught.
    void StoreException() noexcept { m_exception = std::current_exception(); }

    // After a failed Run: rethrows what a callback stored, throws when there was no memory, else reports what
    // the library said.
    void Report(jpeg_common_struct& codec, IErrorContext* context);

    // The library goes on after damage to the compressed data, with samples that it made up.
    [[nodiscard]] bool HasMadeUpSamples() const { return m_hasMadeUpSamples; }

private:
    void StoreMissing(const CMemoryWatch& memory) noexcept;
    [[nodiscard]] std::uint32_t GetCode() const;
    static void Exit(j_common_ptr codec);
    static void Warn(j_common_ptr codec, int level);

    std::jmp_buf m_escape;
    std::exception_ptr m_exception;
    bool m_hasMadeUpSamples = false;
};

} // namespace BSE
