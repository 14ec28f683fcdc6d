/*
 * Records a path as two flat lists, segment kinds and their coordinates, and replays them in order
 * to a generator. Replaying changes nothing, so a path can be generated repeatedly until it is
 * cleared.
 */
#include "pdf/content/path.h"

#include "pdf/content/contentgeneratorex.h"

namespace PDF {

void CPath::Add(TSegment segment, std::initializer_list<double> numbers) {
    m_segments.push_back(segment);
    m_numbers.insert(m_numbers.end(), numbers);
}

void CPath::Clear() {
    m_segments.clear();
    m_numbers.clear();
}

void CPath::Generate(CContentGeneratorEx& generator) const {
    // Advances by as many numbers as each segment stored: after a move and a line it stands at
    // index 4, and closing takes none.
    const double* n = m_numbers.data();
    for (const TSegment segment : m_segments) {
        switch (segment) {
        case TSegment::Move:
            generator.MoveTo(n[0], n[1]);
            n += 2;
            break;
        case TSegment::Line:
            generator.LineTo(n[0], n[1]);
            n += 2;
            break;
        case TSegment::Curve:
            generator.CurveTo(n[0], n[1], n[2], n[3], n[4], n[5]);
            n += 6;
            break;
        case TSegment::Rectangle:
            generator.Rectangle(n[0], n[1], n[2], n[3]);
            n += 4;
            break;
        case TSegment::Close:
            generator.ClosePath();
            break;
        }
    }
}

} // namespace PDF
