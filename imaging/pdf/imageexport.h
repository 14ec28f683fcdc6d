// Writes images of PDF documents into image files.
#pragma once

#include "imaging/codec.h"
#include "pdf/images/image.h"

#include <string_view>

namespace PDF {

// The name tells the format, see CCodec::Create, and for eComprDefault the compression as well. JPEG data
// that show the same without the document are copied as they are.
//
// False when there is no such format, when the image can't be decoded, or when the file is incomplete. An
// image whose data end early is written with black or white in place of the missing rows.
bool SaveImage(CImage image, const BSE::CByteStreamPtr& file, std::u16string_view name,
               Compression compression);

// As the next image of a codec that has been opened for writing, whose `image` has resolution, quality and
// compression. A soft mask of the image's own size becomes alpha. What the format can't hold is converted:
// first to 8 bits, then to RGB, at last without alpha.
bool WriteWithCodec(CImage& image, CCodec& codec);

} // namespace PDF
