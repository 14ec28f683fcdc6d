// Before a function whose loops run faster with wider vectors than every processor has: it is compiled for
// both kinds, with the same results. The choice is made while the program is loaded, before ThreadSanitizer
// is ready for any function.
#pragma once

#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)
#define KALVEX_WIDE_VECTORS [[gnu::target_clones("default", "avx2")]]
#else
#define KALVEX_WIDE_VECTORS
#endif
