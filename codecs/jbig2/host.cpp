/*
 * Connects the codec's memory and messages to the caller's callbacks. An allocation that fails
 * becomes std::bad_alloc, while a failed free is only remembered until somebody asks for it. Texts
 * are formatted and cut into lines by SendList; Warn and Fail then close their report with an
 * empty text.
 */
#include "codecs/jbig2/host.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace jbig2 {

void* JB2_Memory::Alloc(std::uint64_t size) {
    // A larger size would lose its upper bits in the cast below and yield too small a block.
    if (size > UINT32_MAX) throw std::bad_alloc();
    void* block = m_alloc(std::max<std::uint32_t>(static_cast<std::uint32_t>(size), 1), m_allocContext);
    if (block == nullptr) throw std::bad_alloc();
    return block;
}

void JB2_Memory::Free(void* block) noexcept {
    const std::int32_t result = m_free(block, m_freeContext);
    // Keeps the first failure; later ones don't replace it until TakeFreeResult resets it.
    if (m_freeResult == 0) m_freeResult = result;
}

void JB2_Message::SendList(std::int32_t severity, const char* format, std::va_list arguments) {
    if (m_callback == nullptr) return;
    constexpr std::size_t lineLength = 67;
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);

    std::size_t left = std::strlen(text);
    if (left <= lineLength) return m_callback(text, severity, m_context);
    for (const char* from = text; left > 0;) {
        char line[lineLength + 1];
        const std::size_t chunk = std::min(left, lineLength);
        // `length` characters are sent and `taken` are used up. With 100 left and the last space
        // of the first 67 at index 60, 60 are sent, 61 taken and 39 remain. Without a space all 67
        // are sent.
        std::size_t length = chunk, taken = chunk;
        if (left > chunk) {
            // The line ends before its last space, which isn't sent.
            for (std::size_t k = chunk; k-- > 0;) {
                if (from[k] != ' ') continue;
                length = k;
                taken = k + 1;
                break;
            }
        }
        std::memcpy(line, from, length);
        line[length] = 0;
        m_callback(line, severity, m_context);
        from += taken;
        left -= taken;
    }
}

void JB2_Message::Send(std::int32_t severity, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    SendList(severity, format, arguments);
    va_end(arguments);
}

void JB2_Message::Info(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    SendList(JB2_SEVERITY_INFO, format, arguments);
    va_end(arguments);
}

void JB2_Message::Warn(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    SendList(JB2_SEVERITY_WARNING, format, arguments);
    va_end(arguments);
    End(JB2_SEVERITY_WARNING);
}

std::int32_t JB2_Message::Fail(std::int32_t code, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    SendList(JB2_SEVERITY_ERROR, format, arguments);
    va_end(arguments);
    End(JB2_SEVERITY_ERROR);
    return code;
}

} // namespace jbig2
