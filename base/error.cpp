#include "base/error.h"

#include "base/numbertext.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "common/checked.h"
#include "platform/errorcode.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <new>
#include <stdexcept>

namespace BSE {
namespace {

// Picks the overload for the alternative that a variant holds.
template <typename... Functions>
struct Overloaded : Functions... {
    using Functions::operator()...;
};
template <typename... Functions>
Overloaded(Functions...) -> Overloaded<Functions...>; // clang 14 doesn't deduce it by itself

// There may be nothing left to make it with, so all threads share one that is there for good.
class COutOfMemoryError final : public CError {
public:
    [[nodiscard]] static CErrorPtr Get() {
        alignas(COutOfMemoryError) static std::array<std::byte, sizeof(COutOfMemoryError)> place;
        static COutOfMemoryError* const error = ::new (place.data()) COutOfMemoryError;
        return CErrorPtr(error);
    }
    [[nodiscard]] CErrorPtr Clone() const override { return Get(); }
    // Runs in place of the destructor: whoever owns an error deletes it, but this one stays.
    static void operator delete(COutOfMemoryError*, std::destroying_delete_t) {}

private:
    COutOfMemoryError() : CError(kErrorOutOfMemory) {}
};

} // namespace

Severity GetSeverity(std::uint32_t code) {
    if (code & 0x80000000) return Severity::Error;
    return code & 0x8000 ? Severity::Warning : Severity::Information;
}

std::u16string CErrorProperties::Property::GetText() const {
    char buffer[kNumberTextSize];
    return std::visit(
        Overloaded{
            [](bool value) -> std::u16string { return value ? u"true" : u"false"; },
            [&](std::int64_t value) { return ToUtf16(IntToDec(value, buffer, sizeof buffer)); },
            [&](double value) { return ToUtf16(DoubleToText(value, buffer, 20)); },
            [&](const void* value) {
                return u"0x" + ToUtf16(UIntToHex(reinterpret_cast<std::uintptr_t>(value), buffer, 17, true));
            },
            [](const std::u16string& value) { return value; },
        },
        value);
}

std::int32_t CErrorProperties::Property::GetInt() const {
    return std::visit(Overloaded{
                          [](bool value) { return std::int32_t{value}; },
                          [](std::int64_t value) { return static_cast<std::int32_t>(value); },
                          [](double value) { return common::ToInt32(value); },
                          [](const void* value) {
                              return static_cast<std::int32_t>(reinterpret_cast<std::uintptr_t>(value));
                          },
                          [](const std::u16string&) { return 0; },
                      },
                      value);
}

void CErrorProperties::SetText(std::string_view name, std::string_view text) {
    Set(name, ToUtf16(text));
}

void CErrorProperties::Remove(std::string_view name) {
    std::erase_if(m_properties, [&](const Property& property) { return property.name == name; });
}

const CErrorProperties::Property* CErrorProperties::Find(std::string_view name) const {
    const auto found = std::ranges::find(m_properties, name, &Property::name);
    return found == m_properties.end() ? nullptr : &*found;
}

void CErrorProperties::Set(std::string_view name, Value value) {
    if (!Find(name)) m_properties.push_back({std::string(name), std::move(value)});
}

std::u16string CError::GetMessage() const {
    static constexpr std::size_t longestName = 19;
    const auto message = FindMessage(m_code);
    if (!message) {
        Trace(TraceSeverity::Information, "BSE Reporting", "Message 0x%08X not found.", m_code);
        return {};
    }
    std::u16string text;
    std::string_view rest = *message;
    while (true) {
        const std::size_t start = std::min(rest.find('%'), rest.size());
        text += ToUtf16(rest.substr(0, start));
        rest.remove_prefix(start);
        if (rest.empty()) return text;
        // A '%' that starts no known field is part of the text, and the next one may start a field.
        const std::size_t end = rest.find('%', 1);
        const auto* property = end <= longestName + 1 ? m_properties.Find(rest.substr(1, end - 1)) : nullptr;
        if (property) {
            text += property->GetText();
            property->used = true;
        } else {
            text += u'%';
        }
        rest.remove_prefix(property ? end + 1 : 1);
    }
}

std::u16string CSystemError::GetMessage() const {
    return platform::CodeText(m_code);
}

CErrorPtr ErrorFromException(std::exception_ptr exception) {
    try {
        std::rethrow_exception(exception);
    } catch (const IError& error) {
        return error.Clone();
    } catch (const std::bad_alloc&) {
        return COutOfMemoryError::Get();
    } catch (const std::length_error&) { // a container was asked for more than can exist
        return COutOfMemoryError::Get();
    } catch (...) {
        return std::make_unique<CError>(kErrorUnknownFatal);
    }
}

} // namespace BSE
