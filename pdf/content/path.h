// A path that has been described but not yet painted.
#pragma once

#include <initializer_list>
#include <vector>

namespace PDF {

class CContentGeneratorEx;

// Collects segments until their painting operator arrives. The first one must be MoveTo or Rectangle.
class CPath {
public:
    void MoveTo(double x, double y) { Add(TSegment::Move, {x, y}); }
    void LineTo(double x, double y) { Add(TSegment::Line, {x, y}); }
    void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) {
        Add(TSegment::Curve, {x1, y1, x2, y2, x3, y3});
    }
    void Rectangle(double x, double y, double width, double height) {
        Add(TSegment::Rectangle, {x, y, width, height});
    }
    void ClosePath() { Add(TSegment::Close, {}); }

    [[nodiscard]] bool IsEmpty() const { return m_segments.empty(); }
    // Keeps its room for the next path.
    void Clear();
    // Constructs the path there.
    void Generate(CContentGeneratorEx& generator) const;

private:
    enum class TSegment : unsigned char { Move, Line, Curve, Rectangle, Close };
    void Add(TSegment segment, std::initializer_list<double> numbers);

    std::vector<TSegment> m_segments;
    std::vector<double> m_numbers;
};

} // namespace PDF
