/*
 * Turns a call given as a number, flags and an array of variants into a typed C++ call. One
 * constant table, kMembers, serves both entry points: FindNames searches it by name to hand out
 * ids, and InvokeMember searches it by id and picks the row's method, getter or setter. Those
 * pointers are instances of CallMember, which deduces the parameter types from the member's
 * signature, reads the arguments into a tuple through CArguments and packs the answer into a
 * VARIANT.
 */
#include "api/dispatch.h"

#include "platform/folder.h"

#include <cmath>
#include <limits>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

using namespace KALVEXAPILib;

namespace {

// ---- Values in variants ----

HRESULT ReadNumber(const VARIANT& variant, double& number) {
    const bool isReference = variant.vt & VT_BYREF;
    // The members of the union share one address, so that of llVal serves for a value of any type.
    // Only a reference can be null here.
    const void* const data = isReference ? variant.byref : &variant.llVal;
    if (!data) return E_INVALIDARG;
    const auto read = [&](auto value) {
        std::memcpy(&value, data, sizeof value);
        number = static_cast<double>(value);
        return S_OK;
    };
    // Without the flag, values and references share the cases. An array keeps its own flag and so
    // ends in the mismatch, as strings do.
    switch (variant.vt & ~VT_BYREF) {
    case VT_EMPTY:
        number = 0;
        return S_OK;
    case VT_I1:
        return read(std::int8_t{});
    case VT_UI1:
        return read(std::uint8_t{});
    case VT_BOOL:
    case VT_I2:
        return read(std::int16_t{});
    case VT_UI2:
        return read(std::uint16_t{});
    case VT_INT:
    case VT_I4:
        return read(std::int32_t{});
    case VT_UINT:
    case VT_UI4:
        return read(std::uint32_t{});
    // A double holds integers exactly up to 2^53; beyond that the low digits go: 9007199254740993
    // is read as 9007199254740992.
    case VT_I8:
        return read(std::int64_t{});
    case VT_UI8:
        return read(std::uint64_t{});
    case VT_R4:
        return read(float{});
    case VT_R8:
        return read(double{});
    default:
        return DISP_E_TYPEMISMATCH;
    }
}

template <typename Integer>
HRESULT Round(double number, Integer& value) {
    // Rounding comes before the range check. In the default mode ties go to the even number: 2.5
    // gives 2, 3.5 gives 4, and for 32 bits 2147483647.4 still fits while 2147483647.5 overflows.
    number = std::nearbyint(number);
    const bool fits =
        number >= std::numeric_limits<Integer>::min() && number <= std::numeric_limits<Integer>::max();
    if (!fits) return DISP_E_OVERFLOW; // what isn't a number, too
    value = static_cast<Integer>(number);
    return S_OK;
}

template <typename Value>
HRESULT Read(VARIANT& variant, Value& value) {
    double number = 0;
    const HRESULT result = ReadNumber(variant, number);
    if (result != S_OK) return result;
    if constexpr (std::is_same_v<Value, VARIANT_BOOL>) {
        // Tested before any rounding, so 0.4 is true as well.
        value = number != 0 ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    } else if constexpr (std::is_floating_point_v<Value>) {
        if (std::abs(number) > std::numeric_limits<Value>::max()) return DISP_E_OVERFLOW;
        value = static_cast<Value>(number);
        return S_OK;
    } else if constexpr (std::is_enum_v<Value>) {
        // Goes through the underlying type, so numbers that the enumeration doesn't list get
        // through. On overflow the value becomes 0, and only the returned code tells.
        std::underlying_type_t<Value> integer{};
        const HRESULT rounded = Round(number, integer);
        value = static_cast<Value>(integer);
        return rounded;
    } else {
        return Round(number, value);
    }
}

// Borrows the string from the caller's variant without copying it. An empty variant leaves the
// value as it was, which is null in the tuple that Call prepares.
HRESULT Read(VARIANT& variant, BSTR& value) {
    if (variant.vt == VT_BSTR)
        value = variant.bstrVal;
    else if (variant.vt == (VT_BSTR | VT_BYREF) && variant.pbstrVal)
        value = *variant.pbstrVal;
    else if (variant.vt != VT_EMPTY)
        return DISP_E_TYPEMISMATCH;
    return S_OK;
}

HRESULT Read(VARIANT& variant, VARIANT*& value) {
    value = &variant;
    return S_OK;
}

template <typename Value>
VARIANT MakeVariant(Value value) {
    VARIANT variant{};
    if constexpr (std::is_same_v<Value, VARIANT>) {
        variant = value;
    } else if constexpr (std::is_same_v<Value, VARIANT_BOOL>) {
        variant.vt = VT_BOOL;
        variant.boolVal = value;
    } else if constexpr (std::is_same_v<Value, BSTR>) {
        variant.vt = VT_BSTR;
        variant.bstrVal = value;
    } else if constexpr (std::is_same_v<Value, float>) {
        variant.vt = VT_R4;
        variant.fltVal = value;
    } else if constexpr (std::is_same_v<Value, std::int16_t>) {
        variant.vt = VT_I2;
        variant.iVal = value;
    } else {
        // Whatever has no branch of its own, such as an enumeration, is answered as a signed
        // number of 32 bits.
        variant.vt = VT_I4;
        variant.lVal = static_cast<LONG>(value);
    }
    return variant;
}

// ---- Arguments ----

class CArguments {
public:
    // Keeps a reference to the parameters, so it must not outlive them. The first so many
    // positions, as many as required says, can't be left out.
    CArguments(const DISPPARAMS& parameters, int required, UINT* wrongArgument)
        : m_parameters(parameters), m_required(required), m_wrongArgument(wrongArgument) {}

