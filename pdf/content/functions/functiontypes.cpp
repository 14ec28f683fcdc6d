/*
 * Evaluates PDF functions: sample tables, power curves, stitched ranges, small programs and arrays
 * of one-output functions. The kinds that compute for themselves clip the inputs to the domain,
 * calculate, and clip each result to the range; the array and type 3 leave the clipping of outputs
 * to the functions they call. Type 0 works through members used as scratch room: Locate fills
 * m_steps, one of the two blends turns them into m_corners, and the result is decoded from there,
 * so this order is fixed.
 */
#include "pdf/content/functions/functiontypes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

namespace PDF {
namespace {

// Clips nothing. An inverted target works: 0.25 from 0..1 to 1..0 gives 0.75. The source is the
// divisor and needs a width, which CType3Function tests beforehand.
double Interpolate(double value, const CInterval& from, const CInterval& to) {
    return (to.highest - to.lowest) * (value - from.lowest) / (from.highest - from.lowest) + to.lowest;
}

} // namespace

// The base is built before m_members takes the vector, so front() can still be read there. At
// least one member is required.
CFunctionArray::CFunctionArray(std::vector<std::shared_ptr<CFunction>> members)
    : CFunction(std::vector<CInterval>(members.front()->GetInputCount()),
                std::vector<CInterval>(members.size())),
      m_members(std::move(members)) {}

void CFunctionArray::Evaluate(const double* in, double* out) {
    for (const auto& member : m_members) member->Evaluate(in, out++);
}

CType0Function::CType0Function(std::vector<CInterval> domain, std::vector<CInterval> range, CTable table)
    : CFunction(std::move(domain), std::move(range)), m_table(std::move(table)) {}

void CType0Function::Evaluate(const double* in, double* out) {
    // A cell has two corners for one input, and a million for twenty.
    constexpr std::size_t mostBlendedInputs = 8;
    const std::size_t base = Locate(in);
    // What counts is the inputs that lie between samples, not all inputs. Eight of them make 256
    // corners; for nine, the path visits only 10.
    m_steps.size() <= mostBlendedInputs ? BlendCorners(base) : BlendPath(base);
    for (std::size_t j = 0; j < GetOutputCount(); ++j) {
        const CInterval& decode = m_table.decode[j];
        // With a greatest sample of 255 and a decode interval of 0..1, a blended 51 becomes 0.2.
        const double value = m_corners[j] * (decode.highest - decode.lowest) / m_table.greatestSample;
        out[j] = GetRange()[j].Clip(value + decode.lowest);
    }
}

// All corners of the cell around the point, the first input first.
void CType0Function::BlendCorners(std::size_t base) {
    const std::size_t outputs = GetOutputCount();
    // Bit i of a corner's number says whether it lies at the far end of m_steps[i]: with distances
    // 3 and 12, corner 2 is at base + 12. Without steps the only corner is the sample itself.
    const std::size_t corners = std::size_t{1} << m_steps.size();
    m_corners.resize(corners * outputs);
    for (std::size_t corner = 0; corner < corners; ++corner) {
        std::size_t place = base;
        for (std::size_t i = 0; i < m_steps.size(); ++i)
            if (corner >> i & 1) place += m_steps[i].distance;
        for (std::size_t j = 0; j < outputs; ++j) m_corners[corner * outputs + j] = GetSample(place + j);
    }

    // Each step halves the corners in place; a pair is read before its result lands at or below
    // it. Samples 10, 20, 30, 40 with fractions 0.5 and 0.25 become 15, 35 and then 20.
    std::size_t left = corners;
    for (const CStep& step : m_steps) {
        left /= 2;
        for (std::size_t corner = 0; corner < left; ++corner)
            for (std::size_t j = 0; j < outputs; ++j) {
                const double near = m_corners[2 * corner * outputs + j];
                const double far = m_corners[(2 * corner + 1) * outputs + j];
                m_corners[corner * outputs + j] = step.fraction * far + (1 - step.fraction) * near;
            }
    }
}

// The corners between which the point lies on the way from the first to the last one, leading first along the
// input that has come farthest.
void CType0Function::BlendPath(std::size_t base) {
    // Falling fractions keep the weights from being negative: 0.7 and 0.2 give 0.3, 0.5 and 0.2,
    // which add up to 1.
    std::ranges::stable_sort(m_steps, std::greater(), &CStep::fraction);
    m_corners.assign(GetOutputCount(), 0);
    double before = 1;
    // Takes base by reference, so each call reads the corner that the walk has reached.
    const auto add = [&](double weight) {
        for (std::size_t j = 0; j < m_corners.size(); ++j) m_corners[j] += weight * GetSample(base + j);
    };
    for (const CStep& step : m_steps) {
        add(before - step.fraction);
        before = step.fraction;
        base += step.distance;
    }
    add(before);
}

// The place of the cell's first corner. An input that falls on a sample needs no neighbour.
std::size_t CType0Function::Locate(const double* in) {
    m_steps.clear();
    std::size_t place = 0;
    // The outputs of a grid point lie side by side, and the first input varies fastest. Three
    // outputs and axes of 4 and 3 samples give strides 3 and 12.
    std::size_t stride = GetOutputCount();
    for (std::size_t i = 0; i < m_table.axes.size(); ++i) {
        const CAxis& axis = m_table.axes[i];
        const CInterval& domain = GetDomain()[i];
        const double encoded = Interpolate(domain.Clip(in[i]), domain, axis.encode);
        // Keeps the cell on the grid. At the last sample the position is whole, so no step leads
        // beyond the axis.
        const double position = CInterval{0, axis.size - 1.0}.Clip(encoded);
        const double whole = std::floor(position);
        place += static_cast<std::size_t>(whole) * stride;
        if (position > whole) m_steps.push_back({position - whole, stride});
        stride *= static_cast<std::size_t>(axis.size);
    }
    return place;
}

CType2Function::CType2Function(CInterval domain, std::vector<CInterval> range, double exponent,
                               std::vector<double> c0, std::vector<double> c1)
    : CFunction({domain}, std::move(range)), m_exponent(exponent), m_c0(std::move(c0)), m_c1(std::move(c1)) {}

void CType2Function::Evaluate(const double* in, double* out) {
    const double power = std::pow(GetDomain()[0].Clip(in[0]), m_exponent);
    for (std::size_t j = 0; j < GetOutputCount(); ++j)
        out[j] = GetRange()[j].Clip(power * (m_c1[j] - m_c0[j]) + m_c0[j]);
}

CType3Function::CType3Function(CInterval domain, std::vector<CPart> parts)
    : CFunction({domain}, std::vector<CInterval>(parts.front().function->GetOutputCount())),
      m_parts(std::move(parts)) {}

void CType3Function::Evaluate(const double* in, double* out) {
    const double x = GetDomain()[0].Clip(in[0]);
    const auto contains = [&](const CPart& part) {
        // A bound shared by two parts belongs to the later one.
        return part.bounds.lowest <= x && x < part.bounds.highest;
    };
    auto part = std::ranges::find_if(m_parts, contains);
    // The upper end of the domain lies in no half-open part and goes to the last one.
    if (part == m_parts.end()) --part;
    // Bounds may coincide; the subdomain is a point then.
    const bool isPoint = part->bounds.highest == part->bounds.lowest;
    // A part without width contains no x, so only the last can get here as a point; interpolating
    // would divide by zero.
    const double encoded = isPoint ? part->encode.lowest : Interpolate(x, part->bounds, part->encode);
    part->function->Evaluate(&encoded, out);
}

CType4Function::CType4Function(std::vector<CInterval> domain, std::vector<CInterval> range,
                               CCalculator program)
    : CFunction(std::move(domain), std::move(range)), m_calculator(std::move(program)) {}

void CType4Function::Evaluate(const double* in, double* out) {
    std::array<double, kMostValues> clipped;
    for (std::size_t i = 0; i < GetInputCount(); ++i) clipped[i] = GetDomain()[i].Clip(in[i]);
    std::fill_n(out, GetOutputCount(), 0.0);
    m_calculator.Run({clipped.data(), GetInputCount()}, {out, GetOutputCount()});
    // Clipping comes last and covers the zeros filled in above too: with a range of 0.5..1, an
    // output left at 0 becomes 0.5.
    for (std::size_t j = 0; j < GetOutputCount(); ++j) out[j] = GetRange()[j].Clip(out[j]);
}

} // namespace PDF
