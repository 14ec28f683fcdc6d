// The kinds of functions. Made by CFunction::Create, which has checked what the constructors rely on.
#pragma once

#include "pdf/content/functions/calculator.h"
#include "pdf/content/functions/function.h"

#include <cstdint>

namespace PDF {

// Several functions of the same inputs, each giving one output.
class CFunctionArray final : public CFunction {
public:
    explicit CFunctionArray(std::vector<std::shared_ptr<CFunction>> members);
    void Evaluate(const double* in, double* out) override;

private:
    std::vector<std::shared_ptr<CFunction>> m_members;
};

// Type 0: interpolates between samples on a grid.
class CType0Function final : public CFunction {
public:
    struct CAxis {
        std::int32_t size = 0;
        CInterval encode;
    };
    // Samples that were missing at the end of the data may be left out; they count as the greatest value.
    struct CTable {
        std::vector<CAxis> axes; // one an input
        std::vector<CInterval> decode;
        std::vector<std::uint32_t> samples;
        std::uint32_t greatestSample = 0;
    };

    CType0Function(std::vector<CInterval> domain, std::vector<CInterval> range, CTable table);
    void Evaluate(const double* in, double* out) override;

private:
    struct CStep {
        double fraction;
        std::size_t distance; // to the neighbour's sample
    };
    [[nodiscard]] std::size_t Locate(const double* in);
    // Both leave the result in the first places of m_corners.
    void BlendCorners(std::size_t base);
    void BlendPath(std::size_t base);
    [[nodiscard]] std::uint32_t GetSample(std::size_t place) const {
        return place < m_table.samples.size() ? m_table.samples[place] : m_table.greatestSample;
    }

    CTable m_table;
    std::vector<CStep> m_steps; // along the axes between whose samples the point lies
    std::vector<double> m_corners;
};

// Type 2: from C0 to C1 along a power of the input.
class CType2Function final : public CFunction {
public:
    // C0 and C1 have one value an output.
    CType2Function(CInterval domain, std::vector<CInterval> range, double exponent, std::vector<double> c0,
                   std::vector<double> c1);
    void Evaluate(const double* in, double* out) override;

private:
    double m_exponent;
    std::vector<double> m_c0;
    std::vector<double> m_c1;
};

// Type 3: divides its domain among other functions.
class CType3Function final : public CFunction {
public:
    struct CPart {
        std::shared_ptr<CFunction> function;
        CInterval bounds;
        CInterval encode;
    };
    // At least one part, all with one input and the same number of outputs.
    CType3Function(CInterval domain, std::vector<CPart> parts);
    void Evaluate(const double* in, double* out) override;

private:
    std::vector<CPart> m_parts;
};

// Type 4: a small PostScript program.
class CType4Function final : public CFunction {
public:
    CType4Function(std::vector<CInterval> domain, std::vector<CInterval> range, CCalculator program);
    // Outputs that the program fails to give are 0.
    void Evaluate(const double* in, double* out) override;

private:
    CCalculator m_calculator;
};

} // namespace PDF
