// WIDE_VECTORS in front of a function with plain loops over whole lines: the compiler makes vector code of
// them for every processor and once more for each kind of wider vectors, and the program takes what its
// processor can do.
#pragma once

#if defined(__x86_64__) && !defined(__clang__) // which can't do that with templates
#define WIDE_VECTORS [[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]]
#else
#define WIDE_VECTORS
#endif
