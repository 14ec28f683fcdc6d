/*
 * Writes an element and what is below it as XML text, all appended to one string that is handed on
 * by reference. AppendElement writes the tag with declarations before attributes and gives each
 * child to AppendNode, which calls AppendElement again for an element, so calls nest as deep as
 * the tree does. Texts and attribute values go through AppendEscaped, while names are written as
 * they are. Line breaks for layout stop at the first element that holds text.
 */
#include "common/utf.h"
#include "metadata/xml/document.h"

#include <algorithm>

namespace XML {

namespace {

enum class Place { Text, Attribute };

// An empty text for characters that stand for themselves.
std::string_view GetEscape(char32_t character, Place place) {
    // Escaped in both places. A bare carriage return would come back as a line feed, since XML
    // parsers normalize line ends.
    switch (character) {
    case '<':
        return "&lt;";
    case '>':
        return "&gt;";
    case '&':
        return "&amp;";
    case '\r':
        return "&#13;";
    }
    if (place == Place::Text) return {};
    // Parsers turn bare line feeds and tabs in attribute values into blanks, so only a reference
    // keeps them.
    switch (character) {
    case '"':
        return "&quot;";
    case '\n':
        return "&#10;";
    case '\t':
        return "&#9;";
    }
    return {};
}

// The character must not be 0, because the loop looks for the highest hex digit that isn't. U+00E9
// stops at shift 4 and gives "&#xE9;".
void AppendHexReference(std::string& to, char32_t character) {
    static constexpr char digits[] = "0123456789ABCDEF";
    to += "&#x";
    int shift = 20;
    while (character >> shift == 0) shift -= 4;
    for (; shift >= 0; shift -= 4) to += digits[character >> shift & 15];
    to += ';';
}

bool IsPlain(char c) {
    return c >= ' ' && c <= '~' && c != '<' && c != '>' && c != '&' && c != '"';
}

// Copies each run of plain ASCII in one piece and decodes only the character that ends it, until
// the text is used up.
void AppendEscaped(std::string& to, std::string_view text, Place place) {
    while (true) {
        const auto plain = static_cast<std::size_t>(std::ranges::find_if_not(text, IsPlain) - text.begin());
        to += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty()) return;
        auto [character, valid, length] = common::DecodeUtf8(text);
        text.remove_prefix(length);
        // XML 1.0 has no way to write these, not even as references. Surrogates and values beyond
        // Unicode become U+FFFD, control characters and U+FFFE or U+FFFF a blank.
        if (character > 0x10FFFF || (character >= 0xD800 && character <= 0xDFFF)) character = 0xFFFD;
        const bool isControl = character < ' ' && character != '\t' && character != '\n' && character != '\r';
        if (isControl || character == 0xFFFE || character == 0xFFFF) character = ' ';
        if (const std::string_view escape = GetEscape(character, place); !escape.empty())
            to += escape;
        else if (character > 0x7F && place == Place::Attribute)
            AppendHexReference(to, character);
        else
            common::AppendUtf8(to, character);
    }
}

void AppendAttribute(std::string& to, std::string_view name, std::string_view value) {
    to.append(" ").append(name).append("=\"");
    AppendEscaped(to, value, Place::Attribute);
    to += '"';
}

// A few deep levels with a long list in them would be mostly blanks.
void AppendIndent(std::string& to, int level) {
    // Level 3 gets 6 blanks; from level 24 on it stays at 48.
    constexpr int kDeepest = 24;
    to += '\n';
    to.append(static_cast<std::size_t>(std::min(level, kDeepest)) * 2, ' ');
}

void AppendElement(std::string& to, const CElement& element, int level, bool indents);

void AppendNode(std::string& to, const CNode& node, int level, bool indents) {
    if (auto* element = dynamic_cast<const CElement*>(&node))
        AppendElement(to, *element, level, indents);
    else if (auto* text = dynamic_cast<const CText*>(&node))
        AppendEscaped(to, text->GetText(), Place::Text);
    else if (auto* instruction = dynamic_cast<const CProcessingInstruction*>(&node))
        to += "<?" + instruction->GetTarget() + ' ' + instruction->GetTextContent() + "?>";
}

void AppendElement(std::string& to, const CElement& element, int level, bool indents) {
    const std::string name = element.GetNodeName();
    to += '<' + name;
    if (const auto* declarations = element.GetDeclarations())
        for (const auto& [prefix, ns] : *declarations)
            AppendAttribute(to, prefix.empty() ? "xmlns" : "xmlns:" + prefix, ns);
    for (const auto& attribute : element.GetAttributes())
        AppendAttribute(to, attribute->GetNodeName(), attribute->GetValue());
    const auto& children = element.GetChildren();
    if (children.empty()) {
        to += "/>";
        return;
    }
    to += '>';
    const auto isText = [](const CNodePtr& node) { return dynamic_cast<const CText*>(node.get()); };
    // The result is handed down, so below an element with text nothing is indented at any depth:
    // added blanks would become part of its content.
    const bool indentsChildren = indents && std::ranges::none_of(children, isText);
    for (const CNodePtr& child : children) {
        if (indentsChildren) AppendIndent(to, level + 1);
        AppendNode(to, *child, level + 1, indentsChildren);
    }
    if (indentsChildren) AppendIndent(to, level);
    to += "</" + name + '>';
}

} // namespace

std::string Serialize(const CElement& element) {
    std::string text;
    AppendElement(text, element, 0, true);
    return text;
}

} // namespace XML
