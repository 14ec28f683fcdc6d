// Measures our code beside somebody else's that does the same.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

inline void Check(bool succeeded) {
    if (succeeded) return;
    std::fputs("failed\n", stderr);
    std::exit(1);
}

// Prints the best of many rounds each, in turns: the machine has moods.
template <typename Ours, typename Theirs>
void Compare(const char* what, const char* other, int rounds, Ours ours, Theirs theirs) {
    const auto time = [](auto& work, double& best) {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - start;
        best = std::min(best, elapsed.count());
    };
    double oursBest = 1e9, theirsBest = 1e9;
    for (int i = 0; i < rounds; ++i) {
        time(ours, oursBest);
        time(theirs, theirsBest);
    }
    std::printf("%s: ours %.2f ms, %s %.2f ms\n", what, oursBest, other, theirsBest);
}
