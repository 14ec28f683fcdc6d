// Compares DoubleToText with snprintf on numbers as content streams hold them.
#include "base/numbertext.h"

#include <chrono>
#include <cstdio>
#include <random>
#include <vector>

namespace {

// Takes the fastest of five rounds, as interruptions can only make a round slower, and divides it
// by the number of values.
template <typename Write>
double NanosecondsEach(const std::vector<double>& values, Write write) {
    double best = 1e9;
    for (int round = 0; round < 5; ++round) {
        const auto start = std::chrono::steady_clock::now();
        std::size_t total = 0;
        for (double value : values) total += write(value);
        const std::chrono::duration<double, std::nano> elapsed = std::chrono::steady_clock::now() - start;
        // Testing the total makes use of the written lengths, so the compiler can't drop the calls
        // as having no effect.
        if (total > 0) best = std::min(best, elapsed.count() / static_cast<double>(values.size()));
    }
    return best;
}

} // namespace

int main() {
    std::mt19937 random(1);
    std::vector<double> values(1'000'000);
    // Gives values from 0 to 999.99999 in steps of 0.00001.
    for (double& value : values) value = static_cast<double>(random() % 100'000'000) / 100'000;

    char buffer[BSE::kNumberTextSize];
    const double ours =
        NanosecondsEach(values, [&](double v) { return BSE::DoubleToText(v, buffer).size(); });
    const double theirs = NanosecondsEach(values, [&](double v) {
        // "%g" keeps six significant digits: 123.45678 becomes "123.457".
        return static_cast<std::size_t>(std::snprintf(buffer, sizeof buffer, "%g", v));
    });
    std::printf("DoubleToText %.1f ns, snprintf %.1f ns: %.1f times as fast\n", ours, theirs, theirs / ours);
}
