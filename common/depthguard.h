// Bounds recursion that follows a file's own structure: files may nest without end, or in a circle.
#pragma once

namespace common {

// Counts one level for its own lifetime. A caller that finds it not Ok stops descending:
//
//     DepthGuard level(m_depth, 100);
//     if (!level.Ok()) return Refuse();
class DepthGuard {
public:
    DepthGuard(int& depth, int limit) : m_depth(depth), m_ok(++depth <= limit) {}
    ~DepthGuard() { --m_depth; }
    DepthGuard(const DepthGuard&) = delete;
    DepthGuard& operator=(const DepthGuard&) = delete;

    [[nodiscard]] bool Ok() const { return m_ok; }

private:
    int& m_depth;
    bool m_ok;
};

} // namespace common
