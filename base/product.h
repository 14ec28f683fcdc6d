// What the library calls itself, in the files that it writes and towards servers.
#pragma once

namespace BSE {

inline constexpr const char* kLibraryVersion = "4.9.25.1";
inline constexpr const char* kLibraryName = "Ostaro(TM) Library";
inline constexpr const char* kXmpLibraryName = "Ostaro(TM) XMP Library";
inline constexpr const char* kMakerName = "Quandrel";
inline constexpr const char* kImageTitle = "Vantoril";
// Written documents name this as their producer.
inline constexpr const char* kProductName = "Ostaro(TM) Brevane";

// The maker's web address. A macro, so that the URIs under it are literals too.
#define KALVEX_WEB_ADDRESS "http://www.quandrel.com"

} // namespace BSE
