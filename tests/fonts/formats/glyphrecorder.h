// Writes down what a glyph program does, for the tests of both charstring languages.
#pragma once

#include "base/numbertext.h"
#include "fonts/formats/glyphsink.h"

#include <string>

// Turns each call into an entry of one string, in the order of the calls, so that a test compares
// a whole glyph at once: a width of 500 and a move to 7 10 give "w 500, M 7 10". The text isn't
// cleared between glyphs, so each needs a recorder of its own.
class CGlyphRecorder final : public PS::CGlyphSink {
public:
    std::string text;

    void SetWidth(double width) override { Put("w", {width}); }
    void HStem(double y, double height) override { Put("h", {y, height}); }
    void VStem(double x, double width) override { Put("v", {x, width}); }
    void HintMask(std::span<const std::uint8_t> mask) override {
        Put("mask", {});
        // Bytes appear in decimal: 0xC0 becomes 192.
        for (const std::uint8_t byte : mask) text += ' ' + std::to_string(byte);
    }
    void MoveTo(BSE::CPoint to) override { Put("M", {to.x, to.y}); }
    void LineTo(BSE::CPoint to) override { Put("L", {to.x, to.y}); }
    void CurveTo(BSE::CPoint a, BSE::CPoint b, BSE::CPoint c) override {
        Put("C", {a.x, a.y, b.x, b.y, c.x, c.y});
    }
    void ClosePath() override { Put("Z", {}); }
    void Compose(int base, int accent, BSE::CPoint offset) override {
        Put("seac", {double(base), double(accent), offset.x, offset.y});
    }

private:
    void Put(std::string_view name, std::initializer_list<double> values) {
        if (!text.empty()) text += ", ";
        text += name;
        char buffer[BSE::kNumberTextSize];
        // One buffer is enough, since each number is appended before the next is converted.
        for (const double value : values) (text += ' ') += BSE::DoubleToText(value, buffer);
    }
};
