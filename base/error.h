// Error objects: a 32-bit code and named properties that fill the %name% fields of the code's message.
//
// Bit 31 of a code marks an error, else bit 15 a warning, else it is information; 0 is success. Bits 16 to 23
// name the module, bits 24 to 30 a group within it. Hosts know the codes by number: they never change.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace BSE {

enum class Severity { Information = 0, Warning = 1, Error = 2 };
[[nodiscard]] Severity GetSeverity(std::uint32_t code);

// The properties of one error, in the order in which they were set. The first value set under a name stays:
// the context nearest to the fault knows best.
class CErrorProperties {
public:
    using Value = std::variant<bool, std::int64_t, double, const void*, std::u16string>;
    struct Property {
        std::string name;
        Value value;
        mutable bool used = false; // a message text has shown it

        [[nodiscard]] std::u16string GetText() const;
        [[nodiscard]] std::int32_t GetInt() const;
    };

    void SetBool(std::string_view name, bool value) { Set(name, value); }
    void SetInt(std::string_view name, std::int32_t value) { Set(name, std::int64_t{value}); }
    void SetInt64(std::string_view name, std::int64_t value) { Set(name, value); }
    void SetReal(std::string_view name, double value) { Set(name, value); }
    void SetPointer(std::string_view name, const void* value) { Set(name, value); }
    void SetText(std::string_view name, std::u16string_view text) { Set(name, std::u16string(text)); }
    // Bytes from a file may be no valid UTF-8: they are converted leniently, never refused.
    void SetText(std::string_view name, std::string_view text);

    // Whoever knows better may set the property anew behind this.
    void Remove(std::string_view name);

    [[nodiscard]] const Property* Find(std::string_view name) const;
    [[nodiscard]] const std::vector<Property>& GetAll() const { return m_properties; }

private:
    void Set(std::string_view name, Value value);

    std::vector<Property> m_properties;
};

// An error on its way. Made where a problem is found and given away to Report of an error context.
class IError {
public:
    virtual ~IError() = default;
    [[nodiscard]] virtual std::uint32_t GetCode() const = 0;
    // The text with its fields filled; empty when the code has none.
    [[nodiscard]] virtual std::u16string GetMessage() const = 0;
    [[nodiscard]] virtual Severity GetSeverity() const = 0;
    [[nodiscard]] virtual std::unique_ptr<IError> Clone() const = 0;
    [[nodiscard]] virtual CErrorProperties& GetProperties() = 0;
};

using CErrorPtr = std::unique_ptr<IError>;

// An error whose text stands in the message table. Derive for a component's own rules of building codes.
class CError : public IError {
public:
    explicit CError(std::uint32_t code) : m_code(code) {}

    [[nodiscard]] std::uint32_t GetCode() const override { return m_code; }
    [[nodiscard]] std::u16string GetMessage() const override;
    [[nodiscard]] Severity GetSeverity() const override { return BSE::GetSeverity(m_code); }
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CError>(*this); }
    [[nodiscard]] CErrorProperties& GetProperties() override { return m_properties; }

protected:
    std::uint32_t m_code;
    CErrorProperties m_properties;
};

// An error number of the operating system with the system's own text.
class CSystemError : public CError {
public:
    using CError::CError;
    [[nodiscard]] std::u16string GetMessage() const override;
    [[nodiscard]] Severity GetSeverity() const override { return Severity::Error; }
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CSystemError>(*this); }
};

// The text of a code as it stands in the message table, fields unfilled; nothing for an unknown code.
[[nodiscard]] std::optional<std::string_view> FindMessage(std::uint32_t code);

// What a caught exception means to a host: out of memory, an error object that was thrown, or the unknown
// fatal error. For use in a catch block that ends an operation.
[[nodiscard]] CErrorPtr ErrorFromException(std::exception_ptr exception);

inline constexpr std::uint32_t kErrorOutOfMemory = 0x80308001;
inline constexpr std::uint32_t kErrorUnknownFatal = 0x8030FFFF;

} // namespace BSE
