#include "codecs/jbig2/compress.h"

namespace jbig2 {

JB2_Compress_Properties::JB2_Compress_Properties(JB2_Host& host) : m_host(host) {}
JB2_Compress_Properties::~JB2_Compress_Properties() = default;

std::int32_t JB2_Compress_Properties::Set_Property(std::uint32_t, std::uint32_t) {
    return m_host.message.Fail(JB2_ERROR_UNSUPPORTED, "Encoding is not available yet!");
}

std::int32_t JB2_Compress_Properties::Add_Line(const std::uint8_t*) {
    return JB2_ERROR_UNSUPPORTED;
}

bool JB2_Compress_Properties::Is_Complete() const {
    return false;
}

JB2_Ptr<JB2_File> JB2_Compress_Properties::Take_File() {
    return nullptr;
}

} // namespace jbig2
