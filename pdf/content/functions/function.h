// PDF functions (ISO 32000-1, 7.10): the tint transforms of colour spaces above all.
#pragma once

#include "common/budget.h"
#include "pdf/core/object.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

namespace PDF {

struct CInterval {
    double lowest = -100000;
    double highest = 100000;

    // The lowest wins when the interval is inverted. What isn't a number becomes the highest.
    [[nodiscard]] double Clip(double value) const {
        const double limited = value <= highest ? value : highest;
        return limited >= lowest ? limited : lowest;
    }
};

class CFunction;
// What the functions of one document share.
struct CSharedFunctions {
    struct Known {
        CObjectPtr object; // kept alive
        std::shared_ptr<CFunction> function;
    };
    // Those that are streams, by their object. Thousands of colour spaces may share a large one: it is read
    // once. Null: known to be none.
    std::unordered_map<const CObject*, Known> known;
    // That may still be read: functions with all their parts, and samples, which stay in memory.
    static constexpr std::uint64_t kUsual = 300'000;
    common::Budget functions{kUsual};
    common::Budget samples{std::uint64_t{1} << 26};
};

// Maps a fixed number of inputs to a fixed number of outputs. Immutable once made, but used by one thread at
// a time: an evaluation may need room that belongs to the function.
class CFunction {
public:
    // Of inputs, and of outputs.
    static constexpr std::size_t kMostValues = 32;

    // From a function's dictionary or stream, or from an array of functions with one output each. Null, and
    // the reason in the trace, for what can't be evaluated.
    [[nodiscard]] static std::shared_ptr<CFunction> Create(const CObjectPtr& object,
                                                           CSharedFunctions& shared);
    virtual ~CFunction() = default;
    CFunction(const CFunction&) = delete;
    CFunction& operator=(const CFunction&) = delete;

    [[nodiscard]] std::size_t GetInputCount() const { return m_domain.size(); }
    [[nodiscard]] std::size_t GetOutputCount() const { return m_range.size(); }

    // Takes GetInputCount numbers and writes GetOutputCount.
    virtual void Evaluate(const double* in, double* out) = 0;
    // A run of points, one byte a value. Each byte covers the interval of its input or output; results are
    // cut off, not rounded.
    void Evaluate8(const unsigned char* in, std::span<const CInterval> inputs, unsigned char* out,
                   std::span<const CInterval> outputs, std::size_t count);

protected:
    CFunction(std::vector<CInterval> domain, std::vector<CInterval> range)
        : m_domain(std::move(domain)), m_range(std::move(range)) {}

    [[nodiscard]] const std::vector<CInterval>& GetDomain() const { return m_domain; }
    [[nodiscard]] const std::vector<CInterval>& GetRange() const { return m_range; }

private:
    std::vector<CInterval> m_domain;
    std::vector<CInterval> m_range;
};

} // namespace PDF
