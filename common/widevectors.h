// Before a function whose loops run faster with wider vectors than every processor has: it is compiled for
// both kinds, with the same results. The choice is made while the program is loaded, before ThreadSanitizer
// is ready for any function. Before version 18, clang++ gives such a function a name that others don't find.
#pragma once

#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__) && (!defined(__clang__) || __clang_major__ >= 18)
#define KALVEX_WIDE_VECTORS [[gnu::target_clones("default", "avx2")]]
#else
#define KALVEX_WIDE_VECTORS
#endif
