// Operations that images don't have yet. Each leaves this file when it is built.
#include "pdf/images/image.h"

namespace PDF {

bool CImage::ConvertToBitonal(TDitheringMode /*mode*/) {
    return false;
}
bool CImage::Resample(double /*horizontal*/, double /*vertical*/, TDitheringMode /*mode*/) {
    return false;
}
CDistinctColors CImage::GetDistinctColors() {
    return {};
}
bool CImage::ReduceColors(TColorCount& found) {
    found = TColorCount::Unknown;
    return false;
}
bool CImage::Crop(std::int32_t /*left*/, std::int32_t /*top*/, std::int32_t /*bottom*/,
                  std::int32_t /*right*/) {
    return false;
}

} // namespace PDF