    // Has to succeed before Get is used, because Find indexes both arrays without testing them.
    // The ids of named arguments are positions from 0: with two parameters 0 and 1 pass, and 2
    // isn't found.
    [[nodiscard]] HRESULT Check(int most) const {
        if (m_parameters.cNamedArgs > m_parameters.cArgs) return E_INVALIDARG;
        if (m_parameters.cArgs > 0 && !m_parameters.rgvarg) return E_INVALIDARG;
        if (m_parameters.cNamedArgs > 0 && !m_parameters.rgdispidNamedArgs) return E_INVALIDARG;
        if (m_parameters.cArgs > static_cast<UINT>(most)) return DISP_E_BADPARAMCOUNT;
        for (UINT i = 0; i < m_parameters.cNamedArgs; ++i) {
            const DISPID name = m_parameters.rgdispidNamedArgs[i];
            if (name != DISPID_PROPERTYPUT && (name < 0 || name >= most)) return DISP_E_PARAMNOTFOUND;
        }
        return S_OK;
    }

    // A number that was left out is the one of the optional permissions.
    template <typename Value>
    HRESULT Get(int position, Value& value) const {
        VARIANT* variant = Find(position);
        // Taken before a reference is followed, since the variant may then lie outside the array.
        // It counts in the order of rgvarg, not in that of the parameters.
        const UINT index = variant ? static_cast<UINT>(variant - m_parameters.rgvarg) : 0;
        if (variant && variant->vt == (VT_VARIANT | VT_BYREF)) variant = variant->pvarVal;
        // Automation hosts mark an optional argument that they skip with this error value, so it
        // counts as not given.
        const bool isMissing =
            !variant || (variant->vt == VT_ERROR && variant->scode == DISP_E_PARAMNOTFOUND);
        if (isMissing && position < m_required) return DISP_E_PARAMNOTOPTIONAL;
        if (isMissing) {
            // Other types keep what the caller put there; from Call that is zero or null.
            if constexpr (std::is_same_v<Value, LONG>) value = ePermNoEncryption;
            return S_OK;
        }
        const HRESULT result = Read(*variant, value);
        if (result != S_OK && m_wrongArgument) *m_wrongArgument = index;
        return result;
    }

private:
    // Named arguments stand first in rgvarg, and the unnamed ones follow in reverse. With three
    // arguments, one of them named, position 0 is rgvarg[2] and position 1 is rgvarg[1]; position
    // 2 is found only by its name. The value of a property put matches any position, as a setter
    // reads just one.
    [[nodiscard]] VARIANT* Find(int position) const {
        for (UINT i = 0; i < m_parameters.cNamedArgs; ++i) {
            const DISPID name = m_parameters.rgdispidNamedArgs[i];
            if (name == position || name == DISPID_PROPERTYPUT) return m_parameters.rgvarg + i;
        }
        const int unnamed = static_cast<int>(m_parameters.cArgs - m_parameters.cNamedArgs);
        return position < unnamed ? m_parameters.rgvarg + m_parameters.cArgs - 1 - position : nullptr;
    }

