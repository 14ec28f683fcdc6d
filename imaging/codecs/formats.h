// The formats that CCodec::Create chooses from.
#pragma once

#include "imaging/codec.h"

namespace PDF {

using CCodecPtr = std::unique_ptr<CCodec>;

CCodecPtr CreateBMPCodec(BSE::IErrorContext* context);
CCodecPtr CreateDIBCodec(BSE::IErrorContext* context); // a BMP file without its file header
CCodecPtr CreateJPEGCodec(BSE::IErrorContext* context);
CCodecPtr CreateJBIG2Codec(BSE::IErrorContext* context);
CCodecPtr CreateJPXCodec(BSE::IErrorContext* context);
CCodecPtr CreateJP2Codec(BSE::IErrorContext* context);
CCodecPtr CreateTIFFCodec(BSE::IErrorContext* context);
CCodecPtr CreatePNGCodec(BSE::IErrorContext* context);
CCodecPtr CreateGIFCodec(BSE::IErrorContext* context);
CCodecPtr CreateEPSCodec(BSE::IErrorContext* context);
CCodecPtr CreatePNMCodec(BSE::IErrorContext* context);

} // namespace PDF
