// What the interpreters of both charstring languages share.
#pragma once

#include "common/budget.h"
#include "fonts/formats/glyphsink.h"

#include <memory>

namespace PS {

// Turns steps into the points that a sink gets. A contour that starts without a move starts where the pen is,
// and one that the program leaves open is closed by the next move, as all readers do it.
class CGlyphPen {
public:
    void Start(CGlyphSink& sink) {
        m_sink = &sink;
        m_point = {};
        m_state = TState::Up;
    }

    [[nodiscard]] BSE::CPoint GetPoint() const { return m_point; }
    void SetPoint(BSE::CPoint point) { m_point = point; }
    BSE::CPoint Step(double dx, double dy) {
        m_point.x += dx;
        m_point.y += dy;
        return m_point;
    }

    void Move(double dx, double dy) {
        Close();
        m_sink->MoveTo(Step(dx, dy));
        m_state = TState::Placed;
    }
    void Line(double dx, double dy) {
        Draw();
        m_sink->LineTo(Step(dx, dy));
    }
    void Curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) {
        Draw();
        const BSE::CPoint control1 = Step(dx1, dy1);
        const BSE::CPoint control2 = Step(dx2, dy2);
        m_sink->CurveTo(control1, control2, Step(dx3, dy3));
    }
    // To be called before the first step of what is drawn otherwise.
    void Draw() {
        if (m_state == TState::Up) m_sink->MoveTo(m_point);
        m_state = TState::Drawing;
    }
    void Close() {
        if (m_state == TState::Drawing) m_sink->ClosePath();
        m_state = TState::Up;
    }

private:
    enum class TState { Up, Placed, Drawing };

    CGlyphSink* m_sink = nullptr;
    BSE::CPoint m_point;
    TState m_state = TState::Up;
};

// Both formats allow ten subroutine calls within each other; some fonts go further.
inline constexpr int kDeepestCall = 16;

// Glyph programs that call others over and over could run for ages. All fonts of a document may have one
// budget for their steps.
using TSteps = std::shared_ptr<common::Budget>;

class CStepLimit {
public:
    explicit CStepLimit(const TSteps& all)
        : m_all(all ? all : std::make_shared<common::Budget>(100'000'000)) {}
    void StartGlyph() { m_glyphSteps = 0; }
    [[nodiscard]] bool Take() { return ++m_glyphSteps <= 1'000'000 && m_all->Take(1); }

private:
    std::uint32_t m_glyphSteps = 0;
    TSteps m_all;
};

} // namespace PS