    const DISPPARAMS& m_parameters;
    int m_required;
    UINT* m_wrongArgument;
};

// The fold reads from left to right and skips the rest after the first failure, so wrongArgument
// names the first argument that couldn't be converted. There may be fewer positions than values:
// the slot for the answer isn't read.
template <typename... Values, std::size_t... positions>
HRESULT GetAll(const CArguments& arguments, std::tuple<Values...>& values,
               std::index_sequence<positions...>) {
    HRESULT result = arguments.Check(sizeof...(positions));
    ((result = result == S_OK ? arguments.Get(positions, std::get<positions>(values)) : result), ...);
    return result;
}

// ---- Members ----

using Function = HRESULT (*)(IKalvexor&, const CArguments&, VARIANT* result);

// Calls any member: the types of its parameters say how the arguments are read. One that ends in a pointer
// answers there, and gets none when nobody wants the answer.
template <auto member, typename... Types>
HRESULT Call(HRESULT (IKalvexor::*)(Types...), IKalvexor& object, const CArguments& arguments,
             VARIANT* result) {
    std::tuple<Types...> values{};
    constexpr std::size_t last = sizeof...(Types) - 1;
    using Last = std::tuple_element_t<last, std::tuple<Types...>>;
    const auto call = [&] {
        return std::apply([&](auto... each) { return (object.*member)(each...); }, values);
    };
    if constexpr (std::is_pointer_v<Last>) {
        const HRESULT read = GetAll(arguments, values, std::make_index_sequence<last>());
        if (read != S_OK) return read;
        // The member writes to this local, and the host's variant is filled only on S_OK. After
        // any other code, success or not, it stays as InvokeMember initialized it.
        std::remove_pointer_t<Last> answer{};
        if (result) std::get<last>(values) = &answer;
        const HRESULT called = call();
        if (result && called == S_OK) *result = MakeVariant(answer);
        return called;
    } else {
        // One value is read, whether it came unnamed or as a property put.
        const HRESULT read = GetAll(arguments, values, std::make_index_sequence<1>());
        return read == S_OK ? call() : read;
    }
}

// Passes the member twice: as a template argument to be called, and as a function argument from
// which Call deduces the parameter types. The result has the one signature that fits the table.
template <auto member>
HRESULT CallMember(IKalvexor& object, const CArguments& arguments, VARIANT* result) {
    return Call<member>(member, object, arguments, result);
}

struct CMember {
    DISPID id;
    std::u16string_view name;
    std::u16string_view parameters; // as they are declared
    // For a property this concerns the setter; a getter reads no positions and refuses any
    // argument by its count.
    int required;
    Function call;
    Function get;
    Function put;
};

// The parameter list becomes text as well, which FindParameter searches for names.
#define KALVEX_METHOD(id, Name, required, ...)                                                               \
    {id, u"" #Name, u"" #__VA_ARGS__, required, CallMember<&IKalvexor::Name>, nullptr, nullptr},
#define KALVEX_PROPERTY(id, Name, Type)                                                                      \
    {id, u"" #Name, u"", 1, nullptr, CallMember<&IKalvexor::get_##Name>, CallMember<&IKalvexor::put_##Name>},
#define KALVEX_GET(id, Name, Type)                                                                           \
    {id, u"" #Name, u"", 0, nullptr, CallMember<&IKalvexor::get_##Name>, nullptr},
#define KALVEX_PUT(id, Name, Type)                                                                           \
    {id, u"" #Name, u"", 1, nullptr, nullptr, CallMember<&IKalvexor::put_##Name>},
constexpr CMember kMembers[] = {
#include "api/include/kalvexmembers.inc"
};

template <typename Condition>
const CMember* FindMember(Condition condition) {
    for (const CMember& member : kMembers)
        if (condition(member)) return &member;
    return nullptr;
}

// Gives the position of a parameter, the number that CArguments::Find later compares. In "BSTR
// path, LONG mode, LONG* done" the name mode fails against path, the text up to the comma is
// dropped, and the next round returns 1. The word after the last space counts, so the space behind
// a comma does no harm.
DISPID FindParameter(std::u16string_view parameters, std::u16string_view name) {
    // The last one, which has no comma behind it, receives the result.
    DISPID position = 0;
    for (std::size_t comma; (comma = parameters.find(u',')) != parameters.npos; ++position) {
        const std::u16string_view parameter = parameters.substr(0, comma);
        if (platform::EqualIgnoringCase(parameter.substr(parameter.rfind(u' ') + 1), name)) return position;
        parameters.remove_prefix(comma + 1);
    }
    return DISPID_UNKNOWN;
}

} // namespace

HRESULT FindNames(char16_t** names, UINT count, DISPID* ids) {
    if (!names || !ids || count == 0) return E_INVALIDARG;
    const CMember* member = nullptr;
    HRESULT result = S_OK;
    for (UINT i = 0; i < count; ++i) {
        const std::u16string_view name = names[i] ? names[i] : u"";
        if (i == 0) {
            member =
                FindMember([&](const CMember& row) { return platform::EqualIgnoringCase(row.name, name); });
            ids[i] = member ? member->id : DISPID_UNKNOWN;
        } else {
            ids[i] = member ? FindParameter(member->parameters, name) : DISPID_UNKNOWN;
        }
        // The loop goes on after an unknown name, so that every id is filled in. If the member
        // itself is unknown, so are all its parameters.
        if (ids[i] == DISPID_UNKNOWN) result = DISP_E_UNKNOWNNAME;
    }
    return result;
}

HRESULT InvokeMember(IKalvexor& object, DISPID id, WORD flags, const DISPPARAMS& parameters, VARIANT* result,
                     UINT* wrongArgument) {
    const CMember* const member = FindMember([&](const CMember& row) { return row.id == id; });
    if (!member) return DISP_E_MEMBERNOTFOUND;
    // Languages that can't tell a method from a property ask for both.
    const Function function = flags & DISPATCH_PROPERTYPUT                  ? member->put
                              : flags & DISPATCH_PROPERTYGET && member->get ? member->get
                              : flags & DISPATCH_METHOD                     ? member->call
                                                                            : nullptr;
    // A put is decided by its flag alone: on a property without a setter it ends here and doesn't
    // fall back to the getter.
    if (!function) return DISP_E_MEMBERNOTFOUND;
    // Must come before the call, which may fail or have no answer. VariantInit frees nothing, so
    // what the variant held before is the caller's concern.
    if (result) VariantInit(result);
    return function(object, CArguments(parameters, member->required, wrongArgument), result);
}
